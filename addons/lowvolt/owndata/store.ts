/// Tables that a person brings along: read, shown with what is wrong line by line, and kept under a name, in their
/// account where the application offers one, else on this device.

import type { AddonApi } from '../../../shell/addons/api';
import { parseCapacity } from '../lib/cable';
import { parsePoints } from '../lib/devices';
import { parseGroupTable } from '../lib/trayfill';
import { fieldsOf, listOf, text, type LineFault } from '../lib/values';

export type Format = 'capacity' | 'curve' | 'group';

export interface OwnProblem {
  line: number; // 0: about no line
  message: string;
  code?: string;
  about?: string;
}

export interface Parsed {
  ok: boolean;
  format: Format;
  name: string;
  summary: string[];
  problems: OwnProblem[];
  text: string;
}

export interface Kept {
  id: string;
  format: Format;
  name: string;
  sourceName: string;
  source: { title: string; edition: string; note: string };
  text: string;
  at: string;
}

type Words = (key: string, values?: Record<string, unknown>) => string;

/**
 * Brings three parsers with different results to one shape, so that `parseOwn` needs no branch for
 * each format. `first` and `last` are the end rows in words, such as "16: 0.5" for a group row
 * with count 16 and factor 0.5. With no rows both are empty strings and `n` is 0.
 */
const READERS: Record<Format, (given: string) => { ok: boolean; errors: LineFault[]; first: string; last: string; n: number }> = {
  capacity(given) {
    const { ok, errors, rows } = parseCapacity(given);
    const said = (row?: { label: string; amps: number }) => (row ? `${row.label}: ${row.amps} A` : '');
    return { ok, errors, n: rows.length, first: said(rows[0]), last: said(rows.at(-1)) };
  },
  curve(given) {
    const { ok, errors, points } = parsePoints(given);
    const said = (point?: readonly number[]) => (point ? `${point[0]} A: ${point[1]} s` : '');
    return { ok, errors, n: points.length, first: said(points[0]), last: said(points.at(-1)) };
  },
  group(given) {
    const { ok, errors, rows } = parseGroupTable(given);
    const said = (row?: { count: number; factor: number }) => (row ? `${row.count}: ${row.factor}` : '');
    return { ok, errors, n: rows.length, first: said(rows[0]), last: said(rows.at(-1)) };
  },
};

/// A first remark names the table: "# Twin and earth, clipped direct".
export function parseOwn(format: Format, given: string, t: Words): Parsed {
  const { ok, errors, n, first, last } = READERS[format](given);
  // The name is at most 80 characters after a leading "#", blank lines before it allowed. A digit
  // right after the "#" rules it out: "#1 run" gives an empty name.
  const name = /^\s*#(?!\d)\s*(.{1,80})/.exec(given)?.[1].trim() ?? '';
  // The summary depends on rows having been read, not on `ok`, so a table with faults can still
  // show what was understood of it.
  return { ok, format, name, text: given, summary: n ? [t('owndata.rows', { n, first, last })] : [], problems: errors.map(({ line, text: said }) => ({ line, message: said, code: 'line', about: said })) };
}

export interface Backend {
  where(): 'account' | 'device';
  signedIn(): Promise<boolean>;
  list(format: string): Promise<Kept[]>;
  get(id: string): Promise<Kept | null>;
  put(record: Kept): Promise<unknown>;
  remove(id: string): Promise<unknown>;
}

type OwnData = Partial<Record<'signedIn' | 'list' | 'get' | 'put' | 'remove', (...given: unknown[]) => unknown>>;

/// The account, where the application offers one.
export function hostAccount(ownData: unknown): Backend | null {
  const host = fieldsOf(ownData) as OwnData;
  // `signedIn` and `list` are enough to count as an account. The other three aren't checked here:
  // calling one that is absent rejects its promise.
  if (typeof host.signedIn !== 'function' || typeof host.list !== 'function') return null;
  // Being async, this turns an immediate throw into a rejection, so callers have one way of
  // failing to handle.
  const call = async (name: keyof OwnData, ...given: unknown[]) => host[name]!(...given);
  return {
    where: () => 'account',
    // A failed question counts as signed out, which sends the store to the device instead of
    // failing.
    signedIn: () => call('signedIn').then((answer) => !!answer, () => false),
    list: (format) => call('list', format).then((found) => listOf(found).map(cleanKept)),
    get: (id) => call('get', id).then((found) => (found ? cleanKept(found) : null)),
    put: (record) => call('put', record),
    remove: (id) => call('remove', id),
  };
}

/**
 * Builds a new record field by field from whatever the account or the storage held, so unknown
 * fields drop out.
 */
function cleanKept(given: unknown): Kept {
  const { id, format, name, sourceName, source, text: body, at } = fieldsOf(given);
  const { title, edition, note } = fieldsOf(source);
  return { id: text(id), format: text(format) as Format, name: text(name), sourceName: text(sourceName), source: { title: text(title), edition: text(edition), note: text(note, 1000) }, text: text(body, 100_000), at: text(at, 40) };
}

const KEY = 'owndata';

function onDevice(storage: AddonApi['storage']): Backend {
  // One list under one key holds the records of all formats; `list` picks out those of the format
  // asked for.
  const all = () => listOf(storage.get(KEY)).map(cleanKept);
  const keep = (list: Kept[]) => {
    // `put` and `remove` are async, so this throw reaches their callers as a rejection whose
    // message is a key for a text.
    if (!storage.set(KEY, list)) throw new Error('owndata.err.full');
  };
  return {
    where: () => 'device',
    signedIn: async () => false,
    list: async (format) => all().filter((each) => each.format === format),
    get: async (id) => all().find((each) => each.id === id) ?? null,
    // Drops a record with the same id before adding, so ids stay unique and a replaced record
    // moves to the end.
    put: async (record) => keep([...all().filter(({ id }) => id !== record.id), record]),
    remove: async (id) => keep(all().filter((each) => each.id !== id)),
  };
}

export interface OwnDataStore {
  where(): 'account' | 'device';
  note(): '' | 'signedout';
  list(format: Format): Promise<Kept[]>;
  keep(format: Format, parsed: Parsed, meta: Pick<Kept, 'name' | 'sourceName' | 'source'>): Promise<{ where: 'account' | 'device'; fellBack: boolean }>;
  remove(id: string): Promise<void>;
}

export function ownDataStore(api: Pick<AddonApi, 'storage'> & { ownData?: unknown }): OwnDataStore {
  const device = onDevice(api.storage);
  const account = hostAccount(api.ownData);
  // Remembers the last answer, because `where` and `note` can't wait for one. With an account it
  // starts as true, and `list` and `keep` renew it.
  let signedIn = account !== null;
  return {
    where: () => (signedIn ? 'account' : 'device'),
    note: () => (account && !signedIn ? 'signedout' : ''),
    async list(format) {
      signedIn = !!account && (await account.signedIn());
      const here = await device.list(format);
      if (!signedIn) return here;
      // Records on the device stay in the list after signing in; without them, one that fell back
      // there would vanish from view.
      return [...(await account!.list(format)), ...here];
    },
    async keep(format, parsed, { name, sourceName, source }) {
      // A fresh id means that keeping the same table twice makes two records. A blank name gives
      // way to the one read from the table.
      const record: Kept = { id: crypto.randomUUID(), format, name: name.trim() || parsed.name, sourceName, source, text: parsed.text, at: new Date().toISOString() };
      signedIn = !!account && (await account.signedIn());
      if (signedIn) {
        // When the account refuses, the same record goes to the device. `fellBack` tells this from
        // plainly being signed out, where it is false; if the device refuses too, `keep` rejects.
        try {
          await account!.put(record);
          return { where: 'account', fellBack: false };
        } catch {
          await device.put(record);
          return { where: 'device', fellBack: true };
        }
      }
      await device.put(record);
      return { where: 'device', fellBack: false };
    },
    async remove(id) {
      // An id doesn't say where its record lies, so the device is looked at first, and the account
      // is asked only when it isn't there.
      if (await device.get(id)) await device.remove(id);
      else await account?.remove(id);
    },
  };
}
