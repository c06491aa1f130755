/// Point clouds beside the models. Only the command stands here; everything else comes with the first cloud.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { CLOUD_TYPES } from './kinds';
import { installRegistration } from './register/install';

declare module '../core/state' {
  interface State {
    cloudChanged?: () => void; // the cloud was placed, turned or closed
  }
}

export function install(app: HalvynContext): Dispose {
  const { commands, ribbon, host, t } = app;
  return dispose(
    commands.add({
      id: 'cloud.open',
      label: 'pc.open',
      tip: 'pc.open.tip',
      icon: 'grain',
      run: async () => {
        const files = await host.openFile([{ description: t('pc.files'), extensions: CLOUD_TYPES }], false);
        if (files.length) await host.deliver(files);
      },
    }),
    ribbon.add({ id: 'cloud.open', group: 'import' }),
    installRegistration(app),
  );
}
