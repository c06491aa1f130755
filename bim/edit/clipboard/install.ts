/// Brings the clipboard and its commands.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../app/state';
import type { DrawKit } from '../../plan/draw/kit';
import { joined, pointsIn3D } from '../modify/in-3d-ui';
import { createClipboard, type Copied } from './clipboard-ui';
import { pasteTool } from './paste-tool-ui';

export function installClipboard(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { commands, ribbon } = app;
  const clipboard = createClipboard(app, kit, pageStore());
  const tool = pasteTool(kit, clipboard);
  let shown: Copied | null = null;
  const in3d = pointsIn3D(app, kit, tool, {
    active: () => !!tool.copied,
    take(ghosts) {
      if (shown === tool.copied) return;
      shown = tool.copied;
      ghosts.take(shown?.edges ?? []);
    },
  });
  app.ST.modelUi!.extend(joined(tool, () => in3d));

  const start = (copied: Copied | null, duplicate: boolean) => {
    if (!copied) return app.status(app.t('edit.why.nocopy'), true);
    tool.start(copied, duplicate);
    in3d.follow();
  };
  const { whyNotCopy, whyNotPaste } = clipboard;
  const add = (id: string, icon: string, keys: string | undefined, run: () => void, why: () => string, more = false) => [
    commands.add({ id, label: id, icon, keys, run, why }),
    ribbon.add({ id, group: 'clipboard', more, big: id === 'edit.paste' }),
  ];
  return dispose(
    in3d.dispose,
    ...add('edit.paste', 'clipboard', 'Ctrl+V', () => start(clipboard.now(), false), whyNotPaste),
    ...add('edit.cut', 'cut', 'Ctrl+X', () => clipboard.copy(true), whyNotCopy),
    ...add('edit.copy', 'copy', 'Ctrl+C', () => clipboard.copy(false), () => (getSelection()?.toString() ? '' : whyNotCopy())),
    ...add('edit.duplicate', 'copy-plus', 'Ctrl+D', () => start(clipboard.duplicate(), true), whyNotCopy),
    ...add('edit.paste-in-place', 'clipboard-check', 'Ctrl+Shift+V', () => void clipboard.paste(clipboard.now()!, null), whyNotPaste),
    ...add('edit.copy-text', 'clipboard-text', undefined, () => clipboard.copyText(false), whyNotCopy, true),
    ...add('edit.copy-table', 'clipboard-data', undefined, () => clipboard.copyText(true), whyNotCopy, true),
  );
}

function pageStore(): Storage | null {
  try {
    return localStorage;
  } catch {
    return null; // the browser keeps nothing for this page
  }
}
