/*
 * Checks wallSelection on bare wall objects that carry just the fields it reads.
 */
import { expect, test } from 'vitest';
import type { Wall } from '../walls/wall';
import { wallSelection } from './wall-selection';

const wall = (id: number, more: Partial<Wall> = {}) => ({ id, typeKey: 'brick', assembly: {}, ...more }) as unknown as Wall;
/**
 * Wall 4 loses its assembly, and its type key 'brick' finds no type to stand in for it.
 */
const walls = [wall(1), wall(2), wall(3, { typeKey: 'timber' }), wall(4, { assembly: undefined }), wall(5, { referenceIssue: 'gone' })];

test.each([
  ['two of a type', [101, 102], { supported: true, count: 2, sameType: true }],
  ['two types', [101, 103], { supported: true, count: 2, sameType: false }],
  ['two walls and a door', [101, 102, 109], { supported: false, count: 2, sameType: false }],
  ['one without a build-up', [101, 104], { supported: false, count: 2, sameType: false }],
  ['one whose line is lost', [105], { supported: false, count: 1, sameType: false }],
  ['nothing', [], { supported: false, count: 0, sameType: false }],
])('%s', (_, keys, expected) => {
  // Keys are ids plus the base 100, so 109 becomes id 9, which no wall has: three ids against two
  // walls make the selection unsupported.
  expect(wallSelection(walls, keys, 100)).toMatchObject(expected);
});
