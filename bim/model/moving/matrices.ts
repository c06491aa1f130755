/// Motions of the plan as matrices.

import { sub } from '../../../base/plane';
import { invert, mul, type Matrix } from '../../ifc/geometry/math';
import type { ModelWriter } from '../../write/writer';
import type { Motion } from './motions';

/// A motion as a matrix of the plan.
export function planMatrix(motion: Motion): Matrix {
  const far = 1e6; // a long base keeps the digits of turns
  const o = motion.pt([0, 0]);
  const [x, y] = [motion.pt([far, 0]), motion.pt([0, far])].map((p) => sub(p, o));
  return [x[0] / far, x[1] / far, 0, 0, y[0] / far, y[1] / far, 0, 0, 0, 0, 1, 0, o[0], o[1], 0, 1];
}

/// The same in the world, for a plan that lies there as a matrix says.
export const worldOf = (motion: Motion, storey: Matrix): Matrix => mul(mul(storey, planMatrix(motion)), invert(storey) ?? storey);

/// The world's motion in a file's own length unit.
export const inFile = (w: ModelWriter, matrix: Matrix): Matrix => matrix.map((value, i) => (i > 11 && i < 15 ? w.u(value) : value));
