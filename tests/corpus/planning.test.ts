/*
 * Reads a real project schedule and holds the tasks against a plain text count of the same XML,
 * then writes them out and reads them again to see that names, days, stages and packages survive.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readMspdi, writeMspdi } from '../../bim/planning/mspdi';
import { dataFolder, hasData } from './data';

test.skipIf(!hasData)('a planning program’s schedule keeps its named tasks, their days and what they wait for', () => {
  const text = readFileSync(join(dataFolder, 'planning/construction-schedule-msproject.xml'), 'utf8');
  const { tasks } = readMspdi(text);
  // every task with a name that heads no others
  const own = text.split('<Task>').slice(1).filter((task) => /<Name>[^<]+</.test(task) && !task.includes('<Summary>1</Summary>'));
  expect(tasks).toHaveLength(own.length);
  expect(tasks.every(({ start, finish }) => finish >= start)).toBe(true);
  // Splitting gives one piece more than there are marks: three predecessors make four pieces.
  expect(tasks.reduce((sum, { preds }) => sum + preds.length, 0)).toBe(own.join('').split('<PredecessorUID>').length - 1);
  const again = readMspdi(writeMspdi(tasks)).tasks;
  // Sorted on both sides, so the order of the tasks may change on the way.
  expect(again.map(({ name, start, finish, stage, package: pack }) => [name, start, finish, stage, pack]).sort()).toEqual(tasks.map(({ name, start, finish, stage, package: pack }) => [name, start, finish, stage, pack]).sort());
});
