/// The one way of an application's page to files, in a browser tab and in the desktop host alike. In the
/// desktop host files have paths; a browser gives handles, or only lets files in and copies out.
///
/// Nothing here fails because the person cancelled: opening then gives no files, saving says `cancelled`.

import type { OrvaneDesktop } from '../../base/desktop';
import type { Dispose } from '../../base/dispose';
import { sizeOf, toBlob, toBytes, type FileData } from './data';
import { fromFile, hostFile, lastPart, pathFile, stampOf, type HostFile } from './host-file';
import { browserFolder, desktopFolder, writeStream, type HostFolder } from './host-folder';
import { normTypes, pickerTypes, typeOfName, type FileTypeLike } from './kinds';
import type {} from './pickers';
import { RecentFiles } from './recent';

export interface SaveResult {
  ok: boolean;
  how?: 'written' | 'downloaded';
  target?: HostFile | null; // where the next save can go
  name?: string;
  path?: string | null;
  cancelled?: boolean;
  changed?: boolean; // nothing is written: somebody else has written the file since it was read here
  error?: Error;
}

/// May give a promise that settles when the files are really open.
export type OpenHandler = (files: HostFile[]) => unknown;

/// What hangs on the bridge for assistants. Their features add their members to it.
export interface HostControl {
  files?: {
    saving?: boolean;
    /// Writes where an assistant asked to, or gives nothing when none did.
    takeSave(data: FileData, name: string): Promise<SaveResult | null | undefined> | SaveResult | null | undefined;
  };
}

export interface NotedFile {
  bytes: number;
  name: string;
}

const LINK_LIFE = 60_000; // ms a download may take to begin
const PICTURE_KEY = 'orvane.tarsel.avatar';

export class Host {
  readonly kind: 'desktop' | 'browser';
  readonly doc: Document | undefined;
  /// Whether the page writes through browser file handles.
  readonly browserFS: boolean;
  readonly openHandlers: OpenHandler[] = [];
  launchQueue: HostFile[] = []; // came while no handler was there, oldest first
  readonly recent: RecentFiles;
  control?: HostControl;
  lastFile: NotedFile | null = null;

  private readonly listeners = new Set<(file: NotedFile) => void>();
  private picture: { at: unknown; address: string } | null = null;

  constructor(
    readonly app: string,
    readonly win: (Window & typeof globalThis) | undefined = globalThis.window,
    readonly desktop: OrvaneDesktop | undefined = globalThis.orvaneDesktop,
  ) {
    this.kind = desktop ? 'desktop' : 'browser';
    this.doc = win?.document;
    this.browserFS = !!(win?.showOpenFilePicker && win.showSaveFilePicker);
    this.recent = new RecentFiles(app, desktop);
  }

  get caps() {
    const saves = !!this.desktop || (this.browserFS && !!this.win?.showSaveFilePicker);
    return {
      saveInPlace: saves,
      saveDialog: saves,
      recentReopen: !!this.desktop || !!this.win?.showOpenFilePicker,
      launchFiles: !!this.desktop || !!this.win?.launchQueue,
    };
  }

  // ---- files coming in

  onOpenFiles(handler: OpenHandler): Dispose {
    this.openHandlers.push(handler);
    return () => {
      const at = this.openHandlers.indexOf(handler);
      if (at >= 0) this.openHandlers.splice(at, 1);
    };
  }

  /// Asks the person for files. The caller opens what comes back.
  async openFile(types?: FileTypeLike[], several = false): Promise<HostFile[]> {
    const files = await this.pickFiles(types, several);
    return this.taken(files);
  }

  private async pickFiles(types: FileTypeLike[] | undefined, several: boolean): Promise<HostFile[]> {
    const { desktop, win } = this;
    const kinds = normTypes(types);
    if (desktop?.openFileDialog) {
      return (await desktop.openFileDialog({ types: kinds, several })).map((path) => pathFile(path, desktop));
    }
    if (!this.browserFS) return this.inputPick(types, several);
    try {
      const handles = await win!.showOpenFilePicker!({ types: pickerTypes(kinds), multiple: several });
      return await Promise.all(handles.map((handle) => this.handleFile(handle)));
    } catch (error) {
      if (nameOf(error) === 'AbortError') return [];
      throw error;
    }
  }

  /// The plain file input of the page. Where the browser does not tell of a cancelled choice, this never ends.
  async inputPick(types?: FileTypeLike[], several = false): Promise<HostFile[]> {
    const { doc } = this;
    if (!doc) return [];
    const input = doc.createElement('input');
    input.type = 'file';
    input.multiple = several;
    input.accept = normTypes(types).flatMap(({ extensions, mime }) => (mime ? [...extensions, mime] : extensions)).join();
    input.hidden = true;
    return new Promise((done) => {
      const end = (files: HostFile[]) => {
        input.remove();
        done(files);
      };
      input.addEventListener('change', () => end(Array.from(input.files ?? [], fromFile)), { once: true });
      input.addEventListener('cancel', () => end([]), { once: true });
      doc.body.append(input);
      input.click();
    });
  }

  /// The files of a drop. Call it in the drop's event: its data is gone as soon as that is over.
  async fromDrop(data: DataTransfer | ArrayLike<File> | null | undefined): Promise<HostFile[]> {
    if (!data) return [];
    if (!('items' in data) || !data.items) {
      return this.taken(Array.from('files' in data ? data.files : (data as ArrayLike<File>), fromFile));
    }
    const dropped = Array.from(data.items)
      .filter((item) => item.kind === 'file')
      .map((item) => ({ file: item.getAsFile(), handle: handleOf(item) }));
    const files: HostFile[] = [];
    for (const { file, handle } of dropped) {
      const found = await handle;
      const own = found?.kind === 'file' ? (found as FileSystemFileHandle) : null;
      if (!file) continue;
      const { name, size, lastModified, type } = file;
      files.push(hostFile({ name, size, lastModified, type, file, handle: own, writable: this.browserFS && own !== null }));
    }
    return this.taken(files);
  }

  private async taken(files: HostFile[]): Promise<HostFile[]> {
    for (const file of files) await this.recent.add(file, 'open');
    if (files.length === 1) this.noteFile(files[0].size, files[0].name);
    return files;
  }

  /// Connects the files that the system opens with this application. Once, at start.
  wireLaunch(): void {
    const { desktop, win } = this;
    if (desktop?.onOpenFiles) {
      desktop.onOpenFiles((paths) => void this.deliver((paths ?? []).map((path) => pathFile(path, desktop))));
    } else {
      win?.launchQueue?.setConsumer(async ({ files = [] }) => {
        const read = await Promise.all(files.map((handle) => this.handleFile(handle).catch(() => null)));
        await this.deliver(read.filter((file) => file !== null));
      });
    }
  }

  /// Gives files to the application. Completes when every handler is through with them, well or not.
  async deliver(files: HostFile[]): Promise<void> {
    if (!files.length) return;
    for (const file of files) void this.recent.add(file, 'open');
    if (!this.openHandlers.length) {
      this.launchQueue.push(...files);
      return;
    }
    await Promise.allSettled(this.openHandlers.map(async (handler) => handler(files)));
  }

  /// The files that the page was started with. Each comes once.
  async launchFiles(): Promise<HostFile[]> {
    const { desktop } = this;
    const files = this.launchQueue.splice(0);
    if (desktop?.launchFiles) {
      for (const path of (await desktop.launchFiles().catch(() => null)) ?? []) {
        const file = pathFile(path, desktop);
        await this.recent.add(file, 'open');
        files.push(file);
      }
    }
    return files;
  }

  /// Remembers the size of the document that was opened or saved last. Copies and exports are not it.
  noteFile(bytes: number | null | undefined, name: string): void {
    if (typeof bytes !== 'number' || !Number.isFinite(bytes) || bytes < 0) return;
    const noted = { bytes: Math.floor(bytes), name: String(name) };
    this.lastFile = noted;
    for (const listener of [...this.listeners]) {
      try {
        listener(noted);
      } catch {
        // a listener's fault is no reason to lose the file
      }
    }
    this.win?.dispatchEvent(new CustomEvent('wj-file-size', { detail: noted }));
  }

  on(_event: 'filesize', listener: (file: NotedFile) => void): Dispose {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  // ---- files going out

  /// The stamp of a file that somebody else has written since it had the known one; empty when nobody has. A file
  /// that is gone, or that nothing is known of, counts as unchanged.
  async newerStamp({ path, handle, stamp }: HostFile, known = stamp): Promise<string> {
    if (!known) return '';
    const now = path ? await this.desktop?.stamp?.(path).catch(() => null) : handle && (await handleStamp(handle));
    return now && now !== known ? now : '';
  }

  /// Saves a document back to where it came from, or where the person says. What somebody else has written there
  /// since the file had the known stamp stays, unless that is empty.
  async saveInner(
    target: HostFile | null | undefined,
    data: FileData,
    name?: string,
    types?: FileTypeLike[],
    type?: string,
    known = target?.stamp,
  ): Promise<SaveResult> {
    const fileName = name || target?.name || 'Untitled';
    const taken = await this.control?.files?.takeSave(data, fileName);
    if (taken) return taken;
    let result: SaveResult | null = null;
    if (target?.path && this.desktop?.writeFile) {
      result = await this.writePath(target.path, data, true, known || undefined);
    } else if (target?.write) {
      result = await this.writeBack(target.write, data, known || undefined);
    } else if (target?.handle && 'createWritable' in target.handle && this.browserFS) {
      if (await this.newerStamp(target, known)) return { ok: false, changed: true };
      result = await this.writeToHandle(target.handle, data, type);
    }
    if (result?.changed) return result;
    // who doesn't let the page write to the file may still choose another
    if (!result || result.cancelled) result = await this.saveAs(data, fileName, types, type, true, target);
    if (result.ok) this.noteFile(sizeOf(data), result.name ?? fileName);
    return result;
  }

  /// Asks where to save, at first in the folder of a file. With `quiet` the caller notes the saved file itself.
  async saveAs(data: FileData, name: string, types?: FileTypeLike[], type?: string, quiet = false, beside?: HostFile | null): Promise<SaveResult> {
    const result = await this.saveCopy(data, name, types, type, true, beside);
    if (result.ok && !quiet) this.noteFile(sizeOf(data), result.name ?? name);
    return result;
  }

  /// The save dialog for an export: the file is neither the document nor a recent one.
  saveAsInner(data: FileData, name: string, type?: string): Promise<SaveResult> {
    return this.saveCopy(data, name, undefined, type, false);
  }

  private async saveCopy(
    data: FileData,
    name: string,
    types: FileTypeLike[] | undefined,
    type: string | undefined,
    remember: boolean,
    beside?: HostFile | null,
  ): Promise<SaveResult> {
    const kinds = normTypes(types?.length ? types : typeOfName(name));
    if (this.desktop?.saveFileDialog && this.desktop.writeFile) {
      const path = await this.desktop.saveFileDialog({ types: kinds, name, beside: beside?.path ?? undefined });
      return path ? this.writePath(path, data, remember) : { ok: false, cancelled: true };
    }
    if (this.browserFS) {
      try {
        const handle = await this.win!.showSaveFilePicker!({ types: pickerTypes(kinds), suggestedName: name, ...(beside?.handle && { startIn: beside.handle }) });
        return await this.writeToHandle(handle, data, type, remember);
      } catch (error) {
        if (nameOf(error) === 'AbortError') return { ok: false, cancelled: true };
        // too long after the person's click the browser shows no dialog; a download still works
        if (nameOf(error) !== 'SecurityError') return { ok: false, error: asError(error) };
      }
    }
    this.sendDownload(data, name, type);
    return { ok: true, how: 'downloaded', target: null, name, path: null };
  }

  private async writePath(path: string, data: FileData, remember = true, known?: string): Promise<SaveResult> {
    const desktop = this.desktop!;
    let stamp: string | void;
    try {
      stamp = await desktop.writeFile!(path, await toBytes(data), known);
    } catch (error) {
      return (error as { code?: unknown }).code === 'changed' ? { ok: false, changed: true } : { ok: false, error: asError(error) };
    }
    const target = pathFile(path, desktop, { stamp: stamp ?? '' });
    if (remember) await this.recent.add(target, 'save');
    return { ok: true, how: 'written', target, name: lastPart(path), path };
  }

  private async writeBack(write: NonNullable<HostFile['write']>, data: FileData, known?: string): Promise<SaveResult> {
    try {
      const target = await write(await toBytes(data), known);
      return { ok: true, how: 'written', target, name: target.name, path: null };
    } catch (error) {
      return (error as { code?: unknown }).code === 'changed' ? { ok: false, changed: true } : { ok: false, error: asError(error) };
    }
  }

  private async writeToHandle(handle: FileSystemFileHandle, data: FileData, type?: string, remember = true): Promise<SaveResult> {
    const { ok, ...failure } = await this.writeHandle(handle, data, type);
    if (!ok) return { ok, ...failure };
    const stamp = await handleStamp(handle);
    const target = hostFile({ name: handle.name, handle, writable: true, stamp });
    if (remember) await this.recent.add(target, 'save');
    return { ok, how: 'written', target, name: handle.name, path: null };
  }

  /// Asks for the right to write a file back, which a browser grants only soon after a click. Call it
  /// before work that takes long, such as putting a large model together.
  async allowWriting(file: HostFile | null | undefined): Promise<boolean> {
    if (!file?.handle || !this.browserFS) return !!file?.path || !!file?.write;
    return mayWrite(file.handle).catch(() => false);
  }

  async writeHandle(
    handle: FileSystemFileHandle,
    data: FileData,
    type?: string,
  ): Promise<{ ok: boolean; cancelled?: boolean; error?: Error }> {
    try {
      if (!(await mayWrite(handle))) return { ok: false, cancelled: true };
      await writeStream(handle, toBlob(data, type));
      return { ok: true };
    } catch (error) {
      return nameOf(error) === 'AbortError' ? { ok: false, cancelled: true } : { ok: false, error: asError(error) };
    }
  }

  /// Gives the person a copy, and the name that it has. Fails when it could not be written; gives false when they
  /// declined, so that nobody reports a copy that isn't there.
  async download(data: FileData, name: string, type?: string): Promise<string | false> {
    const { files } = this.control ?? {};
    const result = files?.saving
      ? await files.takeSave(data, name)
      : this.desktop
        ? await this.saveAsInner(data, name, type)
        : null;
    if (result?.error) throw result.error;
    if (result) return result.ok && (result.name ?? name);
    return !files?.saving && this.sendDownload(data, name, type) && name;
  }

  /// The browser's own download, which needs no host and asks nothing.
  sendDownload(data: FileData, name: string, type?: string): boolean {
    const { doc, win } = this;
    if (!doc || !win?.URL?.createObjectURL) return false;
    const address = win.URL.createObjectURL(toBlob(data, type));
    const link = doc.createElement('a');
    link.href = address;
    link.download = name;
    link.rel = 'noopener';
    link.hidden = true;
    doc.body.append(link);
    link.click();
    link.remove();
    setTimeout(() => win.URL.revokeObjectURL(address), LINK_LIFE);
    return true;
  }

  async pickFolder(write = false, id?: string, title?: string): Promise<HostFolder | null> {
    const { desktop, win } = this;
    if (desktop) {
      const path = await desktop.openFolderDialog?.({ title });
      return path ? desktopFolder(path, desktop) : null;
    }
    if (!win?.showDirectoryPicker) return null;
    try {
      const pickerId = (id ?? `${this.app}-folder`).replace(/[^A-Za-z0-9_-]/g, '-').slice(0, 32);
      return browserFolder(await win.showDirectoryPicker({ id: pickerId, mode: write ? 'readwrite' : 'read' }), write);
    } catch (error) {
      if (['AbortError', 'SecurityError', 'NotAllowedError'].includes(nameOf(error))) return null;
      throw error;
    }
  }

  /// The address of the person's picture, where the desktop host keeps one.
  tarselPicture(): string | null {
    const { win } = this;
    try {
      if (!this.desktop?.windows || !win) return null;
      const { big, at } = JSON.parse(win.localStorage.getItem(PICTURE_KEY)!);
      if (typeof big !== 'string' || !at) return null;
      if (this.picture && this.picture.at === at) return this.picture.address;
      const bytes = Uint8Array.from(atob(big), (letter) => letter.charCodeAt(0));
      if (this.picture) win.URL.revokeObjectURL(this.picture.address);
      const address = win.URL.createObjectURL(new Blob([bytes], { type: 'image/webp' }));
      this.picture = { at, address };
      return address;
    } catch {
      return null;
    }
  }

  private async handleFile(handle: FileSystemFileHandle): Promise<HostFile> {
    const file = await handle.getFile();
    const { name, size, lastModified, type } = file;
    return hostFile({ name, size, lastModified, type, file, handle, writable: this.browserFS });
  }
}

const hosts = new Map<string, Host>();

/// The page's bridge for an application: "halvyn".
export function getHost(app: string): Host {
  const host = hosts.get(app) ?? new Host(app);
  hosts.set(app, host);
  return host;
}

async function handleOf(item: DataTransferItem): Promise<FileSystemHandle | null> {
  try {
    return (await item.getAsFileSystemHandle?.()) ?? null;
  } catch {
    return null;
  }
}

async function handleStamp(handle: FileSystemFileHandle): Promise<string> {
  try {
    return stampOf(await handle.getFile());
  } catch {
    return ''; // gone, or closed to the page
  }
}

async function mayWrite(handle: FileSystemFileHandle): Promise<boolean> {
  const mode = { mode: 'readwrite' } as const;
  let permission = (await handle.queryPermission?.(mode)) ?? 'granted';
  if (permission === 'prompt' && handle.requestPermission) permission = await handle.requestPermission(mode);
  return permission === 'granted';
}

const nameOf = (error: unknown): string => (error instanceof Error || error instanceof DOMException ? error.name : '');
const asError = (error: unknown): Error => (error instanceof Error ? error : new Error(String(error)));
