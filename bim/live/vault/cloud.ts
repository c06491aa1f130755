/// Folders of a document server as places for a vault: a common one for people without a common drive. The server makes a
/// file only where none is, so that locks can be relied on.

import { type HostFile, hostFile, lastPart } from '../../../shell/files/host-file';
import { listOf, recordOf } from '../../write/rows';
import { changedMeanwhile, cleanRel, type VaultFolder } from './folder';

export interface CloudFolder {
  uuid: string;
  name: string;
  workspace: string;
}

export interface CloudPlace {
  base: string; // address of the service
  key: string;
}

/// What the service answered instead of what was asked for; 0 when there was no answer.
export class CloudError extends Error {
  constructor(readonly status: number) {
    super(`cloud: ${status}`);
  }
}

/// The address as people type it: the machine alone will do.
export function baseOf(typed: string): string {
  const address = typed.trim().replace(/\/+$/, '');
  const whole = /^https?:\/\//i.test(address) ? address : `http://${address}`;
  return /^https?:\/\/[^/]+$/i.test(whole) ? `${whole}/api/v1/documents` : whole;
}

const MOST = 100; // folders offered
const encoded = (path: string) => path.split('/').map(encodeURIComponent).join('/');

const NOTHING = 204; // there is no such file

async function ask({ base, key }: CloudPlace, path: string, options: RequestInit = {}): Promise<Response> {
  const headers = { authorization: `Bearer ${key}`, ...(options.headers as Record<string, string> | undefined) };
  const response = await fetch(`${base}/${path}`, { credentials: 'omit', ...options, headers }).catch(() => null);
  if (!response?.ok) throw new CloudError(response?.status ?? 0);
  return response;
}

export async function cloudFolders(place: CloudPlace): Promise<CloudFolder[]> {
  const { data } = recordOf(await (await ask(place, 'folders')).json().catch(() => null));
  return listOf(recordOf(data).folders).slice(0, MOST).flatMap((raw): CloudFolder[] => {
    const { uuid, name, workspace } = recordOf(raw);
    return typeof uuid === 'string' && uuid ? [{ uuid, name: String(name ?? uuid), workspace: String(workspace ?? '') }] : [];
  });
}

export function cloudFolder(place: CloudPlace, { uuid, name, workspace }: CloudFolder): VaultFolder {
  const of = (path: string) => `${encodeURIComponent(uuid)}/${encoded(cleanRel(path))}`;
  /// False when the file is not in the state that the headers ask for.
  const put = async (path: string, bytes: Uint8Array, headers: Record<string, string>) => {
    const { data } = recordOf(await (await ask(place, of(path), { method: 'PUT', body: new Blob([bytes as Uint8Array<ArrayBuffer>]), headers })).json());
    return recordOf(data).done !== false;
  };
  const self: VaultFolder = {
    label: [workspace, name].filter(Boolean).join(' / '),
    exclusive: true,
    remote: true,
    async read(path, stamped) {
      const response = await ask(place, of(path));
      if (response.status === NOTHING) return null;
      stamped?.(response.headers.get('etag') ?? '');
      return new Uint8Array(await response.arrayBuffer());
    },
    async stamp(path) {
      const response = await ask(place, of(path), { method: 'HEAD' });
      return response.status === NOTHING ? null : response.headers.get('etag');
    },
    async write(path, bytes, known) {
      if (!(await put(path, bytes, known ? { 'if-match': known } : {}))) throw changedMeanwhile(path);
    },
    create: (path, bytes) => put(path, bytes, { 'if-none-match': '*' }),
    remove: async (path) => void (await ask(place, of(path), { method: 'DELETE' })),
    async list(path) {
      const { data } = recordOf(await (await ask(place, `${path ? of(path) : encodeURIComponent(uuid)}?list`)).json());
      return listOf(recordOf(data).entries).flatMap((raw) => {
        const { name: entry, dir } = recordOf(raw);
        return typeof entry === 'string' ? [{ name: entry, dir: dir === true }] : [];
      });
    },
    file: async (path) => fileAt(path),
  };
  const fileAt = (path: string, stamp = ''): HostFile =>
    hostFile({
      name: lastPart(path),
      writable: true,
      stamp,
      read: async (stamped) => (await self.read(path, stamped)) ?? Promise.reject(new CloudError(404)),
      write: async (bytes, known) => {
        await self.write(path, bytes, known);
        return fileAt(path, (await self.stamp!(path)) ?? '');
      },
    });
  return self;
}
