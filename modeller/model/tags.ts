/// Tags: names that groups wear, to be hidden and shown together.

import { Refusal } from '../../base/refusal';
import type { Model } from './model';
import { cleanText } from './stored';

/// A name that no other tag has, whatever its capitals.
function freeTag(model: Model, given: string, own?: string): string {
  const name = cleanText(given, 80);
  if (!name) throw new Refusal('m3d.tag.empty');
  if (model.tags.some((tag) => tag.name !== own && tag.name.toLowerCase() === name.toLowerCase())) throw new Refusal('m3d.tag.taken', { name });
  return name;
}

export function addTag(model: Model, given: string): string {
  const name = freeTag(model, given);
  model.tags = [...model.tags, { name }];
  return name;
}

/// The new name holds for all that wear the tag.
export function renameTag(model: Model, old: string, given: string): string {
  if (!model.tags.some(({ name }) => name === old)) throw new Refusal('m3d.tag.gone');
  const name = freeTag(model, given, old);
  model.tags = model.tags.map((tag) => (tag.name === old ? { ...tag, name } : tag));
  rewear(model, old, name);
  return name;
}

export function deleteTag(model: Model, name: string): void {
  model.tags = model.tags.filter((tag) => tag.name !== name);
  rewear(model, name, null);
}

function rewear(model: Model, old: string, name: string | null): void {
  for (const def of model.defs.values()) {
    for (const inst of def.insts.values()) {
      if (inst.tag !== old) continue;
      if (name) inst.tag = name;
      else delete inst.tag;
      def.rev++;
    }
  }
}
