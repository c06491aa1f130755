/// A compiled drawing: what the view paints, with every reference and curve resolved. Coordinates are in drawing
/// units, those of a sheet in its paper units. Point lists are flat: x0, y0, x1, y1 and so on.

import type { Entity } from '../../formats/dwg/entities';
import type { Affine } from './affine';

export interface CompiledDrawing {
  spaces: Space[]; // model space first, then the sheets in the order of their tabs
  layers: DrawingLayer[];
  pictures: { ref: string; name: string; uses: number }[]; // by picture file
  prims: number; // primitives drawn
  notes: string[]; // what was skipped
}

export interface DrawingLayer {
  name: string;
  color: string;
  off: boolean; // off or frozen in the drawing
}

export interface Bounds {
  minX: number; // not finite when there is nothing
  minY: number;
  maxX: number;
  maxY: number;
}

export interface Space {
  key: string; // 'model', or a sheet's own
  name: string;
  kind: 'model' | 'paper';
  bounds: Bounds;
  paper?: Bounds;
  paperUnit?: 'mm' | 'in';
  viewports: SheetViewport[];
  batches: Batch[]; // in drawing order
  images: PlacedPicture[];
  entities: Entity[]; // what `of` in batches points to
}

export interface SheetViewport {
  cx: number; // centre on the paper
  cy: number;
  w: number;
  h: number;
  viewHeight: number; // of model space
  twist: number; // radians
  vx: number; // the model point at its centre
  vy: number;
  hidden: ReadonlySet<string>; // layers that are frozen in it
}

/// Primitives that are painted alike. The lists beside them name the entity that each came from.
export interface Batch {
  layer: string;
  color: string; // "ink", "ground" for what covers others, or "#rrggbb"
  weight: number; // mm
  dashes: readonly number[]; // drawing units, strokes and gaps in turn; none when solid
  stage: number; // a later one covers those before; within one, texts lie over lines and lines over fills
  bounds: Bounds;
  lines: number[][];
  lineOf: number[];
  fills: Fill[];
  fillOf: number[];
  texts: PlacedText[];
  textOf: number[];
}

export interface Fill {
  rings: number[][];
  pattern: false | 'lines' | 'tone'; // false for solid; its lines stand among the batch's; or too fine for lines
}

export interface PlacedText {
  x: number;
  y: number;
  h: number; // of the capitals
  rot: number; // radians
  s: string;
  ha: number; // 0 left, 1 centre, 2 right
  va: number; // 0 baseline, 1 bottom, 2 middle, 3 top
  mirror: boolean; // along its baseline
  stretch: number; // width factor
  run?: number; // the length it is made to fill
}

export interface PlacedPicture {
  m: Affine; // from pixels, x to the right and y down
  w: number; // pixels
  h: number;
  ref: string;
  layer: string;
}

export const noBounds = (): Bounds => ({ minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity });

/// Points further out come from damaged files; shown with them, a drawing would be too small to see.
export const FARTHEST = 1e12;
/// Keeps a coordinate where a canvas can paint it: one that it cannot hold would hide all that shares its path.
export const within = (value: number): number => Math.max(-FARTHEST, Math.min(FARTHEST, value)) || 0;

export function grow(bounds: Bounds, x: number, y: number): void {
  if (!(Math.abs(x) < FARTHEST && Math.abs(y) < FARTHEST)) return;
  if (x < bounds.minX) bounds.minX = x;
  if (x > bounds.maxX) bounds.maxX = x;
  if (y < bounds.minY) bounds.minY = y;
  if (y > bounds.maxY) bounds.maxY = y;
}

export const emptyBounds = ({ minX }: Bounds): boolean => !Number.isFinite(minX);
