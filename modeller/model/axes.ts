/// The drawing axes of a model, when they aren't those of the world.

import { Refusal } from '../../base/refusal';
import { cross, dot, IDENT, length, type Matrix, scale, sub, unit, type Vec3 } from '../geometry/vec';
import type { Model } from './model';

/// Red runs along `x`, and green square to it on the side of `y`.
export function setAxes(model: Model, o: Vec3, x: Vec3, y: Vec3): void {
  const red = length(x) > 0 ? unit(x) : x;
  const green = sub(y, scale(red, dot(y, red)));
  if (!length(x) || length(green) < 1e-9) throw new Refusal('m3d.axes.bad');
  const [v, w] = [unit(green), cross(red, unit(green))];
  const m: Matrix = [...red, 0, ...v, 0, ...w, 0, ...o, 1];
  model.axesM = m.every((value, i) => Math.abs(value - IDENT[i]) < 1e-12) ? null : m;
}
