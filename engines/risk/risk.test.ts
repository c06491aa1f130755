/*
 * Holds the engine's results against numbers reached by another route: short textbook formulas, a
 * sum over every combination of events, closed forms of integrals, and published examples.
 * Everything is reached through the index, so its exports are exercised too. The tests share just
 * a few constants and small builders and change none of them, so they can run in any order. Faulty
 * input is checked by the codes of the problems it yields, and partly by their order, not by their
 * wording.
 */
import { expect, test } from 'vitest';
import {
  check, faultTree, fitMRR, gamma, perHour, pfdAvg, pfh, piQ, rbd, rbdMttf, rollUpRates, solve, splitLine, starterScales,
  type Block, type Events, type SafetyFunction, type Tree,
} from './index';

const e = (event: string): Tree => ({ event });
const c = (component: string): Block => ({ component });

// the short forms of the textbooks, good for λT far below 1: λT/2, (λT)²/3, λT, (λT)²; per hour λ, λ²T, 2λ, 3λ²T
const [rate, year] = [1e-8, 8760];
/**
 * This is 8.76e-5 expected failures between two proof tests. The short forms are off by about that
 * share, far less than the 1e-3 allowed below.
 */
const wear = rate * year;
// Each row gives what differs from a single channel, then the expected `pfdAvg` and `pfh`. With
// `beta` 0.1, a channel fails alone at 0.9λ: on demand that is 6·(0.9λ)²·(T/2)·(T/3) = (0.9λT)²,
// plus 0.1λ·T/2 for the shared failures.
test.each<[Partial<SafetyFunction>, number, number]>([
  [{}, wear / 2, rate],
  [{ arch: '1oo2' }, wear ** 2 / 3, rate * wear],
  [{ arch: '2oo2' }, wear, 2 * rate],
  [{ arch: '2oo3' }, wear ** 2, 3 * rate * wear],
  [{ arch: '2oo3', beta: 0.1 }, (0.9 * wear) ** 2 + (0.1 * wear) / 2, 3 * 0.81 * rate * wear + 0.1 * rate],
  [{ mttr: 8 }, wear / 2 + 8 * rate, rate],
  [{ lambdaDU: 0, lambdaDD: rate, mttr: 8, mrt: 0 }, 8 * rate, 0],
  [{ lambdaDU: 0 }, 0, 0],
])('a safety function with %o', (given, onDemand, perHourOfUse) => {
  const whole = { lambdaDU: rate, T1: year, ...given };
  // The tolerance is relative because the values go down to about 1e-12, where a fixed number of
  // decimals would accept almost anything. An expected 0 has to be met exactly, and NaN fails.
  const near = (a: number, b: number) => expect(Math.abs(a - b)).toBeLessThanOrEqual(1e-3 * b);
  near(pfdAvg(whole), onDemand);
  near(pfh(whole), perHourOfUse);
});

// The cast lets an unknown architecture reach the `default` branch. A single channel with `T1` 0
// still has a frequency, its plain rate, while its probability on demand is NaN.
test('a safety function that the equations do not cover has no number', () => {
  expect([pfdAvg({ lambdaDU: 1e-6, T1: 0 }), pfh({ arch: '1oo3' as never, lambdaDU: 1e-6, T1: 1 }), pfh({ lambdaDU: 1e-6, T1: 0 })]).toEqual([NaN, NaN, 1e-6]);
});

/// The sum over all the ways in which events do or don't occur.
function byHand(tree: Tree, events: Events): number {
  // Bit i of `way` says whether the event `ids[i]` occurs, so five events make 32 ways. Shifts
  // count modulo 32, so this works for fewer than 33 events, and its time doubles with each one.
  const ids = Object.keys(events);
  let sum = 0;
  for (let way = 0; way < 2 ** ids.length; way++) {
    const occurs = (node: Tree): boolean => {
      if ('event' in node) return Boolean(way & (1 << ids.indexOf(node.event)));
      const inputs = ('and' in node ? node.and : 'or' in node ? node.or : node.koon).filter(occurs).length;
      return 'and' in node ? inputs === node.and.length : 'or' in node ? inputs > 0 : inputs >= node.k;
    };
    // The ways exclude each other, so their probabilities may be added. With just a and c of the
    // five events below occurring, the product is 0.1·0.8·0.3·0.6·0.75 = 0.0108. Events that the
    // tree doesn't name cancel out, as p and 1 − p add up to 1.
    if (occurs(tree)) sum += ids.reduce((p, id, i) => p * (way & (1 << i) ? events[id].p : 1 - events[id].p), 1);
  }
  return sum;
}

// The strings list the expected cut sets, one letter per event. The same event twice must give
// 0.1, not the 0.19 of two independent ones.
test.each<[string, Tree, string[]]>([
  ['one event twice', { or: [e('a'), e('a')] }, ['a']],
  ['a bridge', { or: [{ and: [e('a'), e('b')] }, { and: [e('c'), e('d')] }, { and: [e('a'), e('e'), e('d')] }, { and: [e('c'), e('e'), e('b')] }] }, ['cd', 'bc e', 'ad e', 'ab']],
  ['votes with a shared cause', { or: [{ koon: [e('b'), e('c'), { or: [e('d'), e('a')] }], k: 2 }, { and: [e('a'), e('e')] }] }, ['cd', 'bd', 'ae', 'ac', 'bc', 'ab']],
])('%s has its exact probability and smallest causes', (_, tree, sets) => {
  const events = { a: { p: 0.1 }, b: { p: 0.2 }, c: { p: 0.3 }, d: { p: 0.4 }, e: { p: 0.25 } };
  const result = faultTree(tree, events);
  if (!result.ok) throw new Error(result.problems[0].text);
  const top = byHand(tree, events);
  expect(result.top).toBeCloseTo(top, 14);
  expect(result.cutSets.map(({ events: set }) => set.toSorted().join('')).toSorted()).toEqual(sets.map((set) => set.replace(' ', '')).toSorted());
  expect(result.cutSets.map(({ p }) => p)).toEqual(result.cutSets.map(({ p }) => p).toSorted((x, y) => y - x));
  for (const { id, birnbaum, fussellVesely, raw, rrw } of result.importance) {
    // The top probability is linear in that of each single event, so forcing one to 0 and then to
    // 1 gives its slope as the difference. When the top event can't happen without it, `never` is
    // 0 and the last ratio has no finite value to compare.
    const [never, always] = [0, 1].map((p) => byHand(tree, { ...events, [id]: { p } }));
    [[birnbaum, always - never], [fussellVesely, (top - never) / top], [raw, always / top]].forEach(([a, b]) => expect(a).toBeCloseTo(b, 12));
    if (never) expect(rrw).toBeCloseTo(top / never, 10);
  }
});

test('a tree names every fault, in its order', () => {
  const tree = { or: [e('a'), {}, { and: [] }, { koon: [e('gone'), e('b')], k: 3 }] } as Tree;
  const problems = check(tree, { a: { p: 0.1 }, b: { p: NaN } });
  // Nodes come in reading order, a gate before its inputs, and the probabilities follow after the
  // whole tree. Hence "gone" is named after its gate, and b comes last.
  expect(problems.map(({ code, about }) => `${code} ${about[0].id}`)).toEqual(['node top/1', 'gate-empty top/2', 'koon top/3', 'event-missing gone', 'event-p b']);
  expect(faultTree(tree, {}).ok).toBe(false);
});

test('many shared events are no trouble; a tree beyond reach is refused', () => {
  const ring = Array.from({ length: 60 }, (_, i) => ({ and: [e(`e${i}`), e(`e${(i + 1) % 60}`)] }));
  const result = faultTree({ or: ring }, Object.fromEntries(ring.map((_, i) => [`e${i}`, { p: 0.01 }])));
  // Sixty pairs at 1e-4 each give at most 60e-4. Taking off the overlaps of two pairs, about
  // 0.8e-4 in all, still leaves more than 58e-4.
  expect(result.ok && [result.cutSets.length, result.top < 60e-4, result.top > 58e-4]).toEqual([60, true, true]);
  // each pair joins an event of the first half with one of the second: 2^25 different questions halfway
  const far = Array.from({ length: 25 }, (_, i) => ({ and: [e(`a${i}`), e(`b${i}`)] }));
  // The leading gate names all the a's first, so they get the numbers 0 to 24 and the b's 25 to
  // 49. With each pair named together the diagram would stay small.
  const order: Tree = { or: [{ and: far.map((_, i) => e(`a${i}`)) }, ...far] };
  const events = Object.fromEntries(far.flatMap((_, i) => [[`a${i}`, { p: 0.1 }], [`b${i}`, { p: 0.1 }]]));
  expect(faultTree(order, events).problems.map(({ code }) => code)).toEqual(['size']);
  // `check` keeps its own stack and gets through this depth, but `compile` calls itself for each
  // level. The resulting `RangeError` is turned into `TooLarge`, hence the same code.
  let deep = e('a0');
  for (let i = 0; i < 100_000; i++) deep = { and: [deep, e('a1')] };
  expect(faultTree(deep, events).problems.map(({ code }) => code)).toEqual(['size']);
});

test.each<[string, Block, number]>([
  ['side by side', { parallel: [c('x'), c('y')] }, 0.99],
  ['in a row', { series: [c('x'), c('y')] }, 0.81],
  ['two of three', { koon: [c('x'), c('y'), c('z')], k: 2 }, 0.972],
])('components %s', (_, diagram, reliability) => {
  const result = rbd(diagram, { x: { r: 0.9 }, y: { r: 0.9 }, z: { r: 0.9 } }, 10);
  expect(result.ok && result.reliability).toBeCloseTo(reliability, 14);
});

// Two of three last 1/(3λ) until the first failure and 1/(2λ) until the second, 333 + 500 = 833
// hours. For the Weibull life, 1000·Γ(1.5) is about 886.
test.each<[string, Block, number]>([
  ['one', c('x'), 1000],
  ['two side by side: 3 / 2λ', { parallel: [c('x'), c('y')] }, 1500],
  ['two of three: 5 / 6λ', { koon: [c('x'), c('y'), c('z')], k: 2 }, 1000 * (5 / 6)],
  ['a Weibull life: η Γ(1 + 1/β)', c('w'), 500 * Math.sqrt(Math.PI)],
])('the mean time to failure of %s', (_, diagram, hours) => {
  const one = { lambda: 1e-3 };
  const { ok, mttf, problems } = rbdMttf(diagram, { x: one, y: one, z: one, w: { beta: 2, eta: 1000 } });
  expect([ok, problems]).toEqual([true, []]);
  expect(mttf / hours).toBeCloseTo(1, 6);
});

test('diagrams report what they cannot use', () => {
  const broken = { series: [{ koon: [c('x')], k: 2 }, c('x')] };
  expect(rbd(broken, { x: { lambda: -1 } }, 5).problems.map(({ code }) => code)).toEqual(['rbd-r', 'rbd-koon']);
  expect(rbd(c('gone'), {}, 5).problems.map(({ code }) => code)).toEqual(['event-missing']);
  // A fixed reliability of 0.5 never falls, so its integral over time has no end.
  expect(rbdMttf(c('x'), { x: { r: 0.5 } }).problems.map(({ code }) => code)).toEqual(['rbd-horizon']);
});

test('a Weibull fit agrees with the textbook', () => {
  expect(gamma(5) / 24).toBeCloseTo(1, 13);
  expect(gamma(0.5)).toBeCloseTo(Math.sqrt(Math.PI), 13);
  // ReliaSoft's Life Data Analysis Reference: β 1.4301 and η 76.318 with exact median ranks
  const fit = fitMRR([16, 34, 53, 75, 93, 120]);
  // Half a percent is allowed because the fit uses Benard's approximation of the ranks.
  expect(fit.ok && [Math.abs(fit.beta / 1.4301 - 1) < 0.005, Math.abs(fit.eta / 76.318 - 1) < 0.005, fit.problems]).toEqual([true, true, []]);
  // the same book's example of rank adjustment: order numbers 1, 2.25 and 4.125
  const censored = fitMRR([5100, 9500, 15000, 22000, 40000], [false, true, false, true, false]);
  // Undoes Benard's F = (rank − 0.3) / (n + 0.4) with n = 5, as censored units count too.
  expect(censored.ok && censored.points.map(({ F }) => F * 5.4 + 0.3)).toEqual([1, 2.25, 4.125].map((rank) => expect.closeTo(rank, 12)));
});

// The last row shows that a poor fit still is a result: `ok` stays true beside the problem.
test.each<[number[], boolean[] | null, string, boolean]>([
  [[5, 5, 5], null, 'weibull-few', false],
  [[5, -1, NaN], null, 'weibull-time', false],
  [[5, 6], [true], 'weibull-censored', false],
  [[1, 1.01, 1.02, 1.03, 900], null, 'poor-fit', true],
])('times %o', (times, censored, code, ok) => {
  const fit = fitMRR(times, censored);
  expect([fit.ok, fit.problems[0].code]).toEqual([ok, code]);
});

test.each([
  ['1,5', 'per-1e6h', 1.5e-6],
  [20, 'fit', 2e-8],
  [0, 'mtbf-h', NaN],
  [-1, 'fit', NaN],
  ['', 'fit', NaN],
  [1, 'per-day', NaN],
] as const)('a rate of %j in %s', (rate, unit, result) => {
  expect(perHour(rate, unit as 'fit')).toEqual(Number.isNaN(result) ? NaN : expect.closeTo(result, 20));
});

test('a table of parts adds up', () => {
  // A quote opens a cell only as its very first character. The blank before "say" therefore makes
  // those quotes plain text, and the separator inside them divides.
  expect(splitLine('a; "say ""x;y""" ;5" pipe;"b;""c"', ';')).toEqual(['a', '"say ""x', 'y"""', '5" pipe', 'b;"c']);
  const table = 'Ref;Qty;Rate;Unit;Class;Quality\r\nR1;10;"1,5";fit;resistor;M\r\nU1;;100;fit;microcircuit; B-1 \r\nP1;2;1e5;mtbf-h;;\r\n';
  const { ok, rate, mtbf } = rollUpRates(table);
  expect(ok).toBe(true);
  expect(rate).toBeCloseTo(10 * 1.5e-9 + 2 * 100e-9 + 2e-5, 15);
  expect(mtbf * rate).toBeCloseTo(1);
  expect(rollUpRates(`${table}Q1;1;oops;fit;;\r\nQ2;1;5;fit;diode;gold`).problems.map(({ code, about }) => [code, about[0].id])).toEqual([['rates-rate', 5], ['rates-quality', 6]]);
  expect(rollUpRates('').problems[0].code).toBe('rates-empty');
  expect([piQ('fuse', ''), piQ('valve', 'B'), piQ('resistor', 'jan')]).toEqual([1, null, null]);
});

test('small things', () => {
  // The zero in the first corner means that the rows must be swapped before dividing.
  expect(solve([[0, 2], [1, 1]], [4, 3])).toEqual([1, 2]);
  expect(solve([[1, 2], [2, 4]], [1, 1])).toBeNull();
  expect(starterScales().matrix).toEqual([[1, 1, 1, 2], [1, 1, 2, 3], [1, 2, 3, 4], [2, 3, 4, 5]]);
});
