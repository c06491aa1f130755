/// A mesh as files and the clipboard hold it: its living elements, as base64 text of their arrays. Files come from
/// outside, so what doesn't fit together is refused.

import { base64, fromBase64 } from '../../formats/dwg/bits/text';
import { FL_DEAD, FL_HIDE, FL_SEAM, FL_SHARP, LIMITS, Mesh, MeshError } from './mesh';
import { C_FFL, C_HFL, C_VFL, DOM_OF, type Domain, type Slots } from './mesh-journal';

type Numbers = Float64Array | Float32Array | Int32Array;

/**
 * The arrays only make sense together: `sizes` cuts `corners` into faces. A triangle and a quad
 * have sizes 3 and 4, hence 7 corners and 7 corner flags, but 2 face flags and 2 face paints.
 */
export interface StoredMesh {
  points: string; // three 64-bit floats each
  pointFlags: string;
  sizes: string; // corners of each face
  corners: string; // their points, one face after the other
  cornerFlags: string;
  faceFlags: string;
  facePaints: string; // places in `paints`, -1 for none
  paints: string[];
  attrs: { name: string; domain: Domain; size: number; type: 'f32' | 'i32'; a: string }[];
}

/**
 * Two indices below 2^25 packed into one number take 50 bits, within the 53 that a double holds
 * exactly.
 */
const MOST = 1 << 25; // elements of a kind, so that sides of two points keep one number

/**
 * Offset and length are passed on, so that a view of part of a larger buffer writes only its own
 * bytes.
 */
export const b64 = (a: Numbers): string => base64(new Uint8Array(a.buffer, a.byteOffset, a.byteLength));

/// An array of exactly so many elements (any number without `n`), or null.
export function unb64<T extends Numbers>(text: unknown, Type: { new (buffer: ArrayBuffer): T; BYTES_PER_ELEMENT: number }, n?: number): T | null {
  if (typeof text !== 'string' || text.length % 4 || !/^[A-Za-z0-9+/]*={0,2}$/.test(text)) return null;
  // Works out the byte count from the text, so a wrong length is refused before anything is
  // decoded. One 32-bit number takes 8 characters ending in "==": 8 / 4 * 3 - 2 = 4 bytes.
  const size = (text.length / 4) * 3 - (text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0);
  if (size % Type.BYTES_PER_ELEMENT || (n !== undefined && size !== n * Type.BYTES_PER_ELEMENT)) return null;
  return new Type(fromBase64(text).slice().buffer as ArrayBuffer);
}

const written = new WeakMap<Mesh, { state: string; stored: Readonly<StoredMesh> }>();

/// Written once for each state of the mesh: recovery copies are made often, and most meshes rest.
export function meshToJSON(mesh: Mesh): Readonly<StoredMesh> {
  // Writes within an open record change neither `v` nor `topo`, so this key could miss them. That
  // is why the stored form is neither used nor replaced while the mesh is recording.
  const state = [mesh.v, mesh.topo, mesh.live, mesh.nv, mesh.nf, mesh.paints.length, mesh.attrs.size].join();
  const there = written.get(mesh);
  if (there?.state === state && !mesh.recording) return there.stored;
  const stored = formOf(mesh);
  if (!mesh.recording) written.set(mesh, { state, stored });
  return stored;
}

function formOf(mesh: Mesh): StoredMesh {
  const living: Record<Slots, number[]> = { v: [], h: [], f: [] };
  // Dead slots are left out, so the living points get new, gapless numbers. With slot 1 of 4 dead,
  // slots 0, 2 and 3 become 0, 1 and 2. push returns the new length, hence the - 1.
  const names = new Int32Array(mesh.nv);
  for (let v = 0; v < mesh.nv; v++) if (!mesh.vertDead(v)) names[v] = living.v.push(v) - 1;
  const sizes: number[] = [];
  for (let f = 0; f < mesh.nf; f++) {
    if (mesh.faceDead(f)) continue;
    living.f.push(f);
    const corners = mesh.faceCorners(f);
    sizes.push(corners.length);
    // Corners are listed face by face rather than by slot. All arrays by corner are picked in this
    // order, which keeps them in step with `sizes`.
    for (const h of corners) living.h.push(h);
  }
  // Copies `per` values for each living element into a new array of the same type, leaving the
  // mesh's columns untouched.
  const picked = <T extends Numbers>(a: T, dom: Slots, per = 1): T => {
    const out = new (a.constructor as new (length: number) => T)(living[dom].length * per);
    living[dom].forEach((slot, i) => out.set(a.subarray(slot * per, slot * per + per), i * per));
    return out;
  };
  return {
    points: b64(picked(mesh.P, 'v', 3)),
    pointFlags: b64(picked(mesh.vFl, 'v')),
    sizes: b64(Int32Array.from(sizes)),
    corners: b64(picked(mesh.hV, 'h').map((v) => names[v])),
    cornerFlags: b64(picked(mesh.hFl, 'h')),
    faceFlags: b64(picked(mesh.fFl, 'f')),
    facePaints: b64(picked(mesh.fP, 'f')),
    paints: [...mesh.paints],
    attrs: [...mesh.attrs.values()].map(({ name, domain, size, type, col }) => ({ name, domain, size, type, a: b64(picked(col.a, col.dom, size)) })),
  };
}

/// Throws when the record is no mesh.
export function meshFromJSON(given: unknown, { isPaint }: { isPaint(value: unknown): boolean }): Mesh {
  const fail = (): never => {
    throw new MeshError('bad');
  };
  const record = (typeof given === 'object' && given !== null ? given : fail()) as Partial<Record<keyof StoredMesh, unknown>>;
  const points = unb64(record.points, Float64Array) ?? fail();
  const sizes = unb64(record.sizes, Int32Array) ?? fail();
  const corners = unb64(record.corners, Int32Array) ?? fail();
  // A point count that isn't whole, from a length not divisible by 3, never gets as far as
  // building the mesh.
  const [nv, nh, nf] = [points.length / 3, corners.length, sizes.length];
  const [pointFlags, cornerFlags, faceFlags, facePaints] = ([['pointFlags', nv], ['cornerFlags', nh], ['faceFlags', nf], ['facePaints', nf]] as const).map(([key, n]) => unb64(record[key], Int32Array, n) ?? fail());
  // Corners must point at existing points, and the sizes must add up to exactly the number of
  // corners. Otherwise faces would reach past the list or leave some of it over.
  const fits = Number.isInteger(nv) && nv < MOST && nh < MOST && points.every(Number.isFinite) && sizes.every((size) => size > 2 && size <= LIMITS.faceCorners) && sizes.reduce((sum, size) => sum + size, 0) === nh && corners.every((v) => v >= 0 && v < nv);
  const paints = Array.isArray(record.paints) && record.paints.length <= LIMITS.paints && record.paints.every(isPaint) ? (record.paints as string[]) : fail();
  if (!fits || facePaints.some((paint) => paint < -1 || paint >= paints.length)) fail();
  const mesh = new Mesh();
  mesh.paints.push(...paints);
  mesh._bulk(points, nv, sizes, corners, (f) => facePaints[f]);
  // The masks let only known flags in from a file; in particular a point can't arrive marked as
  // dead. The index in the file is used as the slot, so this relies on _bulk filling slots in the
  // given order.
  corners.forEach((_, h) => mesh._w(C_HFL, h, cornerFlags[h] & (FL_SHARP | FL_SEAM)));
  faceFlags.forEach((flags, f) => mesh._w(C_FFL, f, flags & FL_HIDE));
  pointFlags.forEach((flags, v) => mesh._w(C_VFL, v, flags & (FL_HIDE & ~FL_DEAD)));
  for (const each of Array.isArray(record.attrs) ? (record.attrs as Partial<StoredMesh['attrs'][number]>[]) : []) {
    // addAttr checks name, domain, size and type and throws on a repeated name or too many layers,
    // so the code below works with the values that it returns.
    const { name, domain, size, type } = mesh.addAttr(each.name ?? '', each.domain ?? 'vertex', each.size, each.type);
    // Edge attributes are held by half-edge, so they count like corners: size 2 on a single quad
    // makes 4 * 2 = 8 values.
    const count = { v: nv, h: nh, f: nf }[DOM_OF[domain]] * size;
    const values: Numbers = type === 'f32' ? (unb64(each.a, Float32Array, count) ?? fail()) : (unb64(each.a, Int32Array, count) ?? fail());
    // The column may be longer than the values, as room is made in larger steps; they fill its
    // beginning.
    mesh.attrs.get(name)!.col.a.set(values);
  }
  return mesh;
}
