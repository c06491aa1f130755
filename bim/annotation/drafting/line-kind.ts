/// Drafted lines for the tools that trim, extend, join, divide and offset whatever has a line. Those of other views are
/// not at hand.

import { distance, type Point } from '../../../base/plane';
import type { LineKind } from '../../edit/lines/line-elements';
import { drawAgain, readDrafting } from './items';

export const draftedLines = (view: () => string): LineKind => ({
  kind: 'drafting',
  drawn: true,
  read(w, level) {
    const shown = view();
    return readDrafting(w).flatMap(({ id, guid, kind, view: of, storey, pts, closed }) =>
      kind === 'lines' && of === shown && storey === level ? [{ id, guid, pts: closed ? [...pts, pts[0]] : pts, t: 0, parts: [] }] : [],
    );
  },
  set(w, changes) {
    for (const { el, pts } of changes) {
      const path = pts.map(([x, y]): Point => [x, y]);
      const closed = path.length > 3 && distance(path[0], path[path.length - 1]) < 1;
      drawAgain(w, el.id, { kind: 'lines', pts: closed ? path.slice(0, -1) : path, closed });
    }
  },
});
