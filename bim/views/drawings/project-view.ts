/// Elevations and sections as line drawings. The model's triangles are seen along a direction: their edges are drawn
/// where nothing nearer hides them, and where a section cuts through an element its cut face is shown. What hides what
/// is read from an image of depths; the ends of lines are then moved to where they really cross what hides them, so
/// that corners stay sharp at every scale.
///
/// In a view x runs to the right, y upwards, and depth away from the viewer; all are millimetres.

import { BoxGrid } from '../../../base/box-grid';
import type { Box, Point } from '../../../base/plane';
import { creaseAngle } from '../../ifc/geometry/cuts/crease';
import { chainLoops, triCut } from '../../plan/cut/plane-cut';
import { oriented } from '../../plan/cut/storey-cut';
import { categoryOfClass, cutPriority, resolvingCuts, type CutElement, type PriorityTable } from './cut-priority';
import { DepthImage } from './depth-image';
import { edgesOf, RIM, type Edges } from './feature-edges';
import { mergeCollinear } from './merge-lines';
import { clipPoly, clipSeg, clipTri, type ElementTris, type Seg } from './triangles';

export interface CutPriorities {
  own: ReadonlyMap<number, number>; // by element key
  typeOf: ReadonlyMap<number, string>; // element key to its type's GlobalId
  types: PriorityTable;
  cats: PriorityTable;
}

export interface ViewRequest {
  dir: Point; // unit direction in plan in which the view looks
  cut?: { o: Point } | null; // a plan point of the cut; without one nothing is cut
  far?: number; // mm beyond the cut from which nothing is drawn; 0 for no end
  box?: Box | null; // the part of the view to draw
  res?: number; // pixels along the longer side of the image of depths
  priorities?: CutPriorities | null;
  cutPriority?: boolean; // false leaves overlapping cut faces as they are
  joints?: boolean; // also shows the lines between walls or slabs that go on from one another
  marks?: ReadonlyMap<number, readonly (readonly [readonly number[], readonly number[]])[]>; // lines on elements, in the plan's axes
}

export interface CutFace {
  key: number;
  cls: string;
  loops: Point[][]; // to be filled together: a loop inside another one is a hole
  element: CutElement;
}

const GROUND = 12_000; // mm: what is wider is no tree

/// Whether a cut face is the ground, which is hatched like the building's fabric.
export const isGround = ({ cls, loops }: Pick<CutFace, 'cls' | 'loops'>): boolean =>
  /^Ifc(GeographicElement|Site)$/.test(cls) && loops.some((loop) => Math.max(...loop.map(([x]) => x)) - Math.min(...loop.map(([x]) => x)) > GROUND);

const LOW = 1000; // mm: what is lower lies on the ground

/// A tree in the cut is drawn whole, as nobody saws through it: its near half is pressed back behind the cut.
function wholeTree(cls: string, tris: Float64Array): boolean {
  const { x0, x1, y0, y1, d0, d1 } = spanOf(tris);
  if (cls !== 'IfcGeographicElement' || d0 >= 0 || d1 <= 0 || x1 - x0 > GROUND || y1 - y0 < LOW) return false;
  for (let at = 2; at < tris.length; at += 3) tris[at] = ((tris[at] - d0) * d1) / (d1 - d0);
  return true;
}

export interface ProjectedView {
  lines: Seg[]; // with the element key
  cuts: CutFace[]; // the strongest last
  bounds: Box | null;
  n: number;
  seen: SeenKeys[]; // side by side where a section has jogs
}

/// The element at each pixel of a part of the view.
export interface SeenKeys {
  keys: Uint32Array; // row by row from the bottom; 0 for none
  nx: number;
  box: Box;
  px: number; // mm
  from: number; // the strip of the view that it is for
  to: number;
}

/// The element that a point of the view shows, or null.
export function keyAt({ seen }: Pick<ProjectedView, 'seen'>, [x, y]: Point): number | null {
  for (const { keys, nx, box, px, from, to } of seen) {
    if (x < Math.max(from, box.x0) || x > Math.min(to, box.x1) || y < box.y0 || y > box.y1) continue;
    return keys[Math.floor((y - box.y0) / px) * nx + Math.floor((x - box.x0) / px)] || null;
  }
  return null;
}

/// The elements that a box takes: all that is seen in it, or only those of which nothing is seen beside it.
export function keysIn({ seen, lines, cuts }: Pick<ProjectedView, 'seen' | 'lines' | 'cuts'>, { x0, y0, x1, y1 }: Box, touching: boolean): Set<number> {
  const found = new Set<number>();
  for (const { keys, nx, box, px, from, to } of seen) {
    const [first, last] = [Math.max(0, Math.ceil((Math.max(x0, from) - box.x0) / px)), Math.min(nx, Math.floor((Math.min(x1, to) - box.x0) / px))];
    const [low, high] = [Math.max(0, Math.ceil((y0 - box.y0) / px)), Math.min(keys.length / nx, Math.floor((y1 - box.y0) / px))];
    for (let row = low; row < high; row++) for (let at = row * nx + first; at < row * nx + last; at++) if (keys[at]) found.add(keys[at]);
  }
  if (touching) return found;
  const inside = (x: number, y: number) => x >= x0 && x <= x1 && y >= y0 && y <= y1;
  for (const [ax, ay, bx, by, key] of lines) if (found.has(key) && !(inside(ax, ay) && inside(bx, by))) found.delete(key);
  for (const { key, loops } of cuts) if (found.has(key) && !loops.every((loop) => loop.every(([x, y]) => inside(x, y)))) found.delete(key);
  return found;
}

const MOST_PIXELS = 3e6;
const LEAST_PIXEL = 2; // mm
const NEARER = 3; // mm by which what hides an edge lies nearer
const SHORT = 0.5; // mm
const REACH = 2.5; // pixels within which the end of a line is looked for
const MOST_SAMPLES = 4096;
const EDGE = 9; // numbers an edge: both ends, the element key, how it looks, and 1 where it may be a joint
/// What is built up of pieces and reads as one where they meet.
const FABRIC = /^Ifc(Wall|Slab|Roof|Column|Beam|Footing)/;

/// The right-hand direction of a view.
export const rightOf = ([dx, dy]: Point): Point => [dy, -dx];

/// Draws a view at once.
export function projectView(elements: Iterable<ElementTris>, request: ViewRequest): ProjectedView {
  const work = projecting(elements, request);
  for (let step = work.next(); ; step = work.next()) if (step.done) return step.value;
}

/// The same in steps, for callers that give the page its turn between them.
export function* projecting(elements: Iterable<ElementTris>, request: ViewRequest): Generator<void, ProjectedView> {
  const { dir, cut, far = 0, priorities, marks } = request;
  const right = rightOf(dir);
  const near = cut ? cut.o[0] * dir[0] + cut.o[1] * dir[1] : 0;
  const [first, last] = [cut ? 0 : -Infinity, far > 0 ? far : Infinity];
  const toView = (tris: ArrayLike<number>): Float64Array => {
    const out = new Float64Array(tris.length);
    for (let at = 0; at < tris.length; at += 3) {
      const [x, y] = [tris[at], tris[at + 1]];
      out[at] = x * right[0] + y * right[1];
      out[at + 1] = tris[at + 2];
      out[at + 2] = x * dir[0] + y * dir[1] - near;
    }
    return out;
  };

  // what there is to see, before the image is sized
  const found: Box = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
  let nearest = Infinity;
  const inReach = new Set<number>();
  for (const { key, tris } of elements) {
    const span = spanOf(toView(tris));
    if (span.d1 < first || span.d0 > last || (request.box && !touch(span, request.box))) continue;
    inReach.add(key);
    found.x0 = Math.min(found.x0, span.x0);
    found.x1 = Math.max(found.x1, span.x1);
    found.y0 = Math.min(found.y0, span.y0);
    found.y1 = Math.max(found.y1, span.y1);
    nearest = Math.min(nearest, Math.max(span.d0, first));
    yield;
  }
  if (!inReach.size) return { lines: [], cuts: [], bounds: null, n: 0, seen: [] };
  const box = request.box ?? found;
  const image = new DepthImage(box, pixelOf(box, request.res), nearest);

  const edges: number[] = [];
  const surfaces = new Map<string, number>();
  const cuts: CutFace[] = [];
  const addEdges = ({ ends, looks }: Edges, key: number, joint: boolean) => {
    looks.forEach((look, i) => {
      const edge = clipDepth(ends, i * 6, first, last);
      if (edge && touch(spanOf(edge), box)) edges.push(...edge, key, look, joint ? 1 : 0);
    });
  };
  for (const { key, cls, tris: own, parts } of elements) {
    if (!inReach.has(key)) continue;
    const tris = toView(own);
    if (cut && !wholeTree(cls, tris)) {
      const loops = cutLoops(tris, parts);
      if (loops.length) {
        cuts.push({ key, cls, loops: loops.map(pointsOfLoop), element: { priority: priorities?.own.get(key), category: categoryOfClass(cls), typeKey: priorities?.typeOf.get(key) } });
        image.coverLoops(loops, 0, key);
      }
    }
    const fabric = !request.joints && FABRIC.exec(cls)?.[0];
    let at = 0;
    for (const { end, color } of parts) {
      const surface = fabric ? surfaceOf(surfaces, `${fabric} ${color}`) : 0;
      for (; at < end; at += 9) coverWithin(image, tris, at, first, last, key, surface);
    }
    addEdges(edgesOf(tris, creaseAngle(cls)), key, !!fabric);
    for (const [p, q] of marks?.get(key) ?? []) addEdges({ ends: [...toView([...p, ...q])], looks: [RIM] }, key, false);
    yield;
  }

  const seen = new SeenLines(edges, image);
  const lines: Seg[] = [];
  for (let edge = 0; edge < edges.length / EDGE; edge++) {
    for (const line of seen.of(edge)) {
      const inside = request.box ? clipSeg(line, box) : line;
      if (inside) lines.push(inside);
    }
    if (edge % 500 === 499) yield;
  }
  const merged = mergeCollinear(lines);
  const [types, cats] = [priorities?.types, priorities?.cats];
  cuts.sort((a, b) => cutPriority(a.element, types, cats) - cutPriority(b.element, types, cats));
  yield;
  const faces = (yield* resolvingCuts(cuts, { use: request.cutPriority !== false, types, cats })).flatMap((face): CutFace[] => {
    const loops = request.box ? face.loops.map((loop) => clipPoly(loop, box)).filter((loop) => loop.length >= 3) : face.loops;
    return loops.length ? [{ ...face, loops }] : [];
  });
  return { lines: merged, cuts: faces, bounds: boundsOf(merged, faces), n: merged.length, seen: [{ keys: image.keys(), nx: image.nx, box, px: image.px, from: -Infinity, to: Infinity }] };
}

function pixelOf({ x0, y0, x1, y1 }: Box, res?: number): number {
  const [w, h] = [Math.max(1, x1 - x0), Math.max(1, y1 - y0)];
  const least = Math.sqrt((w * h) / MOST_PIXELS);
  return Math.max(least, res ? Math.max(w, h) / res : LEAST_PIXEL);
}

interface Span extends Box {
  d0: number;
  d1: number;
}

function spanOf(tris: ArrayLike<number>): Span {
  const span = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity, d0: Infinity, d1: -Infinity };
  for (let at = 0; at < tris.length; at += 3) {
    const [x, y, d] = [tris[at], tris[at + 1], tris[at + 2]];
    if (x < span.x0) span.x0 = x;
    if (x > span.x1) span.x1 = x;
    if (y < span.y0) span.y0 = y;
    if (y > span.y1) span.y1 = y;
    if (d < span.d0) span.d0 = d;
    if (d > span.d1) span.d1 = d;
  }
  return span;
}

const touch = (a: Box, b: Box) => a.x0 <= b.x1 && a.x1 >= b.x0 && a.y0 <= b.y1 && a.y1 >= b.y0;

export function boundsOf(lines: readonly Seg[], cuts: readonly CutFace[]): Box | null {
  const box: Box = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
  const add = (x: number, y: number) => {
    box.x0 = Math.min(box.x0, x);
    box.x1 = Math.max(box.x1, x);
    box.y0 = Math.min(box.y0, y);
    box.y1 = Math.max(box.y1, y);
  };
  for (const [x0, y0, x1, y1] of lines) {
    add(x0, y0);
    add(x1, y1);
  }
  for (const { loops } of cuts) for (const loop of loops) for (const [x, y] of loop) add(x, y);
  return box.x0 <= box.x1 ? box : null;
}

// The cut

/// The closed loops in which the plane of the cut meets an element, colour by colour, so that the layers of a wall stay
/// visible. Flat, the last point repeating the first.
function cutLoops(tris: Float64Array, parts: ElementTris['parts']): number[][] {
  const loops: number[][] = [];
  const open: number[] = []; // of parts that are no bodies of their own, as the grass and the earth of a ground
  let from = 0;
  for (const { end } of parts) {
    const [X, Y, Z] = [0, 1, 2].map((axis) => Float64Array.from({ length: (end - from) / 3 }, (_, i) => tris[from + i * 3 + axis]));
    const own: number[] = [];
    for (let at = 0; at < X.length; at += 3) triCut(X, Y, Z, at, at + 1, at + 2, 0, own);
    const closed = chainLoops(own);
    if (closed.length) loops.push(...oriented(closed));
    else for (const value of own) open.push(value);
    from = end;
  }
  if (open.length) loops.push(...oriented(chainLoops(open)));
  return loops;
}

const pointsOfLoop = (loop: readonly number[]): Point[] => Array.from({ length: loop.length / 2 - 1 }, (_, i) => [loop[i * 2], loop[i * 2 + 1]]);

const surfaceOf = (surfaces: Map<string, number>, name: string): number => {
  if (!surfaces.has(name)) surfaces.set(name, surfaces.size + 1);
  return surfaces.get(name)!;
};

// Depths

/// Lays the part of a triangle between two depths into the image.
function coverWithin(image: DepthImage, tris: Float64Array, at: number, first: number, last: number, key: number, surface: number): void {
  const [a, b, c] = [tris[at + 2], tris[at + 5], tris[at + 8]];
  const [low, high] = [Math.min(a, b, c), Math.max(a, b, c)];
  if (high < first || low > last) return;
  if (low >= first && high <= last) return image.cover(tris, at, key, surface);
  let pieces: ArrayLike<number>[] = [tris.subarray(at, at + 9)];
  if (low < first) pieces = pieces.flatMap((piece) => clipTri(piece, first));
  if (high > last) pieces = pieces.flatMap((piece) => clipTri(piece, last, -1));
  for (const piece of pieces) image.cover(piece, 0, key, surface);
}

/// The part of an edge between two depths, or null. What lies in the plane of the cut is the cut face's outline.
function clipDepth(edges: readonly number[], at: number, first: number, last: number): number[] | null {
  const ends = edges.slice(at, at + 6);
  const [d0, d1] = [ends[2], ends[5]];
  if (Math.max(d0, d1) <= first || Math.min(d0, d1) > last) return null;
  const limit = (from: number, to: number, depth: number) => {
    const t = (depth - ends[from + 2]) / (ends[to + 2] - ends[from + 2]);
    for (let axis = 0; axis < 3; axis++) ends[from + axis] += (ends[to + axis] - ends[from + axis]) * t;
  };
  for (const [from, to] of [[0, 3], [3, 0]]) {
    if (ends[from + 2] < first) limit(from, to, first);
    else if (ends[from + 2] > last) limit(from, to, last);
  }
  return ends;
}

// Hidden lines

class SeenLines {
  private grid: BoxGrid | null = null;

  constructor(
    private readonly edges: readonly number[],
    private readonly image: DepthImage,
  ) {}

  /// The parts of an edge that nothing hides.
  of(edge: number): Seg[] {
    const { edges, image } = this;
    const at = edge * EDGE;
    const [x0, y0, d0, x1, y1, d1, key] = [edges[at], edges[at + 1], edges[at + 2], edges[at + 3], edges[at + 4], edges[at + 5], edges[at + 6]];
    const [rim, joint] = [(edges[at + 7] & RIM) > 0, edges[at + 8] === 1];
    const [dx, dy, dd] = [x1 - x0, y1 - y0, d1 - d0];
    const length = Math.sqrt(dx * dx + dy * dy);
    if (length < SHORT) return [];
    const [sx, sy] = [-dy / length, dx / length];
    const steps = Math.min(MOST_SAMPLES, Math.max(1, Math.ceil(length / image.px)));
    const parts: Seg[] = [];
    let open = -1;
    for (let step = 0; step <= steps; step++) {
      const t = (step + 0.5) / steps;
      const [x, y] = [x0 + dx * t, y0 + dy * t];
      const shown = step < steps && image.shows(x, y, d0 + dd * t, key, rim, sx, sy) && !(joint && image.isJoint(x, y, sx, sy));
      if (shown && open < 0) open = step;
      else if (!shown && open >= 0) {
        const [from, to] = [this.end(at, open / steps, length), this.end(at, step / steps, length)];
        if ((to - from) * length >= SHORT) parts.push([x0 + dx * from, y0 + dy * from, x0 + dx * to, y0 + dy * to, key]);
        open = -1;
      }
    }
    return parts;
  }

  /// Where an edge really begins or ends to be seen, near a place along it: where it crosses an edge that lies nearer,
  /// else at its own end.
  private end(at: number, t: number, length: number): number {
    if (t <= 0 || t >= 1) return t;
    const { edges, image } = this;
    this.grid ??= gridOf(edges);
    const reach = (REACH * image.px) / length;
    const [x0, y0, d0] = [edges[at], edges[at + 1], edges[at + 2]];
    const [dx, dy, dd] = [edges[at + 3] - x0, edges[at + 4] - y0, edges[at + 5] - d0];
    const [x, y, r] = [x0 + dx * t, y0 + dy * t, REACH * image.px];
    let best = Infinity;
    let found = t;
    this.grid.near(x - r, y - r, x + r, y + r, (other) => {
      const o = other * EDGE;
      if (o === at) return;
      const [ex, ey] = [edges[o + 3] - edges[o], edges[o + 4] - edges[o + 1]];
      const turn = dx * ey - dy * ex;
      if (Math.abs(turn) < 1e-3 * length * (Math.abs(ex) + Math.abs(ey))) return;
      const [px, py] = [edges[o] - x0, edges[o + 1] - y0];
      const own = (px * ey - py * ex) / turn;
      const there = (px * dy - py * dx) / turn;
      const away = Math.abs(own - t);
      if (away > reach || away >= best || there < -1e-6 || there > 1 + 1e-6) return;
      if (edges[o + 2] + (edges[o + 5] - edges[o + 2]) * there > d0 + dd * own - NEARER) return;
      best = away;
      found = own;
    });
    if (best < Infinity) return Math.min(1, Math.max(0, found));
    return t < reach ? 0 : t > 1 - reach ? 1 : t;
  }
}

function gridOf(edges: readonly number[]): BoxGrid {
  const boxes = new Float64Array((edges.length / EDGE) * 4);
  for (let at = 0, to = 0; at < edges.length; at += EDGE, to += 4) {
    boxes[to] = Math.min(edges[at], edges[at + 3]);
    boxes[to + 1] = Math.min(edges[at + 1], edges[at + 4]);
    boxes[to + 2] = Math.max(edges[at], edges[at + 3]);
    boxes[to + 3] = Math.max(edges[at + 1], edges[at + 4]);
  }
  return new BoxGrid(boxes);
}
