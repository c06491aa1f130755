/// Floors laid by room or by building: slabs that take their outline from the storey's loops and follow the
/// walls. Floors with an outline of their own are in `drawn-floors.ts`.

import { labelPoint, loopAt, type PlanLoop } from '../../base/loops';
import { polygonArea, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { addLaid, changeLaid } from '../assemblies/laid';
import type { ModelWriter } from '../write/writer';
import { addElement, bodyOutline, elementsOf, setBody } from '../write/elements';
import { kept, setLines } from '../write/kept';
import { loopOf } from '../walls/loops/loop-follower';
import { choice, fieldRows, identifier, inUse, label, length, ownSet, readFields, shapeKey, size, type ValuesOf } from '../write/own-sets';
import { loopIn } from '../walls/loops/nearby-loops';
import type { StoreyLoops } from '../walls/loops/storey-loops';
import { floorSolids, FRAME_PSET, readFrame, writeBB, writeFramePset, type FloorFrame } from './framing';

/**
 * Its presence marks a slab as one of these floors: `readLoopFloor` gives null for a slab without
 * this set.
 */
export const FLOOR_PSET = 'Orvane_RoomFloor';
const FIELDS = {
  x: length('SeedX', 0),
  y: length('SeedY', 0),
  key: identifier('ShapeKey'),
  mode: choice('Mode', 'room', 'building'),
  kind: label('Kind'), // "concrete" or "wood"
  thickness: size('Thickness', 0),
  offset: length('Offset', 0), // of the top above the storey
  typeKey: identifier('TypeKey'),
};

/**
 * `x` and `y` become `seed`, the point by which `floorLoop` finds the floor's loop again. `key`
 * describes the shape that the body was last made from.
 */
export interface LoopFloor extends Omit<ValuesOf<typeof FIELDS>, 'x' | 'y'> {
  id: number;
  guid: string;
  storey: number | null;
  seed: Point;
  frame: FloorFrame | null;
  parts: number[];
}

/**
 * The seed and the key are left out because `followFloor` writes them itself when it makes the
 * body.
 */
export type FloorChanges = Partial<Pick<LoopFloor, 'mode' | 'kind' | 'thickness' | 'offset' | 'typeKey' | 'frame'>>;

export interface NewLoopFloor extends FloorChanges {
  storey: number;
  guid?: string;
  seed: Point;
}

export const FLOOR_THICKNESS = 200; // mm, of a new floor without one

/**
 * Storey and frame don't come from this set, so `readLoopFloors` adds them to a copy of the record
 * on each call.
 */
const readLoopFloor = kept<Omit<LoopFloor, 'storey' | 'frame'> | null>(
  (w, id) => {
    const set = ownSet(w, id, FLOOR_PSET);
    if (!set) return null;
    const { x, y, ...fields } = readFields(set, FIELDS);
    return { ...fields, id, guid: w.guidOf(id) ?? '', seed: [x, y], parts: [] };
  },
  (w, id) => setLines(w, id, FLOOR_PSET),
);

/**
 * With null it reads the floors of all storeys and looks up the storey of each.
 */
export function readLoopFloors(w: ModelWriter, storey: number | null = null): LoopFloor[] {
  if (!inUse(w, FLOOR_PSET)) return [];
  const framed = inUse(w, FRAME_PSET);
  return elementsOf(w, 'IFCSLAB', storey).flatMap((id) => {
    const floor = readLoopFloor(w, id);
    if (!floor) return [];
    // A floor with a type reads as having no frame, even where a frame set of its own is written
    // on it.
    return [{ ...floor, frame: floor.typeKey || !framed ? null : readFrame(w, id), storey: storey ?? w.storeyOf(id) }];
  });
}

/// Makes a floor without a body; deriving the storey again gives it one.
export function addFloor(w: ModelWriter, { storey, guid, seed: [x, y], frame, ...fields }: NewLoopFloor): { id: number; guid: string } {
  if (!w.file.has(storey)) refuse('model.err.nolevel');
  const made = addElement(w, { className: 'IFCSLAB', storey, guid, name: t('model.floor'), predefined: 'FLOOR' });
  // A thickness of 0 counts as none here, so it becomes 200 too.
  const thickness = fields.thickness || FLOOR_THICKNESS;
  // The order matters: a given kind replaces "concrete", while the thickness worked out above
  // replaces the given one. No shape key is written, which leaves the first body to `followFloor`.
  w.upsertPset(made.id, FLOOR_PSET, fieldRows(w, FIELDS, { kind: 'concrete', ...fields, thickness, x, y }));
  if (frame) writeFramePset(w, made.id, frame);
  return made;
}

/**
 * Writes settings only. The body follows when `followFloor` next finds that thickness, offset or
 * frame no longer agree with the stored key.
 */
export function changeLoopFloor(w: ModelWriter, floor: LoopFloor, { frame, ...changes }: FloorChanges): void {
  w.upsertPset(floor.id, FLOOR_PSET, fieldRows(w, FIELDS, changes));
  // Undefined leaves the frame as it is; null is passed on as a change.
  if (frame !== undefined) writeFramePset(w, floor.id, frame);
}

addLaid<LoopFloor, FloorChanges>({ kind: 'floor', read: readLoopFloors, change: changeLoopFloor });
export const changeFloors: (guids: string | readonly string[], changes: FloorChanges) => ReturnType<typeof changeLaid> = changeLaid;

const loopsFor = (floor: Pick<LoopFloor, 'mode'>, loops: StoreyLoops) => (floor.mode === 'building' ? loops.outlines : loops.rooms);

export const floorLoop = (floor: Pick<LoopFloor, 'mode' | 'seed'>, loops: StoreyLoops): PlanLoop | undefined => loopIn(loopsFor(floor, loops), floor.seed);

/// The floor under a room: its own, else the building's.
export function floorOf(loops: StoreyLoops, room: PlanLoop, floors: readonly LoopFloor[]): LoopFloor | null {
  // Compares by identity, so `room` has to come from the same `loops` object.
  const own = floors.find((floor) => floor.mode === 'room' && floorLoop(floor, loops) === room);
  if (own) return own;
  const seed = labelPoint(room.poly, room.holes);
  // A building's floor counts if its outline holds the room's label point.
  return floors.find((floor) => floor.mode === 'building' && loopAt([floorLoop(floor, loops)].filter((loop) => !!loop), seed)) ?? null;
}

/// Brings a floor in step with its loop and its settings. `moved` tells where the room went that held a point before.
export function followFloor(w: ModelWriter, floor: LoopFloor, loops: StoreyLoops, moved: (p: Point) => PlanLoop | undefined = () => undefined): boolean {
  // Thickness, offset and frame are part of the key, so changing one of them makes the body again
  // even where no wall moved.
  const key = (loop: PlanLoop) => shapeKey(loop.poly, loop.holes, floor.thickness, floor.offset, floor.frame);
  let loop = floorLoop(floor, loops);
  // The seed alone can mislead once walls have moved. If its loop doesn't match the stored key,
  // the room named by `moved` comes first, then the loop that `loopOf` finds from the seed and the
  // old body's outline.
  if (!loop || key(loop) !== floor.key) {
    const room = floor.mode === 'room' ? moved(floor.seed) : undefined;
    loop = room ?? loopOf(loopsFor(floor, loops), floor.seed, bodyOutline(w, floor.id));
  }
  // Without a loop the floor keeps its last body and quantities.
  if (!loop || key(loop) === floor.key) return false;

  const { poly, holes, area } = loop;
  const { id, thickness } = floor;
  setBody(w, id, floorSolids(w, poly, holes, floor));
  if (floor.frame?.construction === 'beamblock') writeBB(w, id, poly, holes, floor);
  // Gross figures ignore holes: a loop of 5000 by 4000 mm, 200 thick, gives 20,000,000 mm² and
  // 4,000,000,000 mm³ whatever is cut out of it. Net figures use the loop's own area.
  w.upsertQto(id, 'Qto_SlabBaseQuantities', [
    ['Width', 'length', thickness],
    ['Perimeter', 'length', loop.perimeter],
    ['GrossArea', 'area', Math.abs(polygonArea(poly))],
    ['NetArea', 'area', area],
    ['GrossVolume', 'volume', Math.abs(polygonArea(poly)) * thickness],
    ['NetVolume', 'volume', area * thickness],
  ]);
  // The seed moves to the label point of the new loop, so the next search starts from the present
  // shape. The key goes with it, and a second call without changes returns false.
  const [x, y] = labelPoint(poly, holes);
  w.upsertPset(id, FLOOR_PSET, fieldRows(w, FIELDS, { x, y, key: key(loop) }));
  return true;
}

