/// Roofs over a building's outline. A roof belongs to the level whose walls carry it and follows them; it is
/// contained in the level above, where there is one.

import { labelPoint, loopAt, type PlanLoop } from '../../base/loops';
import { centroidOf, distance, inPolygon, mix, mul, perimeterOf, polygonArea, sub, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { addElement, elementsOf, storeyId } from '../write/elements';
import { levelAbove, readLevels, type Level } from '../model/levels';
import {
  fieldRows, flag, identifier, inUse, label, length, ownSet, readFields, real, shapeKey, size, text, type ValuesOf,
} from '../write/own-sets';
import { storeyLoops, type StoreyLoops } from '../walls/loops/storey-loops';
import { STYLES } from '../walls/openings/solids';
import { planMap } from '../model/storey-frames';
import { assignType, thicknessOf } from '../assemblies/element-types';
import { addLaid, changeLaid } from '../assemblies/laid';
import { aroundRoom, edgeKinds, formatEdges, higherEdges, parseEdges, presetEdges, type EdgeKind, type EdgeSetting, type RoofPreset } from './roof-edges';
import { roofPlan, type BuiltRoof, type PlannedEdge } from './roof-plan';
import { GLASS, glazingBars, isGlazed } from './glazed-roof';
import { barrelBands, readShape, shapeOfPset, shapeRows, type RoofShape } from './roof-shape';
import { depthOf, roofMesh } from './roof-solid';

export const ROOF_PSET = 'Orvane_Roof';
const FIELDS = {
  walls: identifier('Walls'), // GlobalId of the level whose walls carry it
  x: length('SeedX', 0),
  y: length('SeedY', 0),
  key: identifier('ShapeKey'),
  pitch: real('Pitch'), // degrees
  overhang: length('Overhang', 0),
  rake: length('Rake', null), // overhang at gables
  edges: text('Edges'),
  gables: label('Gables'), // an older form of `edges`: places in the outline
  thickness: size('Thickness', 0),
  plate: length('Plate', 0), // height of the eave line above the walls' level; 0 for the top of the walls
  fascia: length('Fascia', 0),
  soffit: flag('Soffit'),
  room: flag('Room'), // it covers the room at its seed alone, beside a higher part of the building
  typeKey: identifier('TypeKey'),
};

export interface Roof extends Omit<ValuesOf<typeof FIELDS>, 'x' | 'y' | 'gables'> {
  id: number;
  guid: string;
  storey: number | null; // that contains it
  seed: Point; // in the plan of the walls' level
  gables: number[];
  shape: RoofShape | null;
  parts: number[];
}

export const ROOF_DEFAULTS = { pitch: 35, overhang: 500, thickness: 250, fascia: 200, soffit: true };

export function readRoofs(w: ModelWriter, storey: number | null = null): Roof[] {
  if (!inUse(w, ROOF_PSET)) return [];
  return elementsOf(w, 'IFCROOF', storey).flatMap((id) => {
    const set = ownSet(w, id, ROOF_PSET);
    if (!set) return [];
    const { x, y, gables, ...fields } = readFields(set, FIELDS);
    const older = gables.split(',').filter(Boolean).map(Number).filter(Number.isInteger);
    const shape = shapeOfPset(set);
    // one of glass is as thin as that; what it was before stays in its set
    if (isGlazed(shape)) fields.thickness = GLASS;
    return [{ ...fields, id, guid: w.guidOf(id) ?? '', storey: storey ?? w.storeyOf(id), seed: [x, y], gables: older, shape, parts: [] }];
  });
}

// Geometry

const slopeOf = (degrees: number) => Math.tan((degrees * Math.PI) / 180);

/// The roof over an outline, in the plan of the walls' level, or null when its settings give none.
export function planOf(roof: Pick<Roof, 'pitch' | 'overhang' | 'shape'>, outline: readonly Point[], kinds: readonly EdgeKind[]): BuiltRoof | null {
  const { shape } = roof;
  const edges = kinds.map(({ kind, pitch, overhang }): PlannedEdge => {
    if (kind !== 'pitch' || !(pitch! > 0)) return { bands: null, overhang };
    if (shape?.kind !== 'mansard') return { bands: [{ to: Infinity, slope: slopeOf(pitch!) }], overhang };
    return { bands: [{ to: shape.brk, slope: slopeOf(shape.lower) }, { to: Infinity, slope: slopeOf(shape.upper) }], overhang };
  });
  const barrel = shape?.kind === 'barrel' && outline.length === 4 ? shape : null;
  if (barrel) {
    const long = [0, 1].map((i) => distance(outline[i], outline[i + 1]));
    const springs = (long[0] >= long[1] ? 0 : 1) ^ (barrel.springs === 'long' ? 0 : 1);
    const bands = barrelBands(barrel.rise, long[1 - springs]);
    edges.forEach((edge, i) => (edge.bands = i % 2 === springs ? bands : null));
    // an arc springs from the walls, so it has no eaves
    for (const edge of edges) if (edge.bands) edge.overhang = 0;
    return roofPlan(outline, edges, 0, bands[0].slope);
  }
  return roofPlan(outline, edges, roof.overhang, slopeOf(shape?.kind === 'mansard' ? shape.lower : roof.pitch));
}

/// The part of a building that a roof covers.
function coveredBy({ room, seed, edges }: Pick<Roof, 'room' | 'seed' | 'edges'>, loops: StoreyLoops): PlanLoop | null {
  if (!room) return loopAt(loops.outlines, seed) ?? null;
  const loop = loopAt(loops.rooms, seed);
  return loop ? loopRound(aroundRoom(loop.poly, loops.walls, parseEdges(edges))) : null;
}

const loopRound = (poly: Point[]): PlanLoop => ({ poly, holes: [], area: polygonArea(poly), perimeter: perimeterOf(poly), centroid: centroidOf(poly) });

export interface Cover {
  outline: PlanLoop;
  edges: Map<string, EdgeSetting> | null; // null when the preset doesn't fit the outline
  room: boolean;
}

/// What a new roof covers: the building round a place. Where a part of it goes on in the storey above and this place lies
/// beside that, as in a garage, only the room there, up to the wall of the higher part.
export function coverAt(seed: Point, preset: RoofPreset, loops: StoreyLoops, above: StoreyLoops | null): Cover | null {
  const outline = loopAt(loops.outlines, seed);
  const room = loopAt(loops.rooms, seed);
  if (!outline) return null;
  const higher = (above?.outlines ?? []).map(({ poly }) => poly);
  // no corner of it may lie under the storey above
  const middle = room && labelPoint(room.poly, room.holes);
  const isFree = middle && [middle, ...room.poly.map((corner) => mix(corner, middle, 0.02))].every((p) => !higher.some((poly) => inPolygon(poly, p)));
  const ends = isFree ? higherEdges(room.poly, loops.walls, higher) : null;
  if (!room || !ends?.size) return { outline, edges: presetEdges(outline.poly, loops.walls, preset), room: false };
  const poly = aroundRoom(room.poly, loops.walls, ends);
  // one slope falls away from the higher part
  const end = edgeKinds(poly, loops.walls, { pitch: 1, overhang: 0, edges: formatEdges(ends) }).findIndex(({ kind }) => kind === 'none');
  const far = end < 0 ? undefined : sub(mul(centroidOf(poly), 2), mix(poly[end], poly[(end + 1) % poly.length], 0.5));
  const edges = presetEdges(poly, loops.walls, preset, far);
  return { outline: loopRound(poly), edges: edges && new Map([...edges, ...ends]), room: true };
}

export interface PlacedRoof {
  roof: Roof;
  outline: PlanLoop; // of the building under it
  plan: BuiltRoof;
  wallsLv: Level;
  plate: number; // of the eave line above the walls' level
  keys: readonly string[]; // the names of the outline's edges
}

/// The plan of a roof as the walls under it stand now, or null. The walls reach halfway into the roof; at the height of
/// its upper face their outer edge would show.
export function placedRoof(roof: Roof, levels: readonly Level[], loopsOf: (storey: number) => StoreyLoops | null): PlacedRoof | null {
  const wallsLv = levels.find(({ guid }) => guid === roof.walls);
  const loops = wallsLv && loopsOf(wallsLv.id);
  const outline = loops && coveredBy(roof, loops);
  if (!outline) return null;
  const kinds = edgeKinds(outline.poly, loops.walls, roof);
  const plan = planOf(roof, outline.poly, kinds);
  if (!plan) return null;
  // a taller wall beside the house carries nothing of this roof
  const tops = loops.walls.filter(({ storey, a, b }) => storey === wallsLv.id && inPolygon(outline.poly, mix(a, b, 0.5))).map(({ baseOffset, height }) => baseOffset + height);
  const plate = roof.plate > 0 ? roof.plate : (tops.length ? Math.max(...tops) : wallsLv.height) + depthOf(plan, roof.thickness) / 2;
  return { roof, outline, plan, wallsLv, plate, keys: kinds.map(({ key }) => key) };
}

// Writing

/// Brings a roof in step with the walls that carry it. One whose outline is gone stays as it is.
export function followRoof(w: ModelWriter, roof: Roof, levels: readonly Level[], loopsOf: (storey: number) => StoreyLoops): boolean {
  const placed = placedRoof(roof, levels, loopsOf);
  const storey = levels.find(({ id }) => id === roof.storey);
  if (!placed || !storey) return false;
  const { outline, plan, wallsLv, plate } = placed;
  const z = wallsLv.elevation + plate - storey.elevation;
  const { shape } = roof;
  const bars = shape && isGlazed(shape) ? [shape.barsAlong, shape.barsAcross, shape.barW, shape.barD] : null;
  const key = shapeKey(plan.eave, plan.faces.map(({ slope, edge }) => [slope * 1000, edge]), roof.thickness, z, ...(bars ? [bars] : []));
  if (key === roof.key) return false;
  const mesh = roofMesh(plan, roof.thickness);
  const map = planMap(w, wallsLv.id, storey.id);
  const bodyOf = ({ positions, indices }: { positions: number[]; indices: number[] }) =>
    w.bodyItems({ type: 'mesh', positions: positions.flatMap((_, i) => (i % 3 ? [] : [...map([positions[i], positions[i + 1]]), positions[i + 2] + z])), indices });
  const { type, items } = bodyOf(mesh);
  if (bars) {
    const frame = bodyOf(glazingBars(plan, shape!)).items;
    for (const [style, those] of [[STYLES.glass, [...items]], [STYLES.frame, frame]] as const) {
      for (const item of those) w.styleItem(item, w.surfaceStyle(t(style.name), style.rgb, style.transparency));
    }
    items.push(...frame);
  }
  w.setShape(roof.id, [w.rep('body', 'Body', type, items)]);
  w.upsertQto(roof.id, 'Qto_RoofBaseQuantities', [
    ['GrossArea', 'area', mesh.area],
    ['NetArea', 'area', mesh.area],
    ['ProjectedArea', 'area', outline.area],
  ]);
  const [x, y] = labelPoint(outline.poly, outline.holes);
  w.upsertPset(roof.id, ROOF_PSET, fieldRows(w, FIELDS, { x, y, key }));
  return true;
}

export type RoofChanges = Partial<
  Pick<Roof, 'pitch' | 'overhang' | 'rake' | 'edges' | 'thickness' | 'plate' | 'fascia' | 'soffit' | 'typeKey' | 'shape'>
>;

export interface NewRoof extends RoofChanges {
  storey: string; // GlobalId of the level whose walls carry it
  seed: Point;
  preset?: RoofPreset;
}

function checkPitch({ pitch, shape }: RoofChanges): void {
  const fits = (degrees: number) => degrees > 1 && degrees < 89.5;
  if (pitch !== undefined && !fits(pitch)) refuse('roof.err.pitch');
  if (shape?.kind !== 'mansard') return;
  if (!fits(shape.lower) || !fits(shape.upper)) refuse('roof.err.pitch');
  if (shape.upper >= shape.lower) refuse('res.err.mansardpitch');
}

export function changeRoof(w: ModelWriter, roof: Roof, { shape, ...changes }: RoofChanges): void {
  checkPitch({ ...changes, shape });
  const shaped = shape === undefined ? [] : shapeRows(w, readShape(shape));
  w.upsertPset(roof.id, ROOF_PSET, [...fieldRows(w, FIELDS, changes), ...shaped]);
}

/// A roof is derived with the walls that carry it.
addLaid<Roof, RoofChanges>({ kind: 'roof', read: readRoofs, change: changeRoof, carrier: (w, { walls }) => w.byGuid(walls) });
export const changeRoofs: (guids: string | readonly string[], changes: RoofChanges) => ReturnType<typeof changeLaid> = changeLaid;

export function addRoof(w: ModelWriter, { storey, seed, preset = 'hip', shape, ...given }: NewRoof): { id: number; ids: number[] } {
  checkPitch({ ...given, shape });
  const walls = storeyId(w, storey);
  const levels = readLevels(w);
  const loops = storeyLoops(w, walls, levels);
  const above = levelAbove(levels, walls);
  const cover = coverAt(seed, preset, loops, above && given.edges === undefined ? storeyLoops(w, above.id, levels) : null) ?? refuse('model.err.nobuilding2');
  const { outline, room } = cover;
  if (roofsOver(w, walls, levels).some((roof) => loopAt([outline], roof.seed) || inPolygon(coveredBy(roof, loops)?.poly ?? [], seed))) refuse('model.err.roof.there');
  const edges = given.edges ?? formatEdges(cover.edges ?? refuse('model.err.roof.preset'));
  const { id } = addElement(w, { className: 'IFCROOF', storey: above?.id ?? walls, name: t('model.roof'), predefined: 'FREEFORM' });
  const thickness = thicknessOf(w, 'roof', given.typeKey, given.thickness) ?? ROOF_DEFAULTS.thickness;
  if (given.typeKey) assignType(w, id, 'roof', given.typeKey);
  const fields = { ...ROOF_DEFAULTS, ...given, thickness, edges, walls: storey, x: seed[0], y: seed[1], ...(room && { room }) };
  w.upsertPset(id, ROOF_PSET, [...fieldRows(w, FIELDS, fields), ...shapeRows(w, readShape(shape))]);
  const roof = readRoofs(w, above?.id ?? walls).find((each) => each.id === id);
  if (!roof || !followRoof(w, roof, levels, () => loops)) refuse('model.err.roof.shape');
  return { id, ids: [id] };
}

export const placeRoof = (spec: NewRoof) => op((w) => addRoof(w, spec));

/// The roofs that the walls of a storey carry. They stand in it or in a higher one: the next when they were made.
export function roofsOver(w: ModelWriter, storey: number, levels: readonly Level[]): Roof[] {
  const level = levels.find(({ id }) => id === storey);
  if (!level || !inUse(w, ROOF_PSET)) return [];
  return readRoofs(w).filter(({ walls }) => walls === level.guid);
}
