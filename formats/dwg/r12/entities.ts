/// The entities of R10 to R12. A record begins with its type, flags and size; the flags say which common
/// fields follow, and a word of options which fields of the type.

import type { AttributeFields, Attrib, Dimension, Entity, EntityCommon, InsertFields, MInsert, Polyline, PolylineVertex, TextFields } from '../entities';
import type { Block, ExtendedData, Handle, Point3 } from '../model';
import { mviewXdata } from '../mview';
import { handleText } from '../records/record';
import { Cursor, type Context } from './context';

/**
 * `at` is the byte where the record begins, and `size` counts from there, its own four leading
 * bytes included.
 */
export interface Frame {
  at: number;
  type: number;
  flags: number;
  size: number;
}

/**
 * A number that is not listed gives undefined, which readEntity answers with null; the record is
 * still walked over by its size.
 */
export const TYPES: Readonly<Record<number, string>> = {
  1: 'LINE', 2: 'POINT', 3: 'CIRCLE', 4: 'SHAPE', 7: 'TEXT', 8: 'ARC', 9: 'TRACE', 11: 'SOLID', 12: 'BLOCK', 13: 'ENDBLK', 14: 'INSERT',
  15: 'ATTDEF', 16: 'ATTRIB', 17: 'SEQEND', 19: 'POLYLINE', 20: 'VERTEX', 21: '3DLINE', 22: '3DFACE', 23: 'DIMENSION', 24: 'VIEWPORT',
};

/// The records of an area in file order, and where the walk ended.
export function walkEntities(context: Context, first: number, end: number): { frames: Frame[]; end: number } {
  const { bytes, view } = context;
  const frames: Frame[] = [];
  let at = first;
  while (at + 4 <= end) {
    const frame = { at, type: bytes[at], flags: bytes[at + 1], size: view.getUint16(at + 2, true) };
    // Four bytes of frame and two words for layer and options make 8, the least a record can have.
    // The test also keeps the walk moving, as a size of 0 would stay at the same place for ever.
    if (!frame.type || frame.size < 8 || at + frame.size > end) {
      context.anomaly('record frame at the end of an area');
      // The records before the bad one are kept, and `end` tells where it stands.
      return { frames, end: at };
    }
    frames.push(frame);
    at += frame.size;
  }
  // One to three bytes may remain, too few for another frame.
  if (at !== end) context.anomaly('area not walked to its end');
  return { frames, end: at };
}

/// A record opened behind its common fields.
export interface OpenedEntity {
  common: EntityCommon;
  /**
   * Stands at the first field of the type. It is shared and moves with each read, so an opened
   * record can be decoded only once.
   */
  cursor: Cursor;
  options: number;
  z: number; // the elevation, where the record has one
  flat: boolean; // it has one: points are stored without z
  thickness: number;
}

/**
 * Reads the common fields in the order they are stored, which is not the order of the flag bits:
 * the byte behind bit 64 and the extended data come before the linetype of bit 2. A field skipped
 * or read out of turn would shift all that follow.
 */
export function openEntity(context: Context, frame: Frame, owner: Handle): OpenedEntity {
  const { flags } = frame;
  // Ends with the record, so a short one yields zeros and does not run into the next.
  const cursor = new Cursor(context, frame.at + 4, frame.at + frame.size);
  const layer = context.layers[cursor.RS()] ?? '0';
  // RS is signed: a stored 0x8000 comes as -32768 and the mask makes it 32768 again.
  const options = cursor.RS() & 0xffff;
  const common: EntityCommon = { handle: '', owner, layer };
  if (flags & 1) {
    const index = cursor.RC();
    if (index !== 256) common.color = { index };
  }
  const more = flags & 64 ? cursor.RC() : 0;
  if (more & 2) common.xdata = extendedData(context, cursor);
  if (flags & 2) {
    const linetype = context.linetypes[cursor.RS()];
    // BYLAYER is left out, so an entity without a linetype takes that of its layer.
    if (linetype && linetype.toUpperCase() !== 'BYLAYER') common.linetype = linetype;
  }
  const z = flags & 4 ? cursor.RD() : 0;
  const thickness = flags & 8 ? cursor.RD() : 0;
  // The highest byte comes first: 0x01, 0x2F gives 1 * 256 + 47 = 303. Multiplying instead of
  // shifting keeps handles above 32 bits whole.
  if (flags & 32) common.handle = handleText(cursor.bytes(cursor.RC()).reduce((value, byte) => value * 256 + byte, 0));
  if (!common.handle) common.handle = context.newHandle();
  return { common, cursor, options, z, flat: (flags & 4) !== 0, thickness };
}

/**
 * Sorts the items into lists by application, as mviewXdata expects them.
 */
function extendedData(context: Context, cursor: Cursor): ExtendedData {
  const data = new Map<string, ExtendedData[string]>();
  // Both uses of `cursor.at` are evaluated before RS moves it, so the 2 added steps over the size
  // word itself.
  const items = new Cursor(context, cursor.at + 2, cursor.at + 2 + Math.max(0, cursor.RS()));
  // Set before the items are read, so the linetype is found even when the loop below stops early.
  cursor.at = items.end;
  // Not in the map yet: items that come before a first application name are dropped.
  let application: ExtendedData[string] = [];
  // A code that is not known ends the loop, since its length is not known either; what was read
  // until then is kept.
  while (items.left > 0) {
    const code = 1000 + items.RC();
    if (code === 1001) {
      const name = context.applications[items.RS()] ?? 'ACAD';
      // An application named twice goes on with its first list.
      application = data.get(name) ?? [];
      data.set(name, application);
    } else if (code === 1000) application.push([code, items.text(items.RC())]);
    else if (code === 1002) application.push([code, items.RC() ? '}' : '{']);
    else if (code === 1003) application.push([code, context.layers[items.RS()] ?? '0']);
    else if (code >= 1010 && code < 1020) application.push([code, items.RD3()]);
    else if (code >= 1040 && code < 1050) application.push([code, items.RD()]);
    else if (code === 1070) application.push([code, items.RS()]);
    else if (code === 1071) application.push([code, items.RL()]);
    else break;
  }
  return Object.fromEntries(data);
}

/// An entity of its own, or null for the kinds that others hold together or that are not drawn.
export function readEntity(context: Context, frame: Frame, opened: OpenedEntity, blocks: readonly Block[]): Entity | null {
  const { common, cursor, options, z, flat, thickness } = opened;
  const plane = () => ({ ...cursor.RD2(), z });
  // With an elevation in the record a point has two numbers, without one it has three.
  const space = () => (flat ? plane() : cursor.RD3());
  const extrusion = (bit: number): { extrusion?: Point3 } => (options & bit ? { extrusion: cursor.RD3() } : {});
  switch (TYPES[frame.type]) {
    case 'LINE':
    case '3DLINE':
      // Properties of an object literal are evaluated as written, so here and in the cases below
      // their order is the order of the reads and must not be changed.
      return { type: 'LINE', ...common, start: space(), end: space(), thickness, ...extrusion(1) };
    case 'POINT':
      return { type: 'POINT', ...common, position: space(), thickness, ...extrusion(1) };
    case 'CIRCLE':
      return { type: 'CIRCLE', ...common, center: plane(), radius: cursor.RD(), thickness, ...extrusion(1) };
    case 'ARC':
      return { type: 'ARC', ...common, center: plane(), radius: cursor.RD(), startAngle: cursor.RD(), endAngle: cursor.RD(), thickness, ...extrusion(1) };
    case 'SOLID':
    case 'TRACE':
      return {
        type: frame.type === 11 ? 'SOLID' : 'TRACE',
        ...common,
        points: [plane(), plane(), plane(), plane()],
        elevation: z,
        thickness,
        ...extrusion(1),
      };
    case '3DFACE':
      return { type: '3DFACE', ...common, points: [space(), space(), space(), space()], invisibleEdges: options & 1 ? cursor.RS() : 0 };
    case 'TEXT':
      return { type: 'TEXT', ...common, ...textFields(context, opened, () => ({})) };
    case 'ATTDEF': {
      let prompt = '';
      // The prompt stands between the text and the tag, so it is read by a callback from inside
      // attributeFields.
      const fields = attributeFields(context, opened, () => (prompt = cursor.text()));
      return { type: 'ATTDEF', ...common, ...fields, prompt };
    }
    case 'DIMENSION':
      return { ...common, ...decodeDim(context, cursor, options, blocks) } as Dimension;
    case 'VIEWPORT': {
      const port = { center: cursor.RD3(), width: cursor.RD(), height: cursor.RD(), status: cursor.RS() };
      // The view comes from the extended data that openEntity has already read; without it the
      // viewport has only its place, size and status.
      return { type: 'VIEWPORT', ...common, ...port, ...mviewXdata(common.xdata?.ACAD) };
    }
    default:
      // Vertices, polylines, inserts and attributes end here too; they have their own functions
      // below, because they need other records or belong to them.
      return null;
  }
}

export function attribute(context: Context, opened: OpenedEntity): Attrib {
  return { type: 'ATTRIB', ...opened.common, ...attributeFields(context, opened, () => undefined) };
}

function attributeFields(context: Context, opened: OpenedEntity, prompt: () => unknown): AttributeFields {
  const { cursor, options } = opened;
  const own = { tag: '', flags: 0, fieldLength: 0 };
  // Bit 1 tells of the field length, so the bits of TEXT lie one higher: options 3 means a field
  // length and, after the shift, bit 1 for a rotation. The copy still shares the cursor.
  const text = textFields(context, { ...opened, options: options >> 1 }, () => {
    prompt();
    own.tag = cursor.text();
    own.flags = cursor.RC();
    // Tests the options as stored, not the shifted ones.
    if (options & 1) own.fieldLength = cursor.RS();
  });
  return { ...text, ...own };
}

/// What TEXT, ATTRIB and ATTDEF share; what the last two add stands behind the text itself.
function textFields(context: Context, { cursor, options, z, thickness }: OpenedEntity, between: () => unknown): TextFields {
  const insert = { ...cursor.RD2(), z };
  const height = cursor.RD();
  const value = cursor.text();
  between();
  // Reads only when the bit is set, so a default costs no bytes. The fields below are listed in
  // stored order; without an alignment point the insertion point is copied.
  const optional = <T>(bit: number, read: () => T, otherwise: T): T => (options & bit ? read() : otherwise);
  const fields = {
    rotation: optional(1, () => cursor.RD(), 0),
    widthFactor: optional(2, () => cursor.RD(), 1),
    oblique: optional(4, () => cursor.RD(), 0),
    style: context.styles[optional(8, () => cursor.RC(), 0)],
    generation: optional(16, () => cursor.RC(), 0),
    hAlign: optional(32, () => cursor.RC(), 0),
    align: optional(64, () => ({ ...cursor.RD2(), z }), { ...insert }),
    extrusion: optional(128, () => cursor.RD3(), { x: 0, y: 0, z: 1 }),
    vAlign: optional(256, () => cursor.RC(), 0),
  };
  return { insert, height, value, elevation: z, thickness, ...fields };
}

const DIMENSIONS = ['LINEAR', 'ALIGNED', 'ANG2LN', 'DIAMETER', 'RADIUS', 'ANG3PT', 'ORDINATE'] as const;

export function decodeDim(context: Context, cursor: Cursor, mode: number, blocks: readonly Block[]): Omit<Dimension, keyof EntityCommon> {
  // The mask allows for places above 32767. A place outside the list leaves block and record
  // undefined.
  const block = blocks[cursor.RS() & 0xffff];
  const defPoint = cursor.RD3();
  const textMid = { ...cursor.RD2(), z: 0 };
  // Read only where the version has it; in R10 these 16 bytes would be taken from the fields
  // behind.
  const insert = context.v9 ? { ...cursor.RD2(), z: 0 } : undefined;
  const kind = mode & 0x02 ? cursor.RC() : 0;
  const text = mode & 0x04 ? cursor.text() : '';
  // Three bits reach 7, but the list ends at 6, so 7 is taken as ORDINATE.
  const dimType = Math.min(kind & 7, DIMENSIONS.length - 1);
  const dimension: Omit<Dimension, keyof EntityCommon> = {
    type: `DIMENSION_${DIMENSIONS[dimType]}`,
    dimType,
    flags1: kind & 0x80 ? 0 : 1,
    block: block?.name,
    blockRecord: block?.record,
    text,
    defPoint,
    textMid,
    insert,
    elevation: 0,
  };
  // From here on each bit announces one field, and the fields stand in the order of the bits.
  if (mode & 0x08) dimension.xline1 = cursor.RD3();
  if (mode & 0x10) dimension.xline2 = cursor.RD3();
  if (mode & 0x20) dimension.center = cursor.RD3();
  if (mode & 0x40) dimension.arcPoint = { ...cursor.RD2(), z: 0 };
  if (mode & 0x80) dimension.leaderLen = cursor.RD();
  if (mode & 0x100) dimension.angle = cursor.RD();
  if (mode & 0x200) dimension.obliqueAngle = cursor.RD();
  if (mode & 0x400) dimension.textRotation = cursor.RD();
  // Bits from 0x800 on are only reported, in hex: a mode of 0x1004 gives 1000. The dimension is
  // still returned.
  if (mode > 0x7ff) context.anomaly(`dimension mode bits ${(mode & ~0x7ff).toString(16)}`);
  return dimension;
}

/// What a VERTEX record holds: a place, or the corners of a polyface mesh's face.
export interface Vertex extends Partial<PolylineVertex> {
  faces?: number[];
}

const NO_POINT = 0x4000;

export function vertex({ cursor, options, z, flat, common }: OpenedEntity): Vertex {
  const record: Vertex = { handle: common.handle };
  // Without a point x and y stay undefined, and that is how polyline knows to leave the vertex
  // out.
  if (!(options & NO_POINT)) Object.assign(record, cursor.RD2());
  // Set only if the record has it, so that polyline can put its own elevation in its place.
  if (flat) record.z = z;
  if (options & 1) record.startWidth = cursor.RD();
  if (options & 2) record.endWidth = cursor.RD();
  if (options & 4) record.bulge = cursor.RD();
  if (options & 8) record.flags = cursor.RC();
  if (options & 16) record.tangent = cursor.RD();
  // One signed word for each bit set, closed up without gaps: a triangle gives three items.
  const faces = [32, 64, 128, 256].filter((bit) => options & bit).map(() => cursor.RS());
  if (faces.length) record.faces = faces;
  return record;
}

export function polyline({ common, cursor, options, z, thickness }: OpenedEntity, vertices: readonly Vertex[]): Polyline {
  const flags = options & 1 ? cursor.RC() : 0;
  const startWidth = options & 2 ? cursor.RD() : 0;
  const endWidth = options & 4 ? cursor.RD() : 0;
  const extrusion = options & 8 ? cursor.RD3() : undefined;
  const [m, n, mDensity, nDensity] = [16, 32, 64, 128].map((bit) => (options & bit ? cursor.RS() : 0));
  const curveType = options & 256 ? cursor.RS() : 0;
  // None of the bits for 3D, mesh or polyface is set. Only then does a vertex without z take the
  // polyline's elevation: with 5 there it gets 5, in a mesh 0.
  const isFlat = !(flags & (8 | 16 | 64));
  const shared = {
    ...common,
    flags,
    closed: (flags & 1) !== 0,
    curveType,
    vertices: vertices
      .filter((point) => point.x !== undefined && !point.faces)
      .map(({ x = 0, y = 0, z: own, handle, flags = 0, startWidth = 0, endWidth = 0, bulge = 0, tangent = 0 }) => ({
        handle,
        x,
        y,
        z: own ?? (isFlat ? z : 0),
        flags,
        startWidth,
        endWidth,
        bulge,
        tangent,
      })),
  };
  // Tested before the mesh and 3D bits, so a polyline with several of them set counts as a
  // polyface.
  if (flags & 64) {
    // Faces come from the vertices that the filter above leaves out. Three corners 1, 2, 3 become
    // 1, 2, 3, 0.
    const faces = vertices.flatMap(({ faces }) => (faces ? [[0, 1, 2, 3].map((i) => faces[i] ?? 0) as [number, number, number, number]] : []));
    return { type: 'POLYLINE_PFACE', ...shared, numVertices: m, numFaces: n, faces };
  }
  if (flags & 16) return { type: 'POLYLINE_MESH', ...shared, m, n, mDensity, nDensity };
  if (flags & 8) return { type: 'POLYLINE_3D', ...shared };
  return { type: 'POLYLINE_2D', ...shared, elevation: z, startWidth, endWidth, thickness, extrusion };
}

export function insertFields({ common, cursor, options, z }: OpenedEntity, attribs: Attrib[], blocks: readonly Block[]): Entity {
  const block = blocks[cursor.RS() & 0xffff];
  const place = { ...cursor.RD2(), z };
  const optional = (bit: number, otherwise: number) => (options & bit ? cursor.RD() : otherwise);
  // Rotation is stored between the y and the z scale. A missing scale is 1, a missing rotation 0.
  const [x, y, rotation, depth] = [optional(1, 1), optional(2, 1), optional(4, 0), optional(8, 1)];
  const [cols, rows] = [options & 16 ? cursor.RS() : 0, options & 32 ? cursor.RS() : 0];
  const [colSpacing, rowSpacing] = [optional(64, 0), optional(128, 0)];
  const fields: InsertFields = {
    block: block?.name ?? '',
    blockRecord: block?.record ?? '',
    insert: place,
    scale: { x, y, z: depth },
    rotation,
    attribs,
  };
  if (options & 256) fields.extrusion = cursor.RD3();
  // Counts of 0 in both directions mean a single insert; if one is set, the other becomes 1, so 3
  // columns and 0 rows make a grid of 3 by 1.
  if (!cols && !rows) return { type: 'INSERT', ...common, ...fields };
  const grid: MInsert = { type: 'MINSERT', ...common, ...fields, cols: cols || 1, rows: rows || 1, colSpacing, rowSpacing };
  return grid;
}
