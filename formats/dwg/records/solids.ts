/// Solids and surfaces. Their geometry is the data of a modelling kernel, text (SAT) or binary (SAB), which is
/// kept as it is, with the wires that the file holds beside it.

import { base64 } from '../bits/text';
import { decodeLatin1 as latin1 } from '../bits/codepages';
import { DataError, sliceBits, type BitReader } from '../bits/reader';
import type { AcisData, AcisFields, Silhouette, SurfaceValue, Wire, Wireframe } from '../entities';
import { msg } from '../messages';
import type { ExtendedData } from '../model';
import type { EntityDecoders } from './decoder';
import { list, type HandleReader, type ReadContext, type Rec } from './record';

export const solids = {
  '3DSOLID': solid,
  REGION: solid,
  BODY: solid,
  SURFACE: decodeSurface,
  PLANESURFACE: decodeSurface,
  EXTRUDEDSURFACE: decodeSurface,
  LOFTEDSURFACE: decodeSurface,
  REVOLVEDSURFACE: decodeSurface,
  SWEPTSURFACE: decodeSurface,
  NURBSURFACE: decodeSurface,
} satisfies EntityDecoders;

function solid(r: BitReader, h: HandleReader, rec: Rec, ctx: ReadContext): AcisFields {
  const fields: AcisFields = {};
  if (!rec.ds) {
    const acis = acisBlock(r);
    if (acis) fields.acis = acis;
  }
  if (r.B()) {
    fields.wireframe = wireframe(r);
    fields.silhouettes = silhouettes(r, ctx);
    if (!r.B()) acisBlock(r); // a second copy
  }
  if (ctx.ver >= 21) r.BL();
  if (ctx.ver >= 27) {
    fields.hasRevisionGuid = r.B() === 1;
    fields.revisionGuid = guidText(r.BL(), r.BS(), r.BS(), r.bytes(8));
    r.BL();
  }
  if (ctx.ver >= 21 && rec.type === '3DSOLID') fields.history = h.text();
  return fields;
}

export function guidText(first: number, second: number, third: number, rest: Uint8Array): string {
  const hex = (value: number, digits: number) => (value >>> 0).toString(16).padStart(digits, '0').slice(-digits);
  const tail = Array.from(rest, (byte) => hex(byte, 2)).join('');
  return `{${hex(first, 8)}-${hex(second, 4)}-${hex(third, 4)}-${tail.slice(0, 4)}-${tail.slice(4)}}`.toUpperCase();
}

/// The kernel data inside the entity, or null when it has none.
function acisBlock(r: BitReader): AcisData | null {
  if (r.B()) return null;
  r.B();
  if (r.BS() !== 1) {
    const rest = sliceBits(r.buf, r.pos, r.end);
    const length = sabLength(rest);
    if (length < 0) throw new DataError('kernel data without its end mark');
    r.pos += length * 8;
    return sab(rest.subarray(0, length));
  }
  const blocks: string[] = [];
  for (let size = r.BL(); size; size = r.BL()) {
    if (size < 0) r.overrun(size);
    blocks.push(satDecrypt(r.bytes(size)));
  }
  return sat(blocks.join(''));
}

/// Text is stored with its printing characters mirrored; spaces stay and tabs become spaces.
export function satDecrypt(bytes: Uint8Array): string {
  return latin1(bytes.map((byte) => (byte >= 0x21 && byte <= 0x7e ? 0x9f - byte : byte === 9 ? 32 : byte)));
}

/// Kernel data as the model has it. Text begins with its version; binary has it behind "ACIS BinaryFile" or
/// the like, 15 characters.
export const sat = (data: string): AcisData => ({ format: 'sat', version: Number.parseInt(data, 10) || 0, data });

export function sab(data: Uint8Array): AcisData {
  const version = data.length >= 19 ? new DataView(data.buffer, data.byteOffset).getInt32(15, true) : 0;
  return { format: 'sab', version, data: base64(data) };
}

export const isSab = (data: Uint8Array): boolean => /^(ACIS|ASM) BinaryFile/.test(latin1(data.subarray(0, 16)));

/// Binary data has no size beside it, but closes with "End of ACIS data", or "ASM" since the kernel has that name.
const SAB_ENDS = ['\x04ACIS', '\x03ASM'].map((kernel) => Uint8Array.from(`\x0e\x03End\x0e\x02of\x0e${kernel}\x0d\x04data`, (character) => character.charCodeAt(0)));

function sabLength(data: Uint8Array): number {
  for (let at = data.indexOf(0x0e); at >= 0; at = data.indexOf(0x0e, at + 1)) {
    const end = SAB_ENDS.find((mark) => mark.every((byte, i) => data[at + i] === byte));
    if (end) return at + end.length;
  }
  return -1;
}

function wireframe(r: BitReader): Wireframe {
  const frame: Wireframe = { isolines: 0, isolinesPresent: false, wires: [] };
  if (r.B()) frame.point = r.BD3();
  frame.isolines = r.BL();
  frame.isolinesPresent = r.B() === 1;
  if (frame.isolinesPresent) frame.wires = wires(r);
  return frame;
}

function silhouettes(r: BitReader, { ver }: ReadContext): Silhouette[] {
  return list(r, r.BL(), 8, () => {
    const view = { viewportId: ver >= 24 ? r.BLL() : r.BL(), target: r.BD3(), direction: r.BD3(), up: r.BD3(), perspective: r.B() === 1 };
    const wiresPresent = r.B() === 1;
    return { ...view, wiresPresent, wires: wiresPresent ? wires(r) : [] };
  });
}

const wires = (r: BitReader): Wire[] => list(r, r.BL(), 17, () => wire(r));

export function wire(r: BitReader): Wire {
  const head = { type: r.RC(), selectionMarker: r.BL(), color: r.BS(), acisIndex: r.BL() };
  const count = r.BL();
  if (count < 0 || count * 6 > r.left) throw new DataError(msg('wjdwg.err.wire_large', { n: count }));
  const points = list(r, count, 6, () => r.BD3());
  if (!r.B()) return { ...head, points };
  const axes = { xAxis: r.BD3(), yAxis: r.BD3(), zAxis: r.BD3(), translation: r.BD3(), scale: r.BD() };
  return { ...head, points, transform: { ...axes, hasRotation: r.B() === 1, hasReflection: r.B() === 1, hasShear: r.B() === 1 } };
}

/// What a surface class adds behind the kernel data and the isolines. An "entity" begins with a mark; when it
/// is not 0, the data of the entity that the surface was made from follows, which is kept undecoded together
/// with all that stands behind it.
export type SurfaceField = readonly [name: string, type: 'BD' | 'BS' | 'BL' | 'B' | '3BD' | 'matrix' | 'entity'];

const SWEEP: readonly SurfaceField[] = [
  ['draftAngle', 'BD'],
  ['startDraftDistance', 'BD'],
  ['endDraftDistance', 'BD'],
  ['twistAngle', 'BD'],
  ['scaleFactor', 'BD'],
  ['alignAngle', 'BD'],
  ['solid', 'B'],
  ['alignment', 'BS'],
  ['miterOption', 'BS'],
  ['alignStart', 'B'],
  ['bank', 'B'],
  ['basePointSet', 'B'],
  ['twistRefVector', '3BD'],
  ['sweepTransformComputed', 'B'],
  ['pathTransformComputed', 'B'],
  ['sweepEntityTransform', 'matrix'],
  ['pathEntityTransform', 'matrix'],
];

export const SURFACE_FIELDS: Readonly<Record<string, readonly SurfaceField[]>> = {
  EXTRUDEDSURFACE: [['sweptEntity', 'entity'], ['sweepVector', '3BD'], ['sweptTransform', 'matrix'], ...SWEEP],
  SWEPTSURFACE: [['sweptEntity', 'entity'], ['pathEntity', 'entity'], ['sweptTransform', 'matrix'], ['pathTransform', 'matrix'], ...SWEEP],
  REVOLVEDSURFACE: [
    ['revolvedEntity', 'entity'],
    ['axisPoint', '3BD'],
    ['axisVector', '3BD'],
    ['revolveAngle', 'BD'],
    ['startAngle', 'BD'],
    ['revolvedTransform', 'matrix'],
    ['draftAngle', 'BD'],
    ['startDraftDistance', 'BD'],
    ['endDraftDistance', 'BD'],
    ['twistAngle', 'BD'],
    ['solid', 'B'],
    ['closeToAxis', 'B'],
  ],
  LOFTEDSURFACE: [
    ['loftTransform', 'matrix'],
    ['planeNormalType', 'BL'],
    ['startDraftAngle', 'BD'],
    ['endDraftAngle', 'BD'],
    ['startDraftMagnitude', 'BD'],
    ['endDraftMagnitude', 'BD'],
    ['arcLengthParameter', 'B'],
    ['noTwist', 'B'],
    ['alignDirection', 'B'],
    ['simple', 'B'],
    ['closed', 'B'],
    ['solid', 'B'],
    ['ruled', 'B'],
    ['virtualGuide', 'B'],
    ['crossSections', 'entity'],
  ],
};

function decodeSurface(r: BitReader, h: HandleReader, rec: Rec, ctx: ReadContext) {
  const kernel = solid(r, h, rec, ctx);
  const isolines = { uIsolines: r.BS(), vIsolines: r.BS() };
  const fields: Record<string, SurfaceValue> = {};
  for (const [name, type] of SURFACE_FIELDS[rec.type] ?? []) {
    if (type === 'entity') {
      const value = r.BL();
      if (!value) continue;
      const n = r.left;
      fields[name] = { value, raw: { ver: ctx.ver, n, data: base64(sliceBits(r.buf, r.pos, r.end)) } };
      r.pos = r.end;
      break;
    }
    fields[name] = type === 'matrix' ? list(r, 16, 2, () => r.BD()) : type === '3BD' ? r.BD3() : type === 'B' ? r.B() === 1 : r[type]();
  }
  return { ...kernel, ...isolines, fields };
}

/// The revision that older files keep in the extended data: a flag, and the parts of the GUID.
export function revisionFromXdata(xdata: ExtendedData | undefined): Pick<AcisFields, 'hasRevisionGuid' | 'revisionGuid'> {
  const values = xdata?.ACAD_OBJECT_CHANGE_GUID?.map(([, value]) => Number(value));
  if (values?.length !== 12) return {};
  const [flag, first, second, third, ...rest] = values;
  return { hasRevisionGuid: flag !== 0, revisionGuid: guidText(first, second, third, Uint8Array.from(rest)) };
}
