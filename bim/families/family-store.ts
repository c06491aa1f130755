/// How families stand in the model. A family is a group whose property set holds its recipe; each of its sizes is an
/// element type in that group, with the size's values and the shape that every element of the size shows. Another
/// program sees ordinary types and elements.

import {
  defaultSizeName, evaluateFamily, readFamily, sizeKey, sizeParams, sizeValues, WALL,
  type Detail, type EvalContext, type Evaluation, type FamilyRecipe, type Said, type Value, type Values,
} from '../../engines/family';
import { Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { openingType } from '../walls/openings/opening-types';
import { operationAttributes } from '../walls/openings/type-lines';
import { classesFor } from '../write/item-classes';
import { frameRows } from '../write/item-frames';
import type { Row } from '../write/line-writer';
import { refsOf } from '../write/lines';
import { FRAME_PSET } from '../write/placer';
import { parsed, recordOf } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import { representations } from './family-body';
import { FAMILY_OBJECT_TYPE } from './mark';
import { starterRecipe } from './starters';


export const FAMILY_PSET = 'Orvane_Family';
export const SIZE_PSET = 'Orvane_FamilySize';
export const DETAIL_PSET = 'Orvane_FamilyDetail';

const GROUPS = 'IFCRELASSIGNSTOGROUP';
const TYPED = 'IFCRELDEFINESBYTYPE';

export interface FamilyGroup {
  id: number;
  key: string;
  name: string;
  fam: FamilyRecipe | null; // null when the recipe can't be read
  errors: readonly Said[];
  revision: number;
}

export interface SizeType {
  id: number;
  guid: string;
  name: string;
  values: Record<string, Value>;
}

/// What a refusal of the family engine says. Its values may hold another one.
export function saidText({ key, fill }: Said): string {
  return t(key, wordedFill(fill));
}
const wordedFill = (fill: Said['fill']): Said['fill'] =>
  fill && Object.fromEntries(Object.entries(fill).map(([name, value]) => [name, typeof value === 'object' && value !== null && 'key' in value ? saidText(value as Said) : value]));

export function refuseSaid({ key, fill }: Said): never {
  throw new Refusal(key, wordedFill(fill));
}

// Reading

/// Recipes are read once for each text that they had.
const recipes = new Map<string, ReturnType<typeof readFamily>>();
function recipeOf(text: string): ReturnType<typeof readFamily> {
  const known = recipes.get(text);
  if (known) return known;
  const read = readFamily(parsed(text));
  if (recipes.size > 500) recipes.clear();
  recipes.set(text, read);
  return read;
}

/// The families of the model by their keys.
export function familyGroups(w: ModelWriter): ReadonlyMap<string, FamilyGroup> {
  return w.index.derive('families', ['IFCGROUP', 'IFCRELDEFINESBYPROPERTIES', 'IFCPROPERTYSET', 'IFCPROPERTYSINGLEVALUE'], () => {
    const found = new Map<string, FamilyGroup>();
    for (const id of w.index.withText('IFCGROUP', 'ObjectType', FAMILY_OBJECT_TYPE)) {
      const set = w.readPset(id, FAMILY_PSET);
      const key = String(set?.Key ?? '');
      if (!set || !key || found.has(key)) continue;
      const { family, errors } = recipeOf(String(set.Recipe ?? ''));
      const revision = Number(set.Version) || 1;
      const name = w.read.str(w.read.a(id, 'Name')) || family?.name || key;
      found.set(key, { id, key, name, errors, revision, fam: family && { ...family, key, name, revision } });
    }
    return found;
  });
}

/// The recipe of a key: the model's own, else one that every model offers.
export const familyFor = (w: ModelWriter, key: string): FamilyRecipe | null => familyGroups(w).get(key)?.fam ?? starterRecipe(key);

const assignments = (w: ModelWriter, group: number) => w.relationsOf(group, GROUPS, 'RelatingGroup');

/// The sizes of a family that the model has, in the order they were made.
export function sizesOf(w: ModelWriter, key: string): SizeType[] {
  const group = familyGroups(w).get(key);
  if (!group) return [];
  return assignments(w, group.id).flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')).flatMap((id) => sizeOf(w, id, group.fam) ?? []));
}

function sizeOf(w: ModelWriter, id: number, family: FamilyRecipe | null): SizeType | null {
  const set = w.file.has(id) ? w.readPset(id, SIZE_PSET) : null;
  if (!set) return null;
  const values = recordOf(parsed(String(set.Values ?? ''))) as Record<string, Value>;
  return { id, guid: w.guidOf(id) ?? '', name: String(set.Name ?? ''), values: family ? sizeValues(family, values) : values };
}

/// The family and the size of a type, or null for any other type.
export function sizeOfType(w: ModelWriter, type: number): { family: FamilyGroup; size: SizeType } | null {
  for (const relation of w.relationsOf(type, GROUPS, 'RelatedObjects')) {
    const group = w.read.r(relation, 'RelatingGroup');
    const family = [...familyGroups(w).values()].find(({ id }) => id === group);
    const size = family && sizeOf(w, type, family.fam);
    if (size) return { family, size };
  }
  return null;
}

export const sizeByGuid = (w: ModelWriter, guid: string): { family: FamilyGroup; size: SizeType } | null =>
  w.index.withGuid(guid).flatMap((id) => (w.read.is(id, 'IFCTYPEOBJECT') ? (sizeOfType(w, id) ?? []) : []))[0] ?? null;

export const elementsOfType = (w: ModelWriter, type: number): number[] => w.relationsOf(type, TYPED, 'RelatingType').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))).filter((id) => w.file.has(id));

export const DETAIL_CHOICES = ['auto', 'coarse', 'medium', 'fine'] as const;

export function familyDetail(w: ModelWriter): Detail | 'auto' {
  const [project] = w.index.ofType('IFCPROJECT');
  const level = project === undefined ? null : w.readPset(project, DETAIL_PSET)?.Level;
  return DETAIL_CHOICES.find((each) => each === level) ?? 'auto';
}

/// What a family is evaluated with in this model.
export const evalCtx = (w: ModelWriter, wallThickness = WALL): EvalContext => ({ wallThickness, detail: familyDetail(w), family: (key) => familyFor(w, key) });

// Writing

const familyRows = ({ key, category, kind, ...rest }: FamilyRecipe, revision: number): Row[] => {
  const { sizes: _sizes, uses: _uses, revision: _revision, ...kept } = { key, category, kind, ...rest };
  return [['Key', 'IFCIDENTIFIER', key], ['Category', 'IFCLABEL', category || kind], ['Version', 'IFCINTEGER', revision], ['Recipe', 'IFCTEXT', JSON.stringify(kept)]];
};

/// Makes sure that the model has a family and gives its group. With `update` a known one gets the recipe.
export function storeFamily(w: ModelWriter, family: FamilyRecipe, { update = false } = {}): number {
  const known = familyGroups(w).get(family.key);
  if (!known) {
    const id = w.makeNamed('IFCGROUP', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(family.name), ObjectType: w.L(FAMILY_OBJECT_TYPE) });
    w.relate(id, w.pset(FAMILY_PSET, familyRows(family, 1)));
    return id;
  }
  if (!update) return known.id;
  w.upsertPset(known.id, FAMILY_PSET, familyRows(family, known.revision + 1));
  if (known.name !== family.name) w.write({ ...w.touch(known.id), Name: w.L(family.name) });
  return known.id;
}

/// A family at a size, or the refusal that says why there is none.
export function built(family: FamilyRecipe, values: Values, ctx: EvalContext): Evaluation {
  const ev = evaluateFamily(family, values, ctx);
  return ev.error ? refuseSaid(ev.error) : ev;
}

const sizeRows = (name: string, values: Values): Row[] => [['Name', 'IFCLABEL', name], ['Values', 'IFCTEXT', JSON.stringify(values)]];
const typeName = (family: Pick<FamilyRecipe, 'name'>, size: string) => (size === family.name ? size : `${family.name} ${size}`);

/// The type of a size, found or made.
export function sizeTypeFor(w: ModelWriter, family: FamilyRecipe, given: Values, { name = '' } = {}): SizeType {
  const group = storeFamily(w, family);
  const values = sizeValues(family, given);
  const key = sizeKey(family, values);
  const known = sizesOf(w, family.key).find((size) => sizeKey(family, size.values) === key);
  if (known) return known;

  const ev = built(family, values, evalCtx(w));
  const size = name || freeSizeName(w, family, values);
  const { type } = classesFor({ ifc: { predefined: '', ...family.ifc }, category: '' }, w.schema, w.file.schema);
  const base = openingType(family.base);
  const sets = [w.pset(SIZE_PSET, sizeRows(size, values)), ...(family.host === 'wall' ? [w.pset(FRAME_PSET, openingFrame(values, ev))] : [])];
  const id = w.makeNamed(type, {
    ...w.typeDefaults(type, { ifc: { predefined: '', ...family.ifc } }),
    ...(base && operationAttributes(w, type, base, true)),
    GlobalId: w.guid(),
    OwnerHistory: w.ownerHistory(),
    Name: w.L(typeName(family, size)),
    ElementType: w.L(family.name),
    HasPropertySets: sets.map((set) => w.H(set)),
    RepresentationMaps: representations(w, ev, family).map((shape) => w.H(w.mapOf(shape))),
  });
  const [relation] = assignments(w, group);
  if (relation !== undefined) w.append(relation, 'RelatedObjects', id);
  else w.makeNamed(GROUPS, { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: [w.H(id)], RelatingGroup: w.H(group) });
  return { id, guid: w.guidOf(id) ?? '', name: size, values };
}

/// The usual name of a size; where another has it, one that says all its lengths.
function freeSizeName(w: ModelWriter, family: FamilyRecipe, values: Values): string {
  const taken = new Set(sizesOf(w, family.key).map(({ name }) => name));
  const usual = defaultSizeName(family, values);
  if (!taken.has(usual)) return usual;
  const whole = sizeParams(family).filter(({ kind }) => kind === 'length').map(({ key }) => Math.round(Number(values[key]))).join(' × ') || usual;
  for (let n = 1; ; n++) {
    const name = n > 1 ? `${whole} (${n})` : whole;
    if (!taken.has(name)) return name;
  }
}

/// A door or window fills its opening from its start edge, in the middle of the wall. One that the opening outgrew is
/// stretched until it has its own size again.
function openingFrame({ Width, Height }: Values, ev: Evaluation): Row[] {
  const depth = Math.max(1, ...[...ev.solids.values()].flatMap((solid) => (solid.op === 'box' ? [solid.box[4] - solid.box[1]] : [])));
  return frameRows({ turn: 0, dx: 0, dy: 0, dz: 0, width: Number(Width), depth, height: Number(Height) }, ['x', 'z']);
}

/// Writes the shape of a size again. Every element that shows it follows, since it is the type's.
export function rebuildSize(w: ModelWriter, family: FamilyRecipe, { id, values, name }: SizeType): void {
  const ev = built(family, values, evalCtx(w));
  const maps = new Map(w.read.refs(w.read.a(id, 'RepresentationMaps')).map((map) => [identifierOf(w, w.read.r(map, 'MappedRepresentation')), map]));
  const added: number[] = [];
  for (const shape of representations(w, ev, family)) {
    const map = maps.get(identifierOf(w, shape));
    if (map === undefined) added.push(w.mapOf(shape));
    else {
      const line = w.touch(map);
      const old = refsOf(line.MappedRepresentation);
      w.write({ ...line, MappedRepresentation: w.H(shape) });
      for (const each of old) w.dropTree(each);
    }
  }
  if (added.length) w.append(id, 'RepresentationMaps', ...added);
  if (family.host === 'wall') w.upsertPset(id, FRAME_PSET, openingFrame(values, ev));
  nameSize(w, family, { id, name, values });
}

const identifierOf = (w: ModelWriter, shape: number | undefined) => w.read.str(w.read.a(shape, 'RepresentationIdentifier')) ?? '';

/// What a size and its type are called, and the values that it has.
export function nameSize(w: ModelWriter, family: Pick<FamilyRecipe, 'name'>, { id, name, values }: Omit<SizeType, 'guid'>): void {
  w.upsertPset(id, SIZE_PSET, sizeRows(name, values));
  const wanted = typeName(family, name);
  if (w.read.str(w.read.a(id, 'Name')) !== wanted || w.read.str(w.read.a(id, 'ElementType')) !== family.name) w.write({ ...w.touch(id), Name: w.L(wanted), ElementType: w.L(family.name) });
}
