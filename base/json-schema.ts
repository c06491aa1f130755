/// The part of JSON Schema in which tools name their inputs, and the check of a value against it.

export interface JsonSchema {
  type?: 'object' | 'array' | 'string' | 'number' | 'integer' | 'boolean';
  description?: string;
  /**
   * The check below neither reads this nor fills it in.
   */
  default?: unknown;
  enum?: readonly (string | number)[];
  // objects
  properties?: Readonly<Record<string, JsonSchema>>;
  required?: readonly string[];
  /**
   * Left out, it means true, and unknown fields pass. A schema here checks the fields that
   * properties doesn't name.
   */
  additionalProperties?: boolean | JsonSchema;
  maxProperties?: number;
  // lists
  items?: JsonSchema;
  minItems?: number;
  maxItems?: number;
  // texts and numbers
  minLength?: number;
  maxLength?: number;
  minimum?: number;
  maximum?: number;
  anyOf?: readonly JsonSchema[];
}

/// What is wrong with a value, in words that name the place, or null when it fits.
export function schemaFault(value: unknown, schema: JsonSchema, name = 'The value'): string | null {
  // Other rules beside anyOf are not looked at. When no alternative fits, the fault of the first
  // one is told.
  if (schema.anyOf) {
    const faults = schema.anyOf.map((each) => schemaFault(value, each, name));
    return faults.includes(null) ? null : faults[0];
  }
  if (schema.type && !isOf(value, schema.type)) return `${name} must be ${KIND[schema.type]}.`;
  if (schema.enum && !schema.enum.includes(value as string)) return `${name} must be one of ${schema.enum.join(', ')}.`;
  if (typeof value === 'string') return sizeFault(value.length, schema.minLength, schema.maxLength, name, 'characters');
  if (typeof value === 'number') {
    if (value < (schema.minimum ?? -Infinity)) return `${name} must be at least ${schema.minimum}.`;
    return value > (schema.maximum ?? Infinity) ? `${name} must be at most ${schema.maximum}.` : null;
  }
  if (Array.isArray(value)) {
    const fault = sizeFault(value.length, schema.minItems, schema.maxItems, name, 'items');
    return fault ?? (schema.items ? first(value, (item, at) => schemaFault(item, schema.items!, `${name}[${at}]`)) : null);
  }
  // Null, undefined and booleans that got past type and enum have nothing more to check.
  return typeof value === 'object' && value !== null ? fieldFault(value, schema, name) : null;
}

function fieldFault(value: object, { properties = {}, required = [], additionalProperties = true, maxProperties }: JsonSchema, name: string): string | null {
  const missing = required.find((field) => !Object.hasOwn(value, field));
  if (missing !== undefined) return `${name} must have "${missing}".`;
  const fields = Object.entries(value);
  return (
    sizeFault(fields.length, undefined, maxProperties, name, 'fields') ??
    first(fields, ([field, inner]) => {
      // Only own properties count, or a field called "constructor" would find an inherited
      // function in place of a schema.
      const schema = Object.hasOwn(properties, field) ? properties[field] : additionalProperties;
      // The field's name comes from the value and may be of any length, so the message cuts it.
      if (schema === false) return `${name} has no field "${field.slice(0, 60)}".`;
      // A nested fault names the inner field alone, without the path to it: a wrong x in {size:
      // {x: "a"}} is told as "x". List items do keep their list's name and index.
      return schema === true ? null : schemaFault(inner, schema, field);
    })
  );
}

/**
 * A limit that is left out arrives as undefined and becomes 0 or Infinity through the defaults, so
 * it finds no fault.
 */
function sizeFault(size: number, least = 0, most = Infinity, name: string, what: string): string | null {
  if (size < least) return `${name} must have at least ${least} ${what}.`;
  return size > most ? `${name} must have at most ${most} ${what}.` : null;
}

function first<T>(list: readonly T[], fault: (item: T, at: number) => string | null): string | null {
  for (const [at, item] of list.entries()) {
    const found = fault(item, at);
    if (found) return found;
  }
  return null;
}

const KIND = { object: 'an object', array: 'a list', string: 'a text', number: 'a number', integer: 'a whole number', boolean: 'true or false' };

function isOf(value: unknown, type: keyof typeof KIND): boolean {
  if (type === 'array') return Array.isArray(value);
  if (type === 'object') return typeof value === 'object' && value !== null && !Array.isArray(value);
  if (type === 'integer') return Number.isInteger(value);
  // NaN and the infinities have the typeof "number" too, so they are refused separately.
  return typeof value === type && (type !== 'number' || Number.isFinite(value));
}
