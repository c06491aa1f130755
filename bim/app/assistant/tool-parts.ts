/// What the tools that build share: how they describe their inputs, find a level, and make one undo step.

import type { JsonSchema } from '../../../base/json-schema';
import type { Point } from '../../../base/plane';
import { type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { type Level, readLevels } from '../../model/levels';
import type { Operation } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { apply, type Doer, openEntry } from './steps';

/**
 * That is 10 km, the bound in either direction for coordinates and lengths.
 */
export const FAR = 10_000_000; // mm
/**
 * How far from height 0 a level may lie and still count as being there.
 */
const BY_ZERO = 1; // mm

/**
 * Names that are not among the properties do not fit the schema, so a misspelt one is not silently
 * ignored.
 */
export const input = (properties: Record<string, JsonSchema>, required: string[] = []): JsonSchema => ({ type: 'object', properties, required, additionalProperties: false });
export const guid: JsonSchema = { type: 'string', minLength: 1, maxLength: 64 };
/**
 * Negative values fit unless a `minimum` is given.
 */
export const mm = (description: string, minimum = -FAR): JsonSchema => ({ type: 'number', minimum, maximum: FAR, description: `${description}, in mm` });
export const point: JsonSchema = { type: 'array', items: { type: 'number', minimum: -FAR, maximum: FAR }, minItems: 2, maxItems: 2, description: '[x, y] in the level’s plan, in mm' };
export const points = (minItems: number, description: string): JsonSchema => ({ type: 'array', items: point, minItems, maxItems: 1000, description });
export const level: JsonSchema = { type: 'string', minLength: 1, maxLength: 200, description: 'Name or GlobalId of a level. Without it, the one at height 0.' };

export const round = (value: number) => Math.round(value * 10) / 10;
/**
 * Rounds to two decimals, whatever the unit; `round` keeps one.
 */
export const m2 = (value: number) => Math.round(value * 100) / 100;
export const at = ([x, y]: Point): Point => [round(x), round(y)];

/**
 * `core` is asked anew at each `open`, so a tool works on the model that is active when it runs.
 */
export function toolHands(core: () => { app: HalvynContext } | null, doer?: Doer) {
  return {
    open() {
      const { app, entry } = openEntry(core()?.app ?? null);
      return { app, entry, w: writerOf(entry) };
    },
    // `apply` puts the doer's prefix before `label` and hands the full name back as `name`, so the
    // step in the undo list and the returned `undo` read the same.
    step: async <R extends object>(app: HalvynContext, label: string, operation: Operation<R>): Promise<{ result: R; undo: string }> =>
      apply(app, label, (editor, name) => editor.modelChange(operation, { label: name }), doer),
    /// A tool that changes the model. Its preview makes the change and takes it back.
    edits: (tool: Omit<ToolDefinition, 'group' | 'rollbackPreview'>): ToolDefinition => ({ ...tool, group: 'edit', rollbackPreview: true }),
  };
}

/// A level by its GlobalId or name, or the one at height 0.
export function levelRef(w: ModelWriter, named?: unknown): Level {
  const levels = readLevels(w);
  if (!levels.length) throw new ToolError('not_found', 'The model has no levels (IfcBuildingStorey).');
  // Heights of -3000, 0 and 3000 give the second level; 500 and 3500 give the first in the list,
  // as none is within 1 mm of 0.
  if (named === undefined) return levels.find(({ elevation }) => Math.abs(elevation) <= BY_ZERO) ?? levels[0];
  const wanted = String(named).trim();
  // A GlobalId must match exactly and goes before any name. Names are compared without case or
  // outer spaces, and the first of several equal ones is taken.
  const found = levels.find((each) => each.guid === wanted) ?? levels.find((each) => each.name.trim().toLowerCase() === wanted.toLowerCase());
  if (!found) throw new ToolError('not_found', `No level "${named}". Levels: ${levels.map(({ name }) => name).join(', ')}.`);
  return found;
}

/**
 * Ids without a GlobalId drop out, so the result can be shorter than `ids`; do not pair the two by
 * position.
 */
export const namesOf = (w: ModelWriter, ids: readonly number[]) => ids.flatMap((id) => w.guidOf(id) ?? []);
