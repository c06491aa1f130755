/// The page's one string catalogue. The build lays the texts into the document; those that the start
/// does not need stand in deferred groups, files that are read when a key of theirs is first asked for.
/// Nothing here fails: a key without a text comes back as itself.

import type { Text, Texts } from '../../base/texts';
import { english } from './english';

/// Reads a deferred group instead of the page, in tests and in hosts without one.
export type GroupLoader = (address: string, group: string) => unknown;

export interface Catalogue {
  locale: string;
  chain: string[];
  strings: Texts;
  deferred?: Record<string, string>; // group to the address of its file
  loaded: Set<string>; // groups read so far, also those whose file could not be read
  reading: Map<string, Promise<void>>; // groups on their way
  loader?: GroupLoader;
  syncLoads: number; // groups that a missing key had to wait for
}

const RIGHT_TO_LEFT = new Set(['ar', 'dv', 'fa', 'he', 'ps', 'ur']);

/// The group of all keys that have no group of their own name.
const COMMON_GROUP = 'more';

let state: Catalogue | null = null;

/// Keys that `t` found no text for since the last `init`.
export const missing = new Set<string>();

export function init(
  locale = 'en',
  chain?: string[],
  strings?: Texts,
  deferred?: Record<string, string>,
  loader?: GroupLoader,
): Catalogue {
  state = {
    locale,
    chain: chain ?? [locale],
    strings: strings ?? {},
    deferred: deferred && Object.keys(deferred).length ? { ...deferred } : undefined,
    loaded: new Set(),
    reading: new Map(),
    loader,
    syncLoads: 0,
  };
  missing.clear();
  if (typeof document !== 'undefined') {
    const root = document.documentElement;
    const direction = RIGHT_TO_LEFT.has(locale.split('-')[0].toLowerCase()) ? 'rtl' : 'ltr';
    if (root.lang !== locale) root.lang = locale;
    if (root.dir !== direction) root.dir = direction;
  }
  return state;
}

/// The catalogue, made on first use from the one that the document carries.
export function boot(): Catalogue {
  if (state) return state;
  const kept = embedded();
  return init(kept?.locale, kept?.chain, kept?.strings ?? { ...english }, kept?.deferred);
}

/// The text of a key in the page's language, with its {placeholders} filled in.
export function t(key: string, values?: Record<string, unknown>): string {
  const catalogue = boot();
  let entry = own(catalogue.strings, key);
  if (entry === undefined && catalogue.deferred) {
    readNow(catalogue, groupOf(catalogue, key));
    entry = own(catalogue.strings, key);
  }
  if (entry === undefined) missing.add(key);
  return (entry === undefined ? undefined : wordsOfText(entry, values, catalogue.locale)) ?? key;
}

/// A text of any catalogue in its right form, with its {placeholders} filled in.
export function wordsOfText(entry: Text, values: Record<string, unknown> | undefined, locale: string): string | undefined {
  const text = typeof entry === 'object' ? pluralForm(entry, values?.n, locale) : entry;
  return text === undefined ? undefined : fill(text, values);
}

/// Reads deferred groups ahead, so that no key has to wait for them. Without a name: all of them.
export async function preload(groups?: string | string[]): Promise<void> {
  const catalogue = boot();
  const names = groups === undefined ? Object.keys(catalogue.deferred ?? {}) : [groups].flat();
  await Promise.all(names.map((group) => readAhead(catalogue, group)));
}

/// The current catalogue. Add-ons write the keys of their own labels into its `strings`.
export function catalog(): { locale: string; strings: Texts } {
  return boot();
}

/// The locale for numbers and dates: the person's own region where they read the page's language.
export function formatLocale(): string {
  const { locale } = boot();
  const regional = globalThis.navigator?.languages?.find((tag) => tag.startsWith(`${locale}-`));
  return regional ?? locale;
}

/// Whether the catalogue has the key, also in a group that is still to be read.
export function has(key: string): boolean {
  const catalogue = boot();
  if (own(catalogue.strings, key) === undefined && catalogue.deferred) readNow(catalogue, groupOf(catalogue, key));
  return own(catalogue.strings, key) !== undefined;
}

declare global {
  // libraries that also run without the page ask here before they use their own English
  var wjI18n: { has: typeof has; t: typeof t; catalog: typeof catalog } | undefined;
  // the shell's own text lookup, for units that can be there before it
  var wjShellT: typeof t | undefined;
}
globalThis.wjI18n = { has, t, catalog };
globalThis.wjShellT = t;

function embedded(): Partial<Catalogue> | null {
  if (typeof document === 'undefined') return null;
  const nothing = { locale: 'en', strings: {} };
  try {
    const record: unknown = JSON.parse(document.getElementById('wj-lang')?.textContent ?? '');
    return isRecord(record) && isRecord(record.strings) ? (record as Partial<Catalogue>) : nothing;
  } catch {
    return nothing;
  }
}

function groupOf(catalogue: Catalogue, key: string): string {
  const first = key.split('.', 1)[0];
  return own(catalogue.deferred, first) === undefined ? COMMON_GROUP : first;
}

function readAhead(catalogue: Catalogue, group: string): Promise<void> | undefined {
  const address = own(catalogue.deferred, group);
  if (address === undefined || catalogue.loaded.has(group)) return undefined;
  let reading = catalogue.reading.get(group);
  if (!reading) {
    const file = catalogue.loader ? attempt(() => catalogue.loader?.(address, group)) : fetchJson(address);
    reading = file.then((strings) => lay(catalogue, group, strings));
    catalogue.reading.set(group, reading);
  }
  return reading;
}

/// `t` must answer at once, so this request blocks the page; `preload` is there to avoid it.
function readNow(catalogue: Catalogue, group: string): void {
  const address = own(catalogue.deferred, group);
  if (address === undefined || catalogue.loaded.has(group)) return;
  catalogue.syncLoads++;
  try {
    if (catalogue.loader) return lay(catalogue, group, catalogue.loader(address, group));
    const request = new XMLHttpRequest();
    request.open('GET', address, false);
    request.send();
    lay(catalogue, group, request.status === 200 ? JSON.parse(request.responseText) : null);
  } catch {
    lay(catalogue, group, null);
  }
}

/// A file that could not be read counts as read, so that its keys do not ask for it again.
function lay(catalogue: Catalogue, group: string, strings: unknown): void {
  catalogue.loaded.add(group);
  if (!isRecord(strings)) return;
  for (const [key, text] of Object.entries(strings)) {
    if (typeof text === 'string' || isRecord(text)) catalogue.strings[key] ??= text as Text;
  }
}

async function fetchJson(address: string): Promise<unknown> {
  return attempt(async () => {
    const answer = await fetch(address, { credentials: 'same-origin' });
    return answer.ok ? answer.json() : null;
  });
}

async function attempt(read: () => unknown): Promise<unknown> {
  try {
    return await read();
  } catch {
    return null;
  }
}

const rules = new Map<string, Intl.PluralRules | null>();

function pluralForm(forms: Record<string, string>, n: unknown, locale: string): string | undefined {
  const exact = n === undefined || n === null ? undefined : own(forms, `=${String(n)}`);
  return exact ?? own(forms, n === undefined || n === null ? 'other' : category(Number(n), locale)) ?? own(forms, 'other');
}

function category(n: number, locale: string): string {
  if (!rules.has(locale)) {
    try {
      rules.set(locale, new Intl.PluralRules(locale));
    } catch {
      rules.set(locale, null);
    }
  }
  return rules.get(locale)?.select(n) ?? 'other';
}

function fill(text: string, values?: Record<string, unknown>): string {
  return text.replace(/\{\{|\}\}|\{([A-Za-z_]\w*)\}/g, (found, name?: string) => {
    if (name === undefined) return found[0];
    const value = own(values, name);
    return value === undefined || value === null ? found : String(value);
  });
}

/// A key such as "constructor" must not find what every object has.
function own<T>(record: Record<string, T> | undefined, key: string): T | undefined {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
