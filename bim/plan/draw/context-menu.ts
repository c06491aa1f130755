/// The menu of a right click in the plan: what can be done with the element there, or with the view.

import { menu } from '../../../shell/dialogs/menu';
import { keysLabel } from '../../../shell/commands/keys';
import type { HalvynContext } from '../../app/state';

const ON_ELEMENT = [
  'modify.move', 'modify.copy', 'modify.rotate', 'modify.scale', 'modify.mirror', 'modify.align', 'modify.array', 'wall.split', 'edit.delete', 'edit.duplicate',
  'edit.create-similar', 'edit.match-props', 'edit.copy-levels', 'modify.pin', 'modify.unpin', 'show.hide', 'show.isolate', 'plan.zoom',
];
const ON_NOTHING = ['edit.paste', 'edit.paste-in-place', 'edit.select-all', 'show.all', 'plan.fit'];

/// Commands that nothing has brought yet are left out. `extra` come first.
export function openContextMenu(app: HalvynContext, at: { x: number; y: number }, onElement: boolean, extra: readonly string[] = []): void {
  const { commands, t } = app;
  const ids = [...extra, ...(onElement ? ON_ELEMENT : ON_NOTHING)].filter((id, i, all) => commands.get(id) && all.indexOf(id) === i);
  menu(
    at,
    '',
    ids.map((id) => {
      const command = commands.get(id)!;
      const { enabled, reason } = commands.describe(id);
      return { label: t(command.label), icon: command.icon, keys: keysLabel(commands.keys(id)[0] ?? ''), why: enabled ? undefined : reason, action: () => commands.execute(id) };
    }),
  );
}
