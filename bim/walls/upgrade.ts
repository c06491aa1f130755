/// Walls of files from older builds are brought up to date when their model is shown for the first time, before the
/// person can change anything.

import type { Dispose } from '../../base/dispose';
import type { HalvynContext, ModelEntry } from '../app/state';
import { upgradeWalls } from './type-swap';

export function upgradeOnOpening(app: HalvynContext): Dispose {
  const seen = new WeakSet<ModelEntry>();
  return app.on('active', async (entry) => {
    if (!entry || seen.has(entry)) return;
    seen.add(entry);
    try {
      const { change } = upgradeWalls(entry.editor);
      if (change) await app.afterEdit('done', change);
    } catch (error) {
      console.error('Walls of an older build stay as they are.', error);
    }
  });
}
