/// Ends that stop a hair short of a wall are brought to it: a length in feet and inches, or in whole millimetres, is
/// seldom quite the one between two walls, and the gap would make one room of two.

import { along, boxOf, distance, sub, unit, type Point } from '../../base/plane';
import { isPinned } from '../model/pins';
import type { ModelWriter } from '../write/writer';
import { prepare } from './faces';
import { onBody, TOUCHING } from './meetings';
import type { Wall } from './wall';
import { readWalls, setGeom } from './wall-model';

export const SHORT = 3.5; // mm; a sixteenth of an inch each way, and some rounding

/// Looks at the walls named, which were just drawn or got another length. `before` tells which ends moved.
export function reachWalls(w: ModelWriter, storey: number, guids: readonly string[], before: ReadonlyMap<string, Wall> = new Map()): void {
  const walls = readWalls(w, storey);
  const asked = new Set(guids);
  for (const wall of walls.filter(({ guid }) => asked.has(guid))) {
    const old = before.get(wall.guid);
    if (wall.bulge || isPinned(w, wall.id) || (old && Math.abs(old.len - wall.len) < 0.01)) continue;
    const ends = { a: wall.a, b: wall.b };
    for (const end of ['a', 'b'] as const) {
      const p = wall[end];
      const out = unit(sub(p, wall[end === 'a' ? 'b' : 'a']));
      if (!out || wall.joinOff?.[end] || (old && distance(old[end], p) < 0.01)) continue;
      const near = prepare(walls.filter((other) => other !== wall && isNear(other, p)));
      if (near.some((other) => onBody(other, p))) continue;
      const meets = (by: number) => near.some((other) => onBody(other, along(p, out, by), 0));
      if (!meets(SHORT)) continue;
      // to the face, and not into the wall
      let [from, to] = [0, SHORT];
      while (to - from > 0.001) {
        const middle = (from + to) / 2;
        if (meets(middle)) to = middle;
        else from = middle;
      }
      ends[end] = along(p, out, to);
    }
    if (ends.a !== wall.a || ends.b !== wall.b) setGeom(w, wall, ends.a, ends.b);
  }
}

function isNear({ a, b, t, bulge }: Wall, [x, y]: Point): boolean {
  if (bulge) return true;
  const { x0, y0, x1, y1 } = boxOf([a, b]);
  const reach = t + SHORT + TOUCHING;
  return x > x0 - reach && x < x1 + reach && y > y0 - reach && y < y1 + reach;
}
