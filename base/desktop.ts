/// What the desktop host offers the pages it serves, as the global `orvaneDesktop`. In an ordinary web
/// page there is none, and a host need not have every member, so callers ask for each one. A feature that
/// needs more of the host declares it beside its code, through interface merging.

import type { Dispose } from './dispose';

export interface DirEntry {
  name: string;
  dir: boolean;
  size?: number; // bytes, of a file
  modified?: number; // ms since 1970
}

/// A kind of file in a dialog: "IFC models", [".ifc", ".ifczip"].
export interface FileKind {
  description?: string;
  extensions: string[];
}

export interface Place {
  kind: 'home' | 'desktop' | 'documents' | 'downloads' | 'store' | 'drive';
  path: string;
}

/// What has come of a file that is being read, and how long it will be.
export type Arrived = (part: Uint8Array, size: number) => void;

export interface OrvaneDesktop {
  /// The whole file. Paths below "wj-doc:/" lie in the suite's own document folder, here and everywhere.
  /// `stamped` is told the stamp that goes with these bytes, `arrived` what of them is there so far.
  readFile?(path: string, stamped?: (stamp: string) => void, arrived?: Arrived): Promise<Uint8Array>;
  /// Completes when the file is safely on the disk, with its new stamp; until then the old one stays whole. With the
  /// stamp that the writer knows, it fails with the code "changed" when somebody else has written the file since.
  writeFile?(path: string, bytes: Uint8Array, known?: string): Promise<string | void>;
  /// Makes a file with these bytes. False when there is one of that name, however close two calls come.
  createFile?(path: string, bytes: Uint8Array): Promise<boolean>;
  /// Nothing happens when there is no such file.
  removeFile?(path: string): Promise<void>;
  /// Tells one state of a file from every other. Null when there is no file.
  stamp?(path: string): Promise<string | null>;
  /// The entries of one folder, or null when it can't be listed.
  listDir?(path: string): Promise<DirEntry[] | null>;
  /// The last characters of a file, one for each byte: whether it is whole shows there.
  fileEnd?(path: string): Promise<string>;
  exists?(path: string): Promise<boolean>;
  /// In bytes, or null when there is no such file.
  fileSize?(path: string): Promise<number | null>;
  makeDir?(path: string): Promise<void>;
  /// Where a file dialog can start.
  places?(): Promise<Place[]>;

  openFolderDialog?(options: { title?: string }): Promise<string | null>;
  openFileDialog?(options: { title?: string; types?: FileKind[]; several?: boolean }): Promise<string[]>;
  /// Begins in the folder of the file `beside`.
  saveFileDialog?(options: { title?: string; types?: FileKind[]; name?: string; beside?: string }): Promise<string | null>;

  /// Called with the paths each time the person opens files into this window.
  onOpenFiles?(callback: (paths: string[]) => void): Dispose | void;
  /// The paths that this window was started with. Each is given once.
  launchFiles?(): Promise<string[]>;

  /// There when the host keeps the person's picture in the page's storage, under "orvane.tarsel.avatar".
  windows?: object;
}

declare global {
  var orvaneDesktop: OrvaneDesktop | undefined;
}
