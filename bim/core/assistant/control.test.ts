/*
 * Checks which calls of assistants a control surface runs, turns into suggestions or refuses, and
 * what it reports while doing so. Each test that needs a surface builds one over a fake channel,
 * adds tools and sends calls as JSON-RPC messages; it then compares the answers with what was
 * posted and with the groups the tools noted in one shared list. That list outlives a test, so
 * those that read it empty it first. The last two tests need no surface, as they check plain
 * functions on names and results.
 */
import { expect, test } from 'vitest';
import type { DesktopControl, PermissionLevel, WindowStatus } from '../../../base/control-channel';
import type { Rpc, ToolDefinition } from '../../../base/tool-dispatcher';
import { Host } from '../../../shell/files/host';
import { idsIn, kindOfTool, makeControl } from './control';

/// A control surface whose channel keeps what is posted, and takes calls as the hub sends them.
function setUp(groups: PermissionLevel[], enabled = true) {
  const posted: [name: string, data: Record<string, unknown>][] = [];
  const statuses: WindowStatus[] = [];
  // Both callbacks are set when the surface subscribes to the control, so they can't be used
  // before makeControl has done so.
  let receive!: Parameters<DesktopControl['receive']>[0];
  let message!: Parameters<DesktopControl['onMessage']>[0];
  const control: DesktopControl = {
    status: (record) => void statuses.push(record),
    post: (name, data) => void posted.push([name, data as Record<string, unknown>]),
    receive: (callback) => ((receive = callback), () => {}),
    onMessage: (callback) => ((message = callback), () => {}),
    activity: async () => [],
    command: async () => '',
    roots: async () => null,
  };
  const surface = makeControl(new Host('halvyn', undefined, { control }), 'Halvyn', { enabled, groups, folders: [] });
  surface.configure({ document: () => 'house.ifc' });
  // The promise settles through the answer callback, not by the message's id, so the same id can
  // serve for each call. All calls come from session s1.
  const call = (name: string, args = {}, method = 'tools/call') =>
    new Promise<Rpc & { result: Record<string, never> }>((done) =>
      message({ jsonrpc: '2.0', id: 1, method, params: { name, arguments: args } }, (answer) => done(answer as Rpc & { result: Record<string, never> }), 's1'),
    );
  return { surface, posted, statuses, call, receive: (name: string, data: unknown, from = 'hub') => receive(name, data, { from, app: '' }) };
}

const ran: string[] = [];
const tools: ToolDefinition[] = (['read', 'edit', 'save', 'export'] as const).map((group) => ({
  name: `${group}_it`,
  group,
  inputSchema: { type: 'object' },
  dryRun: true,
  // A preview returns its summary and leaves the list alone, so an entry in it proves a real run.
  // The ids and the undo label come back in the control.change message.
  run: (_, { preview }) => (preview ? { summary: 'this' } : (ran.push(group), { ids: ['g'], undo: 'Assistant: this' })),
}));
/**
 * In the edit group, yet of kind show: with suggest alone it runs at once, where edit_it has to
 * wait as a suggestion.
 */
const pointing: ToolDefinition = { name: 'show_it', group: 'edit', kind: 'show', run: () => void ran.push('show') };

// Suggest and edit bring reading with them, while save and export don't: with those two, read_it
// is not run.
test.each<[PermissionLevel[], ran: string[], suggested: string[]]>([
  [[], [], []],
  [['read'], ['read'], []],
  [['suggest'], ['read', 'show'], ['edit_it']],
  [['edit'], ['read', 'edit', 'show'], []],
  [['save', 'export'], ['save', 'export'], []],
])('with %j assistants do %j and suggest %j', async (groups, expected, suggested) => {
  const { surface, call } = setUp(groups);
  surface.add(...tools, pointing);
  ran.length = 0;
  for (const { name } of [...tools, pointing]) await call(name);
  expect(ran).toEqual(expected);
  expect(surface.suggestions.map(({ title, about }) => [title, about])).toEqual(suggested.map((name) => [name, 'this']));
});

test('while assistants are kept out, nothing is shown, told or done', async () => {
  const { surface, posted, statuses, call } = setUp(['edit'], false);
  surface.add(...tools);
  ran.length = 0;
  expect((await call('', {}, 'tools/list')).result.tools).toEqual([]);
  const { result } = await call('read_it');
  expect(result).toMatchObject({ isError: true, structuredContent: { error: { code: 'not_allowed', retry: 'after_change' } } });
  expect(surface.changed('changed')).toBe(false);
  // Messages named control.entry are left out of the comparison; nothing else may have been
  // posted.
  expect([ran, posted.filter(([name]) => name !== 'control.entry')]).toEqual([[], []]);
  expect(statuses.at(-1)).toMatchObject({ enabled: false, groups: [], tools: 0, document: null, rev: 'd095202279b28c9e' });
});

test('a file’s rule holds back what the application allows', async () => {
  const { surface, call } = setUp(['edit']);
  surface.add(...tools);
  // The application allows edit and the file only read, so the narrower of the two decides.
  surface.configure({ rules: () => ({ groups: ['read'] }) });
  const { result } = await call('edit_it');
  expect(result.content[0]).toMatchObject({ text: expect.stringContaining('has not allowed assistants to change the model in this file.') });
});

test('a suggestion is carried out once, when the person accepts it', async () => {
  const { surface, posted, call } = setUp(['suggest']);
  surface.add(...tools);
  ran.length = 0;
  expect((await call('edit_it', { a: 1 })).result.structuredContent).toMatchObject({ suggested: true, applied: false });
  await call('edit_it', { a: 2 });
  // Suggestions stand in the order of their calls: the first is refused, the second accepted.
  const [first, second] = surface.suggestions.map(({ id }) => id);
  surface.refuse(first);
  expect(ran).toEqual([]);
  expect((await surface.accept(second))?.isError).toBeUndefined();
  // Each suggestion can be settled once. Accepting the second again, or the refused first, gives
  // null and runs nothing, so the list holds a single edit.
  expect([ran, await surface.accept(second), await surface.accept(first)]).toEqual([['edit'], null, null]);
  expect(posted.filter(([name]) => name === 'control.change').map(([, data]) => data)).toEqual([{ kind: 'changed', file: 'house.ifc', ids: ['g'], step: 'Assistant: this' }]);
  // Leaves a suggestion waiting, so that the empty list below shows that switching off drops it.
  await call('edit_it');
  surface.configure({ enabled: false });
  expect(surface.suggestions).toEqual([]);
});

test('keeping assistants out ends their sessions', async () => {
  const { surface, posted, statuses, call, receive } = setUp(['read']);
  surface.add(...tools);
  await call('read_it');
  expect(statuses.at(-1)!.connected).toBe(1);
  // Sent from '2' instead of the hub, it must be ignored. Were it heeded, s1 would be gone already
  // and the disconnect expected below would have no session to name.
  receive('control.ended', { sid: 's1' }, '2'); // another window has no say in it
  surface.configure({ enabled: false });
  expect(posted.at(-1)).toEqual(['control.disconnect', { sid: 's1' }]);
  expect(surface.connected).toEqual([]);
});

// The verb counts wherever it stands between underscores, but only as a whole word: reopened
// contains open and still falls back to changed, as does a name without a known verb.
test.each([
  ['walls_remove', 'deleted'],
  ['open_model', 'opened'],
  ['model_open', 'opened'],
  ['walls_add_many', 'added'],
  ['model_describe', 'changed'],
  ['undo', 'undo'],
  ['steps_redo', 'redo'],
  ['reopened', 'changed'],
])('a call of %s is told as "%s"', (name, kind) => expect(kindOfTool(name, 'edit')).toBe(kind));

test('the ids of a result are its own and those below it, fifty at most', () => {
  // Neither the value under made nor the id of 81 characters is taken, while a number such as 5
  // stays a number.
  expect(idsIn({ made: 'x', created: [{ guid: 'a' }, { member: 5 }], moved: ['b'], id: 'y'.repeat(81) })).toEqual(['a', 5, 'b']);
  expect(idsIn({ created: Array.from({ length: 80 }, (_, at) => `g${at}`) })).toHaveLength(50);
});
