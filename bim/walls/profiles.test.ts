/*
 * Checks sweep profiles both as plain data and as stored in a model. The first group feeds lists,
 * file text and drawn lines through cleaning and validation without a model. The last test opens
 * one sample model and writes to it step by step, so each stage relies on what the previous one
 * stored.
 */
import { describe, expect, test } from 'vitest';
import { polygonArea } from '../../base/plane';
import { Refusal } from '../../base/refusal';
import { HOUSE, openIfc, savedText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import {
  cleanProfile, cleanProfiles, flattenLoop, profileFromLine, profileFromText, PROFILES_PSET, profilesText, allProfiles, segsCross, startingProfiles,
  validateProfile, writeProfiles,
} from './profiles';

describe('profiles from outside', () => {
  test('points may be lists, and empty bulges are dropped', () => {
    // Coordinates round to three decimals, so 50.00049 becomes 50, and an unknown face falls back
    // to left.
    expect(cleanProfile({ id: ' a ', loops: [[[0, 0, 0], [100, 0], [100, 50.00049]]], face: 'x' })).toEqual({
      id: 'a', name: '', loops: [[{ x: 0, y: 0 }, { x: 100, y: 0 }, { x: 100, y: 50 }]], insert: [0, 0], face: 'left',
    });
    expect(cleanProfile('no')).toBeNull();
  });

  test('the starters are valid; a half-round gutter has 17 points on each arc', () => {
    const starters = startingProfiles();
    expect(starters.map((profile) => validateProfile(profile).errors)).toEqual([[], [], [], [], []]);
    // A half circle in steps of 10 degrees has 18 steps, hence 17 points between its ends; the
    // four corners come on top.
    expect(flattenLoop(starters[4].loops[0])).toHaveLength(4 + 2 * 17);
    expect(polygonArea(flattenLoop(starters[2].loops[0], 0.5))).toBeLessThan(0);
  });

  test('a list keeps what is good, with ids of its own', () => {
    const [one, two] = startingProfiles();
    const bow = { name: 'Bow', loops: [[[0, 0], [10, 10], [10, 0], [0, 10]]] };
    // The second p1 takes the first free number, p2, and the empty id then gets p3. Errors give
    // the position in the list as supplied.
    const { doc, errors } = cleanProfiles([{ ...one, id: 'p1' }, 5, { ...two, id: 'p1' }, bow, { ...two, id: '' }]);
    expect(doc.profiles.map(({ id }) => id)).toEqual(['p1', 'p2', 'p3']);
    expect(errors).toEqual([{ code: 'few', at: 1 }, { code: 'cross', at: 3, name: 'Bow' }]);
  });

  test('files of another kind give nothing', () => {
    const text = profilesText(startingProfiles());
    expect(profileFromText(text).profiles).toEqual(startingProfiles());
    for (const bad of ['{', '[]', text.replace('orvane-profiles', 'other')]) expect(profileFromText(bad)).toEqual({ profiles: [], errors: [{ code: 'file', at: 0 }] });
  });

  test('a drawn line starts at 0, 0 and loses its closing point', () => {
    // The NaN point goes first, then the repeated end; the minimum, 10 and 20, is subtracted from
    // the rest.
    expect(profileFromLine([[10, 20], [30, 20], [Number.NaN, 0], [30, 50], [10, 20]], 'Mine').loops).toEqual([[{ x: 0, y: 0 }, { x: 20, y: 0 }, { x: 20, y: 30 }]]);
  });

  test('edges that touch at a point count as crossing', () => {
    expect(segsCross([0, 0], [10, 0], [5, 0], [5, 9])).toBe(true);
    expect(segsCross([0, 0], [10, 0], [5, 0.1], [5, 9])).toBe(false);
  });
});

test('a model keeps only what was changed, and damaged text is not written over', async () => {
  const model = await openIfc(HOUSE);
  const before = savedText(model);
  const writer = () => new ModelWriter(null, model.api, model.mid);
  const starters = startingProfiles();
  writer().run((w) => writeProfiles(w, starters));
  // Unchanged starters are filtered out, and with nothing stored before, no property set is
  // written.
  expect(savedText(model)).toBe(before);

  const mine = { ...starters[0], name: 'High skirting', loops: [[{ x: 0, y: 0 }, { x: 15, y: 0 }, { x: 15, y: 140 }]] };
  writer().run((w) => writeProfiles(w, [mine, ...starters.slice(1)]));
  // The edited profile keeps its starter's id, so it replaces that starter and follows the
  // remaining ones.
  expect(allProfiles(writer())).toEqual([...starters.slice(1), mine]);

  writer().run((w) => w.upsertPset(1, PROFILES_PSET, [['Profiles', 'IFCTEXT', '{"profiles":[']]));
  // Cut-off JSON reads as an empty list, while writing refuses before it replaces the text.
  expect(allProfiles(writer())).toEqual(starters);
  expect(() => writer().run((w) => writeProfiles(w, [mine]))).toThrow(Refusal);
});
