/// Writing single values of one element. What its type says stays true for the type's other elements.

import type { ModelWriter } from './writer';

/// Whether a title ("Set.Property") names what the drawing tools note for themselves: shapes follow from it, so it is
/// theirs to write.
export const isRecord = (title: string): boolean => /^Orvane_(?!(Placement|Equipment|SourceAttributes|Properties)\.)/.test(title);

export interface OwnPlace {
  set: string;
  property: string;
}

/// An element that changes what its type says first gets a copy of the type's set, or of the one property that
/// its own set lacks: the type's other elements keep their values.
export function takeFromType(w: ModelWriter, id: number, { set, property }: OwnPlace): void {
  const type = w.typeOf(id);
  const theirs = type === null ? undefined : w.defsNamed(type, set, 'IFCPROPERTYSET').find((each) => w.propsOf(each)[property]);
  if (theirs === undefined) return;
  const own = w.defsNamed(id, set, 'IFCPROPERTYSET');
  if (!own.length) return void w.relate(id, w.copySet(theirs));
  if (own.some((each) => w.propsOf(each)[property])) return;
  w.append(w.ownSet(id, own.at(-1)!).def, 'HasProperties', w.copyLine(w.propsOf(theirs)[property].id));
}
