/// Keeps the open model as a template: in this browser, and in a file when asked.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { IfcModel } from '../../model/ifc-model';
import { asTemplate } from '../../model/project/template';
import type { Viewer3D } from '../../view3d/viewer';
import type { HalvynContext } from '../../core/state';
import { readStyle } from '../style/work-style';
import { keepTemplate } from './store';

/**
 * Asks for a name and two choices, then makes the template from the editor's present state and
 * keeps it. The model is settled before the dialog opens, so the template comes from that one.
 */
export async function saveDialog(app: HalvynContext): Promise<void> {
  const entry = app.cur();
  if (!entry) return;
  const name = h('input', { class: 'input', maxLength: 200, autocomplete: 'off', value: entry.name.replace(/\.ifc$/i, '') });
  const style = h('input', { type: 'checkbox' });
  const file = h('input', { type: 'checkbox' });
  const check = (box: HTMLInputElement, label: string) => h('label', { class: 'field check' }, box, h('span', null, t(label)));
  const answer = await openDialog({
    title: t('template.save'),
    size: 'small',
    content: h('div', { class: 'stack' }, h('p', { class: 'muted' }, t('template.how')), h('label', { class: 'field' }, h('span', null, t('template.name')), name), check(style, 'template.style'), check(file, 'template.file')),
    buttons: [{ id: 'cancel', label: t('shell.cancel') }, { id: 'save', label: t('template.save') }],
    // Saving with a blank name is turned down, and the comma expression puts the cursor in the
    // name field on the way.
    accept: (button) => button !== 'save' || !!name.value.trim() || (name.focus(), false),
  }).closed;
  if (answer !== 'save') return;
  const title = name.value.trim();
  await app.guard(async () => {
    // Only the values go along: the person's usual template and the preset's name stay out of the
    // file.
    const bytes = await asTemplate(entry.editor.save(), { engine: entry.editor.W, IfcModel, name: title, style: style.checked ? readStyle().values : undefined });
    // Keeping comes before the download, so when the store fails no file is written and no success
    // is told.
    await keepTemplate(title, bytes, pictureOf(app.ST.viewer));
    // Signs that file systems refuse become a space in the file name, as in "A/B" to "A B.ifc".
    // The kept template has the name as typed.
    if (file.checked) await app.host.download(bytes, `${title.replace(/[\\/:*?"<>|]+/g, ' ')}.ifc`, 'application/x-step');
    app.status(t('template.done', { name: title }), false, true);
  });
}

const SIZE = [480, 300] as const;

/// The 3D view as it is now, small.
function pictureOf(viewer: Viewer3D): string | undefined {
  const { canvas } = viewer;
  // An empty view gives no picture. A canvas without width or height would also make the scale
  // below infinite.
  if (!canvas.width || !canvas.height || !viewer.allKeys().length) return undefined;
  const picture = h('canvas', { width: SIZE[0], height: SIZE[1] });
  // The larger ratio fills the picture and cuts off what is over, evenly on both sides. A canvas
  // of 1200 by 600 gets 0.5, becomes 600 by 300 and starts at -60.
  const scale = Math.max(SIZE[0] / canvas.width, SIZE[1] / canvas.height);
  const [width, height] = [canvas.width * scale, canvas.height * scale];
  viewer.draw(true); // its pixels are gone after the frame
  picture.getContext('2d')?.drawImage(canvas, (SIZE[0] - width) / 2, (SIZE[1] - height) / 2, width, height);
  // A browser that can't write WebP gives a PNG here instead.
  return picture.toDataURL('image/webp', 0.8);
}
