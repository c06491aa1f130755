/// Fits a scan to the others without picked points: again and again each of its points looks for the nearest point
/// of the others, and the scan moves so that the points come to lie on the surfaces found there (iterative closest
/// point, point to plane). From coarse to fine, so that a rough placement is enough to begin with.

import { refuse } from '../../../base/refusal';
import { eigenSym, solveLinear } from './linear';
import { decimate, estimateNormals, noNormals, thin, type Normals } from './normals';
import { PointGrid } from './point-grid';
import { apply, IDENTITY, type Matrix, multiply, rotation4, transformPts } from './rigid';

export interface Refined {
  M: number[];
  errors: number[]; // of each round: how far the points are from the surfaces, root mean square
  rms: number; // of the last
  overlap: number; // share of the scan's surfaces that the others have too
  pairs: number;
  loose: boolean; // the overlap leaves a direction open in which the scan could slide
}

const LEVELS = [
  { points: 4000, reach: 6 }, // reach in spacings of the level
  { points: 15000, reach: 4 },
  { points: 50000, reach: 3 },
];
const ROUNDS = 40; // a level, at most
const SHRINK = 0.85; // of the reach from round to round
const CLOSE = 1.5; // spacings; the reach ends there
const LEAST_PAIRS = 60;
const SAMPLE = 15_000; // points of the scan that look for partners
const ALIKE = 0.8; // cosine between the directions of surfaces that may be the same

/// Points relative to the session's origin: those of the scan as it was scanned, and those of the others in place.
export function refinePlacement(moving: Float64Array, fixed: Float64Array, start: Matrix, round: (error: number, M: Matrix) => void = () => {}): Refined {
  let M = [...start];
  let last: Round | null = null;
  let overlap = 0;
  const errors: number[] = [];
  const partners = nearby(fixed, transformPts(moving, M));
  if (partners.length < LEAST_PAIRS * 3) refuse('reg.fit.apart');
  for (const [level, { points, reach }] of LEVELS.entries()) {
    const spacing = spacingFor(partners, points);
    const target = new Surface(thin(partners, spacing), spacing);
    const own = new Surface(thin(moving, spacing), spacing);
    for (let n = 0, far = reach * spacing; n < ROUNDS; n++) {
      const settled = far <= CLOSE * spacing;
      const next = fitOnce(own, target, M, far, settled && level === LEVELS.length - 1);
      if (!next) {
        if (last) break; // a finer level sees too little: the coarser one holds
        refuse('reg.fit.apart');
      }
      last = next;
      M = multiply(next.step, M);
      errors.push(next.error);
      round(next.error, M);
      if (settled && next.moved < spacing * 1e-3) break;
      far = Math.max(CLOSE * spacing, far * SHRINK);
    }
    overlap ||= last!.overlap; // by the coarsest level, which sparse scanning leaves no holes in
  }
  const { error, pairs, loose } = last!;
  return { M, errors, rms: error, overlap, pairs, loose };
}

/// Points whose directions are only looked for when they are asked for.
class Surface {
  readonly grid: PointGrid;
  readonly normals: Normals;
  private readonly asked: Uint8Array;

  constructor(
    readonly points: Float64Array,
    spacing: number,
  ) {
    this.grid = new PointGrid(points, spacing * 2);
    this.normals = noNormals(this.grid.size);
    this.asked = new Uint8Array(this.grid.size);
  }

  /// Whether a point has a direction; `normals.vectors` then has it.
  faces(n: number): boolean {
    if (!this.asked[n]) {
      this.asked[n] = 1;
      estimateNormals(this.grid, undefined, this.normals, n, n + 1);
    }
    return this.normals.known[n] === 1;
  }
}

interface Round {
  step: number[]; // the motion that makes it better
  error: number;
  moved: number; // how far the step moves the outermost points, about
  pairs: number;
  overlap: number;
  loose: boolean;
}

function fitOnce(own: Surface, target: Surface, M: Matrix, reach: number, fine: boolean): Round | null {
  const { points: Q } = target;
  const N = target.normals.vectors;
  const found: { p: number[]; to: number; distance: number }[] = [];
  const centre = [0, 0, 0];
  const stride = Math.max(1, own.grid.size / SAMPLE);
  let looked = 0;
  for (let step = 0; step < own.grid.size; step += stride) {
    const n = Math.floor(step);
    looked++;
    const p = apply(M, own.points.subarray(n * 3, n * 3 + 3));
    const partner = target.grid.nearest(p[0], p[1], p[2], reach);
    if (partner < 0 || !own.faces(n) || !target.faces(partner)) continue;
    const [x, y, z] = own.normals.vectors.subarray(n * 3, n * 3 + 3);
    const to = partner * 3;
    const alike =
      N[to] * (M[0] * x + M[1] * y + M[2] * z) + N[to + 1] * (M[4] * x + M[5] * y + M[6] * z) + N[to + 2] * (M[8] * x + M[9] * y + M[10] * z);
    if (Math.abs(alike) < ALIKE) continue;
    found.push({ p, to, distance: (p[0] - Q[to]) * N[to] + (p[1] - Q[to + 1]) * N[to + 1] + (p[2] - Q[to + 2]) * N[to + 2] });
    for (let k = 0; k < 3; k++) centre[k] += p[k];
  }
  if (found.length < LEAST_PAIRS) return null;
  for (let k = 0; k < 3; k++) centre[k] /= found.length;
  // As long as the scan is on its way, the walls that are still off must pull it as much as the floor that fits
  // already. In the end what lies beyond three times the usual spread belongs to something else.
  const sizes = found.map(({ distance }) => Math.abs(distance)).sort((a, b) => a - b);
  const most = fine ? Math.max(sizes[sizes.length >> 1] * 4.5, 1e-12) : reach;
  const facing = found.map(({ to }) => facingOf(N[to], N[to + 1], N[to + 2]));
  const shares = new Array<number>(FACINGS).fill(0);
  for (const each of facing) shares[each] += 1 / found.length;

  // the sum of squares over a small turn about the centre and a shift; what lies far off weighs little (Tukey)
  const A = Array.from({ length: 6 }, () => new Array<number>(6).fill(0));
  const b = new Array<number>(6).fill(0);
  let squares = 0;
  let weights = 0;
  let radius = 0;
  for (const [n, { p, to, distance }] of found.entries()) {
    if (Math.abs(distance) >= most) continue;
    const weight = (1 - (distance / most) ** 2) ** 2 / Math.max(shares[facing[n]], RARE);
    const [x, y, z] = [p[0] - centre[0], p[1] - centre[1], p[2] - centre[2]];
    const [nx, ny, nz] = [N[to], N[to + 1], N[to + 2]];
    const row = [y * nz - z * ny, z * nx - x * nz, x * ny - y * nx, nx, ny, nz];
    for (let i = 0; i < 6; i++) {
      b[i] -= weight * row[i] * distance;
      for (let j = 0; j < 6; j++) A[i][j] += weight * row[i] * row[j];
    }
    squares += weight * distance * distance;
    weights += weight;
    radius += weight * (x * x + y * y + z * z);
  }
  radius = Math.sqrt(radius / weights) || 1;
  // in the same unit, turns and shifts can be compared: a direction that hardly matters is left open by the overlap
  const { values } = eigenSym(A.map((row, i) => row.map((value, j) => value / (i < 3 ? radius : 1) / (j < 3 ? radius : 1))));
  const loose = values[5] < values[0] * 5e-3;
  for (let i = 0; i < 6; i++) A[i][i] += values[0] * 1e-6 * (i < 3 ? radius * radius : 1);
  const x = solveLinear(A, b);
  if (!x || !x.every(Number.isFinite)) return null;
  const angle = Math.hypot(x[0], x[1], x[2]);
  const step = angle ? rotation4([x[0] / angle, x[1] / angle, x[2] / angle], angle, centre) : [...IDENTITY];
  for (let k = 0; k < 3; k++) step[k * 4 + 3] += x[3 + k];
  return {
    step,
    error: Math.sqrt(squares / weights),
    moved: angle * radius + Math.hypot(x[3], x[4], x[5]),
    pairs: found.length,
    overlap: found.length / looked,
    loose,
  };
}

const FACINGS = 5;
const RARE = 0.1; // share of a direction below which it gets no more weight

/// Floors and ceilings, and walls by the direction they face, a quarter of a half turn each. Whichever there is most
/// of counts no more than the others: else a scan slides along its floor.
function facingOf(x: number, y: number, z: number): number {
  if (Math.abs(z) > 0.7) return 0;
  return 1 + ((Math.round((Math.atan2(y, x) / Math.PI) * 4) + 4) % 4);
}

/// The others' points round the scan: what lies far away can't be a partner.
function nearby(fixed: Float64Array, placed: Float64Array): Float64Array {
  const { low, high, size } = boxOf(placed);
  const margin = 0.1 * size;
  const out: number[] = [];
  for (let at = 0; at < fixed.length; at += 3) {
    if ([0, 1, 2].every((k) => fixed[at + k] >= low[k] - margin && fixed[at + k] <= high[k] + margin)) out.push(fixed[at], fixed[at + 1], fixed[at + 2]);
  }
  return Float64Array.from(out);
}

/// The edge of cubes that leave about so many points: the occupied cubes of a surface grow with the square of it.
function spacingFor(points: Float64Array, wanted: number): number {
  const sample = decimate(points, 60_000);
  let edge = Math.max(boxOf(sample).size / 40, 1e-9);
  for (let n = 0; n < 6; n++) {
    const left = thin(sample, edge).length / 3;
    if (left > sample.length / 3 / 1.5) break; // finer than the points lie
    const factor = Math.sqrt(left / wanted);
    edge *= Math.max(0.4, Math.min(2.5, factor));
    if (Math.abs(factor - 1) < 0.1) break;
  }
  return edge;
}

function boxOf(points: Float64Array): { low: number[]; high: number[]; size: number } {
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  for (let at = 0; at < points.length; at++) {
    const k = at % 3;
    if (points[at] < low[k]) low[k] = points[at];
    if (points[at] > high[k]) high[k] = points[at];
  }
  return { low, high, size: Math.max(...high.map((value, k) => value - low[k])) };
}
