/// Taking hold of what an elevation or section shows: which point is dragged, where that leads, and the change that it
/// makes. A height is caught by levels and edges.

import type { Point } from '../../../base/plane';
import type { Opening, Wall } from '../../walls/wall';
import type { Operation } from '../../write/operation';
import type { ViewFrame } from '../drawings/view-frame';
import { columnEndsInView, moveBeamInView, moveOpeningInView, moveSlabInView, moveWallInView, roofInView, stairTopInView } from './in-view';
import { catchHeight, KINDS, type Caught, type ViewItem, type ViewItems } from './view-items';

export type GripName = 'mid' | 'top' | 'base' | 'a' | 'b' | 'eave';

export interface ViewGrip {
  name: GripName;
  p: Point;
}

export function gripsOf({ kind, x0, x1, y0, y1, xa = 0, xb = 0, inPlane }: ViewItem): ViewGrip[] {
  const [xc, ym] = [(x0 + x1) / 2, (y0 + y1) / 2];
  if (kind === 'floor') return [{ name: 'mid', p: [xc, ym] }, { name: 'top', p: [x0 + (x1 - x0) * 0.8, y1] }];
  if (kind === 'roof') return [{ name: 'mid', p: [xc, ym] }, { name: 'eave', p: [x0, y0] }];
  if (kind === 'beam') return [{ name: 'mid', p: [xc, ym] }, ...(inPlane ? [{ name: 'a' as const, p: [xa, ym] as Point }, { name: 'b' as const, p: [xb, ym] as Point }] : [])];
  if (kind === 'column') return [{ name: 'mid', p: [xc, ym] }, { name: 'top', p: [xc, y1] }, { name: 'base', p: [xc, y0] }];
  return kind === 'stair' ? [{ name: 'top', p: [x1, y1] }] : [];
}

const WIDER = 20; // mm

/// Everything at a point: the smallest first, and of equal ones that in front.
export function under({ items }: Pick<ViewItems, 'items'>, [x, y]: Point): ViewItem[] {
  const size = ({ x0, x1, y0, y1 }: ViewItem) => Math.max(1, x1 - x0) * Math.max(1, y1 - y0);
  return items
    .filter(({ x0, x1, y0, y1 }) => x >= x0 - WIDER && x <= x1 + WIDER && y >= y0 - WIDER && y <= y1 + WIDER)
    .sort((a, b) => size(a) - size(b) || KINDS.indexOf(a.kind) - KINDS.indexOf(b.kind));
}

/// The height that a grip moves: what its readout says before anything is dragged.
export const refY = ({ kind, y0, y1 }: ViewItem, grip: GripName): number =>
  kind === 'roof' || grip === 'base' ? y0 : kind === 'opening' ? y0 : grip === 'a' || grip === 'b' ? (y0 + y1) / 2 : y1;

export interface Target {
  y: number;
  dz: number;
  dx: number;
  caught: Caught | null;
}

const STEP = 10; // mm
const round = (mm: number) => Math.round(mm / STEP) * STEP || 0;
const REACH = 8; // px

/// A drag that is nearly level or upright is meant so.
const straight = (by: number, up: number): [number, number] => [Math.abs(by) < Math.abs(up) / 4 ? 0 : by, Math.abs(up) < Math.abs(by) / 4 ? 0 : up];

export interface ViewDrag {
  item: ViewItem;
  grip: GripName;
  from: Point;
}

/// Where a drag comes to. `px` is the size of a pixel in mm; `free` lets nothing catch. Sides of openings are caught by
/// those of others, and by lines that somebody laid there.
export function targetOf({ item, grip, from }: ViewDrag, [x, y]: Point, all: ViewItems, px: number, free: boolean, lines: { xs: readonly number[]; ys: readonly number[] } = { xs: [], ys: [] }): Target {
  const { kind } = item;
  const ends = grip === 'a' || grip === 'b';
  const [by, up] = straight(x - from[0], y - from[1]);
  const ref = refY(item, grip);
  const sideways = kind === 'wall' || kind === 'opening' || (kind === 'beam' && !!item.inPlane);
  let dx = sideways ? round(by) : 0;
  if (kind === 'opening' && !free) dx = caughtSide(item, by, all, px, lines.xs) ?? dx;
  if (ends || kind === 'wall' || (kind === 'opening' && item.door)) return { y: ref, dz: 0, dx, caught: null };
  const moves = !free && Math.abs(up) >= REACH * px;
  if (kind === 'opening') {
    const others = { ...all, items: all.items.filter((other) => other.kind === 'opening') };
    // its head lines up with others, as its sill does
    const found = moves ? [ref, item.y1].flatMap((own) => { const caught = catchHeight(others, own + up, REACH * px, item.guid); return caught ? [{ caught, dz: caught.y - own }] : []; }) : [];
    const line = moves ? [ref, item.y1].flatMap((own) => lines.ys.filter((each) => Math.abs(each - own - up) <= REACH * px).map((each) => each - own)) : [];
    const [best] = found.sort((a, b) => Math.abs(a.dz - up) - Math.abs(b.dz - up));
    const dz = line[0] ?? best?.dz ?? round(up);
    return { y: ref + dz, dz, dx, caught: line.length ? null : (best?.caught ?? null) };
  }
  const caught = moves ? catchHeight(all, ref + up, REACH * px, item.guid) : null;
  const laid = moves && !caught ? lines.ys.find((each) => Math.abs(each - ref - up) <= REACH * px) : undefined;
  const to = caught?.y ?? laid ?? ref + round(up);
  return { y: to, dz: to - ref, dx, caught };
}

function caughtSide({ x0, x1, guid }: ViewItem, by: number, { items }: ViewItems, px: number, lines: readonly number[]): number | undefined {
  if (Math.abs(by) < REACH * px) return undefined;
  const sides = [...lines, ...items.flatMap((item) => (item.kind === 'opening' && item.guid !== guid ? [item.x0, item.x1] : []))];
  const ways = [x0, x1].flatMap((own) => sides.map((side) => side - own)).filter((way) => Math.abs(way - by) <= REACH * px);
  return ways.sort((a, b) => Math.abs(a - by) - Math.abs(b - by))[0];
}

/// How far a new door or window goes so that its sides stand with those of others, or on lines laid in the view.
export function alignedBy([x0, y0]: Point, [x1, y1]: Point, { items }: Pick<ViewItems, 'items'>, reach: number, lines: { xs: readonly number[]; ys: readonly number[] } = { xs: [], ys: [] }): Point {
  const others = items.filter(({ kind }) => kind === 'opening');
  const least = (own: readonly number[], to: readonly number[]) => own.flatMap((side) => to.map((each) => each - side)).filter((way) => Math.abs(way) <= reach).sort((a, b) => Math.abs(a) - Math.abs(b))[0] ?? 0;
  return [least([x0, x1], [...lines.xs, ...others.flatMap((item) => [item.x0, item.x1])]), least([y0, y1], [...lines.ys, ...others.flatMap((item) => [item.y0, item.y1])])];
}

/// What the element would be, as a box.
export function ghostOf({ item, grip }: ViewDrag, { y, dz, dx }: Target): [Point, Point] {
  const { kind, x0, x1, y0, y1, xa = 0, xb = 0 } = item;
  if (grip === 'a' || grip === 'b') {
    const first = grip === 'a' ? xa <= xb : xb < xa;
    return first ? [[x0 + dx, y0], [x1, y1]] : [[x0, y0], [x1 + dx, y1]];
  }
  if (kind === 'stair' || (kind === 'column' && grip === 'top')) return [[x0, y0], [x1, Math.max(y0 + 1, y)]];
  if (kind === 'column' && grip === 'base') return [[x0, Math.min(y, y1 - 1)], [x1, y1]];
  return [[x0 + dx, y0 + dz], [x1 + dx, y1 + dz]];
}

/// The change that a drag makes, or null when it led nowhere.
export function applied({ item, grip }: ViewDrag, { y, dz, dx, caught }: Target, frame: ViewFrame, records: { walls: readonly Wall[]; openings: readonly Opening[] }): Operation | null {
  const { kind, guid, y0, y1 } = item;
  if (!dx && !dz) return null;
  const { base } = frame;
  const level = caught?.what === 'level' ? { level: caught.guid } : {};
  switch (kind) {
    case 'wall': return moveWallInView(frame, records.walls, guid, dx);
    case 'opening': return moveOpeningInView(frame, records, guid, dx, dz);
    case 'floor': return moveSlabInView(guid, dz, level);
    case 'roof': return roofInView(guid, { eave: y + base });
    case 'stair': return stairTopInView(guid, dz, level);
    case 'beam': return grip === 'a' || grip === 'b' ? moveBeamInView(frame, guid, dx, 0, grip) : moveBeamInView(frame, guid, dx, dz);
    case 'column': return columnEndsInView(guid, grip === 'top' ? { top: y + base } : grip === 'base' ? { base: y + base } : { base: y0 + base + dz, top: y1 + base + dz });
  }
}
