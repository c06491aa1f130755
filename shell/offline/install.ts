/// Offers to keep the application on this device, and keeps the copy new. The desktop host needs none: it is the server.

import type { SettingsDialog } from '../dialogs/settings-ui';
import type { Host } from '../files/host';
import { whenIdle } from '../workspace/soon';

export function installOffline({ element }: SettingsDialog, { desktop }: Pick<Host, 'desktop'>): void {
  const work = async () => {
    const { canKeepOffline, renewOffline } = await import('./offline');
    if (desktop || !canKeepOffline()) return;
    const { createOfflineForm } = await import('./offline-ui');
    element.querySelector('[data-settings-pane="general"]')?.append(createOfflineForm());
    await renewOffline();
  };
  whenIdle(work, 3000);
}
