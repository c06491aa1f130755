/// The rooms that a check looks at: those of the open model, or of the models that it is linked with. Who plans the
/// lighting of a building that somebody else has drawn has no walls of their own.

import { inPolygon, type Point } from '../../../base/plane';
import { apply, invert } from '../../ifc/geometry/math';
import { readLevels } from '../../model/levels';
import type { ModelWriter } from '../../write/writer';
import { roomsToHeat } from '../floorheat/layout';

export interface CheckRoom {
  key: string;
  name: string;
  storey: number;
  level: string; // its name
  poly: Point[]; // in the plan of its storey, mm
  holes: Point[][];
  floor: number; // mm above the storey
  link: string; // the name of the model that it is in; empty for the open one
}

/// A room of a linked model, in the open model's mm.
export interface RoomBeside {
  guid: string;
  name: string;
  poly: Point[];
  holes: Point[][];
  z: number;
  storey: number | null;
  level: string;
  linkName: string;
}

/// What the links answer when they are asked for rooms: of all of them, or of one by its id or name.
export type AskLinks = (which: string) => { rooms: readonly RoomBeside[]; links: readonly string[] };

export interface CheckRooms {
  rooms: CheckRoom[];
  from: 'model' | 'links';
  links: readonly string[]; // names of those that were read
  asked: string;
}

/// `asked` is "model", "links", a link's id or name, or "auto": the model's own, and without any those of its links.
export function roomsFor(w: ModelWriter, asked = 'auto', ask: AskLinks = () => ({ rooms: [], links: [] })): CheckRooms {
  const levels = readLevels(w);
  if (asked === 'model' || asked === 'auto') {
    const rooms = levels.flatMap((on) => roomsToHeat(w, on.id).map(({ key, name, poly, holes = [] }): CheckRoom => ({ key, name, storey: on.id, level: on.name, poly: poly as Point[], holes: holes as Point[][], floor: 0, link: '' })));
    if (rooms.length || asked === 'model') return { rooms, from: 'model', links: [], asked };
  }
  const { rooms, links } = ask(asked === 'auto' ? 'links' : asked);
  const placed = rooms.flatMap(({ guid, name, poly, holes, z, storey, level, linkName }, i): CheckRoom[] => {
    // what lies deeper than every storey belongs to the lowest
    const on = storey ?? levels.at(0)?.id;
    const back = on === undefined ? null : invert(w.storeyWorld(on));
    if (on === undefined || !back) return [];
    const inPlan = (points: readonly Point[]) => points.map(([x, y]) => apply(back, x, y, z).slice(0, 2) as Point);
    return [{ key: guid || `${linkName}#${i}`, name, storey: on, level, poly: inPlan(poly), holes: holes.map(inPlan), floor: apply(back, ...poly[0], z)[2], link: linkName }];
  });
  return { rooms: placed, from: 'links', links, asked };
}

/// Whether a point of a storey's plan lies in the room.
export const isWithin = ({ storey, poly, holes }: CheckRoom, on: number | null, p: Point): boolean => on === storey && inPolygon(poly, p) && !holes.some((hole) => inPolygon(hole, p));
