/// Beside a schedule: which columns it shows in what order, how it is grouped and added up, further columns of
/// properties and formulas, and the name under which the project keeps all that.

import { FORMULA_LENGTH, type FormulaProblem } from '../../../base/formula';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { checkFormula, formulaId, type FormulaRecord, MAX_FORMULAS, writtenName } from './formulas';
import { type Layout, TOTALS } from './layout';
import { MAX_PROPS, type Setup } from './setups';
import type { Table } from './table';

/**
 * The part of a setup that the panel edits. Edits are handed out as a whole new draft; the one
 * shown is not altered in place.
 */
export type Draft = Pick<Setup, 'layout' | 'props' | 'formulas'>;

export interface Arranged {
  table: Table; // with all its columns
  draft: Draft;
  /**
   * The controls display this one, but edits are written over the layout of the draft. A grouping
   * that comes from the office thus shows as chosen while the draft still leaves it open.
   */
  layout: Layout; // in force, the office's part included
  setup: Setup | null; // one that the project keeps
  title: string;
}

export interface ArrangeParts {
  properties(): string[]; // of the model's elements
  unit(): string; // in which a new formula's plain numbers count
  change(draft: Draft): void;
  save(name: string): void;
  remove(): void;
  refuse(text: string): void;
}

const [up, down, remove] = iconNames('chevron-up', 'chevron-down', 'x');

export const formulaWords = ({ code, at }: FormulaProblem): string => t(`sched.fx.err.${code}`, { at, n: FORMULA_LENGTH });

export function createArrange(parts: ArrangeParts): { element: HTMLElement; show(now: Arranged | null): void } {
  const element = h('aside', { class: 'schedule-arrange', 'aria-label': t('sched.arrange') });
  let now: Arranged | null = null;
  // Does nothing while no schedule is shown. The merge is shallow, so whoever passes props or
  // formulas must pass the full new list.
  const change = (changes: Partial<Draft>) => now && parts.change({ ...now.draft, ...changes });
  // Merges one level deeper than change, and starts from the draft's own layout so that the
  // office's part is not copied into it by an unrelated edit.
  const relay = (changes: Partial<Layout>) => now && change({ layout: { ...now.draft.layout, ...changes } });
  const tool = (symbol: string, label: string, run: () => void, disabled = false) =>
    h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, disabled, onclick: run }, icon(symbol, 'small'));

  const columns = ({ table, layout }: Arranged) => {
    // Without a choice of columns all are shown in the table's order. Ids that the table does not
    // have are dropped, and the next edit of the columns writes the list without them.
    const shown = (layout.columns ?? table.cols.map(({ id }) => id)).filter((id) => table.cols.some((column) => column.id === id));
    // Shown columns come first, so a place below shown.length is the same place in both lists; the
    // tick and the arrows rely on that. With columns a, b, c, d and the choice c, a the list reads
    // c, a, b, d.
    const order = [...shown, ...table.cols.map(({ id }) => id).filter((id) => !shown.includes(id))];
    // Moving a up in [c, a, b] gives [c, c, b] and then [a, c, b]. The arrows at both ends must
    // stay disabled: with() counts a place of -1 from the end and throws for one past the end.
    const swap = (at: number, way: 1 | -1) => relay({ columns: shown.with(at, shown[at + way]).with(at + way, shown[at]) });
    return order.map((id, at) => {
      const { title } = table.cols.find((column) => column.id === id)!;
      const on = at < shown.length;
      // The last shown column cannot be unticked, so the choice does not become empty here. A
      // column that is ticked joins at the end of the shown ones.
      const box = h('input', { type: 'checkbox', checked: on, disabled: on && shown.length === 1, onchange: () => relay({ columns: on ? shown.filter((each) => each !== id) : [...shown, id] }) });
      return h(
        'li',
        { class: 'item' },
        h('label', { class: 'grow' }, box, h('span', null, title)),
        on && tool(up, t('sched.col.up', { name: title }), () => swap(at, -1), at === 0),
        on && tool(down, t('sched.col.down', { name: title }), () => swap(at, 1), at === shown.length - 1),
      );
    });
  };
  const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), control);
  // Choices are pairs of value and label. An empty value can stand for no choice, as the grouping
  // does, which turns it back into null.
  const select = (value: string, choices: [string, string][], set: (value: string) => void) => {
    const made = h('select', { class: 'select', onchange: () => set(made.value) }, choices.map(([id, label]) => h('option', { value: id, selected: id === value }, label)));
    return made;
  };

  const added = ({ draft, table }: Arranged) => {
    const { props, formulas } = draft;
    const property = h('input', { class: 'input', placeholder: t('sched.prop.placeholder'), 'aria-label': t('sched.prop') });
    // The list merely suggests: a property beyond the first 500 can still be typed in full.
    const offered = h('datalist', { id: 'schedule-properties' }, parts.properties().slice(0, 500).map((name) => h('option', { value: name })));
    // The list property of an input is read-only in the DOM, so the datalist is tied to it by
    // attribute.
    property.setAttribute('list', 'schedule-properties');
    const addProperty = () => {
      const name = property.value.trim();
      // A name that is already there, in whatever case, is passed over before the limit is looked
      // at, so repeating one at the limit brings no refusal.
      if (!name || props.some((each) => each.name.toLowerCase() === name.toLowerCase())) return;
      if (props.length >= MAX_PROPS) return parts.refuse(t('sched.prop.many', { n: MAX_PROPS }));
      change({ props: [...props, { name }] });
    };
    // The void matters: for other keys the expression is false, and a handler that returns false
    // cancels the event, which would keep letters out of the field.
    property.onkeydown = (event) => void (event.key === 'Enter' && addProperty());

    const label = h('input', { class: 'input', placeholder: t('sched.fx.name'), 'aria-label': t('sched.fx.name') });
    const expr = h('input', { class: 'input', placeholder: 'width * height', 'aria-label': t('sched.fx.expr'), spellcheck: false, autocomplete: 'off', maxLength: FORMULA_LENGTH });
    // Adds a formula or changes one: a label already in use, whatever its case, means the formula
    // that has it.
    const addFormula = () => {
      const name = label.value.trim();
      if (!name) {
        parts.refuse(t('sched.fx.noname'));
        return label.focus();
      }
      const old = formulas.find((each) => each.label.toLowerCase() === name.toLowerCase());
      if (!old && formulas.length >= MAX_FORMULAS) return parts.refuse(t('sched.fx.err.many', { n: MAX_FORMULAS }));
      // A changed formula keeps its id, so layouts that name its column still find it. It also
      // keeps its unit, so its plain numbers mean the same even when new formulas count in
      // another.
      const made: FormulaRecord = { id: old?.id ?? formulaId(name, formulas), label: old?.label ?? name, expr: expr.value.trim(), unit: old?.unit ?? parts.unit() };
      // a formula sees what stands before it
      const before = table.cols.findIndex((column) => column.id === `fx-${made.id}`);
      const seen = before < 0 ? table : { ...table, cols: table.cols.slice(0, before) };
      const problem = checkFormula(seen, made);
      if (problem) return parts.refuse(t('sched.fx.errline', { name, why: formulaWords(problem) }));
      // A changed formula stays in its place, because the order decides which columns a formula
      // can read.
      change({ formulas: old ? formulas.map((each) => (each === old ? made : each)) : [...formulas, made] });
    };
    for (const input of [label, expr]) input.onkeydown = (event) => void (event.key === 'Enter' && addFormula());
    // Names appear as they have to be typed, brackets included. Refused columns are left out,
    // since reading one gives no value.
    const names = table.cols.filter(({ bad }) => !bad).map(({ title }) => writtenName(title)).join(', ');
    return [
      h('h3', null, t('sched.prop')),
      ...(props.length ? [h('ul', null, props.map(({ name }) => h('li', { class: 'item' }, h('span', { class: 'grow' }, name), tool(remove, t('sched.prop.remove', { name }), () => change({ props: props.filter((each) => each.name !== name) })))))] : []),
      h('div', { class: 'line' }, property, offered, h('button', { type: 'button', class: 'button small', onclick: addProperty }, t('sched.add'))),
      h('h3', null, t('sched.fx')),
      ...(formulas.length
        ? [
            h(
              'ul',
              null,
              formulas.map((each) => {
                // Puts the formula back into the fields; adding it under the same label then
                // replaces it.
                const again = () => {
                  [label.value, expr.value] = [each.label, each.expr];
                  expr.focus();
                };
                return h('li', { class: 'item' }, h('button', { type: 'button', class: 'grow', onclick: again }, `${each.label} = ${each.expr}`), tool(remove, t('sched.fx.remove', { name: each.label }), () => change({ formulas: formulas.filter((other) => other !== each) })));
              }),
            ),
          ]
        : []),
      h('div', { class: 'formula' }, label, expr, h('button', { type: 'button', class: 'button small', onclick: addFormula }, t('sched.add'))),
      h('p', { class: 'muted' }, t('sched.fx.names', { names, unit: parts.unit() })),
    ];
  };

  // A setup that is already kept can just be removed here; the field for a name appears when there
  // is none.
  const kept = ({ setup, title }: Arranged) => {
    if (setup) return [h('button', { type: 'button', class: 'button small', onclick: parts.remove }, t('sched.remove', { name: setup.name }))];
    const name = h('input', { class: 'input', value: t('sched.own', { name: title }), 'aria-label': t('sched.name'), maxLength: 200 });
    const save = () => name.value.trim() && parts.save(name.value.trim());
    name.onkeydown = (event) => void (event.key === 'Enter' && save());
    return [h('h3', null, t('sched.keep')), h('div', { class: 'line' }, name, h('button', { type: 'button', class: 'button small primary', onclick: save }, t('sched.save')))];
  };

  return {
    element,
    // Builds the whole panel anew each time, so place and focus have to be carried over by hand.
    // Null empties it.
    show(next) {
      now = next;
      if (!next) return element.replaceChildren();
      const { table, layout } = next;
      // Rows can be grouped by text columns alone, formulas that give text among them.
      const groups = table.cols.filter(({ kind }) => kind === 'text').map(({ id, title }): [string, string] => [id, title]);
      // Read before the children are replaced, because taking the focused control out of the page
      // loses the focus.
      const inside = element.contains(document.activeElement) ? (document.activeElement?.getAttribute('aria-label') ?? '') : '';
      const top = element.scrollTop;
      element.replaceChildren(
        h('h3', null, t('sched.columns')),
        h('ul', null, columns(next)),
        field('sched.group', select(layout.groupBy ?? '', [['', t('sched.group.none')], ...groups], (id) => relay({ groupBy: id || null }))),
        field('sched.totals', select(layout.totals ?? 'none', TOTALS.map((each) => [each, t(`sched.totals.${each}`)]), (totals) => relay({ totals: totals as Layout['totals'] }))),
        ...added(next),
        ...kept(next),
      );
      // Set once the new content is in, as an empty element has nothing to scroll.
      element.scrollTop = top;
      // The new control is found by its label, which holds the column's title. An arrow can so be
      // pressed again and again to move the same column on; preventScroll keeps the place just
      // restored.
      if (inside) element.querySelector<HTMLElement>(`[aria-label="${CSS.escape(inside)}"]`)?.focus({ preventScroll: true });
    },
  };
}
