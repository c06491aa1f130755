/// Which add-ons a project was worked on with, in the file itself: a property set on the project whose properties are
/// named by add-on and hold its version. Reading never fails, so that any file can be opened.

import { ADDON_ID } from '../../shell/addons/manifest';
import type { ModelWriter } from '../write/writer';

export const ADDONS_PSET = 'Orvane_Addons';
const MOST = 100;
const LONGEST = 40; // characters

export function readDoc(w: Pick<ModelWriter, 'index' | 'read'>): { addons: Record<string, string> } {
  const addons: Record<string, string> = {};
  try {
    const { index, read } = w;
    const [project] = index.ofType('IFCPROJECT');
    if (project === undefined) return { addons };
    for (const relation of index.ofType('IFCRELDEFINESBYPROPERTIES')) {
      const set = read.r(relation, 'RelatingPropertyDefinition');
      if (set === undefined || read.str(read.a(set, 'Name')) !== ADDONS_PSET || !read.refs(read.a(relation, 'RelatedObjects')).includes(project)) continue;
      for (const property of read.refs(read.a(set, 'HasProperties'))) {
        const id = read.str(read.a(property, 'Name')) ?? '';
        if (!ADDON_ID.test(id) || (!(id in addons) && Object.keys(addons).length >= MOST)) continue;
        addons[id] = (read.str(read.a(property, 'NominalValue')) ?? '').slice(0, LONGEST);
      }
      break;
    }
  } catch {
    // what was read until then
  }
  return { addons };
}

/// Notes an add-on that changes the model, as part of its change.
export function noteAddon(w: ModelWriter, id: string, version: string): void {
  const [project] = w.index.ofType('IFCPROJECT');
  const known = project === undefined ? null : w.readPset(project, ADDONS_PSET);
  if (project === undefined || known?.[id] === version || Object.keys(known ?? {}).length >= MOST) return;
  w.upsertPset(project, ADDONS_PSET, [[id, 'IFCLABEL', version.slice(0, LONGEST)]]);
}
