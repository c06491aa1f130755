/// Ceilings: coverings over a room, which follow its walls, or over an outline of their own.

import { labelPoint, type PlanLoop } from '../../../base/loops';
import { centroidOf, perimeterOf, polygonArea, type Point, type Polygon } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { outlineArea } from '../../model/measuring/methods';
import { ruleOf } from '../../model/measuring/setting';
import { addLaid, changeLaid } from '../../assemblies/laid';
import type { ModelWriter } from '../../write/writer';
import { addElement, bodyOutline, elementsOf, setBody } from '../../write/elements';
import { kept, setLines } from '../../write/kept';
import { loopOf } from '../../walls/loops/loop-follower';
import {
  choice, fieldRows, identifier, inUse, label, length, ownSet, points, readFields, real, shapeKey, size, type ValuesOf,
} from '../../write/own-sets';
import { crossesItself, overlapArea } from '../../plan/geometry/space-geometry';
import { loopIn } from '../../walls/loops/nearby-loops';
import type { StoreyLoops } from '../../walls/loops/storey-loops';

export const CEILING_PSET = 'Orvane_Ceiling';
const FIELDS = {
  x: length('SeedX', 0),
  y: length('SeedY', 0),
  key: identifier('ShapeKey'),
  mode: choice('Mode', 'room', 'outline'),
  points: points('Points'),
  height: length('Height', 0), // of the underside above the storey
  thickness: size('Thickness', 0),
  typeKey: identifier('TypeKey'),
  ceilingKind: label('Kind'), // "stretch" for a film between bars
  // the grid of tiles: a preset or "custom", its origin in plan, the tile and the turn
  pattern: label('Pattern'),
  gridX: length('GridX', null),
  gridY: length('GridY', null),
  gridU: size('GridU', null),
  gridV: size('GridV', null),
  gridAngle: real('GridAngle'), // degrees
  // stretch ceilings
  filmWidth: length('FilmWidth', null),
  shrink: real('Shrink', null),
  barLength: length('BarLength', null),
  drop: length('Drop', null),
  direction: label('Direction'),
};

export interface Ceiling extends Omit<ValuesOf<typeof FIELDS>, 'x' | 'y'> {
  id: number;
  guid: string;
  storey: number | null;
  seed: Point;
  parts: number[];
}

export type CeilingChanges = Partial<Omit<ValuesOf<typeof FIELDS>, 'x' | 'y' | 'key'>>;

export interface NewCeiling extends CeilingChanges {
  storey: number;
  guid?: string;
  seed?: Point; // in the room
}

const LEAST_AREA = 10_000; // mm²
export const CEILING_THICKNESS = 12.5; // mm, of a new ceiling without one

const readCeiling = kept<Omit<Ceiling, 'storey'> | null>(
  (w, id) => {
    const set = ownSet(w, id, CEILING_PSET);
    if (!set) return null;
    const { x, y, ...fields } = readFields(set, FIELDS);
    return { ...fields, id, guid: w.guidOf(id) ?? '', seed: [x, y], parts: [] };
  },
  (w, id) => setLines(w, id, CEILING_PSET),
);

export function readCeilings(w: ModelWriter, storey: number | null = null): Ceiling[] {
  if (!inUse(w, CEILING_PSET)) return [];
  return elementsOf(w, 'IFCCOVERING', storey).flatMap((id) => {
    const ceiling = readCeiling(w, id);
    return ceiling ? [{ ...ceiling, storey: storey ?? w.storeyOf(id) }] : [];
  });
}

/// Makes a ceiling without a body; deriving the storey again gives it one.
export function addCeiling(w: ModelWriter, { storey, guid, seed, ...fields }: NewCeiling): { id: number; guid: string } {
  if (!w.file.has(storey)) refuse('model.err.nolevel');
  const mode = fields.mode ?? (fields.points?.length ? 'outline' : 'room');
  const problem = mode === 'outline' ? outlineProblem(fields.points) : null;
  if (problem) refuse(problem);
  const [x, y] = seed ?? (fields.points ? labelPoint(fields.points) : [0, 0]);
  const thickness = fields.thickness || CEILING_THICKNESS;
  const made = addElement(w, { className: 'IFCCOVERING', storey, guid, name: t('model.ceiling'), predefined: 'CEILING' });
  w.upsertPset(made.id, CEILING_PSET, fieldRows(w, FIELDS, { ...fields, mode, thickness, x, y }));
  return made;
}

export function changeCeiling(w: ModelWriter, ceiling: Ceiling, changes: CeilingChanges): void {
  const problem = changes.points ? outlineProblem(changes.points) : null;
  if (problem) refuse(problem);
  const mode = changes.points ? 'outline' : changes.mode;
  w.upsertPset(ceiling.id, CEILING_PSET, fieldRows(w, FIELDS, { ...changes, ...(mode ? { mode } : {}) }));
}

addLaid<Ceiling, CeilingChanges>({ kind: 'ceiling', read: readCeilings, change: changeCeiling });
export const changeCeilings: (guids: string | readonly string[], changes: CeilingChanges) => ReturnType<typeof changeLaid> = changeLaid;

/// The plan loop that a ceiling covers, or nothing when its room is gone.
export function ceilingLoop(ceiling: Pick<Ceiling, 'mode' | 'points' | 'seed'>, loops: Pick<StoreyLoops, 'rooms'>): PlanLoop | undefined {
  return ceiling.mode === 'outline' ? ownLoop(ceiling.points) : loopIn(loops.rooms, ceiling.seed);
}

function ownLoop(poly: Point[]): PlanLoop | undefined {
  if (poly.length < 3) return undefined;
  return { poly, holes: [], area: Math.abs(polygonArea(poly)), perimeter: perimeterOf(poly), centroid: centroidOf(poly) };
}

/// Whether a ceiling covers a room: most of it lies under the ceiling.
export function covers(ceiling: Ceiling, loops: StoreyLoops, room: PlanLoop): boolean {
  const loop = ceilingLoop(ceiling, loops);
  return loop !== undefined && (loop === room || (ceiling.mode === 'outline' && overlapArea(loop, room) > room.area / 2));
}

/// Brings a ceiling in step with its loop. `moved` tells where the room went that held a point before.
export function followCeiling(w: ModelWriter, ceiling: Ceiling, loops: StoreyLoops, moved: (p: Point) => PlanLoop | undefined = () => undefined): boolean {
  let loop = ceilingLoop(ceiling, loops);
  if (ceiling.mode === 'room' && (!loop || keyOf(ceiling, loop) !== ceiling.key)) {
    loop = moved(ceiling.seed) ?? loopOf(loops.rooms, ceiling.seed, bodyOutline(w, ceiling.id));
  }
  return loop !== undefined && writeCeiling(w, ceiling, loop);
}

const keyOf = ({ height, thickness }: Pick<Ceiling, 'height' | 'thickness'>, { poly, holes }: PlanLoop) => shapeKey(poly, holes, height, thickness);

/// Writes a ceiling's body and quantities from its loop; false when they match already.
export function writeCeiling(w: ModelWriter, ceiling: Pick<Ceiling, 'id' | 'key' | 'height' | 'thickness'>, loop: PlanLoop): boolean {
  const key = keyOf(ceiling, loop);
  if (key === ceiling.key) return false;
  setBody(w, ceiling.id, [w.extrude(w.profileVoids(loop.poly, loop.holes), ceiling.height, ceiling.thickness)]);
  const gross = Math.abs(polygonArea(loop.poly));
  w.upsertQto(ceiling.id, 'Qto_CoveringBaseQuantities', [
    ['Width', 'length', ceiling.thickness],
    ['GrossArea', 'area', gross],
    ['NetArea', 'area', outlineArea(gross, loop.holes.map((hole) => Math.abs(polygonArea(hole))), ruleOf(w, 'finish.ceiling')).net],
  ]);
  const [x, y] = labelPoint(loop.poly, loop.holes);
  w.upsertPset(ceiling.id, CEILING_PSET, fieldRows(w, FIELDS, { x, y, key }));
  return true;
}

/// What is wrong with a ceiling outline drawn by its corners, as a text key.
export function outlineProblem(outline: Polygon | null | undefined): string | null {
  const good =
    Array.isArray(outline) &&
    outline.length >= 3 &&
    outline.every((point) => Array.isArray(point) && Number.isFinite(point[0]) && Number.isFinite(point[1])) &&
    Math.abs(polygonArea(outline)) >= LEAST_AREA &&
    !crossesItself(outline);
  return good ? null : 'model.err.ce.shape';
}
