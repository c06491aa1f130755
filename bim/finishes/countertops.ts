/// Countertops over runs of cabinets. A top keeps a point of its run, its overhang and its thickness; its outline follows
/// from the cabinets, so that it grows, shrinks and splits with them.

import { labelPoint, planLoops } from '../../base/loops';
import { add, anticlockwise, centroidOf, cross, dot, inPolygon, meetLines, mul, polygonArea, sub, unit, type Point, type Polygon } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { SPEC_MOVERS, type MovedKind } from '../edit/transform/kinds';
import { steps } from '../model/following';
import { pinGuard } from '../model/pins';
import { overlapArea } from '../plan/geometry/space-geometry';
import { addElement, bodyOutline, elementsOf, storeyId } from '../write/elements';
import { kept } from '../write/kept';
import { op, type OpResult, type Operation } from '../write/operation';
import { fieldRows, identifier, inUse, length, ownSet, readFields, shapeKey, size } from '../write/own-sets';
import { PSETS } from '../write/placer';
import { readingOf } from '../write/readings';
import type { ModelWriter } from '../write/writer';

export const COUNTER_PSET = 'Orvane_Countertop';
export const COUNTER_DEFAULTS = { overhang: 25, thickness: 40 };

/**
 * The key is a fingerprint of the shape that was last written. Comparing it with a fresh one tells
 * whether the cabinets have changed since.
 */
const FIELDS = { x: length('SeedX', 0), y: length('SeedY', 0), overhang: length('Overhang', 0), thickness: size('Thickness', COUNTER_DEFAULTS.thickness), key: identifier('ShapeKey') };
/**
 * The order counts: a new top takes the first of these that the file's schema knows.
 */
const CLASSES = ['IFCFURNITURE', 'IFCFURNISHINGELEMENT'];

export interface Countertop {
  id: number;
  guid: string;
  storey: number;
  /**
   * A point in the plan of the storey. The run that holds it is the one the top belongs to.
   */
  seed: Point;
  overhang: number;
  thickness: number;
  key: string;
}

/**
 * A top is a furniture element that carries the set itself. Elements without the set or without a
 * storey are passed over, and a model that doesn't use the set is answered without a search.
 */
export function readCountertops(w: ModelWriter): Countertop[] {
  if (!inUse(w, COUNTER_PSET)) return [];
  const storeys = w.storeyOf();
  return CLASSES.flatMap((name) => w.index.ofType(name)).flatMap((id) => {
    const set = ownSet(w, id, COUNTER_PSET);
    const storey = storeys.get(id);
    if (!set || storey === undefined) return [];
    const { x, y, ...fields } = readFields(set, FIELDS);
    return [{ ...fields, id, guid: w.guidOf(id) ?? '', storey, seed: [x, y] as Point }];
  });
}

// Cabinets

export interface Cabinet {
  id: number;
  local: Point[]; // its footprint, anticlockwise
  fronts: readonly (readonly [number, number])[]; // the footprint's edges that are fronts, by their corners
  /**
   * From the item's own coordinates to the plan of its storey.
   */
  toPlan: (p: Point) => Point;
  top: number; // mm above the floor
}

const CABINETS = /kitchen|bath|cabinet/i;
/// Wall cupboards hang higher, and nobody works on a tall fridge.
const [LOW, HIGH] = [600, 1100]; // mm
/**
 * A cooker gets no top, so it parts the cabinets on its two sides into separate runs.
 */
const COOKERS = 'ELECTRICCOOKER';

/// What is known of one placed item, or null where no top can lie on it.
const cabinetOf = kept<Omit<Cabinet, 'toPlan'> & { m: readonly number[] } | null>(
  (w, id) => {
    const sets = w.psetsOf(id);
    const { Category, Width, Depth } = sets[PSETS.equipment]?.props ?? {};
    // The measures are stored in the model's unit. A missing one becomes 0 and fails the test for
    // wide and deep below.
    const [wide, deep] = [Width, Depth].map((one) => Number(one?.value ?? 0) * w.unitMm);
    const storey = w.storeyOf().get(id);
    const [own, base] = [w.read.r(id, 'ObjectPlacement'), storey === undefined ? undefined : w.read.r(storey, 'ObjectPlacement')];
    if (!(wide > 0 && deep > 0) || !CABINETS.test(String(Category?.value ?? '')) || own === undefined || base === undefined) return null;
    const type = w.typeOf(id);
    // The kind may be set on the item or on its type, so both are asked. An item without a type
    // gives null here.
    if ([id, type].some((each) => each !== null && w.read.enm(w.read.a(each, 'PredefinedType')) === COOKERS)) return null;
    // Entry 14 of the matrix is its shift in z. Heights are taken from the storey's floor, so that
    // an upper storey is judged by the same limits.
    const floor = w.storeyWorld(storey!)[14];
    let [low, high] = [Infinity, -Infinity];
    const corners = w.trianglesOf(id);
    // The corners are a flat list of x, y, z, so starting at 2 in steps of 3 visits the heights
    // only. Without triangles low stays Infinity and the item is turned down below.
    for (let i = 2; i < corners.length; i += 3) {
      low = Math.min(low, corners[i] - floor);
      high = Math.max(high, corners[i] - floor);
    }
    // A base cabinet from 0 to 860 passes. A wall cupboard that starts at 1400 fails by its low
    // side, and a fridge up to 1800 by its high one.
    if (!(low < LOW / 2 && high >= LOW && high <= HIGH)) return null;
    // The item's origin is the middle of its back edge. The front lies at y = -deep and runs from
    // corner 0 to corner 1, which keeps the footprint anticlockwise.
    return { id, local: [[-wide / 2, -deep], [wide / 2, -deep], [wide / 2, 0], [-wide / 2, 0]], fronts: [[0, 1]], top: Math.round(high * 10) / 10, m: w.relMatrix(base, own) };
  },
  (w, id) => {
    // The function above works from the placement and the property sets, so both go into this
    // reading. What it takes from elsewhere in the model in future has to be considered here too.
    const own = w.read.r(id, 'ObjectPlacement');
    return own === undefined ? null : readingOf(w, [own, ...w.defs(id).map(({ def }) => def)], 3, [id]);
  },
);

/// The cabinets of a storey that a top can lie on, and what stands under one between them.
export const counterCabinets = (w: ModelWriter, storey: number): Cabinet[] =>
  [...CLASSES, 'IFCELECTRICAPPLIANCE', 'IFCFLOWTERMINAL'].flatMap((name) => elementsOf(w, name, storey)).flatMap((id) => {
    const found = cabinetOf(w, id);
    if (!found) return [];
    const { m, ...cabinet } = found;
    // The matrix is stored by columns: 0 and 1 are the x axis, 4 and 5 the y axis, 12 and 13 the
    // shift. Height plays no part in the plan.
    return [{ ...cabinet, toPlan: ([x, y]: Point): Point => [m[0] * x + m[4] * y + m[12], m[1] * x + m[5] * y + m[13]] }];
  });

// Runs

export interface CounterRun {
  poly: Point[];
  holes: Point[][];
  area: number;
  perimeter: number;
  cabinets: number[];
  top: number;
}

/// A footprint whose fronts reach further out. Where two of them meet, so do their pushed edges.
function pushed({ local, fronts }: Pick<Cabinet, 'local' | 'fronts'>, overhang: number): Point[] {
  // For each corner, the pushed fronts that touch it: none, one or two.
  const moves = local.map((): { at: Point; u: Point }[] => []);
  for (const [i, j] of fronts) {
    const u = unit(sub(local[j], local[i]));
    if (!u) continue;
    // On an anticlockwise footprint the right-hand side of an edge is the outside. The edge from
    // (0, 0) to (600, 0) has u = (1, 0) and moves by (0, -25) at an overhang of 25.
    const out = mul([u[1], -u[0]], overhang);
    for (const corner of [i, j]) moves[corner].push({ at: add(local[corner], out), u });
  }
  return local.map((p, i) => {
    const [first, second] = moves[i];
    if (!first) return p;
    // Two fronts at an angle meet where their pushed lines cross. Fronts in one line have no such
    // crossing, and there, as at a corner with a single front, the plain shift is right.
    return (second && Math.abs(cross(first.u, second.u)) > 1e-6 ? meetLines(first.at, first.u, second.at, second.u) : null) ?? first.at;
  });
}

export function counterRuns(cabinets: readonly Cabinet[], { overhang = COUNTER_DEFAULTS.overhang }: { overhang?: number } = {}): CounterRun[] {
  if (!cabinets.length) return [];
  // Fronts are pushed in the cabinet's own coordinates, where the outside is known, and only then
  // taken to the plan.
  const feet = cabinets.map((cabinet) => ({ ...cabinet, foot: anticlockwise(pushed(cabinet, overhang).map(cabinet.toPlan)) }));
  return planLoops(feet.map(({ foot }) => foot), { snap: 0.5 }).outlines.map(({ poly, perimeter }) => {
    // A cabinet belongs to an outline if one of its corners or its middle lies in it. The corners
    // mostly lie on the outline itself, which is why pointIn counts the edge as inside.
    const under = feet.filter(({ foot }) => foot.some((p) => pointIn(p, poly)) || pointIn(centroidOf(foot), poly));
    // The highest cabinet carries the top. The 0 keeps an outline with no cabinet found from
    // giving -Infinity.
    return { poly, holes: [], area: Math.abs(polygonArea(poly)), perimeter, cabinets: under.map(({ id }) => id), top: Math.max(0, ...under.map(({ top }) => top)) };
  });
}

/// Whether a point lies in an outline or on it.
export function pointIn(p: Point, poly: Polygon): boolean {
  return inPolygon(poly, p) || poly.some((a, i) => {
    const b = poly[(i + 1) % poly.length];
    const u = unit(sub(b, a));
    // As u has length 1, the cross product is the distance to the edge's line in mm. The second
    // test keeps the point within the edge's ends; both allow 1 mm.
    return !!u && Math.abs(cross(u, sub(p, a))) <= 1 && [0, 1].every((axis) => p[axis] >= Math.min(a[axis], b[axis]) - 1 && p[axis] <= Math.max(a[axis], b[axis]) + 1);
  });
}

export interface CountertopState {
  run: CounterRun | null;
  key: string;
  /**
   * False where there is no run: a top is either stale or gone, not both.
   */
  stale: boolean;
  gone: boolean;
}

/**
 * The overhang needs no place of its own in the key, as the outline already contains it.
 */
const keyOf = (run: CounterRun, thickness: number): string => shapeKey(run.poly, run.top, thickness);

/**
 * A caller with many tops on one storey can hand in the cabinets, so that they are gathered once.
 */
export function countertopState(w: ModelWriter, c: Pick<Countertop, 'storey' | 'seed' | 'overhang' | 'thickness' | 'key'>, cabinets: readonly Cabinet[] = counterCabinets(w, c.storey)): CountertopState {
  const run = counterRuns(cabinets, c).find(({ poly }) => pointIn(c.seed, poly)) ?? null;
  const key = run ? keyOf(run, c.thickness) : '';
  return { run, key, stale: !!run && key !== c.key, gone: !run };
}

// Writing

function writeCountertop(w: ModelWriter, c: Countertop, run: CounterRun): void {
  const { id, thickness, overhang } = c;
  // The body stands on the highest cabinet: at 860 with a thickness of 40 it reaches 900.
  const solid = w.extrude(w.profile(run.poly), run.top, thickness);
  w.styleItem(solid, w.surfaceStyle('Countertop', [0.36, 0.36, 0.38]));
  w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', [solid])]);
  // The key comes from the run just drawn and not from c.key, so that shape and key can't drift
  // apart. Callers may pass a key that is out of date.
  w.upsertPset(id, COUNTER_PSET, fieldRows(w, FIELDS, { x: c.seed[0], y: c.seed[1], overhang, thickness, key: keyOf(run, thickness) }));
  w.upsertQto(id, 'Qto_CountertopQuantities', [['Length', 'length', frontLength(run)], ['NetArea', 'area', run.area], ['Perimeter', 'length', run.perimeter], ['NetVolume', 'volume', run.area * thickness]]);
}

/// As long as the longest side of a run, which is what a top is ordered by.
const frontLength = ({ poly }: CounterRun): number =>
  Math.max(...poly.map((a, i) => {
    // The run is measured along the direction of each edge in turn. An L with legs of 2400 and
    // 1800 gives 2400, and a side broken into several edges still counts in full. An edge without
    // length is measured along x.
    const u = unit(sub(poly[(i + 1) % poly.length], a)) ?? [1, 0];
    const along = poly.map((p) => dot(p, u));
    return Math.max(...along) - Math.min(...along);
  }));

export interface CountertopSpec {
  level: string; // GlobalId
  seed: Point;
  overhang?: number;
  thickness?: number;
  guid?: string;
}

export const placeCountertop = ({ level, seed, guid, ...given }: CountertopSpec): Operation<OpResult> =>
  op((w) => {
    const storey = storeyId(w, level);
    const sizes = { ...COUNTER_DEFAULTS, ...given };
    const { run } = countertopState(w, { storey, seed, ...sizes, key: '' });
    if (!run) return refuse('res.err.nocabinet');
    // A run takes one top. Another one is recognised by its seed lying in this run, not by its
    // drawn body.
    const covered = readCountertops(w).some((each) => each.storey === storey && pointIn(each.seed, run.poly));
    if (covered) refuse('res.err.countertop');
    const className = CLASSES.find((name) => w.file.schema.entity(name)) ?? CLASSES[1];
    const made = addElement(w, { className, storey, guid, name: t('res.counter'), objectType: 'Countertop', predefined: 'USERDEFINED' });
    writeCountertop(w, { ...made, storey, seed, ...sizes, key: '' }, run);
    return { id: made.id, ids: [made.id] };
  });

export const changeCountertop = (guid: string, { overhang, thickness }: Partial<Pick<Countertop, 'overhang' | 'thickness'>>): Operation<OpResult> =>
  op((w) => {
    const old = readCountertops(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    pinGuard(w, old.id);
    // A negative overhang or a thickness of 0 or less is passed over and the old value stays. An
    // overhang of 0 is a real choice and gets through.
    const next = { ...old, ...(overhang !== undefined && overhang >= 0 && { overhang }), ...(thickness !== undefined && thickness > 0 && { thickness }) };
    // The run is worked out again from the new values, since the overhang changes the outline.
    writeCountertop(w, next, countertopState(w, next).run ?? refuse('res.err.nocabinet'));
    return { id: old.id, ids: [old.id] };
  });

export const removeCountertops = (guids: readonly string[]): Operation<OpResult> =>
  op((w) => {
    const gone = readCountertops(w).filter(({ guid }) => guids.includes(guid));
    // The pins of all the tops are tested before the first is dropped. Guids that aren't
    // countertops have been filtered out by then.
    for (const { id } of gone) pinGuard(w, id);
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });

/// Writes the tops again whose cabinets changed. One without cabinets stays as it is.
export function syncCountertops(w: ModelWriter, storey: number | null = null): number {
  const all = readCountertops(w).filter((each) => storey === null || each.storey === storey);
  // Cabinets are gathered once for each storey that has tops.
  const cabinets = new Map([...new Set(all.map((each) => each.storey))].map((each) => [each, counterCabinets(w, each)]));
  let count = 0;
  for (const each of all) {
    const { run, stale } = countertopState(w, each, cabinets.get(each.storey));
    if (run && !stale) continue;
    const next = run ?? besideGap(w, each, cabinets.get(each.storey)!);
    if (!next) continue;
    // A top that kept its run keeps its seed. One that changed over gets a point inside its new
    // run, or the next sync would find it without a run again.
    writeCountertop(w, run ? each : { ...each, seed: labelPoint(next.poly) }, next);
    count++;
  }
  return count;
}

/// The cabinet that the top was found by is gone: what it shares most with is its run now.
function besideGap(w: ModelWriter, top: Countertop, cabinets: readonly Cabinet[]): CounterRun | null {
  // The old body is still in the model here and is the only record of where the top lay, so it has
  // to be read before anything is written.
  const before = bodyOutline(w, top.id);
  if (before.length < 3) return null;
  const shared = counterRuns(cabinets, top).map((run) => ({ run, area: overlapArea(run, before) })).sort((a, b) => b.area - a.area);
  // Runs that merely touch the old outline don't count: more than 1 mm² has to be shared.
  return shared.length && shared[0].area > 1 ? shared[0].run : null;
}

// Importing this module is what registers the step, and the movers below.
steps.countertops = (w) => syncCountertops(w);

SPEC_MOVERS.push(...CLASSES.map((className): MovedKind => ({
  kind: 'countertop',
  className,
  pset: COUNTER_PSET,
  move(w, ids, { on }) {
    for (const top of readCountertops(w)) {
      if (!ids.has(top.id)) continue;
      // The seed has to travel with the cabinets, or it would stay behind outside their run. Only
      // the stored fields are written here, not the body.
      const seed = on(top.storey).pt(top.seed);
      w.upsertPset(top.id, COUNTER_PSET, fieldRows(w, FIELDS, { x: seed[0], y: seed[1], key: '' }));
    }
  },
})));
