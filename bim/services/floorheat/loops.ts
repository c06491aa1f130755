/// Loops of underfloor heating in the model: each is one bent pipe with all that it was laid out with, joined to a pair of
/// outlets of its manifold.

import { bendsOf, filletPath, type HeatLoop, type Point3 } from '../../../engines/floorheat';
import { refuse } from '../../../base/refusal';
import { apply } from '../../ifc/geometry/math';
import { t } from '../../../shell/texts/i18n';
import { predefinedType } from '../../write/elements';
import { op } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { freePorts, readEquipment } from '../equipment/equipment';
import { linkTouching, portsOfParts, writePorts, type Joint } from '../runs/ports';
import { systemKind } from '../runs/systems';
import { assign, dropEmptySystems, readSystems, systemForKey } from '../runs/systems-in-file';

export const LOOP_PSET = 'Orvane_UfhLoop';

/// Pipes for floors: outside diameter and wall, mm.
export const FLOOR_PIPES: Record<string, { od: number; wall: number; label: string }> = {
  '14x2': { od: 14, wall: 2, label: '14 × 2' },
  '16x2': { od: 16, wall: 2, label: '16 × 2' },
  '17x2': { od: 17, wall: 2, label: '17 × 2' },
  '20x2': { od: 20, wall: 2, label: '20 × 2' },
  'pex-3/8': { od: 12.7, wall: 1.78, label: 'PEX 3/8"' },
  'pex-1/2': { od: 15.88, wall: 1.78, label: 'PEX 1/2"' },
  'pex-5/8': { od: 19.05, wall: 2.12, label: 'PEX 5/8"' },
};

export interface LoopSettings {
  size: string;
  spacing: number; // mm
  clearance: number; // from walls
  radius: number;
  maxLength: number;
  z: number; // of the pipe's middle above the storey
  pattern: string;
}

export function loopDefaults(metric: boolean): LoopSettings {
  const size = metric ? '16x2' : 'pex-1/2';
  const radius = Math.round(50 * FLOOR_PIPES[size].od) / 10;
  return metric
    ? { size, radius, spacing: 200, clearance: 100, maxLength: 100_000, z: 40, pattern: 'meander' }
    : { size, radius, spacing: 203.2, clearance: 101.6, maxLength: 91_440, z: 38.1, pattern: 'meander' };
}

export interface FloorLoop extends LoopSettings {
  id: number;
  guid: string;
  storey: number | null;
  points: Point3[];
  manifold: string; // GlobalId
  outlet: number;
  number: number;
  room: string;
  roomName: string;
  area: number; // m²
  length: number;
  covered: number;
}

function pointsOf(text: string): Point3[] | null {
  try {
    const found: unknown = JSON.parse(text);
    const sound = Array.isArray(found) && found.length > 1 && found.every((p: unknown) => Array.isArray(p) && p.length === 3 && p.every((value) => typeof value === 'number' && Number.isFinite(value)));
    return sound ? (found as Point3[]) : null;
  } catch {
    return null;
  }
}

export function readLoops(w: ModelWriter): FloorLoop[] {
  const ids = w.index.withText('IFCPROPERTYSET', 'Name', LOOP_PSET).flatMap((set) => w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))));
  return [...new Set(ids)]
    .flatMap((id): FloorLoop[] => {
      const set = ownSet(w, id, LOOP_PSET);
      const drawn = set && pointsOf(set.text('PointsMm'));
      if (!set || !drawn) return [];
      // it may have been moved since
      const [own, storey] = [w.read.r(id, 'ObjectPlacement'), w.read.r(w.storeyOfId(id) ?? 0, 'ObjectPlacement')];
      const matrix = own === undefined || storey === undefined ? null : w.relMatrix(storey, own);
      const points = matrix ? drawn.map(([x, y, z]): Point3 => apply(matrix, x, y, z)) : drawn;
      const number = (name: string) => set.number(name, 0);
      return [{
        id, guid: w.guidOf(id) ?? '', storey: w.storeyOfId(id), points,
        manifold: set.text('Manifold'), outlet: number('Outlet'), number: number('Number'), room: set.text('Room'), roomName: set.text('RoomName'),
        area: number('AreaM2'), spacing: number('SpacingMm'), size: set.text('PipeSize'), radius: number('BendRadiusMm'), length: number('LengthMm'), z: points[Math.floor(points.length / 2)][2],
        clearance: number('ClearanceMm'), maxLength: number('MaxLengthMm'), pattern: set.text('Pattern'), covered: number('CoveredShare'),
      }];
    })
    .sort((a, b) => a.manifold.localeCompare(b.manifold) || a.outlet - b.outlet);
}

/// The pipe's middle line: with true arcs, or with chords where the schema has none.
export function directrix(w: ModelWriter, points: readonly Point3[], radius: number): { curve: number; count: number } {
  if (!w.v4) {
    const { pts } = filletPath(points, radius);
    return { curve: w.polyline3(pts.map(([x, y, z]) => [x, y, z])), count: pts.length };
  }
  const list: Point3[] = [points[0]];
  const segments: { arc: boolean; at: number[] }[] = [];
  const add = (p: Point3) => list.push(p);
  const straight = (p: Point3) => {
    const last = list[list.length - 1];
    if (Math.hypot(p[0] - last[0], p[1] - last[1], p[2] - last[2]) > 0.01) segments.push({ arc: false, at: [list.length, add(p)] });
  };
  for (const { p0, mid, p1 } of bendsOf(points, radius).bends) {
    straight(p0);
    segments.push({ arc: true, at: [list.length, add(mid), add(p1)] });
  }
  straight(points[points.length - 1]);
  const CoordList = list.map((p) => p.map((mm) => w.round(w.u(mm))));
  const coordinates = w.makeNamed('IFCCARTESIANPOINTLIST3D', { CoordList });
  const curve = w.makeNamed('IFCINDEXEDPOLYCURVE', { Points: w.H(coordinates), Segments: segments.map(({ arc, at }) => w.T(arc ? 'IFCARCINDEX' : 'IFCLINEINDEX', at)), SelfIntersect: false });
  return { curve, count: list.length };
}

const TYPE = 'Underfloor heating pipe';

function typeOf(w: ModelWriter, name: string): number {
  const there = w.index.withText('IFCPIPESEGMENTTYPE', 'Name', name).find((type) => w.read.enm(w.read.a(type, 'PredefinedType')) === 'FLEXIBLESEGMENT');
  return there ?? w.makeNamed('IFCPIPESEGMENTTYPE', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(name), PredefinedType: predefinedType(w, 'IFCPIPESEGMENTTYPE', 'FLEXIBLESEGMENT') });
}

export interface LoopPlan {
  manifold: string; // GlobalId
  loops: readonly HeatLoop[];
  settings: LoopSettings;
  system?: string;
}

export const placeLoops = ({ manifold, loops, settings, system = 'hhw' }: LoopPlan) =>
  op((w) => {
    const eq = readEquipment(w).find(({ guid }) => guid === manifold) ?? refuse('mep.err.none');
    const storey = eq.storey ?? refuse('model.err.nolevel');
    const pipe = FLOOR_PIPES[settings.size] ?? refuse('mep.err.size');
    const first = readLoops(w).reduce((most, { number }) => Math.max(most, number), 0) + 1;
    const base = w.read.r(storey, 'ObjectPlacement') ?? null;
    const type = typeOf(w, `${TYPE} ${pipe.label}`);
    const style = w.surfaceStyle('Orvane underfloor heating', (systemKind('pipe', system)?.color ?? [196, 92, 40]).map((value) => value / 255));
    const ports: Joint[] = [];
    const ids = loops.map((loop, i) => {
      const globalId = w.gid();
      const id = w.makeNamed(w.v4 ? 'IFCPIPESEGMENT' : 'IFCFLOWSEGMENT', {
        GlobalId: globalId, OwnerHistory: w.ownerHistory(),
        Name: w.L(t('mep.ufh.loopname', { n: first + i, room: loop.roomName })), ObjectType: w.L(pipe.label),
        ObjectPlacement: w.H(w.placeAt(base, 0, 0, 0)),
        PredefinedType: w.v4 ? predefinedType(w, 'IFCPIPESEGMENT', 'FLEXIBLESEGMENT') : null,
      });
      w.noteGuid(globalId, id);
      w.contain(id, storey);
      w.relateType(id, type);
      const { curve } = directrix(w, loop.points, settings.radius);
      const size = (mm: number) => w.round(w.u(mm));
      const solid = w.makeNamed('IFCSWEPTDISKSOLID', { Directrix: w.H(curve), Radius: size(pipe.od / 2), InnerRadius: size(pipe.od / 2 - pipe.wall), ...(!w.v4 && { StartParam: 0, EndParam: filletPath(loop.points, settings.radius).pts.length - 1 }) });
      w.setShape(id, [w.rep('body', 'Body', 'AdvancedSweptSolid', [solid])]);
      w.styleItem(solid, style);
      w.upsertPset(id, LOOP_PSET, [
        ['PointsMm', 'IFCTEXT', JSON.stringify(loop.points.map((p) => p.map((mm) => w.round(mm, 2))))],
        ['Manifold', 'IFCLABEL', manifold], ['Outlet', 'IFCINTEGER', loop.outlet], ['Number', 'IFCINTEGER', first + i],
        ['Room', 'IFCLABEL', loop.room], ['RoomName', 'IFCLABEL', loop.roomName], ['AreaM2', 'IFCREAL', w.round(loop.area, 2)],
        ['SpacingMm', 'IFCREAL', loop.spacing], ['PipeSize', 'IFCLABEL', settings.size], ['BendRadiusMm', 'IFCREAL', settings.radius], ['LengthMm', 'IFCREAL', w.round(loop.length, 1)],
        ['ClearanceMm', 'IFCREAL', settings.clearance], ['MaxLengthMm', 'IFCREAL', settings.maxLength], ['Pattern', 'IFCLABEL', settings.pattern], ['CoveredShare', 'IFCREAL', w.round(loop.covered, 3)],
      ]);
      const [start, end] = [loop.points[0], loop.points[loop.points.length - 1]];
      const made = writePorts(w, id, [{ p: [...start], out: [0, 0, 1], flow: 'SINK', name: 'flow' }, { p: [...end], out: [0, 0, 1], flow: 'SOURCE', name: 'return' }], { kind: 'pipe', type: systemKind('pipe', system)?.type ?? 'HEATING' });
      ports.push({ id: made[0], p: [...start], part: id }, { id: made[1], p: [...end], part: id });
      return id;
    });
    assign(w, systemForKey(w, 'pipe', system), ids);
    linkTouching(w, ports, freePorts(w, [eq]));
    return { id: ids[0] ?? null, ids };
  });

export const removeLoops = (guids: readonly string[]) =>
  op((w) => {
    const gone = readLoops(w).filter(({ guid }) => guids.includes(guid)).map(({ id }) => id);
    if (!gone.length) return { id: null, ids: [] };
    const systems = new Set(readSystems(w).map(({ id }) => id));
    for (const id of gone) for (const relation of w.relationsOf(id, 'IFCRELASSIGNSTOGROUP', 'RelatedObjects')) if (systems.has(w.read.r(relation, 'RelatingGroup') ?? 0)) w.takeFrom(relation, 'RelatedObjects', id);
    w.dropProduct([...portsOfParts(w, gone), ...gone]);
    dropEmptySystems(w);
    return { id: null, ids: [] };
  });
