/// The panels of the checks, and the regulations, which are asked again after every new state of the model.

import type { HalvynContext } from '../core/state';
import { iconNames } from '../../shell/icons/icon';
import { checkPanel } from '../core/check-panel';
import { installDesign } from './design/install';
import { installIds } from './ids/install';
import { installRegulations } from './regs/install';
import { regsSource } from './regulations';

const [clashIcon, issuesIcon, auditIcon] = iconNames('layers-intersect', 'message', 'clipboard-check');

export function install(app: HalvynContext): void {
  const ui = app.ST.modelUi;
  // Without a modelUi the whole call is skipped, its arguments included, so regsSource is not
  // called either. The kit is passed as a function and so is read when it is asked for, not during
  // installation.
  ui?.extend({ tools: [], refresh: regsSource(app, () => ui.kit) });
  checkPanel(app, {
    id: 'clashes', label: 'clash.title', tip: 'clash.tip', icon: clashIcon, side: 'bottom', with: 'problems', group: 'coordinate', big: true,
    // The panel's code is imported when load is called, not at installation; the other panels here
    // do the same.
    load: async () => (await import('./clashes/clashes-ui')).createClashPanel(app),
  });
  checkPanel(app, {
    id: 'issues', label: 'issues.title', tip: 'issues.tip', icon: issuesIcon, side: 'right', with: 'panel', guest: true, group: 'coordinate',
    load: async () => (await import('./issues/issues-ui')).createIssuesPanel(app),
  });
  // Set at installation, so an issue can be raised without the issues panel ever having been
  // opened. The module behind it is imported on the first call.
  app.ST.raiseIssue = async (issue) => (await import('./issues/make-issues')).addRaised(app, issue);
  installIds(app);
  installDesign(app);
  installRegulations(app);
  checkPanel(app, {
    id: 'audit', label: 'audit.title', tip: 'audit.tip', icon: auditIcon, side: 'bottom', with: 'problems', tall: true, guest: true, group: 'check',
    load: async () => (await import('./audit/audit-ui')).createAuditPanel(app),
  });
}
