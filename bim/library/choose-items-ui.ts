/// The dialog in which a person picks what comes out of a file into the library.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { itemPicture } from './item-picture-ui';
import type { HeldItem } from './placed';

const MANY = 12; // from which a person would rather pick than take away

/// Gives what was picked, or nothing.
export async function chooseItems(file: string, items: readonly HeldItem[], notes: readonly string[]): Promise<HeldItem[]> {
  // Boxes, rows and items share one index, on which the search, the button and the result rely.
  // Twelve items start ticked, thirteen start with none ticked.
  const boxes = items.map(() => h('input', { type: 'checkbox', checked: items.length <= MANY }));
  const rows = items.map((held, i) => h('label', { class: 'library-choice' }, boxes[i], itemPicture(held), h('span', null, held.item.name)));
  const words = h('input', {
    class: 'input', type: 'search', placeholder: t('library.search'), 'aria-label': t('library.search'),
    // Rows are hidden, not removed, so a tick survives a search and still counts in the result.
    // Empty words show every row.
    oninput: () => rows.forEach((row, i) => (row.hidden = !items[i].item.name.toLocaleLowerCase().includes(words.value.trim().toLocaleLowerCase()))),
  });
  const all = h('button', {
    type: 'button', class: 'button small',
    onclick() {
      // Acts on the rows the search leaves visible: one unticked box among them ticks them all,
      // otherwise they are all cleared.
      const shown = boxes.filter((_, i) => !rows[i].hidden);
      const on = !shown.every((box) => box.checked);
      for (const box of shown) box.checked = on;
    },
  }, t('library.bring.all'));
  // Up to three notes start unfolded. The summary counts all of them, though at most a hundred are
  // listed.
  const { closed } = openDialog({
    title: t('library.bring.title', { file }),
    content: h('div', { class: 'stack' },
      h('div', { class: 'line' }, words, all),
      h('div', { class: 'library-choices' }, rows),
      notes.length > 0 && h('details', { open: notes.length < 4 }, h('summary', null, t('library.bring.notes', { n: notes.length })), h('ul', null, notes.slice(0, 100).map((note) => h('li', null, note))))),
    buttons: [{ id: 'keep', label: t('library.bring.go') }],
  });
  // Leaving the dialog in another way gives an empty list, just as keeping with nothing ticked
  // does.
  return (await closed) === 'keep' ? items.filter((_, i) => boxes[i].checked) : [];
}
