/// Dimensions that stand in one row, end to end, stay in one row when walls move: each hangs on its own wall, and
/// would go with it alone.

import { dot, left, sub, unit, type Point } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import { readWallDimensions, resolveDimension, saveWallDimensionIn, type ReadDimension } from './dimensions';
import type { Wall } from './wall';
import { readWalls } from './wall-model';

const SAME = 1; // mm

/// Where a dimension's line stands: `at` counts square to the measured direction, `from` and `to` along it.
interface Place {
  dimension: ReadDimension;
  n: Point;
  turn: 1 | -1; // of the offset, which counts from the first point's left
  at: number;
  away: number; // from what is measured
  from: number;
  to: number;
}

function placeOf(dimension: ReadDimension, walls: readonly Wall[]): Place | null {
  const { status, a, b, off = 0 } = resolveDimension(dimension, walls);
  const u = status === 'ok' && a && b ? unit(sub(b, a)) : null;
  if (!u || !a || !b) return null;
  const turn = u[0] > 1e-6 || (Math.abs(u[0]) <= 1e-6 && u[1] > 0) ? 1 : -1;
  const along: Point = [u[0] * turn, u[1] * turn];
  const n = left(along);
  const ends = [dot(a, along), dot(b, along)];
  return { dimension, n, turn, at: dot(a, n) + off * turn, away: off * turn, from: Math.min(...ends), to: Math.max(...ends) };
}

/// Brings the rows of before together again. `before` holds the changed walls as they were.
export function keepRows(w: ModelWriter, before: readonly Wall[], changed: Iterable<string>): void {
  const moved = new Set(changed);
  const all = readWallDimensions(w).filter((each): each is ReadDimension => each.issue === undefined);
  const views = new Set(all.flatMap(({ refs, view }) => (refs.some(({ wall }) => moved.has(wall)) ? [view] : [])));
  if (!views.size) return;
  const storeys = new Map<number, readonly Wall[]>();
  const wallsNow = (storey: number) => storeys.get(storey) ?? storeys.set(storey, readWalls(w, storey)).get(storey)!;
  const old = new Map(before.map((wall) => [wall.guid, wall]));
  const wallsThen = (storey: number) => wallsNow(storey).map((wall) => old.get(wall.guid) ?? wall);
  const places = all.flatMap((each) => (views.has(each.view) && each.storey !== null ? (placeOf(each, wallsThen(each.storey)) ?? []) : []));
  for (const row of rowsOf(places)) {
    const now = row.flatMap(({ dimension }) => placeOf(dimension, wallsNow(dimension.storey!)) ?? []);
    if (now.length < 2 || now.every(({ at }) => Math.abs(at - now[0].at) < SAME)) continue;
    // clear of everything that is measured in the row
    const out = now[0].away < 0 ? -1 : 1;
    const line = Math.max(...now.map(({ at }) => at * out)) * out;
    for (const { dimension, at, turn } of now) {
      if (Math.abs(line - at) >= SAME) saveWallDimensionIn(w, { ...dimension, offset: Math.round((dimension.offset + (line - at) * turn) * 10) / 10 });
    }
  }
}

function rowsOf(places: readonly Place[]): Place[][] {
  const sorted = [...places].sort((p, q) => p.dimension.view.localeCompare(q.dimension.view) || p.n[0] - q.n[0] || p.at - q.at || p.from - q.from);
  const rows: Place[][] = [];
  for (const place of sorted) {
    const last = rows.at(-1)?.at(-1);
    const goesOn =
      last &&
      last.dimension.view === place.dimension.view &&
      last.dimension.storey === place.dimension.storey &&
      Math.abs(dot(last.n, place.n) - 1) < 1e-6 &&
      Math.abs(last.at - place.at) < SAME &&
      place.from < last.to + SAME;
    if (goesOn) rows.at(-1)!.push(place);
    else rows.push([place]);
  }
  return rows.filter(({ length }) => length > 1);
}
