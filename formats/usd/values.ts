/// Values of OpenUSD scene description: a type's name and the plain value, the same whatever file they go to.
/// Tuples, matrices (row after row) and arrays of tuples are flat lists of their components.
///
/// The tables hold the types that layers are made of here. Another one is one more row: the writers go by its
/// components and never by its name.

export type Component = 'bool' | 'i32' | 'f32' | 'f64' | 'str' | 'tok';

interface ValueType {
  n: number; // components of one element
  k: Component;
  e: number; // the type's number in the binary format
  mat?: number; // rows of a matrix
}

export const TYPES = {
  bool: { n: 1, k: 'bool', e: 1 },
  int: { n: 1, k: 'i32', e: 3 },
  float: { n: 1, k: 'f32', e: 8 },
  double: { n: 1, k: 'f64', e: 9 },
  string: { n: 1, k: 'str', e: 10 },
  token: { n: 1, k: 'tok', e: 11 },
  matrix4d: { n: 16, k: 'f64', e: 15, mat: 4 },
  float3: { n: 3, k: 'f32', e: 24 },
} as const satisfies Record<string, ValueType>;

/// What a property can say of its numbers beyond their type. Its value carries the base type.
export const ROLES = { point3f: 'float3', normal3f: 'float3', color3f: 'float3' } as const;

type BaseName = keyof typeof TYPES;
type ArrayName = `${BaseName}[]`;
type Single = BaseName | keyof typeof ROLES;
export type TypeName = Single | `${Single}[]`; // of a property

export type Scalar = number | boolean | string;
export type Plain = Scalar | readonly Scalar[] | Float32Array | Float64Array | Int32Array;

/// Either all items, or what is put before those of weaker layers.
export type ListOp = { explicitItems: readonly string[] } | { prependedItems: readonly string[] };

/// Values of fields that no property can have, beside those that one can.
interface Values extends Record<BaseName | ArrayName, Plain> {
  tokens: string[]; // names of children and properties
  dictionary: ReadonlyMap<string, Value>;
  'listop:token': ListOp;
  'listop:path': ListOp;
  specifier: 'def' | 'over' | 'class';
  variability: 'varying' | 'uniform';
}

export type Value = { [T in keyof Values]: { readonly t: T; readonly v: Values[T] } }[keyof Values];

export const V = <T extends keyof Values>(t: T, v: Values[T]): Value => ({ t, v }) as Value;

export interface TypeInfo {
  array: boolean;
  role: string; // the name without "[]"
  base: BaseName;
  def: ValueType;
}

/// What a type's name says, or nothing for a name that the tables lack.
export function typeInfo(name: string): TypeInfo | undefined {
  const array = name.endsWith('[]');
  const role = array ? name.slice(0, -2) : name;
  const base = Object.hasOwn(ROLES, role) ? ROLES[role as keyof typeof ROLES] : role;
  return Object.hasOwn(TYPES, base) ? { array, role, base: base as BaseName, def: TYPES[base as BaseName] } : undefined;
}

/// The value of a property: arrays of numbers are held as the type's own kind of number.
export function valueOf(type: TypeName, value: Plain): Value {
  const { array, base, def } = typeInfo(type)!;
  if (!array || typeof value !== 'object') return V(base, value);
  const Held = ({ f32: Float32Array, f64: Float64Array, i32: Int32Array } as Partial<Record<Component, typeof Float32Array | typeof Float64Array | typeof Int32Array>>)[def.k];
  return V(`${base}[]`, !Held || value instanceof Held ? value : Held.from(value as ArrayLike<number>));
}
