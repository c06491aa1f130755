/// What the engine knows of the IFC schemas: attributes of every entity in STEP order, who is a subtype
/// of whom, what defined types are made of, and the numeric codes by which the engine interface names them.

import { IFC2X3, IFC4, IFC4X3 } from './schema-tables';

export type SchemaKey = 'IFC2X3' | 'IFC4' | 'IFC4X3';

/// An attribute's declared type. Base letters: r real, n number, i integer, b boolean, l logical,
/// e enumeration, s string, x binary, S select, E entity.
export interface AttrCode {
  agg: number; // levels of aggregation
  base: string;
  tname?: string; // the named type, upper case
  opt: boolean;
}

export interface Attribute {
  name: string;
  t: AttrCode;
}

export interface Entity {
  name: string; // as the schema spells it
  upper: string;
  parent: string; // upper case, empty at the top
  attrs: Attribute[]; // explicit ones, inherited first
  index: Record<string, number>;
  derived: Set<string>;
  abstract: boolean;
}

/// name as spelled, code of the underlying type, items of an enumeration joined by ";"
export type TypeRow = [name: string, code: string, items?: string];

interface EntityRow {
  name: string;
  parent: string;
  abstract: boolean;
  attrs: string;
  derived: string;
}

export interface SchemaTable {
  ent: Record<string, EntityRow>;
  typ: Record<string, TypeRow>;
  sel: Record<string, string>; // members of a select joined by ";"
}

export function parseAttrCode(code: string): AttrCode {
  let agg = 0;
  while (code[agg] === '[') agg++;
  const opt = code.endsWith('?');
  const [base, tname] = code.slice(agg, opt ? -1 : undefined).split(':');
  return tname === undefined ? { agg, base, opt } : { agg, base, tname, opt };
}

const CRC = new Uint32Array(256);
for (let i = 0; i < 256; i++) {
  let c = i;
  for (let k = 0; k < 8; k++) c = c & 1 ? 0xedb88320 ^ (c >>> 1) : c >>> 1;
  CRC[i] = c >>> 0;
}

export function crc32(text: string): number {
  let c = 0xffffffff;
  for (let i = 0; i < text.length; i++) c = CRC[(c ^ text.charCodeAt(i)) & 0xff] ^ (c >>> 8);
  return ~c >>> 0;
}

const codes = new Map<string, number>();
const names = new Map<number, string>();

/// The type code of a name; from then on `nameOfCode` knows it.
export function typeCode(name: string): number {
  const known = codes.get(name);
  if (known !== undefined) return known;
  const upper = name.toUpperCase();
  const code = crc32(upper);
  codes.set(upper, code);
  if (!names.has(code)) names.set(code, upper);
  return code;
}

export function nameOfCode(code: number): string | null {
  return names.get(code) ?? null;
}

const NONE: ReadonlySet<string> = new Set();

export class Schema {
  guessed?: true;
  private readonly entities = new Map<string, Entity | null>();
  private readonly below = new Map<string, string[]>();
  private readonly lists = new Map<string, ReadonlySet<string>>();
  private children: Map<string, string[]> | undefined;

  constructor(
    readonly name: SchemaKey,
    readonly table: SchemaTable,
  ) {}

  has(upper: string): boolean {
    return Object.hasOwn(this.table.ent, upper);
  }

  entity(upper: string): Entity | null {
    const known = this.entities.get(upper);
    if (known !== undefined) return known;
    if (!this.has(upper)) return null;
    const row = this.table.ent[upper];
    const parent = row.parent.toUpperCase();
    const above = parent ? this.entity(parent) : null;
    const attrs = [...(above?.attrs ?? [])];
    for (const one of row.attrs ? row.attrs.split(';') : []) {
      const [name, code] = one.split('=');
      const t = parseAttrCode(code);
      if (t.tname) t.tname = `IFC${t.tname}`;
      attrs.push({ name, t });
    }
    const made: Entity = {
      name: row.name,
      upper,
      parent,
      attrs,
      index: Object.fromEntries(attrs.map((attr, i) => [attr.name, i])),
      derived: new Set([...(above?.derived ?? []), ...(row.derived ? row.derived.split(';') : [])]),
      abstract: row.abstract,
    };
    this.entities.set(upper, made);
    return made;
  }

  /// The entity itself and everything below it.
  subtypes(upper: string): string[] {
    const known = this.below.get(upper);
    if (known) return known;
    if (!this.has(upper)) return [];
    if (!this.children) {
      this.children = new Map();
      for (const [name, { parent }] of Object.entries(this.table.ent)) {
        const key = parent.toUpperCase();
        const list = this.children.get(key);
        if (list) list.push(name);
        else this.children.set(key, [name]);
      }
    }
    const all = [upper];
    for (let i = 0; i < all.length; i++) all.push(...(this.children.get(all[i]) ?? []));
    this.below.set(upper, all);
    return all;
  }

  isA(upper: string, ancestor: string): boolean {
    for (let at: Entity | null = this.entity(upper); at; at = at.parent ? this.entity(at.parent) : null) if (at.upper === ancestor) return true;
    return false;
  }

  /// The code of a defined type's underlying type, such as "r" or "[r".
  typeCode(upper: string): string | undefined {
    return Object.hasOwn(this.table.typ, upper) ? this.table.typ[upper][1] : undefined;
  }

  pretty(upper: string): string | undefined {
    return Object.hasOwn(this.table.typ, upper) ? this.table.typ[upper][0] : undefined;
  }

  /// The items of an enumeration.
  items(upper: string | undefined): ReadonlySet<string> {
    return this.listed(upper, (name) => this.table.typ[name]?.[2]);
  }

  /// What a select may hold: defined types and entities, upper case. Selects inside it are resolved.
  members(upper: string | undefined): ReadonlySet<string> {
    return this.listed(upper, (name) => this.table.sel[name]);
  }

  private listed(upper: string | undefined, of: (name: string) => string | undefined): ReadonlySet<string> {
    if (upper === undefined) return NONE;
    let found = this.lists.get(upper);
    if (!found) {
      const names = of(upper)?.split(';') ?? [];
      found = new Set(names.flatMap((name) => (Object.hasOwn(this.table.sel, name.toUpperCase()) ? [...this.members(name.toUpperCase())] : [name.toUpperCase()])));
      this.lists.set(upper, found);
    }
    return found;
  }
}

const SOURCES = { IFC2X3, IFC4, IFC4X3 };
const schemas = new Map<SchemaKey, Schema>();

export function schemaOf(key: SchemaKey): Schema {
  let schema = schemas.get(key);
  if (!schema) {
    const { entities, types } = SOURCES[key];
    const table: SchemaTable = { ent: {}, typ: {}, sel: {} };
    for (const line of entities.split('\n')) {
      const [name, parent = '', abstract = '', attrs = '', derived = ''] = line.split('|');
      table.ent[name.toUpperCase()] = { name, parent, abstract: abstract === 'a', attrs, derived };
    }
    for (const line of types.split('\n')) {
      const [name, code, items] = line.split('|');
      table.typ[name.toUpperCase()] = code === 'e' ? [name, code, items] : [name, code];
      if (code === 'S') table.sel[name.toUpperCase()] = items;
    }
    schema = new Schema(key, table);
    schemas.set(key, schema);
  }
  return schema;
}

/// The schema for the name a file states. An unknown name reads as IFC4, marked as a guess.
export function schemaFor(stated: string | null | undefined): Schema {
  const name = (stated ?? '').trim().toUpperCase();
  if (name.startsWith('IFC2X3')) return schemaOf('IFC2X3');
  if (name.startsWith('IFC4X3')) return schemaOf('IFC4X3');
  if (name.startsWith('IFC4')) return schemaOf('IFC4');
  const guess = Object.create(schemaOf('IFC4')) as Schema;
  guess.guessed = true;
  return guess;
}

/// Every entity and type name of the three schemas, and the header's, with its type code.
export const CONSTANTS: Record<string, number> = {};
for (const { entities, types } of Object.values(SOURCES)) {
  for (const rows of [entities, types]) {
    for (const line of rows.split('\n')) {
      const bar = line.indexOf('|');
      const name = (bar < 0 ? line : line.slice(0, bar)).toUpperCase();
      CONSTANTS[name] ??= typeCode(name);
    }
  }
}
for (const name of ['FILE_DESCRIPTION', 'FILE_NAME', 'FILE_SCHEMA']) CONSTANTS[name] = typeCode(name);
