/// The families of other programs, as their names tell them: elements called "Desk: 1600" and "Desk: 1800" are two sizes
/// of one desk.

import { isLoose } from '../library/from-model';
import type { ModelWriter } from '../write/writer';

export interface GuessedFamily {
  key: string; // "g:IfcFurniture:Desk"
  name: string;
  how: 'occurrence' | 'type' | 'numbers'; // by which names it was told
}

const LOOKED_AT = 200; // elements of a type

const before = (name: string): string => (name.indexOf(':') > 0 ? name.slice(0, name.indexOf(':')).trim() : '');

export function guessFamily(cls: string, typeName: string, elements: readonly string[]): GuessedFamily {
  const family = (name: string, how: GuessedFamily['how'], shown = name): GuessedFamily => ({ key: `g:${cls}:${name}`, name: shown, how });
  const [first, ...others] = new Set(elements.slice(0, LOOKED_AT).map(before));
  if (first && !others.length) return family(first, 'occurrence');
  if (before(typeName)) return family(before(typeName), 'type');
  const plain = typeName.replace(/\d+(?:[.,]\d+)*/g, '#').replace(/\s+/g, ' ').trim();
  return family(plain, 'numbers', plain.replaceAll('#', '…'));
}

export interface ForeignSize {
  name: string;
  elements: number[];
}
export interface ForeignFamily extends GuessedFamily {
  cls: string;
  sizes: ForeignSize[];
}

/// What the application made carries a set that says how.
const isOwn = (w: ModelWriter, id: number): boolean => Object.keys(w.psetsOf(id)).some((name) => name.startsWith('Orvane_'));

/// The things of a model that no family of ours has made, by family and size. Types without elements are left out.
export function foreignFamilies(w: ModelWriter): ForeignFamily[] {
  const found = new Map<string, ForeignFamily>();
  const { read, file } = w;
  for (const relation of w.index.ofType('IFCRELDEFINESBYTYPE')) {
    const type = read.r(relation, 'RelatingType');
    const elements = read.refs(read.a(relation, 'RelatedObjects')).filter((id) => isLoose(w, id));
    if (type === undefined || !elements.length || isOwn(w, type) || isOwn(w, elements[0])) continue;
    const cls = file.schema.entity(file.type(elements[0])!)?.name ?? '';
    const nameOf = (id: number) => read.str(read.a(id, 'Name')) ?? '';
    const guess = guessFamily(cls, nameOf(type), elements.slice(0, LOOKED_AT).map(nameOf));
    const family = found.get(guess.key) ?? { ...guess, cls, sizes: [] };
    found.set(guess.key, family);
    const whole = nameOf(type) || nameOf(elements[0]);
    const size = (whole.startsWith(guess.name) ? whole.slice(guess.name.length) : whole).replace(/^[\s:]+/, '') || whole;
    const same = family.sizes.find(({ name }) => name === size); // some programs make a type for each element
    if (same) same.elements.push(...elements);
    else family.sizes.push({ name: size, elements });
  }
  return [...found.values()].filter(({ name }) => name);
}
