/// Making, finding and shaping the elements that the building tools draw. Each is contained in its storey, and
/// its placement is relative to the storey's, so the storey's plan is where its coordinates are.

import type { Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { enumeration } from './item-classes';
import type { ModelWriter } from './writer';

export interface NewElement {
  className: string; // upper case
  storey: number; // express id
  guid?: string;
  name?: string;
  objectType?: string;
  tag?: string;
  predefined?: string; // left out where the schema has no such value
  at?: Point; // mm in the storey's plan
  z?: number; // mm above the storey
  angle?: number; // degrees
}

/// The mark that people gave an element. Some programs write the number in their database there, which also ends the name.
export const ownMark = (tag: string, name: string): string => (tag && name.endsWith(`:${tag}`) ? '' : tag);

/// The line id of a storey named by GlobalId.
export function storeyId(w: ModelWriter, guid: string): number {
  const id = w.byGuid(guid);
  return id !== null && w.file.type(id) === 'IFCBUILDINGSTOREY' ? id : refuse('model.err.nolevel');
}

export function addElement(w: ModelWriter, spec: NewElement): { id: number; guid: string } {
  const { className, storey, name = '', objectType, tag, predefined, at = [0, 0], z = 0, angle = 0 } = spec;
  const guid = w.gid(spec.guid);
  const placement = w.placeAt(w.read.r(storey, 'ObjectPlacement') ?? null, at[0], at[1], z, angle);
  const id = w.makeNamed(className, {
    GlobalId: guid,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name),
    ObjectType: w.L(objectType),
    ObjectPlacement: w.H(placement),
    Tag: w.L(tag),
    PredefinedType: predefinedType(w, className, predefined),
    ShapeType: predefinedType(w, className, predefined, 'ShapeType'), // of roofs, stairs and ramps in IFC2X3
    DistributionPointFunction: predefinedType(w, className, predefined, 'DistributionPointFunction'), // of boards there
  });
  w.noteGuid(guid, id);
  w.contain(id, storey);
  return { id, guid: w.guidOf(id) ?? '' };
}

/// The predefined type where the class has one: the wanted one, else NOTDEFINED.
export function predefinedType(w: ModelWriter, className: string, wanted = 'NOTDEFINED', attribute = 'PredefinedType') {
  const attr = w.file.schema.entity(className)?.attrs.find(({ name }) => name === attribute);
  if (!attr) return null;
  const items = enumeration(w.file.schema, attr.t.tname);
  const word = [wanted, 'NOTDEFINED'].find((each) => items.includes(each));
  return word ? w.E(word) : null;
}

/// The elements of one class that a storey contains, or all of the model's.
export function elementsOf(w: ModelWriter, className: string, storey: number | null = null): number[] {
  if (storey === null) return w.index.ofType(className);
  return w.relationsOf(storey, 'IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatingStructure')
    .flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedElements')))
    .filter((id) => w.file.type(id) === className);
}

/// What an element is made of.
export const partsOf = (w: ModelWriter, id: number): number[] =>
  w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatingObject').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')));

/// A new part of an element, at its place.
export function addPart(w: ModelWriter, whole: number, { className, name, predefined }: { className: string; name: string; predefined?: string }): number {
  const globalId = w.gid();
  const id = w.makeNamed(className, {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name),
    ObjectPlacement: w.H(w.placeAt(w.read.r(whole, 'ObjectPlacement') ?? null, 0, 0, 0)),
    PredefinedType: predefinedType(w, className, predefined),
  });
  w.noteGuid(globalId, id);
  w.joinRelation('IFCRELAGGREGATES', 'RelatedObjects', id, 'RelatingObject', whole);
  return id;
}

/// An opening element at its host's own place, without a shape yet.
export function voidElement(w: ModelWriter, host: number, { name, guid, objectType }: { name: string; guid?: string | null; objectType?: string }): number {
  const globalId = w.gid(guid);
  const id = w.makeNamed('IFCOPENINGELEMENT', {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name),
    ObjectType: w.L(objectType),
    ObjectPlacement: w.H(w.placeAt(w.read.r(host, 'ObjectPlacement') ?? null, 0, 0, 0)),
    PredefinedType: predefinedType(w, 'IFCOPENINGELEMENT', 'OPENING'),
  });
  w.noteGuid(globalId, id);
  w.makeNamed('IFCRELVOIDSELEMENT', {
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    RelatingBuildingElement: w.H(host),
    RelatedOpeningElement: w.H(id),
  });
  return id;
}

/// Gives an element a body of solids.
export function setBody(w: ModelWriter, id: number, solids: readonly number[]): void {
  w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', solids)]);
}

export function rename(w: ModelWriter, id: number, name: string, objectType?: string): void {
  const line = w.touch(id);
  line.Name = w.L(name);
  if (objectType !== undefined) line.ObjectType = w.L(objectType);
  w.write(line);
}

/// The outline of an element's first solid in its own plan, in mm, when it stands upright on a polygon.
export function bodyOutline(w: ModelWriter, id: number): Point[] {
  const { read } = w;
  const solid = w.bodyItemsOf(id)[0];
  const profile = read.r(solid, 'SweptArea');
  const curve = read.r(profile, 'OuterCurve');
  if (w.file.type(curve ?? 0) !== 'IFCPOLYLINE') return [];
  const points = read.refs(read.a(curve, 'Points')).map((point): Point => {
    const [x, y] = read.point(point);
    return [x * w.unitMm, y * w.unitMm];
  });
  return points.slice(0, -1); // closed
}
