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

/// Colours for the classes. Where a palette says nothing, the drawing is black.
export type Palette = Readonly<Partial<Record<PenClass, string>>>;
export const PALETTES = {
  ink: {},
  soft: { openings: '#3a3f45', stairs: '#5c6269', furniture: '#8a9098', dimension: '#5c6269', hatch: '#7d838a' },
  blue: { cutWall: '#12305c', cutSlab: '#12305c', openings: '#1f4f8f', stairs: '#3a6ea8', furniture: '#7096c2', dimension: '#3a6ea8', hatch: '#7096c2' },
  earth: { cutWall: '#3b2a20', cutSlab: '#3b2a20', openings: '#5d4636', stairs: '#7c6450', furniture: '#a38b74', dimension: '#7c6450', hatch: '#b09a82' },
} as const satisfies Record<string, Palette>;

/// The set that suits a scale of 1 : ratio.
export const setForScale = (ratio: number): PenSetKey => (ratio <= 25 ? 'detail' : ratio <= 75 ? 'standard' : ratio <= 150 ? 'fine' : 'hairline');

/// The pen that draws an element of a class, when it is no wall, opening or dimension.
export function penClassOf(cls: string): PenClass {
  const name = cls.toLowerCase();
  const begins = (...starts: string[]) => starts.some((start) => name.startsWith(`ifc${start}`));
  if (begins('slab', 'roof', 'covering', 'plate')) return 'cutSlab';
  if (begins('stair', 'ramp', 'railing')) return 'stairs';
  return begins('furn', 'flow', 'light', 'sanitary', 'geographic') ? 'furniture' : 'cutSlab';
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

/// The ink of a class: a share of its width, lighter by `g`.
export function inkFor({ pens, palette }: { pens: PenWidths; palette?: Palette | null }, pen: PenClass, by = 1, g = 0): Ink {
  const color = palette?.[pen];
  return { w: pens[pen] * by, g, ...(color && { color: tinted(color, 1 - g) }) };
}

/// A colour thinned with the white of the paper.
export function tinted(color: string, share: number): string {
  const [, ...parts] = /^#(..)(..)(..)$/.exec(color) ?? [];
  return parts.length ? `#${parts.map((part) => Math.round(255 + (parseInt(part, 16) - 255) * share).toString(16).padStart(2, '0')).join('')}` : '#ffffff';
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
