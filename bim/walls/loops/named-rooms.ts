/// Which of a storey's loops are rooms with names. Whoever keeps rooms says so here, and what changes walls can then
/// tell a person what became of them.

import type { Point } from '../../../base/plane';
import type { ModelWriter } from '../../write/writer';

export interface NamedRoom {
  guid: string;
  number: string;
  name: string;
  seed: Point; // in its loop
}

export const roomReaders: ((w: ModelWriter, storey: number) => readonly NamedRoom[])[] = [];

export const namedRooms = (w: ModelWriter, storey: number): NamedRoom[] => roomReaders.flatMap((read) => read(w, storey));
