/// Non-graphic objects: dictionaries, free data, groups, picture definitions, plot settings and layouts.

import { DataError, type BitReader } from '../bits/reader';
import { hex } from '../bits/text';
import { msg } from '../messages';
import type { Handle, Layout } from '../model';
import type { ObjectCommon, PlotSettings, XRecord, XRecordValue } from '../objects';
import type { Decoder, ObjectDecoders } from './decoder';
import { fits, handleText, handleTexts, list, type HandleReader, type ReadContext, type Rec } from './record';

/**
 * Reads the objects that hold settings, names and data instead of geometry. A decoder takes plain
 * values from `r` and handles from `h`, each in file order, with version tests where the layout of
 * the record changed. Two helpers are shared: `plotSettings` serves both the plot settings object
 * and the layout, and `dictionary` also reads the kind with a default entry. Free data is read
 * differently from the rest: each item's group code decides its type, and the stated size bounds
 * the whole.
 */
const MOST_ENTRIES = 10_000_000; // of a dictionary

export const objects = {
  DICTIONARY: dictionary,

  DICTIONARYWDFLT: (r, h, rec, ctx) => ({ ...dictionary(r, h, rec, ctx), defaultEntry: h.text() }),

  XRECORD(r, h, _rec, ctx) {
    const size = r.BL();
    const [start, last] = [r.pos, r.end];
    // Jumps over the data once to learn where it stops; `behind` is where reading resumes, however
    // far the items below get.
    r.skip(Math.max(0, size));
    const behind = r.pos;
    // The reader's end is moved to the end of the data, so a broken item cannot run on into the
    // cloning value.
    [r.pos, r.end] = [start, behind];
    const data: XRecord['data'] = [];
    let digits: string | null = null; // of all the data: long binary values come in thousands of small items
    try {
      while (r.left > 0) {
        const code = r.RS();
        if (valueKind(code) === 'binary') {
          const length = r.RC() * 2;
          // Positions count bits and a hex digit stands for four. A first item of 3 bytes has its
          // code and length in 24 bits, so its digits start at 6 and end before 12.
          const at = (r.pos - start) / 4;
          r.skip(length / 2);
          // Made at the first binary item and reused by the others, so data without binary items
          // never pays for it.
          digits ??= hex(r.buf, start, size);
          data.push([code, digits.slice(at, at + length)]);
        } else data.push([code, xrecordValue(r, code, ctx)]);
      }
    } catch (error) {
      if (!(error instanceof DataError)) throw error; // what was read until then stays
    }
    // Restores the reader even after an item failed, so `cloning` is read from its proper place.
    [r.pos, r.end] = [behind, last];
    const cloning = ctx.ver >= 15 ? r.BS() : 0;
    h.restHandles();
    return { data, cloning };
  },

  GROUP: (r, h) => {
    const group = { name: r.TV(), unnamed: r.BS() !== 0, selectable: r.BS() !== 0 };
    return { ...group, entities: handleTexts(h.hrefs(r.BL())) };
  },

  MLINESTYLE(r, h, _rec, { ver }) {
    const style = { name: r.TV(), description: r.TV(), flags: r.BS(), fillColor: r.CMC(), startAngle: r.BD(), endAngle: r.BD() };
    const elements = list(r, r.RC(), 4, () => {
      const element = { offset: r.BD(), color: r.CMC() };
      // From version 32 the linetype is a handle and no longer an index, so nothing is read from
      // `r` for it.
      return ver < 32 ? { ...element, linetypeIndex: r.BS() } : { ...element, ltype: h.text() };
    });
    return { ...style, elements };
  },

  IMAGEDEF: (r) => ({
    classVersion: r.BL(),
    size: r.RD2(),
    fileName: r.TV(),
    loaded: r.B() === 1,
    resUnits: r.RC(),
    pixelSize: r.RD2(),
  }),

  PDFDEFINITION: (r) => ({ file: r.TV(), page: r.TV() }),

  PLOTSETTINGS(r, h, _rec, ctx) {
    const plot = plotSettings(r, h, ctx);
    if (ctx.ver >= 21) h.next(); // the visual style of a shaded plot
    return { plot };
  },

  // A clip distance is stored only behind a flag that is not 0; otherwise the field is null and
  // nothing is consumed. The two transforms have no count: twelve numbers each.
  SPATIAL_FILTER: (r) => ({
    points: list(r, r.BS(), 128, () => r.RD2()),
    extrusion: r.BD3(),
    origin: r.BD3(),
    displayBoundary: r.BS() !== 0,
    frontClip: r.BS() ? r.BD() : null,
    backClip: r.BS() ? r.BD() : null,
    inverseBlockTransform: list(r, 12, 2, () => r.BD()),
    clipTransform: list(r, 12, 2, () => r.BD()),
  }),

  SORTENTSTABLE(r, h) {
    // These handles lie in the data itself, unlike the entities' handles, which come from `h`.
    const sortHandles = list(r, r.BL(), 8, () => handleText(r.H()));
    // The owner comes first, then one entity for each sort handle: `entities[i]` goes with
    // `sortHandles[i]`.
    return { ownerBlock: h.text(), entities: h.hrefs(sortHandles.length).map(handleText), sortHandles };
  },

  GEODATA(r, h) {
    const place = { classVersion: r.BL(), host: h.text(), coordType: r.BS(), designPoint: r.BD3(), referencePoint: r.BD3() };
    const units = { unitScaleH: r.BD(), unitsH: r.BL(), unitScaleV: r.BD(), unitsV: r.BL(), up: r.BD3(), north: r.RD2() };
    const scale = { scaleMethod: r.BL(), userScale: r.BD(), seaLevel: r.B() === 1, seaElevation: r.BD(), projRadius: r.BD() };
    const texts = { csDef: r.TV(), geoRss: r.TV(), obsFrom: r.TV(), obsTo: r.TV(), obsCoverage: r.TV() };
    // A pair of mesh points takes 256 bits: four plain doubles of 64.
    const meshPoints = list(r, r.BL(), 256, () => ({ source: r.RD2(), dest: r.RD2() }));
    const meshFaces = list(r, r.BL(), 6, (): [number, number, number] => [r.BL(), r.BL(), r.BL()]);
    return { ...place, ...units, ...scale, ...texts, meshPoints, meshFaces };
  },
} satisfies ObjectDecoders;

/**
 * Most values behind the name are read only to move on. None may be left out, since the number of
 * viewports stands at the very end.
 */
export const layout: Decoder<Omit<Layout, keyof ObjectCommon>> = (r, h, _rec, ctx) => {
  const plot = plotSettings(r, h, ctx);
  const named = { name: r.TV(), tabOrder: r.BL() };
  r.BS(); // flags
  r.BD3(); // origin, limits, insertion point and axes of its coordinate system
  r.RD2();
  r.RD2();
  for (let i = 0; i < 3; i++) r.BD3();
  r.BD();
  r.BS();
  r.BD3(); // extents
  r.BD3();
  if (ctx.ver >= 21) h.next(); // the visual style of a shaded plot
  // The handles have a fixed order: the plot view from version 18, the visual style from 21, then
  // this one. Were one of the earlier ones not taken, it would end up here as the block record.
  const blockRecord = h.text() ?? '';
  h.hrefs(3); // last active viewport, base and named coordinate system
  if (ctx.ver >= 18) h.hrefs(r.BL()); // viewports
  return { ...named, plot, blockRecord };
};

function plotSettings(r: BitReader, h: HandleReader, { ver }: ReadContext): PlotSettings {
  const plot: PlotSettings = {
    pageSetupName: r.TV(),
    printer: r.TV(),
    flags: r.BS(),
    margins: { left: r.BD(), bottom: r.BD(), right: r.BD(), top: r.BD() },
    paperWidth: r.BD(),
    paperHeight: r.BD(),
    paperSize: r.TV(),
    origin: r.BD2(),
    paperUnits: r.BS(),
    rotation: r.BS(),
    plotType: r.BS(),
    windowMin: r.BD2(),
    windowMax: r.BD2(),
  };
  // Before version 18 the plotted view is given by name at this point; later files have a handle
  // for it instead, taken further down.
  if (ver < 18) plot.viewName = r.T();
  Object.assign(plot, {
    realWorldUnits: r.BD(),
    drawingUnits: r.BD(),
    styleSheet: r.TV(),
    scaleType: r.BS(),
    scaleFactor: r.BD(),
    imageOrigin: r.BD2(),
  });
  if (ver >= 18) {
    Object.assign(plot, { shadePlotMode: r.BS(), shadePlotRes: r.BS(), shadePlotDpi: r.BS() });
    h.next(); // plot view
  }
  return plot;
}

/**
 * The names all lie in `r` and the objects' handles in `h`; the two are joined by position, so the
 * third name gets the third handle.
 */
function dictionary(r: BitReader, h: HandleReader, rec: Rec, { ver }: ReadContext) {
  const count = r.BL();
  // Checked before anything is allocated, because an array of this length is built below.
  if (count < 0 || count > MOST_ENTRIES) throw new DataError(msg('wjdwg.err.dictionary_size', { n: count }));
  // R14 has only one of the two, but both where there is a default entry
  const whole = ver >= 15 || rec.type === 'DICTIONARYWDFLT';
  const cloning = whole ? r.BS() : 0;
  // A plain R14 dictionary has this byte, and it must be consumed, but the result reports 0 for
  // it.
  const hardOwner = whole || ver === 14 ? r.RC() : 0;
  // Each entry needs a handle of at least 8 bits, so the count is held against the handle data
  // before the names are read.
  fits(h.bits, count, 8);
  const names = Array.from({ length: count }, () => r.TV());
  const entries: [string, Handle][] = names.map((name) => [name, handleText(h.next())]);
  // If a name occurs twice, the later handle wins. Names that are whole numbers, such as "12",
  // move to the front of the object's key order.
  return { entries: Object.fromEntries(entries), cloning, hardOwner: whole ? hardOwner : 0 };
}

/// One value of free data, by the kind of its group code.
export function xrecordValue(r: BitReader, code: number, { ver, decode }: ReadContext): XRecordValue {
  switch (valueKind(code)) {
    case 'text': {
      // From version 21 the length counts characters of two bytes; before that it counts bytes,
      // and a code page byte stands between it and the text.
      if (ver >= 21) return r.wide(r.RSu());
      const length = r.RSu();
      r.RC(); // code page: the drawing's own
      return decode(r.bytes(length));
    }
    case 'point':
      return r.RD3();
    case 'real':
      return r.RD();
    case 'int8':
    case 'boolean':
      return r.RC();
    case 'int16':
      return r.RS();
    case 'int32':
      return r.RLs();
    case 'int64':
      return r.RLL();
    case 'handle':
      return handleText(r.RLL());
    case 'binary':
      return hex(r.bytes(r.RC()));
    default:
      // A code without a kind also has no known length, so the items behind it cannot be reached.
      throw new DataError(msg('wjdwg.err.xrecord_code', { code }));
  }
}

type ValueKind = 'text' | 'point' | 'real' | 'int8' | 'int16' | 'int32' | 'int64' | 'boolean' | 'handle' | 'binary';

/// The kinds by the last group code of each range.
const KINDS: readonly (readonly [last: number, kind: ValueKind | null])[] = [
  [-1, null],
  [9, 'text'],
  [39, 'point'],
  [59, 'real'],
  [79, 'int16'],
  [89, null],
  [99, 'int32'],
  [102, 'text'],
  [104, null],
  [105, 'handle'],
  [109, null],
  [139, 'point'],
  [159, 'real'],
  [169, 'int64'],
  [179, 'int16'],
  [209, null],
  [239, 'point'],
  [269, null],
  [279, 'int16'],
  [289, 'int8'],
  [299, 'boolean'],
  [309, 'text'],
  [319, 'binary'],
  [369, 'handle'],
  [389, 'int16'],
  [399, 'handle'],
  [409, 'int16'],
  [419, 'text'],
  [429, 'int32'],
  [439, 'text'],
  [459, 'int32'],
  [469, 'real'],
  [479, 'text'],
  [481, 'handle'],
  [998, null],
  [1003, 'text'],
  [1004, 'binary'],
  [1005, 'handle'],
  [1009, 'text'],
  [1039, 'point'],
  [1059, 'real'],
  [1070, 'int16'],
  [1071, 'int32'],
];

/**
 * Takes the first range whose last code is not below the given one: 75 passes 9, 39 and 59 and
 * stops at 79, an `int16`. The table must therefore stay in rising order. Codes in a null range
 * and those above 1071 give null.
 */
export const valueKind = (code: number): ValueKind | null => KINDS.find(([last]) => code <= last)?.[1] ?? null;
