/// Geometry around the placing of library items: boxes and frames of bodies, walls to stand against, and
/// the way between model millimetres and the 3D view.

import { apply, invert, type Matrix, type Vec3 } from '../ifc/geometry/math';
import { planBounds, type Body, type BoxBody, type LibraryItem, type MeshBody, type XY } from './library-item';
import type { Row } from './line-writer';

/// What puts the body of a door or window with its width along x from x = 0, centred in depth on y = 0 and
/// standing on z = 0.
export interface LibraryFrame {
  turn: number; // degrees: 0 or 90, before the shift
  dx: number; // mm
  dy: number;
  dz: number;
  width: number; // after the turn
  depth: number;
  height: number;
}

export function libraryFrame(body: Body | null | undefined): LibraryFrame | null {
  const points = bodyPoints(body);
  if (points.length < 6) return null;
  const [low, high] = extents(points);
  if (![...low, ...high].every(Number.isFinite)) return null;
  const turned = high[1] - low[1] > high[0] - low[0];
  // a quarter turn takes x to y and y to -x
  const [x0, x1, y0, y1] = turned ? [low[1], high[1], -high[0], -low[0]] : [low[0], high[0], low[1], high[1]];
  return {
    turn: turned ? 90 : 0,
    dx: round4(-x0),
    dy: round4(-(y0 + y1) / 2),
    dz: round4(-low[2]),
    width: round4(x1 - x0),
    depth: round4(y1 - y0),
    height: round4(high[2] - low[2]),
  };
}

function bodyPoints(body: Body | null | undefined): readonly number[] {
  if (body?.type === 'mesh') return body.positions ?? [];
  if (body?.type !== 'box') return [];
  const { x, y, z = 0, w, d, h } = body;
  return [x, y, z, x + w, y + d, z + h];
}

function extents(points: readonly number[]): [Vec3, Vec3] {
  const low: Vec3 = [Infinity, Infinity, Infinity];
  const high: Vec3 = [-Infinity, -Infinity, -Infinity];
  for (let i = 0; i + 2 < points.length; i += 3) {
    for (let axis = 0; axis < 3; axis++) {
      low[axis] = Math.min(low[axis], points[i + axis]);
      high[axis] = Math.max(high[axis], points[i + axis]);
    }
  }
  return [low, high];
}

/// The rows that keep a library frame on a door or window type; `stretch` names the axes along which the
/// body follows the size of the opening.
export function frameRows(frame: LibraryFrame, stretch: readonly string[] = []): Row[] {
  return [
    ['Stretch', 'IFCLABEL', ['x', 'y', 'z'].filter((axis) => stretch.includes(axis)).join(',')],
    ['Turn', 'IFCPLANEANGLEMEASURE', frame.turn],
    ['Dx', 'IFCLENGTHMEASURE', frame.dx],
    ['Dy', 'IFCLENGTHMEASURE', frame.dy],
    ['Dz', 'IFCLENGTHMEASURE', frame.dz],
    ['Width', 'IFCPOSITIVELENGTHMEASURE', frame.width],
    ['Depth', 'IFCPOSITIVELENGTHMEASURE', frame.depth],
    ['Height', 'IFCPOSITIVELENGTHMEASURE', frame.height],
  ];
}

/// One face of a wall in plan, in model millimetres.
export interface WallFace {
  a: XY;
  b: XY;
  n: XY; // unit normal, away from the wall
}

export interface WallSnap {
  x: number;
  y: number;
  rot: number; // degrees
  face: WallFace;
  distance: number;
}

/// Stands an item with its back against the nearest wall face that the point is in front of.
export function snapToWall(point: XY, item: LibraryItem, faces: readonly WallFace[]): WallSnap | null {
  let best: { q: XY; face: WallFace; distance: number } | null = null;
  for (const face of faces) {
    const along: XY = [face.b[0] - face.a[0], face.b[1] - face.a[1]];
    const square = along[0] ** 2 + along[1] ** 2;
    if (!square) continue;
    const t = ((point[0] - face.a[0]) * along[0] + (point[1] - face.a[1]) * along[1]) / square;
    const at = Math.min(Math.max(t, 0), 1);
    const q: XY = [face.a[0] + along[0] * at, face.a[1] + along[1] * at];
    if ((point[0] - q[0]) * face.n[0] + (point[1] - q[1]) * face.n[1] < -1) continue; // inside the wall or beyond it
    const distance = Math.hypot(point[0] - q[0], point[1] - q[1]);
    if (!best || distance < best.distance) best = { q, face, distance };
  }
  if (!best) return null;
  const { q, face, distance } = best;
  const back = planBounds(item.plan)?.maxY ?? (item.body?.type === 'box' ? item.body.y + item.body.d : 0);
  const turn = degrees(Math.atan2(-face.n[1], -face.n[0])) - 90; // its back, +y, towards the wall
  const rot = (Math.round((((turn % 360) + 360) % 360) * 1000) / 1000) % 360;
  return { x: q[0] + face.n[0] * back, y: q[1] + face.n[1] * back, rot, face, distance };
}

export interface OrientedBox {
  x: number; // its middle in plan
  y: number;
  rot: number; // degrees
  box: { x0: number; y0: number; z0: number; x1: number; y1: number; z1: number }; // around the middle, in the turned axes
}

/// The box around points (x, y, z one after the other) in axes turned by an angle.
export function orientedBox(points: readonly number[], rot: number): OrientedBox | null {
  if (points.length < 3) return null;
  const [cos, sin] = [Math.cos(radians(rot)), Math.sin(radians(rot))];
  const turned: number[] = [];
  for (let i = 0; i + 2 < points.length; i += 3) {
    const [x, y, z] = [points[i], points[i + 1], points[i + 2]];
    turned.push(x * cos + y * sin, y * cos - x * sin, z);
  }
  const [low, high] = extents(turned);
  const [cu, cv] = [(low[0] + high[0]) / 2, (low[1] + high[1]) / 2];
  const [x0, y0] = [low[0] - cu, low[1] - cv];
  const box = { x0, y0, z0: low[2], x1: Math.max(high[0] - cu, x0 + 1), y1: Math.max(high[1] - cv, y0 + 1), z1: high[2] };
  return { x: cu * cos - cv * sin, y: cu * sin + cv * cos, rot, box };
}

const CORNERS = [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0], [0, 0, 1], [1, 0, 1], [1, 1, 1], [0, 1, 1]];
const BOX_TRIANGLES = [0, 2, 1, 0, 3, 2, 4, 5, 6, 4, 6, 7, 0, 1, 5, 0, 5, 4, 1, 2, 6, 1, 6, 5, 2, 3, 7, 2, 7, 6, 3, 0, 4, 3, 4, 7];

/// A box as a closed mesh, its triangles facing outwards.
export function boxMesh({ x, y, z = 0, w, d, h }: Omit<BoxBody, 'type'>): MeshBody {
  return { type: 'mesh', positions: CORNERS.flatMap(([i, j, k]) => [x + i * w, y + j * d, z + k * h]), indices: [...BOX_TRIANGLES] };
}

/// Whether triangles close a solid: each edge belongs to exactly two of them.
export function isClosed(indices: ArrayLike<number>): boolean {
  const edges = new Map<string, number>();
  for (let i = 0; i + 2 < indices.length; i += 3) {
    for (let side = 0; side < 3; side++) {
      const [from, to] = [indices[i + side], indices[i + ((side + 1) % 3)]];
      const edge = from < to ? `${from} ${to}` : `${to} ${from}`;
      edges.set(edge, (edges.get(edge) ?? 0) + 1);
    }
  }
  return edges.size > 0 && [...edges.values()].every((count) => count === 2);
}

/// The triangles of each part of a mesh that shares no corner with the others, by their numbers.
export function connectedParts(triangles: readonly (readonly number[])[]): number[][] {
  const above = new Map<number, number>(); // each corner knows one of its part that came before it
  const first = (corner: number): number => {
    let top = corner;
    for (let next = above.get(top); next !== undefined; next = above.get(top)) top = next;
    for (let at = corner; at !== top; ) {
      const next = above.get(at)!;
      above.set(at, top);
      at = next;
    }
    return top;
  };
  for (const [a, ...others] of triangles) {
    for (const other of others) {
      const [one, two] = [first(a), first(other)];
      if (one !== two) above.set(two, one);
    }
  }
  const parts = new Map<number, number[]>();
  for (const [number, [a]] of triangles.entries()) {
    const part = parts.get(first(a));
    if (part) part.push(number);
    else parts.set(first(a), [number]);
  }
  return [...parts.values()];
}

/// A point in model millimetres, z up, as the 3D view has it: metres, y up, through the coordination matrix.
export function toViewer(C: Matrix, [x, y, z]: readonly number[]): Vec3 {
  return apply(C, x / 1000, z / 1000, -y / 1000);
}

export function fromViewer(C: Matrix, [x, y, z]: readonly number[]): Vec3 {
  const [px, py, pz] = apply(invert(C) ?? C, x, y, z);
  return [px * 1000, -pz * 1000 || 0, py * 1000];
}

const radians = (angle: number) => (angle * Math.PI) / 180;
const degrees = (angle: number) => (angle * 180) / Math.PI;
const round4 = (value: number) => Math.round(value * 1e4) / 1e4 || 0;
