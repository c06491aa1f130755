/// The files of a project folder, whichever way the person handed it over: a picker, the folder input, a drop
/// or the desktop host. Housekeeping folders of other programs are not entered.

import { Refusal } from '../../../base/refusal';
import { fromFile, type HostFile, hostFile, lastPart, pathFile } from '../../../shell/files/host-file';
import type { OrvaneDesktop } from '../../../base/desktop';
import { t } from '../../../shell/texts/i18n';

export interface FolderFile {
  path: string; // from the folder, parts joined by "/"
  file: HostFile;
}

export interface FolderListing {
  name: string;
  files: FolderFile[];
  skipped: string[]; // folders that were not entered
  handle?: FileSystemDirectoryHandle;
  path?: string; // in the desktop host
}

export type Count = (files: number) => void;

const MOST_FILES = 20_000;
const LONGEST = 1000; // characters of a path inside the folder
const HOUSEKEEPING = /^(\..*|__MACOSX|node_modules|\$RECYCLE\.BIN|System Volume Information|.*_backup|Revit_temp|Thumbs)$/i;

class Lister {
  readonly files: FolderFile[] = [];
  readonly skipped: string[] = [];
  constructor(private readonly count?: Count) {}

  add(path: string, file: HostFile): void {
    if (this.files.length >= MOST_FILES) throw new Refusal('folder.toomany', { n: MOST_FILES });
    this.files.push({ path, file });
    if (this.files.length % 50 === 0) this.count?.(this.files.length);
  }

  enters(name: string, path: string): boolean {
    if (!HOUSEKEEPING.test(name)) return true;
    this.skipped.push(path);
    return false;
  }
}

export async function fromHandle(handle: FileSystemDirectoryHandle, count?: Count): Promise<FolderListing> {
  const lister = new Lister(count);
  const walk = async (folder: FileSystemDirectoryHandle, prefix: string) => {
    for await (const [name, entry] of folder.entries()) {
      const path = prefix + name;
      if (entry.kind === 'file') lister.add(path, await withHandle(entry as FileSystemFileHandle));
      else if (lister.enters(name, path)) await walk(entry as FileSystemDirectoryHandle, `${path}/`);
    }
  };
  await walk(handle, '');
  return { name: handle.name, files: lister.files, skipped: lister.skipped, handle };
}

/// A model of the folder is saved where it came from.
async function withHandle(handle: FileSystemFileHandle): Promise<HostFile> {
  const file = await handle.getFile();
  const { name, size, lastModified, type } = file;
  return hostFile({ name, size, lastModified, type, file, handle, writable: true });
}

/// What a folder input gives, which has no folders of its own.
export function fromInput(files: ArrayLike<File>): FolderListing | null {
  if (!files.length) return null;
  const lister = new Lister();
  const [first] = Array.from(files);
  for (const file of Array.from(files)) lister.add(file.webkitRelativePath.split('/').slice(1).join('/') || file.name, fromFile(file));
  return { name: first.webkitRelativePath.split('/')[0] || t('folder.kind'), files: lister.files, skipped: [] };
}

export interface DropEntries {
  entries: FileSystemEntry[];
  handles: Promise<FileSystemHandle | null>[];
}

/// Call it in the drop's event: its data is gone as soon as that is over.
export function dropEntries(data: DataTransfer | null): DropEntries {
  const items = Array.from(data?.items ?? []).filter((item) => item.kind === 'file');
  return {
    entries: items.map((item) => item.webkitGetAsEntry?.() ?? null).filter((entry) => entry !== null),
    handles: items.map(async (item) => ('getAsFileSystemHandle' in item ? item.getAsFileSystemHandle!().catch(() => null) : null)),
  };
}

/// The first dropped folder, or nothing when only files were dropped.
export async function fromDropEntries(entries: readonly FileSystemEntry[], count?: Count): Promise<FolderListing | null> {
  const top = entries.find((entry): entry is FileSystemDirectoryEntry => entry.isDirectory);
  if (!top) return null;
  const lister = new Lister(count);
  const walk = async (folder: FileSystemDirectoryEntry, prefix: string) => {
    const reader = folder.createReader();
    for (;;) {
      const batch = await new Promise<FileSystemEntry[]>((done, fail) => reader.readEntries(done, fail));
      if (!batch.length) return;
      for (const entry of batch) {
        const path = prefix + entry.name;
        if (entry.isFile) lister.add(path, fromFile(await new Promise<File>((done, fail) => (entry as FileSystemFileEntry).file(done, fail))));
        else if (lister.enters(entry.name, path)) await walk(entry as FileSystemDirectoryEntry, `${path}/`);
      }
    }
  };
  await walk(top, '');
  return { name: top.name, files: lister.files, skipped: lister.skipped };
}

/// A folder of this machine, through the desktop host. Null when it is not there any more.
export async function fromDesktop(top: string, desktop: OrvaneDesktop, count?: Count): Promise<FolderListing | null> {
  const lister = new Lister(count);
  const separator = top.includes('\\') ? '\\' : '/';
  const walk = async (folder: string, prefix: string): Promise<boolean> => {
    const entries = await desktop.listDir?.(folder);
    for (const { name, dir, size, modified } of entries ?? []) {
      const [path, full] = [prefix + name, folder.replace(/[\\/]$/, '') + separator + name];
      if (!dir) lister.add(path, pathFile(full, desktop, { size, lastModified: modified }));
      // a link may lead back up
      else if (lister.enters(name, path) && path.length < LONGEST) await walk(full, `${path}/`);
    }
    return !!entries;
  };
  if (!(await walk(top, ''))) return null;
  return { name: lastPart(top) || top, files: lister.files, skipped: lister.skipped, path: top };
}
