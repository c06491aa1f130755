/// Kinds of files that add-ons read and write. The application asks here where it opens and exports files.

import type { Dispose } from '../../base/dispose';
import type { AddonFiles, ExporterEntry, ImporterEntry } from './api';
import { SAFE_ID } from './manifest';

/**
 * Keyed by `addon:id`, so add-ons may use the same short id. Setting a key again replaces its
 * entry but keeps its place in the Map, and `importerOf` searches from the end: of two entries for
 * one ending, the one whose key came in later wins.
 */
const importers = new Map<string, ImporterEntry>();
const exporters = new Map<string, ExporterEntry>();
const listeners = new Set<() => void>();
const changed = () => {
  // Goes over a copy, so a listener that adds or removes listeners doesn't change the round that
  // is under way.
  for (const listener of [...listeners]) listener();
};

export const fileKinds = {
  importers: (): ImporterEntry[] => [...importers.values()],
  exporters: (): ExporterEntry[] => [...exporters.values()],
  /// Who reads a file of that name.
  importerOf: (name: string): ImporterEntry | undefined => [...importers.values()].findLast(({ extensions }) => extensions.some((ending) => name.toLowerCase().endsWith(`.${ending}`))),
  onChange(listener: () => void): Dispose {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
};

export function makeFiles({ id: addon, track }: { id: string; track(cleanUp: Dispose): Dispose }): AddonFiles {
  const keep = <T extends { id: string }>(map: Map<string, T>, entry: T): T => {
    map.set(entry.id, entry);
    changed();
    track(() => {
      // A second entry under the same id replaces the first, whose clean-up is still kept.
      // Comparing the objects stops that older clean-up from removing the newer entry.
      if (map.get(entry.id) === entry && map.delete(entry.id)) changed();
    });
    return entry;
  };
  return {
    importer({ id, label, extensions: given, read }) {
      if (!SAFE_ID.test(id) || typeof read !== 'function') throw new Error('importer: id and read()');
      // `endings` makes "stl" of " .STL", drops repeats, and drops "tar.gz", as a point inside
      // fails its pattern.
      const extensions = endings(given);
      if (!extensions.length) throw new Error('importer: extensions');
      return keep(importers, { id: `${addon}:${id}`, addon, label: label || id, extensions, read });
    },
    exporter({ id, label, extension: given, mime, write }) {
      if (!SAFE_ID.test(id) || typeof write !== 'function') throw new Error('exporter: id and write()');
      // Takes the first ending that passes; further ones are ignored.
      const [extension] = endings(given);
      if (!extension) throw new Error('exporter: extension');
      return keep(exporters, { id: `${addon}:${id}`, addon, label: label || id, extension, mime: mime || 'application/octet-stream', write });
    },
  };
}

/// In lower case and without their points.
const endings = (given: unknown): string[] => [...new Set([given].flat().map((each) => String(each).trim().toLowerCase().replace(/^\.+/, '')))].filter((each) => /^[a-z0-9]{1,12}$/.test(each));
