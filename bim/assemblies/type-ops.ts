/// Giving floors, roofs and ceilings another type, and changing a type with all that have it, each as one undo step.

import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { followStoreys } from '../model/following';
import { laidElements, updateLaid } from './laid';
import { assignType, elementType, kindOfKey, leaveTypes, typeTotal, writeType, type ElementKind, type ElementType } from './element-types';

export interface TypedElement {
  id: number;
  guid: string;
  kind: ElementKind;
  typeKey: string;
  drawn?: true; // a floor with an outline of its own
}

/// All elements that can have a layered type.
export const typedElements = (w: ModelWriter): TypedElement[] =>
  laidElements(w).flatMap(({ kind, typeKey = '', id, guid, drawn }) => (kind === 'room' ? [] : [{ id, guid, kind, typeKey, ...(drawn && { drawn }) }]));

export interface SwappedTypes {
  changed: number;
  thickness: { after: number | null }; // mm; null without a type
}

/// Gives elements another type, or none with an empty key.
export const swapElementType = (guids: readonly string[], key: string) =>
  op((w) => {
    const asked = new Set(guids);
    const elements = typedElements(w).filter(({ guid }) => asked.has(guid));
    const changed = elements.filter(({ typeKey }) => typeKey !== key);
    const type = key ? retype(w, changed, key) : null;
    if (!key) {
      for (const { id } of changed) leaveTypes(w, id, null);
      settleTyped(w, changed, { typeKey: '' });
    }
    const ids = changed.map(({ id }) => id);
    const swap: SwappedTypes = { changed: changed.length, thickness: { after: type && typeTotal(type) } };
    return { id: ids[0] ?? null, ids, swap };
  });

function retype(w: ModelWriter, elements: readonly TypedElement[], key: string): ElementType {
  const kind = kindOfKey(key) as ElementKind;
  if (elements.some((element) => element.kind !== kind)) refuse('model.err.eltype');
  const type = elementType(kind, key, w) ?? refuse('model.err.eltype');
  for (const { id } of elements) assignType(w, id, kind, key);
  settleTyped(w, elements, { typeKey: key, thickness: typeTotal(type) });
  return type;
}

/// Writes the elements again with their new thickness, and what follows them.
function settleTyped(w: ModelWriter, elements: readonly TypedElement[], changes: { typeKey: string; thickness?: number }): void {
  followStoreys(w, elements.flatMap(({ guid }) => updateLaid(w, guid, changes).storey ?? []));
}

/// Writes a type. The elements that have it, and those it is given to, follow.
export const saveElementType = (type: ElementType, assign: readonly string[] = []) =>
  op((w) => {
    const kind = kindOfKey(type.key) as ElementKind;
    const { id: typeId } = writeType(w, kind, type);
    const asked = new Set(assign);
    const elements = typedElements(w).filter(({ guid, typeKey }) => typeKey === type.key || asked.has(guid));
    retype(w, elements, type.key);
    const ids = elements.map(({ id }) => id);
    return { id: ids[0] ?? null, ids, typeId };
  });
