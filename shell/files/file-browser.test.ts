/*
 * Runs the path, listing and size helpers of the file dialogs on fixed values, with no page or
 * disk behind them. Tables cover POSIX, drive and share paths, first taken apart into steps and
 * then built up from typed text; the rest covers lists, endings and sizes.
 */
import { expect, test } from 'vitest';
import { parentOf, shownEntries, sizeText, stepsTo, typedPath, withEnding } from './file-browser';

test.each([
  ['/home/anna/plans', ['/', 'home', 'anna', 'plans'], '/home/anna'],
  ['/', ['/'], null],
  ['C:\\Projects\\Haus', ['C:', 'Projects', 'Haus'], 'C:\\Projects'],
  ['C:\\Projects', ['C:', 'Projects'], 'C:\\'],
  ['\\\\server\\share\\Haus', ['\\\\server\\share', 'Haus'], '\\\\server\\share\\'],
])('the way to %s', (path, names, parent) => {
  expect(stepsTo(path).map(({ name }) => name)).toEqual(names);
  // The last step is built by joining names onto the root, so equality shows that the separators
  // survive.
  expect(stepsTo(path).at(-1)!.path).toBe(path);
  expect(parentOf(path)).toBe(parent);
});

test.each([
  ['house.ifc', '/plans', '/plans/house.ifc'],
  ['../a/./b', '/plans/x', '/plans/a/b'],
  ['~/plans', '/plans', '/home/anna/plans'],
  ['~', '/plans', '/home/anna'],
  ['/etc/', '/plans', '/etc'],
  ['a\\b', '/plans', '/plans/a\\b'], // a name, where folders are told apart by "/"
  ['D:\\x', 'C:\\work', 'D:\\x'],
  ['a/b', 'C:\\work', 'C:\\work\\a\\b'],
  ['../../..', '/plans', '/'],
])('typing %s in %s means %s', (text, folder, path) => {
  // "../../.." from "/plans" reaches "/" at its first part; there parentOf gives null and the path
  // stays put.
  expect(typedPath(text, folder, '/home/anna')).toBe(path);
});

test('folders come first, numbers count as numbers, hidden names stay away', () => {
  const entries = [
    { name: 'Haus 10.ifc', dir: false, size: 1 },
    { name: '.git', dir: true },
    { name: 'haus 2.IFC', dir: false, size: 2 },
    { name: 'plans', dir: true },
    { name: 'notes.txt', dir: false, size: 3 },
  ];
  const names = (change: object) =>
    shownEntries(entries, { extensions: ['.ifc'], foldersOnly: false, sort: 'name', descending: false, ...change }).map(({ name }) => name);
  expect(names({})).toEqual(['plans', 'haus 2.IFC', 'Haus 10.ifc']);
  // Descending order turns the sizes to 3, 2, 1 but leaves the folder in front, since that
  // comparison is never reversed.
  expect(names({ extensions: [], sort: 'size', descending: true })).toEqual(['plans', 'notes.txt', 'haus 2.IFC', 'Haus 10.ifc']);
  expect(names({ foldersOnly: true })).toEqual(['plans']);
});

test('a name gets the ending of its kind once', () => {
  expect(['house', 'house.v2', 'house.IFC', 'house.'].map((name) => withEnding(name, ['.ifc', '.ifczip']))).toEqual([
    'house.ifc',
    'house.v2.ifc',
    'house.IFC',
    'house.ifc',
  ]);
  expect(withEnding('house', [])).toBe('house');
});

test('sizes are short', () => {
  // 999,960 becomes 999.96 after one division, still at least 999.5, so it is divided again and
  // reads "1 MB", not "1000 kB".
  expect([999, 2_345_678, 18_400_000, 999_960].map((bytes) => sizeText(bytes, 'en'))).toEqual(['999 byte', '2.3 MB', '18 MB', '1 MB']);
});
