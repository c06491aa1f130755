/// Notes and dimensions as records in the file, and the geometry that they are drawn by.

import { beforeEach, describe, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import * as engine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { op, type Operation } from '../../write/operation';
import { guid, HOUSE, openIfc, savedText, type Opened } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { moveDrawn } from '../move-drawn';
import { ANNO_PSET, chainDims, cleanRef, freeAnno, offsetThrough, readPlanAnnos, savePlanAnnos, type AnnoSpec } from './plan-annos';

/**
 * Set anew by `open` before each test; the helpers below read them when called, so a test may open
 * another schema halfway.
 */
let model: Opened;
let editor: IfcEditor;
const level = guid('storey');
const view = `plan:${level}`;

const open = async (schema = 'IFC4') => {
  model = await openIfc(HOUSE, schema);
  editor = new IfcEditor(engine, { api: model.api, modelID: model.mid });
};
beforeEach(() => open());
const w = () => new ModelWriter(engine, model.api, model.mid);
const run = <R extends object>(operation: Operation<R>): R => editor.modelChange(() => operation({ W: engine, api: model.api, mid: model.mid })) as unknown as R;
/**
 * Gives the GlobalId, since `made` maps GlobalIds to element ids and one spec makes one entry.
 */
const save = (spec: AnnoSpec & { guid?: string }) => [...run(savePlanAnnos([spec])).made.keys()][0];
/**
 * The odd x shows the rounding to thousandths of a mm: 100.00049 is kept as 100.
 */
const note = (text: string): AnnoSpec => ({ kind: 'text', view, level, p: [100.00049, 200], text });
/**
 * A 3-4-5 triangle, so the measured length is 5000 mm. Free points keep it independent of any
 * wall.
 */
const dim: AnnoSpec = { kind: 'dim', view, level, refs: [{ k: 'p', p: [0, 0] }, { k: 'p', p: [3000, 4000] }], axis: 'aligned', offset: 500 };

test('a note keeps its element when its words change, and is named by them', () => {
  const made = save(note('Old words'));
  // With a GlobalId, saving goes through rewriteIn, which renames the element as well as replacing
  // its spec; without one it would add a second note.
  save({ ...note('New words'), guid: made });
  const [read, ...others] = readPlanAnnos(w());
  expect(others).toEqual([]);
  expect(read).toMatchObject({ ...note('New words'), p: [100, 200], guid: made });
  expect(w().read.str(w().read.a(read.id, 'Name'))).toBe('New words');
  expect(w().readPset(read.id, ANNO_PSET)).toMatchObject({ Text: 'New words' });
});

test('a long note is never cut inside a character', () => {
  // The first house begins at the 60th UTF-16 unit and takes two, so a name cut at 60 would end in
  // half of it. That half is dropped, which leaves the 59 x.
  save(note(`${'x'.repeat(59)}🏠 ${'y'.repeat(3938)}🏠`));
  const [read] = readPlanAnnos(w());
  expect(w().read.str(w().read.a(read.id, 'Name'))).toBe('x'.repeat(59));
  // A STEP file writes such characters as hex after \X2\, so D8 there would be the first half of a
  // surrogate pair, as in D83C DFE0 for the house.
  expect(savedText(model)).not.toMatch(/\\X2\\D8/);
});

test('thousands of notes move in one go', () => {
  const { made } = run(savePlanAnnos(Array.from({ length: 1500 }, (_, i) => note(`Note ${i}`))));
  const began = performance.now();
  run(moveDrawn([...made.keys()], 50, -50));
  expect(performance.now() - began).toBeLessThan(20_000); // looking for each of them among all takes minutes
  // Each note was saved at [100, 200], and the move by 50 and -50 takes it to [150, 150].
  expect(readPlanAnnos(w()).every((each) => !each.issue && each.p?.[0] === 150 && each.p[1] === 150)).toBe(true);
}, 60_000);

test.each([['IFC2X3', 7], ['IFC4', 7], ['IFC4X3', 8]] as const)('in %s an annotation has %i attributes and no shape', async (schema, count) => {
  await open(schema);
  save(dim);
  // Splitting at commas counts the attributes only because no text in this element holds a comma,
  // which is true of the name "Dimension".
  const line = /^#\d+=IFCANNOTATION\((.*)\);$/m.exec(savedText(model))![1].split(',');
  expect(line).toHaveLength(count);
  // The seventh attribute is the representation, and $ is STEP for no value.
  expect(line[6]).toBe('$');
  if (count === 8) expect(line[7]).toBe('.USERDEFINED.');
});

test('what cannot be saved is refused, and what cannot be read is known as broken', () => {
  const made = save(dim);
  // The storey is looked up before the GlobalId, so each call meets just one refusal.
  expect(() => save({ ...dim, level: 'nowhere' })).toThrow('annos.err.level');
  expect(() => save({ ...dim, guid: 'gone' })).toThrow('annos.err.gone');
  const [{ id }] = readPlanAnnos(w());
  // An unfinished brace makes JSON.parse throw, which is read as no spec. The element still comes
  // back with its GlobalId, so it can be found and removed.
  run(op((writer) => void writer.upsertPset(id, ANNO_PSET, [['Spec', 'IFCTEXT', '{']])));
  expect(readPlanAnnos(w())).toEqual([{ id, guid: made, storey: 12, geometry: '', kind: 'broken', view: null, issue: 'invalid' }]);
});

test('references keep what belongs to their kind, rounded', () => {
  // Stations keep six decimals and `c` two, while a free point keeps three. `more` is dropped
  // because it is not among the fields of a wall reference.
  expect(cleanRef({ k: 'w', wall: 'a', reference: 'center', station: 0.3333333333, c: [1.234, 0], more: 1 })).toEqual({ k: 'w', wall: 'a', reference: 'center', station: 0.333333, c: [1.23, 0] });
  // A `c` with a coordinate that is no number is left out altogether, not set to zero.
  expect(cleanRef({ k: 'p', p: [1.23456, 0], c: [1, null] })).toEqual({ k: 'p', p: [1.235, 0] });
});

describe('dimension pieces', () => {
  const along = (...xs: number[]): Point[] => xs.map((x) => [x, 0]);
  const values = (points: Point[]) => chainDims(points, 'x', 0).map(({ a, b, value }) => [a[0], b[0], Math.round(value * 10) / 10]);

  test('run from station to station and leave out what lies together', () => {
    // The gap of 0.3 mm is below the least piece of 0.5, so it is skipped; the next piece starts
    // at 0.3, not at 0.
    expect(values(along(0, 0.3, 10))).toEqual([[0.3, 10, 9.7]]);
    // Points are sorted along the axis first, so the order in which they were picked doesn't
    // matter.
    expect(values(along(10, 0, 4))).toEqual([[0, 4, 4], [4, 10, 6]]);
  });
  test('get an overall row when there are several', () => {
    const rows = (points: Point[]) => chainDims(points, 'x', -300, true, 200).map(({ off, value }) => [off, value]);
    expect(rows(along(0, 10))).toEqual([[-300, 10]]);
    // The overall row lies one gap further out on the side of the offset: -300 - 200 = -500. A
    // single piece gets none, as it would only repeat the value.
    expect(rows(along(0, 10, 30))).toEqual([[-300, 10], [-300, 20], [-500, 30]]);
  });
  test('stand where the pointer is, but never on what they measure', () => {
    const flat: AnnoSpec = { ...dim, refs: [{ k: 'p', p: [0, 0] }, { k: 'p', p: [1000, 0] }] };
    expect(offsetThrough(flat, [500, -800], 100)).toBe(-800);
    // A pointer on the measured line is pushed off by 2 mm on paper, which is 200 mm at 1 : 100,
    // to the positive side.
    expect(offsetThrough(flat, [500, 0], 100)).toBe(200);
  });
});

test('without the model, references become the points they gave', () => {
  const wall = { k: 'w', wall: 'x', reference: 'center', station: 0, c: [5, 6] as Point };
  const read = { ...dim, refs: [dim.refs![0], wall], id: 1, guid: 'g', storey: 1, geometry: '', issue: undefined };
  // The wall reference falls back on its stored `c`; `view` and `level` go along with what reading
  // had added.
  expect(freeAnno(read)).toEqual({ kind: 'dim', refs: [{ k: 'p', p: [0, 0] }, { k: 'p', p: [5, 6] }], axis: 'aligned', offset: 500 });
  expect(freeAnno({ ...read, kind: 'spot' })).toBeNull();
  // A grid reference without `c` has no point to fall back on, and one such reference makes the
  // whole annotation null.
  expect(freeAnno({ ...read, refs: [{ k: 'g', grid: 'A', s: 0 }] })).toBeNull();
});
