/// Writes the lines of one new IFC file, each checked against the schema. Values are STEP text: references
/// "#n", reals, strings and lists as they will stand in the file.

import { schemaFor } from '../schema';
import { formatReal } from '../step';

type Schema = ReturnType<typeof schemaFor>;
type Attributes = Record<string, string | null | undefined>;

export class Writer {
  readonly lines: string[] = [];
  private readonly schema: Schema;
  private readonly once = new Map<string, string>(); // line text to its reference

  constructor(private readonly schemaName: string) {
    this.schema = schemaFor(schemaName);
  }

  /// The text of one entity instance. Fails on a class, an attribute or a gap that the schema does not allow.
  line(cls: string, attributes: Attributes): string {
    const entity = this.schema.entity(cls.toUpperCase());
    if (!entity || entity.abstract) throw new Error(`${cls} is not an entity of ${this.schemaName}`);
    for (const name of Object.keys(attributes)) {
      if (!entity.attrs.some((attr) => attr.name === name)) throw new Error(`${entity.name} has no attribute ${name}`);
    }
    const values = entity.attrs.map(({ name, t }) => {
      if (entity.derived.has(name)) return '*';
      const value = attributes[name];
      if (value !== undefined && value !== null && value !== '$') return value;
      if (!t.opt) throw new Error(`${entity.name}.${name} is required`);
      return '$';
    });
    return `${entity.upper}(${values.join(',')})`;
  }

  add(text: string): string {
    const ref = `#${this.lines.length + 1}`;
    this.lines.push(`${ref}=${text};`);
    return ref;
  }

  ent(cls: string, attributes: Attributes): string {
    return this.add(this.line(cls, attributes));
  }

  /// Like `ent`, but the same text is written only once.
  one(cls: string, attributes: Attributes): string {
    const text = this.line(cls, attributes);
    let ref = this.once.get(text);
    if (!ref) this.once.set(text, (ref = this.add(text)));
    return ref;
  }

  pt(p: readonly number[]): string {
    return this.one('IfcCartesianPoint', { Coordinates: reals(p) });
  }

  dir(d: readonly number[]): string {
    return this.one('IfcDirection', { DirectionRatios: reals(d.map((v) => Math.round(v * 1e12) / 1e12)) });
  }
}

const reals = (list: readonly number[]): string => `(${list.map(formatReal).join(',')})`;

/// The STEP text of a predefined type for a class; an unknown one becomes NOTDEFINED where there is that.
export function PREDEF(schema: Schema, cls: string, value: string | null | undefined): string | undefined {
  if (!value) return undefined;
  const entity = schema.entity(cls.toUpperCase());
  const type = entity?.attrs.find((attr) => attr.name === 'PredefinedType')?.t.tname;
  if (!type) return undefined;
  const row = schema.table.typ[type.toUpperCase()];
  const allowed = row?.[1] === 'e' ? (row[2] ?? '').split(';') : [];
  const wanted = value.toUpperCase();
  if (allowed.includes(wanted)) return `.${wanted}.`;
  return allowed.includes('NOTDEFINED') ? '.NOTDEFINED.' : undefined;
}

const ALPHABET = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_$';

/// A GlobalId that is always the same for the same seed: the cyrb128 hash in 22 characters.
export function guid(seed: string): string {
  let [a, b, c, d] = [1779033703, 3144134277, 1013904242, 2773480762];
  for (let i = 0; i < seed.length; i++) {
    const k = seed.charCodeAt(i);
    a = b ^ Math.imul(a ^ k, 597399067);
    b = c ^ Math.imul(b ^ k, 2869860233);
    c = d ^ Math.imul(c ^ k, 951274213);
    d = a ^ Math.imul(d ^ k, 2716044179);
  }
  a = Math.imul(c ^ (a >>> 18), 597399067);
  b = Math.imul(d ^ (b >>> 22), 2869860233);
  c = Math.imul(a ^ (c >>> 17), 951274213);
  d = Math.imul(b ^ (d >>> 19), 2716044179);
  a ^= b ^ c ^ d;
  b ^= a;
  c ^= a;
  d ^= a;
  let bits = [a, b, c, d].reduce((all, word) => (all << 32n) | BigInt(word >>> 0), 0n);
  // the standard's form keeps 2 bits in the first character; here they are the lowest
  const first = ALPHABET[Number(bits & 3n)];
  bits >>= 2n;
  let rest = '';
  for (let i = 0; i < 21; i++, bits >>= 6n) rest = ALPHABET[Number(bits & 63n)] + rest;
  return first + rest;
}
