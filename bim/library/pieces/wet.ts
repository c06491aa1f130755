/// More for kitchens and bathrooms.

import { appliance, basin, carcass, fronts, painted, part, unit, type Model } from '../joinery';
import { rect, round, type Part } from '../solids';

/**
 * Builds kitchen and bathroom furnishings as solids in millimetres. Each entry of the table gives
 * its sizes as width, depth and height, and its parts function turns one such size into solids.
 * All of them share one frame: x runs from -w / 2 to w / 2, y from 0 at the back to d at the
 * front, z upwards. The small helpers add taps, bowls and handles in that same frame, so their
 * results can be spread straight into a list of parts.
 */
const seat = 'IfcFurniture';
const sanitary = 'IfcSanitaryTerminal';

/**
 * The column rises 180 from z, and the spout reaches 130 forward from its middle, 160 to 176 above
 * z. Callers pass the height of the rim as z, so the tap stands on top of the basin.
 */
const tap = (x: number, back: number, z: number): Part[] => painted('steel', part(round(x, back, 12, 12, 12), z, 180), part(rect(x - 9, x + 9, back, back + 130), z + 160, 16));

/// The bowl of a toilet or a bidet, which hangs on the wall or stands.
function bowl(w: number, d: number, h: number, from: number): Part[] {
  // Shares its middle with the outer outline below, with 55 less at each side and 60 less at front
  // and back. At 360 by 540 the outline has radii of 180 and 226.8, the hole 125 and 166.8. A bowl
  // up to 110 wide would leave no hole.
  const hole = round(0, d * 0.58, w / 2 - 55, d * 0.42 - 60);
  // The ring takes the top 140, and the foot fills what is left down to `from`: with h 400 and
  // `from` 100 it runs from 100 to 260. A 40 thick plate closes the hole underneath. The ring
  // starts at d * 0.16, so the last block bridges the gap to the wall.
  return [
    part(rect(-w * 0.32, w * 0.32, 0, d * 0.6, 50), from, h - from - 140, true),
    { outline: round(0, d * 0.58, w / 2, d * 0.42), hole, z: h - 140, h: 140 },
    part(hole, h - 140, 40, true),
    part(rect(-w / 2 + 40, w / 2 - 40, 0, d * 0.24), h - 140, 140, true),
  ];
}

const handle = (x: number, d: number): Part[] => painted('steel', part(rect(x - 16, x + 16, 0, d), 780, 32), part(rect(x - 16, x + 16, 0, 10), 640, 300, true));

/**
 * What h measures differs between entries. The hood starts at 1600 and the mirror at 1200, so a
 * mirror 700 high ends at 1900, while the radiators end at h above the floor. Stacked heights must
 * meet: the tall unit's fronts run 100 to 720, 720 to 1320 and 1320 to h, so h has to exceed 1320.
 */
export const WET: readonly Model[] = [
  { key: 'tallunit', category: 'kitchen', ifc: [seat, 'USERDEFINED'], sizes: [[600, 600, 2200]], parts: (w, d, h) => [...painted('dark', part(rect(-w / 2, w / 2, 0, d - 70), 0, 100, true)), carcass(w, d, 100, h - 100), ...fronts(w, d, 100, 620, 1), ...fronts(w, d, 1320, h - 1320, 1), ...painted('dark', ...fronts(w, d, 720, 600, 1)), ...painted('steel', part(rect(-w / 2 + 60, w / 2 - 60, d, d + 1), 1200, 16, true))] },
  { key: 'island', category: 'kitchen', ifc: [seat, 'USERDEFINED'], sizes: [[1800, 900, 900], [2400, 1000, 900]], free: true, parts: (w, d, h) => [...unit(w - 60, d - 30, h).map((each) => ({ ...each, under: true })), ...painted('stone', part(rect(-w / 2, w / 2, 0, d), h - 40, 40))] },
  { key: 'hood', category: 'kitchen', colour: 'steel', ifc: ['IfcElectricAppliance', 'KITCHENMACHINE'], sizes: [[600, 480, 800], [900, 480, 800]], parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d), 1600, 60), part(rect(-w / 4, w / 4, 0, d * 0.6), 1660, 120), part(rect(-130, 130, 0, 250), 1780, h - 180)] },
  { key: 'microwave', category: 'kitchen', colour: 'steel', ifc: ['IfcElectricAppliance', 'MICROWAVE'], sizes: [[500, 380, 290]], parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d - 15), 900, h), ...painted('dark', part(rect(-w / 2 + 10, w / 2 - 120, d - 15, d), 910, h - 20))] },
  { key: 'freezer', category: 'kitchen', ifc: ['IfcElectricAppliance', 'FREEZER'], sizes: [[600, 650, 1450], [1100, 650, 850]], parts: appliance },
  { key: 'dryer', category: 'bathroom', ifc: ['IfcElectricAppliance', 'TUMBLEDRYER'], sizes: [[600, 600, 850]], parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d - 15), 0, h), ...painted('dark', part(rect(-w / 2 + 40, w / 2 - 40, d - 15, d), h - 130, 70, true)), part(rect(-190, 190, d - 15, d, 90), 220, 380, true)] },
  { key: 'vanity', category: 'bathroom', ifc: [sanitary, 'WASHHANDBASIN'], sizes: [[800, 480, 850], [1200, 480, 850], [1400, 480, 850]], first: 1, parts: (w, d, h) => {
    const bowls = w > 1000 ? 2 : 1;
    const wide = w / bowls;
    // The cabinet ends at 350 + h - 510 = h - 160, just where the basins begin, so the two numbers
    // must change together. A width of 1200 gives two bowls of 600 from x = -600 and 0, with taps
    // at -300 and 300.
    return [
      ...painted('wood', { ...carcass(w, d, 350, h - 510), under: true }, ...fronts(w, d, 350, h - 510, bowls).map((front) => ({ ...front, under: true }))),
      ...Array.from({ length: bowls }, (_, i) => -w / 2 + i * wide).flatMap((x) => [...basin(x, x + wide, 0, d, [60, 70], h - 160, 160, 120), ...tap(x + wide / 2, 35, h)]),
    ];
  } },
  { key: 'handbasin', category: 'bathroom', ifc: [sanitary, 'WASHHANDBASIN'], sizes: [[400, 250, 850]], parts: (w, d, h) => [...basin(-w / 2, w / 2, 0, d, [60, 30], h - 130, 130, 100), ...tap(-w / 2 + 45, 40, h)] },
  { key: 'wallwc', category: 'bathroom', ifc: [sanitary, 'TOILETPAN'], sizes: [[360, 540, 400]], parts: (w, d, h) => bowl(w, d, h, 100) },
  { key: 'railwc', category: 'bathroom', ifc: [sanitary, 'TOILETPAN'], sizes: [[760, 700, 480]], parts: (w, d, h) => [...bowl(380, d, h, 60), ...handle(-w / 2 + 16, d), ...handle(w / 2 - 16, d)] },
  { key: 'bidet', category: 'bathroom', ifc: [sanitary, 'BIDET'], sizes: [[360, 560, 400]], parts: (w, d, h) => [...bowl(w, d, h, 0), ...tap(0, 50, h)] },
  {
    key: 'freebath', category: 'bathroom', ifc: [sanitary, 'BATH'], sizes: [[1600, 750, 580], [1800, 800, 580]], first: 1, free: true,
    // Here w is the length of the bath. The hole is filled again up to 130, which leaves 450 of
    // depth at h 580, and the steel waste has to start at that same 130 to lie on the bottom.
    parts: (w, d, h) => {
      const hole = round(0, d / 2, w / 2 - 45, d / 2 - 45, 40);
      return [{ outline: round(0, d / 2, w / 2, d / 2, 40), hole, z: 0, h }, part(hole, 0, 130, true), ...painted('steel', part(round(0, d / 2, 28, 28, 16), 130, 6))];
    },
  },
  { key: 'walkinshower', category: 'bathroom', ifc: [sanitary, 'SHOWER'], sizes: [[1200, 900, 2000], [1400, 900, 2000]], parts: (w, d, h) => [...basin(-w / 2, w / 2, 0, d, [10, 30], 0, 40, 25), ...painted('pane', part(rect(-w / 2 + 10, w / 2 - 500, d - 18, d - 10), 40, h - 40), part(rect(-w / 2 + 10, -w / 2 + 18, 10, d - 20), 40, h - 40)), ...painted('steel', part(rect(w / 2 - 130, w / 2 - 30, d / 2 - 50, d / 2 + 50), 15, 4), part(round(0, 25, 12, 12, 12), 900, h - 930), part(round(0, 250, 130), h - 40, 15), part(rect(-10, 10, 20, 250), h - 25, 14))] },
  { key: 'mirror', category: 'bathroom', ifc: [seat, 'USERDEFINED'], sizes: [[600, 140, 700], [900, 140, 700], [1200, 140, 700]], parts: (w, d, h) => [part(rect(-w / 2, w / 2, 0, d - 8), 1200, h), ...painted('pane', part(rect(-w / 2 + 2, w / 2 - 2, d - 8, d), 1202, h - 4))] },
  { key: 'towelradiator', category: 'bathroom', ifc: ['IfcSpaceHeater', 'RADIATOR'], sizes: [[500, 90, 1100], [600, 90, 1700]], first: 1, parts: (w, d, h) => [...[-w / 2, w / 2 - 30].map((x) => part(rect(x, x + 30, d - 40, d - 10), 150, h - 150)), ...Array.from({ length: Math.floor((h - 250) / 75) }, (_, i) => part(rect(-w / 2 + 30, w / 2 - 30, d - 35, d - 15), 200 + i * 75, 22, i > 0 || undefined)), ...[-w / 2 + 8, w / 2 - 22].map((x) => part(rect(x, x + 14, 0, d - 40), h - 100, 14, true))] },
  { key: 'radiator', category: 'bathroom', ifc: ['IfcSpaceHeater', 'RADIATOR'], sizes: [[600, 120, 600], [1000, 120, 600], [1600, 120, 600]], first: 1, parts: (w, d, h) => [...[d - 80, d - 30].map((back) => part(rect(-w / 2, w / 2, back, back + 20), 120, h - 120)), part(rect(-w / 2, w / 2, d - 60, d - 30), h - 20, 20)] },
];
