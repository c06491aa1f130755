/// Finds the files of linked drawings (xrefs) among those that the person added and those of the open folder.

import type { HostFile } from '../../shell/files/host-file';
import { t } from '../../shell/texts/i18n';

/// Files of the open folder by their names in small letters.
export interface FolderIndex {
  byName: ReadonlyMap<string, readonly { file: HostFile; path: string }[]>;
}

export interface LinkedFile {
  file: HostFile;
  where: string;
}

/// The file of a linked drawing. Among files of one name, the one in the folder that the drawing names wins.
export function findLinked(name: string, path: string, added: ReadonlyMap<string, HostFile>, folder?: { index: FolderIndex } | null): LinkedFile | null {
  const wanted = `${name}.dwg`.toLowerCase();
  const own = added.get(wanted);
  if (own) return { file: own, where: t('dwg.addedbyyou') };
  const hits = folder?.index.byName.get(wanted);
  if (!hits?.length) return null;
  const saved = folderOf(path);
  const hit = hits.find((each) => folderOf(each.path) === saved) ?? hits[0];
  return { file: hit.file, where: hit.path };
}

/// Drawings made on Windows have backslashes, and letters of either case.
function folderOf(path: string): string {
  const slashed = path.replaceAll('\\', '/').replace(/^\.\//, '').toLowerCase();
  return slashed.slice(0, Math.max(0, slashed.lastIndexOf('/')));
}
