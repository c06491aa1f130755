/// What the family editor holds while it is open: the recipe, the sizes that are edited with it, and its own undo list.
/// Nothing reaches the model before it is saved.

import { evaluateFamily, sizeKey, sizeValues, type EditResult, type EvalContext, type Evaluation, type FamilyRecipe, type Said, type Values } from '../../../engines/family';

export interface EditedSize {
  guid: string; // of its type, empty for a family without sizes
  name: string;
  values: Values;
}

export interface EditorStep {
  recipe: FamilyRecipe;
  sizes: readonly EditedSize[];
  at: number; // the size that is shown
  renamed: readonly (readonly [from: string, to: string])[];
}

const STEPS = 200;

export class FamilyEditing {
  now: EditorStep;
  private done: EditorStep[] = [];
  private undone: EditorStep[] = [];
  private readonly first: EditorStep;

  constructor(
    recipe: FamilyRecipe,
    sizes: readonly EditedSize[],
    private readonly ctx: EvalContext,
  ) {
    this.now = this.first = { recipe, sizes: sizes.length ? sizes : [{ guid: '', name: '', values: sizeValues(recipe) }], at: 0, renamed: [] };
  }

  wall = 200; // mm, of the preview

  get recipe(): FamilyRecipe {
    return this.now.recipe;
  }
  get size(): EditedSize {
    return this.now.sizes[this.now.at];
  }
  get values(): Values {
    return this.size.values;
  }
  get changed(): boolean {
    return this.now !== this.first && (this.now.recipe !== this.first.recipe || this.now.sizes !== this.first.sizes);
  }
  get canUndo(): boolean {
    return this.done.length > 0;
  }
  get canRedo(): boolean {
    return this.undone.length > 0;
  }

  context(): EvalContext {
    return { ...this.ctx, wallThickness: this.wall };
  }
  evaluate(): Evaluation {
    return evaluateFamily(this.recipe, this.values, this.context());
  }

  /// Takes a change as one step. It gives why not, or null.
  take(result: EditResult, renamed?: readonly [from: string, to: string]): Said | null {
    if (!result.ok) return result.error;
    this.step(this.moved(result.fam, this.now.sizes, renamed));
    return null;
  }

  /// Other values for the size that is shown.
  setValues(values: Values): void {
    this.step({ ...this.now, sizes: this.now.sizes.with(this.now.at, { ...this.size, values: sizeValues(this.recipe, { ...this.values, ...values }) }) });
  }

  show(at: number): void {
    this.now = { ...this.now, at };
  }

  private moved(recipe: FamilyRecipe, sizes: readonly EditedSize[], renamed?: readonly [from: string, to: string]): EditorStep {
    const carried = (values: Values): Values => (renamed && renamed[0] in values ? { ...values, [renamed[1]]: values[renamed[0]] } : values);
    return { ...this.now, recipe, sizes: sizes.map((size) => ({ ...size, values: sizeValues(recipe, carried(size.values)) })), renamed: renamed ? [...this.now.renamed, renamed] : this.now.renamed };
  }

  private step(next: EditorStep): void {
    this.done = [...this.done, this.now].slice(-STEPS);
    this.undone = [];
    this.now = next;
  }

  /// Shows a state on the way of a drag; `finish` makes the whole drag one step.
  drag(next: EditorStep): void {
    this.now = next;
  }
  finish(before: EditorStep): void {
    if (this.now === before) return;
    const after = this.now;
    this.now = before;
    this.step(after);
  }
  /// The step as a change of the recipe or of the values would leave it.
  with({ recipe = this.recipe, values }: { recipe?: FamilyRecipe; values?: Values }, from: EditorStep = this.now): EditorStep {
    const sizes = values ? from.sizes.with(from.at, { ...from.sizes[from.at], values: sizeValues(recipe, values) }) : from.sizes;
    return { ...from, recipe, sizes };
  }

  undo(): boolean {
    return this.back(this.done, this.undone);
  }
  redo(): boolean {
    return this.back(this.undone, this.done);
  }
  private back(from: EditorStep[], to: EditorStep[]): boolean {
    const next = from.pop();
    if (!next) return false;
    to.push(this.now);
    this.now = next;
    return true;
  }

  /// The sizes with other values than they had.
  changedSizes(): { guid: string; values: Values }[] {
    const key = (size: EditedSize) => sizeKey(this.recipe, size.values);
    const before = new Map(this.first.sizes.map((size) => [size.guid, size.values]));
    const same = (size: EditedSize) => JSON.stringify(before.get(size.guid)) === JSON.stringify(size.values);
    return this.now.sizes.filter((size) => size.guid && !same(size) && key(size)).map(({ guid, values }) => ({ guid, values }));
  }
}
