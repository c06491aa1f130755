/// The open receipt over the 3D view. It comes by itself when a file of another program was opened; every
/// count selects the elements it counts.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { has } from '../../../shell/texts/i18n';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { nextTurn } from '../../ifc/api';
import { FILL_GROUPS, groupKey, OPENING_GROUPS, type Receipt, reasonsOf, receiptCsv, receiptInSlices, receiptText, rowIds, WALL_GROUPS, wordKey } from './receipt';
import './receipt.css';

const LIST = 8; // elements named under a chosen row
const AFTER_OPENING = 600; // ms; by then the file is drawn and its message was read
const EDGE = 8; // px

/**
 * One line of the panel. The part before the dot in `name` is a list of the receipt and the part
 * after it a group or reason, which `pick` and `rowIds` split apart again. A row of depth 0 stays
 * even at a count of 0, deeper ones drop out.
 */
interface Row {
  name: string; // "walls.editable"
  label: string; // text key
  depth: number;
}

/**
 * `pick`, `save` and `show` count first if need be, while `listOf` only reads what was counted
 * last and is empty before that.
 */
export interface ReceiptPanel {
  opened(entry: ModelEntry): void;
  /// It speaks of one model, and goes when another one is worked on.
  follow(entry: ModelEntry | null): void;
  show(): Promise<void>;
  place(): void;
  pick(row: string): Promise<void>;
  save(form: 'csv' | 'txt'): Promise<void>;
  listOf(row: string): number[];
  dispose: Dispose;
}

export function createReceiptPanel(app: HalvynContext): ReceiptPanel {
  const { t } = app;
  let found: Receipt | null = null;
  // `found` holds good only while both the entry and its revision match, so an edit makes the next
  // `counted` count again.
  let of: { entry: ModelEntry; revision: number } | null = null; // what `found` was counted for
  let chosen = '';
  // Kept as selection keys, not ids, so that `leave` can compare it with what the selection event
  // brings.
  let picked: ReadonlySet<number> = new Set(); // what a row selected
  let timer = 0;

  const file = h('span', { class: 'muted' });
  const rows = h('div', { class: 'rows' });
  // Hides and nothing more: the count stays, so that showing the panel again for an unchanged
  // model costs no new count.
  const close = () => {
    element.hidden = true;
  };
  const element = h(
    'section',
    { class: 'receipt', role: 'region', 'aria-label': t('rcpt.title'), hidden: true, tabIndex: -1 },
    h(
      'header',
      null,
      h('div', null, h('h2', null, t('rcpt.title')), file),
      h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('shell.close'), 'data-tip': t('shell.close'), 'data-tip-keys': 'Esc', onclick: close }, icon('x', 'small')),
    ),
    rows,
    h(
      'footer',
      null,
      h('p', { class: 'muted' }, t('rcpt.note')),
      h('div', { class: 'line' }, (['txt', 'csv'] as const).map((form) => h('button', { type: 'button', class: 'button small', onclick: () => void app.guard(() => save(form)) }, t(`rcpt.save.${form}`)))),
    ),
  );
  // While the focus is in the panel, Escape closes it even when elements are selected, a case that
  // `escaped` leaves alone. Stopping the event keeps handlers further up from acting on the same
  // key.
  element.onkeydown = (event) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    close();
  };
  app.root.append(element);

  /// The receipt of the active model as it is now.
  const counted = async (): Promise<Receipt | null> => {
    const entry = app.cur();
    if (!entry) return null;
    if (!found || of?.entry !== entry || of.revision !== entry.editor.revision) {
      // Read before the wait. If the model is edited while slices run, the result carries the
      // older revision and the next call counts anew.
      const { revision } = entry.editor;
      const now = await receiptInSlices(entry.ifc.api, entry.ifc.mid, entry.model, nextTurn);
      // Another model may have become active during the count. The result is dropped then, and
      // callers treat null as having no receipt.
      if (entry !== app.cur()) return null;
      found = now;
      of = { entry, revision };
    }
    return found;
  };

  const listOf = (row: string) => (found ? rowIds(found, row) : []);

  // Lays out the rows from top to bottom, with reasons one step deeper than their group of walls.
  // It lists rows without regard to their counts, since `row` leaves out the empty ones.
  const rowsOf = (receipt: Receipt): Row[] => [
    { name: 'walls.all', label: 'rcpt.walls', depth: 0 },
    ...WALL_GROUPS.flatMap((group): Row[] => [
      { name: `walls.${group}`, label: groupKey('wall', group), depth: 1 },
      ...reasonsOf(group).map((reason) => ({ name: `walls.${reason}`, label: `rcpt.why.${wordKey(reason)}`, depth: 2 })),
    ]),
    { name: 'walls.layered', label: 'rcpt.layered', depth: 1 },
    { name: 'walls.curved', label: 'rcpt.curved', depth: 1 },
    { name: 'openings.all', label: 'rcpt.openings', depth: 0 },
    ...OPENING_GROUPS.map((group) => ({ name: `openings.${group}`, label: groupKey('opening', group), depth: 1 })),
    ...(['doors', 'windows'] as const).flatMap((part): Row[] => [
      { name: `${part}.all`, label: `rcpt.${part}`, depth: 0 },
      // when all are in walls there is nothing to tell apart
      ...(receipt[part].groups.inWall.length < receipt[part].total ? FILL_GROUPS.map((group) => ({ name: `${part}.${group}`, label: groupKey('door', group), depth: 1 })) : []),
      { name: `${part}.hostNoShape`, label: 'rcpt.f.host-no-shape', depth: 1 },
    ]),
  ];

  // Gives null for an empty row below a heading. An empty heading stays with a disabled button, so
  // that "0 doors" can still be read.
  const row = ({ name, label, depth }: Row): HTMLElement | null => {
    const ids = listOf(name);
    if (!ids.length && depth) return null;
    const means = `${label}.means`;
    // Names are looked up for the chosen row alone, because no other row lists its elements.
    const named = new Map(name === chosen ? found!.items.map((item) => [item.id, item.name]) : []);
    // With 11 ids, 8 are listed and the last line speaks of 3 more. With 8 or fewer this is not
    // above 0 and that line is left out.
    const rest = ids.length - LIST;
    return h(
      'div',
      { class: name === chosen ? 'row chosen' : 'row', style: `--depth: ${depth}` },
      h('button', { type: 'button', 'data-row': name, 'aria-label': `${ids.length} ${t(label)}`, disabled: !ids.length, onclick: () => void app.guard(() => pick(name)) }, String(ids.length)),
      h('span', null, t(label)),
      ids.length > 0 && has(means) && h('small', null, t(means)),
      name === chosen &&
        ids.length > 0 &&
        h(
          'ul',
          null,
          ids.slice(0, LIST).map((id) => h('li', null, `#${id}${named.get(id) ? ` · ${named.get(id)}` : ''}`)),
          rest > 0 && h('li', null, t('rcpt.list.more', { n: rest })),
        ),
    );
  };
  // Builds all rows anew, which also throws away the button that had the focus; `pick` gives it
  // back.
  const draw = () => {
    file.textContent = of?.entry.name ?? '';
    rows.replaceChildren(...(found ? rowsOf(found).flatMap((each) => row(each) ?? []) : []));
  };

  // Counts first, as the model may have been edited since the rows were drawn. The ids selected
  // then belong to the present revision, and `draw` shows the new numbers with them.
  const pick = async (name: string) => {
    const receipt = await counted();
    const entry = app.cur();
    if (!receipt || !entry) {
      close();
      return app.status(t('rcpt.needs'), true);
    }
    chosen = name;
    const [part, word] = name.split('.');
    const n = listOf(name).length;
    const { show: shown } = receipt.openings;
    // Openings are holes, so their rows select from `show`: fillings for "filled", hosts for
    // "empty". "openings.all" joins those lists, and the set keeps an element found in several
    // from counting twice. Other parts select their own ids.
    const ids = part !== 'openings' ? listOf(name) : word === 'all' ? [...new Set(Object.values(shown).flat())] : (shown[word] ?? []);
    // Selection keys are the model's `keyBase` plus the id. `picked` has to be set before
    // `select`, or `leave` would take the panel's own selection for somebody else's and close it.
    picked = new Set(ids.map((id) => entry.model.keyBase + id));
    app.select(picked);
    // Chooses the message. "walls.curved" gives "walls", "openings.empty" gives "hosts", and
    // "openings.loose" gives "none", as a loose opening has nothing to select. "openings.all" with
    // something selected gives an empty word and so no message.
    const said = part !== 'openings' ? part : !ids.length ? 'none' : word === 'filled' ? 'fills' : word === 'all' ? '' : 'hosts';
    // "n" chooses the plural form: of what is selected, or of the openings
    if (said) app.status(t(`rcpt.selected.${said}`, { n, m: ids.length }));
    draw();
    // The button that was pressed is gone after `draw`, so the focus goes to its successor,
    // without scrolling the list.
    rows.querySelector<HTMLElement>(`[data-row="${CSS.escape(name)}"]`)?.focus({ preventScroll: true });
  };

  const save = async (form: 'csv' | 'txt') => {
    const receipt = await counted();
    if (!receipt) return app.status(t('rcpt.needs'), true);
    const model = of!.entry.name;
    // Drops the last extension and turns each run of other characters into one underscore: "Block
    // A.v2.ifc" becomes "Block_A.v2-receipt.csv". A model without a name is called "model".
    const name = `${(model || 'model').replace(/\.[^.]*$/, '').replace(/[^\p{L}\p{N}_.-]+/gu, '_')}-receipt.${form}`;
    // The mark at the start of the table lets spreadsheet programs read it as UTF-8.
    const text = form === 'csv' ? `\ufeff${receiptCsv(receipt, t)}` : receiptText(receipt, t, { file: model });
    const type = form === 'csv' ? 'text/csv' : 'text/plain';
    const saved = await app.host.download(text, name, `${type};charset=utf-8`);
    if (saved) app.status(t('rcpt.saved', { name: saved }), false, true);
  };

  /// Into the upper left corner of the 3D view, below what floats there and above the lists under the view.
  const place = () => {
    // A hidden element has no width, and the sums below need one.
    if (element.hidden) return;
    // The 3D view has no width while it isn't laid out; the whole stage stands in for it then.
    const view = app.stage.view3d.clientWidth ? app.stage.view3d.getBoundingClientRect() : app.stage.element.getBoundingClientRect();
    const bars = [...app.stage.view3d.querySelectorAll('[role="toolbar"]')].filter((bar) => bar.checkVisibility()).map((bar) => bar.getBoundingClientRect());
    // Counts the toolbars that start in the upper half of the view and left of where the panel
    // would end. One further right or lower down doesn't push it.
    const under = bars.filter((bar) => bar.height && bar.top < view.top + view.height / 2 && bar.left < view.left + element.offsetWidth + 2 * EDGE);
    // With the view at 50 and a toolbar ending at 90, the edge is 90 and the panel starts at 98.
    const edge = Math.max(view.top, ...under.map(({ bottom }) => bottom));
    const left = Math.max(EDGE, Math.min(view.left + EDGE, innerWidth - element.offsetWidth - EDGE));
    // Keeps 280px of the window below the top edge: in a window 400 high, an edge of 200 gives 120
    // instead of 208. The outer maximum wins in a very low window.
    const top = Math.max(EDGE, Math.min(edge + EDGE, innerHeight - 280));
    element.style.left = `${left}px`;
    element.style.top = `${top}px`;
    // Ends at the bottom of the view or 56px above that of the window, whichever is higher, but
    // leaves at least 220px even if that overruns the view.
    element.style.maxHeight = `${Math.max(220, Math.min(innerHeight - top - 56, view.bottom - top - EDGE))}px`;
  };
  const show = async () => {
    if (!(await counted())) return app.status(t('rcpt.needs'), true);
    // Must come before `place`, which does nothing for a hidden panel.
    element.hidden = false;
    draw();
    place();
    requestAnimationFrame(place);
  };

  // Forgets the count of the file before and its chosen row, then waits. Clearing the timer means
  // that of several files opened in a row only the last can bring up the panel.
  const opened = (entry: ModelEntry) => {
    close();
    found = of = null;
    chosen = '';
    clearTimeout(timer);
    // there is nothing to find out about a file of our own
    if (entry.ifc.projectInfo().application === 'Halvyn') return;
    timer = window.setTimeout(async () => {
      if (entry !== app.cur()) return;
      try {
        // `show` asks `counted` again, which answers from the count just made if nothing was
        // edited in between.
        if ((await counted())?.foreign) await show();
      } catch (error) {
        console.warn('[receipt] The file could not be counted.', error);
      }
    }, AFTER_OPENING);
  };

  const follow = (entry: ModelEntry | null) => {
    // A new revision of the same entry leaves the panel open; another entry, or none, closes it.
    if (of?.entry !== entry) close();
  };

  /// It goes as soon as the person works with something else than its rows.
  const leave = (keys: ReadonlySet<number>) => {
    // An empty selection leaves the panel open, as do the picked keys in whatever order. With 3
    // picked, a selection of 2 of them closes it.
    if (keys.size && !(keys.size === picked.size && [...keys].every((key) => picked.has(key)))) close();
  };
  // heard before others, who may end a tool or clear the selection with the same key
  const escaped = (event: KeyboardEvent) => {
    // A running tool or a selection has the first claim on Escape, so this press is left to them
    // and a later one closes the panel.
    if (event.key !== 'Escape' || element.hidden || app.tool || app.ST.viewer.selection.size) return;
    // An open dialog or popover, or a field being typed in, has its own use for the key. A tooltip
    // doesn't count as such.
    const busy = document.querySelector('dialog[open], :popover-open:not([role="tooltip"])') || (event.target as Element | null)?.closest?.('input, select, textarea, [contenteditable]');
    if (!busy) close();
  };
  addEventListener('keydown', escaped, true);

  const sized = new ResizeObserver(place);
  sized.observe(app.stage.view3d);
  addEventListener('resize', place);
  return {
    opened,
    follow,
    show,
    place,
    pick,
    save,
    listOf,
    dispose: dispose(
      () => clearTimeout(timer),
      () => sized.disconnect(),
      () => removeEventListener('resize', place),
      () => removeEventListener('keydown', escaped, true),
      app.on('selection', ({ keys }) => leave(keys)),
      app.on('tool', (tool) => tool && close()),
      () => element.remove(),
    ),
  };
}

/**
 * Connects the panel to the app. The "models" event brings the whole list, so `known` picks out
 * the entries not met before; being weak, it doesn't keep closed models in memory.
 */
export function installReceipt(app: HalvynContext): Dispose {
  const panel = createReceiptPanel(app);
  const known = new WeakSet<ModelEntry>();
  return dispose(
    panel.dispose,
    app.on('active', panel.follow),
    app.on('models', (models) => {
      for (const entry of models) {
        if (known.has(entry)) continue;
        // Noted before `opened`, so that later events for the same list don't reset the panel.
        known.add(entry);
        panel.opened(entry);
      }
    }),
    app.commands.add({
      id: 'model.receipt',
      label: 'rcpt.open',
      tip: 'rcpt.open.tip',
      icon: 'clipboard-list',
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
      run: () => panel.show(),
    }),
    app.ribbon.add({ id: 'model.receipt', group: 'models' }),
  );
}
