/// Packs of regulations by country, from the library service of this origin. What is installed is kept in the browser
/// for every application of the suite, and asked for again every few hours. An answer that fails, is empty or doesn't
/// match its digest never takes the place of what is installed.

import { sha256 } from '../../../base/sha256';
import { cleanPack, type Pack } from '../../../engines/regulations';
import { libraryBase, readCapped } from '../../core/library-service';
import { finite, listOf, parsed, recordOf } from '../../write/rows';

const KEY = 'wj-regs:library';
/**
 * The time of the last refresh in milliseconds, apart from the record so that noting it doesn't
 * rewrite the packs.
 */
const CHECKED = 'wj-regs:checked';
const FORMAT = 'wj-regs-library';
const TIMEOUT_MS = 20_000;
const MAX_ANSWER_BYTES = 5_000_000;
const MAX_AGE_MS = 6 * 3_600_000;
const MOST_PACKS = 50;

type Fetch = (address: string, options?: RequestInit) => Promise<Response>;

export interface InstalledPack {
  pack: Pack;
  uuid: string;
  version: number | null;
  sha256: string;
  item_url: string;
}
export interface Region {
  name: string;
  installed_at: string;
  packs: InstalledPack[];
}
interface CountryRow {
  pack_id: string;
  uuid: string;
  version: number | null;
  sha256: string;
  item_url: string;
}

/**
 * Anything but a string becomes an empty one, so fields of an answer can be used without further
 * tests.
 */
const text = (value: unknown, most = 400): string => (typeof value === 'string' ? value.slice(0, most) : '');
const reason = (error: unknown): string => (error instanceof Error ? error.message : String(error));
const isCode = (code: string): boolean => /^[A-Z]{2}$/.test(code);

// ---- asking

async function bounded(address: string, ask: Fetch, timeoutMs: number, max: number): Promise<Uint8Array> {
  // One timer covers the request and the reading of its body, as it is cleared only when both are
  // over.
  const stop = new AbortController();
  const timer = setTimeout(() => stop.abort(new Error('timed out')), timeoutMs);
  try {
    const response = await ask(address, { credentials: 'omit', signal: stop.signal });
    // `fetch` doesn't reject for a status such as 503, so it is turned into an error here.
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    // The `await` keeps the reading inside this `try`; without it the timer would be cleared while
    // the body is still coming.
    return await readCapped(response, max);
  } catch (error) {
    // An abort can surface as different errors, depending on where it struck, so they are all
    // given the same words.
    throw stop.signal.aborted ? new Error('timed out') : error;
  } finally {
    clearTimeout(timer);
  }
}

const decoded = (bytes: Uint8Array): unknown => JSON.parse(new TextDecoder().decode(bytes));

export const boundedJson = async (address: string, ask: Fetch = (...given) => fetch(...given), { timeoutMs = TIMEOUT_MS, max = MAX_ANSWER_BYTES } = {}): Promise<unknown> => decoded(await bounded(address, ask, timeoutMs, max));

// ---- what is installed

export type RegsLibrary = ReturnType<typeof regsLibrary>;

export function regsLibrary({ storage, ask = (...given) => fetch(...given), now = Date.now }: { storage?: Pick<Storage, 'getItem' | 'setItem'>; ask?: Fetch; now?: () => number } = {}) {
  const place = () => storage ?? localStorage; // asked when it is needed: some pages have none
  // The last record written, used when the storage can't be reached or holds nothing.
  let memory = '';
  const stored = (): string => {
    try {
      return place().getItem(KEY) ?? memory;
    } catch {
      return memory;
    }
  };
  const load = (): Map<string, Region> => {
    const record = recordOf(parsed(stored()));
    // A record of another format or version counts as nothing installed.
    if (record.format !== FORMAT || record.version !== 1) return new Map();
    return new Map(
      Object.entries(recordOf(record.regions)).flatMap(([code, value]): [string, Region][] => {
        const { name, installed_at, packs } = recordOf(value);
        if (!isCode(code) || !Array.isArray(packs)) return [];
        const clean = packs.slice(0, MOST_PACKS).flatMap((each): InstalledPack[] => {
          const given = recordOf(each);
          // Packs are cleaned at each reading, as the storage may hold anything. One that names
          // another country is dropped, but its region stays in the map, perhaps with no packs.
          const { pack } = cleanPack(given.pack);
          return pack?.jurisdiction.country === code ? [{ pack, uuid: text(given.uuid), version: finite(given.version, null), sha256: text(given.sha256), item_url: text(given.item_url) }] : [];
        });
        return [[code, { name: text(name, 80) || code, installed_at: text(installed_at), packs: clean }]];
      }),
    );
  };
  const write = (regions: ReadonlyMap<string, Region>) => {
    // packs are cleaned again when they are read, from the names that documents use
    const plain = [...regions].map(([code, region]) => [code, { ...region, packs: region.packs.map(({ pack: { inForce, ...pack }, ...rest }) => ({ ...rest, pack: { ...pack, in_force: inForce } })) }]);
    // Set before the storage is tried, so a full or forbidden storage still leaves the packs
    // usable on this page.
    memory = JSON.stringify({ format: FORMAT, version: 1, regions: Object.fromEntries(plain) as object });
    try {
      place().setItem(KEY, memory);
    } catch {
      // it holds until the page closes
    }
  };
  const country = async (code: string): Promise<{ name: string; rows: CountryRow[] }> => {
    // The code becomes part of the address, so it is tested before anything is asked.
    if (!isCode(code)) throw new Error('a country has two letters');
    const answer = recordOf(await boundedJson(`${libraryBase()}/regulations/${code}`, ask));
    const rows = listOf(answer.packs).slice(0, MOST_PACKS).map((each): CountryRow => {
      const row = recordOf(each);
      // The digest is put in small letters because it is compared with computed ones as text.
      return { pack_id: text(row.pack_id), uuid: text(row.uuid), version: finite(row.version, null), sha256: text(row.sha256).toLowerCase(), item_url: text(row.item_url) };
    });
    return { name: text(answer.name, 80) || code, rows };
  };
  const countryPacks = async (code: string): Promise<CountryRow[]> => (await country(code)).rows;

  // All or nothing: the packs of a country are written only if every one of them arrived and
  // passed. Problems with a pack are collected in `failed`, while a list that can't be had throws.
  const install = async (code: string): Promise<{ ok: boolean; name: string; packs: InstalledPack[]; failed: string[] }> => {
    const { name, rows } = await country(code);
    const packs: InstalledPack[] = [];
    // An empty list is a failure in itself, or it would replace the installed packs with none.
    const failed: string[] = rows.length ? [] : ['no packs'];
    for (const { pack_id: id, uuid, version, sha256: digest, item_url } of rows) {
      try {
        const bytes = await bounded(`${libraryBase()}/items/${encodeURIComponent(uuid)}`, ask, TIMEOUT_MS, MAX_ANSWER_BYTES);
        // Taken over the bytes as they came, since JSON that was parsed and written again could
        // differ from them.
        if (digest && sha256(bytes) !== digest) throw new Error('the digest does not match');
        const { pack, errors } = cleanPack(decoded(bytes));
        if (!pack) throw new Error(errors[0]);
        // The document has to be the one the list promised, by its id and its country.
        if (pack.id !== id || pack.jurisdiction.country !== code) throw new Error('it is another pack');
        packs.push({ pack, uuid, version, sha256: digest, item_url });
      } catch (error) {
        failed.push(`${id}: ${reason(error)}`);
      }
    }
    const ok = !failed.length;
    // The record is read again here, after the waiting, so that countries installed or removed
    // meanwhile are not overwritten with an older state.
    if (ok) write(load().set(code, { name, installed_at: new Date(now()).toISOString(), packs }));
    return { ok, name, packs, failed };
  };

  return {
    countryPacks, install,
    remove(code: string) {
      const regions = load();
      // Writes only if the country was there.
      if (regions.delete(code)) write(regions);
    },
    installed: load,
    /// As documents that a store of packs takes.
    installedPacks: (): { pack: unknown; uuid: string; version: number | null }[] => [...load().values()].flatMap(({ packs }) => packs.map(({ pack: { inForce, ...pack }, uuid, version }) => ({ pack: { ...pack, in_force: inForce }, uuid, version }))),
    regionCodes: (): string[] => [...load().keys()],
    /// Calls when another page of this origin installs or removes something.
    onExternalChange(listener: () => void): () => void {
      // The browser sends this event to the other pages of the origin and not to the one that
      // wrote, so a page must follow its own changes itself.
      const heard = ({ key }: StorageEvent) => {
        if (key === KEY) listener();
      };
      addEventListener('storage', heard);
      return () => removeEventListener('storage', heard);
    },
    async refreshInstalled({ maxAgeMs = MAX_AGE_MS } = {}): Promise<{ checked: boolean; updated: string[]; failed: string[] }> {
      const [updated, failed]: string[][] = [[], []];
      try {
        // Without an earlier check this is 0, which makes any check due.
        const last = Number(place().getItem(CHECKED)) || 0;
        if (maxAgeMs > 0 && now() - last < maxAgeMs) return { checked: false, updated, failed };
        // Noted before asking, so a service that fails is left alone until the next interval too,
        // instead of being asked at every call.
        place().setItem(CHECKED, String(now()));
      } catch {
        // without storage every call asks
      }
      // `load` builds a new map, so the installations in this loop don't disturb the one it walks
      // through.
      for (const [code, region] of load()) {
        try {
          const rows = await countryPacks(code);
          // The same means as many packs, and for each row an installed one with its id, version
          // and digest. A row without a digest is compared by id and version. If only the digest
          // changed, the country is installed again.
          const same = rows.length === region.packs.length && rows.every((row) => region.packs.some(({ pack, version, sha256: digest }) => pack.id === row.pack_id && version === row.version && (!row.sha256 || row.sha256 === digest)));
          if (same) continue;
          const { ok, name, failed: why } = await install(code);
          if (ok) updated.push(name);
          else failed.push(`${region.name}: ${why[0]}`);
        } catch (error) {
          // One country that fails doesn't keep the others from being renewed, and its installed
          // packs stay.
          failed.push(`${region.name}: ${reason(error)}`);
        }
      }
      return { checked: true, updated, failed };
    },
  };
}
