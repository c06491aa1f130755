/// The solids of a ramp: strips that run along it at even heights above or below its surface, and railings. Straight
/// strips are swept solids; those round a curve are closed meshes with a warped top.

import { add, direction, left, mul, type Point } from '../../../base/plane';
import type { ModelWriter } from '../../write/writer';
import { stations, type RampLayout, type RampPiece } from './ramp-layout';

export interface Strip {
  from: number; // mm to the left of the centre line
  to: number;
  low: number; // mm above the surface
  high: number;
}

export interface SlabMesh {
  positions: number[]; // x, y, z after x, y, z
  indices: number[]; // triangles that look outwards
}

/// A strip of one piece as a closed mesh. Its walls and ends are upright, its top and underside follow the surface.
export function stripMesh(layout: RampLayout, { s0, s1, z0, z1 }: RampPiece, { from, to, low, high }: Strip): SlabMesh {
  const along = stations(layout, s0, s1);
  const positions: number[] = [];
  for (const s of along) {
    const z = z0 + ((z1 - z0) * (s - s0)) / (s1 - s0);
    for (const [off, up] of [[from, low], [to, low], [to, high], [from, high]]) positions.push(...layout.at(s, off), z + up);
  }
  const indices: number[] = [];
  const quad = (a: number, b: number, c: number, d: number) => indices.push(a, b, c, a, c, d);
  for (let i = 0; i + 1 < along.length; i++) {
    const [p, q] = [4 * i, 4 * i + 4];
    quad(p, p + 1, q + 1, q); // the underside
    quad(p + 1, p + 2, q + 2, q + 1);
    quad(p + 3, q + 3, q + 2, p + 2); // split like the underside, so that the slab is as thick everywhere
    quad(p + 3, p, q, q + 3);
  }
  const last = positions.length / 3 - 4;
  quad(3, 2, 1, 0);
  quad(last, last + 1, last + 2, last + 3);
  return { positions, indices };
}

/// Strips of one piece as items of one representation.
export function pieceItems(w: ModelWriter, layout: RampLayout, piece: RampPiece, strips: readonly Strip[], curved: boolean): { type: string; items: number[] } {
  if (curved) {
    const meshes = strips.map((strip) => w.bodyItems({ type: 'mesh', ...stripMesh(layout, piece, strip) }));
    return { type: meshes[0].type, items: meshes.flatMap(({ items }) => items) };
  }
  const { s0, s1, z0, z1 } = piece;
  const long = s1 - s0;
  const items = strips.map(({ from, to, low, high }) => {
    const side = w.profile([[0, low], [long, z1 - z0 + low], [long, z1 - z0 + high], [0, high]]);
    return w.extrudeAt(side, upright(w, layout, s0, to, z0), to - from);
  });
  return { type: 'SweptSolid', items };
}

/// A frame at the ramp's side whose x runs along it and whose y stands up; solids grow to the right.
function upright(w: ModelWriter, layout: RampLayout, s: number, off: number, z: number): number {
  const [x, y] = layout.at(s, off);
  const u = direction(layout.heading(s));
  return w.axisFrame([x, y, z], [u[1], -u[0], 0], [u[0], u[1], 0]);
}

const RAIL = 900; // mm, of its top above the surface
const BAR = 40; // mm
const POSTS = 1500; // mm between them

/// The outline of a railing seen from its side: posts under a rail, along a length that rises evenly.
export function railOutline(long: number, rise: number): Point[] {
  const z = (s: number) => (rise * s) / long;
  const n = Math.max(1, Math.ceil(long / POSTS));
  const under: Point[] = [];
  for (let i = 0; i <= n; i++) {
    const at = (i * (long - BAR)) / n;
    const foot: Point[] = [[at, z(at)], [at + BAR, z(at + BAR)]];
    const head: Point[] = [[at, z(at) + RAIL - BAR], [at + BAR, z(at + BAR) + RAIL - BAR]];
    under.push(...(i ? [head[0]] : []), ...foot, ...(i < n ? [head[1]] : []));
  }
  return [...under, [long, rise + RAIL], [0, RAIL]];
}

/// The railing on one side of a piece, one solid for each straight stretch.
export function railItems(w: ModelWriter, layout: RampLayout, { s0, s1, z0, z1 }: RampPiece, off: number): number[] {
  const along = stations(layout, s0, s1);
  const height = (s: number) => z0 + ((z1 - z0) * (s - s0)) / (s1 - s0);
  return along.slice(1).map((to, i) => {
    const from = along[i];
    const [a, b] = [layout.at(from, off), layout.at(to, off)];
    const long = Math.hypot(b[0] - a[0], b[1] - a[1]);
    const u: Point = [(b[0] - a[0]) / long, (b[1] - a[1]) / long];
    const [x, y] = add(a, mul(left(u), BAR / 2));
    const frame = w.axisFrame([x, y, height(from)], [u[1], -u[0], 0], [u[0], u[1], 0]);
    return w.extrudeAt(w.profile(railOutline(long, height(to) - height(from))), frame, BAR);
  });
}
