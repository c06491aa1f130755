/// Requests for a change: one application asks the other for new values of an object that is the other's to decide. The
/// other answers in the replies of its next package. As with packages, both applications read and write them.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { finite, line, recordOf } from '../../write/rows';
import { APPS, isLink, isObjectId, ring, type LinkApp, type LinkKind } from './package';

export const CHANGE_FORMAT = 'orvane-site-link-change';
const VERSION = 1;

/// What may be asked for. The shape of a ground or a road is no single value.
export const ALLOWED: { [K in LinkKind]?: readonly string[] } = { plot: ['boundary'], region: ['boundary', 'use', 'depth'] };

export type ChangeSet = Record<string, string | number | Point[]>;

export interface SiteChange {
  format: typeof CHANGE_FORMAT;
  version: number;
  link: string;
  id: string; // of the object
  baseHash: string; // of the object for which the change was thought
  from: LinkApp;
  at: string; // when it was asked for
  set: ChangeSet;
}

export interface ChangeSpec {
  link: string;
  id: string;
  baseHash?: string;
  from: LinkApp;
  set: Readonly<Record<string, unknown>>;
  now?: string;
}

export function makeChange({ link, id, baseHash = '', from, set, now = new Date().toISOString() }: ChangeSpec): SiteChange {
  if (!isLink(link)) refuse('sl.err.link');
  if (!isObjectId(id)) refuse('sl.err.object');
  const kind = id.slice(0, id.indexOf(':'));
  const allowed = Object.hasOwn(ALLOWED, kind) ? ALLOWED[kind as LinkKind]! : refuse('sl.err.notallowed', { kind });
  if (!APPS.includes(from)) refuse('sl.err.from');
  const clean = Object.entries(set).map(([field, value]): [string, ChangeSet[string]] => {
    if (!allowed.includes(field)) refuse('sl.err.notallowed', { kind, field });
    if (field === 'boundary') return [field, Array.isArray(value) ? ring(value) : refuse('sl.err.value', { field })];
    if (typeof value === 'string') return [field, line(value, 40)];
    return [field, finite(value, null) ?? refuse('sl.err.value', { field })];
  });
  if (!clean.length) refuse('sl.err.empty');
  return { format: CHANGE_FORMAT, version: VERSION, link, id, baseHash: line(baseHash, 32), from, at: now, set: Object.fromEntries(clean) };
}

export function readChange(given: unknown): SiteChange {
  let read = given;
  try {
    if (typeof given === 'string') read = JSON.parse(given);
  } catch {
    return refuse('sl.err.format');
  }
  const { format, version, at, ...change } = recordOf(read);
  if (format !== CHANGE_FORMAT) refuse('sl.err.format');
  if (!Number.isInteger(version) || Number(version) < 1 || Number(version) > VERSION) refuse('sl.err.version', { v: line(String(version), 20) });
  return makeChange({ ...(change as unknown as ChangeSpec), set: recordOf(change.set), now: line(at, 40) }); // each field is checked there
}

/// One request for each object: a later one takes the place of an earlier.
export const changeKey = ({ link, from, id }: Pick<SiteChange, 'link' | 'from' | 'id'>): string => `${link} ${from} ${id}`;
