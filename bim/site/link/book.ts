/// The book of a link: what this model has taken of the other application's objects, by which a later package tells what
/// is new in it. It is kept in the model, so that a file knows its link again.

import { op } from '../../write/operation';
import { finite, line, listOf, parsed, recordOf } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import { APPS, UNITS, type LinkApp, type LinkUnit, type SitePackage } from './package';

export interface BookRow {
  id: string;
  name: string;
  owner: LinkApp;
  hash: string;
  state: 'taken' | 'removed-there'; // what the other side no longer has may stay here
}

export interface SiteBook {
  meta: { link: string; rev: number; from: LinkApp | ''; auto: boolean; units: LinkUnit; origin: { x: number; y: number; z: number } };
  rows: BookRow[];
}

export interface Difference {
  added: string[];
  changed: string[];
  removed: string[];
  same: string[];
}

/// What a package would change. It removes only what its sender owns.
export function diff({ rows }: Pick<SiteBook, 'rows'>, { objects, from }: Pick<SitePackage, 'objects' | 'from'>): Difference {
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

/// The book after a package was taken. A link keeps the origin with which it began.
export function taken({ meta, rows }: SiteBook, { link, rev, from, units, origin, objects }: SitePackage): SiteBook {
  const there = new Set(objects.map(({ id }) => id));
  return {
    meta: { ...meta, rev, ...(meta.link ? {} : { link, from, units, origin }) },
    rows: [
      ...objects.map(({ id, name, owner, hash }): BookRow => ({ id, name, owner, hash, state: 'taken' })),
      ...rows.filter(({ id }) => !there.has(id)).map((row): BookRow => (row.owner === from ? { ...row, state: 'removed-there' } : row)),
    ],
  };
}

const PSET = 'Orvane_SiteLink'; // on the project

export function readBook(w: ModelWriter): SiteBook {
  const [project] = w.index.ofType('IFCPROJECT');
  const { Link, Rev, From, Auto, Units, OriginX, OriginY, OriginZ, Rows } = (project === undefined ? null : w.readPset(project, PSET)) ?? {};
  const units = String(Units);
  return {
    meta: {
      link: line(Link), rev: finite(Rev, 0), from: APPS.find((app) => app === From) ?? '', auto: Auto === 'true',
      units: Object.hasOwn(UNITS, units) ? (units as LinkUnit) : 'm', origin: { x: finite(OriginX, 0), y: finite(OriginY, 0), z: finite(OriginZ, 0) },
    },
    rows: listOf(parsed(typeof Rows === 'string' ? Rows : '[]')).flatMap((each): BookRow[] => {
      const { id, name, owner, hash, state } = recordOf(each);
      const app = APPS.find((one) => one === owner);
      return typeof id === 'string' && typeof hash === 'string' && app ? [{ id, name: line(name), owner: app, hash, state: state === 'removed-there' ? state : 'taken' }] : [];
    }),
  };
}

export const writeBook = ({ meta: { link, rev, from, auto, units, origin }, rows }: SiteBook) =>
  op((w) => {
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
      ['Rows', 'IFCTEXT', JSON.stringify(rows)],
    ]);
    return { id: project, ids: [] };
  });
