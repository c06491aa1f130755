/*
 * Holds the solar engine against figures worked out by hand and against relations that must hold,
 * such as more shade in winter than in summer. Lengths are in millimetres, and the model's x runs
 * east and its y north. Several tests chain the real steps: a sky year and a roof face give a
 * layout, the layout gives shade for each month and hour, and the shade goes into the yield. The
 * fixtures at the top are shared by the tests, which copy them with a spread before they change a
 * figure, so the order of the tests does not matter.
 */
import { expect, test } from 'vitest';
import { cornersOf, fitFace, groundLayout, hasRoom, roofFaces } from './faces';
import { cleanModule, STARTER_MODULE, type PvModule } from './module';
import { buildOneline, DEFAULT_CODE, onelineProblems, onelineRecord } from './oneline';
import { basisOf, poa, tiltAzimuthOf, winterPitch } from './plane';
import { samplePoints, shadeArrays, Shades } from './shade';
import { DEFAULT_STRING, designSystem, STARTER_INVERTER, stringWindow } from './strings';
import { cpr, dayIrradiance, monthlyDiffuseFraction, outsideDay, skyYear, sunAt, sunset } from './sun';
import { DEFAULT_LOSSES, yieldOf } from './yield';

/**
 * With north along y, `east` gives x, so plan directions can be read straight off the coordinates.
 */
const site = { lat: 47, north: [0, 1] as [number, number] };
const module = STARTER_MODULE;
/**
 * Builds only the four upright walls, two triangles each, with no top or floor: 8 triangles, 72
 * numbers.
 */
const box = (x0: number, y0: number, z0: number, x1: number, y1: number, z1: number): number[] => {
  const p = [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
  return p.flatMap((a, i) => {
    const b = p[(i + 1) % 4];
    return [...a, z0, ...b, z0, ...b, z1, ...a, z0, ...b, z1, ...a, z1];
  });
};
/// A roof of two triangles: 10 m by 6 m up the slope, facing south at 30 degrees.
const ROOF = [0, 0, 0, 10_000, 0, 0, 10_000, 5196.15, 3000, 0, 0, 0, 10_000, 5196.15, 3000, 0, 5196.15, 3000];

test('the sun and the light of a day agree with worked examples', () => {
  // Duffie and Beckman, Solar Engineering of Thermal Processes, example 1.10.1: 15 April at 43° gets 33.8 MJ/m² outside the air
  expect(outsideDay(43, 105) * 3.6).toBeCloseTo(33.8, 1);
  // the same, example 1.6.1: 13 February, 9:30 and 43°: zenith 66.5°, azimuth 40° east of south
  const sun = sunAt({ ...site, lat: 43 }, 44, 9.5)!;
  expect(90 - sun.alt).toBeCloseTo(66.5, 0);
  // Azimuth counts from north over east, so 40° east of south is 180 − 40 = 140.
  expect(sun.az).toBeCloseTo(140, 0);
  expect(sunAt(site, 172, 2)).toBeNull();
  expect(monthlyDiffuseFraction(0.5, 80)).toBeCloseTo(0.391125, 6);
  // At the sunset angle itself cos ω − cos ws is 0, and the early return keeps both shares at
  // exactly 0.
  expect(cpr(90, 90)).toEqual({ rt: 0, rd: 0 });
  const ws = sunset(47, 172);
  // Hours are taken at their middle: hour 0 gives 15 × (0.5 − 12) = −172.5°. `dayIrradiance`
  // samples them the same way.
  const day = Array.from({ length: 24 }, (_, hour) => cpr(15 * (hour - 11.5), ws));
  expect(day.reduce((sum, { rt }) => sum + rt, 0)).toBeCloseTo(1, 1);
  expect(dayIrradiance(site, 7, { mode: 'monthly', ghi: Array(12).fill(5.5) }).ghi).toBeCloseTo(5.5, 0);
  // In January at 47° about 3.0 kWh/m² arrive outside the air; 0.82 of that is about 2.5, so the
  // stated 5.5 is cut and flagged.
  expect(dayIrradiance(site, 1, { mode: 'monthly', ghi: Array(12).fill(5.5) }).toobright).toBe(true);
});

test('planes face where they are told to', () => {
  const { n, u, v } = basisOf(30, 180, site);
  // `|| 0` turns a negative zero into a plain one, as `toEqual` tells the two apart.
  expect(n.map((value) => Math.round(value * 1000) / 1000 || 0)).toEqual([0, -0.5, 0.866]);
  expect(u[0]).toBeCloseTo(1);
  expect(v[2]).toBeCloseTo(0.5);
  expect(tiltAzimuthOf(n, site).azimuth).toBeCloseTo(180);
  expect(tiltAzimuthOf([0.5, 0, Math.sqrt(0.75)], site).azimuth).toBeCloseTo(90);
  expect(tiltAzimuthOf([0, 0, 1], site).azimuth).toBeNull();
  // behind the plane the sun gives nothing, sky and ground still do
  const light = { sun: sunAt(site, 172, 12), ghi: 800, dni: 700, dhi: 100 };
  // A wall facing north: its normal has no height, so it sees half the sky, 100 / 2 = 50, and half
  // the ground, 800 × 0.2 / 2 = 80.
  const north = poa(light, [0, 1, 0]);
  expect([north.beam, north.sky, north.ground]).toEqual([0, 50, 80]);
  // at 50° the sun stands 16.55° high on the shortest noon: a table of 2 m at 30° throws 1 m / tan = 3.365 m
  expect(winterPitch({ slantMm: 2000, tilt: 30, azimuth: 180, site: { ...site, lat: 50 } })!.shadowMm / 1000).toBeCloseTo(3.365, 2);
  // The noon sun would stand at 90 − 70 − 23.45 = −3.45°, so `sunAt` gives null and no shadow
  // length exists.
  expect(winterPitch({ slantMm: 2000, tilt: 30, azimuth: 180, site: { ...site, lat: 70 } })).toBeNull();
});

test('a roof face takes whole modules with room at its edges', () => {
  const under = ROOF.map((value, i) => (i % 3 === 2 ? value - 200 : value));
  const [face, ...others] = roofFaces([{ owner: 'roof', tris: [...ROOF, ...under] }], site);
  expect(others).toEqual([]); // a layer under another is no face
  expect(face.tilt).toBeCloseTo(30, 3);
  expect(face.azimuth).toBeCloseTo(180);
  expect(face.areaM2).toBeCloseTo(60, 2);
  // 9.4 m by 5.4 m are left: 8 modules of 1134 and 7 gaps of 20 side by side, 3 of 1722 up the slope
  const { modules, across, along } = fitFace(face, module);
  expect(modules).toHaveLength(24);
  expect([across, along]).toEqual([1134, 1722]);
  expect(fitFace(face, module, { max: 5 }).modules).toHaveLength(5);
  // 2.5 m kept free at each edge leave 1 m of the 6 m slope, less than the module's shorter side
  // of 1134.
  expect([hasRoom(face, module), hasRoom(face, module, { setback: 2500 })]).toEqual([true, false]);
  const half = fitFace(face, module, { taken: [[[0, 0, 100], [5000, 0, 100], [5000, 5196, 3100], [0, 5196, 3100]]] });
  expect(half.modules).toHaveLength(12);
  // half a roof, a triangle, takes fewer than half
  const [triangle] = roofFaces([{ owner: 'hip', tris: ROOF.slice(0, 9) }], site);
  const fitted = fitFace(triangle, module).modules.length;
  expect(fitted).toBeGreaterThan(4);
  expect(fitted).toBeLessThan(12);
});

test('what stands south of an array takes light from it, and rows shade each other but not themselves', () => {
  const months = skyYear(site, { mode: 'clear' });
  const [face] = roofFaces([{ owner: 'roof', tris: ROOF }], site);
  // Two samples each way lie at 1/4 and 3/4 of the sides, and the default lift raises them 20
  // along the normal.
  const corners = samplePoints([[[0, 0, 0], [100, 0, 0], [100, 100, 0], [0, 100, 0]]], [0, 0, 1]);
  expect(corners.points).toEqual([[25, 25, 20], [25, 75, 20], [75, 25, 20], [75, 75, 20]]);
  const layout = fitFace(face, module);
  // Four equal corners shrink a module to one point, so its samples coincide. Without tables no
  // triangle has an owner, and rays are tested against the whole model, the roof included.
  const array = { id: '1', n: face.n, modules: layout.modules.map(({ c }) => ({ corners: [c, c, c, c] })) };
  const ask = { arrays: [{ id: '1', name: 'roof', module, count: 24, n: face.n }], months };
  const annual = (model: number[]) => yieldOf({ ...ask, shade: shadeArrays([array], months, model) }).total;
  const free = annual(ROOF);
  expect(free.shadeLossPct).toBe(0);
  // The roof's plane, carried on north, is 5196 high at y = 9000, above the box's 2500. Rays are
  // cast only when the sun is in front of that plane, so none can come down to the box.
  const behind = annual([...ROOF, ...box(0, 9000, 0, 10_000, 12_000, 2500)]);
  expect(behind.acKwh).toBeCloseTo(free.acKwh, 6);
  const tower = annual([...ROOF, ...box(2000, -8000, 0, 8000, -4000, 20_000)]);
  expect(tower.acKwh).toBeLessThan(0.8 * free.acKwh);
  // Index 11 is December and 5 June: the noon sun stands near 20° in one and 66° in the other, so
  // the tower takes the larger share in winter.
  expect(tower.monthly[11] / free.monthly[11]).toBeLessThan(tower.monthly[5] / free.monthly[5]);

  const rows = groundLayout({ site, module, perRow: 10, stack: 1, rows: 2, tilt: 30, azimuth: 180, origin: [0, 0, 0] })!;
  // The model is empty, so the tables are the only things that cast shadows. Each module's `table`
  // must be its table's place in `tables`, or its rays would be stopped by its own table.
  const shade = shadeArrays([{ id: '2', n: rows.n, modules: rows.modules.map(({ c, table }) => ({ corners: cornersOf(rows, c), table })), tables: rows.tables }], months, []);
  // Hour 12 is sampled at 12:30.
  expect(shade.get('2')![5][12]).toBe(0); // June at noon
  expect(Math.max(...shade.get('2')![11])).toBeGreaterThan(0.1); // December, early
  // Nothing stands south of the front row, so at most the other half of the points can be dark.
  expect(Math.max(...shade.get('2')![11])).toBeLessThanOrEqual(0.5); // only the row behind
});

test('the tree of boxes finds what a look at every triangle finds', () => {
  // A fixed seed gives the same triangles and rays on each run. The products stay below 2^53, so
  // the remainders are exact.
  let seed = 7;
  const random = () => (seed = (seed * 48271) % 2147483647) / 2147483647;
  const tris = Array.from({ length: 400 }, () => [random() * 100, random() * 100, random() * 100]).flatMap(([x, y, z]) => Array.from({ length: 3 }, () => [x + random() * 20, y + random() * 20, z + random() * 20]).flat());
  const tree = new Shades(tris);
  // A tree of one triangle is a single leaf with nothing to split or descend, so it serves as the
  // plain answer for the full tree.
  const single = Array.from({ length: 400 }, (_, i) => new Shades(tris.slice(i * 9, i * 9 + 9)));
  let hits = 0;
  for (let i = 0; i < 300; i++) {
    const [p, d] = [[random() * 100, random() * 100, random() * 100] as const, [random() - 0.5, random() - 0.5, random() - 0.5] as const];
    const found = tree.hit(p, d);
    hits += Number(found);
    expect(found).toBe(single.some((one) => one.hit(p, d)));
  }
  // Both answers must be common among the 300 rays, or the agreement would show little.
  expect(hits).toBeGreaterThan(30);
  expect(hits).toBeLessThan(270);
});

test('a steady hour gives the yield that is worked out by hand', () => {
  // 1000 W/m² straight on, for one hour of each January day: 31 h. The cell stands at 10 + 25/800 × 1000 = 41.25 °C, so a module of
  // 430 W gives 430 × (1 − 0.003 × 16.25) = 409.04 W; ten of them, less 0.98³ × 0.99 × 0.97 = 0.90383, give 3697 W
  const sun = { alt: 90, az: 0, dir: [0, 0, 1] as const, cosZ: 1, omega: 0 };
  const months = [{ month: 1, ghi: 1, toobright: false, hours: [{ sun, ghi: 1000, dni: 1000, dhi: 0 }] }];
  const ask = { arrays: [{ id: '1', name: '', module, count: 10, n: [0, 0, 1] as const }], months, air: 10, losses: DEFAULT_LOSSES };
  const { total } = yieldOf(ask);
  expect(total.acKwh).toBeCloseTo(31 * 3.697, 1);
  expect(total.pr).toBeCloseTo(3.697 / 4.3, 3);
  // The inverter's limit of 3 kW cuts the 3.697 kW, and 31 hours × 3 kW = 93 kWh.
  const limited = yieldOf({ ...ask, pacKw: 3 }).total;
  expect(limited.acKwh).toBeCloseTo(93, 6);
  expect(limited.clippedPct).toBeCloseTo(100 * (1 - 3 / 3.697), 1);
  // All the light here is beam, with no sky light and a level plane that sees no ground, so half
  // in shadow loses half.
  expect(yieldOf({ ...ask, shade: new Map([['1', [[0.5]]]]) }).total.shadeLossPct).toBeCloseTo(50);
});

const cold: PvModule = { ...module, voc: 49.5, betaVoc: -0.0028 };

test('strings stay in the inverter’s window, and each inverter is held against all that it carries', () => {
  // 0 lifts the upper tracking limit, so the cold voltage alone decides: 49.5 × (1 + 0.0028 × 35)
  // = 54.351 V, and 1000 / 54.351 = 18.4 gives 18.
  const window = stringWindow(cold, { ...STARTER_INVERTER, mpptMax: 0 });
  expect(window.vocCold).toBeCloseTo(54.351, 3);
  expect(window.nMax).toBe(18);
  const array = (id: string, count: number, own = module) => ({ id, name: id, module: own, count });
  const system = (arrays: ReturnType<typeof array>[], inverters: number) => designSystem({ arrays, inverter: STARTER_INVERTER, inverters, limits: DEFAULT_STRING });
  // 24 modules of 430 W are 10.3 kW: one such array suits an inverter of 10 kW, two are too much for it
  expect(system([array('a', 24)], 1).problems).toEqual([]);
  // 20.64 kW on 10 kW is a ratio of 2.06, above the limit of 1.5; the single array's 1.03 lies
  // between 1 and 1.5.
  expect(system([array('a', 24), array('b', 24)], 1).problems.map(({ code }) => code)).toEqual(['toomuch']);
  expect(system([array('a', 24), array('b', 24), array('c', 24)], 2).arrays.map(({ on }) => on[0].inverter)).toEqual([0, 1, 0]);
  // A lone array has all four inverters to itself; strings times length must give back all 96
  // modules.
  expect(system([array('a', 96)], 4).arrays[0].on.reduce((sum, { count }) => sum + count, 0) * system([array('a', 96)], 4).arrays[0].strings.n).toBe(96);
  // Problems of arrays come before those of inverters, so `short` is first, though the empty
  // inverter also reports `toolittle`.
  expect(system([array('a', 3)], 1).problems[0].code).toBe('short');
});

test('each array’s wire is sized for its own module', () => {
  const strong: PvModule = { ...module, isc: 40, imp: 38 };
  const design = designSystem({ arrays: [{ id: 'a', name: 'a', module, count: 12 }, { id: 'b', name: 'b', module: strong, count: 12 }], inverter: STARTER_INVERTER, inverters: 1 });
  const plan = { name: 'PV', design, inverter: STARTER_INVERTER, ac: { voltage: 400, phases: 3 as const }, panel: 'Board', code: DEFAULT_CODE, words: { inverter: 'Inverter', grid: 'Grid' } };
  const diagram = buildOneline(plan);
  const [a, b, ac] = diagram.edges;
  // 14 A × 1.25 × 1.25 = 21.9 A, and 62.5 A; 10 kW at 400 V are 14.43 A, × 1.25 = 18 A
  expect([a.required, a.ocpd, a.wire]).toEqual([21.88, 25, '4 mm²']);
  expect([b.required, b.ocpd, b.wire]).toEqual([62.5, 63, '16 mm²']);
  expect([ac.current, ac.ocpd]).toEqual([14.43, 20]);
  expect(onelineProblems(diagram)).toEqual([]);
  // With 32 A as the only size, 21.88 and 18 A still fit, and only the strong array's 62.5 A finds
  // none.
  expect(onelineProblems(buildOneline({ ...plan, code: { ...DEFAULT_CODE, ocpd: [32] } })).map(({ vars }) => vars.amps)).toEqual([62.5]);
  const record = onelineRecord(diagram);
  expect(record.nodes.map(({ symbol }) => symbol)).toEqual(['pv.array', 'pv.array', 'pv.inverter', 'panel.board', 'utility']);
  expect(Object.keys(record.edges[0])).not.toContain('over');
});

test('a module’s figures must fit together', () => {
  // Equal voltages are already refused: vmp must lie below voc.
  expect(cleanModule({ ...module, vmp: 40, voc: 40 }).errors).toEqual(['vmp']);
  expect(cleanModule({ ...module, betaVoc: 0.001 }).errors).toEqual(['betaVoc']);
  // A missing betaVmp takes the value of betaVoc.
  expect(cleanModule({ ...module, betaVoc: -0.003, betaVmp: undefined }).module.betaVmp).toBe(-0.003);
});
