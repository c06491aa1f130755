/// The table of found elements. It follows each new search; what is typed, filled down or pasted into it is one
/// undo step. Keys in the table stay in it: the elements behind the cells are never deleted or copied from here.

import { dispose, type Dispose } from '../../../base/dispose';
import { runInSlices } from '../../../base/slices';
import { menu } from '../../../shell/dialogs/menu';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { soon } from '../../../shell/workspace/soon';
import { wordsOf } from '../../core/words-of';
import { propertyLabel } from '../../core/element-rows';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { nextTurn } from '../../ifc/api';
import { findByRules } from '../../inspect/find/find';
import { readFindSets } from '../../inspect/find/find-sets';
import { indexOf } from '../../inspect/index/entry-index';
import { inTurn } from '../../core/keep-typing';
import { cellText, tableToCsv, tableToXlsx } from '../spreadsheets/table';
import { KEY_SPAN } from '../../model/types';
import { watchSight } from '../../core/watch-sight';
import { prepareLineIndex } from '../../write/line-index';
import {
  applyEdits,
  cellState,
  emptyTable,
  exportTable,
  fillDown,
  filterRows,
  MAX_COLS,
  pasteEdits,
  pickColumns,
  readColumns,
  sortRows,
  tableSteps,
  withColumns,
  type Edit,
  type EditResult,
  type Foreign,
  type Row,
  type Sort,
  type Table,
} from './find-table';

/**
 * The handle that other code reaches through ST.findTable. Opening starts afresh with columns,
 * filters and sorting, while an update keeps them and only swaps the elements.
 */
export interface FindTable {
  open(options: { keys: Iterable<number>; name?: string }): Promise<void>;
  /// Shows newly found elements in place of those before.
  update(keys: Iterable<number>): void;
  /// Keeps the shown columns with a saved search.
  keepColumns(set: string): void;
}

interface Item {
  /**
   * The application's key of the element, needed to select it in the view. The table itself knows
   * only the guid below, which for other models is prefixed with m: and the model's name, so that
   * one GlobalId in two models gives two rows.
   */
  key: number;
  guid: string; // its identity in the table
}

/**
 * A limit for drawing only: counting and export use all rows. Filling, copying and pasting work on
 * the drawn ones.
 */
const SHOWN = 1000; // rows drawn
const OFFERED = 300; // columns offered
const COLUMNS_KEY = 'halvyn.findtable.columns';
/**
 * Reasons for a skipped cell that have words of their own here; whyText takes the words for the
 * others from propsheet.why.
 */
const OWN_WHY = ['readonly', 'material', 'linked', 'model'];
/**
 * These ids are translated as columns of the table. Other ids consist of a set and a property with
 * a dot between, and labelOf shows only what follows the first dot.
 */
const ATTRIBUTES = new Set(['Name', 'Tag', 'Class', 'Type', 'Storey', 'Material', 'Description', 'ObjectType']);
const [upIcon, downIcon, lockIcon, columnsIcon, fillIcon, saveIcon] = iconNames('arrow-narrow-up', 'arrow-narrow-down', 'lock', 'columns-3', 'arrow-autofit-down', 'table-export');

/**
 * Data goes one way: keys become items in resolve, load reads them into table, and drawRows
 * filters and sorts that into passing and cuts it to shown. Changes go back through commit and
 * write, after which renew reads just the changed rows. All functions here share the variables
 * below, so whoever replaces table or columns has to redraw before the next key arrives.
 */
export function installFindTable(app: HalvynContext): Dispose {
  const { ST, t } = app;
  let keys: number[] = [];
  let name = '';
  let items: Item[] = [];
  let foreignCount = 0;
  let table: Table = emptyTable();
  let columns: string[] = [];
  let filters: Record<string, string> = {};
  let sort: Sort | null = null;
  let passing: Row[] = []; // filtered and sorted
  let shown: Row[] = []; // of them, what is drawn
  // Position in shown and columns, not in table.rows; it has to be worked out again whenever one
  // of the two changes.
  let at: [row: number, col: number] = [0, 0];
  // The selection lies in one column. The anchor is where it began and may be below the end, so
  // readers take the smaller and the larger of the two.
  let picked = { col: 0, anchor: 0, end: 0 };
  let editing: HTMLInputElement | null = null;
  let stale = false; // the table is behind the model or the search
  let own = false; // a change made here is under way
  // Number of the latest load. Each reading notes it at the start and drops its result if another
  // has begun meanwhile.
  let loading = 0;

  const kept = () => {
    try {
      return readColumns(localStorage.getItem(COLUMNS_KEY) ?? '{}');
    } catch {
      return {}; // the browser keeps nothing
    }
  };
  const keep = (set: string) => {
    // A result without a saved search has no name to keep its columns under.
    if (!set) return;
    try {
      localStorage.setItem(COLUMNS_KEY, JSON.stringify(withColumns(kept(), set, columns)));
    } catch (error) {
      console.warn('[find table] The columns can’t be kept.', error);
    }
  };
  const labelOf = (id: string) => (ATTRIBUTES.has(id) ? t(`findtable.col.${id}`) : propertyLabel(id.slice(id.indexOf('.') + 1)));

  // ---- loading

  const guidOf = ({ ifc, model }: ModelEntry, key: number) => {
    // A key is the id in the file plus the model's keyBase, so subtracting the base gives the line
    // to read.
    const guid = ifc.api.file(ifc.mid).attr(key - model.keyBase, 'GlobalId');
    return typeof guid === 'string' ? guid : '';
  };
  // Sorts the keys into items, elements of other models grouped by model, and a count of those
  // that can't be shown. It fills items and foreignCount and returns the groups, so load has to
  // call it before it looks at items.
  const resolve = () => {
    const active = app.cur();
    const others = new Map<ModelEntry, string[]>();
    items = [];
    foreignCount = 0;
    for (const key of active ? keys : []) {
      // Each model owns KEY_SPAN keys from its keyBase on. The range of the active model is
      // checked first, and only keys outside it need a search through the models.
      const entry = key >= active!.model.keyBase && key < active!.model.keyBase + KEY_SPAN ? active! : app.entryOf(key);
      const guid = entry ? guidOf(entry, key) : '';
      if (entry === active) {
        if (guid) items.push({ key, guid });
      } else if (entry && guid) {
        items.push({ key, guid: `m:${entry.name}:${guid}` });
        const theirs = others.get(entry);
        if (theirs) theirs.push(guid);
        else others.set(entry, [guid]);
      } else foreignCount++;
    }
    return [...others].map(([entry, guids]): Foreign => ({ editor: entry.editor, guids, name: entry.name, link: entry.link }));
  };
  const load = async () => {
    // Taken before anything is awaited, so that two loads close together can't finish in the wrong
    // order: the older one finds a higher number and gives up.
    const token = ++loading;
    const entry = app.cur();
    // Stays true until the new table is in place. If this load is overtaken or fails, the table
    // still counts as behind.
    stale = true;
    const foreign = resolve();
    let next = emptyTable();
    try {
      if (entry && items.length) {
        await prepareLineIndex(entry.ifc.api.file(entry.ifc.mid), nextTurn);
        // Rows of the active model are asked for by guid here; those of other models go along in
        // foreign, each group with its own editor.
        const ownGuids = items.flatMap(({ guid }) => (guid.startsWith('m:') ? [] : [guid]));
        next = await runInSlices(tableSteps(entry.editor, ownGuids, { foreign }), nextTurn);
      }
    } catch (error) {
      // a model may be closed in between; then something newer is on its way
      if (token === loading) throw error;
    }
    // what is being typed stays; the table follows it
    if (token !== loading || editing) return;
    stale = false;
    table = next;
    const there = new Set(table.rows.map(({ guid }) => guid));
    // Elements that brought no row are dropped, so that items and rows match.
    items = items.filter(({ guid }) => there.has(guid));
    // Columns kept with the saved search come first, then those on show now; with neither,
    // pickColumns gets null and chooses.
    columns = pickColumns(table, (name && kept()[name]) || (columns.length ? columns : null));
    // A filter on a column that is gone would go on hiding rows without a field to clear it in.
    // The same goes for the sorting below.
    filters = Object.fromEntries(Object.entries(filters).filter(([id]) => columns.includes(id)));
    if (sort && !columns.includes(sort.id)) sort = null;
    draw();
  };

  /// After a change of some rows: only those are read again, as long as they bring no new column.
  const renew = async (guids: readonly string[]) => {
    const { editor } = ST;
    // Swapping single rows is right only in a table that is otherwise up to date.
    if (!editor || stale) return load();
    const token = ++loading;
    const part = await runInSlices(tableSteps(editor, guids), nextTurn);
    if (token !== loading) return;
    const known = new Set(table.columns.map(({ id }) => id));
    const rows = new Map(part.rows.map((row) => [row.guid, row]));
    // A missing row or an unknown column means that the change reached further than these cells,
    // so everything is read again.
    if (rows.size < guids.length || part.columns.some(({ id }) => !known.has(id))) return load();
    // Rows are swapped in place and keep their order; sorting happens later in drawRows.
    table = { ...table, rows: table.rows.map((row) => rows.get(row.guid) ?? row) };
    // Drawing would replace the cell that is being typed in. The table is marked as behind
    // instead, and the end of the edit catches up.
    if (editing) stale = true;
    else drawRows();
  };

  // ---- the frame

  const head = h('thead');
  const body = h('tbody');
  const grid = h('table', { class: 'table', role: 'grid', tabIndex: -1, 'aria-label': t('findtable.title') }, head, body);
  const nothing = h('p', { class: 'muted nothing' }, t('findtable.nothing'));
  const button = (drawing: string, label: string) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label }, icon(drawing, 'small'));
  const columnsButton = button(columnsIcon, t('findtable.cols'));
  const fillButton = button(fillIcon, t('findtable.fill'));
  fillButton.dataset.tipKeys = 'Ctrl+D';
  const saveButton = button(saveIcon, t('findtable.save'));
  const count = h('span', { class: 'found-count muted', role: 'status' });
  const chooser = h('div', { class: 'chooser', hidden: true });
  const showPicked = h('button', { type: 'button', class: 'button', onclick: () => void handle.open({ keys: ST.viewer.selection }) }, t('findtable.none.selected'));
  const empty = h(
    'div',
    { class: 'empty' },
    icon('table-row'),
    h('p', null, t('findtable.none')),
    h('div', { class: 'line' }, h('button', { type: 'button', class: 'button', onclick: () => void app.commands.execute('model.find') }, t('findtable.none.find')), showPicked),
  );
  const element = h('div', { class: 'found-table' }, chooser, h('div', { class: 'sheet' }, grid, nothing), empty);

  // ---- drawing

  const draw = () => {
    const has = table.rows.length > 0;
    grid.parentElement!.hidden = !has;
    empty.hidden = has;
    if (!has) chooser.hidden = true;
    for (const each of [columnsButton, fillButton, saveButton]) each.disabled = !has;
    showPicked.disabled = !ST.viewer.selection.size;
    grid.setAttribute('aria-label', title());
    drawHead();
    drawRows();
    if (!chooser.hidden) drawChooser();
  };
  const title = () => (name ? t('findtable.title.set', { name }) : t('findtable.title'));

  const drawHead = () => {
    const labels = columns.map((id) => {
      const column = table.columns.find((each) => each.id === id)!;
      // The unit is what stands in brackets at the end of the column's kind: a kind of number (mm)
      // would give mm. Without brackets there is none.
      const [, unit] = /\((.+)\)$/.exec(column.kind) ?? [];
      const sorted = sort?.id === id ? (sort.down ? 'descending' : 'ascending') : 'none';
      const next = () => {
        // Each click goes one step on: ascending, descending, then back to the table's own order.
        sort = sort?.id !== id ? { id, down: false } : sort.down ? null : { id, down: true };
        drawHead();
        drawRows();
        // drawHead has replaced the button that was clicked, so the focus has to be put on the new
        // one in the same column.
        head.querySelectorAll<HTMLElement>('.sort')[columns.indexOf(id)]?.focus();
      };
      const label = labelOf(id);
      return h(
        'th',
        { 'aria-sort': sorted },
        h(
          'button',
          { type: 'button', class: 'sort', 'aria-label': t('findtable.sort', { column: label }), 'data-tip': ATTRIBUTES.has(id) ? t('findtable.sort', { column: label }) : id, onclick: next },
          h('span', null, label),
          unit && h('i', null, unit),
          column.ro && icon(lockIcon, 'small'),
          sort?.id === id && icon(sort.down ? downIcon : upIcon, 'small'),
        ),
      );
    });
    const fields = columns.map((id) => {
      const field = h('input', { class: 'input', type: 'search', value: filters[id] ?? '', 'aria-label': t('findtable.filter', { column: labelOf(id) }), 'data-tip': t('findtable.filter.tip') });
      field.oninput = () => {
        filters = { ...filters, [id]: field.value };
        // Only the rows are drawn again; a new head would take away the field in the middle of
        // typing.
        drawRows();
      };
      return h('td', null, field);
    });
    head.replaceChildren(h('tr', null, h('th'), labels), h('tr', { class: 'filters' }, h('td'), fields));
  };

  const drawRows = () => {
    // The guid is noted before shown is replaced, so that the current cell can follow its element
    // to a new place after sorting or filtering.
    const before = shown[at[0]]?.guid;
    passing = sortRows(filterRows(table.rows, filters), sort);
    shown = passing.slice(0, SHOWN);
    const again = shown.findIndex(({ guid }) => guid === before);
    at = [Math.max(0, again), Math.min(at[1], Math.max(0, columns.length - 1))];
    // If the element is no longer drawn and the cell in its place can't be edited, the first
    // editable cell takes over. Starting at column -1 makes the search begin at the very first
    // cell.
    if (!cellState(table, columns[at[1]], shown[at[0]]).ok && again < 0) at = nextCell([0, -1], 1) ?? at;
    const { end, anchor, col } = picked;
    // The selection is kept only while the current row is still drawn and both ends lie within the
    // drawn rows; otherwise it shrinks to the current cell.
    picked = again >= 0 && col === at[1] && end < shown.length && anchor < shown.length ? picked : { col: at[1], anchor: at[0], end: at[0] };
    const writable = new Map(columns.map((id) => [id, !table.columns.find((each) => each.id === id)?.ro]));
    const numbers = new Set(columns.filter((id) => table.columns.find((each) => each.id === id)?.kind.startsWith('number')));
    const lines = shown.map((row, i) => {
      const tr = document.createElement('tr');
      const first = document.createElement('th');
      first.textContent = String(i + 1);
      first.scope = 'row';
      tr.append(first);
      for (const id of columns) {
        const td = document.createElement('td');
        td.textContent = cellText(row.v[id]);
        td.tabIndex = -1;
        td.classList.toggle('number', numbers.has(id));
        if (row.lock || !writable.get(id)) td.ariaReadOnly = 'true';
        tr.append(td);
      }
      return tr;
    });
    // Has to be asked before the rows are replaced, because removing the focused cell loses the
    // focus.
    const focused = body.contains(document.activeElement);
    body.replaceChildren(...lines);
    nothing.hidden = shown.length > 0;
    const all = t('findtable.count', { n: table.count });
    count.textContent = table.count ? (shown.length < table.count ? t('findtable.count.some', { shown: shown.length, n: all }) : all) : '';
    count.title = foreignCount ? t('findtable.foreign', { n: foreignCount }) : '';
    mark();
    // without the focus in the table, the next key would go to the application
    if (focused) (cellAt(...at) ?? grid).focus({ preventScroll: true });
  };

  // The first cell of a row holds its number, so columns are shifted by one here and back again in
  // placeOf.
  const cellAt = (row: number, col: number) => body.rows[row]?.cells[col + 1];
  // Gives null for row numbers, for the head and its filter fields, and for anything outside the
  // rows, so callers can use it to tell whether an event is about a cell.
  const placeOf = (target: EventTarget | null): [number, number] | null => {
    const cell = target instanceof Element ? target.closest('td') : null;
    const row = cell?.closest('tr');
    return cell && row && row.parentElement === body ? [row.sectionRowIndex, cell.cellIndex - 1] : null;
  };
  /// Shows the selection and the cell that the Tab key reaches.
  const mark = () => {
    for (const each of body.querySelectorAll('[aria-selected]')) each.removeAttribute('aria-selected');
    for (const each of body.querySelectorAll<HTMLElement>('[tabindex="0"]')) each.tabIndex = -1;
    const [first, last] = [Math.min(picked.anchor, picked.end), Math.max(picked.anchor, picked.end)];
    for (let row = first; row <= last; row++) cellAt(row, picked.col)?.setAttribute('aria-selected', 'true');
    const cell = cellAt(...at);
    if (cell) cell.tabIndex = 0;
  };
  const go = (row: number, col: number, extend = false) => {
    const cell = cellAt(row, col);
    // A place outside the drawn cells is ignored, so an arrow key at the edge leaves the selection
    // as it is.
    if (row < 0 || col < 0 || col >= columns.length || !cell) return;
    at = [row, col];
    // Extending works only within the column where the selection began; in another column a new
    // one starts.
    picked = extend && picked.col === col ? { ...picked, end: row } : { col, anchor: row, end: row };
    mark();
    cell.focus({ preventScroll: true });
    cell.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  };
  // Treats the rows as one long line of cells and walks along it to the next one that can be
  // edited. With 4 columns, the step forward from row 1, column 3 is from place 7 to place 8,
  // which is row 2, column 0. Null means there is none that way.
  const nextCell = ([row, col]: [number, number], way: 1 | -1): [number, number] | null => {
    const width = columns.length;
    for (let place = row * width + col + way; place >= 0 && place < shown.length * width; place += way) {
      const [nextRow, nextCol] = [Math.floor(place / width), place % width];
      if (cellState(table, columns[nextCol], shown[nextRow]).ok) return [nextRow, nextCol];
    }
    return null;
  };

  // ---- changing

  const whyText = (reason: string) => t(`${OWN_WHY.includes(reason) ? 'findtable.skipwhy' : 'propsheet.why'}.${reason}`);
  const report = ({ changed, same, skipped }: EditResult, tail: string) => {
    const reasons = new Map<string, number>();
    for (const { reason } of skipped) reasons.set(reason, (reasons.get(reason) ?? 0) + 1);
    const skips = [...reasons].map(([reason, n]) => t('findtable.skip', { n, why: whyText(reason) })).join(', ');
    const text = [t('findtable.changed', { n: changed }), same && t('findtable.same', { n: same }), skips, tail].filter(Boolean).join(' ');
    // It counts as an error only if nothing was changed and something was skipped; a partial
    // success is reported as normal.
    app.status(text, !changed && skipped.length > 0, true);
  };
  const turn = inTurn();
  /// The person types on while a change is written; the next one waits for it.
  const commit = (edits: readonly Edit[], label: string, tail?: string) => turn(() => write(edits, label, tail));
  const write = async (edits: readonly Edit[], label: string, tail = '') => {
    if (!ST.editor || !edits.length) return app.status(t('findtable.changed', { n: 0 }));
    // Filled inside the callback. It stays empty if the edit never gets that far, which is how the
    // code below tells a refused edit from one without effect.
    const done: { result?: EditResult } = {};
    // Keeps the listener for edits at the end from reading the whole table again for a change that
    // renew deals with. The finally below clears it even if the edit throws, or later changes
    // would go unnoticed.
    own = true;
    try {
      await app.edit((editor) => {
        done.result = applyEdits(editor, table, edits, { label, verb: t('model.verb.changed') });
      });
    } finally {
      own = false;
    }
    if (done.result?.changed) await renew(done.result.guids);
    else if (!editing) drawRows();
    if (!done.result) return; // the status line says why
    report(done.result, tail);
  };

  // With a first character, as when someone just types on a cell, that replaces the old text.
  // Without one, the old text stays and is selected.
  const edit = (first?: string) => {
    const [row, col] = at;
    const cell = cellAt(row, col);
    const { ok, why } = cellState(table, columns[col], shown[row]);
    if (!cell || editing) return;
    if (!ok) return why && app.status(t('findtable.skip', { n: 1, why: whyText(why) }), true);
    const old = cellText(shown[row].v[columns[col]]);
    const input = h('input', { class: 'cell-editor', value: first ?? old, 'aria-label': labelOf(columns[col]), spellcheck: false });
    const guid = shown[row].guid;
    const end = (save: boolean, way?: 'down' | 1 | -1) => {
      // Taking the input out of the cell or moving the focus can fire blur, which calls this
      // again. Since editing is cleared first, the second call stops here.
      if (editing !== input) return;
      editing = null;
      // The typed text shows at once, before it is written. If the model turns it down, drawRows
      // in write puts the old value back.
      cell.textContent = save ? input.value : old;
      // Enter goes one row down, whatever is there; Tab looks for the next cell that can be
      // edited.
      const target = way === 'down' ? ([row + 1, col] as const) : way && nextCell([row, col], way);
      if (target && cellAt(...target)) go(...target);
      else if (way !== undefined || !save) cell.focus();
      // Nothing is written for an unchanged text, but a refresh held back during typing is made up
      // for. With a change, renew sees that the table is behind and loads it.
      if (!(save && input.value !== old)) return stale ? refresh() : undefined;
      // Names the cell by guid and column id, because rows may have moved by the time this edit
      // gets its turn.
      void commit([{ guid, colId: columns[col], value: input.value }], t('findtable.undo.cell', { column: labelOf(columns[col]) }));
    };
    input.onkeydown = (event) => {
      event.stopPropagation();
      // While an input method composes text, Enter belongs to it and must not end the edit.
      if (event.isComposing || !['Enter', 'Escape', 'Tab'].includes(event.key)) return;
      event.preventDefault();
      if (event.key === 'Escape') end(false);
      else end(true, event.key === 'Enter' ? 'down' : event.shiftKey ? -1 : 1);
    };
    input.onblur = () => end(true);
    editing = input;
    cell.replaceChildren(input);
    input.focus();
    if (first === undefined) input.select();
  };
  const fill = () => {
    const col = at[1];
    // The top row is the source and the rows below take its value: a selection of rows 2 to 5
    // changes three cells. A single row has nothing to fill and gets a hint instead.
    const [first, last] = picked.col === col ? [Math.min(picked.anchor, picked.end), Math.max(picked.anchor, picked.end)] : [at[0], at[0]];
    if (last <= first) return app.status(t('findtable.fill.pick'), true);
    return commit(fillDown(shown, columns[col], first, last), t('findtable.undo.fill', { column: labelOf(columns[col]), n: last - first }));
  };

  grid.onkeydown = (event) => {
    const place = placeOf(event.target);
    if (!place || editing) return;
    const [row, col] = place;
    const { key } = event;
    const mine = () => {
      event.preventDefault();
      event.stopPropagation();
    };
    if (event.ctrlKey || event.metaKey || event.altKey) {
      const letter = key.toLowerCase();
      if (event.altKey) return;
      if (letter === 'd') {
        mine();
        void fill();
      }
      // the page copies and pastes, the application doesn't
      if (letter === 'c' || letter === 'v') event.stopPropagation();
      return;
    }
    const moves: Record<string, [number, number] | undefined> = { ArrowUp: [-1, 0], ArrowDown: [1, 0], ArrowLeft: [0, -1], ArrowRight: [0, 1] };
    const move = moves[key];
    if (move) {
      mine();
      // Shift extends the selection up and down only, as it can't span columns.
      go(row + move[0], col + move[1], event.shiftKey && move[0] !== 0);
    } else if (key === 'F2' || key === 'Enter') {
      mine();
      edit();
    } else if (key === 'Tab') {
      const next = nextCell([row, col], event.shiftKey ? -1 : 1);
      // Past the last editable cell the key is left to the browser, so that Tab can leave the
      // table.
      if (!next) return;
      mine();
      go(...next);
    } else if (key === 'Delete' || key === 'Backspace') mine();
    else if (key.length === 1) {
      mine();
      edit(key);
    }
  };
  let dragging = false;
  body.onpointerdown = (event) => {
    const place = placeOf(event.target);
    if (!place || event.button || editing?.contains(event.target as Node)) return;
    event.preventDefault(); // no text selection
    // preventDefault keeps the browser from moving the focus, so the open input is closed by hand;
    // its blur saves what was typed.
    editing?.blur();
    dragging = true;
    go(...place, event.shiftKey);
  };
  body.onpointerover = (event) => {
    const place = dragging && event.buttons === 1 ? placeOf(event.target) : null;
    // If the button was released outside the table, no event told the table so; the buttons seen
    // here end the drag.
    dragging = dragging && event.buttons === 1;
    if (place) go(place[0], picked.col, true);
  };
  body.onclick = (event) => {
    const row = (event.target as Element).closest('th')?.closest('tr')?.sectionRowIndex;
    // Only the row numbers are th cells in the body, so a click on one of them selects that
    // element in the view. Its key is found through the guid.
    const item = row === undefined ? undefined : items.find(({ guid }) => guid === shown[row].guid);
    if (item) app.select([item.key], { frame: true });
  };
  body.ondblclick = (event) => void (placeOf(event.target) && edit());
  grid.oncopy = (event) => {
    if (editing || !placeOf(event.target)) return;
    const [first, last] = [Math.min(picked.anchor, picked.end), Math.max(picked.anchor, picked.end)];
    event.clipboardData?.setData('text/plain', shown.slice(first, last + 1).map(({ v }) => cellText(v[columns[picked.col]])).join('\n'));
    event.preventDefault();
  };
  grid.onpaste = (event) => {
    const text = event.clipboardData?.getData('text/plain') ?? '';
    if (editing || !placeOf(event.target) || !text) return;
    event.preventDefault();
    // Pasting starts at the top of the selection, even if it was drawn upwards.
    const place = [Math.min(at[0], picked.anchor, picked.end), at[1]] as const;
    void commit(pasteEdits(shown, columns, place, text), t('findtable.undo.paste'));
  };

  // ---- columns

  let wanted = '';
  const drawChooser = () => {
    const search = h('input', { class: 'input', type: 'search', value: wanted, placeholder: t('findtable.cols.search'), 'aria-label': t('findtable.cols.search') });
    const list = h('div', { class: 'list' });
    const offer = () => {
      const text = wanted.trim().toLowerCase();
      const found = table.columns.filter(({ id }) => `${labelOf(id)} ${id}`.toLowerCase().includes(text)).slice(0, OFFERED);
      list.replaceChildren(
        ...found.map(({ id, ro }) => {
          const box = h('input', { type: 'checkbox', checked: columns.includes(id) });
          box.onchange = () => {
            // A new column goes to the end, and the list is cut at MAX_COLS.
            columns = box.checked ? [...columns, id].slice(0, MAX_COLS) : columns.filter((each) => each !== id);
            filters = Object.fromEntries(Object.entries(filters).filter(([each]) => columns.includes(each)));
            if (sort && !columns.includes(sort.id)) sort = null;
            keep(name);
            drawHead();
            drawRows();
          };
          return h('label', { class: 'item', title: id }, box, h('span', null, labelOf(id)), h('em', null, ro ? t('findtable.cols.ro') : ATTRIBUTES.has(id) ? '' : id.slice(0, id.indexOf('.'))));
        }),
      );
    };
    search.oninput = () => {
      wanted = search.value;
      offer();
    };
    // The list is filled before it is shown; typing then replaces only the list, so the search
    // field keeps the focus. The text in wanted outlives the field and is there again when the
    // chooser is rebuilt.
    offer();
    chooser.replaceChildren(search, list);
    return search;
  };
  columnsButton.setAttribute('aria-expanded', 'false');
  columnsButton.onclick = () => {
    chooser.hidden = !chooser.hidden;
    columnsButton.setAttribute('aria-expanded', String(!chooser.hidden));
    if (!chooser.hidden) drawChooser().focus();
  };
  fillButton.onpointerdown = (event) => event.preventDefault(); // the cells keep the focus
  fillButton.onclick = () => void fill();

  // ---- out

  const download = (kind: 'csv' | 'xlsx') =>
    app.guard(async () => {
      // Takes passing and not shown: the file has all filtered rows in their sorted order, even
      // those past the 1000 drawn.
      const out = exportTable(table, passing, columns);
      // A model named house.ifc gives house found.csv; without a name the file begins with model.
      const file = `${(app.cur()?.name ?? '').replace(/\.(ifc|ifczip|ifcxml)$/i, '') || 'model'} found.${kind}`;
      try {
        const type = kind === 'csv' ? 'text/csv' : 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';
        const saved = await app.host.download(kind === 'csv' ? tableToCsv(out) : await tableToXlsx(out), file, type);
        if (saved) app.status(t('findtable.saved', { file: saved, n: out.rows.length }), false, true);
      } catch (error) {
        app.status(wordsOf(error), true);
      }
    });
  saveButton.onclick = () =>
    void menu(saveButton, t('findtable.save'), [
      { label: t('findtable.save.xlsx'), action: () => void download('xlsx') },
      { label: t('findtable.save.csv'), action: () => void download('csv') },
    ]);

  // ---- what others call

  const refresh = soon(() => {
    // A hidden table isn't read. It is marked as behind, and watchSight loads it when it comes
    // into view.
    if (element.checkVisibility()) void load();
    else stale = true;
  });
  const handle: FindTable = {
    async open({ keys: given, name: set = '' }) {
      // Columns have to be emptied here, or load would prefer those of the search before to a
      // fresh choice.
      [keys, name, columns, filters, sort] = [[...given], set, [], {}, null];
      [at, picked] = [[0, 0], { col: 0, anchor: 0, end: 0 }];
      chooser.hidden = true;
      columnsButton.setAttribute('aria-expanded', 'false');
      ST.workspace?.reveal('findtable');
      await load();
      if (!table.rows.length) return;
      cellAt(...at)?.focus({ preventScroll: true });
      app.status(t('findtable.hint'));
    },
    update(given) {
      keys = [...given];
      // The new result needn't belong to the saved search, so later changes of columns must not be
      // stored under its name.
      name = '';
      refresh();
    },
    keepColumns: (set) => {
      if (!columns.length) return;
      name = set;
      keep(set);
    },
  };
  ST.findTable = handle;

  /// The saved search whose result this is.
  const searchName = () => {
    const entry = app.cur();
    // Compared as text, so the same rules in another order don't match.
    const set = readFindSets().find(({ mode, rules }) => mode === ST.findMode && JSON.stringify(rules) === JSON.stringify(ST.findRules));
    if (!entry || !set) return '';
    // Equal rules aren't enough: the keys may come from elsewhere or from before a change. The
    // search is run again, and the name counts only if it gives the same keys in the same order.
    const found = findByRules(indexOf(entry, { spaces: true }), set.rules, set.mode);
    return found.length === keys.length && found.every((key, i) => key === keys[i]) ? set.name : '';
  };
  const openFound = () => {
    const { selection } = ST.viewer;
    const searched = new Set(keys);
    // something else was selected since the search
    const fresh = selection.size > 0 && [...selection].some((key) => !searched.has(key));
    return fresh ? handle.open({ keys: selection }) : handle.open({ keys, name: searchName() });
  };

  draw();
  return dispose(
    app.palettes.add({ id: 'findtable', label: 'findtable.name', icon: 'table-row', side: 'bottom', with: 'problems', element, actions: [count, columnsButton, fillButton, saveButton] }),
    app.commands.add({ id: 'model.findtable', label: 'findtable.open', tip: 'findtable.open.tip', icon: 'table-row', why: () => (app.cur() ? '' : t('app.why.nomodel')), run: openFound }),
    app.ribbon.add({ id: 'model.findtable', group: 'data', after: 'model.find' }),
    app.on('edit', () => void (own || refresh())),
    app.on('active', () => {
      // The keys belong to the search made before the switch to another model, so the table is
      // emptied.
      keys = [];
      name = '';
      refresh();
    }),
    app.on('selection', () => void (showPicked.disabled = !ST.viewer.selection.size)),
    watchSight(element, () => stale && void load()),
    () => {
      // A later installation may have put its own handle here, which must stay.
      if (ST.findTable === handle) ST.findTable = null;
    },
  );
}

