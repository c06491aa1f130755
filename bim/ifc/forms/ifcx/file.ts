/// An IFCX file as it stands in JSON: nodes addressed by paths, with attributes, named children and nodes that
/// they inherit from. Reading cleans what it takes; only text that is no such file at all fails.

export type Json = null | boolean | number | string | Json[] | { [key: string]: Json };
export type JsonRecord = { [key: string]: Json };

export interface IfcxImport {
  uri: string;
  integrity?: string;
}

export type DataType = 'Object' | 'Real' | 'Integer' | 'String' | 'Boolean';
export type QuantityKind = 'Length' | 'Area' | 'Volume';

export interface ValueSchema {
  dataType: DataType | 'Array'; // the format knows more; those are taken as they are
  objectRestrictions?: { values: Record<string, ValueSchema> };
  quantityKind?: QuantityKind;
  optional?: boolean;
}

export interface AttributeSchema {
  uri?: string;
  value: ValueSchema;
}

export interface DataNode {
  path: string;
  attributes?: JsonRecord;
  children?: Record<string, string | null>; // null deletes an inherited child
  inherits?: Record<string, string | null>;
}

export interface IfcxFile {
  header?: JsonRecord;
  imports: IfcxImport[];
  schemas: Record<string, AttributeSchema>;
  data: DataNode[];
}

export type IfcxCode =
  | 'ifcx.imp.integrity'
  | 'ifcx.imp.deep'
  | 'ifcx.imp.missing'
  | 'ifcx.imp.bad'
  | 'ifcx.cmp.inherit-cycle'
  | 'ifcx.cmp.inherit-missing'
  | 'ifcx.cmp.child-cycle'
  | 'ifcx.cmp.child-missing'
  | 'ifcx.cmp.limit'
  | 'ifcx.map.two-projects'
  | 'ifcx.map.no-class'
  | 'ifcx.map.dropped'
  | 'ifcx.val.unknown'
  | 'ifcx.val.null'
  | 'ifcx.val.type'
  | 'ifcx.val.missing';

export interface IfcxIssue {
  level: 'error' | 'warning' | 'info';
  code: IfcxCode;
  vars: Record<string, string | number>;
  path?: string;
  attribute?: string;
  where?: string; // inside the attribute's value
}

export class IfcxError extends Error {
  override name = 'IfcxError';
  constructor(readonly code: 'json' | 'form') {
    super(code === 'json' ? 'The text is not JSON' : 'The file has no list of data nodes');
  }
}

export const isRecord = (value: unknown): value is JsonRecord => typeof value === 'object' && value !== null && !Array.isArray(value);

/// Entries of a record that pass a test, in a record that no key can harm.
function entries<T>(value: Json | undefined, of: (one: Json) => T | undefined): Record<string, T> | undefined {
  if (!isRecord(value)) return undefined;
  const clean = Object.create(null) as Record<string, T>;
  for (const [key, one] of Object.entries(value)) {
    const taken = of(one);
    if (taken !== undefined) clean[key] = taken;
  }
  return clean;
}

const pathOrNull = (value: Json): string | null | undefined => (value === null || typeof value === 'string' ? value : undefined);

export function parseIfcx(text: string): IfcxFile {
  let file: Json;
  try {
    file = JSON.parse(text) as Json;
  } catch {
    throw new IfcxError('json');
  }
  if (!isRecord(file) || !Array.isArray(file.data)) throw new IfcxError('form');
  const imports: IfcxImport[] = [];
  for (const one of Array.isArray(file.imports) ? file.imports : []) {
    if (isRecord(one) && typeof one.uri === 'string') imports.push({ uri: one.uri, ...(typeof one.integrity === 'string' ? { integrity: one.integrity } : {}) });
  }
  const data: DataNode[] = [];
  for (const one of file.data) {
    if (!isRecord(one) || typeof one.path !== 'string') continue;
    data.push({ path: one.path, attributes: entries(one.attributes, (value) => value), children: entries(one.children, pathOrNull), inherits: entries(one.inherits, pathOrNull) });
  }
  const schemas = entries(file.schemas, (value) => (isRecord(value) && isRecord(value.value) && typeof value.value.dataType === 'string' ? (value as unknown as AttributeSchema) : undefined));
  return { ...(isRecord(file.header) ? { header: file.header } : {}), imports, schemas: schemas ?? {}, data };
}
