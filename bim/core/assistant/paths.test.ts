/*
 * Runs pathParts over texts that are split into a root and the parts below it or refused with
 * null, then pathInside over pairs of path and folder.
 */
import { expect, test } from 'vitest';
import { pathInside, pathParts } from './paths';

test.each<[string, [root: string, ...parts: string[]] | null]>([
  ['/home/p/a.ifc', ['/', 'home', 'p', 'a.ifc']],
  ['jobs//./a.ifc', ['', 'jobs', 'a.ifc']],
  ['wj-doc:/jobs/a.ifc', ['wj-doc:/', 'jobs', 'a.ifc']],
  ['d:\\Work/a.ifc', ['D:\\', 'Work', 'a.ifc']],
  ['C:', ['C:\\']],
  ['C:plan.ifc', null],
  ['\\\\server\\share', ['\\\\', 'server', 'share']],
  ['jobs/../a.ifc', null],
  ['jobs\\..\\a.ifc', null],
  ['a\u0000.ifc', null],
  ['', null],
  ['a'.repeat(4097), null],
])('%j is read as %j', (path, expected) => {
  // A refused path is null, which && passes on, so one column holds both outcomes.
  const found = pathParts(path);
  expect(found && [found.root, ...found.parts]).toEqual(expected);
});

// Folders are compared part by part: jobs-old is not inside jobs although its text begins so.
// Capitals in parts count except in Windows paths.
test.each([
  ['/home/p/jobs/a.ifc', '/home/p/jobs', true],
  ['/home/p/jobs', '/home/p/jobs/', true],
  ['/home/p/jobs-old/a.ifc', '/home/p/jobs', false],
  ['/home/p/other/a.ifc', '/home/p/jobs', false],
  ['/home/p/jobs/../other/a.ifc', '/home/p/jobs', false],
  ['/Work/a.ifc', '/work', false],
  ['d:\\work\\A.ifc', 'D:\\Work', true],
  ['d:\\works\\A.ifc', 'D:\\Work', false],
  ['jobs/a.ifc', '/', false],
  ['/jobs/a.ifc', 'wj-doc:/', false],
])('%s in %s: %s', (path, folder, inside) => expect(pathInside(path, folder)).toBe(inside));
