/*
 * Feeds plain objects and JSON texts through the cleaning, comparing, merging and reading of
 * exchange documents. A small builder makes a fresh document with one circuit, and a test
 * overrides just what matters to it, so none depends on what another left behind. The merge of a
 * single field runs with the same field list as the comparison that found it.
 */
import { expect, test } from 'vitest';
import { BIM_FIELDS, clean, device, diff, fromText, merge, phaseLetters } from './elecx';

const doc = (circuit: object, more: object = {}) => ({ format: 'wj-elecx', version: 1, circuits: [{ id: 'c1', name: 'Oven', number: '3', device: { kind: 'mcb', ratingA: 10, curve: 'B' }, ...circuit }], ...more });

test('a document keeps what it doesn’t know, and nothing that reaches beyond it', () => {
  // JSON.parse makes __proto__ an own key, while an object literal would set the prototype and
  // leave nothing to strip.
  const odd = JSON.parse('{"ext":{"x":{"__proto__":{"bad":1},"ok":2}},"loads":[{"id":"l","colour":"red"},7],"__proto__":{"bad":1}}');
  expect(clean(odd)).toMatchObject({ ext: { x: { ok: 2 } }, loads: [{ id: 'l', colour: 'red' }], panels: [], origin: { app: '' } });
  expect(JSON.stringify(clean(odd))).not.toContain('bad');
  const evil = doc({ device: JSON.parse('{"kind":"mcb","ratingA":10,"curve":"B","constructor":{"prototype":{"bad":1}}}') });
  merge(doc({}), evil);
  expect(({} as { bad?: number }).bad).toBeUndefined();
});

test('devices and phases in whatever words they come', () => {
  expect(device({ kind: 'lamp', points: [[10, 5], [0, 1], ['x', 2]], maker: 'A' })).toEqual({ kind: 'other', ratingA: null, curve: '', points: [[10, 5]], maker: 'A' });
  expect(device({ points: 'none' })).not.toHaveProperty('points');
  expect(['L2', 'L3L1', 'RST', '3P', '3', 'N', '3PH'].map(phaseLetters)).toEqual(['B', 'AC', 'ABC', 'ABC', 'ABC', '', '']);
});

test('only what the sender carries counts as changed, and each change can be taken alone', () => {
  const mine = doc({});
  // The curve is missing here and colour is unknown, but neither is in BIM_FIELDS, so just the
  // name and the rating count as changed.
  const theirs = doc({ name: 'Cooker', colour: 'red', device: { kind: 'mcb', ratingA: 16 } });
  expect(diff(mine, theirs, BIM_FIELDS)).toEqual([{ kind: 'circuits', id: 'c1', change: 'changed', name: 'Cooker', fields: [{ field: 'name', from: 'Oven', to: 'Cooker' }, { field: 'device.ratingA', from: 10, to: 16 }] }]);
  const taken = merge(mine, theirs, new Set(['circuits:c1:device.ratingA']), BIM_FIELDS).circuits[0];
  expect(taken).toMatchObject({ name: 'Oven', device: { ratingA: 16, curve: 'B' } });
  expect(mine.circuits[0].device.ratingA).toBe(10);
  expect(diff(mine, { circuits: [] }).map(({ change, name }) => [change, name])).toEqual([['removed', 'Oven']]);
  expect(merge({}, mine, null, BIM_FIELDS).circuits).toHaveLength(1);
});

test('a text that is no such document says why', () => {
  const t = (key: string) => key;
  expect(['{', '{}', JSON.stringify(doc({}, { version: 9 })), JSON.stringify(doc({ id: '' }))].map((text) => fromText(text, t).errors[0].code)).toEqual(['json', 'format', 'version', 'id']);
  expect(fromText(JSON.stringify(doc({})), t).doc?.circuits).toHaveLength(1);
});
