/// How one lives with the furniture: whether it leaves a way from the doors through each room.

import { inPolygon } from '../../../base/plane';
import type { ModelEntry } from '../../core/state';
import { doorStart, edgeDistance, type FitDoor, type FitPiece, type FitRoom, isSolid, pieceRect, wayGrid, widest } from '../fit/fit-check';
import { furnitureIds, furnitureOn } from '../fit/furniture';
import { type DesignInput, type DesignRoom, type Finding, finding, hostedBy, isWayThrough, openingsOf, roomKey, stands } from './design-checks';
import type { LimitValues } from './limits';

/**
 * A room of 4 by 3 m gives √(12,000,000 / 12,000), about 31.6 mm, which wayGrid rounds up to cells
 * of 35 mm.
 */
const CELLS = 12_000; // of a room: some 40 mm each
const ITSELF = 50; // mm by which furniture must narrow a way, to be named
const MOST = 8; // pieces that are tried one by one

export interface TightWay {
  width: number;
  by: FitPiece[]; // what narrows it
}

/// The narrowest place on the way from a room's first door to its other doors and to where it is widest.
function narrowest(room: FitRoom, doors: readonly FitDoor[], pieces: readonly FitPiece[]): TightWay {
  const rects = pieces.map(pieceRect);
  const grid = wayGrid(room, rects, doors, CELLS);
  const starts = doors.map((door) => doorStart(grid, door));
  const middle = (at: number): [number, number] => [grid.x + ((at % grid.columns) + 0.5) * grid.cell, grid.y + (Math.floor(at / grid.columns) + 0.5) * grid.cell];
  const near = (p: [number, number], reach: number) => pieces.filter((_, i) => inPolygon(rects[i], p) || edgeDistance(rects[i], p) <= reach);
  // doorStart gives -1 when no free cell lies within 600 mm of a door. The way is then 0, and the
  // pieces within 900 mm of that door are named.
  const blocked = starts.indexOf(-1);
  if (blocked >= 0) return { width: 0, by: near([...doors[blocked].p], 900) };
  // Looks for the widest cell away from all doors. Near a door wayGrid leaves the walls out of
  // account, so cells there would look wider than the room is.
  let open = -1;
  for (let at = 0; at < grid.clear.length; at++) {
    if (grid.clear[at] <= (grid.clear[open] ?? 0)) continue;
    const p = middle(at);
    if (doors.every((door) => Math.hypot(p[0] - door.p[0], p[1] - door.p[1]) >= Math.max(door.w, 600))) open = at;
  }
  const best = widest(grid, starts[0]);
  // A place that was not reached holds -1, which becomes 0. With one door and no open cell the
  // list is empty, Math.min gives Infinity and nothing is reported.
  const width = Math.max(0, Math.min(...[...starts.slice(1), open].filter((at) => at >= 0).map((at) => best[at])));
  const by = new Set<FitPiece>();
  best.forEach((value, at) => {
    // These cells are the bottleneck: reached at the final width and no wider themselves. At width
    // 0 none matches, the list stays empty and tightWay falls back on the given pieces.
    if (value === width && grid.clear[at] === width) for (const piece of near(middle(at), width / 2 + grid.cell)) by.add(piece);
  });
  return { width, by: pieces.filter((piece) => by.has(piece)) };
}

export function tightWay(room: FitRoom, doors: readonly FitDoor[], given: readonly FitPiece[], limit: number): TightWay | null {
  const pieces = given.filter(isSolid);
  if (!doors.length || !pieces.length) return null;
  const found = narrowest(room, doors, pieces);
  // Furniture is named only if the room without it would do. With a limit of 600 and 570 found,
  // the empty room must give at least 620; with 300 found, 600 is enough.
  if (found.width >= limit || narrowest(room, doors, []).width < Math.max(limit, found.width + ITSELF)) return null;
  const near = (found.by.length ? found.by : pieces).slice(0, MOST);
  // Each piece is taken away alone to see whether the way gains 50 mm. If none does so by itself,
  // as when two block it together, the first two are named.
  const guilty = near.filter((piece) => narrowest(room, doors, pieces.filter((other) => other !== piece)).width >= found.width + ITSELF);
  return { width: Math.round(found.width), by: guilty.length ? guilty : near.slice(0, 2) };
}

/**
 * The search is slow, so its result is kept for each room object until the doors, the furniture or
 * the limit change. The weak map lets go of rooms that are no longer used.
 */
const known = new WeakMap<DesignRoom, { key: string; found: TightWay | null }>();

/**
 * Yields after each storey's furniture is read and after each furnished room, so that the caller
 * can pause in between.
 */
export function* livingFindings(entry: ModelEntry, input: DesignInput, { wayWidth }: LimitValues): Generator<void, Finding[]> {
  const hosted = hostedBy(input);
  const findings: Finding[] = [];
  for (const [storey, ids] of furnitureIds(entry)) {
    const pieces = furnitureOn(entry, storey, ids);
    yield;
    for (const room of input.rooms) {
      const inside = room.storey === storey ? pieces.filter(({ x, y }) => stands(room, [x, y])) : [];
      if (!inside.length) continue;
      const doors = openingsOf(room, input, hosted).filter(({ opening }) => isWayThrough(opening)).map(({ opening, p }): FitDoor => ({ label: opening.name, p, w: opening.width, h: opening.height }));
      const key = JSON.stringify([doors, inside, wayWidth]);
      if (known.get(room)?.key !== key) known.set(room, { key, found: tightWay(room, doors, inside, wayWidth) });
      const { found } = known.get(room)!;
      if (found) {
        findings.push(finding('living', 'tightway', roomKey(room), {
          level: 'look',
          vars: { name: room.name, pieces: found.by.map(({ label }) => label).join(', ') },
          figures: [{ id: 'way', value: found.width, unit: 'mm' }],
          guids: found.by.map(({ id }) => id),
          storey,
          limit: 'wayWidth',
        }));
      }
      yield;
    }
  }
  return findings;
}
