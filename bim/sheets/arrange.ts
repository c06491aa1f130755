/// Where views go on a sheet: dragged ones catch at each other and at the frame, and all together are packed in rows at
/// one scale.

import { scalesFor } from '../views/records/scales';
import { TITLE, type ComposedView, type DrawingCell } from './compose';
import type { Room } from './title-block';

const CATCH = 2.5; // mm

type Edges = readonly [x0: number, y0: number, x1: number, y1: number];

/// The middle of a dragged view, moved to where its edges or its middle meet those of the others, the margin or the
/// middle of the paper.
export function snapTo(x: number, y: number, w: number, h: number, [paperW, paperH]: readonly [number, number], margin: number, others: readonly Edges[]): [number, number] {
  const caught = (at: number, size: number, paper: number, axis: 0 | 1) => {
    const targets = [margin, paper - margin, paper / 2, ...others.flatMap((box) => [box[axis], box[axis + 2], (box[axis] + box[axis + 2]) / 2])];
    let [best, by] = [CATCH, 0];
    for (const own of [at - size / 2, at, at + size / 2]) {
      for (const target of targets) {
        if (Math.abs(target - own) >= best) continue;
        [best, by] = [Math.abs(target - own), target - own];
      }
    }
    return at + by;
  };
  return [caught(x, w, paperW, 0), caught(y, h, paperH, 1)];
}

const GAP = 8; // mm between views

export interface Arranged {
  places: { i: number; x: number; y: number; ratio: number }[];
  ratio: number;
  fits: boolean;
}

/// All views in rows from the top left, at the largest usual scale at which they fit, but none larger than 1 : `least`.
/// Those with a scale of their own keep it.
export function arrange(cells: readonly { i: number; cell: DrawingCell; ratio?: number }[], [left, bottom, right, top]: Room, units: string, least = 0): Arranged {
  const room = [right - left - 2 * GAP, top - bottom - 2 * GAP];
  const scales = scalesFor(units).filter((ratio) => ratio > 0 && ratio >= least);
  let last: Arranged | null = null;
  for (const ratio of scales) {
    const boxes = cells.map(({ i, cell, ratio: own = ratio }) => {
      const { bounds, pad = [0, 0, 0, 0], paper } = cell.fitted?.(room[1] - TITLE) ?? cell;
      const k = paper ? 1 : 1 / own;
      return { i, pad, paper, own, w: (bounds.x1 - bounds.x0) * k + pad[0] + pad[2], h: (bounds.y1 - bounds.y0) * k + pad[1] + pad[3] + TITLE };
    });
    const rows: { boxes: typeof boxes; w: number; h: number }[] = [];
    for (const box of boxes) {
      const row = rows.at(-1);
      if (row && row.w + GAP + box.w <= room[0]) {
        row.boxes.push(box);
        row.w += GAP + box.w;
        row.h = Math.max(row.h, box.h);
      } else rows.push({ boxes: [box], w: box.w, h: box.h });
    }
    const high = rows.reduce((sum, row) => sum + row.h, 0);
    const fits = rows.every(({ w }) => w <= room[0]) && high + GAP * (rows.length - 1) <= room[1];
    const between = Math.max(GAP, (room[1] - high) / (rows.length + 1));
    // tables begin at the top
    let y = top - GAP - (fits && cells.some(({ cell }) => !cell.paper) ? between : 0);
    const places = rows.flatMap((row) => {
      const space = fits ? (room[0] - row.w + GAP * (row.boxes.length - 1)) / (row.boxes.length + 1) : GAP;
      let x = left + GAP + space;
      const placed = row.boxes.map(({ i, w, h, pad, paper, own }) => {
        const place = { i, x: x + pad[0] + (w - pad[0] - pad[2]) / 2, y: y - (paper ? 0 : row.h - h) - pad[3] - (paper ? TITLE : 0) - (h - TITLE - pad[1] - pad[3]) / 2, ratio: paper ? 0 : own };
        x += w + space;
        return place;
      });
      y -= row.h + between;
      return placed;
    });
    last = { places: places.map(({ i, x, y: at, ratio: scale }) => ({ i, x: round(x), y: round(at), ratio: scale })), ratio, fits };
    if (fits) break;
  }
  return last ?? { places: [], ratio: 0, fits: false };
}

/// The lower left corner for a new view of a size where it covers nothing: beside the views or below them, in line with
/// one of them, the last one first. Null when there is no such place.
export function freePlace([w, h]: readonly [number, number], [left, bottom, right, top]: Room, taken: readonly Edges[]): [number, number] | null {
  const isFree = ([x, y]: readonly [number, number]) =>
    x >= left && y >= bottom && x + w <= right && y + h <= top && taken.every(([x0, y0, x1, y1]) => x >= x1 || x + w <= x0 || y >= y1 || y + h <= y0);
  const beside = taken.toReversed().flatMap(([x0, y0, x1, y1]): [number, number][] => [[x1 + GAP, y0], [x0, y0 - GAP - h], [x0 - GAP - w, y0], [x0, y1 + GAP]]);
  // else in a corner that two of them leave
  const across = [left + GAP, right - GAP - w, ...beside.map(([x]) => x)];
  const corners = [top - GAP - h, bottom + GAP, ...beside.map(([, y]) => y)].flatMap((y) => across.map((x): [number, number] => [x, y]));
  return [...beside, ...corners].find(isFree) ?? null;
}

export const round = (value: number, to = 10): number => Math.round(value * to) / to;

export const boxesBut = (views: readonly ComposedView[], i: number): Edges[] => views.filter((view) => view.i !== i).map(({ box }) => box);
