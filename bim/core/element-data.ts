/// What the model says about one element: its attributes, type, storey, materials, property sets and
/// quantities. Read from the relations that point at it, so it costs what the element has.

import type { IfcFile } from '../ifc/model';
import type { StepValue } from '../ifc/types';
import type { PropertyRef } from '../model/editor';
import { NUMBER_PSET } from '../model/element-numbers';
import type { ModelEntry } from './state';

export type Measure = 'length' | 'area' | 'volume' | 'number' | 'yes' | 'text';

/**
 * Only a single value that stands directly in its set has a ref. Quantities, lists, ranges and
 * members of complex properties come without one.
 */
export interface DataRow {
  name: string;
  value: StepValue; // unwrapped: a text, a number, a truth value, or a list of these
  measure: Measure;
  type?: string; // declared type, "IFCLENGTHMEASURE"
  ref?: PropertyRef; // by which the editor changes it
}

/**
 * Sets of one name are merged into the first of them, so id and fromType are those of the first. A
 * row's ref still names the set that it came from.
 */
export interface DataSet {
  id: number;
  name: string;
  fromType: boolean;
  quantities: boolean;
  rows: DataRow[];
}

export interface MaterialPart {
  name: string;
  thickness?: number; // in the file's length unit
  color?: string;
}

export interface ElementData {
  id: number;
  cls: string;
  guid: string;
  attributes: Record<string, string>; // Name, Description, ObjectType, Tag where the class has them
  type?: { id: number; name: string; cls: string };
  storey?: { id: number; name: string };
  materials: MaterialPart[];
  sets: DataSet[];
}

/**
 * The id is the one in this model's file, without the keyBase that the viewer's keys add.
 */
export function readElement(entry: ModelEntry, id: number): ElementData {
  const file = entry.ifc.api.file(entry.ifc.mid);
  const text = (line: number | undefined, name: string) => (line === undefined ? '' : words(file.attr(line, name)));
  const attributes: Record<string, string> = {};
  // Only attributes that the class has are asked for. One that is there but unset becomes an empty
  // text, so a missing key means that the class doesn't know it.
  const known = file.schema.entity(file.type(id) ?? '')?.index ?? {};
  for (const name of ['Name', 'Description', 'ObjectType', 'Tag', 'LongName']) if (name in known) attributes[name] = text(id, name);
  // by it our own tools know what they drew: nobody's kind to read or to change
  if (attributes.ObjectType?.startsWith('Orvane_')) delete attributes.ObjectType;

  // If several relations give a type, the first one counts.
  const [typeRelation] = file.inverse('IFCRELDEFINESBYTYPE', 'RelatedObjects').get(id) ?? [];
  const typeId = refOf(typeRelation === undefined ? null : file.attr(typeRelation, 'RelatingType'));
  // A storey isn't shown as standing in itself, and an id that the file no longer has is left out.
  const storey = entry.model.storeyOf.get(id);
  // The type's materials are asked for only when the element has no material relation of its own
  // (null). An empty list from the element stands.
  return {
    id,
    cls: entry.ifc.className(id),
    guid: text(id, 'GlobalId'),
    attributes,
    type: typeId === undefined ? undefined : { id: typeId, name: text(typeId, 'Name'), cls: entry.ifc.className(typeId) },
    storey: storey === undefined || storey === id || !file.has(storey) ? undefined : { id: storey, name: text(storey, 'Name') },
    materials: materialsOf(file, id) ?? (typeId === undefined ? null : materialsOf(file, typeId)) ?? [],
    sets: setsOf(file, id, typeId),
  };
}

/// The number that the application gave an element, or nothing.
export function elementNumber(file: IfcFile, id: number): string {
  for (const relation of file.inverse('IFCRELDEFINESBYPROPERTIES', 'RelatedObjects').get(id) ?? []) {
    for (const set of refsOf(file.attr(relation, 'RelatingPropertyDefinition'))) {
      if (words(file.attr(set, 'Name')) !== NUMBER_PSET) continue;
      // The first set of this name decides: without a "Number" in it the answer is empty, and no
      // further set is searched.
      const number = refsOf(file.attr(set, 'HasProperties')).find((each) => words(file.attr(each, 'Name')) === 'Number');
      return number === undefined ? '' : words(file.attr(number, 'NominalValue'));
    }
  }
  return '';
}

// ---- property sets

function setsOf(file: IfcFile, id: number, typeId: number | undefined): DataSet[] {
  // The element's sets must come before those of the type, since the loop below lets what was
  // found first win.
  const own = (file.inverse('IFCRELDEFINESBYPROPERTIES', 'RelatedObjects').get(id) ?? []).flatMap((relation) => refsOf(file.attr(relation, 'RelatingPropertyDefinition')));
  const ofType = typeId === undefined ? [] : refsOf(file.attr(typeId, 'HasPropertySets'));
  const found: DataSet[] = [];
  for (const set of [...own.map((each) => setOf(file, each, false)), ...ofType.map((each) => setOf(file, each, true))]) {
    if (!set) continue;
    // other programs write several sets of one name, each with some of the properties
    const same = found.find(({ name, quantities }) => name === set.name && quantities === set.quantities);
    // what the element says itself hides what its type says
    const known = (row: DataRow) => same!.rows.some((other) => other.name === row.name && (set.fromType || words(other.value) === words(row.value)));
    // If the element says FireRating "EI30" and its type "EI60", only "EI30" stays. Two sets of
    // the element itself with these values give both rows, so that the contradiction is seen.
    if (same) same.rows.push(...set.rows.filter((row) => !known(row)));
    else found.push(set);
  }
  // Empty sets go only now, because an empty set of the element may have taken in rows of its
  // type's set.
  return found.filter(({ rows }) => rows.length > 0);
}

/**
 * Null for any other kind of definition, which the caller skips.
 */
function setOf(file: IfcFile, id: number, fromType: boolean): DataSet | null {
  const type = file.type(id);
  const quantities = type === 'IFCELEMENTQUANTITY';
  if (!quantities && type !== 'IFCPROPERTYSET') return null;
  const name = words(file.attr(id, 'Name'));
  // The empty propName is filled in by rowsOf, once the property's name is read.
  const rows = refsOf(file.attr(id, quantities ? 'Quantities' : 'HasProperties')).flatMap((prop) => rowsOf(file, { psetId: id, propId: prop, fromType, setName: name, propName: '' }));
  return { id, name, fromType, quantities, rows };
}

const QUANTITY = /^(Length|Area|Volume|Count|Weight|Time|Number)Value$/;

/**
 * One property may give several rows: a complex one is opened up, and its members carry its name
 * in front, such as "Layer / Width".
 */
function rowsOf(file: IfcFile, at: PropertyRef, before = ''): DataRow[] {
  const id = at.propId;
  const own = words(file.attr(id, 'Name'));
  const name = before + own;
  const type = file.type(id) ?? '';
  if (type === 'IFCCOMPLEXPROPERTY' || type === 'IFCPHYSICALCOMPLEXQUANTITY') {
    const members = refsOf(file.attr(id, type === 'IFCCOMPLEXPROPERTY' ? 'HasProperties' : 'HasQuantities'));
    // The prefix grows by at least three characters a level, so this limit also ends a property
    // that contains itself.
    return before.length > 200 ? [] : members.flatMap((each) => rowsOf(file, { ...at, propId: each }, `${name} / `));
  }
  if (type === 'IFCPROPERTYSINGLEVALUE') {
    const value = file.attr(id, 'NominalValue') ?? null;
    const declared = isTyped(value) ? value.typed : undefined;
    // The prefix is never empty below a complex property, even an unnamed one, so its members get
    // no ref.
    const ref = before ? undefined : { ...at, propName: own, single: true };
    return [{ name, value: bare(value), type: declared, measure: measureOf(declared, bare(value)), ref }];
  }
  // The remaining kinds are told apart by the attributes that the schema gives them, not by class
  // name.
  const attributes = file.schema.entity(type)?.attrs.map((each) => each.name) ?? [];
  const quantity = attributes.find((each) => QUANTITY.test(each));
  if (quantity) {
    const measure = quantity === 'LengthValue' ? 'length' : quantity === 'AreaValue' ? 'area' : quantity === 'VolumeValue' ? 'volume' : 'number';
    return [{ name, value: bare(file.attr(id, quantity) ?? null), measure }];
  }
  // An unset list is turned into null and still gives a row; undefined means that the class has
  // neither attribute.
  const value = ['EnumerationValues', 'ListValues'].filter((each) => attributes.includes(each)).map((each) => file.attr(id, each) ?? null)[0];
  if (value !== undefined) return [{ name, value: bare(value), measure: 'text' }];
  if (attributes.includes('UpperBoundValue')) {
    // An open end stays empty: with only an upper bound of 30 the text is " – 30".
    const ends = ['LowerBoundValue', 'UpperBoundValue'].map((each) => words(file.attr(id, each)));
    return [{ name, value: ends.join(' – '), measure: 'text' }];
  }
  return [];
}

function measureOf(type: string | undefined, value: StepValue): Measure {
  // Asked before the value is looked at, because an unknown logical is null by now and would
  // otherwise count as text.
  if (type === 'IFCBOOLEAN' || type === 'IFCLOGICAL') return 'yes';
  if (typeof value !== 'number') return 'text';
  if (/^IFC(POSITIVE|NONNEGATIVE)?LENGTHMEASURE$/.test(type ?? '')) return 'length';
  return type === 'IFCAREAMEASURE' ? 'area' : type === 'IFCVOLUMEMEASURE' ? 'volume' : 'number';
}

// ---- materials

const LISTS = ['MaterialLayers', 'Materials', 'MaterialConstituents', 'MaterialProfiles'];

/// The materials that an element or a type names itself.
export function materialsOf(file: IfcFile, id: number): MaterialPart[] | null {
  // Null says that nothing is assigned here, which sends readElement on to the type. Only the
  // first relation is read.
  const relation = file.inverse('IFCRELASSOCIATESMATERIAL', 'RelatedObjects').get(id)?.[0];
  const definition = relation === undefined ? undefined : refOf(file.attr(relation, 'RelatingMaterial'));
  return definition === undefined ? null : partsOf(file, definition, 0);
}

function partsOf(file: IfcFile, id: number, depth: number): MaterialPart[] {
  // Ends the walk if usages refer to each other in a circle.
  if (depth > 4) return [];
  const type = file.type(id);
  if (type === 'IFCMATERIAL') return [{ name: words(file.attr(id, 'Name')) }];
  const attributes = file.schema.entity(type ?? '')?.attrs.map((each) => each.name) ?? [];
  // A usage only points at its layer or profile set, so the parts are read from there.
  const set = refOf(attributes.includes('ForLayerSet') ? file.attr(id, 'ForLayerSet') : attributes.includes('ForProfileSet') ? file.attr(id, 'ForProfileSet') : null);
  if (set !== undefined) return partsOf(file, set, depth + 1);
  const list = LISTS.find((each) => attributes.includes(each));
  return refsOf(list ? file.attr(id, list) : null).map((member) => {
    if (file.type(member) === 'IFCMATERIAL') return { name: words(file.attr(member, 'Name')) };
    const material = refOf(file.attr(member, 'Material'));
    const thickness = file.attr(member, 'LayerThickness');
    // A layer whose material is missing or unnamed shows its own name instead.
    const name = (material === undefined ? '' : words(file.attr(material, 'Name'))) || words(file.attr(member, 'Name'));
    return { name, ...(typeof thickness === 'number' ? { thickness } : {}) };
  });
}

// ---- values

const isTyped = (value: StepValue): value is { typed: string; value: StepValue } => typeof value === 'object' && value !== null && 'typed' in value;

/// A value without its declared type. Truth values become true and false, the rest of a logical nothing.
export function bare(value: StepValue): StepValue {
  if (isTyped(value)) {
    const inner = bare(value.value);
    const logical = value.typed === 'IFCBOOLEAN' || value.typed === 'IFCLOGICAL';
    // A logical holding the enum T becomes true and F false; U, for unknown, becomes null.
    return logical && typeof inner === 'string' ? (inner === 'T' ? true : inner === 'F' ? false : null) : inner;
  }
  if (Array.isArray(value)) return value.map(bare);
  if (typeof value !== 'object' || value === null) return value;
  // A reference has no value of its own to show and becomes null.
  return 'enum' in value ? value.enum : null;
}

/**
 * Gives plain text for showing and comparing. Numbers are rounded to six decimals, so
 * 0.30000000000000004 reads "0.3"; empty members of a list are left out.
 */
export function words(value: StepValue | undefined): string {
  const inner = value === undefined ? null : bare(value);
  if (inner === null || typeof inner === 'object') return Array.isArray(inner) ? inner.map(words).filter(Boolean).join(', ') : '';
  return typeof inner === 'number' ? String(Number(inner.toFixed(6))) : String(inner);
}

const refOf = (value: StepValue | undefined): number | undefined => (typeof value === 'object' && value !== null && 'ref' in value ? value.ref : undefined);
/**
 * Takes a single reference and a list alike, and skips whatever is no reference, so an unset
 * attribute gives an empty list.
 */
const refsOf = (value: StepValue | undefined): number[] => (Array.isArray(value) ? value : [value]).map((each) => refOf(each)).filter((id) => id !== undefined);
