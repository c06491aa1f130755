/// The IfcSpace line that rooms, areas and massing floors share. Each carries a property set of its own, by
/// which the three are told apart.

import type { ModelWriter } from './writer';
import { predefinedType } from './elements';

export interface NewSpace {
  guid?: string;
  number: string;
  name: string;
  predefined?: string;
  objectType?: string;
}

/// A space without a shape at the storey's origin, as a part of the storey.
export function addSpaceLine(w: ModelWriter, storey: number, { guid, number, name, predefined = 'SPACE', objectType }: NewSpace): number {
  const globalId = w.gid(guid);
  const id = w.makeNamed('IFCSPACE', {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(number),
    ObjectType: w.L(objectType),
    ObjectPlacement: w.H(w.placeAt(w.read.r(storey, 'ObjectPlacement') ?? null, 0, 0, 0)),
    LongName: w.L(name),
    CompositionType: w.E('ELEMENT'),
    PredefinedType: predefinedType(w, 'IFCSPACE', predefined),
    InteriorOrExteriorSpace: w.E('INTERNAL'), // IFC2X3, which has no predefined type here
  });
  w.noteGuid(globalId, id);
  w.joinRelation('IFCRELAGGREGATES', 'RelatedObjects', id, 'RelatingObject', storey);
  return id;
}

/// The spaces that are parts of a storey, or all of the model's, each with its storey.
export function spacesOf(w: ModelWriter, storey: number | null = null): { id: number; storey: number | null }[] {
  if (storey === null) return w.index.ofType('IFCSPACE').map((id) => ({ id, storey: storeyOfSpace(w, id) }));
  return w.relationsOf(storey, 'IFCRELAGGREGATES', 'RelatingObject')
    .flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')))
    .filter((id) => w.file.type(id) === 'IFCSPACE')
    .map((id) => ({ id, storey }));
}

function storeyOfSpace(w: ModelWriter, id: number): number | null {
  const [relation] = w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatedObjects');
  return w.read.r(relation, 'RelatingObject') ?? null;
}

/// Writes a space's number and name. What is left out or blank stays.
export function nameSpace(w: ModelWriter, id: number, changes: { number?: string; name?: string }): void {
  const [number, name] = [changes.number?.trim(), changes.name?.trim()];
  if (!number && !name) return;
  const line = w.touch(id);
  if (number) line.Name = w.L(number);
  if (name) line.LongName = w.L(name);
  w.write(line);
}
