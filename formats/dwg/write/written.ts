/// What a record that is being written asks of the rest of the file: the handles of what it refers to. Nothing
/// that is not written has one, and its references become null.

import type { Handle } from '../model';

export interface Written {
  /// The written handle of an object of the model, or 0.
  of(handle: Handle | undefined): number;
  layer(name: string | undefined): number;
  /// 0 by layer, 1 by block, 2 continuous, 3 the linetype of the handle.
  linetype(name: string | undefined): { flag: number; handle: number };
  style(name: string | undefined): number;
  dimstyle(name: string | undefined): number;
  block(record: Handle | undefined, name?: string): number;
  addApp(name: string): number;
}
