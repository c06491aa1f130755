/// The operations that cut walls up and put them together again, each one undo step.

import type { Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { op, type Operation, type OpResult } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { deleteSegment, splitAt, station, wallLength } from './cut';
import { coursePlan, crossedBy, dividePlan, pieceMarks, rejoinedMark, type DivideOptions, type DividePlan } from './divide';
import { hostedOn, rejoinOrder, writeCourses, writeParts, writeRejoined, type Piece } from './pieces';
import { settleFor } from './settle';
import { hasShape } from './shape';
import type { Wall } from './wall';
import { readWalls } from './wall-model';

type Made = OpResult & { made: Map<string, number> };

/**
 * Reads the walls of the storey that the guid's element lies on and picks the one with this guid.
 * An unknown guid, an element without a storey and an element that is no wall all end in the same
 * refusal.
 */
function wallOf(w: ModelWriter, guid: string): Wall {
  const id = w.byGuid(guid);
  const storey = id === null ? null : w.storeyOf(id);
  return (storey === null ? [] : readWalls(w, storey)).find((wall) => wall.guid === guid) ?? refuse('model.err.nowall');
}

/**
 * Guids that no longer name an element drop out, so the result can be shorter than the list.
 */
const idsOf = (w: ModelWriter, guids: readonly string[]): number[] => guids.flatMap((guid) => w.byGuid(guid) ?? []);

/// Cuts a wall in two at a station or the place nearest to a point.
export function splitWall(guid: string, { s, point, gap = 0, free = false }: { s?: number; point?: Point; gap?: number; free?: boolean }): Operation<Made & { parts: string[] }> {
  return op((w) => {
    const wall = wallOf(w, guid);
    // A station wins over a point. With neither, NaN fails both comparisons in `splitAt`, which
    // then refuses with 'walls.err.cutend'.
    const at = s ?? (point ? station(wall, point).s : Number.NaN);
    const parts = writeParts(w, wall, splitAt(wall, at, { gap, free })).map((piece) => piece.guid);
    settleFor(w, [wall.storey], parts);
    return { id: wall.id, ids: idsOf(w, parts), parts };
  });
}

/**
 * The removed stretch leaves one or two pieces. One of them stays the wall itself, so the returned
 * id is still that of the wall before the cut.
 */
export function deleteWallSegment(guid: string, s0: number, s1: number): Operation<Made> {
  return op((w) => {
    const { wall, pieces } = deleteSegmentIn(w, guid, s0, s1);
    const guids = pieces.map((piece) => piece.guid);
    settleFor(w, [wall.storey], guids);
    return { id: wall.id, ids: idsOf(w, guids) };
  });
}

/// The same inside another operation's run, which settles the storey itself.
export function deleteSegmentIn(w: ModelWriter, guid: string, s0: number, s1: number): { wall: Wall; pieces: Piece[] } {
  const wall = wallOf(w, guid);
  return { wall, pieces: writeParts(w, wall, deleteSegment(wall, s0, s1)) };
}

// Dividing

function setMark(w: ModelWriter, guid: string, mark: string): void {
  const id = w.byGuid(guid);
  // An empty mark clears the Tag to null instead of writing an empty string.
  if (id !== null) w.write({ ...w.touch(id), Tag: mark ? { type: 1, name: 'IFCIDENTIFIER', value: mark } : null });
}

/// Marks the pieces of a division in order along the wall.
export function numberPieces(w: ModelWriter, guids: readonly string[], base: string): void {
  // Pieces without a base mark get the next free numbers, so the marks of the whole model are
  // read. With a base such as W7 the marks come out as W7-1, W7-2 and need no such look.
  const taken = base ? [] : readWalls(w).map(({ mark }) => mark);
  pieceMarks(base, guids.length, taken).forEach((mark, i) => setMark(w, guids[i], mark));
}

export function divideWall(guid: string, options: DivideOptions): Operation<Made & { pieces: string[]; plan: DividePlan }> {
  // Copied when the operation is made, so that later changes to the caller's object do not reach
  // the run.
  const given = { ...options };
  return op((w) => {
    const wall = wallOf(w, guid);
    const gap = Math.max(0, Number(given.gap) || 0);
    const plan = dividePlan(wallLength(wall), given, hostedOn(w, wall));
    if (!plan.cuts.length) refuse('walls.err.div.nothing');
    // from the far end, so that the other cuts keep their stations
    const pieces = plan.cuts.toReversed().reduce<string[]>((after, cut) => {
      // Read again on each turn, because the cut before has shortened this wall. With cuts at 1750
      // and 4150 in 6000, the first turn splits off 4150 to 6000 and the second splits the
      // remaining 4150 at 1750.
      const whole = wallOf(w, guid);
      const [, made] = writeParts(w, whole, splitAt(whole, cut, { gap, free: given.free }));
      return [made.guid, ...after];
    }, []);
    // The part from station 0 keeps the guid, so it goes in front. `numberPieces` relies on this
    // order.
    pieces.unshift(guid);
    numberPieces(w, pieces, wall.mark);
    settleFor(w, [wall.storey], pieces);
    return { id: wall.id, ids: idsOf(w, pieces), pieces, plan };
  });
}

export function courseWall(guid: string, { course = 0, stack = 'top' }: Pick<DivideOptions, 'course' | 'stack'>): Operation<Made & { pieces: string[] }> {
  return op((w) => {
    const wall = wallOf(w, guid);
    if (hasShape(wall.shape) || wall.half) refuse('walls.err.div.shape');
    const { courses } = coursePlan(wall.height, course, stack);
    if (courses.length < 2) refuse('walls.err.div.nothing');
    const crossed = crossedBy(courses, hostedOn(w, wall));
    // An opening that a course line runs through stops the whole operation before anything is
    // written, and the refusal names each one.
    if (crossed.length) refuse('walls.err.div.crosses', { names: crossed.map(({ name }) => name).join(', ') });
    const pieces = writeCourses(w, wall, courses);
    settleFor(w, [wall.storey], pieces);
    return { id: wall.id, ids: idsOf(w, pieces), pieces };
  });
}

/// Puts pieces in one line back into one wall, with the mark that they had together.
export function rejoinPieces(guids: readonly string[]): Operation {
  return op((w) => {
    const walls = readWalls(w).filter((wall) => guids.includes(wall.guid));
    // The set counts a repeated guid once, and a guid that names no wall leaves the counts
    // unequal, which refuses.
    const order = walls.length === new Set(guids).size ? rejoinOrder(walls) : null;
    if (!order) return refuse('walls.err.rejoin');
    const [first] = order;
    writeRejoined(w, order);
    const mark = rejoinedMark(order.map((wall) => wall.mark));
    // Undefined means that the marks had nothing in common, and the first wall keeps its own. An
    // empty string does get written and clears the mark.
    if (mark !== undefined) setMark(w, first.guid, mark);
    settleFor(w, [first.storey], [first.guid]);
    return { id: first.id, ids: [first.id] };
  });
}
