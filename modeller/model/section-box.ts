/// Putting the section box around something.

import { apply, applyDir, type Matrix, mmul, rotation, type Vec3 } from '../geometry/vec';
import type { Item } from '../geometry/selection';
import type { Model } from './model';
import type { SectionBox } from './visibility';

const MARGIN = 0.02; // m around what it holds

const cornersOf = ({ min, max }: { min: Vec3; max: Vec3 }, m: Matrix): Vec3[] => Array.from({ length: 8 }, (_, i) => apply(m, [i & 1 ? max[0] : min[0], i & 2 ? max[1] : min[1], i & 4 ? max[2] : min[2]]));

/// The box around the selected groups of an open one, or around the whole model; null when there is nothing.
export function boxAround(model: Model, path: readonly number[], sel: readonly Item[], turn = 0): SectionBox | null {
  const open = model.context(path) ?? model.context([])!;
  const points = sel.flatMap(({ t, id }) => {
    const inst = t === 'i' ? open.def.insts.get(id) : undefined;
    const own = inst && model.def(inst.def);
    const box = own && model.bbox(own);
    return box ? cornersOf(box, mmul(open.m, inst.m)) : [];
  });
  const whole = model.box();
  if (!points.length && whole) points.push(...cornersOf(whole, rotation([0, 0, 1], 0)));
  if (!points.length) return null;
  const own = points.map((p) => applyDir(rotation([0, 0, 1], -turn), p));
  const end = (pick: (...values: number[]) => number, by: number) => [0, 1, 2].map((k) => pick(...own.map((p) => p[k])) + by) as unknown as Vec3;
  return { min: end(Math.min, -MARGIN), max: end(Math.max, MARGIN), ...(turn && { turn }) };
}
