/*
 * Drives a relay from both of its sides without a host or a real window. A test speaks for windows
 * through `receive` and `left`, and for an assistant through `handle`; what the relay sends out
 * lands in `posted` and `notified`. A call therefore takes a round trip: `use` starts it, `calls`
 * finds what was posted, `reply` answers it, and only then may the test await the promise. Time
 * stands still unless a test moves it, so awaiting an unanswered call first would hang.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Rpc } from '../base/tool-dispatcher';
import { createControlRelay, type ControlRelay, type Hosted } from './relay';

type Post = [name: string, data: { rid?: string; message?: Rpc } & Record<string, unknown>, to?: string];

let relay: ControlRelay;
let posted: Post[];
let notified: [Rpc, string?][];
beforeEach(() => {
  // Date is faked along with the timers, so `seenAt` and the age of a call move only with the
  // test's clock. This comes before the relay is made, so that the relay can't start a timer on
  // the real clock.
  vi.useFakeTimers();
  posted = [];
  notified = [];
  relay = createControlRelay({ post: (...each) => void posted.push(each as Post), notify: (...each) => void notified.push(each) });
});
afterEach(() => {
  // Closing settles calls that still wait and clears their timers. It has to come before the real
  // timers return, because those ids belong to the faked clock.
  relay.close();
  vi.useRealTimers();
});

const listed = { name: 'walls_list', title: '', description: '', inputSchema: { type: 'object', properties: { level: {} } } };
/**
 * `change` is spread last and so overrides the defaults. With `rev` left at 'a', a list of tools
 * that was already learned from this window is not asked for again.
 */
const status = (from: string, change = {}) =>
  relay.receive('control.status', { app: 'halvyn', title: 'Halvyn', enabled: true, groups: ['read'], tools: 1, rev: 'a', focusedAt: 0, document: null, ...change }, { from, app: 'halvyn' });
const send = (method: string, params: Record<string, unknown> = {}, id: number | undefined = 1, session = 's', tell = (_: Rpc) => {}) => relay.handle({ jsonrpc: '2.0', id, method, params }, session, tell);
const calls = () => posted.filter(([name]) => name === 'control.call');
/**
 * The answer is sent from the window that the call was posted to, since the relay drops one from
 * elsewhere. Its id of 1 doesn't matter: the relay puts the assistant's own id in its place.
 */
const reply = ([, { rid }, to]: Post, result: unknown) => relay.receive('control.answer', { rid, answer: { jsonrpc: '2.0', id: 1, result } }, { from: to!, app: 'halvyn' });
const use = (args = {}, id = 1, tell?: (message: Rpc) => void) => send('tools/call', { name: 'halvyn_walls_list', arguments: args, _meta: { progressToken: 'mine' } }, id, 's', tell);

test('the tools of a window are listed under the name of its application, while it lets assistants in', async () => {
  const names = async (params = {}) => {
    const before = calls().length;
    const answer = send('tools/list', params);
    // The relay posts its questions before `handle` first yields, so they are already here when
    // `send` returns. Skipping the first `before` calls leaves out those answered earlier; a
    // window whose `rev` is known adds none.
    for (const call of calls().slice(before)) reply(call, { tools: [listed] });
    return (await answer)!.result as { tools: typeof listed[]; ttlMs?: number };
  };
  expect((await names()).tools.map(({ name }) => name)).toEqual(['applications', 'notices', 'watch', 'windows']);
  status('1');
  const { tools, ttlMs } = await names();
  expect(tools.map(({ name }) => name)).toContain('halvyn_walls_list');
  expect(Object.keys(tools.find(({ name }) => name === 'halvyn_walls_list')!.inputSchema.properties)).toEqual(['level', 'window']);
  expect(ttlMs).toBeUndefined();
  expect((await names({ _meta: { 'io.modelcontextprotocol/clientInfo': { name: 'new' } } })).ttlMs).toBe(5000);
  // a page that is loaded again keeps its tools; one that keeps assistants out loses them
  relay.left('1');
  // Four tools of the hub and one of the application, which is remembered although its window has
  // gone.
  expect((await names()).tools).toHaveLength(5);
  notified = [];
  status('2', { enabled: false });
  // An open window with nobody let in deletes the application's revision, whereas closing the last
  // window kept it. Hence one notification here, and none from `left`.
  expect(notified.map(([{ method }]) => method)).toEqual(['notifications/tools/list_changed']);
  expect((await names()).tools).toHaveLength(4);
});

test('windows are told apart by what is open in them', () => {
  status('10', { document: 'tower  a.ifc', focusedAt: 5 });
  status('9', { document: 'Tower A.ifc' });
  status('11', { focusedAt: 9, enabled: false });
  // Numbers in ids follow the window's number, not the order of reporting: 9 sorts before 10, so 9
  // gets the bare name. Case and repeated spaces are evened out first, which makes the two names
  // equal.
  expect([...relay.stableIds()]).toEqual([['9', 'halvyn:tower a.ifc'], ['10', 'halvyn:tower a.ifc#2'], ['11', 'halvyn:untitled']]);
  // An application's name prefers a window that is enabled, so 10 wins over 11 in spite of its
  // older focus. Without an id focus alone decides, and 11 is picked although it is disabled.
  expect(['10', ' Halvyn:Tower A.ifc#2', 'halvyn', undefined, 'x'].map((id) => relay.pick(id)?.window)).toEqual(['10', '10', '10', '11', undefined]);
});

test('a call goes to the window that is meant, without the hub’s own words, and its answer comes back', async () => {
  status('1', { document: 'a.ifc', focusedAt: 2 });
  status('2', { document: 'b.ifc' });
  const answer = use({ level: 'x', window: 'halvyn:b.ifc' }, 42);
  const [call] = calls();
  expect([call[2], call[1].message!.params!.name, call[1].message!.params!.arguments]).toEqual(['2', 'walls_list', { level: 'x' }]);
  // The call went to window 2, so this answer from window 1 must leave it pending, even with the
  // right `rid`.
  relay.receive('control.answer', { rid: call[1].rid, answer: { result: 'forged' } }, { from: '1', app: 'halvyn' });
  reply(call, 'walls');
  expect(await answer).toEqual({ jsonrpc: '2.0', id: 42, result: 'walls' });
  expect(JSON.stringify(await use({ window: 'halvyn:c.ifc' }))).toContain('halvyn:a.ifc, halvyn:b.ifc');
});

test('progress keeps a call alive and reaches the assistant, from the right window only', async () => {
  status('1');
  const told: Rpc[] = [];
  const answer = use({}, 1, (message) => told.push(message));
  const { rid } = calls()[0][1];
  const progress = (from: string) => relay.receive('control.progress', { rid, note: { progress: 1 } }, { from, app: 'halvyn' });
  vi.advanceTimersByTime(50_000);
  progress('1');
  vi.advanceTimersByTime(50_000);
  progress('2');
  expect(told.map(({ params }) => params)).toEqual([{ progress: 1, progressToken: 'mine' }]);
  // Progress at 50 s moved the deadline from 60 s to 110 s, and the clock now reaches 110.001 s.
  // Had the note from window 2 counted at 100 s, the call would still be waiting.
  vi.advanceTimersByTime(10_001);
  expect((await answer)!.error).toMatchObject({ code: -32001 });
});

test('a cancelled call is answered and the window told; an unknown one is not', async () => {
  status('1');
  const answer = use({}, 5);
  // Session and request id must both match; one of them alone stops nothing.
  expect([relay.cancelCall('other', 5), relay.cancelCall('s', 6)]).toEqual([false, false]);
  expect(posted.filter(([name]) => name === 'control.cancel')).toEqual([]);
  await send('notifications/cancelled', { requestId: 5 }, undefined);
  expect(await answer).toEqual({ jsonrpc: '2.0', id: 5, error: { code: -32800, message: 'The call was canceled.' } });
  expect(posted.at(-1)).toEqual(['control.cancel', { sid: 's', requestId: 5 }, '1']);
});

test('a window that closes leaves no call waiting', async () => {
  status('1');
  const answer = use();
  relay.left('1');
  expect((await answer)!.error!.message).toBe('The window was closed.');
  expect(JSON.stringify(await use())).toContain('no open window');
});

test('assistants of a service elsewhere may do at most what the host lets them', async () => {
  const applications = async (hosted?: Hosted) => {
    // `hosted` is fixed when a relay is made, so each case needs its own, which `afterEach`
    // doesn't close.
    const own = createControlRelay({ hosted, post: () => {}, notify: () => {} });
    own.receive('control.status', { app: 'halvyn', enabled: true, groups: ['read', 'save'] }, { from: '1', app: 'halvyn' });
    const answer = own.handle({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'applications' } }, 's', () => {});
    // The tool waits 150 ms for windows to report. That timer is set only after `handle` has
    // awaited `forward`, so the clock must be advanced in the async way, which lets promises run
    // in between.
    await vi.advanceTimersByTimeAsync(200);
    own.close();
    const { apps, hosted: told } = ((await answer)!.result as { structuredContent: { apps: { hostedAllowed?: string[] }[]; hosted?: Hosted } }).structuredContent;
    return [apps[0].hostedAllowed, told];
  };
  expect(await applications()).toEqual([undefined, undefined]);
  // The window allows read and save, the host read and edit; what is left is read.
  expect(await applications({ on: true, levels: ['read', 'edit'] })).toEqual([['read'], { on: true, levels: ['read', 'edit'] }]);
  expect((await applications({ on: false, levels: ['read'] }))[0]).toEqual([]);
});

const notices = async (args = {}) => ((await send('tools/call', { name: 'notices', arguments: args }))!.result as { structuredContent: Record<string, unknown> & { notices: Record<string, unknown>[] } }).structuredContent;
const change = (data: object, from = '1') => relay.receive('control.change', { kind: 'changed', file: null, ...data }, { from, app: 'halvyn' });
const step = (kind: string) => relay.receive('edit.done', { kind, step: 'Wall' }, { from: '1', app: 'halvyn' });

test('steps done by hand are told once the window is quiet, unless it says more itself', async () => {
  step('undo');
  vi.advanceTimersByTime(100);
  step('undo');
  vi.advanceTimersByTime(300);
  step('do');
  vi.advanceTimersByTime(100);
  change({ kind: 'added', ids: ['w'] });
  vi.advanceTimersByTime(300);
  // The two undos, 100 ms apart, count as one. The `do` is missing because the window's own change
  // followed it within 100 ms.
  expect((await notices()).notices).toMatchObject([{ kind: 'undo', step: 'Wall', by: 'step' }, { kind: 'added', ids: ['w'] }]);
});

test('notices can be read in parts without losing one, and say when some are gone', async () => {
  for (let n = 0; n < 250; n++) change({ ids: [n] });
  const first = await notices();
  expect([first.notices.length, first.more, first.last]).toEqual([200, 50, 200]);
  const rest = await notices({ seq: first.last });
  // Notices count from 1 but `ids` here from 0, so the first one after 200 carries 200.
  expect([rest.notices.length, rest.notices[0].ids, rest.more, rest.last]).toEqual([50, [200], undefined, 250]);
  for (let n = 0; n < 1000; n++) change({});
  // 1250 notices have been made by now. Whoever read up to 250 still gets the latest 1000 whole,
  // while some after 100 are gone.
  expect([(await notices({ seq: 100 })).missed, (await notices({ seq: 250 })).missed]).toEqual([true, false]);
});

test('a drag is passed on four times a second, and its end always', async () => {
  for (let n = 0; n < 10; n++) {
    change({ kind: 'drag' });
    vi.advanceTimersByTime(50);
  }
  change({ kind: 'drag', final: true });
  change({ kind: 'moved' });
  expect((await notices()).notices.map(({ final }) => final)).toEqual([undefined, undefined, true]);
});

test('an assistant that watches hears of what it asked for', async () => {
  await send('tools/call', { name: 'watch', arguments: { kinds: ['saved'] } });
  change({});
  change({ kind: 'saved' });
  // No window has reported a status, so no `list_changed` mixes in; it has no `params` to read
  // `data` from.
  expect(notified.map(([{ method, params }, session]) => [method, (params!.data as { kind: string }).kind, session])).toEqual([['notifications/message', 'saved', 's']]);
});
