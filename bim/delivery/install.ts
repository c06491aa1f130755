/// What is said of elements beside their shape joins the application: rows in the properties, schedules, and the panels
/// of what the project owes.

import { dispose, type Dispose } from '../../base/dispose';
import { iconNames } from '../../shell/icons/icon';
import { checkPanel } from '../core/check-panel';
import type { HalvynContext } from '../core/state';
import { deliverySections } from './sections-ui';
import { deliveryTables } from './tables';

const [levelIcon, tagIcon] = iconNames('stairs-up', 'tags');

export function install(app: HalvynContext): Dispose {
  const { t } = app;
  let joined = false;
  return dispose(
    app.properties.section({ id: 'delivery', order: 47, content: (picked) => deliverySections(app, picked) }),
    // the plan editor gathers the schedules
    app.on('active', () => {
      const { modelUi } = app.ST;
      if (joined || !modelUi) return;
      joined = true;
      modelUi.extend({
        tools: [],
        schedules() {
          const entry = app.cur();
          return entry ? deliveryTables(entry, t, (id) => app.nameOf(entry.model.keyBase + id)) : {};
        },
      });
    }),
    app.commands.add({ id: 'model.tags', label: 'tags.define', tip: 'tags.tip', icon: tagIcon, why: () => (app.cur() ? '' : t('app.why.nomodel')), run: async () => (await import('./tags-ui')).openTags(app) }),
    app.ribbon.add({ id: 'model.tags', group: 'data' }),
    checkPanel(app, {
      id: 'development', label: 'lod.title', tip: 'lod.tip', icon: levelIcon, side: 'bottom', with: 'problems', group: 'check',
      load: async () => (await import('./development-ui')).createDevelopmentPanel(app),
    }),
  );
}
