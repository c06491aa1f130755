/// The kinds of equipment that can be placed: which values a person sets, what they are in IFC, and how a piece is
/// built from its values. A kind that can't be built from them refuses.

import { refuse } from '../../../base/refusal';
import { sizesFor } from '../../../engines/flow';
import { t } from '../../../shell/texts/i18n';
import type { Row } from '../../write/line-writer';
import type { ModelWriter } from '../../write/writer';
import { DUCT_SYSTEMS, PIPE_SYSTEMS } from '../runs/systems';
import type { Built } from './built';

export type Value = string | number;
export type Values = Readonly<Record<string, Value>>;

/// What a value may be: a length in mm, a pipe size in inches, a system, one of some words, or a family's id.
export type FieldType = 'len' | 'kw' | 'nps' | 'sys:pipe' | 'sys:duct' | 'fam' | readonly string[];

export type Field = readonly [key: string, type: FieldType, usual: Value];

/// Occurrence and type with its predefined type in IFC4, then in IFC2X3.
export type IfcNames = readonly [occ: string, type: string, predefined: string, occ2: string, type2: string, predefined2: string];

export interface Kind {
  fields: readonly Field[];
  psets?(values: Values, w: ModelWriter): [name: string, rows: Row[]][]; // of its own, beside those that all have
  cls: IfcNames | ((values: Values) => IfcNames);
  build(values: Values): Built;
}

export const EQUIPMENT: Record<string, Kind> = {};

export const addKinds = (kinds: Record<string, Kind>): void => void Object.assign(EQUIPMENT, kinds);

export const kindOf = (kind: string): Kind => (Object.hasOwn(EQUIPMENT, kind) ? EQUIPMENT[kind] : refuse('mep.eq.err.kind'));

/// Whether a model knows a manufacturer's family; told by whoever keeps them.
export const familyCheck = { has: (_id: string): boolean => false };

const LENGTHS = [10, 20_000];

function clean(type: FieldType, value: unknown): Value | null {
  if (type === 'len' || type === 'kw') {
    const [least, most] = type === 'len' ? LENGTHS : [0.1, 5000];
    const number = typeof value === 'number' ? value : Number.NaN;
    return number >= least && number <= most ? Math.round(number * 1000) / 1000 : null;
  }
  const text = String(value);
  if (type === 'fam') return familyCheck.has(text) ? text : null;
  const words = type === 'nps' ? sizesFor('steel', '40') : type === 'sys:pipe' ? Object.keys(PIPE_SYSTEMS) : type === 'sys:duct' ? Object.keys(DUCT_SYSTEMS) : type;
  return words.includes(text) ? text : null;
}

/// A kind's values, each checked, in the order of its fields; what is missing takes its usual value.
export function equipmentValues(kind: string, given: Readonly<Record<string, unknown>>): Values {
  return Object.fromEntries(
    kindOf(kind).fields.map(([key, type, usual]) => {
      const value = (Object.hasOwn(given, key) ? given[key] : null) ?? usual;
      return [key, clean(type, value) ?? refuse('mep.eq.err.value', { what: t(`mep.eq.f.${key.toLowerCase()}`) })];
    }),
  );
}

export const buildEquipment = (kind: string, values: Values): Built => kindOf(kind).build(values);

/// Refuses sizes that don't go together.
export const fits = (fit: boolean): void => void (fit || refuse('mep.eq.err.fit'));

export const num = (values: Values, key: string): number => Number(values[key]);
export const str = (values: Values, key: string): string => String(values[key]);
