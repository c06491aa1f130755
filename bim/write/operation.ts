/// Operations: functions of the editor that change the model as one undo step. Whoever starts an edit hands
/// one to the editor, which runs it once, and again when the step is redone.

import type { IfcAPI } from '../ifc/api';
import { GuidTape } from './global-id';
import type { Journal } from './journal';
import type { EngineModule } from './line-writer';
import { ModelWriter } from './writer';

export { refuse, Refusal } from '../../base/refusal';

/// What an operation needs of the editor.
export interface ModelHandle {
  W: EngineModule | null;
  api: IfcAPI;
  mid: number | null; // null while the model is closed
}

export interface OpResult {
  id?: number | null; // the element made last or changed first
  ids?: number[]; // the elements made or changed, in order
  made?: Map<string, number>; // GlobalId to line id of the elements made
}

export type Operation<R extends object = OpResult> = (editor: ModelHandle) => R & { journal: Journal };

/// An operation from a function of a model writer. A refusal thrown inside takes back everything it wrote.
/// Run again after an undo, it gives what it makes the same GlobalIds; applied twice, it makes new ones.
export function op<R extends OpResult>(write: (w: ModelWriter) => R): Operation<R & Required<Pick<OpResult, 'made'>>>;
export function op(write: (w: ModelWriter) => void): Operation<Required<Pick<OpResult, 'made'>>>;
export function op(write: (w: ModelWriter) => OpResult | void): Operation<Required<Pick<OpResult, 'made'>>> {
  let guids = new GuidTape();
  let last: { w: ModelWriter; journal: Journal } | null = null;
  return ({ W, api, mid }) => {
    if (mid === null) throw new Error('No model is open.');
    const w = new ModelWriter(W, api, mid);
    // lines never come back under another's number, so one that stands tells that the last run was not undone
    if (last && (last.w.file !== w.file || last.journal.created.some((id) => w.file.has(id)))) guids = new GuidTape();
    const result = guids.play(api, () => w.run(() => ({ made: w.made, ...write(w) })));
    last = { w, journal: result.journal };
    return result;
  };
}
