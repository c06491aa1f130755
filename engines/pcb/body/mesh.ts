/// Solids of the board as closed triangle meshes. Heights count from the board's lower face, in millimetres.

import { subtract, union } from '../geometry/areas';
import { add, anticlockwise, areaOf, boxCorners, clockwise, inPolygon, rodPolygon, turn, turned, type Point, type Polygon } from '../geometry/plane';
import { triangulate } from '../geometry/triangulate';
import type { Board, Drill, Part, WorldPad } from '../board/board';
import { partHeight } from '../board/height';

export interface Mesh {
  positions: number[]; // x, y, z of every vertex
  indices: number[]; // three vertices for each triangle, counter-clockwise from outside
}

/// A named solid between two heights.
export interface PrismBody {
  name: string;
  kind: string;
  outer: Point[];
  z0: number;
  z1: number;
}

export type Axes = 'zup' | 'yup'; // the second one has the board lie in x and -z

export interface BoardLoops {
  outer: Point[]; // counter-clockwise
  cutouts: Point[][]; // clockwise
  rounds: (Pick<Drill, 'x' | 'y' | 'id' | 'plated'> & { r: number })[];
}

export function boardLoops(board: Board): BoardLoops {
  return {
    outer: anticlockwise(board.outline),
    cutouts: board.cutouts.filter((poly) => poly.length > 2).map(clockwise),
    rounds: board
      .drills()
      .filter(({ x, y, drill }) => drill > 0 && inPolygon(board.outline, [x, y]))
      .map(({ x, y, drill, id, plated }) => ({ x, y, r: drill / 2, id, plated })),
  };
}

/// A convex polygon drawn up from z0 to z1.
export function convexPrism(polygon: Polygon, z0: number, z1: number): Mesh {
  const ring = anticlockwise(polygon);
  const n = ring.length;
  const indices: number[] = [];
  for (let i = 1; i + 1 < n; i++) indices.push(0, i, i + 1, n, n + i + 1, n + i);
  for (let i = 0; i < n; i++) {
    const j = (i + 1) % n;
    indices.push(n + i, n + j, j, n + i, j, i);
  }
  return { positions: [...ring.flatMap(([x, y]) => [x, y, z1]), ...ring.flatMap(([x, y]) => [x, y, z0])], indices };
}

/// A polygon with holes drawn up from z0 to z1.
export function prismMesh(outer: Polygon, holes: readonly Polygon[], z0: number, z1: number, axes: Axes = 'zup'): Mesh {
  const { points, triangles } = triangulate(outer, holes);
  const n = points.length;
  const indices = triangles.flatMap(([a, b, c]) => [a, b, c, n + a, n + c, n + b]);
  let start = 0;
  for (const { length } of [outer, ...holes]) {
    for (let i = 0; i < length; i++) {
      const [a, b] = [start + i, start + ((i + 1) % length)];
      indices.push(n + a, n + b, b, n + a, b, a);
    }
    start += length;
  }
  const at = ([x, y]: Point, z: number) => (axes === 'yup' ? [x, z, -y] : [x, y, z]);
  return { positions: [...points.flatMap((p) => at(p, z1)), ...points.flatMap((p) => at(p, z0))], indices };
}

/// The outline of a piece of track: half a circle around b, then one around a.
export function stadium(a: Point, b: Point, width: number, segments = 6): Point[] {
  const side = Math.atan2(b[1] - a[1], b[0] - a[0]) - Math.PI / 2;
  const half = (centre: Point, from: number) =>
    Array.from({ length: segments + 1 }, (_, i): Point => add(centre, [(width / 2) * Math.cos(from + (i * Math.PI) / segments), (width / 2) * Math.sin(from + (i * Math.PI) / segments)]));
  return [...half(b, side), ...half(a, side + Math.PI)];
}

export function padOutline({ x, y, w, h, rot, shape }: Pick<WorldPad, 'x' | 'y' | 'w' | 'h' | 'rot' | 'shape'>, segments = 24): Point[] {
  if (shape === 'circle') return Array.from({ length: segments }, (_, i): Point => [x + (w / 2) * Math.cos((2 * Math.PI * i) / segments), y + (w / 2) * Math.sin((2 * Math.PI * i) / segments)]);
  if (shape === 'oval') {
    const [dx, dy] = turned([Math.abs(w - h) / 2, 0], turn(w >= h ? rot : rot + 90));
    return stadium([x - dx, y - dy], [x + dx, y + dy], Math.min(w, h));
  }
  return boxCorners([-w / 2, -h / 2, w / 2, h / 2]).map((corner) => add([x, y], turned(corner, turn(rot))));
}

/// Whether every edge is there once each way.
export function isClosed({ positions, indices }: Mesh): boolean {
  const key = (v: number) => [0, 1, 2].map((i) => Math.round(positions[3 * v + i] * 1e6) + 0).join();
  const edges = new Map<string, number>();
  for (let t = 0; t < indices.length; t += 3) {
    const corners = [0, 1, 2].map((i) => key(indices[t + i]));
    corners.forEach((from, i) => {
      const to = corners[(i + 1) % 3];
      if (from !== to) edges.set(`${from} ${to}`, (edges.get(`${from} ${to}`) ?? 0) + 1);
    });
  }
  return edges.size > 0 && [...edges].every(([edge, count]) => count === 1 && edges.get(edge.split(' ').reverse().join(' ')) === 1);
}

export function meshVolume({ positions, indices }: Mesh): number {
  let six = 0;
  const at = (v: number) => [positions[3 * v], positions[3 * v + 1], positions[3 * v + 2]];
  for (let t = 0; t < indices.length; t += 3) {
    const [[ax, ay, az], [bx, by, bz], [cx, cy, cz]] = [at(indices[t]), at(indices[t + 1]), at(indices[t + 2])];
    six += ax * (by * cz - bz * cy) + ay * (bz * cx - bx * cz) + az * (bx * cy - by * cx);
  }
  return six / 6;
}

/// The board itself with its openings and holes, in one mesh for each piece. Holes that overlap become one.
export function boardMeshes(board: Board, { segments = 16, axes = 'zup' as Axes } = {}): Mesh[] {
  const { outer, cutouts, rounds } = boardLoops(board);
  const cut = [...cutouts.map(anticlockwise), ...rounds.map(({ x, y, r }) => rodPolygon([x, y], [x, y], r, segments / 2))];
  return subtract(union([outer]), cut).map((area) => prismMesh(area.outer, area.holes, 0, board.thickness, axes));
}

/// Every part as a box of its height, on its side of the board.
export function partBodies(board: Board): PrismBody[] {
  return board.parts
    .map((part): PrismBody => {
      const { h } = partHeight(part);
      const [z0, z1] = part.side === 'bottom' ? [-h, 0] : [board.thickness, board.thickness + h];
      return { name: part.ref, kind: 'part', outer: anticlockwise(board.courtyardWorld(part)), z0, z1 };
    })
    .filter(({ outer }) => areaOf(outer) > 0);
}

/// A finned heat sink: width across the fins and length along them, thickness of base and fins, their number and height.
export interface HeatSink {
  W: number;
  L: number;
  tb: number;
  tf: number;
  n: number;
  H: number;
}

export function sinkPrisms({ ref, x, y, rot }: Pick<Part, 'ref' | 'x' | 'y' | 'rot'>, { W, L, tb, tf, n, H }: HeatSink, height: number): PrismBody[] {
  const bar = (name: string, from: number, width: number, z0: number, z1: number): PrismBody => ({
    name: `${ref} sink ${name}`, kind: 'sink', outer: boxCorners([from, -L / 2, from + width, L / 2]).map((corner) => add([x, y], turned(corner, turn(rot)))), z0, z1,
  });
  const top = height + tb;
  const pitch = n > 1 ? (W - tf) / (n - 1) : 0;
  const first = n > 1 ? -W / 2 : -tf / 2;
  return [bar('base', -W / 2, W, height, top), ...Array.from({ length: n }, (_, i) => bar(`fin ${i + 1}`, first + i * pitch, tf, top, top + H))];
}
