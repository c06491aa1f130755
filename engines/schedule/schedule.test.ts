/*
 * Checks the scheduling functions through the index, on plans small enough to work out by hand.
 * Two plans, `house` and `crew`, serve several tests, so a test that needs other values copies the
 * tasks before changing them. Many expectations use toMatchObject, which ignores fields left out
 * of an object but still compares the length of arrays: a list with one problem means exactly one
 * was reported.
 */
import { expect, test } from 'vitest';
import {
  cpm, crash, dateOf, earnedValue, elementStates, fitToShutdowns, level, maintenancePlan, overallocations, schedule, simulateRisk, topo, turnaround,
  usage, type LinkType, type Task,
} from './index';

/**
 * Keeps order and repeats, so a test can tell one report of a code from two.
 */
const codes = ({ problems }: { problems: { code: string }[] }) => problems.map(({ code }) => code);

// the worked example of many textbooks: A 3, B 4 after A, C 2 after A, D 5 after B, E 1 after C, F 2 after D and E
const house: Task[] = [
  { id: 'A', dur: 3 }, { id: 'B', dur: 4, deps: ['A'] }, { id: 'C', dur: 2, deps: ['A'] },
  { id: 'D', dur: 5, deps: ['B'] }, { id: 'E', dur: 1, deps: ['C'] }, { id: 'F', dur: 2, deps: ['D', 'E'] },
];

// A, B, D and F take 3 + 4 + 5 + 2 = 14 days. F starts on day 12, so E may start as late as 11 and
// C as late as 9. C has no free days because E starts right at its end, on day 5; E can use all 6
// before F is touched.
test('the critical path and what the other tasks can slip', () => {
  const { finish, tasks } = cpm(house);
  expect(finish).toBe(14);
  expect(Object.keys(tasks).filter((id) => tasks[id].critical)).toEqual(['A', 'B', 'D', 'F']);
  expect(tasks.C).toEqual({ ES: 3, EF: 5, LS: 9, LF: 11, float: 6, free: 0, critical: false });
  expect(tasks.E).toMatchObject({ LS: 11, float: 6, free: 6 });
});

// With a on days 0 to 4 and b lasting 2 days, FF with lag 1 puts b's finish at 5 + 1 = 6 and its
// start at 4. SF with lag 4 puts b's finish at 0 + 4, so it starts on day 2.
test.each<[LinkType, number, number, number]>([
  ['FS', 1, 6, 8],
  ['SS', 2, 2, 5], // the first task finishes last
  ['FF', 1, 4, 6],
  ['SF', 4, 2, 5],
  ['FS', -2, 3, 5],
])('a link %s with a lag of %i starts the second task on day %i', (type, lag, start, finish) => {
  const path = cpm([{ id: 'a', dur: 5 }, { id: 'b', dur: 2, deps: [{ id: 'a', type, lag }] }]);
  expect([path.tasks.b.ES, path.finish]).toEqual([start, finish]);
});

// The input goes through normalise in both cpm and crash, so malformed tasks must come back as a
// problem from either, without an exception.
test.each<[string, unknown, string]>([
  ['no list', null, 'tasks'],
  ['a circle', [{ id: 'a', dur: 1, deps: ['b'] }, { id: 'b', dur: 1, deps: ['a'] }], 'cycle'],
  ['half a day', [{ id: 'a', dur: 0.5 }], 'duration'],
  ['a missing predecessor', [{ id: 'a', dur: 1, deps: ['x'] }], 'predecessor'],
  ['no predecessor at all', [{ id: 'a', dur: 1, deps: [null] }], 'predecessor'],
  ['resources that are none', [{ id: 'a', dur: 1, res: null }], 'resources'],
])('%s is refused with its reason', (_, tasks, code) => {
  expect(cpm(tasks as Task[])).toMatchObject({ ok: false, problems: [{ code, severity: 'error' }] });
  expect(crash(tasks as Task[], 1).ok).toBe(false);
});

// Null matters here because a default value replaces only undefined, so a null rate table reaches
// the check itself. Each code equals the name of the faulty field, which the expectation takes
// from the first key.
test.each([{ status: { day: 3 } }, { status: { day: 3, progress: { a: null } } }, { rates: null }, { limits: 5 }, { simulate: null }])('%j is told, not thrown', (typed) => {
  expect(schedule({ tasks: [{ id: 'a', dur: 1 }], ...typed } as never)).toMatchObject({ ok: false, problems: [{ code: Object.keys(typed)[0] }] });
});

// a and b each wait for the other, so neither count falls to 0. c has no links and is still
// ordered.
test('tasks in a circle are never put in order', () => {
  const rels = [{ from: 'a', to: 'b' }, { from: 'b', to: 'a' }];
  expect(topo(['a', 'b', 'c'], rels)).toEqual({ order: ['c'], cycle: ['a', 'b'] });
});

/**
 * m needs 9 crew but lasts no time, so it must neither add to the load nor break a limit.
 */
const crew: Task[] = [
  { id: 'a', dur: 4, res: { crew: 2 } }, { id: 'b', dur: 2, deps: ['a'], res: { crew: 2 } },
  { id: 'c', dur: 2, deps: ['a'], res: { crew: 1 } }, { id: 'm', dur: 0, deps: ['a'], res: { crew: 9 } },
];

// b and c overlap on days 4 and 5 for a load of 3; the horizon of 5 cuts off the second of these.
// Levelling moves c from day 4 to 6, which makes the finish 8. Under a limit of 1, a and b are
// each refused, while c fits and m is exempt. Eight days from day 20 end at 28, one past 27, hence
// the spare of -1.
test('too much at once is reported with its days, and levelling resolves it', () => {
  const { tasks } = cpm(crew);
  expect(usage(crew, tasks, 5)).toEqual({ crew: [2, 2, 2, 2, 3] });
  expect(overallocations(crew, tasks, { crew: 2 })).toMatchObject([
    { code: 'overallocated', text: 'crew is needed 3 at once from day 4 to day 6, the limit is 2.', found: 3, req: 2, from: 4, to: 6 },
  ]);
  const plan = level(crew, { crew: 2 });
  expect([plan.finish, plan.tasks.c.delay, overallocations(crew, plan.tasks, { crew: 2 })]).toEqual([8, 2, []]);
  expect(codes(level(crew, { crew: 1 }))).toEqual(['over-limit', 'over-limit']);
  expect(turnaround(crew, { start: 20, end: 27 }, { crew: 2 })).toMatchObject({ ok: false, spare: -1, tasks: { a: { ES: 20 } } });
});

// D is cheaper than B but can lose only one day, so the second day comes from B: 50 + 100 = 150. C
// costs least yet is not critical, so it stays as it is. At their minimums the path is 3 + 2 + 4 +
// 2 = 11, which makes a target of 10 unreachable. The last line holds crash to leaving the
// caller's tasks unchanged.
test('crashing buys the cheapest critical days', () => {
  const tasks = house.map((task) => ({ ...task }));
  Object.assign(tasks[1], { crash: { min: 2, perDay: 100 } });
  Object.assign(tasks[3], { crash: { min: 4, perDay: 50 } });
  Object.assign(tasks[2], { crash: { min: 1, perDay: 1 } });
  expect(crash(tasks, 12)).toMatchObject({ ok: true, finish: 12, extraCost: 150, steps: [{ task: 'D', dur: 4, cost: 50 }, { task: 'B', dur: 3, cost: 100 }] });
  expect(crash(tasks, 14)).toMatchObject({ ok: true, extraCost: 0, steps: [] });
  expect(crash(tasks, 10)).toMatchObject({ ok: false, finish: 11, problems: [{ code: 'crash-limit', found: 11, req: 10 }] });
  expect(tasks[1].dur).toBe(4);
});

// The budget is 200 + 10 × 80 = 1000. Six of ten days are planned, giving 600, and half is earned,
// giving 500. The cost index is 500 / 750, so the estimate is 1000 / (2/3) = 1500.
test('earned value: half done at two thirds of the cost, a quarter behind', () => {
  const tasks: Task[] = [{ id: 'a', dur: 10, cost: 200, res: { crew: 1 } }];
  const result = earnedValue(tasks, cpm(tasks).tasks, { crew: 80 }, { day: 6, progress: { a: { pct: 0.5, ac: 750 } } });
  expect(result).toMatchObject({ bac: 1000, pv: 600, ev: 500, ac: 750, sv: -100, cv: -250, eac: 1500 });
});

// The pump's days 10, 20 and 30 lie before day 35 and are moved there as overdue. Day 60 would be
// due as well but is not expected, so the end is exclusive.
test('maintenance falls due by its interval, and what is late stands on the first day', () => {
  const { occurrences, problems } = maintenancePlan([{ id: 'pump', every: 10, last: 0 }, { id: 'fan', every: 0.5 }], 35, 60);
  expect(occurrences.map(({ id, due, overdue }) => [id, due, overdue])).toEqual([
    ['pump#1', 35, true], ['pump#2', 35, true], ['pump#3', 35, true], ['pump#4', 40, false], ['pump#5', 50, false],
  ]);
  expect(problems[0].text).toBe('"fan" needs an interval of one working day or more.');
});

// With a grace of 3, work due on day 20 may wait until day 23. A window from day 24 is still used
// but reported as late, and one that ended before the due day gives no window.
test.each([
  [12, [10, 15], 0, 10, []],
  [20, [23, 25], 3, 23, []],
  [20, [24, 26], 3, 24, ['maintenance-late']],
  [20, [10, 15], 0, null, ['maintenance-nowindow']],
])('work due on day %i with the plant down from %o goes to its window', (due, [start, end], grace, window, expected) => {
  const occurrence = { id: 'pump#1', item: 'pump', due, dur: 2, overdue: false, needsShutdown: true };
  const result = fitToShutdowns([occurrence], [{ start, end }], grace);
  expect([result.plan[0].window, codes(result)]).toEqual([window, expected]);
});

// The mean of the triangle is (8 + 10 + 18) / 3 = 12, and the median comes from the falling side.
// b takes 3 days against at least 8 for a, so it is critical in no run. Repeating the seed must
// repeat the whole result.
test('the risk of a single task follows its triangle', () => {
  const tasks: Task[] = [{ id: 'a', dur: 10, range: { min: 8, max: 18 } }, { id: 'b', dur: 3 }];
  const risk = simulateRisk(tasks, { n: 20_000, seed: 3 });
  expect(risk.mean).toBeCloseTo(12, 1);
  expect(risk.p50).toBeCloseTo(18 - Math.sqrt(0.5 * 10 * 8), 1);
  expect(risk.critical).toEqual({ a: 1, b: 0 });
  expect(simulateRisk(tasks, { n: 20_000, seed: 3 })).toEqual(risk);
});

// Days 0 to 5 run from Thursday the 5th to Thursday the 12th, skipping one weekend, so b falls on
// Friday the 13th. The second date starts on a Saturday with the Monday off, which moves day 0 to
// Tuesday. The wall belongs to both tasks and stays active from day 0 until day 7.
test('a whole plan: dates without weekends, cost to the last day, what is being built', () => {
  const tasks: Task[] = [{ id: 'a', dur: 6, cost: 60, elements: ['wall'] }, { id: 'b', dur: 1, deps: ['a'], elements: ['wall', 'roof'] }];
  const plan = schedule({ start: '2026-03-05', tasks }); // a Thursday
  expect([plan.tasks.a.to, plan.tasks.b.from, plan.cost.at(-1)]).toEqual(['2026-03-12', '2026-03-13', 60]);
  expect(dateOf('2026-03-07', 0, ['2026-03-09'])).toBe('2026-03-10');
  expect(elementStates(tasks, plan.tasks, 6)).toEqual({ wall: 'active', roof: 'active' });
  expect(elementStates(tasks, plan.tasks, 3)).toEqual({ wall: 'active', roof: 'ahead' });
});
