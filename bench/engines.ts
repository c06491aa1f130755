/// The engines: events a second of one queue, and how a circuit's time grows with its size.

import { simulate, type Model } from '../engines/des';
import { Circuit } from '../engines/em';
import { timed } from './tools/timed';

export default function measure(): Record<string, number> {
  return {
    'millions of events a second in a single queue': queueRate(),
    'a ladder of 1,000 RC stages over 1,000 steps against one of 250 (4 is in step)': timed(ladder(1000), 3) / timed(ladder(250), 3),
  };
}

/**
 * Arrivals come every 1 on average and service takes 0.8, so the desk is busy about 80% of the
 * time and the line does not grow without end.
 */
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
  // With the time in milliseconds, 600,000 events in 200 ms give 3 million a second.
  return events / 1000 / time;
}

/**
 * The circuit is built once, outside the returned function, so only the transient run is timed:
 * 1e-3 in steps of 1e-6 makes the 1,000 steps.
 */
function ladder(stages: number): () => void {
  const circuit = new Circuit().V('V1', 'n0', '0', { pulse: { v1: 0, v2: 1, tr: 1e-6 } });
  for (let i = 1; i <= stages; i++) circuit.R(`R${i}`, `n${i - 1}`, `n${i}`, 1000).C(`C${i}`, `n${i}`, '0', 1e-9);
  return () => void circuit.tran({ tstop: 1e-3, tstep: 1e-6 });
}
