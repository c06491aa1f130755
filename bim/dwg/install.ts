/// What drawings and the other applications of the suite bring to an open model: the way to the detailing
/// application, where the page names one. The drawing window is opened by the files themselves.

import type { Dispose } from '../../base/dispose';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from '../core/state';
import { detailingApplication, handIfc } from './handoffs';

export function install(app: HalvynContext): Dispose | undefined {
  const to = detailingApplication();
  if (!to) return undefined;
  app.ribbon.add({ id: 'model.detail', group: 'export' });
  return app.commands.add({
    id: 'model.detail',
    label: 'handoff.ifc',
    icon: 'external-link',
    why: () => (app.cur() ? '' : t('app.why.nomodel')),
    run: () => handIfc(app, to),
  });
}
