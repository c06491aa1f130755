/// Requirement models at the size they may have: what their checks cost as they grow.

import { coverage, cycles, Trace, veeCoverage } from '../engines/trace';
import { timed } from './tools/timed';

export default function measure(): Record<string, number> {
  const [small, large] = [12_500, 50_000].map(model);
  const checks = (trace: Trace) => () => {
    trace.change('R0', { title: 'Changed' }); // so that nothing is known from before
    return [coverage(trace), cycles(trace), veeCoverage(trace)];
  };
  return { 'checks of 50,000 items against 12,500 (4 is in step)': timed(checks(large), 5) / timed(checks(small), 5) };
}

/// Chains of ten requirements, every third item a test of some of them.
function model(size: number): Trace {
  const trace = new Trace();
  for (let i = 0; i < size; i++) {
    const test = i % 3 === 2;
    trace.add({ id: `R${i}`, kind: test ? 'test' : 'requirement', title: `Item ${i}`, parent: i % 10 ? `R${i - 1}` : null });
    if (test) for (let k = 0; k < 4; k++) trace.link(`R${i}`, `R${(i * 7 + k * 31) % size}`, 'verifies');
  }
  return trace;
}
