/// What somebody works on is held for them: nobody else's edit may change it until they are done, so that a drag
/// never ends in a refusal. Held are the elements themselves and the lines that are theirs alone, by the same keys
/// that edits touch.

import type { IfcFile } from '../ifc/model';
import { lineIndex } from '../write/line-index';
import { isShared } from '../write/drop';
import { LISTERS } from '../write/release';
import { keyOf, refsWithin } from './operations';
import { MOST_HELD } from './protocol';

/// Lines that an element has to itself: its placement, its shape and its own properties, down to what only they use.
/// The elements come first, in case that there are too many lines.
export function ownLines(file: IfcFile, elements: readonly number[], most = MOST_HELD): number[] {
  const index = lineIndex(file);
  const own = new Set<number>();
  const take = (id: number | undefined) => {
    if (id !== undefined && own.size < most && file.has(id)) own.add(id);
  };
  for (const id of elements) take(id);
  for (const id of elements) {
    // other elements may stand upon the placement: it is this one's nevertheless
    take(index.read.r(id, 'ObjectPlacement'));
    take(index.read.r(id, 'Representation'));
    for (const user of index.users(id)) {
      if (file.type(user) === 'IFCRELDEFINESBYPROPERTIES' && index.read.refs(file.attr(user, 'RelatedObjects') ?? null).every((object) => own.has(object))) take(user);
    }
  }
  const theirs = (id: number) => !own.has(id) && !isShared(file.type(id) ?? '') && !index.someUser(id, (user) => !own.has(user) && !LISTERS.has(file.type(user) ?? '') && file.type(user) !== 'IFCSTYLEDITEM');
  // a set grows while it is walked; a line that several use is looked at again with each of them
  for (const id of own) for (const other of refsWithin(file.readable(id) ?? [])) if (theirs(other)) take(other);
  return [...own];
}

export const heldKeys = (file: IfcFile, elements: readonly number[]): string[] => ownLines(file, elements).map(keyOf);
