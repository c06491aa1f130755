/// Shared documents for people who have no common drive: each folder inside the given one is offered to all who have the
/// key, to read, to write and to make files where none is. What the documents mean is up to those who write them.
///
///   GET    /api/v1/documents/folders          the folders
///   GET    /api/v1/documents/FOLDER/PATH      a file, with its state as "etag", or 204 without one; with "?list" what
///                                             is in a folder
///   HEAD   …                                  its state alone
///   PUT    …                                  with "if-none-match: *" only where there is none, with "if-match" only
///                                             while it is in that state; the answer tells whether it was "done"
///   DELETE …

import { mkdir, realpath } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename, dirname, join, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { ChangedFile, createFile, fileStamp, listDir, readStream, realPath, removeFile, writeFile } from './files';
import { type Asked, fail, json, type OfficeService, type ServiceOptions, startService } from './office-service';

export const DOCUMENTS_PORT = 47392;
const BASE = '/api/v1/documents/';

export async function startDocuments(options: ServiceOptions): Promise<OfficeService> {
  const root = await realpath(options.folder);

  const folders = async () => ((await listDir(root)) ?? []).filter(({ name, dir }) => dir && !name.startsWith('.')).map(({ name }) => ({ uuid: name, name, workspace: basename(root) }));
  /// The place on the disk, or null when it isn't inside one of the folders, links followed.
  const placeOf = async ([shared, ...names]: readonly string[]): Promise<string | null> => {
    const clean = [shared, ...names].every((name) => name && name !== '.' && name !== '..' && !/[\\/\p{Cc}]/u.test(name));
    if (!clean || !(await folders()).some(({ uuid }) => uuid === shared)) return null;
    const inside = join(root, shared);
    const place = await realPath(join(inside, ...names));
    return place === inside || place.startsWith(inside + sep) ? place : null;
  };

  async function answer({ request, response, url, admitted }: Asked): Promise<void> {
    response.setHeader('access-control-expose-headers', 'etag');
    const { method } = request;
    if (!admitted) return fail(response, 401);
    if (!url.pathname.startsWith(BASE)) return fail(response, 404);
    const names = url.pathname.slice(BASE.length).split('/').filter(Boolean).map(decodeURIComponent);
    if (names.length === 1 && names[0] === 'folders') return json(response, { data: { folders: await folders() } });
    const place = names.length ? await placeOf(names) : null;
    if (!place) return fail(response, 404);
    if (url.searchParams.has('list')) return json(response, { data: { entries: (await listDir(place)) ?? [] } });
    if (names.length < 2) return fail(response, 405);
    if (method === 'PUT') return put(request, response, place);
    if (method === 'DELETE') return void (await removeFile(place), response.writeHead(204).end());
    const stamp = await fileStamp(place);
    if (!stamp) return void response.writeHead(204).end();
    if (method === 'HEAD') return void response.writeHead(200, { etag: stamp }).end();
    const { size, stamp: read, stream } = await readStream(place);
    response.writeHead(200, { etag: read, 'content-length': size, 'content-type': 'application/octet-stream', 'cache-control': 'no-store' });
    await pipeline(stream, response);
  }

  async function put(request: IncomingMessage, response: ServerResponse, place: string): Promise<void> {
    const { headers } = request;
    const size = Number(headers['content-length']);
    if (!(size >= 0)) return fail(response, 411);
    await mkdir(dirname(place), { recursive: true });
    // a refusal must leave the request open, or the page would never hear of it
    const bytes = request.iterator({ destroyOnReturn: false });
    if (headers['if-none-match'] === '*') return json(response, { data: { done: await createFile(place, size, bytes) } });
    try {
      response.setHeader('etag', await writeFile(place, size, bytes, headers['if-match']));
      json(response, { data: { done: true } });
    } catch (error) {
      if (!(error instanceof ChangedFile)) throw error;
      request.resume();
      json(response, { data: { done: false } });
    }
  }

  return startService(options, { methods: 'GET, HEAD, PUT, DELETE', headers: 'if-match, if-none-match' }, answer);
}
