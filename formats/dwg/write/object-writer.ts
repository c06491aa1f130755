/// One object record while it is written: its data, its texts from R2007 on, and its handle references, which are
/// put together at the end.

import { encode1252 } from '../bits/codepages';
import { CRC_SEED, crc16 } from '../bits/crc';
import { type Color, nearestAci } from '../colors';
import type { EntityCommon } from '../entities';
import type { ExtendedData, Handle, Point3 } from '../model';
import type { ObjectCommon } from '../objects';
import { fromBase64 } from '../bits/text';
import type { RawRecord } from '../model';
import { BitWriter, HARD_OWN, HARD_PTR, SOFT_PTR } from '../bits/writer';
import type { Written } from './written';

/// The groups of extended data that a DWG file has a form for.
const STORED = /^10(0[0-5]|1[0-5]|4[0-2]|7[01])$/;

export class ObjectWriter extends BitWriter {
  readonly hnd: BitWriter;
  private sizeAt = -1;

  constructor(
    ver: number,
    readonly to: Written,
  ) {
    super(ver);
    this.hnd = new BitWriter(ver);
    if (ver >= 21) this.str = new BitWriter(ver);
  }

  /// A reference to an object of the model; null when that is not written.
  ref(code: number, handle: Handle | undefined): void {
    this.hnd.H(code, this.to.of(handle));
  }

  /// Type, own handle and extended data, which every record begins with.
  begin(type: number, handle: number, xdata: ExtendedData | undefined): void {
    if (this.r2010) {
      const form = type < 256 ? 0 : type >= 0x1f0 && type < 0x2f0 ? 1 : 2;
      this.BB(form);
      if (form === 2) this.RS(type);
      else this.RC(form ? type - 0x1f0 : type);
    } else this.BS(type);
    if (!this.r2010) {
      this.sizeAt = this.bit;
      this.RL(0);
    }
    this.H(0, handle);
    for (const [application, items] of Object.entries(xdata ?? {})) this.extended(application, items);
    this.BS(0);
  }

  private extended(application: string, items: ExtendedData[string]): void {
    const app = this.to.addApp(application);
    if (!app) return;
    const w = new BitWriter(this.ver);
    for (const [code, value] of items) {
      if (!STORED.test(String(code))) continue; // a stray group of a DXF file
      w.RC(code - 1000);
      if (code <= 1001) {
        const text = String(value);
        if (this.r2007) {
          w.RS(text.length);
          for (let i = 0; i < text.length; i++) w.RS(text.charCodeAt(i));
        } else {
          const bytes = encode1252(text).subarray(0, 255);
          w.RC(bytes.length);
          w.RS(30); // Windows-1252
          w.raw(bytes);
        }
      } else if (code === 1002) w.RC(value === '}' ? 1 : 0);
      else if (code === 1003 || code === 1005) {
        const handle = code === 1003 ? this.to.layer(String(value)) : this.to.of(String(value));
        for (let unit = 2 ** 56; unit >= 1; unit /= 256) w.RC(Math.floor(handle / unit) % 256);
      } else if (code === 1004) {
        const digits = String(value);
        const count = Math.min(255, digits.length >> 1);
        w.RC(count);
        for (let i = 0; i < count; i++) w.RC(Number.parseInt(digits.slice(i * 2, i * 2 + 2), 16));
      } else if (code >= 1010 && code <= 1015) w.RD3(value as Point3);
      else if (code >= 1040 && code <= 1042) w.RD(Number(value));
      else if (code === 1070) w.RS(Number(value));
      else w.RL(Number(value));
    }
    const size = Math.ceil(w.bit / 8);
    if (!size || size > 0x7fff) return;
    this.BS(size);
    this.H(5, app);
    this.append(w);
  }

  objectCommon({ owner, reactors = [], extDict }: ObjectCommon, ownerHandle = this.to.of(owner)): void {
    const { to } = this;
    const links = reactors.map((reactor) => to.of(reactor)).filter(Boolean);
    const dictionary = to.of(extDict);
    this.BL(links.length);
    if (this.r2004) this.B(!dictionary);
    if (this.r2013) this.B(0);
    this.hnd.H(SOFT_PTR, ownerHandle);
    for (const link of links) this.hnd.H(SOFT_PTR, link);
    if (!this.r2004 || dictionary) this.hnd.H(HARD_OWN, dictionary);
  }

  entityCommon(entity: Omit<EntityCommon, 'handle'>, place: EntityPlace, raw?: RawRecord): void {
    const { to } = this;
    const graphics = raw?.gfx ? fromBase64(raw.gfx) : null;
    this.B(graphics);
    if (graphics) {
      if (this.r2010) this.BLL(graphics.length);
      else this.RL(graphics.length);
      this.raw(graphics);
    }
    this.entityData(entity, place, to);
  }

  /// The common data from the entity mode on, with its handles.
  entityData(entity: Omit<EntityCommon, 'handle'>, { mode, owner, links, stored = false }: EntityPlace, to = this.to): void {
    const { hnd } = this;
    const reactors = (entity.reactors ?? []).map((reactor) => to.of(reactor)).filter(Boolean);
    const dictionary = to.of(entity.extDict);
    this.BB(mode);
    this.BL(reactors.length);
    if (this.r2004) this.B(!dictionary);
    if (this.r2013) this.B(stored);
    if (!this.r2004) this.B(!links);
    this.ENC(this.r2004 ? entity.color : indexed(entity.color), entity.transparency);
    this.BD(entity.ltscale ?? 1);
    const linetype = to.linetype(entity.linetype);
    this.BB(linetype.flag);
    const [plotstyle, material] = [to.of(entity.plotstyle), to.of(entity.material)];
    if (this.r2007) {
      this.BB(material ? 3 : 0);
      this.RC(entity.shadow ?? 0);
    }
    this.BB(plotstyle ? 3 : 0);
    if (this.r2010) this.bits(0, 3);
    this.BS(entity.invisible ? 1 : 0);
    this.RC(lineweightIndex(entity.lineweight));

    if (mode === 0) hnd.H(SOFT_PTR, owner);
    for (const reactor of reactors) hnd.H(SOFT_PTR, reactor);
    if (!this.r2004 || dictionary) hnd.H(HARD_OWN, dictionary);
    if (!this.r2004 && links) for (const link of links) hnd.H(SOFT_PTR, link);
    hnd.H(HARD_PTR, to.layer(entity.layer));
    if (linetype.flag === 3) hnd.H(HARD_PTR, linetype.handle);
    if (this.r2007 && material) hnd.H(HARD_PTR, material);
    if (plotstyle) hnd.H(HARD_PTR, plotstyle);
  }

  /// The whole record: its size, data, texts, handles and checksum.
  finish(): Uint8Array {
    if (this.str) this.endStrings(this.str);
    return this.frameObject(this.bit);
  }

  /// The texts, their size and the mark that there are any stand at the end of the data.
  endStrings(texts: BitWriter): void {
    if (!texts.bit) {
      this.B(0);
      return;
    }
    this.append(texts);
    const size = texts.bit;
    if (size >= 0x8000) {
      this.RS(Math.floor(size / 0x8000));
      this.RS((size % 0x8000) | 0x8000);
    } else this.RS(size);
    this.B(1);
  }

  frameObject(end: number): Uint8Array {
    if (this.sizeAt >= 0) this.patchRL(this.sizeAt, end);
    this.append(this.hnd);
    const data = this.bytes();
    const head = new BitWriter(this.ver);
    head.MS(data.length);
    if (this.r2010) head.UMC(data.length * 8 - end);
    const start = head.bytes();
    const record = new Uint8Array(start.length + data.length + 2);
    record.set(start);
    record.set(data, start.length);
    const sum = crc16(CRC_SEED, record, 0, record.length - 2);
    record[record.length - 2] = sum & 255;
    record[record.length - 1] = sum >> 8;
    return record;
  }
}

/// Where an entity stands: in a space (1 paper, 2 model) or with an owner (0), and in R2000 between which others.
export interface EntityPlace {
  mode: number;
  owner: number;
  links?: readonly [previous: number, next: number];
  stored?: boolean; // its data lies in the data storage section
}

/// Before R2004 a colour is an index: a true colour takes the nearest.
export const indexed = (color: Color | undefined): Color | undefined => (color?.rgb === undefined || color.index !== undefined ? color : { index: nearestAci(color.rgb) });

const WEIGHTS = [0, 5, 9, 13, 15, 18, 20, 25, 30, 35, 40, 50, 53, 60, 70, 80, 90, 100, 106, 120, 140, 158, 200, 211];

/// The place of a lineweight in the fixed list; the nearest one for a weight that is not in it.
export function lineweightIndex(weight = -1): number {
  if (weight === -1) return 29;
  if (weight === -2) return 30;
  if (!(weight >= 0)) return 31;
  return WEIGHTS.reduce((best, each, i) => (Math.abs(each - weight) < Math.abs(WEIGHTS[best] - weight) ? i : best), 0);
}
