/// A help page of an add-on.

import { openDialog } from '../dialogs/dialog';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import type { HelpDocument } from './api';

export function openHelp({ title, intro, sections = [] }: HelpDocument): void {
  // Only blank lines part paragraphs: "a\n\nb\nc" gives two, "a" and "b\nc", and the single break
  // stays inside the second one's text.
  const paragraphs = (text: string) => text.split(/\n{2,}/).map((each) => h('p', null, each));
  openDialog({
    title,
    content: h('div', { class: 'stack' }, intro && paragraphs(intro), sections.map((each) => h('section', { class: 'stack' }, h('h3', null, each.title), paragraphs(each.text)))),
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }],
  });
}
