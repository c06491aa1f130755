/// The schedules of the open model, one at a time: its elements, whoever drew them, and what the plan's tools
/// list beside them. A row selects its elements.

import { dispose, type Dispose } from '../../base/dispose';
import { icon } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { fmtArea, isMetric } from '../../shell/units/display';
import { onUnitsChange } from '../../shell/units/preferences';
import { soon } from '../../shell/workspace/soon';
import { unitsOfModel } from '../model/length-unit';
import { displayUnit, lengths } from '../core/lengths';
import type { HalvynContext, ModelEntry } from '../core/state';
import { loopReader } from '../walls/loops/storey-loops';
import { readShell } from '../model/shell-records';
import { csvName, scheduleCsv } from '../plan/schedules/schedules';
import { signoffLine, withSignoffLine } from './sign-off';
import { snapshotModel } from '../building/plan/snapshot';
import { measureCtx, readMethodSetting } from '../model/measuring/setting';
import { ModelWriter } from '../write/writer';
import { indexOf, readyIndex } from '../inspect/index/entry-index';
import { watchSight } from '../core/watch-sight';
import { layerInputs, layerQuantities, layerSchedule, materialSchedule, wallFaces } from './layers';
import { importedSchedules } from './schedules';

export interface Shown {
  title: string;
  head: string[];
  rows: string[][];
  ids: number[][]; // line numbers of the elements of each row
  total?: string[];
  note?: string;
}

/// The schedules, each with the key of its title.
const TITLES = {
  doors: 'model.sch.doors',
  windows: 'model.sch.windows',
  walls: 'model.sch.walls',
  rooms: 'model.sch.rooms',
  layers: 'layers.sch.title',
  materials: 'layers.mat.title',
} as const;
const OF_LAYERS = ['layers', 'materials'];

/// A number and its unit stay on one line.
const whole = (text: string) => text.replace(/^([\d.,]+) (\S{1,3})$/, '$1\u00a0$2');

declare module '../core/state' {
  interface State {
    /// The schedules as views: what the list of views and sheets name them by.
    schedules?: { list(): { key: string; name: string }[]; open(key: string): boolean; table(key: string): Promise<Shown | null> };
  }
}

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
  const element = h('div', { class: 'quantities' }, table, note, empty);

  /// Everything in the model, whoever drew it.
  const elements = (entry: ModelEntry): Record<string, Shown> => {
    const { api, mid } = entry.ifc;
    const index = indexOf(entry, { spaces: true });
    const faces = wallFaces(snapshotModel(entry.editor));
    return importedSchedules({ api, mid, model: entry.model, index, units: unitsOfModel(api, mid), skip: new Set(), faces, t, fmtLen: lengths.text, fmtArea: (mm2) => fmtArea(mm2, displayUnit()) }) as Record<string, Shown>;
  };
  /// They stand among the plan's tables, where tools may add columns to them.
  let listed: { entry: ModelEntry; at: string; found: Record<string, Shown> } | null = null;
  let joined = false;
  /// The plan editor comes after this room.
  const joinPlan = () => {
    const { modelUi } = app.ST;
    if (joined || !modelUi) return;
    joined = true;
    modelUi.extend({
      tools: [],
      schedules() {
        const entry = app.cur();
        if (!entry) return {};
        // shapes come a moment after the change that makes them, and rooms are measured by theirs
        const shapes = entry.model.batches.reduce((sum, { elems }) => sum + elems.ids.length, 0);
        const at = `${entry.ifc.api.file(entry.ifc.mid).version} ${shapes} ${displayUnit()}`;
        if (listed?.entry !== entry || listed.at !== at) listed = { entry, at, found: elements(entry) };
        return { ...listed.found };
      },
    });
  };
  const plan = () => app.ST.modelUi?.kit;
  /// What the plan's tools have listed so far stands in the choice; others may have put their own kinds there.
  const added = new Map<string, HTMLOptionElement>();
  const offerDrawn = () => {
    const all = plan()?.schedules() ?? {};
    for (const [kind, schedule] of Object.entries(all)) if (Object.hasOwn(TITLES, kind)) shown.set(kind, schedule);
    const drawn = Object.entries(all).filter(([kind]) => !Object.hasOwn(TITLES, kind));
    for (const [kind, option] of added) {
      if (drawn.some(([each]) => each === kind)) continue;
      option.remove();
      added.delete(kind);
    }
    for (const [kind, schedule] of drawn) {
      shown.set(kind, schedule);
      if ([...choice.options].some(({ value }) => value === kind)) continue;
      const option = h('option', { value: kind }, schedule.title);
      added.set(kind, option);
      choice.append(option);
    }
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
    const rows = layerQuantities(snap, { ...layerInputs(w, snap, loops), measure, t });
    const unit = displayUnit();
    const words = { fmtArea: (mm2: number) => fmtArea(mm2, unit), t, metric: isMetric(unit) };
    return { layers: layerSchedule(rows, { ...words, measure, fmtLen: lengths.num, unit: lengths.mark() }), materials: materialSchedule(rows, words) };
  };

  /// A schedule of the model, whose index is there.
  const tableOf = (entry: ModelEntry, kind: string): Shown | undefined => {
    if (!offered) offerDrawn();
    if (Object.hasOwn(TITLES, kind) && !shown.has(kind)) for (const [key, schedule] of Object.entries(layers(entry))) shown.set(key, schedule);
    return shown.get(kind);
  };

  const draw = async () => {
    const entry = app.cur();
    if (!entry || !element.checkVisibility()) return;
    await readyIndex(entry);
    if (entry !== app.cur()) return;
    const schedule = tableOf(entry, choice.value);
    method.hidden = !OF_LAYERS.includes(choice.value) || !schedule?.rows.length;
    if (!method.hidden) void import('./method-choice-ui').then(({ showMethodChoice }) => showMethodChoice(app, method));
    table.hidden = !schedule?.rows.length;
    empty.hidden = !table.hidden;
    note.textContent = schedule?.note ?? '';
    note.hidden = !schedule?.note || table.hidden;
    why.textContent = t(OF_LAYERS.includes(choice.value) ? 'layers.none' : 'sched.empty');
    if (!schedule) return;
    const { head, rows, ids, total = [] } = schedule;
    const pick = (row: number) => app.select(ids[row].map((id) => entry.model.keyBase + id));
    table.replaceChildren(
      h('thead', null, h('tr', null, head.map((title) => h('th', null, title)))),
      h(
        'tbody',
        null,
        rows.map(([first, ...rest], at) =>
          h('tr', null, h('td', null, h('button', { type: 'button', 'data-tip': t('sched.row.tip'), onclick: () => pick(at) }, first || '–')), rest.map((text) => h('td', null, whole(text)))),
        ),
      ),
      h('tfoot', null, h('tr', null, total.map((text, at) => h('td', { colSpan: total.length === 1 && !at ? head.length : 1 }, text)))),
    );
  };
  const refresh = soon(() => {
    shown.clear();
    offered = false;
    void draw();
  });
  const redraw = soon(() => void draw());
  choice.onchange = redraw;
  download.onclick = () =>
    void app.guard(async () => {
      const schedule = shown.get(choice.value);
      const entry = app.cur();
      if (!schedule || !entry) return;
      const name = csvName(entry.name, schedule.title);
      // an extension may write its schedule as its own layout shows it
      const laidOut = plan()?.ask('scheduleCsv', choice.value, schedule);
      const text = typeof laidOut === 'string' ? laidOut : scheduleCsv(schedule);
      const { editor, ifc } = entry;
      const signed = signoffLine(readShell(new ModelWriter(editor.W, ifc.api, ifc.mid)).docinfo, t, ifc.projectInfo().timestamp);
      const saved = await app.host.download(`\ufeff${withSignoffLine(text, signed)}`, name, 'text/csv;charset=utf-8');
      if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
    });

  app.ST.schedules = {
    list: () => [...choice.options].map(({ value, text }) => ({ key: value, name: text })),
    open(key) {
      if (![...choice.options].some(({ value }) => value === key)) return false;
      choice.value = key;
      app.ST.workspace?.reveal('schedules');
      redraw();
      return true;
    },
    async table(key) {
      const entry = app.cur();
      if (!entry) return null;
      await readyIndex(entry);
      return entry === app.cur() ? (tableOf(entry, key) ?? null) : null;
    },
  };
  return dispose(
    app.palettes.add({ id: 'schedules', label: 'sched.title', icon: 'table', side: 'bottom', with: 'problems', element, actions: [h('div', { class: 'quantities-bar' }, choice), method, download] }),
    app.commands.add({
      id: 'model.schedules',
      label: 'sched.title',
      tip: 'sched.open.tip',
      icon: 'table',
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
      run: () => app.ST.workspace?.reveal('schedules'),
    }),
    app.ribbon.add({ id: 'model.schedules', group: 'quantities' }),
    app.on('active', () => {
      joinPlan();
      refresh();
    }),
    app.on('edit', refresh),
    onUnitsChange(refresh),
    watchSight(element, redraw),
  );
}
