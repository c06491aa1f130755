/// Open models as files of other programs. What writes them is loaded when it is first asked for.

import { dispose, type Dispose } from '../../base/dispose';
import type { AssistantControl } from '../core/assistant/control';
import type { HalvynContext } from '../core/state';
import { usdTool } from './usd/usd-tool';

export function install(app: HalvynContext): Dispose {
  const { commands, ribbon, host, t } = app;
  const shown = () => app.models.some(({ visible }) => visible !== false);
  // a page that assistants can't reach has none of it
  const control = host.control as Partial<AssistantControl> | undefined;
  return dispose(
    commands.add({
      id: 'export.usd',
      label: 'usd.title',
      tip: 'usd.tip',
      icon: 'file-3d',
      why: () => (!app.models.length ? t('app.why.nomodel') : shown() ? '' : t('usd.why.hidden')),
      run: async () => (await import('./usd/export-usd-ui')).exportUsd(app),
    }),
    ribbon.add({ id: 'export.usd', group: 'export' }),
    control?.add?.(usdTool(app, control.files!)) ?? (() => {}),
  );
}
