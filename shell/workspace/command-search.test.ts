import { expect, test } from 'vitest';
import { findCommands, type Found } from './command-search';

const command = (label: string, about = '', place = 'Build', why = ''): Found => ({ id: label, label, about, place, keys: '', why, run: () => {} });
const all = [
  command('Wall opening'),
  command('Trim', 'Extends or shortens a wall to another one.'),
  command('Curtain wall'),
  command('Wall'),
  command('Stair', '', 'Build › Building'),
  command('Paste walls', '', 'Modify', 'Nothing was copied yet.'),
  command('Fenêtre'),
];

test.each([
  ['wall', ['Wall', 'Wall opening', 'Curtain wall', 'Paste walls', 'Trim']],
  ['extend', ['Trim']],
  ['stairs', ['Stair']],
  ['build stair', ['Stair']],
  ['fene', ['Fenêtre']],
  ['roof', []],
])('"%s" finds what is called so first, then what does it', (typed, labels) => {
  expect(findCommands(all, typed).map(({ label }) => label)).toEqual(labels);
});
