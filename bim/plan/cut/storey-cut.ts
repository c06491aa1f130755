/// What one storey's plan shows of the elements' display meshes: where the plan cuts them, and what of them is
/// seen below. It is worked out element by element; after a change only the elements that changed are cut
/// again, and only what lies round them is looked through for hidden lines.

import type { Box } from '../../../base/plane';
import type { LoadedModel } from '../../model/types';
import { creaseAngle } from '../../ifc/geometry/cuts/crease';
import type { Matrix } from '../../ifc/geometry/math';
import { DepthMap } from './depth';
import { addRun, heightsOf, meshOf, runsOf, type PlanMesh, type Run } from './element-mesh';
import { Places } from './places';
import { chainLoops, triCut } from './plane-cut';
import { CREASE, TopEdges } from './top-edges';

/// One element as the plan shows it. `cut` and `below` are segment lists in plan millimetres.
export interface ElementCut {
  key: number;
  box: Box;
  low: number; // of the mesh, mm above the storey
  high: number;
  cut: number[];
  loops: number[][]; // the closed ones: outer ones anticlockwise, holes clockwise
  inner: number[]; // lines between its layers
  glass: boolean; // it lets more than half of the light through
  below: number[];
}

/// Heights are millimetres above the storey.
export interface CutRange {
  cut: number;
  bottom: number; // what ends below is not seen
  /// Takes the viewer's coordinates into the storey's plan.
  toPlan: Matrix;
}

interface Entry extends ElementCut {
  edges: Float64Array | null; // found when the element is laid under the others
}

const CELL = 20; // mm, as long as that makes fewer than
const MOST = 6e7; // cells
const SLICE = 8; // ms

export class StoreyCut {
  readonly elements = new Map<number, ElementCut>();
  private depth = new DepthMap(CELL);
  private reach: Box | null = null; // where things can hide each other
  private readonly finder = new TopEdges();
  private readonly places = new Places<number>();
  private alive = true;

  constructor(
    private readonly model: LoadedModel,
    readonly range: CutRange,
    /// Elements that the plan draws from their own records, or does not show.
    private readonly leaveOut: (key: number) => boolean,
  ) {}

  /// Cuts the whole storey. `pause` gives the page its turn; `half` is told when all cuts are there and only
  /// the lines below are missing. Gives false when the work was dropped.
  async build(pause: () => Promise<unknown>, half?: () => void): Promise<boolean> {
    const runs = this.runsInReach();
    let start = performance.now();
    const turn = async () => {
      if (performance.now() - start < SLICE) return;
      await pause();
      start = performance.now();
    };
    // the cut comes first, since it is quick and shows the building
    for (const [key, own] of runs) {
      const entry = this.cutMesh(key, own, meshOf(own, this.range.toPlan));
      if (entry) this.put(entry);
      await turn();
      if (!this.alive) return false;
    }
    half?.();
    this.measure();
    for (const [key, entry] of this.elements) {
      this.lay(entry as Entry, meshOf(runs.get(key)!, this.range.toPlan), entry.box);
      await turn();
      if (!this.alive) return false;
    }
    for (const [key, entry] of this.elements) {
      this.elements.set(key, { ...entry, below: this.depth.seen((entry as Entry).edges!) } as Entry);
      await turn();
      if (!this.alive) return false;
    }
    return true;
  }

  /// Cuts changed elements again, and gives the keys whose lines are other ones now.
  update(changed: ReadonlySet<number>): Set<number> {
    const touched = new Set<number>();
    const boxes: Box[] = [];
    for (const key of changed) {
      const before = this.elements.get(key);
      if (before) boxes.push(before.box);
      if (this.elements.delete(key)) touched.add(key);
      this.places.delete(key);
    }
    for (const [key, own] of runsOf(this.model, changed)) {
      const entry = this.wanted(key) ? this.cutMesh(key, own, meshOf(own, this.range.toPlan)) : null;
      if (!entry) continue;
      boxes.push(entry.box);
      if (areaIn(entry.box) <= MOST * CELL * CELL) this.reach = this.reach ? around(this.reach, beside(entry.box)) : beside(entry.box);
      this.put(entry);
      touched.add(key);
    }
    if (!boxes.length) return touched;

    // tiles are renewed whole, so everything that reaches into one is laid in again
    const renewed = boxes.flatMap((box) => {
      const common = this.reach && shared(box, this.reach);
      return common ? [this.depth.clear(common)] : [];
    });
    if (!renewed.length) return touched;
    const near = this.places.near(renewed);
    const all = renewed.reduce(around);
    for (const [key, own] of runsOf(this.model, near)) this.lay(this.elements.get(key) as Entry, meshOf(own, this.range.toPlan), all);
    for (const key of near) {
      const entry = this.elements.get(key) as Entry;
      const below = this.depth.seen(entry.edges!);
      if (!touched.has(key) && same(below, entry.below)) continue;
      this.elements.set(key, { ...entry, below } as Entry);
      touched.add(key);
    }
    return touched;
  }

  private put(entry: Entry): void {
    this.elements.set(entry.key, entry);
    this.places.set(entry.key, entry.box);
  }

  drop(): void {
    this.alive = false;
  }

  private wanted(key: number): boolean {
    return this.model.classOf.has(key - this.model.keyBase) && !this.leaveOut(key);
  }

  /// The runs of every element that reaches into the plan's range.
  private runsInReach(): Map<number, Run[]> {
    const found = new Map<number, Run[]>();
    const { toPlan: m, cut, bottom } = this.range;
    for (const batch of this.model.batches) {
      if (batch.space) continue;
      const { ids } = batch.elems;
      const heights = heightsOf(batch);
      for (let run = 0; run < ids.length; run++) {
        // storeys stand upright, so the viewer's height is the plan's up to a shift
        const [p, q] = [heights[run * 2] * m[6] + m[14], heights[run * 2 + 1] * m[6] + m[14]];
        const [low, high] = p < q ? [p, q] : [q, p];
        if (high < bottom || low > cut || !this.wanted(ids[run])) continue;
        addRun(found, ids[run], { batch, run });
      }
    }
    return found;
  }

  private cutMesh(key: number, runs: readonly Run[], { X, Y, Z, triangles, parts }: PlanMesh): Entry | null {
    const { cut: height, bottom } = this.range;
    const box: Box = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
    let [low, high] = [Infinity, -Infinity];
    for (let i = 0; i < X.length; i++) {
      if (X[i] < box.x0) box.x0 = X[i];
      if (X[i] > box.x1) box.x1 = X[i];
      if (Y[i] < box.y0) box.y0 = Y[i];
      if (Y[i] > box.y1) box.y1 = Y[i];
      if (Z[i] < low) low = Z[i];
      if (Z[i] > high) high = Z[i];
    }
    if (high < bottom || low > height || !(box.x0 <= box.x1)) return null;
    const cut: number[] = [];
    const loops: number[][] = [];
    // colours are cut apart, so that the layers of a wall stay visible
    for (const [from, to] of high > height ? parts : []) {
      const own: number[] = [];
      for (let at = from; at < to; at += 3) triCut(X, Y, Z, triangles[at], triangles[at + 1], triangles[at + 2], height, own);
      if (!own.length) continue;
      for (const segment of own) cut.push(segment);
      loops.push(...oriented(chainLoops(own)));
    }
    const inner = high > height && parts.length > 1 ? repeated(cut) : [];
    const glass = runs.every(({ batch }) => batch.color[3] < 0.5);
    return { key, box, low, high, cut, loops, inner, glass, below: [], edges: null };
  }

  /// A terrain is laid in only as far as there are other things, and a storey of many kilometres in larger cells.
  private measure(): void {
    const boxes = [...this.elements.values()].map(({ box }) => box);
    const usual = boxes.filter((box) => areaIn(box) <= MOST * CELL * CELL);
    if (!boxes.length) return;
    const reach = beside((usual.length ? usual : boxes).reduce(around));
    const area = boxes.reduce((sum, box) => sum + areaIn(shared(box, reach)), 0);
    this.reach = reach;
    this.depth = new DepthMap(Math.max(CELL, Math.ceil(Math.sqrt(area / MOST))));
  }

  private creaseOf(key: number): number {
    return Math.min(CREASE, creaseAngle(this.model.classOf.get(key - this.model.keyBase)));
  }

  private lay(entry: Entry, { X, Y, Z, triangles }: PlanMesh, area: Box): void {
    entry.edges ??= this.finder.find(X, Y, Z, triangles, this.range.cut, this.creaseOf(entry.key));
    const within = this.reach && shared(area, this.reach);
    if (!within) return;
    this.depth.cover(X, Y, Z, triangles, this.range.cut, within);
    if (entry.loops.length) this.depth.coverLoops(entry.loops, this.range.cut, within);
  }
}

/// The segments that are in a list twice, whichever way round: where two layers touch.
function repeated(segs: readonly number[]): number[] {
  const seen = new Set<string>();
  const out: number[] = [];
  for (let i = 0; i < segs.length; i += 4) {
    const ends = [0, 2].map((k) => `${Math.round(segs[i + k])},${Math.round(segs[i + k + 1])}`);
    const key = ends[0] < ends[1] ? ends.join('|') : ends.reverse().join('|');
    if (seen.has(key)) out.push(segs[i], segs[i + 1], segs[i + 2], segs[i + 3]);
    else seen.add(key);
  }
  return out;
}

/// Loops turned so that a loop inside another one runs the other way round: filled together, holes stay open.
export function oriented(loops: number[][]): number[][] {
  return loops.map((loop) => {
    const depth = loops.reduce((sum, other) => sum + (other !== loop && holds(other, loop[0], loop[1]) ? 1 : 0), 0);
    return areaOf(loop) > 0 === (depth % 2 === 0) ? loop : reversed(loop);
  });
}

function areaOf(loop: readonly number[]): number {
  let twice = 0;
  for (let i = 0; i + 3 < loop.length; i += 2) twice += (loop[i] - loop[0]) * (loop[i + 3] - loop[1]) - (loop[i + 2] - loop[0]) * (loop[i + 1] - loop[1]);
  return twice / 2;
}

/// Whether a flat loop holds a point.
export function holds(loop: ArrayLike<number>, x: number, y: number): boolean {
  let inside = false;
  for (let i = 0; i + 3 < loop.length; i += 2) {
    if (loop[i + 1] > y !== loop[i + 3] > y && x < loop[i] + ((loop[i + 2] - loop[i]) * (y - loop[i + 1])) / (loop[i + 3] - loop[i + 1])) inside = !inside;
  }
  return inside;
}

function reversed(loop: readonly number[]): number[] {
  const out: number[] = [];
  for (let i = loop.length - 2; i >= 0; i -= 2) out.push(loop[i], loop[i + 1]);
  return out;
}

/// With what lies right beside it.
const beside = ({ x0, y0, x1, y1 }: Box): Box => ({ x0: x0 - 1000, y0: y0 - 1000, x1: x1 + 1000, y1: y1 + 1000 });
const areaIn = (box: Box | null) => (box ? (box.x1 - box.x0) * (box.y1 - box.y0) : 0);

/// What two boxes have in common, or null.
function shared(a: Box, b: Box): Box | null {
  const box = { x0: Math.max(a.x0, b.x0), y0: Math.max(a.y0, b.y0), x1: Math.min(a.x1, b.x1), y1: Math.min(a.y1, b.y1) };
  return box.x0 <= box.x1 && box.y0 <= box.y1 ? box : null;
}

const around = (a: Box, b: Box): Box => ({ x0: Math.min(a.x0, b.x0), y0: Math.min(a.y0, b.y0), x1: Math.max(a.x1, b.x1), y1: Math.max(a.y1, b.y1) });
const same = (a: readonly number[], b: readonly number[]) => a.length === b.length && a.every((value, i) => value === b[i]);
