/// The command that opens the registration of several scans. The window is loaded when it is first opened.

import { dispose, type Dispose } from '../../../base/dispose';
import { fromFile } from '../../../shell/files/host-file';
import type { HalvynContext } from '../../core/state';

export function installRegistration(app: HalvynContext): Dispose {
  /// Shows the joined cloud beside the models, by the way that every file takes: it may be the first one.
  const openRegistered = (file: File) => app.host.deliver([fromFile(file)]);
  let loading: Promise<{ open(): void }> | null = null;
  const load = async () => {
    const { installRegister } = await import('./register-ui');
    return (globalThis.halvynRegister = installRegister({ root: app.root, status: app.status, host: app.host, openRegistered }));
  };
  const openRegister = async () => {
    loading ??= load();
    loading.catch(() => (loading = null)); // so that the next try loads it again
    (await loading).open();
  };
  app.ribbon.add({ id: 'cloud.register', group: 'import' });
  return dispose(
    app.commands.add({ id: 'cloud.register', label: 'reg.title', tip: 'reg.tip', icon: 'layers-intersect', run: openRegister }),
    () => (globalThis.halvynRegister = undefined),
  );
}

declare global {
  var halvynRegister: { open(): void } | undefined;
}
