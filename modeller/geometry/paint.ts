/// What a face is painted with: a colour, or a picture of the model and how it lies. A picture is written as
/// "img:t2p;#a0522d;…" with its mean colour and two rows of four numbers: a point's place in the picture is each row
/// times [x, y, z, 1], from the lower left corner, and 1 is the picture's whole width or height.

import { frame } from './def';
import { cross, dot, length, type Matrix, scale, unit, type Vec3 } from './vec';

export type Row = readonly [number, number, number, number];

export interface Picture {
  id: string;
  u: Row;
  v: Row;
  avg?: string; // "#rrggbb"
}

const FORM = /^img:([a-z0-9]{1,24});(#[0-9a-f]{6})?;((?:-?[\d.]+(?:e-?\d+)? ){7}-?[\d.]+(?:e-?\d+)?)$/;
const UNKNOWN = '#b8b2a6'; // for a picture of which no colour is known

/// So coarse that triangles of one plane agree, and a thousandth of a picture at a hundred metres.
const tidy = (value: number): number => Number(value.toFixed(5)) + 0;

export const imagePaint = (id: string, u: readonly number[], v: readonly number[], avg?: string | null): string => `img:${id};${avg ?? ''};${[...u, ...v].map(tidy).join(' ')}`;

export function readPicture(paint: string | undefined): Picture | null {
  const found = paint?.startsWith('img:') && FORM.exec(paint);
  if (!found) return null;
  const rows = found[3].split(' ').map(Number);
  return rows.every(Number.isFinite) ? { id: found[1], u: rows.slice(0, 4) as unknown as Row, v: rows.slice(4) as unknown as Row, ...(found[2] && { avg: found[2] }) } : null;
}

export const isPaint = (value: unknown): value is string => typeof value === 'string' && (/^#[0-9a-f]{6}$/i.test(value) || readPicture(value) !== null);

/// The paint as one colour, for what shows no pictures.
export function plainPaint(paint: string | undefined): string | undefined {
  const picture = readPicture(paint);
  return picture ? (picture.avg ?? UNKNOWN) : paint;
}

const across = ([x, y, z]: Row): Vec3 => [x, y, z];

/// How a picture lies on a face. Where it would run into streaks, as on the side that a push made of a painted face, it
/// lies upright in its own size.
export function onFace(picture: Picture, n: Vec3): Pick<Picture, 'u' | 'v'> {
  const [u, v] = [across(picture.u), across(picture.v)];
  const out = cross(u, v);
  if (length(out) > 0 && Math.abs(dot(unit(out), n)) > 0.5) return picture;
  return tiled(n, 1 / (length(u) || 1), 1 / (length(v) || 1));
}

/// A picture of a width and height in metres, upright on a face.
export function tiled(n: Vec3, width: number, height: number): { u: Row; v: Row } {
  const axes = frame(n);
  return { u: [...scale(axes.u, 1 / width), 0], v: [...scale(axes.v, 1 / height), 0] };
}

/// The paint of a face that was moved by a matrix, whose inverse is given: the picture goes along.
export function movedPaint(paint: string | undefined, inverse: Matrix): string | undefined {
  const picture = readPicture(paint);
  if (!picture) return paint;
  const moved = (row: Row) => [0, 1, 2, 3].map((column) => row.reduce((sum, value, i) => sum + value * inverse[column * 4 + i], 0));
  return imagePaint(picture.id, moved(picture.u), moved(picture.v), picture.avg);
}

/// The paint that gives the corners of a face their places in a picture, or null when they all lie in one line.
export function imagePaintFit(id: string, pts: readonly Vec3[], uvs: readonly (readonly [number, number])[], n: Vec3, avg: string | null = null): string | null {
  for (let i = 0; i < pts.length; i++) {
    for (let j = i + 1; j < pts.length; j++) {
      for (let k = j + 1; k < pts.length; k++) {
        const rows = [i, j, k].map((at) => [...pts[at], 1]);
        const [u, v] = [0, 1].map((side) => solve([...rows.map((row, at) => [...row, uvs[[i, j, k][at]][side]]), [...n, 0, 0]]));
        if (u && v && [...u, ...v].every(Number.isFinite)) return imagePaint(id, u, v, avg);
      }
    }
  }
  return null;
}

/// Four equations, each with its right side last (Gauss and Jordan, with the largest pivot).
function solve(rows: number[][]): number[] | null {
  for (let column = 0; column < 4; column++) {
    let best = column;
    for (let row = column + 1; row < 4; row++) if (Math.abs(rows[row][column]) > Math.abs(rows[best][column])) best = row;
    if (Math.abs(rows[best][column]) < 1e-12) return null;
    [rows[column], rows[best]] = [rows[best], rows[column]];
    for (let row = 0; row < 4; row++) {
      const k = row === column ? 0 : rows[row][column] / rows[column][column];
      if (k) rows[row] = rows[row].map((value, i) => value - k * rows[column][i]);
    }
  }
  return rows.map((row, i) => row[4] / row[i]);
}
