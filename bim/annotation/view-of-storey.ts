/// A copy on another storey belongs to the plan there, although it still names the plan that it was copied from.

import type { ModelWriter } from '../write/writer';

export function viewOnStorey(w: ModelWriter, view: string, storey: number | null): string {
  const found = /^(plan|rcp):(.+)$/.exec(view);
  const guid = found && storey !== null ? w.guidOf(storey) : null;
  return found && guid && guid !== found[2] ? `${found[1]}:${guid}` : view;
}
