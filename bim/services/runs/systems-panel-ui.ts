/// The Systems panel: the model's pipe and duct systems with what they hold. A row picks its elements; a double click
/// goes there, F2 renames a system.

import { csvText } from '../../../base/csv';
import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { fmtLen, getDisplayUnits, lenMark } from '../../core/units';
import { watchSight } from '../../core/watch-sight';
import { writerOf } from '../../core/writer-of';
import { filterSystems, readSystemsTree, renameSystem, systemsCsvRows, type SystemRow } from './systems-tree';
import './systems.css';

/**
 * Reads the systems of the current model into rows, draws them as a two-level tree and turns
 * clicks and keys into selection, zoom and renaming. The state is the systems last read, the set
 * of unfolded ones and the id of the current row. Actions change that state and call draw, which
 * rebuilds the list from it. Changes to the model come in through refresh, which reads again, but
 * only while the panel is in sight.
 */
const [onlyIcon, allIcon, downloadIcon, renameIcon] = iconNames('eye-check', 'eye', 'download', 'pencil');

/**
 * One row of the tree: a system, or a size or fitting inside it. An inner row still carries its
 * system, for finding the way back to the parent.
 */
interface Line {
  id: string;
  text: string;
  note: string;
  ids: number[];
  system: SystemRow;
  inner: boolean;
}

export function createSystemsPanel(app: HalvynContext): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  // Holds row ids rather than rows, so what is unfolded stays so when the systems are read again.
  const open = new Set<string>();
  let systems: SystemRow[] = [];
  let current = '';
  let seen = false;

  const filter = h('input', { class: 'input', type: 'search', placeholder: t('sysb.filter'), 'aria-label': t('sysb.filter'), oninput: () => draw() });
  const list = h('ul', { class: 'systems-list', role: 'tree', 'aria-label': t('sysb.title') });
  const element = h('div', { class: 'systems' }, filter, list);

  const read = () => {
    const entry = app.cur();
    systems = entry ? readSystemsTree(writerOf(entry)) : [];
  };
  const lines = (): Line[] =>
    filterSystems(systems, filter.value).flatMap((system): Line[] => {
      const id = String(system.id);
      const length = (mm: number) => (mm ? lenMark(mm, getDisplayUnits()) : '');
      // The note is the total length, or the number of elements when that length is zero.
      const head: Line = { id, text: system.name, note: length(system.total) || String(system.ids.length), ids: system.ids, system, inner: false };
      if (!open.has(id)) return [head];
      // Inner ids begin with the system's id, so the same size in two systems gives two different
      // rows.
      return [
        head,
        ...system.runs.map((run): Line => ({ id: `${id}/${run.size}`, text: run.size, note: length(run.length), ids: run.ids, system, inner: true })),
        ...system.fittings.map((one): Line => ({ id: `${id}/${one.what}`, text: one.what, note: String(one.n), ids: one.ids, system, inner: true })),
      ];
    });

  // Selection keys are offset by model: with a keyBase of 1000, element 42 has the key 1042. A
  // current model is required here.
  const keysOf = ({ ids }: Line) => ids.map((id) => app.cur()!.model.keyBase + id);
  const pick = (line: Line) => {
    current = line.id;
    app.select(keysOf(line));
    // Drawing replaces the rows, so the focus has to be put back on the picked one.
    draw(true);
  };
  const zoom = (line: Line) => {
    // Picked first, so the selection is in place when the command runs.
    pick(line);
    void app.commands.execute('view.zoom');
    app.status(t('sysb.zoomed', { name: line.text }), false, true);
  };
  const turn = (line: Line, to: boolean) => {
    if (to) open.add(line.id);
    else open.delete(line.id);
    current = line.id;
    draw(true);
  };

  const rename = (line: Line) => {
    const row = list.querySelector<HTMLElement>(`[data-row="${CSS.escape(line.id)}"]`);
    if (!row || line.inner) return;
    const field = h('input', { class: 'input', value: line.text, 'aria-label': t('sysb.rename') });
    // Redrawing removes the field, which can fire blur after Enter or Escape. The flag lets only
    // the first ending count.
    let done = false;
    const end = (take: boolean) => {
      if (done) return;
      done = true;
      const name = field.value.trim();
      // An empty or unchanged name is not committed; the refresh below then just brings the old
      // row back.
      if (take && name && name !== line.text) app.ST.modelUi?.kit.commit(renameSystem(line.system.id, name), { label: name, verb: t('model.verb.changed') });
      refresh();
    };
    field.addEventListener('keydown', (event) => {
      // Keys must not reach the list, where arrows, z and Enter would act on the row instead of
      // the text.
      event.stopPropagation();
      if (event.key === 'Enter') end(true);
      if (event.key === 'Escape') end(false);
    });
    // A click in the field would otherwise pick the row and redraw the list, and the field would
    // be lost.
    for (const kind of ['click', 'dblclick'] as const) field.addEventListener(kind, (event) => event.stopPropagation());
    // Leaving the field keeps the name, but a blur from its removal does not.
    field.addEventListener('blur', () => end(field.isConnected));
    row.replaceChildren(field);
    field.focus();
    field.select();
  };

  function draw(focus = false): void {
    const shown = lines();
    const rows = shown.map((line) => {
      const kids = !line.inner && line.system.runs.length + line.system.fittings.length > 0;
      const isOpen = open.has(line.id);
      return h(
        'li',
        {
          class: `item${line.inner ? ' inner' : ''}`, role: 'treeitem', tabIndex: line.id === (current || shown[0].id) ? 0 : -1, 'data-row': line.id,
          'aria-level': line.inner ? 2 : 1, 'aria-expanded': kids ? isOpen : null, 'aria-selected': line.id === current,
          // The first click on a row picks it; a click on the row that is already current folds or
          // unfolds it.
          onclick: () => (kids && current === line.id ? turn(line, !isOpen) : pick(line)),
          ondblclick: () => zoom(line),
        },
        h('span', null, line.text),
        h('em', null, line.note),
      );
    });
    // An empty list says whether the filter matched nothing or there are no systems.
    list.replaceChildren(...(rows.length ? rows : [h('li', { class: 'empty' }, t(filter.value.trim() ? 'sysb.nomatch' : 'sysb.empty'))]));
    if (focus) list.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
  }

  list.addEventListener('keydown', (event) => {
    const shown = lines();
    // When no row is current, or it is filtered out, the keys start from the first row.
    const at = Math.max(0, shown.findIndex(({ id }) => id === current));
    const line = shown[at];
    // Combinations with Ctrl or Meta are left to others.
    if (!line || event.ctrlKey || event.metaKey) return;
    const go = (to: number) => {
      current = shown[Math.min(shown.length - 1, Math.max(0, to))].id;
      draw(true);
    };
    const steps: Record<string, () => void> = {
      ArrowDown: () => go(at + 1),
      ArrowUp: () => go(at - 1),
      // Right unfolds a closed system and otherwise goes one row down. Left folds an open system,
      // and from an inner row goes up to its system.
      ArrowRight: () => (!line.inner && !open.has(line.id) ? turn(line, true) : go(at + 1)),
      ArrowLeft: () => (!line.inner ? open.has(line.id) && turn(line, false) : go(shown.findIndex(({ id }) => id === String(line.system.id)))),
      Enter: () => pick(line),
      F2: () => rename(line),
      z: () => zoom(line),
      Z: () => zoom(line),
    };
    // Other keys pass on untouched.
    if (!Object.hasOwn(steps, event.key)) return;
    event.preventDefault();
    event.stopPropagation();
    steps[event.key]();
  });

  const refresh = () => {
    // Out of sight nothing is read; coming into sight calls this again.
    if (!seen) return;
    read();
    draw();
  };
  const button = (label: string, image: string, run: () => void) => h('button', { type: 'button', class: 'icon-button', 'aria-label': t(label), 'data-tip': t(label), onclick: run }, icon(image));
  const chosen = () => lines().find(({ id }) => id === current);
  const download = async () => {
    // "Tower.ifc" gives "Tower-systems.csv"; without a model the name begins with "model".
    const name = `${app.cur()?.name.replace(/\.ifc$/i, '') ?? 'model'}-systems.csv`;
    // The table has all the systems, whatever the filter shows.
    const text = csvText(systemsCsvRows(systems, (mm) => fmtLen(mm, getDisplayUnits())));
    // The byte order mark lets spreadsheet programs recognise the text as UTF-8.
    if (await app.host.download(`\ufeff${text}`, name, 'text/csv;charset=utf-8')) app.status(t('qto.downloaded', { name }), false, true);
  };
  return {
    element,
    actions: [
      button('sysb.rename', renameIcon, () => {
        const line = chosen();
        if (line && !line.inner) rename(line);
        else app.status(t('sysb.pick'), true);
      }),
      button('sysb.only', onlyIcon, () => (chosen() ? (pick(chosen()!), void app.commands.execute('show.isolate')) : app.status(t('sysb.pick'), true))),
      button('sysb.all', allIcon, () => void app.commands.execute('show.all')),
      button('sysb.csv', downloadIcon, () => void app.guard(download)),
    ],
    dispose: dispose(
      watchSight(element, () => {
        // Must be set before refresh, which does nothing while it is false.
        seen = true;
        refresh();
      }, () => (seen = false)),
      app.on('active', refresh),
      app.on('edit', refresh),
    ),
  };
}
