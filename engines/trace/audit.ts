/// A history that shows when it was tampered with: each entry is digested together with the digest of the one
/// before, so a change anywhere breaks the chain there. Baselines freeze a set of items as digests.

import { isRecord } from './lists';
import { timeOf } from './model';
import { sha256 } from './sha256';

export interface Entry {
  n: number; // its place, from 1
  at: string; // ISO 8601, UTC with milliseconds
  who: string;
  what: string;
  detail: string;
  prev: string; // the digest of the entry before
  hash: string;
}

export interface Verified {
  ok: boolean;
  entries: number;
  firstBad: number | null; // from 1
  reason: 'shape' | 'number' | 'prev' | 'hash' | null;
  head: string; // the digest up to which the history can be trusted
}

export interface Baseline {
  id: string;
  name: string;
  at: string;
  who: string;
  n: number;
  digest: string;
  items: Record<string, string>; // the digest of each item, by its id
}

export const HISTORY_LIMITS = { entries: 100_000, who: 120, what: 300, detail: 4000 } as const;

/// What stands before the first entry.
export const START = '0'.repeat(64);

const DIGEST_LENGTH = START.length;

/// The same text for the same data, whatever the order of its keys.
export function canonical(value: unknown): string {
  if (typeof value === 'string' || typeof value === 'boolean' || typeof value === 'number') return JSON.stringify(value);
  if (Array.isArray(value)) return `[${Array.from(value, canonical).join(',')}]`;
  if (!isRecord(value)) return 'null';
  const keys = Object.keys(value).filter((key) => value[key] !== undefined && typeof value[key] !== 'function');
  return `{${keys.sort().map((key) => `${JSON.stringify(key)}:${canonical(value[key])}`).join(',')}}`;
}

const utf8 = new TextEncoder();

export function digest(value: unknown): string {
  return sha256(utf8.encode(canonical(value)));
}

export function entryHash(prev: string, { n, at, who, what, detail }: Omit<Entry, 'prev' | 'hash'>): string {
  return digest([prev, n, at, who, what, detail]);
}

export interface EntryOptions {
  who?: string;
  what?: string;
  detail?: string;
  at?: string | number | Date | null;
}

/// Adds an entry to the history and answers it; null when the history is full.
export function appendEntry(history: Entry[], { who, what, detail, at = null }: EntryOptions = {}): Entry | null {
  if (history.length >= HISTORY_LIMITS.entries) return null;
  const entry = {
    n: history.length + 1,
    at: timeOf(at),
    who: cut(who, HISTORY_LIMITS.who).trim(),
    what: cut(what, HISTORY_LIMITS.what),
    detail: cut(detail, HISTORY_LIMITS.detail),
    prev: history.at(-1)?.hash ?? START,
  };
  const whole = { ...entry, hash: entryHash(entry.prev, entry) };
  history.push(whole);
  return whole;
}

export function verifyHistory(history: unknown): Verified {
  if (!Array.isArray(history)) return { ok: false, entries: 0, firstBad: 1, reason: 'shape', head: START };
  let head = START;
  for (let i = 0; i < history.length; i++) {
    const reason = faultOf(history[i], i + 1, head);
    if (reason) return { ok: false, entries: history.length, firstBad: i + 1, reason, head };
    head = history[i].hash;
  }
  return { ok: true, entries: history.length, firstBad: null, reason: null, head };
}

function faultOf(entry: unknown, n: number, prev: string): Verified['reason'] {
  if (!isRecord(entry) || typeof entry.hash !== 'string') return 'shape';
  if (entry.n !== n) return 'number';
  if (entry.prev !== prev) return 'prev';
  return entryHash(prev, entry as unknown as Entry) === entry.hash ? null : 'hash';
}

/// A history from stored data of any shape. It is only read here, not verified.
export function readHistory(raw: unknown): Entry[] {
  if (!Array.isArray(raw)) return [];
  return raw.slice(0, HISTORY_LIMITS.entries).filter(isRecord).map(({ n, at, who, what, detail, prev, hash }) => ({
    n: typeof n === 'number' && Number.isFinite(n) ? n : 0,
    at: cut(at, 40),
    who: cut(who, HISTORY_LIMITS.who),
    what: cut(what, HISTORY_LIMITS.what),
    detail: cut(detail, HISTORY_LIMITS.detail),
    prev: cut(prev, DIGEST_LENGTH),
    hash: cut(hash, DIGEST_LENGTH),
  }));
}

export interface BaselineOptions {
  id: string;
  name?: string;
  who?: string;
  at?: string | number | Date | null;
  n?: number;
}

export function makeBaseline(items: Readonly<Record<string, unknown>>, { id, name, who, at = null, n = 0 }: BaselineOptions): Baseline {
  const digests = Object.fromEntries(Object.keys(items).sort().map((key) => [key, digest(items[key])]));
  return { id: cut(id, 64), name: cut(name, 120), at: timeOf(at), who: cut(who, HISTORY_LIMITS.who).trim(), n, digest: digest(digests), items: digests };
}

export interface Compared {
  added: string[];
  removed: string[];
  changed: string[];
  same: number;
}

/// How the items of a baseline differ from those of an older one.
export function compareBaselines(older: Baseline['items'] | null | undefined, newer: Baseline['items'] | null | undefined): Compared {
  const [a, b] = [older ?? {}, newer ?? {}];
  const [before, after] = [Object.keys(a).sort(), Object.keys(b).sort()];
  const both = after.filter((id) => Object.hasOwn(a, id));
  const changed = both.filter((id) => a[id] !== b[id]);
  return {
    added: after.filter((id) => !Object.hasOwn(a, id)),
    removed: before.filter((id) => !Object.hasOwn(b, id)),
    changed,
    same: both.length - changed.length,
  };
}

function cut(value: unknown, n: number): string {
  return value === undefined || value === null ? '' : String(value).slice(0, n);
}
