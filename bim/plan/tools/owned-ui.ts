/// The elements of the building tools, as the plan editor asks for them when they are picked: what they are called
/// and how they are deleted. Each kind is known by its class and the property set that marks it.

import type { DrawExtension, DrawKit, PickedItem } from '../draw/kit';
import { together } from '../../write/together';
import type { Operation } from '../../write/operation';
import { ownSet } from '../../write/own-sets';

export interface OwnKind {
  kind: string;
  className: string; // upper case
  pset: string | null; // null where the class alone tells, or `mine`
  mine?: (w: ReturnType<DrawKit['writer']>, id: number) => boolean;
  label: string; // text key, for those without a name
  labelOnly?: true; // the name is that of something else, such as the site that has the plot
  remove: (guids: readonly string[]) => Operation;
  /// Names an element otherwise than by its GlobalId.
  nameOf?: (w: ReturnType<DrawKit['writer']>, id: number) => string;
}

export function ownedElements(kit: () => DrawKit, kinds: readonly OwnKind[]): DrawExtension {
  const pick = (key: number): PickedItem | null => {
    const w = kit().writer();
    const id = key - kit().kb;
    if (!w.file.has(id)) return null;
    const type = w.file.type(id);
    const own = kinds.find(({ className, pset, mine }) => className === type && (pset === null || ownSet(w, id, pset) !== null) && (!mine || mine(w, id)));
    if (!own) return null;
    const guid = own.nameOf?.(w, id) ?? w.guidOf(id) ?? '';
    return { kind: own.kind, guid, label: (!own.labelOnly && w.read.str(w.read.a(id, 'Name'))) || kit().t(own.label) };
  };
  return {
    tools: [],
    pick,
    remove: (items) =>
      together(
        kinds.flatMap(({ kind, remove }) => {
          const guids = items.filter((item) => item.kind === kind).map(({ guid }) => guid);
          return guids.length ? [remove(guids)] : [];
        }),
      ),
  };
}
