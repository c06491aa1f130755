/*
 * Runs the library of packs against a service, a storage and a clock that live in memory. One
 * country goes through its whole life: installed, renewed, kept through three kinds of failure,
 * and removed. The steps build on each other, so their order matters. A second test covers the
 * limit on the size of an answer.
 */
import { expect, test } from 'vitest';
import { sha256 } from '../../../base/sha256';
import { packStore } from '../../../engines/regulations';
import { readCapped } from '../../core/library-service';
import { regsLibrary } from './library';

/// A small service with one invented country.
function service() {
  const kept = new Map<string, string>();
  const storage = { getItem: (key: string) => kept.get(key) ?? null, setItem: (key: string, value: string) => void kept.set(key, value) };
  // The switches of the service: a test changes them between calls, and the next answer follows.
  const state = { value: 150, digest: '', down: false, empty: false, time: 1e12, asked: 0 };
  const ask = (address: string) => {
    state.asked++;
    // Written anew for each call, so another `value` gives other bytes and another digest while
    // the version stays 1. The renewal below is thus noticed by the digest alone.
    const document = JSON.stringify({ id: 'xx-code', name: 'Code', in_force: '2026', jurisdiction: { country: 'XX' }, review: { state: 'reviewed' }, rules: { 'stair.riser.max': { op: '<=', unit: 'mm', value: state.value } } });
    if (state.down) return Promise.resolve(new Response('', { status: 503 }));
    if (address === '/api/v1/library/items/u1') return Promise.resolve(new Response(document));
    const packs = [{ pack_id: 'xx-code', uuid: 'u1', version: 1, sha256: state.digest || sha256(new TextEncoder().encode(document)) }];
    return Promise.resolve(new Response(JSON.stringify({ name: 'Atlantis', packs: state.empty ? [] : packs })));
  };
  return { state, kept, library: regsLibrary({ storage, ask, now: () => state.time }) };
}

test('a country is installed, renewed when it changed, and kept when the service fails', async () => {
  const { state, library, kept } = service();
  expect(await library.install('XX')).toMatchObject({ ok: true, name: 'Atlantis', failed: [] });
  const packs = packStore();
  const limit = () => {
    // Goes through the store of packs, to see what the program would get and not just what is
    // recorded.
    packs.setLibraryPacks(library.installedPacks());
    const [pack] = packs.listPacks();
    return [pack?.rules['stair.riser.max'].value, pack?.inForce, pack?.review.state, pack?.from];
  };
  expect(limit()).toEqual([150, '2026', 'reviewed', 'library']);
  state.value = 170;
  expect(await library.refreshInstalled()).toEqual({ checked: true, updated: ['Atlantis'], failed: [] });
  expect(limit()[0]).toBe(170);
  // No time has passed since the last check, so the service isn't asked again.
  expect((await library.refreshInstalled()).checked).toBe(false);

  // Seven hours, one more than the library waits between checks.
  const later = () => void (state.time += 7 * 3_600_000);
  // Each step takes back the fault before it. The wrong digest differs from the one that is
  // installed, which sets off an installation that then fails.
  for (const [fault, said] of [[{ down: true }, 'HTTP 503'], [{ down: false, empty: true }, 'no packs'], [{ empty: false, digest: 'f'.repeat(64) }, 'xx-code: the digest does not match']] as const) {
    Object.assign(state, fault);
    later();
    expect((await library.refreshInstalled()).failed).toEqual([`Atlantis: ${said}`]);
    // The limit from the last good installation survives every fault.
    expect(limit()[0]).toBe(170);
  }
  // a record whose packs belong elsewhere
  kept.set('wj-regs:library', kept.get('wj-regs:library')!.replace('"country":"XX"', '"country":"YY"'));
  // The pack now names another country than the record it lies in, so it is left out. The record
  // itself stays and can still be removed.
  expect(library.installedPacks()).toEqual([]);
  library.remove('XX');
  expect(library.regionCodes()).toEqual([]);
});

test('an answer that is too big is given up', async () => {
  // With a length in the header and without one, five bytes are over a limit of four; exactly four
  // are accepted.
  await expect(readCapped(new Response('12345', { headers: { 'content-length': '5' } }), 4)).rejects.toThrow('answer too big');
  await expect(readCapped(new Response('12345'), 4)).rejects.toThrow('answer too big');
  expect(await readCapped(new Response('1234'), 4)).toHaveLength(4);
});
