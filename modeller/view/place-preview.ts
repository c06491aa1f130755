/// How much of a component is drawn while it follows the pointer: a heavy one is only its lines, and a very heavy one its
/// box, so that the hand never waits.

import type { Def } from '../geometry/def';
import { FL_HIDE, FL_SHARP } from '../geometry/mesh';
import { MeshDef } from '../geometry/mesh-def';
import type { Model } from '../model/model';

export const PREVIEW_TRI_BUDGET = 20_000;
export const PREVIEW_SEG_BUDGET = 60_000;
const DEEPEST = 32;

export interface Count {
  tri: number;
  seg: number; // lines
}

export function ownCount(def: Def): Count {
  let [tri, seg] = [0, 0];
  if (def instanceof MeshDef) {
    const { shown } = def;
    for (let f = 0; f < shown.nf; f++) if (!shown.faceDead(f) && !(shown.fFl[f] & FL_HIDE)) tri += shown.faceSize(f) - 2;
    for (let h = 0; h < shown.nh; h++) if (shown.isEdge(h) && (shown.hTw[h] < 0 || shown.hFl[h] & FL_SHARP)) seg++;
    return { tri, seg };
  }
  // a hole is cut in by two triangles and those along its corners
  for (const { loops, hidden } of def.faces.values()) if (!hidden) tri += Math.max(0, loops.reduce((sum, loop) => sum + loop.length, 0) + 2 * (loops.length - 1) - 2);
  for (const { soft, hidden } of def.edges.values()) if (!soft && !hidden) seg++;
  return { tri, seg };
}

export function previewOf(model: Model, def: Def): 'whole' | 'lines' | 'box' {
  const known = new Map<string, Count>();
  const count = (each: Def, depth: number): Count => {
    const key = `${each.id} ${depth}`;
    const there = known.get(key);
    if (there) return there;
    const sum = ownCount(each);
    if (depth < DEEPEST) {
      for (const inst of each.insts.values()) {
        const own = model.def(inst.def);
        if (!own) continue;
        const { tri, seg } = count(own, depth + 1);
        sum.tri += tri;
        sum.seg += seg;
      }
    }
    known.set(key, sum);
    return sum;
  };
  const { tri, seg } = count(def, 0);
  // a smooth one has no lines to show
  return tri <= PREVIEW_TRI_BUDGET ? 'whole' : seg && seg <= PREVIEW_SEG_BUDGET ? 'lines' : 'box';
}
