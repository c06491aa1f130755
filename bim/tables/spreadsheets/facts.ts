/// What elements say of themselves, as sheets write it: one value under one title. "Name" is an attribute,
/// "Pset_DoorCommon.FireRating" a property; what the element doesn't say itself comes from its type.

import type { Value } from '../../ifc/geometry/context';
import type { StepValue } from '../../ifc/types';
import { isRecord } from '../../write/own-values';
import type { ModelWriter } from '../../write/writer';
import { ATTR_TYPE, EDITABLE_ATTRS } from '../../model/editor';
import { materialName } from '../../model/index/material-name';
import { kindOfType } from '../../model/cell-values';

export type FactValue = string | number | boolean | null;

/// Where a value is written to.
export type FactPlace = { attribute: string } | { set: string; property: string };

export interface Fact {
  value: FactValue;
  type?: string; // IFC type of the value; without one it can only be read
  place?: FactPlace;
  fromType?: true; // the element's type says it
}

export type Facts = ReadonlyMap<string, Fact>;

/// The first columns of every sheet.
export const READ_ONLY = ['Class', 'Type', 'Storey', 'Material'] as const;

/// Reads the facts of many elements; sets that they share are read once.
export function factReader(w: ModelWriter): (id: number) => Facts {
  const { read } = w;
  const sets = new Map<number, [title: string, fact: Fact][]>();
  const types = new Map<number, [title: string, fact: Fact][]>();
  const setOf = (id: number) => {
    let facts = sets.get(id);
    if (!facts) sets.set(id, (facts = factsOfSet(w, id)));
    return facts;
  };
  const typeFacts = (id: number) => {
    let facts = types.get(id);
    if (!facts) {
      const all = w.defs(id).flatMap(({ def }) => setOf(def));
      types.set(id, (facts = all.map(([title, fact]) => [title, { ...fact, fromType: true }])));
    }
    return facts;
  };
  return (id) => {
    const type = w.typeOf(id) ?? undefined;
    const storey = w.storeyOf(id) ?? undefined;
    const material = w.materialRel(id) ?? (type === undefined ? null : w.materialRel(type));
    const facts = new Map<string, Fact>([
      ['Class', { value: w.file.schema.entity(w.file.type(id) ?? '')?.name ?? null }],
      ['Type', { value: read.str(read.a(type, 'Name')) ?? null }],
      ['Storey', { value: read.str(read.a(storey, 'Name')) ?? null }],
      ['Material', { value: (material && materialName(w.file, material.def)) ?? null }],
    ]);
    for (const attribute of EDITABLE_ATTRS) {
      const value = read.a(id, attribute);
      if (value !== undefined) facts.set(attribute, { value: read.str(value) ?? null, type: ATTR_TYPE[attribute], place: { attribute } });
    }
    // of two own sets of one name the later counts, as it does when it is written
    for (const { def } of w.defs(id)) for (const [title, fact] of setOf(def)) facts.set(title, fact);
    if (type !== undefined) for (const [title, fact] of typeFacts(type)) if (!facts.has(title)) facts.set(title, fact);
    return facts;
  };
}

const MEMBERS: Record<string, string | undefined> = { IFCPROPERTYSET: 'HasProperties', IFCELEMENTQUANTITY: 'Quantities' };

function factsOfSet(w: ModelWriter, id: number): [string, Fact][] {
  const { read } = w;
  const set = w.psetName(id);
  return read.refs(read.a(id, MEMBERS[w.file.type(id) ?? ''] ?? '')).flatMap((member): [string, Fact][] => {
    const property = read.str(read.a(member, 'Name'));
    if (!set || !property) return [];
    const title = `${set}.${property}`;
    if (w.file.type(member) !== 'IFCPROPERTYSINGLEVALUE') return [[title, { value: listed(w, member) }]];
    const stored = read.a(member, 'NominalValue') ?? null;
    const type = typeof stored === 'object' && stored !== null && 'typed' in stored ? stored.typed : 'IFCLABEL';
    const value = plain(stored);
    const writable = kindOfType(type) !== 'list' && !Array.isArray(value) && !isRecord(title);
    return [[title, { value: Array.isArray(value) ? words(value) : value, ...(writable && { type, place: { set, property } }) }]];
  });
}

const QUANTITY = /^(Length|Area|Volume|Count|Weight|Time|Number)Value$/;

/// The value of a quantity, or the values of a property that has several, as one text.
function listed(w: ModelWriter, id: number): FactValue {
  const names = w.file.schema.entity(w.file.type(id) ?? '')?.attrs.map(({ name }) => name) ?? [];
  const quantity = names.find((name) => QUANTITY.test(name));
  if (quantity) return w.read.num(w.read.a(id, quantity)) ?? null;
  const values = names.filter((name) => /Values?$/.test(name) && !/^(Nominal|Defining|SetPoint)/.test(name)).map((name) => w.read.a(id, name) ?? null);
  return words(values.filter((value) => value !== null)) || null;
}

/// A value without its type. An unknown logical says nothing.
function plain(value: Value): FactValue | StepValue[] {
  if (value === null || value === undefined) return null;
  if (typeof value !== 'object') return value;
  if (Array.isArray(value)) return value;
  if ('typed' in value) return plain(value.value);
  if ('enum' in value) return value.enum === 'T' ? true : value.enum === 'F' ? false : value.enum === 'U' ? null : value.enum;
  return null;
}

function words(value: Value): string {
  if (Array.isArray(value)) return value.map(words).filter(Boolean).join(', ');
  const inner = plain(value);
  return Array.isArray(inner) ? words(inner) : String(inner ?? '');
}
