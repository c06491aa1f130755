/// Moving elements to another level and giving them another material, one undo step each.

import { refuse } from '../../../base/refusal';
import { changeDrawnFloorIn, findFloor } from '../../floors/drawn-floors';
import { levelAbove, readLevels, type Level } from '../../model/levels';
import { putPlaneOn, readRoofPlanes } from '../../roofs/roof-planes';
import { changeRailingIn, readRailings } from '../../stairs/railings/railings';
import { readRamps, xformRampIn } from '../../stairs/ramps/ramps';
import { readStairs, xformStairIn } from '../../stairs/stairs';
import { readBeams, syncBeamCuts, topOf, writeBeam } from '../../structure/beams';
import { changeColumnIn, readColumns } from '../../structure/columns';
import { raiseFootingIn, readPiles } from '../../structure/footings';
import { translation } from '../../ifc/geometry/math';
import { materialEntity } from '../../model/project/ifc-materials';
import { moveContainment } from '../../walls/openings/opening-writer';
import { settleFor } from '../../walls/settle';
import { lintelOf, updateWall } from '../../walls/wall-edit';
import { readWalls } from '../../walls/wall-model';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { movePlaced, wholeOf } from '../../model/moving/placed';
import { inPlace } from '../transform/put-on-storey';
import { transformIn } from '../transform/transform-ops';
import { kindIndex, planMaterial, planMove, topFor, type Keep, type Movable, type MoveKind } from './relevel';
import { shiftLevels } from './shifted-levels';

export const recontain = moveContainment;

export interface LevelMove {
  guids: readonly string[];
  level: string; // GlobalId
  keep?: Keep;
}

/**
 * `planMove` decides what may move. Then each element is carried over and its heights are written,
 * plans that lie differently are evened out, and beam cuts and walls are settled last, when
 * everything has arrived.
 */
export const moveToLevel = ({ guids, level, keep = 'height' }: LevelMove) =>
  op((w) => {
    const { would, skipped } = planMove(w, { guids, level, keep });
    const levels = readLevels(w);
    const to = levels.find((each) => each.guid === level)!;
    const find = kindIndex(w);
    // Records are read before the first change. The writers below need the old heights from them,
    // while they read the rest anew from the target level.
    const moved = would.map(({ guid, kind }) => ({ kind, record: find(guid)!.record }));
    const ways = new Map([...new Set(moved.map(({ record }) => record.storey!))].map((storey) => [storey, inPlace(w, storey, to.id)]));
    for (const { kind, record } of moved) {
      const from = levels.find(({ id }) => id === record.storey) ?? refuse('relevel.err.nolevel');
      // A roof plane is carried by its own writer, because it goes to a different level than the
      // one it is moved to.
      if (kind !== 'roofplane') carry(w, record, from, to);
      // Kinds without a writer are finished once they are carried.
      levelWriters[kind]?.(w, record, { from, to, levels, keep });
    }
    // storeys whose plans lie otherwise: everything stays in its place all the same
    for (const [storey, way] of ways) {
      // Where the origin lands gives the shift and the turned zero angle gives the rotation. When
      // both are practically nothing the plans agree and there is nothing to correct.
      const [x, y] = way.pt([0, 0]);
      const ids = moved.filter(({ record }) => record.storey === storey).map(({ record }) => record.id);
      if (Math.abs(x) + Math.abs(y) > 1e-6 || Math.abs(way.ang(0)) > 1e-9) transformIn(w, [{ ids, motion: way }], { plan: to.id, fresh: true });
    }
    syncBeamCuts(w);
    // The storeys that were left need settling as much as the one that was reached.
    settleFor(w, [...ways.keys(), to.id]);
    const ids = moved.map(({ record }) => record.id);
    return { id: ids[0] ?? null, ids, moved: would, skipped };
  });

/// Puts an element with what stands in it onto another level, as high above it as it was above the old one.
function carry(w: ModelWriter, { id }: Movable, from: Level, to: Level): void {
  const { voids, fills } = w.hostIndex();
  // What fills the openings of the element, and their lintels. They may be contained in the storey
  // themselves and would otherwise stay behind on the old level.
  const inside = (voids.get(id) ?? []).flatMap((opening) => [...(fills.get(opening) ?? []), lintelOf(w, opening) ?? []].flat());
  for (const each of [id, ...inside]) if (w.containerOf(each) !== null) recontain(w, each, to.id);
  const [ground, next] = [from, to].map((level) => w.read.r(level.id, 'ObjectPlacement'));
  // Gives the placement of a product if it rests directly on the old level and no other product
  // uses it, else null. Hanging a shared placement onto the new level would take the other
  // products along.
  const onGround = (one: number): number | null => {
    const own = w.read.r(one, 'ObjectPlacement');
    const alone = own !== undefined && w.index.users(own).every((user) => user === one || w.read.r(user, 'ObjectPlacement') !== own);
    return ground !== undefined && alone && w.read.r(own, 'PlacementRelTo') === ground ? own : null;
  };
  if (w.read.r(id, 'ObjectPlacement') === undefined) return;
  // Without a placement of its own on the level, the element is lifted by the difference of the
  // elevations. The other way, below, hangs the placement onto the new level: something 200 above
  // a level at 0 ends 200 above one at 3000, without its coordinates being touched.
  if (next === undefined || onGround(id) === null) return movePlaced(w, [id], translation(0, 0, w.u(to.elevation - from.elevation)));
  // parts may stand on the level themselves
  for (const own of wholeOf(w, [id]).flatMap((one) => onGround(one) ?? [])) w.write({ ...w.touch(own), PlacementRelTo: w.H(next) });
}

export interface Move {
  from: Level;
  to: Level;
  levels: Level[];
  keep: Keep;
}
/**
 * Runs after the element was carried, so it finds it on the new level; only the roof plane does
 * its carrying itself.
 */
export type Write = (w: ModelWriter, record: Movable, move: Move) => void;

/**
 * Undoes the lift of `carry` when the height is to be kept. From a level at 0 to one at 3000 the
 * element went up by 3000 and comes down by 3000, so it stays where it was and only its level
 * changes.
 */
const raise: Write = (w, { id }, { from, to, keep }) => {
  if (keep === 'height') movePlaced(w, [id], translation(0, 0, w.u(from.elevation - to.elevation)));
};

/// What each kind keeps beside its placement: its heights above the level, and how far up it reaches. Features add
/// theirs.
export const levelWriters: Partial<Record<MoveKind, Write>> = {
  // Reads the wall from the new level, since it has already been carried. One that is foreign or
  // cannot be read there is only moved as a whole.
  wall(w, record, move) {
    const { from, to, levels, keep } = move;
    const old = readWalls(w, to.id).find(({ id }) => id === record.id);
    if (!old || old.foreign) return raise(w, record, move);
    const { topLevel, topOffset, fixedHeight } = old;
    // Height and base come from the record taken before the move; `topFor` needs the old top above
    // the old level, which is `base + height`.
    const { height } = record as Movable & { height: number };
    const base = (record as Movable & { baseOffset: number }).baseOffset;
    const top = topFor(levels, { topLevel, topOffset, height: fixedHeight }, from, to, keep, base + height);
    // Writes only what changes. With the height kept, a base of 0 becomes -3000 on a level 3000
    // higher. The plain height is written only when the wall reaches up to no level.
    updateWall(w, record.guid, {
      ...(keep === 'height' && { baseOffset: base + from.elevation - to.elevation }),
      ...(top.topLevel !== topLevel && { topLevel: top.topLevel, topOffset: top.topOffset }),
      ...(!top.topLevel && { height }),
    });
  },
  column(w, record, move) {
    const { from, to, levels, keep } = move;
    const column = readColumns(w, to.id, levels).find(({ id }) => id === record.id);
    if (!column) return raise(w, record, move);
    const { h } = record as Movable & { h: number };
    const baseOffset = column.baseOffset + (keep === 'height' ? from.elevation - to.elevation : 0);
    // `baseOffset` comes after the spread so that it has the last word over anything `topFor`
    // returns.
    changeColumnIn(w, column, { ...topFor(levels, column, from, to, keep, h), baseOffset });
  },
  beam(w, record, move) {
    const { from, to, levels, keep } = move;
    const beam = readBeams(w, to.id, levels).find(({ id }) => id === record.id);
    if (!beam) return raise(w, record, move);
    // The new top level and offset have to be in `next` before `topOf` works out the top from
    // them.
    const next = { ...beam, ...topFor(levels, beam, from, to, keep, (record as Movable & { top: number }).top) };
    writeBeam(w, { ...next, top: topOf(levels, next) });
  },
  floor(w, record, move) {
    const { from, to, keep } = move;
    // Only drawn floors have points and an offset that can be changed; others are moved as a
    // whole.
    if (!('points' in record)) return raise(w, record, move);
    if (keep === 'height') changeDrawnFloorIn(w, record.guid, { offset: findFloor(w, record.guid).offset + from.elevation - to.elevation });
  },
  // `keep` plays no part here. The levels are shifted first; the call after it uses a motion that
  // leaves points and angles alone, so it changes nothing in plan.
  ramp(w, record, { from, to }) {
    if (!readRamps(w, to.id).some(({ id }) => id === record.id)) return;
    shiftLevels(w, [record.id], from.id, to.id);
    xformRampIn(w, record.guid, { pt: (p) => p, ang: (angle) => angle });
  },
  // Goes the same way as the ramp.
  stair(w, record, { from, to }) {
    if (!readStairs(w).some(({ id }) => id === record.id)) return;
    shiftLevels(w, [record.id], from.id, to.id);
    xformStairIn(w, record.guid, { pt: (p) => p, ang: (angle) => angle });
  },
  item: raise,
  railing(w, record, move) {
    const own = readRailings(w, move.to.id).find(({ id }) => id === record.id);
    if (!own) return raise(w, record, move);
    // The base is measured from the level, so keeping the height means taking off what the new
    // level lies higher.
    changeRailingIn(w, own.guid, { base: own.base + (move.keep === 'height' ? move.from.elevation - move.to.elevation : 0) });
  },
  // The storey that a roof plane records may differ from the level it is moved from, so the
  // carrying starts from the recorded one. It ends on the level above the target, or on the target
  // itself when none is above, while `putPlaneOn` is given the target.
  roofplane(w, { guid }, { from, to, levels, keep }) {
    const plane = readRoofPlanes(w).find((each) => each.guid === guid)!;
    const holding = levels.find(({ id }) => id === plane.storey) ?? from;
    carry(w, plane, holding, levelAbove(levels, to.id) ?? to);
    putPlaneOn(w, guid, to.guid, plane.base + (keep === 'height' ? from.elevation - to.elevation : 0));
  },
  // Piles under this cap are elements of their own and have to be carried along, or the cap would
  // leave them behind.
  footing(w, { guid }, { from, to, keep }) {
    for (const pile of readPiles(w)) if (pile.cap === guid) carry(w, pile, from, to);
    if (keep === 'height') raiseFootingIn(w, guid, from.elevation - to.elevation);
  },
};

/**
 * `planMaterial` sorts out which elements can take the material; one material entity then serves
 * them all.
 */
export const setMaterial = ({ guids, material: wanted }: { guids: readonly string[]; material: string }) =>
  op((w) => {
    const { would, skipped, material } = planMaterial(w, { guids, material: wanted });
    const line = materialEntity(w, material);
    const ids = would.map(({ guid }) => w.productByGuid(guid)!);
    const members = new Set(ids);
    // columns and beams write their material again with their body
    for (const column of readColumns(w)) if (members.has(column.id)) changeColumnIn(w, column, { material: material.name });
    // Only the material differs in the copied record; the rest is written back as it was read.
    for (const beam of readBeams(w)) if (members.has(beam.id)) writeBeam(w, { ...beam, material: material.name });
    // Comes after the columns and beams have been written, so that the association made here is
    // the last one for them too.
    for (const id of ids) w.associateMaterial(id, line);
    return { id: ids[0] ?? null, ids, changed: would, skipped, material };
  });
