/// The years after the building is built: what has to be replaced when, what that costs, and how much carbon goes into
/// making everything.

import { iconNames, icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { formatLocale } from '../../../shell/texts/i18n';
import { commit } from '../../core/commit';
import type { ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { typedPrice } from '../bill-ui';
import type { CostNow, CostPart, CostView } from '../cost-ui';
import { calcCarbon, STAGES } from './carbon';
import { mergeTable, readTableCsv, readTableJson, tableCsv } from './factors';
import { lifeFacts, type LifeSettings, readLifeSettings, setLifeSettings } from './settings';
import { lifeParts, LIMIT, study, type Study, studyCsv } from './study';
import './lifetime.css';

const [tableIcon, openIcon, saveIcon] = iconNames('table-export', 'table-import', 'download');
/**
 * `calcCarbon` sorts `byMaterial` by weight, so a plain slice of this length gives the heaviest
 * materials.
 */
const HEAVIEST = 6;

/**
 * The sheet holds no settings of its own: `draw` reads them from the model each time, and every
 * change goes out through `save` as a commit. A new input should follow the same path, or its
 * value is lost at the next drawing.
 */
export function createLifetime(view: CostView): CostPart {
  const { app, money } = view;
  const { t } = app;
  const element = h('div', { class: 'cost-sheet cost-months' });
  const number = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 1 });
  // Takes kilograms. Null means not known and shows a dash, so it can be told from a true zero.
  const tonnes = (kg: number | null) => (kg === null ? '–' : t('life.tonnes', { n: number.format(kg / 1000) }));

  // Resolves to true only when the commit reports no problem, which lets `openTable` hold back its
  // message of success. `changes` names just the settings that differ.
  const save = async (changes: Partial<LifeSettings>, label = 'life.undo') => {
    const { problem } = await commit(app, setLifeSettings(changes), { label: t(label), verb: 'model.verb.changed' });
    if (problem) app.status(problem, true);
    return !problem;
  };
  const baseName = ({ name }: ModelEntry) => name.replace(/\.ifc$/i, '');
  const download = (text: string, name: string) =>
    void app.guard(async () => {
      // The byte order mark in front lets spreadsheet programs recognise the text as UTF-8, which
      // the umlauts in the keywords need.
      const saved = await app.host.download(`\ufeff${text}`, name, 'text/csv;charset=utf-8');
      if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
    });
  const openTable = async () => {
    const [file] = await app.host.openFile([{ description: t('life.table.files'), extensions: ['.csv', '.json'] }]);
    if (!file) return;
    const text = new TextDecoder().decode(await file.bytes());
    // The ending of the name decides: .json in any case goes to the JSON reader, everything else
    // is read as CSV.
    const { rows, errors } = /\.json$/i.test(file.name) ? readTableJson(text) : readTableCsv(text);
    // Without a single good row nothing is saved, so the table already in the model stays. With
    // some good rows these are saved, and the message counts the bad ones and names the place of
    // the first.
    if (!rows.length) return app.status(t('life.table.bad', { name: file.name }), true);
    if (await save({ rows }, 'life.undo.table')) app.status(errors.length ? t('life.table.some', { n: rows.length, m: errors.length, line: errors[0].line }) : t('life.table.read', { n: rows.length }), errors.length > 0, true);
  };

  const chart = ({ years, byYear, rows }: Study) => {
    // Bars show money if at least one year costs something, otherwise the number of replacements,
    // so a model without prices still gets a chart.
    const byCost = byYear.some(({ cents }) => cents > 0);
    // The 1 keeps the division below from being by zero when no year has a replacement. With years
    // of 20000 and 40000 cents the bars get shares of 0.5 and 1.
    const most = Math.max(1, ...byYear.map(({ cents, n }) => (byCost ? cents : n)));
    // A study of 60 years is labelled 0, 10, 20 and so on, one of 30 years every five. `--years`
    // is one more than the years because year 0 has a bar too.
    const step = years >= 40 ? 10 : 5;
    return rows.length > 0 && h(
      'div',
      { class: 'life-chart', role: 'img', 'aria-label': t('life.chart', { n: years }), style: `--years: ${years + 1}` },
      byYear.map(({ year, cents, n }) => h('span', { 'data-tip': n ? t('life.chart.year', { year, cost: byCost ? money(cents) : String(n) }) : null }, h('i', { style: `--share: ${(byCost ? cents : n) / most}` }), year % step === 0 && h('small', null, year))),
    );
  };

  const field = (label: string, value: number, most: number, changed: (value: number) => void, least = 0) => {
    const input = h('input', { class: 'input small number', inputMode: 'decimal', value: String(value), 'aria-label': label });
    // The change event comes when the entry is finished, not at each key, so half-typed numbers
    // aren't saved. Both bounds are allowed; outside them the message names the range and the
    // field goes back to the value it was drawn with.
    input.onchange = () => {
      const typed = typedPrice(input.value);
      if (typed >= least && typed <= most) return changed(typed);
      app.status(t('life.range', { least, most }), true);
      input.value = String(value);
    };
    return input;
  };

  return {
    element,
    // Each step feeds the next: the settings give the table, the table the carbon of each element,
    // and cost and carbon by element go into `lifeParts`, whose parts `study` spreads over the
    // years. Changing the order would break that chain.
    draw({ entry, items, result, plan }: CostNow) {
      const settings = readLifeSettings(writerOf(entry));
      const facts = lifeFacts(entry.ifc);
      const table = mergeTable(settings.rows);
      const carbon = calcCarbon(items, table);
      const parts = lifeParts(items, result.byId, carbon.byId, facts.lives, settings.lives);
      const found = study(parts, settings);
      // The names double as the ends of the text keys, and their order has to match the cells of
      // each row. Columns 0 and 3 hold text, the others numbers; the total's `colSpan` of 4 covers
      // everything before `cost`.
      const head = ['what', 'n', 'life', 'years', 'cost', 'worth', 'carbon'] as const;
      // The whole sheet is built anew, so the inputs and their handlers always belong to the
      // current `entry` and `settings`. A changed life is saved with all the other lives spread in
      // beside it. Years are rounded before saving, 49.6 to 50, while interest may keep its
      // fraction. Replacement carbon joins the making stages as `b4`, and the total below is the
      // sum of both.
      element.replaceChildren(
        h('div', { class: 'grow' }, found.rows.length ? h(
          'table',
          { class: 'table life-table' },
          h('thead', null, h('tr', null, head.map((each, at) => h('th', { class: at && at !== 3 ? 'number' : '' }, each === 'cost' ? `${t('life.cost')} (${plan.shownIn})` : t(`life.${each}`))))),
          h('tbody', null, found.rows.map((row) =>
            h(
              'tr',
              null,
              h('td', null, h('button', { type: 'button', 'data-tip': t('cost5d.row.tip'), onclick: () => app.select(row.ids.map((id) => entry.model.keyBase + id)) }, row.name)),
              h('td', { class: 'number' }, row.qty),
              h('td', { class: 'number' }, field(t('life.of', { name: row.name }), row.life, LIMIT.years, (life) => void save({ lives: { ...settings.lives, [row.key]: life } }), 1)),
              h('td', null, row.years.join(', ') || t('life.never')),
              h('td', { class: 'number' }, row.cost === null ? '–' : money(row.replacing)),
              h('td', { class: 'number' }, row.cost === null ? '–' : money(row.worth)),
              h('td', { class: 'number' }, tonnes(row.carbon === null ? null : row.again)),
            ),
          )),
          h('tfoot', null, h('tr', null, h('td', { colSpan: 4 }, t('cost5d.total')), h('td', { class: 'number' }, money(found.replacing)), h('td', { class: 'number' }, money(found.worth)), h('td', { class: 'number' }, tonnes(found.again)))),
        ) : h('p', { class: 'muted cost-note' }, t('life.empty'))),
        h(
          'div',
          { class: 'cost-side' },
          h('h3', null, t('life.making'), h('b', { 'data-carbon-total': '' }, tonnes(carbon.kg))),
          h('dl', null,
            facts.floor > 0 && [h('dt', null, t('life.perm2')), h('dd', null, t('life.kgm2', { n: number.format(carbon.kg / facts.floor) }))],
            carbon.byMaterial.slice(0, HEAVIEST).flatMap(({ key, kg, share }) => [h('dt', null, key), h('dd', null, `${tonnes(kg)} · ${Math.round(share * 100)} %`)])),
          // over the whole study, stage by stage
          h('h3', null, t('life.stages', { n: settings.years })),
          h('dl', null, [...STAGES.map((stage) => [stage, carbon.stages[stage]] as const), ['b4', found.again] as const].flatMap(([stage, kg]) => (kg || stage === 'a1a3' ? [h('dt', null, t(`life.stage.${stage}`)), h('dd', null, tonnes(kg))] : [])), h('dt', null, t('cost5d.total')), h('dd', null, tonnes(carbon.kg + found.again))),
          carbon.unmatched.length > 0 && h('p', { class: 'muted', 'data-tip': carbon.unmatched.slice(0, 20).join(', ') }, t('life.unmatched', { n: carbon.unmatched.length })),
          carbon.missing > 0 && h('p', { class: 'muted' }, t('life.missing', { n: carbon.missing })),
          carbon.unchecked && h('p', { class: 'muted' }, t('life.rough')),
          h('h3', null, t('life.study'), field(t('life.study'), settings.years, LIMIT.years, (years) => void save({ years: Math.round(years) }), 1)),
          h('h3', null, t('life.interest'), field(t('life.interest'), settings.interest, LIMIT.interest, (interest) => void save({ interest }))),
          chart(found),
          h('dl', null, h('dt', null, t('life.building')), h('dd', null, money(result.total)), h('dt', null, t('life.replacing')), h('dd', null, money(found.replacing))),
          h(
            'div',
            { class: 'line life-files' },
            h('button', { type: 'button', class: 'button small', onclick: () => void openTable() }, icon(openIcon, 'small'), t('life.table.open')),
            h('button', { type: 'button', class: 'button small', onclick: () => download(tableCsv(table), `${baseName(entry)} ${t('life.table.file')}.csv`) }, icon(tableIcon, 'small'), t('life.table.save')),
            h('button', { type: 'button', class: 'button small', onclick: () => download(studyCsv(found), `${baseName(entry)} ${t('life.file')}.csv`) }, icon(saveIcon, 'small'), t('life.save')),
          ),
        ),
      );
    },
  };
}
