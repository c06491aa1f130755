/// Where cut priorities are kept: an element's own and a type's in a property set on each, those of the categories on
/// the project. Other programs show them there, too.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { finite, within } from '../../write/rows';
import { CUT_CATEGORIES, PRIORITY_MAX, type CutCategory } from './cut-priority';
import type { CutPriorities } from './project-view';

const PRIORITY_PSET = 'Orvane_CutPriority';
const ROW = 'Priority';

export function readCutPriorities(w: ModelWriter, keyBase: number): CutPriorities {
  const [own, typeOf, types] = [new Map<number, number>(), new Map<number, string>(), new Map<string, number>()];
  for (const set of w.index.withText('IFCPROPERTYSET', 'Name', PRIORITY_PSET)) {
    const priority = finite(w.propsOf(set)[ROW]?.value, null);
    if (priority === null) continue;
    for (const user of w.index.users(set)) {
      if (w.read.is(user, 'IFCTYPEOBJECT')) {
        const guid = w.guidOf(user) ?? '';
        types.set(guid, priority);
        const relations = w.relationsOf(user, 'IFCRELDEFINESBYTYPE', 'RelatingType');
        for (const id of relations.flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')))) typeOf.set(keyBase + id, guid);
      } else for (const id of w.read.refs(w.read.a(user, 'RelatedObjects'))) own.set(keyBase + id, priority);
    }
  }
  return { own, typeOf, types, cats: readCategoryPriorities(w) };
}

/// The project's own values by category.
export function readCategoryPriorities(w: ModelWriter): Partial<Record<CutCategory, number>> {
  const [project] = w.index.ofType('IFCPROJECT');
  const values = project === undefined ? null : w.readPset(project, PRIORITY_PSET);
  const given = CUT_CATEGORIES.map((category) => [category, finite(values?.[category], null)] as const);
  return Object.fromEntries(given.filter(([, value]) => value !== null && value >= 0));
}

/// The priority on one element or type itself, or null.
export const readOwnPriority = (w: ModelWriter, id: number): number | null => finite(w.readPset(id, PRIORITY_PSET)?.[ROW], null);

const held = (priority: number) => (Number.isFinite(priority) ? within(priority, 0, PRIORITY_MAX) : refuse('model.err.priority'));

/// Sets the priority of elements or types; null gives them back to their type or category.
export const setPriorities = (guids: readonly string[], priority: number | null) =>
  op((w) => {
    const ids = guids.map((guid) => w.productByGuid(guid) ?? w.index.withGuid(guid)[0] ?? refuse('model.err.gone'));
    for (const id of ids) {
      if (priority !== null) w.upsertPset(id, PRIORITY_PSET, [[ROW, 'IFCREAL', held(priority)]]);
      else {
        const set = w.own(id, PRIORITY_PSET);
        if (set) w.dropProduct([set.def]);
      }
    }
    return { id: ids[0] ?? null, ids };
  });

/// Sets a category's priority for the project; null gives back the built-in one.
export const setCategoryPriority = (category: CutCategory, priority: number | null) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) return refuse('views.err.noproject');
    w.upsertPset(project, PRIORITY_PSET, [[category, 'IFCREAL', priority === null ? -1 : held(priority)]]);
    return { id: project, ids: [] };
  });
