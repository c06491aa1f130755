/// Writing the pieces of a wall: what a cut leaves, courses one over the other, and pieces put back into one. What
/// stands in a wall goes to the piece that holds it.

import { arcOf, BULGE_MAX } from '../../base/arcs';
import { along, distance, dot, left, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import type { ModelWriter } from '../write/writer';
import type { CutPlan, WallPart } from './cut';
import { moveDims } from './dimensions';
import type { Hosted } from './divide';
import { foreignProfile } from './foreign-walls';
import { readWallOpenings, writeHole } from './openings/holes';
import { readNiches, writeNiche } from './openings/niches';
import { readOpenings } from './openings/opening-records';
import { deleteOpenings, rehost, updateOpening } from './openings/opening-writer';
import { hasShape, joinedProfile, partOfProfile } from './shape';
import { onGround } from './shapes/ground';
import { taperOf, taperPart } from './taper';
import type { End, Niche, Opening, ProfilePoint, Side, Wall, WallOpening } from './wall';
import { dress } from './wall-body';
import { deleteWalls, lintelOf } from './wall-edit';
import { wallGeom } from './wall-geometry';
import { addWall, readWalls, setGeom, WALL_PSET, writeSettings, type WallSettings } from './wall-model';

/// All that stands in a wall.
export interface Contents {
  openings: Opening[];
  holes: WallOpening[];
  niches: Niche[];
}

export const contentsOf = (w: ModelWriter, wall: Wall): Contents => ({
  openings: readOpenings(w, null, [wall]),
  holes: readWallOpenings(w, [wall]),
  niches: readNiches(w, null, [wall]),
});

/// The doors, windows, holes and niches of a wall as a division looks at them.
export function hostedOn(w: ModelWriter, wall: Wall): Hosted[] {
  const { openings, holes, niches } = contentsOf(w, wall);
  const item = (kind: string, name: string, { guid, offset, width, height, sill }: Opening | WallOpening | Niche): Hosted =>
    ({ guid, kind, name: name || kind, offset, width, height, sill, z0: sill - wall.baseOffset });
  return [
    ...openings.map((each) => item(each.kind, each.mark || each.name, each)),
    ...holes.map((each) => item('opening', '', each)),
    ...niches.map((each) => item('niche', '', each)),
  ];
}

export interface Piece {
  guid: string;
  s0: number;
  s1: number;
}

/// Where something stands once its wall is another one.
interface Move {
  wall: Wall;
  offset: number;
  turned?: boolean; // the other wall is drawn the other way
}

const flip = (side: Side): Side => (side === 'left' ? 'right' : 'left');
const otherHand = (hand: End): End => (hand === 'a' ? 'b' : 'a');

/// Puts everything in a wall where a function says; what it gives nothing for stays.
function moveContents(w: ModelWriter, { openings, holes, niches }: Contents, to: (each: Opening | WallOpening | Niche) => Move | null): void {
  for (const each of openings) {
    const move = to(each);
    if (!move) continue;
    const { wall, offset, turned } = move;
    updateOpening(w, each.guid, { wall: wall.guid, offset, ...(turned && { face: flip(each.face), hand: otherHand(each.hand) }) });
  }
  for (const each of holes) {
    const move = to(each);
    if (!move) continue;
    if (move.wall.id !== each.wall) rehost(w, each.id, move.wall);
    writeHole(w, each.id, move.wall, { ...each, offset: move.offset });
  }
  for (const each of niches) {
    const move = to(each);
    if (!move) continue;
    if (move.wall.id !== each.wall) rehost(w, each.id, move.wall);
    writeNiche(w, each.id, { ...each, offset: move.offset, face: move.turned ? flip(each.face) : each.face }, move.wall);
  }
}

/// Writes what a cut leaves of a wall: the kept part stays the wall, the others become new ones. What lies inside
/// a removed segment goes with it; a cut through anything is refused.
export function writeParts(w: ModelWriter, wall: Wall, { parts, cut: [lo, hi] }: CutPlan): Piece[] {
  const contents = contentsOf(w, wall);
  const all = [...contents.openings, ...contents.holes, ...contents.niches];
  const inside = ({ offset, width }: { offset: number; width: number }) => hi - lo > 1 && offset >= lo - 0.5 && offset + width <= hi + 0.5;
  const holder = ({ offset, width }: { offset: number; width: number }) => parts.find(({ s0, s1 }) => offset >= s0 - 0.5 && offset + width <= s1 + 0.5);
  if (all.some((each) => !inside(each) && !holder(each))) refuse('model.err.trim.cuts');

  const gone = all.filter(inside);
  if (gone.length) {
    deleteOpenings(w, gone.map(({ guid }) => guid));
    const voids = [...contents.holes, ...contents.niches].filter(inside).map(({ id }) => id);
    if (voids.length) w.dropProduct([...voids, ...voids.flatMap((id) => lintelOf(w, id) ?? [])]);
  }
  const profile = wall.foreign ? foreignProfile(w, wall) : null;
  const whole: Wall = profile ? { ...wall, shape: { profile, slant: null, attachTop: '', attachBase: '' } } : wall;
  const pieces = parts.map((part): Piece => ({ guid: part.keep ? wall.guid : addPart(w, whole, part), s0: part.s0, s1: part.s1 }));
  const kept = parts.find(({ keep }) => keep)!;
  // the others first, while their places are still told from the whole wall
  const walls = new Map(readWalls(w, wall.storey).map((each) => [each.guid, each]));
  const remains = (list: readonly (Opening | WallOpening | Niche)[]) => list.filter((each) => !inside(each));
  const rest = { openings: remains(contents.openings), holes: remains(contents.holes), niches: remains(contents.niches) } as Contents;
  moveContents(w, rest, (each) => {
    const part = holder(each)!;
    return part.keep ? null : { wall: walls.get(pieces[parts.indexOf(part)].guid)!, offset: each.offset - part.s0 };
  });
  writePart(w, wall, wall, kept);
  moveDims(w, wall, pieces);
  // the placement of a curved wall turns with its chord, and all in it with that
  if (kept.s0 > 1e-6 || wall.bulge) {
    const now = readWalls(w, wall.storey).find(({ guid }) => guid === wall.guid)!;
    moveContents(w, rest, (each) => (holder(each) === kept ? { wall: now, offset: each.offset - kept.s0 } : null));
  }
  return pieces;
}

function addPart(w: ModelWriter, wall: Wall, part: WallPart): string {
  const { id, guid } = copyWall(w, wall, part);
  const made = readWalls(w, wall.storey).find((each) => each.id === id)!;
  writePart(w, made, wall, part);
  return guid;
}

/// A new wall like another one, with its name and the property sets of other features.
function copyWall(w: ModelWriter, wall: Wall, ends: Pick<WallPart, 'a' | 'b' | 'bulge'>, more: { baseOffset?: number; height?: number; topLevel?: string } = {}): { id: number; guid: string } {
  const { storey, typeKey, baseOffset, topLevel, topOffset, fixedHeight, extSide, justification } = wall;
  const made = addWall(w, { storey, typeKey, baseOffset, topLevel, topOffset, height: fixedHeight, extSide, justification, like: wall, ...ends, ...more });
  if (wall.name) w.write({ ...w.touch(made.id), Name: w.L(wall.name) });
  if (w.bodyItemsOf(wall.id).some((item) => w.styledOf(item).length)) {
    // only to carry the look: the body is made when the storey is settled
    const item = w.box(0, 0, 0, 1, 1, 1);
    dress(w, wall.id, [item]);
    w.setShape(made.id, [w.rep('body', 'Body', 'SweptSolid', [item])]);
  }
  for (const { def } of w.defs(wall.id)) {
    if (w.file.type(def) === 'IFCPROPERTYSET' && w.psetName(def) !== WALL_PSET) w.relate(made.id, w.copySet(def));
  }
  return made;
}

/// Gives a wall the place, taper, free ends and profile that its part of the whole has.
function writePart(w: ModelWriter, target: Wall, whole: Wall, { a, b, bulge, s0, s1, joinOff }: WallPart): void {
  const taper = taperOf(whole) ? taperPart(whole, s0, s1) : null;
  const n = left(unit(sub(b, a)) ?? [1, 0]);
  const [from, to] = taper ? [along(a, n, taper.shift), along(b, n, taper.shift)] : [a, b];
  setGeom(w, target, from, to, bulge);
  writeSettings(w, target, {
    free: joinOff,
    ...(taper && { taper: { ts: taper.ts, te: taper.te, fix: whole.fix ?? 'left' } }),
    ...(target !== whole && shapeOfPart(w, whole, s0, s1)),
  });
}

/// What a new part takes of the shape of the whole wall: its own stretch of the profile, and all else.
function shapeOfPart(w: ModelWriter, { id, shape }: Wall, s0: number, s1: number): Pick<WallSettings, 'shape' | 'ground'> {
  if (!hasShape(shape)) return {};
  const ground = onGround(w, id);
  return { shape: { ...shape, profile: shape.profile && partOfProfile(shape.profile, s0, s1) }, ...(ground.on && { ground }) };
}

/// Writes a wall as courses one over the other. The wall itself is the lowest; the highest keeps the bound top.
export function writeCourses(w: ModelWriter, wall: Wall, courses: readonly { z0: number; z1: number }[]): string[] {
  const contents = contentsOf(w, wall);
  const last = courses.length - 1;
  const guids = courses.map(({ z0, z1 }, i) => {
    if (!i) return wall.guid;
    const bound = i === last ? { topLevel: wall.topLevel } : { topLevel: '' };
    const { id, guid } = copyWall(w, wall, { a: wall.a, b: wall.b, bulge: wall.bulge }, { baseOffset: wall.baseOffset + z0, height: z1 - z0, ...bound });
    const made = readWalls(w, wall.storey).find((each) => each.id === id)!;
    writeSettings(w, made, { free: wall.joinOff, taper: taperOf(wall) ?? undefined });
    return guid;
  });
  const walls = readWalls(w, wall.storey);
  moveContents(w, contents, (each) => {
    const z = each.sill - wall.baseOffset;
    const at = courses.findIndex(({ z0, z1 }) => z >= z0 - 0.5 && z + each.height <= z1 + 0.5);
    if (at < 0) refuse('walls.err.div.crosses', { names: each.guid });
    return at ? { wall: walls.find(({ guid }) => guid === guids[at])!, offset: each.offset } : null;
  });
  writeSettings(w, wall, { topLevel: '', topOffset: 0, fixedHeight: courses[0].z1 });
  return guids;
}

// Rejoining

/// Pieces of one wall may lie this far apart.
const GAP = 3000; // mm: wider ones are not what dividing left

export interface Joined extends Pick<Wall, 'a' | 'b' | 'bulge'> {
  ts?: number;
  te?: number;
  fix?: Side;
  t: number;
}

/// The one wall that two pieces make, in the direction of the first; null when they lie otherwise.
export function canRejoin(one: Wall, next: Wall): Joined | null {
  const like = one.typeKey === next.typeKey && one.storey === next.storey && Math.abs(one.baseOffset - next.baseOffset) <= 0.5 && Math.abs(one.height - next.height) <= 0.5;
  if (!like || one.foreign || next.foreign) return null;
  const g = wallGeom(one);
  const [s0, s1] = [g.param(next.a), g.param(next.b)];
  if (g.arc) {
    const other = arcOf(next.a, next.b, next.bulge);
    if (!other || distance(other.C, g.arc.C) > 1 || Math.abs(other.R - g.arc.R) > 1 || Math.abs(one.t - next.t) > 0.5) return null;
  } else if (next.bulge || Math.max(Math.abs(s0.off), Math.abs(s1.off)) > (taperOf(one) ? one.t / 2 : 1)) return null;
  const [near, far] = [Math.min(s0.s, s1.s), Math.max(s0.s, s1.s)];
  const after = near >= g.L - 1;
  if (!after && far > 1) return null;
  if ((after ? near - g.L : -far) > GAP) return null;
  const [from, to] = after ? [0, far] : [near, g.L];
  const bulge = g.arc ? Math.tan((g.arc.sg * (to - from)) / g.arc.R / 4) : 0;
  if (Math.abs(bulge) > BULGE_MAX) return null;
  const ends = { a: g.at(from), b: g.at(to), bulge };
  if (!taperOf(one) && !taperOf(next)) return Math.abs(one.t - next.t) <= 0.5 ? { ...ends, t: one.t } : null;
  return joinedTaper(one, next, ends, after, near);
}

/// Two pieces of a tapered wall are one when their faces go on in line.
function joinedTaper(one: Wall, next: Wall, ends: Pick<Joined, 'a' | 'b' | 'bulge'>, after: boolean, near: number): Joined | null {
  const [p, q] = [taperOf(one), taperOf(next)];
  if (!p || !q || p.fix !== q.fix || dot(sub(one.b, one.a), sub(next.b, next.a)) < 0) return null;
  const [ts, te] = after ? [p.ts, q.te] : [q.ts, p.te];
  const length = distance(ends.a, ends.b);
  const slope = (te - ts) / length;
  const expected = after ? ts + slope * near : ts + slope * distance(next.a, next.b);
  if (Math.abs(expected - (after ? q.ts : q.te)) > 1) return null;
  const t = (ts + te) / 2;
  const n = left(unit(sub(one.b, one.a)) ?? [1, 0]);
  const shift = ((p.fix === 'left' ? 1 : -1) * (one.t - t)) / 2;
  return { ...ends, a: along(ends.a, n, shift), b: along(ends.b, n, shift), t, ts, te, fix: p.fix };
}

/// Walls in order along the first one, or null when they cannot become one wall.
export function rejoinOrder(walls: readonly Wall[]): Wall[] | null {
  if (walls.length < 2) return null;
  const g = wallGeom(walls[0]);
  const middle = ({ a, b }: Wall): Point => [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
  const order = walls.map((wall) => ({ wall, s: g.param(middle(wall)).s })).sort((p, q) => p.s - q.s).map(({ wall }) => wall);
  let joined = order[0];
  for (const next of order.slice(1)) {
    const fields = canRejoin(joined, next);
    if (!fields) return null;
    joined = { ...joined, ...fields, len: wallGeom(fields).L };
  }
  return order;
}

/// The shape of the whole, with the profiles of all pieces in one.
function joinedShape([first, ...others]: readonly Wall[], joined: Wall): Pick<WallSettings, 'shape'> {
  const g = wallGeom(joined);
  const parts = [first, ...others].map(({ a, b, len, height, shape }) => {
    const [s0, s1] = [g.param(a).s, g.param(b).s];
    const turned = s1 < s0;
    const way = (line: readonly ProfilePoint[] | null | undefined) => (line && turned ? line.map(([s, z]): ProfilePoint => [len - s, z]).reverse() : (line as ProfilePoint[] | null));
    return { s0: Math.max(0, Math.min(s0, s1)), len, height, profile: shape?.profile && { top: way(shape.profile.top), bottom: way(shape.profile.bottom) } };
  });
  const profile = joinedProfile(parts);
  return profile ? { shape: { slant: null, attachTop: '', attachBase: '', ...first.shape, profile } } : {};
}

/// Puts pieces, in the order that `rejoinOrder` gives, back into the first of them.
export function writeRejoined(w: ModelWriter, order: readonly Wall[]): void {
  const [first, ...others] = order;
  let joined: Wall = first;
  for (const next of others) {
    const fields = canRejoin(joined, next) ?? refuse('walls.err.rejoin');
    joined = { ...joined, ...fields, len: wallGeom(fields).L };
  }
  const contents = order.map((wall) => ({ wall, contents: contentsOf(w, wall) }));
  setGeom(w, first, joined.a, joined.b, joined.bulge);
  const free = { a: !!order[0].joinOff?.a, b: !!order[order.length - 1].joinOff?.b };
  const taper = joined.ts !== undefined && joined.te !== undefined ? { ts: joined.ts, te: joined.te, fix: joined.fix ?? ('left' as const) } : undefined;
  writeSettings(w, first, { free, taper, ...joinedShape(order, joined) });
  const now = readWalls(w, first.storey).find(({ guid }) => guid === first.guid)!;
  const to = wallGeom(now);
  for (const { wall, contents: standing } of contents) {
    const from = wallGeom(wall);
    const turned = dot(from.tan(0), to.tan(to.param(from.at(0)).s)) < 0;
    moveContents(w, standing, (each) => {
      const ends = [each.offset, each.offset + each.width].map((s) => to.param(from.at(s)).s);
      const offset = Math.min(...ends);
      return wall.guid === first.guid && !first.bulge && Math.abs(offset - each.offset) < 1e-3 ? null : { wall: now, offset, turned };
    });
  }
  for (const { wall } of contents) {
    const from = wallGeom(wall);
    const [s0, s1] = [0, from.L].map((s) => to.param(from.at(s)).s);
    moveDims(w, wall, [{ guid: first.guid, s0: -s0 * (wall.len / (s1 - s0)), s1: (to.L - s0) * (wall.len / (s1 - s0)) }]);
  }
  deleteWalls(w, others.map(({ guid }) => guid));
}
