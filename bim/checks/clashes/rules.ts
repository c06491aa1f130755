/// Rule sets: which kinds of elements are checked against each other, and how strictly. They are kept in the model
/// and travel as files. Every set that comes from outside passes `cleanRuleSet`. Lengths are millimetres.

import { refuse } from '../../../base/refusal';
import { finite, line, listOf, recordOf, within } from '../../write/rows';

export interface RulePair {
  a: string; // categories, see `cleanCategory`
  b: string;
}

export interface RuleSet {
  name: string;
  note: string;
  pairs: RulePair[];
  tolerance: number; // what is no deeper is no clash
  clearance: number; // 0: only hard clashes
  ignore: {
    sameSystem: boolean; // elements of one system
    sameHost: boolean; // a door and its wall, the parts of one stair
    joined: boolean; // joined at a port
    touching: number; // contacts up to this are meant
  };
}

export const LIMITS = { name: 80, note: 400, pairs: 30, max: 10_000, sets: 50, file: 1_000_000, category: 120 };
export const DEFAULTS = { tolerance: 10, clearance: 0 };
export const FORMAT = 'orvane-clash-rules-file 1';

/// Groups of classes that can be chosen instead of a single one.
export const GROUPS: Record<string, readonly string[]> = {
  all: ['IfcElement'],
  building: ['IfcWall', 'IfcSlab', 'IfcRoof', 'IfcBeam', 'IfcColumn', 'IfcMember', 'IfcPlate', 'IfcFooting', 'IfcPile', 'IfcStair', 'IfcStairFlight', 'IfcRamp', 'IfcRampFlight', 'IfcDoor', 'IfcWindow', 'IfcCurtainWall', 'IfcChimney'],
  structure: ['IfcSlab', 'IfcBeam', 'IfcColumn', 'IfcFooting', 'IfcPile', 'IfcReinforcingElement'],
  services: ['IfcDistributionElement', 'IfcElectricalElement', 'IfcEquipmentElement'],
  furniture: ['IfcFurnishingElement'],
};

/// What is checked while no rule set is chosen.
export const STANDARD: RuleSet = {
  name: '',
  note: '',
  pairs: [{ a: 'services', b: 'building' }],
  ...DEFAULTS,
  ignore: { sameSystem: false, sameHost: true, joined: true, touching: 0 },
};

/// One of the groups, a class such as "IfcWall", which stands for its subclasses too, or "model:" and the name of an
/// open model. Anything else is empty.
export function cleanCategory(value: unknown): string {
  const text = line(value, LIMITS.category);
  if (Object.hasOwn(GROUPS, text.toLowerCase())) return text.toLowerCase();
  if (/^ifc[a-z][a-z0-9]*$/i.test(text)) return `Ifc${text.charAt(3).toUpperCase()}${text.slice(4)}`;
  return /^model:./.test(text) ? text : '';
}

export function cleanRuleSet(value: unknown): RuleSet | null {
  const given = recordOf(value);
  const name = line(given.name, LIMITS.name);
  if (!name) return null;
  const pairs: RulePair[] = [];
  const seen = new Set<string>();
  for (const each of listOf(given.pairs)) {
    if (pairs.length >= LIMITS.pairs) break;
    const { a, b } = recordOf(each);
    const pair = { a: cleanCategory(a), b: cleanCategory(b) };
    const key = [pair.a.toLowerCase(), pair.b.toLowerCase()].sort().join('|');
    if (!pair.a || !pair.b || seen.has(key)) continue;
    seen.add(key);
    pairs.push(pair);
  }
  const length = (each: unknown, missing: number) => within(finite(each, missing), 0, LIMITS.max);
  const ignore = recordOf(given.ignore);
  return {
    name,
    note: line(given.note, LIMITS.note),
    pairs,
    tolerance: length(given.tolerance, DEFAULTS.tolerance),
    clearance: length(given.clearance, DEFAULTS.clearance),
    ignore: { sameSystem: ignore.sameSystem === true, sameHost: ignore.sameHost === true, joined: ignore.joined !== false, touching: length(ignore.touching, 0) },
  };
}

/// A list of clean sets with unique names.
export function cleanRuleSets(value: unknown): RuleSet[] {
  const sets = new Map<string, RuleSet>();
  for (const each of listOf(value)) {
    const set = cleanRuleSet(each);
    if (set && !sets.has(set.name) && sets.size < LIMITS.sets) sets.set(set.name, set);
  }
  return [...sets.values()];
}

/// Adds a set, or puts it in the place of the one named `was`, or of its own name.
export function upsertRuleSet(list: readonly RuleSet[], set: unknown, was?: string): RuleSet[] {
  const clean = cleanRuleSet(set);
  if (!clean) return refuse('clash.rules.noname');
  if (list.some(({ name }) => name === clean.name && name !== (was ?? clean.name))) return refuse('clash.rules.exists');
  const at = [was, clean.name].map((wanted) => list.findIndex(({ name }) => name === wanted)).find((place) => place >= 0);
  if (at === undefined && list.length >= LIMITS.sets) return refuse('clash.rules.full', { n: LIMITS.sets });
  return cleanRuleSets(at === undefined ? [...list, clean] : list.toSpliced(at, 1, clean));
}

export const removeRuleSet = (list: readonly RuleSet[], name: string): RuleSet[] => list.filter((set) => set.name !== name);

/// A copy under a free name, behind the original.
export function copyRuleSet(list: readonly RuleSet[], name: string): RuleSet[] {
  const at = list.findIndex((set) => set.name === name);
  if (at < 0) return [...list];
  if (list.length >= LIMITS.sets) return refuse('clash.rules.full', { n: LIMITS.sets });
  return cleanRuleSets(list.toSpliced(at + 1, 0, { ...list[at], name: freeName(name, list) }));
}

function freeName(name: string, list: readonly RuleSet[]): string {
  const base = name.slice(0, LIMITS.name - 4).trim();
  for (let n = 2; ; n++) if (!list.some((set) => set.name === `${base} ${n}`)) return `${base} ${n}`;
}

export const exportRuleSets = (list: readonly RuleSet[]): string => JSON.stringify({ format: FORMAT, sets: cleanRuleSets(list) }, null, 2);

export interface Imported {
  list: RuleSet[];
  added: number;
  renamed: number; // counted as added, too
  replaced: number;
  skipped: number;
  error?: string; // text key
}

export function importRuleSets(text: unknown, list: readonly RuleSet[], onClash: 'rename' | 'replace' | 'skip' = 'rename'): Imported {
  const done: Imported = { list: [...list], added: 0, renamed: 0, replaced: 0, skipped: 0 };
  if (typeof text !== 'string' || text.length > LIMITS.file) return { ...done, error: 'clash.rules.import.size' };
  let file: Record<string, unknown>;
  try {
    file = recordOf(JSON.parse(text));
  } catch {
    return { ...done, error: 'clash.rules.import.json' };
  }
  if (file.format !== FORMAT || !Array.isArray(file.sets)) return { ...done, error: 'clash.rules.import.format' };
  for (const each of file.sets.slice(0, LIMITS.sets) as unknown[]) {
    const set = cleanRuleSet(each);
    const at = set ? done.list.findIndex(({ name }) => name === set.name) : -1;
    if (set && at >= 0 && onClash === 'replace') {
      done.list[at] = set;
      done.replaced++;
    } else if (!set || (at >= 0 && onClash === 'skip') || done.list.length >= LIMITS.sets) done.skipped++;
    else {
      done.list.push(at < 0 ? set : { ...set, name: freeName(set.name, done.list) });
      done.added++;
      if (at >= 0) done.renamed++;
    }
  }
  done.list = cleanRuleSets(done.list);
  return done;
}
