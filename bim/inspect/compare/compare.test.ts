/*
 * Checks the comparison of two house models from opening their text to the finished sentences and
 * table rows. Each model test edits the text of HOUSE, opens the plain text with key base 0 and
 * the edited text with 1000, and compares the two property indexes and meshes. An element #35
 * therefore shows up as key 35 on the old side and 1035 on the new one. The wording and CSV tests
 * need no model and start from a Comparison written by hand.
 */
import { describe, expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { guid, HOUSE } from '../../write/sample-model';
import { propertyIndex } from '../../model/index/property-index';
import { openSample } from '../../model/index/sample';
import { type Comparison, compareCsv, compareModels, compareWords, sameValue, type Side } from './compare';

async function side(text: string, keyBase: number): Promise<Side> {
  const { ifc, model } = await openSample(text, 'IFC4', keyBase);
  return { ix: propertyIndex(IfcEngine, ifc.api, ifc.mid, model), model };
}

/// What changed in the house after some replacements in its text.
async function changes(...edits: [string, string][]): Promise<Comparison> {
  // Edits run in order, each on the result of the one before, and replace only the first place
  // that matches.
  const edited = edits.reduce((text, [from, to]) => {
    // An edit that matches nothing would compare the house with itself, and the test would fail or
    // pass for the wrong reason.
    if (!text.includes(from)) throw new Error(`There is no ${from}.`);
    return text.replace(from, to);
  }, HOUSE);
  return compareModels(await side(HOUSE, 0), await side(edited, 1000));
}

/// Wall 30 lies at #28, wall 35 at #34 with a body 2.5 m high.
const moveB = (place: string): [string, string][] => [
  ['#34=IFCLOCALPLACEMENT(#11,#10);', `#34=IFCLOCALPLACEMENT(#11,#90);\n${place}`],
];
/**
 * The new place is 3 m and 4 m off along two axes, so the middle of the wall travels √(9 + 16) = 5
 * m.
 */
const MOVED = '#90=IFCAXIS2PLACEMENT3D(#91,#8,#9);\n#91=IFCCARTESIANPOINT((3.,4.,0.));';
/**
 * Only the reference direction changes here: the local x axis points along (0, 1, 0).
 */
const TURNED = '#90=IFCAXIS2PLACEMENT3D(#7,#8,#91);\n#91=IFCDIRECTION((0.,1.,0.));';

test('the same file has no changes, whatever its lines are numbered', async () => {
  expect(await changes()).toEqual({ added: [], removed: [], changed: [] });
  // The door's own line and both lists that refer to it must change together. Its keys become 43
  // and 1143, yet the GlobalId still pairs them.
  expect(await changes([`#43=IFCDOOR(`, `#143=IFCDOOR(`], ['(#30,#35,#43)', '(#30,#35,#143)'], ['#41,#43', '#41,#143'])).toEqual({ added: [], removed: [], changed: [] });
});

describe('one edit is one change', () => {
  test.each<[string, [string, string][], Partial<Comparison['changed'][number]>]>([
    ['a move', moveB(MOVED), { b: 1035, moved: expect.closeTo(5, 4), reshaped: false, props: [] }],
    ['a turn', moveB(TURNED), { b: 1035, moved: expect.any(Number), reshaped: false, props: [] }],
    ['a taller body', [['IFCEXTRUDEDAREASOLID(#24,#10,#8,2.50)', 'IFCEXTRUDEDAREASOLID(#24,#10,#8,2.60)']], { b: 1035, reshaped: true, props: [] }],
    ['a name', [["$,'B',$,$,#34", "$,'C',$,$,#34"]], { b: 1035, reshaped: false, props: [{ field: 'name', before: 'B', after: 'C' }] }],
  ])('%s', async (_, edits, expected) => {
    const { added, removed, changed } = await changes(...edits);
    expect([added, removed]).toEqual([[], []]);
    // toEqual takes a missing property for undefined, so the taller body, which names no distance,
    // must have none: its foot stays and only its top rises by 0.1 m.
    expect(changed).toEqual([{ a: 35, ...expected }]);
  });

  test('a new wall that carries the GlobalId of another is added all the same, and said', async () => {
    const copy = `#35=IFCWALL`;
    const twin = HOUSE.split('\n').find((line) => line.startsWith(copy))!;
    // The copy directly follows its twin, so the first wall pairs with the old one and #135 is
    // left over.
    const { added, duplicates } = await changes([twin, `${twin}\n${twin.replace('#35', '#135')}`]);
    expect([added, duplicates]).toEqual([[1135], [guid('wallB')]]);
  });

  test('a wall with another GlobalId is one removed and one added', async () => {
    expect(await changes([`'${guid('wallB')}'`, `'${guid('new')}'`])).toEqual({ added: [1035], removed: [35], changed: [] });
  });
});

test.each([
  [1.0000000001, 1, true],
  [1e-12, 0, true],
  [1e12, 1e12 + 1, true],
  ['1', 1, false],
  [undefined, undefined, true],
  ['a', undefined, false],
])('%j and %j: %s', (a, b, same) => expect(sameValue(a, b)).toBe(same));

const say = Object.fromEntries(['added', 'removed', 'moved', 'reshaped', 'prop'].map((word) => [word, (values: object) => `${word} ${JSON.stringify(values)}`])) as Parameters<typeof compareWords>[1]['say'];

test('sentences come in order, and the rest is counted', () => {
  const result: Comparison = { added: [1], removed: [2], changed: [{ a: 3, b: 4, moved: 12.34567, reshaped: false, props: [{ field: 'f', after: 'A' }, { field: 'g', before: 1, after: '' }] }] };
  expect(compareWords(result, { say, name: (which, key) => which + key }).lines).toEqual([
    'added {"name":"b1"}',
    'removed {"name":"a2"}',
    'moved {"name":"b4","d":12.346}',
    'prop {"name":"b4","field":"f","before":"—","after":"A"}',
    'prop {"name":"b4","field":"g","before":"1","after":"—"}',
  ]);
  // Without a max, 500 sentences are written, while the total goes on to 600.
  const many = compareWords({ added: Array.from({ length: 600 }, (_, at) => at), removed: [], changed: [] }, { say });
  expect([many.lines.length, many.total]).toEqual([500, 600]);
  const words = Object.fromEntries(['change', 'element', 'what', 'before', 'after', 'added', 'removed', 'changed', 'reshaped', 'moved'].map((word) => [word, word])) as Parameters<typeof compareCsv>[1]['words'];
  // A name that starts with @ gets an apostrophe, because a spreadsheet could take it for a
  // formula. Missing values stay empty here instead of becoming a dash, and the last empty piece
  // shows that the text ends with a line break.
  expect(compareCsv(result, { words, name: () => '@N', guid: (which) => which }).split('\r\n')).toEqual([
    'change,element,GlobalId,what,before,after',
    "added,'@N,b,,,",
    "removed,'@N,a,,,",
    "changed,'@N,b,moved,,12.346",
    "changed,'@N,b,f,,A",
    "changed,'@N,b,g,1,",
    '',
  ]);
});
