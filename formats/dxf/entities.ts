/// Turns each entity record into an entity of the drawing model, with the fields that a DWG file gives it.

import type {
  AcisFields,
  AttributeFields,
  Dimension,
  Entity,
  EntityCommon,
  ImageEntity,
  InsertFields,
  MText,
  MTextFields,
  Polyline,
  PolylineVertex,
  SolidFill,
  TextFields,
  Viewport,
} from '../dwg/entities';
import { mviewXdata } from '../dwg/mview';
import type { Point3 } from '../dwg/model';
import { sat } from '../dwg/records/solids';
import { type DxfRecord, entityCommon, type Names } from './common';
import { Cursor, type Groups, handle, integer, plain, real } from './groups';
import { hatch } from './hatches';
import { multileader } from './multileaders';
import { tableContent } from './table-cells';

/**
 * The conditional looks idle but makes the type distribute over a union. Omit on the whole union
 * would keep only the keys that its members share.
 */
type OwnFields<E> = E extends unknown ? Omit<E, keyof EntityCommon | 'type'> : never;
/// What a type adds to the fields that all entities have.
export type Fields<E extends Entity> = OwnFields<E>;

/**
 * Picks the member by asking whether Type fits into its `type`, so a member whose `type` is itself
 * a union of several names is found as well.
 */
type Typed<All, Type> = All extends { type: infer Own } ? (Type extends Own ? All : never) : never;
/**
 * Ties each builder's result to the fields of its own type. An entry may be missing; entity() then
 * returns null for such a record.
 */
type Builders = { [Type in Entity['type']]?: (groups: Groups, record: DxfRecord, names: Names) => OwnFields<Typed<Entity, Type>> };

/**
 * Spread into a new object wherever it is used, so that changing one entity's extrusion can't
 * change another's.
 */
const UP: Readonly<Point3> = { x: 0, y: 0, z: 1 };
const ONE: Readonly<Point3> = { x: 1, y: 1, z: 1 };

const thick = (g: Groups) => ({ thickness: g.num(39), extrusion: g.pointOr(210, { ...UP }) });

const builders: Builders = {
  LINE: (g) => ({ start: g.point(10), end: g.point(11), ...thick(g) }),
  POINT: (g) => ({ position: g.point(10), ...thick(g), xAngle: g.angle(50) }),
  CIRCLE: (g) => ({ center: g.point(10), radius: g.num(40), ...thick(g) }),
  ARC: (g) => ({ center: g.point(10), radius: g.num(40), ...thick(g), startAngle: g.angle(50), endAngle: g.angle(51) }),
  // The two angles are read with num() and not angle(): they are parameters in radians already.
  // Without them the ellipse is whole, from 0 to 2π.
  ELLIPSE: (g) => ({
    center: g.point(10),
    majorAxis: g.point(11),
    extrusion: g.pointOr(210, { ...UP }),
    ratio: g.num(40, 1),
    startAngle: g.num(41),
    endAngle: g.num(42, Math.PI * 2),
  }),
  RAY: (g) => ({ point: g.point(10), vector: g.point(11) }),
  XLINE: (g) => ({ point: g.point(10), vector: g.point(11) }),

  // The vertical alignment is in code 73 here but in 74 for attributes, where 73 holds the field
  // length.
  TEXT: (g) => textFields(g, 73),
  ATTRIB: attribute,
  ATTDEF: (g, record) => ({ ...attribute(g, record), prompt: g.text(3) }),
  MTEXT: (g, { embedded }) => mtext(g, embedded),
  TOLERANCE: (g) => ({ insert: g.point(10), xDirection: g.pointOr(11, { x: 1, y: 0, z: 0 }), extrusion: g.pointOr(210, { ...UP }), value: g.text(1), dimstyle: g.text(3) }),
  SHAPE: (g) => ({ insert: g.point(10), scale: g.num(40, 1), rotation: g.angle(50), widthFactor: g.num(41, 1), oblique: g.angle(51), ...thick(g), shape: 0, style: g.text(2) }),

  INSERT: insert,
  // `|| 1` rather than a default argument, because a count that is there but 0 must become 1 too.
  MINSERT: (g) => ({ ...insert(g), cols: g.int(70) || 1, rows: g.int(71) || 1, colSpacing: g.num(44), rowSpacing: g.num(45) }),

  LWPOLYLINE(g) {
    const flags = g.int(70);
    return {
      flags,
      closed: (flags & 1) !== 0,
      plinegen: (flags & 128) !== 0,
      constantWidth: g.num(43),
      elevation: g.num(38),
      ...thick(g),
      vertices: lwVertices(g),
    };
  },

  SPLINE(g) {
    const flags = g.int(70);
    // Weights are added only when there are some, so a spline without them has no `weights` key at
    // all; the tangents follow the same rule.
    const weights = g.all(41).map(real);
    return {
      degree: g.int(71, 3),
      flags,
      knots: g.all(40).map(real),
      control: g.points(10),
      fit: g.points(11),
      knotTolerance: g.num(42),
      controlTolerance: g.num(43),
      ...(weights.length ? { weights } : {}),
      ...(g.has(12) ? { startTangent: g.point(12) } : {}),
      ...(g.has(13) ? { endTangent: g.point(13) } : {}),
    };
  },

  SOLID: filled,
  TRACE: filled,
  '3DFACE': (g) => ({ points: [10, 11, 12, g.has(13) ? 13 : 12].map((code) => g.point(code)), invisibleEdges: g.int(70) }),
  HATCH: hatch,
  MULTILEADER: multileader,

  // With code 75 at 1 and four points, index 2 is dropped and 0, 1 and 3 stay. A leader of only
  // two points keeps both.
  LEADER: (g) => ({
    // the short level end is a point of its own here; the model, like a DWG file, leaves it to whoever draws
    vertices: g.points(10).filter((_, i, all) => !(g.int(75) === 1 && all.length > 2 && i === all.length - 2)),
    annotType: g.int(73, 3),
    pathType: g.int(72),
    extrusion: g.pointOr(210, { ...UP }),
    xDirection: g.pointOr(211, { x: 1, y: 0, z: 0 }),
    blockOffset: g.point(212),
    endPointProj: g.point(213),
    boxHeight: g.num(40),
    boxWidth: g.num(41),
    hookLineOnX: g.int(74) !== 0,
    arrowhead: g.int(71, 1) !== 0,
    annotation: g.handle(340),
    dimstyle: g.text(3),
  }),

  MLINE(g) {
    const flags = g.int(71);
    // Codes 41, 42, 74 and 75 come again for every line of every vertex, so a search by code would
    // find the first ones each time. The cursor reads them in file order, and the order of the
    // properties below is therefore the reading order.
    const at = new Cursor(g);
    const lines = g.int(73);
    // For each line, 74 counts the values of code 41 behind it and 75 those of code 42. A 74 of 2,
    // two 41s and a 75 of 0 give two segments and an empty fill.
    const vertices = at.list(g.int(72), () => {
      at.skipTo(11);
      const vertex = { point: at.point(11), direction: at.point(12), miter: at.point(13) };
      return { ...vertex, lines: at.list(lines, () => ({ segments: at.list(at.num(74), () => at.num(41)), fill: at.list(at.num(75), () => at.num(42)) })) };
    });
    // These codes belong to the record as a whole; the search from its start finds them wherever
    // the cursor stands.
    const place = { scale: g.num(40, 1), justification: g.int(70), base: g.point(10), extrusion: g.pointOr(210, { ...UP }) };
    return { ...place, closed: (flags & 2) !== 0, lines, vertices, style: g.handle(340) };
  },

  IMAGE: picture,
  WIPEOUT: picture,
  PDFUNDERLAY: (g) => ({
    normal: g.pointOr(210, { ...UP }),
    insertion: g.point(10),
    rotation: g.angle(50),
    scale: { x: g.num(41, 1), y: g.num(42, 1), z: g.num(43, 1) },
    flags: g.int(280),
    contrast: g.int(281, 100),
    fade: g.int(282),
    clip: g.points(11).map(({ x, y }) => ({ x, y })),
    def: g.handle(340),
  }),

  VIEWPORT(g, _record, names) {
    const view: Fields<Viewport> = { center: g.point(10), width: g.num(40), height: g.num(41), id: g.int(69) };
    // Without a view direction only the frame is known. The missing `viewDirection` is also what
    // makes entity() turn to the extended data.
    if (!g.has(16)) return view;
    // Handles of frozen layers may come under either code. Each is replaced by its layer name
    // below, or kept as a handle when the name is not known.
    const frozen = [...g.all(331), ...g.all(341)].map(handle);
    const clip = g.handle(340);
    return {
      ...view,
      viewTarget: g.point(17),
      viewDirection: g.point(16),
      twist: g.angle(51),
      viewHeight: g.num(45),
      viewCenter: g.point2(12),
      lensLength: g.num(42),
      frontClip: g.num(43),
      backClip: g.num(44),
      circleZoom: g.int(72),
      snapAngle: g.angle(50),
      snapBase: g.point2(13),
      snapSpacing: g.point2(14),
      gridSpacing: g.point2(15),
      status: g.int(90),
      frozenLayers: frozen.map((layer) => names.get(layer) ?? layer),
      ...(clip ? { clipBoundary: clip } : {}),
    };
  },

  // The hex digits come in several groups and are joined before they are decoded. `dataLength` is
  // the number the record gives, not the length of the decoded data.
  OLE2FRAME: (g) => ({ flags: g.int(70), mode: g.int(72), dataLength: g.int(90), data: bytes(g.all(310).join('')) }),

  // A true colour in code 421 is cut to its low 24 bits, with index 0 when no code 63 comes with
  // it. Without a true colour the index falls back to 7.
  LIGHT: (g) => ({
    lightVersion: g.int(90),
    name: g.text(1),
    lightType: g.int(70),
    status: g.flag(290),
    lightColor: g.has(421) ? { index: g.int(63), rgb: g.int(421) & 0xffffff } : { index: g.int(63, 7) },
    plotGlyph: g.flag(291),
    intensity: g.num(40),
    position: g.point(10),
    target: g.point(11),
    attenuationType: g.int(72),
    useAttenuationLimits: g.flag(292),
    attenuationStart: g.num(41),
    attenuationEnd: g.num(42),
    hotspot: g.angle(50),
    falloff: g.angle(51),
    castShadows: g.flag(293),
    shadowType: g.int(73),
    shadowMapSize: g.int(91),
    shadowMapSoftness: g.int(280),
  }),

  ACAD_TABLE(g) {
    // The rotation is derived from this direction: (0, 1, 0) gives atan2(1, 0), a quarter turn.
    // Without code 11 it is 0.
    const horizDir = g.pointOr(11, { x: 1, y: 0, z: 0 });
    const table = tableContent(g);
    return { insert: g.point(10), scale: { ...ONE }, rotation: Math.atan2(horizDir.y, horizDir.x), extrusion: { ...UP }, horizDir, block: g.text(2), blockRecord: g.handle(343), ...(table && { table }) };
  },

  '3DSOLID': acis,
  REGION: acis,
  BODY: acis,
};

/// What the record's type is called in the model, where that is another name.
const TYPES: Readonly<Record<string, Entity['type']>> = { MLEADER: 'MULTILEADER', ACAD_MLEADER: 'MULTILEADER', LARGE_RADIAL_DIMENSION: 'DIMENSION_RADIUS' };

/**
 * The position is the dimension kind from the low bits of code 70, so the order must stay: 1 is
 * aligned, 6 is ordinate.
 */
const DIMENSIONS = [
  'DIMENSION_LINEAR',
  'DIMENSION_ALIGNED',
  'DIMENSION_ANG2LN',
  'DIMENSION_DIAMETER',
  'DIMENSION_RADIUS',
  'DIMENSION_ANG3PT',
  'DIMENSION_ORDINATE',
] as const;

/// The entity of a record, with the vertices or attributes that follow it; null when the type is not read.
export function entity(record: DxfRecord, following: readonly DxfRecord[], names: Names): Entity | null {
  const { type: name, groups } = record;
  // Polylines and dimensions get their model type from flags in the record, not from its name, so
  // they are handled ahead of the table of builders.
  if (name === 'POLYLINE') return polyline(record, following);
  if (name === 'DIMENSION' || name === 'ARC_DIMENSION') return dimension(record);
  // The cast proves nothing: an unknown name passes through here and is turned away by the lookup
  // below.
  let type = TYPES[name] ?? (name as Entity['type']);
  // Both are INSERT records in the file. Code 70 at 3 and 71 at 1 make a MINSERT; two counts of 1
  // or less stay a plain INSERT.
  if (type === 'INSERT' && (groups.int(70) > 1 || groups.int(71) > 1)) type = 'MINSERT';
  // The own-property test keeps a record name such as "constructor" from finding something
  // inherited from Object.prototype.
  const build = Object.hasOwn(builders, type) ? (builders[type] as (g: Groups, record: DxfRecord, names: Names) => object) : undefined;
  if (!build) return null;
  const made = { type, ...entityCommon(record), ...build(groups, record, names) } as Entity;
  if (made.type === 'INSERT' || made.type === 'MINSERT') {
    // Following records that give no ATTRIB are passed over, including those for which entity()
    // returns null. The owner is set to this insert, whatever the attribute's own record says.
    for (const each of following) {
      const attrib = entity(each, [], names);
      if (attrib?.type === 'ATTRIB') made.attribs.push({ ...attrib, owner: made.handle });
    }
  }
  // Applies to viewports that had no code 16. Object.assign adds nothing when its source is null
  // or undefined.
  if (made.type === 'VIEWPORT' && !made.viewDirection) Object.assign(made, mviewXdata(made.xdata?.ACAD));
  return made;
}

/**
 * Shared by texts and attributes; `vertical` is the code of the vertical alignment. Without a
 * second point `align` is a copy of the insertion point, not the same object.
 */
function textFields(g: Groups, vertical: number): TextFields {
  const insert = g.point(10);
  return {
    insert,
    align: g.pointOr(11, { ...insert }),
    elevation: insert.z,
    ...thick(g),
    oblique: g.angle(51),
    rotation: g.angle(50),
    height: g.num(40),
    widthFactor: g.num(41, 1),
    value: g.text(1),
    generation: g.int(71),
    hAlign: g.int(72),
    vAlign: g.int(vertical),
    style: g.text(7) || 'Standard',
  };
}

function attribute(g: Groups, { embedded }: DxfRecord): AttributeFields {
  // Codes 70, 71, 73 and 280 may stand in more than one subclass of the record. The attribute's
  // own are those behind the last marker; without markers the whole record is searched.
  const own = g.has(100) ? g.slice(Math.max(0, lastMarker(g))) : g;
  const text = textFields(g, 74);
  // A type that is missing or 0 counts as 1, as does that of every record without markers.
  const fields: AttributeFields = { ...text, tag: g.text(2), fieldLength: own.int(73), flags: own.int(70), attType: g.has(100) ? own.int(71, 1) || 1 : 1 };
  // textFields() took the first 71 and 72 of the whole record. If AcDbText has no 71 but the
  // attribute's part has a 71 of 2, that 2 would pass for the generation; searching the text's
  // subclass alone gives 0.
  if (g.has(100)) Object.assign(fields, { generation: g.subclass('AcDbText').int(71), hAlign: g.subclass('AcDbText').int(72) });
  const locks = own.all(280); // the first is the record's version
  if (locks.length > 1) fields.lockPosition = integer(locks[locks.length - 1]) === 1;
  // Attributes of several lines have their text in the embedded object. The null means that no
  // columns are read for it.
  if (fields.attType! > 1 && embedded) fields.mtext = mtext(embedded, null);
  return fields;
}

/**
 * The place of the last subclass marker, or -1 when there is none. Each search starts one behind
 * the last find, else it would find the same marker forever.
 */
function lastMarker(g: Groups): number {
  let last = -1;
  for (let at = g.find(100); at >= 0; at = g.find(100, at + 1)) last = at;
  return last;
}

/// The text comes in pieces of 250 characters: code 3 for all but the last.
function mtext(g: Groups, embedded: Groups | null): OwnFields<MText> & MTextFields {
  // Escapes are decoded after the joining, since one may be split between two pieces.
  const value = plain([...g.all(3), ...g.all(1)].join(''));
  const text: OwnFields<MText> = {
    insert: g.point(10),
    extrusion: g.pointOr(210, { ...UP }),
    width: g.num(41),
    rectHeight: g.num(46),
    height: g.num(40),
    attach: g.int(71, 1),
    direction: g.int(72, 1),
    value,
    style: g.text(7) || 'Standard',
    lineSpacingStyle: g.int(73, 1),
    lineSpacing: g.num(44, 1),
  };
  // Direction is given by a vector or by an angle, and the model gets just one of them. The vector
  // wins when both are there.
  if (g.has(11)) text.xAxis = g.point(11);
  else text.rotation = g.angle(50);
  if (g.num(42) || g.num(43)) text.extents = { x: g.num(42), y: g.num(43) };
  // Only the low five bits are kept; when they are all 0 the text gets no background, whatever
  // fill colour or scale the record has.
  const background = g.int(90) & 0x1f;
  if (background) text.background = { flags: background, scale: g.num(45, 1.5), color: { ...(g.has(63) && { index: g.int(63) }), ...(g.has(421) && { rgb: g.int(421) & 0xffffff }) }, transparency: g.int(441) };
  // The embedded object has its own meaning for the codes: its 71 is the column type, while 71 of
  // the record itself is the attachment. Type 0 means no columns.
  if (embedded?.int(71)) {
    text.columns = {
      type: embedded.int(71),
      count: embedded.int(72),
      width: embedded.num(44),
      gutter: embedded.num(45),
      autoHeight: embedded.flag(73),
      reversed: embedded.flag(74),
      heights: embedded.all(46).map(real),
    };
  }
  return text;
}

function insert(g: Groups): InsertFields {
  return {
    block: g.text(2),
    insert: g.point(10),
    scale: { x: g.num(41, 1), y: g.num(42, 1), z: g.num(43, 1) },
    rotation: g.angle(50),
    extrusion: g.pointOr(210, { ...UP }),
    attribs: [],
  };
}

function filled(g: Groups): OwnFields<SolidFill> {
  // A triangle has no fourth corner of its own; the third is used twice, so there are always four
  // points.
  const points = [10, 11, 12, g.has(13) ? 13 : 12].map((code) => g.point(code));
  return { ...thick(g), elevation: points[0].z, points };
}

function lwVertices(g: Groups) {
  const vertices: { x: number; y: number; bulge: number; startWidth: number; endWidth: number; id?: number }[] = [];
  for (let i = 0; i < g.size; i++) {
    const [code, value] = [g.code(i), g.value(i)];
    // Code 10 opens a vertex, and what follows up to the next 10 belongs to it. Widths and bulge
    // stay 0 unless the file gives them.
    if (code === 10) vertices.push({ x: real(value), y: 0, bulge: 0, startWidth: 0, endWidth: 0 });
    const vertex = vertices[vertices.length - 1];
    // Groups ahead of the first code 10 describe the polyline as a whole and are no vertex data.
    if (!vertex) continue;
    if (code === 20) vertex.y = real(value);
    else if (code === 40) vertex.startWidth = real(value);
    else if (code === 41) vertex.endWidth = real(value);
    else if (code === 42) vertex.bulge = real(value);
    else if (code === 91) vertex.id = integer(value);
  }
  return vertices;
}

function polyline(record: DxfRecord, following: readonly DxfRecord[]): Polyline {
  const { groups: g } = record;
  const flags = g.int(70);
  // The polyline's own point serves only for its z, which is the height of a 2D polyline.
  const elevation = g.num(30);
  const vertices: PolylineVertex[] = [];
  const faces: [number, number, number, number][] = [];
  for (const { type, groups: v } of following) {
    if (type !== 'VERTEX') continue;
    const own = v.int(70);
    // Bit 128 without bit 64 marks a face, which holds vertex numbers in place of a position:
    // flags of 128 give a face, 192 a vertex. A missing fourth number is 0. Vertices without
    // widths of their own take the polyline's.
    if (own & 128 && !(own & 64)) faces.push([v.int(71), v.int(72), v.int(73), v.int(74)]);
    else vertices.push({ ...v.point(10), handle: handle(v.raw(5)), flags: own, startWidth: v.num(40, g.num(40)), endWidth: v.num(41, g.num(41)), bulge: v.num(42), tangent: v.angle(50) });
  }
  const common = { ...entityCommon(record), flags, closed: (flags & 1) !== 0, curveType: g.int(75), vertices };
  // The kinds are tested from 64 down to 8, and what has none of these bits is 2D. A polyface is
  // never closed here, even with bit 1 set.
  if (flags & 64) return { type: 'POLYLINE_PFACE', ...common, closed: false, numVertices: vertices.length, numFaces: faces.length, faces };
  if (flags & 16) return { type: 'POLYLINE_MESH', ...common, m: g.int(71), n: g.int(72), mDensity: g.int(73), nDensity: g.int(74) };
  if (flags & 8) return { type: 'POLYLINE_3D', ...common };
  // Vertices of a 2D polyline lie in one plane, so the z of each is replaced by the common
  // elevation.
  for (const vertex of vertices) vertex.z = elevation;
  return { type: 'POLYLINE_2D', ...common, elevation, startWidth: g.num(40), endWidth: g.num(41), ...thick(g) };
}

function dimension(record: DxfRecord): Dimension {
  const { groups: g } = record;
  // The low four bits are the kind and higher ones are flags: 102 is 64 + 32 + 6, so kind 6, an
  // ordinate dimension, with bit 64 for the x direction. Kinds without a name in the table are
  // taken as linear.
  const kind = record.type === 'ARC_DIMENSION' ? 8 : g.int(70) & 15;
  const textMid = g.point(11);
  const made: Dimension = {
    type: kind === 8 ? 'ARC_DIMENSION' : (DIMENSIONS[kind] ?? 'DIMENSION_LINEAR'),
    ...entityCommon(record),
    dimType: kind,
    block: g.text(2),
    dimstyle: g.text(3) || 'Standard',
    text: g.text(1),
    textMid,
    insert: g.point(12),
    elevation: textMid.z,
    extrusion: g.pointOr(210, { ...UP }),
    textRotation: g.angle(53),
    horizDir: g.angle(51),
    attach: g.int(71, 5),
    lineSpacingStyle: g.int(72, 1),
    lineSpacing: g.num(41, 1),
    measurement: g.num(42),
    flipArrow1: g.flag(74),
    flipArrow2: g.flag(75),
    defPoint: g.point(10),
  };
  // Sets a point only when its code is there, so a missing point leaves no key instead of a point
  // at the origin.
  const point = (key: 'xline1' | 'xline2' | 'center' | 'arcPoint', code: number) => g.has(code) && (made[key] = g.point(code));
  point('xline1', 13);
  point('xline2', 14);
  // Ordinate dimensions have no centre, nor do linear and aligned ones, so a code 15 in them is
  // ignored.
  if (kind >= 2 && kind !== 6) point('center', 15);
  if (kind === 2) point('arcPoint', 16);
  if (kind === 0) made.angle = g.angle(50);
  if (kind < 2) made.obliqueAngle = g.angle(52);
  if (kind === 3 || kind === 4) made.leaderLen = g.num(40);
  if (kind === 6) made.ordinateX = (g.int(70) & 64) !== 0;
  return made;
}

/**
 * Images and wipeouts have the same fields. `u` and `v` are read as full vectors, while the clip
 * points lose their z.
 */
function picture(g: Groups): OwnFields<ImageEntity> {
  return {
    classVersion: g.int(90),
    insert: g.point(10),
    u: g.point(11),
    v: g.point(12),
    size: g.point2(13),
    displayFlags: g.int(70),
    clipping: g.flag(280),
    brightness: g.int(281, 50),
    contrast: g.int(282, 50),
    fade: g.int(283),
    clipMode: g.flag(290),
    clipType: g.int(71, 1),
    clip: g.points(14).map(({ x, y }) => ({ x, y })),
    def: g.handle(340),
    defReactor: g.handle(360),
  };
}

/// Solids up to R2010 hold their kernel text in lines, each character but the blank counted back from 159. Later
/// ones have binary data in a section of its own.
function acis(g: Groups): Pick<AcisFields, 'acis' | 'acisEmpty'> {
  let text = '';
  for (let i = 0; i < g.size; i++) {
    // Code 1 starts a new line and code 3 continues the current one; the line feed is put in only
    // when there is text before it.
    if (g.code(i) === 1) text += `${text && '\n'}${g.value(i)}`;
    else if (g.code(i) === 3) text += g.value(i);
  }
  // No text at all marks the solid as empty, so callers can tell it from one with data.
  if (!text) return { acisEmpty: true };
  // The pair "^ " must become a single caret before the decoding: "^" is 94, and 159 - 94 = 65
  // gives "A". The other way round, the blank would stay behind the "A". The range maps onto
  // itself, from 33 to 126 and back; line feeds are left alone.
  const data = text.replace(/\^ /g, '^').replace(/[!-~]/g, (character) => String.fromCharCode(159 - character.charCodeAt(0)));
  return { acis: sat(`${data}\n`) };
}

/**
 * Two digits make a byte: "0AFF" gives 10 and 255. An odd last digit is dropped, and a pair that
 * is not hex becomes 0, since a Uint8Array stores NaN as 0.
 */
export function bytes(digits: string): Uint8Array {
  const made = new Uint8Array(digits.length >> 1);
  for (let i = 0; i < made.length; i++) made[i] = Number.parseInt(digits.slice(i * 2, i * 2 + 2), 16);
  return made;
}

