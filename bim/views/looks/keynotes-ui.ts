/// The words of a keynote legend: typed line by line, or taken from the office's keynote file.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { legendFromText, legendText, parseKeynoteFile, withNotes, type LegendEntry } from '../records/legend';

/**
 * Checked against the size before the text is read, so a huge file is turned away without loading
 * it.
 */
const MOST_BYTES = 5_000_000;

/// The legend as the person leaves it, or null.
export async function editKeynotes(legend: readonly LegendEntry[]): Promise<LegendEntry[] | null> {
  // The text in this box is the whole state of the dialog; the legend passed in is not changed
  // here.
  const area = h('textarea', { class: 'input', rows: 14, value: legendText(legend), spellcheck: true, 'aria-label': t('keynotes.lines'), autofocus: true });
  const said = h('p', { class: 'muted small', role: 'status' });
  const picker = h('input', { type: 'file', accept: '.txt,.csv,.tsv,text/plain,text/csv', hidden: true });
  picker.onchange = async () => {
    const [file] = picker.files ?? [];
    // Emptied so that choosing the same file again counts as a change. The file has to be taken
    // out first, as this clears the list.
    picker.value = '';
    if (!file) return;
    if (file.size > MOST_BYTES) return void (said.textContent = t('keynotes.large'));
    const { notes, rows, bad } = parseKeynoteFile(await file.text());
    // The notes are joined with what the box holds now, so lines typed before the file was picked
    // take part too. Nothing is handed back until the person confirms.
    area.value = legendText(withNotes(legendFromText(area.value, legend), notes));
    said.textContent = t('keynotes.read', { n: rows }) + (bad ? ` ${t('keynotes.bad', { n: bad })}` : '');
  };
  const { closed } = openDialog({
    title: t('keynotes.title'),
    content: h('div', { class: 'stack' }, h('p', null, t('keynotes.lede')), area, h('div', null, h('button', { type: 'button', class: 'button', onclick: () => picker.click() }, t('keynotes.file')), picker), said),
    buttons: [{ id: '', label: t('shell.cancel') }, { id: 'ok', label: t('keynotes.ok') }],
  });
  // Leaving in any other way than by the ok button gives null, even after a file was read in.
  return (await closed) === 'ok' ? legendFromText(area.value, legend) : null;
}
