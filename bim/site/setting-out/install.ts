/// Setting out joins the application: its panel, loaded when somebody first opens it.

import type { Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import { checkPanel } from '../../core/check-panel';
import type { HalvynContext } from '../../core/state';

const [pointsIcon] = iconNames('target-2');

export const installSettingOut = (app: HalvynContext): Dispose =>
  checkPanel(app, {
    id: 'settingout', label: 'fieldpts.title', tip: 'fieldpts.tip', icon: pointsIcon, side: 'right', with: 'panel', guest: true, group: 'plot',
    // The dynamic import keeps the panel's code out of the start of the application.
    load: async () => {
      const { createSettingOut } = await import('./setting-out-ui');
      const made = createSettingOut(app);
      // Lets the panel add its picture to the model view. This happens on loading, so nothing is
      // added before then, and it is skipped where there is no model view.
      app.ST.modelUi?.extend(made.picture);
      return made;
    },
  });
