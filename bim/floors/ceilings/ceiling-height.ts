/// How high the ceiling hangs over a place. Placing tools ask for it at every move of the pointer, so the ceilings of
/// a storey are found once until the model changes.

import { loopAt, type PlanLoop } from '../../../base/loops';
import { ceilingLoop, readCeilings } from './ceilings';
import { apply, invert, type Matrix } from '../../ifc/geometry/math';
import type { IfcFile } from '../../ifc/model';
import type { ModelHandle } from '../../write/operation';
import { ModelWriter } from '../../write/writer';
import { loopsOf } from '../../walls/loops/kept-loops';

interface Hung {
  toPlan: Matrix | null;
  ceilings: { height: number; loop: PlanLoop }[];
}

const known = new WeakMap<IfcFile, { version: number; storeys: Map<number, Hung> }>();

/// The lowest underside over a point of the model's plan, in mm above the storey; null where no ceiling hangs.
export function ceilingZ(editor: ModelHandle, storey: number, x: number, y: number): number | null {
  const file = editor.api.file(editor.mid!);
  let memo = known.get(file);
  if (!memo || memo.version !== file.version) known.set(file, (memo = { version: file.version, storeys: new Map() }));
  let hung = memo.storeys.get(storey);
  if (!hung) memo.storeys.set(storey, (hung = hungOn(editor, storey)));
  if (!hung.toPlan || !hung.ceilings.length) return null;
  const [px, py] = apply(hung.toPlan, x, y, 0);
  const heights = hung.ceilings.flatMap(({ height, loop }) => (loopAt([loop], [px, py]) ? [height] : []));
  return heights.length ? Math.min(...heights) : null;
}

function hungOn(editor: ModelHandle, storey: number): Hung {
  const w = new ModelWriter(editor.W, editor.api, editor.mid!);
  const ceilings = readCeilings(w, storey);
  const loops = ceilings.length ? loopsOf(editor, storey) : null;
  return {
    toPlan: invert(w.storeyWorld(storey)) ?? null,
    ceilings: ceilings.flatMap((ceiling) => {
      const loop = ceilingLoop(ceiling, loops!);
      return loop ? [{ height: ceiling.height, loop }] : [];
    }),
  };
}
