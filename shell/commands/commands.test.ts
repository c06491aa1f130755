import { beforeEach, expect, test, vi } from 'vitest';
import { createCommands, isTextEntry, type Commands } from './commands';
import { cleanKeys, keysLabel, keysOf } from './keys';

let commands: Commands;
beforeEach(() => {
  const kept = new Map<string, string>();
  vi.stubGlobal('localStorage', { getItem: (key: string) => kept.get(key) ?? null, setItem: (key: string, text: string) => kept.set(key, text) });
  commands = createCommands('test');
});

const press = (keys: string, target: object = {}) => {
  const parts = keys.split('+');
  const key = parts.pop() ?? '';
  return { key, ctrlKey: parts.includes('Ctrl'), altKey: parts.includes('Alt'), shiftKey: parts.includes('Shift'), target };
};
const field = { tagName: 'INPUT', type: 'text' };

test.each([
  [{ key: 's', ctrlKey: true }, 'Ctrl+S'],
  [{ key: 's', metaKey: true }, 'Ctrl+S'],
  [{ key: '!', code: 'Digit1', shiftKey: true }, 'Shift+1'],
  [{ key: 'ы', code: 'KeyS', ctrlKey: true }, 'Ctrl+S'],
  [{ key: 'z', code: 'KeyY', ctrlKey: true }, 'Ctrl+Z'], // a German keyboard
  [{ key: '+', ctrlKey: true }, 'Ctrl+Plus'],
  [{ key: 'ArrowLeft', shiftKey: true, altKey: true }, 'Alt+Shift+Left'],
  [{ key: 'Shift', shiftKey: true }, ''],
])('%o is %s', (event, keys) => expect(keysOf(event)).toBe(keys));

test.each([
  ['shift + ctrl + s', 'Ctrl+Shift+S'],
  ['Cmd+Z', 'Ctrl+Z'],
  ['Ctrl++', 'Ctrl+Plus'],
  ['F6', 'F6'],
  ['Escape', 'Esc'],
  ['Ctrl+', ''],
  ['Hyper+S', ''],
  ['Ctrl', ''],
  ['', ''],
])('"%s" is written %s', (text, keys) => expect(cleanKeys(text)).toBe(keys));

test('a Mac shows its own signs', () => {
  expect(keysLabel('Ctrl+Shift+S', true)).toBe('⌘⇧S');
  expect(keysLabel('Ctrl+Plus', false)).toBe('Ctrl++');
});

test('a command runs only while nothing speaks against it', async () => {
  const run = vi.fn();
  let reason = 'Nothing is selected.';
  commands.add({ id: 'edit.delete', label: 'x', run, why: () => reason });
  expect(commands.describe('edit.delete')).toEqual({ enabled: false, reason });
  expect(globalThis.wjInput?.why('edit.delete')).toBe(reason);
  await commands.execute('edit.delete');
  expect(run).not.toHaveBeenCalled();

  reason = '';
  await commands.execute('edit.delete', { block: 'ribbon' });
  expect(run).toHaveBeenCalledExactlyOnceWith({ block: 'ribbon' });

  expect(commands.describe('edit.none').enabled).toBe(false);
  await expect(commands.execute('edit.none')).rejects.toThrow('edit.none');
});

test('a command can be a control of the page', async () => {
  const control = { click: vi.fn(), matches: () => false, dataset: {}, title: '' };
  let there: object | null = null;
  vi.stubGlobal('document', { querySelector: (sel: string) => (sel === '[data-fit]' ? there : null) });
  const remove = globalThis.wjInput!.add([{ id: 'view.fit', group: 'view', label: 'x', sel: '[data-fit]', defKeys: 'Shift+F' }]);
  expect(commands.describe('view.fit').enabled).toBe(false);

  there = control;
  await commands.execute('view.fit');
  expect(control.click).toHaveBeenCalledOnce();

  there = { ...control, matches: () => true, title: 'Open a model first.' };
  expect(commands.describe('view.fit').reason).toBe('Open a model first.');
  remove();
  expect(commands.ids()).toEqual([]);
  vi.unstubAllGlobals();
});

test('keys are taken in text fields only where they do not edit text', () => {
  const ids = { 'file.save': 'Ctrl+S', 'edit.undo': 'Ctrl+Z', 'edit.delete': 'Delete', 'model.wall': 'W', 'app.help': 'F1', 'tool.end': 'Esc' };
  for (const [id, keys] of Object.entries(ids)) commands.add({ id, label: id, keys, run: () => {} });
  const of = (keys: string, target?: object, tool?: string) => commands.shortcutCommand(press(keys, target), { tool });

  expect(Object.values(ids).map((keys) => of(keys))).toEqual(Object.keys(ids));
  expect(Object.values(ids).map((keys) => of(keys, field))).toEqual(['file.save', undefined, undefined, undefined, 'app.help', undefined]);
  expect(of('Esc', {}, 'wall')).toBeUndefined(); // ends a step of the tool
  expect(of('Esc', {}, 'select')).toBe('tool.end');
  expect(commands.shortcutCommand({ ...press('W'), defaultPrevented: true })).toBeUndefined();
  expect(commands.shortcutCommand({ ...press('Ctrl+Alt+S'), getModifierState: () => true })).toBeUndefined();
});

test.each([
  [field, true],
  [{ tagName: 'INPUT', type: 'checkbox' }, false],
  [{ tagName: 'TEXTAREA' }, true],
  [{ tagName: 'DIV', isContentEditable: true }, true],
  [{ tagName: 'BUTTON' }, false],
  [null, false],
])('%o takes text: %s', (target, takes) => expect(isTextEntry(target)).toBe(takes));

test('of two commands with the same keys the one that can run is taken', () => {
  commands.add({ id: 'a', label: 'a', keys: 'Delete', run: () => {}, why: () => 'no' });
  commands.add({ id: 'b', label: 'b', keys: 'Delete', run: () => {} });
  expect(commands.shortcutCommand(press('Delete'))).toBe('b');
});

test("the person's keys win, leave other commands, and are kept", () => {
  const fill = (registry: Commands) => {
    registry.add({ id: 'a', label: 'a', keys: ['Ctrl+D', 'F2'], run: () => {} });
    registry.add({ id: 'b', label: 'b', keys: 'Ctrl+B', run: () => {} });
    return registry;
  };
  fill(commands);
  expect(commands.setKeys('b', ['ctrl+d'])).toEqual(['a']);
  expect(commands.shortcutCommand(press('Ctrl+D'))).toBe('b');
  expect(commands.shortcutCommand(press('Ctrl+B'))).toBeUndefined();

  const later = fill(createCommands('test'));
  expect([later.keys('a'), later.keys('b')]).toEqual([['F2'], ['Ctrl+D']]);
  later.setKeys('b', null);
  expect(later.keys('b')).toEqual(['Ctrl+B']);
});
