/// Writes the lines of one new IFC file, each checked against the schema. Values are STEP text: references
/// "#n", reals, strings and lists as they will stand in the file.

import { idText } from '../forms/id-text';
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

/// A GlobalId that is always the same for the same seed. Its first character is always "0".
export function guid(seed: string): string {
  const words = Uint32Array.of(0x811c9dc5, 0x01000193, 0xdeadbeef, 0x9e3779b9);
  for (let i = 0; i < seed.length; i++) {
    for (let k = 0; k < 4; k++) {
      words[k] = Math.imul(words[k] ^ (seed.charCodeAt(i) + k), 0x01000193 + 2 * k);
      words[(k + 1) % 4] ^= words[k] >>> 13;
    }
  }
  words[0] &= 0x03ffffff;
  return idText(words.reduce((bits, word) => (bits << 32n) | BigInt(word), 0n));
}
