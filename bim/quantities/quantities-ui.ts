/// The quantities panel: how many elements there are and what their quantities add up to, grouped by up to
/// three fields. A row selects its elements; the table goes out as CSV.

import { dispose, type Dispose } from '../../base/dispose';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { formatLocale } from '../../shell/texts/i18n';
import { onUnitsChange } from '../../shell/units/preferences';
import { soon } from '../../shell/workspace/soon';
import type { HalvynContext } from '../core/state';
import { indexOf, readyIndex } from '../inspect/index/entry-index';
import { fieldOptions, isOwnField, shownField, shownFieldName, shownValue } from '../inspect/index/fields-ui';
import type { Field, PropertyIndex } from '../model/index/property-index';
import { watchSight } from '../core/watch-sight';
import { scaleTotals, shownUnits } from './shown-units';
import { type GroupedTotals, MAX_GROUP, quantityFields, totals, totalsCsv } from './tables';
import './quantities.css';

const MOST_ROWS = 1000; // drawn
/**
 * Tested on the labels of length fields: "Perimeter" passes, "Width" does not.
 */
const ADDS_UP = /length|perimeter/i;
const [selectionIcon, downloadIcon, removeIcon] = iconNames('pointer', 'download', 'x');

interface QuantitiesPanel {
  element: HTMLElement;
  actions: HTMLElement[];
  /// Counts anew when the panel is in sight.
  refresh(): void;
  dispose: Dispose;
}

/**
 * The choices live in the variables below. A handler changes one of them and calls draw, which
 * builds the bar and the table anew from all of them, so no handler touches the table itself.
 */
function createQuantitiesPanel(app: HalvynContext): QuantitiesPanel {
  const { t } = app;
  let groupBy = ['storey'];
  let sum: string[] | null = null; // chosen fields; null until the model's own were offered
  let selected = false;
  // The result behind the table, already in display units; save writes this instead of counting
  // again.
  let shown: GroupedTotals | null = null;

  const button = (name: string, label: string, run: () => void) =>
    h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name, 'small'));
  const only = button(selectionIcon, t('qto.selection'), () => {
    selected = !selected;
    only.setAttribute('aria-pressed', String(selected));
    void draw();
  });
  only.setAttribute('aria-pressed', 'false');
  const download = button(downloadIcon, t('qto.download'), () => void app.guard(save));
  const bar = h('div', { class: 'quantities-bar' });
  const table = h('table', { class: 'table' });
  const empty = h('div', { class: 'empty' }, icon('pointer'), h('p', null, t('qto.empty')));
  const element = h('div', { class: 'quantities' }, table, empty);

  const fieldsById = (index: PropertyIndex) => new Map(index.fields.map((field) => [field.id, field]));
  /// What can be added up: no thickness or height. The most used of each kind comes first.
  const offered = (index: PropertyIndex): string[] => {
    const fields = quantityFields(index).filter((field) => !isOwnField(field)).sort((a, b) => (b.uses ?? 0) - (a.uses ?? 0));
    // At most one field for each kind, in this order. A kind without a fitting field adds nothing:
    // a model with volumes and no other length than "Width" is offered the volume alone.
    const first = ['volume', 'area', 'length'].flatMap((kind) => fields.find((field) => field.kind === kind && (kind !== 'length' || ADDS_UP.test(field.label))) ?? []);
    return first.map(({ id }) => id);
  };

  const fillBar = (index: PropertyIndex) => {
    const { fields } = index;
    const groups = fields.filter(({ id }) => id !== 'guid');
    // One select more than there are groups, as far as MAX_GROUP allows, so that the next level
    // can be chosen. A single group by storey thus has an empty second select behind it.
    const selects = Array.from({ length: Math.min(MAX_GROUP, groupBy.length + 1) }, (_, at) => {
      const label = t(at ? 'qto.group.then' : 'qto.group');
      const chosen = groupBy[at] ?? '';
      const select = h('select', { class: 'select', 'aria-label': label, 'data-tip': label }, h('option', { value: '' }, t(at ? 'qto.group.then' : 'qto.group.none')), fieldOptions(groups, chosen));
      select.value = chosen;
      select.onchange = () => {
        const next = [...groupBy.slice(0, at), select.value, ...groupBy.slice(at + 1)];
        // An emptied level drops out and the later ones move up; a field chosen twice keeps its
        // first place. With storey and type, setting the first to type gives type, type and then
        // just type.
        groupBy = next.filter((field, place) => field && next.indexOf(field) === place);
        // Drawing replaces the selects, so the focus has to be given to the new one at the same
        // place, if there still is one.
        void draw().then(() => bar.querySelectorAll('select')[at]?.focus());
      };
      return select;
    });
    // Fields that already have a column are not offered again.
    const left = quantityFields(index).filter(({ id }) => !sum?.includes(id));
    const add = h('select', { class: 'select', 'aria-label': t('qto.add'), disabled: !left.length }, h('option', { value: '' }, t(left.length ? 'qto.add' : 'qto.add.none')), fieldOptions(left, ''));
    add.value = '';
    add.onchange = () => {
      sum = [...(sum ?? []), add.value];
      void draw();
    };
    bar.replaceChildren(...selects, add);
  };

  const number = (value: number) => new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 2 }).format(value);

  const draw = async () => {
    const entry = app.cur();
    // A panel out of sight costs no counting.
    if (!entry || !element.checkVisibility()) return;
    const index = await readyIndex(entry);
    // Another model may have become active during the wait, and this index would then not be its
    // own.
    if (entry !== app.cur()) return;
    // Fills in for null alone, so a list from which the person removed every quantity stays empty.
    sum ??= offered(index);
    fillBar(index);
    const fields = fieldsById(index);
    const units = shownUnits(entry);
    // A chosen field that the index does not have still gets its column, headed by its id and with
    // the unit of plain text.
    const field = (id: string): Field => fields.get(id) ?? { id, label: id };
    const unitOf = (id: string) => units[field(id).kind ?? 'text'];
    const keys = selected ? app.ST.viewer.selection : undefined;
    const found = scaleTotals(totals(index, { groupBy, sum, keys }), sum.map(unitOf));
    if (groupBy[0] === 'storey') {
      // as the building stands, the highest first
      const storeys = entry.model.storeys.map(({ name }) => name);
      // A value that is no storey of the model gets -1 and so comes last. With Ground and First in
      // the model, the order is First, Ground, then the rest; rows of one storey keep the order
      // they had.
      found.rows.sort((a, b) => storeys.indexOf(String(b.values[0])) - storeys.indexOf(String(a.values[0])));
    }
    shown = found;
    const cells = ({ count, sums, counted }: GroupedTotals['total']) => [
      h('td', { class: 'number' }, number(count)),
      ...sums.map((value, at) => {
        // Of 12 elements with 9 values the tip names 3 and the sum bears an asterisk, as it is not
        // the whole. Without a single value the cell shows a dash, since a 0 would read as a
        // measured sum.
        const missing = count - counted[at];
        return h('td', { class: 'number', 'data-tip': missing ? t('qto.leftout.tip', { n: missing }) : null }, counted[at] ? number(value) : '–', missing > 0 && counted[at] > 0 && h('sup', null, '*'));
      }),
    ];
    const heading = (id: string) => {
      const remove = button(removeIcon, t('qto.remove', { name: shownField(field(id)) }), () => {
        sum = sum!.filter((each) => each !== id);
        void draw();
      });
      const { mark } = unitOf(id);
      return h('th', { class: 'number', 'data-tip': shownFieldName(field(id)) }, shownField(field(id)), mark && h('i', null, ` ${mark}`), remove);
    };
    // The cut is for drawing alone: the total and the CSV still cover every row, and a last line
    // tells how many are not drawn.
    const rows = found.rows.slice(0, MOST_ROWS).map((row) => {
      const [first, ...rest] = row.values.map((value, at) => (value === '' ? t('qto.none') : shownValue(found.groupBy[at], value)));
      const pick = h('button', { type: 'button', 'data-tip': t('qto.row.tip'), onclick: () => app.select(row.keys) }, first);
      return h('tr', null, h('td', null, pick), rest.map((text) => h('td', null, text)), cells(row));
    });
    // Without groups the body stays empty and the total alone is shown, so there is nothing left
    // to announce.
    const more = groupBy.length ? found.rows.length - rows.length : 0;
    table.replaceChildren(
      h('thead', null, h('tr', null, (groupBy.length ? groupBy : ['']).map((id) => h('th', null, id && shownField(field(id)))), h('th', { class: 'number' }, t('qto.count')), sum.map(heading))),
      h('tbody', null, groupBy.length ? rows : [], more > 0 && h('tr', null, h('td', { class: 'muted', colSpan: groupBy.length + 1 + sum.length }, t('qto.more', { n: more })))),
      h('tfoot', null, h('tr', null, h('th', { colSpan: Math.max(1, groupBy.length) }, t('qto.total')), cells(found.total))),
    );
    table.hidden = !found.total.count;
    empty.hidden = !!found.total.count;
  };

  const save = async () => {
    const entry = app.cur();
    if (!entry || !shown) return;
    const fields = fieldsById(indexOf(entry));
    const units = shownUnits(entry);
    const label = (id: string) => {
      const field = fields.get(id) ?? { id, label: id };
      const { mark } = units[field.kind ?? 'text'];
      // The unit goes into the heading; a field whose mark is empty keeps its bare name.
      return shownFieldName(field) + (mark && ` (${mark})`);
    };
    // An empty value stays empty here, where the table writes a word for it.
    const rows = shown.rows.map((row) => ({ ...row, values: row.values.map((value, at) => (value === '' ? '' : shownValue(shown!.groupBy[at], value))) }));
    const text = totalsCsv({ ...shown, rows }, { label, countLabel: t('qto.count'), totalLabel: t('qto.total'), leftOut: (name) => t('qto.leftout', { name }) });
    const name = t('qto.file', { model: entry.name.replace(/\.ifc$/i, '') });
    // The byte order mark tells spreadsheet programs that the text is UTF-8, without which accents
    // may come out wrong.
    const saved = await app.host.download(`\ufeff${text}`, name, 'text/csv;charset=utf-8');
    if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
  };

  const refresh = soon(() => void draw());
  return {
    element,
    actions: [bar, only, download],
    refresh,
    dispose: dispose(
      app.on('active', () => {
        // The chosen quantities are fields of one model, so the next one starts from its own
        // offer. The grouping is kept from model to model.
        sum = null;
        refresh();
      }),
      app.on('edit', refresh),
      app.on('selection', () => {
        // With the toggle off the selection has no part in the count.
        if (selected) refresh();
      }),
      onUnitsChange(refresh),
      watchSight(element, refresh),
    ),
  };
}

/**
 * Creates the panel and registers it with its command and ribbon button; the result undoes all of
 * it together, the panel's listeners included.
 */
export function installQuantities(app: HalvynContext): Dispose {
  const panel = createQuantitiesPanel(app);
  return dispose(
    panel.dispose,
    app.palettes.add({ id: 'quantities', label: 'qto.title', icon: 'sum', side: 'bottom', with: 'problems', tall: true, element: panel.element, actions: panel.actions }),
    app.commands.add({
      id: 'model.quantities',
      label: 'qto.open',
      tip: 'qto.open.tip',
      icon: 'sum',
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
      run: () => app.ST.workspace?.reveal('quantities'),
    }),
    app.ribbon.add({ id: 'model.quantities', group: 'quantities', big: true }),
  );
}
