/// What a folder's models say of themselves without being opened: whether each is whole, and which others it links.

import type { OrvaneDesktop } from '../../../base/desktop';
import type { HostFile } from '../../../shell/files/host-file';
import type { FolderFile } from './listing';

export type FileStatus = 'ok' | 'truncated' | 'error';
export type LinkState = 'found' | 'found_by_name' | 'library' | 'missing';

export interface FolderLink {
  name: string;
  state: LinkState;
  path?: string; // of the linked file, where it is found
}

export interface ModelScan {
  status: FileStatus;
  links: FolderLink[];
}

const LARGEST = 40e6; // bytes that are read through for links
const LINK = /IFCDOCUMENTREFERENCE\('((?:[^']|'')*)','link-\d+','((?:[^']|'')*)'/g;

export async function scanModel({ file, path }: FolderFile, files: readonly FolderFile[], desktop?: OrvaneDesktop): Promise<ModelScan> {
  try {
    const end = await endOf(file, desktop);
    if (!end.includes('END-ISO-10303-21')) return { status: 'truncated', links: [] };
    if ((file.size ?? Infinity) > LARGEST) return { status: 'ok', links: [] };
    const text = new TextDecoder('latin1').decode(await file.bytes());
    if (!text.trimStart().startsWith('ISO-10303-21')) return { status: 'error', links: [] };
    const links = [...text.matchAll(LINK)].map(([, location, name]) => linkTo(location.replaceAll("''", "'"), name.replaceAll("''", "'"), path, files));
    return { status: 'ok', links };
  } catch {
    return { status: 'error', links: [] };
  }
}

async function endOf(file: HostFile, desktop?: OrvaneDesktop): Promise<string> {
  if (file.path && desktop?.fileEnd) return desktop.fileEnd(file.path);
  return (await file.file()).slice(-512).text();
}

/// Where a link leads: to a file at its path, seen from the model or whole, or to one of its name elsewhere.
export function linkTo(location: string, name: string, from: string, files: readonly FolderFile[]): FolderLink {
  if (/^https?:/i.test(location)) return { name: name || location, state: 'library' };
  const wanted = location.replaceAll('\\', '/');
  const parts = from.split('/').slice(0, -1);
  for (const part of wanted.split('/')) {
    if (part === '..') parts.pop();
    else if (part && part !== '.') parts.push(part);
  }
  const low = (text: string) => text.toLowerCase();
  const last = wanted.split('/').at(-1) ?? '';
  const exact = files.find(({ path, file }) => low(path) === low(parts.join('/')) || (file.path !== null && low(file.path.replaceAll('\\', '/')) === low(wanted)));
  const byName = exact ?? files.find(({ path }) => low(path.split('/').at(-1)!) === low(last || name));
  return { name: name || last, state: exact ? 'found' : byName ? 'found_by_name' : 'missing', path: byName?.path };
}
