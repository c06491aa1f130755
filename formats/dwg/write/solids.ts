/// Solids and surfaces: the kernel's data goes into the entity in every version, with the wires beside it.

import { fromBase64 } from '../bits/text';
import type { AcisData, AcisFields, Surface, Wire } from '../entities';
import type { Point3 } from '../model';
import { SURFACE_FIELDS } from '../records/solids';
import { type BitWriter, HARD_OWN } from '../bits/writer';
import type { ObjectWriter } from './object-writer';

/**
 * Writes the body that solids and surfaces share, field by field through an ObjectWriter: kernel
 * data, wireframe with silhouettes, then a tail that grows with the version. encodeAcisEntity
 * drives this order, and surface runs it before it adds the fields of its own type. The position
 * of the writer is the state they share, so the order of the calls is the layout of the record.
 */
const BLOCK = 4096;
const ZERO: Readonly<Point3> = { x: 0, y: 0, z: 0 };

/**
 * When storedApart holds, the block is left out entirely, even its leading bit for missing data,
 * and the record starts with the wireframe bit.
 */
export function encodeAcisEntity(w: ObjectWriter, entity: AcisFields & { type?: string }): void {
  if (!storedApart(entity, w.ver)) writeAcisBlock(w, entity.acis);
  writeWireframe(w, entity);
  if (w.r2007) w.BL(0);
  if (w.r2013) {
    // parseGuid gives four parts of fixed size for a missing text too, so the fields behind it
    // don't move.
    const [first, second, third, rest] = parseGuid(entity.revisionGuid);
    w.B(entity.hasRevisionGuid);
    w.BL(first);
    w.BS(second);
    w.BS(third);
    w.raw(rest);
    w.BL(0);
  }
  if (w.r2007 && entity.type === '3DSOLID') w.ref(HARD_OWN, entity.history);
}

/// From R2013 on, binary data lies in the data storage section.
export const storedApart = ({ acis }: AcisFields, ver: number): boolean => ver >= 27 && acis?.format === 'sab';

/// Text is mirrored and cut into blocks; binary data goes as it is and has an end mark of its own.
export function writeAcisBlock(w: BitWriter, acis: AcisData | undefined): void {
  // A set bit means that there is no data, and nothing more of the block follows it.
  w.B(!acis);
  if (!acis) return;
  if (acis.format === 'sab') {
    w.B(0);
    w.BS(2);
    w.raw(fromBase64(acis.data));
    return;
  }
  w.B(1);
  w.BS(1);
  const bytes = satEncrypt(acis.data);
  // 10000 bytes give blocks of 4096, 4096 and 1808, each behind its length. No block in the loop
  // is empty, so the length 0 after it can close the list; an empty text writes just that 0.
  for (let at = 0; at < bytes.length; at += BLOCK) {
    const block = bytes.subarray(at, at + BLOCK);
    w.BL(block.length);
    w.raw(block);
  }
  w.BL(0);
}

/**
 * Printable characters are mirrored within their range: 'A' (0x41) becomes 0x9f - 0x41 = 0x5e, and
 * 0x5e gives 0x41 again. Spaces and line ends stay as they are.
 */
export const satEncrypt = (text: string): Uint8Array =>
  Uint8Array.from(text, (character) => {
    const code = character.charCodeAt(0);
    return code >= 0x21 && code <= 0x7e ? 0x9f - code : code;
  });

function writeWireframe(w: ObjectWriter, { wireframe: frame, silhouettes = [] }: AcisFields): void {
  w.B(frame);
  if (!frame) return;
  w.B(frame.point);
  if (frame.point) w.BD3(frame.point);
  w.BL(frame.isolines ?? 4);
  // An explicit isolinesPresent wins over the number of wires. If it is false, the wires are left
  // out together with their count.
  const present = frame.isolinesPresent ?? frame.wires.length > 0;
  w.B(present);
  if (present) wires(w, frame.wires);
  w.BL(silhouettes.length);
  for (const view of silhouettes) {
    if (w.r2010) w.BLL(view.viewportId);
    else w.BL(view.viewportId);
    for (const vector of [view.target, view.direction, view.up]) w.BD3(vector);
    w.B(view.perspective);
    w.B(view.wiresPresent);
    if (view.wiresPresent) wires(w, view.wires);
  }
  w.B(1); // no second copy of the kernel's data
}

function wires(w: BitWriter, list: readonly Wire[]): void {
  w.BL(list.length);
  for (const wire of list) writeWire(w, wire);
}

function writeWire(w: BitWriter, { type, selectionMarker, color, acisIndex, points, transform }: Wire): void {
  w.RC(type);
  w.BL(selectionMarker);
  w.BS(color);
  w.BL(acisIndex);
  w.BL(points.length);
  for (const point of points) w.BD3(point);
  w.B(transform);
  if (!transform) return;
  for (const vector of [transform.xAxis, transform.yAxis, transform.zAxis, transform.translation]) w.BD3(vector);
  w.BD(transform.scale ?? 1);
  w.B(transform.hasRotation);
  w.B(transform.hasReflection);
  w.B(transform.hasShear);
}

/// The four parts of a GUID text; zeros for any other text.
export function parseGuid(text = ''): [number, number, number, Uint8Array] {
  const parts = /^\{?([0-9a-f]{8})-([0-9a-f]{4})-([0-9a-f]{4})-([0-9a-f]{4})-([0-9a-f]{12})\}?$/i.exec(text);
  if (!parts) return [0, 0, 0, new Uint8Array(8)];
  const [first, second, third] = parts.slice(1, 4).map((digits) => Number.parseInt(digits, 16));
  // The last two groups are joined to 16 digits and give 8 bytes in the order of the text, the
  // same length as the zeros above.
  return [first, second, third, Uint8Array.from((parts[4] + parts[5]).match(/../g)!, (pair) => Number.parseInt(pair, 16))];
}

export function surface(w: ObjectWriter, entity: Omit<Surface, 'handle' | 'layer'>): void {
  encodeAcisEntity(w, entity);
  w.BS(entity.uIsolines);
  w.BS(entity.vIsolines);
  for (const [name, type] of SURFACE_FIELDS[entity.type] ?? []) {
    const value = entity.fields[name];
    if (type === 'entity') {
      const embedded = typeof value === 'object' && 'raw' in value ? value : null;
      w.BL(embedded?.value ?? 0);
      // Without embedded data the 0 stands alone, and the loop goes on with the fields behind it.
      if (!embedded) continue;
      w.append(fromBase64(embedded.raw.data), embedded.raw.n);
      return; // everything behind it is in there
    }
    // A matrix that is missing becomes the identity: i % 5 is 0 at 0, 5, 10 and 15, the diagonal
    // of 4 by 4.
    if (type === '3BD') w.BD3((value as Point3) ?? ZERO);
    else if (type === 'matrix') for (let i = 0; i < 16; i++) w.BD(Array.isArray(value) ? (value[i] ?? 0) : i % 5 ? 0 : 1);
    else if (type === 'B') w.B(value);
    else w[type](Number(value) || 0);
  }
}
