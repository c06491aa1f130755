/// The notes and dimensions of an elevation or section as a scene of their own, for sheets, which draw scenes of plans.

import { distance } from '../../../base/plane';
import type { DisplayUnit } from '../../core/units';
import { emptyScene, type PlanScene } from '../../plan/scene/scene';
import { dimFmt } from '../../walls/dimension-text';
import type { ModelWriter } from '../../write/writer';
import { isUpright } from '../keys';
import { lineOfDim } from './drawn-here';
import { readViewDims, readViewNotes } from './view-notes';

/// `base` is the view that `key` is a copy of, or the view itself; `height` that of capitals, in mm on paper.
export function drawnInView(w: ModelWriter, key: string, base: string, scale: number, units: DisplayUnit, height: number): PlanScene {
  const view = isUpright(key) ? key : base;
  const scene = emptyScene();
  for (const dim of readViewDims(w, view)) {
    const { p, q, witnesses } = lineOfDim(dim, scale);
    scene.dims.push({ key: dim.id, a: p, b: q, text: dimFmt(distance(dim.a, dim.b), {}, units), anno: true });
    scene.symbols.push({ key: `${dim.id} lines`, thin: witnesses.map(([from, to]) => [...from, ...to]) });
  }
  for (const { id, x, y, text } of readViewNotes(w, view)) {
    const lines = text.split('\n');
    // the point is the middle of the first line, a scene's note has the middle of all
    const more = { key: id, pick: [], note: { key: 0, at: [x, y - ((lines.length - 1) * height * scale * 1.9) / 2], lines, height: height * scale } };
    scene.annos.push(more);
  }
  return scene;
}
