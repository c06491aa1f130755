/// A column for each classification system in every schedule, when the project asks for them.

import type { Schedules } from '../../plan/schedules/schedules';
import type { ModelWriter } from '../../write/writer';
import { systemById } from './classify';
import { effectiveCodes, readProjectClassification } from './classify-model';

/// `varies` stands where the elements of a row have different codes.
export function scheduleColumns(all: Schedules, w: ModelWriter, varies: string): void {
  const { schedules, systems } = readProjectClassification(w);
  if (!schedules) return;
  for (const id of systems) {
    const codeOf = effectiveCodes(w, id);
    for (const [key, schedule] of Object.entries(all)) {
      const { head, rows, ids, total } = schedule;
      const cells = ids.map((elements) => {
        const codes = new Set(elements.map(codeOf));
        return codes.size > 1 ? varies : ([...codes][0] ?? '');
      });
      // a new one: whoever made the schedule may keep it
      all[key] = { ...schedule, head: [...head, systemById(id)!.name], rows: rows.map((row, at) => [...row, cells[at] ?? '']), ...(total && total.length === head.length ? { total: [...total, ''] } : {}) };
    }
  }
}
