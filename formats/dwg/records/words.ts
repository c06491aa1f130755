/// Entities that are writing: texts, attributes, paragraphs, tolerance frames and shapes of a shape file.

import type { BitReader } from '../bits/reader';
import type { AttributeFields, MText, TextFields } from '../entities';
import type { Point3 } from '../model';
import type { EntityDecoders } from './decoder';
import { entityData, list, type HandleReader, type ReadContext, type Rec } from './record';

export const words = {
  // The spread comes first, so all the text values are read before the style's handle is taken.
  TEXT: (r, h, _rec, ctx) => ({ ...textData(r, ctx), style: h.name() }),

  ATTRIB: attribute,

  ATTDEF(r, h, rec, ctx) {
    const fields = attribute(r, h, rec, ctx);
    // The second such byte in an ATTDEF: attribData has already read one for the part shared with
    // ATTRIB.
    if (ctx.ver >= 24) r.RC(); // its version
    return { ...fields, prompt: r.TV() };
  },

  MTEXT: mtextData,

  TOLERANCE(r, h, _rec, { ver }) {
    // From 15 on this stays empty, and the spread below then adds neither height nor dimgap.
    let old = {};
    if (ver < 15) {
      r.BS();
      old = { height: r.BD(), dimgap: r.BD() };
    }
    return { ...old, insert: r.BD3(), xDirection: r.BD3(), extrusion: r.BD3(), value: r.TV(), dimstyle: h.name() };
  },

  SHAPE: (r, h) => ({
    insert: r.BD3(),
    scale: r.BD(),
    rotation: r.BD(),
    widthFactor: r.BD(),
    oblique: r.BD(),
    thickness: r.BD(),
    shape: r.BS(),
    extrusion: r.BD3(),
    style: h.name(),
  }),
} satisfies EntityDecoders;

/// The part that TEXT, ATTRIB and ATTDEF share. From R2000 a flag byte says which values are left out.
export function textData(r: BitReader, { ver }: ReadContext): TextFields {
  // The old form leaves nothing out. One elevation, ahead of both flat points, becomes the z of
  // each.
  if (ver < 15) {
    const elevation = r.BD();
    const [insert, align] = [r.RD2(), r.RD2()];
    const [extrusion, thickness, oblique, rotation, height, widthFactor] = [r.BD3(), r.BD(), r.BD(), r.BD(), r.BD(), r.BD()];
    const text = { value: r.TV(), generation: r.BS(), hAlign: r.BS(), vAlign: r.BS() };
    return { insert: { ...insert, z: elevation }, align: { ...align, z: elevation }, elevation, extrusion, thickness, oblique, rotation, height, widthFactor, ...text };
  }
  // A set bit means that the value is missing and its default holds. With 255, elevation, angles,
  // generation and alignments are 0, the width factor is 1 and `align` equals `insert`; insertion
  // point, extrusion, thickness, height and text are read all the same.
  const left = r.RC();
  const elevation = left & 1 ? 0 : r.RD();
  const insert: Point3 = { ...r.RD2(), z: elevation };
  // The insertion point serves as the default for these two coordinates, so it has to be read
  // first.
  const align = left & 2 ? { ...insert } : { x: r.DD(insert.x), y: r.DD(insert.y), z: elevation };
  return {
    insert,
    align,
    elevation,
    extrusion: r.BE(),
    thickness: r.BT(),
    oblique: left & 4 ? 0 : r.RD(),
    rotation: left & 8 ? 0 : r.RD(),
    height: r.RD(),
    widthFactor: left & 16 ? 1 : r.RD(),
    value: r.TV(),
    generation: left & 32 ? 0 : r.BS(),
    hAlign: left & 64 ? 0 : r.BS(),
    vAlign: left & 128 ? 0 : r.BS(),
  };
}

function attribute(r: BitReader, h: HandleReader, rec: Rec, ctx: ReadContext): AttributeFields {
  const text = textData(r, ctx);
  // The style's handle has to be taken before attribData, which may take more handles for a
  // paragraph.
  const style = h.name();
  return { ...text, style, ...attribData(r, h, rec, ctx) };
}

function attribData(r: BitReader, h: HandleReader, rec: Rec, ctx: ReadContext): Omit<AttributeFields, keyof TextFields> {
  if (ctx.ver >= 24) r.RC(); // its version
  // Before 32 there is no such byte, and 1 leads to the single-line form.
  const attType = ctx.ver >= 32 ? r.RC() : 1;
  if (attType <= 1) {
    const single = { attType, tag: r.TV(), fieldLength: r.BS(), flags: r.RC() };
    return ctx.ver >= 21 ? { ...single, lockPosition: r.B() === 1 } : single;
  }
  // a whole paragraph with common entity data of its own
  entityData(r, h, { layer: '0' }, ctx);
  // The paragraph reads on from the same two readers, but its fields stay apart under `mtext`, so
  // they don't overwrite the outer text's.
  const mtext = mtextData(r, h, rec, ctx);
  const annotative = r.BS();
  // The number is a length in bytes. At 0 the data, the handle and the short behind it are all
  // absent.
  if (annotative > 0) {
    r.bytes(annotative);
    h.next();
    r.BS();
  }
  const tag = r.TV();
  r.BS(); // field length
  return { attType, mtext, tag, flags: r.RC(), lockPosition: r.B() === 1 };
}

type ParagraphFields = Omit<MText, 'type' | 'handle' | 'layer'>;

export function mtextData(r: BitReader, h: HandleReader, _rec: Rec, { ver }: ReadContext): ParagraphFields {
  // Height, attachment and value are only placeholders that the type asks for; they are filled
  // below, since an optional value is read in between.
  const text: ParagraphFields = { insert: r.BD3(), extrusion: r.BD3(), xAxis: r.BD3(), width: r.BD(), height: 0, attach: 1, value: '' };
  if (ver >= 21) text.rectHeight = r.BD();
  text.height = r.BD();
  text.attach = r.BS();
  text.direction = r.BS();
  const [high, wide] = [r.BD(), r.BD()];
  // The file has the height first, so the two are swapped here. Two zeros leave the extents unset.
  if (high || wide) text.extents = { x: wide, y: high };
  text.value = r.TV();
  text.style = h.name();
  if (ver >= 15) {
    text.lineSpacingStyle = r.BS();
    text.lineSpacing = r.BD();
    r.B();
  }
  if (ver >= 18) {
    const flags = r.BL();
    // Flags of 16 bring a background from 32 on, but none before. Testing the wrong mask would
    // misplace all later reads.
    if (flags & (ver >= 32 ? 0x11 : 1)) text.background = { flags, scale: r.BD(), color: r.CMC(), transparency: r.BL() };
  }
  if (ver >= 32 && r.B()) columns(r, h, text);
  return text;
}

/// R2018 keeps the columns in the entity, unless it is annotative; then they lie in its context data.
function columns(r: BitReader, h: HandleReader, text: ParagraphFields): void {
  r.BS(); // version
  r.B();
  h.next(); // an application
  r.BL(); // attachment, direction, insertion point and sizes once more
  r.BD3();
  r.BD3();
  r.BD2();
  r.BD2();
  const type = r.BS();
  // Type 0 ends the data here, and the text gets no `columns`.
  if (!type) return;
  const count = r.BL();
  const columns = { type, count, width: r.BD(), gutter: r.BD(), autoHeight: r.B() === 1, reversed: r.B() === 1, heights: [] as number[] };
  // Only type 2 without automatic height has a list of heights; otherwise it stays empty, whatever
  // the count is.
  if (type === 2 && !columns.autoHeight) columns.heights = list(r, count, 2, () => r.BD());
  text.columns = columns;
}
