/// Contour lines: where the triangles cross each level. A corner that lies on a level counts as above it, so every line
/// runs through the surface without a gap.

import { chain, type Keyed, type Point } from './plan';
import type { Surface } from './surface';

export interface Contour {
  z: number;
  pts: Point[];
  closed: boolean;
}

const MOST = 2000; // levels

/// The multiples of an interval within some heights; fewer where they would be too many.
export function contourLevels(low: number, high: number, interval: number): number[] {
  if (!(interval > 0) || !Number.isFinite(high - low)) return [];
  const step = interval * Math.max(1, Math.ceil((high - low) / interval / MOST));
  const first = Math.ceil(low / step);
  return Array.from({ length: Math.max(0, Math.floor(high / step) - first + 1) }, (_, i) => (first + i) * step);
}

export function contours(surface: Surface, levels: readonly number[]): Contour[] {
  const { Z, tris } = surface;
  const found: Piece[][] = levels.map(() => []);
  for (let at = 0; at < tris.length; at += 3) {
    const [low, high] = rangeOf(Z, tris, at);
    for (let i = firstAbove(levels, low); i < levels.length && levels[i] <= high; i++) {
      const piece = pieceIn(surface, at, levels[i]);
      if (piece) found[i].push(piece);
    }
  }
  return found.flatMap((pieces, i) => joined(pieces, levels[i]));
}

/// The contours of a ground that is shaped: after a change only the levels are joined anew that it touched.
export class KeptContours {
  private readonly levels = new Map<number, { pieces: Piece[]; lines: Contour[] | null }>(); // by their number from zero
  private readonly step: number;

  constructor(
    private surface: Surface,
    readonly interval: number,
  ) {
    const { minZ, maxZ } = surface.stats();
    const [first = 0, second = first + interval] = contourLevels(minZ, maxZ, interval);
    this.step = second - first;
    for (let t = 0; t < surface.nT; t++) this.add(t);
  }

  /// Goes over to another state of the same ground. False when it is another ground.
  follow(surface: Surface): boolean {
    const unlike = surface.unlike(this.surface);
    if (!unlike) return false;
    const { Z, tris, nT } = this.surface;
    const touched = new Set<number>();
    for (const t of unlike) if (t < nT) this.eachLevel(rangeOf(Z, tris, 3 * t), (i) => touched.add(i));
    for (const i of touched) {
      const level = this.levels.get(i)!;
      this.levels.set(i, { pieces: level.pieces.filter(({ at }) => !unlike.has(at / 3)), lines: null });
    }
    this.surface = surface;
    for (const t of unlike) if (t < surface.nT) this.add(t);
    return true;
  }

  /// A line that stayed is the same object as before.
  lines(): Contour[] {
    return [...this.levels.keys()].sort((a, b) => a - b).flatMap((i) => {
      const level = this.levels.get(i)!;
      return (level.lines ??= joined(level.pieces, i * this.step));
    });
  }

  private add(t: number): void {
    const { Z, tris } = this.surface;
    this.eachLevel(rangeOf(Z, tris, 3 * t), (i) => {
      const piece = pieceIn(this.surface, 3 * t, i * this.step);
      let level = this.levels.get(i);
      if (!level) this.levels.set(i, (level = { pieces: [], lines: null }));
      if (piece) level.pieces.push(piece);
      level.lines = null;
    });
  }

  private eachLevel([low, high]: readonly [number, number], use: (i: number) => void): void {
    for (let i = Math.floor(low / this.step) + 1; i * this.step <= high; i++) use(i);
  }
}

/// What a level has of one triangle.
interface Piece {
  at: number; // of the triangle's first corner
  ends: readonly [Keyed, Keyed];
}

const rangeOf = (Z: Float64Array, tris: Uint32Array, at: number): readonly [low: number, high: number] => {
  const [a, b, c] = [Z[tris[at]], Z[tris[at + 1]], Z[tris[at + 2]]];
  return [Math.min(a, b, c), Math.max(a, b, c)];
};

function pieceIn(surface: Surface, at: number, level: number): Piece | null {
  const { X, Y, Z, tris, ox, oy } = surface;
  const ends: Keyed[] = [];
  for (let i = 0; i < 3; i++) {
    const [a, b] = [tris[at + i], tris[at + ((i + 1) % 3)]];
    if (Z[a] >= level === Z[b] >= level) continue;
    const [p, q] = a < b ? [a, b] : [b, a]; // the same point from both sides
    const t = (level - Z[p]) / (Z[q] - Z[p]);
    ends.push({ x: X[p] + (X[q] - X[p]) * t + ox, y: Y[p] + (Y[q] - Y[p]) * t + oy, k: surface.edgeKey(a, b) });
  }
  return ends.length === 2 ? { at, ends: [ends[0], ends[1]] } : null;
}

const joined = (pieces: readonly Piece[], z: number): Contour[] =>
  chain(pieces.map(({ ends }) => ends)).map(({ pts, closed }) => ({ z, closed, pts: pts.map(({ x, y }): Point => [x, y]) }));

function firstAbove(levels: readonly number[], z: number): number {
  let [from, to] = [0, levels.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (levels[middle] > z) to = middle;
    else from = middle + 1;
  }
  return from;
}
