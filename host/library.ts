/// The library of an office: the items of a folder, offered to all who reach this machine as the suite's library service
/// offers its own. Each item is a JSON file, with a picture of the same name beside it if there is one.
///
/// Everybody may look. What is in the folder "mine" is for those who have the library's key; so is filing it.

import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { type Asked, fail, json, type OfficeService, type ServiceOptions, startService } from './office-service';

/**
 * Each request is answered from the disk as it stands; no list of items is held between requests.
 * `startService` checks the key and hands the request to `answer`, which picks the handler by the
 * first part of the path. Reading items, building rows and filing are closures over the two
 * folders, so they share the paths but no other state. Filing lives apart from the items, in one
 * JSON file keyed by uuid: `own` rewrites it, and `list` merges it into the rows.
 */
export const LIBRARY_PORT = 47391;
const BASE = '/api/v1/library';
const FILING = 'filing.json'; // in the folder "mine"
const MOST = 100; // rows of one answer
const LONGEST = 10_000; // characters of a request
/**
 * The order counts: where an item has several pictures, the first ending found wins, both in
 * `rowOf` and in `sendPicture`.
 */
const PICTURES = ['.png', '.jpg', '.webp'];

type Json = Record<string, unknown>;
interface Kept {
  /**
   * `read` fills the uuid in, so lookups can rely on it.
   */
  item: Json & { uuid: string };
  file: string;
  own: boolean;
}

const words = (value: unknown): string => (typeof value === 'string' ? value : '');
/**
 * Null, arrays and plain values become an empty record, so callers can take fields from parsed
 * JSON without checking it first.
 */
const recordOf = (value: unknown): Json => (typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Json) : {});
/**
 * Anything but a positive whole number counts as 1: 0, -3, 2.5, NaN and the text "2" alike.
 */
const whole = (value: unknown): number => (Number.isInteger(value) && Number(value) > 0 ? Number(value) : 1);

/// Symbols have no body, types are what elements are made of, and all else is an asset.
const classOf = ({ kind }: Json): string => (kind === 'symbol' ? 'symbol' : kind === 'type' || kind === 'family' ? 'type' : 'asset');

export function startLibrary(options: ServiceOptions): Promise<OfficeService> {
  const { folder } = options;
  const mine = join(folder, 'mine');

  const read = async (from: string, own: boolean): Promise<Kept[]> => {
    // A folder that can't be read counts as empty. Sorting keeps the order steady between
    // requests, which paging in `list` needs.
    const names = (await readdir(from).catch(() => [])).filter((name) => name.endsWith('.json') && name !== FILING).sort();
    return (await Promise.all(names.map(async (name): Promise<Kept[]> => {
      const file = join(from, name);
      const item = recordOf(parsed(await readFile(file, 'utf8')));
      // What is not JSON or has no name is dropped here. Without a uuid the file name serves:
      // desk.json becomes "desk".
      return words(item.name) ? [{ item: { ...item, uuid: words(item.uuid) || basename(name, '.json') }, file, own }] : [];
    }))).flat();
  };
  // Public items come first, so `find` in `answer` takes the public one if a uuid is in both
  // folders.
  const all = async (signedIn: boolean) => [...(await read(folder, false)), ...(signedIn ? await read(mine, true) : [])];
  const filing = async () => recordOf(parsed(await readFile(join(mine, FILING), 'utf8').catch(() => '')));

  const rowOf = ({ item, own, file }: Kept, filed: Json, pictures: ReadonlySet<string>): Json => {
    const { uuid, name, maker, model, category, license, kind, status } = item;
    // `pictures` holds full paths, so a picture in one folder is not taken for that of a namesake
    // in the other.
    const picture = PICTURES.map((ending) => file.replace(/json$/, ending.slice(1))).find((path) => pictures.has(path));
    const { folder: place = '', tags = [] } = recordOf(filed[uuid]);
    return {
      uuid, name, maker, model, category, license: words(recordOf(license).id), kind, status, version: whole(item.version),
      visibility: own ? 'private' : 'public', item_url: `${BASE}/items/${encodeURIComponent(uuid)}/${whole(item.version)}/item.json`,
      ...(picture && { preview_url: `${BASE}/pictures/${encodeURIComponent(uuid)}` }), ...(own && { folder: place, tags }),
    };
  };

  async function answer({ request, response, url, admitted: signedIn }: Asked): Promise<void> {
    // A wrong key is refused even for public items; only a request without the header goes on as a
    // guest.
    if (request.headers.authorization && !signedIn) return fail(response, 401, 'This key is not the library’s.');
    const path = url.pathname.startsWith(`${BASE}/`) ? url.pathname.slice(BASE.length + 1).split('/').map(decodeURIComponent) : [''];
    const [what, uuid, version, file] = path;
    if (request.method === 'POST' && what === 'uses') return signedIn ? json(response, {}) : fail(response, 401, 'Sign in first.');
    if (what === 'my-items') return signedIn ? own(request, response, url.searchParams) : fail(response, 401, 'Sign in first.');
    if (request.method !== 'GET') return fail(response, 405, 'This can’t be asked of a library.');
    // Without the key, own items are not even read, so asking for one gives the same 404 as an
    // unknown uuid.
    const known = await all(signedIn);
    if (what === 'items' && !uuid) return json(response, { data: await list(known, url.searchParams) });
    const found = known.find(({ item }) => item.uuid === uuid);
    if (!found) return fail(response, 404, 'There is no such item.');
    const { item } = found;
    if (what === 'pictures') return sendPicture(response, found);
    if (what !== 'items') return fail(response, 404, 'There is nothing here.');
    // One version exists per item, the one in its file; an item that states none answers to 1.
    if (file === 'item.json') return Number(version) === whole(item.version) ? json(response, item) : fail(response, 404, 'There is no such version.');
    const { stretch, status, license } = item;
    return json(response, { data: { item: { uuid: item.uuid, name: item.name, version: whole(item.version), status, license }, stretch } });
  }

  async function list(known: readonly Kept[], asked: URLSearchParams): Promise<Json> {
    const search = (asked.get('q') ?? '').toLowerCase().split(/\s+/).filter(Boolean);
    const fits = ({ item, own: private_ }: Kept): boolean => {
      // The fields are joined, so the words of a search may be spread over them: "oak desk" finds
      // a desk whose maker has "oak" in its name.
      const said = [item.name, item.maker, item.model, item.category].map(words).join(' ').toLowerCase();
      // A filter that is absent or empty lets everything through. The category matches by its
      // beginning, the others exactly.
      return search.every((word) => said.includes(word))
        && (!asked.get('category') || words(item.category).startsWith(asked.get('category')!))
        && (!asked.get('class') || classOf(item) === asked.get('class'))
        && (!asked.get('kind') || item.kind === asked.get('kind'))
        && (!asked.get('mine') || private_);
    };
    const found = known.filter(fits);
    const per = Math.min(MOST, whole(Number(asked.get('per') ?? 24)));
    // Pages count from 1: page 3 with 24 rows starts at index 48. Past the end the rows are empty,
    // but `total` still counts all that fit.
    const from = (whole(Number(asked.get('page') ?? 1)) - 1) * per;
    const [filed, pictures] = [await filing(), new Set((await Promise.all([folder, mine].map(async (each) => (await readdir(each).catch(() => [])).map((name) => join(each, name))))).flat())];
    return { items: found.slice(from, from + per).map((each) => rowOf(each, filed, pictures)), total: found.length };
  }

  /// Filing a person's own items, and taking one away.
  async function own(request: IncomingMessage, response: ServerResponse, asked: URLSearchParams): Promise<void> {
    const said = request.method === 'POST' ? await text(request) : '';
    // A uuid in the body goes before the one in the address. A body that is too long or not JSON
    // counts as empty.
    const { uuid = asked.get('uuid'), folder: place, tags } = recordOf(said.length <= LONGEST ? parsed(said) : null);
    // Only "mine" is searched, so public items can't be filed or removed here, even with the key.
    const found = (await read(mine, true)).find(({ item }) => item.uuid === uuid);
    if (!found) return fail(response, 404, 'There is no such item.');
    const filed = await filing();
    if (request.method === 'DELETE') {
      await rm(found.file);
      delete filed[found.item.uuid];
    } else {
      // Tags come as one text: "oak, desk,,oak" is kept as "oak" and "desk".
      const list = words(tags).split(',').map((tag) => tag.trim()).filter(Boolean);
      filed[found.item.uuid] = { folder: words(place).trim(), tags: [...new Set(list)] };
    }
    await writeFile(join(mine, FILING), JSON.stringify(filed, null, 1));
    json(response, { data: recordOf(filed[found.item.uuid]) });
  }

  return startService(options, { methods: 'GET, POST, DELETE' }, answer);
}

/**
 * The endings are tried in turn, and a file that can't be read counts as absent.
 */
async function sendPicture(response: ServerResponse, { file }: Kept): Promise<void> {
  for (const ending of PICTURES) {
    const bytes = await readFile(file.replace(/\.json$/, ending)).catch(() => null);
    if (bytes) return void response.writeHead(200, { 'content-type': `image/${ending === '.jpg' ? 'jpeg' : ending.slice(1)}` }).end(bytes);
  }
  fail(response, 404, 'There is no picture.');
}

/**
 * Gives null instead of throwing, which `recordOf` then turns into an empty record.
 */
function parsed(said: string): unknown {
  try {
    return JSON.parse(said);
  } catch {
    return null;
  }
}
