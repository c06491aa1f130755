/// Another view drawn pale under a plan: the plan or ceiling plan of a level, or a callout, shifted and turned where it
/// belongs elsewhere.

import { ringOf } from '../../../base/plane';
import type { PlanScene } from '../../plan/scene/scene';
import type { Matrix } from '../../ifc/geometry/math';
import { chords } from './crop-scene';

export interface Underlay {
  view: string; // key of the view; empty for none
  dx: number; // mm
  dy: number;
  turn: number; // degrees, about the plan's origin
}

/// The setting of a view as it is kept: a level's GlobalId, or a view's key; with a place behind it where it is moved.
export function readUnderlay(text: string): Underlay {
  const [view, place = ''] = text.split('@');
  const [dx = 0, dy = 0, turn = 0] = place.split(',').map((each) => Number(each) || 0);
  return { view: view && !view.includes(':') ? `plan:${view}` : view, dx, dy, turn };
}

export function underlayText({ view, dx, dy, turn }: Underlay): string {
  const moved = [dx, dy, turn].map((value) => Math.round(value * 1000) / 1000);
  return view && view.replace(/^plan:/, '') + (moved.some(Boolean) ? `@${moved.join(',')}` : '');
}

/// Lines where the setting puts them.
export function moved(segs: readonly number[], { dx, dy, turn }: Underlay): number[] {
  const [c, s] = [Math.cos((turn * Math.PI) / 180), Math.sin((turn * Math.PI) / 180)];
  return segs.map((value, i) => (i % 2 ? segs[i - 1] * s + value * c + dy : value * c - segs[i + 1] * s + dx));
}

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
  else for (const { pieces } of walls) for (const piece of pieces) add(ringOf(piece));
  for (const { segs } of cut) add(segs);
  for (const { lines = [], thin = [], arcs = [] } of symbols) for (const segs of [...lines, ...thin, ...arcs.map(chords)]) add(segs);
  return out;
}
