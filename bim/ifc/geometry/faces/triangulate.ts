/// Triangulates polygons with holes by ear clipping: holes are joined to the outer ring by bridges, then
/// ears are cut off until nothing is left. Every corner of the rings stays a corner of some triangle, also
/// where it lies on a straight edge, since a neighbouring face shares it and the solid has to stay closed.
/// Orientations are exact, so no tolerance decides what is inside; bad input gives fewer triangles. Rings that
/// touch are first linked anew where they meet, since bridges and ears need rings that keep apart.

import { orient2d } from 'robust-predicates';
import { newell, type Vec } from '../math';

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
let cells = 1; // on a side
let originX = 0;
let originY = 0;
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
  const outer = ring(rings[0], 0, true, cx, cy);
  if (outer < 0) return out;
  let holes: number[] = [];
  let offset = rings[0].length;
  for (let i = 1; i < rings.length; i++) {
    const first = rings[i].length < 3 ? -1 : ring(rings[i], offset, false, cx, cy);
    if (first >= 0) holes.push(first);
    offset += rings[i].length;
  }
  let areas = [outer];
  if (holes.length && findContacts([outer, ...holes])) [areas, holes] = regroup();
  const order = holes.map(rightmost).sort((a, b) => X[b] - X[a]);
  for (const hole of order) {
    const i = areas.length > 1 ? areas.findIndex((area) => holds(area, hole)) : 0;
    const joined = i < 0 ? -1 : bridgeHole(hole, areas[i]);
    if (joined >= 0) areas[i] = joined;
  }
  for (const area of areas) clip(area, out);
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

/// Twice the area of a, b, c, positive when they turn left and exactly 0 when they are collinear. Mostly plain
/// arithmetic tells the sign; where its rounding could hide it, the library does the long reckoning. (Its y
/// axis points down.)
function cross(a: number, b: number, c: number): number {
  const left = (X[a] - X[c]) * (Y[b] - Y[c]);
  const right = (Y[a] - Y[c]) * (X[b] - X[c]);
  const turn = left - right;
  return Math.abs(turn) > ROUNDED * (Math.abs(left) + Math.abs(right)) ? turn : -orient2d(X[a], Y[a], X[b], Y[b], X[c], Y[c]);
}

/// 1 when a, b, c turn left, -1 when they turn right, 0 when they are collinear.
function side(a: number, b: number, c: number): number {
  const turn = cross(a, b, c);
  return turn > 0 ? 1 : turn < 0 ? -1 : 0;
}

const ROUNDED = 4 * Number.EPSILON; // a little more than the two products and their difference can lose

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

interface Extent {
  x0: number;
  x1: number;
  y0: number;
  y1: number;
}

function extentOf(start: number): Extent {
  const out = { x0: Infinity, x1: -Infinity, y0: Infinity, y1: -Infinity };
  let p = start;
  do {
    out.x0 = Math.min(out.x0, X[p]);
    out.x1 = Math.max(out.x1, X[p]);
    out.y0 = Math.min(out.y0, Y[p]);
    out.y1 = Math.max(out.y1, Y[p]);
    p = next[p];
  } while (p !== start);
  return out;
}

/// Finds whether rings touch one another, as holes side by side do. Where a corner of one lies on an edge of
/// another, that edge gets a node there.
function findContacts(starts: readonly number[]): boolean {
  const extents = starts.map(extentOf);
  const size = Math.max(extents[0].x1 - extents[0].x0, extents[0].y1 - extents[0].y0);
  const hair = size * 1e-12; // what rounding leaves between a corner and a slanting edge it was put on
  let found = false;
  for (let i = 0; i < starts.length; i++) {
    for (let j = i + 1; j < starts.length; j++) {
      const [a, b] = [extents[i], extents[j]];
      if (a.x0 > b.x1 + hair || b.x0 > a.x1 + hair || a.y0 > b.y1 + hair || b.y0 > a.y1 + hair) continue;
      if (splitTouched(starts[i], starts[j], b, hair)) found = true;
      if (splitTouched(starts[j], starts[i], a, hair)) found = true;
    }
  }
  return found;
}

/// Gives the edges of one ring a node wherever a node of the `other` lies on them.
function splitTouched(start: number, other: number, { x0, x1, y0, y1 }: Extent, hair: number): boolean {
  let found = false;
  let count = 0;
  for (let p = next[other]; p !== other; p = next[p]) count++;
  let edge = -1; // where the edge ends that had no new nodes yet
  let room = 0; // it takes every node once: where all lie within a hair, they would follow one another for ever
  for (let a = start; ; ) {
    const b = next[a];
    if (edge < 0 || a === edge) [edge, room] = [b, count + 1];
    const length = Math.hypot(X[b] - X[a], Y[b] - Y[a]);
    const near = Math.min(hair, length * 1e-3); // in a ring of huge size a hair may be longer than this edge
    const low = Math.min(X[a], X[b]) - near;
    const high = Math.max(X[a], X[b]) + near;
    const bottom = Math.min(Y[a], Y[b]) - near;
    const top = Math.max(Y[a], Y[b]) + near;
    if (low <= x1 && high >= x0 && bottom <= y1 && top >= y0) {
      const reach = near * length;
      let p = other;
      do {
        if (X[p] >= low && X[p] <= high && Y[p] >= bottom && Y[p] <= top) {
          // an edge already split ends at its first new node: the rest is looked at as an edge of its own
          const end = next[a];
          if (same(p, a) || same(p, end)) found = true;
          else if (room > 0 && Math.abs(cross(a, end, p)) <= reach && isWithin(a, p, end)) {
            room--;
            const at = node(X[p], Y[p], point[p]);
            prev[at] = a;
            next[at] = end;
            next[a] = at;
            prev[end] = at;
            found = true;
          }
        }
        p = next[p];
      } while (p !== other);
    }
    a = next[a];
    if (a === start) return found;
  }
}

/// Whether `p`, which lies on the line from a to b, lies between them.
function isWithin(a: number, p: number, b: number): boolean {
  const [x, y] = [X[b] - X[a], Y[b] - Y[a]];
  const along = (X[p] - X[a]) * x + (Y[p] - Y[a]) * y;
  return along > 0 && along < x * x + y * y;
}

/// Links the nodes in one place anew, so that no ring crosses or touches another: holes side by side become
/// one, a hole on the outline becomes part of it, and holes that part the area in two leave two outlines.
/// Gives the outlines and the holes.
function regroup(): [areas: number[], holes: number[]] {
  const places = Array.from({ length: used }, (_, i) => i).sort((a, b) => X[a] - X[b] || Y[a] - Y[b]);
  for (let from = 0, to = 1; from < places.length; from = to++) {
    while (to < places.length && same(places[from], places[to])) to++;
    if (to - from > 1) relink(places.slice(from, to));
  }
  const areas: number[] = [];
  const holes: number[] = [];
  const seen = new Uint8Array(used);
  for (let start = 0; start < used; start++) {
    if (seen[start]) continue;
    let count = 0;
    let area = 0;
    let p = start;
    do {
      seen[p] = 1;
      area += (X[p] - X[start]) * (Y[next[p]] - Y[start]) - (X[next[p]] - X[start]) * (Y[p] - Y[start]);
      count++;
      p = next[p];
    } while (p !== start);
    if (count > 2) (area > 0 ? areas : holes).push(start);
  }
  return [areas, holes];
}

/// The area lies to the left of every ring: about a point, from an edge that leaves it counter-clockwise to
/// the next one that arrives. Those two belong together.
function relink(nodes: readonly number[]): void {
  const ends = nodes.flatMap((p) => [{ p, to: next[p], leaves: true }, { p, to: prev[p], leaves: false }]);
  const centre = nodes[0];
  const lower = (q: number): boolean => Y[q] < Y[centre] || (Y[q] === Y[centre] && X[q] < X[centre]);
  ends.sort((a, b) => {
    const half = Number(lower(a.to)) - Number(lower(b.to));
    // of two in one direction the leaving one comes first: between them lies nothing
    return half || -side(centre, a.to, b.to) || Number(b.leaves) - Number(a.leaves);
  });
  if (ends.some((end, i) => end.leaves === ends[(i + 1) % ends.length].leaves)) return;
  ends.forEach((end, i) => {
    if (!end.leaves) return;
    const { p } = ends[(i + 1) % ends.length];
    next[p] = end.to;
    prev[end.to] = p;
  });
}

/// Whether a point lies inside a ring.
function holds(start: number, q: number): boolean {
  let inside = false;
  let p = start;
  do {
    const n = next[p];
    if (Y[p] > Y[q] !== Y[n] > Y[q] && side(p, n, q) > 0 === Y[n] > Y[p]) inside = !inside;
    p = n;
  } while (p !== start);
  return inside;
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
        if (dx > 0 || (dx === 0 && !strict)) {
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
      if (opensTo(best, hole, strict) && sees(hole, best, outer) && sees(hole, best, hole)) {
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
  const arriving = side(prev[p], p, q);
  const leaving = side(p, next[p], q);
  const into = (turn: number): boolean => (strict ? turn > 0 : turn >= 0);
  return side(prev[p], p, next[p]) >= 0 ? into(arriving) && into(leaving) : into(arriving) || into(leaving);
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
      const sp = side(a, b, p);
      if (sp === 0 && between(a, p, b)) return false;
      const sq = side(a, b, q);
      if (((sp > 0 && sq < 0) || (sp < 0 && sq > 0)) && side(p, q, a) * side(p, q, b) < 0) return false;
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
  const { x0, x1, y0, y1 } = extentOf(start);
  originX = x0;
  originY = y0;
  cells = Math.min(256, Math.ceil(Math.sqrt(count / 16)));
  perUnit = cells / (Math.max(x1 - x0, y1 - y0) || 1);
  if (first.length < cells * cells) first = new Int32Array(cells * cells);
  first.fill(-1, 0, cells * cells);
}

const column = (x: number): number => Math.min(cells - 1, Math.floor((x - originX) * perUnit));
const line = (y: number): number => Math.min(cells - 1, Math.floor((y - originY) * perUnit));

function noteBend(e: number): void {
  if (blunt[e] || side(prev[e], e, next[e]) > 0) return;
  blunt[e] = 1;
  const cell = line(Y[e]) * cells + column(X[e]);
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
    for (let cell = row * cells + column(x0); cell <= row * cells + lastColumn; cell++) {
      let before = -1;
      for (let p = first[cell]; p >= 0; p = later[p]) {
        if (point[p] < 0) {
          if (before < 0) first[cell] = later[p];
          else later[before] = later[p];
          continue;
        }
        before = p;
        if (X[p] < x0 || X[p] > x1 || Y[p] < y0 || Y[p] > y1 || same(p, a) || same(p, e) || same(p, c)) continue;
        if (side(a, e, p) >= 0 && side(e, c, p) >= 0 && side(c, a, p) >= 0) return false;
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
    const turn = side(a, e, c);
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
        if (side(e, p, next[p]) !== 0) out.push(point[e], point[p], point[next[p]]);
      }
      return;
    }
  }
}
