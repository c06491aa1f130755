/// Another level's plan, drawn pale under the one shown.

import type { PlanScene } from '../../plan/scene/scene';
import type { Matrix } from '../../ifc/geometry/math';
import { chords } from './crop-scene';

/// A scene's walls, cut lines and symbols as one flat segment list, taken into another level's plan.
export function underlaySegments({ wallEdges, walls, cut, symbols }: Pick<PlanScene, 'wallEdges' | 'walls' | 'cut' | 'symbols'>, T: Matrix): number[] {
  const out: number[] = [];
  const add = (segs: ArrayLike<number>) => {
    for (let i = 0; i + 1 < segs.length; i += 2) {
      const [x, y] = [segs[i], segs[i + 1]];
      out.push(T[0] * x + T[4] * y + T[12], T[1] * x + T[5] * y + T[13]);
    }
  };
  if (wallEdges.length) add(wallEdges);
  else for (const { pieces } of walls) for (const piece of pieces) add(piece.flatMap((p, i) => [...p, ...piece[(i + 1) % piece.length]]));
  for (const { segs } of cut) add(segs);
  for (const { lines = [], thin = [], arcs = [] } of symbols) for (const segs of [...lines, ...thin, ...arcs.map(chords)]) add(segs);
  return out;
}
