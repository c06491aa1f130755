/// Several open models in one view. One of them is active: edits, tree and panels work on it. A linked
/// model is only read and never becomes active.

import { t } from '../../shell/texts/i18n';
import { KEY_SPAN } from '../model/types';
import type { Core } from './context';
import type { ModelEntry } from '../core/state';

export interface Federation {
  setActive(entry: ModelEntry | null): void;
  /// Asks about unsaved edits first, unless the person has given them up.
  removeModel(entry: ModelEntry, given?: boolean): Promise<void>;
  setVisible(entry: ModelEntry, visible: boolean): void;
  /// Closes every model, without a question, for another document in their place.
  clear(): Promise<void>;
}

export interface FederationParts {
  /// Asks about unsaved edits of one model. False when the person goes on editing.
  keepEdits(entry: ModelEntry): Promise<boolean>;
  /// Closes what belongs to an entry beside its model: its autosave document.
  closeDocument(entry: ModelEntry): unknown;
  /// Closes everything, when nothing is left that could be active.
  closeAll(): Promise<void>;
}

export function createFederation({ app, events, mirror }: Core, { keepEdits, closeDocument, closeAll }: FederationParts): Federation {
  const { ST, models } = app;
  const self: Federation = {
    setActive(entry) {
      if (!entry || entry === ST.active || entry.link) return;
      app.take(null);
      mirror(entry);
      ST.pickToken++;
      app.select([]);
      void events.emit('active', entry);
      if (models.length > 1) app.status(t('fed.active', { file: entry.name }));
    },
    async removeModel(entry, given = false) {
      if (models.length < 2 || !models.includes(entry)) return;
      const next = models.find((other) => other !== entry && !other.link);
      // with only links left there is nothing to work on: that is closing
      if (!next) return closeAll();
      if (!given && !(await keepEdits(entry))) return;
      if (entry === ST.active) self.setActive(next);
      models.splice(models.indexOf(entry), 1);
      ST.viewer.removeModel(entry.mi);
      ST.viewer.vis.prune((key) => Math.floor(key / KEY_SPAN) === entry.mi);
      ST.viewer.applyVisibility();
      entry.ifc.close();
      await closeDocument(entry);
      await events.emit('models', models);
      await events.emit('selection', { keys: ST.viewer.selection });
      if (!entry.link) app.status(t('fed.removed', { file: entry.name }), false, true);
    },
    async clear() {
      app.take(null);
      app.select([]);
      const closing = models.splice(0);
      mirror(null);
      ST.pickToken++;
      for (const entry of closing) {
        ST.viewer.removeModel(entry.mi);
        entry.ifc.close();
        await closeDocument(entry);
      }
      ST.viewer.vis.showAll();
      await events.emit('active', null);
      await events.emit('models', models);
    },
    setVisible(entry, visible) {
      entry.visible = visible;
      ST.viewer.setModelVisible(entry.mi, visible);
      ST.viewer.render();
      void events.emit('models', models);
    },
  };
  return self;
}
