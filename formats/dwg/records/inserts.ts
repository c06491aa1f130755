/// Block references.

import type { BitReader } from '../bits/reader';
import type { InsertFields } from '../entities';
import type { Point3 } from '../model';
import type { EntityDecoders } from './decoder';
import { handleText, type HandleReader, type ReadContext, type Rec } from './record';

/**
 * Reads block references, single or repeated in a grid. The placement comes first, the grid
 * numbers follow for an array, and the handles of the block and its attributes are taken last. The
 * attributes themselves are not read here: `attribs` starts empty, and `rec.owned` records which
 * handles belong to the reference.
 */
export const inserts = {
  INSERT: (r, h, rec, ctx) => insertData(r, h, rec, ctx, false),
  MINSERT: (r, h, rec, ctx) => ({ cols: 1, rows: 1, colSpacing: 0, rowSpacing: 0, ...insertData(r, h, rec, ctx, true) }),
} satisfies EntityDecoders;

function insertData(r: BitReader, h: HandleReader, rec: Rec, ctx: ReadContext, array: boolean): InsertFields {
  const place = insertPart(r, ctx);
  // A stored count of 0 becomes 1, so a grid has at least one column and one row.
  const grid = array ? { cols: r.BS() || 1, rows: r.BS() || 1, colSpacing: r.BD(), rowSpacing: r.BD() } : {};
  return { ...insertHandles(place, h, rec, ctx), ...grid };
}

/// What a reference and a table begin with.
export interface Placement {
  insert: Point3;
  scale: Point3;
  rotation: number;
  extrusion: Point3;
  attributes: number; // how many there are; before R2004 only whether
}

export function insertPart(r: BitReader, { ver }: ReadContext): Placement {
  const place = { insert: r.BD3(), scale: ver < 15 ? r.BD3() : insertScale(r), rotation: r.BD(), extrusion: r.BD3() };
  const attributes = r.B();
  // From version 18 a count follows the flag, but only when the flag is set. Before that the flag
  // itself is passed on, and 1 means "some".
  return { ...place, attributes: attributes && ver >= 18 ? r.BL() : attributes };
}

/**
 * Two bits tell how much is stored: 3 nothing, 2 one factor for all axes, 1 only y and z with 1 as
 * default, 0 all three with x as default for the others. With 0 and x = 2.5, y and z can fall back
 * to 2.5.
 */
function insertScale(r: BitReader): Point3 {
  switch (r.BB()) {
    case 3:
      return { x: 1, y: 1, z: 1 };
    case 2: {
      const all = r.RD();
      return { x: all, y: all, z: all };
    }
    case 1:
      return { x: 1, y: r.DD(1), z: r.DD(1) };
    default: {
      const x = r.RD();
      return { x, y: r.DD(x), z: r.DD(x) };
    }
  }
}

export function insertHandles({ attributes, ...place }: Placement, h: HandleReader, rec: Rec, ctx: ReadContext): InsertFields {
  const record = h.next();
  if (attributes) {
    // Newer files list each attribute; older ones give only the two ends of the run.
    rec.owned = ctx.ver >= 18 ? { list: h.hrefs(attributes) } : { first: h.next(), last: h.next() };
    h.next(); // SEQEND
  }
  const blockRecord = handleText(record);
  return { block: ctx.names.get(record) ?? blockRecord, blockRecord, ...place, attribs: [] };
}
