/// Everything that changes the families of a model, each as one undo step. What is refused changes nothing. Keys come
/// from the operation's own GlobalIds, so that a redo makes the same family again.

import { refuse } from '../../base/refusal';
import { boundsOf, defaultSizeName, evaluateFamily, FORMAT, instanceValues, LIMITS, readFamily, sizeKey, sizeValues, type FamilyRecipe, type Said, type Value, type Values } from '../../engines/family';
import { numberCreated } from '../model/element-numbers';
import { readLevels } from '../model/levels';
import { pinGuard } from '../model/pins';
import { DOOR_TYPES, openingType, WINDOW_TYPES } from '../walls/openings/opening-types';
import { addOpening, updateOpening, type OpeningSpec } from '../walls/openings/opening-writer';
import { storeyId } from '../write/elements';
import { val } from '../write/lines';
import { op, type Operation, type OpResult } from '../write/operation';
import { retype } from '../write/retype';
import { line as oneLine } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import { addFamilyElement, INSTANCE_PSET, reshape, standing } from './family-elements';
import { regenFamilyOpenings } from './family-openings';
import {
  DETAIL_CHOICES, DETAIL_PSET, elementsOfType, evalCtx, familyFor, familyGroups, nameSize, rebuildSize, refuseSaid, saidText, sizeByGuid, sizeOfType, sizesOf, sizeTypeFor, storeFamily,
  type FamilyGroup, type SizeType,
} from './family-store';
import { categoryFor, categoryOf, hostingOf, readHost, resolveHost, storeyScene, writeHost, type HostKind, type HostMode } from './hosts';
import { sizesFromCsv } from './size-table';
import './on-walls';
import { isStarter } from './starters';

type Made = Operation<OpResult & { made: Map<string, number> }>;

export const newKey = (w: ModelWriter): string => `fam-${String(val(w.guid()))}`;
const recipeOf = (w: ModelWriter, key: string): FamilyRecipe => familyFor(w, key) ?? refuse('fam.err.nofamily', { name: key });
/**
 * Stricter than recipeOf: the family must have a group in this model with a recipe, since callers
 * also need the group's line and name.
 */
const groupOf = (w: ModelWriter, key: string): FamilyGroup & { fam: FamilyRecipe } => {
  const group = familyGroups(w).get(key);
  return group?.fam ? { ...group, fam: group.fam } : refuse('model.err.gone');
};
/**
 * A recipe from outside passes here before it is stored. When it can't be read, just the first
 * error is told.
 */
const checked = (raw: unknown): FamilyRecipe => {
  const { family, errors } = readFamily(raw);
  return family ?? refuseSaid(errors[0]);
};
/**
 * A name that is empty once brought to one line is refused.
 */
const named = (name: string): string => oneLine(name, LIMITS.name) || refuse('fam.err.name');
const nothing = { id: null, ids: [] };

// Families

/// What a new family begins with: its sizes, and one solid that fills them.
export function blankRecipe(key: string, name: string, categoryKey = 'generic'): FamilyRecipe {
  // An unknown category falls back to the generic one.
  const { key: category, kind, hosting, ifc: [cls, predefined] } = categoryOf(categoryKey) ?? categoryOf('generic')!;
  const hosted = hosting === 'wall';
  const base = kind === 'window' ? WINDOW_TYPES[0] : DOOR_TYPES[0];
  const sizes = hosted ? { Width: base.width, Height: base.height } : { Width: 600, Depth: 600, Height: kind === 'fixture' ? 400 : 750 };
  // Corners are formulas, so the box follows the sizes. At Width 600, Depth 600 and Height 750 a
  // free one runs from -300 to 300 in x, 0 to 600 in y and 0 to 750 in z. A hosted one starts at x
  // 0 and is 40 thick around y 0.
  const corners = hosted
    ? { x0: '0', y0: '-20', z0: '0', x1: 'Width', y1: '20', z1: 'Height' }
    : { x0: '-Width / 2', y0: '0', z0: '0', x1: 'Width / 2', y1: 'Depth', z1: 'Height' };
  return {
    format: FORMAT, version: 1, key, name, kind, host: hosted ? 'wall' : 'none', base: hosted ? base.key : '', category,
    ifc: { class: cls, ...(predefined && { predefined }) },
    params: Object.entries(sizes).map(([own, value]) => ({ key: own, kind: 'length', value })),
    solids: [{ id: 's1', op: 'box', style: kind === 'window' ? 'glass' : kind === 'fixture' ? 'white' : 'wood', ...corners }],
    booleans: [],
  };
}

export interface FamilyMade extends OpResult {
  key: string;
}

export const newFamily = ({ name, category }: { name: string; category?: string }): Operation<FamilyMade> =>
  op((w) => {
    const family = checked(blankRecipe(newKey(w), named(name), category));
    storeFamily(w, family);
    // Given no values, so the family has one size at its defaults and can be placed at once. It
    // comes after the store because a size belongs to a stored family.
    sizeTypeFor(w, family, {});
    return { ...nothing, key: family.key };
  });

export const duplicateFamily = (key: string, { name = '' } = {}): Operation<FamilyMade> =>
  op((w) => {
    // Without the starter mark, the copy of a starter is an ordinary family of the model.
    const { starter: _, revision: __, ...recipe } = recipeOf(w, key);
    // The name is cut by 4 to leave room for " (2)" within the limit.
    const copy = { ...recipe, key: newKey(w), name: name.trim().slice(0, LIMITS.name) || `${recipe.name.slice(0, LIMITS.name - 4)} (2)` };
    storeFamily(w, copy);
    const sizes = sizesOf(w, key);
    for (const size of sizes) sizeTypeFor(w, copy, size.values, { name: size.name });
    // A source without sizes still gives a copy that has one.
    if (!sizes.length) sizeTypeFor(w, copy, {});
    return { ...nothing, key: copy.key };
  });

/// The families inside a family, directly and through others.
function insides(w: ModelWriter, family: Pick<FamilyRecipe, 'parts'>, found = new Set<string>()): Set<string> {
  // The set is both the result and the record of what was visited, and a key goes in before its
  // parts are walked, so a cycle ends. The start isn't put in beforehand: finding its own key in
  // the result is how saveFamily and takeIn notice a cycle.
  for (const { family: key } of family.parts ?? []) {
    if (found.has(key)) continue;
    found.add(key);
    const inner = familyFor(w, key);
    if (inner) insides(w, inner, found);
  }
  return found;
}

/// The families that hold a family, directly and through others.
export const dependentsOf = (w: ModelWriter, key: string): string[] =>
  [...familyGroups(w).values()].flatMap(({ key: other, fam }) => (other !== key && fam && insides(w, fam).has(key) ? [other] : []));

/**
 * What the new recipe alone can't tell: which old key a parameter had, and which sizes get other
 * values with it.
 */
export interface FamilyEdits {
  renamed?: readonly (readonly [from: string, to: string])[]; // parameters that were given other keys
  sizes?: readonly { guid: string; values: Values }[]; // those that were given other values
}

/// Stores an edited recipe. Its sizes, and all elements, take the new shape.
export const saveFamily = (recipe: FamilyRecipe, { renamed = [], sizes: changed = [] }: FamilyEdits = {}): Operation<OpResult> =>
  op((w) => {
    const family = checked(recipe);
    // The parts come from the edited recipe, the rest from the model. A chair that is given a desk
    // as a part is refused if that desk holds the chair.
    if (insides(w, family).has(family.key)) refuse('fam.err.nestcycle', { name: family.name });
    // Read before the store, which replaces the name that follow needs to recognise elements
    // called after the family.
    const old = familyGroups(w).get(family.key);
    // Brings a size's stored values under the new parameter keys. Without it, a renamed parameter
    // would lose its value in each size and fall back to the default.
    const carried = (values: Values): Values => {
      const next: Record<string, Value> = { ...values };
      for (const [from, to] of renamed) {
        // A size that holds no value under the old key has nothing to move.
        if (!Object.hasOwn(next, from)) continue;
        next[to] = next[from];
        delete next[from];
      }
      return sizeValues(family, next);
    };
    const sizes = sizesOf(w, family.key).map((size): SizeType => {
      // These are the size's values under the new keys but before the edits. The default name is
      // worked out from them to tell whether the size was named by its measures, and then again
      // from the edited values.
      const before = carried(size.values);
      const values = sizeValues(family, { ...before, ...changed.find(({ guid }) => guid === size.guid)?.values });
      // a size that was called by its measures still is
      const name = size.name === defaultSizeName(family, before) ? defaultSizeName(family, values) : size.name;
      return { ...size, name, values };
    });
    // Compares final values, so two sizes that swap 600 and 800 in one save pass, while changing
    // 600 to 800 beside an untouched 800 is refused. Sizes that weren't edited aren't the start of
    // a comparison.
    for (const { guid } of changed) {
      const own = sizes.find((size) => size.guid === guid);
      const twin = own && sizes.find((size) => size !== own && sizeKey(family, size.values) === sizeKey(family, own.values));
      if (twin) refuse('fam.err.samesize', { name: twin.name });
    }
    const ctx = evalCtx(w);
    // The edited recipe isn't stored yet, so a lookup of its key has to be answered with it
    // instead of the model's version.
    const inner = { ...ctx, family: (key: string) => (key === family.key ? family : (ctx.family?.(key) ?? null)) };
    // Evaluates the sizes before anything is written. A family without sizes is tried once at its
    // defaults.
    for (const size of sizes.length ? sizes : [{ name: family.name, values: {} }]) checkAt(evaluateFamily(family, size.values, inner).error, size.name);
    storeFamily(w, family, { update: true });
    // The types get their new shapes before follow goes to the elements, since most elements
    // merely show the shape of their type.
    for (const size of sizes) rebuildSize(w, family, size);
    const ids = follow(w, family, old?.name);
    // Families that hold this one are built from its recipe, so they come after the store and take
    // a fresh context. If one of their sizes fails with the new recipe, the whole save is refused.
    for (const key of dependentsOf(w, family.key)) {
      const outer = familyFor(w, key)!;
      for (const size of sizesOf(w, key)) {
        checkAt(evaluateFamily(outer, size.values, evalCtx(w)).error, `${outer.name} ${size.name}`);
        rebuildSize(w, outer, size);
      }
      ids.push(...follow(w, outer));
    }
    return { id: ids[0] ?? null, ids };
  });

/**
 * Turns an evaluation error into a refusal that names the size it happened at; null passes.
 */
function checkAt(error: Said | null, size: string): void {
  if (error) refuse('fam.err.atsize', { size, why: saidText(error) });
}

/// Brings the elements of a family up to date. One that was called as the family was gets its new name.
function follow(w: ModelWriter, family: FamilyRecipe, oldName = family.name): number[] {
  // The ids are those of elements in walls too, although these are rebuilt together further down
  // and not one by one.
  const ids = sizesOf(w, family.key).flatMap((size) => {
    const own = elementsOfType(w, size.id);
    if (family.host !== 'wall') for (const id of own) reshape(w, id, family, size);
    return own;
  });
  // Openings are written again with their walls at hand, in one go for the family.
  if (family.host === 'wall') regenFamilyOpenings(w, family.key);
  if (oldName !== family.name) {
    for (const id of ids) {
      const line = w.touch(id);
      const [name, type] = [val(line.Name), val(line.ObjectType)];
      // Name and ObjectType are judged apart. When "Desk" becomes "Table", an element named "Desk
      // 4" keeps its name but gets the new ObjectType if that was "Desk".
      w.write({ ...line, ...(name === oldName && { Name: w.L(family.name) }), ...(type === oldName && { ObjectType: w.L(family.name) }) });
    }
  }
  return ids;
}

export const renameFamily = (key: string, name: string): Operation<OpResult> =>
  op((w) => {
    const { fam, id, name: old } = groupOf(w, key);
    const family = { ...fam, name: named(name) };
    storeFamily(w, family, { update: true });
    // Types are named again before the elements follow; their values stay as they are.
    for (const size of sizesOf(w, key)) nameSize(w, family, size);
    const ids = follow(w, family, old);
    // id is the family's own group, ids are the elements that may have changed.
    return { id, ids };
  });

export const removeFamily = (key: string): Operation<OpResult> =>
  op((w) => {
    // Looks the group up directly, not through groupOf, so that a family whose recipe can't be had
    // can still be removed.
    const group = familyGroups(w).get(key) ?? refuse('fam.err.nofamily', { name: key });
    const sizes = sizesOf(w, key);
    // Both checks come before the drop: a family stays while an element has one of its sizes, or
    // while another family holds it.
    if (sizes.some(({ id }) => elementsOfType(w, id).length)) refuse('fam.err.inuse');
    const [outer] = dependentsOf(w, key);
    if (outer) refuse('fam.err.nested', { family: familyFor(w, outer)?.name });
    w.dropProduct([...sizes.map(({ id }) => id), group.id]);
    return nothing;
  });

// Sizes

export const newSize = (key: string, { name = '', values }: { name?: string; values: Values }): Operation<OpResult & { typeId: number; typeGuid: string }> =>
  op((w) => {
    const family = recipeOf(w, key);
    // Sizes differ by values, not by names, so a second one with equal values is refused whatever
    // it is called. importSizes skips such rows instead.
    const known = sameSize(w, family, values);
    if (known) refuse('fam.err.samesize', { name: known.name });
    const { id, guid } = sizeTypeFor(w, family, values, { name: oneLine(name, LIMITS.name) });
    return { ...nothing, typeId: id, typeGuid: guid };
  });

const sameSize = (w: ModelWriter, family: FamilyRecipe, values: Values): SizeType | undefined => {
  const wanted = sizeKey(family, values);
  return sizesOf(w, family.key).find((size) => sizeKey(family, size.values) === wanted);
};

export const importSizes = (key: string, text: string): Operation<OpResult & { added: number; skipped: number; notes: Said[] }> =>
  op((w) => {
    const family = recipeOf(w, key);
    const ctx = evalCtx(w);
    // Rows are evaluated while the table is read, so a measure at which the family can't be built
    // counts as an error of the table.
    const { sizes, errors, notes } = sizesFromCsv(family, text, { check: (values) => evaluateFamily(family, values, ctx).error });
    // One bad row refuses the whole table; the message tells the first error and how many there
    // are.
    if (errors.length) refuse('fam.err.csv', { why: saidText(errors[0]), n: errors.length });
    if (!sizes.length) refuse('fam.err.csvempty');
    const known = new Set(sizesOf(w, key).map((size) => sizeKey(family, size.values)));
    let added = 0;
    for (const { name, values } of sizes) {
      const own = sizeKey(family, values);
      if (known.has(own)) continue;
      // Rows join the known ones as they are added, so a repeat within the table is skipped too.
      // Of 5 rows, with one already in the model and one repeated, 3 are added and 2 skipped.
      known.add(own);
      sizeTypeFor(w, family, values, { name });
      added++;
    }
    return { ...nothing, added, skipped: sizes.length - added, notes };
  });

const sizeNamed = (w: ModelWriter, guid: string): { family: FamilyGroup & { fam: FamilyRecipe }; size: SizeType } => {
  const found = sizeByGuid(w, guid) ?? refuse('fam.err.nosize');
  return { size: found.size, family: groupOf(w, found.family.key) };
};

export const renameSize = (guid: string, name: string): Operation<OpResult> =>
  op((w) => {
    const { family, size } = sizeNamed(w, guid);
    nameSize(w, family.fam, { ...size, name: named(name) });
    return { id: size.id, ids: elementsOfType(w, size.id) };
  });

export const removeSizes = (guids: readonly string[]): Operation<OpResult> =>
  op((w) => {
    // The sizes are looked up before any is dropped, and one that is in use refuses the whole
    // call. The last size may go: saveFamily and duplicateFamily handle a family without sizes.
    const ids = guids.map((guid) => sizeNamed(w, guid).size.id);
    if (ids.some((id) => elementsOfType(w, id).length)) refuse('fam.err.inuse');
    w.dropProduct(ids);
    return nothing;
  });

export const setFamilyDetail = (level: string): Operation<OpResult> =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    // Refused for a level that isn't among the choices, or in a file without a project to keep it
    // on.
    if (project === undefined || !DETAIL_CHOICES.some((each) => each === level)) refuse('fam.err.detail');
    // Written before the sizes are rebuilt, because the rebuild isn't handed the level.
    w.upsertPset(project, DETAIL_PSET, [['Level', 'IFCLABEL', level]]);
    const ids = [...familyGroups(w).values()].flatMap(({ key, fam }) => {
      if (!fam) return [];
      for (const size of sizesOf(w, key)) rebuildSize(w, fam, size);
      return follow(w, fam);
    });
    return { id: ids[0] ?? null, ids };
  });

// Elements

export interface FamilySpec {
  storey: string; // GlobalId
  family: string;
  typeGuid?: string; // of the size; without one the values say which
  values?: Values;
  x: number; // mm in the storey's plan
  y: number;
  rot?: number; // degrees
  hosting?: { mode: HostMode; host?: string };
}

const sizeWanted = (w: ModelWriter, family: FamilyRecipe, { typeGuid, values = {} }: Pick<FamilySpec, 'typeGuid' | 'values'>): SizeType => {
  // A typeGuid that is unknown or belongs to another family doesn't count; the values then decide,
  // and sizeTypeFor provides the type.
  const known = typeGuid ? sizeByGuid(w, typeGuid) : null;
  return known?.family.key === family.key ? known.size : sizeTypeFor(w, family, values);
};

/**
 * Stands one element: size, storey, host, height, then the element itself, its host record and its
 * number. Wall families are refused, as they need an opening; placeFamilyOpening is their way in.
 */
function place(w: ModelWriter, spec: FamilySpec): number {
  const family = recipeOf(w, spec.family);
  if (family.host === 'wall') refuse('fam.err.wall', { name: family.name });
  const size = sizeWanted(w, family, spec);
  const storey = storeyId(w, spec.storey);
  const { prefer, height } = categoryFor(family);
  const mode = spec.hosting?.mode ?? (hostingOf(family) as HostMode);
  // On a level or free there is nothing to look for, so the scene isn't gathered.
  const scene = mode === 'level' || mode === 'free' ? [] : storeyScene(w, storey);
  const { x, y, z, rot, record } = resolveHost(scene, [spec.x, spec.y], mode, { host: spec.hosting?.host, prefer, height, turn: spec.rot ?? 0 });
  // A thing made for ceilings that finds none hangs at the storey's height, or at the resolved z
  // if that level isn't listed.
  const top = prefer === 'ceiling' && record?.kind !== 'ceiling' ? (readLevels(w).find((level) => level.id === storey)?.height ?? z) : z;
  // Elements stand by their foot, so one that hangs is lowered by its own reach: under 2700, a
  // lamp that reaches up 300 is put at 2400. Other modes than "face" take z as it comes.
  const id = addFamilyElement(w, family, size, { storey, at: [x, y], z: prefer === 'ceiling' && mode === 'face' ? top - hangsBy(family, size, w) : z, rot });
  writeHost(w, id, record);
  numberCreated(w, { created: [id] });
  return id;
}

/// How far a thing reaches up that hangs by its top.
const hangsBy = (family: FamilyRecipe, { values }: SizeType, w: ModelWriter): number => boundsOf(evaluateFamily(family, values, evalCtx(w)))?.[5] ?? 0;

export const placeFamily = (spec: FamilySpec): Made => placeFamilies([spec]);
export const placeFamilies = (specs: readonly FamilySpec[]): Made => {
  // Copied when the operation is made, so that what a caller later does to its own objects can't
  // change a run or a redo.
  const given = structuredClone(specs);
  return op((w) => {
    const ids = given.map((spec) => place(w, spec));
    // id is the last one placed, or null for an empty list.
    return { id: ids.at(-1) ?? null, ids };
  });
};

export interface FamilyOpeningSpec extends Pick<OpeningSpec, 'wall' | 'offset' | 'sill' | 'face' | 'hand'> {
  family: string;
  typeGuid?: string;
  values?: Values;
}

/// Sets a door or window of a family into a wall.
export const placeFamilyOpening = (spec: FamilyOpeningSpec): Made => {
  const given = structuredClone(spec);
  return op((w) => {
    const family = recipeOf(w, given.family);
    // The counterpart of the check in place: here a family must belong in a wall.
    if (family.host !== 'wall') refuse('fam.err.nowall', { name: family.name });
    const size = sizeWanted(w, family, given);
    const { wall, offset, sill, face, hand } = given;
    const opening = { wall, offset, sill, face, hand, typeKey: baseOf(family), width: Number(size.values.Width), height: Number(size.values.Height) };
    // The typeId ties the opening to the chosen size, so that sizeFor finds it again as long as
    // its values match.
    const { id } = addOpening(w, { ...opening, family: family.key, values: size.values, sizeName: size.name, library: { typeId: size.id } });
    w.write({ ...w.touch(id), Name: w.L(family.name), ObjectType: w.L(family.name) });
    return { id, ids: [id] };
  });
};

/**
 * A base that is empty or unknown falls back to the first window or door type, by the family's
 * kind.
 */
export const baseOf = ({ base, kind }: Pick<FamilyRecipe, 'base' | 'kind'>): string => (openingType(base) ?? (kind === 'window' ? WINDOW_TYPES : DOOR_TYPES)[0]).key;

interface Found {
  id: number;
  family: FamilyRecipe;
  size: SizeType;
}

/// An element of a family, or null for anything else.
function elementNamed(w: ModelWriter, guid: string): Found | null {
  const id = w.productByGuid(guid);
  const type = id === null ? null : w.typeOf(id);
  const found = type === null ? null : sizeOfType(w, type);
  // The way goes from the element to its type and from there to a size. It ends in null for an
  // unknown GlobalId, an element without a type, a type that is no family size, and a family
  // without a recipe.
  return id !== null && found?.family.fam ? { id, family: found.family.fam, size: found.size } : null;
}
const elementsNamed = (w: ModelWriter, guids: readonly string[]): Found[] => {
  // GlobalIds that lead to no family element are passed over; the refusal comes when none is left.
  // Callers may therefore rely on a first entry.
  const found = guids.flatMap((guid) => elementNamed(w, guid) ?? []);
  if (!found.length) refuse('fam.err.noelement');
  // Pins are checked for the whole list before the caller changes any element.
  for (const { id } of found) pinGuard(w, id);
  return found;
};

function giveSize(w: ModelWriter, { id }: Found, family: FamilyRecipe, size: SizeType): void {
  // The type has to change first, and then reshape finds that the element still shows the old
  // type's shape. Values of its own stay and go over the new size's.
  retype(w, id, size.id);
  reshape(w, id, family, size);
}

/**
 * Width and Height go in twice, because sizeFor takes the opening's own width and height over
 * those among the values.
 */
const openingChange = ({ key }: FamilyRecipe, values: Values) => ({ family: key, values: { ...values }, width: Number(values.Width), height: Number(values.Height) });

/// Gives elements a size at these values. Only the family of the first of them changes: a desk picked with a chair stays
/// a desk. Doors and windows go before anything else.
export const resizeFamilyElements = (guids: readonly string[], values: Values): Operation<OpResult> => {
  const given = { ...values };
  return op((w) => {
    const all = elementsNamed(w, guids);
    // An element in a wall is preferred over an earlier one that isn't; its family decides which
    // others change.
    const first = all.find(({ family }) => family.host === 'wall') ?? all[0];
    const own = all.filter(({ family }) => family.key === first.family.key);
    for (const element of own) {
      // Values that aren't given stay as each element's size has them: Width 900 on a door of 800
      // by 2100 asks for 900 by 2100.
      const next = sizeValues(element.family, { ...element.size.values, ...given });
      // An opening isn't given a type here: the hook in family-openings picks the size from the
      // new measures. Other elements get theirs directly.
      if (element.family.host === 'wall') updateOpening(w, w.guidOf(element.id)!, openingChange(element.family, next));
      else giveSize(w, element, element.family, sizeTypeFor(w, element.family, next));
    }
    return { id: first.id, ids: own.map(({ id }) => id) };
  });
};

export const setFamilySize = (guids: readonly string[], typeGuid: string): Operation<OpResult> =>
  op((w) => {
    const { family, size } = sizeNamed(w, typeGuid);
    const hosted = family.fam.host === 'wall';
    // This may move an element to another family, but not between wall and floor: those hosted
    // otherwise than the size's family are left out. If none remain, id is null.
    const own = elementsNamed(w, guids).filter((element) => (element.family.host === 'wall') === hosted);
    for (const element of own) {
      if (hosted) updateOpening(w, w.guidOf(element.id)!, openingChange(family.fam, size.values));
      else giveSize(w, element, family.fam, size);
    }
    return { id: own[0]?.id ?? null, ids: own.map(({ id }) => id) };
  });

export const setFamilyInstance = (guids: readonly string[], values: Values): Operation<OpResult> => {
  const given = { ...values };
  return op((w) => {
    const all = elementsNamed(w, guids);
    for (const { id, family, size } of all) {
      const stored = w.readPset(id, INSTANCE_PSET)?.Values;
      // Given values go over the stored ones, so setting one parameter keeps the rest.
      // instanceValues then fits the result to the family's parameters.
      const own = instanceValues(family, { ...instanceOf(stored), ...given });
      // An opening takes the values through its record, which decides whether it gets a shape of
      // its own.
      if (family.host === 'wall') updateOpening(w, w.guidOf(id)!, { instance: own });
      w.upsertPset(id, INSTANCE_PSET, [['Values', 'IFCTEXT', JSON.stringify(own)]]);
      // Must come after the set is written, since reshape reads the values from it.
      if (family.host !== 'wall') reshape(w, id, family, size);
    }
    return { id: all[0].id, ids: all.map(({ id }) => id) };
  });
};

function instanceOf(text: unknown): Values {
  try {
    return JSON.parse(String(text ?? '{}')) as Values;
  } catch {
    // Text that doesn't parse counts as no values, so an element with a damaged set can still be
    // given new ones.
    return {};
  }
}

/**
 * What is left out stays as it is. A 0 is a real value.
 */
export interface Moves {
  x?: number;
  y?: number;
  rot?: number;
}
export const moveFamilyElement = (guid: string, { x, y, rot }: Moves): Operation<OpResult> =>
  op((w) => {
    const [{ id }] = elementsNamed(w, [guid]);
    const now = standing(w, id) ?? refuse('fam.err.noelement');
    const next = { x: x ?? now.x, y: y ?? now.y, rot: rot ?? now.rot };
    // The height isn't changed by a move, so z is passed on as it was.
    w.movePlacement(now.lp, next.x, next.y, now.z, next.rot);
    const host = readHost(w, id);
    if (host) {
      // it keeps its host as long as that is still there
      const { record } = resolveHost(storeyScene(w, now.storey), [next.x, next.y], host.mode, { host: host.host, height: now.z, turn: next.rot });
      // The host's record is renewed for the new position, but dz, the offset in height, is
      // carried over because the element keeps its height. Without a host found, null is passed
      // on.
      writeHost(w, id, record && { ...record, local: { ...record.local, dz: host.local.dz } });
    }
    return { id, ids: [id] };
  });

export interface Rehosting {
  mode?: HostMode;
  host?: string;
  point?: readonly [number, number];
  height?: number;
  prefer?: HostKind;
}

/// Puts elements on a new host. The first goes to the point, the others keep their distance from it.
export const rehostFamilyElements = (guids: readonly string[], { mode = 'face', host, point, height, prefer }: Rehosting = {}): Operation<OpResult> =>
  op((w) => {
    // Takes any product that has a standing, not just elements of families. Others are passed
    // over, and an empty result isn't refused.
    const all = guids.flatMap((guid) => {
      const id = w.productByGuid(guid);
      const now = id === null ? null : standing(w, id);
      return now && id !== null ? [{ id, now }] : [];
    });
    const [first] = all;
    // With the first at (1000, 0) and a point at (1500, 200), everything shifts by (500, 200).
    // Without a point the elements are resolved where they stand.
    const by = point && first ? [point[0] - first.now.x, point[1] - first.now.y] : [0, 0];
    for (const { id, now } of all) {
      pinGuard(w, id);
      const upright = mode === 'vertical';
      // On an upright face the search starts at 1200 mm unless a height is given, and the old turn
      // isn't passed on. Otherwise the element's present height and turn are the start.
      const { x, y, z, rot, record } = resolveHost(storeyScene(w, now.storey), [now.x + by[0], now.y + by[1]], mode, { host, prefer, height: height ?? (upright ? 1200 : now.z), turn: upright ? 0 : now.rot });
      w.movePlacement(now.lp, x, y, z, rot);
      writeHost(w, id, record);
    }
    return { id: first?.id ?? null, ids: all.map(({ id }) => id) };
  });

export const renameElement = (guid: string, name: string): Operation<OpResult> =>
  op((w) => {
    const id = w.productByGuid(guid) ?? refuse('fam.err.noelement');
    // An IFC label holds at most 255 characters.
    const text = oneLine(name, 255) || refuse('fam.err.name');
    w.write({ ...w.touch(id), Name: w.L(text) });
    return { id, ids: [id] };
  });

// Families that come from elsewhere

/// Takes families in with those that they bring. One whose key is taken gets another.
export const importFamilies = (recipes: readonly unknown[]): Operation<OpResult & { keys: string[] }> => {
  const given = structuredClone(recipes);
  return op((w) => {
    const keys = given.map((recipe) => {
      const { uses } = recipe as Partial<FamilyRecipe>;
      // Limits how many brought families are looked at, however long the list in the file is.
      for (const inner of (Array.isArray(uses) ? uses : []).slice(0, LIMITS.parts * LIMITS.depth)) {
        const key = typeof inner?.key === 'string' ? inner.key : '';
        // A family that the model already has is kept and not replaced. The others go in under
        // their own keys, since the parts of the outer recipe refer to them by key, and before it,
        // so that it can be evaluated.
        if (key && !isStarter(key) && !familyGroups(w).has(key)) takeIn(w, { ...inner, uses: undefined }, key);
      }
      return takeIn(w, recipe);
    });
    return { ...nothing, keys };
  });
};
export const importFamily = (recipe: unknown): Operation<OpResult & { keys: string[] }> => importFamilies([recipe]);

function takeIn(w: ModelWriter, raw: unknown, wanted = ''): string {
  // Marks from the source are dropped, and uses as well, because importFamilies has already dealt
  // with them.
  const { sizes = [], uses: _uses, starter: _starter, revision: _revision, ...recipe } = checked(raw);
  const taken = isStarter(recipe.key) || familyGroups(w).has(recipe.key);
  // A wanted key wins, as the caller has checked that it is free. Otherwise a key that a starter
  // or a family of the model has is replaced by a new one.
  const family: FamilyRecipe = { ...recipe, key: wanted || (taken ? newKey(w) : recipe.key) };
  if (insides(w, family).has(family.key)) refuse('fam.err.nestcycle', { name: family.name });
  // A recipe without sizes gets one at its defaults.
  const all = sizes.length ? sizes : [{ name: '', values: {} }];
  // Each size is evaluated before the store, so a family that can't be built at one of them isn't
  // taken in.
  for (const { name, values } of all) checkAt(evaluateFamily(family, values, evalCtx(w)).error, name || family.name);
  storeFamily(w, family);
  for (const { name, values } of all) sizeTypeFor(w, family, values, { name });
  return family.key;
}
