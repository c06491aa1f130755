/// The panel of the scheduling engine.

import type { ScheduleInput } from '../schedule';
import type { EnginePanel } from './panel';

/**
 * The inputs are typed objects first and text second, so the type check tells when an example no
 * longer fits the engine.
 */
const example = (input: ScheduleInput): string => JSON.stringify(input, null, 1);

/// Two crews at once need four where two are there, so the example shows an over-allocation.
const crews: ScheduleInput = {
  start: '2026-03-02',
  tasks: [
    { id: 'dig', name: 'Excavation', dur: 5, res: { crew: 2 } },
    { id: 'walls', name: 'Basement walls', dur: 8, deps: ['dig'], res: { crew: 2 }, range: { min: 7, max: 12 } },
    { id: 'drains', name: 'Drains', dur: 6, deps: ['dig'], res: { crew: 2 }, range: { min: 5, max: 9 } },
    { id: 'slab', name: 'Ground slab', dur: 4, deps: ['drains', { id: 'walls', type: 'FS', lag: 1 }], res: { crew: 2 } },
  ],
  rates: { crew: 420 },
  limits: { crew: 2 },
  status: { day: 6, progress: { dig: { pct: 1, ac: 4400 }, walls: { pct: 0.2, ac: 900 } } },
  simulate: { n: 500, seed: 3 },
};

/**
 * Each task waits for the one before it, so the durations add up: 10 + 15 + 60 = 85, the finish
 * that the test expects.
 */
const chain: ScheduleInput = {
  start: '2026-03-02',
  tasks: [
    { id: 'design', name: 'Design', dur: 10 },
    { id: 'permit', name: 'Permit', dur: 15, deps: ['design'] },
    { id: 'build', name: 'Building works', dur: 60, deps: ['permit'] },
  ],
};

/**
 * `satisfies` checks the shape but keeps the inferred type, so callers see the real signature of
 * `cell` and the engine's own type from `load`.
 */
const panel = {
  inputLabel: 'Schedule (JSON: tasks with durations in working days, links, resources)',
  examples: [
    { id: 'chain', name: 'Three tasks in a row', text: example(chain) },
    { id: 'crews', name: 'Two crews at once, with costs, status and risk', text: example(crews) },
  ],
  // A dynamic import inside a function: the engine is fetched on the first call, not together with
  // the panel.
  load: () => import('../schedule'),
  /// A cell of a result table as text.
  cell: (value: unknown): string => (value === null || value === undefined ? '' : String(value)),
} satisfies EnginePanel & { cell: unknown };

export default panel;
