/// Walls that go through a motion of the plan, with all that stands in them. Walls that were joined to them keep
/// their own direction and get longer or shorter.

import { along, cross, dot, distance, left, meetLines, sub, unit, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { invert, mul } from '../../ifc/geometry/math';
import { isPinned } from '../../model/pins';
import { prepare } from '../../walls/faces';
import { onBody, TOUCHING } from '../../walls/meetings';
import { readWallOpenings, writeHole } from '../../walls/openings/holes';
import { keepRows } from '../../walls/dimension-rows';
import { afterWallMove } from '../../walls/openings/keep-place';
import { readNiches, writeNiche } from '../../walls/openings/niches';
import { readOpenings } from '../../walls/openings/opening-records';
import { writeOpening } from '../../walls/openings/opening-writer';
import { taperOf } from '../../walls/taper';
import type { End, LocationLine, Side, Wall } from '../../walls/wall';
import { followHolds } from '../../walls/wall-holds';
import { readWalls, setGeom, writeSettings } from '../../walls/wall-model';
import { setUsage, wallType, wallTypeLine } from '../../walls/wall-types';
import type { ModelWriter } from '../../write/writer';
import type { Motion } from '../../model/moving/motions';
import { movePlaced } from '../../model/moving/placed';
import { seatIn, seatOf } from '../../walls/openings/seats';

export const otherSide = (side: Side): Side => (side === 'left' ? 'right' : 'left');
export const otherEnd = (end: End): End => (end === 'a' ? 'b' : 'a');
const mirroredLine = (line: LocationLine): LocationLine => (line === 'left' || line === 'right' ? otherSide(line) : line);

export type MotionOn = (storey: number) => Motion;

/// What sits on the faces of walls puts its part here, and goes along with them.
export const wallRiders: ((w: ModelWriter, walls: readonly Wall[], motionOn: MotionOn) => void)[] = [];

/// Moves walls that the application writes itself, or takes over for a scale, inside a run. Bodies and joins are
/// made again when the storeys are settled.
export function moveWalls(w: ModelWriter, walls: readonly Wall[], motionOn: MotionOn): void {
  const contents = { openings: readOpenings(w, null, walls), holes: readWallOpenings(w, walls), niches: readNiches(w, null, walls) };
  const seats = new Map(contents.openings.filter(({ foreign }) => foreign).map((each) => [each.openingId, seatOf(w, each.openingId, walls.find(({ id }) => id === each.wall)!, each)]));
  for (const wall of walls) {
    const { pt, flip } = motionOn(wall.storey);
    setGeom(w, wall, pt(wall.a), pt(wall.b), flip ? -wall.bulge || 0 : wall.bulge);
    if (flip) mirrorSettings(w, wall);
  }
  for (const ride of wallRiders) ride(w, walls, motionOn);
  const changed = walls.filter(({ storey }) => motionOn(storey).flip || motionOn(storey).k !== 1);
  if (!changed.length) return; // what stands in them went with their placements
  const now = new Map([...new Set(changed.map(({ storey }) => storey))].flatMap((storey) => readWalls(w, storey)).map((wall) => [wall.id, wall]));
  const on = <T extends { wall: number; offset: number; width: number }>(each: T): { wall: Wall; flip: boolean; next: T } | null => {
    const wall = now.get(each.wall);
    if (!wall) return null;
    const { flip, k } = motionOn(wall.storey);
    const offset = (each.offset + each.width / 2) * k - each.width / 2;
    if (offset < -0.5 || offset + each.width > wall.len + 0.5) refuse('model.err.nofit');
    return { wall, flip, next: { ...each, offset } };
  };
  for (const opening of contents.openings) {
    const found = on(opening);
    if (!found) continue;
    const { wall, flip, next } = found;
    const { id, openingId } = opening;
    const seat = seats.get(openingId);
    if (seat) seatIn(w, openingId, seat, wall, next, { turned: false, across: flip });
    else writeOpening(w, { id, opening: openingId }, flip ? { ...next, face: otherSide(next.face) } : next, wall);
  }
  for (const hole of contents.holes) {
    const found = on(hole);
    if (found) writeHole(w, hole.id, found.wall, found.next);
  }
  for (const niche of contents.niches) {
    const found = on(niche);
    if (!found) continue;
    const { wall, flip, next } = found;
    if (!niche.foreign) writeNiche(w, niche.id, flip ? { ...next, face: otherSide(next.face) } : next, wall);
    else if (flip) mirrorInWall(w, wall, niche.id);
  }
}

/// The wall still runs from its image of a to that of b, so what was on its left is now on its right.
function mirrorSettings(w: ModelWriter, wall: Wall): void {
  const extSide = otherSide(wall.extSide);
  const taper = taperOf(wall);
  const { shape } = wall;
  const slant = shape?.slant;
  const profile = shape?.profile?.lean && { ...shape.profile, lean: shape.profile.lean.map(([s, k]): Point => [s, -k]) };
  writeSettings(w, wall, {
    extSide,
    justification: mirroredLine(wall.justification),
    ...(taper && { taper: { ...taper, fix: otherSide(taper.fix) } }),
    ...((slant || profile) && { shape: { ...shape, ...(slant && { slant: [-(slant[1] ?? slant[0]), -slant[0]] }), ...(profile && { profile }) } }),
  });
  if (wallType(wall.typeKey, w)) setUsage(w, wall.id, wallTypeLine(w, wall.typeKey).set, wall.t, extSide);
}

/// Mirrors what another program put into a wall in the wall's own line.
function mirrorInWall(w: ModelWriter, wall: Wall, opening: number): void {
  const place = w.read.placement(w.read.r(wall.id, 'ObjectPlacement'));
  movePlaced(w, [opening], mul(mul(place, [1, 0, 0, 0, 0, -1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]), invert(place) ?? place));
}

// Neighbours

/// Ends of walls that met the moved ones are brought back to them along their own lines, as far as they still meet.
/// What stands in them stays in place. It gives the walls that changed.
export function followNeighbours(w: ModelWriter, before: readonly Wall[], moved: ReadonlySet<string>): string[] {
  const old = prepare(before.filter(({ guid }) => moved.has(guid)));
  const others = before.filter((wall) => !moved.has(wall.guid) && !wall.bulge);
  if (!old.length || !others.length) return [];
  const now = new Map(readWalls(w, old[0].storey).map((wall) => [wall.guid, wall]));
  const changed: string[] = [];
  for (const other of others) {
    const u = unit(sub(other.b, other.a));
    if (!u) continue;
    const ends = { a: other.a, b: other.b };
    for (const end of ['a', 'b'] as const) {
      if (other.foreign) {
        ends[end] = besideMoved(old, now, other, end) ?? ends[end];
        continue;
      }
      const met = other.joinOff?.[end] ? undefined : old.find((wall) => distance(wall.a, other[end]) <= TOUCHING || distance(wall.b, other[end]) <= TOUCHING || onBody(wall, other[end], TOUCHING + slack(wall, other, u)));
      const there = met && now.get(met.guid);
      const at = there && meeting(there, other, end, u);
      if (at) ends[end] = at;
    }
    const still = distance(ends.a, other.a) < 1e-3 && distance(ends.b, other.b) < 1e-3;
    if (still || distance(ends.a, ends.b) < 1 || dot(sub(ends.b, ends.a), u) <= 0 || isPinned(w, other.id)) continue;
    setGeom(w, other, ends.a, ends.b);
    changed.push(other.guid);
  }
  return changed;
}

/// A wall that comes in aslant touches a face with its corner, before its line is there.
const slack = (wall: Wall, other: Wall, u: Point): number => (other.t / 2) * Math.abs(dot(u, unit(sub(wall.b, wall.a)) ?? u));

/// Where the end of another program's wall goes. It may lie on either face of the moved wall, and stays there.
function besideMoved(old: readonly Wall[], now: ReadonlyMap<string, Wall>, other: Wall, end: End): Point | null {
  const v = unit(sub(other.b, other.a));
  for (const wall of old) {
    const [u, next] = [unit(sub(wall.b, wall.a)), now.get(wall.guid)];
    const d = next && !next.bulge && !wall.bulge && unit(sub(next.b, next.a));
    if (!u || !v || !d || Math.abs(cross(u, v)) < 0.05) continue;
    const from = sub(other[end], wall.a);
    const [s, off] = [dot(from, u), cross(u, from)];
    const reach = other.t / 2 + TOUCHING;
    if (Math.abs(off) > wall.t / 2 + TOUCHING || s < -reach || s > wall.len + reach) continue;
    const at = meetLines(other[end], v, along(next.a, left(d), off), d);
    const there = at && dot(sub(at, next.a), d);
    if (there !== null && there >= -reach && there <= next.len + reach) return at;
  }
  return null;
}

/// Where the line of a wall meets a moved one, or nothing where it passes it by.
function meeting(there: Wall, other: Wall, end: End, u: Point): Point | null {
  const d = unit(sub(there.b, there.a));
  const at = there.bulge || !d ? null : meetLines(other[end], u, there.a, d);
  if (!at || !d) return null;
  const s = dot(sub(at, there.a), d);
  const reach = other.t / 2 + TOUCHING;
  return s >= -reach && s <= there.len + reach ? at : null;
}

/// All that follows moved walls of one storey, before it is settled: neighbours, locks, and what stands in these.
export function followMovedWalls(w: ModelWriter, before: readonly Wall[], moved: readonly string[]): void {
  const neighbours = followNeighbours(w, before, new Set(moved));
  const held = followHolds(w, before, [...moved, ...neighbours], moved);
  afterWallMove(w, before, null, [...neighbours, ...held].filter((guid) => !moved.includes(guid)));
  keepRows(w, before, [...moved, ...neighbours, ...held]);
}
