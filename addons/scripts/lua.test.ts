/*
 * Runs short Lua scripts through the real runner, with tools that are faked. The helper gathers
 * what a script prints, which tools it calls and how it ends, and hands all three back as plain
 * values for the tests to compare. One test covers the good path, one covers faults and limits,
 * and the last checks the conversion of nulls without an engine.
 */
import { expect, test } from 'vitest';
import { carry, runLua } from './lua';

async function run(source: string, budget?: number) {
  const said: string[] = [];
  const calls: unknown[] = [];
  const tools = [{ name: 'walls_add', args: ['points', 'class'], help: 'Adds walls.' }, { name: 'fails', args: [], help: '' }];
  const call = async (tool: string, args: unknown) => {
    // The answer comes from a later task, so a script gets its value only if its coroutine really
    // rests meanwhile.
    await new Promise((done) => setTimeout(done, 1));
    calls.push([tool, args]);
    if (tool === 'fails') throw new Error('No level "Attic".');
    return { walls: ['a', null, 'c'], level: null, n: 3 };
  };
  // A failed run resolves to its message and a good one to '', so a test can expect either without
  // a try.
  const fault = await runLua({ source, tools, call, print: (text) => said.push(text), budget }).then(() => '', (error: Error) => error.message);
  return { said, calls, fault };
}

test('a script calls tools, waits for them and prints what they answer', async () => {
  const { said, calls, fault } = await run(`
    for i = 1, 2 do
      local made = wj.walls_add{ points = { {0, 0}, {i * 1000, 0} }, class_ = "x" }
      print(#made.walls, made.walls[2] == wj.null, made.level, made.n)
    end
    print(pcall(wj.fails))
    wj.help(wj.walls_add)`);
  expect(fault).toBe('');
  expect(calls).toEqual([['walls_add', { points: [[0, 0], [1000, 0]], class: 'x' }], ['walls_add', { points: [[0, 0], [2000, 0]], class: 'x' }], ['fails', expect.anything()]]);
  expect(said).toEqual(['3\ttrue\tnil\t3', '3\ttrue\tnil\t3', expect.stringMatching(/^false\t.*No level "Attic"\./), 'Adds walls.']);
});

test('what goes wrong is told with its line, and no loop is endless', async () => {
  expect((await run('local x = 1\nlocal y = x.y.z')).fault).toContain('line 2: attempt to index');
  expect((await run('x = = 1')).fault).toContain('line 1: unexpected symbol');
  expect((await run('wj.fails()')).fault).toContain('No level "Attic".');
  // 10,000 steps are 2,000,000 engine instructions, at 200 for a step.
  expect((await run('while true do end', 10_000)).fault).toContain('This script is stopped: it ran for 10,000 steps.');
  expect((await run('local t = {} for i = 1, 1e9 do t[i] = string.rep("x", 1e8) .. i end')).fault).toContain('not enough memory');
  expect((await run('print(io, debug, require, os.exit, os.time() > 0)')).said).toEqual(['nil\tnil\tnil\tnil\ttrue']);
}, 120_000);

test('nulls keep their place in lists and leave records', () => {
  expect(carry({ a: [1, null], b: null, c: { d: undefined } })).toEqual({ a: [1, { __wjnull: true }], c: {} });
});
