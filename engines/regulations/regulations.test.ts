/*
 * Runs the rule packs through cleaning, storing, pinning and measuring, with small invented packs
 * built by `pack`, `riser` and `width`. Raw objects go in the way a pack's writer might hand them
 * over, faults included, and the tests compare both what is kept and the sentences that report the
 * rest. The store test is one long sequence: each step starts from the packs, mode and drawing
 * that the steps before it left, so its lines can't be reordered. The other tests build their own
 * data and stand alone.
 */
import { expect, test } from 'vitest';
import { clearOpening, cleanPack, judge, keepPins, leastWidth, overlaps, packStore, pinStatus, ruleSource, wallsHit, type Outline } from './index';
import { cleanProcess, cleanSatisfy, cleanScale, cleanNotes } from './sections';

/// An invented place, as all of these are.
const pack = (id: string, rules: object, more: object = {}) => ({ id, name: id.toUpperCase(), jurisdiction: { country: 'XX' }, rules, ...more });
const riser = (value: number, clause = '') => ({ 'stair.riser.max': { label: 'Riser', op: '<=', unit: 'mm', value, clause } });
const width = (value: number) => ({ 'stair.width.min': { op: '>=', unit: 'mm', value } });

test('a pack is cleaned, and its faults are told', () => {
  const cases: [unknown, string][] = [
    [null, 'a pack is an object'],
    [{ ...pack('a', riser(1)), id: 'A' }, 'id has'],
    [pack('aa', {}), 'the pack has no rules'],
    [pack('aa', { 'stair.x': { op: '=', unit: 'mm', value: 1 } }), 'rule stair.x: op is one of'],
    [pack('aa', { 'stair.x': { op: 'between', unit: 'mm', min: 2, max: 1 } }), 'rule stair.x: it needs min and max'],
  ];
  // A case passes when its text occurs in one of the errors, so a pack may report other faults as
  // well.
  for (const [raw, error] of cases) expect(cleanPack(raw)).toMatchObject({ ok: false, errors: expect.arrayContaining([expect.stringContaining(error)]) as unknown });
  // Faults in these optional fields don't cost the pack its rules: each field falls back to a
  // neutral value, and the version "3" becomes null because it is text, not a number.
  const { pack: clean } = cleanPack(pack('aa', riser(150), { source: 'javascript:alert(1)', review: { state: 'odd' }, version: '3' }));
  expect(clean).toMatchObject({ source: '', review: { state: 'draft' }, version: null, rules: { 'stair.riser.max': { value: 150 } } });
});

test('the right packs are active', () => {
  // City states only a riser. The width of 900 that it shows further down comes from its base.
  const store = packStore({ bundled: [pack('base', { ...riser(180, 'B 1'), ...width(900) }, { version: 4 }), pack('city', riser(170, 'C 2'), { base: 'base' })], fallback: 'base' });
  const limits = () => store.profiles().map((each) => `${each.id} ${each.rule('stair.riser.max')?.value ?? '-'} ${each.rule('stair.width.min')?.value ?? '-'}`);
  expect(limits()).toEqual(['base 180 900']);
  // An empty choice is a choice and leaves no profile, whereas a choice of unknown ids only, as in
  // the next step, brings the fallback back.
  store.setActivePacks([]);
  expect(limits()).toEqual([]);
  store.setActivePacks(['gone']);
  expect(limits()).toEqual(['base 180 900']);
  store.setActivePacks(['base', 'city']);
  expect(limits()).toEqual(['base 180 900', 'city 170 900']);
  expect(ruleSource(store.profiles()[1], 'stair.riser.max').text).toBe('city C 2, overrides base B 1');
  // Chain folds base into city: one profile remains, with city's own 170 and the inherited 900.
  store.setMode('chain');
  expect(limits()).toEqual(['city 170 900']);

  expect(store.addOwnPack(pack('city', riser(1))).errors).toEqual(['a built-in pack already has the id city']);
  // A person's own pack can't declare itself reviewed; it comes back as a draft.
  expect(store.addOwnPack(pack('office', { ...riser(190), ...width(1100) }, { review: { state: 'reviewed' } })).pack?.review.state).toBe('draft');
  store.setActivePacks(['base', 'office']);
  // Strict takes the harder limit of each rule over both packs: of the risers 180 and 190 the
  // lower, of the widths 900 and 1100 the higher.
  store.setMode('strict');
  expect(limits()).toEqual(['base 180 1100']);
  expect(store.profiles()[0].rule('stair.width.min')?.from).toBe('office');

  // the project's own choice counts before the person's
  store.setDrawing({ packs: ['office', 'office', 7], rulesOff: ['office:stair.riser.max', 'bad'], mode: 'odd' });
  // The repeated id and the 7 are dropped, and the riser that is switched off shows as "-". Of the
  // switched-off rules only the entry of the form pack:rule stays.
  expect([limits(), store.drawing?.rulesOff]).toEqual([['office - 1100'], ['office:stair.riser.max']]);
  store.setDrawing(null);
  expect(limits()).toEqual(['base 180 1100']);
  // A library pack takes the place of the own pack with the same id, and the two malformed entries
  // add nothing.
  store.setLibraryPacks([{ pack: pack('office', riser(140)) }, { pack: {} }, null]);
  expect([store.ownPacks(), store.listPacks().map(({ from }) => from)]).toEqual([[], ['bundled', 'bundled', 'library']]);
});

test('own packs come back from where they were kept', () => {
  const store = packStore();
  store.addOwnPack(pack('office', riser(190), { in_force: '2026-01-01', covers: ['houses'] }));
  const again = packStore();
  // The trip through JSON stands for storage, so whatever a pack needs later has to survive as
  // plain JSON.
  again.setOwnPacks(JSON.parse(JSON.stringify(store.ownPacks())) as unknown[]);
  expect(again.listPacks()).toEqual(store.listPacks());
});

test('pins tell whether a pack changed', () => {
  const packs = [{ id: 'a', version: 4 }, { id: 'b', version: null }, { id: 'c', version: 1 }];
  expect(pinStatus({ a: 3, b: 2, c: 1 }, packs).map(({ state }) => state)).toEqual(['newer', 'unversioned', 'same']);
  // First call: a keeps its old pin 3, z goes because it isn't among the chosen, b has no version
  // to pin, and c is pinned at 1. Naming a in the last argument moves its pin to 4. Pins that
  // aren't an object count as none.
  expect([keepPins({ a: 3, z: 1 }, ['a', 'b', 'c'], packs), keepPins({ a: 3 }, ['a'], packs, ['a']), keepPins('x', ['c'], packs)]).toEqual([{ a: 3, c: 1 }, { a: 4 }, { c: 1 }]);
});

test('values against rules, and what is measured', () => {
  const rule = cleanPack(pack('aa', riser(150))).pack!.rules['stair.riser.max'];
  // The slack is a millionth of the limit, 0.00015 at 150, so an excess of 0.0000001 passes. Not
  // measured gives null, which is neither pass nor failure.
  expect([judge(rule, 150.0000001), judge(rule, 175), judge(rule, null)]).toEqual([true, false, null]);
  const box = (x: number, y = 0, w = 100, h = 100): Outline => [[x, y], [x + w, y], [x + w, y + h], [x, y + h]];
  // The boxes share 5, then 6, then only an edge. Sharing 5 is still tolerated.
  expect([overlaps(box(0), box(95)), overlaps(box(0), box(94)), overlaps(box(0), box(50, 100))]).toEqual([false, true, false]);
  // The wall's axis is at 150. With a thickness of 94 its face is at 103, clear of the landing
  // that ends at 100; with 120 it is at 90 and hits. The result holds the wall's index.
  expect([...wallsHit({ pieces: [{ kind: 'landing', poly: box(0) }] }, [{ a: [150, 0], b: [150, 100], t: 94 }, { a: [150, 0], b: [150, 100], t: 120 }])]).toEqual([1]);
  expect(leastWidth([[0, 0], [100, 0], [100, 30], [0, 30]])).toBeCloseTo(30);
  const open = (typeKey: string) => Object.values(clearOpening({ typeKey, width: 900, height: 1200 }));
  // The numbers are width, height and area in the order of the object's properties. Hung sashes
  // clear half the height and revolving doors half the width.
  expect([open('win-hung'), open('win-fixed'), open('win-louvred'), open('door-revolving'), open('casement')]).toEqual([[900, 600, 540_000], [0, 0, 0], [0, 0, 0], [450, 1200, 540_000], [900, 1200, 1_080_000]]);
});

test('sections that people read', () => {
  const problems: string[] = [];
  const note = (text: string) => void problems.push(text);
  const sources = [{ title: 'Guide', url: 'https://example.org', fetched: '2026-01-02' }, { title: 'Old', url: 'http://example.org', fetched: 'soon' }];
  const process = cleanProcess({ sources, steps: [{ id: 'apply', title: 'Apply', fee: { text: '10', source: 0 }, time: { text: '2 weeks', source: 1 }, source: 5 }, { id: 'apply', title: 'Twice' }, { id: 'Bad id', title: 'X' }] }, note)!;
  // Both later steps fall to their ids. The fee stays because source 0 has a valid date; the time
  // cites source 1, fetched "soon", and is lost.
  expect(process.steps).toEqual([expect.objectContaining({ fee: { text: '10', source: 0 }, source: -1 })]);
  expect(process.steps[0].time).toBeUndefined();
  // The order counts: sources are reported first, then the steps one by one, and ids last.
  expect(problems).toEqual([
    'process: source "Old": url must be an https address', 'process: source "Old": fetched must be the date it was read (YYYY-MM-DD)',
    "process step 1: a time frame needs the source it was read from, with the date it was read", "process step 1: source 5 is not one of the section's sources",
    'process: id used twice: apply', 'process: an id is lower-case words joined by dashes: "Bad id"',
  ]);
  // A bad denominator costs only itself, while a satisfy entry without a known kind goes as a
  // whole.
  expect([cleanScale({ text: '1:50', minDenominator: 20, maxDenominator: 0 }, 'x', note), cleanSatisfy([{ words: Array.from({ length: 15 }, (_, at) => `W${at}`) }, { view: ['odd'] }], 'x', note)]).toEqual([{ text: '1:50', minDenominator: 20 }, [{ words: Array.from({ length: 12 }, (_, at) => `w${at}`) }]]);
  expect(cleanNotes({ items: Array.from({ length: 250 }, (_, at) => ({ id: `n${at}`, discipline: 'fire', title: 'T', text: 'T' })) }, note)?.items).toHaveLength(200);
});
