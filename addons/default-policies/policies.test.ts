/*
 * Checks the document of office defaults on its way through the module: cleaned from raw input,
 * changed value by value, written to a file and read back, and asked through the provider. The
 * tests work on plain objects and need no application. They share one empty document, which
 * `setValue` leaves untouched, so their order doesn't matter.
 */
import { expect, test } from 'vitest';
import { cleanDoc, fromFile, makeProvider, setValue, toFile, valueOf } from './policies';

const empty = { office: '', policies: {} };

test('a document keeps what fits and says what it left out', () => {
  // The line break and the spaces fold into one space. A text is no height, so the imperial half
  // goes and 2750 stays, while the wall type goes whole because it needs a record by system.
  const raw = { office: ' Brunel\n& Sons ', policies: { 'all.system': 'imperial', 'halvyn.units': 'furlong', 'halvyn.level.height': { metric: 2750, imperial: '9 ft' }, 'x.y': 1, 'halvyn.wall.type': 'brick' } };
  expect(cleanDoc(raw)).toEqual({
    doc: { office: 'Brunel & Sons', policies: { 'all.system': 'imperial', 'halvyn.level.height': { metric: 2750 } } },
    ignored: [{ id: 'halvyn.units', why: 'invalid' }, { id: 'halvyn.level.height', system: 'imperial', why: 'invalid' }, { id: 'x.y', why: 'unknown' }, { id: 'halvyn.wall.type', why: 'invalid' }],
  });
  // Of 2500 unknown ids the first 2000 are looked at, and the rest aren't even reported.
  expect(cleanDoc({ policies: Object.fromEntries(Array.from({ length: 2500 }, (_, n) => [`a.${n}`, 1])) }).ignored).toHaveLength(2000);
});

test('values are set and unset for each unit system', () => {
  const one = setValue(setValue(empty, 'halvyn.level.height', 2800, { system: 'metric' }), 'halvyn.level.height', 3048, { system: 'imperial' });
  expect([valueOf(one, 'halvyn.level.height', { system: 'metric' }), valueOf(one, 'halvyn.level.height'), valueOf(one, 'toString')]).toEqual([2800, undefined, undefined]);
  // Null and '' both unset. With the second system gone the policy's id goes too, which gives the
  // empty document again.
  const none = setValue(setValue(one, 'halvyn.level.height', null, { system: 'metric' }), 'halvyn.level.height', '', { system: 'imperial' });
  expect(none).toEqual(empty);
  // The missing system is reported before the value 1 is held against the range.
  for (const [id, value, why] of [['a.b', 1, 'unknown'], ['halvyn.level.height', 1, 'system'], ['all.system', 'both', 'choice']] as const) expect(() => setValue(empty, id, value)).toThrow(expect.objectContaining({ why }));
});

test('a file comes back as it was written, and others are refused', () => {
  // Given in the reverse order, since the file follows the order of `POLICIES`.
  const doc = { office: 'Brunel', policies: { 'halvyn.units': 'cm', 'all.system': 'metric' } };
  const text = toFile(doc, { now: new Date('2026-01-02T03:04:05.678Z') });
  expect(text).toBe('{\n  "format": "wj-default-policies",\n  "version": 1,\n  "office": "Brunel",\n  "saved": "2026-01-02T03:04:05Z",\n  "policies": {\n    "all.system": "metric",\n    "halvyn.units": "cm"\n  }\n}\n');
  expect(fromFile(`\ufeff${text.replace('"version": 1', '"version": 2')}`)).toEqual({ ok: true, doc, ignored: [], newer: true });
  // The first 1 in the text is the version, so the last case has version 0.5, which is no whole
  // number.
  for (const [given, error] of [[null, 'size'], ['{', 'json'], ['{}', 'format'], [text.replace('1', '0.5'), 'format']]) expect(fromFile(given)).toEqual({ ok: false, error });
});

test('what the application no longer offers counts as unset', () => {
  const policies = { 'halvyn.wall.type': { metric: 'brick', imperial: 'gone' }, 'all.system': 'metric' };
  // The same list answers for every id, yet 'metric' passes below: a policy with fixed words
  // doesn't ask for options.
  const provider = makeProvider({ doc: () => ({ office: '', policies }), source: () => 'here', optionsOf: () => ['brick'] });
  expect([provider.get('halvyn.wall.type', { system: 'metric' }), provider.has('halvyn.wall.type', { system: 'imperial' }), provider.get('halvyn.wall.type', { system: 'old' }), provider.get('all.system')]).toEqual(['brick', false, undefined, 'metric']);
});
