/// The fix-ups that exist, with what each asks for, and the records that go in and come out.

import type { Texts } from '../../../../base/texts';
import texts from './fixups.texts';

export interface RecipeInput {
  name: string;
  kind: 'choice' | 'text' | 'filter';
  choices?: readonly string[];
  def?: string; // of a choice
  optional?: true;
}

export interface Recipe {
  id: RecipeId;
  several?: true; // takes all files together
  inputs: readonly RecipeInput[];
}

export type RecipeId = 'move-origin' | 'keep-only' | 'remove-sets' | 'merge' | 'split-storeys' | 'change-unit' | 'new-ids' | 'header-only';
export type Inputs = Readonly<Record<string, string>>;

const choice = (name: string, ...choices: string[]): RecipeInput => ({ name, kind: 'choice', choices, def: choices[0] });
const filter = (name: string): RecipeInput => ({ name, kind: 'filter' });

export const RECIPES: readonly Recipe[] = [
  { id: 'move-origin', inputs: [choice('axes', 'xy', 'xyz'), { name: 'crs', kind: 'text', optional: true }] },
  { id: 'keep-only', inputs: [filter('storey'), filter('classes'), filter('name'), filter('property')] },
  { id: 'remove-sets', inputs: [{ name: 'pattern', kind: 'text' }, choice('kind', 'both', 'property', 'quantity')] },
  { id: 'merge', several: true, inputs: [choice('convert', 'no', 'yes')] },
  { id: 'split-storeys', inputs: [] },
  { id: 'change-unit', inputs: [{ ...choice('unit', 'mm', 'cm', 'm', 'in', 'ft'), def: 'm' }] },
  { id: 'new-ids', inputs: [] },
  { id: 'header-only', inputs: [choice('schema', 'keep', 'IFC2X3', 'IFC4', 'IFC4X3_ADD2'), { name: 'description', kind: 'text' }] },
];

/// The inputs as given, with defaults for those that are missing.
export function withDefaults(recipe: Recipe, given: Readonly<Record<string, unknown>>): Inputs {
  const inputs: Record<string, string> = {};
  for (const { name, choices, def } of recipe.inputs) {
    const value = typeof given[name] === 'string' ? given[name] : '';
    inputs[name] = choices ? (choices.includes(value) ? value : def!) : value;
  }
  return inputs;
}

export interface FixFile {
  name: string;
  bytes: Uint8Array;
}

type TextKey = keyof typeof texts;
type CodeOf<K> = K extends `ifcfix.${infer Rest}` ? `fixup.${Rest}` : never;

/// A line of a report, or why nothing was done. The text of "fixup.X" stands under "ifcfix.X".
export type Line = { code: CodeOf<TextKey> } & Record<string, unknown>;

/// A line in English, for logs and for hosts without a catalogue.
export function english({ code, ...values }: Line): string {
  const text = (texts as Texts)[code.replace('fixup.', 'ifcfix.')];
  const form = typeof text === 'string' ? text : text[values.n === 1 ? 'one' : 'other'];
  return form.replace(/\{(\w+)\}/g, (_, name: string) => String(values[name] ?? ''));
}

export interface Plan {
  ok: boolean;
  refused?: Line;
  lines: Line[];
  examples: Line[];
  none?: boolean; // the file needs no change
}

/// What the preparation of a recipe gives: what would change, and how it is written.
export interface Job {
  plan: Plan;
  write?: () => FixFile[];
}

export type Progress = (done: number) => void;
export type Prepare = (files: readonly FixFile[], inputs: Inputs, progress: Progress) => Job;

export const refusal = (refused: Line): Job => ({ plan: { ok: false, refused, lines: [], examples: [] } });
export const unchanged = (...lines: Line[]): Job => ({ plan: { ok: true, lines, examples: [], none: true } });

/// The first file's name without its ending.
export const stemOf = ([file]: readonly FixFile[]): string => (file.name || 'model.ifc').replace(/\.ifc$/i, '');
