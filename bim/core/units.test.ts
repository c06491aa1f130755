/*
 * Checks how typed lengths, points and roof pitches are read, and which display unit is in force.
 * A length is read with the unit that applies when the text names none, and comes out in
 * millimetres; text that can't be read gives NaN, or null for a point. The unit tests at the end
 * run on a map in place of the browser's storage, emptied before each, and their steps build on
 * one another.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { write } from '../../shell/units/preferences';
import { getDisplayUnits, parseLen, parsePitch, parseTyped, setDisplayUnits } from './units';

describe('a typed length', () => {
  // Feet and inches add up before the sign applies: -2' 3 is -(609.6 + 76.2) = -685.8, and the
  // minus of -0' 6 must outlive the zero. A comma before three digits groups thousands, as in
  // 1,200, but is a decimal mark in 212,5.
  test.each([
    ['1500', 'mm', 1500],
    ['1500', 'm', 1_500_000],
    ['1500', 'in', 38_100],
    ['2.5 m', 'mm', 2500],
    ["12' 6", 'mm', 3810],
    [`12'6"`, 'm', 3810],
    ["-2' 3", 'ftin', -685.8],
    [`-2' 3 1/2"`, 'ftin', -698.5],
    ["-0' 6", 'ftin', -152.4],
    [`5'-6 1/2"`, 'ftin', 1689.1],
    ['6 1/2', 'ftin', 165.1],
    ['1/2', 'in', 12.7],
    ['-3/8', 'ftin', -9.525],
    ['2.5 dm', 'mm', 250],
    ['3 yd', 'mm', 2743.2],
    ['400 nm', 'mm', 0.0004],
    [`12'6-1/2"`, 'ftin', 3822.7],
    [`12'6-1/2"`, 'mm', 3822.7],
    ['12-6', 'ftin', 3810],
    ['12-6-1/2', 'ftin', 3822.7],
    ['12ft 6in', 'mm', 3810],
    ['6-1/2"', 'ftin', 165.1],
    ['1/8"', 'mm', 3.175],
    ['12’ 6½”', 'ftin', 3822.7],
    ['212,5', 'mm', 212.5],
    ['1,25 m', 'mm', 1250],
    ['1,200', 'mm', 1200],
    ['1 200', 'mm', 1200],
    ['−3', 'cm', -30],
  ])('%s in %s', (text, unit, mm) => expect(parseLen(text, unit)).toBeCloseTo(mm, 6));

  // The unit decides here too: 1/2 and 12-6 can be read in inches or feet, but are nothing in
  // millimetres.
  test.each([['', 'mm'], ['  ', 'ftin'], [undefined, 'mm'], ['abc', 'mm'], ['1/2', 'mm'], ['1/0', 'in'], ['3 parsec', 'mm'], ['12-6', 'mm'], ['--3', 'mm'], ['1.2.3', 'mm'], ['5 6 7', 'ftin'], ["'", 'ftin']])('%s in %s is none', (text, unit) => {
    expect(parseLen(text, unit)).toBeNaN();
  });
});

// A comma parts two coordinates in 2,5 but is a decimal mark in 2,5 m, where one unit follows the
// whole. A lone length or a polar one must be above zero, while relative steps may be negative.
test.each([
  ['3000', { kind: 'len', len: 3000 }],
  ['@1000,-500', { kind: 'rel', dx: 1000, dy: -500 }],
  ['3000<45', { kind: 'polar', len: 3000, angle: 45 }],
  ['2 m < -90 °', { kind: 'polar', len: 2000, angle: -90 }],
  ['100;200', { kind: 'abs', x: 100, y: 200 }],
  ['2,5', { kind: 'abs', x: 2, y: 5 }],
  ['2,5 m', { kind: 'len', len: 2500 }],
  ['2 m,5 m', { kind: 'abs', x: 2000, y: 5000 }],
  ['0<45', null],
  ['-100', null],
  ['@1000', null],
  ['1,2,3', null],
  ['', null],
])('typed beside the pointer: %s', (text, point) => expect(parseTyped(text, 'mm')).toEqual(point));

// Rise over run goes through the arc tangent: 6/12 is 0.5, so 26.565°. A plain number is already
// in degrees.
test.each([['45°', 45], ['22,5', 22.5], ['6/12', 26.565], ['6:12', 26.565], ['12 in 12', 45], ['-5', -5], ['6/0', NaN], ['', NaN], ['steep', NaN]])('a pitch of %s', (text, degrees) => {
  // NaN needs a branch of its own, since its distance to any number is NaN and never counts as
  // close.
  if (Number.isNaN(degrees)) expect(parsePitch(text)).toBeNaN();
  else expect(parsePitch(text)).toBeCloseTo(degrees, 3);
});

describe('the unit in force', () => {
  const store = new Map<string, string>();
  beforeEach(() => {
    store.clear();
    vi.stubGlobal('localStorage', { getItem: (key: string) => store.get(key) ?? null, setItem: (key: string, value: string) => store.set(key, value), removeItem: (key: string) => store.delete(key) });
  });

  test('is what was chosen, as long as the person wants it offered; else the starred one', () => {
    // Preferences spell feet and inches `ft-in`, whereas the display unit is called `ftin`.
    write({ on: { length: ['mm', 'm', 'ft-in'] }, star: { length: 'm' } });
    expect(getDisplayUnits()).toBe('m');
    // Set in the storage directly, past `setDisplayUnits`, to show that a stored choice beats the
    // star.
    store.set('halvyn.model.units', 'ftin');
    expect(getDisplayUnits()).toBe('ftin');
    setDisplayUnits('mm');
    expect(getDisplayUnits()).toBe('mm');
    // Millimetres are still the choice but no longer offered, and without a star the one unit left
    // on is taken.
    write({ on: { length: ['cm'] }, star: {} });
    expect(getDisplayUnits()).toBe('cm');
  });

  test('is that of the model until the person chooses, who can go back to the model’s', async () => {
    vi.resetModules(); // a page of its own, where nothing was chosen yet
    // These names hide the ones imported above and belong to the fresh module; `write` is still
    // that of the first import.
    const { getDisplayUnits, readAsWritten, setDisplayUnits } = await import('./units');
    write({ on: { length: ['in', 'ft-in'] }, star: { length: 'ft-in' } });
    // The model's unit holds although the preferences offer only inches and feet.
    readAsWritten('mm');
    expect(getDisplayUnits()).toBe('mm');
    setDisplayUnits('ftin');
    expect(getDisplayUnits()).toBe('ftin');
    setDisplayUnits('mm');
    expect(getDisplayUnits()).toBe('mm');
    // Without a model's unit, mm has nothing to rest on and the starred unit comes back.
    readAsWritten(null);
    expect(getDisplayUnits()).toBe('ftin'); // no longer offered
  });
});
