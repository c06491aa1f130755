/*
 * Checks the low-voltage calculation against figures worked out by hand, from a single circuit up
 * to boards in series, harmonics, cable routes, exchange with the model and the CSV report. Many
 * tests build a small project with installation(), change a few fields of its one circuit or its
 * source, run it through calculate and compare the resulting row. The others call a parser or a
 * formula directly. installation() makes a new project at each call, so a test may change its own
 * without touching the next.
 */
import { expect, test } from 'vitest';
import { clean } from '../../formats/elecx/elecx';
import { BIM_FIELDS } from '../../formats/elecx/elecx';
import { arcFlash } from './lib/arc-flash';
import { calculate } from './lib/calc';
import { parseCapacity, pickSize } from './lib/cable';
import { curves, parsePoints } from './lib/devices';
import { applyLive, toDocument } from './lib/exchange';
import { calculate as study, distortion, parseSpectrum } from './lib/harmonics';
import { cleanDevice, cleanProject } from './lib/model';
import { reportCsv } from './lib/report';
import { cleanRoutes, estimateOdMm, parseGroupTable } from './lib/trayfill';

/// 400 V with 10 kA and no reactance anywhere, so that every sum can be done by hand.
const installation = (change: object = {}, supply: object = {}) => ({
  source: { volts: 400, ikKA: 10, xr: 0, ...supply },
  boards: [{ id: 'db', tag: 'DB1' }],
  loads: [{ id: 'oven', watts: 2300 }],
  circuits: [{ id: 'c', board: 'db', number: '1', name: 'Oven', phase: 'A', device: { ratingA: 16 }, cable: { sizeMm2: 2.5, lengthM: 20, xMohmPerM: 0 }, loads: ['oven'], ...change }],
});

test('a circuit worked out by hand', () => {
  const { circuits: [row], boards: [board] } = calculate(installation());
  // source 1.1 · 400 / (√3 · 10 kA) = 25.40 mΩ; cable at 70 °C 0.017241 · 1.1965 / 2.5 · 20 = 165.03 mΩ, there and back
  expect(board.ikMax).toBeCloseTo(10_000, 6);
  // One pole sees 400 / √3 = 230.94 V, so 2300 W draw 9.96 A.
  expect(row.ib).toBeCloseTo(2300 / 230.94, 3);
  // The smallest fault takes 0.95 of the voltage and the cable twice: 219.4 V / 355.5 mΩ = 617 A.
  expect(row.ik1Min).toBeCloseTo((0.95 * 230.94) / (0.0254 + 2 * 0.16503), 0);
  // 9.96 A through 330 mΩ lose 3.29 V, which is 1.42 %.
  expect(row.dropPct).toBeCloseTo((100 * 2 * 9.9593 * 0.16503) / 230.94, 2);
  // 617 A is well above 5 · 16 = 80 A, so the breaker opens at once. The project brings no
  // capacity table, hence the null iz.
  expect(row).toMatchObject({ tTrip: 0.1, tLimit: 0.4, iz: null, status: 'open' });
});

test('a long cable leaves a fault too small to trip its breaker in time, unless a residual current device does', () => {
  // 150 m: 0.95 · 230.94 / (0.0254 + 2 · 1.2377) = 87.7 A, above 5 · 16; 200 m: 66 A, below
  const [near, far] = [150, 200].map((lengthM) => calculate(installation({ cable: { sizeMm2: 2.5, lengthM, xMohmPerM: 0 } })).circuits[0]);
  expect(near.tTrip).toBe(0.1);
  // in the heat's range: 60 s at 2.55 times the rating, falling with the square
  expect(far.tTrip).toBeCloseTo(60 * (2.55 / (far.ik1Min! / 16)) ** 2, 6);
  // 66 A is 4.12 times the rating, which makes about 23 s against a limit of 0.4 s.
  expect(far.issues.map(({ code }) => code)).toContain('trip');
  // The 66 A that are too few for the breaker are plenty for a 30 mA device. `byRcd` tells that
  // the time is that device's.
  expect(calculate(installation({ rcdMA: 30, cable: { sizeMm2: 2.5, lengthM: 200 } })).circuits[0]).toMatchObject({ byRcd: true, tTrip: 0.04 });
});

test('in a TT system the fault returns through both electrodes', () => {
  const [row] = calculate(installation({ rcdMA: 30 }, { earthing: 'TT', ra: 100, rb: 20 })).circuits;
  // The electrodes' 120 Ω outweigh the rest and leave 1.8 A, far too little for a 16 A breaker.
  // The cable counts once, as the way back is through the earth.
  expect(row.ik1Min).toBeCloseTo((0.95 * 230.94) / (120 + 0.0254 + 0.165), 3);
  expect(row).toMatchObject({ byRcd: true, tLimit: 0.2 });
  // 1000 mA through 100 Ω would leave 100 V standing, twice what `touchV` allows. Further issues
  // may be in the list.
  expect(calculate(installation({ rcdMA: 1000 }, { earthing: 'TT', ra: 100 })).circuits[0].issues.map(({ code }) => code)).toEqual(expect.arrayContaining(['touch', 'trip']));
});

test('a board behind a board: currents add up by phase, the drop goes on, the devices follow each other', () => {
  // The loads draw 10 A on phase A and 20 A on phase B, so a feeder that summed over phases would
  // wrongly show 30 A.
  const project = {
    source: { volts: 400, ikKA: 10, xr: 0 },
    boards: [{ id: 'main' }, { id: 'sub' }],
    loads: [{ id: 'a', watts: 2309.4 }, { id: 'b', watts: 4618.8 }],
    circuits: [
      { id: 'f', board: 'main', feeds: 'sub', poles: 3, device: { ratingA: 63, curve: 'C' }, cable: { sizeMm2: 16, lengthM: 30, xMohmPerM: 0 } },
      { id: 'a', board: 'sub', phase: 'A', device: { ratingA: 16 }, cable: { sizeMm2: 2.5, lengthM: 10, xMohmPerM: 0 }, loads: ['a'] },
      { id: 'b', board: 'sub', phase: 'B', device: { ratingA: 25 }, cable: { sizeMm2: 4, lengthM: 10, xMohmPerM: 0 }, loads: ['b'] },
    ],
  };
  const { circuits: [f, a], boards: [, sub], pairs } = calculate(project);
  expect(f.ib).toBeCloseTo(20, 3); // the fuller phase
  expect(a.dropTotalPct).toBeCloseTo(f.dropPct + a.dropPct, 9);
  // 25.40 mΩ and 30 m of 16 mm² at 20 °C, 32.33 mΩ
  expect(sub.ikMax).toBeCloseTo((1.1 * 400) / (Math.sqrt(3) * (0.025403 + 0.032327)), -1);
  // a C63 may open at once from five times its rating on
  expect(a.selectivity).toEqual({ verdict: 'partial', limitA: expect.closeTo(315, -0.5) });
  // The source has no device here, so the feeder has nothing above it to be compared with and
  // forms no pair.
  expect(pairs.map(({ down }) => down)).toEqual(['a', 'b']);
  // Circuit g feeds the main board from the sub-board and closes a ring with f. The calculation
  // has to come to an end all the same and report each circuit as unfed.
  const circle = calculate({ ...project, circuits: [...project.circuits, { id: 'g', board: 'sub', feeds: 'main', device: { ratingA: 16 }, cable: {} }] });
  expect(circle.circuits.every(({ issues }) => issues.some(({ code }) => code === 'unfed'))).toBe(true);
});

test('a thin cable behind a slow device burns', () => {
  // 0.5 s at 1000 A against (115 · 2.5)² / 1000² = 0.083 s
  const device = { kind: 'table', ratingA: 16, points: '20; 100\n100; 0.5\n20000; 0.5' };
  // The points hold 0.5 s from 100 A to 20 000 A, so that is the time reported.
  expect(calculate(installation({ device })).circuits[0].issues.find(({ code }) => code === 'withstand')?.values.t).toBeCloseTo(0.5);
  // a breaker opens in 0.1 s: then its maker's energy counts
  const [plain, weak, strong] = [null, 90_000, 30_000].map((i2t) => calculate(installation({ device: { ratingA: 16, i2t } })).circuits[0]);
  // The cable bears (115 · 2.5)² = 82 656 A²s. With no figure from the maker, this is given as the
  // most the device may let through; 90 000 is too much and 30 000 passes without a remark.
  expect(plain).toMatchObject({ letThroughMax: (115 * 2.5) ** 2, issues: [{ code: 'letthrough', severity: 'info' }] });
  expect(weak.issues.map(({ code }) => code)).toEqual(['withstand']);
  expect(strong.issues).toEqual([]);
});

test('tables as people type them', () => {
  // "#12" is a gauge because a digit follows the sign, while "# note" is a remark. 12 AWG is about
  // 3.3 mm² and so sorts between 2.5 and 16.
  expect(parseCapacity('Size, Amps\n#12, 20\n# note\n16 76\n2.5 mm2   24')).toMatchObject({ ok: true, rows: [{ label: '2.5', amps: 24 }, { label: '12 AWG', amps: 20 }, { label: '16', amps: 76 }] });
  // With semicolons between cells, "2,5" is 2.5. The second line repeats that size and is refused,
  // and "thick" can't pass as a heading once a row has been read.
  expect(parseCapacity('2,5;24\n2.5 mm²;25\nthick;3')).toMatchObject({ ok: false, rows: [{ mm2: 2.5, amps: 24 }], errors: [{ line: 2 }, { line: 3 }] });
  // Points come back in order of current, however they were typed.
  expect(parsePoints('100 0.1\n50 10').points).toEqual([[50, 10], [100, 0.1]]);
  expect(parsePoints('1,5;2,5\n3;1').points).toEqual([[1.5, 2.5], [3, 1]]);
  // The heading is no fault. A factor of 1.6 is above the 1.5 allowed, and a count of 0 is below
  // 1.
  expect(parseGroupTable('circuits factor\n4 0.65\n2 1.6\n0 0.8')).toMatchObject({ rows: [{ count: 4, factor: 0.65 }], errors: [{ line: 3 }, { line: 4 }] });
  // 200 % is accepted for order 3. Refused are order 51, the second 3 and the broken order 2.5.
  expect(parseSpectrum('order pct\n3 200\n51 3\n3 20\n2.5 10').errors.map(({ line }) => line)).toEqual([3, 4, 5]);
});

test('the thinnest cable keeps both conditions of overload and the smaller limit of the drop', () => {
  const rows = [{ label: '4', mm2: 4, amps: 32 }, { label: '6', mm2: 6, amps: 41 }];
  const request = { rows, need: 32, amps: 10, lengthM: 10, volts: 230, phases: 1 as const, pf: 1, material: 'cu' as const, tempC: 70, x: 0 };
  // A need of 32 A is met by exactly 32 A, and 46 A stays under 1.45 · 32.
  expect(pickSize({ ...request, i2: 46 })?.mm2).toBe(4);
  expect(pickSize({ ...request, i2: 46.5 })?.mm2).toBe(6); // 1.45 · 32 = 46.4
  // The smaller limit, 1.5 % of 230 V, allows 3.45 V: 6 mm² would lose 4.13 V and 10 mm² loses
  // 2.48 V. By the 3 % alone 4 mm² would do. Without rows the need of 999 A can't be checked, and
  // the result says so.
  expect(pickSize({ ...request, rows: [], need: 999, lengthM: 60, maxDropPct: 3, roomPct: 1.5 })).toMatchObject({ mm2: 10, capacityChecked: false });
});

test('the heat of an arc, by the published equations', () => {
  // lg Ia = −0.097 + 0.662·1.3010 + 0.0966·0.48 + 0.0132 + 0.5588·0.48·1.3010 − 0.0989 = 1.0739; En = 10^0.5204 = 3.314 J/cm²
  const found = arcFlash({ volts: 480, ikKA: 20, distanceMm: 455, opens: () => 0.2 });
  expect(found.iaKA).toBeCloseTo(11.85, 1);
  // The equations are normalised to 0.2 s and 610 mm, so the time drops out and only the distance
  // corrects: 4.971 · 1.618 = 8.04 cal/cm².
  expect(found.cal).toBeCloseTo(1.5 * 3.314 * (610 / 455) ** 1.641, 1);
  expect(found.boundaryMm).toBeCloseTo(610 * ((4.184 * 1.5 * 3.314) / 5) ** (1 / 1.641), -1);
});

test('harmonics meet in the neutral', () => {
  // √(3² + 4²) / 10 = 0.5; k weighs squares by order, (100 + 9 · 9 + 16 · 25) / 125. The third
  // harmonic adds up over three phases to 9 A, and the fifth cancels out.
  expect(distortion(10, [{ h: 3, a: 3 }, { h: 5, a: 4 }])).toEqual({ thd: 0.5, rms: Math.sqrt(125), k: 581 / 125, neutral: 9 });
  const bent = installation({ poles: 3 });
  // 6928.2 W on three phases draw 10 A in each; 80 % of third harmonic is 8 A, and three times
  // that flows in the neutral.
  Object.assign(bent.loads[0], { watts: 6928.2, harm: '3 80' });
  const { circuits: [row], boards: [board] } = study(calculate(bent));
  expect(row.i1).toBeCloseTo(10, 3);
  expect(row.neutral).toBeCloseTo(24, 2);
  // 8 A through 25.4 mΩ against 230.94 V
  expect(board.thdV).toBeCloseTo((8 * 0.025403) / 230.94, 6);
});

test('ways keep their names apart, and cables there heat each other', () => {
  // The 7 isn't a record, yet it gets an entry with an id made from its position.
  expect(cleanRoutes({ segments: [{ id: 'a' }, { id: 'a' }, 7, { id: 'a' }], limits: { tray: 150 } })).toMatchObject({ segments: [{ id: 'a' }, { id: 'a-b' }, { id: 'seg-3' }, { id: 'a-b-b' }], limits: { tray: 100 } });
  expect(estimateOdMm(2.5, 1)).toBeCloseTo(5.46, 2);
  expect(estimateOdMm(10, 1)).toBeCloseTo(7.46, 2);
  const project = installation({ cable: { sizeMm2: 2.5, odMm: 10, route: ['t'], kFromRoute: true } });
  const routed = calculate({ ...project, tables: [{ name: 'T', text: '2.5;20' }], routes: { segments: [{ id: 't', lengthM: 12, widthMm: 50, depthMm: 20 }], groupText: '1;0.9' } });
  // The segment's 12 m become the cable's length, and 20 A from the table times the factor 0.9
  // make 18 A.
  expect(routed.circuits[0]).toMatchObject({ lengthM: 12, iz: 18 });
  expect(routed.fills[0].pct).toBeCloseTo((100 * 25 * Math.PI) / 1000, 6);
});

test('what the model doesn’t know stays as it was entered here', () => {
  const project = cleanProject(installation({ device: { ratingA: 16, curve: 'C', icuKA: 6 }, cable: { sizeMm2: 2.5, lengthM: 20, insulation: 'xlpe' } }));
  const doc = clean({ ...toDocument(project), origin: { tool: 'circuits' }, circuits: [{ id: 'c', panel: 'db', number: '1', name: 'Oven', poles: 1, phase: 'A', colour: 'red', device: { ratingA: 20 }, loads: ['oven'], cable: 'c:cable' }], cables: [{ id: 'c:cable', material: 'cu', sizeMm2: 2.5, lengthM: 20 }] });
  // The document brings a new rating but no curve, breaking capacity or insulation. The rating
  // must be taken over and the other three must survive.
  const taken = applyLive(project, doc, 'circuits', BIM_FIELDS);
  expect(taken).toMatchObject({ n: 1, left: 0 });
  expect(taken.project.circuits[0]).toMatchObject({ device: { ratingA: 20, curve: 'C', icuKA: 6 }, cable: { insulation: 'xlpe' } });
  // A circuit that the document no longer has is counted as left and isn't removed.
  expect(applyLive(project, clean({ ...doc, circuits: [] }), 'circuits', BIM_FIELDS)).toMatchObject({ n: 0, left: 1, project });
  const routed = { ...project, routes: cleanRoutes({ segments: [{ id: 's' }] }) };
  expect(applyLive(project, toDocument(routed), 'lowvolt', BIM_FIELDS)).toMatchObject({ n: 1, left: 0, project: { routes: { segments: [{ id: 's' }] } } });
});

test('the report says when nothing ever disconnects', () => {
  // 2000 m of cable let only 6.6 A flow, below the breaker's 16 A, so the time is infinite. The
  // wording function gives back its key, which the test can then look for.
  const csv = reportCsv(calculate(installation({ name: '=1+1', cable: { sizeMm2: 2.5, lengthM: 2000 } })), (key) => key);
  expect(csv).toContain('lowvolt.r.never');
  expect(csv).toContain("'=1+1");
});

test('a breaker by its gates', () => {
  const { slow, fast } = curves(cleanDevice({ ratingA: 10, curve: 'C' }));
  // In multiples of the rating: 1.4 never trips, 1.45 takes an hour at the slow edge, 2.55 takes
  // 60 s and 10 opens at once.
  expect([slow(14), slow(14.5), slow(25.5), slow(100)]).toEqual([Infinity, expect.closeTo(3600), expect.closeTo(60), 0.1]);
  expect([fast(11), fast(25.5), fast(50)]).toEqual([Infinity, expect.closeTo(1), 0.01]);
});
