/*
 * Checks the colourings of a model by element kind and by field value, the schemes that store
 * them, and the colouring of rooms by number. One property index, opened once from the sample
 * house plus the extra window and doors, serves both groups of tests; the room test passes its own
 * map and needs no model. Element keys are 1000 plus the line number in the sample text, so window
 * #70 has the key 1070. Schemes go through JSON and back, and must then give the same scheme or
 * the same legend rows.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { guid, HOUSE } from '../../write/sample-model';
import { type PropertyIndex, propertyIndex } from '../../model/index/property-index';
import { openSample } from '../../model/index/sample';
import { applyScheme, colorByValue, readScheme, schemeOf } from './by-value';
import { ELEMENT_KINDS } from './kinds';
import { applyLookScheme, lookBy, lookFaces, lookSchemeOf, readLookScheme } from './looks';
import { scaleBy } from './room-scale';
import { CATEGORICAL, PASTEL, WHITE } from './palette';

/// The house has two walls and a door; here come a window and doors of many widths.
const MORE = `
#70=IFCWINDOW('${guid('window')}',$,'W',$,$,$,$,$,1.,1.,.WINDOW.,.NOTDEFINED.,$);
${Array.from({ length: 20 }, (_, at) => {
  const id = 100 + at * 10;
  return `#${id}=IFCDOOR('${guid(`door${at}`)}',$,'Door ${at}',$,$,$,$,$,2.,1.,.DOOR.,.NOTDEFINED.,$);
#${id + 1}=IFCPROPERTYSINGLEVALUE('Width',$,IFCLENGTHMEASURE(${at * 50}.),$);
#${id + 2}=IFCPROPERTYSET('${guid(`set${at}`)}',$,'Own',$,(#${id + 1}));
#${id + 3}=IFCRELDEFINESBYPROPERTIES('${guid(`rel${at}`)}',$,$,$,(#${id}),#${id + 2});`;
}).join('\n')}
`;

let index: PropertyIndex;
beforeAll(async () => {
  const { ifc, model } = await openSample(HOUSE + MORE, 'IFC4', 1000);
  index = propertyIndex(IfcEngine, ifc.api, ifc.mid, model);
});

describe('looks', () => {
  test('each kind that the model has gets a row with its elements', () => {
    const { legend, colorOf, keepGlass } = lookBy(index, 'pastel', { theme: 'dark' });
    // Rows follow the order of ELEMENT_KINDS, and kinds without elements are left out. The 21
    // doors are the one of the house and the 20 added ones.
    expect(legend.map(({ kind, count }) => [kind, count])).toEqual([['wall', 2], ['window', 1], ['door', 21]]);
    expect(colorOf.get(1030)).toBe(PASTEL.wall.dark);
    // The pastel look colours windows as well, so it reports false although the option defaults to
    // true.
    expect(keepGlass).toBe(false);
  });

  test('white leaves glass see-through when asked', () => {
    expect(lookBy(index, 'white').colorOf.has(1070)).toBe(false);
    const all = lookBy(index, 'white', { keepGlass: false });
    expect([all.legend.length, all.legend[0].count, all.colorOf.get(1070)]).toEqual([1, 24, WHITE.light]);
  });

  test('a scheme of some kinds reads back with all of them', () => {
    // Covers four cases at once: a colour that is put in lower case, a kind that doesn't exist, an
    // empty row, and a colour that isn't "#rrggbb", for which the wall falls back to its pastel.
    const read = readLookScheme({ look: 'pastel', kinds: [{ kind: 'door', color: '#ABCDEF' }, { kind: 'spaceship', color: '#000000' }, null, { kind: 'wall', color: 'red' }] });
    if (!read.ok) throw new Error(read.error);
    expect(read.scheme.kinds).toHaveLength(ELEMENT_KINDS.length);
    const legend = applyLookScheme(index, read.scheme);
    expect([legend.colorOf.get(1043), legend.colorOf.get(1030)]).toEqual(['#abcdef', PASTEL.wall.light]);
    expect(readLookScheme(JSON.parse(JSON.stringify(lookSchemeOf(legend))))).toEqual({ ok: true, scheme: lookSchemeOf(legend) });
  });

  test.each([
    [{ look: 'night' }, 'look'],
    [null, 'look'],
    [{ look: 'white', white: 'url(x)' }, 'rows'],
    [{ look: 'pastel', kinds: 'all' }, 'rows'],
  ])('%j is no look scheme', (value, error) => expect(readLookScheme(value)).toEqual({ ok: false, error }));

  test('faces are painted farthest first, runs of one colour together', () => {
    const tri = (depth: number): [number, number, number][][] => [[[0, 0, depth], [1, 0, depth], [0, 1, depth]]];
    // Sorted by depth the order is 9, 3, 2, 1. Key 5 is in no row and falls out. The walls 1035
    // and 1030 share a colour but stay two groups, because the door lies between them.
    const faces = [{ key: 1030, tri: tri(1) }, { key: 1043, tri: [...tri(2), ...tri(3)] }, { key: 1035, tri: tri(9) }, { key: 5, tri: tri(4) }];
    const groups = lookFaces({ faces }, lookBy(index, 'pastel'));
    expect(groups.map(({ key, polys }) => [key, polys.length])).toEqual([[1035, 1], [1043, 2], [1030, 1]]);
    expect(lookFaces({ faces }, null)).toEqual([]);
  });
});

describe('values', () => {
  test('numbers fall into ranges with round ends, all of them', () => {
    const legend = colorByValue(index, 'p:Own.Width');
    expect(legend.kind).toBe('range');
    // The widths run from 0 to 950 in steps of 50. A width of 200 counts in the second range, so
    // each range holds four. The last four elements, two walls, the window and the door of the
    // house, have no such property.
    expect(legend.legend.map(({ label, count }) => [label, count])).toEqual([['0 – 200', 4], ['200 – 400', 4], ['400 – 600', 4], ['600 – 800', 4], ['800 – 1000', 4], ['', 4]]);
  });

  test('the commonest texts get a colour, the rest shares one', () => {
    const { legend } = colorByValue(index, 'name');
    expect(legend).toHaveLength(CATEGORICAL.light.length + 1);
    // All 24 names differ, so each listed colour takes one element and the shared row takes what
    // is left.
    expect(legend.at(-1)).toMatchObject({ other: true, count: 24 - CATEGORICAL.light.length });
    expect(colorByValue(index, 'storey').legend.map(({ label, count, none }) => [label, count, none])).toEqual([['Ground', 3, undefined], ['', 21, true]]);
  });

  test('a changed legend comes back from its file', () => {
    const field = index.fields.find(({ id }) => id === 'cls')!;
    const legend = colorByValue(index, 'cls');
    legend.legend[0].color = '#123456';
    const read = readScheme(JSON.stringify(schemeOf(legend, field)));
    if (!read.ok || !('field' in read.scheme)) throw new Error('unread');
    const again = applyScheme(index, read.scheme);
    expect(again.legend.map(({ label, count, color }) => [label, count, color])).toEqual(legend.legend.map(({ label, count, color }) => [label, count, color]));
    // A field that the model lacks is reported as missing, and its rows don't count as unmatched.
    const { missing, unmatched } = applyScheme(index, { ...read.scheme, field: { ...read.scheme.field, id: 'p:Not.Here' } });
    expect([missing, unmatched]).toEqual([true, 0]);
  });

  // The first two texts don't parse, the next two parse but hold no scheme, and the last two lack
  // the values or have an object as a value.
  test.each(['', '{', '[]', 'null', '{"field":{"id":"cls"}}', '{"field":{"id":"cls"},"values":[{"value":{},"color":"#000000"}]}'])('%j is refused', (text) => {
    expect(readScheme(text).ok).toBe(false);
  });
});

test('rooms are coloured in steps of their numbers, and those without one stand apart', () => {
  const { legend, colorOf } = scaleBy(new Map([[1, 0], [2, 10], [3, 50], [4, undefined]]), { show: (value) => `${value} m²` });
  // A step holds its lower end, so 10 goes to the second step. The last step also holds its upper
  // end, which is where 50 lands. Empty steps keep their rows.
  expect(legend.map(({ label, keys }) => [label, keys])).toEqual([['0 m² – 10 m²', [1]], ['10 m² – 20 m²', [2]], ['20 m² – 30 m²', []], ['30 m² – 40 m²', []], ['40 m² – 50 m²', [3]], ['', [4]]]);
  expect(new Set(colorOf.values()).size).toBe(4);
  // Equal numbers leave no span to divide, so they make a single row labelled with one number.
  expect(scaleBy(new Map([[1, 7], [2, 7]])).legend.map(({ label, count }) => [label, count])).toEqual([['7', 2]]);
});
