/// What is drawn on planes in space: the model's work plane, named reference planes, lines and solid texts. Frames are
/// in model millimetres, points of a plane run along its axes from its origin.

import { distance, type Point } from '../../../base/plane';
import { add, arcPoints, arcThrough, cross, dot, fromPlane, makeFrame, mul, sub, unit, type Frame, type Vector } from '../../../base/plane-frame';
import { refuse } from '../../../base/refusal';
import { addElement, elementsOf, setBody } from '../../write/elements';
import { readLevels } from '../../model/levels';
import { ownSet, type OwnSet } from '../../write/own-sets';
import { apply, invert } from '../../ifc/geometry/math';
import type { Row } from '../../write/line-writer';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { areaOf, type GlyphPolygon } from './glyphs';

/**
 * Elements are found again by these set names and, for planes and lines, by the object types
 * below. A changed value would make records in saved models unreadable.
 */
export const WP_PSET = 'Orvane_WorkPlane';
export const REF_PSET = 'Orvane_ReferencePlane';
export const LINE_PSET = 'Orvane_ModelLine';
export const TEXT_PSET = 'Orvane_ModelText';
export const REF_TYPE = 'ReferencePlane';
export const LINE_TYPE = 'ModelLine';
export const TEXT_TYPE = 'ModelText';
/**
 * Used for new texts and also wherever a stored text lacks one of these values.
 */
export const TEXT_DEFAULTS = { font: 'Inter', height: 200, depth: 20 };

const LABEL = 250; // characters
/**
 * The least length of a plane or line, and also the tolerance by which a point may lie under a
 * storey and still belong to it.
 */
const SHORT = 1; // mm
const REF_HEIGHT = 3000;

// Frames

export const goodFrame = (F: Frame | null | undefined): F is Frame => {
  // Also takes frames with absent or short vectors, so it can be asked before anything is known
  // about the value.
  if (!F || ![F.o, F.x, F.y, F.n].every((v) => v?.length === 3 && v.every(Number.isFinite))) return false;
  // The axes must be square to each other, and below of length 1, within 1e-6.
  const square = [dot(F.x, F.n), dot(F.x, F.y), dot(F.y, F.n)].every((value) => Math.abs(value) < 1e-6);
  return square && [F.x, F.y, F.n].every((v) => Math.abs(dot(v, v) - 1) < 1e-6);
};

/**
 * What a caller has to know about a plane. The y axis is derived, and x may be left out.
 */
export type FrameSpec = Pick<Frame, 'o' | 'n'> & { x?: Vector };

/**
 * Every frame that is written or read passes through here, so all others in the module may rely on
 * square unit axes. It gives null where origin or normal is unusable.
 */
function frameOf({ o, n, x }: FrameSpec): Frame | null {
  const normal = n?.every(Number.isFinite) ? unit(n) : null;
  if (!normal || !o?.every(Number.isFinite)) return null;
  // A given x is used unless it is parallel to the normal. Otherwise a plane that isn't nearly
  // level gets a horizontal axis: the normal 0, -1, 0 gives 1, 0, 0. Near the vertical that axis
  // would shrink to nothing, so the model's x is taken.
  const along = x && unit(cross(normal, x)) ? x : Math.abs(normal[2]) < 0.9 ? ([-normal[1], normal[0], 0] as Vector) : ([1, 0, 0] as Vector);
  const made = makeFrame(o, normal, along);
  return goodFrame(made) ? made : null;
}

const AXES = ['X', 'Y', 'Z'] as const;

/**
 * The y axis is not stored, since it follows from the other two. The origin is converted to the
 * units of the file, while directions have none and keep nine decimals.
 */
function frameRows(w: ModelWriter, { o, x, n }: Frame): Row[] {
  return [
    ...AXES.map((axis, i): Row => [`Origin${axis}`, 'IFCLENGTHMEASURE', w.round(w.u(o[i]))]),
    ...AXES.map((axis, i): Row => [`Axis${axis}`, 'IFCREAL', w.round(x[i], 9)]),
    ...AXES.map((axis, i): Row => [`Normal${axis}`, 'IFCREAL', w.round(n[i], 9)]),
  ];
}

/**
 * An absent coordinate of origin or normal reads as NaN, which `frameOf` rejects. So an incomplete
 * record gives null and not a plane at zero.
 */
function frameFrom(set: OwnSet): Frame | null {
  const three = (read: (axis: string) => number) => AXES.map(read) as unknown as Vector;
  return frameOf({ o: three((axis) => set.length(`Origin${axis}`, NaN)), x: three((axis) => set.number(`Axis${axis}`, NaN)), n: three((axis) => set.number(`Normal${axis}`, NaN)) });
}

// The work plane

export const PLANE_KINDS = ['level', 'face', 'reference', 'line'] as const;
export type PlaneKind = (typeof PLANE_KINDS)[number];

export interface WorkPlane {
  kind: PlaneKind;
  ref: string; // GlobalId of what it came from, or "-"
  label: string;
  frame: Frame;
}

/**
 * An unknown kind becomes 'face', both on writing and on reading.
 */
const kindOf = (kind: unknown): PlaneKind => PLANE_KINDS.find((each) => each === kind) ?? 'face';
const projectOf = (w: ModelWriter): number | null => w.index.ofType('IFCPROJECT')[0] ?? null;

/**
 * The model has one work plane, kept in a property set on its project. Null means that there is
 * none or that its frame doesn't read.
 */
export function readWorkPlane(w: ModelWriter): WorkPlane | null {
  const project = projectOf(w);
  const set = project === null ? null : ownSet(w, project, WP_PSET);
  const frame = set && frameFrom(set);
  return frame ? { kind: kindOf(set.text('Kind')), ref: set.text('Ref') || '-', label: set.text('Label') || '-', frame } : null;
}

export const setWorkPlane = ({ kind, ref, label, frame }: { kind: string; ref?: string; label?: string; frame: FrameSpec }) =>
  op((w) => {
    const project = projectOf(w);
    const made = frameOf(frame);
    if (project === null || !made) return refuse('model.err.wp.plane');
    w.upsertPset(project, WP_PSET, [
      ['Kind', 'IFCLABEL', kindOf(kind)],
      ['Ref', 'IFCLABEL', ref || '-'],
      ['Label', 'IFCLABEL', label?.slice(0, LABEL) || '-'],
      ...frameRows(w, made),
    ]);
    // The project is changed but no element is, so `ids` stays empty.
    return { id: project, ids: [] as number[] };
  });

// Elements in planes

interface Drawn {
  id: number;
  guid: string;
  /**
   * Null where the element is in no storey. Writers then find one by height.
   */
  storey: number | null;
  frame: Frame;
}

/**
 * The common reader of planes, lines and texts. An element counts if its object type fits (null
 * accepts any), it has the property set and its frame reads. `more` adds the fields of the kind
 * and can still drop the element by giving null.
 */
function drawn<T>(w: ModelWriter, className: string, objectType: string | null, pset: string, more: (set: OwnSet, one: Drawn) => T | null): (Drawn & T)[] {
  // Leaves before walking all elements if the schema lacks the class or no property set has this
  // name.
  if (!w.file.schema.has(className) || !w.index.withText('IFCPROPERTYSET', 'Name', pset).length) return [];
  return elementsOf(w, className).flatMap((id) => {
    const set = objectType === null || w.read.str(w.read.a(id, 'ObjectType')) === objectType ? ownSet(w, id, pset) : null;
    const frame = set && frameFrom(set);
    if (!frame) return [];
    const one: Drawn = { id, guid: w.guidOf(id) ?? '', storey: w.storeyOf(id), frame };
    const rest = more(set, one);
    return rest ? [{ ...one, ...rest }] : [];
  });
}

/// The lowest storey for what lies below all of them.
function storeyForZ(w: ModelWriter, z: number): number {
  const levels = readLevels(w);
  // Relies on levels in rising order. With storeys at 0 and 3000, a point at 2999.5 already
  // belongs to the upper one because of the tolerance of 1 mm, and a point at -500 falls back to
  // the lowest.
  return (levels.findLast(({ elevation }) => elevation <= z + SHORT) ?? levels[0])?.id ?? refuse('model.err.nolevel');
}

/**
 * A GlobalId that isn't found counts like none, and the height decides.
 */
const storeyOf = (w: ModelWriter, guid: string | undefined, z: number): number => (guid === undefined ? null : w.byGuid(guid)) ?? storeyForZ(w, z);

/// Points of the model in a storey's own axes.
function inStorey(w: ModelWriter, storey: number, points: readonly Vector[]): Vector[] {
  // Shapes are stored relative to their storey. If its placement can't be inverted, the points
  // stay as they are.
  const back = invert(w.storeyWorld(storey));
  return back ? points.map((p) => apply(back, ...(p as [number, number, number]))) : [...points];
}

/**
 * Takes points in model coordinates and replaces the whole shape of the element by one polyline.
 */
function writeCurve(w: ModelWriter, id: number, storey: number, points: readonly Vector[]): void {
  const line = w.polyline3(inStorey(w, storey, points) as [number, number, number][]);
  w.setShape(id, [w.rep('annotation', 'Annotation', 'GeometricCurveSet', [w.make('IFCGEOMETRICCURVESET', [w.H(line)])])]);
}

// Reference planes

export interface RefPlane extends Drawn {
  name: string;
  /**
   * Runs along x from the frame's origin.
   */
  length: number;
  height: number;
  /**
   * Where the lower edge lies along y, measured from the origin. It may be negative.
   */
  base: number;
}

/**
 * A set without a name falls back to the name of the element itself.
 */
export const readRefPlanes = (w: ModelWriter): RefPlane[] =>
  drawn(w, 'IFCANNOTATION', REF_TYPE, REF_PSET, (set, { id }) => ({
    name: set.text('Name') || (w.read.str(w.read.a(id, 'Name')) ?? ''),
    length: set.length('Length', 0),
    height: set.length('Height', 0),
    base: set.length('Base', 0),
  }));

/// Gives an upright plane another line in plan, inside a run.
export function setRefLine(w: ModelWriter, id: number, a: Point, b: Point): void {
  const plane = readRefPlanes(w).find((each) => each.id === id) ?? refuse('model.err.wp.gone');
  // a and b must lie apart, because their distance is the divisor.
  const x: Vector = [(b[0] - a[0]) / distance(a, b), (b[1] - a[1]) / distance(a, b), 0];
  // Keeps the upright axis pointing the way it did. For a line from 0, 0 to 4000, 0 and a plane
  // that stood upwards, the normal becomes 0, -1, 0 and y is again up.
  const side = Math.sign(plane.frame.y[2]) || 1;
  const frame = makeFrame([...a, plane.frame.o[2]], [x[1] * side, -x[0] * side, 0], x);
  writeRef(w, id, plane.storey ?? storeyForZ(w, frame.o[2]), { ...plane, frame, length: distance(a, b) });
}

/**
 * Goes round the rectangle, so that neighbours share an edge. A base of -200 with a height of 3000
 * reaches from -200 to 2800.
 */
export const cornersOfRef = ({ frame, length, height, base }: Pick<RefPlane, 'frame' | 'length' | 'height' | 'base'>): Vector[] =>
  [[0, base], [length, base], [length, base + height], [0, base + height]].map(([u, v]) => fromPlane(frame, u, v));

/**
 * Writes outline, property set and element name together, so that they can't drift apart. Both
 * adding and changing end here.
 */
function writeRef(w: ModelWriter, id: number, storey: number, plane: Omit<RefPlane, 'id' | 'guid' | 'storey'>): void {
  const corners = cornersOfRef(plane);
  writeCurve(w, id, storey, [...corners, corners[0]]);
  const length = (mm: number) => w.round(w.u(mm));
  w.upsertPset(id, REF_PSET, [
    ['Name', 'IFCLABEL', plane.name],
    ...frameRows(w, plane.frame),
    ['Length', 'IFCLENGTHMEASURE', length(plane.length)],
    ['Height', 'IFCLENGTHMEASURE', length(plane.height)],
    ['Base', 'IFCLENGTHMEASURE', length(plane.base)],
  ]);
  // The entity is touched only if its name really differs.
  if (w.read.str(w.read.a(id, 'Name')) !== plane.name) w.write({ ...w.touch(id), Name: w.L(plane.name) });
}

/**
 * `but` is the GlobalId of a plane whose own name doesn't count.
 */
const taken = (planes: readonly RefPlane[], name: string, but = ''): boolean => planes.some((plane) => plane.name === name && plane.guid !== but);

export interface NewRefPlane {
  storey: string; // GlobalId
  name?: string;
  baseName?: string; // the word that new names begin with
  frame: FrameSpec;
  length: number;
  height?: number;
  base?: number;
  guid?: string;
}

export const addRefPlane = ({ storey: on, name: wanted = '', baseName, frame: given, length, height = 0, base = 0, guid }: NewRefPlane) =>
  op((w) => {
    const frame = frameOf(given);
    // Written as a negation so that NaN is refused too.
    if (!frame || !(length >= SHORT)) return refuse('model.err.wp.short');
    const planes = readRefPlanes(w);
    let name = wanted.trim();
    // Without a wanted name, numbers are tried until one is free: next to 'Reference plane 1' the
    // new one gets 2. A wanted name ends the loop at once and is refused below if it is taken.
    for (let n = 1; !name || (!wanted.trim() && taken(planes, name)); n++) name = `${baseName?.trim() || 'Reference plane'} ${n}`;
    if (taken(planes, name)) refuse('model.err.wp.name', { name });
    const storey = w.byGuid(on) ?? refuse('model.err.nolevel');
    const made = addElement(w, { className: 'IFCANNOTATION', storey, guid, name, objectType: REF_TYPE, predefined: 'USERDEFINED' });
    // A height of 0 or less stands for the default of 3000.
    writeRef(w, made.id, storey, { name, frame, length, height: height > 0 ? height : REF_HEIGHT, base: Number(base) || 0 });
    return { ...made, ids: [made.id], name };
  });

export type RefPlaneChange = Partial<Pick<RefPlane, 'name' | 'length' | 'height' | 'base'>> & { frame?: FrameSpec };

export const changeRefPlane = (guid: string, { frame: moved, ...change }: RefPlaneChange) =>
  op((w) => {
    const planes = readRefPlanes(w);
    const plane = planes.find((each) => each.guid === guid) ?? refuse('model.err.wp.gone');
    const frame = frameOf(moved ?? plane.frame);
    // A blank name keeps the present one.
    const next = { ...plane, ...change, name: change.name?.trim() || plane.name };
    if (!frame || !(next.length >= SHORT) || !(next.height >= SHORT)) return refuse('model.err.wp.short');
    // a copy has the name of its original until it gets another one
    if (next.name !== plane.name && taken(planes, next.name, guid)) refuse('model.err.wp.name', { name: next.name });
    // The plane stays in its storey even if the new frame lies at another height.
    writeRef(w, plane.id, plane.storey ?? storeyForZ(w, frame.o[2]), { ...next, frame });
    const work = readWorkPlane(w);
    // A work plane taken from this reference plane holds its own copy of label and frame, which
    // has to follow. Kind and reference are left as they are.
    if (work?.kind === 'reference' && work.ref === guid) w.upsertPset(projectOf(w)!, WP_PSET, [['Label', 'IFCLABEL', next.name.slice(0, LABEL)], ...frameRows(w, frame)]);
    return { id: plane.id, ids: [plane.id] };
  });

// Model lines

export const CURVES = ['line', 'polyline', 'arc'] as const;
export type Curve = (typeof CURVES)[number];

export interface ModelLine extends Drawn {
  kind: Curve;
  /**
   * True only for polylines of three or more points, if written by `addModelLine`.
   */
  closed: boolean;
  pts: Point[]; // an arc has its start, a point on it and its end
  length: number;
}

const curveOf = (kind: unknown): Curve => CURVES.find((each) => each === kind) ?? 'polyline';

/**
 * Drops entries that aren't two finite numbers and copies the rest, so later changes to the
 * caller's array have no effect.
 */
function pointsFrom(value: unknown): Point[] {
  return Array.isArray(value) ? value.flatMap((p): Point[] => (Array.isArray(p) && Number.isFinite(p[0]) && Number.isFinite(p[1]) ? [[p[0], p[1]]] : [])) : [];
}

/**
 * Broken JSON gives no points, which `curveProblem` then reports as too few. So a damaged line is
 * left out and stops nothing else from being read.
 */
function parsePoints(text: string): Point[] {
  try {
    return pointsFrom(JSON.parse(text));
  } catch {
    return [];
  }
}

/**
 * Must be asked before the functions below, as they take the first three points of an arc for
 * granted. The points 0, 0 and 1, 0 and 2, 0 are 'inline', because no circle passes through them.
 */
export function curveProblem(kind: Curve, pts: readonly Point[]): 'few' | 'inline' | null {
  if (pts.length < (kind === 'arc' ? 3 : 2)) return 'few';
  return kind === 'arc' && !arcThrough(pts[0], pts[1], pts[2]) ? 'inline' : null;
}

const ARC_STEPS = 32;

/// The points by which a line is drawn, the first repeated at the end of a closed one.
export function curvePoints({ kind, pts, closed }: Pick<ModelLine, 'kind' | 'pts' | 'closed'>): Point[] {
  const arc = kind === 'arc' ? arcThrough(pts[0], pts[1], pts[2]) : null;
  return arc ? arcPoints(arc, ARC_STEPS) : closed ? [...pts, pts[0]] : pts;
}

/**
 * An arc is measured exactly, by radius times angle, and not along its drawn chords. A half circle
 * with a radius of 1000 gives about 3141.6.
 */
export function curveLength(curve: Pick<ModelLine, 'kind' | 'pts' | 'closed'>): number {
  const arc = curve.kind === 'arc' ? arcThrough(curve.pts[0], curve.pts[1], curve.pts[2]) : null;
  const points = arc ? [] : curvePoints(curve);
  return arc ? arc.r * arc.sweep : points.slice(1).reduce((sum, p, i) => sum + distance(points[i], p), 0);
}

export const readModelLines = (w: ModelWriter): ModelLine[] =>
  drawn(w, 'IFCANNOTATION', LINE_TYPE, LINE_PSET, (set) => {
    const curve = { kind: curveOf(set.text('Kind')), closed: set.yes('Closed'), pts: parsePoints(set.text('Points')) };
    return curveProblem(curve.kind, curve.pts) ? null : { ...curve, length: curveLength(curve) };
  });

/**
 * The points go into the JSON in millimetres, without conversion to file units, and are read back
 * the same way. Only the frame is converted.
 */
function writeLine(w: ModelWriter, id: number, storey: number, line: Pick<ModelLine, 'kind' | 'pts' | 'closed' | 'frame'>): void {
  writeCurve(w, id, storey, curvePoints(line).map(([u, v]) => fromPlane(line.frame, u, v)));
  w.upsertPset(id, LINE_PSET, [
    ['Kind', 'IFCLABEL', line.kind],
    ['Closed', 'IFCBOOLEAN', line.closed],
    ['Points', 'IFCTEXT', JSON.stringify(line.pts.map((p) => p.map((mm) => w.round(mm, 4))))],
    ...frameRows(w, line.frame),
  ]);
}

export interface NewModelLine {
  frame: FrameSpec;
  kind: string;
  pts: readonly Point[];
  closed?: boolean;
  storey?: string;
  guid?: string;
}

export const addModelLine = ({ frame: given, kind: wanted, pts: raw, closed = false, storey: on, guid }: NewModelLine) => {
  const kind = curveOf(wanted);
  const pts = pointsFrom(raw);
  return op((w) => {
    const frame = frameOf(given) ?? refuse('model.err.wp.plane');
    const problem = curveProblem(kind, pts);
    if (problem) refuse(problem === 'inline' ? 'model.err.wp.inline' : 'model.err.wp.short');
    // Closing is ignored for lines and arcs, and for two points, where the way back would cover
    // the same segment.
    const curve = { kind, pts, closed: closed && kind === 'polyline' && pts.length > 2 };
    if (curveLength(curve) < SHORT) refuse('model.err.wp.short');
    // The lowest drawn point decides the storey, not the origin of the plane.
    const storey = storeyOf(w, on, Math.min(...curvePoints(curve).map(([u, v]) => fromPlane(frame, u, v)[2])));
    const made = addElement(w, { className: 'IFCANNOTATION', storey, guid, name: 'Model line', objectType: LINE_TYPE, predefined: 'USERDEFINED' });
    writeLine(w, made.id, storey, { ...curve, frame });
    return { ...made, ids: [made.id] };
  });
};

export const moveModelLines = (guids: readonly string[], du: number, dv: number) =>
  op((w) => {
    // GlobalIds that aren't model lines are passed over. It is refused only if none is left.
    const lines = readModelLines(w).filter(({ guid }) => guids.includes(guid));
    if (!lines.length) refuse('model.err.wp.gone');
    // The points move within the plane, while frame and storey stay.
    for (const line of lines) writeLine(w, line.id, line.storey ?? storeyForZ(w, line.frame.o[2]), { ...line, pts: line.pts.map(([u, v]): Point => [u + du, v + dv]) });
    const ids = lines.map(({ id }) => id);
    return { id: ids[0], ids };
  });

// Model texts

export interface ModelText extends Drawn {
  text: string;
  font: string;
  height: number;
  depth: number;
  at: Point;
  /**
   * Length of the line of letters. Mirroring needs it to find the new start.
   */
  width: number;
  faceArea: number; // mm²
}

/**
 * The object type isn't asked, so the property set alone makes an element a text. The face area is
 * stored in m² and given in mm².
 */
export const readModelTexts = (w: ModelWriter): ModelText[] =>
  drawn(w, 'IFCBUILDINGELEMENTPROXY', null, TEXT_PSET, (set) => ({
    text: set.text('Text'),
    font: set.text('Font') || TEXT_DEFAULTS.font,
    height: set.length('Height', TEXT_DEFAULTS.height),
    depth: set.length('Depth', TEXT_DEFAULTS.depth),
    at: [set.length('AtU', 0), set.length('AtV', 0)],
    width: set.length('Width', 0),
    faceArea: set.number('FaceArea', 0) * 1e6,
  }));

/// Where the letters of a text begin, in its storey's own axes.
function textPlace(w: ModelWriter, storey: number, { frame, at }: Pick<ModelText, 'frame' | 'at'>): number {
  const start = { ...frame, o: fromPlane(frame, ...at) };
  // Directions can't go through `inStorey`, which carries points. So the origin and the points one
  // unit along x and along the normal are carried, and the differences below give the directions
  // without the storey's offset.
  const [o, x, n] = inStorey(w, storey, [start.o, fromPlane(start, 1, 0), fromPlane(start, 0, 0, 1)]);
  const way = (p: Vector): [number, number, number] => [p[0] - o[0], p[1] - o[1], p[2] - o[2]];
  return w.axisFrame(o as [number, number, number], way(n), way(x));
}

type TextBody = Omit<ModelText, 'id' | 'guid' | 'storey' | 'faceArea'> & { polys: readonly GlyphPolygon[] };

function writeText(w: ModelWriter, id: number, storey: number, { frame, at, text, font, height, depth, width, polys }: TextBody): void {
  const place = textPlace(w, storey, { frame, at });
  // Each polygon becomes a solid of its own at the same placement. The polygons must therefore
  // count from the start of the text and not from the plane's origin.
  setBody(w, id, polys.map(({ poly, holes }) => w.extrudeAt(w.profileVoids(poly, holes), place, depth)));
  const length = (mm: number) => w.round(w.u(mm));
  w.upsertPset(id, TEXT_PSET, [
    ['Text', 'IFCTEXT', text],
    ['Font', 'IFCLABEL', font],
    ['Height', 'IFCLENGTHMEASURE', length(height)],
    ['Depth', 'IFCLENGTHMEASURE', length(depth)],
    ['AtU', 'IFCLENGTHMEASURE', length(at[0])],
    ['AtV', 'IFCLENGTHMEASURE', length(at[1])],
    ['Width', 'IFCLENGTHMEASURE', length(width)],
    ['FaceArea', 'IFCREAL', w.round(areaOf(polys) / 1e6, 9)],
    ...frameRows(w, frame),
  ]);
}

export interface NewModelText extends Partial<Pick<ModelText, 'font' | 'height' | 'depth' | 'width'>> {
  frame: FrameSpec;
  at: Point;
  text: string;
  polys: readonly GlyphPolygon[];
  storey?: string;
  guid?: string;
}

export const addModelText = ({ frame: given, at, text: raw, polys, storey: on, guid, width = 0, ...look }: NewModelText) =>
  op((w) => {
    const frame = frameOf(given) ?? refuse('model.err.wp.plane');
    const text = raw.trim() || refuse('model.err.wp.text');
    const storey = storeyOf(w, on, fromPlane(frame, ...at)[2]);
    const made = addElement(w, { className: 'IFCBUILDINGELEMENTPROXY', storey, guid, name: 'Model text', objectType: TEXT_TYPE, predefined: 'USERDEFINED' });
    // The defaults come first and are overridden only by values that were really given.
    writeText(w, made.id, storey, { ...TEXT_DEFAULTS, ...defined(look), frame, at, text, polys, width });
    return { ...made, ids: [made.id] };
  });

/**
 * A spread also copies keys that hold undefined, and these would wipe out a default or a known
 * value.
 */
const defined = <T extends object>(given: T): Partial<T> => Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined)) as Partial<T>;

export type ModelTextChange = Partial<Pick<ModelText, 'text' | 'font' | 'height' | 'depth' | 'at' | 'width'>> & { frame?: FrameSpec; polys?: readonly GlyphPolygon[] };

/**
 * Letters can't be recovered from the record, so every change needs polygons, even one of the
 * depth alone. What the change doesn't name, the width included, keeps its stored value.
 */
export const changeModelText = (guid: string, { frame: moved, polys, ...change }: ModelTextChange) =>
  op((w) => {
    const known = readModelTexts(w).find((each) => each.guid === guid) ?? refuse('model.err.wp.gone');
    if (!polys?.length) return refuse('model.err.wp.text');
    const frame = (moved ? frameOf(moved) : known.frame) ?? refuse('model.err.wp.plane');
    writeText(w, known.id, known.storey ?? storeyForZ(w, frame.o[2]), { ...known, ...defined(change), frame, polys });
    return { id: known.id, ids: [known.id] };
  });

/**
 * Unknown GlobalIds are ignored, and nothing found is no error, unlike in the changes above.
 */
const remove = (read: (w: ModelWriter) => readonly Drawn[]) => (guids: readonly string[]) =>
  op((w) => {
    const gone = read(w).filter(({ guid }) => guids.includes(guid)).map(({ id }) => id);
    if (gone.length) w.dropProduct(gone);
    return { id: null, ids: [] };
  });
/// Moves what is drawn in planes: `map` carries points of the model. Through a mirror, texts stay readable.
export function movePlaneElements(w: ModelWriter, ids: ReadonlySet<number>, map: (p: Vector) => Vector): void {
  const carried = (F: Frame): { frame: Frame; mirrored: boolean } => {
    const o = map(F.o);
    // Mapping the tip of an axis and taking away the mapped origin leaves only the turn, without
    // the shift.
    const way = (v: Vector): Vector => sub(map(add(F.o, v)), o);
    const [x, y, n] = [way(F.x), way(F.y), way(F.n)];
    // In a proper frame, normal cross x gives y. If it points the other way, the map was a mirror,
    // and x is turned round to make the frame proper again.
    const mirrored = dot(cross(n, x), y) < 0;
    return { frame: makeFrame(o, n, mirrored ? mul(x, -1) : x), mirrored };
  };
  const chosen = <T extends Drawn>(list: readonly T[]) => list.filter(({ id }) => ids.has(id)).map((one) => ({ one, storey: one.storey ?? storeyForZ(w, one.frame.o[2]), ...carried(one.frame) }));
  for (const { one, storey, frame, mirrored } of chosen(readRefPlanes(w))) {
    // With x turned round, the plane would extend from -length to 0. Moving the origin back by the
    // length lets it run from 0 again.
    writeRef(w, one.id, storey, { ...one, frame: mirrored ? { ...frame, o: fromPlane(frame, -one.length, 0) } : frame });
  }
  // The reversed axis is made up for by the sign of u, so each point lands where the map puts it.
  for (const { one, storey, frame, mirrored } of chosen(readModelLines(w))) writeLine(w, one.id, storey, { ...one, frame, pts: mirrored ? one.pts.map(([u, v]): Point => [-u, v]) : one.pts });
  for (const { one, storey, frame, mirrored } of chosen(readModelTexts(w))) {
    // The end of the mirrored text becomes its start: from 500 with a width of 100 it goes to
    // -600, and the letters fill -600 to -500.
    const at: Point = mirrored ? [-one.at[0] - one.width, one.at[1]] : one.at;
    const place = textPlace(w, storey, { frame, at });
    // The solids keep their profiles and get only a new placement, so no font is needed and the
    // letters aren't reversed.
    for (const solid of w.bodyItemsOf(one.id)) w.write({ ...w.touch(solid), Position: w.H(place) });
    // Only values that can have changed are written. AtV is the same, as a mirror turns x alone.
    w.upsertPset(one.id, TEXT_PSET, [['AtU', 'IFCLENGTHMEASURE', w.round(w.u(at[0]))], ...frameRows(w, frame)]);
  }
}

export const removeRefPlanes = remove(readRefPlanes);
export const removeModelLines = remove(readModelLines);
export const removeModelTexts = remove(readModelTexts);
