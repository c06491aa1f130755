/// Giving floors, roofs and ceilings another type, and changing a type with all that have it, each as one undo step.

import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { changeDrawnFloorIn, readDrawnFloors } from '../floors/drawn-floors';
import { readDerived, syncDerived, updateDerived } from '../spaces/derive';
import { assignType, elementType, kindOfKey, leaveTypes, typeTotal, writeType, type ElementKind, type ElementType } from './element-types';

export interface TypedElement {
  id: number;
  guid: string;
  kind: ElementKind;
  typeKey: string;
  drawn?: true; // a floor with an outline of its own
}

/// All elements that can have a layered type.
export function typedElements(w: ModelWriter): TypedElement[] {
  const { floors, roofs, ceilings } = readDerived(w);
  const of = (kind: ElementKind, all: readonly { id: number; guid: string; typeKey: string }[]) =>
    all.map(({ id, guid, typeKey }): TypedElement => ({ id, guid, kind, typeKey }));
  const drawn = of('floor', readDrawnFloors(w)).map((each) => ({ ...each, drawn: true as const }));
  return [...of('floor', floors), ...drawn, ...of('roof', roofs), ...of('ceiling', ceilings)];
}

export interface SwappedTypes {
  changed: number;
  thickness: { after: number | null }; // mm; null without a type
}

/// Gives elements another type, or none with an empty key.
export const swapElementType = (guids: readonly string[], key: string) =>
  op((w) => {
    const elements = typedElements(w).filter(({ guid }) => guids.includes(guid));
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
  const storeys = new Set<number>();
  for (const { guid, drawn } of elements) {
    if (drawn) changeDrawnFloorIn(w, guid, changes);
    else {
      const { storey } = updateDerived(w, guid, changes);
      if (storey !== null) storeys.add(storey);
    }
  }
  for (const storey of storeys) syncDerived(w, storey);
}

/// Writes a type. The elements that have it, and those it is given to, follow.
export const saveElementType = (type: ElementType, assign: readonly string[] = []) =>
  op((w) => {
    const kind = kindOfKey(type.key) as ElementKind;
    const { id: typeId } = writeType(w, kind, type);
    const elements = typedElements(w).filter(({ guid, typeKey }) => typeKey === type.key || assign.includes(guid));
    retype(w, elements, type.key);
    const ids = elements.map(({ id }) => id);
    return { id: ids[0] ?? null, ids, typeId };
  });
