/// The words of the query language: its own, those for kinds of elements, and those for their fields.

import type { PropertyIndex, ValueKind } from '../../model/index/property-index';

export const CLAUSES = ['select', 'from', 'join', 'where', 'group by', 'order by', 'limit'] as const;
export const AGGS = ['sum', 'avg', 'min', 'max', 'count'] as const;
export const JOINS = ['host', 'contains', 'level', 'type', 'room'] as const;
export type Agg = (typeof AGGS)[number];
export type Join = (typeof JOINS)[number];

const OTHERS = ['on', 'by', 'desc', 'asc', 'and', 'or', 'not', 'has', 'contains', 'starts', 'is'];

/// Words that end a name or a value that isn't in quotes.
export const RESERVED: ReadonlySet<string> = new Set([...CLAUSES.map((clause) => clause.split(' ')[0]), ...OTHERS]);

// ---- kinds

/// The IFC classes that each word stands for, by how their names begin. One with a $ is the whole name.
const KIND: Record<string, string[]> = {
  element: ['ifc'],
  wall: ['ifcwall'],
  curtainwall: ['ifccurtainwall'],
  door: ['ifcdoor'],
  window: ['ifcwindow'],
  slab: ['ifcslab'],
  floor: ['ifcslab'],
  roof: ['ifcroof'],
  covering: ['ifccovering'],
  stair: ['ifcstair'],
  ramp: ['ifcramp'],
  railing: ['ifcrailing'],
  column: ['ifccolumn'],
  beam: ['ifcbeam'],
  member: ['ifcmember'],
  plate: ['ifcplate'],
  footing: ['ifcfooting'],
  pile: ['ifcpile'],
  space: ['ifcspace$'],
  room: ['ifcspace$'],
  furnishing: ['ifcfurnish', 'ifcfurniture', 'ifcsystemfurniture'],
  pipe: ['ifcpipe'],
  duct: ['ifcduct'],
  cable: ['ifccable'],
  valve: ['ifcvalve'],
  pump: ['ifcpump'],
  fan: ['ifcfan$'],
  light: ['ifclight', 'ifclamp'],
  outlet: ['ifcoutlet'],
  sensor: ['ifcsensor'],
  tank: ['ifctank'],
  proxy: ['ifcbuildingelementproxy'],
};
const IRREGULAR: Record<string, string> = { rooves: 'roof', furniture: 'furnishing' };
export const KINDS = Object.keys(KIND);

export interface Kind {
  word: string;
  prefixes: string[];
  exact?: true;
}

const isKind = (word: string) => Object.hasOwn(KIND, word);

/// The kind that a word names, in the singular or plural, or an IFC class by its own name.
export function kindOf(typed: string): Kind | null {
  const word = typed.toLowerCase();
  if (/^ifc[a-z0-9]+$/.test(word)) return { word, prefixes: [word], exact: true };
  let one = Object.hasOwn(IRREGULAR, word) ? IRREGULAR[word] : word;
  if (!isKind(one)) {
    if (one.endsWith('ies')) one = `${one.slice(0, -3)}y`;
    else if (one.endsWith('es') && isKind(one.slice(0, -2))) one = one.slice(0, -2);
    else if (one.endsWith('s')) one = one.slice(0, -1);
  }
  return isKind(one) ? { word: one, prefixes: KIND[one] } : null;
}

export function isOfKind({ word, prefixes, exact }: Kind, cls: string): boolean {
  const name = cls.toLowerCase();
  if (word === 'element') return name !== 'ifcspace';
  return prefixes.some((prefix) => (exact ? name === prefix : `${name}$`.startsWith(prefix)));
}

// ---- fields

/// Fields of every element, with those of the property index behind them.
export const BUILTIN: Readonly<Record<string, string>> = {
  name: 'name',
  class: 'cls',
  type: 'type',
  level: 'storey',
  storey: 'storey',
  id: 'guid',
  guid: 'guid',
  tag: 'tag',
  objecttype: 'objtype',
  material: 'material',
};

/// Quantities, by what the standard's quantity sets call them; the first that an element has counts.
export const QUANT: Readonly<Record<string, { kind: ValueKind; labels: string[] }>> = {
  width: { kind: 'length', labels: ['Width', 'NominalWidth'] },
  height: { kind: 'length', labels: ['Height', 'NominalHeight'] },
  length: { kind: 'length', labels: ['Length', 'NominalLength'] },
  perimeter: { kind: 'length', labels: ['Perimeter', 'NetPerimeter', 'GrossPerimeter'] },
  area: { kind: 'area', labels: ['NetArea', 'NetSideArea', 'NetFloorArea', 'Area', 'GrossArea', 'GrossSideArea', 'GrossFloorArea', 'OuterSurfaceArea'] },
  volume: { kind: 'volume', labels: ['NetVolume', 'Volume', 'GrossVolume'] },
  weight: { kind: 'number', labels: ['NetWeight', 'Weight', 'GrossWeight'] },
};

// ---- help while typing

export interface Completions {
  kinds: string[];
  fields: string[];
  words: string[];
}

export function completions(index: Pick<PropertyIndex, 'fields'>): Completions {
  const properties = index.fields.flatMap(({ group, label }) => (group ? [`${group}.${label}`] : []));
  return {
    kinds: [...KINDS.filter((word) => word !== 'element').map((word) => (word.endsWith('s') ? word : `${word}s`)), 'elements'],
    fields: [...new Set([...Object.keys(BUILTIN).filter((field) => field !== 'storey' && field !== 'guid'), ...Object.keys(QUANT), ...properties])],
    words: [...new Set([...CLAUSES, ...OTHERS, ...AGGS, ...JOINS])],
  };
}

/// How many letters to add, drop or change to make one text of another.
export function leven(a: string, b: string): number {
  let row = Array.from({ length: b.length + 1 }, (_, at) => at);
  for (let i = 1; i <= a.length; i++) {
    const next = [i];
    for (let j = 1; j <= b.length; j++) next[j] = Math.min(next[j - 1] + 1, row[j] + 1, row[j - 1] + Number(a[i - 1] !== b[j - 1]));
    row = next;
  }
  return row[b.length];
}

/// The words that a mistyped one may stand for, the likeliest first.
export function nearest(typed: string, words: Iterable<string>): string[] {
  const wanted = typed.toLowerCase();
  const most = wanted.length < 5 ? 1 : wanted.length < 9 ? 2 : 3;
  return [...new Set(words)]
    .filter((word) => Math.abs(word.length - wanted.length) <= most)
    .map((word) => ({ word, far: leven(wanted, word.toLowerCase()) }))
    .filter(({ far }) => far <= most)
    .sort((a, b) => a.far - b.far)
    .slice(0, 3)
    .map(({ word }) => word);
}
