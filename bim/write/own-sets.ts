/// What the building tools keep on their elements: property sets of their own, with lengths in the file's
/// unit. Readers here take whatever is stored and never throw; a value that does not read is as if missing.

import type { Point, Polygon } from '../../base/plane';
import type { Value } from '../ifc/geometry/context';
import type { Row } from './line-writer';
import type { ModelWriter } from './writer';

export class OwnSet {
  constructor(
    private readonly values: ReadonlyMap<string, Value>,
    private readonly w: ModelWriter,
  ) {}

  has(name: string): boolean {
    return this.values.has(name);
  }

  text(name: string): string {
    return this.w.read.str(this.values.get(name)) ?? '';
  }

  number(name: string): number | undefined;
  number(name: string, missing: number): number;
  number(name: string, missing?: number): number | undefined {
    return this.w.read.num(this.values.get(name)) ?? missing;
  }

  /// A length in millimetres.
  length(name: string): number | undefined;
  length(name: string, missing: number): number;
  length(name: string, missing?: number): number | undefined {
    const value = this.w.read.num(this.values.get(name));
    return value === undefined ? missing : value * this.w.unitMm;
  }

  /// True for the boolean, and for T, .T. and true as text.
  yes(name: string): boolean {
    const value = this.values.get(name);
    return this.w.read.bool(value) ?? /^(\.?t\.?|true)$/i.test(this.w.read.str(value) ?? '');
  }

  /// Points written as "x,y;x,y". Entries that are not two numbers are left out.
  points(name: string): Point[] {
    return parsePoints(this.text(name), this.w.unitMm);
  }
}

/// An element's set of a name, or null.
export function ownSet(w: ModelWriter, id: number, name: string): OwnSet | null {
  const { read } = w;
  const found = w.defs(id).findLast(({ def }) => read.str(read.a(def, 'Name')) === name);
  if (!found) return null;
  const properties = read.refs(read.a(found.def, 'HasProperties'));
  return new OwnSet(new Map(properties.map((id) => [read.str(read.a(id, 'Name')) ?? '', read.a(id, 'NominalValue')])), w);
}

export function parsePoints(text: string, unitMm: number): Point[] {
  return text.split(';').flatMap((entry) => {
    const numbers = entry.split(',').map((part) => (part.trim() ? Number(part) : NaN));
    return numbers.length === 2 && numbers.every(Number.isFinite) ? [[numbers[0] * unitMm, numbers[1] * unitMm] as Point] : [];
  });
}

export const pointsText = (w: ModelWriter, points: Polygon): string =>
  points.map(([x, y]) => `${w.round(w.u(x))},${w.round(w.u(y))}`).join(';');

// Fields: how the values of a record stand in a set. One table of them reads and writes an element's settings.

export interface Field<T> {
  name: string; // of the property
  type: string;
  read: (set: OwnSet) => T;
  write: (value: T, w: ModelWriter) => string | number | boolean;
}

export type Fields = Record<string, Field<never>>;
export type ValuesOf<F> = { [K in keyof F]: F[K] extends Field<infer T> ? T : never };

const lengths = (type: string) => <M extends number | null>(name: string, missing: M): Field<number | M> => ({
  name,
  type,
  read: (set) => set.length(name) ?? missing,
  write: (mm, w) => w.round(w.u(Number(mm))),
});
/// Lengths in millimetres.
export const length = lengths('IFCLENGTHMEASURE');
export const size = lengths('IFCPOSITIVELENGTHMEASURE');

export const real = <M extends number | null = 0>(name: string, missing?: M, decimals = 4): Field<number | M> => ({
  name,
  type: 'IFCREAL',
  read: (set) => set.number(name) ?? (missing === undefined ? (0 as M) : missing),
  write: (value, w) => w.round(Number(value), decimals),
});

const words = (type: string) => (name: string): Field<string> => ({ name, type, read: (set) => set.text(name), write: (value) => value });
export const text = words('IFCTEXT');
export const label = words('IFCLABEL');
export const identifier = words('IFCIDENTIFIER');

/// One of a few words; the first stands for anything else.
export const choice = <T extends string>(name: string, ...options: readonly [T, ...T[]]): Field<T> => ({
  name,
  type: 'IFCLABEL',
  read: (set) => options.find((option) => option === set.text(name)) ?? options[0],
  write: (value) => value,
});

export const flag = (name: string): Field<boolean> => ({ name, type: 'IFCBOOLEAN', read: (set) => set.yes(name), write: (value) => value });

export const points = (name: string): Field<Point[]> => ({
  name,
  type: 'IFCTEXT',
  read: (set) => set.points(name),
  write: (value, w) => pointsText(w, value),
});

export function readFields<F extends object>(set: OwnSet, fields: F): ValuesOf<F> {
  const read = Object.entries(fields as Fields).map(([key, field]) => [key, field.read(set)]);
  return Object.fromEntries(read) as ValuesOf<F>; // each value is what its field reads
}

/// The rows of those fields that the record holds a value for.
export function fieldRows<F extends object>(w: ModelWriter, fields: F, record: Partial<ValuesOf<F>>): Row[] {
  const values = record as Record<string, unknown>;
  return Object.entries(fields as Fields)
    .filter(([key]) => values[key] !== undefined && values[key] !== null)
    .map(([key, field]): Row => [field.name, field.type, field.write(values[key] as never, w)]);
}

// What an element was last written from

/// Rounding to this step, with the steps' borders moved off the sizes that people use, so that the last digits
/// of a calculation never change a key.
const STEP = 0.01; // mm
const BORDER = 0.00317;

/// A short text that is equal when everything given is equal, lengths after rounding.
export function shapeKey(...parts: unknown[]): string {
  const text = JSON.stringify(parts, (_, value: unknown) => (typeof value === 'number' ? Math.floor((value + BORDER) / STEP) : value));
  // two FNV-1a sums with different starts
  let [a, b] = [0x811c9dc5, 0x9747b28c];
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i);
    a = Math.imul(a ^ code, 0x01000193);
    b = Math.imul(b ^ code, 0x01000193) ^ (b >>> 15);
  }
  return (a >>> 0).toString(36).padStart(7, '0') + (b >>> 0).toString(36).padStart(7, '0');
}

/// Whether any element has a set of a name. It answers without reading the elements.
export const inUse = (w: ModelWriter, name: string): boolean =>
  w.index.derive(`uses ${name}`, ['IFCPROPERTYSET'], () => w.index.withText('IFCPROPERTYSET', 'Name', name).length > 0);

/// The elements that have a set of a name. Where thousands of their class don't, reading each would take long.
export function ownersOf(w: ModelWriter, name: string): number[] {
  const sets = w.index.withText('IFCPROPERTYSET', 'Name', name);
  const relations = new Set(sets.flatMap((set) => w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition')));
  return [...new Set([...relations].flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))))];
}
