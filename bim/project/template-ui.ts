/// A new project from the open one: a file with the same storeys, types and settings, and identities of its own.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from '../core/state';
import { IfcModel } from '../model/ifc-model';
import { newFromTemplate } from '../model/project/template';

export async function saveNewProject(app: HalvynContext): Promise<void> {
  const entry = app.cur();
  if (!entry) return;
  const name = h('input', { class: 'input', maxLength: 200, autocomplete: 'off' });
  const answer = await openDialog({
    title: t('tmpl.title'),
    size: 'small',
    content: h('div', { class: 'stack' }, h('p', { class: 'muted' }, t('tmpl.how')), h('label', { class: 'field' }, h('span', null, t('tmpl.name')), name)),
    buttons: [{ id: 'cancel', label: t('shell.cancel') }, { id: 'save', label: t('tmpl.save') }],
    // Cancel closes at once. Saving with a blank name moves the focus to the field and gives
    // false, which keeps the dialog open.
    accept: (button) => button !== 'save' || !!name.value.trim() || (name.focus(), false),
  }).closed;
  if (answer !== 'save') return;
  await app.guard(async () => {
    // The new file is made from the bytes that the editor saves, with the name as typed.
    const { bytes } = await newFromTemplate(entry.editor.save(), { engine: entry.editor.W, IfcModel, name: name.value });
    // Characters that Windows forbids in file names become a space, a run of them just one: A/B
    // gives "A B.ifc". The project's own name keeps them.
    const file = `${name.value.trim().replace(/[\\/:*?"<>|]+/g, ' ')}.ifc`;
    const result = await app.host.saveAs(bytes, file, [{ description: 'IFC', extensions: ['.ifc'] }], undefined, true);
    // Thrown so that it reaches `app.guard`. A result with neither error nor ok ends without a
    // message.
    if (result.error) throw result.error;
    if (result.ok) app.status(t('tmpl.done', { file: result.name ?? file }), false, true);
  });
}
