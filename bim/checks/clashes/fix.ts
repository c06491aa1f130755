/// Clash fixing in the open models: what stands near the clashes is read for the sandbox, and accepted proposals are
/// written into the active model as one step. What belongs to another model is advice for those who draw it.
///
/// The sandbox stands in the 3D view's space, in millimetres and with z up.

import { type Action, applyActions, type Block, coordinate, type Coordination, crossedPath, type FixClash, type FixElement, type FixModel, holesFor, type Judged, pairKey, type Vec3 } from '../../../engines/clashfix';
import type { RawClash } from '../../../engines/clash';
import { distance3 } from './distance';
import { classLabel } from '../../core/class-names';
import { nameOfLine, shortName } from '../../core/names';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { addCutter } from '../../edit/cutters/cutters';
import { byKind } from '../../edit/transform/kinds';
import { transformIn } from '../../edit/transform/transform-ops';
import { apply, applyDir, invert, type Matrix, translation } from '../../ifc/geometry/math';
import { shift } from '../../model/moving/motions';
import { movePlaced } from '../../model/moving/placed';
import { pinGuard } from '../../model/pins';
import { connectedPairs } from '../../services/connected-pairs';
import { regenMep } from '../../services/runs/regen';
import { type Run, runVertices, sectionOf } from '../../services/runs/run';
import { setRunSizesIn } from '../../services/runs/run-ops';
import { readRuns, runById, writeDef } from '../../services/runs/store';
import { fromIfcPoint, modelFrame } from '../../view3d/saved/model-frame';
import { op, refuse } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';

const NEAR = 1.5; // m round the elements that clash
const NOTHING = /^Ifc(Space|OpeningElement|VirtualElement|Site|Annotation|Grid|SpatialZone|GeographicElement)/;

export interface Review {
  versions: ReadonlyMap<ModelEntry, number>; // of the open models' files when they were read
  model: FixModel;
  result: Coordination;
}

// ---- frames

export interface Frame {
  to(p: Vec3): Vec3; // plan of a storey to the sandbox
  back(p: Vec3): Vec3;
  delta(by: Vec3): Vec3; // of ways, back
}

/// The frames of a model's storeys, each made once. A storey whose axes have no inverse has none.
export function frames({ ST: { viewer } }: Pick<HalvynContext, 'ST'>, entry: ModelEntry): (storey: number) => Frame | null {
  const known = new Map<number, Frame | null>();
  const view = modelFrame(viewer, entry);
  return (storey) => {
    if (known.has(storey)) return known.get(storey)!;
    const world = writerOf(entry).storeyWorld(storey);
    const to = (p: Vec3): Vec3 => {
      const [x, y, z] = apply(world, ...p);
      const [vx, vy, vz] = fromIfcPoint(view, [x / 1000, y / 1000, z / 1000]);
      return [vx * 1000, -vz * 1000, vy * 1000];
    };
    const o = to([0, 0, 0]);
    const axes = ([[1000, 0, 0], [0, 1000, 0], [0, 0, 1000]] as const).map((each) => to(each).map((value, i) => (value - o[i]) / 1000));
    const matrix: Matrix = [...axes.flatMap((axis) => [...axis, 0]), ...o, 1];
    const inverse = invert(matrix);
    const frame = inverse ? { to, back: (p: Vec3) => apply(inverse, ...p), delta: (by: Vec3) => applyDir(inverse, by) } : null;
    known.set(storey, frame);
    return frame;
  };
}

// ---- reading

const idOf = (key: number): string => `k${key}`;
const keyOf = (id: string): number => Number(id.slice(1));

/// The elements near the clashes, those drawn as runs by their lines.
function readModel(app: HalvynContext, clashing: ReadonlySet<number>): { model: FixModel; wholeOf: (key: number) => number } {
  const { viewer } = app.ST;
  const around = [...viewer.keyBoundsMap(clashing).values()];
  const elements: FixElement[] = [];
  const wholes = new Map<number, number>(); // part of a run to the run
  for (const entry of app.models) {
    const w = writerOf(entry);
    const { keyBase, classOf } = entry.model;
    const at = frames(app, entry);
    const nameIn = (id: number) => shortName(nameOfLine(entry, id)) || classLabel(classOf.get(id) ?? '');
    const runs = readRuns(w);
    for (const run of runs) for (const part of run.parts) wholes.set(keyBase + part, keyBase + run.id);
    const bounds = viewer.keyBoundsMap([...classOf].filter(([, cls]) => !NOTHING.test(cls)).map(([id]) => keyBase + id));
    const near = [...bounds].filter(([, { min, max }]) => around.some((box) => [0, 1, 2].every((i) => min[i] <= box.max[i] + NEAR && max[i] >= box.min[i] - NEAR))).map(([key]) => key);
    const wanted = new Set(near.map((key) => wholes.get(key)).filter((key) => key !== undefined));
    const tied = tiedRuns(runs);
    for (const run of runs) {
      const [frame, section] = [at(run.storey), sectionOf(run)];
      if (!wanted.has(keyBase + run.id) || !frame || !section) continue;
      const { w: wide, h, round } = section;
      elements.push({
        id: idOf(keyBase + run.id), name: nameIn(run.id), kind: run.kind === 'pipe' ? 'IfcPipeSegment' : /tray|conduit|ladder/.test(run.system) ? 'IfcCableCarrierSegment' : 'IfcDuctSegment',
        path: runVertices(run).map(frame.to), section: { w: wide, h, round }, slope: run.slope, fixedEnds: tied.has(run.id) ? [true, true] : [!!run.ends[0], !!run.ends[1]],
      });
    }
    const joined = joinedOf(entry);
    const solids = near.filter((key) => !wholes.has(key));
    for (const [key, turn] of blocksIn(entry, new Set(solids), viewer.modelMatrix(entry.mi))) {
      const id = key - keyBase;
      const kind = classOf.get(id) ?? '';
      const set = /^Ifc(Wall|Slab|Column|Beam|Roof|Member|Plate)/.exec(kind)?.[1];
      const bears = set && w.readPset(id, `Pset_${set}Common`)?.LoadBearing;
      elements.push({ id: idOf(key), name: nameIn(id), kind, turn, ...(typeof bears === 'boolean' && { loadBearing: bears }), ...(joined.has(id) && { fixedEnds: [true, true] as const }) });
    }
  }
  return { model: { elements }, wholeOf: (key) => wholes.get(key) ?? key };
}

const joinedOf = ({ ifc: { api, mid } }: ModelEntry): ReadonlySet<number> => {
  try {
    return new Set(connectedPairs({ api, mid }).keys());
  } catch {
    return new Set(); // a file whose ports don't read
  }
};

const MEETING = 5; // mm

/// Runs that another one ends on, or that end on another one: as a whole they can't move alone.
function tiedRuns(runs: readonly Run[]): Set<number> {
  const lines = runs.map((run) => ({ run, line: runVertices(run), reach: (sectionOf(run)?.w ?? 0) / 2 + MEETING }));
  const tied = new Set<number>();
  for (const one of lines) {
    for (const end of [one.line[0], one.line.at(-1)]) {
      if (!end) continue;
      for (const other of lines) {
        if (other === one || other.run.storey !== one.run.storey || other.run.kind !== one.run.kind) continue;
        if (other.line.slice(1).some((b, i) => distance3(end, other.line[i], b) <= other.reach)) tied.add(one.run.id).add(other.run.id);
      }
    }
  }
  return tied;
}

/// The block round each element, turned in plan as most of its upright faces are, its longest side first, then a level one.
function blocksIn({ model }: ModelEntry, keys: ReadonlySet<number>, matrix: ArrayLike<number> | undefined): Map<number, Block> {
  const points = new Map<number, { all: number[]; cos: number; sin: number }>();
  for (const { elems, positions, indices } of model.batches) {
    for (let run = 0; run < elems.ids.length; run++) {
      const key = elems.ids[run];
      if (!keys.has(key)) continue;
      let one = points.get(key);
      if (!one) points.set(key, (one = { all: [], cos: 0, sin: 0 }));
      const corner = (k: number): Vec3 => {
        const i = indices[k] * 3;
        const p = [positions[i], positions[i + 1], positions[i + 2]] as const;
        const [x, y, z] = matrix ? apply(matrix as Matrix, ...p) : p;
        return [x * 1000, -z * 1000, y * 1000];
      };
      for (let k = elems.t0[run] * 3, end = k + elems.tn[run] * 3; k < end; k += 3) {
        const [a, b, c] = [corner(k), corner(k + 1), corner(k + 2)];
        one.all.push(...a, ...b, ...c);
        const [u, v] = [b.map((value, i) => value - a[i]), c.map((value, i) => value - a[i])];
        const [nx, ny] = [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2]];
        // four times the angle: faces at right angles say the same
        const size = Math.hypot(nx, ny);
        const angle = 4 * Math.atan2(ny, nx);
        one.cos += size * Math.cos(angle);
        one.sin += size * Math.sin(angle);
      }
    }
  }
  return new Map(
    [...points].map(([key, { all, cos, sin }]) => {
      const angle = Math.hypot(cos, sin) > 1 ? Math.atan2(sin, cos) / 4 : 0;
      const [c, s] = [Math.cos(angle), Math.sin(angle)];
      const axes: Vec3[] = [[c, s, 0], [-s, c, 0], [0, 0, 1]];
      const [low, high] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
      for (let i = 0; i < all.length; i += 3) {
        axes.forEach((axis, k) => {
          const value = axis[0] * all[i] + axis[1] * all[i + 1] + axis[2] * all[i + 2];
          low[k] = Math.min(low[k], value);
          high[k] = Math.max(high[k], value);
        });
      }
      const middle = [0, 1, 2].map((i) => axes.reduce((sum, axis, k) => sum + (axis[i] * (low[k] + high[k])) / 2, 0)) as unknown as Vec3;
      const order = [0, 1, 2].sort((one, other) => high[other] - low[other] - (high[one] - low[one]));
      if (order[1] === 2) order.reverse().unshift(order.pop()!); // the second one lies level
      const pick = <T>(list: readonly T[]) => order.map((i) => list[i]) as unknown as readonly [T, T, T];
      return [key, { at: middle, axes: pick(axes), half: pick(high.map((value, k) => (value - low[k]) / 2)) }];
    }),
  );
}

export interface FixHost {
  /// Proposals for these clashes, one item for each pair of things that stand in each other.
  review(clashes: readonly RawClash[]): Review;
  /// The open model that a proposal changes, or null when it can't be written and stays advice.
  modelOf(proposal: Judged): ModelEntry | null;
  isStale(review: Review): boolean;
  /// Writes into one model what the accepted proposals change of it.
  operation(review: Review, entry: ModelEntry, accepted: readonly Judged[]): ReturnType<typeof fixOp>;
}

const versionOf = ({ ifc: { api, mid } }: ModelEntry): number => api.file(mid).version;

export function mountClashFix(app: HalvynContext): FixHost {
  return {
    review(rows) {
      const versions = new Map(app.models.map((entry) => [entry, versionOf(entry)]));
      const { model, wholeOf } = readModel(app, new Set(rows.flatMap(({ a, b }) => [a, b])));
      const pairs = new Map<string, FixClash>();
      for (const { a, b, depth, point: [x, y, z], kind } of rows) {
        const [one, other] = [idOf(wholeOf(a)), idOf(wholeOf(b))].sort();
        const id = pairKey(one, other);
        if (kind === 'hard' && (pairs.get(id)?.depth ?? 0) < depth * 1000) pairs.set(id, { id, a: one, b: other, depth: depth * 1000, point: [x * 1000, -z * 1000, y * 1000] });
      }
      return { versions, model, result: coordinate(model, { clashes: [...pairs.values()] }) };
    },
    modelOf({ actions }) {
      const entry = actions.length ? app.entryOf(keyOf(actions[0].element)) : null;
      return entry && !entry.link && actions.every((action) => canWrite(app, entry, action)) ? entry : null;
    },
    isStale: ({ versions }) => versions.size !== app.models.length || app.models.some((entry) => versions.get(entry) !== versionOf(entry)),
    operation: (review, entry, accepted) => fixOp(app, review, entry, accepted),
  };
}

/// Whether two proposals change the same thing: only one of them holds then. Openings don't disturb each other.
export const collide = (one: Judged, other: Judged): boolean =>
  one.actions.some((action) => action.op !== 'opening' && other.actions.some((each) => each.op !== 'opening' && each.element === action.element));

/// One proposal changes one model. What keeps a height of its own isn't raised by its placement.
function canWrite(app: HalvynContext, entry: ModelEntry, action: Action): boolean {
  const key = keyOf(action.element);
  if (app.entryOf(key) !== entry) return false;
  const w = writerOf(entry);
  const id = key - entry.model.keyBase;
  return !('by' in action && action.by[2] && !runById(w, id) && byKind(w, [id]).kinds.length);
}

// ---- writing

const fixOp = (app: HalvynContext, { model, result }: Review, entry: ModelEntry, accepted: readonly Judged[]) => {
  const at = frames(app, entry);
  const byId = new Map(model.elements.map((element) => [element.id, element]));
  const isMove = (action: Action) => action.op !== 'opening';
  for (const { actions } of accepted) {
    const moves = actions.filter(isMove);
    if (moves.length) for (const [id, element] of applyActions(byId, moves, result.limits).changed) byId.set(id, element);
  }
  // an opening is cut where things go through afterwards
  const all = accepted.flatMap(({ actions }) => actions).filter(({ element }) => app.entryOf(keyOf(element)) === entry);
  const inOrder = [...all.filter(isMove), ...all.filter((action) => !isMove(action))];
  return op((w) => {
    const ids = inOrder.map((action) => {
      const id = keyOf(action.element) - entry.model.keyBase;
      pinGuard(w, id);
      const storey = w.storeyOfId(id);
      const frame = storey === null ? null : at(storey);
      if (!frame) return refuse('clashfix.err.storey');
      const run = runById(w, id);
      if (action.op === 'opening') cut(w, w.guidOf(storey!)!, frame, w.guidOf(id)!, holesFor(byId.get(action.element)!, byId.get(action.around)!, action.gap), byId.get(action.around)!);
      else if (action.op === 'resize') setRunSizesIn(w, [{ guid: w.guidOf(id)!, w: action.w, h: action.h }]);
      else if (action.op === 'crossover') cross(w, run ?? refuse('model.err.gone'), action, frame);
      else if (run) {
        const by = frame.delta(action.by);
        writeDef(w, run.id, { ...run, points: run.points.map(([x, y, z]) => [x + by[0], y + by[1], z + by[2]]) });
        regenMep(w, run.storey);
      } else {
        const [dx, dy, dz] = frame.delta(action.by);
        if (Math.hypot(dx, dy) > 0.1) transformIn(w, [{ ids: [id], motion: shift(dx, dy) }], { plan: storey });
        if (Math.abs(dz) > 0.1) movePlaced(w, [id], translation(0, 0, w.u(dz)));
      }
      return id;
    });
    return { id: ids[0] ?? null, ids };
  });
};

/// Takes a leg over or under something. What sits on the run stays where it is in plan.
function cross(w: ModelWriter, run: Run, { leg, from, to, dz }: Extract<Action, { op: 'crossover' }>, frame: Frame): void {
  const line = runVertices(run);
  const rise = frame.delta([0, 0, dz])[2];
  const points = crossedPath(line, leg, from, to, rise) ?? refuse('clashfix.err.room');
  const start = line.slice(1, leg + 1).reduce((sum, p, i) => sum + Math.hypot(...p.map((value, k) => value - line[i][k])), 0);
  const longer = (Math.SQRT2 - 1) * Math.abs(dz);
  const along = <T extends { s: number }>(each: T): T => ({ ...each, s: each.s + (each.s > start + to ? 2 : each.s > start + from ? 1 : 0) * longer });
  writeDef(w, run.id, { ...run, points, valves: run.valves.map(along), instruments: run.instruments.map(along) });
  regenMep(w, run.storey);
}

function cut(w: ModelWriter, storey: string, frame: Frame, host: string, holes: readonly Block[], { section, name }: FixElement): void {
  const degrees = (angle: number) => (angle * 180) / Math.PI;
  for (const { at, axes: [way, side], half } of holes) {
    const [d, across] = [frame.delta(way), frame.delta(side)];
    // the solid rises along its own z: it is laid down about y, then turned about z
    const turn = Math.atan2(across[1], across[0]) - Math.PI / 2;
    const flat = d[0] * Math.cos(turn) + d[1] * Math.sin(turn);
    const foot = frame.back([0, 1, 2].map((i) => at[i] - way[i] * half[0]) as unknown as Vec3);
    addCutter(w, {
      storey, name, targets: [host],
      shape: section?.round ? 'cylinder' : 'box',
      diameter: 2 * half[1], width: 2 * half[2], depth: 2 * half[1], height: 2 * half[0],
      origin: [...foot], angles: [0, degrees(Math.atan2(flat, d[2])), degrees(turn)],
    });
  }
}
