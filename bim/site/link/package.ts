/// Site link packages: the whole state of a site design as the civil product Ferrowen sends it, with a revision that only
/// grows. Both applications read and write them, so what stands here (names, kinds, owners, units, and the text that an
/// object's hash is made from) changes in both or not at all. Coordinates are in the package's own unit.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { finite, line, listOf, recordOf as record } from '../../write/rows';

export const FORMAT = 'orvane-site-link-package';
export const VERSION = 1;
export const UNITS = { m: 1000, mm: 1, ft: 304.8, usft: 1200000 / 3937 } as const; // mm
export type LinkUnit = keyof typeof UNITS;
export const LIMITS = { points: 2_000_000, objects: 5000, corners: 20_000, file: 256 * 1024 * 1024 };

/// What can be linked, with the application whose word holds.
const OWNER_OF = { ground: 'ferrowen', plot: 'ferrowen', region: 'ferrowen', road: 'ferrowen' } as const;
export type LinkKind = keyof typeof OWNER_OF;
export const APPS = ['ferrowen', 'halvyn'] as const;
export type LinkApp = (typeof APPS)[number];

export interface MeshRecord {
  n: number; // points
  pos: string; // base64 of little-endian 64-bit reals, x, y, z of each
  idx: string; // base64 of little-endian 32-bit integers, three a triangle
}

export interface LinkData {
  ground: { mesh: MeshRecord };
  plot: { boundary: Point[] };
  region: { use: string; depth: number; boundary: Point[] };
  road: { alignment: string; road: string; mesh: MeshRecord };
}

export type LinkObject = { [K in LinkKind]: { id: string; kind: K; owner: LinkApp; name: string; data: LinkData[K] } }[LinkKind];
export type Hashed = LinkObject & { hash: string };

export interface SitePackage {
  format: typeof FORMAT;
  version: number;
  link: string;
  rev: number;
  from: LinkApp;
  at: string; // when it was made
  units: LinkUnit;
  origin: { x: number; y: number; z: number }; // where the building's zero lies
  crs: { code: number; name: string } | null; // of all coordinates
  objects: Hashed[];
  replies: Reply[];
}

/// What became of a change that the other side asked for.
export interface Reply {
  id: string; // of the object
  at: string; // when it was asked for, which names the request
  answer: 'accepted' | 'refused';
  note: string;
}

// ---- reading what comes from outside

type Raw = Record<string, unknown>;
export const isLink = (value: unknown): value is string => typeof value === 'string' && /^[\w-]{4,64}$/.test(value);
export const isObjectId = (value: unknown): value is string => typeof value === 'string' && /^[a-z]+:[\w.:-]{1,100}$/.test(value);
export const ring = (value: unknown): Point[] =>
  (Array.isArray(value) ? value.slice(0, LIMITS.corners) : []).flatMap((p): Point[] => (Array.isArray(p) && Number.isFinite(p[0]) && Number.isFinite(p[1]) ? [[Number(p[0]), Number(p[1])]] : []));
const mesh = (value: unknown): MeshRecord => {
  const { n, pos, idx } = record(value);
  return { n: finite(n, -1), pos: typeof pos === 'string' ? pos : '', idx: typeof idx === 'string' ? idx : '' };
};

const reply = (value: unknown): Reply[] => {
  const { id, at, answer, note } = record(value);
  return isObjectId(id) && (answer === 'accepted' || answer === 'refused') ? [{ id, at: line(at, 40), answer, note: line(note, 300) }] : [];
};

const CLEAN: { [K in LinkKind]: (data: Raw) => LinkData[K] } = {
  ground: (data) => ({ mesh: mesh(data.mesh) }),
  plot: (data) => ({ boundary: ring(data.boundary) }),
  region: (data) => ({ use: line(data.use, 40), depth: Math.max(0, finite(data.depth, 0)), boundary: ring(data.boundary) }),
  road: (data) => ({ alignment: line(data.alignment, 100), road: line(data.road), mesh: mesh(data.mesh) }),
};

export function cleanObject(given: unknown): LinkObject {
  const { id, kind, name, data } = record(given);
  if (typeof kind !== 'string' || !Object.hasOwn(OWNER_OF, kind) || !isObjectId(id) || !id.startsWith(`${kind}:`)) refuse('sl.err.object');
  return { id, kind, owner: OWNER_OF[kind as LinkKind], name: line(name), data: CLEAN[kind as LinkKind](record(data)) } as LinkObject; // the cleaner is that of the kind
}

/// By which both sides know that an object is the same: of its fields in the order in which the cleaner gives them.
export const objectHash = ({ id, kind, owner, name, data }: LinkObject): string => fnv64(JSON.stringify([id, kind, owner, name, data]));

export interface PackageSpec {
  link: string;
  rev?: number;
  from: LinkApp;
  units: LinkUnit;
  origin?: Partial<SitePackage['origin']>;
  crs?: SitePackage['crs'];
  objects: readonly unknown[];
  replies?: readonly unknown[];
  now?: string;
}

export function makePackage({ link, rev = 1, from, units, origin, crs = null, objects, replies = [], now = new Date().toISOString() }: PackageSpec): SitePackage {
  if (!isLink(link)) refuse('sl.err.link');
  if (!APPS.includes(from)) refuse('sl.err.from');
  if (typeof units !== 'string' || !Object.hasOwn(UNITS, units)) refuse('sl.err.units');
  if (!Number.isInteger(rev) || rev < 0) refuse('sl.err.rev');
  if (objects.length > LIMITS.objects) refuse('sl.err.objects', { max: LIMITS.objects });
  const cleaned = objects.map(cleanObject);
  const seen = new Set<string>();
  for (const { id } of cleaned) {
    if (seen.has(id)) refuse('sl.err.dup', { id });
    seen.add(id);
  }
  const { x, y, z } = record(origin);
  const { code, name } = record(crs);
  return {
    format: FORMAT, version: VERSION, link, rev, from, at: line(now, 40), units,
    origin: { x: finite(x, 0), y: finite(y, 0), z: finite(z, 0) },
    crs: Number.isInteger(code) ? { code: Number(code), name: line(name) } : null,
    objects: cleaned.map((each) => ({ ...each, hash: objectHash(each) })),
    replies: listOf(replies).slice(0, LIMITS.objects).flatMap(reply),
  };
}

export function readPackage(text: string): SitePackage {
  let given: Raw;
  try {
    given = record(text.length <= LIMITS.file ? JSON.parse(text) : null);
  } catch {
    return refuse('sl.err.format');
  }
  const { format, version, objects, at } = given;
  if (format !== FORMAT || !Array.isArray(objects)) refuse('sl.err.format');
  if (!Number.isInteger(version) || Number(version) < 1 || Number(version) > VERSION) refuse('sl.err.version', { v: line(String(version), 20) });
  return makePackage({ ...(given as unknown as PackageSpec), objects: objects as unknown[], now: typeof at === 'string' ? at : '' }); // each field is checked there
}

export const packageText = (pkg: SitePackage): string => JSON.stringify(pkg);
export const packageKey = ({ link, from }: Pick<SitePackage, 'link' | 'from'>): string => `${link} ${from}`;

// ---- hashes and meshes

/// FNV-1a with 64 bits, in two halves. A character beyond Latin-1 counts as two bytes, its low one first.
export function fnv64(text: string): string {
  let [high, low] = [0xcbf29ce4, 0x84222325];
  const eat = (byte: number) => {
    low = (low ^ byte) >>> 0;
    // times 2^40 + 0x1b3, in pieces that stay exact
    const small = (low & 0xffff) * 0x1b3;
    const large = (low >>> 16) * 0x1b3 + Math.floor(small / 65536);
    high = (Math.imul(high, 0x1b3) + Math.floor(large / 65536) + (low << 8)) >>> 0;
    low = (((large & 0xffff) << 16) | (small & 0xffff)) >>> 0;
  };
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    eat(unit & 255);
    if (unit > 255) eat(unit >>> 8);
  }
  return [high, low].map((half) => half.toString(16).padStart(8, '0')).join('');
}

const RUN = 3 * 8192; // bytes that are written at a time

export function b64(bytes: Uint8Array): string {
  const runs: string[] = [];
  for (let i = 0; i < bytes.length; i += RUN) runs.push(btoa(String.fromCharCode(...bytes.subarray(i, i + RUN))));
  return runs.join('');
}

export function unb64(text: string): Uint8Array<ArrayBuffer> {
  if (text.length % 4 || !/^[A-Za-z0-9+/]*={0,2}$/.test(text)) refuse('sl.err.mesh');
  const decoded = atob(text);
  const bytes = new Uint8Array(decoded.length);
  for (let i = 0; i < decoded.length; i++) bytes[i] = decoded.charCodeAt(i);
  return bytes;
}

export const encodeMesh = (pos: readonly number[], idx: readonly number[]): MeshRecord => ({
  n: pos.length / 3,
  pos: b64(new Uint8Array(new Float64Array(pos).buffer)),
  idx: b64(new Uint8Array(new Uint32Array(idx).buffer)),
});

export function decodeMesh({ n, pos, idx }: MeshRecord, { maxPoints = LIMITS.points } = {}): { pos: Float64Array; idx: Uint32Array } {
  if (!Number.isInteger(n) || n < 0) refuse('sl.err.mesh');
  if (n > maxPoints) refuse('sl.err.toobig', { n, max: maxPoints });
  const [points, faces] = [unb64(pos), unb64(idx)];
  if (points.length !== n * 24 || faces.length % 12) refuse('sl.err.mesh');
  const decoded = { pos: new Float64Array(points.buffer), idx: new Uint32Array(faces.buffer) };
  if (!decoded.pos.every(Number.isFinite) || !decoded.idx.every((corner) => corner < n)) refuse('sl.err.mesh');
  return decoded;
}
