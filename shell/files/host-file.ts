/// A file that was handed to the application, whichever way it came: by a picker, a drop, the system or
/// the desktop host. Its content is read only when it is asked for.

import type { Arrived, OrvaneDesktop } from '../../base/desktop';

const BEGINNING = 8 << 20; // bytes that a browser's file gives before the rest

export interface HostFile {
  readonly id: string;
  readonly name: string;
  readonly size: number | null; // bytes
  readonly lastModified: number | null; // ms since 1970
  readonly type: string; // media type, or empty
  readonly path: string | null; // in the desktop host
  readonly handle: FileSystemFileHandle | null; // where the browser gives one
  readonly writable: boolean; // may be written back in place
  /// How the file stood on the disk when it was last read or written here. Empty where nothing can tell.
  stamp: string;
  /// For a file that lies with a service: writes it back and gives it as it is now. With the stamp that the writer knows,
  /// it fails with the code "changed" when somebody else has written meanwhile.
  readonly write?: (bytes: Uint8Array, known?: string) => Promise<HostFile>;
  file(): Promise<File>;
  bytes(arrived?: Arrived): Promise<Uint8Array>;
  text(): Promise<string>;
}

export interface HostFileSource extends Partial<Omit<HostFile, 'id' | 'file' | 'bytes' | 'text'>> {
  file?: File | null;
  read?: (stamped: (stamp: string) => void, arrived?: Arrived) => Promise<Uint8Array>;
}

/// What a browser says of the state of a file.
export const stampOf = ({ size, lastModified }: File): string => `${size}-${lastModified}`;

export function hostFile(source: HostFileSource): HostFile {
  const { name = '', size = null, lastModified = null, type = '', path = null, handle = null, writable = false, read, write } = source;
  let cached = source.file ?? null;
  const stamped = (stamp: string) => void (record.stamp = stamp);
  const record: HostFile = {
    id: freshId(),
    name,
    size,
    lastModified,
    type,
    path,
    handle,
    writable,
    ...(write && { write }),
    stamp: source.stamp ?? (handle && cached ? stampOf(cached) : ''),
    async file() {
      if (cached) return cached;
      if (handle) {
        cached = await handle.getFile();
        stamped(stampOf(cached));
      } else if (read) cached = new File([(await read(stamped)) as BlobPart], name, { type });
      else throw new Error(`host: nothing to read for ${name}`);
      return cached;
    },
    async bytes(arrived) {
      if (path && read && !cached) return read(stamped, arrived);
      const file = await record.file();
      if (arrived && file.size > BEGINNING) arrived(new Uint8Array(await file.slice(0, BEGINNING).arrayBuffer()), file.size);
      return new Uint8Array(await file.arrayBuffer());
    },
    async text() {
      return new TextDecoder().decode(await record.bytes());
    },
  };
  return record;
}

/// A file of this machine, by its path, read through the desktop host.
export function pathFile(path: string, desktop: OrvaneDesktop, { size, lastModified, stamp }: Pick<HostFileSource, 'size' | 'lastModified' | 'stamp'> = {}): HostFile {
  return hostFile({
    name: lastPart(path),
    path,
    size,
    lastModified,
    stamp,
    writable: true,
    read: async (stamped, arrived) => {
      if (!desktop.readFile) throw new Error(`host: nothing to read for ${lastPart(path)}`);
      return desktop.readFile(path, stamped, arrived);
    },
  });
}

/// A file that came without a way back: from a file input or a plain drop.
export function fromFile(file: File): HostFile {
  const { name, size, lastModified, type } = file;
  return hostFile({ name, size, lastModified, type, file });
}

export const lastPart = (path: string): string => path.split(/[\\/]/).filter(Boolean).at(-1) ?? '';

/// 32 random hexadecimal digits, also where the page isn't served securely.
export function freshId(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
