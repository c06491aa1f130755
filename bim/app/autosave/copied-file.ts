import type { Host } from '../../../shell/files/host';
import { type HostFile, hostFile, pathFile } from '../../../shell/files/host-file';
import type { CopyRecord } from '../../../shell/autosave/store';

/// The file that a copied model belongs to, as the model knew it.
export function fileOf({ meta, name }: CopyRecord, host: Host): HostFile | null {
  const stamp = typeof meta.stamp === 'string' ? meta.stamp : '';
  if (typeof meta.path === 'string' && host.desktop) return pathFile(meta.path, host.desktop, { stamp });
  return meta.handle instanceof FileSystemFileHandle ? hostFile({ name, handle: meta.handle, writable: true, stamp }) : null;
}
