/// A printed page as plain data: its size and what is drawn on it, in paper millimetres from the lower
/// left corner, y upwards. Whatever goes onto paper (plans, sheets, title blocks, marks) becomes such a
/// list first, and every writer of pages starts from one. A later item lies over an earlier one.

export interface DrawList {
  w: number; // mm
  h: number; // mm
  items: readonly DrawItem[];
}

export type DrawItem = LineItem | FillItem | TextItem | ImageItem;

export type PagePoint = readonly [x: number, y: number];

interface Drawn {
  /// Grey from 0 (black, also when absent) to 1 (white).
  g?: number;
  /// The layer that the item asks for in a CAD drawing.
  layer?: string;
  /// The dimension that the item draws together with its neighbours. Only lists for CAD drawings have it.
  dim?: DrawnDimension;
}

export interface DrawnDimension {
  a: PagePoint; // the points that are measured
  b: PagePoint;
  line: PagePoint; // where the dimension line ends, beside b
  text: PagePoint; // the middle of the figure
  height: number; // mm, of its capitals
}

/// An open polyline; a closed outline repeats its first point at the end.
export interface LineItem extends Drawn {
  t: 'line';
  pts: readonly PagePoint[];
  w: number; // mm
  color?: string; // "#rrggbb", wins over the grey
  dash?: readonly number[]; // mm, drawn and gap in turn
  cloud?: string; // the revision cloud that the line draws
}

/// An area between rings, each closed by itself: a ring within another is a hole.
/// White without a colour is a mask that hides what lies under it.
export interface FillItem extends Drawn {
  t: 'fill';
  polys: readonly (readonly PagePoint[])[];
  color?: string;
  look?: boolean; // the colour is data (a legend's swatch), not a pen
  /// Parallel lines instead of a tone, a distance in mm apart. Only lists for CAD drawings have it: on paper each line stands by itself.
  hatch?: { cross: boolean; gap: number };
}

export interface TextItem extends Drawn {
  t: 'text';
  s: string;
  x: number;
  y: number; // the baseline
  size: number; // points
  align?: 'left' | 'center' | 'right'; // what of the baseline lies on the point; the centre when absent
  bold?: boolean;
  rot?: number; // radians, counter-clockwise about the point
  halo?: number; // mm of white round its letters, for texts that stand on lines
  visual?: true; // its letters are joined and stand in their order on paper already
}

/// A picture, as JPEG in red, green and blue.
export interface ImageItem extends Drawn {
  t: 'image';
  jpeg: Uint8Array;
  px: readonly [width: number, height: number];
  /// Where its lower left, lower right and upper left corners lie.
  corners: readonly [PagePoint, PagePoint, PagePoint];
  clip?: readonly [x0: number, y0: number, x1: number, y1: number]; // the part of the page that it shows in
}

/// Red, green and blue from 0 to 1, or null for a text that is no "#rrggbb" colour.
export function rgbOf(color: string | undefined): [number, number, number] | null {
  if (!color || !/^#[0-9a-f]{6}$/i.test(color)) return null;
  const value = parseInt(color.slice(1), 16);
  return [(value >> 16) / 255, ((value >> 8) & 255) / 255, (value & 255) / 255];
}
