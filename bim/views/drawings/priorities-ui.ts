/// The cut priorities: where elements overlap in a section, the one with the higher number keeps its shape. They are set
/// for each category, for a type, and for single elements; an empty field takes what stands above it. Every change is
/// written at once.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import type { Operation } from '../../write/operation';
import type { Run } from '../browser/folders-ui';
import type { ProjectViews } from '../project-views';
import { CATEGORY_PRIORITY, categoryOfClass, CUT_CATEGORIES, cutPriority, PRIORITY_MAX, type CutCategory } from './cut-priority';
import { readCategoryPriorities, readCutPriorities, readOwnPriority, setCategoryPriority, setPriorities } from './priority-records';

/**
 * Tested from the start but not to the end of the class name, so a longer name such as
 * IfcWallStandardCase passes as well.
 */
const TAKES_ONE = /^Ifc(Wall|Slab|Column|Beam|Member|Covering|Roof|Footing|Plate)/;
/**
 * Each capital becomes a dash and its small letter, so a category spelled `fooBar` would look up
 * `cutpri.cat.foo-bar`.
 */
const wordsFor = (category: CutCategory) => `cutpri.cat.${category.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`;

/**
 * One row of the dialog. `inherited` is only the placeholder, while `set` builds the operation
 * that `row` hands to `run`.
 */
interface Setting {
  label: string;
  value: number | null; // null for none of its own
  inherited: string;
  set(value: number | null): Operation<object>;
}

/// `view` is the key of the view that shows, and `setUse` turns the priorities on or off in it.
export function openPriorities(app: HalvynContext, views: ProjectViews, run: Run, view: string | null, setUse: (on: boolean) => string | null): void {
  const { t, ST } = app;

  /// What is selected and its types, as far as they can have a priority.
  const picked = (): Setting[] => {
    const entry = app.cur();
    const w = views.writer();
    if (!entry || !w) return [];
    const { classOf, keyBase } = entry.model;
    // The selection holds keys, which are the model's ids shifted by `keyBase`; the writer and
    // `classOf` need the bare ids.
    const ids = [...ST.viewer.selection].map((key) => key - keyBase).filter((id) => TAKES_ONE.test(classOf.get(id) ?? ''));
    if (!ids.length) return [];
    const { own, typeOf, types, cats } = readCutPriorities(w, keyBase);
    // The one value that all share, or undefined when they differ. Shared nulls come back as null,
    // so `?? null` below shows "none" and "differing" alike as an empty field.
    const same = <T>(values: T[]): T | undefined => (new Set(values).size === 1 ? values[0] : undefined);
    const mixed = t('cutpri.mixed');
    const categories = ids.map((id) => categoryOfClass(classOf.get(id)));
    // Elements without a GlobalId drop out here, as `setPriorities` finds its targets by that id
    // alone.
    const guids = (list: number[]) => list.flatMap((id) => w.guidOf(id) ?? []);
    const typeIds = [...new Set(ids.flatMap((id) => w.typeOf(id) ?? []))];
    // What the types would fall back to: no type table is passed, so only the categories count.
    const ofCategory = same(categories.map((category) => cutPriority({ category }, null, cats)));
    // What the elements would take without a priority of their own, which is why `own` is left
    // out.
    const ofType = same(ids.map((id, i) => cutPriority({ category: categories[i], typeKey: typeOf.get(keyBase + id) }, types, cats)));
    const settings: Setting[] = [
      {
        label: ids.length === 1 ? app.nameOf(keyBase + ids[0]) : t('cutpri.elements', { n: ids.length }),
        value: same(ids.map((id) => own.get(keyBase + id) ?? null)) ?? null,
        inherited: new Set(ids.map((id) => own.get(keyBase + id))).size > 1 ? mixed : String(ofType ?? mixed),
        // The ids are those of the last `fill`, so a selection changed since then does not
        // redirect the edit.
        set: (value) => setPriorities(guids(ids), value),
      },
    ];
    // With one element at 5 and another with none, the set above has two members, so the field is
    // empty and its placeholder says mixed. The types follow the same rule.
    if (typeIds.length) {
      const values = typeIds.map((id) => readOwnPriority(w, id));
      const [name] = typeIds.map((id) => w.read.str(w.read.a(id, 'Name')));
      settings.push({
        label: typeIds.length === 1 && name ? t('cutpri.type', { name }) : t('cutpri.types', { n: typeIds.length }),
        value: same(values) ?? null,
        inherited: new Set(values).size > 1 ? mixed : String(ofCategory ?? mixed),
        set: (value) => setPriorities(guids(typeIds), value),
      });
    }
    return settings;
  };
  const categories = (): Setting[] => {
    const w = views.writer();
    const own = w ? readCategoryPriorities(w) : {};
    return CUT_CATEGORIES.map((category) => ({
      label: t(wordsFor(category)),
      value: own[category] ?? null,
      inherited: String(CATEGORY_PRIORITY[category]),
      // Null is stored as -1, which `readCategoryPriorities` leaves out, so the built-in number
      // shows again.
      set: (value) => setCategoryPriority(category, value),
    }));
  };

  const error = h('p', { class: 'bad', role: 'alert' });
  const lists = h('div', { class: 'stack' });
  const row = ({ label, value, inherited, set }: Setting) => {
    const input = h('input', { class: 'input', inputMode: 'numeric', autocomplete: 'off', value: value === null ? '' : String(value), placeholder: inherited });
    input.onchange = () => {
      // A decimal comma is accepted: "12,5" is read as 12.5. A blank field gives null, which
      // clears the value.
      const typed = input.value.trim().replace(',', '.');
      const next = typed ? Number(typed) : null;
      // Negated as a whole so that NaN, from text that is no number, counts as wrong too.
      const wrong = next !== null && !(next >= 0 && next <= PRIORITY_MAX);
      error.textContent = wrong ? t('model.err.priority') : (run(set(next), t('cutpri.title'), 'model.verb.changed') ?? '');
      // Rebuilt only on success, since one change can alter what other rows inherit. After an
      // error the typed text stays for correction.
      if (!error.textContent) fill();
    };
    return h('label', { class: 'field row' }, h('span', null, label), input);
  };
  const group = (title: string, settings: Setting[], empty?: string) =>
    h('fieldset', { class: 'bare cut-priorities' }, h('legend', null, t(title)), settings.length ? settings.map(row) : h('p', { class: 'muted' }, t(empty!)));
  const fill = () => {
    const fields = () => [...lists.querySelectorAll('input')];
    // Replacing the rows drops the focused input, so its position is kept and the new input there
    // gets the focus. With none focused the index is -1 and nothing happens.
    const focused = fields().indexOf(document.activeElement as HTMLInputElement);
    lists.replaceChildren(group('cutpri.picked', picked(), 'cutpri.nopick'), group('cutpri.cats', categories()));
    fields()[focused]?.focus();
  };
  fill();

  // Only a section gets the checkbox; for another kind of view, or none, it stays null and is left
  // out of the content.
  const inView = view && views.rootOf(view)?.kind === 'section' ? h('input', { type: 'checkbox', checked: views.projectedSettings(view).cutPriority }) : null;
  if (inView) inView.onchange = () => (error.textContent = setUse(inView.checked) ?? '');
  openDialog({
    title: t('cutpri.title'),
    size: 'small',
    content: h('div', { class: 'stack' }, h('p', { class: 'muted' }, t('cutpri.about')), lists, inView && h('label', { class: 'field check' }, inView, h('span', null, t('cutpri.use', { view: views.anyName(view!) }))), error),
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }],
  });
}
