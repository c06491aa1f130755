/// The schedules of an opened model, one at a time. A row selects its elements.

import { csvText } from '../../../base/csv';
import { dispose, type Dispose } from '../../../base/dispose';
import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { fmtArea, isMetric } from '../../../shell/units/display';
import { onUnitsChange } from '../../../shell/units/preferences';
import { soon } from '../../../shell/workspace/soon';
import { unitsOfModel } from '../../app/length-unit';
import { displayUnit, lengths } from '../../app/lengths';
import type { HalvynContext, ModelEntry } from '../../app/state';
import { loopReader } from '../../building/rooms/storey-loops';
import { snapshotModel } from '../../plan/snapshot/snapshot';
import { ModelWriter } from '../../write/writer';
import { indexOf, readyIndex } from '../index/entry-index';
import { watchSight } from '../watch-sight';
import { layerInputs, layerQuantities, layerSchedule } from '../quantities/layers';
import { importedSchedules, type Schedule } from './schedules';

/**
 * Each value is at once an option, a key in the kept schedules and part of a text key. Layers are
 * worked out apart from the other four.
 */
const KINDS = ['doors', 'windows', 'walls', 'rooms', 'layers'] as const;

/// A number and its unit stay on one line.
const whole = (text: string) => text.replace(/^([\d.,]+) (\S{1,3})$/, '$1\u00a0$2');

/**
 * Builds the panel's elements once and then only refills the table. Changes of model, content or
 * units throw the kept schedules away; choosing another kind or bringing the panel into sight only
 * draws again. The returned function takes back all that was registered.
 */
export function installSchedules(app: HalvynContext): Dispose {
  const { t } = app;
  const shown = new Map<string, Schedule>(); // of the active model, until it changes

  const choice = h('select', { class: 'select small', 'aria-label': t('sched.kind') }, KINDS.map((kind) => h('option', { value: kind }, t(kind === 'layers' ? 'layers.sch.title' : `model.sch.${kind}`))));
  const download = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('sched.download'), 'data-tip': t('sched.download') }, icon('download', 'small'));
  const table = h('table', { class: 'table' });
  const why = h('p');
  const empty = h('div', { class: 'empty' }, icon('table'), why);
  const element = h('div', { class: 'quantities' }, table, empty);

  /// Everything in the model, whoever drew it.
  const elements = (entry: ModelEntry) => {
    const { api, mid } = entry.ifc;
    const index = indexOf(entry, { spaces: true });
    // The file's units say what its numbers mean, while the two formatters write in the display
    // unit. The rows hold finished text, so a change of units means making them anew.
    return importedSchedules({ api, mid, model: entry.model, index, units: unitsOfModel(api, mid), skip: new Set(), t, fmtLen: lengths.text, fmtArea: (mm2) => fmtArea(mm2, displayUnit()) });
  };
  /// The layers of the types that are used in the model.
  const layers = (entry: ModelEntry): Schedule => {
    const w = new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid);
    // The snapshot comes before the loops, which need its levels, and the quantities are taken
    // from both.
    const snap = snapshotModel(entry.editor);
    const loops = loopReader(w, snap.levels);
    const rows = layerQuantities(snap, { ...layerInputs(w, snap, loops), t });
    const unit = displayUnit();
    return layerSchedule(rows, { fmtLen: lengths.num, fmtArea: (mm2) => fmtArea(mm2, unit), t, unit: lengths.mark(), metric: isMetric(unit) });
  };

  const draw = async () => {
    const entry = app.cur();
    // A panel out of sight costs nothing; it is drawn when it comes into view.
    if (!entry || !element.checkVisibility()) return;
    await readyIndex(entry);
    // Another model may have become active during the wait. Going on would keep this model's
    // schedules under the other one's name.
    if (entry !== app.cur()) return;
    if (!shown.has(choice.value)) {
      // Layers are made only when chosen. The other kinds come from one reading, so going from
      // doors to walls afterwards takes no new one.
      const found = choice.value === 'layers' ? { layers: layers(entry) } : elements(entry);
      for (const [key, schedule] of Object.entries(found)) shown.set(key, schedule);
    }
    const schedule = shown.get(choice.value);
    // A schedule that is missing counts as one without rows: the table hides and the note shows
    // instead.
    table.hidden = !schedule?.rows.length;
    empty.hidden = !table.hidden;
    why.textContent = t(choice.value === 'layers' ? 'layers.none' : 'sched.empty');
    if (!schedule) return;
    const { head, rows, ids, total } = schedule;
    const pick = (row: number) => app.select(ids[row].map((id) => entry.model.keyBase + id));
    // The first cell of a row is a button, with a dash for empty text so that there is something
    // to press. A total of a single cell stretches over all columns; a longer one fills them one
    // by one.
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
  // Clearing comes first, or draw would find the old schedule and show it again. It also happens
  // while the panel is hidden, so the next look at it starts afresh.
  const refresh = soon(() => {
    shown.clear();
    void draw();
  });
  // Keeps the schedules, since neither a new choice nor coming into sight changes what they say.
  const redraw = soon(() => void draw());
  choice.onchange = redraw;
  download.onclick = () =>
    void app.guard(async () => {
      // Takes what the table was last drawn from and computes nothing, so there is no download
      // before a first drawing.
      const schedule = shown.get(choice.value);
      const entry = app.cur();
      if (!schedule || !entry) return;
      // A model called House.ifc goes into the file name as House.
      const name = t('sched.file', { model: entry.name.replace(/\.ifc$/i, ''), schedule: schedule.title.toLowerCase() });
      const text = csvText([schedule.head, ...schedule.rows, schedule.total]);
      // The leading mark tells spreadsheet programs that the text is UTF-8; without it some
      // misread accents and the ² sign. The status appears only if the host reports a download.
      if (await app.host.download(`\ufeff${text}`, name, 'text/csv;charset=utf-8')) app.status(t('qto.downloaded', { name }), false, true);
    });

  return dispose(
    app.palettes.add({ id: 'schedules', label: 'sched.title', icon: 'table', side: 'bottom', with: 'problems', element, actions: [h('div', { class: 'quantities-bar' }, choice), download] }),
    app.commands.add({
      id: 'model.schedules',
      label: 'sched.title',
      tip: 'sched.open.tip',
      icon: 'table',
      // An empty text means that the command can run; otherwise it is the reason shown.
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
      run: () => app.ST.workspace?.reveal('schedules'),
    }),
    app.ribbon.add({ id: 'model.schedules', group: 'quantities' }),
    app.on('active', refresh),
    app.on('edit', refresh),
    onUnitsChange(refresh),
    watchSight(element, redraw),
  );
}
