/// The bars of a barrel or mansard of glass: some run from the eaves over the roof, the others along it. They divide each
/// slope evenly, so panes of one side are alike.

import { along, clipSegment, distance, dot, left, sub, unit, type Point } from '../../base/plane';
import { faceHeight, type RoofFace } from './roof-geometry';
import type { BuiltRoof } from './roof-plan';
import type { RoofShape } from './roof-shape';

export const GLASS = 24; // mm thick
const PROUD = 10; // mm that bars stand out of the glass
const LEAST = 20; // mm

export interface BarMesh {
  positions: number[]; // mm, as those of the roof
  indices: number[];
}

export const isGlazed = (shape: Pick<RoofShape, 'barsAlong' | 'barsAcross'> | null): boolean => !!shape && shape.barsAlong > 0 && shape.barsAcross > 0;

export function glazingBars(plan: BuiltRoof, { barsAlong, barsAcross, barW, barD }: Pick<RoofShape, 'barsAlong' | 'barsAcross' | 'barW' | 'barD'>): BarMesh {
  const mesh: BarMesh = { positions: [], indices: [] };
  const bar = (face: RoofFace, a: Point, b: Point) => {
    const at = (p: Point) => [...p, faceHeight(plan, face, p)];
    if (distance(a, b) > LEAST) addBox(mesh, at(a), at(b), normalOf(face), barW, barD);
  };
  for (const edge of new Set(plan.pieces.map((piece) => piece.edge))) {
    const pieces = plan.pieces.filter((piece) => piece.edge === edge).sort((p, q) => (p.eaveAt ?? 0) - (q.eaveAt ?? 0));
    const [a, b] = [plan.eave[edge], plan.eave[(edge + 1) % plan.eave.length]];
    const u = unit(sub(b, a));
    if (!u) continue;

    // over the roof, those at its ends inside it
    const long = distance(a, b);
    const cols = Math.max(1, Math.ceil(long / barsAlong - 1e-9));
    for (let i = 0; i <= cols; i++) {
      const s = Math.min(long - barW / 2, Math.max(barW / 2, (long * i) / cols));
      const from = along(a, u, s);
      for (const piece of pieces) for (const [p, q] of through(piece, from, piece.n)) bar(piece, p, q);
    }

    // along it, by how far one has gone up the slope
    const depths = pieces.map(({ poly, n, slope }) => {
      const up = poly.map((p) => dot(sub(p, a), n));
      return { low: Math.min(...up), high: Math.max(...up), stretch: Math.hypot(1, slope) };
    });
    const total = depths.reduce((sum, { low, high, stretch }) => sum + (high - low) * stretch, 0);
    const rows = Math.max(1, Math.ceil(total / barsAcross - 1e-9));
    let before = 0;
    pieces.forEach((piece, k) => {
      const { low, high, stretch } = depths[k];
      const deep = (high - low) * stretch;
      for (let j = 0; j <= rows; j++) {
        const d = Math.min(total - barW / 2, Math.max(barW / 2, (total * j) / rows)) - before;
        if (d < 0 || d >= deep) continue;
        const from = along(a, piece.n, low + d / stretch);
        for (const [p, q] of through(piece, from, u)) bar(piece, p, q);
      }
      before += deep;
    });
  }
  return mesh;
}

const FAR = 1e6; // mm
/// What a piece of the roof takes of a line through a point.
const through = ({ poly }: RoofFace, p: Point, d: Point): [Point, Point][] => clipSegment(poly, along(p, d, -FAR), along(p, d, FAR));

function normalOf({ n, slope }: RoofFace): number[] {
  const size = Math.hypot(1, slope);
  return [(-n[0] * slope) / size, (-n[1] * slope) / size, 1 / size];
}

/// A box along a line on the roof, mostly under it.
function addBox({ positions, indices }: BarMesh, a: readonly number[], b: readonly number[], N: readonly number[], wide: number, deep: number): void {
  const d = unit([b[0] - a[0], b[1] - a[1]])!;
  const long = Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);
  const way = [(b[0] - a[0]) / long, (b[1] - a[1]) / long, (b[2] - a[2]) / long];
  const flat = left(d);
  // square to both the line and the roof
  const side = Math.abs(way[2]) < 1e-9 ? cross(N, way) : [flat[0], flat[1], 0];
  const first = positions.length / 3;
  for (const end of [a, b]) {
    for (const [x, y] of [[-0.5, -1], [0.5, -1], [0.5, 0], [-0.5, 0]]) positions.push(...end.map((value, k) => value + side[k] * x * wide + N[k] * (y * deep + PROUD)));
  }
  const quads = [[0, 1, 2, 3], [4, 7, 6, 5], [0, 4, 5, 1], [1, 5, 6, 2], [2, 6, 7, 3], [3, 7, 4, 0]];
  for (const [p, q, r, s] of quads) indices.push(first + p, first + q, first + r, first + p, first + r, first + s);
}

const cross = (p: readonly number[], q: readonly number[]): number[] => [p[1] * q[2] - p[2] * q[1], p[2] * q[0] - p[0] * q[2], p[0] * q[1] - p[1] * q[0]];
