/// A piece of a frame as a prism: its section lies across its way, its size says what it is cut from.

import type { Point, Polygon } from '../../base/plane';
import type { Point3 } from '../write/writer';

export type Role =
  | 'stud' | 'studcorner' | 'studbacking' | 'king' | 'jack' | 'cripple' | 'sill' | 'header' | 'plate' | 'topplate' | 'blocking'
  | 'joist' | 'rim' | 'trimmer' | 'rafter' | 'ridge' | 'hip' | 'ceilingjoist' | 'chord' | 'web';

export interface FramePiece {
  role: Role;
  size: string; // of the lumber table, or of an I-joist
  plies: number;
  length: number; // mm, that it is cut to
  section: readonly Point[]; // x along `x`
  at: Point3; // in the plan of its storey, mm
  z: Point3; // its way
  x: Point3;
  long: number; // mm along its way
  over?: true; // it reaches further than the table says
}

/// What a list and a file say of the size: a built-up piece with its plies.
export const sizeText = ({ size, plies }: Pick<FramePiece, 'size' | 'plies'>): string => (plies > 1 ? `${size} × ${plies}` : size);

export function parseSize(text: string): Pick<FramePiece, 'size' | 'plies'> {
  const [, size, plies] = /^(.*?) × (\d+)$/.exec(text) ?? [];
  return size ? { size, plies: Number(plies) } : { size: text, plies: 1 };
}

export const rectangle = (w: number, h: number): Point[] => [[0, 0], [w, 0], [w, h], [0, h]];

export const cross3 = (a: Point3, b: Point3): Point3 => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
export const plus3 = (a: Point3, d: Point3, k: number): Point3 => [a[0] + d[0] * k, a[1] + d[1] * k, a[2] + d[2] * k];

/// The outline of an upright piece in plan.
export const footprint = ({ section, at, z, x }: FramePiece): Polygon => {
  const y = cross3(z, x);
  return section.map(([u, v]): Point => [at[0] + x[0] * u + y[0] * v, at[1] + x[1] * u + y[1] * v]);
};
