/// How tools change the open model: each change is one step of the undo list, whose label begins with
/// "Assistant: ". By that beginning an assistant's own steps are told from the person's.

import { Refusal } from '../../../base/refusal';
import { ToolError } from '../../../base/tool-dispatcher';
import type { IfcEditor, Maker } from '../../model/editor';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { wordsOf } from '../../core/words-of';

export const PREFIX = 'Assistant: ';

/// Who changes the model through the tools.
export interface Doer {
  prefix: string; // of the names of their steps
  by: Maker;
}
const ASSISTANT: Doer = { prefix: PREFIX, by: { kind: 'assistant', name: 'Assistant' } };

/// An open model, by its path or its file's name; without one, the active.
export function openEntry(app: HalvynContext | null, named?: unknown): { app: HalvynContext; entry: ModelEntry } {
  const entry = app?.cur();
  if (!app || !entry) throw new ToolError('not_open', 'No IFC model is open in Halvyn.', { retry: 'after_change', next: ['Open one with model_open, or ask the person to.'] });
  if (named === undefined) return { app, entry };
  const wanted = String(named).toLowerCase();
  const found = app.models.filter(({ name, file }) => file?.path?.toLowerCase() === wanted || name.toLowerCase() === wanted);
  if (found.length === 1) return { app, entry: found[0] };
  const all = (found.length ? found : app.models).map(({ name, file }) => (found.length ? (file?.path ?? name) : name));
  throw new ToolError('not_found', found.length ? `Several open models are named "${named}".` : `No open model is named "${String(named).slice(0, 100)}".`, { next: [`Use one of these: ${all.join(', ')}.`] });
}

/// Refuses while the person's own action runs.
export function assertIdle({ ST }: HalvynContext): void {
  if (ST.busy) throw new ToolError('busy', 'The person is busy in Halvyn: try again when they finish.');
}

/// Runs a change that makes one step, and gives its result. `what` is the step's label in the person's words.
export async function apply<R>(app: HalvynContext, what: string, change: (editor: IfcEditor, label: string) => R, { prefix, by } = ASSISTANT): Promise<{ result: R; undo: string }> {
  assertIdle(app);
  if (app.ST.modelUi?.kit.S.chain.length) throw new ToolError('busy', 'The person is drawing walls: try again when they finish.');
  const undo = prefix + what;
  const ends: ({ result: R } | { error: unknown })[] = [];
  await app.edit((editor) => {
    const before = editor.changes.length;
    try {
      ends.push({ result: change(editor, undo) });
      if (editor.changes.length > before) editor.changes.at(-1)!.by = by;
    } catch (error) {
      ends.push({ error }); // for the assistant, not for the person's status line
    }
  });
  const [end] = ends;
  if (!end) throw new ToolError('busy', 'The person is busy in Halvyn: try again when they finish.');
  if ('result' in end) {
    if (prefix) app.status(undo, false, true); // others are named beside their step
    return { result: end.result, undo };
  }
  throw end.error instanceof Refusal ? new ToolError('failed', wordsOf(end.error)) : end.error;
}

interface StepList {
  command: 'edit.undo' | 'edit.redo';
  next(editor: IfcEditor): { label: string; kind: string } | undefined;
}

const UNDO: StepList = { command: 'edit.undo', next: (editor) => editor.changes.at(-1) };
const REDO: StepList = { command: 'edit.redo', next: (editor) => editor.undone.at(-1) };

function theirs(how: 'undo' | 'redo', label: string): ToolError {
  const which = how === 'undo' ? 'The last step' : 'The next step to redo';
  return new ToolError('failed', `${which} is the person's ("${label}"): pass any: true to ${how} it.`);
}

/// Whether the next steps are not all the assistant's.
export const reachesPerson = (app: HalvynContext | null, how: 'undo' | 'redo', steps: number): boolean =>
  ((how === 'undo' ? app?.ST.editor?.changes : app?.ST.editor?.undone) ?? []).slice(-steps).some(({ label, kind }) => !(label || kind).startsWith(PREFIX));

/// The steps that `walkSteps` would go, by their names.
export function stepsAhead({ ST: { editor } }: HalvynContext, how: 'undo' | 'redo', steps: number, any: boolean): string[] {
  const list = (how === 'undo' ? editor?.changes : editor?.undone) ?? [];
  const labels = list.slice(-steps).reverse().map(({ label, kind }) => label || kind);
  const own = any ? -1 : labels.findIndex((label) => !label.startsWith(PREFIX));
  if (own === 0) throw theirs(how, labels[0]);
  return own < 0 ? labels : labels.slice(0, own);
}

/// Takes steps back, or makes them again, newest first. The person's own only when that is asked for.
export async function walkSteps(app: HalvynContext, how: 'undo' | 'redo', steps: number, any: boolean): Promise<string[]> {
  const { command, next } = how === 'undo' ? UNDO : REDO;
  const done: string[] = [];
  const { editor } = app.ST;
  while (editor && editor === app.ST.editor && done.length < steps) {
    const step = next(editor);
    if (!step) break;
    const label = step.label || step.kind;
    if (!any && !label.startsWith(PREFIX)) {
      if (done.length) break;
      throw theirs(how, label);
    }
    assertIdle(app);
    await app.commands.execute(command);
    if (next(editor) === step) {
      const before = done.length ? ` (done before it: ${done.join(', ')})` : '';
      throw new ToolError('failed', `"${label}" could not be ${how === 'undo' ? 'undone' : 'redone'}${before}.`);
    }
    done.push(label);
  }
  return done;
}

/// Notes where the undo list stands. What it gives takes back the assistant's steps since then, for good. What the person
/// could redo before, they can redo afterwards.
export function markSteps(app: HalvynContext): () => Promise<void> {
  const { editor } = app.ST;
  const length = editor?.changes.length ?? 0;
  const redo = [...(editor?.undone ?? [])];
  return async () => {
    const made = (editor?.changes.length ?? 0) > length;
    while (editor && editor === app.ST.editor && editor.changes.length > length) {
      const step = editor.changes.at(-1)!;
      if (!step.label.startsWith(PREFIX)) return;
      await app.commands.execute('edit.undo');
      if (editor.changes.at(-1) === step) return;
      if (editor.undone.at(-1) === step) editor.undone.pop();
    }
    if (!made || !editor || editor.changes.length !== length || editor.undone.length) return;
    editor.undone.push(...redo);
    app.ST.workspace?.refresh();
  };
}
