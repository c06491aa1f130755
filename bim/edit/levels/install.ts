/// Brings copying and moving to other levels, and materials.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { copyLevels } from './copy-to-levels-ui';
import { relevelDialogs } from './relevel-ui';

const [copyIcon, moveIcon, materialIcon] = iconNames('stack-push', 'stack-forward', 'texture');

/**
 * Relies on `modelUi` being there already, which the install of the editing tools checks before it
 * calls this.
 */
export function installLevels(app: HalvynContext, kit: () => DrawKit): Dispose {
  const copying = copyLevels(app, kit);
  app.ST.modelUi!.extend(copying);
  const dialogs = relevelDialogs(app, kit);
  // An empty text means that the command can run. The model is asked about first, so `kit()` is
  // reached only when there is one.
  const why = () => (!app.cur() ? app.t('app.why.nomodel') : kit().selectedKeys().length ? '' : app.t('app.why.noselection'));
  // Registers a command and its ribbon button under the same id and returns both results, to be
  // spread into `dispose`.
  const add = (id: string, icon: string, group: string, run: () => unknown) => [app.commands.add({ id, label: id, icon, run, why }), app.ribbon.add({ id, group })];
  return dispose(
    ...add('edit.copy-levels', copyIcon, 'clipboard', () => copying.copyToLevels()),
    ...add('edit.move-level', moveIcon, 'edit', dialogs.move),
    ...add('edit.set-material', materialIcon, 'edit', dialogs.material),
  );
}
