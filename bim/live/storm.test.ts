/// Several people edit one building at random while connections break and windows are killed. `LIVE_STORM` is how many
/// seconds it goes on.

import { expect, test } from 'vitest';
import { Refusal } from '../../base/refusal';
import { IfcFile } from '../ifc/model';
import { dangling, elementsOf, randomEdit, randomFrom } from '../model/random-edits';
import { heldKeys } from './holds';
import { linesOf, liveRoom, type Person } from './live-room';

const SECONDS = Number(process.env.LIVE_STORM ?? 3);
const KILLS = Math.max(3, SECONDS / 10);
const SEED = Number(process.env.LIVE_SEED ?? Date.now() % 1e6);

test(`afterwards all hold the same lines, and nothing decided is missing (seed ${SEED})`, { timeout: SECONDS * 1000 + 60_000 }, async () => {
  const random = randomFrom(SEED);
  const room = await liveRoom();
  for (const name of ['Ben', 'Cleo', 'Dan']) await room.join(name);
  // the relay loses, repeats, changes and swaps frames now and then
  let kept: Uint8Array | null = null;
  let joining = false; // who has never been in takes a changed key exchange for a wrong secret
  room.network.tamper = (frame) => {
    if (joining) return [frame];
    const chance = random();
    if (chance < 0.002) return [];
    if (chance < 0.004) return [frame, frame];
    if (chance < 0.006) return [frame.map((byte, i) => (i === 12 ? byte ^ 1 : byte))];
    if (chance < 0.008) {
      kept = frame;
      return [];
    }
    const before = kept;
    kept = null;
    return before ? [frame, before] : [frame];
  };
  const began = performance.now();
  const until = began + SECONDS * 1000;
  let late: Promise<Person> | null = null; // comes while the others work
  let killed = 0;
  let known = 0; // the last commit that a killed window had
  let steps = 0;
  let undone = 0;

  const act = ({ editor }: Person) => {
    const chance = random();
    const seed = Math.floor(random() * 1e9);
    try {
      if (chance < 0.15) undone += Number(!!editor.undo());
      else if (chance < 0.22) editor.redo();
      else editor.modelChange(randomEdit(seed), { label: `step ${seed}` });
      steps++;
    } catch (error) {
      if (!(error instanceof Refusal) && !/cannot|no |not /i.test(String(error))) throw error;
    }
  };
  while (performance.now() < until) {
    for (const person of room.people) if (person.live.model && random() < 0.3) act(person);
    if (!joining && performance.now() > began + ((killed + 1) * (until - began)) / KILLS && room.people.length > 2) {
      const gone = room.people[1 + Math.floor(random() * (room.people.length - 1))];
      known = Math.max(known, gone.client.q);
      room.kill(gone);
      joining = true;
      late = room.join(`Eva ${++killed}`).finally(() => (joining = false));
    }
    if (random() < 0.02) room.network.breakOne(random);
    if (random() < 0.002 && !joining) room.network.breakAll(); // the relay was started again
    // somebody works on a wall for a while
    const person = room.people[Math.floor(random() * room.people.length)];
    if (random() < 0.05 && person.live.model) {
      const file = person.editor.api.file(person.editor.mid!);
      person.client.hold(random() < 0.5 ? [] : heldKeys(file, elementsOf(file).slice(0, 1 + Math.floor(random() * 2))));
    }
    if (random() < 0.05) room.network.held = true;
    else if (random() < 0.3) room.network.release();
    await new Promise((done) => setTimeout(done, random() * 4));
  }
  room.network.tamper = (frame) => [frame];
  for (const { client } of room.people) client.hold([]);
  room.network.release();
  await late;
  await room.settled();
  expect(killed).toBeGreaterThan(0);
  expect(room.host.client.q).toBeGreaterThanOrEqual(known);

  const [host, ...guests] = room.people.map(({ editor }) => linesOf(editor));
  for (const lines of guests) expect(lines).toEqual(host);
  const { editor } = room.host;
  const file = editor.api.file(editor.mid!);
  expect(dangling(file)).toEqual([]);
  const again = new IfcFile(editor.save());
  expect(again.errors).toEqual([]);
  expect(again.ids().length).toBe(file.ids().length);
  expect(steps).toBeGreaterThan(20);
  expect(undone).toBeGreaterThan(0);
  // a busy session, not one in which everything is refused
  expect(room.host.client.q).toBeGreaterThan(steps / 10);
  room.close();
});
