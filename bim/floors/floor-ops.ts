/// What a person does with drawn floors, each as one undo step.

import type { Point, Polygon } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { pinGuard } from '../model/pins';
import { readOpenings } from '../walls/openings/opening-records';
import { deleteOpenings } from '../walls/openings/opening-writer';
import { settleFor } from '../walls/settle';
import { deleteWalls } from '../walls/wall-edit';
import { readWalls } from '../walls/wall-model';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { storeyId } from '../write/elements';
import { assignType, thicknessOf } from '../assemblies/element-types';
import { overlapArea, polyProblem } from '../plan/geometry/space-geometry';
import { addDrawnFloor, changeDrawnFloorIn, findFloor, readDrawnFloors, writeFloorShape, writeOpening, type DrawnFloorChanges, type NewDrawnFloor } from './drawn-floors';
import { liesInside, outlineProblem, POLY_KEYS } from '../plan/geometry/floor-outline';

/**
 * Turns edits of drawn floors into operations that check their input, change the records and then
 * bring the floor's shape up to date. Where the shape is written here, the floor is looked up
 * again first, so that the writer gets the state after the change. Removals take lists of
 * GlobalIds and pass over those that match nothing.
 */
export const placeDrawnFloor = ({ storey, ...spec }: Omit<NewDrawnFloor, 'storey'> & { storey: string }) =>
  op((w) => {
    const problem = polyProblem(spec.points);
    if (problem) refuse(POLY_KEYS[problem]);
    const thickness = thicknessOf(w, 'floor', spec.typeKey, spec.thickness);
    const { id, guid } = addDrawnFloor(w, { ...spec, thickness, storey: storeyId(w, storey) });
    if (spec.typeKey) assignType(w, id, 'floor', spec.typeKey);
    writeFloorShape(w, findFloor(w, guid));
    return { id, ids: [id] };
  });

export const changeDrawnFloor = (guid: string, changes: DrawnFloorChanges) =>
  op((w) => {
    pinGuard(w, findFloor(w, guid).id);
    return changeDrawnFloorIn(w, guid, changes);
  });

export const removeDrawnFloors = (guids: readonly string[]) =>
  op((w) => {
    dropFloors(w, guids);
    return { id: null, ids: [] };
  });

function dropFloors(w: ModelWriter, guids: readonly string[]): void {
  const gone = readDrawnFloors(w).filter(({ guid }) => guids.includes(guid));
  // Openings are dropped with their floor so that none stays behind: a floor 10 with openings 11
  // and 12 gives 10, 11, 12.
  if (gone.length) w.dropProduct(gone.flatMap(({ id, openings }) => [id, ...openings.map((opening) => opening.id)]));
}

/// Removes drawn floors, walls, and doors and windows, whichever of them the GlobalIds name.
export const removeDrawn = (guids: readonly string[]) =>
  op((w) => {
    dropFloors(w, guids);
    const walls = readWalls(w).filter(({ guid }) => guids.includes(guid));
    // Openings in a wall that is itself being removed are left to deleteWalls.
    const openings = readOpenings(w).filter(({ guid, wallGuid }) => guids.includes(guid) && !guids.includes(wallGuid));
    const hosts = deleteOpenings(w, openings.map(({ guid }) => guid)).walls;
    const storeys = new Set(deleteWalls(w, walls.map(({ guid }) => guid)).storeys);
    // A wall that lost an opening but stays also needs settling, so its storey joins those of the
    // deleted walls. The set keeps a storey from being listed twice.
    for (const { storey, wallGuid } of openings) if (hosts.includes(wallGuid)) storeys.add(storey);
    settleFor(w, storeys, hosts);
    return { id: null, ids: [] };
  });

export const reshapeDrawnFloor = (guid: string, points: Polygon) =>
  op((w) => {
    const floor = findFloor(w, guid);
    pinGuard(w, floor.id);
    // The check gets the current openings too, since a new outline has to suit them as well as
    // itself.
    const problem = outlineProblem(points, floor.points, floor.openings);
    if (problem) refuse(problem);
    return changeDrawnFloorIn(w, guid, { points: [...points] });
  });

export const addFloorOpening = (guid: string, points: Polygon) => {
  // Copied before the operation is made, so later changes to the caller's array do not reach it.
  const outline = points.map(([x, y]): Point => [x, y]);
  return op((w) => {
    const floor = findFloor(w, guid);
    if (polyProblem(outline)) refuse('model.err.fl.shape');
    // Overlaps under 1 mm² are let through, so an opening may share an edge with its neighbour,
    // where the overlap is 0 apart from rounding.
    const clear = liesInside(outline, floor.points) && floor.openings.every((opening) => overlapArea(opening.points, outline) < 1);
    if (!clear) refuse('model.err.fl.hole');
    writeOpening(w, floor, outline);
    writeFloorShape(w, findFloor(w, guid));
    return { id: floor.id, ids: [floor.id] };
  });
};

export const removeFloorOpenings = (guids: readonly string[]) =>
  op((w) => {
    // The floors are collected before the drop, because afterwards their openings could no longer
    // be matched by GlobalId.
    const hosts = readDrawnFloors(w).filter(({ openings }) => openings.some((opening) => guids.includes(opening.guid)));
    const gone = hosts.flatMap(({ openings }) => openings).filter((opening) => guids.includes(opening.guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    // Each floor that lost an opening gets its shape written again from a fresh record, which
    // closes the hole.
    for (const { guid } of hosts) writeFloorShape(w, findFloor(w, guid));
    return { id: hosts[0]?.id ?? null, ids: hosts.map(({ id }) => id) };
  });
