/// IFCX files can import others as layers below them. They are looked for among the files that came along, and
/// beside the file on the disk.

import type { OrvaneDesktop } from '../../base/desktop';
import { type HostFile, pathFile } from '../../shell/files/host-file';
import type { Resolve } from '../ifc/forms/as-step';
import { parseIfcx } from '../ifc/forms/ifcx/file';

const isIfcx = ({ name }: HostFile) => /\.ifcx$/i.test(name);

/// An address as the name of a file in the same folder, or nothing: a file must not lead to other places.
function nameIn(uri: string): string | null {
  const name = uri.replace(/^\.\//, '');
  return !name || name.startsWith('..') || /[\\/:\0]/.test(name) ? null : name;
}

/// Of files that are opened together, those that no other one brings in.
export async function withoutLayers(files: HostFile[]): Promise<HostFile[]> {
  if (files.filter(isIfcx).length < 2) return files;
  const imported = new Set<string | null>();
  for (const file of files.filter(isIfcx)) {
    try {
      for (const { uri } of parseIfcx(await file.text()).imports) if (nameIn(uri) !== file.name) imported.add(nameIn(uri));
    } catch {
      // opening it will tell what is wrong
    }
  }
  const own = files.filter((file) => !isIfcx(file) || !imported.has(file.name));
  return own.some(isIfcx) ? own : files; // they may import each other
}

/// Finds what a file imports. Nothing where there is no place to look.
export function layersBeside(file: HostFile | null | undefined, together: readonly HostFile[] = [], desktop?: OrvaneDesktop): Resolve | undefined {
  const folder = desktop?.readFile && file?.path?.slice(0, -file.name.length);
  if (!folder && !together.some((each) => each !== file && isIfcx(each))) return undefined;
  return async (uri) => {
    const name = nameIn(uri);
    if (!name) return null;
    const found = together.find((each) => each.name === name) ?? (folder ? pathFile(folder + name, desktop!) : undefined);
    return found ? found.text() : null;
  };
}
