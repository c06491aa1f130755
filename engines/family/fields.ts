/// Where the expressions of a recipe stand: each with its name in messages and the means to put another in its place.
/// The records are changed in place, so callers work on a copy.

import { SYMBOL_FIELDS, SYMBOL_SHARED, type Connector, type FamilyRecipe, type Hotspot, type Part, type Solid, type SymbolPart } from './recipe';

/**
 * A live view of one expression: get reads the record at the time of the call and set writes
 * straight into it. Labels are for messages and need not be unique, since the coordinates of one
 * point share theirs.
 */
export interface Field {
  label: string;
  get(): string;
  set(text: string): void;
}

/// The fields of a record that it has, by their names.
function named<T extends object>(record: T, names: readonly (keyof T & string)[], label = (name: string) => name): Field[] {
  // Absent optional fields are skipped, while an empty string is still listed; that difference
  // lets reading report a required field that was left blank.
  return names
    .filter((name) => record[name] !== undefined)
    .map((name) => ({ label: label(name), get: () => record[name] as string, set: (text) => void (record[name] = text as T[keyof T & string]) }));
}

/**
 * A count below the list's length leaves trailing items out of reach.
 */
const listed = (list: unknown[], label: (i: number) => string, count = list.length): Field[] =>
  Array.from({ length: count }, (_, i) => ({ label: label(i), get: () => list[i] as string, set: (text) => void (list[i] = text) }));

export function exprFields(solid: Solid): Field[] {
  const fields = named(solid, ['visible']);
  if (solid.array) fields.push(...named(solid.array, ['count', 'dx', 'dy', 'dz'], (name) => `array ${name}`));
  if (solid.op === 'box') return [...fields, ...named(solid, ['x0', 'y0', 'z0', 'x1', 'y1', 'z1'])];
  if (solid.op === 'sweep') return [...fields, ...solid.path.flatMap((point, at) => listed(point, () => `path ${at + 1}`)), ...named(solid, ['radius'])];
  // The count of 2 stops before a point's bulge, which is a number and no expression: ['100', '0',
  // 1] gives two fields.
  fields.push(...named(solid, ['at']), ...solid.profile.flatMap((point, at) => listed(point, () => `profile ${at + 1}`, 2)));
  if (solid.op === 'extrude') return [...fields, ...named(solid, ['depth'])];
  // What remains is a revolve, whose axis is four expressions, two for each of two points.
  return [...fields, ...listed(solid.axis, (i) => `axis ${i + 1}`), ...named(solid, ['angle'])];
}

/**
 * Fields shared by all kinds show up only where they were given, because named drops the missing
 * ones.
 */
export function symFields(part: SymbolPart): Field[] {
  return [
    ...named(part, [...SYMBOL_SHARED, ...SYMBOL_FIELDS[part.kind]]),
    ...(part.array ? named(part.array, ['count', 'dx', 'dy'], (name) => `array ${name}`) : []),
    ...(part.pts ?? []).flatMap((point, at) => listed(point, () => `point ${at + 1}`)),
  ];
}

export const hotspotFields = ({ at, to }: Hotspot): Field[] => [...listed(at, () => 'at'), ...(to ? listed(to, () => 'to') : [])];
/**
 * The values are labelled by the inner family's parameter keys, but their expressions are read
 * with the names of the family that holds the part.
 */
export const partFields = (part: Part): Field[] => [...listed(part.at, () => 'at'), ...named(part, ['rot']), ...(part.values ? named(part.values, Object.keys(part.values)) : [])];
export const connectorFields = (connector: Connector): Field[] => named(connector, ['x', 'y', 'z', 'size']);

/// Every expression of a family outside its parameters' formulas, with where it stands.
export function allFields({ solids, symbol, hotspots, parts, connectors }: FamilyRecipe): Field[] {
  // The spread keeps get and set, which still point at the original record; only the label
  // changes, as from x0 to s1 x0. Callers split that at the last space, so the field's name has to
  // stay at the end.
  const under = (where: string, fields: Field[]) => fields.map((field) => ({ ...field, label: `${where} ${field.label}` }));
  return [
    ...solids.flatMap((solid) => under(solid.name || solid.id, exprFields(solid))),
    ...(symbol?.parts ?? []).flatMap((part) => under(`symbol ${part.id}`, symFields(part))),
    ...(hotspots ?? []).flatMap((hotspot) => under(`hotspot ${hotspot.id}`, hotspotFields(hotspot))),
    ...(parts ?? []).flatMap((part) => under(`part ${part.id}`, partFields(part))),
    ...(connectors ?? []).flatMap((connector) => under(connector.name || connector.id, connectorFields(connector))),
  ];
}
