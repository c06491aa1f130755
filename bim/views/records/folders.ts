/// The person's own folders of views. Folders nest, and a view is in one folder at most. What a folder lists may be
/// gone meanwhile; it then shows nothing of it. A file edited by hand can hold loops and missing parents, so every
/// walk through the folders is bounded.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { splitKey } from '../keys';
import { finite, freeName, line, NAME, readRows, textsOf, within, writeRows } from '../../write/rows';

export interface Folder {
  id: string;
  name: string;
  parent: string | null;
  order: number; // among its siblings
  views: string[]; // view keys, in the order shown
}

export interface FolderNode {
  id: string;
  name: string;
  depth: number; // 1 at the top
  views: string[];
  children: FolderNode[];
}

const FOLDERS_PSET = 'Orvane_ViewFolders';
export const MAX_FOLDERS = 500;
export const MAX_DEPTH = 6;
export const MAX_NAME = NAME;
const FILED = /^(plan|rcp|elevation|section|callout|drafting)$/;

export function readFolders(w: ModelWriter): Folder[] {
  return [...readRows(w, FOLDERS_PSET)].flatMap(([id, { name, parent, order, views }]): Folder[] =>
    /^folder-\d+$/.test(id) ? [{ id, name: line(name) || id, parent: typeof parent === 'string' ? parent : null, order: finite(order, 0), views: textsOf(views) }] : [],
  );
}

export const isFolderViewKey = (key: string): boolean => FILED.test(splitKey(key)?.kind ?? '');

const inOrder = (a: Folder, b: Folder) => a.order - b.order || (a.id < b.id ? -1 : 1);
/// Folders whose parent is gone stand at the top.
const parentOf = (folders: readonly Folder[], { parent }: Folder): string | null => (folders.some(({ id }) => id === parent) ? parent : null);
const childrenOf = (folders: readonly Folder[], parent: string | null) => folders.filter((folder) => parentOf(folders, folder) === parent).sort(inOrder);

/// The folder and all above it, its own first. A loop ends it.
function pathOf(folders: readonly Folder[], id: string | null): string[] {
  const path: string[] = [];
  for (let at = folders.find((folder) => folder.id === id); at && !path.includes(at.id); ) {
    path.push(at.id);
    const { parent } = at;
    at = folders.find((folder) => folder.id === parent);
  }
  return path;
}

/// All that lies below a folder.
function below(folders: readonly Folder[], id: string): Folder[] {
  return folders.filter((folder) => folder.id !== id && pathOf(folders, folder.id).includes(id));
}

/// The folders as a tree with the views that exist, and a list of keys less those that are filed.
export function folderTree(folders: readonly Folder[], existing: ReadonlySet<string>): { roots: FolderNode[]; unfiled(keys: readonly string[]): string[] } {
  const seen = new Set<string>();
  const nodes = (list: readonly Folder[], depth: number): FolderNode[] =>
    list.flatMap((folder) => {
      if (seen.has(folder.id)) return [];
      seen.add(folder.id);
      const { id, name, views } = folder;
      return [{ id, name, depth, views: views.filter((key) => existing.has(key)), children: nodes(childrenOf(folders, id), depth + 1) }];
    });
  const roots = nodes(childrenOf(folders, null), 1);
  // folders in a loop hang on no root; the first of each loop takes its place at the top
  for (const folder of folders) if (!seen.has(folder.id)) roots.push(...nodes([folder], 1));
  const filed = new Set(folders.flatMap(({ views }) => views));
  return { roots, unfiled: (keys) => keys.filter((key) => !filed.has(key)) };
}

// Writing

const formOf = ({ name, parent, order, views }: Folder) => JSON.stringify({ name, parent, order, views });

/// Writes what differs between two lists of folders.
export function commit(w: ModelWriter, before: readonly Folder[], after: readonly Folder[]): void {
  const known = new Map(before.map((folder) => [folder.id, formOf(folder)]));
  const changed = after.filter((folder) => known.get(folder.id) !== formOf(folder)).map((folder) => [folder.id, formOf(folder)] as const);
  const gone = before.filter(({ id }) => !after.some((folder) => folder.id === id)).map(({ id }) => [id, null] as const);
  if (changed.length + gone.length) writeRows(w, FOLDERS_PSET, [...changed, ...gone]);
}

/// One step: it gets the folders to change as it likes.
const step = <R extends object>(change: (folders: Folder[]) => { folders: Folder[] } & R) =>
  op((w) => {
    const before = readFolders(w);
    const { folders, ...result } = change(structuredClone(before));
    commit(w, before, folders);
    return { id: null, ids: [], ...result };
  });

function renumber(folders: readonly Folder[], parent: string | null): void {
  childrenOf(folders, parent).forEach((folder, i) => (folder.order = i));
}

const depthOf = (folders: readonly Folder[], id: string | null) => pathOf(folders, id).length;
const known = (folders: readonly Folder[], id: string) => folders.find((folder) => folder.id === id) ?? refuse('model.err.vf.gone');
/// Where something comes to stand in a list: last without a whole number.
const placeIn = (list: readonly unknown[], index?: number) => (Number.isInteger(index) ? within(index!, 0, list.length) : list.length);

export const addFolder = ({ name, parent = null }: { name: string; parent?: string | null }) =>
  step((folders) => {
    const clean = line(name) || refuse('model.err.vf.name');
    if (parent !== null) known(folders, parent);
    if (depthOf(folders, parent) >= MAX_DEPTH) refuse('model.err.vf.depth');
    if (folders.length >= MAX_FOLDERS) refuse('model.err.vf.max');
    const id = freeName('folder', folders.map((folder) => folder.id));
    return { folders: [...folders, { id, name: clean, parent, order: childrenOf(folders, parent).length, views: [] }], folder: id };
  });

export const renameFolder = (id: string, name: string) =>
  step((folders) => {
    known(folders, id).name = line(name) || refuse('model.err.vf.name');
    return { folders, folder: id };
  });

export const deleteFolder = (id: string) =>
  step((folders) => {
    const folder = known(folders, id);
    const parent = parentOf(folders, folder);
    const gone = [folder, ...below(folders, id)];
    const left = folders.filter((each) => !gone.includes(each));
    renumber(left, parent);
    return { folders: left, folder: null, freed: gone.flatMap(({ views }) => views) };
  });

export const moveView = (key: string, folderId: string | null, index?: number) =>
  step((folders) => {
    if (!isFolderViewKey(key)) refuse('model.err.vf.view');
    const target = folderId === null ? null : known(folders, folderId);
    for (const folder of folders) folder.views = folder.views.filter((each) => each !== key);
    target?.views.splice(placeIn(target.views, index), 0, key);
    return { folders, folder: folderId };
  });

export const moveFolder = (id: string, parent: string | null, index?: number) =>
  step((folders) => {
    const folder = known(folders, id);
    if (parent !== null) known(folders, parent);
    if (pathOf(folders, parent).includes(id)) refuse('model.err.vf.depth');
    const height = 1 + Math.max(0, ...below(folders, id).map((each) => pathOf(folders, each.id).indexOf(id)));
    if (depthOf(folders, parent) + height > MAX_DEPTH) refuse('model.err.vf.depth');
    const old = parentOf(folders, folder);
    const siblings = childrenOf(folders, parent).filter((each) => each !== folder);
    siblings.splice(placeIn(siblings, index), 0, folder);
    folder.parent = parent;
    siblings.forEach((each, i) => (each.order = i));
    if (old !== parent) renumber(folders, old);
    return { folders, folder: id };
  });

// Inside the runs of others

export function dropViewsIn(w: ModelWriter, keys: readonly string[]): void {
  const before = readFolders(w);
  commit(w, before, before.map((folder) => ({ ...folder, views: folder.views.filter((key) => !keys.includes(key)) })));
}

/// Files a new view right after its source, where that is filed.
export function placeBesideIn(w: ModelWriter, source: string, key: string): void {
  const before = readFolders(w);
  const after = before.map((folder) => {
    const at = folder.views.indexOf(source);
    return at < 0 ? folder : { ...folder, views: folder.views.toSpliced(at + 1, 0, key) };
  });
  commit(w, before, after);
}
