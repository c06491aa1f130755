/// The right-click menu of the plan and the 3D view: the commands that fit what is under the pointer. A
/// command that nobody has brought never shows as a dead entry.

import { dispose, type Dispose } from '../../base/dispose';
import type { Commands } from '../../shell/commands/commands';
import { keysLabel } from '../../shell/commands/keys';
import { menu, type Menu } from '../../shell/dialogs/menu';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from './state';

/**
 * Describes the click, not the menu: onObject picks between two lists of commands, and the other
 * fields refine the list that was picked.
 */
export interface RightClick {
  onObject: boolean;
  wall?: boolean;
  allPinned?: boolean;
  where?: 'plan' | 'model';
  extra?: string[]; // ids that come first
}

/**
 * Extra ids come first, and the Set keeps the first place of an id that occurs twice. A click on
 * nothing in the 3D view, with extra 'show.all', gives show.all, edit.paste, edit.paste-in-place,
 * edit.select-all and view.fit, less those that known turns down.
 */
export function rclickIds({ onObject, wall = false, allPinned = false, where = 'plan', extra = [] }: RightClick, known: (id: string) => boolean): string[] {
  const ids = onObject
    ? [
        ...['move', 'copy', 'rotate', 'scale', 'mirror', 'align', 'array'].map((name) => `modify.${name}`),
        ...(wall ? ['wall.split'] : []),
        ...['delete', 'duplicate', 'create-similar', 'match-props', 'copy-levels'].map((name) => `edit.${name}`),
        allPinned ? 'modify.unpin' : 'modify.pin',
      ]
    : ['edit.paste', 'edit.paste-in-place', 'edit.select-all', where === 'model' ? 'view.fit' : 'view.planfit'];
  return [...new Set([...extra, ...ids])].filter(known);
}

/**
 * Shared by all callers in this module, so that one menu at most is open at a time.
 */
let open: Menu | null = null;

export function openRclickMenu(commands: Commands, at: { x: number; y: number }, ids: string[], run: (id: string) => unknown, label = '', kind = ''): Menu | null {
  // The old menu goes even when the new list is empty.
  open?.close();
  if (!ids.length) return null;
  // Commands that can't run now stay in the list with their reason. Lines follow the part of the
  // id before the dot: modify.array, wall.split, edit.delete gets a line before the second and the
  // third.
  const items = ids.map((id, number) => {
    const command = commands.get(id);
    const { enabled, reason } = commands.describe(id);
    return {
      label: command ? t(command.label) : id,
      icon: command?.icon ?? 'point',
      keys: keysLabel(commands.keys(id)[0] ?? ''),
      why: enabled ? undefined : reason,
      // a line where another family of commands begins
      line: number > 0 && ids[number - 1].split('.')[0] !== id.split('.')[0],
      action: () => run(id),
    };
  });
  const made = menu(at, label, items);
  if (!made) return null;
  made.ul.dataset.kind = kind;
  // Counts on the menu having one child for each item, in the same order as ids.
  [...made.ul.children].forEach((item, number) => ((item as HTMLElement).dataset.command = ids[number]));
  // A menu that closes after another has taken its place must not clear the newer one.
  made.onClose = () => {
    if (open === made) open = null;
  };
  open = made;
  return made;
}

/// The menu of the 3D view. What is clicked becomes the selection, unless it belongs to it.
export function installRightClick(app: HalvynContext, isPinned: (key: number) => boolean): Dispose {
  const { viewer } = app.ST;
  const press = (event: MouseEvent) => {
    // A click that another handler has dealt with is left alone, and without a model the browser
    // shows its own menu.
    if (event.defaultPrevented || !app.cur()) return;
    event.preventDefault();
    const hit = viewer.hitAt(event.clientX, event.clientY);
    if (hit && !viewer.selection.has(hit.id)) app.select([hit.id]);
    // Read after the selection may have changed, so pins and label count what the commands will
    // act on.
    const keys = [...viewer.selection];
    // The model's maps use its own numbers, so keyBase is taken off the key first.
    const cls = hit ? (app.entryOf(hit.id)?.model.classOf.get(hit.id - app.entryOf(hit.id)!.model.keyBase) ?? '') : '';
    const extra = hit ? ['view.zoom', 'show.hide', 'show.isolate', 'show.ghost'] : ['show.all'];
    // The wall test takes any class that begins with IfcWall, and looks only at the object under
    // the pointer. The length check matters because every is true for an empty list.
    const ids = rclickIds(
      { onObject: !!hit, wall: /^IfcWall/.test(cls), allPinned: keys.length > 0 && keys.every(isPinned), where: 'model', extra },
      (id) => !!app.commands.get(id),
    );
    const label = !hit ? '' : keys.length > 1 ? t('prop.several', { n: keys.length }) : app.nameOf(hit.id);
    openRclickMenu(app.commands, { x: event.clientX, y: event.clientY }, ids, (id) => app.commands.execute(id, { block: 'menu' }), label, hit ? cls : '');
  };
  viewer.canvas.addEventListener('contextmenu', press);
  return dispose(() => viewer.canvas.removeEventListener('contextmenu', press));
}
