/// Plan annotations: the notes and dimensions that somebody drew on a view. Each is an annotation on its storey whose
/// whole content is one JSON text, its spec. What a dimension measures is kept as references, which are found again
/// each time it is drawn.

import { along, cross, dot, left, sub, unit, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { addElement, rename } from '../../write/elements';
import { inUse, ownSet } from '../../write/own-sets';
import { finite, line, listOf, recordOf } from '../../write/rows';
import { perFile, Readings, readingOf } from '../../write/readings';
import type { Row } from '../../write/line-writer';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { viewOnStorey } from '../view-of-storey';
import type { Retie, WallReference } from '../../walls/dimensions';
import type { PlanContext } from './plan-context';
import { refPoint } from './references';

export const ANNO_PSET = 'Orvane_PlanAnnotation';
export const ANNO_TYPE = 'PlanAnnotation';
export const ANNO_KINDS = ['dim', 'chain', 'spot', 'angle', 'text', 'mark'] as const;

/// What is measured: a free point of the plan ("p"), or a place on an element. `c` is the point that it gave when it
/// was made.
export interface AnnoRef {
  k: string;
  p?: Point;
  c?: Point;
  [more: string]: unknown;
}

export interface AnnoContent {
  kind: (typeof ANNO_KINDS)[number];
  units?: string;
  // of dimensions
  refs?: AnnoRef[];
  axis?: string; // "x", "y", or along the measured points
  offset?: number | Point; // of the dimension line, to the left of what is measured; of a tag, along and across its element
  overall?: boolean;
  // of notes
  p?: Point;
  text?: string;
  ref?: AnnoRef; // the tip of the leader
  [more: string]: unknown;
}

export interface AnnoSpec extends AnnoContent {
  view: string;
  level: string; // GlobalId of its storey
}

interface Read {
  id: number;
  guid: string;
  storey: number | null;
  geometry: string;
}

export type BrokenAnno = Read & { kind: 'broken'; view: null; issue: 'invalid' };
export type PlanAnno = (AnnoSpec & Read & { issue?: undefined }) | BrokenAnno;

/// What reading tells of the element itself; a spec has no such fields.
const READ = ['id', 'guid', 'storey', 'geometry', 'issue'];
const without = <T extends object>(record: T, names: readonly string[]): T => Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name))) as T;

const LONGEST = 4000; // characters of a note
const NAME = 60;
const HALF = /[\uD800-\uDBFF]$/; // of a character that stood across the end: no other program reads it

// Reading

/// In the order in which they were made. One of which nothing changed is the same object as before, so nobody writes
/// into it.
export function readPlanAnnos(w: ModelWriter): PlanAnno[] {
  if (!inUse(w, ANNO_PSET)) return [];
  const storeys = w.storeyOf();
  return w.index.ofType('IFCANNOTATION').flatMap((id) => readAnno(w, id, storeys.get(id) ?? null) ?? []);
}

const keptAnnos = perFile((file) => new Readings<PlanAnno>(file));
/// The elements that notes and dimensions held on to when they were read.
export const heldElements = perFile(() => new Set<string>());

/// The GlobalIds of the elements that something is written at, each as often as it is used.
export const elementsHeld = ({ ref, refs = [], walls }: AnnoSpec): string[] =>
  [...(ref ? [ref] : []), ...refs, ...(Array.isArray(walls) ? walls.map((wall: unknown) => ({ wall })) : [])].flatMap((each) => {
    const { wall, open, col, el }: Record<string, unknown> = { ...each };
    const guid = wall ?? open ?? col ?? el;
    return typeof guid === 'string' ? [guid] : [];
  });

function readAnno(w: ModelWriter, id: number, storey: number | null): PlanAnno | null {
  const kept = keptAnnos(w.file);
  const known = kept.get(id);
  if (known && known.storey === storey) return known;
  const held = w.defs(id).findLast(({ def }) => w.read.str(w.read.a(def, 'Name')) === ANNO_PSET);
  const set = held && ownSet(w, id, ANNO_PSET);
  if (!set) return null;
  const read: Read = { id, guid: w.guidOf(id) ?? '', storey, geometry: set.text('Geometry') };
  const spec = cleanSpec(parsed(set.text('Spec')));
  const level = (storey === null ? null : w.guidOf(storey)) ?? spec?.level ?? '';
  const anno: PlanAnno = spec ? { ...spec, view: viewOnStorey(w, spec.view, storey), level, ...read, issue: undefined } : { ...read, kind: 'broken', view: null, issue: 'invalid' };
  if (!anno.issue) for (const guid of elementsHeld(anno)) if (w.productByGuid(guid) !== null) heldElements(w.file).add(guid);
  kept.set(id, anno, readingOf(w, [held.def], 1, [id, held.rel, ...(storey === null ? [] : [storey])]));
  return anno;
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/// A spec as it can be kept, or null. Kinds that other tools make keep all their fields.
export function cleanSpec(value: unknown): AnnoSpec | null {
  const raw = recordOf(value);
  const kind = ANNO_KINDS.find((each) => each === raw.kind);
  if (!kind || typeof raw.view !== 'string' || typeof raw.level !== 'string') return null;
  const spec: AnnoSpec = { ...without(raw, READ), kind, view: raw.view, level: raw.level };
  if (Array.isArray(raw.refs)) spec.refs = raw.refs.map(cleanRef);
  if (raw.ref) spec.ref = cleanRef(raw.ref);
  if (kind === 'text') {
    const p = place(raw.p, 1000);
    if (!p || typeof raw.text !== 'string') return null;
    spec.p = p;
    spec.text = raw.text.slice(0, LONGEST).replace(HALF, '');
  }
  if (kind === 'dim' || kind === 'chain') {
    if (!spec.refs || spec.refs.length < 2) return null;
    spec.offset = finite(raw.offset, 0);
  }
  if (kind === 'mark') spec.offset = place(raw.offset, 100) ?? [0, 0];
  if ((kind === 'mark' || kind === 'spot') && !spec.ref) return null;
  return spec;
}

const place = (value: unknown, steps: number): Point | null => {
  const [x, y] = listOf(value);
  if (!Number.isFinite(x) || !Number.isFinite(y)) return null;
  const round = (mm: number) => Math.round(mm * steps) / steps || 0;
  return [round(x as number), round(y as number)];
};

/// The fields that a reference of each kind has.
const FIELDS: Record<string, readonly string[]> = { w: ['wall', 'reference', 'station'], o: ['open', 'edge', 'reference'], c: ['col', 'at'], m: ['el'], g: ['grid', 's'], x: ['grids'] };

export function cleanRef(value: unknown): AnnoRef {
  const raw = recordOf(value);
  const ref: AnnoRef = { k: String(raw.k) };
  if (ref.k === 'p') ref.p = place(raw.p, 1000) ?? [0, 0];
  for (const name of FIELDS[ref.k] ?? []) {
    const field = raw[name];
    ref[name] = name === 'station' || name === 's' ? Math.round(finite(field, 0) * 1e6) / 1e6 : name === 'el' ? String(field) : field;
  }
  const c = place(raw.c, 100);
  return c ? { ...ref, c } : ref;
}

// Writing

const nameOf = ({ kind, text }: AnnoSpec) => (kind === 'text' && line(text, NAME).replace(HALF, '')) || { dim: 'Dimension', chain: 'Dimensions', spot: 'Level', angle: 'Angle', text: 'Note', mark: 'Mark' }[kind];

export interface Saved {
  id: number;
  ids: number[];
  guid: string;
  made: Map<string, number>;
}

/// Writes one annotation: a new one, or the one that its GlobalId names, on the same storey.
export function saveInto(w: ModelWriter, input: AnnoSpec & { guid?: string }, all: () => readonly PlanAnno[] = () => readPlanAnnos(w)): Saved {
  const spec = cleanSpec(input) ?? refuse('annos.err.spec');
  const storey = w.byGuid(input.level) ?? refuse('annos.err.level');
  if (input.guid) {
    const known = all().filter((each) => each.guid === input.guid);
    if (known.length !== 1 || known[0].storey !== storey) refuse('annos.err.gone');
    return rewriteIn(w, known[0], spec);
  }
  // IFC4X3 alone has a type for annotations
  const { id, guid } = addElement(w, { className: 'IFCANNOTATION', storey, name: nameOf(spec), objectType: ANNO_TYPE, predefined: 'USERDEFINED' });
  return write(w, id, guid, spec);
}

/// Gives an annotation that was just read another content. Many of them can be changed without looking for each.
export function rewriteIn(w: ModelWriter, { id, guid }: Pick<Read, 'id' | 'guid'>, input: AnnoSpec): Saved {
  const spec = cleanSpec(input) ?? refuse('annos.err.spec');
  if (spec.kind === 'text') rename(w, id, nameOf(spec));
  return write(w, id, guid, spec);
}

function write(w: ModelWriter, id: number, guid: string, spec: AnnoSpec): Saved {
  const rows: Row[] = [['Spec', 'IFCTEXT', JSON.stringify(spec)], ...(spec.kind === 'text' ? [['Text', 'IFCTEXT', spec.text ?? ''] as const] : [])];
  w.upsertPset(id, ANNO_PSET, rows);
  return { id, ids: [id], guid, made: new Map([[guid, id]]) };
}

export const savePlanAnnos = (specs: readonly (AnnoSpec & { guid?: string })[]) => {
  const given = structuredClone(specs);
  return op((w) => {
    let before: PlanAnno[] | null = null;
    const saved = given.map((spec) => saveInto(w, spec, () => (before ??= readPlanAnnos(w))));
    return { id: saved[0]?.id ?? null, ids: saved.map(({ id }) => id), made: new Map(saved.flatMap(({ made }) => [...made])) };
  });
};

export const removePlanAnnos = (guids: readonly string[]) =>
  op((w) => {
    const gone = readPlanAnnos(w).flatMap(({ guid, id }) => (guids.includes(guid) ? [id] : []));
    if (gone.length) w.dropProduct(gone);
    return { id: null, ids: [] };
  });

export function removePlanAnnosInViews(w: ModelWriter, keys: ReadonlySet<string>): number {
  const gone = readPlanAnnos(w).flatMap(({ view, id }) => (view !== null && keys.has(view) ? [id] : []));
  if (gone.length) w.dropProduct(gone);
  return gone.length;
}

/// What holds on to a wall that was cut or joined holds on to its pieces.
export function retieAnnos(w: ModelWriter, wall: string, retie: Retie): void {
  const onWall = (ref: AnnoRef) => ref.k === 'w' && ref.wall === wall;
  const tied = (ref: AnnoRef): AnnoRef => (onWall(ref) ? { ...ref, ...retie(ref as unknown as WallReference) } : ref);
  for (const anno of readPlanAnnos(w)) {
    if (anno.issue) continue;
    const { ref, refs = [], walls } = anno;
    const sides = Array.isArray(walls) && walls.includes(wall);
    if (!sides && ![...(ref ? [ref] : []), ...refs].some(onWall)) continue;
    const middle = (guid: string) => (guid === wall ? retie({ wall, reference: 'center', station: 0.5 }).wall : guid);
    rewriteIn(w, anno, { ...anno, ...(ref && { ref: tied(ref) }), ...(refs.length && { refs: refs.map(tied) }), ...(sides && { walls: (walls as string[]).map(middle) }) });
  }
}

// Drawing

export interface DimensionPiece {
  a: Point;
  b: Point; // on the measured line
  witnesses: [Point, Point];
  value: number; // mm
  off: number;
  overall?: true;
}

const LEAST = 0.5; // mm

/// The pieces of a dimension through some points, in the order in which they lie.
export function chainDims(points: readonly Point[], axis: string, offset: number, overall = false, gap = 0): DimensionPiece[] {
  const [from] = points;
  if (!from) return [];
  const u: Point = axis === 'x' ? [1, 0] : axis === 'y' ? [0, 1] : (unit(sub(points[points.length - 1], from)) ?? [1, 0]);
  const stations = points.map((p) => ({ p, s: dot(sub(p, from), u) })).sort((x, y) => x.s - y.s);
  const piece = (x: (typeof stations)[number], y: (typeof stations)[number], off: number): DimensionPiece => ({
    a: along(from, u, x.s), b: along(from, u, y.s), witnesses: [x.p, y.p], value: y.s - x.s, off,
  });
  const pieces = stations.slice(1).flatMap((to, i) => (to.s - stations[i].s >= LEAST ? [piece(stations[i], to, offset)] : []));
  if (overall && pieces.length > 1) pieces.push({ ...piece(stations[0], stations[stations.length - 1], offset + (offset < 0 ? -gap : gap)), overall: true });
  return pieces;
}

/// Where the line of a piece stands, from end to end.
export function dimensionFootprint({ a, b, off }: DimensionPiece): { a: Point; b: Point } {
  const n = left(unit(sub(b, a)) ?? [1, 0]);
  return { a: along(a, n, off), b: along(b, n, off) };
}

/// A chain goes on without an opening that is gone; any other dimension needs all that it measures.
export function piecesOf({ kind, refs = [], axis = '', offset, overall }: AnnoSpec, context?: PlanContext, gap = 0): DimensionPiece[] {
  const points = refs.map((ref) => refPoint(ref, context)).filter((found) => found !== null).map(({ p }) => p);
  return points.length === refs.length || (kind === 'chain' && points.length > 1) ? chainDims(points, axis, Number(offset ?? 0), overall, gap) : [];
}

const NEAR = 2; // mm on paper that a dimension line stands off what it measures

/// The offset that puts a dimension's line through a point, in a view of 1 : `scale`.
export function offsetThrough(spec: AnnoSpec, p: Point, scale: number, context?: PlanContext): number {
  const [first] = piecesOf({ ...spec, offset: 0, overall: false }, context);
  if (!first) return 0;
  const away = cross(unit(sub(first.b, first.a)) ?? [1, 0], sub(p, first.a));
  const least = NEAR * scale;
  return Math.round((Math.abs(away) < least ? (away < 0 ? -least : least) : away) * 10) / 10;
}

/// The annotation without the model: its references become free points, where their elements stand now, or stood when
/// the reference was made. Null for one that means nothing then.
export function freeAnno(anno: PlanAnno, context?: PlanContext): AnnoContent | null {
  if (anno.issue || anno.kind === 'spot' || anno.kind === 'mark' || (anno.kind === 'angle' && anno.mode === 'walls')) return null;
  const spec = without(anno, [...READ, 'view', 'level']);
  const free = (ref: AnnoRef): AnnoRef | null => {
    const found = refPoint(ref, context) ?? refPoint(ref);
    return found && { k: 'p', p: found.p };
  };
  const refs = spec.refs?.map(free);
  const tip = spec.ref && free(spec.ref);
  if (refs?.includes(null) || tip === null) return null;
  return { ...spec, ...(refs && { refs: refs as AnnoRef[] }), ...(tip && { ref: tip }) };
}

/// How a motion carries what is written: points go by `pt`, `size` is the factor of lengths, and a flip mirrors.
export interface AnnoMotion {
  pt(p: Point): Point;
  size?: number;
  flip?: boolean;
}

/// Moves the points of an annotation that stand free.
export function moveAnno(anno: AnnoSpec, { pt, size = 1, flip = false }: AnnoMotion): AnnoSpec {
  const moved = (ref: AnnoRef): AnnoRef => (ref.k === 'p' && ref.p ? { ...ref, p: pt(ref.p), ...(ref.c && { c: pt(ref.c) }) } : ref);
  return {
    ...anno,
    ...(anno.p && { p: pt(anno.p) }),
    ...(anno.ref && { ref: moved(anno.ref) }),
    ...(anno.refs && { refs: anno.refs.map(moved) }),
    ...(typeof anno.offset === 'number' && { offset: anno.offset * size * (flip ? -1 : 1) }),
  };
}

const holds = ({ ref, refs = [] }: AnnoSpec) => [...(ref ? [ref] : []), ...refs].some(({ k }) => k !== 'p');

/// Moves an annotation alone, while what it measures stays: a dimension's line goes there, a tag stands elsewhere
/// beside its element. `frame` are the axes that a tag's place is kept in.
export function slideAnno(anno: AnnoSpec, motion: AnnoMotion, context: PlanContext, frame?: { u: Point; n: Point } | null): AnnoSpec {
  if (!holds(anno)) return moveAnno(anno, motion);
  if (anno.kind === 'text' || anno.kind === 'spot') return moveAnno(anno, motion);
  const by = sub(motion.pt([0, 0]), [0, 0]);
  if (anno.kind === 'mark') {
    const [a, c] = listOf(anno.offset).map(Number);
    return frame ? { ...anno, offset: [a + dot(by, frame.u), c + dot(by, frame.n)] } : anno;
  }
  const [first] = piecesOf({ ...anno, offset: 0, overall: false }, context);
  return first ? { ...anno, offset: Number(anno.offset ?? 0) + cross(unit(sub(first.b, first.a)) ?? [1, 0], by) } : anno;
}
