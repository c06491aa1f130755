/// The symbol tables: layers, linetypes, text styles, dimension styles, views, coordinate systems, window
/// panes, applications and block records, with the control objects that list them.

import type { BitReader } from '../bits/reader';
import { readVariable } from '../header-types';
import type { BlockRecord, DimStyle, Layer, Linetype, LinetypeElement, TableRecord, TextStyle, Ucs, View, Vport } from '../model';
import type { ObjectCommon } from '../objects';
import type { Decoder } from './decoder';
import { DIMENSION_VARIABLES, OLD_DIMENSION_VARIABLES } from './dimension-variables';
import { handleText, lineweight, list, type HandleReader, type ReadContext, type Rec } from './record';

/**
 * What a decoder here returns: the model's type without the ObjectCommon fields, which these
 * decoders leave out.
 */
type Own<T> = Omit<T, keyof ObjectCommon>;

/// What the header of every entry holds. Its flags are those of DXF group 70.
function tableEntry(r: BitReader, h: HandleReader, { ver }: ReadContext): Own<TableRecord> {
  // The reader moves on with every call, so the order of the reads is the order of the record. The
  // same goes for the object literals below: their properties are evaluated from top to bottom and
  // must not be sorted.
  const name = r.TV();
  const referenced = r.B();
  if (ver < 21) r.BS(); // place of the linked drawing it comes from
  const dependent = r.B();
  h.next(); // block record of that drawing
  // Both bits set give 64 + 16 = 80. The decoders below add bits of their own to this.
  return { name, flags: referenced * 64 + dependent * 16 };
}

/**
 * `satisfies` checks each decoder yet keeps its exact return type, which BLOCK_HEADER takes up
 * again for its own record.
 */
export const tables = {
  LAYER(r, h, _rec, ctx): Own<Layer> {
    const entry = tableEntry(r, h, ctx);
    const old = ctx.ver < 15;
    // The four single bits go where the later short has them, so the tests below serve both forms:
    // 1, 0, 0, 1 becomes 9, frozen and locked.
    const values = old ? r.B() | (r.B() << 1) | (r.B() << 2) | (r.B() << 3) : r.BS();
    const color = r.CMC();
    const plotstyle = old ? undefined : h.text();
    const material = ctx.ver >= 21 ? h.text() : undefined;
    // The handles come in a fixed order too. Leaving out the plot style or material before this
    // one would make the linetype take their place.
    const linetype = h.next();
    if (ctx.ver >= 27) h.next(); // always null
    // The lock bit 8 moves down to 4, so values of 9 give flags 5. Plotting is bit 16 and the
    // lineweight index the five bits from 32 on: 944 = 29 * 32 + 16 plots with index 29. Old
    // layers have neither, so they plot and get -3.
    return {
      ...entry,
      flags: entry.flags | (values & 1) | ((values & 8) >> 1),
      color: color.index !== undefined && color.index < 0 ? { ...color, index: -color.index } : color,
      frozen: (values & 1) !== 0,
      off: (values & 2) !== 0,
      frozenInNewViewports: (values & 4) !== 0,
      locked: (values & 8) !== 0,
      plot: old || (values & 16) !== 0,
      lineweight: old ? -3 : lineweight((values >> 5) & 31),
      linetype: linetype ? handleText(linetype) : undefined,
      linetypeName: ctx.names.get(linetype),
      plotstyle,
      material,
    };
  },

  LTYPE(r, h, _rec, ctx): Own<Linetype> {
    const entry = tableEntry(r, h, ctx);
    const [description, patternLength, alignment] = [r.TV(), r.BD(), r.RC()];
    // The count is read before the first element. The mask keeps the shape number within 0 to
    // 65535, as it may be a place in the text area.
    const elements = list(r, r.RC(), 136, (): LinetypeElement => ({
      length: r.BD(),
      shape: r.BS() & 0xffff,
      offset: r.RD2(),
      scale: r.BD(),
      rotation: r.BD(),
      flags: r.BS(),
    }));
    const hasTexts = elements.some((element) => element.flags & 2);
    // Before 21 the area is there even when no element has text; later it is there only when some
    // element's flags have bit 2.
    const area = ctx.ver < 21 ? r.bytes(256) : hasTexts ? r.bytes(512) : new Uint8Array();
    // One handle is taken for each element, with text or without, or the later elements would get
    // the wrong styles.
    for (const element of elements) {
      if (element.flags & 2) element.text = textInArea(area, element.shape, ctx);
      const style = h.text();
      if (style) element.style = style;
    }
    return { ...entry, description, patternLength, alignment, elements };
  },

  STYLE(r, h, _rec, ctx): Own<TextStyle> {
    const entry = tableEntry(r, h, ctx);
    const [shapeFile, vertical] = [r.B(), r.B()];
    // A vertical style adds 4 and a shape file 1, so a referenced entry with both has 64 + 4 + 1 =
    // 69.
    return {
      ...entry,
      flags: entry.flags | shapeFile | (vertical << 2),
      shapeFile: shapeFile === 1,
      height: r.BD(),
      widthFactor: r.BD(),
      oblique: r.BD(),
      generation: r.RC(),
      lastHeight: r.BD(),
      font: r.TV(),
      bigFont: r.TV(),
    };
  },

  DIMSTYLE(r, h, _rec, ctx): Own<DimStyle> {
    const entry = tableEntry(r, h, ctx);
    const vars: DimStyle['vars'] = {};
    // The version is tested before the read: a variable that is too new takes nothing from the
    // record. The order of the lists is therefore the order of the file.
    for (const { name, type, since } of ctx.ver < 15 ? OLD_DIMENSION_VARIABLES : DIMENSION_VARIABLES) if (ctx.ver >= since) vars[name] = readVariable(r, type);
    r.B();
    const references = ['DIMTXSTY'];
    if (ctx.ver >= 15) references.push('DIMLDRBLK', 'DIMBLK', 'DIMBLK1', 'DIMBLK2');
    if (ctx.ver >= 21) references.push('DIMLTYPE', 'DIMLTEX1', 'DIMLTEX2');
    // One handle for each name, in the order pushed: one before 15, five up to 20, eight from 21.
    // A handle without a name gives an empty string, so the key is still set.
    for (const name of references) vars[name] = h.name() ?? '';
    return { ...entry, vars };
  },

  VIEW(r, h, _rec, ctx): Own<View> {
    const { ver } = ctx;
    const entry = tableEntry(r, h, ctx);
    const frame = { height: r.BD(), width: r.BD(), center: r.RD2(), target: r.BD3(), direction: r.BD3(), twist: r.BD() };
    const lens = { lensLength: r.BD(), frontClip: r.BD(), backClip: r.BD(), viewMode: r.bits(4) };
    const renderMode = ver >= 15 ? r.RC() : undefined;
    const light = ver >= 21 ? lighting(r) : {};
    // The spreads only copy what has been read already; the paper space bit is the one read left,
    // and it has to follow the lighting.
    const view: Own<View> = { ...entry, ...frame, ...lens, renderMode, ...light, paperSpace: r.B() === 1 };
    if (ver >= 21) h.hrefs(3); // background, visual style, sun
    if (ver >= 15) {
      view.associatedUcs = r.B() === 1;
      // Without the bit, neither the five values nor the two handles are there, and nothing may be
      // taken from either reader.
      if (view.associatedUcs) {
        Object.assign(view, { ucsOrigin: r.BD3(), ucsXAxis: r.BD3(), ucsYAxis: r.BD3(), ucsElevation: r.BD(), ucsOrthoType: r.BS() });
        h.hrefs(2);
      }
    }
    if (ver >= 21) {
      view.cameraPlottable = r.B() === 1;
      h.next(); // live section
    }
    return view;
  },

  UCS(r, h, _rec, ctx): Own<Ucs> {
    const entry = tableEntry(r, h, ctx);
    const ucs: Own<Ucs> = { ...entry, origin: r.BD3(), xAxis: r.BD3(), yAxis: r.BD3() };
    if (ctx.ver < 15) return ucs;
    ucs.elevation = r.BD();
    r.BS(); // orthographic view type, and type
    r.BS();
    h.hrefs(2);
    return ucs;
  },

  VPORT(r, h, _rec, ctx): Own<Vport> {
    const { ver } = ctx;
    const entry = tableEntry(r, h, ctx);
    const [viewHeight, width] = [r.BD(), r.BD()];
    const view = { center: r.RD2(), target: r.BD3(), direction: r.BD3(), twist: r.BD(), lens: r.BD() };
    // Much of what follows is read only to reach the values behind it. Dropping one such read
    // would shift the corners, grid and snap.
    r.BD(); // clips
    r.BD();
    const viewMode = r.bits(4);
    if (ver >= 15) r.RC();
    if (ver >= 21) lighting(r);
    const corners = { lowerLeft: r.RD2(), upperRight: r.RD2() };
    r.B(); // coordinate system follows the view
    r.BS(); // circle zoom
    r.bits(4); // fast zoom, coordinate system icon, grid on
    const grid = r.RD2();
    r.bits(2); // snap on, snap style
    r.BS();
    r.BD();
    r.RD2();
    const snap = r.RD2();
    // Unlike in VIEW, no bit announces the coordinate system: its values are read whenever the
    // version has them.
    if (ver >= 15) {
      r.bits(2);
      for (let i = 0; i < 3; i++) r.BD3(); // its coordinate system
      r.BD();
      r.BS();
    }
    if (ver >= 21) {
      r.BS(); // grid flags and major lines
      r.BS();
      h.hrefs(3); // background, visual style, sun
    }
    if (ver >= 15) h.hrefs(2);
    // Only the width is stored, so the aspect is worked out: 16 wide and 10 high give 1.6. A
    // height of zero gives 1 instead of a division by zero.
    return { ...entry, viewHeight, aspect: viewHeight ? width / viewHeight : 1, ...view, viewMode, ...corners, grid, snap };
  },

  APPID(r, h, _rec, ctx): Own<TableRecord> {
    const entry = tableEntry(r, h, ctx);
    r.RC();
    return entry;
  },

  BLOCK_HEADER(r, h, rec, ctx): Own<BlockRecord> & { block?: string; endBlock?: string } {
    const { ver } = ctx;
    const entry = tableEntry(r, h, ctx);
    const [anonymous, hasAttribs, isXref, isOverlaid] = [r.B(), r.B(), r.B(), r.B()];
    const linked = isXref || isOverlaid;
    const loaded = ver >= 15 ? r.B() === 1 : true;
    // A linked block has no count here. Reading one anyway would eat the start of the base point,
    // which comes next.
    const owned = ver >= 18 && !linked ? r.BL() : 0;
    const record: ReturnType<typeof tables.BLOCK_HEADER> = {
      ...entry,
      flags: entry.flags | anonymous | (hasAttribs << 1) | (isXref << 2) | (isOverlaid << 3),
      anonymous: anonymous === 1,
      hasAttribs: hasAttribs === 1,
      isXref: isXref === 1,
      isOverlaid: isOverlaid === 1,
      loaded,
      base: r.BD3(),
      xrefPath: r.TV(),
    };
    let inserts = 0;
    if (ver >= 15) {
      // The inserts are counted by nonzero bytes up to a zero: 1, 1, 0 means two, and as many
      // handles are passed over further down.
      while (r.RC()) inserts++;
      record.description = r.TV();
      const size = r.BL();
      if (size > 0) record.preview = r.bytes(size).slice();
    }
    if (ver >= 21) {
      record.insertUnits = r.BS();
      record.explodable = r.B() === 1;
      record.scalable = r.RC() === 1;
    }
    record.block = h.text();
    // What the block owns goes to `rec`, not into the returned record. From 18 it is a list, empty
    // for a linked block; before that it is the first and last entity, and a linked block has no
    // such handles at all.
    if (ver >= 18) rec.owned = { list: h.hrefs(owned) };
    else if (!linked) rec.owned = { first: h.next(), last: h.next() };
    record.endBlock = h.text();
    if (ver >= 15) {
      h.hrefs(inserts);
      record.layout = h.text();
    }
    return record;
  },
} satisfies Record<string, Decoder<Own<TableRecord>>>;

/// What the control object of a table lists, and behind it some more: the spaces' block records, the two
/// special linetypes.
export function control(r: BitReader, h: HandleReader, rec: Rec, { ver }: ReadContext): number[] {
  // This number is not used; the result is as long as what restHandles finds.
  r.BL();
  if (rec.type === 'DIMSTYLE_CONTROL' && ver >= 15) r.RC();
  return h.restHandles();
}

/**
 * VIEW keeps these values, while VPORT calls this only to get past them.
 */
function lighting(r: BitReader) {
  return { useDefaultLights: r.B() === 1, defaultLightingType: r.RC(), brightness: r.BD(), contrast: r.BD(), ambientColor: r.CMC() };
}

/// A text element's text: up to its first zero, from the place that its shape number names.
function textInArea(area: Uint8Array, place: number, { ver, decode }: ReadContext): string {
  // Here the place counts bytes. Without a closing zero the text runs to the end of the area, and
  // a place beyond the area gives an empty text.
  if (ver < 21) {
    const end = area.indexOf(0, place);
    return place < area.length ? decode(area.subarray(place, end < 0 ? area.length : end)) : '';
  }
  let text = '';
  // From 21 the place counts units of two bytes, low byte first: place 3 starts at byte 6. The
  // bound keeps a half unit at the end from being read.
  for (let i = place * 2; i + 1 < area.length; i += 2) {
    const unit = area[i] | (area[i + 1] << 8);
    if (!unit) break;
    text += String.fromCharCode(unit);
  }
  return text;
}

