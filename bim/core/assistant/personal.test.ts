import { expect, test } from 'vitest';
import { holdBack } from './personal';

const people = [{ given: 'Ada', family: 'Wood' }, { given: '', family: 'Jo van Dam' }, { given: '', family: 'Concrete' }];

test.each([
  ['Drawn by Ada Wood, ada.wood@example.org', 'Drawn by [name], [e-mail]'],
  ['WOOD, Ada: +49 (0)30 123 45 67', '[name]: [phone]'],
  ['Checked by Jo van Dam; Dam, Jo van', 'Checked by [name]; [name]'], // all in one field
  ['Concrete Wood, 18 mm; Adawood; 2O2Fr$t4X7Zf8NOew3FLOH; 1.2.3.4; +3000 mm; +0.00 @ level 1', null],
])('%s', (text, held) => {
  expect(holdBack(text, people)).toEqual(held ? { value: held, sent: { heldBack: 2 } } : { value: text });
});

test('whatever depth a text stands at, and whatever else stays as it is', () => {
  const rows = { rows: [['Ada Wood', 12.5, null, true]], total: 491_701_234_567 };
  expect(holdBack(rows, people)).toEqual({ value: { rows: [['[name]', 12.5, null, true]], total: 491_701_234_567 }, sent: { heldBack: 1 } });
});
