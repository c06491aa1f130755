/// Scripts that the add-on keeps: those that the person saved as buttons, and those of plug-in folders.

import { parseHeader, type Said } from './headers';
import type { Language } from './tools';

export const MAX_PLUGIN_FILES = 50;
export const MAX_SCRIPT_BYTES = 100 * 1024; // characters

export interface StoredScript {
  id: string;
  name: string;
  source: string;
  language?: Language; // Python without it
  plugin?: string; // the folder that it came from
}

export interface ScriptStore {
  list(): StoredScript[];
  /// Adds a script, or takes the place of that with its id.
  put(script: StoredScript): { ok: true } | { error: Said };
  remove(id: string): void;
  removePlugin(folder: string): void;
}

export function scriptStore({ get, set }: { get(): unknown; set(list: StoredScript[]): boolean }): ScriptStore {
  const list = (): StoredScript[] => {
    const kept = get();
    return (Array.isArray(kept) ? (kept as Partial<StoredScript>[]) : []).filter((each): each is StoredScript => typeof each?.id === 'string' && typeof each.name === 'string' && typeof each.source === 'string');
  };
  return {
    list,
    put(script) {
      if (script.source.length > MAX_SCRIPT_BYTES) return { error: { key: 'plugin.too-long', values: { kb: MAX_SCRIPT_BYTES / 1024 } } };
      const now = list();
      const at = now.findIndex(({ id }) => id === script.id);
      return set(at < 0 ? [...now, script] : now.toSpliced(at, 1, script)) ? { ok: true } : { error: { key: 'store.full' } };
    },
    remove: (id) => void set(list().filter((each) => each.id !== id)),
    removePlugin: (folder) => void set(list().filter(({ plugin }) => plugin !== folder)),
  };
}

/// An id that none of the taken ones is, made of what commands may be named.
export function freeId(wanted: string, taken: ReadonlySet<string>): string {
  const stem = wanted.toLowerCase().replace(/[^a-z0-9]+/g, '-').replace(/^-+|-+$/g, '').slice(0, 32) || 'script';
  let id = stem;
  for (let n = 2; taken.has(id); n++) id = `${stem}-${n}`;
  return id;
}

export interface FolderFile {
  path: string; // inside the folder
  text: string | null; // null when it couldn't be read as one
}

/// The scripts among a folder's files. Nothing of it runs.
export function readPluginFolder(folder: string, files: readonly FolderFile[], ids: Iterable<string>): { plugins: StoredScript[]; skipped: ({ name: string } & Said)[] } {
  const taken = new Set(ids);
  const plugins: StoredScript[] = [];
  const skipped: ({ name: string } & Said)[] = [];
  const isPython = ({ path }: FolderFile) => /\.py$/i.test(path) && !path.split('/').some((part) => part.startsWith('.') || part === '__pycache__');
  for (const file of files) if (!isPython(file)) skipped.push({ name: file.path, key: 'plugin.not-python' });
  for (const { path, text } of files.filter(isPython).sort((a, b) => a.path.localeCompare(b.path))) {
    const skip = (key: string, values?: Said['values']) => void skipped.push({ name: path, key: `plugin.${key}`, values });
    if (plugins.length >= MAX_PLUGIN_FILES) skip('too-many', { n: MAX_PLUGIN_FILES });
    else if (text === null || text.includes('\0')) skip('not-text');
    else if (text.length > MAX_SCRIPT_BYTES) skip('too-long', { kb: MAX_SCRIPT_BYTES / 1024 });
    else {
      const { button, command } = parseHeader(text, 'python');
      if (!button && !command) {
        skip('helper');
        continue;
      }
      const id = freeId(`${folder}-${path.replaceAll('/', '-')}`, taken);
      taken.add(id);
      plugins.push({ id, name: button || command, source: text, plugin: folder });
    }
  }
  return { plugins, skipped };
}
