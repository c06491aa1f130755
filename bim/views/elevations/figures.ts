/// The sizes that an elevation shows of what is picked there. A typed one changes it.

import type { Point } from '../../../base/plane';
import { changeOpening } from '../../walls/openings/opening-ops';
import { lengthOn, setLength, type MeasureLine } from '../../walls/square';
import type { Opening, Wall } from '../../walls/wall';
import { changeWall, changeWallsBy } from '../../walls/wall-ops';
import type { Operation } from '../../write/operation';
import type { ViewFrame } from '../drawings/view-frame';
import { columnEndsInView, moveLevelInView } from './in-view';
import type { ViewItem, ViewLevel } from './view-items';

/**
 * Turns what is picked in an elevation into dimension lines, each with the size it shows and a
 * `set` that makes an operation out of a typed size. Points are in view coordinates, so the
 * frame's base is added where a column's top goes back to the model. Nothing is changed here: the
 * caller runs the operation and then asks for new figures, as a `set` can hold values from when it
 * was made.
 */
export interface Figure {
  a: Point;
  b: Point;
  mm: number;
  offPx: number;
  set(mm: number): Operation;
}

const TRUE = 0.9995; // a wall's length stands in views that show it unforeshortened

export function figuresOf(item: ViewItem, { base }: Pick<ViewFrame, 'base'>, { walls, openings }: { walls: readonly Wall[]; openings: readonly Opening[] }, measured: MeasureLine): Figure[] {
  const { kind, guid, x0, x1, y0, y1 } = item;
  const upright = (set: Figure['set']): Figure => ({ a: [x1, y0], b: [x1, y1], mm: y1 - y0, offPx: -28, set });
  if (kind === 'column') return [upright((mm) => columnEndsInView(guid, { top: y0 + base + mm }))];
  if (kind === 'opening') {
    const opening = openings.find((each) => each.guid === guid);
    if (!opening || opening.foreign) return [];
    const { sill } = opening;
    return [
      { a: [x0, y1], b: [x1, y1], mm: opening.width, offPx: 18, set: (width) => changeOpening(guid, { width }) },
      upright((height) => changeOpening(guid, { height })),
      ...(opening.kind === 'window' && sill > 0 ? [{ a: [x0, y0 - sill] as Point, b: [x0, y0] as Point, mm: sill, offPx: 18, set: (to: number) => changeOpening(guid, { sill: to }) }] : []),
    ];
  }
  const wall = kind === 'wall' ? walls.find((each) => each.guid === guid) : undefined;
  if (!wall || wall.foreign) return [];
  // a top that is bound to a level stays so
  const height = upright((mm) => changeWall(guid, wall.topLevel ? { topOffset: wall.topOffset + mm - wall.height } : { height: mm }));
  // An item without `true` counts as 0, so it gets the height alone, as curved and foreshortened
  // walls do.
  if (wall.bulge || (item.true ?? 0) < TRUE) return [height];
  const here = walls.filter(({ storey }) => storey === wall.storey);
  const mm = lengthOn(here, wall, measured);
  // With 6200 measured on a wall of 6000, `spare` is 100 and the line runs from x0 - 100 to x1 +
  // 100. A shorter measure makes it negative and draws the line in.
  const spare = (mm - wall.len) / 2;
  return [height, { a: [x0 - spare, y1], b: [x1 + spare, y1], mm, offPx: 18, set: (length) => changeWallsBy(guid, (all) => setLength(all, guid, length, measured)) }];
}

/// How far a level is from those beside it. What lies above keeps its distance.
export function levelFigures({ guid }: Pick<ViewLevel, 'guid'>, levels: readonly ViewLevel[], x: number): Figure[] {
  const rising = levels.toSorted((a, b) => a.y - b.y);
  const at = rising.findIndex((level) => level.guid === guid);
  // The gap below, then the one above; the lowest and the highest level lack one of them. With
  // levels at 0, 3000 and 6000, typing 3300 below the middle one moves it up by 300.
  return [at - 1, at].flatMap((i): Figure[] => {
    const [low, high] = [rising[i], rising[i + 1]];
    if (at < 0 || !low || !high) return [];
    const mm = high.y - low.y;
    return [{ a: [x, low.y], b: [x, high.y], mm, offPx: 0, set: (to) => moveLevelInView(high, to - mm, levels) }];
  });
}
