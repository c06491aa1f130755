/// Beams, separators and other elements drawn along lines, as the tools for walls find them in the plan.

import type { Point } from '../../../base/plane';
import { isShown, readLineElements, type LineElement } from './line-elements';
import { hitLine, type LineHit } from './line-geometry';
import type { DrawKit } from '../../plan/draw/kit';
import { wallAt } from '../../walls/tools/opening-place';

const isOther = ({ kind, edgeOnly }: LineElement): boolean => kind !== 'wall' && !edgeOnly;

/// Gives the element that a click means, so many pixels around it. A wall under the pointer comes first, unless the
/// pointer is on the element and nearer to its line than to the wall's.
export function otherLines(kit: () => DrawKit, pad: number, takes: (el: LineElement) => boolean = isOther): (p: Point) => LineHit<LineElement> | null {
  let known: readonly LineElement[] = [];
  let knownOf: unknown[] = [];
  return (p) => {
    const { S, writer, pv, wallsHere, annoKey, viewRange } = kit();
    if (S.data !== knownOf[0] || S.level !== knownOf[1] || annoKey !== knownOf[2]) {
      knownOf = [S.data, S.level, annoKey];
      known = readLineElements(writer(), S.level).filter((el) => takes(el) && (!!el.drawn || !viewRange.drafting));
    }
    const hidden = new Set<LineElement>();
    const find = () => hitLine(hidden.size ? known.filter((el) => !hidden.has(el)) : known, p, pv.pxToMm(pad));
    let hit = find();
    for (; hit && !isShown(hit.el); hit = find()) hidden.add(hit.el);
    const wall = hit && !viewRange.drafting && wallAt(p, wallsHere, pv.pxToMm(pad));
    return hit && wall && !(hit.sc === 0 && hit.d < Math.abs(wall.off)) ? null : hit;
  };
}
