/// Saving a copy in a later IFC version. The open model stays in its own; what the other version can't hold is
/// told before anything is written.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from '../core/state';
import { choicesFor, convertForSave, fileSchemaName, LABEL_KEY, type SaveConversion } from '../ifc/forms/convert';

const KEPT = 'wj-bim:ifc-schema';

export interface SchemaPick {
  element: HTMLSelectElement;
  /// The version picked, or empty for the file's own.
  readonly key: string;
  /// The bytes of a save in the picked version, or its problems.
  convert(saved: Uint8Array): Promise<SaveConversion>;
}

/// The pick of versions that a file of a schema can be written in. The browser keeps the last one.
export function mountSchemaPick(place: HTMLElement, stated: string): SchemaPick {
  const own = fileSchemaName(stated);
  const choices = choicesFor(own);
  const element = h(
    'select',
    { class: 'select', 'aria-label': t('version.pick') },
    choices.map(({ key, family }) => h('option', { value: family === own ? '' : key, selected: family !== own && key === kept() }, t(LABEL_KEY[key]), family === own && ` (${t('version.own')})`)),
  );
  element.addEventListener('change', () => keep(element.value));
  place.append(element);
  return {
    element,
    get key() {
      return element.value;
    },
    convert: (saved) => convertForSave(saved, element.value),
  };
}

function kept(): string {
  try {
    return localStorage.getItem(KEPT) ?? '';
  } catch {
    return '';
  }
}

function keep(key: string): void {
  try {
    localStorage.setItem(KEPT, key);
  } catch {
    // in a private window the pick lasts for this file
  }
}

export async function saveInVersion(app: HalvynContext): Promise<void> {
  const entry = app.cur();
  if (!entry) return;
  const field = h('label', { class: 'field' }, h('span', null, t('version.pick')));
  const pick = mountSchemaPick(field, entry.ifc.api.GetModelSchema(entry.ifc.mid));
  const report = h('div', { class: 'stack', role: 'status' });
  const made: { copy?: SaveConversion } = {}; // in the version picked
  pick.element.addEventListener('change', () => {
    delete made.copy;
    report.replaceChildren();
  });
  const convert = async () => {
    const { ok, problems } = (made.copy = await pick.convert(entry.editor.save()));
    if (!problems.length) return;
    const list = problems.slice(0, 100).map(({ code, vars, text }) => h('li', null, code ? t(code, vars) : text));
    report.replaceChildren(h('div', { class: `notice ${ok ? 'warn' : 'bad'}` }, h('div', null, h('b', null, t(ok ? 'version.loses' : 'version.refused')), h('ul', { class: 'version-problems' }, list))));
  };
  const answer = await openDialog({
    title: t('version.title'),
    content: h('div', { class: 'stack' }, h('p', { class: 'muted' }, t('version.how')), field, report),
    buttons: [{ id: 'cancel', label: t('shell.cancel') }, { id: 'save', label: t('version.save') }],
    async accept(button) {
      if (button !== 'save') return true;
      if (made.copy) return made.copy.ok; // the person has seen what is lost
      await app.guard(convert);
      return made.copy !== undefined && (made.copy as SaveConversion).ok && !(made.copy as SaveConversion).problems.length;
    },
  }).closed;
  const { copy } = made;
  if (answer !== 'save' || !copy) return;
  await app.guard(async () => {
    const label = pick.element.selectedOptions[0].value || fileSchemaName(entry.ifc.api.GetModelSchema(entry.ifc.mid));
    const name = `${entry.name.replace(/\.\w+$/, '')} ${label}.ifc`;
    const saved = await app.host.download(copy.bytes, name, 'application/x-step');
    if (saved) app.status(t('version.done', { name: saved }), false, true);
  });
}
