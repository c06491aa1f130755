/*
 * Reads a small IBIS file and checks the currents that its tables give, between and beyond their
 * points.
 */
import { expect, test } from 'vitest';
import { bufferCurrent, parseIbis, tableCurrent } from '../index';

/**
 * The file makes # its comment character, and its submodel holds a second pulldown table that must
 * not reach OUT1.
 */
const IBIS = `[IBIS Ver]   3.2
[Comment Char] #_char
[File Name]  part.ibs
[Component]  PART   # a driver
[Manufacturer] Somebody
[Pin] signal_name model_name R_pin L_pin C_pin
1     CLK         OUT1       200m  5nH   2pF
[Model] OUT1
Model_type Output
C_comp 5.0pF 3.0pF NA
[Voltage_Range] 3.3V 3.0V 3.6V
[Pulldown]
-1.0  -20mA -15mA NA
0.0V   0mA    0mA  0mA
1.0   20mA   15mA  25mA
[Pullup]
-1.0   20mA  15mA 25mA
1.0   -20mA -15mA -25mA
[Ramp]
R_load = 50
dV/dt_r 2.0/0.5n 1.8/0.6n 2.2/0.4n
[Submodel] HOLD
[Pulldown]
0.5 9A 9A 9A
[End]`;

test('a buffer model is read and gives its currents', () => {
  const { models, version, components, skipped, problems } = parseIbis(IBIS);
  expect([version, problems, skipped]).toEqual(['3.2', [], { Ramp: 1, Submodel: 1 }]);
  expect(components).toEqual([{ name: 'PART', manufacturer: 'Somebody', pins: [{ pin: '1', signal: 'CLK', model: 'OUT1' }] }]);
  const { OUT1 } = models;
  expect(OUT1).toMatchObject({ type: 'Output', cComp: { typ: 5e-12, min: 3e-12 }, voltageRange: { typ: 3.3 } });
  // Beyond the table its last slope goes on: 20 mA per volt gives 40 mA at 2 V.
  expect([0.5, 2, -3].map((v) => tableCurrent(OUT1.pulldown, v))).toEqual([0.01, 0.04, -0.06]);
  // The maximum is NA at −1 V, so the typical value stands in.
  expect(tableCurrent(OUT1.pulldown, -1, 'max')).toBe(-0.02);
  expect(bufferCurrent(OUT1, 0.5, 0, 3.3)).toBe(0.01);
  // The pullup table counts down from the supply: 3.3 − 2.8 = 0.5 V.
  expect(bufferCurrent(OUT1, 2.8, 1, 3.3)).toBeCloseTo(-0.01, 12);
  expect(tableCurrent([], 1)).toBe(0);
});
