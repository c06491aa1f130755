/// Dormers. Each stands on one side of a roof and cuts it there. It keeps its sizes and its place in the plan; its roof,
/// walls and window are made anew when the roof that carries it changes, and it goes with that roof.

import { along, cross, left, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { readLevels, type Level } from '../model/levels';
import { apply, applyDir, I4, invert, mul, type Matrix } from '../ifc/geometry/math';
import { pinGuard } from '../model/pins';
import { planMap } from '../model/storey-frames';
import { hanging } from '../walls/regen';
import { windowParts } from '../walls/openings/bodies';
import { openingType, openingTypeName } from '../walls/openings/opening-types';
import { STYLES } from '../walls/openings/solids';
import { cellMesh } from '../walls/shapes/cell-mesh';
import { addElement, addPart, elementsOf, partsOf, voidElement } from '../write/elements';
import { op, type OpResult, type Operation } from '../write/operation';
import { choice, fieldRows, flag, identifier, inUse, length, ownSet, readFields, real, shapeKey, size } from '../write/own-sets';
import { scaleT, type ModelWriter, type Point3 } from '../write/writer';
import { dormerShape, dormerWindow, type DormerShape, type DormerSpec } from './dormer-shape';
import { roofsOf } from './roof-windows';
import type { Carrying } from './roofs-of-others';

export const DORMER_PSET = 'Orvane_Dormer';
const CUT_PSET = 'Orvane_DormerCut';
const FIELDS = {
  roof: identifier('Roof'),
  kind: choice('Kind', 'gable', 'shed'),
  x: length('X', 0),
  y: length('Y', 0),
  width: length('Width', 0),
  height: length('Height', 0),
  pitch: real('PitchDegrees', 0, 6),
  overhang: length('Overhang', 0),
  wall: size('WallThickness', 0),
  window: flag('Window'),
  face: { ...real('Face', -1), type: 'IFCINTEGER' },
  edge: identifier('EdgeKey'), // the lasting name of that edge
  inset: length('Inset', null), // from it to the dormer's front
  key: identifier('ShapeKey'),
};

export interface Dormer extends DormerSpec {
  id: number;
  guid: string;
  storey: number | null;
  roof: string; // GlobalId
  window: boolean; // in its front
  face: number; // the edge of the outline whose side of the roof carries it
  edge?: string;
  inset?: number | null;
  key: string;
  parts: number[];
}

export const DORMER_DEFAULTS = { kind: 'gable' as DormerSpec['kind'], width: 1600, height: 1000, pitch: 30, overhang: 200, wall: 180, window: true };
const SHED_PITCH = 8; // degrees
export const usualPitch = (kind: DormerSpec['kind']): number => (kind === 'shed' ? SHED_PITCH : DORMER_DEFAULTS.pitch);

export function readDormers(w: ModelWriter): Dormer[] {
  if (!inUse(w, DORMER_PSET)) return [];
  return elementsOf(w, 'IFCROOF').flatMap((id) => {
    const set = ownSet(w, id, DORMER_PSET);
    if (!set) return [];
    const { x, y, pitch, wall, ...fields } = readFields(set, FIELDS);
    return [{
      ...fields,
      id,
      guid: w.guidOf(id) ?? '',
      storey: w.storeyOf(id),
      at: [x, y] as Point,
      pitch: pitch || DORMER_DEFAULTS.pitch,
      wall: wall || DORMER_DEFAULTS.wall,
      parts: partsOf(w, id),
    }];
  });
}

type Roofs = ReturnType<typeof roofsOf>;

/// A dormer's shape on its roof as that stands now. It refuses what has no place there.
function shapeOn(roofs: Roofs, roof: string, dormer: DormerSpec): { shape: DormerShape; placed: Carrying } {
  const placed = roofs(roof)?.placed ?? refuse('comforts.err.dormerroof');
  const shape = dormerShape(placed, dormer);
  return 'error' in shape ? refuse(shape.error) : { shape, placed };
}

/// How far a place lies inwards from an edge of the outline.
function insetAt({ outline: { poly } }: Carrying, edge: number, p: Point): number {
  const [a, b] = [poly[edge], poly[(edge + 1) % poly.length]];
  return cross(unit(sub(b, a)) ?? [1, 0], sub(p, a));
}

/// Where a dormer stands now: as far behind the wall under its eaves as it did, also when that wall has moved.
function behindEdge(placed: Carrying, { at, edge, inset }: Dormer): Point {
  const i = edge ? placed.keys.indexOf(edge) : -1;
  if (i < 0 || inset === undefined || inset === null) return at;
  const { poly } = placed.outline;
  const off = inset - insetAt(placed, i, at);
  return Math.abs(off) < 0.5 ? at : along(at, left(unit(sub(poly[(i + 1) % poly.length], poly[i])) ?? [1, 0]), off);
}

// Writing

const rowsFor = (w: ModelWriter, { at: [x, y], ...dormer }: Partial<Dormer> & Pick<Dormer, 'at'>) => fieldRows(w, FIELDS, { ...dormer, x, y });

/// Writes a dormer's parts and the cut in its roof, where they are not as they should be.
function writeDormer(w: ModelWriter, given: Dormer, roofs: Roofs, levels: readonly Level[] = readLevels(w)): { made: boolean; error?: string } {
  const found = roofs(given.roof);
  const storey = found?.roof.storey;
  if (!found?.placed || !storey) return { made: false, error: 'comforts.err.dormerroof' };
  const dormer = { ...given, at: given.key ? behindEdge(found.placed, given) : given.at };
  const shape = dormerShape(found.placed, dormer);
  if ('error' in shape) return { made: false, error: shape.error };
  const { wallsLv } = found.placed;
  const [roof, walls] = [shape.roof, shape.walls].map(cellMesh);
  const pane = dormer.window ? dormerWindow(dormer) : null;
  const key = shapeKey(dormer.guid, dormer.roof, roof.positions, walls.positions, pane, wallsLv.elevation, storey);
  if (key === dormer.key) return { made: false };

  // from the plan of the walls into that of the roof's storey
  const map = planMap(w, wallsLv.id, storey);
  const rise = wallsLv.elevation - (levels.find(({ id }) => id === storey)?.elevation ?? 0);
  const into = ([x, y, z]: Point3): Point3 => [...map([x, y]), z + rise] as Point3;
  const way = (d: Point): Point3 => {
    const [zero, to] = [map([0, 0]), map(d)];
    return [to[0] - zero[0], to[1] - zero[1], 0];
  };
  if (dormer.parts.length) w.dropProduct(dormer.parts);
  const part = (className: string, name: string, predefined: string, mesh: ReturnType<typeof cellMesh>): number => {
    const id = addPart(w, dormer.id, { className, name, predefined });
    const { type, items } = w.bodyItems({ type: 'mesh', positions: mesh.positions.flatMap((p) => [...into(p)]), indices: mesh.indices });
    w.setShape(id, [w.rep('body', 'Body', type, items)]);
    return id;
  };
  part('IFCSLAB', t('comforts.dormer.roof'), 'ROOF', roof);
  const standing = part('IFCWALL', t('comforts.dormer.walls'), 'STANDARD', walls);

  /// A box in the front: to the right, inwards and up from the foot of its middle.
  const [x, y, z] = into([...dormer.at, shape.foot]);
  const right = way(shape.u);
  const box = (x0: number, y0: number, z0: number, x1: number, y1: number, z1: number): number =>
    w.extrudeAt(w.profile([[x0, y0], [x1, y0], [x1, y1], [x0, y1]]), w.axisFrame([x, y, z + z0], [0, 0, 1], right), z1 - z0);
  if (pane) {
    const hole = voidElement(w, standing, { name: t('model.fl.opening') });
    w.setShape(hole, [w.rep('body', 'Body', 'SweptSolid', [box(-pane.width / 2, -50, pane.sill, pane.width / 2, dormer.wall + 50, pane.sill + pane.height)])]);
    const type = openingType(pane.width > pane.height * 1.1 ? 'win-slider' : 'win-fixed') ?? openingType('win-fixed');
    const window = addPart(w, dormer.id, { className: 'IFCWINDOW', name: type ? openingTypeName(type) : t('comforts.dormer.window'), predefined: 'WINDOW' });
    const solids = type ? windowParts(type, { width: pane.width, height: pane.height, face: 'right' }, dormer.wall) : [];
    const items = solids.flatMap((solid) => {
      if (!('box' in solid)) return [];
      const [x0, y0, z0, x1, y1, z1] = solid.box;
      const item = box(x0 - pane.width / 2, y0 + dormer.wall / 2, z0 + pane.sill, x1 - pane.width / 2, y1 + dormer.wall / 2, z1 + pane.sill);
      const { name, rgb, transparency } = STYLES[solid.style];
      w.styleItem(item, w.surfaceStyle(t(name), rgb, transparency));
      return [item];
    });
    w.setShape(window, [w.rep('body', 'Body', 'SweptSolid', items)]);
    const size = (mm: number) => w.T('IFCPOSITIVELENGTHMEASURE', w.round(w.u(mm)));
    w.write({ ...w.touch(window), OverallWidth: size(pane.width), OverallHeight: size(pane.height) });
    w.makeNamed('IFCRELFILLSELEMENT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingOpeningElement: w.H(hole), RelatedBuildingElement: w.H(window) });
  }
  cutRoof(w, dormer, found.roof.id, shape, roof.positions.map(([, , height]) => height + rise), map);
  const edge = found.placed.keys[shape.edge];
  w.upsertPset(dormer.id, DORMER_PSET, rowsFor(w, { at: dormer.at, key, face: shape.edge, ...(edge && { edge, inset: insetAt(found.placed, shape.edge, dormer.at) }) }));
  return { made: true };
}

const REACH = 100; // mm by which the cut passes the roof

function cutRoof(w: ModelWriter, { guid }: Dormer, roof: number, { cut, depth }: DormerShape, heights: readonly number[], map: (p: Point) => Point): void {
  const known = readCuts(w).find(({ dormer }) => dormer === guid)?.id;
  const stays = known !== undefined && w.hostIndex().voidHost.get(known) === roof;
  if (known !== undefined && !stays) w.dropProduct([known]);
  const id = stays ? known : voidElement(w, roof, { name: t('comforts.dormer') });
  const [low, high] = [Math.min(...heights) - 2 * depth - 2000, Math.max(...heights) + REACH];
  // roofs of other programs stand, and lean, in axes of their own
  const own = inOwnAxes(w, roof);
  const solid = own ? w.extrudeAt(w.profile(cut.map(map)), w.axisFrame(apply(own, 0, 0, low), applyDir(own, [0, 0, 1]), applyDir(own, [1, 0, 0])), high - low) : w.extrude(w.profile(cut.map(map)), low, high - low);
  w.setShape(id, [w.rep('body', 'Body', 'SweptSolid', [solid])]);
  if (!stays) w.upsertPset(id, CUT_PSET, [['Dormer', 'IFCIDENTIFIER', guid]]);
}

/// From the plan of a roof's storey into the roof's own axes, in millimetres; null where they are the same.
function inOwnAxes(w: ModelWriter, roof: number): Matrix | null {
  const own = scaleT(w.read.placement(w.read.r(roof, 'ObjectPlacement')), w.unitMm);
  const storey = w.storeyOf(roof);
  const matrix = storey === null ? null : mul(invert(own) ?? I4, w.storeyWorld(storey));
  return matrix?.every((value, i) => Math.abs(value - I4[i]) < 1e-6) ? null : matrix;
}

/// The cuts of all dormers, with whose they are.
const readCuts = (w: ModelWriter): { id: number; dormer: string }[] =>
  inUse(w, CUT_PSET) ? w.index.ofType('IFCOPENINGELEMENT').flatMap((id) => {
    const set = ownSet(w, id, CUT_PSET);
    return set ? [{ id, dormer: set.text('Dormer') }] : [];
  }) : [];

export interface NewDormer extends Partial<Omit<DormerSpec, 'at'>> {
  roof: string; // GlobalId
  at: Point;
  window?: boolean;
  guid?: string;
}

export function placeDormer({ roof, at: [x, y], guid, ...given }: NewDormer): Operation<OpResult> {
  const spec = { ...DORMER_DEFAULTS, pitch: usualPitch(given.kind ?? 'gable'), ...given, at: [x, y] as Point };
  return op((w) => {
    const roofs = roofsOf(w);
    const { shape } = shapeOn(roofs, roof, spec);
    const storey = roofs(roof)!.roof.storey ?? refuse('comforts.err.dormerroof');
    const made = addElement(w, { className: 'IFCROOF', storey, guid, name: t('comforts.dormer'), objectType: 'Dormer', predefined: spec.kind === 'shed' ? 'SHED_ROOF' : 'GABLE_ROOF' });
    const dormer: Dormer = { ...spec, ...made, roof, storey, face: shape.edge, key: '', parts: [] };
    w.upsertPset(made.id, DORMER_PSET, rowsFor(w, dormer));
    const { error } = writeDormer(w, dormer, roofs);
    if (error) refuse(error);
    return { id: made.id, ids: [made.id] };
  });
}

export type DormerChanges = Partial<DormerSpec & Pick<Dormer, 'window'>>;

export function changeDormer(guid: string, given: DormerChanges): Operation<OpResult> {
  const changes = structuredClone(given);
  return op((w) => {
    const old = readDormers(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    pinGuard(w, old.id);
    const kind = changes.kind ?? old.kind;
    const pitch = changes.pitch ?? (kind === old.kind ? old.pitch : usualPitch(kind));
    const next: Dormer = { ...old, ...changes, kind, pitch, key: '' };
    const roofs = roofsOf(w);
    const { shape } = shapeOn(roofs, next.roof, next);
    next.face = shape.edge;
    if (kind !== old.kind && w.v4) w.write({ ...w.touch(old.id), PredefinedType: w.E(kind === 'shed' ? 'SHED_ROOF' : 'GABLE_ROOF') });
    w.upsertPset(old.id, DORMER_PSET, rowsFor(w, next));
    const { error } = writeDormer(w, next, roofs);
    if (error) refuse(error);
    return { id: old.id, ids: [old.id] };
  });
}

/// Drops dormers with their parts and what they cut, and cuts whose dormer somebody deleted alone.
function dropDormers(w: ModelWriter, gone: readonly Dormer[], staying: readonly Dormer[]): number {
  const stay = new Set(staying.map(({ guid }) => guid));
  const ids = [...readCuts(w).flatMap(({ id, dormer }) => (stay.has(dormer) ? [] : [id])), ...gone.flatMap(({ id, parts }) => [...parts, id])];
  if (ids.length) w.dropProduct(ids);
  return ids.length;
}

export const removeDormers = (guids: readonly string[]): Operation<OpResult> =>
  op((w) => {
    const all = readDormers(w);
    const gone = all.filter(({ guid }) => guids.includes(guid));
    for (const { id } of gone) pinGuard(w, id);
    dropDormers(w, gone, all.filter((each) => !gone.includes(each)));
    return { id: null, ids: [] };
  });

/// Fits the dormers to their roofs again after these changed, and gives how many changed or could not. Only those go
/// whose roof is gone: one whose roof has no shape at the moment, or no room for it, stays as it was.
export function syncDormers(w: ModelWriter): number {
  const dormers = readDormers(w);
  const stands = ({ roof }: Dormer) => w.byGuid(roof) !== null;
  const standing = dormers.filter(stands);
  const dropped = dropDormers(w, dormers.filter((dormer) => !stands(dormer)), standing);
  if (!standing.length) return dropped;
  const roofs = roofsOf(w);
  const levels = readLevels(w);
  return dropped + standing.filter((dormer) => {
    const { made, error } = writeDormer(w, dormer, roofs, levels);
    return made || !!error;
  }).length;
}

hanging.push(syncDormers);
