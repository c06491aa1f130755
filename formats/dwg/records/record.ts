/// What every object record shares: its frame, the stream of its texts, its handle references, its extended
/// data, and the fields common to all entities and all other objects. What a type adds is read by its
/// decoder, which finds the readers standing behind the common part.

import type { Decode } from '../bits/codepages';
import { colourFromRgbWord } from '../bits/colors';
import { BitReader, DataError } from '../bits/reader';
import { hex } from '../bits/text';
import type { Color } from '../colors';
import type { EntityCommon } from '../entities';
import { msg } from '../messages';
import type { ClassRecord, ExtendedData, Handle, Point3 } from '../model';
import type { CellContent, ObjectCommon } from '../objects';
import { FIRST_CLASS, TYPE_NAMES, isEntityType } from './types';

/// What one reading of a drawing knows.
export interface ReadContext {
  ver: number; // 12 R13, 14 R14, 15 R2000, 18 R2004, 21 R2007, 24 R2010, 27 R2013, 32 R2018
  maint: number;
  decode: Decode;
  notes: string[];
  classes: Map<number, ClassRecord>;
  names: Map<number, string>; // of table records, by handle
  colors: Map<number, Color>; // of colour books, by the handle of their object
  cellFields: { content: CellContent; handle: number }[]; // fields of table cells, to be filled in at the end
}

/// One record while it is read. Positions are bits in `buf`.
export interface Rec {
  buf: Uint8Array;
  typeNum: number;
  type: string; // of a class, its DXF name in capitals
  entity: boolean;
  handle: number;
  start: number; // the first bit of its type
  dataStart: number; // of what its type adds
  endbit: number; // of the data; the handle stream begins there
  hPos: number; // the first handle of its own, behind the common ones
  objEnd: number;
  graphics: { pos: number; size: number } | null; // proxy graphics, in bytes
  applications: string[]; // that have extended data in it
  ds: boolean; // part of its data lies in the data storage section
  mode: number; // where an entity stands: 0 as its owner says, 1 paper space, 2 model space
  next: number | null; // the entity after it, up to R2000; null when its handle is one higher
  /// What it owns (a block's entities, an insert's attributes, a polyline's vertices): from R2004 all of
  /// them, before the first and the last of a chain.
  owned: { list: number[] } | { first: number; last: number } | null;
}

export const handleText = (handle: number): Handle => handle.toString(16).toUpperCase();

/// Takes an object's references out of its handle stream, one after the other.
export class HandleReader {
  constructor(
    readonly bits: BitReader,
    private readonly own: number, // the object's handle, from which relative references count
    private readonly names: ReadonlyMap<number, string>,
  ) {}

  next(): number {
    return this.bits.H(this.own);
  }

  /// As handle text; undefined for the null handle.
  text(): Handle | undefined {
    const handle = this.next();
    return handle > 0 ? handleText(handle) : undefined;
  }

  /// The name of the table record it points at; its handle text when there is no such record, or when it has no
  /// name, like the styles of shape files.
  name(): string | undefined {
    const handle = this.next();
    return handle > 0 ? this.names.get(handle) || handleText(handle) : undefined;
  }

  hrefs(count: number): number[] {
    return Array.from({ length: fits(this.bits, count, 8) }, () => this.next());
  }

  /// All that are left; fewer than 8 bits are the filling of the last byte.
  restHandles(): number[] {
    const handles: number[] = [];
    while (this.bits.left >= 8) handles.push(this.next());
    return handles;
  }
}

export const handleTexts = (handles: readonly number[]): Handle[] => handles.filter((handle) => handle > 0).map(handleText);

/// A count out of the data, refused when the data left could not hold that many items of `least` bits.
export function fits(r: BitReader, count: number, least: number): number {
  if (count < 0 || count * least > r.left) throw new DataError(msg('wjdwg.err.count_large', { n: count }));
  return count;
}

/// `count` items, guarded by the bits that each takes at least.
export function list<T>(r: BitReader, count: number, least: number, item: (i: number) => T): T[] {
  fits(r, count, least);
  const items: T[] = [];
  for (let i = 0; i < count; i++) items.push(item(i));
  return items;
}

/// Where a record's texts lie: its first and last bit, or -1 when it has none. The sizes stand behind them,
/// the flag that there are any is the last bit of the data.
export function stringStreamStart(buf: Uint8Array, endbit: number, lowest = 0): { start: number; end: number } | -1 {
  let at = endbit - 1 - 16;
  if (at < lowest) return -1;
  const r = new BitReader(buf, { startBit: endbit - 1 });
  if (!r.B()) return -1;
  r.pos = at;
  let size = r.RSu();
  if (size & 0x8000) {
    at -= 16;
    if (at < lowest) return -1;
    r.pos = at;
    size = (size & 0x7fff) + r.RSu() * 0x8000;
  }
  return at - size < lowest ? -1 : { start: at - size, end: at };
}

/// The head of the record at a byte of the objects section: its type, and where its data and handles end.
export function openRecord(buf: Uint8Array, at: number, ctx: ReadContext): { r: BitReader; rec: Rec; end: number } {
  const r = new BitReader(buf, { version: ctx.ver, decode: ctx.decode, startBit: at * 8 });
  const size = r.MS();
  const handleBits = ctx.ver >= 24 ? r.UMC() : 0;
  const start = r.pos;
  const objEnd = start + size * 8;
  if (!size || objEnd + 16 > buf.length * 8) throw new DataError('record past the end');
  r.end = objEnd;
  const typeNum = ctx.ver >= 24 ? objectType(r) : r.BS();
  const ofClass = typeNum >= FIRST_CLASS ? ctx.classes.get(typeNum) : undefined;
  const rec: Rec = {
    buf,
    typeNum,
    type: ofClass ? classType(ofClass) : (TYPE_NAMES[typeNum] ?? ''),
    entity: ofClass?.entity ?? isEntityType(typeNum),
    handle: 0,
    start,
    dataStart: 0,
    endbit: ctx.ver >= 24 ? objEnd - handleBits : objEnd,
    hPos: 0,
    objEnd,
    graphics: null,
    applications: [],
    ds: false,
    mode: 0,
    next: null,
    owned: null,
  };
  if (ctx.ver >= 15 && ctx.ver < 24) rec.endbit = start + r.RL();
  if (!(rec.endbit >= r.pos && rec.endbit <= objEnd)) throw new DataError('record sizes disagree');
  rec.handle = r.H();
  return { r, rec, end: objEnd / 8 };
}

/// The type's name as the model has it.
function classType({ dxf }: ClassRecord): string {
  const name = dxf.toUpperCase();
  return name === 'ACDBDICTIONARYWDFLT' ? 'DICTIONARYWDFLT' : name;
}

/// From R2010: a bit pair says how the type is written.
function objectType(r: BitReader): number {
  const form = r.BB();
  if (form === 0) return r.RC();
  return form === 1 ? r.RC() + 0x1f0 : r.RSu();
}

/// The extended data behind the handle, by application.
function extendedData(r: BitReader, rec: Rec, ctx: ReadContext): ExtendedData | undefined {
  let data: ExtendedData | undefined;
  for (let size = r.BS() & 0xffff; size; size = r.BS() & 0xffff) {
    const application = r.H();
    const items = new BitReader(r.buf, { version: ctx.ver, decode: ctx.decode, startBit: r.pos, endBit: r.pos + size * 8 });
    r.skip(size);
    const name = ctx.names.get(application) ?? handleText(application);
    data ??= Object.create(null) as ExtendedData;
    (data[name] ??= []).push(...extendedItems(items, ctx));
  }
  if (!data) return undefined;
  rec.applications = Object.keys(data);
  return { ...data };
}

function extendedItems(r: BitReader, ctx: ReadContext): ExtendedData[string] {
  const items: ExtendedData[string] = [];
  try {
    while (r.left >= 8) {
      const code = 1000 + r.RC();
      items.push([code, extendedValue(r, code, ctx)]);
    }
  } catch (error) {
    if (!(error instanceof DataError)) throw error; // what was read until then stays
  }
  return items;
}

function extendedValue(r: BitReader, code: number, ctx: ReadContext): string | number | Point3 {
  switch (code) {
    case 1000:
    case 1001: {
      if (ctx.ver >= 21) return r.wide(r.RSu());
      const length = r.RC();
      r.RS(); // code page: the drawing's own
      return ctx.decode(r.bytes(length));
    }
    case 1002:
      return r.RC() ? '}' : '{';
    case 1003: {
      const layer = bigHandle(r);
      return ctx.names.get(layer) ?? handleText(layer);
    }
    case 1004:
      return hex(r.bytes(r.RC()));
    case 1005:
      return handleText(bigHandle(r));
    case 1040:
    case 1041:
    case 1042:
      return r.RD();
    case 1070:
      return r.RS();
    case 1071:
      return r.RLs();
    default:
      if (code >= 1010 && code <= 1015) return r.RD3();
      throw new DataError(`extended data of type ${code}`);
  }
}

/// Eight bytes, most significant first.
const bigHandle = (r: BitReader): number => r.bytes(8).reduce((value, byte) => value * 256 + byte, 0);

/// A record opened behind its common part. `r` reads its own data and stops where its texts begin.
export interface Opened<Common> {
  common: Common;
  r: BitReader;
  h: HandleReader;
}

export function objectCommon(r: BitReader, rec: Rec, ctx: ReadContext): Opened<ObjectCommon> {
  const common: ObjectCommon = { handle: handleText(rec.handle) };
  const xdata = extendedData(r, rec, ctx);
  if (ctx.ver < 15) rec.endbit = endOfOldData(r, rec);
  const reactors = r.BL();
  const noDictionary = ctx.ver >= 18 && r.B() === 1;
  rec.ds = ctx.ver >= 27 && r.B() === 1;

  const h = handlesOf(rec, ctx);
  const owner = h.text();
  if (owner) common.owner = owner;
  setReactors(common, h, reactors);
  const dictionary = noDictionary ? undefined : h.text();
  if (dictionary) common.extDict = dictionary;
  if (xdata) common.xdata = xdata;
  return { common, h, r: behindCommon(r, h, rec, ctx) };
}

/// The lineweights that an index names, in hundredths of a millimetre; then by layer, by block, default.
const LINEWEIGHTS = [0, 5, 9, 13, 15, 18, 20, 25, 30, 35, 40, 50, 53, 60, 70, 80, 90, 100, 106, 120, 140, 158, 200, 211];
export const lineweight = (index: number): number => (index === 29 ? -1 : index === 30 ? -2 : (LINEWEIGHTS[index] ?? -3));

export function entityCommon(r: BitReader, rec: Rec, ctx: ReadContext): Opened<EntityCommon> {
  const common: EntityCommon = { handle: handleText(rec.handle), layer: '0' };
  const xdata = extendedData(r, rec, ctx);
  if (r.B()) {
    const size = ctx.ver >= 24 ? r.BLL() : r.RL();
    rec.graphics = { pos: r.pos, size };
    r.skip(size);
  }
  if (ctx.ver < 15) rec.endbit = endOfOldData(r, rec);
  const h = handlesOf(rec, ctx);
  const bits = entityData(r, h, common, ctx);
  rec.ds = bits.stored;
  rec.mode = bits.mode;
  rec.next = bits.next;
  if (xdata) common.xdata = xdata;
  return { common, h, r: behindCommon(r, h, rec, ctx) };
}

/// The common entity data from the entity mode on, with its handles.
export function entityData(r: BitReader, h: HandleReader, common: Omit<EntityCommon, 'handle'>, ctx: ReadContext): CommonBits {
  const { ver } = ctx;
  const bits: CommonBits = {
    mode: r.BB(),
    reactors: r.BL(),
    noDictionary: ver >= 18 && r.B() === 1,
    stored: ver >= 27 && r.B() === 1,
    byLayerLinetype: ver < 15 && r.B() === 1,
    noLinks: ver >= 18 || r.B() === 1,
    next: null,
    colorBook: false,
    linetype: 0,
    material: 0,
    plotstyle: 0,
    visualStyles: 0,
  };
  entityColor(r, common, bits, ver);
  const ltscale = r.BD();
  if (ltscale !== 1) common.ltscale = ltscale;
  if (ver >= 15) bits.linetype = r.BB();
  if (ver >= 21) {
    bits.material = r.BB();
    const shadow = r.RC();
    if (shadow) common.shadow = shadow;
  }
  if (ver >= 15) bits.plotstyle = r.BB();
  if (ver >= 24) bits.visualStyles = r.B() + r.B() + r.B();
  if (r.BS() & 1) common.invisible = true;
  if (ver >= 15) {
    const weight = lineweight(r.RC());
    if (weight !== -1) common.lineweight = weight;
  }
  commonEntityHandles(h, common, bits, ctx);
  return bits;
}

/// What an entity's common data says about the handles that follow.
interface CommonBits {
  mode: number; // 0: the owner's handle follows
  reactors: number;
  noDictionary: boolean;
  stored: boolean; // part of its data lies in the data storage section
  byLayerLinetype: boolean; // R13 and R14
  noLinks: boolean; // up to R2000: the next entity is the one with the next handle
  next: number | null; // else its handle
  colorBook: boolean;
  linetype: number; // 0 by layer, 1 by block, 2 continuous, 3 a handle follows; likewise the next two
  material: number;
  plotstyle: number;
  visualStyles: number; // how many handles follow
}

/// The colour with what R2004 packs into it: a true colour, a colour book, a transparency.
function entityColor(r: BitReader, common: Omit<EntityCommon, 'handle'>, bits: CommonBits, ver: number): void {
  const word = r.BS();
  let color: Color = { index: word & 0x1ff };
  if (ver >= 18) {
    bits.colorBook = (word & 0x4000) !== 0; // the colour is an object then, whatever the next bit says
    if (word & 0x8000 && !bits.colorBook) {
      color = colourFromRgbWord(word, r.BL());
      if (color.rgb !== undefined && word & 0xff) color.index = word & 0xff;
    }
    if (word & 0x2000) common.transparency = r.BL() >>> 0;
  }
  if (color.rgb !== undefined || color.index !== 256) common.color = color;
}

export function commonEntityHandles(h: HandleReader, common: Omit<EntityCommon, 'handle'>, bits: CommonBits, ctx: ReadContext): void {
  const { ver } = ctx;
  if (bits.mode === 0) common.owner = h.text();
  setReactors(common, h, bits.reactors);
  const dictionary = bits.noDictionary ? undefined : h.text();
  if (dictionary) common.extDict = dictionary;
  const linetype = () => {
    const name = h.name();
    if (name && name.toLowerCase() !== 'bylayer') common.linetype = name;
  };
  if (ver < 15) {
    common.layer = h.name() ?? '0';
    if (!bits.byLayerLinetype) linetype();
  }
  if (!bits.noLinks) {
    h.next();
    bits.next = h.next();
  }
  if (ver < 15) return;
  if (bits.colorBook) {
    const object = h.next();
    common.colorBook = handleText(object);
    common.color = { ...common.color, ...ctx.colors.get(object) };
  }
  common.layer = h.name() ?? '0';
  if (bits.linetype === 3) linetype();
  else if (bits.linetype) common.linetype = bits.linetype === 1 ? 'ByBlock' : 'Continuous';
  if (bits.material === 3) common.material = h.text();
  if (bits.plotstyle === 3) common.plotstyle = h.text();
  h.hrefs(bits.visualStyles);
}

function setReactors(common: { reactors?: Handle[] }, h: HandleReader, count: number): void {
  const reactors = count ? handleTexts(h.hrefs(count)) : [];
  if (reactors.length) common.reactors = reactors;
}

/// R13 and R14 have the data's size in bits behind the extended data.
function endOfOldData(r: BitReader, rec: Rec): number {
  const end = rec.start + r.RL();
  if (end > rec.objEnd || end < r.pos) throw new DataError('record sizes disagree');
  return end;
}

const handlesOf = (rec: Rec, ctx: ReadContext) =>
  new HandleReader(new BitReader(rec.buf, { version: ctx.ver, startBit: rec.endbit, endBit: rec.objEnd }), rec.handle, ctx.names);

/// Notes where the type's own data and handles begin, and gives the texts their own reader.
function behindCommon(r: BitReader, h: HandleReader, rec: Rec, ctx: ReadContext): BitReader {
  rec.dataStart = r.pos;
  rec.hPos = h.bits.pos;
  r.end = rec.endbit;
  if (ctx.ver >= 21) {
    const strings = stringStreamStart(rec.buf, rec.endbit, r.pos);
    r.str = new BitReader(rec.buf, { version: ctx.ver, startBit: strings === -1 ? rec.endbit : strings.start, endBit: strings === -1 ? rec.endbit : strings.end });
    r.end = strings === -1 ? rec.endbit - 1 : strings.start;
  }
  return r;
}
