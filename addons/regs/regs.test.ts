/*
 * Runs `answer` on rows made by hand, with no application behind it. It checks how the filters
 * combine, that the counts cover failed, met and unmeasured rows, and that long answers are cut.
 */
import { expect, test } from 'vitest';
import type { RegulationRow } from '../../shell/addons/api';
import { answer } from './main';

/**
 * The 300 characters and the odd decimals go past the limits on purpose, so that cutting and
 * rounding show in the result.
 */
const row = (rule: string, guid: string, meets: boolean | null): RegulationRow => ({ pack: 'Town', rule, label: rule, clause: '', where: 'x'.repeat(300), guid, unit: 'mm', found: 175.00049, least: null, most: 150, meets });

test('an assistant hears what fails, or all of it, in a bounded answer', () => {
  const rows = [row('stair.riser.max', 'a', false), row('door.width.min', 'b', true), row('stair.width.min', 'a', null)];
  const told = (args: Record<string, unknown>) => (answer(rows, args).rows as RegulationRow[]).map(({ rule }) => rule);
  expect([told({}), told({ all: true }), told({ all: true, rule: 'stair' }), told({ all: true, elements: ['b'] })]).toEqual([['stair.riser.max'], rows.map(({ rule }) => rule), ['stair.riser.max', 'stair.width.min'], ['door.width.min']]);
  expect(answer(rows, {})).toMatchObject({ fails: 1, meets: 1, notMeasured: 1, rows: [{ found: 175, where: 'x'.repeat(200) }] });
  expect(answer(Array.from({ length: 250 }, () => rows[0]), {})).toMatchObject({ more: 50 });
});
