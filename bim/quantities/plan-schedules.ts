/// Schedules that a feature has ready beside those of the plan's tools. The plan editor gathers them all, and comes only
/// with the first model.

import type { Dispose } from '../../base/dispose';
import type { HalvynContext, ModelEntry } from '../core/state';
import type { Schedules } from '../plan/schedules/schedules';

export function offerSchedules(app: HalvynContext, of: (entry: ModelEntry) => Schedules): Dispose {
  let joined = false;
  const join = () => {
    const { modelUi } = app.ST;
    if (joined || !modelUi) return;
    joined = true;
    modelUi.extend({
      tools: [],
      schedules() {
        const entry = app.cur();
        return entry ? of(entry) : {};
      },
    });
  };
  join();
  return app.on('active', join);
}
