/*
 * Runs small models through `simulate` and `replicate` and compares the node reports with results
 * worked out by hand or from queueing theory. Models with fixed times are checked to the exact
 * finishing time, as the order of events can be traced on paper. Random ones are checked against a
 * confidence interval or a tolerance. The seeds are fixed, so a test gives the same outcome on
 * each run until the order of random draws changes. Bad options and models must come back as a
 * problem code, and the collectors behind the reports are tested directly at the end.
 */
import { expect, test } from 'vitest';
import { replicate, simulate, tQuantile, Tally, TimeAvg, egress, type Model, type NodeSpec, type SinkReport, type SourceReport, type ServerReport, type BurstReport } from './index';

const exponential = (mean: number) => ({ dist: 'exponential' as const, mean });
/**
 * The assertion takes a successful run for granted: the null result of a refused one throws here
 * instead of failing an expectation.
 */
const sinkOf = (result: { nodes: Record<string, unknown> } | null, name = 'out') => result!.nodes[name] as SinkReport;

/**
 * Both arguments are mean times, not rates: queue(2, 1) has λ = 0.5 arrivals and μ = 1 services
 * per unit of time.
 */
const queue = (arrival: number, service: number): Model => ({
  nodes: [
    { name: 'in', type: 'source', arrival: exponential(arrival), to: 'line' },
    { name: 'line', type: 'queue', to: 'desk' },
    { name: 'desk', type: 'server', service: exponential(service), to: 'out' },
    { name: 'out', type: 'sink' },
  ],
});

// With λ = 0.5 and μ = 1 the time in system is 1 / (1 − 0.5) = 2 and the utilisation 0.5.
test('one server with a queue keeps to the textbook: time in system 1 / (μ − λ), utilisation λ / μ', () => {
  const measures = {
    time: (result: { nodes: Record<string, unknown> }) => sinkOf(result).cycle.mean,
    busy: (result: { nodes: Record<string, unknown> }) => (result.nodes.desk as ServerReport).utilisation,
  };
  const options = { until: 20_000, warmup: 1000, runs: 8 };
  const { metrics, results } = replicate(queue(2, 1), options, measures);
  expect(Math.abs(metrics.time.mean - 2)).toBeLessThan(metrics.time.half);
  expect(Math.abs(metrics.busy.mean - 0.5)).toBeLessThan(metrics.busy.half);
  // Without this bound a very wide interval would let the two checks above pass whatever the mean.
  expect(metrics.time.half).toBeLessThan(0.1);
  // Seeds count up from 1, so the third run of the batch has seed 3 and must equal a single run
  // with that seed in full.
  expect(simulate(queue(2, 1), { until: 20_000, warmup: 1000, seed: 3 }).result).toEqual(results[2]);
});

test('two servers behind one queue share its work', () => {
  const nodes: NodeSpec[] = [
    { name: 'in', type: 'source', arrival: exponential(1), to: 'line' },
    { name: 'line', type: 'queue', to: { least: [{ to: 'a' }, { to: 'b' }] } },
    { name: 'a', type: 'server', service: exponential(1.5), to: 'out' },
    { name: 'b', type: 'server', service: exponential(1.5), to: 'out' },
    { name: 'out', type: 'sink' },
  ];
  // Erlang's C formula for two servers: W = 1/μ · 1/(1 − ρ²) with ρ = 0.75
  const { metrics } = replicate({ nodes }, { until: 20_000, warmup: 1000, runs: 8 }, { time: (result) => sinkOf(result).cycle.mean });
  // Work of 1.5 arrives per unit of time for two servers, hence ρ = 0.75 and a time of 1.5 /
  // 0.4375 ≈ 3.43.
  expect(Math.abs(metrics.time.mean - 1.5 / (1 - 0.75 ** 2))).toBeLessThan(metrics.time.half);
});

// The last row sets the limit: a warm-up as long as the run is refused too, as no time would be
// left to measure.
test.each([
  [{}, 'until'],
  [{ until: -1 }, 'until'],
  [{ until: 5, warmup: 5 }, 'warmup'],
])('a run with %o is refused', (options, code) => {
  const { ok, result, problems } = simulate(queue(1, 1), options);
  expect([ok, result, problems[0].code]).toEqual([false, null, code]);
});

// Rows hold a title, the nodes and the code of the first problem. In the last one a single entity
// is enough: its delay of 0 puts each new event at the same instant, so the clock stays where it
// is.
test.each<[string, unknown, string]>([
  ['nothing', null, 'nodes'],
  ['an unknown target', [{ name: 'in', type: 'source', arrival: 1, to: 'gone' }], 'field'],
  ['arrivals without time between them', [{ name: 'in', type: 'source', arrival: 0, to: 'out' }, { name: 'out', type: 'sink' }], 'endless'],
  ['junctions in a circle', [{ name: 'a', type: 'junction', to: 'b' }, { name: 'b', type: 'junction', to: 'a' }], 'circle'],
  ['two nodes of one name', [{ name: 'a', type: 'sink' }, { name: 'a', type: 'sink' }], 'duplicate'],
  ['a queue that leads to itself', [{ name: 'in', type: 'source', arrival: 1, max: 1, to: 'd' }, { name: 'd', type: 'delay', time: 0, to: 'd' }], 'standstill'],
])('%s is reported, not run for ever', (_, nodes, code) => {
  // The cast lets malformed nodes, even null, past the type checker, so that they are met at run
  // time.
  const { ok, problems } = simulate({ nodes } as Model, { until: 10 });
  expect([ok, problems[0].code]).toEqual([false, code]);
});

// The desk has one unit and no line, so it takes the next entity only once the present one has
// left.
test('a source that blocks waits for room, and its entity counts from there', () => {
  const nodes = (source: object): NodeSpec[] => [
    { name: 'in', type: 'source', arrival: 1, onFull: 'block', to: 'desk', ...source },
    { name: 'desk', type: 'server', service: 10, to: 'out' },
    { name: 'out', type: 'sink' },
  ];
  // in at 1; the next is held from 2 to 11 and done at 21, the third held from 12 to 21
  const { result } = simulate({ nodes: nodes({}) }, { until: 30 });
  // The fourth was made at 22 and is still held at 30, so it counts both as made and as blocked.
  expect(result!.nodes.in).toEqual({ type: 'source', made: 4, lost: 0, blocked: 1 });
  // A mean of 10 is service alone: the second entity, held from 2 to 11, would show 19 if its wait
  // at the source counted.
  expect(sinkOf(result)).toMatchObject({ count: 2, first: 11, last: 21, cycle: { mean: 10 } });
  // The batch comes at 1: one entity takes the desk, the second is held, and the third is not made
  // while that one waits.
  const batch = simulate({ nodes: nodes({ batch: 3 }) }, { until: 5 }).result!;
  expect((batch.nodes.in as SourceReport).made).toBe(2);
  // Five arrive from 1 to 5 and the first keeps the desk until 11, so the other four are lost.
  // Ending at 5.5 keeps the last arrival clear of the end.
  const lossy = simulate({ nodes: nodes({ onFull: 'lose' }) }, { until: 5.5 }).result!;
  expect(lossy.nodes.in).toEqual({ type: 'source', made: 5, lost: 4, blocked: 0 });
});

test('a source stops after its last time and its count, warm-up or not', () => {
  const made = (source: object, warmup = 0) => {
    const nodes: NodeSpec[] = [{ name: 'in', type: 'source', arrival: 1, to: 'out', ...source }, { name: 'out', type: 'sink' }];
    return sinkOf(simulate({ nodes }, { until: 20, warmup }).result).count;
  };
  // An arrival at the stop time itself still counts, hence 5. With a warm-up of 4.5 the sink sees
  // only those at 5, 6 and 7: the source's limit of 7 goes on counting across the reset.
  expect([made({ stop: 5 }), made({ max: 7 }), made({ max: 7 }, 4.5)]).toEqual([5, 7, 3]);
});

test('whoever waits for one door does not slip through another', () => {
  const nodes: NodeSpec[] = [
    { name: 'all', type: 'burst', count: 40, at: 0, to: [{ to: 'a', p: 1 }, { to: 'b', p: 1 }] },
    { name: 'a', type: 'server', service: 1, to: 'outA' },
    { name: 'b', type: 'server', service: 10, to: 'outB' },
    { name: 'outA', type: 'sink' },
    { name: 'outB', type: 'sink' },
  ];
  // Even if all 40 chose the slow door they would be through at 400, well before the end.
  const { result } = simulate({ nodes }, { until: 1000 });
  // each door has served its own share when it is done: that share, one after the other
  for (const [sink, service] of [['outA', 1], ['outB', 10]] as const) {
    const { count, last } = sinkOf(result, sink);
    // Guards against a lopsided draw, with which the next check would say little about one of the
    // doors.
    expect(count).toBeGreaterThan(10);
    // Holds only if the server never stood idle and nobody changed doors: 20 people at the slow
    // one would end at 200.
    expect(last).toBe(count * service);
  }
  expect((result!.nodes.all as BurstReport).waiting).toBe(0);
});

// Server `a` is busy about three quarters of the time, so the first in line often has to wait for
// it. Choosing a new route at each retry would move its share to `b` and `c`.
test('weights decide the share of each route, also where a target makes others wait', () => {
  const nodes: NodeSpec[] = [
    { name: 'in', type: 'source', arrival: 1, to: 'line' },
    { name: 'line', type: 'queue', to: [{ to: 'a', p: 1 }, { to: 'b', p: 1 }, { to: 'c', p: 2 }] },
    { name: 'a', type: 'server', service: 3, to: 'outA' },
    { name: 'b', type: 'delay', time: 1, to: 'outB' },
    { name: 'c', type: 'junction', to: 'outC' },
    ...['outA', 'outB', 'outC'].map((name): NodeSpec => ({ name, type: 'sink' })),
  ];
  const { result } = simulate({ nodes }, { until: 20_000 });
  // One arrival per unit of time makes about 20,000 in all, so count / 20,000 is the share of a
  // route.
  const shares = ['outA', 'outB', 'outC'].map((name) => sinkOf(result, name).count / 20_000);
  // By chance a share strays by about 0.0035, so 0.012 leaves more than three standard deviations.
  for (const [i, share] of [0.25, 0.25, 0.5].entries()) expect(Math.abs(shares[i] - share)).toBeLessThan(0.012);
});

test('shifts, breakdowns and shared crews hold work up', () => {
  // Gives the time at which the last of four jobs of length 2 is done, with `server` laid over the
  // plain desk.
  const run = (server: object, extra: NodeSpec[] = []) => {
    const nodes: NodeSpec[] = [
      { name: 'in', type: 'burst', count: 4, at: 0, to: 'line' },
      { name: 'line', type: 'queue', to: 'desk' },
      { name: 'desk', type: 'server', service: 2, to: 'out', ...server },
      { name: 'out', type: 'sink' },
      ...extra,
    ];
    return sinkOf(simulate({ nodes }, { until: 100 }).result).last;
  };
  expect(run({})).toBe(8);
  // work from 0 to 3 and from 10 to 13 begins at 0, 2, 10 and 12
  expect(run({ shifts: { period: 10, on: [[0, 3]] } })).toBe(14);
  // down from 3 to 8: one job is half done then
  expect(run({ breakdowns: { every: { dist: 'values', values: [3] }, repair: 5 } })).toBe(8 + 5 * 2);
  // Four units are free but the crew has two, so the jobs run in pairs: 0 to 2 and 2 to 4.
  expect(run({ units: 4, needs: { crew: 1 } }, [{ name: 'crew', type: 'resource', units: 2 }])).toBe(4);
  // work that goes on into the next shift is done once
  const twoShifts = { shifts: { period: 6, on: [[0, 3], [3, 6]] }, breakdowns: { every: 1000, repair: 1 } };
  // The second job runs from 2 to 4, across the change of shift at 3. The breakdown at 1000 never
  // comes, but having one in the spec makes the server keep its running jobs in a set, where a
  // shift's start could wrongly schedule their end again.
  const nodes: NodeSpec[] = [{ name: 'in', type: 'burst', count: 4, at: 0, to: 'line' }, { name: 'line', type: 'queue', to: 'desk' }, { name: 'desk', type: 'server', service: 2, to: 'out', ...twoShifts } as NodeSpec, { name: 'out', type: 'sink' }];
  expect(sinkOf(simulate({ nodes }, { until: 100 }).result)).toMatchObject({ count: 4, last: 8 });
});

test('a conveyor lets entities in one spacing apart and closes up behind a stop', () => {
  const nodes: NodeSpec[] = [
    { name: 'in', type: 'burst', count: 5, at: 0, to: 'belt' },
    { name: 'belt', type: 'conveyor', length: 10, speed: 1, spacing: 2, to: 'out' },
    { name: 'out', type: 'sink' },
  ];
  // Entities enter at 0, 2, 4, 6 and 8 and travel for 10 each.
  expect(sinkOf(simulate({ nodes }, { until: 100 }).result)).toMatchObject({ first: 10, last: 18, count: 5 });
  nodes.push({ name: 'desk', type: 'server', service: 5, to: 'out' });
  nodes[1] = { ...nodes[1], to: 'desk' } as NodeSpec;
  // The desk gets its first entity at 10 and is then never short of work: 15, 20, 25, 30, 35.
  expect(sinkOf(simulate({ nodes }, { until: 100 }).result)).toMatchObject({ first: 15, last: 35, count: 5 });
  // while nothing stops it, it moves speed / spacing, however short it is
  for (const length of [1, 3, 10]) {
    // Arrivals far outrun the belt, so its own limit shows: 1 / 2 = 0.5. At length 3 two places
    // fit, each taken for 3 of travel and 1 until room is back, which gives 2 / 4.
    const flowing: NodeSpec[] = [
      { name: 'in', type: 'source', arrival: 0.1, onFull: 'block', to: 'belt' },
      { name: 'belt', type: 'conveyor', length, speed: 1, spacing: 2, to: 'out' },
      { name: 'out', type: 'sink' },
    ];
    expect(sinkOf(simulate({ nodes: flowing }, { until: 1000, warmup: 100 }).result).throughput).toBeCloseTo(0.5, 1);
  }
});

test('a vehicle drives to the call, to the target, and back for the next', () => {
  const nodes: NodeSpec[] = [
    { name: 'in', type: 'burst', count: 2, at: 0, to: 'dock' },
    { name: 'dock', type: 'transport', fleet: 'agvs', to: 'out' },
    { name: 'out', type: 'sink' },
    {
      name: 'agvs', type: 'fleet', vehicles: 1, speed: 2, start: 'base', handling: 1,
      track: [{ from: 'base', to: 'bend', length: 10 }, { from: 'bend', to: 'dock', length: 10 }, { from: 'dock', to: 'out', length: 20 }],
    },
  ];
  // 10 there, 1 to load, 10 over, 1 to unload; then 10 back and the same again
  expect(sinkOf(simulate({ nodes }, { until: 100 }).result)).toMatchObject({ first: 22, last: 44 });
  // The vehicle could still deliver, but not come back from `out` for the next call.
  (nodes[3] as { track: object[] }).track[2] = { from: 'dock', to: 'out', length: 20, oneWay: true };
  expect(simulate({ nodes }, { until: 100 }).problems[0].text).toContain('no way between "dock" and "out"');
});

test('people leave by the door that is quickest, and their time counts from the alarm', () => {
  const rooms = [{ id: 'hall', people: 60 }, { id: 'cellar', people: 1 }, { id: 'street', exit: true }];
  const links = [
    { id: 'front', from: 'hall', to: 'street', rate: 1, length: 10, v: 1 },
    { id: 'back', from: 'street', to: 'hall', rate: 1, length: 20, v: 1 },
  ];
  // `back` is drawn from the street to the hall, yet people leave through it: links serve both
  // directions. The cellar has no link at all, which is reported without keeping the model from
  // running.
  const { model, problems } = egress(rooms, links, { premovement: 30 });
  expect(problems.map(({ code, about }) => [code, about[0].id])).toEqual([['no-exit', 'cellar']]);
  const { result } = simulate(model, { until: 1000 });
  // 35 use the front (30 + 35 + 10) and 25 the back (30 + 25 + 20)
  expect(sinkOf(result, 'room:street')).toMatchObject({ count: 60, last: 75, cycle: { min: 41, max: 75 } });
  // At 30 one person steps into each door at once, so at most 58 are seen waiting inside.
  expect(result!.nodes['room:hall']).toMatchObject({ entered: 60, inside: { max: 58, now: 0 } });
});

// The level is 0 from 2 to 3 and 4 from 3 to 5: an area of 8 over a span of 3. At time 2 the span
// is 0, and the present value stands in for the average.
test('statistics', () => {
  const level = new TimeAvg(2);
  expect(level.avg(2)).toBe(0);
  level.set(4, 3);
  expect([level.avg(5), level.max]).toEqual([8 / 3, 4]);
  const tally = new Tally();
  tally.add(7);
  expect(tally.report()).toEqual({ n: 1, mean: 7, sd: 0, min: 7, max: 7, p50: 7, p95: 7 });
  for (let i = 1; i < 50_000; i++) tally.add(7);
  // This is value 50,001, one more than is kept for percentiles; it still counts in `n` and `max`.
  tally.add(1e9);
  expect(tally.report()).toMatchObject({ n: 50_001, p95: 7, max: 1e9 });
  // from printed tables of Student's t
  for (const [df, t] of [[1, 12.706], [2, 4.303], [4, 2.776], [9, 2.262], [30, 2.042]]) expect(tQuantile(df)).toBeCloseTo(t, 3);
});
