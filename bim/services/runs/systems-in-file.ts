/// The distribution systems of a file that runs belong to. They are known by a property set of their own; those of
/// other programs and features are left alone.

import { predefinedType } from '../../write/elements';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { systemKey, systemKind, systemLabel, type RunKind } from './systems';

export const SYSTEM_PSET = 'Orvane_MepSystem';

export interface OwnSystem {
  id: number;
  key: string;
  kind: RunKind;
  type: string;
  label: string; // empty until a person names it
  color: string;
}

const classOf = (w: ModelWriter) => (w.v4 ? 'IFCDISTRIBUTIONSYSTEM' : 'IFCSYSTEM');

export function readSystems(w: ModelWriter): OwnSystem[] {
  const name = classOf(w);
  return w.index.derive('mep systems', [name, 'IFCPROPERTYSET', 'IFCPROPERTYSINGLEVALUE', 'IFCRELDEFINESBYPROPERTIES'], () =>
    w.index.ofType(name).flatMap((id): OwnSystem[] => {
      const set = ownSet(w, id, SYSTEM_PSET);
      return set ? [{ id, key: set.text('Key'), kind: set.text('Kind') === 'duct' ? 'duct' : 'pipe', type: set.text('SystemType'), label: set.text('Label'), color: set.text('Color') }] : [];
    }),
  );
}

/// The system element of a kind and key, made when the model has none.
export function systemForKey(w: ModelWriter, kind: RunKind, system: string): number {
  const key = systemKey(kind, system);
  const found = readSystems(w).find((each) => each.key === key);
  if (found) return found.id;
  const type = systemKind(kind, system)?.type ?? 'USERDEFINED';
  const id = w.makeNamed(classOf(w), {
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    Name: w.L(systemLabel(kind, system)),
    ...(w.v4 ? { PredefinedType: predefinedType(w, classOf(w), type) } : { ObjectType: w.L(type) }),
  });
  w.relate(id, w.pset(SYSTEM_PSET, [['Key', 'IFCLABEL', key], ['Kind', 'IFCLABEL', kind], ['SystemType', 'IFCLABEL', type]]));
  const [building] = w.index.ofType('IFCBUILDING');
  if (building !== undefined) {
    w.makeNamed('IFCRELSERVICESBUILDINGS', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingSystem: w.H(id), RelatedBuildings: [w.H(building)] });
  }
  return id;
}

/// Assigns elements to a system. From IFC4 on, every write has a relation of its own.
export function assign(w: ModelWriter, system: number, parts: readonly number[]): void {
  if (!parts.length) return;
  const [first] = w.v4 ? [] : w.relationsOf(system, 'IFCRELASSIGNSTOGROUP', 'RelatingGroup');
  if (first !== undefined) return w.append(first, 'RelatedObjects', ...parts);
  w.makeNamed('IFCRELASSIGNSTOGROUP', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: parts.map((id) => w.H(id)), RelatingGroup: w.H(system) });
}

/// Takes parts out of the systems of runs, before they go into another.
export function unassign(w: ModelWriter, part: number): void {
  const own = new Set(readSystems(w).map(({ id }) => id));
  for (const relation of w.relationsOf(part, 'IFCRELASSIGNSTOGROUP', 'RelatedObjects')) {
    if (!own.has(w.read.r(relation, 'RelatingGroup') ?? 0)) continue;
    const line = w.touch(relation);
    const left = w.read.refs(w.read.a(relation, 'RelatedObjects')).filter((id) => id !== part);
    if (left.length) w.write({ ...line, RelatedObjects: left.map((id) => w.H(id)) });
    else w.remove(relation);
  }
}

export function dropEmptySystems(w: ModelWriter): void {
  const empty = readSystems(w).filter(({ id }) => !w.index.someUser(id, (user) => w.file.type(user) === 'IFCRELASSIGNSTOGROUP'));
  if (empty.length) w.dropProduct(empty.map(({ id }) => id));
}
