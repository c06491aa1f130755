/// Asks how large a picture of the view shall be, and of which kind.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';

/**
 * The keys are the values of the options and the type of the answer; the names are just what is
 * read.
 */
const KINDS = { png: 'PNG', jpeg: 'JPEG', webp: 'WebP' } as const;
export type PictureKind = keyof typeof KINDS;

/**
 * Waits until the dialog is closed. An answer other than the button's "ok" gives null, so callers
 * must be ready for no picture at all.
 */
export async function askPicture(sizes: readonly { scale: number; width: number; height: number }[]): Promise<{ scale: number; kind: PictureKind } | null> {
  // An option's value is text, so the scale is written as a string here and turned back into a
  // number in the answer.
  const size = h('select', { class: 'select', autofocus: true }, sizes.map(({ scale, width, height }) => h('option', { value: String(scale) }, `${width} × ${height}`)));
  const kind = h('select', { class: 'select' }, Object.entries(KINDS).map(([id, name]) => h('option', { value: id }, name)));
  const field = (label: string, input: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), input);
  const content = h('div', { class: 'stack' }, field('wexlan.picture.size', size), field('wexlan.picture.kind', kind));
  const answer = await openDialog({ title: t('wexlan.export.picture'), size: 'small', content, buttons: [{ id: 'ok', label: t('wexlan.save') }] }).closed;
  return answer === 'ok' ? { scale: Number(size.value), kind: kind.value as PictureKind } : null;
}
