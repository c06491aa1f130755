/// Holes that run straight through flat faces, clear of their edges: bolt holes in steel, windows in walls
/// with mitred ends. The faces get the hole's outline, a wall joins them, and the rest of the body is not
/// touched. Where a hole meets anything else it is left to the boolean kernel.

import { doubles, marks } from '../arrays';
import { dot, type Vec3 } from '../math';
import { isInside, ringsOf, trianglesOf, type Plan } from './outline';
import { acrossOf, directions, levelsOf, prismOf, type Across, type Prism } from './prism-cut';
import type { Welded } from './welded';

/// The body's faces across one direction, with the plane places and heights of all its vertices.
interface Stack extends Across {
  x: Float64Array;
  y: Float64Array;
  h: Float64Array;
  sheets: Sheet[];
  flat: Uint8Array; // triangles that lie in a sheet
}

/// All that lies at one height and looks one way.
interface Sheet {
  h: number;
  up: boolean;
  triangles: number[]; // by their first corner
  rings?: number[][]; // as seen from above, counter-clockwise
  holes: { outline: Prism; ring: number[] }[];
}

interface Box {
  low: Vec3;
  high: Vec3;
}

/// The body with every cutter taken out that allows it, and the others' places; undefined when none does.
export function pierce(body: Welded, cutters: readonly Welded[], tol: number): { body: Welded; rest: number[] } | undefined {
  const stacks: Stack[] = [];
  const taken: Box[] = [];
  const walls: { stack: Stack; outline: Prism; from: Sheet; to: Sheet }[] = [];
  const rest: number[] = [];
  cutters.forEach((cutter, i) => {
    const box = boxOf(cutter);
    const clear = !taken.some((other) => [0, 1, 2].every((k) => other.low[k] <= box.high[k] + tol && box.low[k] <= other.high[k] + tol));
    const hole = clear ? holeOf(body, cutter, stacks, tol) : undefined;
    if (!hole) {
      rest.push(i);
      return;
    }
    taken.push(box);
    const { stack, outline, sheets } = hole;
    for (let k = 0; k < sheets.length; k += 2) walls.push({ stack, outline, from: sheets[k], to: sheets[k + 1] });
    for (const sheet of sheets) sheet.holes.push({ outline, ring: [] });
  });
  return walls.length ? { body: rebuilt(body, stacks, walls), rest } : undefined;
}

/// The sheets that a cutter passes through, from below, if it is a plain prism and meets nothing else.
function holeOf(body: Welded, cutter: Welded, stacks: Stack[], tol: number): { stack: Stack; outline: Prism; sheets: Sheet[] } | undefined {
  for (const axis of directions(cutter, tol)) {
    const reach = levelsOf(cutter, axis, tol);
    if (!reach) continue;
    let stack = stacks.find((known) => Math.abs(dot(known.axis, axis)) > 1 - 1e-12);
    if (!stack) stacks.push((stack = stackOf(body, acrossOf(axis), tol)));
    const outline = prismOf(cutter, stack, dot(stack.axis, axis) > 0 ? reach : [-reach[1], -reach[0]], tol);
    if (outline?.rings.length !== 1) continue;
    const sheets = passed(body, stack, outline, tol);
    if (sheets) return { stack, outline, sheets };
  }
  return undefined;
}

function passed({ idx }: Welded, stack: Stack, outline: Prism, tol: number): Sheet[] | undefined {
  const { x, y, h, flat } = stack;
  let [left, right, front, back] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const i of outline.rings[0]) {
    left = Math.min(left, outline.x[i] - tol);
    right = Math.max(right, outline.x[i] + tol);
    front = Math.min(front, outline.y[i] - tol);
    back = Math.max(back, outline.y[i] + tol);
  }
  const beside = (a: number, b: number, c: number, at: Float64Array, low: number, high: number): boolean =>
    (at[a] < low && at[b] < low && at[c] < low) || (at[a] > high && at[b] > high && at[c] > high);
  for (let k = 0; k < idx.length; k += 3) {
    const [a, b, c] = [idx[k], idx[k + 1], idx[k + 2]];
    if (beside(a, b, c, x, left, right) || beside(a, b, c, y, front, back) || beside(a, b, c, h, outline.low, outline.high)) continue;
    // an end of the cutter in a face is no clean passage either
    if (!flat[k / 3] || Math.abs(h[a] - outline.low) <= tol || Math.abs(h[a] - outline.high) <= tol) return undefined;
  }
  const hit: Sheet[] = [];
  for (const sheet of stack.sheets) {
    if (sheet.h < outline.low || sheet.h > outline.high) continue;
    sheet.rings ??= ringsIn(idx, sheet, stack);
    let inside = false;
    for (const ring of sheet.rings) {
      for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
        if (crosses(x[ring[j]], y[ring[j]], x[ring[i]], y[ring[i]], left, right, front, back)) return undefined;
      }
      if (isInside(ring, (left + right) / 2, (front + back) / 2, stack)) inside = !inside;
    }
    if (inside) hit.push(sheet);
  }
  hit.sort((a, b) => a.h - b.h);
  // into the body through a face that looks down, out through one that looks up
  return hit.length && hit.length % 2 === 0 && hit.every((sheet, i) => sheet.up === (i % 2 === 1)) ? hit : undefined;
}

/// Whether a segment may touch a box; some that only come near count too.
function crosses(x0: number, y0: number, x1: number, y1: number, left: number, right: number, front: number, back: number): boolean {
  if ((x0 < left && x1 < left) || (x0 > right && x1 > right) || (y0 < front && y1 < front) || (y0 > back && y1 > back)) return false;
  const side = (x: number, y: number): number => (x1 - x0) * (y - y0) - (y1 - y0) * (x - x0);
  const [a, b, c, d] = [side(left, front), side(right, front), side(right, back), side(left, back)];
  return !((a > 0 && b > 0 && c > 0 && d > 0) || (a < 0 && b < 0 && c < 0 && d < 0));
}

function stackOf({ pos, idx }: Welded, across: Across, tol: number): Stack {
  const { axis, u, v } = across;
  const count = pos.length / 3;
  const [x, y, h] = [u, v, axis].map((way) => {
    const out = doubles(count);
    for (let i = 0; i < count; i++) out[i] = pos[i * 3] * way[0] + pos[i * 3 + 1] * way[1] + pos[i * 3 + 2] * way[2];
    return out;
  });
  const flat = marks(idx.length / 3);
  const sheets: Sheet[] = [];
  for (let k = 0; k < idx.length; k += 3) {
    const [a, b, c] = [idx[k], idx[k + 1], idx[k + 2]];
    if (Math.abs(h[a] - h[b]) > tol || Math.abs(h[a] - h[c]) > tol) continue;
    flat[k / 3] = 1;
    const up = (x[b] - x[a]) * (y[c] - y[a]) - (x[c] - x[a]) * (y[b] - y[a]) > 0;
    let sheet = sheets.find((known) => known.up === up && Math.abs(known.h - h[a]) <= tol);
    if (!sheet) sheets.push((sheet = { h: h[a], up, triangles: [], holes: [] }));
    sheet.triangles.push(k);
  }
  return { ...across, x, y, h, sheets, flat };
}

function ringsIn(idx: Uint32Array, { up, triangles }: Sheet, plan: Plan): number[][] {
  const edges: number[] = [];
  for (const k of triangles) {
    const [a, b, c] = up ? [idx[k], idx[k + 1], idx[k + 2]] : [idx[k], idx[k + 2], idx[k + 1]];
    edges.push(a, b, b, c, c, a);
  }
  return ringsOf(edges, plan);
}

function rebuilt({ pos, idx }: Welded, stacks: readonly Stack[], walls: readonly { stack: Stack; outline: Prism; from: Sheet; to: Sheet }[]): Welded {
  const points = Array.from(pos);
  const out: number[] = [];
  const gone = marks(idx.length / 3);
  for (const stack of stacks) {
    const { axis, u, v } = stack;
    const plan = { x: Array.from(stack.x), y: Array.from(stack.y) };
    for (const sheet of stack.sheets) {
      if (!sheet.holes.length) continue;
      for (const k of sheet.triangles) gone[k / 3] = 1;
      for (const hole of sheet.holes) {
        const { x, y } = hole.outline;
        hole.ring = hole.outline.rings[0].map((i) => {
          for (let k = 0; k < 3; k++) points.push(u[k] * x[i] + v[k] * y[i] + axis[k] * sheet.h);
          const at = points.length / 3 - 1;
          plan.x[at] = x[i];
          plan.y[at] = y[i];
          return at;
        });
      }
      const filled = trianglesOf([...(sheet.rings ?? []), ...sheet.holes.map((hole) => [...hole.ring].reverse())], plan);
      for (let k = 0; k < filled.length; k += 3) {
        if (sheet.up) out.push(filled[k], filled[k + 1], filled[k + 2]);
        else out.push(filled[k], filled[k + 2], filled[k + 1]);
      }
    }
  }
  for (const { outline, from, to } of walls) {
    const ringIn = (sheet: Sheet): number[] => sheet.holes.find((hole) => hole.outline === outline)?.ring ?? [];
    const [low, high] = [ringIn(from), ringIn(to)];
    for (let i = 0, j = low.length - 1; i < low.length; j = i++) out.push(low[i], low[j], high[j], low[i], high[j], high[i]);
  }
  for (let k = 0; k < idx.length; k += 3) if (!gone[k / 3]) out.push(idx[k], idx[k + 1], idx[k + 2]);
  return { pos: Float64Array.from(points), idx: Uint32Array.from(out) };
}

function boxOf({ pos }: Welded): Box {
  const low: Vec3 = [Infinity, Infinity, Infinity];
  const high: Vec3 = [-Infinity, -Infinity, -Infinity];
  for (let k = 0; k < pos.length; k++) {
    low[k % 3] = Math.min(low[k % 3], pos[k]);
    high[k % 3] = Math.max(high[k % 3], pos[k]);
  }
  return { low, high };
}
