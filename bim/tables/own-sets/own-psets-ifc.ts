/// A project's own property sets in its file. The list stands with the project; every element has the values in
/// a set of its own, so that typing one never changes another's.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { NamedSet, ModelWriter } from '../../write/writer';
import { cleanOwnSets, same, type Change, type FieldKind, type FieldValue, type Holder, type OwnSets } from './own-psets';

/**
 * Reading and writing both find the list by these two names, so changing either one leaves the
 * lists in existing projects unread.
 */
const LIST_PSET = 'Orvane_PropertySets';
const LIST_PROP = 'Sets';

export function readList(w: ModelWriter): OwnSets {
  const [project] = w.index.ofType('IFCPROJECT');
  return cleanOwnSets(project === undefined ? null : w.readPset(project, LIST_PSET)?.[LIST_PROP]);
}

export function writeList(w: ModelWriter, list: OwnSets): void {
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) refuse('ops.err.noproject');
  // The whole list is one JSON string. It is written as IFCTEXT because an IFC label holds no more
  // than 255 characters.
  w.upsertPset(project, LIST_PSET, [[LIST_PROP, 'IFCTEXT', JSON.stringify(list)]]);
}

/**
 * Goes through the relations rather than the elements, keeps the sets whose name is in the list,
 * and gathers them by GlobalId. Sets without properties are skipped, so an element holding nothing
 * else isn't a holder.
 */
export function readHolders(w: ModelWriter, { sets }: OwnSets): Holder[] {
  const holders = new Map<string, Holder>();
  if (!sets.length) return [];
  for (const rel of w.index.ofType('IFCRELDEFINESBYPROPERTIES')) {
    const def = w.read.r(rel, 'RelatingPropertyDefinition');
    const own = def !== undefined && sets.find(({ name }) => same(name, w.psetName(def)));
    const values = own && w.propsOf(def);
    if (!values || !Object.keys(values).length) continue;
    for (const id of w.read.refs(w.read.a(rel, 'RelatedObjects'))) {
      const guid = w.guidOf(id);
      if (!guid) continue;
      const holder = holders.get(guid) ?? { guid, sets: {} };
      holders.set(guid, holder);
      // The key is the list's spelling of the set, not the file's, so callers can look it up by
      // the list's name. Property names stay as the file has them and still need `same`. Values
      // that are arrays become null.
      holder.sets[own.name] = Object.fromEntries(Object.entries(values).map(([name, { value }]) => [name, Array.isArray(value) ? null : value]));
    }
  }
  return [...holders.values()];
}

export interface Scope {
  name: string;
  guids: string[];
}

/**
 * Numbers inside names sort by value, so "Type 2" comes before "Type 10".
 */
const collator = new Intl.Collator(undefined, { numeric: true });

/// What a set can be given to at once: the elements of a class, or of a type.
export function readScopes(w: ModelWriter): { categories: Scope[]; types: Scope[] } {
  const categories = new Map<string, string[]>();
  const types = new Map<string, string[]>();
  // Remembers which products passed the first loop, so that the second puts only those into type
  // groups.
  const kept = new Map<number, string>();
  const add = (to: Map<string, string[]>, name: string, guid: string) => {
    const list = to.get(name);
    if (list) list.push(guid);
    else to.set(name, [guid]);
  };
  for (const id of w.file.ofType('IFCPRODUCT', true)) {
    const guid = w.guidOf(id);
    // Storeys, spaces and the like are left out. IFC4 has a wider spatial class above them, which
    // IFC2X3 doesn't know, hence the version check before asking for it.
    if (!guid || w.read.is(id, 'IFCSPATIALSTRUCTUREELEMENT') || (w.v4 && w.read.is(id, 'IFCSPATIALELEMENT'))) continue;
    kept.set(id, guid);
    add(categories, w.file.type(id) ?? '', guid);
  }
  for (const rel of w.index.ofType('IFCRELDEFINESBYTYPE')) {
    const name = (w.read.str(w.read.a(w.read.r(rel, 'RelatingType'), 'Name')) ?? '').trim();
    // Groups go by name, so two types with the same name end up in one scope; a type without a
    // name gives none.
    for (const id of name ? w.read.refs(w.read.a(rel, 'RelatedObjects')) : []) if (kept.has(id)) add(types, name, kept.get(id)!);
  }
  const sorted = (map: Map<string, string[]>) => [...map].map(([name, guids]) => ({ name, guids })).sort((a, b) => collator.compare(a.name, b.name));
  return { categories: sorted(categories), types: sorted(types) };
}

// ---- writing

const typeOf = (kind: FieldKind, value: FieldValue) =>
  ({ text: String(value).length > 255 ? 'IFCTEXT' : 'IFCLABEL', choice: 'IFCLABEL', number: 'IFCREAL', length: 'IFCLENGTHMEASURE', yesno: 'IFCBOOLEAN' })[kind];

/// The element's set as the file spells its name.
function spelled(w: ModelWriter, id: number, name: string): string | undefined {
  return w.defs(id).map(({ def }) => w.psetName(def)).findLast((each) => same(each, name));
}

/// The element's own instance of a set; one that others share is copied first.
function own(w: ModelWriter, id: number, name: string): NamedSet | null {
  const known = spelled(w, id, name);
  return known === undefined ? null : w.own(id, known);
}

/**
 * Changes run in the order given, and each looks up the element's sets again, so a later change
 * sees what an earlier one did. Unknown GlobalIds are skipped.
 */
export function applyChanges(w: ModelWriter, changes: readonly Change[]): number[] {
  const ids = new Set<number>();
  for (const change of changes) {
    const id = w.productByGuid(change.guid);
    if (id === null) continue;
    ids.add(id);
    if (change.do === 'put') put(w, id, change);
    else {
      const set = own(w, id, change.set);
      if (set) changeSet(w, id, set, change);
    }
  }
  return [...ids];
}

function put(w: ModelWriter, id: number, { set, prop, value, kind }: Extract<Change, { do: 'put' }>): void {
  // An existing set or property keeps its spelling in the file: if `same` matches the given name
  // to one already there, the value goes to that one instead of a second entry beside it.
  const name = spelled(w, id, set);
  const props = Object.keys((name !== undefined && w.readPset(id, name)) || {});
  w.upsertPset(id, name ?? set, [[props.find((each) => same(each, prop)) ?? prop, typeOf(kind, value), value]]);
}

/**
 * Without a property the change concerns the whole set, otherwise one property line in it. The
 * caller passes a set that is already the element's own, so editing it leaves other elements
 * alone.
 */
function changeSet(w: ModelWriter, id: number, { def }: NamedSet, change: Exclude<Change, { do: 'put' }>): void {
  const { prop } = change;
  if (prop === undefined) {
    if (change.do === 'drop') return w.dropProduct([def]);
    if (change.do !== 'rename') return;
    // two sets of one name on an element can't be told apart
    if (!same(change.set, change.to) && spelled(w, id, change.to) !== undefined) refuse('ops.err.elementhas', { name: change.to });
    return w.write({ ...w.touch(def), Name: w.L(change.to) });
  }
  const lines = w.read.refs(w.read.a(def, 'HasProperties'));
  const line = lines.find((each) => same(w.psetName(each), prop));
  if (line === undefined) return;
  // A property's name is an IfcIdentifier in the schema, while a set's name is a label, hence the
  // different wrapping.
  if (change.do === 'rename') return w.write({ ...w.touch(line), Name: w.T('IFCIDENTIFIER', change.to) });
  if (change.do === 'move') {
    // The property line itself is handed to the target set, which is made if the element lacks it.
    // The code below then takes the line out of the old set.
    const target = own(w, id, change.to);
    if (target) w.append(target.def, 'HasProperties', line);
    else w.relateDef(id, w.makeNamed('IFCPROPERTYSET', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(change.to), HasProperties: [w.H(line)] }));
  }
  const left = lines.filter((each) => each !== line);
  // IFC requires a property set to hold at least one property, so the set goes with its last line.
  if (!left.length) return w.dropProduct([def]);
  w.write({ ...w.touch(def), HasProperties: left.map((each) => w.H(each)) });
  // Only a dropped line is deleted; a moved one now belongs to the target set.
  if (change.do === 'drop') w.dropTree(line);
}

/// The list and the elements' sets, as one step.
export const ownSetsOp = (list: OwnSets, changes: readonly Change[]) =>
  op((w) => {
    // The list comes first, so a file without a project refuses before any element is changed.
    writeList(w, list);
    const ids = applyChanges(w, changes);
    return { id: ids[0] ?? null, ids };
  });
