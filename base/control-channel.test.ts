/*
 * Checks that the revision of a tool list moves with each part that is hashed, and that of the
 * granted levels only suggest and edit bring others along.
 */
import { expect, test } from 'vitest';
import { grants, listRevision, type PermissionLevel } from './control-channel';

test('a list of tools has a revision that follows its names, descriptions and inputs', () => {
  // Pins the hash of the text "[]", so another hash or another layout of the hashed text fails
  // here.
  expect(listRevision([])).toBe('d095202279b28c9e');
  const tool = { name: 'a', description: 'b', inputSchema: { type: 'object' } };
  const others = [{ ...tool, name: 'c' }, { ...tool, description: 'c' }, { ...tool, inputSchema: {} }];
  expect(new Set([tool, ...others].map((each) => listRevision([each]))).size).toBe(4);
});

test.each<[PermissionLevel[], PermissionLevel[]]>([
  [['read'], ['read']],
  [['suggest'], ['read', 'suggest']],
  [['edit'], ['read', 'suggest', 'edit']],
  [['save'], ['save']],
  [['export'], ['export']],
])('%j lets assistants %j', (granted, allowed) => {
  const all: PermissionLevel[] = ['read', 'suggest', 'edit', 'save', 'export'];
  expect(all.filter((level) => grants(granted, level))).toEqual(allowed);
});
