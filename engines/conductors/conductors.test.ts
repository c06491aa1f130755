/*
 * Pins down how sizes and ampacity tables are read, then how drops are worked out, and last how
 * pickSize joins the two. Expected voltages are worked out by hand, so a change to a formula or a
 * material constant shows here.
 */
import { expect, test } from 'vitest';
import { chainDrop, parseAmpacity, parseSize, pickSize, resistancePerM, voltageDrop } from './index';

// A bare 12 is an area in mm², while a # or a unit makes it a gauge.
test.each([
  ['#12', '12 AWG', 3.309],
  ['12awg', '12 AWG', 3.309],
  ['12 gauge', '12 AWG', 3.309],
  ['12', '12', 12],
  ['2.50', '2.5', 2.5],
  ['4 mm²', '4', 4],
  ['2.5 sq mm', '2.5', 2.5],
  ['1 / 0', '1/0 AWG', 53.49],
  ['4/0 awg', '4/0 AWG', 107.2],
  ['250 MCM', '250 kcmil', 126.68],
  ['2000', '2000', 2000],
] as const)('"%s" is the size %s', (text, label, mm2) => {
  const size = parseSize(text)!;
  expect(size.label).toBe(label);
  expect(size.mm2).toBeCloseTo(mm2, 1);
  // A label must read back as the same size, because pickSize parses the labels of a table again.
  expect(parseSize(label)).toEqual(size);
});

test.each(['5/0', '0 awg', '41 awg', '2001', '0', '', 'thick'])('"%s" is no size', (text) => expect(parseSize(text)).toBeNull());

test('a typed table may have a heading, remarks and decimal commas', () => {
  expect(parseAmpacity('size;amps\n2,5;24 # in a wall\n\n4;32')).toEqual({ ok: true, rows: new Map([['2.5', 24], ['4', 32]]), errors: [] });
  expect(parseAmpacity('2.5\nsize;amps\n4,32\n6;no')).toEqual({ ok: true, rows: new Map([['4', 32]]), errors: [{ line: 1, key: 'cells' }, { line: 2, key: 'size' }, { line: 4, key: 'amps' }] });
});

test('the drop along a cable by hand', () => {
  // 16 A for 5 m and 6 A for 15 m are 170 A·m, there and back
  const taps = [{ atM: 20, amps: 6 }, { atM: 5, amps: 10 }];
  // 2 · 170 · 0.01 = 3.4. The taps are out of order on purpose.
  expect(chainDrop({ taps, rPerM: 0.01 })).toBeCloseTo(3.4, 9);
  // 20 m of 2.5 mm² copper at 20 °C with 16 A: 2 · 16 · 20 · 0.017241 / 2.5
  expect(voltageDrop({ amps: 16, lengthM: 20, rPerM: resistancePerM('cu', 2.5, 20) })).toBeCloseTo(4.4137, 4);
  // 0.0086 is 0.01 · 0.8 + 0.001 · 0.6.
  expect(voltageDrop({ amps: 16, lengthM: 20, phases: 3, rPerM: 0.01, xPerM: 0.001, pf: 0.8 })).toBeCloseTo(Math.sqrt(3) * 320 * 0.0086, 9);
});

test('the thinnest conductor that carries the load within the drop', () => {
  const request = { system: 'metric', material: 'cu', volts: 230, minAmps: 16, amps: 16, lengthM: 60, maxDropPct: 3 } as const;
  // at 75 °C 60 m take 6 mm² to stay below 6.9 V: 2 · 16 · 60 · 0.020968 / 6 = 6.7
  expect(pickSize(request)).toMatchObject({ size: '6', ampacity: null, ampacityChecked: false });
  expect(pickSize({ ...request, maxDropPct: 0 })!.size).toBe('1.5');
  // Even 4 mm², the thickest in the table, would lose about 100 V.
  expect(pickSize({ ...request, lengthM: 600, ampacity: new Map([['2.5', 24], ['4', 32]]) })).toBeNull();
  // 1.5 mm² carries 15 A, less than the 16 needed.
  expect(pickSize({ ...request, lengthM: 5, ampacity: new Map([['4', 32], ['1.5', 15], ['2.5', 24]]) })).toMatchObject({ size: '2.5', ampacity: 24, ampacityChecked: true });
});
