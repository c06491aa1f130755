/// Light, plants, and what stands outside.

import { legs, painted, part, spread, type Model } from '../joinery';
import { rect, round, type Part } from '../solids';

/**
 * Builds lamps, plants and outdoor furniture from upright solids, in millimetres, with x counted
 * from the middle, depth from the back and z from the bottom. Round or tapering shapes are
 * approached by stacking: pots, tree crowns, globes and parasols are slices whose radius changes
 * from one to the next. The helpers make such stacks for a given width, centre and starting
 * height, and the entries put them on top of each other, so the end of one has to be the start of
 * the next.
 */
const seat = 'IfcFurniture';
/**
 * Sets the class of the lamps in this list; plants, bins and stands share the furniture class
 * instead.
 */
const light = 'IfcLightFixture';

/// A pot that widens upwards, with earth in it.
function pot(w: number, back: number, h: number): Part[] {
  // More steps make a smoother slope and more parts. The radii and heights below follow from this
  // number, so it can be changed alone.
  const steps = 4;
  // The radius grows from 81.25 % to the full half width: a pot 240 wide gets 97.5, 105, 112.5 and
  // 120. Each ring starts where the last one ended, at i * h / steps. All but the top ring are
  // marked as lying under another, since the wider ring above covers them.
  return painted('clay', ...Array.from({ length: steps }, (_, i) => part(round(0, back, (w / 2) * (0.75 + (0.25 * (i + 1)) / steps)), (i * h) / steps, h / steps, i < steps - 1 || undefined)));
}

/// A crown of rounds, each with its share of the width and how far up it begins.
const crown = (w: number, back: number, z: number, h: number, shares: readonly number[]): Part[] =>
  shares.map((share, i) => part(round(0, back, (w / 2) * share, (w / 2) * share, 12), z + (i * h) / shares.length, h / shares.length, share < Math.max(...shares) || undefined));

/// Leaves that point to all sides like a star.
const leaves = (w: number, back: number, z: number, h: number, count: number): Part[] =>
  Array.from({ length: count }, (_, i) => {
    // The leaves share the full turn evenly, 40 degrees apart for nine of them. The extra 0.2
    // radians, about 11 degrees, turn the whole star, so that the nine leaves of the palm don't
    // line up with the axes.
    const angle = (i * 2 * Math.PI) / count + 0.2;
    // Worked out once for a leaf, as its four corners all turn by the same angle.
    const [c, s] = [Math.cos(angle), Math.sin(angle)];
    // Turns a point given along and across the leaf, then moves it to the centre of the plant.
    // That centre lies at -back because outlines count forward from the back as negative y; with a
    // plus the leaves would stand behind the trunk.
    const at = (along: number, side: number): [number, number] => [along * c - side * s, -back + along * s + side * c];
    // A kite, its corners in order around the edge. At a width of 1000 it starts 40 from the
    // centre, is 120 wide at 250 and ends at 497, just inside the half width of 500. The remainder
    // by 3 spreads the leaves over three layers, each a third of h: in the palm of 1800 these are
    // 228 high, from 1116 up. Nine leaves put three in each layer, and neighbours never share one.
    return part([at(w * 0.04, 0), at(w * 0.25, -w * 0.06), at(w * 0.497, 0), at(w * 0.25, w * 0.06)], z + (i % 3) * (h / 3), h / 3);
  });

/**
 * Lamps marked for the ceiling are built from their lowest point up, with h as the top: in the
 * linear light of 900 the body takes 0 to 60, the cords 60 to 880 and the plate the last 20. The
 * wall lamp differs, as its parts start at a fixed 1700 and h measures the lamp alone. Counts
 * follow the width: spots of 1000 get round(1000 / 350) = 3 heads, a planter of 1500 gets 6
 * plants, every second one 120 lower. Where a trunk or post stands on something, its height is
 * reduced by what is below.
 */
export const OUTSIDE: readonly Model[] = [
  { key: 'spots', category: 'lighting', ifc: [light, 'DIRECTIONSOURCE'], sizes: [[1000, 90, 160], [1500, 90, 160]], ceiling: true, free: true, parts: (w, d, h) => [...painted('dark', part(rect(-w / 2, w / 2, d / 2 - 18, d / 2 + 18), h - 25, 25)), ...spread(w, Math.round(w / 350)).map((x) => part(round(x, d / 2, 40, 40, 16), 0, h - 25))] },
  { key: 'linearlight', category: 'lighting', ifc: [light, 'DIRECTIONSOURCE'], sizes: [[1200, 70, 900], [1500, 70, 900]], ceiling: true, free: true, parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d), 0, 60), ...painted('dark', ...[-w / 3, w / 3].map((x) => part(round(x, d / 2, 2, 2, 6), 60, h - 80, true)), part(rect(-w / 3 - 40, w / 3 + 40, d / 2 - 25, d / 2 + 25), h - 20, 20, true))] },
  { key: 'globe', category: 'lighting', ifc: [light, 'POINTSOURCE'], sizes: [[350, 350, 800], [500, 500, 900]], ceiling: true, free: true, parts: (w, d, h) => [...[0.55, 0.85, 1, 0.85, 0.55].map((share, i) => part(round(0, d / 2, (w / 2) * share), (i * w) / 5, w / 5, share < 1 || undefined)), ...painted('dark', part(round(0, d / 2, 4, 4, 8), w, h - w - 25, true), part(round(0, d / 2, 50, 50, 16), h - 25, 25, true))] },
  { key: 'walllamp', category: 'lighting', ifc: [light, 'POINTSOURCE'], sizes: [[120, 130, 280]], parts: (w, d, h) => [...painted('dark', part(rect(-35, 35, 0, 20), 1700, h), part(rect(-10, 10, 20, d - w / 2), 1700 + h / 2, 15, true)), part(round(0, d - w / 2, w / 2), 1720, h - 40)] },
  { key: 'bollard', category: 'lighting', ifc: [light, 'POINTSOURCE'], sizes: [[160, 160, 800]], free: true, parts: (w, d, h) => [...painted('dark', part(round(0, d / 2, w / 2), 0, h - 150, true), part(round(0, d / 2, w / 2), h - 25, 25)), part(round(0, d / 2, w / 2 - 15), h - 150, 125, true)] },
  { key: 'streetlamp', category: 'lighting', colour: 'steel', ifc: [light, 'POINTSOURCE'], sizes: [[260, 1200, 4500], [260, 1500, 6000]], free: true, parts: (w, d, h) => [part(round(0, 80, 80), 0, 200), part(round(0, 80, 50), 200, h - 200), part(rect(-30, 30, 80, d - 500), h - 60, 60), ...painted('light', part(rect(-w / 2, w / 2, d - 520, d, 60), h - 90, 70))] },

  { key: 'potplant', category: 'plants', ifc: [seat, 'USERDEFINED'], sizes: [[400, 400, 700]], free: true, parts: (w, d, h) => [...pot(w * 0.6, d / 2, h * 0.4), ...crown(w, d / 2, h * 0.4, h * 0.6, [0.5, 0.85, 1, 0.8, 0.45])] },
  { key: 'palm', category: 'plants', ifc: [seat, 'USERDEFINED'], sizes: [[1000, 1000, 1800], [1400, 1400, 2300]], free: true, parts: (w, d, h) => [...pot(w * 0.4, d / 2, 380), ...painted('wood', part(round(0, d / 2, 35, 35, 10), 380, h * 0.62 - 380, true)), ...leaves(w, d / 2, h * 0.62, h * 0.38, 9)] },
  { key: 'ficus', category: 'plants', ifc: [seat, 'USERDEFINED'], sizes: [[800, 800, 1900]], free: true, parts: (w, d, h) => [...pot(w * 0.5, d / 2, 380), ...painted('wood', part(round(0, d / 2, 20, 20, 10), 380, 320, true)), ...crown(w, d / 2, 700, h - 700, [0.6, 0.95, 1, 0.9, 0.7, 0.35])] },
  { key: 'cactus', category: 'plants', ifc: [seat, 'USERDEFINED'], sizes: [[360, 360, 1000]], free: true, parts: (w, d, h) => [...pot(w, d / 2, 260), part(round(0, d / 2, 65, 65, 12), 260, h - 260), ...[-1, 1].flatMap((side) => [part(rect(Math.min(side * 60, side * 150), Math.max(side * 60, side * 150), d / 2 - 30, d / 2 + 30), 520 + side * 60, 60), part(round(side * 145, d / 2, 32, 32, 10), 520 + side * 60, 240)])] },
  { key: 'planterbox', category: 'plants', ifc: [seat, 'USERDEFINED'], sizes: [[1000, 400, 950], [1500, 400, 950]], parts: (w, d, h) => [...painted('stone', part(rect(-w / 2, w / 2, 0, d), 0, 450)), ...spread(w, Math.round(w / 250)).map((x, i) => part(round(x, d / 2, 120, 150, 10), 450, h - 450 - (i % 2) * 120))] },
  { key: 'hedge', category: 'plants', ifc: [seat, 'USERDEFINED'], sizes: [[1000, 400, 1100], [2000, 500, 1600]], free: true, parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d, 60), 40, h - 40), ...painted('wood', part(rect(-w / 2 + 60, w / 2 - 60, d / 2 - 20, d / 2 + 20), 0, 40, true))] },
  { key: 'pottree', category: 'plants', ifc: [seat, 'USERDEFINED'], sizes: [[1100, 1100, 2300], [1500, 1500, 3000]], free: true, parts: (w, d, h) => [...pot(w * 0.5, d / 2, 500), ...painted('wood', part(round(0, d / 2, 40, 40, 10), 500, h * 0.25, true)), ...crown(w, d / 2, 500 + h * 0.25, h * 0.75 - 500, [0.55, 0.9, 1, 0.9, 0.55])] },

  { key: 'sunlounger', category: 'outdoors', colour: 'wood', ifc: [seat, 'CHAIR'], sizes: [[680, 1950, 850]], free: true, parts: (w, d, h) => [part(rect(-w / 2, w / 2, 500, d), 280, 50), ...Array.from({ length: 4 }, (_, i) => part(rect(-w / 2, w / 2, 90 + i * 102, 90 + (i + 1) * 102), h - 120 - i * 110, 60)), ...legs(w, d, 280, 50, 40), ...painted('white', part(rect(-w / 2 + 20, w / 2 - 20, 510, d - 20, 30), 330, 60))] },
  { key: 'parasol', category: 'outdoors', colour: 'cloth', ifc: [seat, 'USERDEFINED'], sizes: [[2500, 2500, 2500], [3500, 3500, 2700]], free: true, parts: (w, d, h) => [...[1, 0.75, 0.5, 0.25].map((share, i) => part(round(0, d / 2, (w / 2) * share, (w / 2) * share, 8), h - 400 + i * 90, 90)), ...painted('wood', part(round(0, d / 2, 25, 25, 12), 60, h - 460, true)), ...painted('stone', part(round(0, d / 2, 250), 0, 60, true))] },
  { key: 'picnic', category: 'outdoors', colour: 'wood', ifc: [seat, 'TABLE'], sizes: [[1800, 1500, 750]], free: true, parts: (w, d, h) => [part(rect(-w / 2, w / 2, d / 2 - 370, d / 2 + 370), h - 45, 45), ...[0, d - 260].map((back) => part(rect(-w / 2, w / 2, back, back + 260), 410, 45)), ...[-w / 2 + 250, w / 2 - 330].flatMap((x) => [part(rect(x, x + 80, d / 2 - 300, d / 2 + 300), 0, h - 45, true), part(rect(x, x + 80, 60, d - 60), 340, 70, true)])] },
  { key: 'grill', category: 'outdoors', colour: 'dark', ifc: ['IfcElectricAppliance', 'USERDEFINED'], sizes: [[1250, 600, 1150]], parts: (w, d, h) => [part(rect(-330, 330, 40, d), 120, 700), part(rect(-330, 330, 20, d, 120), 820, h - 820), ...painted('steel', ...[-w / 2, 340].map((x) => part(rect(x, x + w / 2 - 340, 60, d - 40), 870, 35))), ...[-300, 240].flatMap((x) => [60, d - 100].map((back) => part(rect(x, x + 60, back, back + 60), 0, 120, true)))] },
  { key: 'bikestand', category: 'outdoors', ifc: [seat, 'USERDEFINED'], sizes: [[900, 60, 850]], free: true, parts: (w, d, h) => [...[-w / 2, w / 2 - 50].map((x) => part(rect(x, x + 50, 5, d - 5), 0, h - 50)), part(rect(-w / 2, w / 2, 5, d - 5), h - 50, 50)] },
  { key: 'litterbin', category: 'outdoors', ifc: [seat, 'USERDEFINED'], sizes: [[420, 420, 900]], free: true, parts: (w, d, h) => [part(round(0, d / 2, w / 2), 0, h - 160), ...painted('dark', part(round(0, d / 2, w / 2 - 30), h - 160, 130, true), part(round(0, d / 2, w / 2), h - 30, 30))] },
  { key: 'wheeliebin', category: 'outdoors', colour: 'dark', ifc: [seat, 'USERDEFINED'], sizes: [[580, 730, 1070]], parts: (w, d, h) => [part(rect(-w / 2 + 40, w / 2 - 40, 60, d - 60), 60, h - 160), part(rect(-w / 2, w / 2, 0, d, 30), h - 100, 100), ...[-w / 2 + 40, w / 2 - 90].map((x) => part(rect(x, x + 50, 10, 210), 0, 200, true))] },
];
