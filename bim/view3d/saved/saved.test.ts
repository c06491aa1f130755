/*
 * Checks the text form of walks, the camera between recorded points, the tidying and timing of
 * narrations, and the keeping of views and walks in an IFC model. The first two groups call plain
 * functions on literal data. The last opens the sample model anew before its test, saves through
 * the editor and reads back through a fresh writer, so what is compared comes from the model and
 * not from the object that was saved.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import * as engine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { HOUSE, openIfc, savedText, type Opened } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { cleanNarration, cueAt, cuesOf, endOf, MAX_CUES, narrationText, rateFor, voiceFor } from './narration';
import { readSaved, writeSaved, type Saved } from './records';
import { decodeWalk, encodeWalk, MAX_WALK, viewAt } from './walks';

/**
 * One point in the seven-number form that decodeWalk splits: at(1, 2) gives "1 2 0 1.65 0 1 0".
 * The direction is text, so that a case can pass one without a length.
 */
const at = (t: number, x = 0, dir = '0 1 0') => `${t} ${x} 0 1.65 ${dir}`;
/**
 * A refused walk stays null, which keeps it apart from an empty list of times.
 */
const times = (text: string) => decodeWalk(text)?.map(({ t }) => t) ?? null;

describe('the path of a walk', () => {
  // A bad point is dropped alone, and the next is compared with the last one kept: after 0, 1 and
  // a dropped 0.5, the 2 still counts. The minimum of two points is applied after the dropping.
  test.each([
    ['two points', [at(0), at(1)], [0, 1]],
    ['a time that goes back is passed over', [at(0), at(1), at(0.5), at(2)], [0, 1, 2]],
    ['equal times are taken', [at(0), at(1), at(1)], [0, 1, 1]],
    ['a direction without a length, too few numbers and words', [at(0), at(1, 0, '0 0 0'), '1 2 3 4 5 6', 'a b c d e f g', at(3)], [0, 3]],
    ['nothing later than a day', [at(0), at(86_400), at(86_401)], [0, 86_400]],
    ['one point is no walk', [at(0)], null],
    ['nothing is no walk', [], null],
  ])('%s', (_, parts, kept) => {
    expect(times(parts.join(' ; '))).toEqual(kept);
  });

  test('no more points than a walk may have, each with a unit direction, and back as text', () => {
    // The direction 3 0 4 has length 5, so it reads as 0.6 0 0.8. Quarter seconds and these
    // fractions survive the rounding to two and four decimals, which lets the round trip below be
    // compared exactly.
    const points = decodeWalk(Array.from({ length: MAX_WALK + 5 }, (_, i) => at(i / 4, i, '3 0 4')).join(';'))!;
    expect(points).toHaveLength(MAX_WALK);
    expect(points[0].dir).toEqual([0.6, 0, 0.8]);
    expect(decodeWalk(encodeWalk(points))).toEqual(points);
  });

  test('the camera goes straight between two points, and turns about where it can', () => {
    // Two points share second 3, so the camera jumps there from x 4 to x 8. At exactly 3 the first
    // of them is found; just after, the path runs on from the second.
    const pts = decodeWalk([at(1, 0, '1 0 0'), at(3, 4, '0 1 0'), at(3, 8, '0 -1 0'), at(5, 8, '0 1 0')].join(';'))!;
    const near = (t: number) => viewAt({ pts }, t);
    expect(near(0)).toEqual({ pos: [0, 0, 1.65], dir: [1, 0, 0] });
    expect(near(2).pos[0]).toBeCloseTo(2);
    // Halfway the mixed direction is 0.5 0.5 0, which is brought back to length 1, hence 0.7071.
    expect(near(2).dir[0]).toBeCloseTo(Math.SQRT1_2);
    expect(near(3).pos[0]).toBe(4);
    expect(near(3.0001).pos[0]).toBeCloseTo(8, 3);
    // The mix has no length here, so unit gives null and the later point's direction is taken.
    expect(near(4).dir).toEqual([0, 1, 0]); // halfway between opposite ones
    expect(near(9).pos[0]).toBe(8);
  });
});

describe('a narration', () => {
  test('keeps what can be said, in time order', () => {
    // Pairs and objects are both accepted. Times outside the day, blank text, a time given as text
    // and null are passed over one by one.
    const cues = [[12.34, ' the  hall '], { t: 3, text: 'The door' }, [86_401, 'late'], [-1, 'early'], [5, ' '], ['6', 'no time'], null];
    expect(cleanNarration({ lang: 'en-GB', cues })).toEqual({ lang: 'en-GB', cues: [{ t: 3, text: 'The door' }, { t: 12.3, text: 'the hall' }] });
    // A language that cannot be used is emptied, but its cues are kept.
    expect(cleanNarration({ lang: '<b>', cues: [[1, 'x']] })?.lang).toBe('');
    expect(cleanNarration({ cues: [[1, '']] })).toBeNull();
    expect(cleanNarration('x')).toBeNull();
    expect(cleanNarration({ cues: Array.from({ length: MAX_CUES + 3 }, (_, i) => [1000 - i, 'x']) })?.cues).toHaveLength(MAX_CUES);
  });

  test('is written and read as lines with their times', () => {
    const cues = [{ t: 5, text: 'The hall.' }, { t: 72.5, text: 'Stairs: 16 steps.' }];
    expect(narrationText({ lang: '', cues })).toBe('0:05 The hall.\n1:12.5 Stairs: 16 steps.');
    // The second cue has a colon and a number of its own, which must not be taken for a time.
    expect(cuesOf(narrationText({ lang: '', cues }))).toEqual(cues);
    // One unreadable line refuses the whole text and is handed back, instead of the cues that did
    // read.
    expect(cuesOf('0:05 Yes\nno time')).toEqual({ bad: 'no time' });
  });

  // A full match wins over a local voice, even when written with an underscore. Among voices that
  // match only by language, the local one wins although it comes later.
  test.each([
    ['en-GB', [['en-US', true], ['en_GB', false]], 'en_GB'],
    ['de', [['de-DE', false], ['de-AT', true]], 'de-AT'],
    ['de', [['fr-FR', true]], undefined],
    ['', [['fr-FR', true]], undefined],
  ] as [string, [string, boolean][], string | undefined][])('the voice for %j of %j is %j', (lang, voices, found) => {
    expect(voiceFor(voices.map(([tag, localService]) => ({ lang: tag, localService })), lang)?.lang).toBe(found);
  });

  test('a cue shows until the next one or the end, and is read at a pace that can be followed', () => {
    const cues = [{ t: 2, text: 'One' }, { t: 4, text: 'Two' }];
    // The result is an index, with -1 before the first cue and after the end at 20. At exactly 4
    // the second cue has already taken over.
    expect([0, 2, 3.9, 4, 9, 30].map((t) => cueAt(cues, t, 20))).toEqual([-1, 0, 0, 1, 1, -1]);
    expect([endOf(cues, 0, 20), endOf(cues, 1, 5)]).toEqual([4, 5]);
    // The pace follows the first figure over the second, held between 0.85 and 1.6: 6 over 3 would
    // be 2 and is cut to 1.6, while 3 over 2.5 passes as 1.2.
    expect([rateFor(6, 3), rateFor(1, 10), rateFor(3, 2.5), rateFor(1.2, 0.1)]).toEqual([1.6, 0.85, 1.2, 1.2]);
  });
});

describe('in the project', () => {
  let model: Opened;
  let editor: IfcEditor;
  const saved = () => readSaved(new ModelWriter(engine, model.api, model.mid));
  const save = (next: Saved) => editor.modelChange(writeSaved(next));
  beforeEach(async () => {
    model = await openIfc(HOUSE);
    editor = new IfcEditor(engine, { api: model.api, modelID: model.mid });
  });

  test('views and walks come back in their order, each change is one step, and a removed number is not given again', () => {
    const untouched = savedText(model);
    const view = (name: string, x: number) => ({ name, pos: [x, 0, 1.7] as [number, number, number], dir: [0, 1, 0] as [number, number, number], fov: 36 });
    const walk = { name: 'Walk 1', pts: decodeWalk([at(0), at(1, 2)].join(';'))!, narration: { lang: 'en', cues: [{ t: 0.5, text: 'The hall' }] } };
    const evening = { ...view('Garden', 5), look: 'clay 18.5' };
    save({ views: [view('Street', 0), evening], walks: [walk] });
    // A loose match, because the records read back also carry an id.
    expect(saved()).toMatchObject({ views: [view('Street', 0), evening], walks: [walk] });
    expect(saved().views[0]).not.toHaveProperty('look');

    const { views, walks } = saved();
    // Garden goes back with the id it was read with, while Roof has none yet and gets view-3, not
    // the number that Street left free.
    save({ views: [views[1], view('Roof', 9)], walks });
    expect(saved().views.map(({ id, name }) => [id, name])).toEqual([['view-2', 'Garden'], ['view-3', 'Roof']]);
    editor.undo();
    expect(saved().views.map(({ name }) => name)).toEqual(['Street', 'Garden']);
    editor.undo();
    // Two saves need just two undos to bring back the very same text.
    expect(savedText(model)).toBe(untouched);
  });
});
