/// The book of a link: what this model has taken of the other application's objects, by which a later package tells what
/// is new in it and what was changed on both sides. It is kept in the model, so that a file knows its link again.

import { op } from '../../write/operation';
import { finite, line, listOf, parsed, recordOf } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import { APPS, UNITS, type LinkApp, type LinkObject, type LinkUnit, type SitePackage } from './package';

/// How an object stands in this model, by the names of what can be changed of it. Nothing when it isn't there.
export type Standing = Readonly<Record<string, string>>;

export interface BookRow {
  id: string;
  name: string;
  owner: LinkApp;
  hash: string;
  state: 'taken' | 'conflict' | 'removed-there'; // what the other side no longer has may stay here
  stood: Standing | null; // when it was taken; null where nobody wrote it down
  asked: string; // when a change of it was asked for that has no answer yet, or empty
  refusal: string | null; // what the other side said when it refused that
}

export interface BookMeta {
  link: string;
  rev: number;
  from: LinkApp | '';
  auto: boolean;
  units: LinkUnit;
  origin: { x: number; y: number; z: number };
  crs: number | null; // of the last package
}

export interface SiteBook {
  meta: BookMeta;
  rows: BookRow[];
}

export interface Difference {
  added: string[];
  changed: string[];
  removed: string[];
  same: string[];
}

/// What a package would change. It removes only what its sender owns.
export function diff({ rows }: { rows: readonly Pick<BookRow, 'id' | 'owner' | 'hash' | 'state'>[] }, { objects, from }: Pick<SitePackage, 'objects' | 'from'>): Difference {
  const found: Difference = { added: [], changed: [], removed: [], same: [] };
  const known = new Map(rows.map((row) => [row.id, row]));
  for (const { id, hash } of objects) {
    const row = known.get(id);
    found[!row ? 'added' : row.hash === hash && row.state !== 'removed-there' ? 'same' : 'changed'].push(id);
  }
  const there = new Set(objects.map(({ id }) => id));
  for (const { id, owner, state } of rows) if (owner === from && !there.has(id) && state !== 'removed-there') found.removed.push(id);
  return found;
}

/// The model's side of a link.
export interface Here {
  standing(id: string): Standing;
  /// The element that a linked object is here.
  element(id: string): number | null;
  /// Whether an object of a package is what the model has already.
  agrees(object: LinkObject): boolean;
}

/// What was changed here since it was taken.
export function touched({ id, stood }: Pick<BookRow, 'id' | 'stood'>, here: Pick<Here, 'standing'>): string[] {
  if (!stood) return [];
  const now = here.standing(id);
  return [...new Set([...Object.keys(stood), ...Object.keys(now)])].filter((field) => stood[field] !== now[field]);
}

/// The book with a package in sight that isn't taken yet: what both sides changed, each in its way, is in conflict, and
/// so is what the other side refused. It stays so until a person settles it.
export function received({ meta, rows }: SiteBook, pkg: SitePackage, here: Here): SiteBook {
  const { changed, removed } = diff({ rows }, pkg);
  const news = new Set([...changed, ...removed]);
  const objects = new Map(pkg.objects.map((object) => [object.id, object]));
  const refusals = new Map(pkg.replies.filter(({ answer }) => answer === 'refused').map((reply) => [`${reply.id} ${reply.at}`, reply]));
  return {
    meta,
    rows: rows.map((row): BookRow => {
      const refusal = row.asked ? refusals.get(`${row.id} ${row.asked}`) : undefined;
      const object = objects.get(row.id);
      const apart = touched(row, here).length > 0 && !(object && here.agrees(object));
      if (apart && (refusal || news.has(row.id) || row.state === 'conflict')) return { ...row, state: 'conflict', refusal: refusal?.note ?? row.refusal };
      return row.state === 'conflict' ? { ...row, state: 'taken', refusal: null } : row;
    }),
  };
}

/// The book after a package was taken, but for what a person keeps as it is here. A link keeps the origin with which it
/// began.
export function taken({ meta, rows }: SiteBook, pkg: SitePackage, ours: ReadonlySet<string>, here: Pick<Here, 'standing'>): SiteBook {
  const { link, rev, from, units, origin, objects, crs } = pkg;
  const { same } = diff({ rows }, pkg);
  const known = new Map(rows.map((row) => [row.id, row]));
  const stays = new Set(same.filter((id) => known.get(id)!.state !== 'conflict'));
  const there = new Set(objects.map(({ id }) => id));
  const answered = new Set(pkg.replies.map(({ id, at }) => `${id} ${at}`));
  return {
    meta: { ...meta, rev, crs: crs?.code ?? null, ...(meta.link ? {} : { link, from, units, origin }) },
    rows: [
      ...objects.map(({ id, name, owner, hash }): BookRow => {
        const before = known.get(id);
        const kept = before && (stays.has(id) || ours.has(id));
        const waits = kept && before.state !== 'conflict' && !answered.has(`${id} ${before.asked}`);
        return { id, name, owner, hash, state: 'taken', stood: kept ? before.stood : here.standing(id), asked: waits ? before.asked : '', refusal: null };
      }),
      ...rows.filter(({ id }) => !there.has(id)).map((row): BookRow => (row.owner === from ? { ...row, state: 'removed-there', asked: '', refusal: null } : row)),
    ],
  };
}

const PSET = 'Orvane_SiteLink'; // on the project

export function readBook(w: ModelWriter): SiteBook {
  const [project] = w.index.ofType('IFCPROJECT');
  const { Link, Rev, From, Auto, Units, OriginX, OriginY, OriginZ, Crs, Rows } = (project === undefined ? null : w.readPset(project, PSET)) ?? {};
  const units = String(Units);
  return {
    meta: {
      link: line(Link), rev: finite(Rev, 0), from: APPS.find((app) => app === From) ?? '', auto: Auto === 'true',
      units: Object.hasOwn(UNITS, units) ? (units as LinkUnit) : 'm', origin: { x: finite(OriginX, 0), y: finite(OriginY, 0), z: finite(OriginZ, 0) },
      crs: finite(Crs, 0) || null,
    },
    rows: listOf(parsed(typeof Rows === 'string' ? Rows : '[]')).flatMap((each): BookRow[] => {
      const { id, name, owner, hash, state, stood, asked, refusal } = recordOf(each);
      const app = APPS.find((one) => one === owner);
      if (typeof id !== 'string' || typeof hash !== 'string' || !app) return [];
      return [{
        id, name: line(name), owner: app, hash,
        state: state === 'removed-there' || state === 'conflict' ? state : 'taken',
        stood: stood ? Object.fromEntries(Object.entries(recordOf(stood)).map(([field, value]) => [field, String(value)])) : null,
        asked: line(asked, 40), refusal: typeof refusal === 'string' ? line(refusal, 300) : null,
      }];
    }),
  };
}

export function writeBookIn(w: ModelWriter, { meta: { link, rev, from, auto, units, origin, crs }, rows }: SiteBook): number {
  const [project] = w.index.ofType('IFCPROJECT');
  w.upsertPset(project, PSET, [
    ['Link', 'IFCTEXT', link],
    ['Rev', 'IFCINTEGER', rev],
    ['From', 'IFCTEXT', from],
    ['Auto', 'IFCTEXT', String(auto)],
    ['Units', 'IFCTEXT', units],
    ['OriginX', 'IFCREAL', origin.x],
    ['OriginY', 'IFCREAL', origin.y],
    ['OriginZ', 'IFCREAL', origin.z],
    ['Crs', 'IFCINTEGER', crs ?? 0],
    ['Rows', 'IFCTEXT', JSON.stringify(rows)],
  ]);
  return project;
}

export const writeBook = (book: SiteBook) =>
  op((w) => {
    const id = writeBookIn(w, book);
    return { id, ids: [] };
  });
