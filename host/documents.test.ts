/*
 * Runs the document service on a real temporary folder and calls it over HTTP, first through the
 * vault client, then with bare requests. Each test gets its own folder and server from served(),
 * and both are gone once it finishes, so the tests share no state.
 */
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { cloudFolder, cloudFolders } from '../bim/live/vault/cloud';
import { Vault } from '../bim/live/vault/vault';
import { startDocuments } from './documents';

async function served() {
  const root = await mkdtemp(join(tmpdir(), 'documents-'));
  const folder = join(root, 'office');
  await mkdir(join(folder, 'Haus Lörrach'), { recursive: true });
  await writeFile(join(root, 'secret.txt'), 'secret');
  await writeFile(join(folder, 'Haus Lörrach/plan 1.dxf'), 'v1');
  // Leads from inside the shared folder back up to its parent, so out/secret.txt consists of
  // harmless names and is refused only because links are followed.
  await symlink(root, join(folder, 'Haus Lörrach/out'));
  const { port, key, close } = await startDocuments({ folder, address: '127.0.0.1' });
  onTestFinished(async () => {
    await close();
    await rm(root, { recursive: true, force: true });
  });
  return { folder, key, base: `http://127.0.0.1:${port}/api/v1/documents` };
}

test('two people share the documents of a server’s folder', async () => {
  const { folder, base, key } = await served();
  await expect(cloudFolders({ base, key: 'orv_wrong' })).rejects.toMatchObject({ status: 401 });
  const [house, ...others] = await cloudFolders({ base, key });
  expect([house, others]).toEqual([{ uuid: 'Haus Lörrach', name: 'Haus Lörrach', workspace: 'office' }, []]);
  const [anna, ben] = ['Anna', 'Ben'].map((user) => new Vault(cloudFolder({ base, key }, house), { user, machine: user }));
  await anna.init('Haus');
  const { id } = (await anna.add('plan 1.dxf')) as { ok: true; id: string };
  const both = await Promise.all([anna.checkOut(id), ben.checkOut(id)]);
  // Either may win the race; false sorts before true, so this holds when exactly one succeeded.
  expect(both.map(({ ok }) => ok).sort()).toEqual([false, true]);
  const holder = both[0].ok ? anna : ben;
  const file = await holder.folder.file!('plan 1.dxf');
  await file.bytes();
  await file.write!(new TextEncoder().encode('v2'), file.stamp);
  // The v2 write has changed the file's state, so a write against the earlier stamp must fail and
  // leave v2 on the disk.
  await expect(file.write!(new TextEncoder().encode('v3'), file.stamp)).rejects.toMatchObject({ code: 'changed' });
  expect(await holder.checkIn(id)).toMatchObject({ ok: true, rev: 'A.2' });
  expect(await readFile(join(folder, 'Haus Lörrach/plan 1.dxf'), 'utf8')).toBe('v2');
});

// fetch itself resolves the last two, so they arrive as /api/v1/secret.txt, outside the service's
// base path. It leaves %2f alone: that part decodes to one name with slashes in it, which placeOf
// refuses.
test.each(['Haus%20L%C3%B6rrach/out/secret.txt', 'Haus%20L%C3%B6rrach/..%2f..%2fsecret.txt', '%2e%2e/secret.txt', '../secret.txt'])('nobody gets out of the folders by %s', async (path) => {
  const { base, key } = await served();
  for (const method of ['GET', 'PUT', 'DELETE']) {
    const { status } = await fetch(`${base}/${path}`, { method, headers: { authorization: `Bearer ${key}` }, ...(method === 'PUT' && { body: 'x' }) });
    expect(status).toBe(404);
  }
});
