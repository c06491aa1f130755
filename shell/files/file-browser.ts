/// What the file dialogs of the desktop host work out: paths of every system, what a folder shows, and the
/// folders that were used last.

import type { DirEntry } from '../../base/desktop';

export type SortKey = 'name' | 'modified' | 'size';

export interface Shown {
  extensions: string[]; // of the chosen kind; none means every file
  foldersOnly: boolean;
  sort: SortKey;
  descending: boolean;
}

/// Folders first, hidden names left out.
export function shownEntries(entries: DirEntry[], { extensions, foldersOnly, sort, descending }: Shown): DirEntry[] {
  const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }).compare;
  const turn = descending ? -1 : 1;
  return entries
    .filter(({ name, dir }) => !name.startsWith('.') && (dir || (!foldersOnly && fits(name, extensions))))
    .sort((a, b) => {
      if (a.dir !== b.dir) return a.dir ? -1 : 1;
      const order = sort === 'name' ? 0 : (a[sort] ?? 0) - (b[sort] ?? 0);
      return turn * (order || byName(a.name, b.name));
    });
}

const fits = (name: string, extensions: string[]): boolean =>
  !extensions.length || extensions.some((ending) => name.toLowerCase().endsWith(ending));

/// The name with the ending of its kind, unless it has one of them already.
export function withEnding(name: string, extensions: string[]): string {
  return fits(name, extensions) ? name : name.replace(/\.$/, '') + extensions[0];
}

const separatorOf = (path: string): string => (path.includes('\\') ? '\\' : '/');

/// "/", "C:\" or "\\server\share\": what stands before the first folder.
const rootOf = (path: string): string => /^(?:[A-Za-z]:[\\/]?|\\\\[^\\]+\\[^\\]+\\?|\/)/.exec(path)?.[0] ?? '';

export function joinPath(folder: string, name: string): string {
  const separator = separatorOf(folder);
  return folder.endsWith(separator) ? folder + name : folder + separator + name;
}

/// The folders on the way to a path, from the root to the last one.
export function stepsTo(path: string): { name: string; path: string }[] {
  const root = rootOf(path);
  const steps = [{ name: root.length > 1 ? root.replace(/[\\/]$/, '') : root, path: root }];
  for (const name of path.slice(root.length).split(/[\\/]/).filter(Boolean)) {
    steps.push({ name, path: joinPath(steps.at(-1)!.path, name) });
  }
  return steps;
}

/// The folder above, or null at the root.
export const parentOf = (path: string): string | null => stepsTo(path).at(-2)?.path ?? null;

/// What the person typed, as a full path: absolute, from home ("~/plans") or from the present folder.
export function typedPath(text: string, folder: string, home: string): string {
  const typed = text.trim();
  const fromHome = /^~(?=$|[\\/])/.test(typed);
  const root = fromHome ? '' : rootOf(typed);
  let path = root || (fromHome ? home : folder);
  for (const part of typed.slice(fromHome ? 1 : root.length).split(separatorOf(path) === '\\' ? /[\\/]/ : '/')) {
    if (!part || part === '.') continue;
    path = part === '..' ? (parentOf(path) ?? path) : joinPath(path, part);
  }
  return path;
}

/// "2.4 MB", in the page's language.
export function sizeText(bytes: number, locale?: string): string {
  const units = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte'];
  let step = 0;
  while (bytes >= 999.5 && step < units.length - 1) {
    bytes /= 1000;
    step++;
  }
  const digits = step > 0 && bytes < 9.95 ? 1 : 0;
  return new Intl.NumberFormat(locale, { style: 'unit', unit: units[step], maximumFractionDigits: digits }).format(bytes);
}

const FOLDERS_KEY = 'orvane.folders';
const FOLDERS_KEPT = 6;

export function recentFolders(): string[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(FOLDERS_KEY) ?? '[]');
    return Array.isArray(kept) ? kept.filter((path) => typeof path === 'string') : [];
  } catch {
    return [];
  }
}

export function rememberFolder(path: string): void {
  const folders = [path, ...recentFolders().filter((other) => other !== path)].slice(0, FOLDERS_KEPT);
  try {
    localStorage.setItem(FOLDERS_KEY, JSON.stringify(folders));
  } catch {
    // the list is only a convenience
  }
}
