/// More to sit on, to eat and work at, to sleep in and to put things into.

import { carcass, fronts, legs, painted, part, spread, type Model } from '../joinery';
import { rect, round, type Part } from '../solids';

/**
 * Builds furniture for the home and office out of simple upright solids. Each entry of the list
 * carries its sizes and a function that turns width, depth and height into parts, so one
 * description serves several sizes. Lengths are millimetres: x runs to both sides of the middle,
 * depth goes from 0 at the back to d at the front, and z rises from the floor. The helpers above
 * the list return parts for a given size and keep no state, so they can be combined freely within
 * an entry.
 */
const seat = 'IfcFurniture';

/// A seat with a back and arms along the back of a corner sofa, and one that reaches out at its right end.
function cornerSofa(w: number, d: number, h: number): Part[] {
  // How far the seat along the back comes forward. The left arm ends here too, and the base of the
  // reaching seat starts 20 before it, where the first base stops: at 880.
  const deep = 900;
  // Width of the reaching seat, measured from the right end. At a width of 2500 its cushion starts
  // at x = 300 and the left one stops at 297, which leaves a joint of 3. A sofa must be clearly
  // wider than this plus the 180 of the left arm, or the left cushion has no width.
  const long = 950;
  return [
    part(rect(-w / 2 + 20, w / 2 - 20, 20, deep - 20), 60, 200, true),
    part(rect(w / 2 - long + 20, w / 2 - 20, deep - 20, d - 20), 60, 200, true),
    part(rect(-w / 2 + 180, w / 2, 0, 220, 30), 60, h - 60),
    part(rect(-w / 2, -w / 2 + 180, 0, deep, 40), 60, 540),
    part(rect(w / 2 - 180, w / 2, 220, d - 500, 40), 60, 540),
    part(rect(-w / 2 + 183, w / 2 - long - 3, 223, deep - 5, 40), 260, 170),
    part(rect(w / 2 - long, w / 2 - 183, 223, d - 5, 40), 260, 170),
  ];
}

/**
 * Four bars of 30 around the edge. The side bars run from 30 to d - 30, between the front and back
 * ones, so that the corners aren't filled twice.
 */
const rail = (w: number, d: number, z: number): Part[] => [
  ...[0, d - 30].map((back) => part(rect(-w / 2, w / 2, back, back + 30), z, 30)),
  ...[-w / 2, w / 2 - 30].map((x) => part(rect(x, x + 30, 30, d - 30), z, 30)),
];
/**
 * Set in by 40 on all sides, which leaves 10 between it and the inner face of a rail of 30.
 */
const mattress = (w: number, d: number, z: number): Part[] => painted('white', part(rect(-w / 2 + 40, w / 2 - 40, 40, d - 40, 40), z, 140));

/**
 * Within an entry the heights have to add up: a part that stands under another ends where that one
 * begins. The bars of the cot start at 320 and are h - 350 high, so they reach the upper rail at h
 * - 30. Counts that follow the width are rounded: a sideboard of 1600 gets 1600 / 400 = 4 fronts,
 * and lockers of 900 get 3 doors. The locker handles step by a fixed 300, so a new width should be
 * a multiple of that. Fixed heights, such as the 1560 of the coat hooks, don't follow h and set a
 * lower limit to it.
 */
export const HOME: readonly Model[] = [
  { key: 'cornersofa', category: 'seating', ifc: [seat, 'SOFA'], sizes: [[2500, 1700, 850], [2900, 2000, 850]], parts: cornerSofa },
  {
    key: 'loungechair', category: 'seating', ifc: [seat, 'CHAIR'], sizes: [[740, 800, 880]], free: true,
    // Legs are made for a depth of d - 120 and then moved 60 forward, to stand under the arms,
    // which run from 60 to d - 60. Outlines count forward as negative y, hence y - 60. The arms
    // lie on the legs at 560, and the wooden frame from 270 to 300 carries the seat.
    parts: (w, d, h) => [
      part(rect(-w / 2 + 60, w / 2 - 60, 80, d, 60), 300, 130), part(rect(-w / 2 + 60, w / 2 - 60, 0, 120, 50), 300, h - 300),
      ...painted('wood', part(rect(-w / 2, -w / 2 + 50, 60, d - 60), 560, 30), part(rect(w / 2 - 50, w / 2, 60, d - 60), 560, 30), ...legs(w, d - 120, 560, 45).map((leg) => ({ ...leg, outline: leg.outline.map(([x, y]) => [x, y - 60] as [number, number]) })), part(rect(-w / 2 + 50, w / 2 - 50, 60, d - 60), 270, 30, true)),
    ],
  },
  { key: 'barchair', category: 'seating', colour: 'wood', ifc: [seat, 'CHAIR'], sizes: [[420, 460, 1050]], free: true, parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d, 50), 730, 35), part(rect(-w / 2 + 30, w / 2 - 30, 0, 30), 765, h - 765), ...painted('dark', ...legs(w, d, 730, 28, 25), part(rect(-w / 2 + 25, w / 2 - 25, d - 53, d - 25), 250, 25, true))] },
  { key: 'pouf', category: 'seating', ifc: [seat, 'CHAIR'], sizes: [[500, 500, 420], [900, 900, 400]], free: true, parts: (w, d, h) => [part(round(0, d / 2, w / 2, d / 2, 32), 0, h)] },
  { key: 'diningbench', category: 'seating', colour: 'wood', ifc: [seat, 'CHAIR'], sizes: [[1200, 350, 450], [1600, 350, 450], [2000, 350, 450]], first: 1, free: true, parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d, 10), h - 40, 40), ...painted('dark', ...[-w / 2 + 120, w / 2 - 160].map((x) => part(rect(x, x + 40, 20, d - 20), 0, h - 40, true)))] },
  {
    key: 'conference', category: 'tables', ifc: [seat, 'TABLE'], sizes: [[2400, 1200, 740], [3600, 1400, 740], [4800, 1500, 740]], first: 1, free: true,
    // One foot to about 1600 of width, but at least two: 2400 and 3600 both give 2, and 4800 gives
    // 3. The feet are h - 30 high and so meet the underside of the top.
    parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d, d / 3), h - 30, 30), ...painted('dark', ...spread(w, Math.max(2, Math.round(w / 1600))).map((x) => part(round(x, d / 2, 260, 260, 24), 0, h - 30, true)))],
  },
  { key: 'sidetable', category: 'tables', ifc: [seat, 'TABLE'], sizes: [[450, 450, 500]], free: true, parts: (w, d, h) => [part(round(0, d / 2, w / 2, d / 2, 32), h - 20, 20), ...painted('dark', part(round(0, d / 2, 14, 14, 12), 15, h - 35, true), part(round(0, d / 2, w / 3), 0, 15, true))] },
  { key: 'console', category: 'tables', ifc: [seat, 'TABLE'], sizes: [[1000, 320, 800], [1400, 350, 800]], parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d), h - 30, 30), ...painted('dark', ...legs(w, d, h - 30, 30))] },
  {
    key: 'standingdesk', category: 'tables', ifc: [seat, 'DESK'], sizes: [[1400, 700, 1100], [1600, 800, 1100], [1600, 800, 730]], first: 1,
    // The two stands mirror each other: at 1600 they span -650 to -580 and 580 to 650. Each has a
    // foot 35 high and a column of h - 60 on it, which ends at h - 25, right under the top.
    parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d, 10), h - 25, 25), ...painted('dark', ...[-w / 2 + 150, w / 2 - 220].flatMap((x) => [part(rect(x, x + 70, 40, d - 40), 0, 35, true), part(rect(x, x + 70, d / 2 - 45, d / 2 + 45), 35, h - 60, true)]))],
  },
  {
    key: 'bunkbed', category: 'beds', ifc: [seat, 'BED'], sizes: [[980, 2080, 1650]],
    // Both bunks come from the same steps, begun at 300 and at 1150. The test against 1000 tells
    // them apart: what belongs to the lower one is marked as lying under something, the upper one
    // isn't. The upper mattress ends at 1330, and a further rail at 1450 guards it. These heights
    // are fixed, so h has to stay above 1480 for the posts to reach past that rail.
    parts: (w, d, h) => [...[300, 1150].flatMap((z) => [part(rect(-w / 2 + 30, w / 2 - 30, 30, d - 30), z, 40, z < 1000 || undefined), ...mattress(w, d, z + 40).map((each) => (z < 1000 ? { ...each, under: true } : each)), ...rail(w, d, z)]), ...rail(w, d, 1450), ...legs(w, d, h, 60)],
  },
  { key: 'cot', category: 'beds', colour: 'white', ifc: [seat, 'BED'], sizes: [[660, 1260, 900]], parts: (w, d, h) => [part(rect(-w / 2 + 30, w / 2 - 30, 30, d - 30), 300, 20), ...mattress(w, d, 320), ...rail(w, d, h - 30), ...rail(w, d, 290), ...Array.from({ length: 12 }, (_, i) => 90 + (i * (d - 200)) / 11).flatMap((back) => [-w / 2 + 8, w / 2 - 22].map((x) => part(rect(x, x + 14, back, back + 14), 320, h - 350, true))), ...legs(w, d, h, 40)] },
  { key: 'daybed', category: 'beds', ifc: [seat, 'BED'], sizes: [[2060, 960, 750]], parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d), 120, 160), part(rect(-w / 2, w / 2, 0, 40), 280, h - 280), ...[-w / 2, w / 2 - 40].map((x) => part(rect(x, x + 40, 40, d), 280, h - 280)), ...painted('white', part(rect(-w / 2 + 45, w / 2 - 45, 45, d - 10, 40), 280, 160)), ...painted('cloth', ...[-1, 0, 1].map((i) => part(rect(i * 620 - 290, i * 620 + 290, 50, 190, 60), 440, 290))), ...legs(w, d, 120, 60, 20)] },
  { key: 'sideboard', category: 'storage', ifc: [seat, 'USERDEFINED'], sizes: [[1200, 420, 750], [1600, 420, 750], [2000, 420, 750]], first: 1, parts: (w, d, h) => [carcass(w, d, 140, h - 140), ...fronts(w, d, 140, h - 140, Math.round(w / 400)), ...painted('dark', ...legs(w, d, 140, 30, 60))] },
  { key: 'tvunit', category: 'storage', ifc: [seat, 'USERDEFINED'], sizes: [[1600, 400, 1350], [2000, 400, 1400]], parts: (w, d, h) => [carcass(w, d, 60, 380), ...fronts(w, d, 60, 380, 3), ...painted('dark', part(rect(-w * 0.4, w * 0.4, 60, 100), 520, h - 520), part(rect(-200, 200, 20, 220), 440, 15), part(rect(-40, 40, 70, 90), 455, 65))] },
  { key: 'glasscabinet', category: 'storage', ifc: [seat, 'USERDEFINED'], sizes: [[800, 400, 1900], [1200, 400, 1900]], parts: (w, d, h) => [carcass(w, d, 0, 500), ...fronts(w, d, 0, 500, 2), part(rect(-w / 2, w / 2, 0, 20), 500, h - 500), ...[500, (500 + h) / 2, h - 20].map((z) => part(rect(-w / 2 + 20, w / 2 - 20, 20, d - 30), z, 20, z < h - 20 || undefined)), ...[-w / 2, w / 2 - 20].map((x) => part(rect(x, x + 20, 20, d - 20), 500, h - 500)), ...painted('pane', part(rect(-w / 2 + 4, -2, d - 14, d - 8), 510, h - 520), part(rect(2, w / 2 - 4, d - 14, d - 8), 510, h - 520))] },
  { key: 'coatrack', category: 'storage', ifc: [seat, 'USERDEFINED'], sizes: [[800, 300, 1900], [1200, 300, 1900]], parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, 20), 1200, h - 1200), part(rect(-w / 2, w / 2, 20, d), h - 40, 20), part(rect(-w / 2, w / 2, 0, d), 420, 40, true), ...legs(w, d, 420, 35, 20), ...painted('dark', ...spread(w, Math.round(w / 160)).map((x) => part(rect(x - 8, x + 8, 20, 90), 1560, 16, true)))] },
  { key: 'shoecabinet', category: 'storage', colour: 'white', ifc: [seat, 'USERDEFINED'], sizes: [[700, 250, 1050], [1000, 250, 1050]], parts: (w, d, h) => [carcass(w, d, 0, h), ...fronts(w, d, 40, h - 60, 1, 3)] },
  { key: 'lockers', category: 'storage', colour: 'steel', ifc: [seat, 'USERDEFINED'], sizes: [[900, 500, 1850], [1200, 500, 1850]], parts: (w, d, h) => [carcass(w, d, 0, h), ...fronts(w, d, 80, h - 90, Math.round(w / 300)), ...painted('dark', ...Array.from({ length: Math.round(w / 300) }, (_, i) => part(rect(-w / 2 + i * 300 + 250, -w / 2 + i * 300 + 270, d - 1, d), 1000, 120, true)))] },
  { key: 'piano', category: 'storage', colour: 'dark', ifc: [seat, 'USERDEFINED'], sizes: [[1500, 620, 1220]], parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, 330), 0, h), part(rect(-w / 2, w / 2, 330, d), 620, 90, true), ...[-w / 2, w / 2 - 70].map((x) => part(rect(x, x + 70, 330, d), 0, 620, true)), ...painted('white', part(rect(-w / 2 + 80, w / 2 - 80, 400, d - 20), 710, 15)), ...[-w / 2, w / 2 - 70].map((x) => part(rect(x, x + 70, 330, d), 710, 40))] },
];
