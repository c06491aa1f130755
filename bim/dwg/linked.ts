/// Finds the files of linked drawings (xrefs) among those that the person added and those of the open folder.

import type { Entity } from '../../formats/dwg/entities';
import type { Block, DrawingModel } from '../../formats/dwg/model';
import { type HostFile, hostFile } from '../../shell/files/host-file';
import type { HostFolder } from '../../shell/files/host-folder';
import { t } from '../../shell/texts/i18n';

/// Files of the open folder by their names in small letters.
export interface FolderIndex {
  byName: ReadonlyMap<string, readonly { file: HostFile; path: string }[]>;
}

/// The drawings and pictures of a folder.
export async function indexFolder(folder: HostFolder): Promise<FolderIndex> {
  const byName = new Map<string, { file: HostFile; path: string }[]>();
  for (const path of await folder.list()) {
    if (!/\.(dwg|png|jpe?g|gif|bmp|webp)$/i.test(path)) continue;
    const name = path.slice(path.lastIndexOf('/') + 1);
    const same = byName.get(name.toLowerCase()) ?? [];
    byName.set(name.toLowerCase(), [...same, { file: hostFile({ name, read: () => folder.read(path) }), path }]);
  }
  return { byName };
}

export interface LinkedFile {
  file: HostFile;
  where: string;
}

/// The file of a linked drawing.
export function findLinked(name: string, path: string, added: ReadonlyMap<string, HostFile>, folder?: { index: FolderIndex } | null): LinkedFile | null {
  return findFile(`${name}.dwg`, path, added, folder);
}

/// A file that the drawing refers to. Among files of one name, the one in the folder that the drawing names wins.
export function findFile(name: string, path: string, added: ReadonlyMap<string, HostFile>, folder?: { index: FolderIndex } | null): LinkedFile | null {
  const wanted = name.toLowerCase();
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

/// The drawings that a drawing links, by the blocks that stand for them.
export const linkedDrawings = ({ blocks }: DrawingModel): Block[] => blocks.filter(({ flags }) => (flags & 4) !== 0);

/// Fills the block of a linked drawing with that drawing's model space. Its names and handles get the block's name
/// in front, so that they cannot be taken for the drawing's own.
export function fillLinked(model: DrawingModel, name: string, linked: DrawingModel): DrawingModel {
  const own = (text: string) => `${name}|${text}`;
  const layer = (text: string) => (text === '0' ? text : own(text));
  const inside = <E extends Entity>(entity: E): E => {
    const moved = { ...entity, layer: layer(entity.layer) };
    if (moved.linetype && !/^by(layer|block)$/i.test(moved.linetype)) moved.linetype = own(moved.linetype);
    for (const key of ['blockRecord', 'block', 'def', 'dimstyle'] as const) {
      const value = (moved as Partial<Record<typeof key, unknown>>)[key];
      if (typeof value === 'string' && value) Object.assign(moved, { [key]: own(value) });
    }
    if ('attribs' in moved) Object.assign(moved, { attribs: moved.attribs.map(inside) });
    return moved;
  };
  const space = linked.blocks.find((block) => block.name.toLowerCase() === '*model_space');
  const further = linked.blocks.filter((block) => block !== space).map((block) => ({ ...block, name: own(block.name), record: own(block.record), entities: block.entities.map(inside) }));
  const renamed = <T extends { name: string; handle: string }>(records: readonly T[]) => records.map((record) => ({ ...record, name: own(record.name), handle: own(record.handle) }));
  const { layers, linetypes, dimstyles } = linked.tables;
  return {
    ...model,
    tables: {
      ...model.tables,
      layers: [...model.tables.layers, ...renamed(layers.filter((each) => each.name !== '0')).map((each) => ({ ...each, linetypeName: each.linetypeName && own(each.linetypeName) }))],
      linetypes: [...model.tables.linetypes, ...renamed(linetypes)],
      dimstyles: [...model.tables.dimstyles, ...renamed(dimstyles)],
    },
    blocks: [...model.blocks.map((block) => (block.name === name ? { ...block, entities: (space?.entities ?? []).map(inside) } : block)), ...further],
    objects: [...model.objects, ...linked.objects.filter(({ type }) => type === 'IMAGEDEF').map((object) => ({ ...object, handle: own(object.handle) }))],
  };
}
