/// Clashes between two lists of elements: where their bodies share room (hard), and where they come closer than a
/// clearance (soft). All lengths are in the unit of the triangles, which is metres.

import { nearPairs } from './near';
import { LEAST, overlap } from './overlap';
import { Surface, type Vec3 } from './surface';
import { between, gap } from './triangles';

export const VERSION = 1;
export { nearPairs };
export type { Vec3 };

export interface ClashElement {
  key: number;
  box: ArrayLike<number>; // least x, y, z, then greatest
  tris: ArrayLike<number>; // nine numbers for each triangle
  /// Which of the wanted comparisons the element takes part in, a bit for each; those without a common bit are not compared.
  mask?: number;
}

export interface RawClash {
  a: number; // key of the element of the first list
  b: number;
  point: Vec3;
  depth: number; // how deep one stands in the other; for a soft clash the gap between them
  kind: 'hard' | 'soft';
}

export interface ClashOptions {
  tolerance?: number; // what is no deeper is no clash
  clearance?: number; // 0: no soft clashes
  touching?: number; // gaps up to this are contacts that are meant
  skip?: readonly (readonly [number, number])[] | null; // pairs of keys to leave out
}

/// All clashes, the hard ones first.
export function clashes(A: readonly ClashElement[], B: readonly ClashElement[], options: ClashOptions = {}): RawClash[] {
  const steps = checking(A, B, options);
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}

/// The same in steps; each tells how far it is, from 0 to 1.
export function* checking(A: readonly ClashElement[], B: readonly ClashElement[], { tolerance = 0, clearance = 0, touching = 0, skip }: ClashOptions = {}): Generator<number, RawClash[]> {
  const pairs = wantedPairs(A, B, clearance, skip ?? []);
  const hard: RawClash[] = [];
  const soft: RawClash[] = [];
  for (let k = 0; k < pairs.length; k += 2) {
    yield k / pairs.length;
    const [a, b] = [A[pairs[k]], B[pairs[k + 1]]];
    const crossed = overlap(surfaceOf(a), surfaceOf(b), [a.box, b.box], Math.max(tolerance, touching));
    if (crossed) hard.push({ a: a.key, b: b.key, ...crossed, kind: 'hard' });
    else if (clearance > 0) {
      const [depth, point] = surfaceGap(a, b, clearance);
      if (point && depth < clearance && !(touching > 0 && depth <= touching)) soft.push({ a: a.key, b: b.key, point, depth, kind: 'soft' });
    }
  }
  return [...hard, ...soft];
}

/// Pairs of places in the lists. An element isn't compared with itself, nor two of them twice when both stand in both lists.
function wantedPairs(A: readonly ClashElement[], B: readonly ClashElement[], reach: number, skip: readonly (readonly [number, number])[]): number[] {
  const left = new Map<number, Set<number>>();
  /// Whether a pair is noted for the first time.
  const note = (a: number, b: number) => {
    const [low, high] = a < b ? [a, b] : [b, a];
    const others = left.get(low) ?? new Set();
    if (others.has(high)) return false;
    left.set(low, others.add(high));
    return true;
  };
  for (const [a, b] of skip) note(a, b);
  const pairs: number[] = [];
  nearPairs(A, B, reach, (i, j) => {
    const [a, b] = [A[i], B[j]];
    if (a.key !== b.key && (a.mask ?? 1) & (b.mask ?? 1) && note(a.key, b.key)) pairs.push(i, j);
  });
  return pairs;
}

/// By the triangles, which an element brings along into both lists.
const surfaces = new WeakMap<ArrayLike<number>, Surface>();

function surfaceOf({ tris }: ClashElement): Surface {
  let surface = surfaces.get(tris);
  if (!surface) surfaces.set(tris, (surface = new Surface(tris instanceof Float32Array ? tris : Float32Array.from(tris))));
  return surface;
}

/// A point where the surfaces of two elements cross, or null when they only touch, or don't meet.
export const crossing = (a: ClashElement, b: ClashElement): Vec3 | null => overlap(surfaceOf(a), surfaceOf(b), [a.box, b.box], LEAST)?.point ?? null;

/// The distance between two surfaces with the point in the middle of it; infinite, without a point, beyond the limit.
export function surfaceGap(a: ClashElement, b: ClashElement, limit: number): [distance: number, point: Vec3 | null] {
  let best = limit;
  let point: Vec3 | null = null;
  Surface.pairs(surfaceOf(a), surfaceOf(b), () => best, (i, j) => {
    const squared = gap(surfaceOf(a).t, i * 9, surfaceOf(b).t, j * 9);
    if (squared > best * best || (point && squared === best * best)) return;
    best = Math.sqrt(squared);
    point = [...between];
    return best === 0;
  });
  return point ? [best, point] : [Infinity, null];
}
