import type { Evaluation } from './evaluate';
import { solidBox, type Box6 } from './solids';

/// The box round all that is seen of an evaluated family, or null.
export function boundsOf({ solids }: Pick<Evaluation, 'solids'>): Box6 | null {
  const boxes = [...solids.values()].flatMap((solid) => (solid.visible ? [solidBox(solid)].filter((box) => box !== null) : []));
  if (!boxes.length) return null;
  return boxes.reduce((all, box) => all.map((value, i) => (i < 3 ? Math.min(value, box[i]) : Math.max(value, box[i]))) as Box6);
}
