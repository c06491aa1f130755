/// The header section, with the drawing's settings, and the classes section.

import { CRC_SEED, crc16 } from '../bits/crc';
import { CLASSES_END, CLASSES_START, HEADER_END, HEADER_START } from '../file/sentinels';
import type { HeaderValue, Point2, Point3 } from '../model';
import { HEADER_VARIABLES } from '../header-variables';
import { BitWriter, ByteWriter, HARD_OWN, HARD_PTR } from '../bits/writer';
import { FORMAT_CODES, julian } from './sections';
import { variable } from './tables';

/// Settings that are not 0 in a new drawing.
const DEFAULTS: Readonly<Record<string, HeaderValue>> = {
  _1: 412148564080,
  _2: 1,
  _3: 1,
  _4: 1,
  _5: 'm',
  _21: 10,
  _22: 1,
  DIMASO: 1,
  DIMSHO: 1,
  REGENMODE: 1,
  FILLMODE: 1,
  PSLTSCALE: 1,
  USRTIMER: 1,
  WORLDVIEW: 1,
  TILEMODE: 1,
  VISRETAIN: 1,
  PROXYGRAPHICS: 1,
  TREEDEPTH: 3020,
  LUNITS: 2,
  LUPREC: 4,
  ATTMODE: 1,
  SPLINESEGS: 8,
  SURFU: 6,
  SURFV: 6,
  SURFTYPE: 6,
  SURFTAB1: 6,
  SURFTAB2: 6,
  SPLINETYPE: 6,
  SHADEDGE: 3,
  SHADEDIF: 70,
  MAXACTVP: 64,
  ISOLINES: 4,
  TEXTQLTY: 50,
  LTSCALE: 1,
  TEXTSIZE: 0.2,
  TRACEWID: 0.05,
  SKETCHINC: 0.1,
  FACETRES: 0.5,
  CMLSCALE: 1,
  CELTSCALE: 1,
  MENU: '.',
  TSTACKALIGN: 1,
  TSTACKSIZE: 70,
  SORTENTS: 127,
  HIDETEXT: 1,
  XCLIPFRAME: 2,
  DIMASSOC: 2,
  OBSCOLOR: 257,
  INTERSECTIONCOLOR: 257,
  STEPSPERSEC: 2,
  STEPSIZE: 6,
  LENSLENGTH: 50,
  SHOWHIST: 1,
  PSOLWIDTH: 0.25,
  PSOLHEIGHT: 4,
  LOFTANG1: Math.PI / 2,
  LOFTANG2: Math.PI / 2,
  LOFTPARAM: 7,
  LOFTNORMALS: 1,
  LIGHTGLYPHDISPLAY: 1,
  TILEMODELIGHTSYNCH: 1,
  DWFFRAME: 2,
  REALWORLDSCALE: 1,
  INTERFERECOLOR: { index: 1 },
  FLAGS: 0x2a1d, // by layer, no lineweights shown, long names, colour-dependent plot styles
  LIMMAX: { x: 12, y: 9 },
  PLIMMAX: { x: 12, y: 9 },
  PUCSXDIR: { x: 1, y: 0, z: 0 },
  PUCSYDIR: { x: 0, y: 1, z: 0 },
  UCSXDIR: { x: 1, y: 0, z: 0 },
  UCSYDIR: { x: 0, y: 1, z: 0 },
};

export interface HeaderOptions {
  vars: Readonly<Record<string, HeaderValue>>;
  seed: number; // the next free handle
  handle(name: string): number; // of a setting that names an object
}

/**
 * Walks HEADER_VARIABLES in its order, which is the order in the file, and writes those whose
 * range of versions includes `ver`. The caller supplies the handles, so `seed` must be read after
 * the last handle was given out.
 */
export function headerSection(ver: number, { vars, seed, handle }: HeaderOptions): Uint8Array {
  const w = new BitWriter(ver);
  const wide = ver >= 21;
  // Before R2007 this is the same writer, so handles stand among the other values; from R2007 they
  // are collected apart and `framed` puts them at the end.
  const hnd = wide ? new BitWriter(ver) : w;
  if (wide) {
    w.str = new BitWriter(ver);
    // Room for the size in bits, which `framed` fills in. It must be the first thing written, as
    // it is patched at bit 0.
    w.RL(0);
  }
  for (const { name, type, from, to } of HEADER_VARIABLES) {
    if (ver < from || ver > to || name === 'CPSNID') continue;
    // A 0 in `vars` is kept; the default steps in only for a value that is absent. CEPSNTYPE is 0
    // whatever the model has, in step with CPSNID being left out above.
    const value = name === 'CEPSNTYPE' ? 0 : (vars[name] ?? DEFAULTS[name]);
    if (type === 'H') hnd.H(/_CONTROL$|NAMED_OBJECTS|ACAD_GROUP|ACAD_MLINESTYLE/.test(name) ? HARD_OWN : HARD_PTR, handle(name));
    else if (type === 'HS') w.H(0, seed);
    else if (type === '3BD') w.BD3({ x: 0, y: 0, z: 0, ...(value as Point3 | undefined) });
    else if (type === '2RD') w.RD2({ x: 0, y: 0, ...(value as Point2 | undefined) });
    else if (type === 'TD' || type === 'TS') {
      const { day, ms } = julian(Number(value) || 0);
      w.BL(day);
      w.BL(ms);
    } else variable(w, name, type, value);
  }
  return framed(w, wide ? hnd : null, HEADER_START, HEADER_END);
}

export interface WrittenClass {
  num: number;
  proxy: number;
  app: string;
  cpp: string;
  dxf: string;
  entity: boolean;
  count: number;
}

export function encodeClasses(ver: number, classes: readonly WrittenClass[]): Uint8Array {
  const w = new BitWriter(ver);
  if (ver >= 21) {
    w.str = new BitWriter(ver);
    w.RL(0);
  }
  if (ver >= 18) {
    // The highest class number, not the count: classes 500 and 502 give 502, and an empty list
    // gives 499.
    w.BS(classes.reduce((highest, { num }) => Math.max(highest, num), 499));
    w.RC(0);
    w.RC(0);
    w.B(1);
  }
  for (const { num, proxy, app, cpp, dxf, entity, count } of classes) {
    w.BS(num);
    w.BS(proxy);
    w.TV(app);
    w.TV(cpp);
    w.TV(dxf);
    w.B(0);
    w.BS(entity ? 0x1f2 : 0x1f3);
    if (ver >= 18) for (const value of [count, FORMAT_CODES[ver], 0, 0, 0]) w.BL(value);
  }
  // Classes have no handles, but the empty writer is still needed: it makes `framed` add the texts
  // and patch the size.
  return framed(w, ver >= 21 ? new BitWriter(ver) : null, CLASSES_START, CLASSES_END);
}

/// Sentinels, size and checksum round the data; from R2007 the texts and then the handles stand behind it.
function framed(w: BitWriter, handles: BitWriter | null, start: Uint8Array, end: Uint8Array): Uint8Array {
  // A writer here, even an empty one, means the R2007 layout, and then `w.str` must be set and a
  // blank RL must stand at the start of `w`.
  if (handles) {
    const texts = w.str!;
    if (texts.bit) {
      w.append(texts);
      // The text size in bits stands behind the texts, with the high part first and bit 0x8000 of
      // the last word telling that there is one. 0x12345 bits give 2 and then 0xa345.
      if (texts.bit >= 0x8000) w.RS(Math.floor(texts.bit / 0x8000));
      w.RS(texts.bit >= 0x8000 ? (texts.bit % 0x8000) | 0x8000 : texts.bit);
      w.B(1);
    } else w.B(0);
    // Patched before the handles are appended, because the size ends where they begin.
    w.patchRL(0, w.bit);
    w.append(handles);
  }
  const data = w.bytes();
  const body = new ByteWriter(data.length + 8).RL(data.length);
  if (w.r2010) body.RL(0); // the high half of the size, as every later release has it
  const whole = body.raw(data).bytes();
  // The checksum covers the size and the data but not the sentinels. The 34 bytes are two
  // sentinels of 16 and the checksum of 2.
  return new ByteWriter(whole.length + 34).raw(start).raw(whole).RS(crc16(CRC_SEED, whole, 0, whole.length)).raw(end).bytes();
}
