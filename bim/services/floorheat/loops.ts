/// Loops of underfloor heating in the model: each is one bent pipe with all that it was laid out with, joined to a pair of
/// outlets of its manifold.

import { bendsOf, filletPath, type HeatLoop, type Point3 } from '../../../engines/floorheat';
import { refuse } from '../../../base/refusal';
import { apply } from '../../ifc/geometry/math';
import { t } from '../../../shell/texts/i18n';
import { predefinedType } from '../../write/elements';
import { op } from '../../write/operation';
import { inUse, ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { steps } from '../../model/following';
import { freePorts, portsAt, readEquipment } from '../equipment/equipment';
import { connectionsOf, linkTouching, movePorts, portsOfParts, TOUCHING, writePorts, type Joint } from '../runs/ports';
import { systemKind } from '../runs/systems';
import { assign, dropEmptySystems, readSystems, systemForKey } from '../runs/systems-in-file';

/**
 * The name of this property set is what marks a product as a loop: readLoops finds loops by it,
 * and the step that leads them to their manifold does nothing in a model without it. Under another
 * name, loops already in files would no longer be found.
 */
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
  /**
   * A key of FLOOR_PIPES, such as '16x2'. A key that is not in that table is refused when the pipe
   * is written.
   */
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
  // Five times the outside diameter, rounded to a tenth of a millimetre: 16 gives 800 / 10 = 80,
  // and 15.88 gives 794 / 10 = 79.4.
  const radius = Math.round(50 * FLOOR_PIPES[size].od) / 10;
  return metric
    ? { size, radius, spacing: 200, clearance: 100, maxLength: 100_000, z: 40, pattern: 'meander' }
    : { size, radius, spacing: 203.2, clearance: 101.6, maxLength: 91_440, z: 38.1, pattern: 'meander' };
}

export interface FloorLoop extends LoopSettings {
  id: number;
  guid: string;
  storey: number | null;
  /**
   * In mm, in the storey's coordinates, running from the flow outlet to the return outlet. The
   * ports, the joints and the new leads all count on the first point being the flow end and the
   * last the return end.
   */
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

/**
 * Gives null for text that is no JSON, for fewer than two points and for a point without exactly
 * three finite numbers. So '[[0,0,40]]' is turned down, since one point makes no line, and callers
 * may read the first and the last point unchecked.
 */
function pointsOf(text: string): Point3[] | null {
  try {
    const found: unknown = JSON.parse(text);
    const sound = Array.isArray(found) && found.length > 1 && found.every((p: unknown) => Array.isArray(p) && p.length === 3 && p.every((value) => typeof value === 'number' && Number.isFinite(value)));
    return sound ? (found as Point3[]) : null;
  } catch {
    return null;
  }
}

/**
 * Goes from the property sets through their relations to the products. A product whose points
 * can't be read is left out, so the steps that build on this list don't touch it. The result is
 * sorted by manifold, then by outlet.
 */
export function readLoops(w: ModelWriter): FloorLoop[] {
  const ids = w.index.withText('IFCPROPERTYSET', 'Name', LOOP_PSET).flatMap((set) => w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))));
  // A product may be reached through more than one relation, and it must count once.
  return [...new Set(ids)]
    .flatMap((id): FloorLoop[] => {
      const set = ownSet(w, id, LOOP_PSET);
      const drawn = set && pointsOf(set.text('PointsMm'));
      if (!set || !drawn) return [];
      // it may have been moved since
      const [own, storey] = [w.read.r(id, 'ObjectPlacement'), w.read.r(w.storeyOfId(id) ?? 0, 'ObjectPlacement')];
      // The stored points don't change when the pipe is moved, so the pipe's placement relative to
      // its storey is worked into them here. If either placement is missing, the points are taken
      // as drawn.
      const matrix = own === undefined || storey === undefined ? null : w.relMatrix(storey, own);
      const points = matrix ? drawn.map(([x, y, z]): Point3 => apply(matrix, x, y, z)) : drawn;
      const number = (name: string) => set.number(name, 0);
      // The height is read from the point in the middle of the list, because the ends stand up at
      // the outlets: with 9 points it is the one at index 4. Numbers missing from the set come
      // back as 0.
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
  // Returns the new length of the list, which is the index of the added point counted from 1, as
  // IFC counts.
  const add = (p: Point3) => list.push(p);
  const straight = (p: Point3) => {
    const last = list[list.length - 1];
    // A straight shorter than 0.01 mm is skipped, as where one bend ends at the start of the next.
    // Its point isn't added either, so the next segment goes on from the last point and the curve
    // stays whole. The list's length has to be read before add runs, as it is the index of the
    // segment's start.
    if (Math.hypot(p[0] - last[0], p[1] - last[1], p[2] - last[2]) > 0.01) segments.push({ arc: false, at: [list.length, add(p)] });
  };
  for (const { p0, mid, p1 } of bendsOf(points, radius).bends) {
    straight(p0);
    // An arc takes three indices: the point reached so far, one on the arc and its end.
    segments.push({ arc: true, at: [list.length, add(mid), add(p1)] });
  }
  straight(points[points.length - 1]);
  const CoordList = list.map((p) => p.map((mm) => w.round(w.u(mm))));
  const coordinates = w.makeNamed('IFCCARTESIANPOINTLIST3D', { CoordList });
  // Each segment starts at the index where the one before it ended. A path with one bend has five
  // points and the segments [1, 2], [2, 3, 4] and [4, 5].
  const curve = w.makeNamed('IFCINDEXEDPOLYCURVE', { Points: w.H(coordinates), Segments: segments.map(({ arc, at }) => w.T(arc ? 'IFCARCINDEX' : 'IFCLINEINDEX', at)), SelfIntersect: false });
  return { curve, count: list.length };
}

const TYPE = 'Underfloor heating pipe';

function typeOf(w: ModelWriter, name: string): number {
  // A type of the same name is shared between loops, but one with another predefined type is
  // passed over and a new one made.
  const there = w.index.withText('IFCPIPESEGMENTTYPE', 'Name', name).find((type) => w.read.enm(w.read.a(type, 'PredefinedType')) === 'FLEXIBLESEGMENT');
  return there ?? w.makeNamed('IFCPIPESEGMENTTYPE', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(name), PredefinedType: predefinedType(w, 'IFCPIPESEGMENTTYPE', 'FLEXIBLESEGMENT') });
}

/// The pipe's body along its points.
function writeBody(w: ModelWriter, id: number, points: readonly Point3[], { size, radius }: Pick<LoopSettings, 'size' | 'radius'>, style: number): void {
  const { od, wall } = FLOOR_PIPES[size] ?? refuse('mep.err.size');
  const { curve } = directrix(w, points, radius);
  const mm = (value: number) => w.round(w.u(value));
  // A 16 × 2 pipe gets radius 8 and inner radius 6. The older schema demands start and end
  // parameters, and a polyline's run from 0 to its number of points less one, so 12 points end at
  // 11. The fillet must be made with the same radius as in directrix, or the end would not fit the
  // curve.
  const solid = w.makeNamed('IFCSWEPTDISKSOLID', { Directrix: w.H(curve), Radius: mm(od / 2), InnerRadius: mm(od / 2 - wall), ...(!w.v4 && { StartParam: 0, EndParam: filletPath(points, radius).pts.length - 1 }) });
  w.setShape(id, [w.rep('body', 'Body', 'AdvancedSweptSolid', [solid])]);
  w.styleItem(solid, style);
}

/**
 * Colours are kept as 0 to 255 and the style takes shares of 1. A system without a colour of its
 * own gets the one given here.
 */
const styleFor = (w: ModelWriter, system: string) => w.surfaceStyle('Orvane underfloor heating', (systemKind('pipe', system)?.color ?? [196, 92, 40]).map((value) => value / 255));

/**
 * Used both for new loops and for those led anew, so the text keeps the form that pointsOf reads:
 * mm with two decimals, whatever the model's unit.
 */
const pointRow = (w: ModelWriter, points: readonly Point3[]) => ['PointsMm', 'IFCTEXT', JSON.stringify(points.map((p) => p.map((mm) => w.round(mm, 2))))] as const;

/**
 * Expects the ports in the order in which they were written, flow first and return second, to pair
 * them with the first and the last point.
 */
const joints = ([start, end]: readonly number[], points: readonly Point3[], part: number): Joint[] => [{ id: start, p: [...points[0]], part }, { id: end, p: [...points[points.length - 1]], part }];

/// The first leg from the outlet's new place: straight down to the floor and on to where the pipe went from there.
function ledTo(points: readonly Point3[], [x, y, z]: readonly number[]): Point3[] {
  // The second point is the foot of the old lead, so its height is that of the pipe in the floor.
  const floor = points[1][2];
  const rest = points.slice(2);
  // The old outlet and its foot are dropped. With (0,0,500), (0,0,40), (300,0,40), (300,900,40)
  // and a new outlet at (100,0,500), the path becomes (100,0,500), (100,0,40), (300,0,40),
  // (300,900,40). If fewer than two points would be left, the old foot is kept.
  return [[x, y, z], [x, y, floor], ...(rest.length > 1 ? rest : points.slice(1))];
}

/// Loops whose outlets stand elsewhere now get new leads to them; what lies in their rooms stays.
steps.floorHeating = (w) => {
  if (!inUse(w, LOOP_PSET)) return;
  const pieces = new Map(readEquipment(w).map((eq) => [eq.guid, eq]));
  for (const loop of readLoops(w)) {
    const eq = pieces.get(loop.manifold);
    // Outlet 3 is looked for as the ports flow-3 and return-3. A manifold that is gone, stands on
    // another storey or lacks that outlet gives nothing, and the loop then stays as it is.
    const [flow, back] = ['flow', 'return'].map((name) => (eq?.storey === loop.storey ? portsAt(eq).find((port) => port.name === `${name}-${loop.outlet}`)?.at : undefined));
    if (!eq || !flow || !back) continue;
    const far = (a: readonly number[], b: readonly number[]) => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
    // Both ends still at their outlets: without this test each loop would be written anew every
    // time the step runs.
    if (Math.max(far(flow, loop.points[0]), far(back, loop.points[loop.points.length - 1])) < TOUCHING) continue;
    // The second call works on the reversed path, since ledTo changes the beginning; the last
    // reverse puts the flow end first again.
    const points = ledTo(ledTo(loop.points, flow).reverse(), back).reverse();
    // The points read above already include the placement, so a shift left in it would count
    // twice.
    w.movePlacement(w.read.r(loop.id, 'ObjectPlacement')!, 0, 0, 0, 0);
    const [system] = readSystems(w).filter(({ id }) => w.relationsOf(loop.id, 'IFCRELASSIGNSTOGROUP', 'RelatedObjects').some((relation) => w.read.r(relation, 'RelatingGroup') === id));
    // The colour follows the part of the system's key after the colon; a loop in no system gets
    // that of 'hhw'.
    writeBody(w, loop.id, points, loop, styleFor(w, system?.key.split(':')[1] ?? 'hhw'));
    w.upsertPset(loop.id, LOOP_PSET, [pointRow(w, points), ['LengthMm', 'IFCREAL', w.round(filletPath(points, loop.radius).length, 1)]]);
    const ports = portsOfParts(w, [loop.id]);
    // The old joints go before the ports move, else a port could stay joined to an outlet it has
    // left.
    for (const port of ports) for (const relation of connectionsOf(w, port)) w.remove(relation);
    // Water enters the pipe at its flow end, which is therefore a sink, and leaves it at the
    // return end, a source. Both ports face up towards the manifold.
    movePorts(w, ports, [{ p: [...points[0]], out: [0, 0, 1], flow: 'SINK', name: 'flow' }, { p: [...points[points.length - 1]], out: [0, 0, 1], flow: 'SOURCE', name: 'return' }]);
    linkTouching(w, joints(ports, points, loop.id), freePorts(w, [eq]));
  }
};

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
    // Numbering goes on from the highest number in the whole model: after 1, 2 and 5 the next
    // loops are 6 and 7. Gaps aren't filled, and the first loop of a model is 1.
    const first = readLoops(w).reduce((most, { number }) => Math.max(most, number), 0) + 1;
    const base = w.read.r(storey, 'ObjectPlacement') ?? null;
    const type = typeOf(w, `${TYPE} ${pipe.label}`);
    const style = styleFor(w, system);
    const ports: Joint[] = [];
    const ids = loops.map((loop, i) => {
      const globalId = w.gid();
      // The older schema has no pipe segment as a product, so a general flow segment stands there,
      // without a predefined type; what it is follows from the type related below.
      const id = w.makeNamed(w.v4 ? 'IFCPIPESEGMENT' : 'IFCFLOWSEGMENT', {
        GlobalId: globalId, OwnerHistory: w.ownerHistory(),
        Name: w.L(t('mep.ufh.loopname', { n: first + i, room: loop.roomName })), ObjectType: w.L(pipe.label),
        ObjectPlacement: w.H(w.placeAt(base, 0, 0, 0)),
        PredefinedType: w.v4 ? predefinedType(w, 'IFCPIPESEGMENT', 'FLEXIBLESEGMENT') : null,
      });
      w.noteGuid(globalId, id);
      w.contain(id, storey);
      w.relateType(id, type);
      writeBody(w, id, loop.points, settings, style);
      // These rows are what readLoops builds a loop from, so names must match on both sides: a
      // number under another name would be read as 0. The spacing is the loop's own, not the one
      // in the settings.
      w.upsertPset(id, LOOP_PSET, [
        pointRow(w, loop.points),
        ['Manifold', 'IFCLABEL', manifold], ['Outlet', 'IFCINTEGER', loop.outlet], ['Number', 'IFCINTEGER', first + i],
        ['Room', 'IFCLABEL', loop.room], ['RoomName', 'IFCLABEL', loop.roomName], ['AreaM2', 'IFCREAL', w.round(loop.area, 2)],
        ['SpacingMm', 'IFCREAL', loop.spacing], ['PipeSize', 'IFCLABEL', settings.size], ['BendRadiusMm', 'IFCREAL', settings.radius], ['LengthMm', 'IFCREAL', w.round(loop.length, 1)],
        ['ClearanceMm', 'IFCREAL', settings.clearance], ['MaxLengthMm', 'IFCREAL', settings.maxLength], ['Pattern', 'IFCLABEL', settings.pattern], ['CoveredShare', 'IFCREAL', w.round(loop.covered, 3)],
      ]);
      const [start, end] = [loop.points[0], loop.points[loop.points.length - 1]];
      const made = writePorts(w, id, [{ p: [...start], out: [0, 0, 1], flow: 'SINK', name: 'flow' }, { p: [...end], out: [0, 0, 1], flow: 'SOURCE', name: 'return' }], { kind: 'pipe', type: systemKind('pipe', system)?.type ?? 'HEATING' });
      ports.push(...joints(made, loop.points, id));
      return id;
    });
    assign(w, systemForKey(w, 'pipe', system), ids);
    // Joined once, after all pipes have their ports, and just to the free ports of the chosen
    // manifold.
    linkTouching(w, ports, freePorts(w, [eq]));
    return { id: ids[0] ?? null, ids };
  });

export const removeLoops = (guids: readonly string[]) =>
  op((w) => {
    // Ids that belong to no loop fall out here, so a wrong one can't delete another kind of
    // product.
    const gone = readLoops(w).filter(({ guid }) => guids.includes(guid)).map(({ id }) => id);
    if (!gone.length) return { id: null, ids: [] };
    const systems = new Set(readSystems(w).map(({ id }) => id));
    // Loops leave just the groups that readSystems knows as systems.
    for (const id of gone) for (const relation of w.relationsOf(id, 'IFCRELASSIGNSTOGROUP', 'RelatedObjects')) if (systems.has(w.read.r(relation, 'RelatingGroup') ?? 0)) w.takeFrom(relation, 'RelatedObjects', id);
    // The ports are looked up while their pipes are still there, and go with them.
    w.dropProduct([...portsOfParts(w, gone), ...gone]);
    // Has to come last: a system counts as empty once its loops have been taken out.
    dropEmptySystems(w);
    return { id: null, ids: [] };
  });
