/// Dimensions and leaders.

import type { BitReader } from '../bits/reader';
import type { Dimension } from '../entities';
import type { Point3 } from '../model';
import type { Decoder, EntityDecoders } from './decoder';
import { handleText, list, type HandleReader, type ReadContext } from './record';

/**
 * Reads dimensions and leaders from fields that lie one behind another without names or lengths,
 * so the order of the reads is the format itself. `kind` makes the decoder of each dimension:
 * common data first, then the points of that kind, then the handles, merged into one flat result.
 * The elevation found in the common data is handed on, because some points are stored with x and y
 * only and take their z from it.
 */
type DimensionFields = Omit<Dimension, 'type' | 'handle' | 'layer'>;

/// A dimension kind: its number, and the points that follow the common dimension data.
const kind =
  (dimType: number, own: (r: BitReader, elevation: number) => Partial<DimensionFields>): Decoder<DimensionFields> =>
  (r, h, _rec, ctx) => {
    const common = dimCommon(r, ctx);
    // The parts are evaluated from left to right, so this line also fixes the order of reading:
    // the kind's own points start where the common data stopped.
    return { dimType, ...common, ...own(r, common.elevation), ...dimHandles(h, ctx) };
  };

/**
 * The order of the points differs by kind: a diameter has `center` before `defPoint`, a radius
 * behind it. Swapping two would exchange the points without any error.
 */
export const dimensions = {
  DIMENSION_LINEAR: kind(0, (r) => ({ xline1: r.BD3(), xline2: r.BD3(), defPoint: r.BD3(), obliqueAngle: r.BD(), angle: r.BD() })),
  DIMENSION_ALIGNED: kind(1, (r) => ({ xline1: r.BD3(), xline2: r.BD3(), defPoint: r.BD3(), obliqueAngle: r.BD() })),
  DIMENSION_ANG2LN: kind(2, (r, elevation) => ({
    arcPoint: { ...r.RD2(), z: elevation },
    xline1: r.BD3(),
    xline2: r.BD3(),
    center: r.BD3(),
    defPoint: r.BD3(),
  })),
  DIMENSION_DIAMETER: kind(3, (r) => ({ center: r.BD3(), defPoint: r.BD3(), leaderLen: r.BD() })),
  DIMENSION_RADIUS: kind(4, (r) => ({ defPoint: r.BD3(), center: r.BD3(), leaderLen: r.BD() })),
  DIMENSION_ANG3PT: kind(5, (r) => ({ defPoint: r.BD3(), xline1: r.BD3(), xline2: r.BD3(), center: r.BD3() })),
  DIMENSION_ORDINATE: kind(6, (r) => ({ defPoint: r.BD3(), xline1: r.BD3(), xline2: r.BD3(), ordinateX: (r.RC() & 1) === 1 })),
  ARC_DIMENSION: kind(8, (r) => ({
    defPoint: r.BD3(),
    xline1: r.BD3(),
    xline2: r.BD3(),
    center: r.BD3(),
    isPartial: r.B() === 1,
    arcStart: r.BD(),
    arcEnd: r.BD(),
    hasLeader: r.B() === 1,
    leader1: r.BD3(),
    leader2: r.BD3(),
  })),

  LEADER(r, h, _rec, { ver }) {
    r.B();
    const [annotType, pathType] = [r.BS(), r.BS()];
    // The 6 is the fewest bits a vertex can take: three doubles of at least two bits each.
    const vertices = list(r, r.BL(), 6, () => r.BD3());
    const [origin, extrusion, xDirection, blockOffset] = [r.BD3(), r.BD3(), r.BD3(), r.BD3()];
    const endPointProj = ver >= 14 ? r.BD3() : undefined;
    const dimgap = ver < 15 ? r.BD() : undefined;
    // From version 24 on the box is not stored; taking the empty array apart leaves both sizes
    // undefined.
    const [boxHeight, boxWidth] = ver < 24 ? [r.BD(), r.BD()] : [];
    const [hookLineOnX, arrowhead] = [r.B() === 1, r.B() === 1];
    // These values are not kept, but they have to be passed over: five items before version 15, a
    // single one since.
    if (ver < 15) {
      r.BS();
      r.BD();
      r.bits(2);
      r.BS();
      r.BS();
    } else r.BS();
    r.bits(2);
    const handles = { annotation: h.text(), dimstyle: h.name() };
    return { annotType, pathType, vertices, origin, extrusion, xDirection, blockOffset, endPointProj, dimgap, boxHeight, boxWidth, hookLineOnX, arrowhead, ...handles };
  },
} satisfies EntityDecoders;

function dimCommon(r: BitReader, { ver }: ReadContext) {
  if (ver >= 24) r.RC(); // its version
  const extrusion = r.BD3();
  const middle = r.RD2();
  const elevation = r.BD();
  // A stored middle of (3, 4) with elevation 2 becomes (3, 4, 2).
  const textMid: Point3 = { ...middle, z: elevation };
  const placed = {
    flags1: r.RC(),
    text: r.TV(),
    textRotation: r.BD(),
    horizDir: r.BD(),
    insScale: r.BD3(),
    insRotation: r.BD(),
  };
  const spaced = ver >= 15 ? { attach: r.BS(), lineSpacingStyle: r.BS(), lineSpacing: r.BD(), measurement: r.BD() } : {};
  let arrows = {};
  if (ver >= 21) {
    r.B();
    arrows = { flipArrow1: r.B() === 1, flipArrow2: r.B() === 1 };
  }
  // The insertion point is the last common item. It is read while this result is put together,
  // after all the parts above.
  return { extrusion, textMid, elevation, ...placed, ...spaced, ...arrows, insert: { ...r.RD2(), z: elevation } };
}

function dimHandles(h: HandleReader, ctx: ReadContext) {
  const dimstyle = h.name();
  const record = h.next();
  // Without a block record only the style is returned, and both block fields are absent.
  if (!record) return { dimstyle };
  const blockRecord = handleText(record);
  // A record without a known name is shown by its handle, so `block` is filled either way.
  return { dimstyle, block: ctx.names.get(record) ?? blockRecord, blockRecord };
}
