/// Gives the desktop host its file dialogs, which are drawn in the page because only there they can be.
/// An application calls this once at its start, before it asks for files.

import type { OrvaneDesktop } from '../../base/desktop';
import type { BrowseOptions } from './file-browser-ui';

export function installFiles(desktop: OrvaneDesktop | undefined = globalThis.orvaneDesktop): void {
  if (!desktop?.listDir) return;
  const browse = async (options: BrowseOptions) => (await import('./file-browser-ui')).browseFiles(desktop, options);
  desktop.openFileDialog ??= (options) => browse({ kind: 'open', ...options });
  desktop.openFolderDialog ??= async (options) => (await browse({ kind: 'folder', ...options }))[0] ?? null;
  desktop.saveFileDialog ??= async (options) => (await browse({ kind: 'save', ...options }))[0] ?? null;
}
