/// What the whole building costs by its plan, for those who only need the sum.

import type { ModelEntry } from '../core/state';
import { writerOf } from '../core/writer-of';
import { readyIndex } from '../inspect/index/entry-index';
import { matchedTasks } from '../planning/session';
import { readElements } from '../quantities/measured/elements';
import { calcCost, type CostResult } from './calc';
import type { PriceRow } from './prices';
import { costPlan } from './settings';

/**
 * Reads the plan, the elements and the matched tasks of the entry anew at every call. The currency
 * is the one that the plan is shown in; no amount is converted here.
 */
export async function costOf(entry: ModelEntry): Promise<{ result: CostResult; rows: PriceRow[]; currency: string }> {
  // Has to finish before the plan and the elements are read below.
  await readyIndex(entry);
  const { api, mid } = entry.ifc;
  const { rows, profile, time, fixed, shownIn } = costPlan(writerOf(entry));
  return { result: calcCost(readElements({ api, mid, model: entry.model }), rows, matchedTasks(entry), { keyBase: entry.model.keyBase, profile, time, fixed }), rows, currency: shownIn };
}

/**
 * The sum is in cents. The number of unpriced entries goes with it, so that a caller can tell when
 * the sum leaves something out.
 */
export async function costTotal(entry: ModelEntry): Promise<{ cents: number; currency: string; unpriced: number }> {
  const { result: { grand, unpriced }, currency } = await costOf(entry);
  return { cents: grand, currency, unpriced: unpriced.length };
}
