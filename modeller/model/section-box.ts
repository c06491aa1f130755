/// Putting the section box around something.

import { apply, applyDir, rotation, type Vec3 } from '../geometry/vec';
import type { Item } from '../geometry/selection';
import { cornersOf, type Model } from './model';
import type { SectionBox } from './visibility';

const MARGIN = 0.02; // m around what it holds

/// The box around the selected groups of an open one, or around the whole model; null when there is nothing.
export function boxAround(model: Model, path: readonly number[], sel: readonly Item[], turn = 0): SectionBox | null {
  const open = model.context(path) ?? model.context([])!;
  const points = sel.flatMap(({ t, id }) => {
    const inst = t === 'i' ? open.def.insts.get(id) : undefined;
    const own = inst && model.def(inst.def);
    const box = own && model.bbox(own);
    return box ? cornersOf(box).map((p) => apply(open.m, apply(inst.m, p))) : [];
  });
  const whole = model.box();
  if (!points.length && whole) points.push(...cornersOf(whole));
  if (!points.length) return null;
  const own = points.map((p) => applyDir(rotation([0, 0, 1], -turn), p));
  const end = (pick: (...values: number[]) => number, by: number) => [0, 1, 2].map((k) => pick(...own.map((p) => p[k])) + by) as unknown as Vec3;
  return { min: end(Math.min, -MARGIN), max: end(Math.max, MARGIN), ...(turn && { turn }) };
}
