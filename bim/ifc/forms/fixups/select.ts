/// Finding things in a file by what a person types: names with wildcards, storeys by name or number,
/// properties, and the length unit the file is in.

import type { IfcFile } from '../../model';
import type { StepValue } from '../../types';

/// A name pattern: "*" and "?" stand for any characters, and /…/ is a regular expression.
export function glob(pattern: string): (text: string) => boolean {
  const wanted = pattern.trim();
  // Cutting at the last slash lets an expression hold slashes of its own. A lone "/" has it at
  // index 0 and stays a name. Flags that are written replace the default i, so "/w-1/u" tells
  // capitals apart, while "/a/b" has the bad flag b, throws and is read with wildcards.
  const last = wanted.lastIndexOf('/');
  if (wanted.startsWith('/') && last > 0) {
    try {
      // g and y would make a test depend on the one before it
      const expression = new RegExp(wanted.slice(1, last), (wanted.slice(last + 1) || 'i').replace(/[gy]/g, ''));
      return (text) => expression.test(text);
    } catch {
      // read as a name with wildcards
    }
  }
  // Special characters are escaped before the wildcards go in; the other way round, the brackets
  // of "[^]*" would be escaped as well. "W?-*" becomes ^W[^]-[^]*$, and [^] takes line breaks too.
  // An empty pattern matches only empty text.
  const escaped = wanted.replace(/[.+^${}()|[\]\\/]/g, '\\$&').replaceAll('*', '[^]*').replaceAll('?', '[^]');
  const whole = new RegExp(`^${escaped}$`, 'i');
  return (text) => whole.test(text);
}

/**
 * Flattens a value to text by unwrapping lists and typed values until something plain is left.
 * Null, undefined and references give "", so callers can test for emptiness alone; the number 0
 * gives "0".
 */
export function textOf(value: StepValue | undefined): string {
  if (value === null || value === undefined) return '';
  if (Array.isArray(value)) return value.map(textOf).join(', ');
  if (typeof value !== 'object') return String(value);
  if ('typed' in value) return textOf(value.value);
  if ('enum' in value) return value.enum === 'T' ? 'true' : value.enum === 'F' ? 'false' : value.enum;
  return '';
}

export const refOf = (value: StepValue | undefined): number | undefined => (value && typeof value === 'object' && 'ref' in value ? value.ref : undefined);

/// All references in a value, in lists and typed values too.
export function refsIn(value: StepValue | undefined, found: number[] = []): number[] {
  // The same array is handed down to each nested call, so references come out flat, in the order
  // they stand, with duplicates kept.
  if (Array.isArray(value)) for (const one of value) refsIn(one, found);
  else if (value && typeof value === 'object') {
    if ('ref' in value) found.push(value.ref);
    else if ('typed' in value) refsIn(value.value, found);
  }
  return found;
}

export const nameOf = (file: IfcFile, id: number): string => textOf(file.attr(id, 'Name')) || textOf(file.attr(id, 'LongName'));

/// All storeys from the lowest up.
export function storeysOf(file: IfcFile): number[] {
  // A storey with no readable elevation counts as 0, which keeps NaN out of the sort; storeys of
  // equal height stay in the order they had.
  const elevation = (id: number) => Number(textOf(file.attr(id, 'Elevation'))) || 0;
  return file.ofType('IFCBUILDINGSTOREY', true).sort((a, b) => elevation(a) - elevation(b));
}

/**
 * Tries an exact name first, then a number counted from the lowest storey, then a pattern. A
 * storey that is called "2" therefore wins over the second one from below.
 */
export function pickStoreys(file: IfcFile, text: string): number[] {
  const storeys = storeysOf(file);
  const wanted = text.trim();
  const names = (id: number) => [textOf(file.attr(id, 'Name')), textOf(file.attr(id, 'LongName'))].filter(Boolean);
  const named = storeys.filter((id) => names(id).some((name) => name.toLowerCase() === wanted.toLowerCase()));
  if (named.length) return named;
  // Only plain digits count as a number, so "-1" stays a name; 0 stands for no number, as counting
  // starts at 1.
  const n = /^\d+$/.test(wanted) ? Number(wanted) : 0;
  if (n >= 1 && n <= storeys.length) return [storeys[n - 1]];
  const matches = glob(wanted);
  return storeys.filter((id) => names(id).some(matches));
}

/// What lies in some storeys, and in the spaces among it.
export function storeyElements(file: IfcFile, storeys: readonly number[]): Set<number> {
  const contained = file.inverse('IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatingStructure');
  const parts = file.inverse('IFCRELAGGREGATES', 'RelatingObject');
  const found = new Set<number>();
  // A storey or space without such a relation has no entry and adds nothing.
  const take = (relations: readonly number[] | undefined, members: string) => {
    for (const relation of relations ?? []) for (const id of refsIn(file.attr(relation, members))) found.add(id);
  };
  for (const storey of storeys) {
    take(contained.get(storey), 'RelatedElements');
    take(parts.get(storey), 'RelatedObjects');
  }
  // Runs over a copy, because take adds to the set while the loop goes on and a Set would visit
  // the additions too. A space that is found only inside another space is thus not searched.
  for (const id of [...found]) if (file.schema.isA(file.type(id) ?? '', 'IFCSPACE')) take(contained.get(id), 'RelatedElements');
  return found;
}

export interface ElementSet {
  set: string;
  props: { n: string; v: string }[];
}

/// The property sets of every element that has some.
export function propertyIndex(file: IfcFile): Map<number, ElementSet[]> {
  const index = new Map<number, ElementSet[]>();
  for (const relation of file.ofType('IFCRELDEFINESBYPROPERTIES', true)) {
    // The definition may be one reference or a list, and refsIn takes both. Definitions of other
    // types, such as quantities, are filtered out.
    const sets = refsIn(file.attr(relation, 'RelatingPropertyDefinition'))
      .filter((id) => file.type(id) === 'IFCPROPERTYSET')
      .map((id) => ({
        set: textOf(file.attr(id, 'Name')),
        props: refsIn(file.attr(id, 'HasProperties'))
          .filter((prop) => file.has(prop))
          .map((prop) => ({ n: textOf(file.attr(prop, 'Name')), v: textOf(file.attr(prop, 'NominalValue') ?? file.attr(prop, 'EnumerationValues') ?? file.attr(prop, 'ListValues')) })),
      }));
    // An element named by several relations collects the sets of each in turn. The arrays are its
    // own, but the set objects are shared by the elements of one relation, so changing one changes
    // it for the others.
    if (sets.length) for (const id of refsIn(file.attr(relation, 'RelatedObjects'))) index.set(id, [...(index.get(id) ?? []), ...sets]);
  }
  return index;
}

export type UnitKey = 'mm' | 'cm' | 'm' | 'in' | 'ft';
export const METRES: Readonly<Record<UnitKey, number>> = { mm: 0.001, cm: 0.01, m: 1, in: 0.0254, ft: 0.3048 };

const PREFIXES: Record<string, number> = { KILO: 1e3, HECTO: 1e2, DECA: 10, DECI: 0.1, CENTI: 0.01, MILLI: 1e-3, MICRO: 1e-6, NANO: 1e-9 };
/**
 * Metres for units known by name, used only when the conversion factor can't be read.
 */
const NAMED: Record<string, number> = { INCH: 0.0254, FOOT: 0.3048, YARD: 0.9144, MILE: 1609.344, 'US SURVEY FOOT': 1200 / 3937 };

export interface LengthUnit {
  scale: number; // metres
  /**
   * Left out when the unit is none of the five, as for decimetres, where scale 0.1 is all there
   * is.
   */
  key?: UnitKey;
  unit: number; // the line of the unit, and of the assignment that names it
  assignment: number;
}

/**
 * The first length unit of a kind handled here wins, in the order of the assignments; without one
 * the result is undefined, and callers have to cope with that.
 */
export function lengthUnit(file: IfcFile): LengthUnit | undefined {
  const prefix = (unit: number | undefined) => PREFIXES[unit === undefined ? '' : textOf(file.attr(unit, 'Prefix'))] ?? 1;
  for (const assignment of file.ofType('IFCUNITASSIGNMENT')) {
    for (const unit of refsIn(file.params(assignment)?.[0])) {
      if (textOf(file.attr(unit, 'UnitType')) !== 'LENGTHUNIT') continue;
      if (file.type(unit) === 'IFCSIUNIT') {
        const key = ({ '': 'm', MILLI: 'mm', CENTI: 'cm' } as const)[textOf(file.attr(unit, 'Prefix'))];
        return { scale: prefix(unit), key, unit, assignment };
      }
      // Tests the start of the name, so that the variant with an offset is taken too.
      if (!file.type(unit)?.startsWith('IFCCONVERSIONBASEDUNIT')) continue;
      const name = textOf(file.attr(unit, 'Name')).toUpperCase();
      const factor = refOf(file.attr(unit, 'ConversionFactor'));
      const value = factor === undefined ? NaN : parseFloat(textOf(file.attr(factor, 'ValueComponent')));
      // The factor counts in its own unit, whose prefix has to be applied: a foot given as 304.8
      // millimetres is 304.8 * 0.001 = 0.3048. A finite value implies that factor is set, which
      // the "!" relies on. An unknown name without a factor counts as metres.
      const scale = Number.isFinite(value) ? value * prefix(refOf(file.attr(factor!, 'UnitComponent'))) : (NAMED[name] ?? 1);
      // A US survey foot gets no key, since its 1200 / 3937 metres are not quite the 0.3048 of
      // "ft".
      return { scale, key: name === 'INCH' ? 'in' : name === 'FOOT' ? 'ft' : undefined, unit, assignment };
    }
  }
  return undefined;
}
