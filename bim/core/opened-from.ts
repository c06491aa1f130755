/// Which open model a file belongs to.

import type { HostFile } from '../../shell/files/host-file';
import type { ModelEntry } from './state';

/// The open model that a file was read into. A second one of it would be saved over the first.
export async function openedFrom({ path, handle }: HostFile, models: readonly ModelEntry[]): Promise<ModelEntry | null> {
  for (const entry of models) {
    const { file, link } = entry;
    if (!file || link) continue;
    if (path ? file.path === path : handle && file.handle && (await handle.isSameEntry(file.handle).catch(() => false))) return entry;
  }
  return null;
}
