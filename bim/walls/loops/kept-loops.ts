/// The loops of a storey's plan, found once until the model changes.

import type { StoreyLoops } from './storey-loops';
import { storeyLoops } from './storey-loops';
import type { IfcFile } from '../../ifc/model';
import type { ModelHandle } from '../../write/operation';
import { ModelWriter } from '../../write/writer';

/**
 * Held weakly by file, so the loops can go once nothing else holds the model. An entry counts for
 * one version only.
 */
const known = new WeakMap<IfcFile, { version: number; storeys: Map<number, StoreyLoops> }>();

export function loopsOf({ W, api, mid }: ModelHandle, storey: number): StoreyLoops {
  const w = new ModelWriter(W, api, mid!);
  let memo = known.get(w.file);
  // A new version drops all storeys, not just the one asked for, since walls of one storey may
  // pass through another's plan.
  if (memo?.version !== w.file.version || !memo) known.set(w.file, (memo = { version: w.file.version, storeys: new Map() }));
  let loops = memo.storeys.get(storey);
  if (!loops) memo.storeys.set(storey, (loops = storeyLoops(w, storey)));
  return loops;
}
