/// Which units a person wants offered, and which one of each kind is their default. The record is shared
/// by all pages of the suite; each of them hears of a change.

import { dispose, type Dispose } from '../../base/dispose';
import { unit, UNIT_KINDS, unitsOf, type UnitKind } from './table';

export const UNITS_KEY = 'wj-units';
export const UNITS_EVENT = 'wj-units-changed';

export interface UnitPreferences {
  on: Partial<Record<UnitKind, string[]>>; // in the table's order
  star: Partial<Record<UnitKind, string>>;
}

/// The last reading, reused while the stored text is the same.
let memory: { raw: string | null; value: UnitPreferences } | null = null;

/// A store that can't be written keeps the change in this page.
let unstored: string | null | undefined;

export function read(): UnitPreferences {
  const raw = stored();
  if (memory?.raw !== raw || !memory) memory = { raw, value: clean(raw) };
  return structuredClone(memory.value);
}

export function write({ on, star }: UnitPreferences): void {
  const empty = !Object.keys(on).length && !Object.keys(star).length;
  const raw = empty ? null : JSON.stringify({ v: 1, on, star });
  unstored = undefined;
  try {
    if (raw === null) localStorage.removeItem(UNITS_KEY);
    else localStorage.setItem(UNITS_KEY, raw);
  } catch {
    unstored = raw;
  }
  memory = null;
  if (typeof dispatchEvent === 'function') dispatchEvent(new Event(UNITS_EVENT));
}

export function setOn(id: string, wanted: boolean): void {
  const entry = unit(id);
  if (!entry) return;
  const { on, star } = read();
  const chosen = new Set(on[entry.kind]);
  if (wanted) chosen.add(id);
  else chosen.delete(id);
  on[entry.kind] = inOrder(entry.kind, chosen);
  if (!chosen.size) delete on[entry.kind];
  if (!wanted && star[entry.kind] === id) delete star[entry.kind];
  write({ on, star });
}

/// What a person who has chosen nothing yet gets, by where they build.
export function offerUsualUnits(region = new Intl.Locale(globalThis.navigator?.language ?? 'en').maximize().region): void {
  if (stored() !== null) return;
  const feet = region === 'US' || region === 'LR' || region === 'MM';
  const on = feet
    ? { length: ['in', 'ft', 'ft-in'], area: ['ft2', 'acre'], volume: ['ft3', 'yd3'], angle: ['deg'] }
    : { length: ['mm', 'cm', 'm'], area: ['m2', 'ha'], volume: ['l', 'm3'], angle: ['deg'] };
  write({ on, star: feet ? { length: 'ft-in', area: 'ft2', volume: 'ft3' } : { length: 'mm', area: 'm2', volume: 'm3' } });
}

export interface UnitOffer {
  offer?: string[]; // the units that make sense here
  keep?: string[]; // units in use, offered whatever the person turned on
}

/// The units to offer, in the table's order. There is always one when there is an offer.
export function choices(kind: UnitKind, { offer, keep = [] }: UnitOffer = {}): string[] {
  const on = read().on[kind] ?? [];
  const wanted = new Set([...on.filter((id) => !offer || offer.includes(id)), ...keep]);
  const found = inOrder(kind, wanted);
  return found.length || !offer?.length ? found : [offer[0]];
}

/// Runs on every change, made in this page or in another. Gives what ends it.
export function onUnitsChange(callback: () => void): Dispose {
  if (typeof addEventListener !== 'function') return () => {};
  const elsewhere = (event: StorageEvent) => {
    if (event.key !== UNITS_KEY && event.key !== null) return;
    memory = null;
    callback();
  };
  addEventListener(UNITS_EVENT, callback);
  addEventListener('storage', elsewhere);
  return dispose(
    () => removeEventListener(UNITS_EVENT, callback),
    () => removeEventListener('storage', elsewhere),
  );
}

function stored(): string | null {
  if (unstored !== undefined) return unstored;
  try {
    return localStorage.getItem(UNITS_KEY);
  } catch {
    return null;
  }
}

function clean(raw: string | null): UnitPreferences {
  const found: UnitPreferences = { on: {}, star: {} };
  let record: { on?: Record<string, unknown>; star?: Record<string, unknown> } | null = null;
  try {
    record = JSON.parse(raw ?? 'null');
  } catch {
    // a broken record reads as empty
  }
  for (const kind of UNIT_KINDS) {
    const ids = record?.on?.[kind];
    const on = Array.isArray(ids) ? inOrder(kind, new Set(ids)) : [];
    if (on.length) found.on[kind] = on;
    const star = record?.star?.[kind];
    if (typeof star === 'string' && unit(star)?.kind === kind) found.star[kind] = star;
  }
  return found;
}

function inOrder(kind: UnitKind, ids: ReadonlySet<unknown>): string[] {
  return unitsOf(kind)
    .map((entry) => entry.id)
    .filter((id) => ids.has(id));
}
