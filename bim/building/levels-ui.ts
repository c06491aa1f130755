/// The list of levels beside the model's tree: the highest first, as they stand. The one shown in the plan can be
/// renamed, moved and made higher; all that stands on a level or reaches up to one follows.

import { dispose, type Dispose } from '../../base/dispose';
import { icon } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { onUnitsChange } from '../../shell/units/preferences';
import { soon } from '../../shell/workspace/soon';
import type { HalvynContext } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import { lenMark } from '../core/units';
import { createOptions, type OptionField } from '../plan/tools/options-ui';
import { changeLevel, levelName, movesAlone, newLevel, newLevelBelow, removeLevel } from './level-changes';
import { levelAbove, levelsBeside, readLevels, type Level } from '../model/levels';

/**
 * Builds the palette of levels and the commands behind it. List and commands read the levels anew
 * through `levels()`; edits go through `kit().commit`, and the list is redrawn on `edit` and
 * `active` events, on a change of units and when the plan refreshes.
 */
export function installLevels(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { t } = app;
  // The plan's data comes first; without it the levels are read through a writer. No model gives
  // an empty list.
  const levels = (): Level[] => (app.cur() ? (kit().S.data?.levels ?? readLevels(kit().writer())) : []);
  const current = () => levels().find(({ id }) => id === kit().S.level);
  const open = () => (app.cur() ? '' : t('app.why.nomodel'));

  /// Commits a change and shows the level it made, or the one beside the level it removed.
  const commit = (operation: Parameters<DrawKit['commit']>[0], label: string, verb: string) => {
    // `removeLevel` answers with a null id, so after a removal nothing is shown here and `remove`
    // picks the neighbour itself.
    const made = kit().commit(operation, { label, verb: t(verb) });
    if (made?.id) kit().showKind(made.id);
    return made;
  };
  /// The levels of the building that is being drawn in, the lowest first.
  const stack = () => levelsBeside(levels(), kit().S.level);
  /// By its GlobalId, since a step that is done again may find the building at another line.
  const buildingOf = (level?: Level) => (level?.building === undefined ? undefined : (kit().writer().guidOf(level.building) ?? undefined));
  const add = () => {
    const own = stack();
    const top = own.at(-1) ?? levels().at(-1);
    // The ground level is not counted: with levels at 0, 3000 and 6000 two lie above 0.5, so the
    // search begins at 3. `levelName` counts on while a name is taken.
    const name = levelName(levels(), Math.max(1, own.filter(({ elevation }) => elevation > 0.5).length + 1));
    // The new level starts where the top one ends: 3000 + 2800 puts it at 5800, with the same
    // height.
    commit(newLevel(top ? { name, elevation: top.elevation + top.height, height: top.height, building: buildingOf(top) } : { name, elevation: 0 }), name, 'model.verb.added');
  };
  const insert = () => {
    const below = current();
    const above = below && levelAbove(levels(), below.id);
    if (!below || !above) return add();
    const name = levelName(levels(), stack().indexOf(above));
    // Halfway: between 3000 and 6000 it lands on 4500. No height is given, so `levelIn` lets it
    // reach the next level, here 1500.
    commit(newLevel({ name, elevation: Math.round((below.elevation + above.elevation) / 2), building: buildingOf(below) }), name, 'model.verb.added');
  };
  const basement = () => commit(newLevelBelow({ building: buildingOf(current()) }), t('level.below.made'), 'model.verb.added');
  const remove = () => {
    const level = current();
    if (!level) return;
    const own = stack();
    // Chosen before the commit, while the level is still in the list: the one below, or the one
    // above when the lowest goes.
    const next = own[own.indexOf(level) - 1] ?? own[own.indexOf(level) + 1];
    if (commit(removeLevel(level.guid), level.name, 'model.verb.deleted') && next) kit().showKind(next.id);
  };

  const change = (changes: Parameters<typeof changeLevel>[1]) => {
    const level = current();
    // The label is the name from before the change, also for a rename.
    if (level) kit().commit(changeLevel(level.guid, changes), { label: level.name, verb: t('model.verb.changed') });
  };
  const settings = createOptions(kit, (): OptionField[] => {
    const level = current();
    if (!level) return [];
    // Below ground is allowed, hence no least elevation. The levels above come along unless
    // `movesAlone` holds: with levels at 0, 3000 and 6000, each reaching up to the next, and
    // nothing on the middle one, 4000 moves it alone, while 7000 lifts the top one to 10000.
    return [
      { kind: 'text', id: 'name', label: t('level.name'), value: level.name, set: (name) => change({ name }) },
      { kind: 'length', id: 'elevation', label: t('level.elevation'), least: -Infinity, value: level.elevation, set: (elevation) => change({ elevation, shiftAbove: !movesAlone(kit().writer(), level, elevation) }) },
      { kind: 'length', id: 'height', label: t('level.height'), value: level.height, set: (height) => change({ height }) },
    ];
  });
  settings.element.className = 'level-settings';

  const list = h('div', { class: 'level-list', role: 'listbox', 'aria-label': t('levels.title') });
  // Reads the label from the registered command, so it must not be called before the commands
  // below are added.
  const tool = (id: string) => h('button', { type: 'button', class: 'button small', onclick: () => void app.commands.execute(id) }, t(app.commands.get(id)!.label));
  const draw = () => {
    const all = levels();
    const shown = kit().S.level;
    // Replacing the rows drops the focus, so it is noted here and given to the selected row
    // afterwards.
    const focus = list.contains(document.activeElement);
    const buildings = [...new Set(all.map(({ building }) => building))];
    // Tab reaches just the row of the shown level; the arrow keys go on from there.
    const row = ({ id, name, elevation }: Level) => h(
      'button',
      { type: 'button', class: 'item', role: 'option', tabIndex: id === shown ? 0 : -1, 'aria-selected': id === shown, onclick: () => (kit().showKind(id), draw()) },
      icon('level'),
      h('span', { title: name }, name),
      h('em', null, `${elevation > 0 ? '+' : ''}${lenMark(elevation, kit().units)}`),
    );
    // `filter` makes a new array, so `reverse` leaves the plan's own list in its order.
    const rows = (building?: number) => all.filter((level) => level.building === building).reverse().map(row);
    const nameOf = (building?: number) => {
      const { read } = kit().writer();
      return (building && (read.str(read.a(building, 'Name')) || read.str(read.a(building, 'LongName')))) || t('levels.nobuilding');
    };
    list.replaceChildren(
      ...(buildings.length < 2 ? rows(buildings[0]) : buildings.map((building) => h('div', { role: 'group', 'aria-label': nameOf(building) }, h('p', null, nameOf(building)), rows(building)))),
    );
    if (focus) list.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
    settings.refresh();
  };
  list.onkeydown = (event) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const rows = [...list.querySelectorAll<HTMLElement>('[role="option"]')];
    // The click also redraws the list, which moves the focus along. Past either end there is no
    // row, so nothing happens.
    rows[rows.findIndex((row) => row.ariaSelected === 'true') + step]?.click();
  };

  // `open()` has to come first: without a model both sides of the comparison are undefined and
  // would pass for the top level.
  const noAbove = () => open() || (stack().at(-1) === current() ? t('level.why.top') : '');
  const stop = dispose(
    app.commands.add({ id: 'level.add', label: 'level.add', icon: 'plus', run: add, why: open }),
    app.commands.add({ id: 'level.insert', label: 'level.insert', icon: 'row-insert-top', run: insert, why: noAbove }),
    app.commands.add({ id: 'level.below', label: 'level.below', icon: 'row-insert-bottom', run: basement, why: open }),
    app.commands.add({ id: 'level.delete', label: 'level.delete', icon: 'trash', run: remove, why: open }),
    app.commands.add({
      id: 'level.list',
      label: 'levels.title',
      icon: 'level',
      why: open,
      run: () => void app.ST.workspace?.reveal('levels'),
    }),
    app.ribbon.add({ id: 'level.list', group: 'levels' }),
    ...['level.add', 'level.insert', 'level.below', 'level.delete'].map((id) => app.ribbon.add({ id, group: 'levels', more: true })),
    ...(['edit', 'active'] as const).map((event) => app.on(event, soon(draw))),
    onUnitsChange(soon(draw)),
  );
  const redraw = soon(draw);
  app.ST.modelUi!.extend({ tools: [], refresh: redraw });
  const element = h(
    'div',
    { class: 'levels' },
    list,
    settings.element,
    h('div', { class: 'level-tools' }, ['level.add', 'level.insert', 'level.below', 'level.delete'].map(tool)),
  );
  app.palettes.add({ id: 'levels', label: 'levels.title', icon: 'level', side: 'left', with: 'model', element });
  return stop;
}
