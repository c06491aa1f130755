/// The floor that stairs and ramps take, on the storey where they begin and on the one that they lead to.

import { add, sub, type Point } from '../../../base/plane';
import type { DesignInput } from '../design/design-checks';
import type { FitPiece } from './fit-check';

export function stairFloor({ stairs, ramps, landings }: Pick<DesignInput, 'stairs' | 'ramps' | 'landings'>, storey: number): FitPiece[] {
  const taken = ([x, y]: Point, w: number, d = w): FitPiece => ({ id: '', label: '', x, y, rot: 0, w, d, h: 2000 });
  const own = [...stairs, ...ramps].flatMap(({ walk, width, ends, storey: from }) => {
    const end = ends.find((each) => each.storey === storey);
    if (!end || !walk.length) return [];
    const shift: Point = from === storey ? [0, 0] : sub(end.p, walk[walk.length - 1].p);
    return walk.map(({ p }) => taken(add(p, shift), width));
  });
  const foreign = landings.filter((each) => each.storey === storey).map(({ points }) => {
    const [a, b] = [points[0], points[points.length - 1]];
    return taken([(a[0] + b[0]) / 2, (a[1] + b[1]) / 2], Math.abs(a[0] - b[0]), Math.abs(a[1] - b[1]));
  });
  return [...own, ...foreign];
}
