/// Folders of the outline. They hold groups of the model, and folders; what lies in a locked one stays as it is.

import { Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import type { Def } from '../geometry/def';
import type { Model } from './model';
import { cleanText } from './stored';

export interface Folder {
  id: string; // "F" and a number
  name: string;
  parent?: string;
  shut?: true;
  locked?: true;
}

const MOST = 2000;
const LONGEST = 120;
const ID = /^F\d{1,15}$/;

/// Reads a file's folders: what doesn't fit is left out, and none lies within itself.
export function cleanFolders(raw: unknown): Folder[] {
  const found = new Map<string, Folder>();
  for (const each of (Array.isArray(raw) ? raw : []).slice(0, MOST) as unknown[]) {
    const { id, name, parent, shut, locked } = (typeof each === 'object' && each !== null ? each : {}) as Record<keyof Folder, unknown>;
    const own = cleanText(name, LONGEST);
    if (typeof id !== 'string' || !ID.test(id) || !own || found.has(id)) continue;
    found.set(id, { id, name: own, ...(typeof parent === 'string' && { parent }), ...(shut === true && { shut }), ...(locked === true && { locked }) });
  }
  for (const folder of found.values()) if (folder.parent && !found.has(folder.parent)) delete folder.parent;
  for (const folder of found.values()) {
    let at = folder.parent;
    for (let steps = 0; at !== undefined && at !== folder.id && steps < MOST; steps++) at = found.get(at)?.parent;
    if (at !== undefined) delete folder.parent;
  }
  return [...found.values()];
}

/// A name that no other folder has, with a number where it needs one.
export function freeName(model: Pick<Model, 'folders'>, name: string, own?: string): string {
  const taken = new Set(model.folders.filter(({ id }) => id !== own).map((each) => each.name.toLowerCase()));
  const base = cleanText(name, LONGEST) || t('m3d.folder.default');
  let free = base;
  for (let n = 2; taken.has(free.toLowerCase()); n++) free = `${base} ${n}`;
  return free;
}

/// Makes a folder with a name that no other has.
export function addFolder(model: Model, name = '', parent?: string): Folder {
  if (parent !== undefined && !model.folders.some(({ id }) => id === parent)) throw new Refusal('m3d.folder.gone');
  if (model.folders.length >= MOST) throw new Refusal('m3d.folder.too_many');
  const last = Math.max(0, ...model.folders.map(({ id }) => Number(id.slice(1))));
  const folder: Folder = { id: `F${last + 1}`, name: freeName(model, name), ...(parent && { parent }) };
  model.folders = [...model.folders, folder];
  return folder;
}

/// What was in it moves up into the folder above.
export function deleteFolder(model: Model, id: string): void {
  const folder = model.folders.find((each) => each.id === id);
  if (!folder) return;
  const { parent } = folder;
  model.folders = model.folders.flatMap((each) => {
    if (each !== folder && each.parent !== id) return [each];
    const { parent: _, ...rest } = each;
    return each === folder ? [] : [{ ...rest, ...(parent && { parent }) }];
  });
  for (const def of model.defs.values()) for (const inst of def.insts.values()) if (inst.folder === id) putIn(def, inst, parent);
}

export function putIn(def: Def, inst: { folder?: string }, folder: string | undefined): void {
  if (folder) inst.folder = folder;
  else delete inst.folder;
  def.rev++;
}

/// The locked folder that holds one, itself or above it.
export function lockedFolder(model: Pick<Model, 'folders'>, id: string | undefined): Folder | null {
  for (let at = model.folders.find((each) => each.id === id), steps = 0; at && steps <= MOST; at = model.folders.find((each) => each.id === at!.parent), steps++) if (at.locked) return at;
  return null;
}

export type LockState = Map<string, { state: string; folder: Folder }>;

/// What lies in locked folders, and how.
export function lockState(model: Model): LockState | null {
  if (!model.folders.some(({ locked }) => locked)) return null;
  const found: LockState = new Map();
  for (const def of model.defs.values()) {
    for (const [id, inst] of def.insts) {
      const folder = inst.folder === undefined ? null : lockedFolder(model, inst.folder);
      if (folder) found.set(`${def.id}:${id}`, { state: `${inst.def} ${inst.m.join()} ${inst.folder}`, folder });
    }
  }
  return found;
}

/// Refuses a change that moved, replaced or removed what lies in a folder that is locked still.
export function keepLocked(model: Model, before: LockState | null): void {
  if (!before?.size) return;
  const now = lockState(model);
  for (const [key, { state, folder }] of before) {
    const still = model.folders.some(({ id, locked }) => id === folder.id && locked);
    if (still && now?.get(key)?.state !== state) throw new Refusal('m3d.folder.locked', { name: folder.name });
  }
}
