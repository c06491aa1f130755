/*
 * Checks the curtain measures against numbers worked out by hand, then what cleaning keeps of a
 * faulty document, and last the way into the model and back. The first two tests need no model.
 * The third saves, reads, spoils the stored text and expects the next save to refuse.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import { blindFor, cleanCurtains, cleanCurtainSettings, CURTAIN_DEFAULTS, CURTAIN_PSET, curtainFor, curtainRows, groupRods, readCurtains, saveCurtainsOp, type DressedOpening } from './curtains';

const opening = (key: string, offset: number, width = 1000): DressedOpening => ({ key, offset, width, sill: 900, height: 1200 });

test('windows side by side share a rod, and a pair has whole widths for each panel', () => {
  const set = { ...CURTAIN_DEFAULTS, past: 100, shareGap: 200 };
  // The gap is 2150 - 2000 = 150, under 200. The rod spans 1000 to 3150 and 100 more at either
  // end: 2350. The openings are given out of order on purpose.
  expect(groupRods([opening('b', 2150), opening('a', 1000)], set)).toEqual([{ keys: ['a', 'b'], rod: 2350, top: 2100, sill: 900 }]);
  expect(groupRods([opening('a', 1000), opening('b', 2250)], set)).toHaveLength(2);
  // (2000 × 2 + 2 × 50 × 2) / 1370 = 3.07: 4 widths
  const sewn = { ...set, fullness: 2, sideHem: 50, fabricWidth: 1370, above: 100, floorGap: 10, hem: 100, heading: 80, hookSpacing: 100 };
  // Cut is 2190 + 100 + 80 = 2370, fabric 4 × 2370 and tape 4 × 1370 = 5480. Hooks are 54.8
  // rounded up to 55, and one more for each panel.
  expect(curtainFor({ rod: 2000, top: 2100, sill: 900 }, 2500, sewn)).toEqual({ rod: 2000, rodHeight: 2200, hangsTo: 10, drop: 2190, panels: 2, widths: 4, cut: 2370, fabric: 9480, tape: 5480, hooks: 57 });
  // The room is lower than 2100 + 100, so the rod stops at 2150. The sill less 1000 would be under
  // the floor and becomes 0.
  expect(curtainFor({ rod: 2000, top: 2100, sill: 900 }, 2150, { ...sewn, end: 'below', below: 1000 })).toMatchObject({ rodHeight: 2150, hangsTo: 0 });
  expect([blindFor(opening('a', 0), set), blindFor(opening('a', 0), { blind: { ...set.blind, fit: 'outside' } })]).toEqual([{ width: 990, height: 1200 }, { width: 1100, height: 1250 }]);
});

test('a document keeps what is right in it', () => {
  const { doc, errors } = cleanCurtains({ windows: { a: 'both', b: 'blind', c: 'rug', ['x'.repeat(65)]: 'blind' }, settings: { fullness: 25, fabricWidth: 0, hem: 0 } });
  expect([doc.windows, errors]).toEqual([{ a: 'both', b: 'blind' }, [{ code: 'choice', at: 'c' }, { code: 'window', at: 'x'.repeat(40) }]]);
  // 25 is over the limit for fullness and a fabric can't be 0 wide, so both fall back. A hem of 0
  // is allowed and stays.
  expect(doc.settings).toEqual({ ...CURTAIN_DEFAULTS, hem: 0 });
  expect(cleanCurtains({ format: 'other', windows: { a: 'both' } })).toMatchObject({ doc: { windows: {} }, errors: [{ code: 'format' }] });
  const side = { openings: [opening('b', 3000), opening('a', 1000), opening('c', 5000)] };
  // The faulty c was dropped and counts as none. Curtains come before blinds, and the blinds
  // follow their offsets.
  expect(curtainRows([{ name: 'Room', height: 2500, sides: [side] }], doc).map(({ kind, keys }) => [kind, ...keys])).toEqual([['curtain', 'a'], ['blind', 'a'], ['blind', 'b']]);
});

test('a damaged document is not written over', async () => {
  const { editor, w } = await openBuilding([0]);
  const { doc } = cleanCurtains({ windows: { a: 'curtain' }, settings: cleanCurtainSettings({}) });
  editor.modelChange(saveCurtainsOp(doc));
  expect(readCurtains(w())).toEqual(doc);
  w().run((run) => run.upsertPset(run.index.ofType('IFCPROJECT')[0], CURTAIN_PSET, [['Curtains', 'IFCTEXT', '{"windows":']]));
  expect(() => editor.modelChange(saveCurtainsOp(doc))).toThrow('cur.err.damaged');
});
