/// Foundations under whole buildings: a slab on the ground, a crawl space or a basement. A foundation keeps a point inside
/// its building and is laid again whenever the walls over it change. Where the ground falls, its footings step down.

import { labelPoint, loopAt, type PlanLoop } from '../../base/loops';
import { along, anticlockwise, cross, distance, dot, left, mix, polygonArea, sub, unit, withoutRepeats, type Point, type Polygon } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { readDrawnFloors } from '../floors/drawn-floors';
import { readLoopFloors } from '../floors/loop-floors';
import { ofStorey } from '../model/following';
import { levelsBeside, readLevels, type Level } from '../model/levels';
import { pinGuard } from '../model/pins';
import { storeyLoops } from '../walls/loops/storey-loops';
import { terrain, type Ground } from '../walls/shapes/ground';
import type { Wall } from '../walls/wall';
import { readWalls } from '../walls/wall-model';
import { addElement, addPart, elementsOf, partsOf, rename, storeyId } from '../write/elements';
import { op, type OpResult, type Operation } from '../write/operation';
import { fieldRows, flag, identifier, inUse, length, ownSet, readFields, shapeKey, type OwnSet } from '../write/own-sets';
import type { ModelWriter, QuantityRow } from '../write/writer';

export const FOUNDATION_PSET = 'Orvane_Foundation';

export const FOUNDATION_KINDS = ['slab', 'crawl', 'basement'] as const;
export type FoundationKind = (typeof FOUNDATION_KINDS)[number];

/// The dimensions with the properties that keep them; lengths in mm.
export const FIELDS = {
  slabT: 'SlabThickness',
  edgeW: 'EdgeWidth',
  edgeD: 'EdgeDepth',
  stemT: 'StemThickness',
  footW: 'FootingWidth',
  footD: 'FootingDepth',
  bottom: 'Bottom', // of the footing, below the floor
  stemDrop: 'StemDrop', // how far the walls end below the floor
  basementH: 'BasementHeight',
} as const;
export type Dimension = keyof typeof FIELDS;
const DIMENSIONS = Object.keys(FIELDS) as Dimension[];

const ROWS = { kind: identifier('Kind'), x: length('SeedX', 0), y: length('SeedY', 0), key: identifier('ShapeKey'), metric: flag('Metric'), stop: flag('StopAtPads') };

export interface Foundation {
  id: number;
  guid: string;
  storey: number;
  seed: Point;
  kind: FoundationKind;
  stored: Partial<Record<Dimension, number>>;
  metric: boolean; // what was not typed is round in millimetres, else in inches
  stop: boolean; // it follows the ground as the building pads leave it, else the natural one
  key: string;
  parts: number[];
}

export function readFoundations(w: ModelWriter): Foundation[] {
  if (!inUse(w, FOUNDATION_PSET)) return [];
  return elementsOf(w, 'IFCELEMENTASSEMBLY').flatMap((id) => {
    const set = ownSet(w, id, FOUNDATION_PSET);
    const storey = set && w.storeyOfId(id);
    if (!set || storey === null) return [];
    const { x, y, key, metric } = readFields(set, ROWS);
    return [{
      id, guid: w.guidOf(id) ?? '', storey, seed: [x, y] as Point, key, metric,
      kind: FOUNDATION_KINDS.find((each) => each === set.text('Kind')) ?? 'slab',
      stored: storedIn(set),
      stop: !set.has('StopAtPads') || set.yes('StopAtPads'),
      parts: partsOf(w, id),
    }];
  });
}

function storedIn(set: OwnSet): Foundation['stored'] {
  return Object.fromEntries(DIMENSIONS.flatMap((name) => {
    const value = set.length(FIELDS[name]);
    return value === undefined ? [] : [[name, value]];
  }));
}

// Dimensions

export interface Loads {
  stories?: number;
  heavy?: boolean; // brick, concrete or thick outer walls
}

const inches = (n: number): number => Math.round(n * 254) / 10;
/// Footings under one, two and three storeys, in inches. Starting values for good ground, no code check.
const FOOTINGS = {
  light: [[16, 8], [16, 8], [20, 10]],
  heavy: [[20, 8], [24, 10], [30, 12]],
} as const;

export const footingSize = (_kind: FoundationKind, stories: number, heavy: boolean): readonly [width: number, depth: number] => {
  const [width, depth] = FOOTINGS[heavy ? 'heavy' : 'light'][Math.min(3, Math.max(1, stories)) - 1];
  return [inches(width), inches(depth)];
};

export type FoundationParams = Record<Dimension, number> & { kind: FoundationKind; stemTop: number; auto: Record<Dimension, boolean> };

/// The dimensions of a foundation: those that somebody typed, and worked out ones for the others.
export function foundationParams(kind: FoundationKind, stored: Foundation['stored'], { stories = 1, heavy = false, metric = false }: Loads & { metric?: boolean } = {}): FoundationParams {
  const [footW, footD] = footingSize(kind, stories, heavy);
  const usual: Record<Dimension, number> = {
    slabT: inches(4), edgeW: inches(12), edgeD: inches(12), stemT: inches(heavy ? 10 : 8), footW, footD,
    bottom: inches(kind === 'crawl' ? 36 : 24), stemDrop: kind === 'slab' ? 0 : inches(12), basementH: inches(96),
  };
  const given = (name: Dimension) => Number.isFinite(stored[name]) && stored[name]! > 0;
  const sizes = Object.fromEntries(DIMENSIONS.map((name) => [name, given(name) ? stored[name]! : metric ? roundMetric(usual[name]) : usual[name]])) as Record<Dimension, number>;
  return { ...sizes, kind, stemTop: -sizes.stemDrop || 0, auto: Object.fromEntries(DIMENSIONS.map((name) => [name, !given(name)])) as Record<Dimension, boolean> };
}

const roundMetric = (mm: number): number => (mm > 1000 ? Math.floor(mm / 100) * 100 : Math.round(mm / 50) * 50);

const HEAVY = /^(brick|cmu|concrete|ext-300)/;

/// What a foundation of a level carries: how many levels have walls from there up, and whether they are heavy.
export function loadsOn(w: ModelWriter, storey: number, L?: { walls?: readonly Wall[] }): Required<Loads> {
  const levels = levelsBeside(readLevels(w), storey);
  const from = Math.max(0, levels.findIndex(({ id }) => id === storey));
  const stories = levels.slice(from).filter(({ id }) => readWalls(w, id).length).length;
  return { stories: Math.max(1, stories), heavy: (L?.walls ?? readWalls(w, storey)).some(({ typeKey }) => HEAVY.test(typeKey)) };
}

export interface StoreyOutlines {
  walls: readonly Wall[];
  rooms: readonly PlanLoop[];
  outlines: readonly PlanLoop[];
}

export const storeyOutlines = (w: ModelWriter, storey: number): StoreyOutlines => storeyLoops(w, storey);

// Plan geometry

/// Each edge moved to its left, inwards for an anticlockwise outline, and each corner where the moved edges meet.
export function insetPoly(P: Polygon, d: number): Point[] {
  const edges = P.map((p, i) => {
    const u = unit(sub(P[(i + 1) % P.length], p)) ?? [1, 0];
    return { at: along(p, left(u), d), u };
  });
  return edges.map(({ at, u }, i) => {
    const before = edges.at(i - 1)!;
    const turn = cross(before.u, u);
    return Math.abs(turn) < 1e-9 ? at : along(before.at, before.u, cross(sub(at, before.at), u) / turn);
  });
}

/// The part of a polygon between two lines square to a direction, at distances from a point.
export function band(poly: Polygon, o: Point, u: Point, s0: number, s1: number): Point[] {
  const clip = (points: Polygon, far: (p: Point) => number) =>
    points.flatMap((p, i): Point[] => {
      const q = points[(i + 1) % points.length];
      const [a, b] = [far(p), far(q)];
      const crosses = (a > 1e-9 && b < -1e-9) || (a < -1e-9 && b > 1e-9);
      return [...(a >= -1e-9 ? [p] : []), ...(crosses ? [mix(p, q, a / (a - b))] : [])];
    });
  const at = (p: Point) => dot(sub(p, o), u);
  return clip(clip(poly, (p) => at(p) - s0), (p) => s1 - at(p));
}

// Stepping down with the ground

const STEP = 600; // mm that a footing goes down at once
const SLACK = 50; // mm of fall that needs no step
const SAMPLE = 500; // mm
const LEAST = 1000; // mm of footing at one height

interface Stretch {
  s0: number; // mm along the edge; infinite at its corners
  s1: number;
  drop: number; // mm below the usual depth
}

/// How deep the footing under an edge goes, from its start to its end.
function stretches(a: Point, b: Point, ground: Ground | null): Stretch[] {
  const whole = { s0: -Infinity, s1: Infinity, drop: 0 };
  const u = unit(sub(b, a));
  if (!ground || !u) return [whole];
  const long = distance(a, b);
  const count = Math.max(1, Math.ceil(long / SAMPLE));
  const drops = Array.from({ length: count }, (_, i) => {
    // in front of the building, at both ends of the piece
    const heights = [i, i + 1].flatMap((k) => ground(along(along(a, u, (long * k) / count), left(u), -300)) ?? []);
    return heights.length ? Math.max(0, Math.ceil((-Math.min(...heights) - SLACK) / STEP)) * STEP : 0;
  });
  const runs: { from: number; to: number; drop: number }[] = [];
  drops.forEach((drop, i) => {
    const last = runs.at(-1);
    // a short one goes as deep as its deeper neighbour
    if (last && (last.drop === drop || (((last.to - last.from) * long) / count < LEAST && drop > last.drop))) Object.assign(last, { to: i + 1, drop: Math.max(last.drop, drop) });
    else runs.push({ from: i, to: i + 1, drop });
  });
  return runs.map(({ from, to, drop }, i) => ({ s0: i ? (long * from) / count : -Infinity, s1: i < runs.length - 1 ? (long * to) / count : Infinity, drop }));
}

/// Where the ground comes from, with the building pads in it or without. Who keeps a terrain takes this place.
export const foundationGround: { of: (w: ModelWriter, storey: number, pads: boolean) => Ground | null } = { of: (w, storey) => terrain.groundOf(w, storey) };

// Writing

interface Piece {
  what: 'slab' | 'edge' | 'stem' | 'footing' | 'wall';
  poly: Point[];
  from: number; // mm above the floor
  to: number;
}

const CLASSES = {
  slab: ['IFCSLAB', 'BASESLAB'],
  edge: ['IFCFOOTING', 'FOOTING_BEAM'],
  stem: ['IFCWALL', 'SOLIDWALL'],
  footing: ['IFCFOOTING', 'STRIP_FOOTING'],
  wall: ['IFCWALL', 'SOLIDWALL'],
} as const;

/// What a foundation is made of, over the outline of its building.
export function foundationPieces(outline: Polygon, p: FoundationParams, ground: Ground | null): Piece[] {
  const P = anticlockwise(withoutRepeats(outline, 1));
  const pieces: Piece[] = [];
  const { kind, stemTop, slabT, stemT, footW, footD } = p;
  const ring = (from: number, to: number) => [insetPoly(P, from), insetPoly(P, to)] as const;
  const out = (footW - stemT) / 2;
  const [edge, stem, footing] = [ring(0, p.edgeW), ring(0, stemT), ring(-out, stemT + out)];
  const foot = kind === 'basement' ? stemTop - p.basementH : -p.bottom + footD;
  if (kind === 'slab') pieces.push({ what: 'slab', poly: P, from: stemTop - slabT, to: stemTop });
  if (kind === 'basement') pieces.push({ what: 'slab', poly: stem[1], from: foot, to: foot + slabT });
  P.forEach((a, i) => {
    const j = (i + 1) % P.length;
    const b = P[j];
    const u = unit(sub(b, a)) ?? [1, 0];
    const quad = ([outer, inner]: readonly [Point[], Point[]]): Point[] => [outer[i], outer[j], inner[j], inner[i]];
    const put = (what: Piece['what'], of: readonly [Point[], Point[]], { s0, s1 }: Stretch, from: number, to: number) => {
      const poly = Number.isFinite(s0) || Number.isFinite(s1) ? band(quad(of), a, u, Number.isFinite(s0) ? s0 : -1e7, Number.isFinite(s1) ? s1 : 1e7) : quad(of);
      if (to - from > 1 && poly.length > 2 && Math.abs(polygonArea(poly)) > 100) pieces.push({ what, poly, from, to });
    };
    for (const stretch of stretches(a, b, ground)) {
      if (kind === 'slab') {
        const under = stemTop - p.edgeD;
        put('edge', edge, stretch, under, stemTop - slabT);
        // over lower ground the edge stands on a wall with a footing of its own
        if (!stretch.drop) continue;
        const low = -p.bottom + footD - stretch.drop;
        put('stem', stem, stretch, low, under);
        put('footing', footing, stretch, low - footD, low);
      } else {
        // a basement reaches deep enough by itself, until the ground falls below its floor
        const low = kind === 'basement' ? Math.min(foot, -p.bottom + footD - stretch.drop) : foot - stretch.drop;
        put(kind === 'basement' ? 'wall' : 'stem', stem, stretch, low, stemTop);
        put('footing', footing, stretch, low - footD, low);
      }
    }
  });
  return pieces;
}

/// As deep as the floor over the foundation is thick, so that no gap is left under it.
function floorOver(w: ModelWriter, storey: number, seed: Point, loops: StoreyOutlines): number {
  const laid = readLoopFloors(w, storey).filter((floor) => loopAt(floor.mode === 'room' ? [...loops.rooms] : [...loops.outlines], floor.seed));
  const drawn = readDrawnFloors(w, storey).filter(({ points, use }) => use === 'floor' && loopAt([{ poly: points, holes: [] }], seed));
  return Math.max(0, ...[...laid, ...drawn].map(({ offset, thickness }) => thickness - offset));
}

export function paramsOf(w: ModelWriter, { kind, stored, metric, storey, seed }: Pick<Foundation, 'kind' | 'stored' | 'metric' | 'storey' | 'seed'>, loops: StoreyOutlines = storeyOutlines(w, storey)): FoundationParams {
  const params = foundationParams(kind, stored, { ...loadsOn(w, storey, loops), metric });
  const drop = params.auto.stemDrop ? floorOver(w, storey, seed, loops) : 0;
  return drop ? { ...params, stemDrop: drop, stemTop: -drop } : params;
}

/// Writes a foundation that differs from what it was written from. While its building is open it stays as it is.
function writeFoundation(w: ModelWriter, foundation: Foundation, loops: StoreyOutlines = storeyOutlines(w, foundation.storey)): boolean {
  const { id, storey, seed, kind, stop, stored, metric } = foundation;
  const loop = loopAt([...loops.outlines], seed);
  if (!loop) return false;
  const params = paramsOf(w, foundation, loops);
  const pieces = foundationPieces(loop.poly, params, foundationGround.of(w, storey, stop));
  const key = shapeKey(pieces.map(({ what, poly, from, to }) => [what, poly, from, to]));
  if (key === foundation.key) return false;
  if (foundation.parts.length) w.dropProduct(foundation.parts);
  for (const piece of pieces) writePiece(w, id, piece);
  const name = t(`res.fnd.kind.${kind}`);
  if (w.read.str(w.read.a(id, 'Name')) !== name) rename(w, id, name);
  const [x, y] = labelPoint(loop.poly);
  w.upsertPset(id, FOUNDATION_PSET, [
    ...fieldRows(w, ROWS, { kind, x, y, key, metric, stop }),
    // a value that was taken back is stored as 0
    ...DIMENSIONS.filter((name) => stored[name] !== undefined).map((name) => [FIELDS[name], 'IFCLENGTHMEASURE', w.round(w.u(stored[name]!))] as const),
  ]);
  return true;
}

function writePiece(w: ModelWriter, whole: number, { what, poly, from, to }: Piece): void {
  const [className, predefined] = CLASSES[what];
  const part = addPart(w, whole, { className, predefined, name: t(`res.fnd.part.${what}`) });
  w.setShape(part, [w.rep('body', 'Body', 'SweptSolid', [w.extrude(w.profile(poly), from, to - from)])]);
  w.associateMaterial(part, w.material('concrete'));
  const area = Math.abs(polygonArea(poly));
  const volume: QuantityRow[] = [['GrossVolume', 'volume', area * (to - from)], ['NetVolume', 'volume', area * (to - from)]];
  if (className === 'IFCSLAB') w.upsertQto(part, 'Qto_SlabBaseQuantities', [['Depth', 'length', to - from], ['GrossArea', 'area', area], ['NetArea', 'area', area], ...volume]);
  else w.upsertQto(part, className === 'IFCWALL' ? 'Qto_WallBaseQuantities' : 'Qto_FootingBaseQuantities', [['Height', 'length', to - from], ...volume]);
}

export interface FoundationSpec {
  level: string; // GlobalId
  seed: Point;
  kind: FoundationKind;
  metric?: boolean;
  stop?: boolean;
  guid?: string;
}

/// Puts a foundation under a building. One that it has already becomes the new one.
export const placeFoundation = ({ level, seed, kind, metric = true, stop = true, guid }: FoundationSpec): Operation<OpResult> =>
  op((w) => {
    const storey = storeyId(w, level);
    const loops = storeyOutlines(w, storey);
    const loop = loopAt([...loops.outlines], seed) ?? refuse('model.err.nobuilding2');
    const old = readFoundations(w).find((each) => each.storey === storey && loopAt([loop], each.seed));
    if (old) pinGuard(w, old.id);
    const { id } = old ?? addElement(w, { className: 'IFCELEMENTASSEMBLY', storey, guid, name: t(`res.fnd.kind.${kind}`), objectType: 'Foundation', predefined: 'USERDEFINED' });
    writeFoundation(w, { id, guid: '', storey, seed, kind, stored: old?.stored ?? {}, metric: old?.metric ?? metric, stop: old?.stop ?? stop, key: '', parts: old?.parts ?? [] }, loops);
    return { id, ids: [id] };
  });

export type FoundationChanges = Partial<Record<Dimension, number>> & { kind?: FoundationKind; stop?: boolean };

/// Changes a foundation. A dimension of 0 is worked out again.
export const changeFoundation = (guid: string, { kind, stop, ...sizes }: FoundationChanges): Operation<OpResult> =>
  op((w) => {
    const old = readFoundations(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    pinGuard(w, old.id);
    const loops = storeyOutlines(w, old.storey);
    if (!loopAt([...loops.outlines], old.seed)) refuse('model.err.nobuilding2');
    writeFoundation(w, { ...old, kind: kind ?? old.kind, stop: stop ?? old.stop, stored: { ...old.stored, ...sizes }, key: '' }, loops);
    return { id: old.id, ids: [old.id] };
  });

export const removeFoundations = (guids: readonly string[]): Operation<OpResult> =>
  op((w) => {
    const gone = readFoundations(w).filter(({ guid }) => guids.includes(guid));
    for (const { id } of gone) pinGuard(w, id);
    if (gone.length) w.dropProduct(gone.flatMap(({ id, parts }) => [...parts, id]));
    return { id: null, ids: [] };
  });

/// Lays the foundations again that a storey stands on, its own and those below it.
export function syncFoundations(w: ModelWriter, storey: number | null = null, ctx: { levels?: readonly Level[] } = {}): number {
  const all = readFoundations(w);
  if (!all.length) return 0;
  const heights = new Map((ctx.levels ?? readLevels(w)).map(({ id, elevation }) => [id, elevation]));
  const top = storey === null ? Infinity : (heights.get(storey) ?? Infinity);
  return all.filter((each) => (heights.get(each.storey) ?? 0) <= top + 1 && writeFoundation(w, each)).length;
}

ofStorey.push((w, storey, levels) => void syncFoundations(w, storey, { levels }));
