/// Costs: their panel, loaded when it is first seen.

import { iconNames } from '../../shell/icons/icon';
import { checkPanel } from '../core/check-panel';
import type { HalvynContext } from '../core/state';

const [costIcon] = iconNames('coins');

export function install(app: HalvynContext): void {
  checkPanel(app, {
    id: 'cost', label: 'cost5d.title', tip: 'cost5d.tip', icon: costIcon, side: 'bottom', with: 'problems', group: 'quantities', big: true,
    load: async () => (await import('./cost-ui')).createCostPanel(app),
  });
}
