/*
 * Vaults are driven here against one folder in memory, each Vault standing for one person at one
 * machine. They share the map of files and a clock set by hand, so what one of them writes another
 * sees at its next load or change. A kill is played by a folder that throws from a given write on,
 * after which a fresh or second Vault has to cope with whatever is left in the map. The later
 * tests go from log reading, revision letters and path rules to what documents refer to: indexed
 * on adding, kept in the log, and read back as parts lists and title block values.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { cleanRel, resolveRef, type VaultFolder } from './folder';
import { dxfXrefs, indexLinks } from './index-links';
import { cleanSettings, kindOf, replay } from './log';
import { bom, bomCsv, titleBlockValues, whereUsed } from './references';
import { nextLetter } from './revisions';
import { Vault } from './vault';

const encode = (text: string) => new TextEncoder().encode(text);
const LOG = '.orvane-vault/events.log';

/**
 * Every folder() reads and writes this one map, so a test that assigns a new map also resets the
 * vault, its log and its locks.
 */
let files: Map<string, Uint8Array>;
/**
 * Milliseconds that stand still unless a test or a sleeping Vault moves them, which makes the age
 * of a mutex exact.
 */
let clock: number;
beforeEach(() => {
  // The second name begins with ~$, which scan passes over; notes.txt is there to turn up as
  // untracked.
  files = new Map([['plans/ground.dwg', encode('v1')], ['~$ground.docx', encode('office')], ['notes.txt', encode('n')]]);
  clock = Date.UTC(2030, 0, 1);
});

/// A folder in memory. `steps` is how many writes go well before the program that uses it is killed.
function folder(steps = Infinity): VaultFolder {
  // Infinity less one is still Infinity, so a folder made without a number is never killed.
  let left = steps;
  const step = () => {
    // Throws before the map is touched: with steps = 2 two writes land and the third is lost.
    // Later ones fail too, the removal of the mutex among them, just as when a process is gone.
    if (--left < 0) throw new Error('killed');
  };
  // Paths below the given folder, cut into parts: for plans, plans/ground.dwg becomes
  // ['ground.dwg'], and for the root ['plans', 'ground.dwg'].
  const folders = (path: string) => [...files.keys()].filter((each) => !path || each.startsWith(`${path}/`)).map((each) => each.slice(path ? path.length + 1 : 0).split('/'));
  return {
    label: 'Office',
    exclusive: true,
    read: async (path) => files.get(path) ?? null,
    // The arrow is async, so the throw in step() reaches the Vault as a rejected promise. No
    // stamps are kept here, so shaOf reads the bytes each time.
    write: async (path, bytes) => (step(), void files.set(path, bytes)),
    async create(path, bytes) {
      step();
      // False for a name that is taken is what mutex and lock files rest on. The attempt costs a
      // step even when it makes nothing.
      if (files.has(path)) return false;
      files.set(path, bytes);
      return true;
    },
    remove: async (path) => (step(), void files.delete(path)),
    // Keyed by the first part, so a folder with several files is listed once; whatever has further
    // parts behind it is a folder.
    list: async (path) => [...new Map(folders(path).map(([name, ...more]) => [name, { name, dir: more.length > 0 }])).values()],
  };
}
/**
 * Sleeping moves the clock instead of waiting, so eight seconds in front of a busy mutex pass at
 * once. Each user has a machine of their own, since a lock belongs to both together.
 */
const vault = (user: string, at = folder()) => new Vault(at, { user, machine: `pc of ${user}`, indexer: indexLinks, now: () => clock, sleep: async (ms) => void (clock += ms) });

async function withPlan() {
  // Ben needs no load of his own before he changes something: each change loads the state once it
  // has the mutex.
  const [anna, ben] = [vault('Anna'), vault('Ben')];
  await anna.init('Office');
  const { id } = (await anna.add('plans/ground.dwg')) as { ok: true; id: string };
  return { anna, ben, id };
}

describe('documents', () => {
  test('one is checked out by one person, checked in with a new revision, reviewed and released', async () => {
    const { anna, ben, id } = await withPlan();
    expect(await anna.checkOut(id, { note: 'stairs' })).toMatchObject({ ok: true });
    // The refusal carries the lock, so that the caller can say who holds the document and why.
    expect(await ben.checkOut(id)).toMatchObject({ ok: false, code: 'locked', lock: { user: 'Anna', note: 'stairs' } });
    expect(await ben.checkIn(id)).toMatchObject({ code: 'not_holder' });
    expect(await ben.submit(id)).toMatchObject({ code: 'checked_out' });
    files.set('plans/ground.dwg', encode('v2'));
    // From A.1 to A.2, because the bytes differ from the copy that was added.
    expect(await anna.checkIn(id)).toEqual({ ok: true, rev: 'A.2', same: false });
    expect(await anna.submit(id)).toEqual({ ok: true });
    expect(await ben.checkOut(id)).toMatchObject({ code: 'in_review' });
    expect(await ben.approve(id)).toEqual({ ok: true, rev: 'A' });
    expect(await ben.checkOut(id)).toMatchObject({ code: 'released' });
    // Released as A, the document gets B as its next letter at check-out.
    await ben.checkOut(id, { newRevision: true });
    // The file still holds v2, yet this is not "same": a pending letter makes a new revision
    // whatever the bytes are.
    expect(await ben.checkIn(id)).toEqual({ ok: true, rev: 'B.1', same: false });
    // Anna's state dates from her own last change, before Ben approved and checked in.
    await anna.load();
    expect(anna.docs[0]).toMatchObject({ state: 'wip', rev: 'B.1', lock: null, revs: [{ rev: 'A.1' }, { rev: 'A.2' }, { rev: 'A', approver: 'Ben' }, { rev: 'B.1' }] });
    // Refused attempts leave no event, so the five refusals above are not in the history.
    expect(anna.history(id).map(({ type }) => type)).toEqual(['add', 'checkout', 'checkin', 'submit', 'approve', 'checkout', 'checkin']);
  });

  test('an unchanged file keeps its revision; an undone check-out brings the old file back; an older revision too', async () => {
    const { anna, id } = await withPlan();
    await anna.checkOut(id);
    // With keep the lock stays, which is why the undo below still finds Anna as the holder.
    expect(await anna.checkIn(id, { keep: true })).toEqual({ ok: true, rev: 'A.1', same: true });
    files.set('plans/ground.dwg', encode('spoilt'));
    // The bytes come from the copy kept when the file was added, not from the spoilt file.
    await anna.undoCheckOut(id, { revert: true });
    expect(new TextDecoder().decode(files.get('plans/ground.dwg'))).toBe('v1');
    await anna.checkOut(id);
    files.set('plans/ground.dwg', encode('v2'));
    await anna.checkIn(id, { keep: true });
    // Allowed because the check-in before kept the lock. It puts v1 into the working file while
    // the document stays at A.2, so the scan below calls it modified.
    expect(await anna.restore(id, 'A.1')).toEqual({ ok: true });
    expect(await anna.restore(id, 'C')).toMatchObject({ code: 'no_rev' });
    expect(await anna.scan()).toMatchObject({ modified: [id], missing: [], untracked: ['notes.txt'] });
  });

  test('who may approve and who may break a lock is set', async () => {
    const { anna, ben, id } = await withPlan();
    // Until now the list of admins was empty, which lets anyone change the settings.
    await anna.setSettings({ approvers: ['Anna', 'Ben'], admins: ['Anna'], approverNotAuthor: true });
    await ben.checkOut(id);
    expect(await ben.breakLock(id, 'mine')).toMatchObject({ code: 'not_admin' });
    // Blanks are trimmed away first, so this counts as no reason at all, even from an admin.
    expect(await anna.breakLock(id, '  ')).toMatchObject({ code: 'no_reason' });
    expect(await anna.breakLock(id, 'on holiday')).toMatchObject({ ok: true, lock: { user: 'Ben' } });
    await anna.submit(id);
    // Anna is on the list of approvers, but she added A.1, the latest revision.
    expect(await anna.approve(id)).toMatchObject({ code: 'approver_is_author' });
    expect(await vault('Eve').approve(id)).toMatchObject({ code: 'not_approver' });
    expect(await ben.approve(id)).toMatchObject({ ok: true });
  });

  test('a renamed document takes its file along, also when only letters change their case', async () => {
    const { anna, id } = await withPlan();
    expect(await anna.rename(id, 'plans/cellar.dwg')).toMatchObject({ ok: true });
    // The map tells case apart, so for a moment both names exist and the old one has to be
    // removed. The next line checks that just one is left.
    expect(await anna.rename(id, 'plans/Cellar.dwg')).toMatchObject({ ok: true });
    expect([...files.keys()].filter((path) => path.startsWith('plans/'))).toEqual(['plans/Cellar.dwg']);
    expect(await anna.rename(id, 'notes.txt')).toMatchObject({ code: 'exists' });
    expect(await anna.rename(id, '../x')).toMatchObject({ code: 'outside' });
    // The vault's own folder is closed to documents, however its name is written.
    expect(await anna.add('.ORVANE-vault/events.log')).toMatchObject({ code: 'outside' });
  });
});

test('wherever a program is killed, the next one goes on and no event is lost', async () => {
  // This check-in writes six times: mutex, copy, log, removal of the lock, snapshot, removal of
  // the mutex. Twelve rounds cover a kill before each of them and some that run through.
  for (let steps = 0; steps < 12; steps++) {
    files = new Map([['plans/ground.dwg', encode('v1')]]);
    const { anna, ben, id } = await withPlan();
    await anna.checkOut(id);
    files.set('plans/ground.dwg', encode('v2'));
    // With steps = 5 only the removal of the mutex fails; that error is swallowed, so the check-in
    // reports success and still leaves the mutex behind.
    const done = await vault('Anna', folder(steps)).checkIn(id).then((result) => result.ok, () => false);
    // what holds the folder counts as left behind after half a minute
    const busy = files.has('.orvane-vault/mutex.json');
    // Ben waits until the clock has moved by more than 8000 ms and gives up, as the mutex is then
    // still younger than 30 seconds.
    if (busy) await expect(ben.setSettings({})).rejects.toMatchObject({ code: 'busy' });
    clock += 31_000;
    expect(await ben.setSettings({ revSkip: 'A' })).toMatchObject({ ok: true });
    expect(ben.problems).toEqual([]);
    // True from steps = 3 on, when the log was written. From then on A.2 has to count, even if
    // Anna was told nothing.
    const written = ben.history(id).some(({ type }) => type === 'checkin');
    if (done) expect(written).toBe(true);
    expect(ben.docs[0].rev).toBe(written ? 'A.2' : 'A.1');
    // and Anna gets on, whether her lock was still there or not
    const again = await anna.checkIn(id);
    // With steps = 3 the log has A.2 but the lock is still there, so she checks in the same bytes
    // again; from 4 on the lock is gone.
    expect(again.ok || again.code === 'not_locked').toBe(true);
    expect(await ben.checkOut(id)).toMatchObject({ ok: true });
  }
});

test('a check-out that was killed half-way shows who holds the document, so that somebody can end it', async () => {
  for (let steps = 0; steps < 8; steps++) {
    files = new Map([['plans/ground.dwg', encode('v1')]]);
    const { ben, id } = await withPlan();
    await vault('Anna', folder(steps)).checkOut(id).catch(() => null);
    clock += 31_000;
    await ben.load();
    const isLocked = files.has(`.orvane-vault/locks/${id}.json`);
    // With steps = 2 the lock file exists and the log has no check-out; load goes by the file, so
    // Ben sees Anna all the same.
    expect(ben.docs[0].lock?.user).toBe(isLocked ? 'Anna' : undefined);
    if (isLocked) expect(await ben.breakLock(id, 'She is ill')).toMatchObject({ ok: true });
    expect(await ben.checkOut(id)).toMatchObject({ ok: true });
  }
});

test('an empty lock, whose maker was killed before it had a name, holds nothing', async () => {
  const { ben, id } = await withPlan();
  // Made but not filled: create will say the name is taken, while reading finds no holder.
  files.set(`.orvane-vault/locks/${id}.json`, new Uint8Array());
  expect(await ben.checkOut(id)).toMatchObject({ ok: true, lock: { user: 'Ben' } });
});

test('what was killed half-way can be done again: a change of name, and a new revision of a released document', async () => {
  for (let steps = 0; steps < 9; steps++) {
    files = new Map([['plans/ground.dwg', encode('v1')]]);
    const { anna, id } = await withPlan();
    // With steps = 2 the new file exists and the log still has the old path. The second rename
    // accepts that file because its bytes are the same.
    await vault('Anna', folder(steps)).rename(id, 'plans/cellar.dwg').catch(() => null);
    clock += 31_000;
    await anna.load();
    const [{ path }] = anna.docs;
    expect(path === 'plans/cellar.dwg' || (await anna.rename(id, 'plans/cellar.dwg')).ok).toBe(true);

    await anna.submit(id);
    await anna.approve(id);
    await vault('Anna', folder(steps)).checkOut(id, { newRevision: true }).catch(() => null);
    clock += 31_000;
    const again = await anna.checkOut(id, { newRevision: true });
    // Where the lock file was made before the kill, Anna meets her own lock and is told "locked";
    // she can go on to check in.
    expect(again.ok || again.code === 'locked').toBe(true);
    files.set('plans/cellar.dwg', encode('v2'));
    expect(await anna.checkIn(id)).toMatchObject({ ok: true, rev: 'B.1' }); // never A.1 again
  }
});

describe('the log', () => {
  // The least that a line needs to be read as an event; tests put further fields over it.
  const event = (seq: number, more = {}) => JSON.stringify({ v: 1, seq, type: 'settings', at: '', user: '', machine: '', ...more });
  test.each([
    ['a torn end', `${event(1)}\n${event(2).slice(0, 20)}`, [{ code: 'torn_tail', line: 2 }], 1],
    ['a gap', [event(1), event(2), event(4)].join('\n'), [{ code: 'seq_gap', line: 3 }], 4],
    ['a path that leads out', `${event(1, { type: 'add', id: '0123456789abcdef', path: '../../x', rev: 'A.1', sha: 'a'.repeat(64), size: 1 })}\n`, [{ code: 'bad_event', line: 1 }], 1],
  ])('%s is told, and the rest counts', (_, text, problems, seq) => {
    // In all three cases no document comes out. The gap is counted at seq 4, and the refused event
    // still moves seq to 1.
    const read = replay(text);
    expect([read.problems, read.state.seq, Object.keys(read.state.files)]).toEqual([problems, seq, []]);
  });

  test('an event after a torn one is not lost with it', async () => {
    const { anna, ben, id } = await withPlan();
    // The half line has no newline at its end, so an event put straight behind it would become
    // part of the same unreadable line.
    files.set(LOG, encode(`${new TextDecoder().decode(files.get(LOG))}{"v":1,"se`));
    expect(await ben.checkOut(id)).toMatchObject({ ok: true });
    await anna.load();
    expect(anna.docs[0].lock?.user).toBe('Ben');
  });
});

test('revisions leave letters out, and go on with two', () => {
  expect([nextLetter('H', 'IOQSXZ'), nextLetter('Y', 'IOQSXZ'), nextLetter('AY', 'IOQSXZ')]).toEqual(['J', 'AA', 'BA']);
  // Blanks and commas fall away and letters become capitals. Leaving out the whole alphabet would
  // leave no next letter, so that setting comes back empty.
  expect([cleanSettings({ revSkip: 'i o,q' }).revSkip, cleanSettings({ revSkip: 'abcdefghijklmnopqrstuvwxyz' }).revSkip]).toEqual(['IOQ', '']);
  expect([kindOf('A.IFCZIP'), kindOf('b')]).toEqual(['ifc', 'other']);
});

// In turn: absolute, with a drive, with an empty part, climbing out, with a dot part, with a
// control character, and empty.
test.each(['/a', 'C:a', 'a//b', '../a', 'a/./b', 'a\u0001', ''])('the path %j is refused', (path) => {
  expect(() => cleanRel(path)).toThrow(expect.objectContaining({ code: 'outside' }));
});

describe('what documents refer to', () => {
  // A reference starts from the folder of the drawing, with either slash. One that climbs above
  // the root, names a drive or is a web address gives null.
  test.each([
    ['plans/a.dxf', '..\\details\\door.dwg', 'details/door.dwg'],
    ['a.dxf', './door.dwg', 'door.dwg'],
    ['a.dxf', '../door.dwg', null],
    ['a.dxf', 'C:\\work\\door.dwg', null],
    ['a.dxf', 'https://x/door.dwg', null],
  ])('%s refers to %s', (from, reference, path) => expect(resolveRef(from, reference)).toBe(path));

  // Pairs of lines, a DXF group code and its value: 2 is the block's name, 70 its flags and 1 the
  // path of the file behind it.
  const block = (name: string, flags: number, path: string) => `0\nBLOCK\n8\n0\n2\n${name}\n70\n${flags}\n10\n0\n20\n0\n3\n${name}\n1\n${path}\n0\nENDBLK\n8\n0\n`;
  const dxf = (blocks: string) => `0\nSECTION\n2\nBLOCKS\n${blocks}0\nENDSEC\n0\nSECTION\n2\nENTITIES\n0\nENDSEC\n0\nEOF\n`;

  test('a drawing shows the blocks that are other files', () => {
    // 44 is 32 + 8 + 4, and the 4 marks a block that is another file. A bare 8 lacks it, and the
    // third block has the 4 but no path, so only door comes out.
    const text = dxf(block('door', 44, ' door.dxf ') + block('inside', 8, 'x.dxf') + block('lost', 4, ''));
    expect(dxfXrefs(text.replaceAll('\n', '\r\n'))).toEqual([{ name: 'door', path: 'door.dxf' }]);
  });

  const json = (value: object) => encode(JSON.stringify(value));
  async function filled(documents: Record<string, Uint8Array>) {
    files = new Map(Object.entries(documents));
    const anna = vault('Anna');
    await anna.init('Office');
    // The extra name has no file, which shows that one refusal does not keep the others from being
    // added.
    expect(await anna.addAll([...Object.keys(documents), 'gone.txt'])).toMatchObject({ ok: true, refused: ['missing_file'] });
    return { anna, idOf: (path: string) => anna.docs.find((doc) => doc.path === path)!.id };
  }

  test('a plan knows what it shows, also after it was moved, and that what shows it', async () => {
    const { anna, idOf } = await filled({
      'plans/ground.dxf': encode(dxf(block('door', 4, 'C:\\old\\door.dxf') + block('gone', 4, 'gone.dwg') + block('site', 4, '../site.dxf'))),
      'details/door.dxf': encode(dxf('')),
      'site.dxf': encode(dxf('')),
      'other/site.dxf': encode(dxf('')),
      'model.ifc': encode("#1=IFCDOCUMENTREFERENCE('plans/Geb\\X2\\00E4\\X0\\ude.ifc','link-1','',$,$);"),
    });
    // The path on drive C leads nowhere in the vault, so door.dxf is found by its file name. The
    // missing one is shown where the drawing expects it, in its own folder.
    expect(bom(anna.docs, idOf('plans/ground.dxf')).map(({ item, path, missing }) => [item, path, missing])).toEqual([['1', 'details/door.dxf', false], ['2', 'plans/gone.dwg', true], ['3', 'site.dxf', false]]);
    expect(whereUsed(anna.docs, idOf('details/door.dxf')).map(({ path }) => path)).toEqual(['plans/ground.dxf']);
    // In IFC text \X2\00E4\X0\ spells the character U+00E4, an ä.
    expect(bom(anna.docs, idOf('model.ifc'))[0]).toMatchObject({ path: 'plans/Gebäude.ifc', missing: true });
    await anna.rename(idOf('plans/ground.dxf'), 'other/plans/ground.dxf');
    // The rename event carries no references, so ../site.dxf is resolved anew from other/plans and
    // now means the other file.
    expect(bom(anna.docs, idOf('other/plans/ground.dxf'))[2].path).toBe('other/site.dxf');
    // the snapshot says the same as the log
    const again = vault('Ben');
    await again.load();
    // Without the snapshot the next load has to replay the whole log.
    files.delete('.orvane-vault/vault.json');
    const replayed = vault('Ben');
    await replayed.load();
    expect(again.docs).toEqual(replayed.docs);
  });

  test('an assembly lists all its parts with how many there are of each', async () => {
    const { anna, idOf } = await filled({
      'table.yosquin-asm.json': json({ number: 'T-1', parts: [{ number: 'L-1', name: 'Leg, left', qty: 2 }, { number: 'B-1', name: '=Bolt', qty: 0 }, { number: 'X-9', name: '=Top', qty: 1.7 }] }),
      'leg.yosquin-asm.json': json({ number: 'l-1', parts: [{ number: 'B-1', qty: 3 }, { number: 'T-1', qty: 1 }] }),
      'bolt.yosquin.json': json({ number: 'B-1' }),
    });
    const rows = bom(anna.docs, idOf('table.yosquin-asm.json'));
    // Each leg has 3 bolts and there are 2 legs, so 6. The part with quantity 0 gives no row and
    // uses up no item number, and 1.7 counts as 1. T-1 inside its own leg is marked as a cycle and
    // not opened again.
    expect(rows.map(({ item, name, total, missing, cycle }) => [item, name, total, missing, cycle])).toEqual([
      ['1', 'Leg, left', 2, false, false],
      ['1.1', 'bolt.yosquin.json', 6, false, false],
      ['1.2', 'table.yosquin-asm.json', 2, false, true],
      ['2', '=Top', 1, true, false],
    ]);
    const csv = bomCsv(rows, { head: ['Item'] }).split('\r\n');
    // The byte order mark comes first, a name with a comma is quoted, and one that starts with =
    // gets an apostrophe, so that a spreadsheet takes it for text.
    expect([csv[0], csv[1], csv[4]]).toEqual(['\ufeffItem', '1,1,l-1,"Leg, left",leg.yosquin-asm.json,A.1,wip,2,2,', "2,1,X-9,'=Top,,,,1,1,not in the vault"]);
  });

  test('assemblies that repeat each other end, and say so', async () => {
    const parts = (next: string) => ({ parts: Array.from({ length: 10 }, () => ({ number: next, qty: 1 })) });
    // Each of six files lists the next one ten times. Spelled out, that is 10 + 100 + … +
    // 1,000,000 = 1,111,110 rows, so the list has to stop by itself.
    const { anna, idOf } = await filled(Object.fromEntries(Array.from({ length: 6 }, (_, i) => [`${i}.yosquin-asm.json`, json({ number: `N${i}`, ...parts(`N${i + 1}`) })])));
    const rows = bom(anna.docs, idOf('0.yosquin-asm.json'));
    expect([rows.length, rows.some(({ cut }) => cut)]).toEqual([5000, true]);
  });

  test('a title block says revision, state, date and approver', async () => {
    const { anna, id } = await withPlan();
    await anna.submit(id);
    await anna.approve(id);
    const values = titleBlockValues(anna.docs[0], { stateLabel: (state) => state.toUpperCase() });
    // The date is that of the clock set before each test; approval turned A.1 into A.
    expect([values.REV_NO, values.VAULT_STATE, values.REVDATE, values.APPROVED_BY, values['VAULT.ID']]).toEqual(['A', 'RELEASED', '2030-01-01', 'Anna', id]);
    expect(titleBlockValues(null)).toEqual({});
  });
});
