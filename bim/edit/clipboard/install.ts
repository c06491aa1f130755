/// Brings the clipboard and its commands.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../app/state';
import type { DrawKit } from '../../plan/draw/kit';
import type { Placing } from '../modify/placing-tool-ui';
import { createClipboard, type Copied } from './clipboard-ui';

const APART = 1.1; // a copy beside its source keeps a tenth of its width off
const [paste, cut, copy, twice, inPlace, text, table] = iconNames('clipboard', 'cut', 'copy', 'copy-plus', 'clipboard-check', 'clipboard-text', 'clipboard-data');

export function installClipboard(app: HalvynContext, kit: () => DrawKit, place: (placing: Placing) => void): Dispose {
  const { commands, ribbon, t } = app;
  const clipboard = createClipboard(app, kit, pageStore());

  const start = (copied: Copied | null, duplicate: boolean) => {
    if (!copied || copied.clip.kind === 'element') return app.status(t('edit.why.nocopy'), true);
    const { clip: { box }, anchor: [x, y] } = copied;
    const name = duplicate ? 'edit.duplicate' : 'edit.paste';
    place({
      label: t(name),
      icon: duplicate ? twice : paste,
      hint: t(`${name}.hint`),
      ghosts: copied.ghosts,
      edges: copied.edges,
      from: [x, y],
      put: (p, turn) => clipboard.paste(copied, { storey: kit().S.level, p, turn }),
      ...(duplicate && { beside: [x + (box ? (box.x1 - box.x0) * APART : 1000), y] }),
    });
  };
  const { whyNotCopy, whyNotPaste } = clipboard;
  const add = (id: string, icon: string, keys: string | undefined, run: () => void, why: () => string, more = false) => [
    commands.add({ id, label: id, icon, keys, run, why }),
    ribbon.add({ id, group: 'clipboard', more, big: id === 'edit.paste' }),
  ];
  return dispose(
    ...add('edit.paste', paste, 'Ctrl+V', () => start(clipboard.now(), false), whyNotPaste),
    ...add('edit.cut', cut, 'Ctrl+X', () => clipboard.copy(true), whyNotCopy),
    ...add('edit.copy', copy, 'Ctrl+C', () => clipboard.copy(false), () => (getSelection()?.toString() ? '' : whyNotCopy())),
    ...add('edit.duplicate', twice, 'Ctrl+D', () => start(clipboard.duplicate(), true), whyNotCopy),
    ...add('edit.paste-in-place', inPlace, 'Ctrl+Shift+V', () => void clipboard.paste(clipboard.now()!, null), whyNotPaste),
    ...add('edit.copy-text', text, undefined, () => clipboard.copyText(false), whyNotCopy, true),
    ...add('edit.copy-table', table, undefined, () => clipboard.copyText(true), whyNotCopy, true),
  );
}

function pageStore(): Storage | null {
  try {
    return localStorage;
  } catch {
    return null; // the browser keeps nothing for this page
  }
}
