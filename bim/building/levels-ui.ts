/// The list of levels beside the model's tree: the highest first, as they stand. The one shown in the plan can be
/// renamed, moved and made higher; all that stands on a level or reaches up to one follows.

import { dispose, type Dispose } from '../../base/dispose';
import { icon } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { onUnitsChange } from '../../shell/units/preferences';
import { soon } from '../../shell/workspace/soon';
import type { HalvynContext } from '../app/state';
import type { DrawKit } from '../plan/draw/kit';
import { lenMark } from '../plan/units/lengths';
import { createOptions, type OptionField } from './drawing/options-ui';
import { changeLevel, levelName, newLevel, newLevelBelow, removeLevel } from './level-changes';
import { readLevels, type Level } from './levels';

export function installLevels(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { t } = app;
  const levels = (): Level[] => (app.cur() ? (kit().S.data?.levels ?? readLevels(kit().writer())) : []);
  const current = () => levels().find(({ id }) => id === kit().S.level);
  const open = () => (app.cur() ? '' : t('app.why.nomodel'));

  /// Commits a change and shows the level it made, or the one beside the level it removed.
  const commit = (operation: Parameters<DrawKit['commit']>[0], label: string, verb: string) => {
    const made = kit().commit(operation, { label, verb: t(verb) });
    if (made?.id) kit().showKind(made.id);
    return made;
  };
  const add = () => {
    const all = levels();
    const top = all.at(-1);
    const name = levelName(all, Math.max(1, all.filter(({ elevation }) => elevation > 0.5).length + 1));
    commit(newLevel(top ? { name, elevation: top.elevation + top.height, height: top.height } : { name, elevation: 0 }), name, 'building.verb.added');
  };
  const insert = () => {
    const all = levels();
    const below = current();
    const above = below && all[all.indexOf(below) + 1];
    if (!below || !above) return add();
    const name = levelName(all, all.indexOf(above));
    commit(newLevel({ name, elevation: Math.round((below.elevation + above.elevation) / 2) }), name, 'building.verb.added');
  };
  const basement = () => commit(newLevelBelow(), t('level.below'), 'building.verb.added');
  const remove = () => {
    const all = levels();
    const level = current();
    if (!level) return;
    const next = all[all.indexOf(level) - 1] ?? all[all.indexOf(level) + 1];
    if (commit(removeLevel(level.guid), level.name, 'model.verb.deleted') && next) kit().showKind(next.id);
  };

  const change = (changes: Parameters<typeof changeLevel>[1]) => {
    const level = current();
    if (level) kit().commit(changeLevel(level.guid, changes), { label: level.name, verb: t('model.verb.changed') });
  };
  const settings = createOptions(kit, (): OptionField[] => {
    const level = current();
    if (!level) return [];
    return [
      { kind: 'text', id: 'name', label: t('level.name'), value: level.name, set: (name) => change({ name }) },
      { kind: 'length', id: 'elevation', label: t('level.elevation'), least: -Infinity, value: level.elevation, set: (elevation) => change({ elevation }) },
      { kind: 'length', id: 'height', label: t('level.height'), value: level.height, set: (height) => change({ height }) },
    ];
  });
  settings.element.className = 'level-settings';

  const list = h('div', { class: 'level-list', role: 'listbox', 'aria-label': t('levels.title') });
  const tool = (id: string) => h('button', { type: 'button', class: 'button small', onclick: () => void app.commands.execute(id) }, t(app.commands.get(id)!.label));
  const draw = () => {
    const all = levels();
    const shown = kit().S.level;
    const focus = list.contains(document.activeElement);
    list.replaceChildren(
      ...all.toReversed().map(({ id, name, elevation }) =>
        h(
          'button',
          { type: 'button', class: 'item', role: 'option', tabIndex: id === shown ? 0 : -1, 'aria-selected': id === shown, onclick: () => (kit().showKind(id), draw()) },
          icon('level'),
          h('span', { title: name }, name),
          h('em', null, `${elevation > 0 ? '+' : ''}${lenMark(elevation, kit().units)}`),
        ),
      ),
    );
    if (focus) list.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
    settings.refresh();
  };
  list.onkeydown = (event) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const rows = [...list.children] as HTMLElement[];
    rows[rows.findIndex((row) => row.ariaSelected === 'true') + step]?.click();
  };

  const noAbove = () => open() || (levels().at(-1) === current() ? t('level.why.top') : '');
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
