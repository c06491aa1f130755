/*
 * Checks named variables from both sides: what typed values make of them, and which edits of a
 * list are accepted. The tests share one small list, which works because an edit returns a new
 * list and leaves the given one as it was. Refusals are compared as a code followed by the text it
 * concerns, so a test also fixes which variable gets the blame.
 */
import { expect, test } from 'vitest';
import { parseValue } from './typed-value';
import { addVariable, cleanVariables, distance, lookupOf, MAX_TEXT, parseCsv, removeVariable, renameVariable, setText, type Edited, type Variable } from './variables';

/**
 * wall is 0.24 m and Storey 3 · 0.24 + 2 = 2.72 m, while twice is a bare number. The capital in
 * Storey lets the tests show that letter case doesn't matter.
 */
const vars: Variable[] = [{ name: 'wall', text: '240mm' }, { name: 'Storey', text: '3 * wall + 2m' }, { name: 'twice', text: '2' }];
const code = (edited: Edited) => (edited.ok ? 'ok' : `${edited.code} ${edited.text}`.trim());
const typed = (text: string, list = vars) => {
  const value = parseValue(text, 'mm', lookupOf(list, 'mm'));
  return value && 'v' in value ? Number(value.v.toFixed(6)) : value?.kind === 'error' ? value.message : value;
};

test('typed values take named sizes, and numbers stay numbers', () => {
  expect([typed('=wall'), typed('=storey - 100'), typed('= twice * WALL')]).toEqual([0.24, 2.62, 0.48]);
  expect(parseValue('=twice', 'mm', lookupOf(vars, 'mm'))).toMatchObject({ num: 2 });
  // "wlal" is one exchange of neighbours away from "wall", and four letters allow a distance of 1.
  // Nothing is that close to "door".
  expect([typed('=wlal'), typed('=door')]).toEqual(['Nothing is named “wlal”. Did you mean “wall”?', 'Nothing is named “door”.']);
});

test('what can’t be worked out is refused, also where others need it', () => {
  // Setting wall to "storey / 2" closes a circle, as Storey needs wall; the name reported is the
  // one that the new text uses.
  const cases: [Edited, string][] = [
    [addVariable(vars, 'door', '= 2 * storey', 'mm'), 'ok'],
    [addVariable(vars, 'WALL', '1m', 'mm'), 'exists WALL'],
    [addVariable(vars, 'mm', '1m', 'mm'), 'badname_taken mm'],
    [addVariable(vars, 'max', '1m', 'mm'), 'badname_taken max'],
    [addVariable(vars, 'two words', '1m', 'mm'), 'badname_form two words'],
    [addVariable(vars, 'door', ' ', 'mm'), 'novalue door'],
    [addVariable(vars, 'door', 'gate', 'mm'), 'name gate'],
    [setText(vars, 'wall', 'storey / 2', 'mm'), 'broken Storey'],
    [setText(vars, 'wall', '1', 'mm'), 'ok'],
    [setText(vars, 'twice', '1m', 'mm'), 'ok'],
    [setText(vars, 'gate', '1m', 'mm'), 'name gate'],
    [removeVariable(vars, 'wall'), 'used Storey'],
    [removeVariable(vars, 'storey'), 'ok'],
  ];
  expect(cases.map(([edited]) => code(edited))).toEqual(cases.map(([, wanted]) => wanted));
  // wall / twice works while twice is a number. As 1 m it makes a length divided by a length, so
  // the edit is refused on behalf of part.
  expect(code(setText([...vars, { name: 'part', text: 'wall / twice' }], 'twice', '1m', 'mm'))).toBe('broken part');
});

test('a rename holds wherever the name is used, or nowhere', () => {
  const renamed = renameVariable([...vars, { name: 'gap', text: 'max(WALL; 1) + wall_2 - wall' }], 'Wall', 'thickness');
  expect(renamed.ok && renamed.vars.map(({ text }) => text)).toEqual(['240mm', '3 * thickness + 2m', '2', 'max(thickness; 1) + wall_2 - thickness']);
  // The only clash is with the variable itself, so changing just the case is allowed.
  expect(code(renameVariable(vars, 'wall', 'WALL'))).toBe('ok');
  expect(code(renameVariable(vars, 'wall', 'storey'))).toBe('exists storey');
  // The text has 4 + 39 · 5 = 199 characters. Its 40 names grow by 5 each, to 399, which is over
  // the limit of 200.
  expect(code(renameVariable([...vars, { name: 'sum', text: `wall${'+wall'.repeat((MAX_TEXT - 4) / 5)}` }], 'wall', 'thickness'))).toBe('long sum');
});

test('tables and stored lists are read, whatever they hold', () => {
  // Only the first separator splits a row, so "1,2" stays whole as the text. The byte order mark
  // must go first, or the heading would not be recognised.
  expect(parseCsv('\ufeffName,Value\r\nwall;240mm\n\n"a,b",1,2\nalone\r"q","say ""x"""')).toEqual([
    { name: 'wall', text: '240mm' }, { name: 'a,b', text: '1,2' }, { name: 'alone', text: '' }, { name: 'q', text: 'say "x"' },
  ]);
  // " a " and "A" share a key and the first one stays; mm is taken by a unit.
  expect(cleanVariables([{ name: ' a ', text: '1m' }, { name: 'A', text: '2m' }, { name: 'mm', text: '1' }, { name: 3 }, null])).toEqual([{ name: 'a', text: '1m' }]);
  expect([distance('widht', 'width'), distance('abc', 'cab'), distance('a', 'a')]).toEqual([1, 2, 0]);
});
