/*
 * Checks the parts list, its CSV form and the shared parts library against one small board. The
 * `board` helper builds four parts, and `row` takes the first line that `partsList` makes of them
 * and lays the facts of a case over it. Those rows then go through `bomChecks`, out and back
 * through the CSV functions, and into `updateFromBoard`, whose libraries feed the tests for
 * applying, reading and merging. Days are passed in as fixed strings, so the results don't depend
 * on the clock.
 */
import { expect, test } from 'vitest';
import { Board } from '../board/board';
import { footprint } from '../board/footprints';
import { applyToBoard, mergeLibraries, newLibrary, readLibrary, updateFromBoard } from './library';
import { bomChecks, bomCsv, cleanFields, partsList, readBomCsv, type PartsRow } from './list';

/**
 * R10 is added before R2 and R1 so that the order in the results has to come from sorting, not
 * from insertion.
 */
function board(): Board {
  const made = new Board();
  const add = (ref: string, value: string, part = '', side: 'top' | 'bottom' = 'top') => made.addPart(ref, footprint('R0805')!, { value, part, side });
  add('R10', '10k');
  add('U1', 'Amp', 'LM358');
  add('R2', '10k', '', 'bottom');
  add('R1', '1k');
  return made;
}
/**
 * Starts from R1's line, so the key is `vf:1k|R0805`. The overrides are laid on top without
 * `cleanFields` and don't recompute the key: a row with another `footprint` still counts as the
 * same line.
 */
const row = (fields: object): PartsRow => ({ ...partsList(board())[0], ...fields });

test('like parts are one line', () => {
  // 30 February fits the date pattern but is no calendar day, so `cleanFields` stores an empty
  // `checked`.
  const fields = { 'pn:LM358': { maker: 'TI', lifecycle: 'active', checked: '2024-02-30' } };
  expect(partsList(board(), fields).map(({ key, refs, top, bottom, maker, lifecycle, checked }) => [key, refs.join(), top, bottom, maker, lifecycle, checked])).toEqual([
    ['vf:1k|R0805', 'R1', 1, 0, '', 'unknown', ''],
    ['vf:10k|R0805', 'R2,R10', 1, 1, '', 'unknown', ''],
    ['pn:LM358', 'U1', 1, 0, 'TI', 'active', ''],
  ]);
});

// The limit is exclusive: from 2023-01-01 to 2024-01-02 is 366 days and stale, from 2023-01-02 it
// is 365 and passes. The empty case stops after `no-mpn`, because an unknown lifecycle returns
// before the second source and the date are looked at.
test.each<[object, string[]]>([
  [{ lifecycle: 'obsolete' }, ['bom.obsolete', 'bom.no-mpn', 'bom.no-second', 'bom.no-date']],
  [{ lifecycle: 'active', mpn: 'x', checked: '2023-01-01' }, ['bom.stale 366']],
  [{ lifecycle: 'active', mpn: 'x', checked: '2023-01-02' }, []],
  [{ lifecycle: 'last-buy', mpn: 'x', second: 'y', checked: '2024-01-01' }, ['bom.last-buy']],
  [{}, ['bom.unknown', 'bom.no-mpn']],
])('checks of %o', (fields, found) => {
  const codes = (today: string) => bomChecks([row(fields)], { today }).map(({ code, days }) => (days ? `${code} ${days}` : code));
  expect(codes('2024-01-02')).toEqual(found);
  // Without a day for today `daysBetween` gives null, so age can't be judged.
  expect(codes('').some((code) => code.startsWith('bom.stale'))).toBe(false);
});

test('the parts list goes out as a table and comes back', () => {
  const rows = [row({ maker: '=Sum, "Inc"', mpn: '-5.5', note: '+46 8', second: "it's", lifecycle: 'active', checked: '2024-01-01', source: 'a\nb' })];
  // Thirteen titles for six line columns and seven fact columns. Their wording is free because
  // reading goes by place.
  const text = bomCsv(rows, Array.from({ length: 13 }, (_, i) => `Titel ${i}`));
  expect(text).toContain(`"'=Sum, ""Inc""",-5.5,active,2024-01-01,"a\nb",it's,'+46 8\r\n`);
  // The byte order mark and the records with only empty cells are dropped before counting, so just
  // `other,1` is skipped: it is too short and its key has no `pn:` or `vf:` prefix.
  expect(readBomCsv(`\uFEFF${text}\r\n,,,\r\nother,1\r\n`)).toEqual({ fields: { [rows[0].key]: cleanFields(rows[0]) }, read: 1, skipped: 1 });
});

const at = (day: number) => `2024-01-${String(day).padStart(2, '0')}T00:00:00Z`;

test('a library learns from boards and never forgets', () => {
  const first = updateFromBoard(newLibrary('Shared', at(1)), [row({ maker: 'TI', mpn: 'X1', lifecycle: 'active' })], { at: at(2), by: 'Ann' });
  expect(first).toMatchObject({ added: 1, changed: 0, unchanged: 0, library: { updated: at(2) } });
  const { key } = row({});
  expect(first.library.parts[key]).toMatchObject({ description: '1k', history: [{ at: at(2), by: 'Ann', changed: ['new'] }] });
  // another board knows less, then more
  expect(updateFromBoard(first.library, [row({ footprint: '', lifecycle: 'unknown' })], { at: at(3) })).toMatchObject({ unchanged: 1, library: { parts: { [key]: { maker: 'TI', lifecycle: 'active' } } } });
  // Starts again from `first.library`, so the later check for `TI` proves that an update leaves
  // its input alone. The row's empty `mpn` and unknown lifecycle neither erase what is stored nor
  // appear in `changed`.
  const more = updateFromBoard(first.library, [row({ maker: 'NXP', note: 'new' })], { at: at(4), by: 'Bo' });
  expect(more.library.parts[key]).toMatchObject({ maker: 'NXP', mpn: 'X1', updated: at(4), by: 'Bo', history: [{}, { changed: ['maker', 'note'] }] });
  expect(first.library.parts[key].maker).toBe('TI');
  expect(readLibrary(JSON.stringify(more.library))).toEqual({ library: more.library, problems: [] });
});

test('a board takes what it does not know, or all that the library knows', () => {
  const { library } = updateFromBoard(newLibrary('L'), [row({ maker: 'TI', mpn: 'X1', lifecycle: 'active', checked: '2022-01-01' })], { at: at(1) });
  const { key } = row({});
  // An `unknown` lifecycle counts as not known, so the library's `active` replaces it even without
  // overwriting, while `Mine` stays.
  const current = { [key]: { maker: 'Mine', note: 'keep', lifecycle: 'unknown' } };
  const apply = (overwrite: boolean) => applyToBoard(library, [{ key }, { key: 'pn:none' }], { today: '2024-01-01', current, overwrite });
  expect(apply(false)).toEqual({
    fields: { [key]: { maker: 'Mine', mpn: 'X1', lifecycle: 'active', checked: '2022-01-01', source: '', second: '', note: 'keep' } },
    found: 1, missing: ['pn:none'], stale: [{ key, days: 730 }], unknown: 0,
  });
  // Overwriting takes only what the library has: its note is empty, so `keep` survives.
  expect(apply(true).fields[key]).toMatchObject({ maker: 'TI', note: 'keep' });
});

test.each<[unknown, object]>([
  ['{', { library: null, problems: [{ code: 'lib.json' }] }],
  [{ format: 'x' }, { library: null, problems: [{ code: 'lib.format' }] }],
  [{ format: 'wj-parts-library', version: 9, updated: 'soon', parts: { bad: {}, 'pn:a': 5, 'pn:b': { history: [{ at: 'x' }, { at: at(1) }] } } }, {
    library: { updated: '', parts: { 'pn:b': { lifecycle: 'unknown', history: [{ at: at(1), by: '', changed: [] }] } } },
    problems: [{ code: 'lib.version', version: 9 }, { code: 'lib.part', key: 'bad' }, { code: 'lib.part', key: 'pn:a' }],
  }],
])('reading %o', (input, result) => {
  expect(readLibrary(input)).toMatchObject(result);
});

test('libraries merge by their histories', () => {
  const one = (key: string, maker: string) => ({ ...row({ maker }), key });
  const base = updateFromBoard(newLibrary('Base'), ['pn:a', 'pn:b', 'pn:c'].map((key) => one(key, 'M')), { at: at(1) }).library;
  // Against the base, `pn:b` changes here only, `pn:c` on both sides, and `pn:a` on neither.
  const local = updateFromBoard(base, [one('pn:b', 'L'), one('pn:c', 'L'), one('pn:l', 'L')], { at: at(2) }).library;
  const remote = updateFromBoard(base, [one('pn:c', 'R'), one('pn:r', 'R')], { at: at(3) }).library;
  const { library, taken, conflicts } = mergeLibraries(local, remote);
  expect(taken).toEqual({ same: 1, local: 1, onlyLocal: 1, remote: 1, onlyRemote: 1 });
  expect(conflicts).toEqual([{ key: 'pn:c', fields: ['maker'], taken: 'remote' }]);
  // `pn:c` has three entries: the shared one from day 1, the local one from day 2 and the remote
  // one from day 3, whose later maker wins.
  expect(Object.values(library.parts).map(({ key, maker, history }) => `${key} ${maker} ${history.length}`)).toEqual(['pn:a M 1', 'pn:b L 2', 'pn:c R 3', 'pn:l L 1', 'pn:r R 1']);
  expect(library.updated).toBe(at(3));
});
