/// Furniture that is picked in a plan is dragged to another place, and turned by the grip beside it. It goes to walls and
/// joins its neighbours as it does when it is placed; with Alt held it stays at the pointer.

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
import { joinOp, readBlocks, spotOf, type BlockPull } from './blocks';
import { MODELS, modelName } from './furniture';
import { rowOf, type Connector, type Spot } from './joins';
import { neighbours } from './neighbours-ui';
import { invertPoint } from './plan-axes';

const GRIP = 9; // px
const AWAY = 26; // px of the turning grip from what it turns
const STEP = 15; // degrees
const LEAST = 0.5; // mm
const MOST = 200; // elements dragged at once

interface Loose {
  guids: string[];
  name: string;
  middle: Point;
  grip: Point;
  /// Of a single placed item, which finds a place of its own.
  placed: { guid: string; item: LibraryItem; connectors: readonly Connector[]; walls: boolean } | null;
  at: Spot; // of the first, in the plan
}

/// What hangs on a wall keeps to walls. Those who know such things answer "seatFor".
interface Seat {
  at: Spot;
  move: Operation<OpResult>;
}

export function draggedFurniture(app: HalvynContext, kit: () => DrawKit): DrawExtension {
  const picks = createPicks(kit);
  const stand = neighbours(kit);
  let known: { of: string; scene: unknown; found: Loose | null } = { of: '', scene: null, found: null };
  let drag: { on: Loose; turns: boolean; from: Point; motion: Motion | null; pull: BlockPull | null; seat?: Seat | null } | null = null;

  const picked = (): Loose | null => {
    const { S, pv, selectedKeys, writer } = kit();
    const keys = selectedKeys();
    if (S.tool !== 'select' || !keys.length || keys.length > MOST) return null;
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
    if (!matrix || !ids.every((id) => w.file.has(id) && stands(id))) return null;
    const boxes = [...picks.ghosts().values()].flatMap((ghost) => boxOfGhost(ghost) ?? []);
    if (!boxes.length) return null;
    const [x0, y0, x1, y1] = [Math.min(...boxes.map((box) => box.x0)), Math.min(...boxes.map((box) => box.y0)), Math.max(...boxes.map((box) => box.x1)), Math.max(...boxes.map((box) => box.y1))];
    const middle: Point = [(x0 + x1) / 2, (y0 + y1) / 2];
    const spot = spotOf(w, ids[0]);
    const name = w.read.str(w.read.a(ids[0], 'Name')) ?? '';
    return {
      name, middle,
      guids: ids.flatMap((id) => w.guidOf(id) ?? []),
      grip: [x1 + pv.pxToMm(AWAY), y1 + pv.pxToMm(AWAY)],
      placed: ids.length === 1 && PSETS.placement in w.psetsOf(ids[0]) ? placedItem(w, ids[0]) : null,
      at: { ...invertPoint(matrix, spot.x, spot.y), rot: spot.rot - turnOf(matrix) },
    };
  };

  const moving = (p: Point, event: MouseEvent): { motion: Motion; pull: BlockPull | null; seat?: Seat | null } => {
    const { on, turns, from } = drag!;
    const { at, middle, placed } = on;
    if (turns) {
      const way = ([x, y]: Point) => (Math.atan2(y - middle[1], x - middle[0]) * 180) / Math.PI;
      const step = event.shiftKey ? 1 : STEP;
      const turn = Math.round((at.rot + way(p) - way(from)) / step) * step - at.rot;
      return { motion: rotation(middle, turn), pull: null };
    }
    const round = event.altKey ? 1 : Math.max(1, kit().round);
    const [dx, dy] = [p[0] - from[0], p[1] - from[1]].map((value) => Math.round(value / round) * round);
    const seat = on.guids.length === 1 ? (kit().ask('seatFor', on.guids[0], [at.x + dx, at.y + dy]) as Seat | null | undefined) : null;
    if (seat) return { motion: pasteMove([at.x, at.y], [seat.at.x, seat.at.y], seat.at.rot - at.rot), pull: null, seat };
    if (!placed || event.altKey) return { motion: shift(dx, dy), pull: null };
    const { at: to, pull } = stand(placed, { ...at, x: at.x + dx, y: at.y + dy });
    return { motion: pasteMove([at.x, at.y], [to.x, to.y], to.rot - at.rot), pull };
  };

  return {
    tools: [],
    rclick: (key) => (readBlocks(kit().writer()).joins.some(({ a, b }) => [a.item, b.item].includes(kit().writer().guidOf(key - kit().kb) ?? '')) ? ['library.row'] : []),
    down(p, event) {
      const on = picked();
      if (!on || event.shiftKey || event.ctrlKey || event.metaKey || kit().ask('gripAt', p)) return false;
      const { pv, selectedKeys } = kit();
      const turns = distance(p, on.grip) <= pv.pxToMm(GRIP);
      if (!turns && !selectedKeys().includes(pv.hit(event.clientX, event.clientY) as number)) return false;
      drag = { on, turns, from: p, motion: null, pull: null };
      return true;
    },
    move(p, event) {
      if (!drag) return;
      Object.assign(drag, { seat: null }, moving(p, event));
    },
    up(_, event, { moved, cancel }) {
      const { on, motion, pull, seat } = drag!;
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
      if (!motion || !to || (distance(to, [x, y]) < LEAST && Math.abs(motion.ang(0)) < 1e-6)) return;
      const move = seat?.move ?? xformElements(on.guids, motion, { plan: level?.guid });
      const done = commit(pull ? together([move, joinOp([{ a: { item: on.guids[0], connector: pull.connector }, b: pull.to }])]) : move, { label: on.name, verb: t('model.verb.moved'), select: selectedKeys() });
      if (done && pull) app.status(t('library.moved.joined', { name: on.name, to: pull.targetName }), false, true);
    },
    overlay(overlay) {
      if (drag) {
        const { motion, turns } = drag;
        if (!motion) return;
        drawGhosts(overlay, picks.ghosts().values(), [motion]);
        const { S } = kit();
        if (turns && S.last) overlay.hud = { p: S.last, text: `${Math.round(((motion.ang(0) + 540) % 360) - 180)}°` };
        return;
      }
      const on = picked();
      if (!on) return;
      const { S, pv, t } = kit();
      const hot = !!S.last && distance(S.last, on.grip) <= pv.pxToMm(GRIP);
      overlay.grips.push({ p: on.grip, kind: 'end', hot });
      if (hot) overlay.hud = { p: on.grip, text: t('library.turn') };
    },
  };

  function placedItem(w: ReturnType<DrawKit['writer']>, id: number): Loose['placed'] {
    const guid = w.guidOf(id)!;
    const { name, equipment } = w.placements().find((each) => each.id === id)!;
    const [width, depth] = [Number(equipment.Width), Number(equipment.Depth)].map((value) => value * w.unitMm || 0);
    const model = MODELS.find((each) => modelName(each) === name);
    const item = { body: { type: 'box', x: -width / 2, y: -depth, w: width, d: depth, h: 1 }, plan: { layers: [], entities: [] } } as unknown as LibraryItem;
    const block = readBlocks(w).items.find((each) => each.item === guid);
    return { guid, item, connectors: block?.connectors ?? [], walls: !!model && !model.free && !model.ceiling && !!bodyBox(item.body) && width > 0 };
  }
}

/// The keys of all that is joined to the picked items.
export function joinedKeys({ writer, kb, selectedKeys }: DrawKit): number[] {
  const w = writer();
  const { joins, items } = readBlocks(w);
  const row = new Set(selectedKeys().flatMap((key) => rowOf(joins, w.guidOf(key - kb) ?? '')));
  return items.filter(({ item }) => row.has(item)).map(({ id }) => kb + id);
}
