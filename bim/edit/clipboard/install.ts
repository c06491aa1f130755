/// Brings the clipboard and its commands.

import { dispose, type Dispose } from '../../../base/dispose';
import type { Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import type { Placing } from '../modify/placing-tool-ui';
import { createClipboard, type Copied } from './clipboard-ui';

const APART = 1.1; // a copy beside its source keeps a tenth of its width off
/**
 * Names and icons are matched by position, so an icon added in the middle needs its name at the
 * same place.
 */
const [paste, cut, copy, twice, inPlace, text, table] = iconNames('clipboard', 'cut', 'copy', 'copy-plus', 'clipboard-check', 'clipboard-text', 'clipboard-data');

export function installClipboard(app: HalvynContext, kit: () => DrawKit, place: (placing: Placing) => void): Dispose {
  const { commands, ribbon, t } = app;
  const clipboard = createClipboard(app, kit, pageStore());

  // A copy of kind "element" is turned away like an empty clipboard, with a status message; the
  // lines below need a clip that can be placed at a point.
  const startPaste = (copied: Copied | null, duplicate: boolean) => {
    if (!copied || copied.clip.kind === 'element') return app.status(t('edit.why.nocopy'), true);
    const { clip, anchor: [x, y] } = copied;
    const { box } = clip;
    const name = duplicate ? 'edit.duplicate' : 'edit.paste';
    // The step is measured from the anchor along x: a box 2000 wide puts the duplicate 2200 to the
    // right, and without a box it is 1000. A plain paste has no such point.
    const beside: Point | undefined = duplicate ? [x + (box ? (box.x1 - box.x0) * APART : 1000), y] : undefined;
    place({
      label: t(name),
      icon: duplicate ? twice : paste,
      hint: clip.kind === 'elements' ? t(`${name}.start`, { n: clip.count }) : t(duplicate ? 'edit.dup.item' : 'edit.paste.item', { name: clip.name }),
      ghosts: copied.ghosts,
      edges: copied.edges,
      from: [x, y],
      // The storey is read at the moment of placing, not when the command starts. The comparison
      // is by identity: "beside" is meant just for the very array handed over below, and a clicked
      // point with equal coordinates counts as "done".
      put: (p, turn) => clipboard.commitPaste(copied, { storey: kit().S.level, p, turn }, p === beside ? 'beside' : 'done'),
      beside,
    });
  };
  const { whyNotCopy, whyNotPaste } = clipboard;
  // One id ties the ribbon button to its command and is its label too. Both registrations come
  // back as a pair, to be spread into dispose.
  const add = (id: string, icon: string, keys: string | undefined, run: () => void, why: () => string, more = false) => [
    commands.add({ id, label: id, icon, keys, run, why }),
    ribbon.add({ id, group: 'clipboard', more, big: id === 'edit.paste' }),
  ];
  // Copy has a check of its own: while text is selected on the page it gives no reason against
  // itself, even if whyNotCopy would.
  return dispose(
    ...add('edit.paste', paste, 'Ctrl+V', () => startPaste(clipboard.now(), false), whyNotPaste),
    ...add('edit.cut', cut, 'Ctrl+X', () => clipboard.copy(true), whyNotCopy),
    ...add('edit.copy', copy, 'Ctrl+C', () => clipboard.copy(false), () => (getSelection()?.toString() ? '' : whyNotCopy())),
    ...add('edit.duplicate', twice, 'Ctrl+D', () => startPaste(clipboard.duplicate(), true), whyNotCopy),
    ...add('edit.paste-in-place', inPlace, 'Ctrl+Shift+V', () => void clipboard.commitPaste(clipboard.now()!, null, 'inplace'), whyNotPaste),
    ...add('edit.copy-text', text, undefined, () => clipboard.copyText(false), whyNotCopy, true),
    ...add('edit.copy-table', table, undefined, () => clipboard.copyText(true), whyNotCopy, true),
  );
}

function pageStore(): Storage | null {
  try {
    // Merely reading localStorage can throw where storage is blocked, so the read itself stands
    // inside the try.
    return localStorage;
  } catch {
    return null; // the browser keeps nothing for this page
  }
}
