/// What the library service and outside feeds offer: their lists, and single items, which are checked before anybody can
/// place them.

import { refuse, Refusal } from '../../base/refusal';
import { parseChangelogMarkdown, type ChangelogEntry } from '../../formats/documents/changelog';
import { getJson, libraryBase, libraryPlaces, libraryToken, type Asked } from '../core/library-service';
import { cleanItem, cleanText, itemHash, localizedItem, validateItem, type LibraryItem } from '../write/library-item';
import { listOf, recordOf } from '../write/rows';
import type { HeldItem } from './placed';

export const PER_PAGE = 24;

export interface OnlineEntry {
  uuid: string;
  name: string;
  maker: string;
  model: string;
  category: string;
  license: string;
  kind: string;
  preview: string; // address, or empty
  withdrawn: boolean;
  team: boolean; // shared with the person's team
  mine: boolean;
  base: string; // of the service or feed that it came from
  folder: string;
  tags: string[];
}

export interface OnlineItem extends HeldItem {
  version: number;
  withdrawn: boolean;
}

const text = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? cleanText(value, 400) : '');

/// A row of a list; null without a name or its identity.
export function entryOfRow(raw: unknown, base: string): OnlineEntry | null {
  const row = recordOf(raw);
  const [uuid, name] = [text(row.uuid), text(row.name)];
  if (!uuid || !name) return null;
  return {
    uuid, name, base,
    maker: text(row.maker), model: text(row.model), category: text(row.category), license: text(row.license), kind: text(row.kind),
    preview: safeAddress(row.preview_url, base),
    withdrawn: row.status === 'withdrawn', team: row.visibility === 'team', mine: row.visibility === 'private',
    folder: typeof row.folder === 'string' ? row.folder : '',
    tags: listOf(row.tags).filter((tag): tag is string => typeof tag === 'string'),
  };
}

/// An address on the origin of the page or of whoever gave it, or one that is encrypted.
function safeAddress(given: unknown, base: string): string {
  if (typeof given !== 'string' || !given) return '';
  const page = globalThis.location?.origin ?? 'http://localhost';
  try {
    const from = new URL(base, page);
    const { protocol, origin, href } = new URL(given, from);
    return protocol === 'https:' || origin === page || (origin === from.origin && protocol === 'http:') ? href : '';
  } catch {
    return '';
  }
}

export interface ListRequest {
  base?: string;
  search?: string;
  itemClass?: string;
  kind?: string;
  mine?: boolean;
  page?: number;
  per?: number;
  locale?: string;
}

export async function listOnline({ base = libraryBase(), search, itemClass, kind, mine, page = 1, per = PER_PAGE, locale }: ListRequest, asked: Asked = {}): Promise<{ entries: OnlineEntry[]; total: number }> {
  const query = new URLSearchParams({ per: String(per), page: String(page), ...(locale && { lang: locale }), ...(search && { q: search }), ...(itemClass && { class: itemClass }), ...(kind && { kind }), ...(mine && { mine: '1' }) });
  const answer = await getJson(`/items?${query.toString()}`, { ...asked, base });
  const { items, total } = recordOf(answer);
  if (!Array.isArray(items) && !Array.isArray(answer)) refuse('lib.err.notjson');
  const entries = listOf(items ?? answer).flatMap((row) => entryOfRow(row, base) ?? []);
  return { entries, total: Number.isInteger(total) ? Number(total) : entries.length };
}

/// What the service says of an item without the item itself.
async function recordAt(uuid: string, base: string, asked: Asked) {
  const { item, stretch } = recordOf(await getJson(`/items/${encodeURIComponent(uuid)}`, { ...asked, base }));
  const record = recordOf(item);
  const version = Number(record.version);
  if (!Number.isInteger(version) || version < 1) refuse('lib.err.noversion');
  return { record, version, stretch: listOf(record.stretch ?? stretch).filter((axis): axis is string => typeof axis === 'string') };
}

export const currentVersion = async (uuid: string, asked: Asked = {}): Promise<number> => (await recordAt(uuid, libraryBase(), asked)).version;

/// An item in its present version, in the person's language. One that fails its check is refused in words.
export async function loadOnline({ uuid, base }: Pick<OnlineEntry, 'uuid' | 'base'>, locale = 'en', asked: Asked = {}): Promise<OnlineItem> {
  const { record, version, stretch } = await recordAt(uuid, base, asked);
  const raw = repaired(await getJson(`/items/${encodeURIComponent(uuid)}/${version}/item.json`, { ...asked, base }));
  const { errors } = validateItem(raw);
  if (errors.length) throw Object.assign(new Refusal('lib.err.damaged'), { message: `${errors[0].path}: ${errors[0].message}` });
  const item = localizedItem({ ...cleanItem(raw), uuid, version }, locale);
  const service = base === libraryBase();
  return {
    item, version, withdrawn: record.status === 'withdrawn', free: true,
    meta: { library: service ? 'bestwyn' : base, sha256: item.provenance?.sha256 || itemHash(item), stretch },
  };
}

/// The service may send a record without members as an empty list.
function repaired(raw: unknown): Record<string, unknown> {
  const item = { ...recordOf(raw) };
  const mend = (of: Record<string, unknown>, names: readonly string[]) => {
    for (const name of names) if (Array.isArray(of[name]) && !of[name].length) of[name] = {};
  };
  mend(item, ['source_attrs', 'params', 'ifc', 'license', 'provenance']);
  const params = { ...recordOf(item.params) };
  mend(params, ['elec', 'plumb']);
  return { ...item, params };
}

/// The change log of a kit, as a list or as Markdown.
export function changesOf({ kit }: Pick<LibraryItem, 'kit'>): ChangelogEntry[] {
  const log: unknown = kit?.changelog;
  if (typeof log === 'string') return parseChangelogMarkdown(log).changelog;
  return listOf(log).flatMap((each): ChangelogEntry[] => {
    const { version, date, ...lists } = recordOf(each);
    const lines = (value: unknown) => listOf(value).flatMap((line) => text(line) || []);
    const [added, changed, fixed] = [lines(lists.added), lines(lists.changed), lines(lists.fixed)];
    return text(version) ? [{ version: text(version), date: text(date), ...(added.length && { added }), ...(changed.length && { changed }), ...(fixed.length && { fixed }) }] : [];
  });
}

/// The items of a quick kit as a list shows them.
export const membersOf = ({ kit }: Pick<LibraryItem, 'kit'>, base: string, nameless: string): OnlineEntry[] =>
  listOf(kit?.members).flatMap((member) => entryOfRow({ kind: 'equipment', ...recordOf(member), name: text(recordOf(member).name) || nameless }, base) ?? []);

// What a signed-in person keeps there

export async function fileOwn({ uuid }: Pick<OnlineEntry, 'uuid'>, folder: string, tags: string): Promise<{ folder: string; tags: string[] }> {
  const answer = recordOf(await getJson('/my-items', { options: { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify({ action: 'file', uuid, folder, tags }) } }));
  return { folder: text(answer.folder), tags: listOf(answer.tags).filter((tag): tag is string => typeof tag === 'string') };
}

export const removeOwn = ({ uuid }: Pick<OnlineEntry, 'uuid'>) => getJson(`/my-items?uuid=${encodeURIComponent(uuid)}`, { options: { method: 'DELETE' } });

const LABEL = 200; // characters of a model's name

/// Tells the service that one of its items was used, for whoever is signed in. Nothing waits for it.
export function registerUse({ item: { uuid, version }, meta: { library } }: HeldItem, model: string): void {
  if (!uuid || library !== 'bestwyn' || !libraryToken()) return;
  const body = JSON.stringify({ uuid, version, app: 'halvyn', file_label: model.slice(0, LABEL) });
  void getJson('/uses', { options: { method: 'POST', headers: { 'content-type': 'application/json' }, body } }).catch(() => undefined);
}

/// The places to look in, by what a person calls them.
export const feedName = (address: string): string => {
  try {
    return new URL(address, 'http://localhost').host;
  } catch {
    return address;
  }
};
export const feeds = (): string[] => libraryPlaces().feeds;
