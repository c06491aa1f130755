/// Repairs and reshapes whole IFC files without opening them: plans a fix-up, runs it, or runs a saved set of
/// them one after the other. Every output is a new file; those given are never changed.

import { changeUnit } from './change-unit';
import { keepOnly, removeSets, splitStoreys } from './keep-recipes';
import { headerOnly, newIds } from './label-recipes';
import { merge } from './merge';
import { moveOrigin } from './move-origin';
import { RECIPES, refusal, withDefaults, type FixFile, type Job, type Line, type Plan, type Prepare, type Progress, type RecipeId } from './recipes';

export { guidFrom } from './guid-from';
export { english, RECIPES, type FixFile, type Line, type Plan } from './recipes';

export interface FixOptions {
  progress?: Progress; // told the fraction done
}

type Given = Readonly<Record<string, unknown>>;

export interface Run {
  ok: boolean;
  refused?: Line;
  none: boolean; // nothing needed changing
  plan: Plan;
  files: FixFile[];
  report: { lines: Line[] };
}

export interface FixSet {
  name: string;
  steps: { id: string; inputs: Given }[];
}

export interface SetRun {
  ok: boolean;
  refused?: Line;
  none: boolean; // no step changed anything: the files are those given
  files: FixFile[];
  report: { lines: Line[] };
}

/// One call of the engine by its panel. `run` and `plan` name a recipe, `set` has its own.
export interface FixMessage {
  op: 'plan' | 'run' | 'set';
  files: FixFile[];
  id?: string;
  inputs?: Given;
  set?: FixSet;
}

export type FixResult = Plan | Run | SetRun;

/// What the panel's worker answers: how far it is, at most ten times a second, and then how it ended.
export type FixAnswer = { progress: number } | { result: FixResult } | { error: string };

export function perform({ op, files, id = '', inputs = {}, set }: FixMessage, options: FixOptions = {}): FixResult {
  if (op === 'set') return runSet(set ?? { name: '', steps: [] }, files, options);
  return op === 'plan' ? plan(id, files, inputs, options) : run(id, files, inputs, options);
}

const PREPARE: Record<RecipeId, Prepare> = {
  'move-origin': moveOrigin,
  'keep-only': keepOnly,
  'remove-sets': removeSets,
  merge,
  'split-storeys': splitStoreys,
  'change-unit': changeUnit,
  'new-ids': newIds,
  'header-only': headerOnly,
};

const recipeOf = (id: string) => RECIPES.find((recipe) => recipe.id === id);

function prepare(id: string, files: readonly FixFile[], inputs: Given, progress: Progress): Job {
  const recipe = recipeOf(id);
  if (!recipe) return refusal({ code: 'fixup.unknown', id });
  if (!files.length) return refusal({ code: 'fixup.nofile' });
  try {
    return PREPARE[recipe.id](files, withDefaults(recipe, inputs), progress);
  } catch (error) {
    return refusal({ code: 'fixup.unreadable', why: (error instanceof Error ? error.message : String(error)).slice(0, 160) });
  }
}

export function plan(id: string, files: readonly FixFile[], inputs: Given = {}, { progress = () => {} }: FixOptions = {}): Plan {
  const { plan } = prepare(id, files, inputs, progress);
  return { ...plan, none: plan.none ?? false };
}

export function run(id: string, files: readonly FixFile[], inputs: Given = {}, { progress = () => {} }: FixOptions = {}): Run {
  const { plan, write } = prepare(id, files, inputs, (done) => progress(0.5 + done / 2));
  if (!plan.ok) return { ok: false, refused: plan.refused, none: false, plan, files: [], report: { lines: [] } };
  progress(0.5);
  const made = plan.none || !write ? [] : write();
  progress(1);
  return { ok: true, none: !made.length, plan, files: made, report: { lines: plan.lines } };
}

export function runSet(set: FixSet, files: readonly FixFile[], { progress = () => {} }: FixOptions = {}): SetRun {
  const lines: Line[] = [];
  let current = [...files];
  let none = true;
  for (const [k, { id, inputs }] of set.steps.entries()) {
    lines.push({ code: 'fixup.set.step', n: k + 1, id });
    // a recipe for one file runs once for each, and passes on those that it leaves as they are
    const groups = recipeOf(id)?.several || !current.length ? [current] : current.map((file) => [file]);
    const next: FixFile[] = [];
    for (const [i, group] of groups.entries()) {
      const step = run(id, group, inputs, { progress: (done) => progress((k + (i + done) / groups.length) / set.steps.length) });
      lines.push(...step.report.lines);
      if (!step.ok) return { ok: false, refused: { ...step.refused!, step: k + 1, id }, none: false, files: [], report: { lines } };
      none &&= step.none;
      next.push(...(step.files.length ? step.files : group));
    }
    current = next;
  }
  return { ok: true, none, files: current, report: { lines } };
}

export function parseSet(text: string): FixSet | { error: 'fixup.set.bad' } {
  const bad = { error: 'fixup.set.bad' } as const;
  const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
  let set: unknown;
  try {
    set = JSON.parse(text);
  } catch {
    return bad;
  }
  if (!isRecord(set) || set.format !== 'wj-ifc-fixup-set' || !Array.isArray(set.steps)) return bad;
  const steps: FixSet['steps'] = [];
  for (const step of set.steps as unknown[]) {
    if (!isRecord(step) || typeof step.id !== 'string' || !recipeOf(step.id)) return bad;
    steps.push({ id: step.id, inputs: isRecord(step.inputs) ? step.inputs : {} });
  }
  return { name: typeof set.name === 'string' ? set.name : '', steps };
}
