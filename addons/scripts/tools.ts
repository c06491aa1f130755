/// The tools as scripts see them: each a function of `wj` with named arguments, spelt as the language wants it.

export type Language = 'lua' | 'python';

export interface ToolDefinition {
  name: string;
  title: string;
  description: string;
  group: string;
  inputSchema: object;
}

/**
 * One argument, with its name in the schema, which Lua uses, beside its Python spelling.
 */
export interface ToolArg {
  name: string;
  py: string; // its Python spelling
  type: string; // "float", "one of …"
  required: boolean;
  description: string;
  first?: unknown; // of the values that it may have
}

export interface ToolEntry {
  name: string;
  py: string;
  group: string;
  summary: string;
  doc: string;
  args: ToolArg[];
}

interface Property {
  type?: string | string[];
  description?: string;
  enum?: unknown[];
}
interface Schema {
  properties?: Record<string, Property>;
  required?: string[];
}

/**
 * Compared with their case, as Python does: `None` is taken but `none` is free.
 */
const PY_WORDS = new Set('False None True and as assert async await break class continue def del elif else except finally for from global if import in is lambda nonlocal not or pass raise return try while with yield'.split(' '));
const LUA_WORDS = new Set('and break do else elseif end false for function goto if in local nil not or repeat return then true until while'.split(' '));

/// A name as Python takes it: `class` becomes `class_`.
export function pyName(name: string): string {
  // The second replacement puts an underscore before a leading digit, or makes one out of an empty
  // name: "2d-grid" gives "2d_grid" and then "_2d_grid".
  const safe = name.replace(/\W/g, '_').replace(/^(?=\d|$)/, '_');
  return PY_WORDS.has(safe) ? `${safe}_` : safe;
}

/**
 * The Python names on the right are also the keys of BLANKS, so a change here needs one there.
 */
const TYPES: Record<string, string> = { integer: 'int', number: 'float', string: 'str', boolean: 'bool', array: 'list', object: 'dict' };

/**
 * An enum says more than its type and goes first. A type that TYPES does not know is shown as it
 * is.
 */
function typeText({ type, enum: words }: Property): string {
  if (words) return `one of ${words.map((word) => JSON.stringify(word)).join(', ')}`;
  if (Array.isArray(type)) return type.join(' or ');
  return type ? (TYPES[type] ?? type) : 'any';
}

export const describeTools = (tools: readonly ToolDefinition[]): ToolEntry[] =>
  tools.map(({ name, title, description, group, inputSchema }) => {
    // The schema is taken on trust of its shape; a tool without properties or required simply gets
    // no arguments or no needed ones.
    const { properties = {}, required = [] } = inputSchema as Schema;
    const args = Object.entries(properties).map(([key, property]): ToolArg => ({
      name: key, py: pyName(key), type: typeText(property), required: required.includes(key), description: property.description ?? '', ...(property.enum && { first: property.enum[0] }),
    }));
    return { name, py: pyName(name), group, summary: title, doc: description, args };
  });

/// A value as Python writes it.
export function pythonLiteral(value: unknown): string {
  if (value === true) return 'True';
  if (value === false) return 'False';
  // Rounded to three decimals, so 3000.2504 is written as 3000.25. NaN and the infinities fail the
  // test and end up as None below.
  if (typeof value === 'number' && Number.isFinite(value)) return String(Math.round(value * 1000) / 1000 + 0);
  // The JSON form escapes quotes and line breaks, so a text from the model cannot leave its
  // literal.
  if (typeof value === 'string') return JSON.stringify(value);
  // Has to come before the branch for objects, which would write it as a dict.
  if (value instanceof Reference) return value.text;
  if (Array.isArray(value)) return `[${value.map(pythonLiteral).join(', ')}]`;
  if (typeof value !== 'object' || value === null) return 'None';
  return `{${Object.entries(value).map(([key, each]) => `${JSON.stringify(key)}: ${pythonLiteral(each)}`).join(', ')}}`;
}

/// Stands for a variable that the script has set before.
export class Reference {
  /**
   * The text goes into the script as it stands, without quotes, so it must be a Python expression.
   */
  constructor(readonly text: string) {}
}

const BLANKS: Record<string, [python: string, lua: string]> = { int: ['0', '0'], float: ['0', '0'], str: ["''", "''"], bool: ['False', 'false'], list: ['[]', '{}'], dict: ['{}', '{}'] };

/// A call with what the tool must be told.
export function template({ name, py, args }: ToolEntry, language: Language): string {
  // Optional arguments are left out, so the call shows the least that has to be filled in.
  const needed = args.filter(({ required }) => required);
  if (language === 'python') return `wj.${py}(${needed.map((arg) => `${arg.py}=${arg.first === undefined ? (BLANKS[arg.type]?.[0] ?? 'None') : pythonLiteral(arg.first)}`).join(', ')})`;
  // A name that is no plain Lua word goes in brackets and quotes. Quotes and backslashes are taken
  // out of it, so that it cannot end the text early.
  const key = (of: string) => (/^[A-Za-z_]\w*$/.test(of) && !LUA_WORDS.has(of) ? of : `["${of.replace(/["\\]/g, '')}"]`);
  const blank = ({ first, type }: ToolArg) => (first === undefined ? (BLANKS[type]?.[1] ?? 'nil') : JSON.stringify(first));
  // Lua has no named arguments, so they travel in one table; a tool without needed ones is called
  // with empty parentheses.
  return needed.length ? `wj.${name}{ ${needed.map((arg) => `${key(arg.name)} = ${blank(arg)}`).join(', ')} }` : `wj.${name}()`;
}

/// What `help` says of a tool.
export const helpOf = (entry: ToolEntry, language: Language): string =>
  [entry.doc, '', template(entry, language), ...entry.args.map(({ name, py, type, required, description }) => `  ${language === 'python' ? py : name} (${type}${required ? ', needed' : ''})${description ? `: ${description}` : ''}`)].join('\n');

/// An empty Lua table may be a list or a record: the schema says which.
export function fitEmpty(schema: unknown, value: unknown, depth = 0): unknown {
  // Beyond 40 levels the value is returned as it is, which bounds the recursion. So is one without
  // a schema.
  if (depth > 40 || typeof schema !== 'object' || schema === null || typeof value !== 'object' || value === null) return value;
  const { type, items, properties = {}, additionalProperties } = schema as { type?: string | string[]; items?: unknown; properties?: Record<string, unknown>; additionalProperties?: unknown };
  // Turns a single type, a list of types or a missing one into a list.
  const types = [type].flat();
  const only = (wanted: string, other: string) => types.includes(wanted) && !types.includes(other);
  // Converts just where the schema leaves no choice: {} for an empty list if "object" is allowed
  // and "array" is not. Lists with content keep their form, and their items are looked at in turn.
  if (Array.isArray(value)) return !value.length && only('object', 'array') ? {} : value.map((each) => fitEmpty(items, each, depth + 1));
  const entries = Object.entries(value);
  if (!entries.length) return only('array', 'object') ? [] : value;
  // Asks for own properties, so a key such as "constructor" does not find what objects inherit.
  // Keys that are not listed follow additionalProperties.
  return Object.fromEntries(entries.map(([key, each]) => [key, fitEmpty(Object.hasOwn(properties, key) ? properties[key] : additionalProperties, each, depth + 1)]));
}
