/// What is wrong in the model, as the person's list of problems has it.

import { type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import type { HalvynContext } from '../../core/state';
import { planSettled } from '../../plan/draw/settled';
import { input } from './tool-parts';

const MOST = 100;
const ABOUT = 20; // elements of one problem
const QUIET = 600; // ms without news after which the checks count as done
const PATIENCE = 8000; // ms

/// The checks run soon after a change, one after the other.
async function checked({ problems: { store } }: HalvynContext): Promise<boolean> {
  const until = performance.now() + PATIENCE;
  // Starting from now means that even a silent store is watched for the full QUIET span before the
  // checks count as done.
  let last = performance.now();
  const stop = store.onChange(() => (last = performance.now()));
  // Polls every 50 ms until QUIET has passed since the last news or PATIENCE runs out. With the
  // last news 500 ms in, the wait ends about 1100 ms in; with news every 300 ms it goes on to 8000
  // ms.
  while (performance.now() - last < QUIET && performance.now() < until) await new Promise((done) => setTimeout(done, 50));
  stop();
  // False means that PATIENCE ran out, and the answer then carries a note to ask again.
  return performance.now() < until;
}

export function problemTools(core: () => { app: HalvynContext } | null): ToolDefinition[] {
  return [
    {
      name: 'problems_list',
      title: 'List problems',
      description: `What the checks find wrong or worth a look, the worst first, with the elements that it is about. Look here after you built something. Up to ${MOST} at once.`,
      group: 'read',
      kind: 'check',
      untrusted: true,
      inputSchema: input({ severity: { type: 'string', enum: ['error', 'warning', 'info'], description: 'Only these; all without it' }, offset: { type: 'integer', minimum: 0, description: 'Problems to pass over, to go on where an answer ended' } }),
      async run({ severity, offset = 0 }) {
        const app = core()?.app;
        if (!app?.cur()) throw new ToolError('not_open', 'No IFC model is open in Halvyn.', { next: ['Open one with model_open, or ask the person to.'] });
        await planSettled(app);
        const done = await checked(app);
        const order = ['error', 'warning', 'info'];
        // Sorting goes by the place in order, so errors (0) come before warnings (1) and infos
        // (2); problems of equal severity keep the order that the store gave.
        const found = app.problems.store.list({ accepted: 'show', ...(severity ? { severity: severity as 'error' } : {}) }).sort((a, b) => order.indexOf(a.severity) - order.indexOf(b.severity));
        const from = offset as number;
        // With 230 found, offset 0 shows 100 and points on to offset 100, while offset 200 shows
        // the last 30 with no next. An offset past the end gives an empty list.
        const shown = found.slice(from, from + MOST);
        return {
          untrusted: true,
          total: found.length,
          problems: shown.map(({ severity: how, text, about = [] }) => ({ severity: how, text, elements: about.filter(({ kind }) => kind === 'element').slice(0, ABOUT).map(({ id, label }) => ({ guid: id, ...(label && { name: label }) })) })),
          ...(from + shown.length < found.length && { next: `offset: ${from + shown.length}` }),
          ...(!done && { note: 'Some checks are still running: ask again soon.' }),
        };
      },
    },
  ];
}
