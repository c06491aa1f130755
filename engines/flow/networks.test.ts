import { describe, expect, test } from 'vitest';
import { capacity, checkDucts, checkPipes, cleanCurve, demandFor, drainSize, fittingLoss, hazenWilliams, parseCurveText, PIPE_K, reslope, type AirPiece, type DrainRun, type Point3, type WaterPiece } from '.';

const GPM = 3.785411784e-3 / 60;

describe('the flow that taps ask for', () => {
  test('follows its curve between the points, and goes on beyond them', () => {
    expect(demandFor(100).q / GPM).toBeCloseTo(43.5, 6);
    expect(demandFor(0.5).q / GPM).toBeCloseTo(1.5, 6); // half of the first point
    expect(demandFor(9000).beyond).toBe(true);
  });
  test.each([
    ['units,gpm\n1, 3\n10, 12', [[1, 3], [10, 12]]],
    ['2,5;24\n3;30', [[2.5, 24], [3, 30]]], // a comma beside a semicolon is a decimal one
    ['1,3\n1,000, 205', 'calc.curve.line'],
    ['1 3', 'calc.curve.few'],
    ['1 3\n2 2', 'calc.curve.order'],
  ])('is typed as %j', (text, expected) => {
    const found = parseCurveText(text);
    expect(found.error ?? found.curve.points).toEqual(expected);
  });
  test('needs a curve that rises', () => expect(cleanCurve({ key: '', label: '', unit: 'lps', points: [[1, 1], [1, 2]] })).toBeNull());
});

describe('water pipes', () => {
  test('lose what the formula says in its other units', () => {
    // 0.2083 (100/C)^1.852 q^1.852 / d^4.8655 feet a hundred feet: 15.85 gal/min in 1.181 in, C 140 → 8.3
    expect(hazenWilliams(1e-3, 0.03, 140) * 100).toBeCloseTo(8.25, 0);
  });
  test.each([[15, 0], [16, (0.9 * 16) / 90]])('a turn of %d° has a coefficient of %d', (bend, k) => expect(fittingLoss({ bends: [bend], valves: [] }, 1, 2, PIPE_K, null)).toBeCloseTo(k, 9));

  const pipe = (id: string, a: string, b: string, verts: Point3[], bends: number[] = []): WaterPiece => ({ id, a, b, verts, dz: verts[verts.length - 1][2] - verts[0][2], bends, bore: 0.02, C: 140, valves: [] });
  test('leave at each tap what the way there does not take', () => {
    const pieces = [
      pipe('main', 'street', 'tee', [[0, 0, 0], [10_000, 0, 0]]),
      pipe('up', 'tee', 'basin', [[10_000, 0, 0], [10_000, 0, 3000]]),
      pipe('on', 'tee', 'garden', [[10_000, 0, 0], [15_000, 0, 0]]),
    ];
    const loads = [{ key: 'b', label: 'Basin', node: 'basin', units: 0, flow: 1e-4 }, { key: 'g', label: 'Garden', node: 'garden', units: 0, flow: 2e-4 }];
    const { segs, loads: ends, worst } = checkPipes(pieces, { root: 'street', loads, availKpa: 300, minKpa: 100, vmax: 2.4 });
    expect(segs.map(({ flow }) => flow * 1e4)).toEqual([3, 1, 2].map((value) => expect.closeTo(value, 9) as number));
    // by hand: 0.3 L/s in 20 mm loses 10.67 · 0.0003^1.852 / (140^1.852 · 0.02^4.8704) = 0.0637 m/m, which is 6.23 kPa over
    // 10 m; 0.1 L/s loses 0.0083 m/m, 0.24 kPa over 3 m; 3 m up take 29.37 kPa, and a tee's branch 1.8 · ½ρv² = 0.09 kPa
    expect(ends[0].dpKpa).toBeCloseTo(6.23 + 0.24 + 29.37 + 0.09, 1);
    expect(ends[0].leftKpa).toBeCloseTo(300 - ends[0].dpKpa, 9);
    expect([worst?.label, ends[0].short]).toEqual(['Basin', false]);
  });
});

test('the dampers of near air terminals take what the farthest one loses more', () => {
  const duct = (id: string, a: string, b: string, from: number, to: number): AirPiece => ({ id, a, b, verts: [[from, 0, 0], [to, 0, 0]], dz: 0, bends: [], shape: 'round', w: 200, h: 200, flex: false, valves: [] });
  const { segs, terminals, fanPa } = checkDucts([duct('1', 'fan', 'mid', 0, 10_000), duct('2', 'mid', 'end', 10_000, 30_000)], {
    root: 'fan', rate: 0.8, vmax: 5, equipDp: 50,
    terminals: [{ key: 'a', label: 'a', node: 'mid', flow: 60 }, { key: 'b', label: 'b', node: 'end', flow: 60 }],
  });
  // by hand, 60 L/s in 200 mm: 1.91 m/s, Re 25300, f 0.0259 → 0.0259/0.2 · ½·1.2·1.91² = 0.283 Pa/m, 5.7 Pa over 20 m
  expect(terminals[0].damperPa).toBeCloseTo(5.7, 0);
  expect(fanPa).toBeCloseTo(terminals[1].dp + 50, 9);
  expect(segs[0].V).toBeCloseTo(3.82, 2);
  expect(segs.map(({ fast, tight }) => fast || tight)).toEqual([true, false]); // 0.98 Pa/m where both flow
});

describe('drains', () => {
  test.each([
    ['us', '3', 1 / 48, 'branch', 20],
    ['us', '3', 1 / 48, 'main', 42],
    ['us', '3', 0, 'main', 20], // flatter than every column
    ['us', '8', 1 / 192, 'main', 1400],
    ['fr', '3', 1, 'main', 0],
  ] as const)('by %s, %s" at %d carries as a %s %d units', (standard, size, slope, role, units) => expect(capacity(standard, size, slope, role)).toBe(units));

  test('grow with their load, and never shrink on the way', () => {
    const sizes = ['1-1/2', '2', '3', '4'].map((size) => ({ size, table: size }));
    // a toilet, a basin and a shower: 3 + 1 + 2 units, more than 2" takes beside a toilet's 3"
    expect(drainSize(sizes, { standard: 'us', units: 6, slope: 1 / 48, role: 'branch', least: 2 })).toBe('3');
    expect(drainSize(sizes, { standard: 'us', units: 7, slope: 1 / 48, role: 'branch', least: 0 })).toBe('3');
    expect(drainSize(sizes, { standard: 'us', units: 999, slope: 1 / 48, role: 'branch', least: 0 })).toBeNull();
  });

  const run = (guid: string, points: Point3[], more: Partial<DrainRun> = {}): DrainRun => ({ guid, od: 100, slope: 0, min: 0.01, points, ...more });
  const heights = (plan: ReturnType<typeof reslope>) => (plan.ask ? [] : plan.runs.map(({ slope, points }) => [Math.round(slope * 1e6) / 1e6, ...points.map(([, , z]) => Math.round(z * 10) / 10)]));

  test('rise from their outlet, and their risers take the rest', () => {
    // a flat main of 10 m that leads out at x = 0, and a branch that comes down from a toilet at its middle
    const main = run('main', [[10_000, 0, -300], [0, 0, -300]], { od: 110 });
    const branch = run('branch', [[5000, 3000, 100], [5000, 3000, -300], [5000, 0, -300]]);
    const plan = reslope({ runs: [main, branch], fixtures: [{ p: [5000, 3000, 100], size: 100 }, { p: [10_000, 0, -300], size: 50 }] });
    // the sink at the far end stands too low for its fall
    expect(plan).toMatchObject({ ok: false, problems: [{ guid: 'main', need: 100, have: 0 }] });
    // with a drop below the sink there is room: the main rises by 100 mm, and the branch from its middle on
    const dropped = run('main', [[10_000, 0, -180], [10_000, 0, -300], [0, 0, -300]], { od: 110 });
    const good = reslope({ runs: [dropped, branch], fixtures: [{ p: [5000, 3000, 100], size: 100 }, { p: [10_000, 0, -180], size: 50 }] });
    expect(good).toMatchObject({ ok: true, moved: 2 });
    expect(heights(good)).toEqual([[0.01, -180, -200, -200], [0.01, 100, -220, -220]]);
  });

  test('leave a pipe upright that drops onto them', () => {
    const branch = run('branch', [[5000, 3000, 180], [5000, 0, 180], [5000, 0, -300]]);
    const plan = reslope({ runs: [run('main', [[9000, 0, -300], [0, 0, -300]], { od: 110 }), branch], fixtures: [{ p: [5000, 3000, 180], size: 100 }] });
    expect(heights(plan)[1]).toEqual([0.01, 180, 180, -220]); // without its fall: 180, 150 and, 50 mm over the outlet, -250
  });

  test('ask for the outlet when it can be either end', () => {
    const flat = reslope({ runs: [run('a', [[0, 0, 0], [5000, 0, 0]]), run('b', [[2000, 0, 0], [2000, 3000, 0]])], fixtures: [] });
    expect(flat).toEqual({ ask: true, outlets: ['a', 'b'] });
  });

  test('keep the height of a connection, with the fall that leads to it', () => {
    const plan = reslope({ runs: [run('a', [[4000, 0, -100], [0, 0, -200]])], fixtures: [{ p: [4000, 0, -100], size: 50 }] });
    expect(heights(plan)).toEqual([[0.025, -100, -100]]); // 100 mm over 4 m, as the slope of the run
  });
});
