/*
 * Tests makeAssistantFiles on a real temporary folder tree, through a desktop built from the
 * host's own disk functions, so links and stamps behave as they do on disk. The tree is made once
 * and shared, and the tests depend on their order: what one leaves in a file, a later one may
 * read. Each setUp makes a new Host and a new files object, so the record of what assistants wrote
 * starts empty while the disk keeps its contents.
 */
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type {} from '../../../base/control-channel';
import type { OrvaneDesktop } from '../../../base/desktop';
import * as disk from '../../../host/files';
import { Host } from '../../../shell/files/host';
import { makeAssistantFiles } from './files';

let top: string;
let jobs: string;
beforeAll(async () => {
  top = await mkdtemp(join(tmpdir(), 'assistant-'));
  jobs = join(top, 'jobs');
  await mkdir(join(jobs, 'inner'), { recursive: true });
  // Leads back up to the parent: "out/a.ifc" looks as if it lay in jobs, but its real path is in
  // top.
  await symlink(top, join(jobs, 'out'));
  // Its target doesn't exist, so a write that followed the link would create new.ifc outside the
  // granted folder.
  await symlink(join(top, 'new.ifc'), join(jobs, 'link.ifc'));
  await writeFile(join(jobs, 'there.ifc'), 'old');
});
afterAll(() => rm(top, { recursive: true, force: true }));

const desktop: OrvaneDesktop = {
  readFile: async (path) => new Uint8Array(await readFile(path)),
  writeFile: (path, bytes) => disk.writeFile(path, bytes.length, (async function* () { yield bytes; })()),
  exists: disk.exists,
  realPath: disk.realPath,
  stamp: disk.fileStamp,
  listDir: disk.listDir,
};

/// With the application's own guard: one action at a time, and a second one is turned away.
function setUp({ folders = [jobs], windowless = false, taken = (path: string): boolean => !path } = {}) {
  const host = new Host('halvyn', undefined, desktop);
  let busy = false;
  const guard = async (task: () => Promise<unknown>) => {
    // The task is dropped without an error; `into` notices that it never ran because no outcome
    // was recorded, and reports busy.
    if (busy) return;
    busy = true;
    await task().finally(() => (busy = false));
  };
  const files = makeAssistantFiles({ host, title: 'Halvyn', folders: () => folders, windowless: () => windowless, taken, hold: guard });
  // Lets the host's saves and downloads reach takeSave while an operation runs.
  host.control = { files };
  return { host, files, guard };
}

test('paths lead into the granted folders and nowhere else', async () => {
  const { files } = setUp();
  expect(await files.resolve('inner/a.ifc')).toBe(join(jobs, 'inner/a.ifc'));
  expect(await files.resolve(join(jobs, 'new/deep/a.ifc'))).toBe(join(jobs, 'new/deep/a.ifc'));
  // The first path fails the comparison of the path's text, the next two can't be parsed, and the
  // last three pass as text and fail only once realPath has followed the links.
  const refused: [string, string][] = [
    [join(top, 'a.ifc'), 'is outside the folders assistants may use'],
    ['../a.ifc', 'is not a usable path (".." and control characters are refused).'],
    ['C:a.ifc', 'is not a usable path'],
    ['out/a.ifc', 'is outside'],
    ['out/new/a.ifc', 'is outside'],
    ['link.ifc', 'is outside'],
  ];
  // Goes through write rather than resolve, so that a missed refusal would leave a file for the
  // next check to find.
  for (const [path, why] of refused) await expect(files.write(path, 'x')).rejects.toThrow(why);
  expect(await disk.exists(join(top, 'a.ifc')) || (await disk.exists(join(top, 'new.ifc')))).toBe(false);
  await expect(setUp({ folders: [] }).files.resolve('a')).rejects.toThrow('The person has not given assistants any folder: they can add one in Halvyn: Settings › Assistants › Folders.');
  await expect(setUp({ folders: [], windowless: true }).files.resolve('a')).rejects.toThrow('start it again with --root <folder>');
});

test('a file of the person’s is replaced only when that is asked for, an assistant’s own always', async () => {
  const { files } = setUp();
  await expect(files.write('there.ifc', 'new')).rejects.toThrow(`there.ifc already exists in ${jobs}. Pass overwrite: true to replace it.`);
  await files.write('there.ifc', 'new', true);
  // Passes without overwrite because the stamp on disk still equals the one recorded by the write
  // before.
  await files.write('there.ifc', 'newer');
  expect(await readFile(join(jobs, 'there.ifc'), 'utf8')).toBe('newer');
  await writeFile(join(jobs, 'there.ifc'), 'the person’s again');
  await expect(files.write('there.ifc', 'newest')).rejects.toThrow('already exists');
  // Leaves "newer" on disk, which the test of opening reads.
  await files.write('there.ifc', 'newer', true);
});

test('the file of another open model is not written over', async () => {
  // The refusal comes before the overwrite check, so passing true doesn't help.
  const { files } = setUp({ taken: (path) => path.endsWith('there.ifc') });
  await expect(files.write('there.ifc', 'new', true)).rejects.toThrow('is open as a model of its own');
});

test('folders are listed, those inside the granted ones as well', async () => {
  const { files } = setUp();
  expect(await files.list()).toEqual([{ folder: jobs, entries: expect.arrayContaining([expect.objectContaining({ name: 'there.ifc' }), expect.objectContaining({ name: 'inner', dir: true })]) }]);
  await expect(files.list('out')).rejects.toThrow('is outside');
});

test('what an operation saves and downloads lands at the path, and the person’s own save doesn’t', async () => {
  const { host, files, guard } = setUp();
  const personSaves = vi.fn(async () => host.saveInner(null, 'the person’s', 'mine.ifc'));
  let second: Promise<unknown> | undefined;
  const { result, written, errors } = await files.into('run.ifc', async () => {
    await guard(personSaves);
    // Started inside the first run: its path resolves, but the guard is already taken, so its
    // operation is never called.
    second = files.into('second.ifc', () => 0).catch((error: Error) => error.message);
    await second;
    // The first save takes the path given to `into`, whatever its own name: "model" goes to
    // run.ifc, not house.ifc. Later ones keep their last name part, in the same folder.
    await host.saveInner(null, 'model', 'house.ifc');
    // Not awaited, yet report.csv is in the result, since `into` waits until no write is pending.
    void host.download('report', 'report.csv');
    // Cut down to there.ifc, which exists and which this files object hasn't written, so it ends
    // up in errors without failing the run.
    host.download('again', '../there.ifc').catch(() => {});
    return 7;
  });
  expect(personSaves).not.toHaveBeenCalled();
  expect(await second).toBe('Halvyn is busy: try again in a moment.');
  expect([result, written.toSorted()]).toEqual([7, [join(jobs, 'report.csv'), join(jobs, 'run.ifc')]]);
  expect(errors).toEqual([expect.stringContaining('there.ifc already exists')]);
  expect(await readFile(join(jobs, 'run.ifc'), 'utf8')).toBe('model');
  expect(files.saving).toBe(false);
});

test('a failing operation ends the run', async () => {
  const { files } = setUp();
  await expect(files.into('x.ifc', () => Promise.reject(new Error('no')))).rejects.toThrow('no');
  // Null shows that the run was cleared despite the failure; otherwise the next save would still
  // land at x.ifc.
  expect(files.takeSave('x', 'x')).toBeNull();
});

test('opening tells when nobody can, and waits until the file is open', async () => {
  const { host, files } = setUp();
  await expect(files.open('there.ifc')).rejects.toThrow('Halvyn cannot open files from a path.');
  const opened: string[] = [];
  // Finishes only after reading the text, so the check below holds only if open waits for its
  // handlers.
  host.onOpenFiles(async ([file]) => void opened.push(await file.text()));
  expect(await files.open('there.ifc')).toBe(join(jobs, 'there.ifc'));
  expect(opened).toEqual(['newer']);
});
