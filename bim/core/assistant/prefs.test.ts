/*
 * Checks how the kept choices are read and saved, and how a file's rule narrows them. Each test
 * hands in its own storage or rule source, so the page's real storage is never used.
 */
import { expect, test } from 'vitest';
import type { PermissionLevel } from '../../../base/control-channel';
import { type AssistantPrefs, assistantPrefs, prefsKey, ruleOf, saveAssistantPrefs } from './prefs';

/**
 * A string is kept raw, so "{" reaches JSON.parse as broken text; other values are written as
 * JSON. The map is shared by all calls of one getter, so a test can read what it saved.
 */
const storageOf = (kept?: unknown) => {
  const items = new Map(kept === undefined ? [] : [[prefsKey('halvyn'), typeof kept === 'string' ? kept : JSON.stringify(kept)]]);
  return () => ({ getItem: (key: string) => items.get(key) ?? null, setItem: (key: string, value: string) => void items.set(key, value) }) as Storage;
};

const defaults: AssistantPrefs = { enabled: false, groups: ['read'], folders: [], projects: {} };
const noStorage = () => {
  throw new Error('private');
};

test('what can’t be read keeps assistants out', () => {
  for (const storage of [storageOf(), storageOf('{'), storageOf([1]), storageOf({ enabled: 'yes', groups: 'all' }), noStorage]) {
    expect(assistantPrefs('halvyn', storage)).toEqual(defaults);
  }
  expect(() => saveAssistantPrefs('halvyn', defaults, noStorage)).not.toThrow();
});

test('only what makes sense is kept, and saving the choices leaves the rules of files alone', () => {
  // Three folders survive: the second "/a" is a duplicate, "relative" has no root, ".." and "C:x"
  // can't be resolved, and 5 is no text.
  const folders = ['/a', '/a', 'relative', '/b/../c', 'C:\\x', 'C:x', 'wj-doc:/jobs', 5];
  const rules = Object.fromEntries(Array.from({ length: 250 }, (_, at) => [`p${at}`, { groups: ['read', 'root'], note: 'a\nb' }]));
  const storage = storageOf({ enabled: true, groups: ['edit', 'root'], folders, projects: { ...rules } });
  const prefs = assistantPrefs('halvyn', storage);
  expect(prefs).toMatchObject({ enabled: true, groups: ['edit'], folders: ['/a', 'C:\\x', 'wj-doc:/jobs'] });
  expect([Object.keys(prefs.projects).length, prefs.projects.p0]).toEqual([200, { groups: ['read'], note: 'a b' }]);
  // The empty list of groups must come back empty. Only a missing or unreadable list falls back to
  // reading.
  saveAssistantPrefs('halvyn', { enabled: false, groups: [], folders: [] }, storage);
  expect(assistantPrefs('halvyn', storage)).toEqual({ enabled: false, groups: [], folders: [], projects: prefs.projects });
});

// A level brings the lower ones with it: granted "edit" lets a rule's "suggest" through but not
// its "save".
test.each<[granted: PermissionLevel[], rule: unknown, holds: string[]]>([
  [['edit', 'save'], null, ['edit', 'save']],
  [['suggest'], { groups: ['edit', 'read'] }, ['read']],
  [['edit'], { groups: ['suggest', 'save'] }, ['suggest']],
  [['read'], { groups: [] }, []],
  [['read'], { groups: 'all' }, []],
])('a file’s rule only narrows: %j with %j gives %j', (groups, rule, holds) => {
  expect(ruleOf({ groups, folders: [], rules: () => rule }).groups).toEqual(holds);
});

test('a file’s folders lie inside those of the application, and a broken rule allows nothing', () => {
  const base = { groups: ['read' as const], folders: ['/jobs'] };
  // "/" is dropped because it is wider than "/jobs"; a rule can't widen the folders.
  expect(ruleOf({ ...base, rules: () => ({ groups: ['read'], folders: ['/jobs/a', '/other', '/'] }) }).folders).toEqual(['/jobs/a']);
  expect(ruleOf({ ...base, rules: () => ({ groups: ['read'] }) }).folders).toEqual(['/jobs']);
  expect(ruleOf({ ...base, rules: noStorage })).toEqual({ groups: [], folders: [] });
});
