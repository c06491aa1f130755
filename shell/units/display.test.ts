/*
 * Checks the formatters against exact texts, one test per table row. Lengths go in as millimetres,
 * and the rows gather round the edges: halves, carries into the next foot, negative values that
 * round to zero, and units or steps outside the known ones.
 */
import { expect, test } from 'vitest';
import { coordNumber, crsUnitNote, fmtArea, fmtLen, fmtPaper, fmtShop, fmtVolMm3, localizeQuantities } from './display';

// Sixteenths are counted before they are split, so 304.7 mm is 191.9, rounds to 192 and reads as a
// full foot rather than 12 inches.
test.each([
  [0, 'ftin', '0"'],
  [6.35, 'ftin', '1/4"'],
  [3054.35, 'ftin', `10'-0 1/4"`],
  [304.7, 'ftin', `1'-0"`],
  [303.2125, 'ftin', '11 15/16"'],
  [1000, 'ftin', `3'-3 3/8"`],
  [0.79375, 'ftin', '1/16"'],
  [-0.3, 'ftin', '0"'],
  [-6.35, 'ftin', '-1/4"'],
  [2500, 'm', '2.5 m'],
  [9.96, 'mm', '10 mm'],
  [9.95, 'mm', '9.9 mm'], // the number is a hair under 9.95
  [7.25, 'mm', '7.3 mm'],
  [-7.25, 'mm', '-7.3 mm'],
  [-0.04, 'mm', '0 mm'],
  [12000, 'mm', '12000 mm'],
  [1000, 'ftdec', '3.28 ft'],
  [10, 'in', '0.394 in'],
  [NaN, 'mm', ''],
  [Infinity, 'ftin', ''],
])('%d mm in %s is %s', (mm, unit, text) => {
  expect(fmtLen(mm, unit, { unit: true })).toBe(text);
});

// Feet and inches fall back to decimal feet here; an unknown unit leaves the millimetres
// undivided, with three decimals.
test.each([
  [1234567.891, 'm', '1234.568'],
  [1234567.891, 'ftin', '4050.420'],
  [-0.01, 'm', '0.000'],
  [1.5, 'ell', '1.500'],
])('coordinate %d mm in %s is %s', (mm, unit, text) => {
  expect(coordNumber(mm, unit)).toBe(text);
});

test.each([
  [215.9, 279.4, 'ftin', '8.5 × 11 "'],
  [297, 420, 'cm', '29.7 × 42 cm'],
  [841, 1189, 'm', '0.841 × 1.189 m'],
])('paper of %d × %d mm in %s', (width, height, unit, text) => {
  expect(fmtPaper(width, height, unit)).toBe(text);
});

// Step 7 isn't an allowed denominator, so sixteenths are used: 6.35 mm is 4/16, reduced to 1/4.
// With decimals, 304.79 mm is first rounded to 12.00 inches and only then split, which gives
// 1'-0.00".
test.each([
  [1000, { unit: 'ftin' }, `3'-3.370"`],
  [304.79, { unit: 'ftin', dec: 2 }, `1'-0.00"`],
  [-1000, { unit: 'in', dec: 1 }, '-39.4'],
  [1000, { unit: 'ftin', style: 'fraction', step: 8 }, `3'-3 3/8"`],
  [1000, { unit: 'in', style: 'fraction', step: 8 }, '39 3/8"'],
  [6.35, { unit: 'in', style: 'fraction', step: 7 }, '1/4"'],
  [1234.567, {}, '1234.57'],
  [1234.5, { dec: 2 }, '1234.50'],
  [-0.001, {}, '0'],
] as const)('shop drawing: %d mm as %j', (mm, format, text) => {
  expect(fmtShop(mm, format)).toBe(text);
});

// A space before exactly three digits reads as a thousands separator, so "12 200 mm" stays while
// the 12 mm after "room 3" is converted. One foot or inch mark leaves the whole text as it was.
test.each([
  ['Span 2.5 m, bars 314 mm², area 10 m²', 'ftin', `Span 8'-2 7/16", bars 314 mm², area 107.6 ft²`],
  ['Depth 300mm at 1.5 kN/m and 5 m/s', 'cm', 'Depth 30 cm at 1.5 kN/m and 5 m/s'],
  ['1,200 mm, 2,5 m and 10-20 mm', 'm', '1,200 mm, 2,5 m and 10-20 mm'],
  ['1 200 mm and 12 200 mm, in room 3 12 mm', 'cm', '1 200 mm and 12 200 mm, in room 3 1.2 cm'],
  [`6'-0" or 1829 mm`, 'm', `6'-0" or 1829 mm`],
  ['3 mmol, 4 metres, -5 m', 'cm', '3 mmol, 4 metres, -500 cm'],
])('%s in %s', (text, unit, shown) => {
  expect(localizeQuantities(text, unit)).toBe(shown);
});

test('areas and volumes follow the display system', () => {
  expect([fmtArea(14_300_000, 'mm'), fmtArea(14_300_000, 'm', false), fmtArea(92_903.04, 'ftin')]).toEqual(['14.3 m²', '14.3', '1 ft²']);
  expect([fmtVolMm3(2.5e9, 'm'), fmtVolMm3(28_316_846.592, 'ftin'), fmtVolMm3(NaN)]).toEqual(['2.5 m³', '1 ft³', '']);
});

// "US survey foot" is tested for "us" before foot, so it differs even from a display in feet.
test.each([
  ['mm', 'metre', 'm'],
  ['m', 'm', ''],
  ['ftdec', 'US survey foot', 'us-ft'],
  ['ftin', 'foot', ''],
  ['m', 'link', 'link'],
  ['m', '', ''],
])('shown in %s, a system in "%s" is noted as "%s"', (display, stated, note) => {
  expect(crsUnitNote(display, stated)).toBe(note);
});
