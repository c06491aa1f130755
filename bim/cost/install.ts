/// Costs: their panel, loaded when it is first seen.

import { iconNames } from '../../shell/icons/icon';
import { checkPanel } from '../core/check-panel';
import type { HalvynContext } from '../core/state';

const [costIcon, paysIcon] = iconNames('coins', 'building-bank');

export function install(app: HalvynContext): void {
  // `why` returns an empty text as soon as `app.cur()` gives something, and the words for the
  // missing model until then. The import sits inside `run`, so the module is loaded when the
  // command first runs, and later runs get the same loaded module.
  app.commands.add({ id: 'model.appraisal', label: 'appr.title', tip: 'appr.tip', icon: paysIcon, why: () => (app.cur() ? '' : app.t('app.why.nomodel')), run: async () => (await import('./appraisal/appraisal-ui')).openAppraisal(app) });
  app.commands.add({ id: 'model.takeoff', label: 'takeoff.title', tip: 'takeoff.tip', icon: 'list-numbers', why: () => (app.cur() ? '' : app.t('app.why.nomodel')), run: async () => (await import('./takeoff-ui')).handTakeoff(app) });
  checkPanel(app, {
    id: 'cost', label: 'cost5d.title', tip: 'cost5d.tip', icon: costIcon, side: 'bottom', with: 'problems', tall: true, guest: true, group: 'quantities', big: true,
    load: async () => (await import('./cost-ui')).createCostPanel(app),
  });
  // These ids repeat those of the two commands above, so each pair has to change together.
  app.ribbon.add({ id: 'model.appraisal', group: 'quantities' });
  app.ribbon.add({ id: 'model.takeoff', group: 'quantities' });
}
