/// True north: a unit direction in the model's plan axes, stated by the file's representation contexts. Angles are
/// degrees from the y axis, clockwise as on a compass.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';

/// `set` tells whether the project says it: its place on the earth is known, or north is not the y axis.
export function readTrueNorth(w: ModelWriter, placed = false): { north: Point; set: boolean } {
  for (const context of contextsOf(w)) {
    const [x, y] = w.read.dir(w.read.r(context, 'TrueNorth')) ?? [0, 0];
    const length = Math.hypot(x, y);
    if (length > 1e-9) return { north: [x / length, y / length], set: placed || Math.abs(Math.atan2(x, y)) > 1e-7 };
  }
  return { north: [0, 1], set: false };
}

export const setTrueNorth = (degrees: number) =>
  op((w) => {
    const contexts = contextsOf(w);
    const [project] = w.index.ofType('IFCPROJECT');
    if (!Number.isFinite(degrees) || !contexts.length) refuse('model.err.vr.turn');
    const angle = (degrees * Math.PI) / 180;
    const direction = w.H(w.dir(Math.sin(angle), Math.cos(angle)));
    for (const context of contexts) {
      const old = w.read.r(context, 'TrueNorth');
      w.write({ ...w.touch(context), TrueNorth: direction });
      if (old !== undefined) w.dropTree(old);
    }
    return { id: project, ids: [] };
  });

/// Not the sub-contexts: theirs is derived, and writing it spoils the file.
const contextsOf = (w: ModelWriter): number[] => w.index.ofType('IFCGEOMETRICREPRESENTATIONCONTEXT');
