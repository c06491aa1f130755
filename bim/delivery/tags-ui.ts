/// Defining the project's tags.

import { openDialog } from '../../shell/dialogs/dialog';
import { rowList } from '../../shell/dialogs/row-list';
import { h } from '../../shell/look/h';
import { commit } from '../core/commit';
import type { HalvynContext } from '../core/state';
import { writerOf } from '../core/writer-of';
import { readTags, saveTags, type Tag, TAG_KINDS } from './tags';

/**
 * The allowed values are one text here, parted by commas. `was` is the name the tag had when the
 * window opened and is empty for a new one; renames are recognised by it.
 */
type Row = Omit<Tag, 'values'> & { values: string; was: string };

export async function openTags(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return;
  const before = readTags(writerOf(entry)).map(({ values, ...tag }): Row => ({ ...tag, values: values.join(', '), was: tag.name }));
  const list = rowList<Row>(t('tags.title'), before.length ? before : [], ({ name = '', kind = 'text', values = '', was = '' }) => {
    const title = h('input', { class: 'input', value: name, placeholder: t('tags.name'), 'aria-label': t('tags.name'), maxLength: 80 });
    const choice = h('select', { class: 'select', 'aria-label': t('tags.kind') }, TAG_KINDS.map((each) => h('option', { value: each, selected: each === kind }, t(`tags.kind.${each}`))));
    const allowed = h('input', { class: 'input', value: values, placeholder: t('tags.values'), 'aria-label': t('tags.values') });
    // A row whose name is blank reads as null and not as a tag.
    return { cells: [title, choice, allowed], read: () => (title.value.trim() ? { name: title.value.trim(), kind: choice.value as Tag['kind'], values: allowed.value, was } : null) };
  });
  const error = h('p', { class: 'bad', role: 'alert' });
  await openDialog({
    title: t('tags.define'),
    content: h('div', { class: 'stack' }, h('p', null, t('tags.how')), list.element, error),
    buttons: [{ id: 'save', label: t('sched.save') }],
    // Saves while the dialog is still there, so that a refusal can be shown beside what was typed;
    // the result says whether the save went through.
    async accept() {
      const rows = list.read();
      // A row that was 'Zone' and is now 'Area' gives { Zone: 'Area' }. New tags have no earlier
      // name and are left out.
      const renames = Object.fromEntries(rows.flatMap(({ was, name }) => (was && was !== name ? [[was, name]] : [])));
      try {
        // `saveTags` checks the definitions at once and can throw before `commit` begins, so its
        // call has to be inside the try. Values are split at commas and empty pieces dropped: "A,
        // B,, C" gives three.
        const { problem } = await commit(app, saveTags(rows.map(({ name, kind, values }) => ({ name, kind, values: values.split(',').map((each) => each.trim()).filter(Boolean) })), renames), { label: t('tags.undo.define'), verb: 'model.verb.changed' });
        error.textContent = problem;
        return !problem;
      } catch (refusal) {
        // A refusal carries the key of its message. An error without one is something else and is
        // passed on.
        const { key, fill } = refusal as { key?: string; fill?: Record<string, unknown> };
        if (!key) throw refusal;
        error.textContent = t(key, fill);
        return false;
      }
    },
  }).closed;
}
