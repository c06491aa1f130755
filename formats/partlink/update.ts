/// Part links: an element of a building that is worked on in another application. What goes there is a package, what
/// comes back an update with the new shape. Both wait in a database that the applications of the suite share.

import { refuse } from '../../base/refusal';
import { type Box, decodeMesh, encodeMesh, type EncodedMesh, type Mesh, meshHash, meshStats } from './mesh';
import { cleanPrism, cleanSolid, type PartPrism, type PartSolid } from './solid';

export const FORMAT = 'orvane-part-update';
export const VERSION = 1;
/// Of the page address by which an application is opened on a link.
export const PARAMETER = 'part';

const LINK = /^[0-9a-f]{32}$/;
const TEXT = 200; // characters
const NOTE = 400;
const LONGEST = 64 << 20; // characters of a record

export interface From {
  app: string;
  part: string;
  file: string;
}

export interface PartLinkUpdate {
  format: typeof FORMAT;
  version: number;
  link: string;
  rev: number;
  savedAt: string;
  baseHash: string; // of the shape that the part began with
  note: string;
  from: From;
  geometry: { mesh: EncodedMesh; hash: string; volume: number; closed: boolean; box: Box };
  solid?: PartSolid; // the same shape, exactly
}

export interface ReadUpdate extends Pick<PartLinkUpdate, 'link' | 'rev' | 'savedAt' | 'baseHash' | 'note' | 'from'> {
  mesh: Mesh;
  hash: string;
  solid: PartSolid | null;
}

/// The element that was sent, as the other application knows it.
export interface PartRef {
  link: string;
  globalId: string;
  name: string;
  ifcClass: string;
  file: string; // of the model
  hash: string; // of the mesh that was sent
  rev: number; // that the model has
  prism?: PartPrism; // when it was a straight one
}

/// What is sent with an element.
export interface PartPackage {
  source: PartRef;
  mesh: EncodedMesh;
  context: { id: string; name: string; cls: string; mesh: EncodedMesh }[]; // what stands near it, to be seen and measured from
}

export const isLink = (value: unknown): value is string => typeof value === 'string' && LINK.test(value);

const isRevision = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 1;
const text = (value: unknown, most = TEXT): string => (typeof value === 'string' ? value.slice(0, most) : '');

export function readRef(raw: unknown): PartRef | null {
  const { link, globalId, name, ifcClass, file, hash, rev, prism } = (raw ?? {}) as Record<string, unknown>;
  if (!isLink(link) || !text(globalId)) return null;
  const clean = cleanPrism(prism);
  return {
    link,
    globalId: text(globalId, 64),
    name: text(name),
    ifcClass: text(ifcClass, 64),
    file: text(file),
    hash: text(hash, 32),
    rev: isRevision(rev) ? rev : 0,
    ...(clean && { prism: clean }),
  };
}

export interface NewUpdate {
  link: string;
  rev: number;
  mesh: Mesh;
  from?: Partial<From>;
  baseHash?: string;
  note?: string;
  solid?: PartSolid | null;
  now?: string;
}

export function makeUpdate({ link, rev, mesh, from = {}, baseHash = '', note = '', solid = null, now = new Date().toISOString() }: NewUpdate): PartLinkUpdate {
  if (!isLink(link)) refuse('partlink.err.link');
  if (!isRevision(rev)) refuse('partlink.err.rev');
  if (!mesh.indices.length) refuse('partlink.err.empty');
  const { volume, closed, box } = meshStats(mesh);
  const exact = cleanSolid(solid);
  return {
    format: FORMAT,
    version: VERSION,
    link,
    rev,
    savedAt: now,
    baseHash: text(baseHash, 32),
    note: text(note, NOTE),
    from: { app: text(from.app, 40) || 'Yosquin', part: text(from.part), file: text(from.file) },
    geometry: { mesh: encodeMesh(mesh), hash: meshHash(mesh), volume, closed, box },
    ...(exact && { solid: exact }),
  };
}

/// Reads what another application wrote, or refuses it with the reason.
export function readUpdate(raw: unknown): ReadUpdate {
  if (typeof raw === 'string' && raw.length > LONGEST) refuse('partlink.err.toobig', { n: raw.length, max: LONGEST });
  let record = raw;
  try {
    if (typeof raw === 'string') record = JSON.parse(raw);
  } catch {
    refuse('partlink.err.format');
  }
  const { format, version, link, rev, savedAt, baseHash, note, from, geometry, solid } = (record ?? {}) as Record<string, unknown>;
  if (format !== FORMAT) refuse('partlink.err.format');
  if (!Number.isInteger(version) || (version as number) < 1 || (version as number) > VERSION) refuse('partlink.err.version', { v: version });
  if (!isLink(link)) refuse('partlink.err.link');
  if (!isRevision(rev)) refuse('partlink.err.rev');
  const mesh = decodeMesh((geometry as { mesh?: unknown } | undefined)?.mesh);
  if (!mesh.indices.length) refuse('partlink.err.empty');
  const { app, part, file } = (from ?? {}) as Record<string, unknown>;
  return {
    link,
    rev: rev as number,
    savedAt: text(savedAt, 40),
    baseHash: text(baseHash, 32),
    note: text(note, NOTE),
    from: { app: text(app, 40), part: text(part), file: text(file) },
    mesh,
    hash: meshHash(mesh),
    solid: cleanSolid(solid),
  };
}
