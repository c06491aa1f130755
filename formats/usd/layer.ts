/// One layer of scene description in memory: a table of specs by path, each a table of fields by OpenUSD's own
/// names. A parent always stands before its children. Paths are "/World/Wall" for prims and
/// "/World/Wall.points" for their properties.

import { type Plain, type TypeName, V, type Value, valueOf } from './values';

export interface Spec {
  type: 'pseudoroot' | 'prim' | 'attribute' | 'relationship';
  fields: Record<string, Value>;
}

export interface AttributeOptions {
  custom?: boolean; // not of the prim's schema
  uniform?: boolean; // never changes over time
  from?: string; // path of the attribute that gives the value
  fields?: Record<string, Value>;
}

export const ROOT = '/';

export const childPath = (parent: string, name: string): string => (parent === ROOT ? `/${name}` : `${parent}/${name}`);
export const propertyPath = (prim: string, name: string): string => `${prim}.${name}`;

/// A path's parent and last name, and whether it is a property's.
export function splitPath(path: string): { parent: string; name: string; property: boolean } {
  const slash = path.lastIndexOf('/');
  const dot = path.indexOf('.', slash);
  if (dot > 0) return { parent: path.slice(0, dot), name: path.slice(dot + 1), property: true };
  return { parent: path.slice(0, slash) || ROOT, name: path.slice(slash + 1), property: false };
}

/// A name with every character replaced that a path can't hold.
export function identifier(name: string): string {
  const plain = name.replace(/[^A-Za-z0-9_]/g, '_');
  return /^[A-Za-z_]/.test(plain) ? plain : `_${plain}`;
}

const TRUE = V('bool', true);
const UNIFORM = V('variability', 'uniform');
const DEF = V('specifier', 'def');
const typeNames = new Map<string, Value>(); // shared by all specs that state them

function typeName(name: string): Value {
  let value = typeNames.get(name);
  if (!value) typeNames.set(name, (value = V('token', name)));
  return value;
}

export function attributeSpec(type: TypeName, value?: Plain | Value, { custom, uniform, from, fields }: AttributeOptions = {}): Spec {
  const own: Record<string, Value> = { typeName: typeName(type) };
  if (custom) own.custom = TRUE;
  if (uniform) own.variability = UNIFORM;
  if (value !== undefined) own.default = isValue(value) ? value : valueOf(type, value);
  if (from) own.connectionPaths = V('listop:path', { explicitItems: [from] });
  return { type: 'attribute', fields: fields ? Object.assign(own, fields) : own };
}

export class Layer {
  readonly specs = new Map<string, Spec>([[ROOT, { type: 'pseudoroot', fields: {} }]]);

  set(path: string, name: string, value: Value): void {
    this.spec(path).fields[name] = value;
  }

  field(path: string, name: string): Value | undefined {
    return this.specs.get(path)?.fields[name];
  }

  /// Child prims of a prim, in their order.
  children(path: string): string[] {
    return this.names(path, 'primChildren').map((name) => childPath(path, name));
  }

  /// Properties of a prim, in their order.
  properties(path: string): string[] {
    return this.names(path, 'properties').map((name) => propertyPath(path, name));
  }

  addPrim(parent: string, name: string, type: string, fields?: Record<string, Value>): string {
    const path = childPath(parent, name);
    this.specs.set(path, { type: 'prim', fields: { specifier: DEF, typeName: typeName(type), ...fields } });
    this.list(parent, 'primChildren', name);
    return path;
  }

  /// `value` is missing for an attribute that gets it from another one, or only gives it on.
  addAttr(prim: string, name: string, type: TypeName, value?: Plain | Value, options?: AttributeOptions): string {
    return this.addProperty(prim, name, attributeSpec(type, value, options));
  }

  addRel(prim: string, name: string, targets: string[]): string {
    return this.addProperty(prim, name, { type: 'relationship', fields: { variability: UNIFORM, targetPaths: V('listop:path', { explicitItems: targets }) } });
  }

  /// Many prims may share a spec that nobody changes afterwards.
  addProperty(prim: string, name: string, spec: Spec): string {
    const path = propertyPath(prim, name);
    const { size } = this.specs;
    this.specs.set(path, spec);
    if (this.specs.size > size) this.list(prim, 'properties', name);
    return path;
  }

  private list(path: string, field: 'primChildren' | 'properties', name: string): void {
    const { fields } = this.spec(path);
    const names = (fields[field] ??= V('tokens', []));
    if (names.t === 'tokens') names.v.push(name);
  }

  private names(path: string, field: string): readonly string[] {
    const names = this.field(path, field);
    return names?.t === 'tokens' ? names.v : [];
  }

  private spec(path: string): Spec {
    const spec = this.specs.get(path);
    if (!spec) throw new Error(`The layer has no ${path}`);
    return spec;
  }
}

const isValue = (value: Plain | Value): value is Value => typeof value === 'object' && 't' in value;
