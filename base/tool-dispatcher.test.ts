import { expect, test, vi } from 'vitest';
import { createDispatcher, logArgs, type Rpc, type ToolDefinition, ToolError } from './tool-dispatcher';

/**
 * The spread comes last, so a field given as undefined also replaces the default; that is how the
 * table below gets a tool without `run`.
 */
const tool = (change: Partial<ToolDefinition> = {}): ToolDefinition => ({ name: 'walls_list', group: 'read', run: () => undefined, ...change });

// Null means the tool is accepted. A string need only occur somewhere in the error, so 'A tool
// name' is enough for the long one. Limits are met from outside or from both sides: a name of 65
// characters is one too many, and a list of 8 names passes where 9 fails.
test.each<[Partial<ToolDefinition>, string | null]>([
  [{}, null],
  [{ name: 'Walls' }, 'A tool name is lower case letters, digits and _: Walls'],
  [{ name: '1wall' }, 'A tool name is lower case letters, digits and _: 1wall'],
  [{ name: 'a'.repeat(65) }, 'A tool name'],
  [{ group: 'delete' as 'edit' }, 'Tool walls_list: group must be one of read, edit, save, export'],
  [{ run: undefined }, 'Tool walls_list has no run().'],
  [{ kind: 'dry-run' }, null],
  [{ kind: 'Check' }, 'Tool walls_list: kind is a short lower case word, e.g. check.'],
  [{ after: Array(8).fill('a') }, null],
  [{ after: Array(9).fill('a') }, 'Tool walls_list: after is a list of up to 8 tool names.'],
])('a tool with %j is added or refused in words', (change, fault) => {
  const add = () => createDispatcher().add(tool(change));
  if (fault) expect(add).toThrow(fault);
  else expect(add).not.toThrow();
});

test('a changing tool that can preview takes `preview`, and then changes nothing', async () => {
  const run = vi.fn();
  const dispatcher = createDispatcher();
  // The first tool is in group `read`, whose schema is listed unchanged, so it shows no `preview`
  // field although it can preview. The last can't preview, so its closed default schema turns the
  // field away before `run`.
  dispatcher.add(tool({ preview: () => 'no' }), tool({ name: 'a', group: 'edit', run, preview: () => ({ would: 1 }) }), tool({ name: 'b', group: 'edit', run }));
  const previews = dispatcher.list().map(({ inputSchema }) => inputSchema.properties?.preview?.default);
  expect(previews).toEqual([undefined, false, undefined]);
  expect((await dispatcher.call('a', { preview: true })).structuredContent).toEqual({ would: 1 });
  // one that can't preview must not run as if it were asked to change things
  expect((await dispatcher.call('b', { preview: true })).isError).toBe(true);
  expect(run).not.toHaveBeenCalled();
});

test('a preview by running takes the change back, also when it fails', async () => {
  const steps: string[] = [];
  const mark = () => async () => void steps.push('back');
  const dispatcher = createDispatcher({ mark });
  const run = (_: unknown, { preview }: { preview: boolean }) => {
    steps.push(`run ${preview}`);
    throw new Error('no');
  };
  dispatcher.add(tool({ group: 'edit', rollbackPreview: true, run }));
  expect((await dispatcher.call('walls_list', { preview: true })).isError).toBe(true);
  // The tool runs with `preview` false because it really makes the change; the function from
  // `mark` then undoes it in a `finally`, which is why 'back' follows even a throw.
  expect(steps).toEqual(['run false', 'back']);
});

test('results go out as records with their text', async () => {
  const dispatcher = createDispatcher();
  // A raw result keeps its blocks as they are and, having no `structured` part, gets no
  // `structuredContent`.
  const raw = { raw: true, content: [{ type: 'image', data: 'x' }] };
  for (const [name, result] of Object.entries({ nothing: undefined, list: [1], record: { a: 1 }, raw })) dispatcher.add(tool({ name, run: () => result }));
  expect(await dispatcher.call('nothing', {})).toEqual({ content: [{ type: 'text', text: '{"ok":true}' }], structuredContent: { ok: true } });
  expect((await dispatcher.call('list', {})).structuredContent).toEqual({ result: [1] });
  expect((await dispatcher.call('record', undefined)).structuredContent).toEqual({ a: 1 });
  expect(await dispatcher.call('raw', {})).toEqual({ content: raw.content });
});

test('a refusal tells what to do next and which elements it is about', async () => {
  // Three shapes in one list: g0 has class and name, g1 is not found, and the others have an empty
  // name, which is left out. Of the 12, the answer keeps 10, g0 to g9.
  const elements = Array.from({ length: 12 }, (_, at) => ({ guid: `g${at}`, class: 'IfcWall', name: at ? '' : 'North', found: at !== 1 }));
  const dispatcher = createDispatcher();
  dispatcher.add(tool({ run: () => { throw new ToolError('busy', 'Not now.', { next: ['Wait.', 'Ask again.'], elements }); } }));
  const { content, structuredContent } = await dispatcher.call('walls_list', {});
  expect(content[0].text).toMatch(/^Not now\. Try: Wait\. Ask again\. Elements: g0 \(IfcWall North\), g1 \(not in the model\), g2 \(IfcWall\), .*g9 \(IfcWall\)\.$/);
  expect(structuredContent).toMatchObject({ isError: true, error: { code: 'busy', retry: 'later', elements: { length: 10 } } });
  expect(new ToolError('odd', '').code).toBe('failed');
});

test('everything that leaves passes the filter, and nothing does when the filter fails', async () => {
  const hide = (value: unknown) => ({ value: JSON.parse(JSON.stringify(value).replaceAll('Ann', '…')), sent: 'hidden' });
  const refusal = new ToolError('failed', 'Ann', { next: ['Ask Ann'], elements: [{ guid: 'g', name: 'Ann’s desk', found: true }] });
  const entries: unknown[] = [];
  const dispatcher = createDispatcher({ outgoing: hide, done: (entry) => entries.push(entry.sent) });
  dispatcher.add(tool({ name: 'good', run: () => ({ by: 'Ann' }) }), tool({ name: 'bad', run: () => { throw refusal; } }));
  expect(JSON.stringify([await dispatcher.call('good', {}), await dispatcher.call('bad', {})])).not.toContain('Ann');
  // Only a result's note is recorded. The texts of an error pass the same filter, but their note
  // is dropped, hence undefined for the second call.
  expect(entries).toEqual(['hidden', undefined]);

  const broken = createDispatcher({ outgoing: () => { throw new Error(); } });
  broken.add(tool({ name: 'good', run: () => ({ by: 'Ann' }) }), tool({ name: 'bad', run: () => { throw refusal; } }));
  // A record that can't be filtered is replaced by this notice, while single texts, as in the
  // refusal below, become empty.
  expect((await broken.call('good', {})).structuredContent).toEqual({ held: 'This result could not be checked for personal data, so it was not sent.' });
  expect(JSON.stringify(await broken.call('bad', {}))).not.toContain('Ann');
});

test('progress only rises, at most ten times a second, and its end always arrives', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const sent: Rpc[] = [];
  const dispatcher = createDispatcher({ send: (message) => sent.push(message) });
  const told: boolean[] = [];
  dispatcher.add(tool({
    run(_, { progress }) {
      // Each row is a wait in ms, then the arguments of `progress`. After 1 is sent, a repeated 1,
      // a lower 0.5 and NaN are dropped. 2 goes out, 200 ms after the first. 3 of 10 comes 10 ms
      // later, inside the 100 ms pause, and is dropped; 10 of 10 comes at 20 ms but passes because
      // it reaches its total.
      for (const [wait, ...report] of [[0, 1], [200, 1], [0, 0.5], [0, NaN], [0, 2], [10, 3, 10], [10, 10, 10, 'm'.repeat(500)]] as [number, number, number?, string?][]) {
        vi.advanceTimersByTime(wait);
        told.push(progress(...report));
      }
    },
  }));
  await dispatcher.handle({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'walls_list', _meta: { progressToken: 'p' } } }, { session: 's' });
  vi.useRealTimers();
  expect(told).toEqual([true, false, false, false, true, false, true]);
  expect(sent.at(-1)!.params).toEqual({ progressToken: 'p', progress: 10, total: 10, message: 'm'.repeat(200) });
});

test('a call is checked against its schema, and can be stopped by its own session only', async () => {
  const dispatcher = createDispatcher();
  let signal!: AbortSignal;
  // The promise never settles, so the call stays under way and can still be cancelled.
  dispatcher.add(tool({ inputSchema: { type: 'object', properties: { n: { type: 'integer', maximum: 3 } }, required: ['n'], additionalProperties: false }, run: (_, context) => { ({ signal } = context); return new Promise(() => {}); } }));
  const textOf = async (args: unknown) => (await dispatcher.call('walls_list', args)).content[0].text;
  expect(await textOf({})).toContain('must have "n"');
  expect(await textOf({ n: 4 })).toBe('n must be at most 3.');
  expect(await textOf({ n: 1, path: '/' })).toContain('no field "path"');
  expect(await textOf([1])).toContain('must be an object');
  // Not awaited, as it would never return. The tool still runs before this line ends, since
  // nothing is awaited ahead of it, so `signal` is set for the checks below.
  void dispatcher.handle({ jsonrpc: '2.0', id: 7, method: 'tools/call', params: { name: 'walls_list', arguments: { n: 1 } } }, { session: 'a' });
  // Calls are kept by session and request id together, so the same id from session b finds nothing
  // and leaves the signal alone.
  expect([dispatcher.cancel('b', 7), signal.aborted]).toEqual([false, false]);
  expect([dispatcher.cancel('a', 7), signal.aborted]).toEqual([true, true]);
});

test('arguments are kept short', () => {
  const long = 'x'.repeat(300);
  // Depth counts from the outer object: `deep` is at level 1 and still opened, while what it holds
  // is at level 2 and only summed up.
  expect(logArgs({ long, list: Array(30).fill(1), deep: { list: [1, 2], record: { a: 1 } } })).toEqual({
    long: `${'x'.repeat(200)}…`,
    list: Array(20).fill(1),
    deep: { list: '[2 items]', record: '{…}' },
  });
});
