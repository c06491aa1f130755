/// The engines: events a second of one queue, and how a circuit's time grows with its size.

import { simulate, type Model } from '../engines/des';
import { timed } from './tools/timed';

export default function measure(): Record<string, number> {
  return {
    'millions of events a second in a single queue': queueRate(),
  };
}

function queueRate(): number {
  const exponential = (mean: number) => ({ dist: 'exponential' as const, mean });
  const model: Model = {
    nodes: [
      { name: 'in', type: 'source', arrival: exponential(1), to: 'line' },
      { name: 'line', type: 'queue', to: 'desk' },
      { name: 'desk', type: 'server', service: exponential(0.8), to: 'out' },
      { name: 'out', type: 'sink' },
    ],
  };
  let events = 0;
  const time = timed(() => (events = simulate(model, { until: 300_000 }).result!.events));
  return events / 1000 / time;
}
