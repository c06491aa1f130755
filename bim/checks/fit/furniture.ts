/// The furniture of a storey as rectangles in its plan, each along its own axes, whoever placed it.

import type { Point } from '../../../base/plane';
import type { ModelEntry } from '../../core/state';
import { nameOfLine, shortName } from '../../core/names';
import { writerOf } from '../../core/writer-of';
import { apply } from '../../ifc/geometry/math';
import { eachRun } from '../../model/bounds';
import { meshToPlan } from '../../quantities/imported-rooms';
import type { FitPiece } from './fit-check';

/**
 * Subclasses count too, as isA goes by the schema of the file.
 */
const CLASSES = ['IFCFURNISHINGELEMENT', 'IFCELECTRICAPPLIANCE', 'IFCSANITARYTERMINAL'];

/// The ids of all furniture, by storey.
export function furnitureIds(entry: ModelEntry): Map<number, number[]> {
  const { model, ifc } = entry;
  const w = writerOf(entry);
  const { schema } = ifc.api.file(ifc.mid);
  const wanted = new Map<string, boolean>();
  const found = new Map<number, number[]>();
  for (const [id, cls] of model.classOf) {
    // The schema is asked once per class and the answer kept, since many elements share a class.
    if (!wanted.has(cls)) wanted.set(cls, CLASSES.some((each) => schema.isA(cls.toUpperCase(), each)));
    const storey = wanted.get(cls) ? w.storeyOfId(id) : null;
    if (storey !== null) {
      const here = found.get(storey);
      if (here) here.push(id);
      else found.set(storey, [id]);
    }
  }
  return found;
}

/**
 * Without `ids` the whole model is searched for its furniture, so pass them along when asking for
 * several storeys.
 */
export function furnitureOn(entry: ModelEntry, storey: number, ids = furnitureIds(entry).get(storey) ?? []): FitPiece[] {
  const { model, ifc } = entry;
  const w = writerOf(entry);
  const wanted = new Map<number, { cos: number; sin: number; box: number[] }>();
  const from = w.read.r(storey, 'ObjectPlacement');
  for (const id of ids) {
    const to = w.read.r(id, 'ObjectPlacement');
    const own = from === undefined || to === undefined ? null : w.relMatrix(from, to);
    // The turn of the piece against its storey. Where one of them has no placement it is 0, and
    // the rectangle follows the storey's axes.
    const angle = own ? Math.atan2(own[1], own[0]) : 0;
    // The box starts inside out, so the first vertex sets both ends, and a piece without a mesh
    // can be told by its width below.
    wanted.set(model.keyBase + id, { cos: Math.cos(angle), sin: Math.sin(angle), box: [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity] });
  }
  const M = meshToPlan(ifc.api, ifc.mid, storey);
  for (const { positions, elems } of model.batches) {
    eachRun(elems.ids, new Set(wanted.keys()), (run, key) => {
      const { cos, sin, box } = wanted.get(key)!;
      for (let i = elems.v0[run] * 3, end = i + elems.vn[run] * 3; i < end; i += 3) {
        const [x, y, z] = apply(M, positions[i], positions[i + 1], positions[i + 2]);
        // Turns the point back by the piece's angle to measure along its own axes. A cupboard of
        // 2000 by 600 standing at 45° would otherwise come out about 1838 by 1838.
        for (const [axis, value] of [x * cos + y * sin, y * cos - x * sin, z].entries()) {
          if (value < box[axis]) box[axis] = value;
          if (value > box[axis + 3]) box[axis + 3] = value;
        }
      }
    });
  }
  return [...wanted].flatMap(([key, { cos, sin, box }]): FitPiece[] => {
    const id = key - model.keyBase;
    // Pieces without a GlobalId or without an extent in width are left out, as are those whose
    // underside is above 1500.
    const guid = w.guidOf(id);
    // what hangs high takes no floor
    if (!guid || !(box[3] > box[0]) || box[2] > 1500) return [];
    const [u, v] = [(box[0] + box[3]) / 2, (box[1] + box[4]) / 2];
    // The middle was found in the turned axes, so it is turned forward again into the plan of the
    // storey.
    const at: Point = [u * cos - v * sin, u * sin + v * cos];
    // The height counts from the floor: a box from -50 to 800 is 800 high, one from 300 to 800 is
    // 500.
    return [{ id: guid, label: shortName(nameOfLine(entry, id)), x: at[0], y: at[1], rot: (Math.atan2(sin, cos) * 180) / Math.PI, w: box[3] - box[0], d: box[4] - box[1], h: box[5] - Math.max(0, box[2]) }];
  });
}
