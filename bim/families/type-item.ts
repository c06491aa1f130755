/// One layered type as a library item, with the materials of its layers: the form in which a single type is kept as a file
/// and offered by the library.

import { refuse } from '../../base/refusal';
import { validateMaterial, type ProjectMaterial } from '../model/project/material';
import { kindOfKey } from '../assemblies/element-types';
import { validateAssembly } from '../walls/assemblies';
import type { WallType } from '../walls/wall';
import { typeThickness } from '../walls/wall-types';
import { baseItem, cleanText, type LibraryItem } from '../write/library-item';
import { listOf, recordOf } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import { makeTypePack, type TypePack } from './type-pack';

export const TYPE_ENDING = '.wjtype.json';

export function typeToLibraryItem(w: ModelWriter, key: string, { name = '' } = {}): LibraryItem {
  const { types: [type], materials } = makeTypePack(w, { keys: [key], families: [], name });
  const element = kindOfKey(type.recipe.key) || 'wall';
  return {
    ...baseItem(cleanText(name) || type.recipe.name),
    kind: 'type',
    category: `types/${element}`,
    ifc: {},
    type: { element, recipe: type.recipe, materials },
  };
}

export const isLayeredType = ({ kind, type }: Pick<LibraryItem, 'kind' | 'type'>): boolean => kind === 'type' && Array.isArray(recordOf(type?.recipe).layers);

/// The item as a pack of one type. What comes from outside is checked like any other type.
export function typeFromLibraryItem(item: LibraryItem): TypePack {
  if (!isLayeredType(item)) refuse('typepack.err.notype', { name: item.name });
  const { recipe, materials } = recordOf(item.type);
  const type = validateAssembly({ ...(recipe as WallType), name: item.name });
  return { name: item.name, types: [{ recipe: type, thickness: typeThickness(type), codes: [] }], materials: listOf(materials).flatMap(sound), families: [] };
}

/// A damaged material is left out: its layers keep the name.
function sound(material: unknown): ProjectMaterial[] {
  try {
    return [validateMaterial(material)];
  } catch {
    return [];
  }
}
