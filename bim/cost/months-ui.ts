/// When the money is needed: months from the construction schedule, what runs with time, and the value at a day.

import type { Sheet } from '../../formats/xlsx/write';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { formatLocale } from '../../shell/texts/i18n';
import { dayText, parseDay, today } from '../planning/days';
import { groupsOf } from '../planning/matching';
import { openSchedule, startSchedule } from '../planning/open-ui';
import { typedPrice } from './bill-ui';
import { monthTable, type Period, PERIODS, PROFILES, type Profile, valueAt } from './calc';
import type { CostNow, CostPart, CostView } from './cost-ui';
import { idOf } from './prices';
import { cleanTimeLine, TIME_UNITS, type TimeLine } from './time-lines';

/**
 * Draws the view of costs over time and turns the same result into a spreadsheet. Each draw
 * rebuilds the whole content from the current plan and result: the table of periods, the figures
 * at a chosen day, and the list and form of costs that run with time. The chosen day and the
 * period length live in the closure, so they outlast a redraw but are not saved with the plan.
 * Changes to time lines and to the profile go through the view's save instead.
 */
const [removeIcon, calendarIcon] = iconNames('x', 'calendar-dollar');

/**
 * Caps the table on the screen, which short periods over a long schedule could make very long. The
 * spreadsheet is not cut.
 */
const MOST = 1000; // lines

export function createMonths(view: CostView): CostPart {
  const { app, money } = view;
  const { t } = app;
  let at = today();
  let by: Period = 'month';
  const element = h('div', { class: 'cost-sheet cost-months' });
  // Months come as "2025-03" and get a first day added; other periods already name a day. Parsing
  // and formatting both use UTC, or a viewer west of Greenwich would see 1 March as February.
  const period = (label: string) => new Date(by === 'month' ? `${label}-01T00:00:00Z` : `${label}T00:00:00Z`).toLocaleDateString(formatLocale(), { month: 'short', year: 'numeric', timeZone: 'UTC', ...(by !== 'month' && { day: 'numeric' }) });

  // Stands in for the whole view while there are no tasks to spread costs over. A schedule can be
  // started here only if the model has storeys; opening one has no such condition.
  const empty = (now: CostNow) =>
    h(
      'div',
      { class: 'empty' },
      icon(calendarIcon),
      h('p', null, t('cost5d.err.notasks')),
      h(
        'div',
        { class: 'line' },
        h('button', { type: 'button', class: 'button', onclick: () => void app.guard(() => openSchedule(app)) }, t('fd.open')),
        h('button', { type: 'button', class: 'button', disabled: !now.entry.model.storeys.length, onclick: () => startSchedule(app) }, t('fd.start')),
      ),
    );

  const save = (time: TimeLine[], label: string) => view.save({ time }, label);
  // Builds a form for one new line. Its choice of scope comes from the tasks of this draw, so it
  // is made anew each time.
  const timeForm = ({ plan, tasks }: CostNow) => {
    const name = h('input', { class: 'input', placeholder: t('cost5d.time.name'), 'aria-label': t('cost5d.time.name'), maxLength: 200 });
    const rate = h('input', { class: 'input number', inputMode: 'decimal', placeholder: t('cost5d.time.rate'), 'aria-label': t('cost5d.time.rate') });
    const per = h('select', { class: 'select', 'aria-label': t('cost5d.time.per') }, TIME_UNITS.map((unit) => h('option', { value: unit }, t(`cost5d.per.${unit}`))));
    per.value = 'month';
    const groups = groupsOf(tasks);
    // A name shared by several tasks is offered once, and the list stops at 500 names.
    const names = [...new Set(tasks.map((task) => task.name))].slice(0, 500);
    const over = h(
      'select',
      { class: 'select', 'aria-label': t('cost5d.time.over') },
      h('option', { value: '' }, t('cost5d.time.all')),
      groups.map((group) => h('option', { value: group.key }, group.kind === 'package' ? `${group.stage ? `${group.stage} › ` : ''}${group.name}` : group.name)),
      h('optgroup', { label: t('cost5d.time.tasks') }, names.map((each) => h('option', { value: `t:${each}` }, each))),
    );
    const form = h('form', { class: 'cost-time-form' }, name, rate, per, over, h('button', { type: 'submit', class: 'button small' }, t('cost5d.time.add')));
    form.onsubmit = (event) => {
      event.preventDefault();
      const group = groups.find(({ key }) => key === over.value);
      // The prefix "t:" marks a task name and is cut off again. A group gives its stage, and a
      // package its own name as well. The entry for everything matches neither and leaves the
      // scope empty.
      const scope = over.value.startsWith('t:') ? { tasks: [over.value.slice(2)] } : group ? { stage: group.stage, ...(group.kind === 'package' && { package: group.name }) } : {};
      // The ids already in use are handed over because removal goes by id: two lines sharing one
      // would disappear together.
      const id = idOf(name.value, new Set(plan.time.map((line) => line.id)));
      const { row, errors } = cleanTimeLine({ id, name: name.value, rate: typedPrice(rate.value), per: per.value, ...scope });
      // Nothing is saved for a rejected line, and only its first error is told.
      if (!row) return app.status(t(`cost5d.err.time.${errors[0]}`), true);
      // A new array goes to save; the plan's own list is left as it is.
      void save([...plan.time, row], 'cost5d.undo.time');
    };
    return form;
  };

  return {
    element,
    draw(now) {
      const { tasks, plan, result } = now;
      if (!tasks.length) return element.replaceChildren(empty(now));
      const { time, tasks: costs, unscheduled, grand } = result;
      // Time lines without days have no place on the calendar. They stay out of the periods and
      // the value at a day, but the list at the side still shows them.
      const dated = time.filter(({ days }) => days.length);
      // The result already holds the table by month. Another period is calculated here from the
      // same tasks, time lines and profile.
      const months = (by === 'month' ? result.months : monthTable(costs, dated, plan.profile, by)).slice(0, MOST);
      const each = h('select', { class: 'select small', 'aria-label': t('cost5d.period') }, [...PERIODS].reverse().map((one) => h('option', { value: one, selected: one === by }, t(`cost5d.period.${one}`))));
      // Setting the variable before drawing matters, since the new table and the selected option
      // are both made from it.
      each.onchange = () => {
        by = each.value as Period;
        view.draw();
      };
      // The longest bar belongs to the dearest period shown: 5000 cents beside a highest 20000
      // gives a share of 0.25. The floor of 1 avoids dividing by zero when no period costs
      // anything.
      const most = Math.max(1, ...months.map(({ cents }) => cents));
      const profile = h('select', { class: 'select small', 'aria-label': t('cost5d.profile'), 'data-tip': t('cost5d.profile') }, PROFILES.map((each) => h('option', { value: each, selected: each === plan.profile }, t(`cost5d.profile.${each}`))));
      profile.onchange = () => void view.save({ profile: profile.value as Profile }, 'cost5d.undo.profile');
      const date = h('input', { class: 'input small', type: 'date', value: dayText(at), 'aria-label': t('cost5d.at') });
      // Costs without a schedule are not passed in, so the four figures at the side leave them
      // out, although the grand total has them.
      const value = valueAt([...costs, ...dated], at, plan.profile);
      date.onchange = () => {
        // A date that cannot be read keeps the day chosen before, and the redraw puts that day
        // back into the field.
        at = parseDay(date.value) ?? at;
        view.draw();
      };
      element.replaceChildren(
        h('div', { class: 'grow' }, h(
          'table',
          { class: 'table' },
          h('thead', null, h('tr', null, h('th', null, each), h('th', { class: 'number' }, t('cost5d.col.model')), h('th', { class: 'number' }, t('cost5d.col.time')), h('th', { class: 'number' }, `${t('cost5d.col.cost')} (${plan.shownIn})`), h('th', { class: 'cost-bars' }, profile), h('th', { class: 'number' }, t('cost5d.col.sum')))),
          h(
            'tbody',
            null,
            months.map((row) =>
              h('tr', null, h('td', null, period(row.month)), h('td', { class: 'number' }, money(row.model)), h('td', { class: 'number' }, money(row.time)), h('td', { class: 'number' }, money(row.cents)), h('td', { class: 'cost-bars' }, h('i', { style: `--share: ${row.cents / most}` })), h('td', { class: 'number' }, money(row.sum))),
            ),
            unscheduled > 0 && h('tr', null, h('td', null, t('cost5d.unscheduled')), h('td', { class: 'number' }, money(unscheduled)), h('td'), h('td', { class: 'number' }, money(unscheduled)), h('td', { class: 'cost-bars' }), h('td', { class: 'number' }, money(grand))),
          ),
          h('tfoot', null, h('tr', null, h('td', { colSpan: 3 }, t('cost5d.total')), h('td', { class: 'number' }, money(grand)), h('td', { colSpan: 2 }))),
        )),
        h('div', { class: 'cost-side' },
          h('h3', null, t('cost5d.at'), date),
          h('dl', null, (['planned', 'built', 'running', 'remaining'] as const).flatMap((each) => [h('dt', null, t(`cost5d.at.${each}`)), h('dd', null, money(value[each]))])),
          h('h3', null, t('cost5d.time')),
          time.length
            ? h('ul', null, time.map((line) => h('li', { class: 'item' }, h('span', { class: 'grow', 'data-tip': line.problem && t(`cost5d.time.${line.problem}`, { names: line.missing.join(', ') }) }, `${line.name} · ${money(line.rate * 100)} / ${t(`cost5d.per.${line.per}`)}`, line.problem && h('sup', null, '*')), h('span', null, money(line.cents)),
                h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('cost5d.time.remove', { name: line.name }), 'data-tip': t('cost5d.time.remove', { name: line.name }), onclick: () => void save(plan.time.filter(({ id }) => id !== line.id), 'cost5d.undo.time') }, icon(removeIcon, 'small')))))
            : h('p', { class: 'muted' }, t('cost5d.time.what')),
          timeForm(now),
        ),
      );
    },
  };
}

/**
 * Goes by month whatever period the screen shows. Cents become whole currency units, 123456 giving
 * 1234.56, and the last row adds the unscheduled costs so that the running sum ends at the grand
 * total.
 */
export function monthsSheet({ app: { t } }: CostView, { result: { months, unscheduled, grand }, plan }: CostNow): Sheet {
  const head = [t('cost5d.col.month'), t('cost5d.col.model'), t('cost5d.col.time'), `${t('cost5d.col.cost')} (${plan.shownIn})`, t('cost5d.col.sum')];
  const rows = months.map((row) => [row.month, row.model / 100, row.time / 100, row.cents / 100, row.sum / 100]);
  return { name: t('cost5d.view.months'), rows: [head, ...rows, [t('cost5d.unscheduled'), unscheduled / 100, 0, unscheduled / 100, grand / 100]], columns: head.map(() => ({ width: 18, numbers: 'money' })), headings: 1, frozen: 1 };
}
