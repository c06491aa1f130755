/// The classification codes that a file associates with its elements, each with its system and name.

import type { IfcAPI } from '../ifc/api';
import type { IfcFile } from '../ifc/model';
import { attributes } from './index/attributes';
import { indexText, refOf, refsOf } from './index/values';

export interface ClassificationEntry {
  system: string;
  code: string;
  name: string; // empty for a classification that is associated directly
}

const RELATION = 'IFCRELASSOCIATESCLASSIFICATION';
const MOST_SOURCES = 9; // read up a chain, which may lead in a circle

/// Line number to its entries, in the order of the relations.
export function classificationIndex(api: IfcAPI, mid: number): Map<number, ClassificationEntry[]> {
  const file = api.file(mid);
  const index = new Map<number, ClassificationEntry[]>();
  for (const relation of file.ofType(RELATION)) {
    const entry = entryOf(file, relation);
    if (!entry) continue;
    for (const id of refsOf(attributes(file, relation)('RelatedObjects'))) {
      const entries = index.get(id);
      if (entries) entries.push(entry);
      else index.set(id, [entry]);
    }
  }
  return index;
}

/// The entries of one line, read from the relations that name it.
export function classificationsOf(file: IfcFile, id: number): ClassificationEntry[] {
  return (file.inverse(RELATION, 'RelatedObjects').get(id) ?? []).flatMap((relation) => entryOf(file, relation) ?? []);
}

/// What one relation gives its elements.
export function entryOf(file: IfcFile, relation: number): ClassificationEntry | null {
  const id = refOf(attributes(file, relation)('RelatingClassification'));
  if (id === undefined || !file.has(id)) return null;
  const value = attributes(file, id);
  const text = (name: string) => indexText(value(name)) ?? '';
  const code = text('Identification') || text('ItemReference');
  const source = refOf(value('ReferencedSource'));
  return source === undefined ? { system: text('Name'), code, name: '' } : { system: systemOf(file, source, 1), code, name: text('Name') };
}

function systemOf(file: IfcFile, source: number, read: number): string {
  const value = attributes(file, source);
  const next = refOf(value('ReferencedSource'));
  const above = next !== undefined && read < MOST_SOURCES ? systemOf(file, next, read + 1) : '';
  return above || (indexText(value('Name')) ?? indexText(value('Source')) ?? '');
}
