/// Copied elements name lines of the model that they came from. A step that is done again makes its lines anew, under
/// other numbers; what was copied before then follows them, so that a paste finds types, materials and contexts again.

import type { StepValue } from '../../ifc/types';
import type { ElementsSnapshot } from '../../model/elements';
import type { Taken } from '../transform/copies';

type NewId = (id: number) => number;

/// The answer gives the elements with the numbers that the lines they name have at the moment.
export function followLines(taken: Taken, { now }: { now: NewId }): () => Taken {
  const named = new Set<number>();
  renamed(taken, (id) => (named.add(id), id));
  return () => ([...named].every((id) => now(id) === id) ? taken : renamed(taken, now));
}

function renamed(taken: Taken, now: NewId): Taken {
  const keys = <V>(map: ReadonlyMap<number, V>, value: (each: V) => V = (each) => each) => new Map([...map].map(([id, each]) => [now(id), value(each)]));
  return {
    ...taken,
    ids: taken.ids.map(now),
    groups: taken.groups.map(({ storey, snapshot }) => ({ storey: now(storey), snapshot: renamedSnapshot(snapshot, now) })),
    names: keys(taken.names),
    containers: keys(taken.containers, now),
    hosts: keys(taken.hosts),
    rooms: taken.rooms.map((room) => ({ ...room, id: now(room.id), storey: now(room.storey), sets: room.sets.map((set) => ({ ...set, def: now(set.def) })) })),
  };
}

function renamedSnapshot(snapshot: ElementsSnapshot, now: NewId): ElementsSnapshot {
  const value = (each: StepValue): StepValue => {
    if (Array.isArray(each)) return each.map(value);
    if (typeof each !== 'object' || each === null) return each;
    if ('typed' in each) return { ...each, value: value(each.value) };
    return 'ref' in each ? { ref: now(each.ref) } : each;
  };
  return {
    ...snapshot,
    ids: snapshot.ids.map(now),
    ...(snapshot.storey !== undefined && { storey: now(snapshot.storey) }),
    elements: snapshot.elements.map((element) => ({
      ...element,
      id: now(element.id),
      inside: element.inside && { ...element.inside, element: now(element.inside.element) },
      links: element.links.map((link) => ({ ...link, other: now(link.other) })),
      hangers: element.hangers.map(now),
      layers: element.layers.map(({ layer, item }) => ({ layer: now(layer), item: now(item) })),
    })),
    lines: new Map([...snapshot.lines].map(([id, line]) => [now(id), { ...line, params: line.params.map(value) }])),
  };
}
