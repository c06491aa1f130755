/// Turns what the storey's cut found of an element into the records that the scene shows.

import type { ElementCut } from '../cut/storey-cut';
import type { SceneLines } from './scene';

/// The building's fabric: cut, it is drawn heavy and filled. Doors, windows, frames and furniture are not.
const FABRIC = /^Ifc(Wall|Column|Slab|Footing|Pile|Beam|Roof|Ramp|Stair|Chimney|BuildingElementP|BearingP|ShadingDevice)/;

const PLACED = /^Ifc(Column|Pile)/;

export interface ElementLines {
  cut: SceneLines | null;
  below: SceneLines | null;
}

const made = new WeakMap<ElementCut, ElementLines>();

/// An unchanged element gives the same records again.
export function linesOf(element: ElementCut, cls: string): ElementLines {
  let lines = made.get(element);
  if (!lines) {
    const { key, box, cut, loops, inner, below, glass } = element;
    lines = {
      cut: cut.length ? { key, segs: cut, loops, inner, box, ...(box && PLACED.test(cls) ? { centre: [(box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2] } : {}), ...(glass || !FABRIC.test(cls) ? { fine: true } : {}) } : null,
      below: below.length ? { key, segs: below, box } : null,
    };
    made.set(element, lines);
  }
  return lines;
}
