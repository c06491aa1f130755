/// The bill as a table: how much there is of everything, and a place to type what it costs.

import type { Sheet } from '../../formats/xlsx/write';
import { h } from '../../shell/look/h';
import { formatLocale } from '../../shell/texts/i18n';
import { classLabel } from '../core/class-names';
import { type BillLine, billOf, chapterTitle, type Grouping, GROUPINGS, withPrice } from './bill';
import type { CostNow, CostPart, CostView } from './cost-ui';
import { isUnit, type Unit } from './prices';

/**
 * Limits the rows in the page only: group sums and the exported sheet take in all lines.
 */
const MOST = 1000; // lines drawn

export const unitMark = (t: CostView['app']['t'], unit: Unit | ''): string => (unit ? t(`cost5d.unit.${unit}`) : '');

/**
 * Any grouping but chapter and storey is taken as a class name and looked up in the model's own
 * schema; a name the schema lacks is shown as it is.
 */
function groupName({ app }: CostView, { entry }: CostNow, by: Grouping, group: string): string {
  const { t } = app;
  if (by === 'chapter') return chapterTitle(group) || t('cost5d.nochapter');
  if (by === 'storey') return group || t('cost5d.nostorey');
  return classLabel(entry.ifc.api.file(entry.ifc.mid).schema.entity(group)?.name ?? group, 2);
}

/// What people type for a price: a comma or a point before the cents, marks of thousands left out.
export const typedPrice = (text: string): number => (text.trim() ? Number(text.replace(/[\s']/g, '').replace(/^(\d+),(\d{1,2})$/, '$1.$2').replace(/,(?=\d{3}\b)/g, '')) : NaN);

export function createBill(view: CostView): CostPart {
  const { app, money } = view;
  const { t } = app;
  let by: Grouping = 'kind';
  const table = h('table', { class: 'table cost-bill' });
  const note = h('p', { class: 'muted cost-note' });
  const number = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 2 });

  const priced = async (bill: readonly BillLine[], line: BillLine, text: string, unit: Unit) => {
    const { plan } = view.now()!;
    const price = typedPrice(text);
    // Written this way round, the test refuses NaN along with negative prices. An emptied field
    // ends here too, while 0 is a valid price.
    if (!(price >= 0)) return app.status(t('cost5d.err.price'), true);
    await view.save({ rows: withPrice(plan.rows, bill, line, price, unit) }, 'cost5d.undo.price');
  };

  const rowOf = (bill: readonly BillLine[], line: BillLine, { entry, plan }: CostNow) => {
    const { row, unit, qty, cents, ids, offers } = line;
    // A unit in force that isn't on offer is put first, so that the list can still show it.
    const choice = h('select', { class: 'select small', 'aria-label': t('cost5d.col.unit') }, (isUnit(unit) && !offers.includes(unit) ? [unit, ...offers] : offers).map((each) => h('option', { value: each, selected: each === unit }, unitMark(t, each))));
    const price = h('input', { class: 'input small number', inputMode: 'decimal', 'aria-label': t('cost5d.price.of', { name: line.label }), placeholder: t('cost5d.price.none'), value: row && unit ? number.format(row.mat + row.lab) : '' });
    const before = price.value;
    const typed = () => {
      // Unchanged text isn't saved: the field shows two decimals at most, so writing it back could
      // round the price. A line without a known unit is priced by the item.
      if (price.value.trim() !== before) void priced(bill, line, price.value, isUnit(unit) ? (offers.length > 1 ? (choice.value as Unit) : unit) : 'item');
    };
    price.onchange = typed;
    // Without a price the new unit is only held in the list, where typed() finds it once a price
    // comes.
    choice.onchange = () => (price.value.trim() ? void priced(bill, line, price.value, choice.value as Unit) : undefined);
    // The unit can be chosen only while the line has no price row and the plan no fixed costs;
    // otherwise it is plain text.
    const open = !row && !plan.fixed.length;
    // While the plan has fixed costs and no price rows, a line with an amount gets an empty price
    // cell in place of a field. Adding keyBase turns the line's ids into the keys that select
    // takes.
    return h(
      'tr',
      { class: cents === null ? 'open' : '' },
      h('td', null, h('button', { type: 'button', 'data-tip': t('cost5d.row.tip'), onclick: () => app.select(ids.map((id) => entry.model.keyBase + id)) }, line.label)),
      h('td', { class: 'number' }, unit ? number.format(qty) : '–'),
      h('td', null, open && offers.length > 1 ? choice : unitMark(t, unit) || t('cost5d.noqty')),
      h('td', { class: 'number' }, plan.fixed.length && !plan.rows.length && !row && cents !== null ? '' : price),
      h('td', { class: 'number' }, money(cents)),
    );
  };

  // Made once and moved into each new heading, so the chosen grouping outlives the redraw it sets
  // off.
  const grouping = h('select', { class: 'select small', 'aria-label': t('cost5d.by') }, GROUPINGS.map((each) => h('option', { value: each }, t(`cost5d.by.${each}`))));
  grouping.onchange = () => {
    by = grouping.value as Grouping;
    view.draw();
  };
  const element = h('div', { class: 'cost-sheet quantities' }, table, note);
  return {
    element,
    // Replaces all rows, so the scroll position and the label of the focused field are noted first
    // and used at the end to put both back.
    draw(now) {
      const { plan, result } = now;
      const bill = billOf(result, plan.rows, by);
      const groups = new Map<string, BillLine[]>();
      for (const line of bill) groups.set(line.group, [...(groups.get(line.group) ?? []), line]);
      const within = element.contains(document.activeElement) ? document.activeElement?.getAttribute('aria-label') : null;
      const top = element.scrollTop;
      let left = MOST;
      table.replaceChildren(
        h('thead', null, h('tr', null, h('th', null, grouping), h('th', { class: 'number' }, t('cost5d.col.qty')), h('th', null, t('cost5d.col.unit')), h('th', { class: 'number' }, t('cost5d.col.price')), h('th', { class: 'number' }, `${t('cost5d.col.cost')} (${plan.shownIn})`))),
        h(
          'tbody',
          null,
          [...groups].flatMap(([group, lines]) => {
            // Lines without a cost count as 0 here; a group in which no line has one shows a dash
            // instead.
            const sum = lines.reduce((total, { cents }) => total + (cents ?? 0), 0);
            const shown = lines.slice(0, Math.max(0, left));
            // May fall below zero, and the note then tells how many lines aren't drawn. Groups of
            // 700 and 500 leave 300, then -200: the second shows 300 lines and 200 are left out.
            left -= lines.length;
            return [
              h('tr', { class: 'group' }, h('th', { scope: 'rowgroup', colSpan: 4 }, groupName(view, now, by, group)), h('th', { class: 'number' }, lines.every(({ cents }) => cents === null) ? '–' : money(sum))),
              ...shown.map((line) => rowOf(bill, line, now)),
            ];
          }),
        ),
        h(
          'tfoot',
          null,
          result.timeTotal > 0 && h('tr', null, h('td', { colSpan: 4 }, t('cost5d.time')), h('td', { class: 'number' }, money(result.timeTotal))),
          h('tr', null, h('td', { colSpan: 4 }, t('cost5d.total')), h('td', { class: 'number', 'data-cost-total': '' }, money(result.grand))),
        ),
      );
      const open = bill.filter(({ cents }) => cents === null).length;
      // The middle entry gives one hint at most: an empty bill comes first, then a plan without
      // any prices, then the number of lines still open.
      note.textContent = [
        !plan.rows.length && plan.fixed.length ? t('cost5d.fixed', { n: plan.fixed.length }) : '',
        !bill.length ? t('cost5d.empty') : !plan.rows.length && !plan.fixed.length ? t('cost5d.start') : open ? t('cost5d.unpriced', { n: open }) : '',
        left < 0 ? t('cost5d.more', { n: -left }) : '',
      ].filter(Boolean).join(' ');
      element.scrollTop = top;
      // Labels can hold the names of lines, where a quote mark would break the selector without
      // CSS.escape. preventScroll keeps the position just set.
      if (within) element.querySelector<HTMLElement>(`[aria-label="${CSS.escape(within)}"]`)?.focus({ preventScroll: true });
    },
  };
}

/**
 * Groups by kind whatever the table shows, and leaves unknown quantities, prices and costs null,
 * not 0.
 */
export function billSheet(view: CostView, now: CostNow): Sheet {
  const { t } = view.app;
  const bill = billOf(now.result, now.plan.rows, 'kind');
  const rows = bill.map((line) => [groupName(view, now, 'kind', line.group), line.label, line.row?.chapter ?? '', line.unit ? Math.round(line.qty * 1e4) / 1e4 : null, unitMark(t, line.unit), line.row ? line.row.mat + line.row.lab : null, line.cents === null ? null : line.cents / 100]);
  const total = [t('cost5d.total'), '', '', null, '', null, now.result.grand / 100];
  // Costs by time reuse the bill's columns, with the duration as quantity and the rate as price.
  const time = now.result.time.map(({ name, duration, per, rate, cents }) => [t('cost5d.time'), name, '', duration, t(`cost5d.per.${per}`), rate, cents / 100]);
  // Row 0 holds the headings, so with 3 lines and 2 time costs the total is row 6, the one set
  // strong.
  return {
    name: t('cost5d.view.bill'),
    rows: [[t('cost5d.col.kind'), t('cost5d.col.name'), t('cost5d.col.chapter'), t('cost5d.col.qty'), t('cost5d.col.unit'), t('cost5d.col.price'), `${t('cost5d.col.cost')} (${now.plan.shownIn})`], ...rows, ...time, total],
    columns: [{ width: 18 }, { width: 40 }, { width: 24 }, { width: 12, numbers: 2 }, { width: 10 }, { width: 12, numbers: 'money' }, { width: 16, numbers: 'money' }],
    headings: 1, frozen: 1, strong: new Set([rows.length + time.length + 1]),
  };
}
