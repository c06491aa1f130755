/// What the shape of an element tells about how it can be edited: its representations, whether its centre line
/// bends, and whether its material has layers.

import { runThrough } from '../../../base/slices';
import type { IfcAPI } from '../../ifc/api';
import type { IfcFile } from '../../ifc/model';
import { attributes } from '../../model/index/attributes';
import { indexText, refOf, refsOf } from '../../model/index/values';

export interface ShapeRepresentation {
  ident: string; // "Body", "Axis"
  type: string; // "SweptSolid"; of a mapped shape, that of what it maps
  items: number[];
}

const MOST_MAPPED = 4; // representations looked at, one inside the other

/// The representations of an element. One whose mapping does not end gives nothing.
export function representations(api: IfcAPI, mid: number, id: number): ShapeRepresentation[] {
  const file = api.file(mid);
  const shape = refOf(attributes(file, id)('Representation'));
  if (shape === undefined || file.type(shape) !== 'IFCPRODUCTDEFINITIONSHAPE') return [];
  return refsOf(attributes(file, shape)('Representations')).flatMap((outer): ShapeRepresentation[] => {
    const ident = indexText(attributes(file, outer)('RepresentationIdentifier')) ?? '';
    let at: number | undefined = outer;
    for (let looked = 0; looked < MOST_MAPPED && at !== undefined; looked++) {
      const value = attributes(file, at);
      const type = indexText(value('RepresentationType')) ?? '';
      const items = refsOf(value('Items'));
      if (type !== 'MappedRepresentation') return [{ ident, type, items }];
      const map = items.length ? refOf(attributes(file, items[0])('MappingSource')) : undefined;
      at = map === undefined ? undefined : refOf(attributes(file, map)('MappedRepresentation'));
    }
    return [];
  });
}

const DEEPEST = 5; // curves inside curves

export function bends(api: IfcAPI, mid: number, curve: number, depth = 1): boolean {
  if (depth > DEEPEST) return false;
  const file = api.file(mid);
  const value = attributes(file, curve);
  const inner = (id: number | undefined) => id !== undefined && bends(api, mid, id, depth + 1);
  switch (file.type(curve)) {
    case 'IFCCIRCLE':
    case 'IFCELLIPSE':
      return true;
    case 'IFCTRIMMEDCURVE':
      return inner(refOf(value('BasisCurve')));
    case 'IFCINDEXEDPOLYCURVE': {
      const segments = value('Segments');
      return Array.isArray(segments) && segments.some((each) => typeof each === 'object' && each !== null && 'typed' in each && each.typed === 'IFCARCINDEX');
    }
    case 'IFCCOMPOSITECURVE':
      return refsOf(value('Segments')).some((segment) => inner(refOf(attributes(file, segment)('ParentCurve'))));
    default:
      return false;
  }
}

/// Those of some elements whose material, or whose type's material, has a layer that is thicker than nothing.
export const layeredSet = (api: IfcAPI, mid: number, wanted: Iterable<number>): Set<number> => runThrough(findLayered(api, mid, wanted));

export function* findLayered(api: IfcAPI, mid: number, wanted: Iterable<number>): Generator<void, Set<number>> {
  const file = api.file(mid);
  const judged = new Map<number, boolean>();
  const direct = new Set<number>();
  for (const relation of file.ofType('IFCRELASSOCIATESMATERIAL')) {
    yield;
    const value = attributes(file, relation);
    const material = refOf(value('RelatingMaterial'));
    if (material === undefined) continue;
    if (!judged.has(material)) judged.set(material, hasLayers(file, material));
    if (judged.get(material)) for (const id of refsOf(value('RelatedObjects'))) direct.add(id);
  }
  const ids = new Set(wanted);
  const layered = new Set([...ids].filter((id) => direct.has(id)));
  for (const relation of file.ofType('IFCRELDEFINESBYTYPE')) {
    yield;
    const value = attributes(file, relation);
    if (!direct.has(refOf(value('RelatingType')) ?? -1)) continue;
    for (const id of refsOf(value('RelatedObjects'))) if (ids.has(id)) layered.add(id);
  }
  return layered;
}

function hasLayers(file: IfcFile, material: number): boolean {
  const set = refOf(attributes(file, material)('ForLayerSet')) ?? material;
  return refsOf(attributes(file, set)('MaterialLayers')).some((layer) => {
    const thickness = attributes(file, layer)('LayerThickness');
    return typeof thickness === 'number' && thickness > 0;
  });
}
