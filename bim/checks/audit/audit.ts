/// What a model owes to those who work with it: elements that can be found, rooms that can be told apart, and as much
/// said of each element as the stage of the project asks for. Read in steps.

import type { GivenProblem } from '../../../shell/problems/problems';
import type { ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { boundsMapOf } from '../../model/bounds';
import type { ModelWriter } from '../../write/writer';
import type { DesignInput } from '../design/design-checks';
import { readingDesign } from '../design/design-input';
import type { InterfaceFinding } from './interfaces';
import { sharedArea } from './spatial';

/**
 * Runs the sets of rules a caller asks for over one model and gathers what they find, each finding
 * holding the line numbers of its elements. auditing() is a generator that hands control back
 * between elements and returns its findings only at the end. The rules read through one
 * ModelWriter, and the design input, which is costly to gather twice, is read once for both the
 * overlap and the lintel rule. Bounds are looked up by model.keyBase plus line number, while
 * findings keep the bare line number. auditProblems() comes last: it turns line numbers into GUIDs
 * and labels and adds the findings about interfaces.
 */
export const AUDIT_SETS = ['model', 'rooms', 'data', 'interfaces'] as const;
export type AuditSet = (typeof AUDIT_SETS)[number];

/// How much an element says, from 100 (it has a shape) to 500 (it can be maintained).
export const LODS = [100, 200, 300, 400, 500] as const;
export type Lod = (typeof LODS)[number];
export const STAGES = ['concept', 'scheme', 'design', 'construction', 'operation'] as const;
export type Stage = (typeof STAGES)[number];
export const STAGE_LOD: Record<Stage, Lod> = { concept: 100, scheme: 200, design: 300, construction: 400, operation: 500 };

/// The project's own table counts before the usual one.
export const requiredLod = (stage: Stage, own: Partial<Record<Stage, unknown>> = {}): Lod => LODS.find((lod) => lod === own[stage]) ?? STAGE_LOD[stage];

export interface AuditFinding {
  set: AuditSet;
  code: string; // "audit.guid"
  severity: 'warning' | 'note';
  vars: Record<string, string | number>;
  ids: number[]; // line numbers
}

export const ROOM_MIN_AREA = 1; // m²

export interface AuditOptions {
  sets: readonly AuditSet[];
  lod: Lod;
  roomMin?: number; // m²
  lintelOver?: number; // mm; a wider opening needs a beam over it
}

/**
 * Cuts only the list of elements under a problem; vars.n is set before the cut, so the text still
 * gives the full count.
 */
const MOST_ABOUT = 50;
/// Parts, holes and other things that nobody describes by themselves.
const UNTOLD = ['IFCSPACE', 'IFCVIRTUALELEMENT', 'IFCFEATUREELEMENT', 'IFCELEMENTCOMPONENT', 'IFCGEOGRAPHICELEMENT'];

/**
 * The findings are the return value and the yields carry nothing, so a caller has to step it until
 * done to get them.
 */
export function* auditing(entry: ModelEntry, { sets, lod, roomMin = ROOM_MIN_AREA, lintelOver }: AuditOptions): Generator<void, AuditFinding[]> {
  const w = writerOf(entry);
  const { schema } = w.file;
  // Subclasses of these fall away too, because isA follows the schema. Spaces therefore never
  // reach the model and data rules; roomRules() picks them out of classOf for itself.
  const elements = [...entry.model.classOf].filter(([, cls]) => !UNTOLD.some((each) => schema.isA(cls.toUpperCase(), each)));
  const found: AuditFinding[] = [];
  if (sets.includes('model')) found.push(...(yield* modelRules(entry, w, elements)));
  if (sets.includes('rooms')) found.push(...roomRules(entry, w, roomMin));
  // The design input is read only if a rule will use it. Without lintelOver, or with 0, the lintel
  // rule is off, and the model set alone skips this step.
  if (sets.includes('rooms') || (sets.includes('model') && lintelOver)) {
    const input = yield* readingDesign(entry, { room: '', floor: '', stair: '', ramp: '' });
    if (sets.includes('rooms')) found.push(...(yield* overlapRule(w, input)));
    if (sets.includes('model') && lintelOver) found.push(...lintelRule(entry, w, input, lintelOver));
  }
  if (sets.includes('data')) found.push(...(yield* dataRules(w, elements, lod)));
  return found;
}

type Elements = readonly (readonly [id: number, cls: string])[];

/**
 * Two passes over the same elements: the first reads attributes and can pause at each one, the
 * second compares boxes that were all fetched together between the two.
 */
function* modelRules({ model }: ModelEntry, w: ModelWriter, elements: Elements): Generator<void, AuditFinding[]> {
  const byGuid = new Map<string, number[]>();
  const [lost, loose]: number[][] = [[], []];
  for (const [id, cls] of elements) {
    yield;
    const guid = w.guidOf(id) ?? '';
    // Elements without a GUID gather under one empty key, so two or more of them are reported as
    // sharing one.
    byGuid.set(guid, [...(byGuid.get(guid) ?? []), id]);
    if (w.storeyOfId(id) === null) lost.push(id);
    // A proxy counts as loose only if neither a type nor an ObjectType text says what it stands
    // for.
    if (/Proxy$/.test(cls) && w.typeOf(id) === null && !w.read.str(w.read.a(id, 'ObjectType'))) loose.push(id);
  }
  const boxes = boundsMapOf(model.batches, elements.map(([id]) => model.keyBase + id));
  yield;
  const byPlace = new Map<string, number[]>();
  for (const [id, cls] of elements) {
    const box = boxes.get(model.keyBase + id);
    if (!box) continue;
    // Boxes are in metres, so times 200 and rounded gives steps of 5 mm: 1.001 becomes 200 and
    // 1.004 becomes 201. Class and type belong to the key, so a covering that fills the same box
    // as a wall isn't its double.
    const place = [cls, w.typeOf(id), ...[...box.min, ...box.max].map((value) => Math.round(value * 200))].join();
    byPlace.set(place, [...(byPlace.get(place) ?? []), id]);
  }
  // Flattened, so n counts elements and not groups: three walls with one GUID give n = 3.
  const shared = [...byGuid.values()].filter((ids) => ids.length > 1).flat();
  const twice = [...byPlace.values()].filter((ids) => ids.length > 1).flat();
  const rule = (code: string, severity: AuditFinding['severity'], ids: number[]): AuditFinding[] => (ids.length ? [{ set: 'model', code: `audit.${code}`, severity, vars: { n: ids.length }, ids }] : []);
  return [...rule('guid', 'warning', shared), ...rule('twice', 'warning', twice), ...rule('nostorey', 'note', lost), ...rule('proxy', 'note', loose)];
}

/**
 * Outlines are in mm, so this is 0.05 m², as much as a strip 10 mm wide along 5 m of wall.
 */
const SHARED = 0.05e6; // mm² that outlines drawn by hand may have in common

/**
 * Takes each pair of rooms once and measures the common area only where storey and box leave an
 * overlap possible, as sharedArea() is by far the dearer step.
 */
function* overlapRule(w: ModelWriter, { rooms }: DesignInput): Generator<void, AuditFinding[]> {
  // A room without a GUID couldn't be traced back to its line below, so it isn't compared at all.
  const boxed = rooms.filter(({ guid }) => guid).map((room) => {
    const [xs, ys] = [0, 1].map((axis) => room.poly.map((point) => point[axis]));
    return { ...room, box: [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)] };
  });
  const found = new Set<number>();
  for (const [at, one] of boxed.entries()) {
    yield;
    for (const other of boxed.slice(at + 1)) {
      // With >= two rooms that merely touch along a wall line are apart. A room with no points
      // gets a box from Infinity to -Infinity and is apart from every other.
      const apart = one.storey !== other.storey || one.box[0] >= other.box[2] || other.box[0] >= one.box[2] || one.box[1] >= other.box[3] || other.box[1] >= one.box[3];
      // Holes go in as further rings. sharedArea() pairs the crossings along a line from left to
      // right, so what lies inside a hole isn't counted.
      if (apart || sharedArea([one.poly, ...one.holes], [other.poly, ...other.holes]) <= SHARED) continue;
      // A set, so a room that overlaps two others is listed once. 0 stands for a GUID to which no
      // product belongs and is taken out after the loop.
      for (const { guid } of [one, other]) found.add(w.productByGuid(guid) ?? 0);
    }
  }
  found.delete(0);
  return found.size ? [{ set: 'rooms', code: 'audit.overlap', severity: 'warning', vars: { n: found.size }, ids: [...found] }] : [];
}

/**
 * The smaller figure also serves as slack downwards: over an opening whose top is at 2.1 m, the
 * underside of the beam may lie from 2.0 to 3.1 m.
 */
const OVER = { beside: 0.1, above: 1 }; // m within which a beam counts as the one over an opening

function lintelRule({ model }: ModelEntry, w: ModelWriter, { openings }: DesignInput, over: number): AuditFinding[] {
  // Both widths are in mm and the limit itself is still allowed: with over = 1200 an opening of
  // 1200 passes and one of 1201 is looked at.
  const wide = openings.filter(({ width }) => width > over).flatMap(({ guid }) => w.productByGuid(guid) ?? []);
  // The pattern has no end, so IfcBeamStandardCase counts as well. These are keys with keyBase
  // added, unlike the ids in wide, which go into the finding as line numbers.
  const beams = [...model.classOf].filter(([, cls]) => /^Ifc(Beam|Member)/.test(cls)).map(([id]) => model.keyBase + id);
  const boxes = boundsMapOf(model.batches, [...wide.map((id) => model.keyBase + id), ...beams]);
  const held = (id: number) => {
    const box = boxes.get(model.keyBase + id);
    // An opening without a box can't be judged and counts as held, so it raises no note.
    return !box || beams.some((beam) => {
      const other = boxes.get(beam);
      // upright is the second axis here
      return other && [0, 2].every((axis) => other.min[axis] <= box.max[axis] + OVER.beside && other.max[axis] >= box.min[axis] - OVER.beside) && other.min[1] >= box.max[1] - OVER.beside && other.min[1] <= box.max[1] + OVER.above;
    });
  };
  const ids = wide.filter((id) => !held(id));
  return ids.length ? [{ set: 'model', code: 'audit.lintel', severity: 'note', vars: { n: ids.length, over }, ids }] : [];
}

/**
 * The order is no ranking: areaOf() takes the first quantity it meets whose name is in this list.
 */
const AREAS = ['NetFloorArea', 'GrossFloorArea', 'NetArea', 'Area', 'GrossArea'];

/**
 * Goes by what the file states and not by geometry, with Name as the number of a room and LongName
 * as its name.
 */
function roomRules({ model }: ModelEntry, w: ModelWriter, roomMin: number): AuditFinding[] {
  const rooms = [...model.classOf].filter(([, cls]) => cls === 'IfcSpace').map(([id]) => ({ id, number: w.read.str(w.read.a(id, 'Name')) ?? '', name: w.read.str(w.read.a(id, 'LongName')) ?? '', area: areaOf(w, id) }));
  const byNumber = new Map<string, number[]>();
  // Rooms without a number stay out, or they would all pass for rooms of the same number.
  for (const { id, number } of rooms) if (number) byNumber.set(number, [...(byNumber.get(number) ?? []), id]);
  const rule = (code: string, ids: number[], vars = {}): AuditFinding[] => (ids.length ? [{ set: 'rooms', code: `audit.${code}`, severity: 'note', vars: { n: ids.length, ...vars }, ids }] : []);
  // Each repeated number makes a finding of its own, while the other two rules sum up all their
  // rooms in one. A room that states no area isn't called small.
  return [
    ...rule('roomname', rooms.filter(({ number, name }) => !number && !name).map(({ id }) => id)),
    ...[...byNumber].flatMap(([number, ids]) => (ids.length > 1 ? rule('roomtwice', ids, { number }) : [])),
    ...rule('roomsmall', rooms.filter(({ area }) => area !== undefined && area < roomMin).map(({ id }) => id), { min: roomMin }),
  ];
}

/// In m², as the file states it.
export function areaOf(w: ModelWriter, room: number): number | undefined {
  for (const { def } of w.defs(room)) {
    for (const quantity of w.read.refs(w.read.a(def, 'Quantities'))) {
      const value = w.read.num(w.read.a(quantity, 'AreaValue'));
      // Quantities of other kinds have no AreaValue and are passed over. An area stated as
      // 12,000,000 in mm² is multiplied by 0.000001 and comes out as 12.
      if (value !== undefined && AREAS.includes(w.read.str(w.read.a(quantity, 'Name')) ?? '')) return value * areaUnit(w);
    }
  }
  return undefined;
}

const areaUnit = (w: ModelWriter): number =>
  w.index.derive('area unit', ['IFCUNITASSIGNMENT', 'IFCSIUNIT', 'IFCCONVERSIONBASEDUNIT'], () => {
    const units = w.read.refs(w.read.a(w.read.r(w.index.ofType('IFCPROJECT')[0], 'UnitsInContext'), 'Units'));
    // If no factor can be had for the project's area unit, 1 is used, which takes the stated
    // values as m².
    return w.read.unitFactor(units.find((id) => w.read.enm(w.read.a(id, 'UnitType')) === 'AREAUNIT')) ?? 1;
  });

// ---- what elements say

/// What each level asks for beyond the one before; the word names what is missing.
const NEEDS: readonly [lod: Lod, missing: string, has: (w: ModelWriter, id: number, type: number | null, sets: readonly string[]) => boolean][] = [
  [200, 'type', (w, id, type) => type !== null || !!w.read.str(w.read.a(id, 'ObjectType'))],
  [300, 'material', (w, id, type) => w.materialRel(id) !== null || (type !== null && w.materialRel(type) !== null) || !['IFCBUILDINGELEMENT', 'IFCBUILTELEMENT'].some((each) => w.read.is(id, each))],
  [300, 'common', (_, __, ___, sets) => sets.some((name) => /^Pset_\w+Common$/.test(name))],
  [400, 'maker', (_, __, ___, sets) => sets.includes('Pset_ManufacturerTypeInformation')],
  [500, 'service', (_, __, ___, sets) => sets.some((name) => /^Pset_(ManufacturerOccurrence|ServiceLife|Warranty)$/.test(name))],
];

/// The first thing that an element lacks for a level, or nothing.
export function lacking(w: ModelWriter, id: number, lod: Lod): string | null {
  const type = w.typeOf(id);
  // What the type says counts for the element too, so a maker named once on the type serves all
  // its occurrences.
  const sets = [...w.defs(id), ...(type === null ? [] : w.defs(type))].map(({ def }) => w.psetName(def));
  // NEEDS rises by level, so the lowest gap is named first: at 300, an element with neither type
  // nor material gives "type", and "material" shows only once it has a type. At 100 nothing is
  // asked and the answer is null.
  return NEEDS.find(([level, , has]) => level <= lod && !has(w, id, type, sets))?.[1] ?? null;
}

function* dataRules(w: ModelWriter, elements: Elements, lod: Lod): Generator<void, AuditFinding[]> {
  const groups = new Map<string, { cls: string; missing: string; ids: number[] }>();
  for (const [id, cls] of elements) {
    yield;
    const missing = lacking(w, id, lod);
    if (!missing) continue;
    // IfcWallStandardCase and IfcWall land in one group, as the difference means nothing to a
    // reader of the findings.
    const plain = cls.replace(/(StandardCase|ElementedCase)$/, '');
    const group = groups.get(`${plain} ${missing}`);
    if (group) group.ids.push(id);
    else groups.set(`${plain} ${missing}`, { cls: plain, missing, ids: [id] });
  }
  // lacking() names one gap per element, so no element is in two groups and the counts can be
  // added up.
  return [...groups.values()].map(({ cls, missing, ids }): AuditFinding => ({ set: 'data', code: `audit.lod.${missing}`, severity: 'note', vars: { n: ids.length, cls, lod }, ids }));
}

// ---- as problems

export interface AuditWords {
  t(key: string, values?: Record<string, unknown>): string;
  label(id: number): string;
  guid(id: number): string;
  cls(cls: string, n: number): string;
  length?(mm: number): string;
}

/**
 * The id is made of code, class and room number but not of the count, as in
 * "audit.lod.material:IfcWall", so a problem keeps its id while elements are mended one by one.
 * Without a length function, the width in vars.over is printed as a bare number of mm.
 */
export function auditProblems(findings: readonly AuditFinding[], interfaces: readonly InterfaceFinding[], { t, label, guid, cls, length = String }: AuditWords): GivenProblem[] {
  return [
    ...findings.map(({ code, severity, vars, ids }): GivenProblem => ({
      id: [code, vars.cls, vars.number].filter(Boolean).join(':'),
      code,
      severity,
      text: t(code, { ...vars, ...(vars.over ? { over: length(Number(vars.over)) } : {}), ...(vars.cls ? { what: cls(String(vars.cls), Number(vars.n)) } : {}) }),
      about: ids.slice(0, MOST_ABOUT).map((id) => ({ kind: 'element', id: guid(id), label: label(id) })),
    })),
    ...interfaces.map(({ code, severity, vars, about }): GivenProblem => ({ id: [code, ...about.map(({ id }) => id)].join(':'), code, severity, text: t(code, { ...vars, ...(vars.reason ? { why: t(`iface.why.${vars.reason}`) } : {}) }), about: about.map((each) => ({ kind: 'element', ...each })) })),
  ];
}
