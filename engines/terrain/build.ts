/// Surfaces from surveyed points, and the area of some triangles laid anew between given lines while everything round
/// it stays as it is: so pads are graded in and points are added without moving the ground beside them.

import { Mesh } from './mesh';
import { segHit, type Corner } from './plan';
import { Surface } from './surface';

export interface BuildOptions {
  faces?: ArrayLike<number>; // given triangles, which then stand for themselves
  lines?: readonly (readonly number[])[]; // breaklines as rows of point numbers
  maxEdge?: number; // outer triangles with a longer outer edge are taken off
}

/// `points` is flat: x, y and z of each.
export function buildSurface(points: ArrayLike<number>, { faces, lines = [], maxEdge }: BuildOptions = {}): Surface {
  const count = Math.floor(points.length / 3);
  const [ox, oy] = count ? [Math.round(points[0]), Math.round(points[1])] : [0, 0];
  const [X, Y, Z] = [new Float64Array(count), new Float64Array(count), new Float64Array(count)];
  for (let i = 0; i < count; i++) {
    X[i] = points[3 * i] - ox;
    Y[i] = points[3 * i + 1] - oy;
    Z[i] = points[3 * i + 2];
  }
  if (faces?.length) return new Surface(X, Y, Z, facesOf(X, Y, faces), ox, oy);
  if (count < 3) return new Surface(X, Y, Z, new Uint32Array(), ox, oy);
  const mesh = Mesh.over(X, Y);
  for (const line of lines) for (let i = 1; i < line.length; i++) mesh.constrain(line[i - 1], line[i]);
  if (lines.length) mesh.legalizeAll();
  // as they are read again from a list: without any that has no area
  if (maxEdge === undefined) return new Surface(X, Y, Z, facesOf(X, Y, mesh.tri), ox, oy);
  const keep = new Uint8Array(mesh.tri.length / 3).fill(1);
  mesh.peel(keep, maxEdge);
  return new Surface(X, Y, Z, mesh.tri.filter((_, e) => keep[Math.floor(e / 3)]), ox, oy);
}

/// Given triangles, all anticlockwise, without those that have no area or name no point.
function facesOf(X: Float64Array, Y: Float64Array, faces: ArrayLike<number>): Uint32Array {
  const tris = new Uint32Array(faces.length - (faces.length % 3));
  let at = 0;
  for (let i = 0; i + 2 < faces.length; i += 3) {
    const [a, b, c] = [faces[i], faces[i + 1], faces[i + 2]];
    if (!(a < X.length && b < X.length && c < X.length)) continue;
    const area = (X[b] - X[a]) * (Y[c] - Y[a]) - (Y[b] - Y[a]) * (X[c] - X[a]);
    if (!(Math.abs(area) > 1e-9)) continue;
    tris[at++] = a;
    tris[at++] = area > 0 ? b : c;
    tris[at++] = area > 0 ? c : b;
  }
  return tris.slice(0, at);
}

/// Points and lines between them, ready to build from: positions that repeat are one point, and where lines cross they
/// share a new one, at the height of the first.
export function joinLines(points: readonly Corner[], lines: readonly (readonly Corner[])[]): { points: number[]; lines: number[][] } {
  const flat: number[] = [];
  const known = new Map<string, number>();
  const number = ([x, y, z]: Corner) => {
    const key = `${Math.round(x * 100)},${Math.round(y * 100)}`;
    let at = known.get(key);
    if (at === undefined) {
      known.set(key, (at = flat.length / 3));
      flat.push(x, y, z);
    }
    return at;
  };
  for (const each of points) number(each);
  const rows = lines.map((line) => line.map(number).filter((v, i, all) => v !== all[i - 1]));
  const cuts = crossings(flat, rows, number);
  return {
    points: flat,
    lines: rows.map((row, r) =>
      row.flatMap((v, i) => [v, ...(cuts.get(`${r},${i}`) ?? []).sort((a, b) => a.t - b.t).map(({ v }) => v)]).filter((v, i, all) => v !== all[i - 1]),
    ),
  };
}

interface Cut {
  t: number;
  v: number;
}

/// The points at which pieces of different lines cross, by the piece: its line and the number of its first point.
function crossings(flat: readonly number[], rows: readonly (readonly number[])[], number: (at: Corner) => number): Map<string, Cut[]> {
  const segs = rows.flatMap((row, r) => row.slice(1).map((b, i) => ({ key: `${r},${i}`, a: row[i], b })));
  const box = ({ a, b }: { a: number; b: number }) => [Math.min(flat[3 * a], flat[3 * b]), Math.max(flat[3 * a], flat[3 * b]), Math.min(flat[3 * a + 1], flat[3 * b + 1]), Math.max(flat[3 * a + 1], flat[3 * b + 1])];
  const boxed = segs.map((seg) => ({ seg, box: box(seg) })).sort((p, q) => p.box[0] - q.box[0]);
  const cuts = new Map<string, Cut[]>();
  const add = (key: string, cut: Cut) => cuts.set(key, [...(cuts.get(key) ?? []), cut]);
  let open: typeof boxed = [];
  for (const one of boxed) {
    open = open.filter(({ box }) => box[1] >= one.box[0]);
    for (const other of open) {
      if (other.box[2] > one.box[3] || other.box[3] < one.box[2]) continue;
      const [a, b, c, d] = [other.seg.a, other.seg.b, one.seg.a, one.seg.b].map((v) => 3 * v);
      const hit = segHit(flat[a], flat[a + 1], flat[b], flat[b + 1], flat[c], flat[c + 1], flat[d], flat[d + 1]);
      if (!hit) continue;
      const at = (i: number) => flat[a + i] + (flat[b + i] - flat[a + i]) * hit.t;
      const v = number([at(0), at(1), at(2)]);
      add(other.seg.key, { t: hit.t, v });
      add(one.seg.key, { t: hit.u, v });
    }
    open.push(one);
  }
  return cuts;
}

/// Lays the area of some triangles anew, with further points (in project coordinates) and along given edges. Numbers of
/// vertices count the surface's own first and the added ones after them.
export function relaid(surface: Surface, area: ReadonlySet<number>, added: readonly Corner[], edges: readonly (readonly [number, number])[], also: Iterable<number> = []): Surface {
  const { tris } = surface;
  const before = surface.X.length;
  const flat = added.flat();
  const [x, y] = [0, 1].map((axis) => (v: number) => (v < before ? surface.corner(v)[axis] : flat[3 * (v - before) + axis]));

  // the border of the area stays an edge, so that the triangles beside it fit on
  const sides = new Map<number, [number, number]>();
  for (const t of area) {
    for (let i = 0; i < 3; i++) {
      const [a, b] = [tris[3 * t + i], tris[3 * t + ((i + 1) % 3)]];
      const key = surface.edgeKey(a, b);
      if (!sides.delete(key)) sides.set(key, [a, b]);
    }
  }
  const all = [...sides.values(), ...edges];
  const numbers = [...new Set([...all.flat(), ...also, ...added.map((_, i) => before + i)])];
  const local = new Map(numbers.map((v, i) => [v, i]));
  const mesh = Mesh.over(Float64Array.from(numbers, (v) => x(v) - surface.ox), Float64Array.from(numbers, (v) => y(v) - surface.oy));
  for (const [a, b] of all) mesh.constrain(local.get(a)!, local.get(b)!);
  mesh.legalizeAll();

  const laid: number[] = [];
  for (let t = 0; t < mesh.tri.length; t += 3) {
    const [a, b, c] = [numbers[mesh.tri[t]], numbers[mesh.tri[t + 1]], numbers[mesh.tri[t + 2]]];
    const under = surface.triangleAt((x(a) + x(b) + x(c)) / 3, (y(a) + y(b) + y(c)) / 3);
    if (under >= 0 && area.has(under)) laid.push(a, b, c);
  }
  // the new ones take the numbers of the old ones; what is left of those, the last ones take
  const free = [...area].sort((a, b) => a - b);
  const count = surface.nT + laid.length / 3 - free.length;
  const patch: number[] = [];
  for (let i = 0; i < laid.length; i += 3) patch.push(i / 3 < free.length ? free[i / 3] : surface.nT + i / 3 - free.length, laid[i], laid[i + 1], laid[i + 2]);
  const open = free.slice(laid.length / 3).filter((t) => t < count);
  for (let t = count; t < surface.nT && open.length; t++) if (!area.has(t)) patch.push(open.pop()!, tris[3 * t], tris[3 * t + 1], tris[3 * t + 2]);
  return surface.patched(flat, count, patch);
}
