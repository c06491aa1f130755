/// Brings copying to other levels.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../app/state';
import type { DrawKit } from '../../plan/draw/kit';
import { copyLevels } from './copy-to-levels-ui';

export function installLevels(app: HalvynContext, kit: () => DrawKit): Dispose {
  const copying = copyLevels(app, kit);
  app.ST.modelUi!.extend(copying);
  return dispose(
    app.commands.add({
      id: 'edit.copy-levels',
      label: 'edit.copy-levels',
      icon: 'stack-push',
      run: () => copying.copyToLevels(),
      why: () => (!app.cur() ? app.t('app.why.nomodel') : kit().selectedKeys().length ? '' : app.t('app.why.noselection')),
    }),
    app.ribbon.add({ id: 'edit.copy-levels', group: 'clipboard' }),
  );
}
