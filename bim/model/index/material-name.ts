/// What an element's material is called: one name, or those of all its layers, profiles or constituents.

import type { IfcFile } from '../../ifc/model';
import { indexText, refOf, refsOf } from './values';

const MEMBERS = ['MaterialLayers', 'Materials', 'MaterialConstituents', 'MaterialProfiles'];
const DEEPEST = 5;

export function materialName(file: IfcFile, id: number, depth = 1): string | undefined {
  if (depth > DEEPEST) return undefined;
  const type = file.type(id);
  if (type === 'IFCMATERIAL') return indexText(file.attr(id, 'Name'));
  const set = refOf(file.attr(id, 'ForLayerSet')) ?? refOf(file.attr(id, 'ForProfileSet'));
  if (set !== undefined) return materialName(file, set, depth + 1);
  // a plain list of materials is a definition of its own; a layer alone is its own member
  const list = MEMBERS.map((name) => file.attr(id, name)).find((value) => value !== undefined);
  const members = list === undefined ? [] : refsOf(list);
  const names = members.map((member) => indexText(file.attr(refOf(file.attr(member, 'Material')) ?? member, 'Name')));
  const all = [...new Set(names.filter((name) => name !== undefined))].join(', ');
  return all || indexText(file.attr(id, 'LayerSetName')) || indexText(file.attr(id, 'Name'));
}
