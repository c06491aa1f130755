/// Saved versions of the plan, and what costs more or less than in one of them.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { CostNow, CostPart, CostView } from './cost-ui';
import { compareVersions, makeVersion, type Version, VERSION_LIMIT } from './versions';

const [removeIcon] = iconNames('x');
/**
 * Stands for the unsaved plan of now. Saved ids are "v" and digits, so the two can't clash.
 */
const PRESENT = 'present';

/**
 * Builds the versions part of the cost view. Versions are kept in the plan and written through
 * view.save; this closure holds just the two chosen ids, and draw rebuilds everything else from
 * the plan it is given.
 */
export function createVersions(view: CostView): CostPart {
  const { app, money } = view;
  const { t } = app;
  const element = h('div', { class: 'cost-sheet cost-months' });
  // The two sides of the comparison. They stand outside draw so that a choice outlives the
  // selects, which are replaced at each drawing.
  let [before, after] = ['', PRESENT];

  // Makes a version of the current result so that it can be compared like a saved one. No ids are
  // passed as taken, because the id that makeVersion picks is replaced at once.
  const present = ({ result, plan }: CostNow): Version => ({ ...makeVersion(result, { name: t('cost5d.cmp.present'), currency: plan.shownIn, taken: [] }), id: PRESENT });
  const save = (name: string) => {
    const now = view.now();
    if (!now) return;
    const { versions } = now.plan;
    if (!name.trim()) return app.status(t('cost5d.err.version.name'), true);
    // Checked before the version is made, as versionsJson refuses a longer list.
    if (versions.length >= VERSION_LIMIT) return app.status(t('cost5d.err.versions.limit', { n: VERSION_LIMIT }), true);
    const made = makeVersion(now.result, { name: name.trim(), currency: now.plan.shownIn, taken: versions });
    // Chosen before the save, so that a drawing that follows compares from the new version. If the
    // save fails, the next drawing doesn't find this id and falls back to the last saved version.
    before = made.id;
    void view.save({ versions: [...versions, made] }, 'cost5d.undo.version').then((done) => done && app.status(t('cost5d.ver.saved', { name: made.name }), false, true));
  };

  const comparison = (now: CostNow): HTMLElement => {
    const all = [...now.plan.versions, present(now)];
    const [one, other] = [before, after].map((id) => all.find((each) => each.id === id));
    // An id that is no longer there, or the same version on both sides, leaves nothing to compare,
    // so a hint is shown instead of a table of zeros.
    if (!one || !other || one === other) return h('p', { class: 'muted' }, t('cost5d.cmp.pick'));
    const found = compareVersions(one, other);
    // The result has a "from" just when the currencies differ; it then holds the two currencies
    // and no rows.
    if ('from' in found) return h('p', { class: 'muted' }, t('cost5d.ver.refused', { name: one.name, from: found.from, to: found.to }));
    // The row without a month has an empty string, which falls through to the text for unscheduled
    // costs.
    const label = (month: string) => (month === 'total' ? t('cost5d.total') : month || t('cost5d.unscheduled'));
    // A plus marks what became dearer; other amounts are left as money writes them.
    const signed = (cents: number) => (cents > 0 ? `+${money(cents)}` : money(cents));
    return h(
      'table',
      { class: 'table' },
      h('thead', null, h('tr', null, h('th', null, t('cost5d.col.month')), [one.name, other.name, t('cost5d.col.diff')].map((name) => h('th', { class: 'number' }, name)))),
      h('tbody', null, found.rows.map(({ month, before: was, cents, diff }) => h('tr', { class: month === 'total' ? 'subtotal' : '' }, h('td', null, label(month)), [money(was), money(cents), signed(diff)].map((text) => h('td', { class: 'number' }, text))))),
    );
  };

  return {
    element,
    draw(now) {
      const { versions } = now.plan;
      // The chosen version may have been removed since. The last in the list takes its place, or
      // nothing when the list is empty.
      if (!versions.some(({ id }) => id === before)) before = versions.at(-1)?.id ?? '';
      const name = h('input', { class: 'input', placeholder: t('cost5d.ver.name'), 'aria-label': t('cost5d.ver.name'), maxLength: 200 });
      const form = h('form', { class: 'line' }, name, h('button', { type: 'submit', class: 'button small' }, t('cost5d.ver.save')));
      form.onsubmit = (event) => {
        // Without this the browser would submit the form and load the page again.
        event.preventDefault();
        save(name.value);
      };
      const pick = (chosen: string, label: string, set: (id: string) => void) => {
        const select = h('select', { class: 'select small', 'aria-label': t(label) }, [...versions, present(now)].map((each) => h('option', { value: each.id, selected: each.id === chosen }, each.name)));
        select.onchange = () => {
          // The id has to be stored first, since the drawing that follows builds the selects and
          // the table from it.
          set(select.value);
          view.draw();
        };
        return select;
      };
      element.replaceChildren(
        h('div', { class: 'grow' }, versions.length > 0 && h('div', { class: 'line cost-compare' }, pick(before, 'cost5d.cmp.from', (id) => (before = id)), '→', pick(after, 'cost5d.cmp.to', (id) => (after = id))), versions.length ? comparison(now) : h('p', { class: 'muted cost-note' }, t('cost5d.ver.what'))),
        h(
          'div',
          { class: 'cost-side' },
          h('h3', null, t('cost5d.view.versions')),
          h('ul', null, versions.map((version) =>
            h('li', { class: 'item' }, h('span', { class: 'grow' }, version.name, h('small', { class: 'muted' }, ` ${version.date}`)), h('span', null, money(version.grand)),
              h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('cost5d.ver.remove', { name: version.name }), 'data-tip': t('cost5d.ver.remove', { name: version.name }), onclick: () => void view.save({ versions: versions.filter(({ id }) => id !== version.id) }, 'cost5d.undo.version') }, icon(removeIcon, 'small'))),
          )),
          form,
        ),
      );
    },
  };
}
