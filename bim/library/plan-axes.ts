import { apply, invert, type Matrix } from '../ifc/geometry/math';

/// A point of the model as the plan of a storey has it, whose place in the model a matrix says.
export function invertPoint(matrix: Matrix, x: number, y: number): { x: number; y: number } {
  const [px, py] = apply(invert(matrix) ?? matrix, x, y, matrix[14]);
  return { x: px, y: py };
}
