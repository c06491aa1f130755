/// Furniture that is picked in a plan is dragged to another place, and turned by the grip beside it. It goes to walls and
/// joins its neighbours as it does when it is placed; with Alt held it stays at the pointer. Joined pieces part when one
/// is dragged, and go together by the grip beside it.

import { distance, type Point } from '../../base/plane';
import type { HalvynContext } from '../core/state';
import { boxOfGhost, drawGhosts } from '../edit/modify/ghosts';
import { createPicks } from '../edit/modify/picks-ui';
import { xformElements } from '../edit/transform/transform-ops';
import { pasteMove, rotation, shift, type Motion } from '../model/moving/motions';
import { isPinned } from '../model/pins';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { bodyBox, type LibraryItem } from '../write/library-item';
import type { Operation, OpResult } from '../write/operation';
import { PSETS, turnOf } from '../write/placer';
import { together } from '../write/together';
import { joinOp, readBlocks, spotOf, type BlockPull, type Blocks } from './blocks';
import { MODELS, modelName } from './furniture';
import { rowOf, type Connector, type Spot } from './joins';
import { neighbours } from './neighbours-ui';
import { invertPoint } from './plan-axes';

const GRIP = 9; // px
const AWAY = 26; // px of the grips from what they turn or move
const STEP = 15; // degrees
/**
 * Used twice: an item counts as drawn to a wall only beyond this, and a drop that neither moves
 * further nor turns is not committed.
 */
const LEAST = 0.5; // mm
const MOST = 200; // elements dragged at once

/**
 * What the selection amounts to when all of it may be dragged, in plan axes. `middle` is the
 * centre of the box around everything picked, and turns go about it.
 */
interface Loose {
  guids: string[];
  name: string;
  middle: Point;
  grip: Point;
  /// A single placed item, or a row of joined ones, which find a place of their own.
  placed: Placed[];
  at: Spot; // of the first, in the plan
  rowGrip: Point | null; // of one that is joined to others
}

interface Placed {
  guid: string;
  row: readonly string[];
  item: LibraryItem;
  connectors: readonly Connector[]; // free ones
  walls: boolean;
  at: Spot;
}

/// What pulls one of the items that move.
type Joining = BlockPull & { item: string };
type Placement = ReturnType<ReturnType<DrawKit['writer']>['placements']>[number];

/// What hangs on a wall keeps to walls. Those who know such things answer "seatFor".
interface Seat {
  at: Spot;
  move: Operation<OpResult>;
}

export function draggedFurniture(app: HalvynContext, kit: () => DrawKit): DrawExtension {
  const picks = createPicks(kit);
  const stand = neighbours(kit);
  // The last answer of `picked`, null included, so that `overlay` and `down` can ask freely
  // without reading the model again.
  let known: { of: string; scene: unknown; found: Loose | null } = { of: '', scene: null, found: null };
  // Set by a `down` that takes the press and cleared by `up`. `on` and `from` stay as they were at
  // the start, so each move is reckoned from there and rounding does not add up. `motion` is null
  // until the first move.
  let drag: { on: Loose; turns: boolean; from: Point; motion: Motion | null; pull: Joining | null; seat?: Seat | null } | null = null;

  const picked = (): Loose | null => {
    const { S, pv, selectedKeys, writer } = kit();
    const keys = selectedKeys();
    if (S.tool !== 'select' || !keys.length || keys.length > MOST) return null;
    // The file version covers edits to the model. The scale is part of the key because the grips
    // keep a distance in pixels, so their place in mm changes with the zoom.
    const of = `${keys.join()} ${writer().file.version} ${S.level} ${pv.scale}`;
    if (known.of !== of || known.scene !== pv.scene) known = { of, scene: pv.scene, found: read(keys) };
    return known.found;
  };
  const read = (keys: readonly number[]): Loose | null => {
    const { S, kb, writer, storeyMatrix, pv } = kit();
    const w = writer();
    const ids = keys.map((key) => key - kb);
    const matrix = storeyMatrix(S.level);
    const stands = (id: number) => (w.read.is(id, 'IFCFURNISHINGELEMENT') || PSETS.placement in w.psetsOf(id)) && w.storeyOfId(id) === S.level && !isPinned(w, id);
    // One picked element that is pinned, on another storey or no furniture makes the whole
    // selection impossible to drag.
    if (!matrix || !ids.every((id) => w.file.has(id) && stands(id))) return null;
    const boxes = [...picks.ghosts().values()].flatMap((ghost) => boxOfGhost(ghost) ?? []);
    // With no boxes the minimum and maximum below would be infinite.
    if (!boxes.length) return null;
    const [x0, y0, x1, y1] = [Math.min(...boxes.map((box) => box.x0)), Math.min(...boxes.map((box) => box.y0)), Math.max(...boxes.map((box) => box.x1)), Math.max(...boxes.map((box) => box.y1))];
    const middle: Point = [(x0 + x1) / 2, (y0 + y1) / 2];
    const name = w.read.str(w.read.a(ids[0], 'Name')) ?? '';
    const guids = ids.flatMap((id) => w.guidOf(id) ?? []);
    const at = (id: number): Spot => {
      const spot = spotOf(w, id);
      // Model axes become plan axes; the storey's own turn is taken off the angle to match.
      return { ...invertPoint(matrix, spot.x, spot.y), rot: spot.rot - turnOf(matrix) };
    };
    const blocks = readBlocks(w, S.level ?? undefined);
    const placements = new Map(w.placements().map((each) => [each.id, each]));
    const row = rowOf(blocks.joins, guids[0]);
    // The selection has to be one item or exactly one whole row. Two picked out of three joined
    // items fail, since 3 is not 2; `placed` is then empty and they move by a plain shift, drawn
    // to nothing.
    const isRow = guids.length === 1 || (row.length === guids.length && guids.every((guid) => row.includes(guid)));
    return {
      name, middle, guids,
      grip: [x1 + pv.pxToMm(AWAY), y1 + pv.pxToMm(AWAY)],
      placed: isRow && ids.every((id) => placements.has(id)) ? ids.map((id) => ({ ...placedItem(placements.get(id)!, guids, blocks), at: at(id) })) : [],
      at: at(ids[0]),
      rowGrip: guids.length === 1 && row.length > 1 ? [x0 - pv.pxToMm(AWAY), y1 + pv.pxToMm(AWAY)] : null,
    };
  };

  // Finds the motion for the pointer's place, and the first case that fits decides: a turn by the
  // grip, a seat, a plain shift, then the pull of neighbours and walls. It changes nothing in the
  // model; `overlay` shows the result and `up` commits it.
  const moving = (p: Point, event: MouseEvent): { motion: Motion; pull: Joining | null; seat?: Seat | null } => {
    const { on, turns, from } = drag!;
    const { at, middle, placed } = on;
    if (turns) {
      const way = ([x, y]: Point) => (Math.atan2(y - middle[1], x - middle[0]) * 180) / Math.PI;
      const step = event.shiftKey ? 1 : STEP;
      // The resulting angle is rounded, not the turn. A thing at 10° swept by 12° comes to 22°,
      // which rounds to 15°, so the turn is 5°. With Shift the step is one degree.
      const turn = Math.round((at.rot + way(p) - way(from)) / step) * step - at.rot;
      return { motion: rotation(middle, turn), pull: null };
    }
    const round = event.altKey ? 1 : Math.max(1, kit().round);
    // The way moved is rounded, not the place: with 50 as the step, 130 becomes 150, and a thing
    // that stood off the grid keeps its offset.
    const [dx, dy] = [p[0] - from[0], p[1] - from[1]].map((value) => Math.round(value / round) * round);
    // Asked for a single element only. A seat brings its own operation, which `up` commits in
    // place of the ordinary transform.
    const seat = on.guids.length === 1 ? (kit().ask('seatFor', on.guids[0], [at.x + dx, at.y + dy]) as Seat | null | undefined) : null;
    if (seat) return { motion: pasteMove([at.x, at.y], [seat.at.x, seat.at.y], seat.at.rot - at.rot), pull: null, seat };
    if (!placed.length || event.altKey) return { motion: shift(dx, dy), pull: null };
    // of a row, the nearest thing to join counts, else the nearest wall
    const found = placed.map((each) => {
      const free = { ...each.at, x: each.at.x + dx, y: each.at.y + dy };
      const { at: to, pull } = stand(each, free);
      return { each, to, pull: pull && { ...pull, item: each.guid }, off: distance([to.x, to.y], [free.x, free.y]) };
    });
    // On equal distances the earlier item stays.
    const nearest = (list: typeof found) => list.reduce<(typeof found)[number] | null>((best, one) => (best && best.off <= one.off ? best : one), null);
    // A connector wins over a wall even when the wall is nearer: a join 80 mm off beats a wall 20
    // mm off. When nothing draws any item, the first one stands for the row.
    const best = nearest(found.filter(({ pull }) => pull)) ?? nearest(found.filter(({ off }) => off > LEAST)) ?? found[0];
    const { each, to, pull } = best;
    // The way of the chosen item, turn included, becomes the motion of the whole row, so the
    // pieces keep their places to each other.
    return { motion: pasteMove([each.at.x, each.at.y], [to.x, to.y], to.rot - each.at.rot), pull };
  };

  return {
    tools: [],
    // The row command is offered only on a thing with at least one join that holds.
    rclick: (key) => (readBlocks(kit().writer()).joins.some(({ a, b }) => [a.item, b.item].includes(kit().writer().guidOf(key - kit().kb) ?? '')) ? ['library.row'] : []),
    down(p, event) {
      let on = picked();
      // Presses with a modifier key, and those on a grip that another part answers for, are left
      // to others by returning false.
      if (!on || event.shiftKey || event.ctrlKey || event.metaKey || kit().ask('gripAt', p)) return false;
      const { pv, selectedKeys } = kit();
      if (on.rowGrip && distance(p, on.rowGrip) <= pv.pxToMm(GRIP)) {
        // The selection has to widen before `picked` is asked again, because the answer depends on
        // the selected keys. If a joined piece can't be dragged, the answer is null and the press
        // is not taken, though the wider selection stays.
        app.select(joinedKeys(kit()));
        on = picked();
        if (on) drag = { on, turns: false, from: p, motion: null, pull: null };
        return !!on;
      }
      const turns = distance(p, on.grip) <= pv.pxToMm(GRIP);
      // Off the grips, a drag starts only on one of the picked things themselves.
      if (!turns && !selectedKeys().includes(pv.hit(event.clientX, event.clientY) as number)) return false;
      drag = { on, turns, from: p, motion: null, pull: null };
      return true;
    },
    move(p, event) {
      if (!drag) return;
      // `moving` leaves `seat` out in most cases. Without the null first, a seat from an earlier
      // move would linger and `up` would commit it.
      Object.assign(drag, { seat: null }, moving(p, event));
    },
    up(_, event, { moved, cancel }) {
      const { on, motion, pull, seat } = drag!;
      // Cleared before any return, so that a cancel or a mere click leaves no drag behind.
      drag = null;
      const { commit, t, selectedKeys, level, pv } = kit();
      if (cancel) return;
      if (moved <= 4) {
        // a click, which leaves only what it hit
        const hit = pv.hit(event.clientX, event.clientY);
        if (typeof hit === 'number' && selectedKeys().length > 1) app.select([hit]);
        return;
      }
      const { x, y } = on.at;
      const to = motion?.pt([x, y]);
      // Place and angle are both tested, since a turn about the middle may leave the insertion
      // point almost where it was.
      if (!motion || !to || (distance(to, [x, y]) < LEAST && Math.abs(motion.ang(0)) < 1e-6)) return;
      const move = seat?.move ?? xformElements(on.guids, motion, { plan: level?.guid });
      // The move and the join go into one commit. The join ties the connector of the item that was
      // pulled, which in a row need not be the first.
      const done = commit(pull ? together([move, joinOp([{ a: { item: pull.item, connector: pull.connector }, b: pull.to }])]) : move, { label: on.name, verb: t('model.verb.moved'), select: selectedKeys() });
      if (done && pull) app.status(t('library.moved.joined', { name: on.name, to: pull.targetName }), false, true);
    },
    overlay(overlay) {
      if (drag) {
        const { motion, turns } = drag;
        if (!motion) return;
        drawGhosts(overlay, picks.ghosts().values(), [motion]);
        const { S } = kit();
        // Brings the angle into the range from -180 up to 180: 270 gives 810 % 360 - 180 = -90,
        // and half a turn reads -180.
        if (turns && S.last) overlay.hud = { p: S.last, text: `${Math.round(((motion.ang(0) + 540) % 360) - 180)}°` };
        return;
      }
      const on = picked();
      if (!on) return;
      const { S, pv, t } = kit();
      for (const [grip, key] of [[on.grip, 'library.turn'], [on.rowGrip, 'library.row.move']] as const) {
        if (!grip) continue;
        const hot = !!S.last && distance(S.last, grip) <= pv.pxToMm(GRIP);
        overlay.grips.push({ p: grip, kind: grip === on.grip ? 'end' : 'side', hot });
        if (hot) overlay.hud = { p: grip, text: t(key) };
      }
    },
  };

  function placedItem({ guid, name, equipment }: Placement, row: readonly string[], { items, joins }: Blocks): Omit<Placed, 'at'> {
    const { unitMm } = kit().writer();
    // A missing or unreadable size becomes 0, and a width of 0 keeps the item from walls further
    // down.
    const [width, depth] = [Number(equipment.Width), Number(equipment.Depth)].map((value) => value * unitMm || 0);
    const model = MODELS.find((each) => modelName(each) === name);
    // A box made from the two sizes, with its middle on x = 0 and its back on y = 0; the depth
    // runs towards negative y.
    const item = { body: { type: 'box', x: -width / 2, y: -depth, w: width, d: depth, h: 1 }, plan: { layers: [], entities: [] } } as unknown as LibraryItem;
    const block = items.find((each) => each.item === guid);
    // what holds the row together joins nothing else
    const held = new Set(row.length > 1 ? joins.flatMap(({ a, b }) => [a, b].flatMap((end) => (end.item === guid ? end.connector : []))) : []);
    // The model is found by name, so an item whose name fits none of them is not drawn to walls.
    return { guid, row, item, connectors: block?.connectors.filter(({ name: own }) => !held.has(own)) ?? [], walls: !!model && !model.free && !model.ceiling && !!bodyBox(item.body) && width > 0 };
  }
}

/// The keys of all that is joined to the picked items.
export function joinedKeys({ writer, kb, selectedKeys }: DrawKit): number[] {
  const w = writer();
  const { joins, items } = readBlocks(w);
  // Several picked items give the union of their rows. What has no connectors is not among `items`
  // and drops out of the result.
  const row = new Set(selectedKeys().flatMap((key) => rowOf(joins, w.guidOf(key - kb) ?? '')));
  return items.filter(({ item }) => row.has(item)).map(({ id }) => kb + id);
}
