/*
 * Runs `findCommands` over one made-up list and compares the labels in order, so both what is
 * found and how it is ranked are checked.
 */
import { expect, test } from 'vitest';
import { findCommands, type Found } from './command-search';

/**
 * An empty `why` means that the command can run now.
 */
const command = (label: string, about = '', place = 'Build', why = ''): Found => ({ id: label, label, about, place, keys: '', why, run: () => {} });
const all = [
  command('Wall opening'),
  command('Trim', 'Extends or shortens a wall to another one.'),
  command('Curtain wall'),
  command('Wall'),
  command('Stair', '', 'Build › Building'),
  command('Paste walls', '', 'Modify', 'Nothing was copied yet.'),
  command('Fenêtre'),
  command('Copy', '', 'Modify', 'Select something first.'),
  command('Copy to levels'),
  command('Match', 'Makes a copy of how something looks.'),
];

// `Paste walls` matches as well as `Curtain wall` but can't run, so it follows it, still ahead of
// `Trim`, which has the word just in its sentence.
test.each([
  ['wall', ['Wall', 'Wall opening', 'Curtain wall', 'Paste walls', 'Trim']],
  ['extend', ['Trim']],
  ['stairs', ['Stair']],
  ['build stair', ['Stair']],
  ['fene', ['Fenêtre']],
  ['roof', []],
  // what can be run at once stands first
  ['copy', ['Copy to levels', 'Copy', 'Match']],
])('"%s" finds what is called so first, then what does it', (typed, labels) => {
  expect(findCommands(all, typed).map(({ label }) => label)).toEqual(labels);
});
