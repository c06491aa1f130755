/// What follows a change, within its undo step. This file knows the order; the rooms that have such elements put
/// their part in its place as they are loaded, and each writes only what differs.

import type { ModelWriter } from '../write/writer';
import { readLevels, type Level } from './levels';

type Step = (w: ModelWriter) => unknown;
const nothing: Step = () => undefined;

/// The steps after every change, by name and in their order. They bring the elements into step that hang on others
/// across storeys, each finding settled what it needs. A step costs next to nothing in a model without its elements.
export const steps = {
  groups: nothing, // model groups, with the storeys they touched
  bounds: nothing, // separators and area boundaries that follow something beside their storey's walls
  halfWalls: nothing,
  linings: nothing, // with the openings of the walls behind them
  floorAreas: nothing, // before the openings: an area's cut is one
  hatches: nothing,
  openings: nothing, // with the net quantities of what they cut
  headroomCuts: nothing, // when the floors above are as they will stay
  floorFalls: nothing,
  cutters: nothing,
  framing: nothing, // once walls, floors and roofs have their openings
  sweeps: nothing, // after the others: they are trimmed by all of them
  formulaTags: nothing,
  wallFinishes: nothing, // on the faces as they are now
  countertops: nothing, // over cabinets that came, went or moved
  devices: nothing, // tags of copied ones
  circuits: nothing, // cables between devices that moved
  floorHeating: nothing, // loops whose manifold moved
  wallsOnGround: nothing,
  notes: nothing, // tags and dimensions of what is gone
  wallSides: nothing, // last: what is cut out of walls is as it will stay
};

export function syncSpaces(w: ModelWriter): { groups: unknown; bounds: unknown; openings: unknown } {
  const results = Object.fromEntries(Object.entries(steps).map(([name, step]) => [name, step(w)]));
  return { groups: results.groups, bounds: results.bounds, openings: results.openings };
}

/// What follows a storey whose walls or levels changed: its rooms, and all that is laid by them.
export const ofStorey: ((w: ModelWriter, storey: number, levels: Level[]) => void)[] = [];

export function followStoreys(w: ModelWriter, storeys: Iterable<number>): void {
  const levels = readLevels(w);
  for (const storey of new Set(storeys)) if (levels.some(({ id }) => id === storey)) for (const follow of ofStorey) follow(w, storey, levels);
}
