/// What an element's material is called: one name, or those of all its layers, profiles or constituents.

import type { IfcFile } from '../../ifc/model';
import { attributes } from './attributes';
import { indexText, refOf, refsOf } from './values';

const MEMBERS = ['MaterialLayers', 'Materials', 'MaterialConstituents', 'MaterialProfiles'];
/**
 * Depth counts from 1, so five levels are read and a sixth gives undefined, which also ends a
 * chain of sets that refers back to itself.
 */
const DEEPEST = 5;

export function materialName(file: IfcFile, id: number, depth = 1): string | undefined {
  if (depth > DEEPEST) return undefined;
  const value = attributes(file, id);
  if (file.type(id) === 'IFCMATERIAL') return indexText(value('Name'));
  const set = refOf(value('ForLayerSet')) ?? refOf(value('ForProfileSet'));
  if (set !== undefined) return materialName(file, set, depth + 1);
  // A member without a Material reference gives its own name, as the entries of a plain material
  // list do. Repeats are dropped: Brick, Air, Brick becomes "Brick, Air".
  const names = MEMBERS.flatMap((name) => refsOf(value(name))).map((member) => {
    const material = refOf(attributes(file, member)('Material'));
    return indexText(attributes(file, material ?? member)('Name'));
  });
  const all = [...new Set(names.filter((name) => name !== undefined))].join(', ');
  return all || indexText(value('LayerSetName')) || indexText(value('Name'));
}
