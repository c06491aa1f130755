/// The pens of a drawing on paper: a width for each class of what is drawn, and the colours that views name by their
/// tokens. A set suits a range of scales: what reads well at 1:20 is a blot at 1:200.

import type { Marks, ScenePen } from '../../plan/scene/scene';

export const PEN_CLASSES = ['cutWall', 'cutSlab', 'openings', 'stairs', 'furniture', 'dimension', 'hatch'] as const;
export type PenClass = (typeof PEN_CLASSES)[number];
export type PenWidths = Readonly<Record<PenClass, number>>; // mm

export const PEN_SETS = {
  detail: { cutWall: 0.7, cutSlab: 0.7, openings: 0.35, stairs: 0.25, furniture: 0.18, dimension: 0.18, hatch: 0.13 },
  standard: { cutWall: 0.5, cutSlab: 0.5, openings: 0.25, stairs: 0.18, furniture: 0.13, dimension: 0.13, hatch: 0.09 },
  fine: { cutWall: 0.35, cutSlab: 0.35, openings: 0.18, stairs: 0.13, furniture: 0.1, dimension: 0.1, hatch: 0.07 },
  hairline: { cutWall: 0.25, cutSlab: 0.25, openings: 0.13, stairs: 0.1, furniture: 0.07, dimension: 0.1, hatch: 0.05 },
} as const satisfies Record<string, PenWidths>;
export type PenSetKey = keyof typeof PEN_SETS;

/// The set that suits a scale of 1 : ratio.
export const setForScale = (ratio: number): PenSetKey => (ratio <= 25 ? 'detail' : ratio <= 75 ? 'standard' : ratio <= 150 ? 'fine' : 'hairline');

/// The pen that draws an element of a class, when it is no wall, opening or dimension.
export function penClassOf(cls: string): PenClass {
  const name = cls.toLowerCase();
  const begins = (...starts: string[]) => starts.some((start) => name.startsWith(`ifc${start}`));
  if (begins('slab', 'roof', 'covering', 'plate')) return 'cutSlab';
  if (begins('stair', 'ramp', 'railing')) return 'stairs';
  return begins('furn', 'flow', 'light', 'sanitary') ? 'furniture' : 'cutSlab';
}

/// The colours that pens name, as they are on white paper.
const COLOURS: Readonly<Record<string, string>> = {
  ink: '#000000', 'ink-3': '#6b6c66', 'layer-red': '#c9453c', 'layer-orange': '#c8691d', 'layer-ochre': '#a9791f', 'layer-green': '#2f8a5b',
  'layer-cyan': '#1f8ba0', 'layer-blue': '#2f6fd0', 'layer-violet': '#7657c4', 'layer-magenta': '#b5478f',
};
const PX = 0.28; // mm for a pixel of a view's pen
const DASHES: Readonly<Record<string, readonly number[]>> = { dashed: [2, 1.2], dotted: [0.4, 0.8], dashdot: [3, 1, 0.6, 1] }; // mm
export const OVERHEAD = [1.8, 1.1]; // mm: what lies above the cut

export interface Ink {
  w: number; // mm
  g: number;
  color?: string;
  dash?: readonly number[];
}

export const FADED = 0.62;
export const isFaint = ({ ht, faded, pale }: Marks): boolean => !!(ht || faded || pale);

/// What a line is drawn with: the drawing's own pen, or the one that the view gives it.
export function inkOf({ pen, ...marks }: Marks, usual: Ink): Ink {
  const ink = pen ? ownPen(pen, usual) : usual;
  return isFaint(marks) ? { w: ink.w, dash: ink.dash, g: FADED } : ink;
}

export function ownPen({ w, dash, color }: ScenePen, usual: Ink): Ink {
  const named = color.startsWith('#') ? color : COLOURS[color];
  return { ...usual, ...(w && { w: w * PX }), ...(DASHES[dash] && { dash: DASHES[dash] }), ...(named && { color: named }) };
}
