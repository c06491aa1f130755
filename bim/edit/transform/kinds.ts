/// How each kind of element goes through a motion of the plan. A kind that keeps its definition in a set of its own
/// is written anew from it; everything else, also from other programs, moves by its placement. Features with such
/// elements put their kind into `SPEC_MOVERS`.

import { direction, sub, type Point } from '../../../base/plane';
import { makeFrame, type Vector } from '../../../base/plane-frame';
import { CEILING_PSET, changeCeiling, readCeilings } from '../../floors/ceilings/ceilings';
import { DRAWN_PSET, readDrawnFloors, xformDrawnFloor } from '../../floors/drawn-floors';
import { changeHatch, HATCH_PSET, readHatches } from '../../floors/hatches';
import { changeShaft, readShafts, SHAFT_PSET } from '../../floors/shafts';
import { readLevels } from '../../model/levels';
import { MASS_PSET, readOptionSets, reshapeOption, solidOf } from '../../building/massing/mass-options';
import { ownSet } from '../../write/own-sets';
import { FRAMING_PSET, LUMBER_PSET } from '../../framing/framings';
import { RAILING_PSET, readRailings, xformRailingIn } from '../../stairs/railings/railings';
import { RAMP_PSET, readRamps, xformRampIn } from '../../stairs/ramps/ramps';
import { AREA_PSET, readAreas, writeArea } from '../../spaces/areas';
import { BOUND_PSET, changeBound, readBounds } from '../../walls/loops/bounds';
import { changeTag, readTags, TAG_PSET } from '../../spaces/tags';
import { readStairs, STAIR_PSET, xformStairIn } from '../../stairs/stairs';
import { BEAM_PSET, readBeams, syncBeamCuts, topOf, writeBeam } from '../../structure/beams';
import { changeColumnIn, COLUMN_PSET, readColumns } from '../../structure/columns';
import { FOOTING_PSET, PILE_PSET, readFootings, readPiles } from '../../structure/footings';
import { changeSweep, readSweeps, SWEEP_PSET } from '../../building/sweeps/sweeps';
import { apply, pointThrough, type Matrix } from '../../ifc/geometry/math';
import { CURTAIN_PSET, readCurtains, writeCurtain } from '../../walls/curtain/curtain-model';
import { isCarried } from '../../roofs/carried';
import { changeDormer, DORMER_PSET, readDormers } from '../../roofs/dormers';
import { PLANE_PSET, readRoofPlanes, xformRoofPlaneIn } from '../../roofs/roof-planes';
import { changeRoofWindow, readRoofWindows, ROOFWIN_PSET } from '../../roofs/roof-windows';
import { readWalls } from '../../walls/wall-model';
import type { Operation, OpResult } from '../../write/operation';
import { PSETS, turnOf } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { changeCutter, CUTTER_PSET, readCutters } from '../cutters/cutters';
import { LINE_PSET, movePlaneElements, REF_PSET, TEXT_PSET } from '../workplane/plane-records';
import { LAID } from './carried-rooms';
import { inFile } from '../../model/moving/matrices';
import { moveOpenings } from './moved-openings';
import { moveWalls, type MotionOn } from './moved-walls';
import type { Motion } from '../../model/moving/motions';
import { foreignMiddle } from '../../walls/foreign-walls';
import { movePlaced } from '../../model/moving/placed';

/**
 * Both fields must describe one and the same motion, because some movers read both: the item mover
 * takes its turn from `on` and its new place from `world`, and the curtain mover takes `flip` and
 * `k` from `on` but maps its frame through `world`.
 */
export interface MotionContext {
  on: MotionOn; // in the plan of a storey, mm
  world: Matrix; // the same in the world, mm; its heights stay
}

/**
 * `byKind` joins `className`, `pset` and `owns` with "and", and one that is left out lets any
 * element pass. A kind with none of the three would therefore claim whatever is still unclaimed
 * when its turn comes.
 */
export interface MovedKind {
  kind: string;
  className?: string; // upper case; any class without one
  pset?: string; // the set that marks its elements,
  owns?(w: ModelWriter, id: number): boolean; // or what else tells them
  move(w: ModelWriter, ids: ReadonlySet<number>, motion: MotionContext): void;
  stays?: string; // of what is "laid": what is said, as a text key, when nothing else is to be moved
}

/// Runs another operation as a part of this change.
export const within = (w: ModelWriter, operation: Operation<OpResult>): OpResult => operation({ W: w.W, api: w.api, mid: w.mid });

type Placed = { id: number; storey: number | null };
/// Each element of a kind that is among the given ones, with its motion.
const each = <T extends Placed>(all: readonly T[], ids: ReadonlySet<number>, { on }: MotionContext, move: (one: T, motion: Motion) => void): void => {
  // Ids that the list doesn't hold are passed over silently. A record without a storey gets the
  // motion of `on(0)`. The list is read in full before the first move, so a mover works from the
  // values as they were before.
  for (const one of all) if (ids.has(one.id)) move(one, on(one.storey ?? 0));
};

/**
 * Maps a direction and not a point: the image of the origin is subtracted, so the shift drops out
 * while turn, mirror and scale remain. With a shift of 5000 along x, [0, 1, 0] goes to [5000, 1,
 * 0] and the origin to [5000, 0, 0], which leaves [0, 1, 0].
 */
const turned = (matrix: Matrix, v: Vector): Vector => {
  const [o, p] = [apply(matrix, 0, 0, 0), apply(matrix, ...(v as [number, number, number]))];
  return [p[0] - o[0], p[1] - o[1], p[2] - o[2]];
};

/**
 * The order counts, since `byKind` gives an element to the first entry that fits. The entries
 * whose `move` does nothing are needed all the same: they claim their elements, which would
 * otherwise end up in `rest` or with a later kind and be moved a second time. The item kind names
 * no class and so stands last, after the kinds that ask for more.
 */
export const SPEC_MOVERS: MovedKind[] = [
  ...LAID.map(([className, pset]): MovedKind => ({ kind: 'laid', className, pset, move: () => {} })), // goes with its walls
  { kind: 'framing', className: 'IFCELEMENTASSEMBLY', pset: FRAMING_PSET, move: () => {} }, // with what it stands in
  { kind: 'framing', pset: LUMBER_PSET, owns: (w, id) => w.readPset(id, LUMBER_PSET)?.Generated !== false, move: () => {} },
  {
    kind: 'floor',
    className: 'IFCSLAB',
    pset: DRAWN_PSET,
    move: (w, ids, motion) => each(readDrawnFloors(w), ids, motion, (floor, { pt }) => xformDrawnFloor(w, floor, pt)),
  },
  {
    kind: 'column',
    className: 'IFCCOLUMN',
    pset: COLUMN_PSET,
    move(w, ids, motion) {
      each(readColumns(w), ids, motion, (column, { pt, ang }) => changeColumnIn(w, column, { at: pt(column.at), angle: ang(column.angle) }));
      // Runs once after the loop, when all chosen columns stand at their new places. Inside the
      // loop it would work with some columns moved and others not yet.
      syncBeamCuts(w);
    },
  },
  {
    kind: 'beam',
    className: 'IFCBEAM',
    pset: BEAM_PSET,
    move(w, ids, motion) {
      const levels = readLevels(w);
      each(readBeams(w, null, levels), ids, motion, (beam, { pt, flip }) => {
        // A mirror swaps the side to which the beam bulges, so 300 becomes -300. For a straight
        // beam the negation gives -0, which `|| 0` turns back into a plain 0. The top is worked
        // out from the levels and the beam as it was read, as a motion in plan leaves heights
        // alone.
        writeBeam(w, { ...beam, a: pt(beam.a), b: pt(beam.b), bulge: flip ? -beam.bulge || 0 : beam.bulge, top: topOf(levels, beam) });
      });
    },
  },
  {
    kind: 'footing',
    // Two classes share this mover, each with a set of its own, which one `className` and one
    // `pset` can't express.
    owns: (w, id) => (w.file.type(id) === 'IFCFOOTING' && !!ownSet(w, id, FOOTING_PSET)) || (w.file.type(id) === 'IFCPILE' && !!ownSet(w, id, PILE_PSET)),
    move(w, ids, motion) {
      // Read before any cap moves, so that `pile.at` below is still the old place and goes through
      // the motion just once.
      const piles = readPiles(w);
      // A set of its own, because piles are added to it that weren't chosen. A pile that was
      // chosen together with its cap is in it once and so isn't moved twice.
      const going = new Set(ids);
      each(readFootings(w), ids, motion, (footing, { pt, ang }) => {
        place(w, footing.id, pt(footing.at), ang(footing.angle));
        // The angle is kept in the set as well as in the placement, so both have to be written or
        // they would disagree.
        w.upsertPset(footing.id, FOOTING_PSET, [['Angle', 'IFCREAL', w.round(ang(footing.angle), 4)]]);
        for (const pile of piles) if (pile.cap === footing.guid) going.add(pile.id);
      });
      // Comes after the loop over the footings, which is what fills `going` with the piles of
      // moved caps.
      each(piles, going, motion, (pile, { pt }) => place(w, pile.id, pt(pile.at), 0));
    },
  },
  {
    kind: 'ramp',
    className: 'IFCRAMP',
    pset: RAMP_PSET,
    move: (w, ids, motion) => each(readRamps(w), ids, motion, ({ guid }, own) => void xformRampIn(w, guid, own)),
  },
  {
    kind: 'stair',
    className: 'IFCSTAIR',
    pset: STAIR_PSET,
    move: (w, ids, motion) => each(readStairs(w), ids, motion, ({ guid }, own) => void xformStairIn(w, guid, own)),
  },
  {
    kind: 'railing',
    className: 'IFCRAILING',
    pset: RAILING_PSET,
    move: (w, ids, motion) => each(readRailings(w), ids, motion, ({ guid }, own) => void xformRailingIn(w, guid, own)),
  },
  {
    kind: 'separator',
    className: 'IFCVIRTUALELEMENT',
    pset: BOUND_PSET,
    move: (w, ids, motion) => each(readBounds(w), ids, motion, ({ guid, a, b }, { pt }) => void changeBound(w, guid, { a: pt(a), b: pt(b) })),
  },
  {
    kind: 'area',
    className: 'IFCSPACE',
    pset: AREA_PSET,
    move: (w, ids, motion) => each(readAreas(w), ids, motion, ({ id, seed }, { pt }) => writeArea(w, id, null, pt(seed))),
  },
  {
    kind: 'tag',
    className: 'IFCANNOTATION',
    pset: TAG_PSET,
    move: (w, ids, motion) =>
      each(readTags(w), ids, motion, ({ guid, at, offset }, { pt }) => {
        // The way that the anchor goes is added to the offset, and the offset itself isn't turned.
        // With `at` [1000, 2000], offset [0, 300] and a motion 500 to the right, `by` is [500, 0]
        // and the new offset [500, 300].
        const by = sub(pt(at), at);
        changeTag(w, guid, { offset: [offset[0] + by[0], offset[1] + by[1]] });
      }),
  },
  {
    kind: 'ceiling',
    className: 'IFCCOVERING',
    pset: CEILING_PSET,
    move: (w, ids, motion) =>
      each(readCeilings(w), ids, motion, (ceiling, { pt, ang }) => {
        if (ceiling.mode !== 'outline') return; // the others lie in their room
        // The grid's origin is mapped as one point, so it needs both coordinates; with one
        // missing, neither is written. The test is against null because 0 is a valid coordinate.
        const grid = ceiling.gridX === null || ceiling.gridY === null ? null : pt([ceiling.gridX, ceiling.gridY]);
        changeCeiling(w, ceiling, { points: ceiling.points.map(pt), gridAngle: ang(ceiling.gridAngle), ...(grid && { gridX: grid[0], gridY: grid[1] }) });
      }),
  },
  {
    kind: 'sweep',
    className: 'IFCCOVERING',
    pset: SWEEP_PSET,
    move: (w, ids, motion) =>
      each(readSweeps(w), ids, motion, ({ guid, mode, points, flip: turnedOver }, { pt, flip }) => {
        if (mode !== 'path') return; // the others follow their hosts
        // The path's heights stay as they are. A mirror toggles the flip instead of setting it: a
        // sweep that was already turned over and is mirrored again comes out unflipped.
        within(w, changeSweep(guid, { points: points.map(([x, y, z]) => [...pt([x, y]), z]), flip: flip !== turnedOver }));
      }),
  },
  {
    kind: 'hatch',
    className: 'IFCDOOR',
    pset: HATCH_PSET,
    move: (w, ids, motion) =>
      each(readHatches(w), ids, motion, ({ guid, x: px, y: py, rot }, { pt, ang }) => {
        const [x, y] = pt([px, py]);
        within(w, changeHatch(guid, { x, y, rot: ang(rot) }));
      }),
  },
  {
    kind: 'shaft',
    className: 'IFCGROUP',
    pset: SHAFT_PSET,
    move: (w, ids, motion) =>
      each(readShafts(w).map((shaft) => ({ ...shaft, level: shaft.storey, storey: w.byGuid(shaft.storey) })), ids, motion, ({ guid, points }, { pt }) => void changeShaft(w, guid, { points: points.map(pt) })),
  },
  ...([['IFCANNOTATION', REF_PSET], ['IFCANNOTATION', LINE_PSET], ['IFCBUILDINGELEMENTPROXY', TEXT_PSET]] as const).map(([className, pset]): MovedKind => ({
    kind: 'drawn',
    className,
    pset,
    // These are mapped in space through `world`, not in the plan of a storey, so no storey has to
    // be looked up.
    move: (w, ids, { world }) => movePlaneElements(w, ids, (p) => apply(world, ...(p as [number, number, number]))),
  })),
  {
    kind: 'cutter',
    className: 'IFCGROUP',
    pset: CUTTER_PSET,
    move: (w, ids, motion) =>
      each(readCutters(w).map((cutter) => ({ ...cutter, storey: w.byGuid(cutter.storey) })), ids, motion, ({ guid, origin: [x, y, z], angles: [ax, ay, az], shape, points }, { pt, ang, flip }) => {
        // its outline is mirrored in its own axes, the rest is even
        const outline = flip && shape === 'outline' ? { points: points.map(([px, py]): Point => [px, -py]) } : {};
        // In a mirror the first angle changes its sign, 30 to -30, and the second stays; the third
        // is the turn in plan and goes through `ang`. The height z is kept.
        changeCutter(w, guid, { origin: [...pt([x, y]), z], angles: [flip ? -ax : ax, ay, ang(az)], ...outline });
      }),
  },
  {
    kind: 'roofwindow',
    className: 'IFCWINDOW',
    pset: ROOFWIN_PSET,
    // Carried windows are claimed by this kind but left out of the move, so they don't reach
    // `moveOthers` either.
    move: (w, ids, motion) => each(readRoofWindows(w).filter((one) => !isCarried(one)), ids, motion, ({ guid, at }, { pt }) => void within(w, changeRoofWindow(guid, { at: pt(at) }))),
  },
  {
    kind: 'dormer',
    className: 'IFCROOF',
    pset: DORMER_PSET,
    move: (w, ids, motion) => each(readDormers(w).filter((one) => !isCarried(one)), ids, motion, ({ guid, at }, { pt }) => void within(w, changeDormer(guid, { at: pt(at) }))),
  },
  {
    kind: 'roofplane',
    className: 'IFCROOF',
    pset: PLANE_PSET,
    move: (w, ids, motion) => each(readRoofPlanes(w), ids, motion, ({ guid }, own) => xformRoofPlaneIn(w, guid, own)),
  },
  {
    kind: 'curtain',
    className: 'IFCCURTAINWALL',
    pset: CURTAIN_PSET,
    move: (w, ids, motion) =>
      each(readCurtains(w), ids, motion, (curtain, { flip, k }) => {
        const { o, n, x } = curtain.frame;
        // Comes out `k` times as long as `n` when the motion scales the plan, hence the division
        // by `k` below. For a mirror the sign matters too: n [0, 1, 0] and x [-1, 0, 0] have the
        // cross product [0, 0, 1]; mirrored in x, the second becomes [1, 0, 0] and the product
        // points down, until n is negated.
        const across = turned(motion.world, n);
        // a mirrored plane keeps its upright axis when it is seen from its other side
        const frame = makeFrame(apply(motion.world, ...(o as [number, number, number])), scaled(across, (flip ? -1 : 1) / k), scaled(turned(motion.world, x), 1 / k));
        writeCurtain(w, { ...curtain, frame });
      }),
  },
  {
    kind: 'mass',
    className: 'IFCBUILDINGELEMENTPROXY',
    pset: MASS_PSET,
    move(w, ids, { world }) {
      const pt = pointThrough(world);
      for (const option of readOptionSets(w).flatMap(({ options }) => options)) {
        // Every body of the option gets its outline mapped and keeps its other values. Options
        // that weren't chosen are left alone, even in the same set.
        if (ids.has(option.id)) within(w, reshapeOption(option.guid, { bodies: solidOf(option).map((body) => ({ ...body, pts: body.pts.map(pt) })) }));
      }
    },
  },
  {
    kind: 'item',
    pset: PSETS.placement,
    /// Only the insertion point and the turn follow: an item keeps its size and its hand.
    move(w, ids, motion) {
      for (const id of ids) {
        const now = w.read.placement(w.read.r(id, 'ObjectPlacement'));
        const storey = w.storeyOfId(id);
        const [sx, sy] = storey === null ? [1, 0] : w.storeyWorld(storey);
        const frame = (Math.atan2(sy, sx) * 180) / Math.PI;
        // `ang` works on angles in the storey's plan, so the storey's own turn is taken off first.
        // An item at 50 degrees in a storey turned by 20 stands at 30 in plan; if `ang` gives 150
        // for that, the turn is 120, and the item ends at 170, which is 150 in plan.
        const turn = motion.on(storey ?? 0).ang(turnOf(now) - frame) - (turnOf(now) - frame);
        const at = apply(motion.world, now[12] * w.unitMm, now[13] * w.unitMm, 0);
        const [c, s] = direction((turn * Math.PI) / 180);
        const [x, y] = [now[12], now[13]];
        // A pure turn about the origin, then a shift chosen so that the insertion point lands
        // exactly on `at`: for [2, 0], a quarter turn and a target of [0, 2], the shift is [0, 0].
        // The matrix is in file units, so `at` is converted from millimetres while x and y already
        // are.
        movePlaced(w, [id], [c, s, 0, 0, -s, c, 0, 0, 0, 0, 1, 0, w.u(at[0]) - c * x + s * y, w.u(at[1]) - s * x - c * y, 0, 1]);
      }
    },
  },
];

/**
 * Being a `const`, it isn't set yet while the table above is built. The curtain mover may use it
 * because it runs later; a call during the building of the table would throw.
 */
const scaled = ([x, y, z]: Vector, k: number): Vector => [x * k, y * k, z * k];

/// Puts an element that stands on its storey elsewhere in its plan, at the height that it has.
function place(w: ModelWriter, id: number, at: Point, angle: number): void {
  // An element without a placement is left as it is, without an error.
  const lp = w.read.r(id, 'ObjectPlacement');
  if (lp !== undefined) w.movePlacement(lp, at[0], at[1], 0, angle);
}

/// Moves the elements that no kind of `SPEC_MOVERS` has taken.
export function moveOthers(w: ModelWriter, ids: ReadonlySet<number>, { on, world }: MotionContext): void {
  const walls = readWalls(w).filter(({ id }) => ids.has(id));
  // a wall of another program is only taken over where its body can't stay as it is
  const own = walls.filter(({ storey, foreign }) => !foreign || on(storey).k !== 1);
  // Walls go before openings and the rest, and what a step has dealt with is taken out of the
  // next, so that nothing is moved twice.
  if (own.length) moveWalls(w, own, on);
  const taken = new Set(own.map(({ id }) => id));
  const openings = moveOpenings(w, new Set([...ids].filter((id) => !taken.has(id))), on);
  for (const id of openings) taken.add(id);
  const rest = [...ids].filter((id) => !taken.has(id));
  if (!rest.length) return;
  // The length of the mapped x axis is the scale in plan. It is 1 for shifts, turns and mirrors,
  // where one matrix serves all; with a scale of 2 it is 2 and the loop below takes over.
  if (Math.abs(Math.hypot(world[0], world[1]) - 1) < 1e-9) return movePlaced(w, rest, inFile(w, world), (id) => foreignMiddle(w, id));
  // scaled, things keep their size and go where their middle goes
  for (const id of rest) {
    const [x, y] = middleInWorld(w, id);
    const to = apply(world, x, y, 0);
    // A mere shift. Scaled by 2 about the origin, a middle at [3000, 1000] goes to [6000, 2000],
    // so the element moves by [3000, 1000] and its height stays.
    movePlaced(w, [id], inFile(w, [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, to[0] - x, to[1] - y, 0, 1]));
  }
}

/**
 * The middle of the box round the body in plan, in millimetres. Without a body, or with one that
 * gives no triangles, the placement's origin stands in.
 */
function middleInWorld(w: ModelWriter, id: number): Point {
  const triangles = w.read.r(id, 'Representation') === undefined ? [] : w.trianglesOf(id);
  if (!triangles.length) {
    const m = w.read.placement(w.read.r(id, 'ObjectPlacement'));
    return [m[12] * w.unitMm, m[13] * w.unitMm];
  }
  // The coordinates lie flat as x, y, z, so a step of 3 from `axis` stays on one axis. It is the
  // middle between the extremes and not a mean: 0, 100 and 800 give 400.
  const range = [0, 1].map((axis) => {
    let [low, high] = [Infinity, -Infinity];
    for (let i = axis; i < triangles.length; i += 3) {
      low = Math.min(low, triangles[i]);
      high = Math.max(high, triangles[i]);
    }
    return (low + high) / 2;
  });
  return [range[0], range[1]];
}

/// Sorts elements by the kinds that move them; what is left belongs to none.
export function byKind(w: ModelWriter, ids: Iterable<number>): { kinds: { kind: MovedKind; ids: Set<number> }[]; rest: Set<number> } {
  // A copy, since claimed ids are deleted from it as the kinds go by; the caller's collection
  // isn't changed.
  const rest = new Set(ids);
  const kinds = SPEC_MOVERS.flatMap((kind) => {
    const own = [...rest].filter((id) => (!kind.className || w.file.type(id) === kind.className) && (!kind.pset || ownSet(w, id, kind.pset)) && (!kind.owns || kind.owns(w, id)));
    for (const id of own) rest.delete(id);
    // A kind without elements is dropped, so its mover isn't run for nothing. Those that remain
    // keep the order of `SPEC_MOVERS`.
    return own.length ? [{ kind, ids: new Set(own) }] : [];
  });
  return { kinds, rest };
}
