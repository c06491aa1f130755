/// The schedules of the open model, one at a time: its elements, whoever drew them, and what the plan's tools
/// list beside them. A row selects its elements.

import { dispose, type Dispose } from '../../base/dispose';
import { writeXlsx } from '../../formats/xlsx/write';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { ALL, longRows } from '../../shell/look/long-rows';
import { fmtArea, fmtVolMm3, isMetric } from '../../shell/units/display';
import { onUnitsChange } from '../../shell/units/preferences';
import { soon } from '../../shell/workspace/soon';
import { unitsOfModel } from '../model/length-unit';
import { displayUnit, lengths } from '../core/lengths';
import { commit } from '../core/commit';
import { standardFor } from '../core/office/store';
import type { HalvynContext, ModelEntry } from '../core/state';
import { nextTurn } from '../ifc/api';
import { loopReader } from '../walls/loops/storey-loops';
import { readShell } from '../model/shell-records';
import { csvName, scheduleCsv, type ColumnAbout } from '../plan/schedules/schedules';
import { signoffLine, withSignoffLine } from './sign-off';
import { snapshotModel } from '../building/plan/snapshot';
import { measureCtx, readMethodSetting } from '../model/measuring/setting';
import { ModelWriter } from '../write/writer';
import { indexOf, readyIndex } from '../inspect/index/entry-index';
import { watchSight } from '../core/watch-sight';
import { layerInputs, layerQuantities, layerSchedule, materialSchedule, wallFaces } from './layers';
import { cellAt } from './cells/cells';
import { editCells } from './cells/cells-ui';
import { createArrange, type Arranged, type Draft } from './layout/arrange-ui';
import { withFormulas } from './layout/formulas';
import { applyLayout, flat, type Laid, type LaidLine, withStandard } from './layout/layout';
import { MAX_SETUPS, readSetups, saveSetupsOp, type Setup, setupId, withProps } from './layout/setups';
import { type Column, describeSchedule } from './layout/table';
import { elementsSheet, toSheet, toTsv, withTotal } from './layout/workbook';
import { offerSchedules } from './plan-schedules';
import { importedSchedules } from './schedules';

const [arrangeIcon, sheetIcon, copyIcon] = iconNames('adjustments-horizontal', 'file-spreadsheet', 'copy');

const officeSchedules = (entry: ModelEntry) => standardFor(entry).standard.schedules.policy;

/**
 * A schedule as finished text. The entries of rows, ids and kinds at one index speak of the same
 * row, so whatever reorders or drops rows must do so in all of them. A total of a single text
 * spans the whole table; otherwise it has one cell for each column.
 */
export interface Shown {
  title: string;
  head: string[];
  rows: string[][];
  ids: number[][]; // line numbers of the elements of each row
  total?: string[];
  note?: string;
  about?: ColumnAbout[];
  kinds?: LaidLine['kind'][]; // of the rows, where some head groups or add them up
}

/// A schedule as it is laid out here, with all that it could show.
interface Presented {
  shown: Shown;
  arranged: Arranged;
  laid: Laid;
}

/// By which the project's own schedules stand beside those that every model has.
const OWN = 'setup-';

/// The schedules, each with the key of its title.
const TITLES = {
  doors: 'model.sch.doors',
  windows: 'model.sch.windows',
  walls: 'model.sch.walls',
  rooms: 'model.sch.rooms',
  layers: 'layers.sch.title',
  materials: 'layers.mat.title',
} as const;
/**
 * Both come from one run of layers, which tableOf starts when such a table is first asked for.
 */
const OF_LAYERS = ['layers', 'materials'];
const MEASURED = ['walls', ...OF_LAYERS]; // by the project's method

/// A number and its unit stay on one line.
const whole = (text: string) => text.replace(/^([\d.,]+) (\S{1,3})$/, '$1\u00a0$2');

/// The longest text of each column, so that columns stay as wide while only some rows are drawn.
function widest(head: readonly string[], rows: readonly string[][]): string[] {
  // Compares the number of characters, column by column: the rows "a", "bbb" and "aa", "b" give
  // "aa", "bbb". Each row needs at least as many cells as the head, as they are read without a
  // test.
  const found = head.map(() => '');
  for (const row of rows) for (let at = 0; at < found.length; at++) if (row[at].length > found[at].length) found[at] = row[at];
  return found;
}

/**
 * Optional in the shared state, because it is there only after installSchedules has run.
 */
declare module '../core/state' {
  interface State {
    /// The schedules as views: what the list of views and sheets name them by.
    schedules?: {
      list(): { key: string; name: string }[];
      /**
       * False when the choice has no such key; nothing is opened then.
       */
      open(key: string): boolean;
      /**
       * Null without a model, for a key that leads to no schedule, or when another model became
       * active while the index was read.
       */
      table(key: string): Promise<Shown | null>;
      /// The same with the columns that it could show, in an arrangement of its own where one is given.
      arranged(key: string, draft?: Draft): Promise<{ shown: Shown; cols: readonly Column[] } | null>;
    };
  }
}

/**
 * A key names either a kind of schedule or, behind OWN, a setup of the project. Data goes from
 * tableOf, which gathers the tables in shown, through present, which lays them out, to the panel,
 * the downloads and app.ST.schedules. Two calls keep it current: refresh drops the gathered tables
 * and makes them anew, for changes of the model or the units; redraw lays out again what is there,
 * for changes of choice or arrangement.
 */
export function installSchedules(app: HalvynContext): Dispose {
  const { t } = app;
  const shown = new Map<string, Shown>(); // of the active model, until it changes

  const choice = h('select', { class: 'select small', 'aria-label': t('sched.kind'), 'data-msched-kind': '' }, Object.entries(TITLES).map(([kind, title]) => h('option', { value: kind }, t(title))));
  const download = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('sched.download'), 'data-tip': t('sched.download') }, icon('download', 'small'));
  const method = h('div', { class: 'quantities-bar', hidden: true }); // how it is measured, for schedules that follow the project's method
  const table = h('table', { class: 'table' });
  const note = h('p', { class: 'muted schedule-note' });
  const why = h('p');
  const empty = h('div', { class: 'empty' }, icon('table'), why);
  const list = h('div', { class: 'quantities' }, table, note, empty);
  const lines = longRows(table, list);
  const drafts = new Map<string, Draft>(); // of the active model's schedules that nobody saved
  const arrange = createArrange({
    // Fields without a group are left out, and a label that occurs in several groups is offered
    // once.
    properties: () => [...new Set((app.cur() ? indexOf(app.cur()!, { spaces: true }).fields : []).flatMap(({ group, label }) => (group ? [label] : [])))].sort(),
    // A unit that is not in this list counts as feet.
    unit: () => ({ mm: 'mm', cm: 'cm', m: 'm', in: 'in' })[displayUnit() as string] ?? 'ft',
    change(draft) {
      // Where the change goes depends on what is chosen: for a plain schedule it stays in memory
      // as a draft, for one of the project's own it is written to the model at once.
      const setup = setupOf(choice.value);
      if (!setup) {
        drafts.set(choice.value, draft);
        return redraw();
      }
      void keep(setups().map((each) => (each.id === setup.id ? { ...each, ...draft } : each)), setup.name, 'sched.undo.save');
    },
    save(name) {
      const draft = drafts.get(choice.value) ?? { layout: {}, props: [], formulas: [] };
      // Refused before anything is touched, so the draft is still there once another setup has
      // been removed.
      if (setups().length >= MAX_SETUPS) return app.status(t('sched.many', { n: MAX_SETUPS }), true);
      // The setup remembers which schedule it was made from, and present takes its rows from
      // there. Its id is chosen in view of those in use, as keys and changes go by the id and not
      // by the name.
      const made = { ...draft, name, source: choice.value, id: setupId(name, new Set(setups().map(({ id }) => id))) };
      drafts.delete(choice.value);
      void keep([...setups(), made], name, 'sched.undo.save', OWN + made.id);
    },
    remove() {
      const setup = setupOf(choice.value);
      // The choice returns to the schedule on which the removed setup was based.
      if (setup) void keep(setups().filter(({ id }) => id !== setup.id), setup.name, 'sched.undo.remove', setup.source);
    },
    refuse: (text) => app.status(text, true),
  });
  arrange.element.hidden = true;
  const element = h('div', { class: 'schedules' }, list, arrange.element);
  const arranging = h('button', { type: 'button', class: 'icon-button small', 'aria-pressed': 'false', 'aria-label': t('sched.arrange'), 'data-tip': t('sched.arrange.tip') }, icon(arrangeIcon, 'small'));
  arranging.onclick = () => {
    arrange.element.hidden = !arrange.element.hidden;
    arranging.setAttribute('aria-pressed', String(!arrange.element.hidden));
    // Drawing is also what fills the arranging pane, and it does so only while the pane is open.
    redraw();
  };

  /// The project's own schedules, read once for each state of the model.
  let read: { version: unknown; list: Setup[] } = { version: null, list: [] };
  const setups = (): Setup[] => {
    const entry = app.cur();
    const version = entry ? `${entry.tag} ${entry.editor.revision}` : '';
    // The tag tells models apart and the revision tells the states of one model, so several calls
    // within a drawing read the records once. The null at the start equals no such text, so the
    // first call always reads. Without a model the list is empty.
    if (read.version !== version) read = { version, list: entry ? readSetups(new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid)) : [] };
    return read.list;
  };
  // Null for a plain key, and also for one whose setup is gone from the model.
  const setupOf = (key: string) => (key.startsWith(OWN) ? (setups().find(({ id }) => OWN + id === key) ?? null) : null);
  // Writes the list as a whole, so it must hold the setups that stay as they are too. A problem is
  // reported and leaves the choice where it was.
  const keep = async (all: readonly Setup[], name: string, label: string, then?: string) => {
    const { problem } = await commit(app, saveSetupsOp(all), { label: t(label, { name }), verb: 'model.verb.changed' });
    if (problem) return app.status(problem, true);
    if (!then) return;
    // The option has to exist first: a select ignores a value that none of its options has, and
    // ends up with nothing chosen.
    offerOwn();
    choice.value = then;
    redraw();
  };
  const own = h('optgroup', { label: t('sched.saved'), hidden: true });
  const offerOwn = () => {
    // Replacing the options would lose the selection, so it is noted here and set again below. If
    // its option is gone, the first schedule is chosen.
    const chosen = choice.value;
    own.hidden = !setups().length;
    own.replaceChildren(...setups().map(({ id, name }) => h('option', { value: OWN + id }, name)));
    if (!own.parentElement) choice.append(own);
    if ([...choice.options].some(({ value }) => value === chosen)) choice.value = chosen;
    else choice.selectedIndex = 0;
  };

  /// Everything in the model, whoever drew it.
  const elements = (entry: ModelEntry): Record<string, Shown> => {
    const { api, mid } = entry.ifc;
    const index = indexOf(entry, { spaces: true });
    const snap = snapshotModel(entry.editor);
    const faces = wallFaces(snap);
    const measure = measureCtx(snap, readMethodSetting(new ModelWriter(entry.editor.W, api, mid)).method, t);
    const found = importedSchedules({ api, mid, model: entry.model, index, units: unitsOfModel(api, mid), skip: new Set(), faces, sills: new Map(snap.openings.map(({ id, sill }) => [id, sill])), t, fmtLen: lengths.text, fmtArea: (mm2) => fmtArea(mm2, displayUnit()) });
    // Of these tables the walls alone follow the measuring method, so they alone carry the line
    // that names it.
    if (found.walls && measure) found.walls.note = measure.line;
    return found as Record<string, Shown>;
  };
  /// They stand among the plan's tables, where tools may add columns to them.
  let listed: { entry: ModelEntry; at: string; found: Record<string, Shown> } | null = null;
  const offer = () =>
    offerSchedules(app, (entry) => {
      // shapes come a moment after the change that makes them, and rooms are measured by theirs
      const shapes = entry.model.batches.reduce((sum, { elems }) => sum + elems.ids.length, 0);
      // Everything that changes the texts is in this key: the state of the file, the number of
      // shape parts and the unit of display. As long as it stays the same, tools may ask again
      // without the tables being built again.
      const at = `${entry.ifc.api.file(entry.ifc.mid).version} ${shapes} ${displayUnit()}`;
      if (listed?.entry !== entry || listed.at !== at) listed = { entry, at, found: elements(entry) };
      // A new record each time, so a tool that puts in or replaces a table does not change what is
      // kept; the tables in it are the same objects.
      return { ...listed.found };
    });
  const plan = () => app.ST.modelUi?.kit;
  /// What the plan's tools have listed so far stands in the choice; others may have put their own kinds there.
  const added = new Map<string, HTMLOptionElement>();
  const offerDrawn = () => {
    const all = plan()?.schedules() ?? {};
    // Kinds with a title have their option from the start, so only their tables are taken over.
    // The other kinds get an option below.
    for (const [kind, schedule] of Object.entries(all)) if (Object.hasOwn(TITLES, kind)) shown.set(kind, schedule);
    const drawn = Object.entries(all).filter(([kind]) => !Object.hasOwn(TITLES, kind));
    // Takes away the options whose schedule is no longer listed. Options that others put there are
    // not in this map and stay. Deleting the current entry while walking a Map is allowed.
    for (const [kind, option] of added) {
      if (drawn.some(([each]) => each === kind)) continue;
      option.remove();
      added.delete(kind);
    }
    for (const [kind, schedule] of drawn) {
      shown.set(kind, schedule);
      // The option may stand there from an earlier call or from others; a second one with the same
      // value must not appear.
      if ([...choice.options].some(({ value }) => value === kind)) continue;
      const option = h('option', { value: kind }, schedule.title);
      added.set(kind, option);
      choice.append(option);
    }
    // At -1 nothing is chosen and choice.value would be empty, a key that names no schedule.
    if (choice.selectedIndex < 0) choice.selectedIndex = 0;
    offered = true;
  };
  let offered = false; // for the model as it is
  /// The layers of the types that are used in the model, and what each material adds up to.
  const layers = (entry: ModelEntry): Record<string, Shown> => {
    const w = new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid);
    const snap = snapshotModel(entry.editor);
    const loops = loopReader(w, snap.levels);
    const measure = measureCtx(snap, readMethodSetting(w).method, t);
    // One measuring serves both tables, so layers and materials rest on the same rows and the same
    // method.
    const rows = layerQuantities(snap, { ...layerInputs(w, snap, loops), measure, t });
    const unit = displayUnit();
    const words = { fmtArea: (mm2: number) => fmtArea(mm2, unit), t, metric: isMetric(unit) };
    return { layers: layerSchedule(rows, { ...words, measure, fmtLen: lengths.num, unit: lengths.mark() }), materials: materialSchedule(rows, words) };
  };

  /// A schedule of the model, whose index is there.
  const tableOf = (entry: ModelEntry, kind: string): Shown | undefined => {
    // The tables come in two steps. What the plan lists is taken over once after each refresh; the
    // layers are measured only when a kind with a title is still lacking, so someone who looks at
    // listed doors does not wait for them.
    if (!offered) offerDrawn();
    if (Object.hasOwn(TITLES, kind) && !shown.has(kind)) for (const [key, schedule] of Object.entries(layers(entry))) shown.set(key, schedule);
    return shown.get(kind);
  };

  // Areas and volumes ask for the unit at each call, so these functions stay right after the unit
  // has changed.
  const fmt = { length: lengths.text, area: (mm2: number) => fmtArea(mm2, displayUnit()), volume: (mm3: number) => fmtVolMm3(mm3, displayUnit()) };
  /// The schedule in the layout that the person, the project and the office gave it.
  const present = (entry: ModelEntry, key: string, given?: Draft): Presented | undefined => {
    const setup = setupOf(key);
    // An own schedule has no rows of its own: it shows those of its source in another layout.
    const source = tableOf(entry, setup?.source ?? key);
    if (!source) return undefined;
    // The first that exists wins: an arrangement passed in, the project's setup, the unsaved
    // draft, then an empty one that changes nothing.
    const draft: Draft = given ?? setup ?? drafts.get(key) ?? { layout: {}, props: [], formulas: [] };
    const index = indexOf(entry, { spaces: true });
    const words = { yes: t('sched.yes'), no: t('sched.no'), varies: t('sched.varies') };
    // Properties become columns before the formulas are worked out, so that the formulas get a
    // table that already has them.
    const described = withProps(describeSchedule(source), draft.props.map(({ name }) => name), index, words);
    const cells = { ...words, units: t('sched.fx.cell.units'), zero: t('sched.fx.cell.zero'), value: t('sched.fx.cell.value'), error: t('sched.fx.cell.error') };
    // From here on, whole is the table with all its columns; it hides the function of that name
    // that keeps a number and its unit on one line.
    const { table: whole } = withFormulas(described, draft.formulas, { fmt, words: cells });
    const { layout, from } = withStandard(draft.layout, officeSchedules(entry), whole);
    const title = setup?.name ?? source.title;
    // columns that were added are shown without being asked for
    const missing = layout.columns ? whole.cols.filter(({ id, prop, formula }) => (prop || formula) && !layout.columns!.includes(id)).map(({ id }) => id) : [];
    // Columns that the draft itself lists are a choice, so nothing is added to them. Where the
    // list comes from elsewhere, the new ones go to its end: a, b and a new formula f give a, b,
    // f.
    if (missing.length && !draft.layout.columns) layout.columns!.push(...missing);
    const laid = applyLayout({ ...whole, title }, layout, { fmt, words: { total: t('model.sch.total'), subtotal: (n) => t('sched.subtotal', { n }), novalue: t('sched.novalue') }, vars: { schedule: title, project: entry.name } });
    const arranged = { table: whole, draft, layout, setup, title };
    // Nobody has arranged anything here, so the source is shown untouched, with the note and
    // column details it came with.
    const plain = !given && !setup && !drafts.has(key) && !Object.keys(from).length;
    if (plain) return { shown: source, arranged, laid };
    // The total has a place of its own beside the rows, so its line is left out to keep kinds in
    // step with them.
    const kinds = laid.lines.filter(({ kind }) => kind !== 'total').map(({ kind }) => kind);
    return { shown: { ...flat(laid), kinds }, arranged, laid };
  };

  let drawn: Laid | null = null; // what the table shows
  // Passed as a function, because each drawing puts another table into the variable.
  const cells = editCells(app, table, lines, () => drawn);
  const draw = async () => {
    const entry = app.cur();
    if (!entry || !element.checkVisibility()) return;
    await readyIndex(entry);
    // The active model may have changed during the wait; what was read belongs to the earlier one.
    if (entry !== app.cur()) return;
    // Comes before choice.value is read, since a setup that is gone moves the choice to the first
    // schedule.
    offerOwn();
    const presented = present(entry, choice.value);
    const schedule = presented?.shown;
    arrange.show(arrange.element.hidden ? null : (presented?.arranged ?? null));
    // The method is offered beside tables that follow it, and only when they have rows to measure.
    method.hidden = !MEASURED.includes(choice.value) || !schedule?.rows.length;
    // Loaded when it is first needed; the table does not wait for it, and the select appears in
    // its place a little later.
    if (!method.hidden) void import('./method-choice-ui').then(({ showMethodChoice }) => showMethodChoice(app, method));
    table.hidden = !schedule?.rows.length;
    empty.hidden = !table.hidden;
    note.textContent = schedule?.note ?? '';
    note.hidden = !schedule?.note || table.hidden;
    why.textContent = t(OF_LAYERS.includes(choice.value) ? 'layers.none' : 'sched.empty');
    drawn = presented ? withTotal(presented.laid, presented.shown.total) : null;
    if (!schedule || !drawn) return;
    // Rows are also made after this drawing has ended, so they hold on to the table they belong to
    // and not to the variable, which the next drawing replaces.
    const laid = drawn;
    const { head, rows, ids, total = [], kinds = [] } = schedule;
    // Rows name elements by their line in the file; adding the model's key base gives the key that
    // selecting expects.
    const pick = (row: number) => app.select(ids[row].map((id) => entry.model.keyBase + id));
    // A long table gets an extra row with the widest texts, hidden from screen readers, which
    // holds the columns in place while rows come and go.
    table.replaceChildren(
      h('thead', null, h('tr', null, head.map((title) => h('th', null, title))), rows.length > ALL && h('tr', { class: 'widest', ariaHidden: 'true' }, widest(head, rows).map((text) => h('td', null, whole(text))))),
      lines.body,
      h('tfoot', null, h('tr', null, total.map((text, at) => h('td', { colSpan: total.length === 1 && !at ? head.length : 1 }, text)))),
    );
    lines.show(rows.length, (at) => {
      const [first, ...rest] = rows[at];
      if (kinds[at] === 'group') return h('tr', { class: 'group' }, h('th', { colSpan: head.length, scope: 'rowgroup' }, h('button', { type: 'button', 'data-tip': t('sched.row.tip'), onclick: () => pick(at) }, first)));
      // The first cell is a button that selects the row's elements. The others can be edited
      // unless cellAt gives a reason against it; as they are counted without the first, their
      // column is col + 1.
      return h(
        'tr',
        { class: kinds[at] ?? '' },
        h('td', null, h('button', { type: 'button', 'data-tip': t('why' in cellAt(laid, at, 0) ? 'sched.row.tip' : 'sched.cell.first.tip'), onclick: () => pick(at) }, first || '–')),
        rest.map((text, col) => h('td', 'why' in cellAt(laid, at, col + 1) ? null : { tabIndex: -1, class: 'editable', 'data-tip': t('sched.cell.tip') }, whole(text))),
      );
    });
    cells.restore();
  };
  const refresh = soon(() => {
    // Both have to go together: with the tables cleared and offered still true, tableOf would not
    // ask the plan for them again.
    shown.clear();
    offered = false;
    void draw();
  });
  const redraw = soon(() => void draw());
  choice.onchange = redraw;
  download.onclick = () =>
    void app.guard(async () => {
      const entry = app.cur();
      const schedule = entry && present(entry, choice.value)?.shown;
      if (!schedule) return;
      const name = csvName(entry.name, schedule.title);
      // an extension may write its schedule as its own layout shows it
      const laidOut = plan()?.ask('scheduleCsv', choice.value, schedule);
      // Only a text counts as an answer. Anything else means that no extension writes this
      // schedule, and it goes out as it is laid out here.
      const text = typeof laidOut === 'string' ? laidOut : scheduleCsv(schedule);
      const { editor, ifc } = entry;
      const signed = signoffLine(readShell(new ModelWriter(editor.W, ifc.api, ifc.mid)).docinfo, t, ifc.projectInfo().timestamp);
      // The byte order mark must be the very first thing in the file, so it is put before the text
      // that already has its sign-off line.
      const saved = await app.host.download(`\ufeff${withSignoffLine(text, signed)}`, name, 'text/csv;charset=utf-8');
      if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
    });

  const workbook = () =>
    void app.guard(async () => {
      const entry = app.cur();
      const found = entry && present(entry, choice.value);
      if (!found) return;
      // The second sheet tells which elements stand behind each line, by name, because the first
      // one holds only the table.
      const names = elementsSheet(found.laid, {
        name: t('sched.sheet.elements'),
        head: [t('sched.sheet.line'), t('sched.sheet.first'), t('sched.sheet.elements')],
        nameOf: (id) => app.nameOf(entry.model.keyBase + id),
      });
      const bytes = await writeXlsx({ title: found.laid.title, sheets: [toSheet(withTotal(found.laid, found.shown.total), displayUnit()), names] }, nextTurn);
      // Only the ending changes, so "house.csv" becomes "house.xlsx" and a "csv" elsewhere in the
      // name stays.
      const file = csvName(entry.name, found.laid.title).replace(/csv$/, 'xlsx');
      const saved = await app.host.download(bytes, file, 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet');
      if (saved) app.status(t('sched.xlsx.done', { file: saved }), false, true);
    });
  const copy = () =>
    void app.guard(async () => {
      const entry = app.cur();
      const found = entry && present(entry, choice.value);
      if (!found) return;
      const text = toTsv(withTotal(found.laid, found.shown.total));
      // The browser may refuse the clipboard, for lack of permission or of focus for instance. The
      // same text is then offered as a file, so the work is not lost.
      try {
        await navigator.clipboard.writeText(text);
        app.status(t('sched.sheets.copied', { n: found.laid.lines.length }), false, true);
      } catch {
        const saved = await app.host.download(text, csvName(entry.name, found.laid.title).replace(/csv$/, 'tsv'), 'text/tab-separated-values');
        if (saved) app.status(t('sched.sheets.file', { file: saved }), false, true);
      }
    });
  const sheets = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('sched.xlsx'), 'data-tip': t('sched.xlsx'), onclick: workbook }, icon(sheetIcon, 'small'));
  const copying = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('sched.copy'), 'data-tip': t('sched.copy'), onclick: copy }, icon(copyIcon, 'small'));

  app.ST.schedules = {
    // Read from the select itself, so setups and the tools' own kinds are listed as far as they
    // have been offered there.
    list: () => [...choice.options].map(({ value, text }) => ({ key: value, name: text })),
    open(key) {
      if (![...choice.options].some(({ value }) => value === key)) return false;
      choice.value = key;
      app.ST.workspace?.reveal('schedules');
      redraw();
      return true;
    },
    // By way of arranged, so an own schedule can be asked for by its key as well.
    table: async (key) => (await app.ST.schedules!.arranged(key))?.shown ?? null,
    // Follows the steps of draw, yet works while the panel is out of sight. A draft passed in
    // serves this one answer and is not kept.
    async arranged(key, draft) {
      const entry = app.cur();
      if (!entry) return null;
      await readyIndex(entry);
      if (entry !== app.cur()) return null;
      offerOwn();
      const found = present(entry, key, draft);
      return found ? { shown: found.shown, cols: found.arranged.table.cols } : null;
    },
  };
  return dispose(
    cells.dispose,
    app.palettes.add({ id: 'schedules', label: 'sched.title', icon: 'table', side: 'bottom', with: 'problems', tall: true, element, actions: [h('div', { class: 'quantities-bar' }, choice), method, arranging, copying, sheets, download] }),
    app.commands.add({
      id: 'model.schedules',
      label: 'sched.title',
      tip: 'sched.open.tip',
      icon: 'table',
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
      run: () => app.ST.workspace?.reveal('schedules'),
    }),
    app.ribbon.add({ id: 'model.schedules', group: 'quantities' }),
    offer(),
    app.on('active', () => {
      // Drafts are kept by schedule and not by model, so those of the last model would otherwise
      // be applied to the next.
      drafts.clear();
      refresh();
    }),
    app.on('edit', refresh),
    onUnitsChange(refresh),
    watchSight(element, redraw),
  );
}
