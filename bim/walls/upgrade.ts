/// Walls of files from older builds are brought up to date when their model is shown for the first time, unless the
/// person has begun to change it. The page has its turn between storeys.

import type { Dispose } from '../../base/dispose';
import type { HalvynContext, ModelEntry } from '../core/state';
import { readLevels } from '../model/levels';
import { nextTurn } from '../ifc/api';
import { ModelWriter } from '../write/writer';
import { isStale } from './regen';
import { isFresh, upgradeWalls } from './type-swap';
import { WALL_PSET } from './wall-model';

export function upgradeOnOpening(app: HalvynContext): Dispose {
  const seen = new WeakSet<ModelEntry>();
  const upgrade = async (entry: ModelEntry) => {
    const { editor } = entry;
    const open = () => app.cur() === entry && isFresh(editor);
    if (!open()) return;
    const w = new ModelWriter(editor.W, entry.ifc.api, entry.ifc.mid);
    // only own walls are ever written again
    if (!w.index.withText('IFCPROPERTYSET', 'Name', WALL_PSET).length) return;
    const stale: number[] = [];
    for (const { id } of readLevels(w)) {
      await nextTurn();
      if (!open()) return;
      if (isStale(w, id)) stale.push(id);
    }
    const { change } = upgradeWalls(editor, stale);
    if (change) await app.afterEdit('done', change);
  };
  return app.on('active', (entry) => {
    if (!entry || seen.has(entry)) return;
    seen.add(entry);
    upgrade(entry).catch((error: unknown) => console.error('Walls of an older build stay as they are.', error));
  });
}
