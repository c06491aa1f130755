/*
 * Exercises the problems list through its public calls: sources publish records or are asked for
 * them, and the tests compare what the store then lists. Each test starts with a new list, an
 * empty storage and fake timers, so debounce and rest pass when a test moves the time. Where the
 * order of answers matters, the test holds the resolve functions and decides itself when a run
 * ends.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createProblems, type GivenProblem, type Problems } from './problems';

let problems: Problems;
beforeEach(() => {
  vi.useFakeTimers();
  const kept = new Map<string, string>();
  vi.stubGlobal('localStorage', { getItem: (key: string) => kept.get(key) ?? null, setItem: (key: string, text: string) => kept.set(key, text) });
  // The list reads the storage once, when it is created, so the stub has to be in place before
  // this.
  problems = createProblems();
});
afterEach(() => vi.useRealTimers());

const wall = (id: string, more: Partial<GivenProblem> = {}): GivenProblem => ({
  code: 'wall.short',
  severity: 'warning',
  text: `Wall ${id} is short.`,
  about: [{ kind: 'element', id }],
  ...more,
});
const ids = (filter = {}) => problems.store.list(filter).map(({ id }) => id);

test('a source replaces its own records, each with an id of its own, and takes them along', () => {
  const walls = problems.source({ id: 'test.walls' });
  const rooms = problems.source({ id: 'test.rooms' });
  walls.set([wall('a'), wall('a'), wall('b', { id: 'test.walls:mine', severity: 'note' })]);
  rooms.set([wall('c', { id: 'room' })]);
  // The second record for "a" would get the same id and is counted on as #2. An id that already
  // begins with its source's is left alone, while "room" gets the prefix.
  expect(ids()).toEqual(['test.walls:wall.short:a', 'test.walls:wall.short:a#2', 'test.walls:mine', 'test.rooms:room']);
  expect(ids({ source: 'test.rooms' })).toEqual(['test.rooms:room']);
  expect(ids({ severity: 'info' })).toEqual(['test.walls:mine']);

  walls.set([wall('b')]);
  rooms.dispose();
  expect(ids()).toEqual(['test.walls:wall.short:b']);
  rooms.set([wall('c')]);
  expect(ids()).toHaveLength(1);
  expect(() => problems.source({ id: 'test.walls' })).toThrow('test.walls');
});

test('a source runs once after a burst, and nothing keeps the last list', async () => {
  const answers = [[wall('a')], null, undefined, []];
  const run = vi.fn(() => answers.shift());
  const source = problems.source({ id: 'test', debounceMs: 100, run });
  const settle = async () => {
    // In the first round this restarts the wait begun 60 ms earlier, so the two calls make one run
    // and the total stays at four.
    source.invalidate();
    await vi.advanceTimersByTimeAsync(100);
    return ids().length;
  };
  source.invalidate();
  await vi.advanceTimersByTimeAsync(60);
  expect(run).not.toHaveBeenCalled();
  // Null and undefined leave the list as it was; the empty array is an answer and clears it.
  expect([await settle(), await settle(), await settle(), await settle()]).toEqual([1, 1, 1, 0]);
  expect(run).toHaveBeenCalledTimes(4);
});

test('a late answer does not overwrite a newer list', async () => {
  let answer: (list: GivenProblem[]) => void = () => {};
  const source = problems.source({ id: 'test', run: () => new Promise<GivenProblem[]>((resolve) => (answer = resolve)) });
  const checked = source.recheck();
  // Setting a list makes the run under way stale, so its answer is dropped although it arrives
  // last.
  source.set([wall('new')]);
  answer([wall('old')]);
  await checked;
  expect(ids()).toEqual(['test:wall.short:new']);
});

test('a check asked for while one is under way runs after it', async () => {
  const answers: ((list: GivenProblem[]) => void)[] = [];
  const source = problems.source({ id: 'test', run: () => new Promise<GivenProblem[]>((resolve) => answers.push(resolve)) });
  // The first call starts a run; the second and the third share the one that follows, hence two
  // answers for three checks.
  const checks = [source.recheck(), source.recheck(), source.recheck()];
  answers[0]([wall('a')]);
  await checks[0];
  expect(ids()).toEqual(['test:wall.short:a']);
  // Moving the time by 0 lets the waiting promises go on, so that the second run has started and
  // answers[1] exists.
  await vi.advanceTimersByTimeAsync(0);
  answers[1]([]);
  await Promise.all(checks);
  expect([answers.length, ids().length]).toEqual([2, 0]);
});

test('a run that fails leaves the list as it was', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  // `pop` takes from the end: the first check throws at once, the second gets a promise that
  // rejects.
  const faults = [() => Promise.reject(new Error('late')), () => { throw new Error('at once'); }];
  const source = problems.source({ id: 'test', run: () => faults.pop()?.() });
  source.set([wall('a')]);
  await source.recheck();
  await source.recheck();
  expect(ids()).toHaveLength(1);
  expect(logged).toHaveBeenCalledTimes(2);
  logged.mockRestore();
});

test('a run over its budget is followed by a rest', async () => {
  const run = vi.fn(() => void vi.advanceTimersByTime(80));
  const source = problems.source({ id: 'test', debounceMs: 10, budgetMs: 50, run });
  // The run takes 80 ms against a budget of 50, so 80 * 10 = 800 ms of rest follow and outweigh
  // the debounce of 10. After 700 ms there is still one run, after 900 there are two.
  await source.recheck();
  source.invalidate();
  await vi.advanceTimersByTimeAsync(700);
  expect(run).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(200);
  expect(run).toHaveBeenCalledTimes(2);
});

test('what was accepted stays out of view for its document', () => {
  const source = problems.source({ id: 'test' });
  problems.store.open('house.ifc');
  source.set([wall('a'), wall('b')]);
  problems.store.accept(['test:wall.short:a']);
  expect(ids({ accepted: 'show' })).toEqual(['test:wall.short:b']);
  expect(ids()).toHaveLength(2);

  problems.store.open('barn.ifc');
  expect(ids({ accepted: 'show' })).toHaveLength(2);

  // A new list over the same storage stands for a page loaded again.
  problems = createProblems();
  problems.source({ id: 'test' }).set([wall('a'), wall('b')]);
  problems.store.open('house.ifc');
  expect(ids({ accepted: 'show' })).toEqual(['test:wall.short:b']);
  problems.store.accept(['test:wall.short:a'], false);
  expect(ids({ accepted: 'show' })).toHaveLength(2);
});

test('a fix is carried out by the source that offered it', async () => {
  const fix = vi.fn();
  problems.source({ id: 'test', fix }).set([wall('a', { fixes: [{ id: 'join', action: 'run', text: 'Join' }] })]);
  const [problem] = problems.store.list();
  await problems.store.fix(problem, 'join');
  expect(fix).toHaveBeenCalledExactlyOnceWith(problem, 'join');
});
