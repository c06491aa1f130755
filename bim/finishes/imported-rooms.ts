/// Rooms that came with the file from another program have finishes, too. Their outlines are read from their bodies.

import { polygonArea, type Point } from '../../base/plane';
import type { Level } from '../model/levels';
import { foreignSpaces } from '../spaces/foreign-rooms';
import { importedShape } from '../spaces/imported-shape';
import type { ModelWriter } from '../write/writer';

export interface ListedRoom {
  id: number;
  guid: string;
  number: string;
  name: string;
  storey: number | null;
}

export interface RoomShape {
  poly: Point[];
  holes: Point[][];
  area: number; // mm²
  height: number; // mm
}

const collator = new Intl.Collator(undefined, { numeric: true });

export const importedRooms = (w: ModelWriter, levels: readonly Pick<Level, 'id'>[]): ListedRoom[] =>
  levels.flatMap(({ id: storey }) => {
    const text = (id: number, attribute: string) => w.read.str(w.read.a(id, attribute)) ?? '';
    return foreignSpaces(w, storey)
      .map((id) => ({ id, guid: text(id, 'GlobalId'), number: text(id, 'Name'), name: text(id, 'LongName'), storey }))
      .sort((a, b) => collator.compare(a.number, b.number));
  });

/// Nothing for a body that has no single outline.
export function shapeOfImported(w: ModelWriter, { id, storey }: ListedRoom): RoomShape | null {
  const shape = storey === null ? null : importedShape(w, storey, id);
  if (!shape) return null;
  const { poly, holes, height } = shape;
  return { poly: [...poly], holes: holes.map((hole) => [...hole]), height, area: holes.reduce((area, hole) => area - Math.abs(polygonArea(hole)), Math.abs(polygonArea(poly))) };
}

/// The rooms of a storey that have an outline.
export const importedOutlines = (w: ModelWriter, storey: number): { room: ListedRoom; shape: RoomShape }[] =>
  importedRooms(w, [{ id: storey }]).flatMap((room) => {
    const shape = shapeOfImported(w, room);
    return shape ? [{ room, shape }] : [];
  });
