/// The place where other rooms say from which files they can read library items.

import type { HostFile } from '../../shell/files/host-file';
import type { HeldItem } from './placed';

export interface ItemFiles {
  extensions: string[]; // ".dxf"
  read(file: HostFile): Promise<{ items: HeldItem[]; notes: string[] }>;
}
export const itemFiles: ItemFiles[] = [];
