/*
 * Runs word searches and rule searches over one property index, built once from the sample house
 * plus a few more doors, and compares the element keys they give, order included. No test changes
 * the index, so they can share it. The last test leaves it aside and checks how rule sets are
 * stored and read back.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { guid, HOUSE } from '../../write/sample-model';
import { type PropertyIndex, propertyIndex } from '../../model/index/property-index';
import { openSample } from '../../model/index/sample';
import { type FindMode, type FindOp, findByRules, findByWords } from './find';
import { cleanSets, readFindSets, saveFindSet } from './find-sets';

/// Walls 30 and 35 have a fire rating, door 43 none; door 80 has another than its type, and door 90 is no fire exit.
const MORE = `
#80=IFCDOOR('${guid('rated')}',$,'Haustür',$,'Eingang',$,$,$,2.,1.,.DOOR.,.NOTDEFINED.,$);
#81=IFCPROPERTYSINGLEVALUE('FireRating',$,IFCLABEL('T30'),$);
#82=IFCPROPERTYSINGLEVALUE('Width',$,IFCREAL(900.),$);
#83=IFCPROPERTYSET('${guid('set')}',$,'Pset_DoorCommon',$,(#81,#82));
#84=IFCRELDEFINESBYPROPERTIES('${guid('rel')}',$,$,$,(#80),#83);
#85=IFCPROPERTYSINGLEVALUE('FireRating',$,IFCLABEL('T90'),$);
#86=IFCPROPERTYSET('${guid('typeset')}',$,'Pset_DoorCommon',$,(#85));
#87=IFCDOORTYPE('${guid('type')}',$,'Steel',$,$,(#86),$,$,$,.DOOR.,.NOTDEFINED.,$,$);
#88=IFCRELDEFINESBYTYPE('${guid('typed')}',$,$,$,(#80),#87);
#90=IFCDOOR('${guid('exit')}',$,'Way out',$,$,$,$,$,2.,1.,.DOOR.,.NOTDEFINED.,$);
#91=IFCPROPERTYSINGLEVALUE('FireExit',$,IFCBOOLEAN(.F.),$);
#92=IFCPROPERTYSET('${guid('exits')}',$,'Pset_DoorCommon',$,(#91));
#93=IFCRELDEFINESBYPROPERTIES('${guid('relexit')}',$,$,$,(#90),#92);
`;

/**
 * Filled only by beforeAll, after the tables below are evaluated, so use it inside test callbacks
 * and never in a table.
 */
let index: PropertyIndex;
beforeAll(async () => {
  const { ifc, model } = await openSample(HOUSE + MORE);
  index = propertyIndex(IfcEngine, ifc.api, ifc.mid, model);
});

// "rated" is cut to "rat", which begins a word of "Fire Rating"; door 90 stays out because a
// property saying No doesn't stand for its name. "T90" finds nothing, as the door's own T30 hides
// its type's value.
test.each([
  ['fire-rated doors', [80]],
  ['fire door', [80]],
  ['haustur', [80]],
  ['EINGANG 30', [80]],
  ['T90', []],
  ['brick', [30, 35]],
  ['ground wall', [30, 35]],
  ['door window', []],
  ['IfcWallStandardCase', [30, 35]],
  ['walls on Ground', [30, 35]],
  [' - ', []],
])('the words "%s" find %j', (words, ids) => expect(findByWords(index, words)).toEqual(ids));

describe('rules', () => {
  const rating = 'p:Pset_DoorCommon.FireRating';
  const width = 'p:Pset_DoorCommon.Width';
  // The comma in "899,5" is read as a decimal point, so a width of 900 is over it, while "under
  // 900" is strict and leaves 900 out. An element without the field fails "is", and an empty rule
  // list finds nothing even with "all".
  test.each<[FindMode, [string, FindOp, string][], number[]]>([
    ['all', [['cls', 'is', 'door'], [rating, 'has', '']], [80]],
    ['all', [['cls', 'is', 'IfcDoor'], [rating, 'hasnot', '']], [43, 90]],
    ['any', [['name', 'is', 'a'], [width, 'over', '899,5']], [30, 80]],
    ['all', [[width, 'is', '900']], [80]],
    ['all', [[width, 'under', '900']], []],
    ['all', [['name', 'contains', 'TUR']], [80]],
    ['all', [['cls', 'not', 'Door'], ['material', 'not', 'Stone']], [30, 35]],
    ['all', [['p:Not.Here', 'is', 'x']], []],
    ['all', [], []],
  ])('%s of %j', (mode, rules, ids) => {
    expect(findByRules(index, rules.map(([field, op, value]) => ({ field, op, value })), mode)).toEqual(ids);
  });
});

test('a set of rules replaces the one of its name, and what is damaged is left out', () => {
  const kept = new Map<string, string>();
  const storage = { getItem: (key: string) => kept.get(key) ?? null, setItem: (key: string, value: string) => void kept.set(key, value) } as Storage;
  const set = (name: string, value: string) => ({ name, mode: 'all' as const, rules: [{ field: 'name', op: 'is' as const, value }] });
  for (const each of [set('A', '1'), set('B', '2'), set('A', '3')]) saveFindSet(each, storage);
  // Saving A again moves it behind B instead of updating it in place.
  expect(readFindSets(storage)).toEqual([set('B', '2'), set('A', '3')]);
  // Null, a set without rules and one with an unknown operator are dropped; only C is whole.
  expect(cleanSets([null, { name: 'x' }, { name: 'y', rules: [{ field: 'a', op: 'drop' }] }, set('C', '4')])).toEqual([set('C', '4')]);
  // Broken JSON must read as an empty list, not throw. With another key here, B and A would still
  // be found.
  kept.set('halvyn.findsets', '{');
  expect(readFindSets(storage)).toEqual([]);
});
