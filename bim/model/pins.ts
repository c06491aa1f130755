/// Pinned elements keep their place, direction and sizes until they are unpinned, and can't be deleted. The
/// flag stands in a property set on the element.

import { refuse } from '../../base/refusal';
import type { ModelWriter } from '../write/writer';

const PIN_PSET = 'Orvane_Pin';

export function isPinned(w: ModelWriter, id: number): boolean {
  // most models have no pin at all, and tools ask for thousands of elements
  return w.index.hasText('IFCPROPERTYSET', 'Name', PIN_PSET) && w.readPset(id, PIN_PSET)?.Pinned === true;
}

/// Refuses a change of a pinned element.
export function pinGuard(w: ModelWriter, id: number): void {
  if (isPinned(w, id)) refuse('model.pin.err.prop', { name: w.read.str(w.read.a(id, 'Name')) || `#${id}` });
}

/// The same for a change of the named properties: none of them, no refusal.
export function pinGuardProps(w: ModelWriter, id: number, properties: readonly string[]): void {
  if (properties.length) pinGuard(w, id);
}

export function pinGuardGuid(w: ModelWriter, guid: string): void {
  const id = w.productByGuid(guid);
  if (id !== null) pinGuard(w, id);
}

/// Pins elements or takes their pins off, inside a run.
export function setPinned(w: ModelWriter, guids: Iterable<string>, pinned: boolean): number[] {
  const changed: number[] = [];
  for (const guid of guids) {
    const id = w.productByGuid(guid);
    if (id === null || isPinned(w, id) === pinned) continue;
    w.upsertPset(id, PIN_PSET, [['Pinned', 'IFCBOOLEAN', pinned]]);
    changed.push(id);
  }
  return changed;
}

export function pinnedGuidsIn(w: ModelWriter): Set<string> {
  const found = new Set<string>();
  for (const set of w.index.withText('IFCPROPERTYSET', 'Name', PIN_PSET)) {
    if (w.propsOf(set).Pinned?.value !== true) continue;
    for (const relation of w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition')) {
      for (const id of w.read.refs(w.read.a(relation, 'RelatedObjects'))) found.add(w.guidOf(id) ?? '');
    }
  }
  return found;
}

export function unpinAll(w: ModelWriter): number[] {
  return setPinned(w, pinnedGuidsIn(w), false);
}
