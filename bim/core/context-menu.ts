/// The right-click menu of the plan and the 3D view: the commands that fit what is under the pointer. A
/// command that nobody has brought never shows as a dead entry.

import { dispose, type Dispose } from '../../base/dispose';
import type { Commands } from '../../shell/commands/commands';
import { keysLabel } from '../../shell/commands/keys';
import { menu, type Menu } from '../../shell/dialogs/menu';
import { t } from '../../shell/texts/i18n';
import { isPinned } from '../model/pins';
import { ModelWriter } from '../write/writer';
import type { HalvynContext, ModelEntry } from './state';

export interface RightClick {
  onObject: boolean;
  wall?: boolean;
  loose?: boolean; // furniture and the like
  allPinned?: boolean;
  where?: 'plan' | 'model';
  extra?: string[]; // ids that come first
}

/// Classes of what stands loose in a building, or fills an opening.
export const LOOSE = /^Ifc(Furni|SystemFurniture|BuildingElementProxy|Door|Window|Flow(Terminal|Controller)|Distribution|Sanitary|Electric|Energy|Lamp|Light|Outlet|Unitary|Medical|Audio|Communications|Boiler|Tank|AirTerminal|WasteTerminal|StackTerminal)/;

/// What only changes how things are seen stands below what changes them.
const SEEING = /^(view|show|plan)\./;

export function rclickIds({ onObject, wall = false, loose = false, allPinned = false, where = 'plan', extra = [] }: RightClick, known: (id: string) => boolean): string[] {
  const ids = onObject
    ? [
        ...['move', 'copy', 'rotate', 'scale', 'mirror', 'align', 'array'].map((name) => `modify.${name}`),
        ...(wall ? ['modify.split'] : []),
        ...['delete', 'duplicate', 'create-similar', 'match-props', 'copy-levels'].map((name) => `edit.${name}`),
        allPinned ? 'modify.unpin' : 'modify.pin',
        ...(loose ? ['library.keep'] : []),
      ]
    : ['edit.paste', 'edit.paste-in-place', 'edit.select-all', where === 'model' ? 'view.fit' : 'view.planfit'];
  const all = [...new Set([...extra, ...ids])].filter(known);
  return [...all.filter((id) => !SEEING.test(id)), ...all.filter((id) => SEEING.test(id))];
}

/// What can be done with the elements of a model that isn't active: see them, and go over to them.
export const foreignIds = ({ link }: ModelEntry, seeing: readonly string[]): string[] => [...(link ? [] : ['models.activate']), ...seeing];

let open: Menu | null = null;

export function openRclickMenu(commands: Commands, at: { x: number; y: number }, ids: string[], run: (id: string) => unknown, label = '', kind = ''): Menu | null {
  open?.close();
  if (!ids.length) return null;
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
  [...made.ul.children].forEach((item, number) => ((item as HTMLElement).dataset.command = ids[number]));
  made.onClose = () => {
    if (open === made) open = null;
  };
  open = made;
  return made;
}

/// The menu for what is under the pointer in a view, or for the view itself. What is clicked becomes the selection,
/// unless it belongs to it.
export function openViewMenu(app: HalvynContext, at: { x: number; y: number }, hit: number | null, where: 'plan' | 'model', extra: readonly string[] = []): void {
  const { viewer } = app.ST;
  if (hit !== null && !viewer.selection.has(hit)) app.select([hit]);
  const keys = [...viewer.selection];
  const entry = hit === null ? null : app.entryOf(hit);
  const cls = entry?.model.classOf.get(hit! - entry.model.keyBase) ?? '';
  const zoom = where === 'plan' ? 'plan.zoom' : 'view.zoom';
  const seeing = hit === null ? ['show.all', 'plan.fit'] : [zoom, ...(where === 'model' ? ['view.section.around'] : []), 'show.hide', 'show.isolate', 'show.ghost'];
  const own = !entry || entry === app.cur();
  const w = own && entry && new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid);
  const allPinned = !!w && keys.every((key) => app.entryOf(key) === entry && isPinned(w, key - entry.model.keyBase));
  const ids = !own ? foreignIds(entry, seeing) : rclickIds({ onObject: hit !== null, wall: /^IfcWall/.test(cls), loose: LOOSE.test(cls), allPinned, where, extra: [...extra, ...seeing] }, (id) => !!app.commands.get(id));
  const name = hit === null ? '' : app.nameOf(hit);
  const label = hit !== null && keys.length > 1 ? t('prop.several', { n: keys.length }) : name;
  openRclickMenu(app.commands, at, where === 'model' ? ids.filter((id) => id !== 'plan.fit') : ids, (id) => app.commands.execute(id, { block: 'menu' }), label, cls);
}

export function installRightClick(app: HalvynContext): Dispose {
  const { viewer } = app.ST;
  const press = (event: MouseEvent) => {
    if (event.defaultPrevented || !app.cur()) return;
    event.preventDefault();
    openViewMenu(app, { x: event.clientX, y: event.clientY }, viewer.hitAt(event.clientX, event.clientY)?.id ?? null, 'model');
  };
  viewer.canvas.addEventListener('contextmenu', press);
  return dispose(() => viewer.canvas.removeEventListener('contextmenu', press));
}
