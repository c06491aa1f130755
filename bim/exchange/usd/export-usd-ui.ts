/// Asks for the kind of OpenUSD file, writes it under a card that can stop it, and saves it.

import { busy } from '../../../shell/busy/busy';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import type { HalvynContext } from '../../core/state';
import type { UsdFormat } from './bim-usd';
import { baseName, makeUsd } from './make-usd';

/**
 * Lets the user pick a format, has the file made under a card that can be cancelled, and hands it
 * to the host as a download. The order here is also that of the radio buttons, and the first one
 * starts out checked. Cancelling ends in a status message, while a failure travels on to the guard
 * around the saving.
 */
const FORMATS: readonly UsdFormat[] = ['usdz', 'usdc', 'usda'];

export async function exportUsd(app: HalvynContext): Promise<void> {
  const boxes = FORMATS.map((format, at) => h('input', { type: 'radio', name: 'usd-format', value: format, checked: !at, autofocus: !at }));
  const rows = FORMATS.map((format, at) =>
    h('label', { class: 'item' }, boxes[at], h('span', null, `${t(`usd.${format}`)} (.${format})`), h('em', null, t(`usd.${format}.for`))),
  );
  const dialog = openDialog({
    title: t('usd.dialog'),
    content: h('div', { class: 'choices', role: 'radiogroup', 'aria-label': t('usd.format') }, rows),
    size: 'small',
    buttons: [{ id: 'cancel', label: t('shell.cancel') }, { id: 'export', label: t('usd.go') }],
  });
  if ((await dialog.closed) !== 'export') return;
  // The boxes were made from FORMATS in the same order, so the position of the checked one is that
  // of its format.
  const format = FORMATS[boxes.findIndex((box) => box.checked)];
  await app.guard(() => save(app, format));
}

async function save(app: HalvynContext, format: UsdFormat): Promise<void> {
  const file = `${baseName(app.ST.ifcName)}.${format}`;
  const made = await busy({ title: t('export.making', { file }), cancel: true }, async ({ signal, progress }) => {
    try {
      // The export stops only through what this callback throws, so a cancel takes effect at the
      // next report of progress.
      return await makeUsd(app, format, (part) => {
        signal.throwIfAborted();
        progress(part);
      });
    } catch (error) {
      // Null stands for "stopped by the user"; an error without an abort must not be swallowed
      // here.
      if (signal.aborted) return null;
      throw error;
    }
  });
  if (!made) return app.status(t('usd.stopped', { file }));
  const saved = await app.host.download(made.data, file, made.type);
  if (saved) app.status(t('usd.done', { file: saved, n: made.report.elements }), false, true);
}
