import { describe, expect, test, vi } from 'vitest';
import type { OrvaneDesktop } from '../../base/desktop';
import { cleanMeta } from './handoff';
import { Host, type HostControl } from './host';
import { fromFile, hostFile, pathFile } from './host-file';
import { desktopFolder } from './host-folder';
import { normTypes } from './kinds';
import { sameEntry } from './recent';

const file = (name: string, text = '') => new File([text], name);

/// A page with the pickers a browser may have, and nothing else of it.
const browser = (members: Partial<Window> = {}) =>
  Object.assign(new EventTarget(), {
    // By default the open picker yields nothing and the save picker rejects with AbortError, as a
    // browser does when the person cancels. A test that expects a save through the picker must
    // pass its own.
    showOpenFilePicker: async () => [],
    showSaveFilePicker: async () => Promise.reject(new DOMException('', 'AbortError')),
    ...members,
  }) as unknown as Window & typeof globalThis;

/// A file handle over a piece of memory.
function handleOf(name: string, permission: PermissionState = 'granted', failure?: Error) {
  // Keeps the text of each successful write, so a test can see which handle received the data.
  const written: string[] = [];
  const handle = {
    kind: 'file',
    name,
    written,
    queryPermission: async () => permission,
    createWritable: async () => ({
      write: async (blob: Blob) => {
        // The failure comes from the write itself, after permission was given, which keeps it
        // apart from a denied permission.
        if (failure) throw failure;
        written.push(await blob.text());
      },
      // writeStream calls abort after a failed write; without this member a TypeError would take
      // the place of the real failure.
      abort: async () => {},
      close: async () => {},
    }),
  };
  return handle as typeof handle & FileSystemFileHandle;
}

describe('drops', () => {
  const item = (dropped: File, handle?: () => Promise<FileSystemHandle>) => ({
    kind: 'file',
    getAsFile: () => dropped,
    getAsFileSystemHandle: handle,
  });
  const drop = (...items: object[]) => ({ items }) as unknown as DataTransfer;

  test('every handle is asked for before the drop is over', async () => {
    // Stands for the end of the drop event, after which a browser no longer gives out its items.
    // The call below is not awaited before the flag is set, so a handle asked for after any await
    // throws "too late".
    let over = false;
    const handle = (name: string) => async () => {
      if (over) throw new Error('too late');
      return handleOf(name);
    };
    const host = new Host('toy', browser());
    const coming = host.fromDrop(drop(item(file('a.ifc'), handle('a.ifc')), item(file('b.ifc'), handle('b.ifc')), { kind: 'string' }));
    over = true;
    expect((await coming).map(({ name, writable }) => [name, writable])).toEqual([
      ['a.ifc', true],
      ['b.ifc', true],
    ]);
    // Two files came at once, so no single one counts as the last file. Both still enter the
    // recent list, the later one first.
    expect(host.lastFile).toBeNull();
    expect((await host.recent.list()).map(({ name }) => name)).toEqual(['b.ifc', 'a.ifc']);
  });

  test('a refused handle still gives the file, and one file alone is noted', async () => {
    const host = new Host('toy', browser());
    // The handle's promise rejects, so the content has to come from getAsFile, and without a
    // handle nothing can be written back.
    const [only] = await host.fromDrop(drop(item(file('a.ifc', 'text'), () => Promise.reject(new Error()))));
    expect([only.writable, await only.text()]).toEqual([false, 'text']);
    expect(host.lastFile).toEqual({ bytes: 4, name: 'a.ifc' });
  });

  test('a plain list of files will do', async () => {
    const host = new Host('toy', browser());
    expect((await host.fromDrop([file('a.ifc'), file('b.ifc')])).map(({ name }) => name)).toEqual(['a.ifc', 'b.ifc']);
    expect(await host.fromDrop(null)).toEqual([]);
  });
});

test('delivered files wait for a handler, and then until it is through with them', async () => {
  const host = new Host('toy', browser());
  // No handler exists yet, so the delivery is kept. The first launchFiles call takes it and the
  // second finds nothing, which keeps a file from being opened twice.
  await host.deliver([fromFile(file('early.ifc'))]);
  expect((await host.launchFiles()).map(({ name }) => name)).toEqual(['early.ifc']);
  expect(await host.launchFiles()).toEqual([]);

  let open = () => {};
  // A handler that throws must neither keep the next one from running nor make the delivery
  // reject.
  host.onOpenFiles(() => {
    throw new Error('this one fails');
  });
  host.onOpenFiles(() => new Promise<void>((done) => (open = done)));
  let through = false;
  const delivery = host.deliver([fromFile(file('late.ifc'))]).then(() => (through = true));
  // Leaves time for a delivery that wrongly ends early to show itself, and for the second handler
  // to put its resolver into open.
  await new Promise((done) => setTimeout(done, 10));
  expect(through).toBe(false);
  open();
  await delivery;
});

describe('saving', () => {
  test('goes back to the path it came from, and a failure is the result', async () => {
    const files = new Map<string, string>();
    const desktop: OrvaneDesktop = {
      writeFile: async (path, bytes) => {
        // The path decides the outcome: anything under "/full/" fails, everything else lands in
        // the map.
        if (path.startsWith('/full/')) throw new Error('the disk is full');
        files.set(path, new TextDecoder().decode(bytes));
      },
      saveFileDialog: async () => '/full/copy.csv',
    };
    const host = new Host('toy', browser(), desktop);
    const saved = await host.saveInner(pathFile('/a/house.ifc', desktop), 'new');
    expect(saved).toMatchObject({ ok: true, how: 'written', name: 'house.ifc', path: '/a/house.ifc' });
    expect(files.get('/a/house.ifc')).toBe('new');
    expect(host.lastFile).toEqual({ bytes: 3, name: 'house.ifc' });
    expect(await host.saveInner(pathFile('/full/house.ifc', desktop), 'new')).toMatchObject({ ok: false, error: { message: 'the disk is full' } });
    // The same disk failure is reported in two ways: saveInner resolves with ok false and the
    // error, while download rejects. Callers have to handle both.
    await expect(host.download('text', 'copy.csv')).rejects.toThrow('the disk is full');
    // A null path means that the person closed the dialog, which is a plain false and not an
    // error.
    desktop.saveFileDialog = async () => null;
    expect(await host.download('text', 'copy.csv')).toBe(false);
  });

  test('asks for another name when the person declines the first, not when the write fails', async () => {
    const other = handleOf('other.ifc');
    const ask = vi.fn(async () => other);
    const host = new Host('toy', browser({ showSaveFilePicker: ask }));
    const from = (handle: FileSystemFileHandle) => hostFile({ name: 'house.ifc', handle, writable: true });

    expect(await host.saveInner(from(handleOf('house.ifc', 'granted', new Error('no space'))), 'x')).toMatchObject({ ok: false });
    // A failed write must not lead to a picker, or the person would be asked for a new name while
    // the real error stayed hidden. Only the denied permission below leads to one.
    expect(ask).not.toHaveBeenCalled();
    expect(await host.saveInner(from(handleOf('house.ifc', 'denied')), 'text')).toMatchObject({ ok: true, name: 'other.ifc' });
    expect(other.written).toEqual(['text']);
    // Cancelling the picker gives a result marked as cancelled, with no error in it.
    ask.mockRejectedValue(new DOMException('', 'AbortError'));
    expect(await host.saveInner(null, 'text')).toEqual({ ok: false, cancelled: true });
  });

  test('what an assistant asked for goes where it said', async () => {
    const host = new Host('toy', browser());
    const takeSave = vi.fn(async () => ({ ok: true, name: 'asked.ifc' }));
    // With saving set, takeSave receives the data and the name in place of a picker. The default
    // save picker would only cancel, so the name "asked.ifc" can come from nowhere else.
    host.control = { files: { saving: true, takeSave } } satisfies HostControl;
    expect(await host.saveInner(null, 'a', 'house.ifc')).toEqual({ ok: true, name: 'asked.ifc' });
    await host.download('b', 'copy.csv');
    expect(takeSave.mock.calls).toEqual([
      ['a', 'house.ifc'],
      ['b', 'copy.csv'],
    ]);
  });
});

test('a folder picker gets an id it takes, and a refusal gives no folder', async () => {
  const ids: (string | undefined)[] = [];
  const showDirectoryPicker = async (options?: { id?: string }): Promise<never> => {
    // The id is noted before the refusal is thrown, so both calls leave a trace although neither
    // gives a folder.
    ids.push(options?.id);
    throw new DOMException('', 'NotAllowedError');
  };
  const host = new Host('toy', browser({ showDirectoryPicker }));
  expect(await host.pickFolder(true, 'my very own folder of many big buildings')).toBeNull();
  await host.pickFolder();
  // Spaces become hyphens and the id is cut to 32 characters, the most that browsers accept, which
  // leaves only the "b" of "buildings". Without a given id it is made from the application's name.
  expect(ids).toEqual(['my-very-own-folder-of-many-big-b', 'toy-folder']);
});

describe('a folder of the desktop host', () => {
  // Maps a folder to pairs of a name and whether it is a folder. The keys have no trailing slash,
  // so listing "/p/" works only because list cuts that slash off first.
  const tree: Record<string, [string, boolean][]> = {
    '/p': [['z.ifc', false], ['.git', true], ['b', true], ['a.ifc', false]],
    '/p/b': [['c.ifc', false], ['.hidden', false]],
  };
  const read: string[] = [];
  const desktop: OrvaneDesktop = {
    readFile: async (path) => {
      read.push(path);
      return new Uint8Array();
    },
    listDir: async (path) => tree[path]?.map(([name, dir]) => ({ name, dir })) ?? null,
  };

  test('lists what is inside, sorted and without hidden names', async () => {
    expect(await desktopFolder('/p/', desktop).list()).toEqual(['a.ifc', 'b/c.ifc', 'z.ifc']);
    // Depth 0 stays in the top folder: "b" is seen but not entered, so "b/c.ifc" is missing.
    expect(await desktopFolder('/p', desktop).list(0)).toEqual(['a.ifc', 'z.ifc']);
  });

  test('never leaves itself', async () => {
    // Covers each ground for refusal: "\x" counts as absolute once its backslash is turned, "."
    // leaves no parts, and any ".." is refused wherever it stands.
    for (const path of ['../x', '/etc/x', 'C:/x', '', 'a/../../x', '\\x', '.']) {
      await expect(desktopFolder('/p', desktop).read(path), path).rejects.toMatchObject({ code: 'outside' });
    }
    await desktopFolder('/p', desktop).read('a/./b');
    await desktopFolder('D:\\Projects', desktop).read('a/b');
    // Only the two good paths were recorded, so the refused ones never reached the desktop host.
    // The second one takes its backslashes from the folder's own path.
    expect(read).toEqual(['/p/a/b', 'D:\\Projects\\a\\b']);
  });
});

test('picker types are cleaned', () => {
  const types = [
    { description: 'IFC', extensions: ['IFC', 'ifc', '.IFC', '.ifcfixups.json'], mime: 'application/x-step' },
    { extensions: ['.abcdefghijklm'] },
    null,
    { extensions: ['$$$'], mime: 'nonsense' },
  ];
  // Three spellings of one ending fold into ".ifc". A type left without a usable ending disappears
  // whole, while a bad media type only turns into null.
  expect(normTypes(types)).toEqual([
    { description: 'IFC', extensions: ['.ifc'], mime: 'application/x-step' },
    { description: '', extensions: ['.$$$'], mime: null },
  ]);
  expect(normTypes('ifc')).toEqual([]);
});

test('a recent file is found again by its path, its handle or its looks', async () => {
  const entry = { app: 'toy', name: 'a.ifc', size: 5, path: null, handle: null };
  const one = { isSameEntry: async (other: unknown) => other === one } as unknown as FileSystemFileHandle;
  // A handle whose comparison rejects counts as a different file; the error must not reach the
  // caller.
  const two = { isSameEntry: async () => Promise.reject(new Error()) } as unknown as FileSystemFileHandle;
  // A shared path or handle outweighs a changed size or name. Name, size and application decide
  // only when neither side has a path or handle, so one path against none is no match.
  const cases: [object, object, boolean][] = [
    [{}, {}, true],
    [{}, { size: 6 }, false],
    [{}, { app: 'other' }, false],
    [{}, { path: '/a.ifc' }, false],
    [{ path: '/a.ifc' }, { path: '/a.ifc', size: 9 }, true],
    [{ handle: one }, { handle: one, name: 'renamed.ifc' }, true],
    [{ handle: two }, { handle: one }, false],
  ];
  for (const [a, b, same] of cases) expect(await sameEntry({ ...entry, ...a }, { ...entry, ...b })).toBe(same);
});

test('only plain values travel with a file', () => {
  const many = Object.fromEntries(Array.from({ length: 15 }, (_, index) => [`k${index}`, index]));
  // All fifteen names are valid, so the twelve left come from the cut alone. That cut runs before
  // the names are checked, so a refused entry still uses up a place.
  expect(Object.keys(cleanMeta(many))).toHaveLength(12);
  // "Big" fails on its capital, "a_b" on the underscore, the object and NaN on their values, and
  // the long text is cut from 300 to 200 characters.
  expect(cleanMeta({ sizeMm: 5, Big: 1, a_b: 1, deep: {}, long: 'x'.repeat(300), no: NaN })).toEqual({ sizeMm: 5, long: 'x'.repeat(200) });
});
