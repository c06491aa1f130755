/// Tags and dimensions go with the elements that they are of. What named an element that was never there stays in the file:
/// another program may know it.

import { steps } from '../../model/following';
import { lineIndex } from '../../write/line-index';
import { perFile } from '../../write/readings';
import type { ModelWriter } from '../../write/writer';
import { elementsHeld, heldElements, readPlanAnnos, type AnnoSpec } from './plan-annos';

const looked = perFile(() => ({ version: 0 }));

function dropLostAnnos(w: ModelWriter): number {
  const last = looked(w.file);
  const changed = lineIndex(w.file).changedSince(last.version);
  last.version = w.file.version;
  if (changed && ![...changed].some((line) => !w.file.has(line))) return 0;
  const gone = new Set([...heldElements(w.file)].filter((guid) => w.productByGuid(guid) === null));
  if (!gone.size) return 0;
  const lost = readPlanAnnos(w).flatMap((anno) => (!anno.issue && isLost(anno, gone) ? [anno.id] : []));
  if (lost.length) w.dropProduct(lost);
  return lost.length;
}

steps.notes = dropLostAnnos;

function isLost(anno: AnnoSpec, gone: ReadonlySet<string>): boolean {
  if (anno.kind === 'text') return false;
  const missing = elementsHeld(anno).filter((guid) => gone.has(guid)).length;
  // a chain goes on without an opening
  return anno.kind === 'chain' ? missing > 0 && (anno.refs?.length ?? 0) - missing < 2 : missing > 0;
}
