/// Offers to keep the application on this device, and keeps the copy new. The desktop host needs none: it is the server.

import type { SettingsDialog } from '../dialogs/settings-ui';
import type { Host } from '../files/host';

export function installOffline({ element }: SettingsDialog, { desktop }: Pick<Host, 'desktop'>): void {
  const work = async () => {
    const { canKeepOffline, renewOffline } = await import('./offline');
    if (desktop || !canKeepOffline()) return;
    const { createOfflineForm } = await import('./offline-ui');
    element.querySelector('[data-settings-pane="general"]')?.append(createOfflineForm());
    await renewOffline();
  };
  // a busy page has no idle time
  if (typeof requestIdleCallback === 'function') requestIdleCallback(() => void work(), { timeout: 3000 });
  else setTimeout(work);
}
