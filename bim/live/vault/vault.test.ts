import { beforeEach, describe, expect, test } from 'vitest';
import { cleanRel, type VaultFolder } from './folder';
import { cleanSettings, kindOf, replay } from './log';
import { referencesOf, resolveRef } from './references';
import { nextLetter } from './revisions';
import { Vault } from './vault';

const encode = (text: string) => new TextEncoder().encode(text);
const LOG = '.orvane-vault/events.log';

let files: Map<string, Uint8Array>;
let clock: number;
beforeEach(() => {
  files = new Map([['plans/ground.dwg', encode('v1')], ['~$ground.docx', encode('office')], ['notes.txt', encode('n')]]);
  clock = Date.UTC(2030, 0, 1);
});

/// A folder in memory. `steps` is how many writes go well before the program that uses it is killed.
function folder(steps = Infinity): VaultFolder {
  let left = steps;
  const step = () => {
    if (--left < 0) throw new Error('killed');
  };
  const folders = (path: string) => [...files.keys()].filter((each) => !path || each.startsWith(`${path}/`)).map((each) => each.slice(path ? path.length + 1 : 0).split('/'));
  return {
    label: 'Office',
    exclusive: true,
    read: async (path) => files.get(path) ?? null,
    write: async (path, bytes) => (step(), void files.set(path, bytes)),
    async create(path, bytes) {
      step();
      if (files.has(path)) return false;
      files.set(path, bytes);
      return true;
    },
    remove: async (path) => (step(), void files.delete(path)),
    list: async (path) => [...new Map(folders(path).map(([name, ...more]) => [name, { name, dir: more.length > 0 }])).values()],
  };
}
const vault = (user: string, at = folder()) => new Vault(at, { user, machine: `pc of ${user}`, now: () => clock, sleep: async (ms) => void (clock += ms) });

async function withPlan() {
  const [anna, ben] = [vault('Anna'), vault('Ben')];
  await anna.init('Office');
  const { id } = (await anna.add('plans/ground.dwg')) as { ok: true; id: string };
  return { anna, ben, id };
}

describe('documents', () => {
  test('one is checked out by one person, checked in with a new revision, reviewed and released', async () => {
    const { anna, ben, id } = await withPlan();
    expect(await anna.checkOut(id, { note: 'stairs' })).toMatchObject({ ok: true });
    expect(await ben.checkOut(id)).toMatchObject({ ok: false, code: 'locked', lock: { user: 'Anna', note: 'stairs' } });
    expect(await ben.checkIn(id)).toMatchObject({ code: 'not_holder' });
    expect(await ben.submit(id)).toMatchObject({ code: 'checked_out' });
    files.set('plans/ground.dwg', encode('v2'));
    expect(await anna.checkIn(id)).toEqual({ ok: true, rev: 'A.2', same: false });
    expect(await anna.submit(id)).toEqual({ ok: true });
    expect(await ben.checkOut(id)).toMatchObject({ code: 'in_review' });
    expect(await ben.approve(id)).toEqual({ ok: true, rev: 'A' });
    expect(await ben.checkOut(id)).toMatchObject({ code: 'released' });
    await ben.checkOut(id, { newRevision: true });
    expect(await ben.checkIn(id)).toEqual({ ok: true, rev: 'B.1', same: false });
    await anna.load();
    expect(anna.docs[0]).toMatchObject({ state: 'wip', rev: 'B.1', lock: null, revs: [{ rev: 'A.1' }, { rev: 'A.2' }, { rev: 'A', approver: 'Ben' }, { rev: 'B.1' }] });
    expect(anna.history(id).map(({ type }) => type)).toEqual(['add', 'checkout', 'checkin', 'submit', 'approve', 'checkout', 'checkin']);
  });

  test('an unchanged file keeps its revision; an undone check-out brings the old file back; an older revision too', async () => {
    const { anna, id } = await withPlan();
    await anna.checkOut(id);
    expect(await anna.checkIn(id, { keep: true })).toEqual({ ok: true, rev: 'A.1', same: true });
    files.set('plans/ground.dwg', encode('spoilt'));
    await anna.undoCheckOut(id, { revert: true });
    expect(new TextDecoder().decode(files.get('plans/ground.dwg'))).toBe('v1');
    await anna.checkOut(id);
    files.set('plans/ground.dwg', encode('v2'));
    await anna.checkIn(id, { keep: true });
    expect(await anna.restore(id, 'A.1')).toEqual({ ok: true });
    expect(await anna.restore(id, 'C')).toMatchObject({ code: 'no_rev' });
    expect(await anna.scan()).toMatchObject({ modified: [id], missing: [], untracked: ['notes.txt'] });
  });

  test('who may approve and who may break a lock is set', async () => {
    const { anna, ben, id } = await withPlan();
    await anna.setSettings({ approvers: ['Anna', 'Ben'], admins: ['Anna'], approverNotAuthor: true });
    await ben.checkOut(id);
    expect(await ben.breakLock(id, 'mine')).toMatchObject({ code: 'not_admin' });
    expect(await anna.breakLock(id, '  ')).toMatchObject({ code: 'no_reason' });
    expect(await anna.breakLock(id, 'on holiday')).toMatchObject({ ok: true, lock: { user: 'Ben' } });
    await anna.submit(id);
    expect(await anna.approve(id)).toMatchObject({ code: 'approver_is_author' });
    expect(await vault('Eve').approve(id)).toMatchObject({ code: 'not_approver' });
    expect(await ben.approve(id)).toMatchObject({ ok: true });
  });

  test('a renamed document takes its file along, also when only letters change their case', async () => {
    const { anna, id } = await withPlan();
    expect(await anna.rename(id, 'plans/cellar.dwg')).toMatchObject({ ok: true });
    expect(await anna.rename(id, 'plans/Cellar.dwg')).toMatchObject({ ok: true });
    expect([...files.keys()].filter((path) => path.startsWith('plans/'))).toEqual(['plans/Cellar.dwg']);
    expect(await anna.rename(id, 'notes.txt')).toMatchObject({ code: 'exists' });
    expect(await anna.rename(id, '../x')).toMatchObject({ code: 'outside' });
    expect(await anna.add('.ORVANE-vault/events.log')).toMatchObject({ code: 'outside' });
  });
});

test('wherever a program is killed, the next one goes on and no event is lost', async () => {
  for (let steps = 0; steps < 12; steps++) {
    files = new Map([['plans/ground.dwg', encode('v1')]]);
    const { anna, ben, id } = await withPlan();
    await anna.checkOut(id);
    files.set('plans/ground.dwg', encode('v2'));
    const done = await vault('Anna', folder(steps)).checkIn(id).then((result) => result.ok, () => false);
    // what holds the folder counts as left behind after half a minute
    const busy = files.has('.orvane-vault/mutex.json');
    if (busy) await expect(ben.setSettings({})).rejects.toMatchObject({ code: 'busy' });
    clock += 31_000;
    expect(await ben.setSettings({ revSkip: 'A' })).toMatchObject({ ok: true });
    expect(ben.problems).toEqual([]);
    const written = ben.history(id).some(({ type }) => type === 'checkin');
    if (done) expect(written).toBe(true);
    expect(ben.docs[0].rev).toBe(written ? 'A.2' : 'A.1');
    // and Anna gets on, whether her lock was still there or not
    const again = await anna.checkIn(id);
    expect(again.ok || again.code === 'not_locked').toBe(true);
    expect(await ben.checkOut(id)).toMatchObject({ ok: true });
  }
});

describe('the log', () => {
  const event = (seq: number, more = {}) => JSON.stringify({ v: 1, seq, type: 'settings', at: '', user: '', machine: '', ...more });
  test.each([
    ['a torn end', `${event(1)}\n${event(2).slice(0, 20)}`, [{ code: 'torn_tail', line: 2 }], 1],
    ['a gap', [event(1), event(2), event(4)].join('\n'), [{ code: 'seq_gap', line: 3 }], 4],
    ['a path that leads out', `${event(1, { type: 'add', id: '0123456789abcdef', path: '../../x', rev: 'A.1', sha: 'a'.repeat(64), size: 1 })}\n`, [{ code: 'bad_event', line: 1 }], 1],
  ])('%s is told, and the rest counts', (_, text, problems, seq) => {
    const read = replay(text);
    expect([read.problems, read.state.seq, Object.keys(read.state.files)]).toEqual([problems, seq, []]);
  });

  test('an event after a torn one is not lost with it', async () => {
    const { anna, ben, id } = await withPlan();
    files.set(LOG, encode(`${new TextDecoder().decode(files.get(LOG))}{"v":1,"se`));
    expect(await ben.checkOut(id)).toMatchObject({ ok: true });
    await anna.load();
    expect(anna.docs[0].lock?.user).toBe('Ben');
  });
});

test('revisions leave letters out, and go on with two', () => {
  expect([nextLetter('H', 'IOQSXZ'), nextLetter('Y', 'IOQSXZ'), nextLetter('AY', 'IOQSXZ')]).toEqual(['J', 'AA', 'BA']);
  expect([cleanSettings({ revSkip: 'i o,q' }).revSkip, cleanSettings({ revSkip: 'abcdefghijklmnopqrstuvwxyz' }).revSkip]).toEqual(['IOQ', '']);
  expect([kindOf('A.IFCZIP'), kindOf('b')]).toEqual(['ifc', 'other']);
});

test.each(['/a', 'C:a', 'a//b', '../a', 'a/./b', 'a\u0001', ''])('the path %j is refused', (path) => {
  expect(() => cleanRel(path)).toThrow(expect.objectContaining({ code: 'outside' }));
});

describe('linked drawings', () => {
  test.each([
    ['plans/a.dxf', '..\\details\\door.dwg', 'details/door.dwg'],
    ['a.dxf', './door.dwg', 'door.dwg'],
    ['a.dxf', '../door.dwg', null],
    ['a.dxf', 'C:\\work\\door.dwg', null],
    ['a.dxf', 'https://x/door.dwg', null],
  ])('%s refers to %s', (from, reference, path) => expect(resolveRef(from, reference)).toBe(path));

  test('a plan knows what it shows, and that what shows it', async () => {
    const xref = (name: string, path: string) => `0\nBLOCK\n8\n0\n2\n${name}\n70\n4\n10\n0\n20\n0\n3\n${name}\n1\n${path}\n0\nENDBLK\n8\n0\n`;
    const dxf = (blocks: string) => encode(`0\nSECTION\n2\nBLOCKS\n${blocks}0\nENDSEC\n0\nSECTION\n2\nENTITIES\n0\nENDSEC\n0\nEOF\n`);
    files = new Map([['plans/ground.dxf', dxf(xref('door', 'C:\\old\\door.dxf') + xref('gone', 'gone.dwg'))], ['details/door.dxf', dxf('')]]);
    const anna = vault('Anna');
    await anna.init('Office');
    for (const path of files.keys()) if (!path.startsWith('.')) await anna.add(path);
    const [door, ground] = anna.docs;
    const { uses } = await referencesOf(anna, ground);
    expect(uses.map(({ text, doc }) => [text, doc?.path])).toEqual([['C:\\old\\door.dxf', 'details/door.dxf'], ['gone.dwg', undefined]]);
    expect((await referencesOf(anna, door)).usedBy.map(({ path }) => path)).toEqual(['plans/ground.dxf']);
  });
});
