/// Small dialogs of the list of views: one text to type, with the refusal shown in the dialog.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';

export interface AskText {
  title: string;
  label: string;
  value?: string;
  longest: number;
  cancel: string;
  yes: string;
  /// The refusal in words, which keeps the dialog open, or nothing.
  take(text: string): string | null | undefined;
}

export function askText({ title, label, value = '', longest, cancel, yes, take }: AskText): void {
  const input = h('input', { class: 'input', value, maxLength: longest, autocomplete: 'off', autofocus: true });
  const error = h('p', { class: 'bad', role: 'alert' });
  openDialog({
    title,
    size: 'small',
    content: h('div', { class: 'stack' }, h('label', { class: 'field' }, h('span', null, label), input), error),
    buttons: [{ id: '', label: cancel }, { id: 'yes', label: yes }],
    accept(button) {
      const refusal = button ? take(input.value.trim()) : null;
      error.textContent = refusal ?? '';
      return !refusal;
    },
  });
}

/// Asks for words that can have several lines. Empty when the person thought better of it; Ctrl+Enter takes them.
export async function askLines({ title, lede, label, value = '', longest, cancel, yes }: Omit<AskText, 'take' | 'longest'> & { lede: string; longest?: number }): Promise<string> {
  const area = h('textarea', { class: 'input', rows: 4, value, 'aria-label': label, spellcheck: true, autofocus: true, ...(longest && { maxLength: longest }) });
  const { closed, close } = openDialog({ title, size: 'small', content: h('div', { class: 'stack' }, h('p', null, lede), area), buttons: [{ id: '', label: cancel }, { id: 'ok', label: yes }] });
  area.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) close('ok');
  });
  return (await closed) === 'ok' ? area.value.trim() : '';
}
