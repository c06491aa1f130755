/// Design options: sets of alternatives in one model. The sets stand on the project, and each element that belongs to
/// an option says so itself; all others belong to the main model.

import { refuse } from '../../base/refusal';
import type { IfcFile } from '../ifc/model';
import { parsed, readRows, recordOf, rowTexts, writeRows } from '../write/rows';
import { op, type OpResult } from '../write/operation';
import type { ModelWriter } from '../write/writer';

export const SETS_PSET = 'Orvane_DesignOptions';
export const MEMBER_PSET = 'Orvane_DesignOption';
/// Where the project keeps callouts and view copies, which may show an option of their own.
export const CALLOUTS_PSET = 'Orvane_Callouts';
export const LIMITS = { sets: 50, options: 20 };
const LONGEST = 60; // characters of a name

export interface OptionSet {
  set: string;
  primary: string;
  options: { name: string; primary: boolean; count: number }[];
  count: number; // elements in all of them
}

interface RawSet {
  options: string[];
  primary: string;
}

export interface Member {
  id: number;
  guid: string;
  set: string;
  option: string;
}

/// Which option of each set is shown.
export type Choice = Readonly<Record<string, string>>;

export const cleanName = (name: unknown): string => (typeof name === 'string' ? name.replace(/\s+/g, ' ').trim().slice(0, LONGEST) : '');

// Reading

function rawSets(w: ModelWriter): Map<string, RawSet> {
  const sets = new Map<string, RawSet>();
  for (const [set, text] of rowTexts(w, SETS_PSET)) {
    const { options, primary } = recordOf(parsed(text));
    const names = [...new Set((Array.isArray(options) ? options : []).map(cleanName).filter(Boolean))];
    if (names.length) sets.set(set, { options: names, primary: names.find((name) => name === primary) ?? names[0] });
  }
  return sets;
}

export function membership(w: ModelWriter): Map<number, Member> {
  const members = new Map<number, Member>();
  for (const pset of w.index.withText('IFCPROPERTYSET', 'Name', MEMBER_PSET)) {
    const { Set: set, Option: option } = w.propsOf(pset);
    for (const relation of w.relationsOf(pset, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition')) {
      for (const id of w.read.refs(w.read.a(relation, 'RelatedObjects'))) {
        members.set(id, { id, guid: w.guidOf(id) ?? '', set: cleanName(set?.value), option: cleanName(option?.value) });
      }
    }
  }
  for (const [id, { set }] of members) if (!set) members.delete(id);
  return members;
}

export function readSets(w: ModelWriter): OptionSet[] {
  const members = [...membership(w).values()];
  return [...rawSets(w)].map(([set, { options, primary }]) => {
    const own = members.filter((member) => member.set === set);
    return { set, primary, count: own.length, options: options.map((name) => ({ name, primary: name === primary, count: own.filter(({ option }) => option === name).length })) };
  });
}

/// The option in force of each set. A set that a choice doesn't name, or names with an option that is gone, shows its
/// primary one.
const choiceOf = (sets: ReadonlyMap<string, RawSet>, choice: Choice): Map<string, string> =>
  new Map([...sets].map(([set, { options, primary }]) => [set, options.includes(choice[set]) ? choice[set] : primary]));

const hidden = new WeakMap<IfcFile, { key: string; guids: Set<string> }>();

/// The GlobalIds of what a choice of options hides.
export function hiddenFor(w: ModelWriter, choice: Choice = {}): Set<string> {
  const key = `${w.file.version}|${JSON.stringify(choice)}`;
  const known = hidden.get(w.file);
  if (known?.key === key) return known.guids;
  const inForce = choiceOf(rawSets(w), choice);
  const guids = new Set(inForce.size ? [...membership(w).values()].filter(({ set, option }) => inForce.has(set) && inForce.get(set) !== option).map(({ guid }) => guid) : []);
  hidden.set(w.file, { key, guids });
  return guids;
}

// Writing

const project = (w: ModelWriter): number => w.index.ofType('IFCPROJECT')[0] ?? refuse('model.err.do.gone');
const writeSet = (w: ModelWriter, set: string, record: RawSet | null) => void writeRows(w, SETS_PSET, [[set, record]]);

function need(w: ModelWriter, set: string, option?: string): RawSet {
  const found = rawSets(w).get(set) ?? refuse('model.err.do.gone');
  return option === undefined || found.options.includes(option) ? found : refuse('model.err.do.gone');
}

function mark(w: ModelWriter, ids: readonly number[], set: string, option: string): void {
  for (const id of ids) w.upsertPset(id, MEMBER_PSET, [['Set', 'IFCLABEL', set], ['Option', 'IFCLABEL', option]]);
}

const membersOf = (w: ModelWriter, set: string, is: (option: string) => boolean): number[] =>
  [...membership(w).values()].filter((member) => member.set === set && is(member.option)).map(({ id }) => id);

const change = <R extends object>(write: (w: ModelWriter) => R | void) => op((w) => ({ id: project(w), ids: [], ...write(w) }) as OpResult & R);

function newName(name: string, taken: readonly string[]): string {
  const plain = cleanName(name) || refuse('model.err.do.name');
  return taken.includes(plain) ? refuse('model.err.do.dup') : plain;
}

export const addSet = (name: string, first = '') =>
  change((w) => {
    const sets = rawSets(w);
    const set = newName(name, [...sets.keys()]);
    if (sets.size >= LIMITS.sets) refuse('model.err.do.limit');
    const option = cleanName(first) || set;
    writeSet(w, set, { options: [option], primary: option });
  });

export const addOption = (set: string, name: string) =>
  change((w) => {
    const { options, primary } = need(w, set);
    const option = newName(name, options);
    if (options.length >= LIMITS.options) refuse('model.err.do.limit');
    writeSet(w, set, { options: [...options, option], primary });
  });

export const renameOption = (set: string, from: string, to: string) =>
  change((w) => {
    const { options, primary } = need(w, set, from);
    const name = newName(to, options.filter((option) => option !== from));
    if (name === from) return;
    writeSet(w, set, { options: options.map((option) => (option === from ? name : option)), primary: primary === from ? name : primary });
    mark(w, membersOf(w, set, (option) => option === from), set, name);
    renameInViews(w, set, from, name);
  });

/// Views name the option that they show.
function renameInViews(w: ModelWriter, set: string, from: string, to: string): void {
  const renamed = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(renamed);
    if (typeof value !== 'object' || value === null) return value;
    return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, name === 'designChoice' && recordOf(each)[set] === from ? { ...recordOf(each), [set]: to } : renamed(each)]));
  };
  for (const property of w.index.withText('IFCPROPERTYSINGLEVALUE', 'Name', 'DesignOptions')) {
    const choice = recordOf(parsed(w.read.str(w.read.a(property, 'NominalValue')) ?? ''));
    if (choice[set] === from) w.write({ ...w.touch(property), NominalValue: w.T('IFCTEXT', JSON.stringify({ ...choice, [set]: to })) });
  }
  const rows = [...readRows(w, CALLOUTS_PSET)].flatMap(([name, row]): [string, object][] => {
    const next = renamed(row) as object;
    return JSON.stringify(next) === JSON.stringify(row) ? [] : [[name, next]];
  });
  if (rows.length) writeRows(w, CALLOUTS_PSET, rows);
}

export const removeOption = (set: string, option: string) =>
  change((w) => {
    const { options, primary } = need(w, set, option);
    if (options.length < 2) refuse('model.err.do.last');
    const left = options.filter((each) => each !== option);
    mark(w, membersOf(w, set, (each) => each === option), '', '');
    writeSet(w, set, { options: left, primary: primary === option ? left[0] : primary });
  });

export const makePrimary = (set: string, option: string) =>
  change((w) => {
    const { options } = need(w, set, option);
    writeSet(w, set, { options, primary: option });
  });

const idsOf = (w: ModelWriter, guids: readonly string[]): number[] => guids.flatMap((guid) => w.productByGuid(guid) ?? []);

/// Puts elements into an option.
export const toOption = (guids: readonly string[], set: string, option: string) =>
  op((w) => {
    need(w, set, option);
    const ids = idsOf(w, guids);
    mark(w, ids, set, option);
    return { id: ids[0] ?? project(w), ids };
  });

export const toMain = (guids: readonly string[]) =>
  op((w) => {
    const members = membership(w);
    const ids = idsOf(w, guids).filter((id) => members.has(id));
    mark(w, ids, '', '');
    return { id: ids[0] ?? project(w), ids };
  });

/// Keeps the primary option as part of the main model and deletes the others with their elements.
export const acceptPrimary = (set: string) =>
  change((w) => {
    const { primary } = need(w, set);
    const kept = membersOf(w, set, (option) => option === primary);
    const gone = membersOf(w, set, (option) => option !== primary);
    mark(w, kept, '', '');
    if (gone.length) w.dropProduct(gone);
    writeSet(w, set, null);
    return { kept: kept.length, deleted: gone.length };
  });

// What is made while an option is being edited

export interface Editing {
  set: string;
  option: string;
}

/// The option that new elements go into, in this page.
export const options: { editing: Editing | null } = { editing: null };

interface Seen {
  last: number; // highest line that was looked at
  made: Map<string, Editing | null>; // by GlobalId, so that a redo puts an element where it was
}
const seen = new WeakMap<IfcFile, Seen>();

/// Puts the elements that a change has made into the option being edited. It runs in the pass after every change.
export function markMade(w: ModelWriter): void {
  const { file } = w;
  const known = seen.get(file) ?? { last: file.ix.maxId, made: new Map() };
  seen.set(file, known);
  let sets: Map<string, RawSet> | null = null;
  for (let id = known.last + 1; id <= file.maxId; id++) {
    if (!file.has(id) || !w.read.is(id, 'IFCELEMENT') || w.read.is(id, 'IFCFEATUREELEMENT')) continue;
    const guid = w.guidOf(id) ?? '';
    if (!known.made.has(guid)) known.made.set(guid, options.editing);
    const into = known.made.get(guid);
    if (into && (sets ??= rawSets(w)).get(into.set)?.options.includes(into.option) && !w.readPset(id, MEMBER_PSET)) mark(w, [id], into.set, into.option);
  }
  known.last = file.maxId;
}
