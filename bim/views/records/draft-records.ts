/// Drafting views: views that show nothing of the model, only what is drawn in them, at a scale of their own. Each
/// is one record of the project. What is drawn there names the view by its key, "drafting:" and the view's id.

import type { ModelWriter } from '../../write/writer';
import { MOST_SCALE } from './plan-settings';
import { line, readRows } from '../../write/rows';
import { readScale } from './scales';

export interface DraftingView {
  id: string;
  name: string;
  scale: number; // 1 : scale
  level: string; // GlobalId of the level it hangs on, or empty
}

export const DV_PSET = 'Orvane_DraftingViews';
export const DEFAULT_SCALE = 10;
export const MAX_VIEWS = 1000;

/// Tells a drafting view from a callout: the plan editor keeps the id of the one shown in the same place.
export const isDraftingId = (id: string): boolean => /^draft-\d+$/.test(id);
export const draftingKey = (id: string): string => `drafting:${id}`;

const numberOf = (id: string) => Number(id.slice(id.indexOf('-') + 1));

export function readDraftingViews(w: ModelWriter): DraftingView[] {
  const views: DraftingView[] = [];
  for (const [id, row] of readRows(w, DV_PSET)) {
    const name = line(row.name);
    if (!isDraftingId(id) || !name) continue;
    views.push({ id, name, scale: cleanScale(row.scale) ?? DEFAULT_SCALE, level: typeof row.level === 'string' ? row.level : '' });
    if (views.length >= MAX_VIEWS) break;
  }
  return views.sort((a, b) => numberOf(a.id) - numberOf(b.id));
}

/// A scale as it can be kept, or null.
export const cleanScale = (value: unknown): number | null =>
  typeof value === 'number' && value > 0 && value <= MOST_SCALE ? Math.round(value * 1000) / 1000 || null : null;

/// A typed scale as drafting views keep it; null for anything else.
export function parseScale(text: string): number | null {
  return cleanScale(readScale(text));
}

/// The wanted name, with a number when somebody has it already.
export function freeName(taken: Iterable<string>, wanted: string): string {
  const names = new Set([...taken].map((name) => name.toLowerCase()));
  for (let n = 1; ; n++) {
    const name = n === 1 ? wanted : `${wanted} ${n}`;
    if (!names.has(name.toLowerCase())) return name;
  }
}
