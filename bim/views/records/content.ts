/// What features keep under a view's key: dimensions, notes, pens, looks. When a view is copied or deleted, each
/// kind of it follows. A feature that keeps something of its own adds it with `addViewContent`.

import type { Dispose } from '../../../base/dispose';
import { readWallDimensions, saveWallDimensionIn } from '../../walls/dimensions';
import type { ModelWriter } from '../../write/writer';
import { copyPens, dropPens } from './hands';
import { readViewLooks, setLookIn } from './looks';

export interface ViewContent {
  /// Both give how many annotations they copied or removed; settings don't count.
  copy(w: ModelWriter, from: string, to: string): number;
  remove(w: ModelWriter, keys: ReadonlySet<string>): number;
}

const kinds = new Set<ViewContent>([
  {
    copy(w, from, to) {
      const found = readWallDimensions(w).flatMap((each) => (each.issue === undefined && each.view === from ? [each] : []));
      for (const dimension of found) saveWallDimensionIn(w, { ...dimension, guid: '', view: to });
      return found.length;
    },
    remove(w, keys) {
      const found = readWallDimensions(w).filter(({ view }) => view && keys.has(view));
      if (found.length) w.dropProduct(found.map(({ id }) => id));
      return found.length;
    },
  },
  {
    copy: (w, from, to) => (copyPens(w, from, to), 0),
    remove: (w, keys) => (dropPens(w, keys), 0),
  },
  {
    copy(w, from, to) {
      const look = readViewLooks(w).get(from);
      if (look) setLookIn(w, to, look);
      return 0;
    },
    remove(w, keys) {
      const looks = readViewLooks(w);
      for (const key of keys) if (looks.has(key)) setLookIn(w, key, null);
      return 0;
    },
  },
]);

export function addViewContent(content: ViewContent): Dispose {
  kinds.add(content);
  return () => void kinds.delete(content);
}

export const copyContent = (w: ModelWriter, from: string, to: string): number => [...kinds].reduce((sum, kind) => sum + kind.copy(w, from, to), 0);

export const dropContent = (w: ModelWriter, keys: Iterable<string>): number => {
  const gone = new Set(keys);
  return [...kinds].reduce((sum, kind) => sum + kind.remove(w, gone), 0);
};
