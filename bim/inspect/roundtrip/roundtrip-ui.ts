/// The classification codes of a selected element in the properties panel, and the check of a saved copy: the
/// model goes through a file in memory, in its own schema or a later one, and what came back is compared.

import { dispose, type Dispose } from '../../../base/dispose';
import { busy } from '../../../shell/busy/busy';
import { openDialog } from '../../../shell/dialogs/dialog';
import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { formatLocale } from '../../../shell/texts/i18n';
import type { HalvynContext, ModelEntry, PropertyRow } from '../../core/state';
import { choicesFor, convertForSave, LABEL_KEY } from '../../ifc/forms/convert';
import { IfcModel } from '../../model/ifc-model';
import { readyIndex } from '../index/entry-index';
import { shownField } from '../index/fields-ui';
import { prepareElementTable } from '../../model/index/element-table';
import { propertyIndex } from '../../model/index/property-index';
import { nextTurn } from '../../ifc/api';
import { classificationsOf } from '../../model/classification';
import { roundTrip, roundTripCsv, type RoundTripReport, type RoundTripRow } from './round-trip';

/**
 * The order of the number columns in the table and in the CSV. Each name is a field of a row and
 * also the end of a text key, such as trip.kept, so a new one needs both.
 */
const COUNTS = ['before', 'kept', 'changed', 'lost', 'added'] as const;

/// Gives nothing when the model can't be saved in the schema; the reason is then said.
async function tripOf(app: HalvynContext, entry: ModelEntry, schema: string): Promise<RoundTripReport | null> {
  // The copy's index below takes the same option. With spaces on one side only, their values would
  // count as lost or added.
  const before = await readyIndex(entry, { spaces: true });
  await nextTurn();
  const saved = await convertForSave(entry.editor.save(), schema);
  if (!saved.ok) {
    // Only the first problem is told; if there is none, the schema's name takes the place of the
    // reason.
    const [first] = saved.problems;
    app.status(app.t('trip.refused', { why: first ? app.t(first.code, first.vars) : schema }), true);
    return null;
  }
  // The copy gets a model id of its own, so reading it does not replace the model that is being
  // edited.
  const copy = IfcModel.sharing(entry.ifc);
  copy.modelID = copy.api.OpenModel(saved.bytes);
  try {
    await prepareElementTable(copy.api.file(copy.modelID), nextTurn);
    const { storeys, storeyOf } = await copy.spatial();
    // The least that the index needs of a model. A key base of 0 is enough because the two sides
    // are matched by GlobalId, not by key.
    const model = { modelID: copy.modelID, keyBase: 0, storeys, storeyOf, batches: [], classOf: new Map(), types: [] };
    return roundTrip(before, propertyIndex(entry.editor.W, copy.api, copy.modelID, model, { spaces: true }));
  } finally {
    // Runs also when the reading or the comparing throws; the copy would otherwise stay open.
    copy.close();
  }
}

/**
 * The report lives as long as the dialog and is shared by its buttons: a run replaces it, the
 * table shows it and the download writes it.
 */
async function openRoundTrip(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return;
  const choices = choicesFor(entry.ifc.api.GetModelSchema(entry.ifc.mid));
  const schema = h('select', { class: 'select' }, choices.map(({ key }) => h('option', { value: key }, t(LABEL_KEY[key]))));
  const result = h('div', { class: 'trip-result' });
  let report: RoundTripReport | null = null;
  // The report holds an empty text for an element's own values, which becomes undefined again for
  // the field's name.
  const fieldOf = (row: RoundTripRow) => shownField({ id: row.field, label: row.label ?? row.field, group: row.group || undefined });

  const number = (value: number) => new Intl.NumberFormat(formatLocale()).format(value);
  // Draws the result anew from the report. After a refusal there is none, and the result of an
  // earlier run is cleared.
  const show = () => {
    if (!report) return result.replaceChildren();
    const sum = (of: (row: RoundTripRow) => number) => report!.props.reduce((total, row) => total + of(row), 0);
    // Stays a plain number, because the text has one form for one value and another for more.
    const n = sum((row) => row.changed + row.lost + row.added);
    // Only properties with a difference are listed here, while the CSV holds every row of the
    // report.
    const touched = report.props.filter((row) => row.changed || row.lost || row.added);
    const head = h('tr', null, h('th', null, t('trip.group')), h('th', null, t('trip.label')), COUNTS.map((each) => h('th', { class: 'number' }, t(`trip.${each}`))));
    // A count of 0 leaves its cell empty.
    const body = touched.map((row) =>
      h('tr', null, h('td', null, row.group || t('color.group.element')), h('td', null, fieldOf(row)), COUNTS.map((each) => h('td', { class: 'number' }, String(row[each] || '')))),
    );
    result.replaceChildren(
      h('div', { class: n ? 'notice warn' : 'notice good' }, icon(n ? 'alert-triangle' : 'circle-check'), h('div', null, n ? t('trip.different', { n, all: number(sum((row) => row.before)) }) : t('trip.same', { n: number(sum((row) => row.before)) }))),
      ...(touched.length ? [h('table', { class: 'table' }, h('thead', null, head), h('tbody', null, body))] : []),
    );
  };
  const download = async () => {
    if (!report) return;
    // "House.ifc" gives "House round trip.csv".
    const name = t('trip.file', { model: entry.name.replace(/\.ifc$/i, '') });
    // The heads must keep the order in which roundTripCsv writes its cells: group, label, then the
    // five counts.
    const text = roundTripCsv(report, ['trip.group', 'trip.label', ...COUNTS.map((each) => `trip.${each}`)].map((key) => t(key)));
    const saved = await app.host.download(text, name, 'text/csv;charset=utf-8');
    if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
  };
  await openDialog({
    title: t('trip.open'),
    content: h('div', { class: 'stack trip' }, h('p', { class: 'muted' }, t('trip.open.tip')), h('label', { class: 'field row' }, h('span', null, t('trip.schema')), schema), result),
    buttons: [
      { id: 'download', label: t('trip.download'), kind: 'plain' },
      { id: 'run', label: t('trip.run') },
    ],
    size: 'wide',
    // Both buttons come through here, and the answer is false each time, so that the dialog stays
    // open with its result.
    async accept(button) {
      await app.guard(async () => {
        // A download without a report runs the check first; with one, it writes the report at
        // hand. The schema is read when the check starts.
        if (button === 'run' || !report) {
          report = await busy({ title: t('trip.running') }, () => tripOf(app, entry, schema.value));
          show();
        }
        // If the check was refused, the report is still null and the download ends without a file.
        if (button === 'download') await download();
      });
      return false;
    },
  }).closed;
}

export function installRoundTrip(app: HalvynContext): Dispose {
  const { t } = app;
  return dispose(
    app.properties.section({
      id: 'classification',
      order: 45,
      content({ entry, ids }) {
        // Codes are shown for a single element only.
        if (ids.length !== 1) return null;
        const file = entry.ifc.api.file(entry.ifc.mid);
        const rows = classificationsOf(file, ids[0]).map(({ system, code, name }): PropertyRow => {
          // Code and name are joined, as in "21-02 10 Exterior walls". A source with neither shows
          // its system as the value, and the label is then the general word instead of the system.
          const value = [code, name].filter(Boolean).join(' ') || system;
          // Copying takes the code alone where there is one, without the name.
          return { label: (code || name) && system ? system : t('class.codes.none'), value, copy: code || value };
        });
        return rows.length ? { id: 'classification', title: t('class.codes'), rows } : null;
      },
    }),
    app.commands.add({
      id: 'model.roundtrip',
      label: 'trip.open',
      tip: 'trip.open.tip',
      icon: 'file-check',
      // An empty text means that nothing stands in the way of the command.
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
      run: () => openRoundTrip(app),
    }),
    app.ribbon.add({ id: 'model.roundtrip', group: 'check' }),
  );
}
