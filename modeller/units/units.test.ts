/*
 * Pins down how sizes are written and how typed text is read back, from single formats up to whole
 * calculations. Most tests run a table of inputs against exact results, and failures are compared
 * by their code or by null. Calculations go through calculate() directly, while copies, parts and
 * angles go through parseValue(), which decides between the kinds first.
 */
import { describe, expect, test } from 'vitest';
import { calculate, hasArithmetic, namesIn } from './lencalc';
import { parseValue } from './typed-value';
import { convert, dms, feetInches, parse, slope } from './unit-table';
import { formatArea, formatLength, localeUnits } from './units';

test('lengths show in the unit in use', () => {
  // 11.99 inches are 191.84 sixteenths, which round to 192 and carry into a full foot instead of
  // showing 12". The tiny negative length lies within the 1e-9 limit and loses its minus.
  const cases: [number, string, string][] = [
    [-1e-10, 'mm', '0 mm'],
    [1.5, 'km', '1.5 m'],
    [1500, 'km', '1.5 km'],
    [1000, 'mi', '3280.84 ft'],
    [0.3048, 'ft-in', `1' 0"`],
    [11.99 * 0.0254, 'ft-in', `1' 0"`],
    [-0.1651, 'ft-in', `-6 1/2"`],
    [2.4, 'mm', '2400 mm'],
    [NaN, 'mm', ''],
  ];
  for (const [m, unit, text] of cases) expect(formatLength(m, unit)).toBe(text);
  expect([formatArea(0.005, 'mm'), formatArea(0.01, 'mm')]).toEqual(['5000 mm²', '0.01 m²']);
  // "en" gets its region from the likely subtags; "fr_CA" is no valid tag and takes the fallback
  // pattern.
  expect(['en-US', 'en', 'de', 'fr_CA', 'nonsense!'].map(localeUnits)).toEqual(['ft-in', 'ft-in', 'mm', 'mm', 'mm']);
});

test('feet, angles and slopes are read as people write them', () => {
  const feet = { "12'": 144, "12'-6": 150, "12'6\"": 150, "12' 6 1/2\"": 150.5, "12'-6-1/2\"": 150.5, '6"': 6, '1/2"': 0.5, '6': null, "'": null };
  for (const [text, inches] of Object.entries(feet)) expect(feetInches(text), text).toBe(inches);
  expect([dms("45°60'"), dms('45d30m'), dms(`45°30'36"`)]).toEqual([null, 45.5, 45.51]);
  expect(slope('3:1', 'hv')).toMatchObject({ value: 1 / 3, unit: 'hv' });
  expect(slope('1:3')).toMatchObject({ value: 1 / 3, unit: 'riserun' });
  // Each of these ends with a run of 0, the last because hv swaps the two sides of the colon.
  for (const [text, unit] of [['6/0', ''], ['0H:1V', ''], ['1V:0H', ''], ['0:1', 'hv']]) expect(slope(text, unit)).toEqual({ ok: false, code: 'number' });
  expect(parse('-10', 'temperature', { unit: 'degc' })).toMatchObject({ amount: -10, value: 263.15 });
  expect([convert(100, 'degc', 'degf'), convert(180, 'deg', 'rad'), convert(1, 'm', 'deg')]).toEqual([212, Math.PI, NaN]);
});

describe('typed values', () => {
  test('calculations keep lengths and numbers apart', () => {
    // Rounding to six decimals hides binary noise. The lookup knows one name, wall, as 2.5 m.
    const metres = (text: string, unit = 'mm') => {
      const result = calculate(text, unit, (name) => (name === 'wall' ? { v: 2.5 } : null));
      return result.ok ? Number(result.v.toFixed(6)) : result.code;
    };
    // Blanks around the dash make a subtraction: 10' - 6" is 114 inches, or 2.8956 m, whereas
    // 12'-6-1/2" is one length of 150.5 inches.
    const cases: [string, string | number][] = [
      ['2400', 2.4], ['2400mm', 2.4], ['2,4 m', 2.4], ["12'-6-1/2\"", 3.8227], ['2*1.2m+300', 2.7], ["10' - 6\"", 2.8956], ['(1m + 200) / 2', 0.6],
      ['= wall - 100', 2.4], ['max(1m; 1200)', 1.2], ['-50', -0.05],
      ['1m*2m', 'area'], ['3m/2m', 'ratio'], ['3/0', 'divide'], ['2+', 'end'], ['(2', 'paren'], ['2)', 'paren'], ['2 3', 'extra'], ['2$', 'char'], ['door', 'name'], ['sin(2)', 'function'], ['2/3m', 'length'],
    ];
    for (const [text, wanted] of cases) expect(metres(text), text).toBe(wanted);
    expect([hasArithmetic('-12'), hasArithmetic("12'6"), hasArithmetic('1+2'), namesIn('= wall + max(a; 2)')]).toEqual([false, false, true, ['wall', 'a']]);
  });

  test('copies, parts and angles are told from lengths', () => {
    // "abc" has no digit and there are no names to look up, so it counts as no value instead of an
    // error.
    expect(['3x', '/3', "45°", '300', '', 'abc'].map((text) => parseValue(text, 'mm'))).toEqual([{ kind: 'array', n: 3 }, { kind: 'divide', n: 3 }, { kind: 'num', v: 45 }, { kind: 'len', v: 0.3, num: 300 }, null, null]);
    expect(parseValue('1m*2m', 'mm')?.kind).toBe('error');
  });
});
