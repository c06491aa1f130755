/// Where an item would rather stand than at the pointer: against a wall, or joined to what stands there.

import type { Point } from '../../base/plane';
import { apply } from '../ifc/geometry/math';
import type { DrawKit } from '../plan/draw/kit';
import type { WallFace } from '../write/item-frames';
import type { LibraryItem } from '../write/library-item';
import { turnOf } from '../write/placer';
import { pullFor, readBlocks, type Blocks, type BlockPull } from './blocks';
import type { Connector, Spot } from './joins';
import { againstWall, facesOf, sidesOf } from './placed';
import { invertPoint } from './plan-axes';

const PULL = 16; // px
const LEAST_PULL = 150; // mm

interface Around {
  of: string;
  walls: WallFace[];
  beside: WallFace[]; // the sides of other items
  blocks: Blocks;
}

export interface Mover {
  item: LibraryItem;
  connectors: readonly Connector[];
  guid?: string; // of one that stands already
  row?: readonly string[]; // what moves with it, itself included
  walls: boolean; // it goes to them
}

/// Finds the spot in the plan shown. What it reads of a storey it keeps until the model changes.
export function neighbours(kit: () => DrawKit): (mover: Mover, at: Spot) => { at: Spot; pull: BlockPull | null } {
  let known: Around | null = null;
  const around = (except: readonly string[]): Around => {
    const { S, writer, storeyMatrix } = kit();
    const w = writer();
    const of = `${S.level} ${w.file.version} ${S.outlines.size} ${except.join()}`;
    if (known?.of === of) return known;
    const matrix = storeyMatrix(S.level);
    const placed = matrix ? w.placements().filter(({ storey, guid }) => storey === S.level && !except.includes(guid)) : [];
    const beside = placed.flatMap(({ x, y, rot, equipment }) => {
      const [width, depth] = [Number(equipment.Width), Number(equipment.Depth)].map((value) => value * w.unitMm);
      return width > 0 && depth > 0 ? sidesOf({ ...invertPoint(matrix!, x, y), rot: rot - turnOf(matrix!) }, width, depth) : [];
    });
    const { items, joins } = readBlocks(w, S.level);
    const moves = (guid: string) => except.length > 1 && except.includes(guid);
    const blocks = { items: items.filter(({ item }) => !moves(item)), joins: joins.filter(({ a, b }) => !moves(a.item) && !moves(b.item)) };
    return (known = { of, walls: facesOf(S.outlines.values()), beside, blocks });
  };

  return ({ item, connectors, guid, row = guid ? [guid] : [], walls }, at) => {
    const { S, storeyMatrix, pv } = kit();
    const matrix = storeyMatrix(S.level);
    const here = around(row);
    const fit = walls ? againstWall([at.x, at.y], item, here.walls, here.beside) : null;
    const own: Spot = fit ? { x: fit.p[0], y: fit.p[1], rot: fit.turn } : at;
    if (!matrix || !connectors.length || !here.blocks.items.length) return { at: own, pull: null };
    const [x, y] = apply(matrix, own.x, own.y, 0);
    const pull = pullFor(here.blocks, { guid, connectors, at: { x, y, rot: own.rot + turnOf(matrix) } }, Math.max(LEAST_PULL, pv.pxToMm(PULL)));
    if (!pull) return { at: own, pull };
    return { at: { ...invertPoint(matrix, pull.placement.x, pull.placement.y), rot: pull.placement.rot - turnOf(matrix) }, pull };
  };
}

/// The way from the point that hangs at the pointer to an item's insertion point, and back.
export const insertionOf = (held: Point, at: Point, turn: number): Point => by(at, held, turn, -1);
export const heldAt = (held: Point, insertion: Point, turn: number): Point => by(insertion, held, turn, 1);
function by([x, y]: Point, [hx, hy]: Point, turn: number, sign: number): Point {
  const [c, s] = [Math.cos((turn * Math.PI) / 180), Math.sin((turn * Math.PI) / 180)];
  return [x + sign * (hx * c - hy * s), y + sign * (hx * s + hy * c)];
}
