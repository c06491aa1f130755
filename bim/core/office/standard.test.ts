/*
 * Checks how raw input becomes a drawing standard and how one of several sources is chosen. Two
 * deliberately mixed fixtures, one raw standard and one set of default choices, run through
 * cleaning, choosing, title block, layer plan and rows, so each expected value shows what
 * survives. Times are passed in as small numbers, which keeps the rows independent of the clock.
 */
import { expect, test } from 'vitest';
import { cleanStandard, describe, fromPolicies, layerPlan, LONGEST_BODY, officeRow, projectRow, resolve, titleBlock, toPolicies } from './standard';

/**
 * Good and bad entries side by side: a tag of 900 mm is above the largest height, `nonsense` is no
 * kind, `Job-No` fails the key pattern and `red` is no hex colour.
 */
const office = { annotation: { heights: { text: 2.5, tag: 900, nonsense: 2 } }, titleBlock: { paper: 'a1', fields: [{ key: 'job_no', label: 'Job' }, { key: 'Job-No' }] }, drawingLayers: [{ name: 'A-WALL', color: '#FF0000' }, { name: 'A-DOOR', color: 'red' }] };
const policies = { policies: { 'all.anno.text': 3, 'all.schedule.title': 'Doors', 'all.schedule.totals': '' } };

// In the second case the project has only a name, which counts as no content, so the shared row's
// body is used. In the third an array and a text are no records, and both are passed over.
test.each([
  [{ project: office, shared: { annotation: { heights: { text: 9 } } } }, 'project', 2.5],
  [{ project: { name: 'empty' }, shared: { id: 'x', body: office } }, 'shared', 2.5],
  [{ project: [1], shared: 'text', policies }, 'policies', 3],
  [{}, 'none', undefined],
])('%j: the %s holds', (sources, from, height) => {
  const found = resolve(sources, 'Mill');
  expect([found.from, found.standard.annotation.heights.text]).toEqual([from, height]);
  if (from === 'none') expect([found.standard.name, describe(found.standard)]).toEqual(['Mill', []]);
});

test('what is no part of a standard is left out', () => {
  const { annotation, titleBlock: block, drawingLayers } = cleanStandard(office);
  expect(annotation.heights).toEqual({ text: 2.5 });
  expect(block.fields).toEqual([{ key: 'job_no', label: 'Job', value: '' }]);
  expect(drawingLayers.map(({ color }) => color)).toEqual(['#ff0000', '']);
});

test('a title block takes the project’s values, and those of its own under plain keys', () => {
  // The last key is one letter and 32 more, 33 characters in all, one beyond what the pattern
  // takes.
  const { fields } = titleBlock(cleanStandard(office), { job_no: 12, phase: 'Permit', 'Job-No': 1, [`a${'b'.repeat(32)}`]: 1 });
  expect(fields).toEqual([{ key: 'job_no', label: 'Job', value: '12' }, { key: 'phase', label: 'phase', value: 'Permit' }]);
});

test('layers are the same in capitals and small letters', () => {
  expect(layerPlan(cleanStandard(office), ['a-wall', '0'])).toMatchObject({ add: [{ name: 'A-DOOR' }], have: ['A-WALL'], extra: ['0'] });
});

test('default choices and back', () => {
  // The empty `totals` is gone after the round trip, as a blank choice counts as none.
  expect(toPolicies(fromPolicies(policies))).toEqual({ 'all.anno.text': 3, 'all.schedule.title': 'Doors' });
});

test('rows say where they come from; one too large is none', () => {
  expect(projectRow(office)).toMatchObject({ source_id: '', source_version: 0, copied_at: 0, body: { annotation: { heights: { text: 2.5 } } } });
  // No creation time is given, so `created_at` takes the 5 passed as now, and version 2.4 is
  // rounded to 2.
  const row = officeRow(office, { id: 'o1', name: 'Office', version: 2.4 }, 5)!;
  expect(row).toMatchObject({ name: 'Office', record_version: 2, created_at: 5 });
  expect(projectRow(row.body, { from: row }, 7)).toMatchObject({ source_id: 'o1', source_version: 2, source_name: 'Office', copied_at: 7 });
  // Layouts are kept as they come, without a cut, so this one text alone takes the body over the
  // limit.
  expect(officeRow({ schedules: { layouts: [{ text: 'x'.repeat(LONGEST_BODY) }] } }, { id: 'o2' })).toBeNull();
});
