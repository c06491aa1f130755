/// What the whole building costs by its plan, for those who only need the sum.

import type { ModelEntry } from '../core/state';
import { writerOf } from '../core/writer-of';
import { readyIndex } from '../inspect/index/entry-index';
import { matchedTasks } from '../planning/session';
import { readElements } from '../quantities/measured/elements';
import { calcCost } from './calc';
import { costPlan } from './settings';

export async function costTotal(entry: ModelEntry): Promise<{ cents: number; currency: string; unpriced: number }> {
  await readyIndex(entry);
  const { api, mid } = entry.ifc;
  const { rows, profile, time, fixed, shownIn } = costPlan(writerOf(entry));
  const { grand, unpriced } = calcCost(readElements({ api, mid, model: entry.model }), rows, matchedTasks(entry), { keyBase: entry.model.keyBase, profile, time, fixed });
  return { cents: grand, currency: shownIn, unpriced: unpriced.length };
}
