/*
 * Checks the drive and charger calculations against closed formulas, energy balances and figures
 * worked out by hand. The tests go from the inverter alone to the machine, the two joined as a
 * drive, maps over many such points, and the charger stages. They share one device and one machine
 * with simple numbers, and a test that needs another device spreads the shared one into a copy, so
 * the order of the tests does not matter.
 */
import { expect, test } from 'vitest';
import { charger, dabPower, dabWave, dcLink, efficiencyMap, legLoss, lossMap, machinePoint, parseTable, pfcStage, tractionPoint, type DeviceRecord, type Machine, type TractionPoint } from '../index';

const table = (text: string) => parseTable(text).table!;

/// 10 mΩ, and 10 µJ per ampere at 400 V.
const plain: DeviceRecord = { vref: 400, kv: 1, rthT: 0.2, rthD: 0.4, sync: true, von: table('25: 0 0, 100 1'), eon: table('25: 0 0, 100 1e-3') };

/**
 * Since ld is below lq, a negative id adds torque, so the search for the least current has a real
 * valley to find.
 */
const machine: Machine = { pp: 4, psi: 0.1, ld: 0.2e-3, lq: 0.5e-3, rs: 0.01 };

test.each([[1, 1], [0.8, 0.5], [0.5, 0]])('the link of an inverter at m = %f and cos φ = %f carries the textbook mean', (m, cosphi) => {
  const { mean, meanClosed, rms, cap } = dcLink({ ipk: 100, m, cosphi });
  expect(mean).toBeCloseTo(75 * m * cosphi, 3);
  expect(meanClosed).toBeCloseTo(75 * m * cosphi, 9);
  // Kolar's closed form for the capacitor's current
  const closed = (100 / Math.SQRT2) * Math.sqrt(2 * m * (Math.sqrt(3) / (4 * Math.PI) + cosphi ** 2 * (Math.sqrt(3) / Math.PI - (9 / 16) * m)));
  expect(cap / closed).toBeCloseTo(1, 3);
  expect(rms ** 2).toBeCloseTo(mean ** 2 + cap ** 2, 6);
});

test('a leg of plain resistances loses R · Irms², and its switching grows with voltage and frequency', () => {
  const at = { vdc: 400, ipk: 100, m: 0.9, fsw: 0 };
  // Without dead time a synchronous switch conducts the whole period in either direction, so the
  // duty drops out and 10 mΩ at 100 A peak gives 50 W.
  expect(legLoss(plain, at).total).toBeCloseTo(0.01 * 100 ** 2 / 2, 3);
  const switching = (vdc: number, fsw: number) => legLoss(plain, { ...at, vdc, fsw }).total - 50;
  // The mean of |i| over a turn is 2 · 100 / π = 63.7 A, so 10 µJ/A at 10 kHz gives about 6.4 W.
  expect(switching(400, 1e4)).toBeCloseTo((1e-5 * 100 * 2 * 1e4) / Math.PI, 1);
  expect(switching(800, 2e4) / switching(400, 1e4)).toBeCloseTo(4, 6);
  // losses warm the junction, which raises the losses
  const warm = { ...plain, von: table('25: 0 0, 100 1; 125: 0 0, 100 2') };
  // Resistance grows by 1 % per kelvin, and half the leg's loss through 0.2 K/W warms the switch
  // by 0.1 K per watt. The rounds thus settle at P = 50 · (1 + 0.001 · P), about 52.6 W.
  expect(legLoss(warm, at).total).toBeCloseTo(50 / (1 - 50 * 0.1 * 0.01), 0);
});

test('a machine takes the least current, and weakens its field where the voltage ends', () => {
  const slow = machinePoint(machine, { torque: 100, rpm: 1000, vdc: 400 });
  if (!slow.ok) throw new Error('not reached');
  // the condition for most torque per ampere
  const { id, iq } = slow;
  expect(id).toBeCloseTo(0.1 / (2 * 0.3e-3) - Math.sqrt((0.1 / (2 * 0.3e-3)) ** 2 + iq ** 2), 2);
  expect(1.5 * 4 * (0.1 - 0.3e-3 * id) * iq).toBeCloseTo(100, 9);
  const fast = machinePoint(machine, { torque: 60, rpm: 8000, vdc: 400 });
  // Weakening stops right at the voltage limit of 0.95 · 400 / 2 = 190 V, which is m = 0.95 again.
  expect(fast).toMatchObject({ ok: true, m: expect.closeTo(0.95, 6) });
  expect(machinePoint(machine, { torque: 300, rpm: 12000, vdc: 400 })).toMatchObject({ ok: false, problems: [{ code: 'drive.voltage' }] });
  // At 10 rpm the voltage is ample, so only the current limit can refuse the point.
  expect(machinePoint(machine, { torque: 300, rpm: 10, vdc: 400, iMax: 100 })).toMatchObject({ ok: false, problems: [{ code: 'drive.current', req: 100 }] });
});

test('a drive balances its powers while driving, while braking, and when braking does not pay', () => {
  const at = (torque: number, rpm: number) => tractionPoint(machine, plain, { torque, rpm, vdc: 400, fsw: 1e4 }) as TractionPoint;
  const driving = at(100, 2000);
  expect(driving.pdc).toBeCloseTo(driving.pmech + driving.ploss, 6);
  expect(driving.eff).toBeCloseTo(driving.pmech / driving.pdc, 9);
  const braking = at(-100, 2000);
  expect(braking.pdc).toBeCloseTo(-braking.pmech - braking.ploss, 6);
  expect([braking.motoring, braking.eff]).toEqual([false, expect.closeTo(-braking.pdc / braking.pmech, 9)]);
  // At 5 rpm the shaft returns only about 52 W, less than the copper alone loses, so the link has
  // to supply power and the efficiency is set to 0.
  const crawling = at(-100, 5);
  expect([crawling.eff, crawling.pdc]).toEqual([0, expect.closeTo(crawling.ploss + crawling.pmech, 6)]);
  expect(at(0, 100)).toMatchObject({ ok: true, ipk: 0, eff: 0, ploss: 0, tjT: 25, tjD: 25 });
});

test('maps have a row per torque or current, with nothing where a point cannot be reached', () => {
  const map = efficiencyMap(machine, plain, { torques: [50, 300], rpms: [1000, 12000], vdc: 400, fsw: 1e4 });
  expect(map.eff.map((row) => row.map((value) => value !== null && value > 0.8 && value < 1))).toEqual([[true, true], [true, false]]);
  const losses = lossMap({ ...plain, rthD: 100, tdead: 1e-6, vsd: table('25: 0 1, 100 3') }, { vdc: 400, m: 1, tamb: 40 }, { currents: [10, 200], freqs: [1e4, 5e4] });
  expect(losses.over).toEqual([[false, false], [true, true]]);
  // The switch stays below the limit of 175 °C here, so it is the diode, behind 100 K/W, that sets
  // `over`.
  expect(losses.tj[1][0]).toBeLessThan(175);
  expect(losses.pout[0]).toEqual([3000, 3000]);
});

test('a power-factor stage', () => {
  const stage = pfcStage({ vrms: 230, pout: 3300, vdc: 400, fsw: 1e5, l: 200e-6, c: 1e-3 });
  expect(stage).toMatchObject({ ccm: true, rippleMax: expect.closeTo(5, 3), rippleAtHalf: 5, dcRipple: expect.closeTo(26.26, 1) });
  // A quarter of the inductance makes the ripple four times as large. Near the zero crossing half
  // of it is about 32.5 · sin against a current of 20.3 · sin, so the current stops.
  expect(pfcStage({ vrms: 230, pout: 3300, vdc: 400, fsw: 1e5, l: 50e-6 })).toMatchObject({ ccm: false, dcRipple: Infinity });
});

test('a dual active bridge carries what its formula says, and switches softly', () => {
  const wave = dabWave(400, 350, 1e5, 50e-6, 0.5);
  expect(wave.power).toBeCloseTo(dabPower(400, 350, 1e5, 50e-6, 0.5), 6);
  const even = dabWave(400, 400, 1e5, 50e-6, Math.PI / 2);
  // With equal voltages the current moves only during the shift: 800 V over 50 µH for 2.5 µs is 40
  // A, from -20 to 20. The last point equals the first because the wave is periodic.
  expect([even.zvs1, even.zvs2, even.i0, even.i[4]]).toEqual([true, true, expect.closeTo(-20, 9), expect.closeTo(-20, 9)]);
});

test('a charger works where the bridge can carry its power and the link stands above the line', () => {
  const options = { vrms: 230, pout: 6600, vdc: 400, fsw: 1e5, l: 200e-6, vbat: 350, lh: 20e-6, fs: 1e5, rLeak: 0.05 };
  const good = charger(options);
  expect([good.feasible, good.wave!.power]).toEqual([true, expect.closeTo(6600, 6)]);
  // The bridge could still carry the power, but 320 V lies below the line's peak of 325 V.
  expect(charger({ ...options, vdc: 320 }).feasible).toBe(false);
  // At 1 mH the bridge carries at most 400 · 350 / (8 · 1e5 · 1e-3) = 175 W, so there is no phase
  // and no wave.
  expect(charger({ ...options, lh: 1e-3 })).toMatchObject({ phi: null, wave: null, feasible: false, pDabCond: 0 });
});
