/// What a person can fill in at once where an element fails a requirement: one property, or one attribute that is a text.

import type { Facet } from '../../../formats/ids/ids';
import { refuse } from '../../../base/refusal';
import { readDouble } from '../../../formats/ids/values';
import type { LineScalar } from '../../ifc/types';
import { op } from '../../write/operation';
import type { FailedFacet } from './check';

export interface Fill {
  kind: 'text' | 'number' | 'length' | 'yes';
  choices: string[]; // what is asked for, when that is known
  set?: string; // property set
  name: string; // property or attribute
  type: string; // IFC type, upper case
}

const LENGTHS = new Set(['IFCLENGTHMEASURE', 'IFCPOSITIVELENGTHMEASURE', 'IFCNONNEGATIVELENGTHMEASURE']);
const TEXTS = new Set(['IFCLABEL', 'IFCTEXT', 'IFCIDENTIFIER', 'IFCURIREFERENCE', 'IFCDATE', 'IFCDATETIME', 'IFCTIME', 'IFCDURATION']);
const ATTRIBUTES: Record<string, string | undefined> = { Name: 'IFCLABEL', Description: 'IFCTEXT', ObjectType: 'IFCLABEL', Tag: 'IFCIDENTIFIER', LongName: 'IFCLABEL' };

const plain = (value: object): string => ('simple' in value && typeof value.simple === 'string' ? value.simple : '');

export function fillFor({ facet, code }: Pick<FailedFacet, 'facet' | 'code'>): Fill | null {
  if (code !== 'novalue' && code !== 'value' && code !== 'datatype') return null;
  const choices = choicesOf(facet);
  if (facet.kind === 'attribute') {
    const name = plain(facet.name);
    const type = ATTRIBUTES[name];
    return type ? { kind: 'text', choices, name, type } : null;
  }
  if (facet.kind !== 'property') return null;
  const [set, name] = [plain(facet.propertySet), plain(facet.baseName)];
  // a value of another type is the author's to change
  if (!set || !name || code === 'datatype' || /^Qto_|^BaseQuantities$/.test(set)) return null;
  const type = facet.dataType ?? 'IFCLABEL';
  const kind = TEXTS.has(type) ? 'text' : type === 'IFCBOOLEAN' || type === 'IFCLOGICAL' ? 'yes' : LENGTHS.has(type) ? 'length' : 'number';
  return { kind, choices: kind === 'text' ? choices : [], set, name, type };
}

function choicesOf(facet: Facet): string[] {
  const value = 'value' in facet ? facet.value : undefined;
  return !value ? [] : 'simple' in value ? [value.simple] : (value.enumeration ?? []);
}

/// Writes what was typed; `toMm` reads lengths in the person's unit.
export const fillOp = (id: number, { kind, set, name, type }: Fill, typed: string, toMm: (text: string) => number) =>
  op((w) => {
    if (!w.file.has(id)) return refuse('ids.fill.gone');
    let value: LineScalar = typed;
    if (kind === 'yes') value = typed === 'true';
    if (kind === 'number') value = readDouble(typed.replace(',', '.')) ?? refuse('ids.fill.number');
    if (kind === 'length') {
      const mm = toMm(typed);
      if (!Number.isFinite(mm)) refuse('ids.fill.number');
      value = w.round(w.u(mm));
    }
    if (set) w.upsertPset(id, set, [[name, type, value]]);
    else w.write({ ...w.touch(id), [name]: w.T(type, value) });
    return { id, ids: [id] };
  });
