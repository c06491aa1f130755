/// Text for other programs.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';

/// Puts a text on the system's clipboard. Where the browser refuses, the person gets it to copy by hand. True when it
/// is there already.
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    // no permission, or no secure page
  }
  if (copyFromPage(text)) return true;
  const box = h('textarea', { class: 'input clip-text', rows: 12, readOnly: true, 'aria-label': t('clip.text.label') });
  box.value = text;
  openDialog({ title: t('clip.text.title'), content: [h('p', null, t('clip.text.hint')), box] });
  box.focus();
  box.select();
  return false;
}

function copyFromPage(text: string): boolean {
  const box = h('textarea', { class: 'clip-offscreen', readOnly: true, 'aria-hidden': 'true' });
  box.value = text;
  const before = document.activeElement;
  document.body.append(box);
  box.select();
  try {
    return document.execCommand('copy');
  } catch {
    return false;
  } finally {
    box.remove();
    if (before instanceof HTMLElement) before.focus({ preventScroll: true });
  }
}
