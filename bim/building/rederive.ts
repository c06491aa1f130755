/// The pass that runs inside every change after the edit itself. It brings the elements into step that hang on
/// others across storeys, in an order in which each step finds what it needs settled. A step costs next to
/// nothing in a model without its elements, and writes only what differs.

import { hiddenFor } from '../model/design-options';
import { WALL_CLASSES } from '../walls/wall-model';
import { mergeJournals } from '../write/journal';
import type { ModelHandle, Operation, OpResult } from '../write/operation';
import { ModelWriter } from '../write/writer';
import { syncFloorFalls } from '../floors/falls/falls';
import { syncFloorAreas } from '../floors/floor-areas';
import { syncHatches } from '../floors/hatches';
import { syncHeadroomCuts } from '../floors/headroom';
import { syncOpenings } from '../floors/shafts';
import { syncFormulaTags } from '../spaces/tags';
import { settle } from './settle';
import { syncSweeps } from './sweeps/sweeps';

type Step = (w: ModelWriter) => unknown;
const nothing: Step = () => undefined;

/// The steps by name, in their order. Features that build on the rooms and floors put theirs in place.
export const steps = {
  groups: nothing, // model groups, with the storeys they touched
  bounds: nothing, // separators and area boundaries that follow something beside their storey's walls
  halfWalls: nothing,
  floorAreas: syncFloorAreas as Step, // before the openings: an area's cut is one
  hatches: syncHatches as Step,
  openings: syncOpenings as Step, // with the net quantities of what they cut
  headroomCuts: syncHeadroomCuts as Step, // when the floors above are as they will stay
  floorFalls: syncFloorFalls as Step,
  cutters: nothing,
  sweeps: syncSweeps as Step, // after the others: they are trimmed by all of them
  formulaTags: syncFormulaTags as Step,
};

export function syncSpaces(w: ModelWriter): { groups: unknown; bounds: unknown; openings: unknown } {
  const results = Object.fromEntries(Object.entries(steps).map(([name, step]) => [name, step(w)]));
  return { groups: results.groups, bounds: results.bounds, openings: results.openings };
}

/// Finds rooms again where walls came into force or went out of it with their design option.
function settleOptions(w: ModelWriter, before: ReadonlySet<string>): void {
  const after = hiddenFor(w);
  if (!before.size && !after.size) return;
  const changed = [...before].filter((guid) => !after.has(guid)).concat([...after].filter((guid) => !before.has(guid)));
  const storeys = new Set(changed.flatMap((guid) => {
    const id = w.byGuid(guid);
    return id !== null && WALL_CLASSES.includes(w.file.type(id) ?? '') ? (w.storeyOf(id) ?? []) : [];
  }));
  if (!storeys.size) return;
  settle(w, storeys);
  syncSpaces(w);
}

/// An operation with the pass after it, as one change. Whoever commits an operation commits this.
export function followed<R extends OpResult>(operation: Operation<R>): Operation<R> {
  return (editor: ModelHandle) => {
    if (editor.mid === null) throw new Error('No model is open.');
    const w = new ModelWriter(editor.W, editor.api, editor.mid);
    const before = hiddenFor(w);
    const { result, journal } = w.run(() => {
      const result = operation(editor);
      syncSpaces(w);
      settleOptions(w, before);
      return { result };
    });
    return { ...result, journal: mergeJournals(result.journal, journal) };
  };
}
