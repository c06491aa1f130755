/// Triangulates polygons with holes by ear clipping: holes are joined to the outer ring by bridges, then
/// ears are cut off until nothing is left. Every corner of the rings stays a corner of some triangle, also
/// where it lies on a straight edge, since a neighbouring face shares it and the solid has to stay closed.
/// Orientations are exact, so no tolerance decides what is inside; bad input gives fewer triangles.

import { orient2d } from 'robust-predicates';
import { newell, type Vec } from './math';

/// Triangles of 3D rings that lie on about one plane, the outer ring first: three indexes each into all
/// points in order. They wind the way the outer ring runs.
export function planeTriangulate(rings: readonly (readonly Vec[])[]): number[] {
  if (!rings.length || rings[0].length < 3) return [];
  if (rings.length === 1 && rings[0].length === 3) return [0, 1, 2];
  const n = newell(rings[0]);
  const [x, y, z] = [Math.abs(n[0]), Math.abs(n[1]), Math.abs(n[2])];
  // seen along the normal's largest component, from the side on which the ring runs counter-clockwise
  if (z >= x && z >= y) return n[2] >= 0 ? triangulateBy(rings, 0, 1) : triangulateBy(rings, 1, 0);
  if (x >= y) return n[0] >= 0 ? triangulateBy(rings, 1, 2) : triangulateBy(rings, 2, 1);
  return n[1] >= 0 ? triangulateBy(rings, 2, 0) : triangulateBy(rings, 0, 2);
}

/// Triangles of a plane outer ring and its holes, all counter-clockwise; the rings may run either way.
export function triangulate(outer: readonly Vec[], holes: readonly (readonly Vec[])[] = []): number[] {
  return triangulateBy([outer, ...holes], 0, 1);
}

// The nodes of the linked rings, in arrays that every call uses anew.
let used = 0;
let X = new Float64Array(256);
let Y = new Float64Array(256);
let next = new Int32Array(256);
let prev = new Int32Array(256);
let point = new Int32Array(256); // place in all points passed in; -1 once the node is cut away
let blunt = new Uint8Array(256); // listed in the cells below
let later = new Int32Array(256); // the next node in the same cell

// Nodes whose corner does not turn left, sorted into square cells: only these can lie inside an ear.
let first = new Int32Array(1);
let across = 1; // cells on a side
let left = 0;
let low = 0;
let perUnit = 0; // cells to a unit of length

function node(x: number, y: number, index: number): number {
  if (used === X.length) {
    const grown = <T extends Float64Array | Int32Array | Uint8Array>(from: T, to: T): T => (to.set(from), to);
    const size = used * 2;
    X = grown(X, new Float64Array(size));
    Y = grown(Y, new Float64Array(size));
    next = grown(next, new Int32Array(size));
    prev = grown(prev, new Int32Array(size));
    point = grown(point, new Int32Array(size));
    blunt = grown(blunt, new Uint8Array(size));
    later = grown(later, new Int32Array(size));
  }
  X[used] = x;
  Y[used] = y;
  point[used] = index;
  blunt[used] = 0;
  return used++;
}

/// `cx` and `cy` name the coordinates that serve as x and y.
function triangulateBy(rings: readonly (readonly Vec[])[], cx: number, cy: number): number[] {
  const out: number[] = [];
  if (rings[0].length < 3) return out;
  used = 0;
  let start = ring(rings[0], 0, true, cx, cy);
  if (start < 0) return out;
  const holes: number[] = [];
  let offset = rings[0].length;
  for (let i = 1; i < rings.length; i++) {
    const first = rings[i].length < 3 ? -1 : ring(rings[i], offset, false, cx, cy);
    if (first >= 0) holes.push(rightmost(first));
    offset += rings[i].length;
  }
  if (holes.length) {
    for (const hole of holes) splitTouched(start, hole);
    holes.sort((a, b) => X[b] - X[a]);
    for (const hole of holes) {
      const joined = bridgeHole(hole, start);
      if (joined >= 0) start = joined;
    }
  }
  clip(start, out);
  return out;
}

/// A circular list of a ring's points, repeats left out, running counter-clockwise (`left`) or clockwise.
/// Gives its first node, or -1 when fewer than three points remain.
function ring(points: readonly Vec[], offset: number, left: boolean, cx: number, cy: number): number {
  const n = points.length;
  const ox = points[0][cx];
  const oy = points[0][cy];
  let area = 0;
  for (let i = 1; i + 1 < n; i++) {
    const a = points[i];
    const b = points[i + 1];
    area += (a[cx] - ox) * (b[cy] - oy) - (b[cx] - ox) * (a[cy] - oy);
  }
  const forward = left ? area > 0 : area < 0;
  const first = used;
  for (let k = 0; k < n; k++) {
    const i = forward ? k : n - 1 - k;
    const x = points[i][cx];
    const y = points[i][cy];
    if (used > first && x === X[used - 1] && y === Y[used - 1]) continue;
    const at = node(x, y, offset + i);
    prev[at] = at - 1;
    next[at] = at + 1;
  }
  if (used - first > 1 && X[used - 1] === X[first] && Y[used - 1] === Y[first]) used--;
  if (used - first < 3) {
    used = first;
    return -1;
  }
  prev[first] = used - 1;
  next[used - 1] = first;
  return first;
}

/// Positive when a, b, c turn left, exactly 0 when they are collinear. (The library's y axis points down.)
const cross = (a: number, b: number, c: number): number => -orient2d(X[a], Y[a], X[b], Y[b], X[c], Y[c]);

const same = (a: number, b: number): boolean => X[a] === X[b] && Y[a] === Y[b];

/// Whether `e`, known to be collinear with a and c, lies strictly between them.
function between(a: number, e: number, c: number): boolean {
  const [p, q, r] = X[a] === X[c] ? [Y[a], Y[e], Y[c]] : [X[a], X[e], X[c]];
  return (p < q && q < r) || (r < q && q < p);
}

/// The node of greatest x, the first of equals.
function rightmost(first: number): number {
  let best = first;
  for (let p = next[first]; p !== first; p = next[p]) if (X[p] > X[best]) best = p;
  return best;
}

function remove(e: number): void {
  next[prev[e]] = next[e];
  prev[next[e]] = prev[e];
  point[e] = -1;
}

/// Where a hole's corner lies exactly on an edge of the outer ring, the edge gets a node there: ears are
/// judged by nodes alone and would otherwise overlap the hole.
function splitTouched(outer: number, hole: number): void {
  let p = hole;
  do {
    for (let a = outer; ; ) {
      const b = next[a];
      const apart =
        (X[p] < X[a] && X[p] < X[b]) || (X[p] > X[a] && X[p] > X[b]) || (Y[p] < Y[a] && Y[p] < Y[b]) || (Y[p] > Y[a] && Y[p] > Y[b]);
      if (!apart && !same(p, a) && !same(p, b) && cross(a, b, p) === 0) {
        const at = node(X[p], Y[p], point[p]);
        prev[at] = a;
        next[at] = b;
        next[a] = at;
        prev[b] = at;
      }
      a = b;
      if (a === outer) break;
    }
    p = next[p];
  } while (p !== hole);
}

/// Joins a hole to the outer ring by a cut from its rightmost node to the nearest node that it sees on its
/// right, and back. Gives a node of the joined ring, or -1 when no node can be seen.
function bridgeHole(hole: number, outer: number): number {
  // Touching and overlapping rings leave no clear view; then a bridge along an edge will do.
  for (const strict of [true, false]) {
    let triedDistance = -1;
    let triedPlace = -1;
    for (;;) {
      let best = -1;
      let bestDistance = Infinity;
      let bestPlace = -1;
      let place = 0;
      let p = outer;
      do {
        const dx = X[p] - X[hole];
        if (dx > 0 || (dx === 0 && (!strict || Y[p] === Y[hole]))) {
          const dy = Y[p] - Y[hole];
          const d = dx * dx + dy * dy;
          if (d < bestDistance && (d > triedDistance || (d === triedDistance && place > triedPlace))) {
            best = p;
            bestDistance = d;
            bestPlace = place;
          }
        }
        place++;
        p = next[p];
      } while (p !== outer);
      if (best < 0) break;
      if (opensTo(best, same(best, hole) ? next[hole] : hole, strict) && sees(hole, best, outer) && sees(hole, best, hole)) {
        return link(best, hole);
      }
      triedDistance = bestDistance;
      triedPlace = bestPlace;
    }
  }
  return -1;
}

/// Whether `q` is seen from corner `p` through the inside of the ring.
function opensTo(p: number, q: number, strict: boolean): boolean {
  const arriving = cross(prev[p], p, q);
  const leaving = cross(p, next[p], q);
  const into = (turn: number): boolean => (strict ? turn > 0 : turn >= 0);
  return cross(prev[p], p, next[p]) >= 0 ? into(arriving) && into(leaving) : into(arriving) || into(leaving);
}

/// Whether the segment from a to b crosses no edge of a ring and passes through none of its nodes.
function sees(a: number, b: number, ringStart: number): boolean {
  const left = Math.min(X[a], X[b]);
  const right = Math.max(X[a], X[b]);
  const low = Math.min(Y[a], Y[b]);
  const high = Math.max(Y[a], Y[b]);
  let p = ringStart;
  do {
    const q = next[p];
    const apart =
      (X[p] < left && X[q] < left) || (X[p] > right && X[q] > right) || (Y[p] < low && Y[q] < low) || (Y[p] > high && Y[q] > high);
    if (!apart) {
      const sp = cross(a, b, p);
      if (sp === 0 && between(a, p, b)) return false;
      const sq = cross(a, b, q);
      if (((sp > 0 && sq < 0) || (sp < 0 && sq > 0)) && cross(p, q, a) * cross(p, q, b) < 0) return false;
    }
    p = q;
  } while (p !== ringStart);
  return true;
}

/// Cuts the ring open at `p` and runs it round the hole: p, h … h', p'.
function link(p: number, h: number): number {
  const h2 = node(X[h], Y[h], point[h]);
  const p2 = node(X[p], Y[p], point[p]);
  next[h2] = p2;
  prev[p2] = h2;
  next[p2] = next[p];
  prev[next[p]] = p2;
  prev[h2] = prev[h];
  next[prev[h]] = h2;
  next[p] = h;
  prev[h] = p;
  return p2;
}

/// Empties the cells and lays them over a ring of `count` nodes.
function layCells(start: number, count: number): void {
  let right = -Infinity;
  let high = -Infinity;
  left = low = Infinity;
  let p = start;
  do {
    left = Math.min(left, X[p]);
    right = Math.max(right, X[p]);
    low = Math.min(low, Y[p]);
    high = Math.max(high, Y[p]);
    p = next[p];
  } while (p !== start);
  across = Math.min(256, Math.ceil(Math.sqrt(count / 16)));
  perUnit = across / (Math.max(right - left, high - low) || 1);
  if (first.length < across * across) first = new Int32Array(across * across);
  first.fill(-1, 0, across * across);
}

const column = (x: number): number => Math.min(across - 1, Math.floor((x - left) * perUnit));
const line = (y: number): number => Math.min(across - 1, Math.floor((y - low) * perUnit));

function noteBend(e: number): void {
  if (blunt[e] || cross(prev[e], e, next[e]) > 0) return;
  blunt[e] = 1;
  const cell = line(Y[e]) * across + column(X[e]);
  later[e] = first[cell];
  first[cell] = e;
}

/// Whether the corner turns left and no other node lies in the triangle. A node on the closing edge counts
/// as inside, else that edge would run past it; nodes in the very place of a corner are the other ends of
/// bridges and do not count.
function isEar(a: number, e: number, c: number): boolean {
  const x0 = Math.min(X[a], X[e], X[c]);
  const x1 = Math.max(X[a], X[e], X[c]);
  const y0 = Math.min(Y[a], Y[e], Y[c]);
  const y1 = Math.max(Y[a], Y[e], Y[c]);
  const lastColumn = column(x1);
  const lastLine = line(y1);
  for (let row = line(y0); row <= lastLine; row++) {
    for (let cell = row * across + column(x0); cell <= row * across + lastColumn; cell++) {
      let before = -1;
      for (let p = first[cell]; p >= 0; p = later[p]) {
        if (point[p] < 0) {
          if (before < 0) first[cell] = later[p];
          else later[before] = later[p];
          continue;
        }
        before = p;
        if (X[p] < x0 || X[p] > x1 || Y[p] < y0 || Y[p] > y1 || same(p, a) || same(p, e) || same(p, c)) continue;
        if (cross(a, e, p) >= 0 && cross(e, c, p) >= 0 && cross(c, a, p) >= 0) return false;
      }
    }
  }
  return true;
}

function clip(start: number, out: number[]): void {
  let count = 0;
  let e = start;
  do {
    count++;
    e = next[e];
  } while (e !== start);
  layCells(start, count);
  do {
    noteBend(e);
    e = next[e];
  } while (e !== start);
  let stop = start;
  for (let steps = count * count + 10; count > 2 && steps > 0; steps--) {
    const a = prev[e];
    const c = next[e];
    const turn = cross(a, e, c);
    if (turn === 0 && !between(a, e, c)) {
      // a repeated point or the tip of a spike without width
      remove(e);
      count--;
      noteBend(a);
      noteBend(c);
      e = stop = c;
    } else if (turn > 0 && isEar(a, e, c)) {
      out.push(point[a], point[e], point[c]);
      remove(e);
      count--;
      noteBend(a);
      noteBend(c);
      e = stop = next[c];
    } else {
      e = c;
      if (e !== stop) continue;
      // A whole turn without an ear: the ring crosses itself. A fan loses none of its area.
      for (let p = next[e]; next[p] !== e; p = next[p]) {
        if (cross(e, p, next[p]) !== 0) out.push(point[e], point[p], point[next[p]]);
      }
      return;
    }
  }
}
