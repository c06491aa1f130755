/// What furniture is put together from: legs, fronts, carcasses and basins, in millimetres. x runs across a piece from its
/// middle, depths run from its back to its front.

import { rect, type Part } from './solids';

export const CATEGORIES = ['seating', 'tables', 'beds', 'storage', 'kitchen', 'bathroom', 'lighting', 'plants', 'outdoors'] as const;
export type Category = (typeof CATEGORIES)[number];

export type Size = readonly [width: number, depth: number, height: number]; // mm

export const COLOURS = {
  wood: [0.76, 0.6, 0.42], cloth: [0.45, 0.54, 0.6], white: [0.93, 0.93, 0.92], steel: [0.72, 0.74, 0.76], light: [0.98, 0.93, 0.78],
  dark: [0.27, 0.27, 0.28], green: [0.42, 0.56, 0.33], clay: [0.7, 0.45, 0.33], stone: [0.62, 0.61, 0.58], pane: [0.71, 0.82, 0.86],
} as const;
export type Colour = keyof typeof COLOURS;

export interface Model {
  key: string; // its name stands under "item." and the key
  category: Category;
  ifc: readonly [cls: string, predefined: string];
  sizes: readonly Size[];
  first?: number; // the size that is offered first
  ceiling?: true; // it hangs from there
  free?: true; // it stands in the room rather than against a wall
  colour?: Colour; // else that of its category
  parts(width: number, depth: number, height: number): Part[];
}

export const part = (outline: Part['outline'], z: number, h: number, under?: true): Part => ({ outline, z, h, ...(under ? { under } : {}) });

export const legs = (w: number, d: number, h: number, t: number, inset = 0): Part[] =>
  [-w / 2 + inset, w / 2 - inset - t].flatMap((x) => [inset, d - inset - t].map((back) => part(rect(x, x + t, back, back + t), 0, h, true)));

/// Fronts side by side or above each other, with narrow gaps.
export const fronts = (w: number, d: number, z: number, h: number, across: number, up = 1): Part[] =>
  Array.from({ length: across * up }, (_, i) => {
    const [wide, high] = [w / across, h / up];
    const x = -w / 2 + (i % across) * wide;
    return part(rect(x + 2, x + wide - 2, d - 20, d), z + Math.floor(i / across) * high + 2, high - 4);
  });

export const carcass = (w: number, d: number, z: number, h: number): Part => part(rect(-w / 2, w / 2, 0, d - 20), z, h);

export const table: Model['parts'] = (w, d, h) => [part(rect(-w / 2, w / 2, 0, d, 10), h - 30, 30), ...painted('dark', ...legs(w, d, h - 30, 60, 30))];

export function sofa(w: number, d: number, h: number): Part[] {
  const arm = Math.min(180, w / 5);
  const seats = Math.max(1, Math.round((w - 2 * arm) / 750));
  const wide = (w - 2 * arm) / seats;
  return [
    part(rect(-w / 2 + 20, w / 2 - 20, 20, d - 20), 60, 200, true),
    part(rect(-w / 2 + arm, w / 2 - arm, 0, 220, 30), 60, h - 60),
    part(rect(-w / 2, -w / 2 + arm, 0, d, 40), 60, 540),
    part(rect(w / 2 - arm, w / 2, 0, d, 40), 60, 540),
    ...Array.from({ length: seats }, (_, i) => part(rect(-w / 2 + arm + i * wide + 3, -w / 2 + arm + (i + 1) * wide - 3, 223, d - 5, 40), 260, 170)),
  ];
}

export function bed(w: number, d: number): Part[] {
  const pillows = w >= 1300 ? 2 : 1;
  const wide = (w - 80) / pillows;
  return [
    part(rect(-w / 2, w / 2, 0, 50, 10), 0, 950),
    part(rect(-w / 2, w / 2, 50, d), 100, 180),
    ...legs(w, d, 100, 60, 40),
    ...painted('white', part(rect(-w / 2 + 20, w / 2 - 20, 60, d - 20, 50), 280, 200)),
    ...painted('cloth', part(rect(-w / 2 + 10, w / 2 - 10, 620, d - 10, 40), 480, 40)),
    ...painted('white', ...Array.from({ length: pillows }, (_, i) => part(rect(-w / 2 + 55 + i * wide, -w / 2 + 25 + (i + 1) * wide, 110, 520, 70), 480, 110))),
  ];
}

export function shelves(w: number, d: number, h: number): Part[] {
  const levels = Math.max(2, Math.round(h / 350));
  return [
    part(rect(-w / 2, -w / 2 + 20, 0, d), 0, h),
    part(rect(w / 2 - 20, w / 2, 0, d), 0, h),
    part(rect(-w / 2 + 20, w / 2 - 20, 0, 10), 0, h),
    ...Array.from({ length: levels + 1 }, (_, i) => part(rect(-w / 2 + 20, w / 2 - 20, 10, d), (i * (h - 20)) / levels, 20, ...(i < levels ? ([true] as const) : []))),
  ];
}

export const PLINTH = 100;
export const unit = (w: number, d: number, h: number): Part[] => [
  ...painted('dark', part(rect(-w / 2, w / 2, 0, d - 70), 0, PLINTH, true)),
  { ...carcass(w, d, PLINTH, h - PLINTH - 40), under: true },
  ...fronts(w, d, PLINTH, h - PLINTH - 40, w > 600 ? 2 : 1).map((front) => ({ ...front, under: true })),
];

/// A hollow from above, with its floor.
export const basin = (x0: number, x1: number, back: number, front: number, [r, rim]: [number, number], z: number, h: number, deep: number): Part[] => {
  const hole = rect(x0 + rim, x1 - rim, back + rim, front - rim, r);
  return [{ outline: rect(x0, x1, back, front, r + rim / 2), hole, z, h }, part(hole, z, h - deep, true)];
};

export const appliance: Model['parts'] = (w, d, h) => [carcass(w, d, 0, h), ...fronts(w, d, 30, h - 30, 1)];

/// Parts in another colour than the piece.
export const painted = (colour: Colour, ...parts: Part[]): Part[] => parts.map((each) => ({ colour, ...each }));

/// The middles of things that stand evenly across a piece.
export const spread = (w: number, count: number): number[] => Array.from({ length: count }, (_, i) => -w / 2 + ((i + 0.5) * w) / count);
