/// Working together. The session, with its keys and its wire, is loaded when somebody shares a model or joins one.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { writerOf } from '../core/writer-of';
import { offerSchedules } from '../quantities/plan-schedules';
import { partsSchedules } from './vault/parts-lists';

export function install(app: HalvynContext): Dispose {
  const { t } = app;
  return dispose(
    app.commands.add({
      id: 'live.share',
      label: 'live.share',
      tip: 'live.share.tip',
      icon: 'users',
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
      pressed: () => app.models.some((entry) => !!entry.settled),
      run: async () => (await import('./together-ui')).openTogether(app),
    }),
    app.ribbon.add({ id: 'live.share', group: 'project' }),
    app.commands.add({ id: 'vault.open', label: 'vault.title', tip: 'vault.tip', icon: 'folder-share', run: async () => (await import('./vault/vault-ui')).openVault(app) }),
    app.ribbon.add({ id: 'vault.open', group: 'project' }),
    offerSchedules(app, (entry) => partsSchedules(writerOf(entry))),
  );
}

/// Joins the session that the page's address invites to.
export const joinInvited = async (app: HalvynContext): Promise<void> => (await import('./together-ui')).joinFromPage(app);
