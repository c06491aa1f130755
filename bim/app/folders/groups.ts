/// Model files with their numbered backups: "House.ifc" with "House.0003.ifc" below it.

import type { FolderFile } from './listing';

export interface ModelGroup {
  key: string;
  dir: string;
  name: string; // of the model, with its ending
  ext: string;
  main?: FolderFile;
  backups: { file: FolderFile; number: string }[]; // newest first
}

const MODEL = /\.(ifc|ifczip|ifcxml|ifcx|rvt|rfa|pln|pla|dwg|dxf)$/i;
const BACKUP = /^(.+)\.(\d{3,4})$/; // "Plan_101" is a sheet, not a copy

export function groupModels(files: readonly FolderFile[]): ModelGroup[] {
  const groups = new Map<string, ModelGroup>();
  for (const file of files) {
    const parts = file.path.split('/');
    const full = parts.pop()!;
    const ext = MODEL.exec(full)?.[0];
    if (!ext) continue;
    const dir = parts.join('/');
    const stem = full.slice(0, -ext.length);
    const backup = BACKUP.exec(stem);
    const name = (backup?.[1] ?? stem) + ext;
    const key = `${dir}/${name}`.toLowerCase();
    let group = groups.get(key);
    if (!group) groups.set(key, (group = { key, dir, name, ext: ext.slice(1).toLowerCase(), backups: [] }));
    if (backup) group.backups.push({ file, number: backup[2] });
    else group.main = file;
  }
  // as numbers: as texts, 9 would come before 10
  for (const { backups } of groups.values()) backups.sort((a, b) => Number(b.number) - Number(a.number));
  return [...groups.values()].sort((a, b) => a.dir.localeCompare(b.dir) || a.name.localeCompare(b.name));
}
