/// Asks for the length unit of a file that doesn't state one. Closing the question gives nothing, and the
/// file then stays closed.

import { h } from '../look/h';
import { t } from '../texts/i18n';
import { unit, unitName } from '../units/table';
import { openDialog } from './dialog';

export interface UnitQuestion {
  file: string;
  format: string; // "IFC"
  /**
   * Null and an empty text both count as nothing stated, and the question then says that the file
   * names no unit.
   */
  stated?: string | null; // what the file says, when it may be wrong
  choices: string[];
  /**
   * The unit that is ticked at first; when it is left out, the first of `choices` is.
   */
  suggest?: string;
}

export async function resolveUnit(question: UnitQuestion): Promise<{ unit: string; text: string } | null> {
  const { file, format, stated, choices, suggest = choices[0] } = question;
  // The inputs are kept in a list because the answer is read from them after the dialog has
  // closed. Their shared name lets only one be ticked at a time.
  const boxes = choices.map((id) => h('input', { type: 'radio', name: 'import-unit', value: id, checked: id === suggest, autofocus: id === suggest }));
  const told = stated ? t('importunits.stated', { file, unit: unitName(stated) }) : t('importunits.none', { file, format });
  const list = h(
    'div',
    { class: 'choices', role: 'radiogroup', 'aria-label': t('importunits.title') },
    choices.map((id, at) =>
      h('label', { class: 'item' }, boxes[at], h('span', null, unitName(id)), h('em', null, t('importunits.means', { unit: unit(id)?.mark ?? id }))),
    ),
  );
  const dialog = openDialog({
    title: t('importunits.title'),
    content: [h('p', { class: 'muted' }, told), list],
    size: 'small',
    buttons: [
      { id: 'cancel', label: t('shell.cancel') },
      { id: 'open', label: t('importunits.go') },
    ],
  });
  if ((await dialog.closed) !== 'open') return null;
  // No box is ticked when `suggest` is not among the choices and the person picks none; the
  // suggestion is then the answer.
  const chosen = boxes.find((box) => box.checked)?.value ?? suggest;
  return { unit: chosen, text: t('importunits.said', { unit: unitName(chosen) }) };
}

declare global {
  // It has to be `var`: a global `let` or `const` is no property of `globalThis`.
  var wjImportUnits: { resolve: typeof resolveUnit; unitName: typeof unitName } | undefined;
}
globalThis.wjImportUnits = { resolve: resolveUnit, unitName };
