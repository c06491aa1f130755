/*
 * Checks holdBack and giveBack against one small list of people: what is replaced by a
 * placeholder, and how a rewritten text gets its words again.
 */
import { expect, test } from 'vitest';
import { giveBack, holdBack } from './personal';

/**
 * A name in one field is split at its last space, here into "Jo van" and "Dam".
 */
const people = [{ given: 'Ada', family: 'Wood' }, { given: '', family: 'Jo van Dam' }, { given: '', family: 'Concrete' }];

test.each([
  ['Drawn by Ada Wood, ada.wood@example.org', 'Drawn by [name], [e-mail]'],
  ['WOOD, Ada: +49 (0)30 123 45 67', '[name]: [phone]'],
  ['Checked by Jo van Dam; Dam, Jo van', 'Checked by [name]; [name]'], // all in one field
  ['Concrete Wood, 18 mm; Adawood; 2O2Fr$t4X7Zf8NOew3FLOH; 1.2.3.4; +3000 mm; +0.00 @ level 1', null],
])('%s', (text, held) => {
  expect(holdBack(text, people)).toEqual(held ? { value: held, sent: { heldBack: 2 } } : { value: text });
});

// Placeholders are filled by kind, so phone and name may change places. "Nobody" holds no name to
// fill [name] with, hence null.
test.each([
  ['Key with ada@example.org', 'Key with [e-mail]', 'Key with ada@example.org'],
  ['Ada Wood, +49 30 1234567, b@c.de', '[phone] ([name]); garden', '+49 30 1234567 (Ada Wood); garden'],
  ['Fill in [name]', 'Do fill in [name]', 'Do fill in [name]'],
  ['Nobody', 'Ask [name]', null],
])('of “%s”, “%s” is written back whole', (original, text, back) => expect(giveBack(text, original, people)).toBe(back));

test('whatever depth a text stands at, and whatever else stays as it is', () => {
  // The total has twelve digits, but only strings are searched.
  const rows = { rows: [['Ada Wood', 12.5, null, true]], total: 491_701_234_567 };
  expect(holdBack(rows, people)).toEqual({ value: { rows: [['[name]', 12.5, null, true]], total: 491_701_234_567 }, sent: { heldBack: 1 } });
});
