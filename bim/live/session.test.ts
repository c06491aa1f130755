/*
 * Plays whole sessions in one process, with Anna as host and guests who join over a network that a
 * test can hold, release or break. Anna's own client doesn't depend on that network, so while it
 * is held her edits are committed and those of guests wait, which is how the races are staged. A
 * test acts on the editors, waits with settled() or until(), then compares names or all lines
 * between people. Where one person builds on another's change to the same line, the wait between
 * the two is essential: without it the later edit counts as a clash and is refused.
 */
import { afterEach, describe, expect, test } from 'vitest';
import { op } from '../write/operation';
import { savedText } from '../write/sample-model';
import { heldKeys } from './holds';
import { newLinkSecret } from './keys/codes';
import { ownTransport } from './own-transport';
import { SessionHost } from './session-host';
import { linesOf, liveRoom, type Person, until } from './live-room';

/**
 * One variable for all tests, so that the hook can close whichever room was opened last. One test
 * closes its room itself, so close must bear a second call.
 */
let room: Awaited<ReturnType<typeof liveRoom>>;
afterEach(() => room?.close());

/**
 * Its name is 'B' in the sample model, which is what the undo and refusal tests expect to find
 * again.
 */
const OTHER = 35; // the second wall
const nameOf = ({ editor }: Person, id = 30) => editor.api.file(editor.mid!).attr(id, 'Name');
const rename = ({ editor }: Person, name: string, id = 30) => editor.setAttribute(id, 'Name', name);
const text = ({ editor }: Person) => savedText({ api: editor.api, mid: editor.mid! });
/// A wall that is like the first and stands on the same storey.
const place = ({ editor }: Person, name: string) =>
  editor.modelChange(
    op((w) => {
      // The copy needs a GlobalId of its own, and goes without the first wall's Representation.
      // Its line number comes from the block that the session gave to this person.
      const id = w.copyLine(30, { GlobalId: w.guid(), Name: w.L(name), Representation: null });
      w.contain(id, w.storeyOfId(30)!);
      return { id };
    }),
    { label: name },
  ).id!;

describe('a session', () => {
  test('what one does the others have, and the relay reads none of it', async () => {
    room = await liveRoom();
    const guest = await room.join('Ben');
    rename(room.host, 'Moved by the host');
    rename(guest, 'Found by the guest', OTHER);
    await room.settled();
    expect([nameOf(guest), nameOf(room.host, OTHER)]).toEqual(['Moved by the host', 'Found by the guest']);
    expect(linesOf(guest.editor)).toEqual(linesOf(room.host.editor));
    expect(room.host.editor.worked).toBe(true);
    expect([room.host.refreshed > 0, guest.refreshed > 0]).toEqual([true, true]);
    // The first four frames are the handshake, two from each side, and go out before there are
    // keys. All later ones are sealed. Latin-1 turns each byte into one character, so the search
    // below misses none.
    const read = Buffer.concat(room.network.seen.slice(4)).toString('latin1');
    expect(read).not.toMatch(/IFC|Moved|commit|hello/);
  });

  test('the session knows who changed what last', async () => {
    room = await liveRoom();
    const ben = await room.join('Ben');
    rename(room.host, 'a');
    rename(room.host, 'b', OTHER);
    await room.settled();
    // Anna's change of the same line has settled by now, so Ben's edit is made in knowledge of it
    // and isn't refused.
    rename(ben, 'c');
    rename(ben, 'd', 43);
    await room.settled();
    const { groups, total, capped } = room.host.client.changedBy({ cap: 2, keep: (key) => /^e:(30|35|43)$/.test(key) });
    expect([groups.map(({ name, n }) => [name, n]), total, capped, groups.flatMap(({ keys }) => keys).length]).toEqual([[['Ben', 2], ['Anna', 1]], 3, true, 2]);
  });

  test('a wrong secret is told so', async () => {
    room = await liveRoom();
    expect((await room.join('Eve', newLinkSecret())).client.ended).toBe('wrong-code');
  });

  test('of two who change one wall at once, the later is refused and gets the wall of the first', async () => {
    room = await liveRoom();
    const [anna, ben] = [room.host, await room.join('Ben')];
    // Ben's edits now wait on the network and he can't hear of Anna's, so all three of his are
    // proposed as if hers didn't exist.
    room.network.held = true;
    // each in a moment of its own: what is done in one go is one edit
    rename(ben, 'by Ben');
    await Promise.resolve();
    rename(ben, 'by Ben again'); // built upon it
    await Promise.resolve();
    rename(ben, 'another wall', OTHER);
    rename(anna, 'by Anna');
    // Anna's edit must be commit 1 before the network is released, or Ben's could come first and
    // hers would be the one refused.
    await until(() => anna.client.q === 1);
    room.network.release();
    await room.settled();
    expect([nameOf(anna), nameOf(ben), nameOf(anna, OTHER)]).toEqual(['by Anna', 'by Anna', 'another wall']);
    // His first edit clashes with commit 1. The second touches the same line and was made before
    // he heard of that refusal, so it inherits the reason and the name. The third touches neither
    // and is committed, which leaves one change in his list.
    expect(ben.refusals.map(({ reason, byName, label }) => [reason, byName, label])).toEqual([['changed', 'Anna', 'Name'], ['changed', 'Anna', 'Name']]);
    expect(ben.editor.changes).toHaveLength(1);
    expect(linesOf(ben.editor)).toEqual(linesOf(anna.editor));
  });

  test('what somebody works on is theirs until they are done', async () => {
    room = await liveRoom();
    const [anna, ben] = [room.host, await room.join('Ben')];
    const file = anna.editor.api.file(anna.editor.mid!);
    const before = linesOf(ben.editor);
    anna.client.hold(heldKeys(file, [30]));
    await until(() => ben.client.othersHold);
    // The client refuses at once, before it changes the model or records a step, so there is
    // nothing to roll back. The next line checks both.
    expect(() => rename(ben, 'by Ben')).toThrow(expect.objectContaining({ key: 'live.held', fill: { name: 'Anna' } }));
    expect([linesOf(ben.editor), ben.editor.changes.length]).toEqual([before, 0]);
    rename(ben, 'free', OTHER);
    // The session leaves out keys that another person holds: of 30 and 35 he gets only 35, since
    // 30 is still Anna's.
    ben.client.hold(heldKeys(file, [30, OTHER])); // only the free one becomes his
    await until(() => anna.client.othersHold);
    rename(anna, 'by Anna');
    expect(() => rename(anna, 'by Anna', OTHER)).toThrow(expect.objectContaining({ key: 'live.held' }));
    // A new hold replaces the one before, so an empty list lets go of everything.
    anna.client.hold([]);
    await until(() => !ben.client.othersHold);
    rename(ben, 'by Ben');
    await room.settled();
    expect([nameOf(anna), nameOf(ben, OTHER)]).toEqual(['by Ben', 'free']);
    // Ben still holds the second wall here. The session clears a member's holds when their
    // connection closes, and tells the others.
    room.network.breakAll(); // who is away holds nothing
    await until(() => !anna.client.othersHold);
  });

  test('an edit that crosses a hold on its way is refused with a reason', async () => {
    room = await liveRoom();
    const [anna, ben] = [room.host, await room.join('Ben')];
    room.network.held = true;
    rename(ben, 'by Ben');
    await Promise.resolve();
    anna.client.hold(heldKeys(anna.editor.api.file(anna.editor.mid!), [30]));
    // Gives the hold time to reach the session while Ben's edit is still kept back. In the other
    // order his edit would simply be committed.
    await new Promise((done) => setTimeout(done, 5));
    room.network.release();
    await room.settled();
    expect(ben.refusals.map(({ reason, byName }) => [reason, byName])).toEqual([['held', 'Anna']]);
    expect(linesOf(ben.editor)).toEqual(linesOf(anna.editor));
  });

  test('of several steps that were grouped, none stays behind when they are refused', async () => {
    room = await liveRoom();
    const [anna, ben] = [room.host, await room.join('Ben')];
    room.network.held = true;
    rename(anna, 'by Anna');
    rename(ben, 'by Ben');
    rename(ben, 'by Ben, too', OTHER);
    ben.editor.group(0, 'both');
    await until(() => anna.client.q === 1);
    room.network.release();
    await room.settled();
    expect([nameOf(ben), nameOf(ben, OTHER), ben.editor.changes.length]).toEqual(['by Anna', 'B', 0]);
  });

  test('two who place walls on one storey at once both succeed, and each undoes their own', async () => {
    room = await liveRoom();
    const [anna, ben] = [room.host, await room.join('Ben')];
    const before = text(anna);
    room.network.held = true;
    const [hers, his] = [place(anna, 'hers'), place(ben, 'his')];
    // Each draws from a block of their own. If 100 were the first free number, Anna would have 100
    // to 262,243 and Ben would start at 262,244, so they can't collide even while cut off from
    // each other.
    expect(hers).not.toBe(his);
    room.network.release();
    await room.settled();
    // One row for each person, with her wall first and his second. Equal rows mean that both
    // models agree.
    const there = () => [anna, ben].map(({ editor }) => [hers, his].map((id) => editor.api.file(editor.mid!).has(id)));
    expect(there()).toEqual([[true, true], [true, true]]);
    anna.editor.undo();
    await room.settled();
    expect(there()).toEqual([[false, true], [false, true]]);
    // Neither waits for the other: her wall returns while his goes, both on the same storey.
    anna.editor.redo();
    ben.editor.undo();
    await room.settled();
    expect(there()).toEqual([[true, false], [true, false]]);
    anna.editor.undo();
    await room.settled();
    expect(text(anna)).toBe(before); // byte for byte
    expect(linesOf(ben.editor)).toEqual(linesOf(anna.editor));
  });

  test('undo never takes back what another did since, and goes on with the step before', async () => {
    room = await liveRoom();
    const [anna, ben] = [room.host, await room.join('Ben')];
    rename(anna, 'first', OTHER);
    rename(anna, 'second');
    await room.settled();
    rename(ben, 'by Ben');
    await room.settled();
    expect(() => anna.editor.undo()).toThrow(expect.objectContaining({ key: 'live.undo.changed' }));
    expect(nameOf(anna)).toBe('by Ben');
    anna.editor.undo();
    await room.settled();
    expect([nameOf(ben), nameOf(ben, OTHER)]).toEqual(['by Ben', 'B']);
    expect(anna.editor.changes).toEqual([]);
  });

  test('steps of before the session can be undone while nobody has touched their lines', async () => {
    // These edits are made before the session starts, so no commit of the session covers them.
    room = await liveRoom((editor) => {
      editor.setAttribute(30, 'Name', 'alone');
      editor.setAttribute(OTHER, 'Name', 'alone, too');
    });
    const [anna, ben] = [room.host, await room.join('Ben')];
    anna.editor.undo();
    rename(ben, 'by Ben');
    await room.settled();
    expect(() => anna.editor.undo()).toThrow(expect.objectContaining({ key: 'live.undo.changed' }));
    expect([nameOf(ben, OTHER), nameOf(anna)]).toEqual(['B', 'by Ben']);
  });

  test('when the session is over, undo still leaves the others’ work alone', async () => {
    room = await liveRoom();
    const [anna, ben] = [room.host, await room.join('Ben')];
    rename(anna, 'first', OTHER);
    const hers = place(anna, 'hers');
    await room.settled();
    const his = place(ben, 'his');
    await room.settled();
    room.close();
    anna.editor.undo();
    anna.editor.undo();
    const file = anna.editor.api.file(anna.editor.mid!);
    expect([file.has(hers), file.has(his), nameOf(anna, OTHER), anna.editor.changes.length]).toEqual([false, true, 'B', 0]);
    // Her wall was added to the storey before his. Undoing it must take out only her entry and not
    // restore the older list, which would lose his.
    expect(file.inverse('IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatedElements').has(his)).toBe(true);
  });

  test('what a guest does while the views are still being made reaches the others', async () => {
    room = await liveRoom();
    // The callback edits before join has returned, thus before the guest is fully set up.
    const ben = await room.join('Ben', undefined, undefined, (editor) => editor.setAttribute(30, 'Name', 'at once'));
    await room.settled();
    expect(nameOf(room.host)).toBe('at once');
    expect(linesOf(ben.editor)).toEqual(linesOf(room.host.editor));
  });

  test('a lost connection loses nothing', async () => {
    room = await liveRoom();
    const [anna, ben] = [room.host, await room.join('Ben')];
    room.network.breakOne(() => 0);
    rename(ben, 'while away');
    rename(anna, 'meanwhile', OTHER);
    await room.settled();
    expect([nameOf(anna), nameOf(ben, OTHER)]).toEqual(['while away', 'meanwhile']);
    // Ben came back by his rejoin secret, which leads to his old member, so there is no third
    // person in the list.
    expect(room.session.peers.map(({ name, state }) => [name, state])).toEqual([['Anna', 'here'], ['Ben', 'here']]);
  });

  test('who is sent away hears it, and does not come back', async () => {
    room = await liveRoom();
    const ben = await room.join('Ben');
    room.session.remove(ben.client.c);
    await until(() => ben.client.status === 'ended');
    expect(ben.client.ended).toBe('removed');
  });
});

test('the host leaves the session to a guest, and the others go on with them', async () => {
  room = await liveRoom();
  const [anna, ben, cleo] = [room.host, await room.join('Ben'), await room.join('Cleo')];
  rename(anna, 'by Anna');
  await room.settled();
  let next: SessionHost | null = null;
  ben.client.on('handover', ({ session }) => {
    // Guests who connect from now on reach the new session. This has to be set before the
    // connections are broken below.
    room.network.host = next = SessionHost.goOn(session);
    ben.client.stayWith(ownTransport((link) => next!.accept(link, { own: true })));
  });
  expect(room.session.handOver({})).toBe(true);
  await until(() => !!next);
  // Cleo isn't connected to the new session yet, so her client must carry this edit over the
  // change of host.
  rename(cleo, 'while nobody was there', OTHER);
  room.kill(anna);
  room.network.breakAll();
  await room.settled();
  rename(ben, 'by Ben');
  await room.settled();
  // The invite link was handed over with the session, so a newcomer still gets in by it, and now
  // receives the model from Ben.
  const dan = await room.join('Dan');
  rename(dan, 'by Dan', 43);
  await room.settled();
  expect([nameOf(cleo), nameOf(ben, OTHER), nameOf(ben, 43)]).toEqual(['by Ben', 'while nobody was there', 'by Dan']);
  for (const person of [cleo, dan]) expect(linesOf(person.editor)).toEqual(linesOf(ben.editor));
  expect(ben.client.role).toBe('host');
});
