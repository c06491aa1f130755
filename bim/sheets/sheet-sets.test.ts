/*
 * Checks the rules for sheets that go out together: names of files, cleaning and order of sets,
 * receipts found for an issue, and advice. It also covers pens, the monochrome table and the
 * placing of views. The cases call the functions directly with small plain objects, some cast to
 * the full type because only a few fields are read. No case needs another to run first.
 */
import { describe, expect, it } from 'vitest';
import { PEN_SETS } from './drawing/pens';
import { choiceFor, classOfItem, exportSet, FOLLOW, importSet, readPenSetsFrom, resolveBase } from './pen-sets';
import { applyPosition } from './positions';
import { printSheets } from './print-style';
import { advice, cleanSet, DEFAULT_NAMING, distinctNames, dropGoneSheets, fileName, receiptsForIssue, sheetOrder, type Receipt } from './sheet-sets';

describe('names of files', () => {
  // In the second case the number is empty and the leading dash goes. A field that is not known
  // stays in its braces. In the fourth, each run of forbidden characters becomes one dash and the
  // dots at both ends go; the dash at the front stays, since it arises after the pattern's own
  // dashes were handled.
  it.each([
    [DEFAULT_NAMING, { number: 'A-1', title: 'Plan' }, 'A-1 - Plan'],
    [DEFAULT_NAMING, { title: 'Plan', revision: 'B' }, 'Plan - B'],
    ['{stage} {number}', { number: 'A-1' }, '{stage} A-1'],
    ['{title}', { title: '../etc/pass: wd.' }, '-etc-pass- wd'],
    ['{title}', {}, 'sheet'],
  ])('%s of %j', (pattern, fields, name) => expect(fileName(pattern, fields)).toBe(name));

  // Names are compared without case but keep their own spelling, so the third is numbered 3.
  it('no file replaces another one', () => expect(distinctNames(['Plan', 'plan', 'Plan'])).toEqual(['Plan', 'plan (2)', 'Plan (3)']));
});

it('a set keeps each sheet once, and loses those that are gone', () => {
  const set = cleanSet({ id: 's', name: ' ', sheets: ['sheet-2', '', 'sheet-2', 'cover'] })!;
  expect(set).toEqual({ id: 's', name: 'Set', sheets: ['sheet-2', 'cover'], out: 'pdf-one' });
  // Only keys made of "sheet-" and digits are checked against the project, so "cover" stays
  // although it is not in the set of kept ones.
  expect(dropGoneSheets([set], new Set(['sheet-1']))[0].sheets).toEqual(['cover']);
});

it('sheets stand by the letters before their numbers', () => {
  const sheets = ['M-101', 'A-201', 'X-1', '001'].map((number) => ({ number }));
  // The list is read as A, S, M. The ranks are 0 for A-201, 2 for M-101, 3 for the unlisted X and
  // 4 for a number without letters.
  expect(sheetOrder(sheets, { by: 'prefix', list: ['a', 'S', 'M'] }).map(({ number }) => number)).toEqual(['A-201', 'M-101', 'X-1', '001']);
});

it('an issue finds the files that hold exactly its sheets', () => {
  const receipt = (...of: [string, string][]) => ({ files: [{ of: of.map(([sheet, revision]) => ({ sheet, revision })) }] }) as unknown as Receipt;
  const issue = { sheets: [{ id: 'a', rev: 'C' }, { id: 'b', rev: 'D' }] } as Parameters<typeof receiptsForIssue>[1];
  // An empty revision in a receipt matches whichever the issue has.
  const [whole, free] = [receipt(['a', 'C'], ['b', 'D']), receipt(['a', ''], ['b', 'D'])];
  // The third receipt lacks sheet b, and the fourth holds a in another revision.
  expect(receiptsForIssue([whole, free, receipt(['a', 'C']), receipt(['a', 'B'], ['b', 'D'])], issue)).toEqual([whole, free]);
});

it('says which sheets are empty, miss a view or have no revision', () => {
  const sheet = (id: string, ...refs: string[]) => ({ id, fields: {} as Record<string, string>, views: refs.map((ref) => ({ kind: 'plan', ref, x: 0, y: 0, ratio: 0 })) });
  const found = advice([sheet('1'), sheet('2', 'x'), { ...sheet('3', 'y'), fields: { revision: 'A' } }], { issued: true, gone: ({ ref }) => ref === 'x', empty: ({ views }) => !views.length });
  // Sheet 1 appears twice: missing revisions are added after the other findings, whatever was
  // found before.
  expect(found.map(({ kind, sheet: id }) => `${kind} ${id}`)).toEqual(['empty 1', 'gone 2', 'norev 1', 'norev 2']);
});

describe('pens', () => {
  const rows = new Map([['project', '{"set":"fine","palette":"blue"}'], ['view:plan:a', '{"set":"follow"}'], ['view:3d', '{"set":"fine"}'], ['own', '{"sets":[{"id":"pens-1","name":"Own","mm":{"cutWall":9}},{"id":"x"}]}']]);

  it('a view chooses field by field over the project', () => {
    const pens = readPenSetsFrom(rows);
    // The row for "3d" gives no entry.
    expect([...pens.views.keys()]).toEqual(['plan:a']);
    // The view's own set wins over "fine", while the palette it does not name comes from the
    // project.
    expect(choiceFor(pens, 'plan:a')).toEqual({ set: FOLLOW, palette: 'blue' });
    expect(choiceFor(pens, 'plan:b')?.set).toBe('fine');
    expect([20, 50, 100, 500].map((ratio) => resolveBase({ set: FOLLOW, palette: '' }, ratio, [])?.set?.id)).toEqual(['detail', 'standard', 'fine', 'hairline']);
    // A set that cannot be found gives null, not a standard one.
    expect(resolveBase({ set: 'gone', palette: '' }, 50, pens.own)).toBeNull();
    // The width of 9 is held to 2.1, the pens not named come from the standard set, and the set
    // without a name is left out.
    expect(pens.own).toEqual([{ id: 'pens-1', name: 'Own', mm: { ...PEN_SETS.standard, cutWall: 2.1 } }]);
  });

  it('a set travels as a file', () => {
    const read = importSet(exportSet({ name: 'Office', mm: PEN_SETS.fine }));
    // The id comes back empty, as a file carries none.
    expect(read).toEqual({ ok: true, set: { id: '', name: 'Office', mm: PEN_SETS.fine } });
    expect([importSet('{'), importSet('{"format":"x"}')].map((each) => !each.ok && each.error)).toEqual(['json', 'format']);
  });

  it('each item has its pen', () => {
    // A wall known only by its class gets another pen than one known by its kind.
    expect([{ kind: 'wall' }, { kind: 'window' }, { cls: 'IfcFlowSegment' }, { cls: 'IfcStairFlight' }, { cls: 'IfcWall' }].map(classOfItem)).toEqual(['cutWall', 'openings', 'furniture', 'stairs', 'cutSlab']);
  });
});

it('the monochrome table makes every line and text black and leaves areas their tone', () => {
  const [{ items }] = printSheets([{ w: 1, h: 1, items: [{ t: 'line', pts: [], w: 1, g: 0.5, color: '#ff0000' }, { t: 'fill', polys: [], color: '#ffffff' }, { t: 'text', s: '', x: 0, y: 0, size: 1, g: 0.4 }] }], 'monochrome');
  // The white area keeps its tone of 1, compared loosely because the three weights are added as
  // fractions. The colour has to be gone as a key, not just undefined.
  expect(items.map((item) => [item.g, 'color' in item])).toEqual([[0, false], [expect.closeTo(1, 9), false], [0, false]]);
});

it('views go to the places of another sheet in their order; locked ones stay', () => {
  const view = (i: number, locked?: true) => ({ kind: 'plan', ref: String(i), x: 100, y: 100, ratio: 50, ...(locked && { locked }) });
  const composed = { w: 420, h: 297, views: [0, 1, 2].map((i) => ({ i, x: 100, y: 100, box: [50, 50, 150, 150] })) } as unknown as Parameters<typeof applyPosition>[2];
  const slots = [{ x: 120, y: 90, ratio: 0 }, { x: 0, y: 0, ratio: 0 }];
  // The locked view uses up the second place without moving, so the third view finds none: two are
  // skipped.
  expect(applyPosition({ slots }, { views: [view(0), view(1, true), view(2)] }, composed)).toEqual({ moves: [{ i: 0, dx: 20, dy: -10 }], skipped: 2, off: false });
  // Moving by -100 takes the view's box from 50 to -50, beyond the sheet's edge.
  expect(applyPosition({ slots }, { views: [view(0), view(1), view(2)] }, composed, { i: 2, slot: 1 })).toEqual({ moves: [{ i: 2, dx: -100, dy: -100 }], skipped: 0, off: true });
});
