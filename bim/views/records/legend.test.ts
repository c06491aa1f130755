/*
 * Checks how offers become numbered legend entries, and how a keynote file or edited lines then
 * change their texts.
 */
import { expect, test } from 'vitest';
import { buildLegend, legendFromText, legendText, parseKeynoteFile, withNotes } from './legend';

test('a legend numbers each key once, classifications first, in the order in which people count', () => {
  // Keys compare in small letters, so "din 2" is dropped as a repeat, and the blank key goes too.
  const offers = [
    { kind: 'layer', key: 'A-WALL', count: 3 },
    { kind: 'classification', key: 'DIN 10', code: '10', text: 'Roofs', count: 2.4 },
    { kind: 'classification', key: 'DIN 2', code: '2', text: 'Walls' },
    { kind: 'classification', key: 'din 2', text: 'Twice' },
    { kind: 'classification', key: ' ' },
  ];
  // The first note is found by the offer's code, the second by its key.
  const notes = new Map([['10', 'Pitched roofs'], ['a-wall', 'Walls drawn']]);
  expect(buildLegend(offers, { notes })).toEqual([
    { n: 1, kind: 'classification', key: 'DIN 2', text: 'Walls', count: 0 },
    { n: 2, kind: 'classification', key: 'DIN 10', text: 'Pitched roofs', count: 2 },
    { n: 3, kind: 'layer', key: 'A-WALL', text: 'Walls drawn', count: 3 },
  ]);
  expect(buildLegend(offers, { skip: (kind) => kind === 'layer', max: 1 })).toHaveLength(1);
});

test('a keynote file is read as offices write it', () => {
  const { notes, rows, bad } = parseKeynoteFile('\uFEFFKey,Text\r\nD10;Brick wall; two leaves\r"A,1","He said ""no"""\nKey\tis a key here\n\nlonely\nd10,Brick');
  // The later d10 replaces the text but keeps the first place, so four rows make three notes.
  // "Key" counts as a header on the first line only.
  expect([...notes]).toEqual([['d10', 'Brick'], ['a,1', 'He said "no"'], ['key', 'is a key here']]);
  expect([rows, bad]).toEqual([4, 1]);
  const legend = buildLegend([{ kind: 'classification', key: 'Uniclass D10', text: 'Wall' }, { kind: 'layer', key: 'Other' }]);
  // "Uniclass D10" finds its note by its last word.
  expect(withNotes(legend, notes).map(({ text }) => text)).toEqual(['Brick', 'Other']);
});

test('a legend edited as text keeps what its lines name, in their order', () => {
  const legend = buildLegend(['a', 'b', 'c'].map((key) => ({ kind: 'layer', key })));
  expect(legendFromText(legendText(legend), legend)).toEqual(legend);
  // Line " 1 " has no words, so the text falls back to the key. Entry 2 goes because no line names
  // it, and the second 1 finds its entry already used.
  expect(legendFromText('3\tlast first\n 1 \n9 nobody\n1 twice\nwords', legend).map(({ n, text }) => `${n} ${text}`)).toEqual(['3 last first', '1 a']);
});
