/// Floors with an outline of their own, which do not follow the walls. They may have openings drawn into them,
/// falls to drains, a frame of joists or beams, and areas that stand higher or lower than the rest.

import { angleOf, anticlockwise, direction, perimeterOf, polygonArea, sub, type Point, type Polygon } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { addLaid } from '../assemblies/laid';
import type { ModelWriter } from '../write/writer';
import { addElement, elementsOf, setBody, voidElement } from '../write/elements';
import { choice, fieldRows, identifier, inUse, label, length, ownSet, points, readFields, size } from '../write/own-sets';
import { halfTurn } from './beam-block';
import { edgeItems, readAreaSettings, type FloorAreaSettings } from './floor-area-shape';
import { floorSolids, readFrame, writeBB, writeFramePset, type FloorFrame } from './framing';

export type FloorUse = 'floor' | 'landing' | 'roof' | 'area';

export interface FloorOpening {
  id: number;
  guid: string;
  points: Point[];
}

export interface DrawnFloor {
  id: number;
  guid: string;
  storey: number | null;
  points: Point[]; // anticlockwise
  kind: 'concrete' | 'wood';
  use: FloorUse;
  thickness: number; // mm
  offset: number; // of the top above the storey
  area: number; // mm², openings not deducted
  openings: FloorOpening[];
  typeKey: string;
  fa: FloorAreaSettings | null; // of a raised or sunk area
  frame: FloorFrame | null; // never with a type
}

export const DRAWN_PSET = 'Orvane_Floor';
export const OPENING_PSET = 'Orvane_FloorOpening';
const FIELDS = {
  points: points('Points'),
  kind: choice('Kind', 'wood', 'concrete'),
  use: label('Use'),
  thickness: size('Thickness', 0),
  offset: length('Offset', 0),
  typeKey: identifier('TypeKey'),
};

/// An opening reaches this far beyond both faces of what it cuts.
const PROUD = 10; // mm

export const useOf = (value: unknown): FloorUse => (value === 'landing' || value === 'roof' || value === 'area' ? value : 'floor');

export function readDrawnFloors(w: ModelWriter, storey: number | null = null): DrawnFloor[] {
  if (!inUse(w, DRAWN_PSET)) return [];
  const found: DrawnFloor[] = [];
  for (const id of elementsOf(w, 'IFCSLAB', storey)) {
    const set = ownSet(w, id, DRAWN_PSET);
    if (!set) continue;
    const fields = readFields(set, FIELDS);
    found.push({
      ...fields,
      id,
      guid: w.guidOf(id) ?? '',
      storey: storey ?? w.storeyOf(id),
      use: useOf(fields.use),
      area: Math.abs(polygonArea(fields.points)),
      openings: openingsOf(w, id),
      fa: readAreaSettings(w, id),
      frame: fields.typeKey ? null : readFrame(w, id),
    });
  }
  return found;
}

function openingsOf(w: ModelWriter, floor: number): FloorOpening[] {
  return w.relationsOf(floor, 'IFCRELVOIDSELEMENT', 'RelatingBuildingElement').flatMap((relation) => {
    const id = w.read.r(relation, 'RelatedOpeningElement');
    const outline = id === undefined ? [] : (ownSet(w, id, OPENING_PSET)?.points('Points') ?? []);
    return outline.length >= 3 ? [{ id: id!, guid: w.guidOf(id!) ?? '', points: outline }] : [];
  });
}

export function findFloor(w: ModelWriter, guid: string): DrawnFloor {
  const id = w.byGuid(guid);
  const storey = id === null ? null : w.storeyOf(id);
  return (id !== null && readDrawnFloors(w, storey).find((floor) => floor.id === id)) || refuse('model.err.fl.none');
}

export interface NewDrawnFloor {
  storey: number;
  guid?: string;
  points: Polygon;
  kind?: string;
  use?: string;
  thickness?: number;
  offset?: number;
  typeKey?: string;
  frame?: FloorFrame | null;
}

export const DRAWN_THICKNESS = 200; // mm, when none is given

export function addDrawnFloor(w: ModelWriter, { storey, guid, frame, ...spec }: NewDrawnFloor): { id: number; guid: string } {
  const use = useOf(spec.use);
  const name = use === 'area' ? '' : t(`model.fl.${use}`);
  const made = addElement(w, { className: 'IFCSLAB', storey, guid, name, predefined: use === 'area' ? 'FLOOR' : use.toUpperCase() });
  const fields = {
    points: anticlockwise(spec.points),
    kind: spec.kind === 'wood' ? ('wood' as const) : ('concrete' as const),
    use,
    thickness: spec.thickness && spec.thickness > 0 ? spec.thickness : DRAWN_THICKNESS,
    offset: spec.offset ?? 0,
    typeKey: spec.typeKey ?? '',
  };
  w.upsertPset(made.id, DRAWN_PSET, fieldRows(w, FIELDS, fields));
  if (frame && !fields.typeKey) writeFramePset(w, made.id, frame);
  return made;
}

export type DrawnFloorChanges = Partial<Pick<DrawnFloor, 'points' | 'kind' | 'use' | 'thickness' | 'offset' | 'typeKey' | 'frame'>>;

/// Applies changes to a drawn floor and writes it again.
export function changeDrawnFloorIn(w: ModelWriter, guid: string, { frame, ...changes }: DrawnFloorChanges): { id: number; ids: number[] } {
  const { id } = findFloor(w, guid);
  const outline = changes.points ? { points: anticlockwise(changes.points) } : {};
  w.upsertPset(id, DRAWN_PSET, fieldRows(w, FIELDS, { ...changes, ...outline }));
  if (frame !== undefined) writeFramePset(w, id, frame);
  const floor = findFloor(w, guid);
  if (changes.thickness !== undefined || changes.offset !== undefined) for (const opening of floor.openings) shapeOpening(w, opening.id, floor, opening.points);
  writeFloorShape(w, floor);
  return { id, ids: [id] };
}

addLaid<DrawnFloor, DrawnFloorChanges>({ kind: 'floor', drawn: true, read: readDrawnFloors, change: (w, { guid }, changes) => void changeDrawnFloorIn(w, guid, changes), carrier: () => null });

/// Writes a floor's body, and its quantities without its openings, from the record.
export function writeFloorShape(w: ModelWriter, floor: DrawnFloor): void {
  const { id, thickness, openings } = floor;
  // the openings are elements that void the slab, so its own solids are whole
  const solids = floorSolids(w, floor.points, [], floor);
  setBody(w, id, [...solids, ...(floor.fa ? edgeItems(w, floor.points, { ...floor, fa: floor.fa }) : [])]);
  const holes = openings.map((opening) => opening.points);
  if (floor.frame?.construction === 'beamblock') writeBB(w, id, floor.points, holes, floor);
  const gross = Math.abs(polygonArea(floor.points));
  const net = holes.reduce((sum, hole) => sum - Math.abs(polygonArea(hole)), gross);
  w.upsertQto(id, 'Qto_SlabBaseQuantities', [
    ['Width', 'length', thickness],
    ['Perimeter', 'length', perimeterOf(floor.points)],
    ['GrossArea', 'area', gross],
    ['NetArea', 'area', net],
    ['GrossVolume', 'volume', gross * thickness],
    ['NetVolume', 'volume', net * thickness],
  ]);
}

/// Cuts an opening into a floor. Its outline is kept as drawn.
export function writeOpening(w: ModelWriter, floor: Pick<DrawnFloor, 'id' | 'offset' | 'thickness'>, outline: Polygon, guid?: string | null): number {
  const id = voidElement(w, floor.id, { name: t('model.fl.opening'), guid });
  shapeOpening(w, id, floor, outline);
  w.upsertPset(id, OPENING_PSET, [['Points', 'IFCTEXT', points('Points').write([...outline], w)]]);
  return id;
}

const shapeOpening = (w: ModelWriter, id: number, { offset, thickness }: Pick<DrawnFloor, 'offset' | 'thickness'>, outline: Polygon): void =>
  setBody(w, id, [w.extrude(w.profile(anticlockwise(outline)), offset - thickness - PROUD, thickness + 2 * PROUD)]);

/// Moves a floor with its openings through a map of plan points: a shift, a turn or a mirror.
export function xformDrawnFloor(w: ModelWriter, floor: DrawnFloor, map: (p: Point) => Point): void {
  const outline = anticlockwise(floor.points.map(map));
  w.upsertPset(floor.id, DRAWN_PSET, fieldRows(w, FIELDS, { points: outline }));
  const openings = floor.openings.map((opening) => ({ ...opening, points: anticlockwise(opening.points.map(map)) }));
  for (const opening of openings) {
    shapeOpening(w, opening.id, floor, opening.points);
    w.upsertPset(opening.id, OPENING_PSET, [['Points', 'IFCTEXT', points('Points').write(opening.points, w)]]);
  }
  const frame = floor.frame && { ...floor.frame, direction: turnedBy(map, floor.frame.direction) };
  if (frame) writeFramePset(w, floor.id, frame);
  writeFloorShape(w, { ...floor, points: outline, openings, frame });
}

/// Where a direction in degrees points after the map.
function turnedBy(map: (p: Point) => Point, degrees: number): number {
  const d = sub(map(direction((degrees * Math.PI) / 180)), map([0, 0]));
  return halfTurn((angleOf(d) * 180) / Math.PI);
}

export const shiftDrawnFloor = (w: ModelWriter, floor: DrawnFloor, dx: number, dy: number): void =>
  xformDrawnFloor(w, floor, ([x, y]) => [x + dx, y + dy]);
