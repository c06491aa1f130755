/// Room finishes in the model: the document on the project, and the rooms with their sides and openings as the finishes
/// are measured by them.

import { loopAt } from '../../base/loops';
import { cross, dot, mix, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import type { ModelSnapshot } from '../building/plan/snapshot';
import type { MeasureContext } from '../model/measuring/setting';
import { levelPair } from '../spaces/derive';
import { spaceHeight } from '../spaces/spaces';
import type { StoreyLoops } from '../walls/loops/storey-loops';
import { facesAt } from '../walls/taper';
import type { Opening, Wall, WallOpening, WallPlan } from '../walls/wall';
import { wallType } from '../walls/wall-types';
import { op, type OpResult, type Operation } from '../write/operation';
import { ownSet } from '../write/own-sets';
import { parsed } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import { importedRooms, type ListedRoom, type RoomShape, shapeOfImported } from './imported-rooms';
import { CASING_DEFAULTS, type CasingInput } from './paint';
import { cleanFinishes, emptyFinishes, roomFinishes, typeOfFinish, type FinishesDoc, type RoomFinishes, type RoomInput, type RoomSide } from './room-finishes';
import { setOut } from './tiles';
import { readWallFinishes, syncWallFinishCoverings, wallFinishRows, writeDoc } from './wall-finish-model';
import { withType } from './wall-finishes';

export const FINISH_PSET = 'Orvane_RoomFinishes';

const storedText = (w: ModelWriter): string => {
  const [project] = w.index.ofType('IFCPROJECT');
  return project === undefined ? '' : (ownSet(w, project, FINISH_PSET)?.text('Finishes').trim() ?? '');
};

export const readFinishes = (w: ModelWriter | null): FinishesDoc => (w ? cleanFinishes(parsed(storedText(w))).doc : emptyFinishes());

/// Stores the document. Zones on walls that show one of its finishes show it as it is now.
export const saveFinishesOp = (doc: FinishesDoc): Operation<OpResult> =>
  op((w) => {
    const project = w.index.ofType('IFCPROJECT')[0] ?? refuse('sched.err.noproject');
    const stored = storedText(w);
    // Text that is there but can't be parsed is not overwritten: the operation is refused before
    // the upsert. Empty text passes, as on the first save.
    if (stored && parsed(stored) === undefined) refuse('finishes.err.damaged');
    w.upsertPset(project, FINISH_PSET, [['Finishes', 'IFCTEXT', JSON.stringify(doc)]]);
    const walls = readWallFinishes(w);
    // Walls have a document of their own, which holds finishes as types. Matching by id means that
    // a finish no wall type stands for is not added there.
    const shown = doc.finishes.filter(({ id }) => walls.types.some((type) => type.id === id));
    if (shown.length) {
      // Each finish is folded into the walls' document in turn. One with its own `under` replaces
      // all layers of the type; otherwise layersWith keeps the layers whose role isn't 'finish'
      // and puts the new one last. The lookup relies on `shown` holding only ids that the walls'
      // document has.
      writeDoc(w, shown.reduce((all, finish) => withType(all, { ...typeOfFinish(finish), layers: finish.under ? typeOfFinish(finish).layers : layersWith(all.types.find(({ id }) => id === finish.id)!.layers, typeOfFinish(finish).layers) }), walls));
      // It gets nothing but the writer, so the changed document has to be written first.
      syncWallFinishCoverings(w);
    }
    return { id: project, ids: [] };
  });

/// What lies under a finish stays as somebody set it.
const layersWith = <T extends { role: string }>(before: readonly T[], finish: readonly T[]): T[] => [...before.filter(({ role }) => role !== 'finish'), ...finish];

/// The wall that a room's side lies on, with the side's ends along it.
export function wallOfEdge<W extends WallPlan>(a: Point, b: Point, walls: readonly W[]): { wall: W; sa: number; sb: number } | null {
  const u = unit(sub(b, a));
  // A side of 1 mm or less has no direction worth comparing.
  if (!u || Math.hypot(b[0] - a[0], b[1] - a[1]) <= 1) return null;
  const middle = mix(a, b, 0.5);
  let best: { wall: W; sa: number; sb: number } | null = null;
  let least = Infinity;
  for (const wall of walls) {
    const v = wall.bulge ? null : unit(sub(wall.b, wall.a));
    const L = Math.hypot(wall.b[0] - wall.a[0], wall.b[1] - wall.a[1]);
    // The cross product of two unit vectors is the sine of their angle: 0.02 allows about 1.1°.
    // The absolute value lets a side run either way along the wall.
    if (!v || L <= 1 || Math.abs(cross(u, v)) > 0.02) continue;
    const s = dot(sub(middle, wall.a), v);
    // Distance from the nearer face, taken half the thickness off the wall's axis on both sides.
    // For a wall of 100, a side at 54 misses by 4.
    const miss = Math.abs(Math.abs(cross(v, sub(middle, wall.a))) - wall.t / 2);
    // The margin is 5 % of the thickness but at least 3 mm, so 5 mm for a wall of 100. The side's
    // middle may lie up to one thickness beyond the wall's ends. Of several walls the nearest
    // wins, and the first of equals.
    if (s < -wall.t || s > L + wall.t || miss > Math.max(3, wall.t * 0.05) || miss >= least) continue;
    least = miss;
    // Both are measured from the wall's start and may lie beyond its ends; sb is less than sa
    // where the side runs against the wall.
    best = { wall, sa: dot(sub(a, wall.a), v), sb: dot(sub(b, wall.a), v) };
  }
  return best;
}

/// How deep a reveal is on one side of the wall: what stands in the opening stands in the wall's middle.
function revealDepth({ t }: Wall, opening: Opening | WallOpening): number {
  // A frame is never taken as deeper than the wall, so the depth can't go below zero. In a wall of
  // 200 a frame of 80 leaves 60 on each side; an opening without an openingId leaves 100.
  const frame = 'openingId' in opening ? Math.min(t, opening.library?.frame.depth ?? CASING_DEFAULTS.frame) : 0;
  return (t - frame) / 2;
}

export function roomInputs(data: ModelSnapshot, loopsOf: (storey: number) => StoreyLoops, zones: ReadonlyMap<string, number> = new Map()): RoomInput[] {
  const storeys = new Set(data.derived.spaces.flatMap(({ storey }) => (storey === null ? [] : [storey])));
  return [...storeys].flatMap((storey) => {
    const loops = loopsOf(storey);
    const levels = levelPair(data.levels, storey);
    return data.derived.spaces.filter((space) => space.storey === storey).flatMap((space): RoomInput[] => {
      // A room is found again by its seed point among the storey's loops; one whose seed lies in
      // no loop is left out.
      const loop = loopAt([...loops.rooms], space.seed);
      return loop ? [inputOf(data, storey, space, { ...loop, height: spaceHeight(levels, loop, loops, data.derived.ceilings).h }, zones)] : [];
    });
  });
}

function inputOf(data: ModelSnapshot, storey: number, { id, guid, number, name }: Omit<ListedRoom, 'storey'>, { poly, holes, area, height }: RoomShape, zones: ReadonlyMap<string, number>): RoomInput {
  const walls = data.walls.filter((wall) => wall.storey === storey);
  const open = [...data.openings, ...walls.flatMap(({ holes: own = [] }) => own)];
  const sides = [poly, ...holes].flatMap((ring) => ring.map((a, i): RoomSide => {
    const b = ring[(i + 1) % ring.length];
    const found = wallOfEdge(a, b, walls);
    // A side without a wall stays in the list, since its area counts like the others'.
    if (!found) return { a, b, wall: '', openings: [] };
    const { wall, sa, sb } = found;
    const way = sb >= sa ? 1 : -1;
    const openings = open.filter(({ wallGuid }) => wallGuid === wall.guid).flatMap((opening) => {
      const { guid: key, offset, width, sill, height: high } = opening;
      // Turns the offset along the wall into one along the side. Against the wall's direction the
      // opening's far end comes first: with sa 5000, offset 2000 and width 900 it begins at 2100.
      const from = way > 0 ? offset - sa : sa - offset - width;
      // An opening that lies partly on the side is kept whole, so its offset can be negative;
      // wallsOf clips it to the side.
      return from + width > 0 && from < Math.abs(sb - sa) ? [{ id: key, offset: from, width, sill, height: high, window: opening.kind === 'window', depth: revealDepth(wall, opening) }] : [];
    });
    return { a, b, wall: wall.guid, openings };
  }));
  return { id, guid, name: `${number} ${name}`.trim(), storey, poly, holes, area, height, sides, zones: zones.get(guid) ?? 0 };
}

/// The finishes of all rooms, measured as the project measures.
export function finishData(w: ModelWriter, doc: FinishesDoc, data: ModelSnapshot, loopsOf: (storey: number) => StoreyLoops, measure: Pick<MeasureContext, 'rules'> | null = null): { rooms: RoomInput[]; result: RoomFinishes } {
  const zones = new Map<string, number>();
  for (const { space, net } of wallFinishRows(readWallFinishes(w), w)) zones.set(space, (zones.get(space) ?? 0) + net);
  // of the rooms of other programs, only those with finishes are measured
  const theirs = Object.keys(doc.rooms).some((guid) => !data.derived.spaces.some((space) => space.guid === guid)) ? importedRooms(w, data.levels) : [];
  const rooms = [...roomInputs(data, loopsOf, zones), ...theirs.flatMap((room): RoomInput[] => {
    const shape = doc.rooms[room.guid] && shapeOfImported(w, room);
    return shape ? [inputOf(data, room.storey!, room, shape, zones)] : [];
  })];
  // Without `measure` there are no rules, and roomFinishes then deducts each opening and measures
  // no reveals.
  return { rooms, result: roomFinishes(doc, rooms, { rules: measure && { wall: measure.rules['finish.wall'], ceiling: measure.rules['finish.ceiling'] }, setOut }) };
}

/// The rooms with the doors and windows on their sides, each once, for what hangs in front of them.
export function dressedRooms(data: ModelSnapshot, loopsOf: (storey: number) => StoreyLoops) {
  const known = new Map(data.openings.map((opening) => [opening.guid, opening]));
  return roomInputs(data, loopsOf).flatMap(({ guid, name, height, sides }) => {
    const seen = new Set<string>();
    // Set.add returns the set, which is truthy, so the filter marks an opening as seen while
    // letting it through. The first side that has it keeps it; a door between two rooms still
    // shows in both, as `seen` is per room.
    const own = sides.map(({ openings }) => ({ openings: openings.filter(({ id }) => known.has(id) && !seen.has(id) && seen.add(id)).map(({ id: key, ...place }) => ({ key, ...place })) }));
    const openings = own.flatMap((side) => side.openings.map((opening) => {
      const { kind, mark, name: called } = known.get(opening.key)!;
      return { ...opening, door: kind === 'door', mark: mark || called };
    }));
    return openings.length ? [{ guid, name, height, sides: own, openings }] : [];
  });
}

export function casingInputs(data: Pick<ModelSnapshot, 'walls' | 'openings'>): CasingInput[] {
  const walls = new Map(data.walls.map((wall) => [wall.id, wall]));
  return data.openings.flatMap((opening): CasingInput[] => {
    const wall = walls.get(opening.wall);
    if (!wall) return [];
    const thick = thicknessAt(wall, opening.offset + opening.width / 2);
    const frame = opening.library?.frame;
    // `frame` is left out unless the library gives a depth above zero; a frame that stretches in
    // 'y' takes the wall's thickness instead of its own depth.
    return [{
      id: opening.id, kind: opening.kind, mark: opening.mark || opening.name || '', storey: opening.storey, width: opening.width, height: opening.height,
      wall: thick, exterior: isExterior(wall),
      ...(frame && frame.depth > 0 && { frame: frame.stretch.includes('y') ? thick : frame.depth }),
    }];
  });
}

/// A tapered wall is thicker at one end.
function thicknessAt(wall: Wall, s: number): number {
  const { yl, yr } = facesAt(wall, s);
  return yl - yr;
}

const isExterior = ({ assembly, typeKey }: Wall): boolean => (assembly ?? wallType(typeKey))?.exterior ?? false;
