/*
 * Checks the counting of time, corrections, the way through CSV and the merging of two tabs. The
 * tests start from the same small record, in which s1 is Design and s2 is Permit, with s1 current.
 */
import { expect, test } from 'vitest';
import { addEdit, adoptStages, byDay, Clock, dayAt, hoursCsv, mergeHours, newHours, readHoursCsv, totals } from './hours';

/**
 * Months count from zero here, so 10 is November.
 */
const start = new Date(2026, 10, 3, 10).getTime();
const made = () => ({ ...newHours('Tower A.ifc', 'EUR', ['Design', 'Permit']), current: 's1' });

test('the clock counts while the application is in use and drops long gaps', () => {
  const [record, clock] = [made(), new Clock()];
  const tick = (seconds: number, more = {}) => clock.tick(record, start + seconds * 1000, { visible: true, focused: true, lastInput: start + seconds * 1000, ...more });
  // The steps to 30 and 60 add 60 seconds; the gap of 140 seconds before 200 is dropped whole.
  for (const at of [0, 30, 60, 200]) expect(tick(at)).toBe('');
  expect(record.days[dayAt(start)]).toEqual({ s1: 60 });
  // The last tick comes 300 seconds after the last input. None of the three adds time, as the end
  // of the test confirms.
  expect([tick(230, { visible: false }), tick(240, { focused: false }), tick(300, { lastInput: start })]).toEqual(['hidden', 'no-focus', 'idle']);
  expect(clock.tick({ ...record, current: '' }, start, { visible: true, focused: true, lastInput: start })).toBe('no-stage');
  expect(record.days[dayAt(start)]).toEqual({ s1: 60 });
});

test('corrections never take more than there is, and fees say what is left', () => {
  const record = made();
  Object.assign(record.stages[0], { fee: 1000, hours: 4, rate: 100 });
  const edit = (hours: string) => addEdit(record, { day: '2026-11-03', stage: 's1', hours, at: 5 });
  // -3 is refused because only 2.5 hours are there to take from.
  expect([edit('2,5'), edit('-3'), edit('0'), edit('many'), addEdit(record, { day: '2026-13-01', stage: 's1', hours: 1, at: 5 })]).toEqual(['', 'negative', 'hours', 'hours', 'day']);
  expect(byDay(record)).toMatchObject([{ day: '2026-11-03', seconds: 9000, rows: [{ stage: 'Design', seconds: 9000 }] }]);
  // 2.5 of 4 hours are 62.5 %, and at a rate of 100 they cost 250 of the fee of 1000.
  expect(totals(record)[0]).toMatchObject({ used: 2.5, part: 62.5, cost: 250, left: 750, over: false });
});

test('hours come back from their file, and two tabs keep the larger count', () => {
  const record = made();
  record.days = { '2026-11-03': { s1: 100, s2: 33.333 } };
  // The note holds an equals sign at its start, a comma and quotes, which must all come back
  // unchanged.
  addEdit(record, { day: '2026-11-04', stage: 's2', hours: 1.25, note: '=late, "again"', at: 1_700_000_000_000 });
  expect(readHoursCsv(`\ufeff${hoursCsv(record)}`)).toEqual(record);
  expect(readHoursCsv('Day,Stage,Hours\n2026-01-01,s1,2\n')).toBeNull();
  const other = { ...made(), days: { '2026-11-03': { s1: 120 } } };
  // For s1 the larger count wins, 120 and not the sum of 220; s2, known to one side only, is kept.
  expect(mergeHours(record, other)).toMatchObject({ days: { '2026-11-03': { s1: 120, s2: 33.333 } }, edits: [{ stage: 's2' }] });
});

test('a stage and fees typed in another tab stay, and so does what this tab changed', () => {
  const base = made();
  // `base` is what both tabs began with, `stored` what the other one saved, `mine` what this one
  // holds.
  const [stored, mine] = [structuredClone(base), structuredClone(base)];
  const added = { fee: null, hours: null, rate: null };
  stored.stages.push({ id: 's9', name: 'Permit', ...added });
  stored.days = { '2026-11-03': { s9: 50 } };
  stored.stages[0].fee = 7000;
  // Both tabs gave the id s9 to different stages. This tab's Site has to move to s10 and take its
  // 30 seconds along, or they would be counted for Permit.
  mine.stages.push({ id: 's9', name: 'Site', ...added });
  mine.days = { '2026-11-03': { s9: 30 } };
  mine.stages[0].rate = 55;
  const merged = mergeHours(stored, adoptStages(base, stored, mine));
  expect(merged.stages.slice(base.stages.length).map(({ id, name }) => [id, name])).toEqual([['s10', 'Site'], ['s9', 'Permit']]);
  // The two tabs changed different fields of one stage, so both changes survive.
  expect([merged.stages[0].fee, merged.stages[0].rate]).toEqual([7000, 55]);
  expect(merged.days).toEqual({ '2026-11-03': { s10: 30, s9: 50 } });
  // what this tab removed stays removed
  expect(adoptStages(base, structuredClone(base), { ...structuredClone(base), stages: [] }).stages).toEqual([]);
});
