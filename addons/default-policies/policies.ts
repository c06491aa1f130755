/// The default choices that an office fixes once, as a document and as a file. Whatever comes from outside is cleaned, and
/// a value that is read is checked again: the rules may be others than when it was kept.

import { isRecord } from '../../base/tool-dispatcher';

export const SYSTEMS = ['metric', 'imperial'] as const;
export type System = (typeof SYSTEMS)[number];

export interface Policy {
  id: string; // the application's id or "all", a point, and a name
  perSystem?: true; // one value for each unit system
  optionsFrom?: true; // its values come from a list of the application
  rule: { words: readonly string[] } | { from: number; to: number } | { longest: number } | { paper: true };
}

const anno = ['text', 'note', 'dimension', 'tag', 'title'].map((kind): Policy => ({ id: `all.anno.${kind}`, rule: { from: 0.5, to: 50 } })); // mm on paper
const schedule = ['group', 'totals', 'title', 'headings'].map((name): Policy => ({ id: `all.schedule.${name}`, rule: { longest: 120 } }));

export const POLICIES: readonly Policy[] = [
  { id: 'all.system', rule: { words: SYSTEMS } },
  { id: 'halvyn.units', rule: { words: ['mm', 'cm', 'm', 'in', 'ftdec', 'ftin'] } },
  { id: 'halvyn.level.height', perSystem: true, rule: { from: 1000, to: 100_000 } }, // mm
  { id: 'halvyn.wall.type', perSystem: true, optionsFrom: true, rule: { longest: 80 } },
  { id: 'halvyn.sheet', perSystem: true, optionsFrom: true, rule: { paper: true } },
  ...anno,
  ...schedule,
];
export const BY_ID: ReadonlyMap<string, Policy> = new Map(POLICIES.map((policy) => [policy.id, policy]));

export interface PoliciesDoc {
  office: string;
  policies: Record<string, unknown>; // by id; where a policy is per system, a record of the two
}

/// The values that the application offers for a policy, or null when it has no list of them.
export type OptionsOf = (id: string, system?: System) => readonly string[] | null;

interface Options {
  optionsOf?: OptionsOf;
}

export interface Ignored {
  id: string;
  system?: System;
  why: 'unknown' | 'invalid';
}

/// Why a policy can't have a value, or an empty text.
export function checkValue({ id, rule, optionsFrom }: Policy, value: unknown, { optionsOf, system }: Options & { system?: System } = {}): string {
  if ('words' in rule) return rule.words.includes(value as string) ? '' : 'choice';
  if ('from' in rule) return typeof value === 'number' && value >= rule.from && value <= rule.to ? '' : 'range';
  const named = 'paper' in rule && isRecord(value) ? value.paper : value; // a sheet is "none" or has a paper
  if (typeof named !== 'string' || !named.trim() || named.length > ('longest' in rule ? rule.longest : 40)) return 'text';
  const offered = optionsFrom && optionsOf?.(id, system);
  return offered && !offered.includes(named) ? 'choice' : '';
}

const isSystem = (value: unknown): value is System => SYSTEMS.includes(value as System);
const isSet = (value: unknown) => value !== undefined && value !== null;
const MOST = 2000; // ids that are looked at
const tidy = (value: unknown) => (typeof value === 'string' ? value.replace(/[\s\p{Cc}]+/gu, ' ').trim().slice(0, 120) : '');

export function cleanDoc(raw: unknown, { optionsOf }: Options = {}): { doc: PoliciesDoc; ignored: Ignored[] } {
  const doc: PoliciesDoc = { office: '', policies: {} };
  const ignored: Ignored[] = [];
  if (!isRecord(raw)) return { doc, ignored };
  doc.office = tidy(raw.office);
  for (const [id, value] of Object.entries(isRecord(raw.policies) ? raw.policies : {}).slice(0, MOST)) {
    const policy = BY_ID.get(id);
    if (!policy) ignored.push({ id: id.slice(0, 80), why: 'unknown' });
    else if (!policy.perSystem) {
      if (checkValue(policy, value, { optionsOf })) ignored.push({ id, why: 'invalid' });
      else doc.policies[id] = value;
    } else if (!isRecord(value)) ignored.push({ id, why: 'invalid' });
    else {
      const kept: Partial<Record<System, unknown>> = {};
      for (const system of SYSTEMS) {
        if (!isSet(value[system])) continue;
        if (checkValue(policy, value[system], { optionsOf, system })) ignored.push({ id, system, why: 'invalid' });
        else kept[system] = value[system];
      }
      if (Object.keys(kept).length) doc.policies[id] = kept;
    }
  }
  return { doc, ignored };
}

export function valueOf(doc: unknown, id: string, { system }: { system?: unknown } = {}): unknown {
  const policy = BY_ID.get(id);
  if (!policy || !isRecord(doc) || !isRecord(doc.policies) || !Object.hasOwn(doc.policies, id)) return undefined;
  let value = doc.policies[id];
  if (policy.perSystem) value = isRecord(value) && isSystem(system) ? value[system] : undefined;
  return checkValue(policy, value) ? undefined : value;
}

/// A new document with a value set, or unset where there is none.
export function setValue(doc: PoliciesDoc, id: string, value: unknown, { system, optionsOf }: Options & { system?: System } = {}): PoliciesDoc {
  const refuse = (message: string, why: string) => Object.assign(new Error(message), { why });
  const policy = BY_ID.get(id);
  if (!policy) throw refuse(`unknown policy ${id}`, 'unknown');
  if (policy.perSystem && !isSystem(system)) throw refuse(`${id} needs a unit system`, 'system');
  const unset = !isSet(value) || value === '';
  const fault = unset ? '' : checkValue(policy, value, { optionsOf, system });
  if (fault) throw refuse(`${id}: ${fault}`, fault);
  const { [id]: before, ...others } = doc.policies;
  const next = policy.perSystem ? { ...(isRecord(before) ? before : {}), [system!]: unset ? undefined : value } : value;
  const empty = policy.perSystem ? !Object.values(next as object).some(isSet) : unset;
  return { office: String(doc.office ?? ''), policies: empty ? others : { ...others, [id]: next } };
}

// ---- the file

export const FORMAT = 'wj-default-policies';
export const VERSION = 1;
export const MAX_FILE = 1_000_000; // characters

export function toFile(given: PoliciesDoc, { now = new Date() } = {}): string {
  const { doc } = cleanDoc(given);
  const policies = Object.fromEntries(POLICIES.flatMap(({ id }) => (id in doc.policies ? [[id, doc.policies[id]]] : [])));
  return `${JSON.stringify({ format: FORMAT, version: VERSION, office: doc.office, saved: `${now.toISOString().slice(0, 19)}Z`, policies }, null, 2)}\n`;
}

export type FileRead = { ok: true; doc: PoliciesDoc; ignored: Ignored[]; newer: boolean } | { ok: false; error: 'size' | 'json' | 'format' };

export function fromFile(text: unknown, options: Options = {}): FileRead {
  if (typeof text !== 'string' || text.length > MAX_FILE) return { ok: false, error: 'size' };
  let raw: unknown;
  try {
    raw = JSON.parse(text.replace(/^\ufeff/, ''));
  } catch {
    return { ok: false, error: 'json' };
  }
  if (!isRecord(raw) || raw.format !== FORMAT || !Number.isInteger(raw.version) || (raw.version as number) < 1 || !isRecord(raw.policies)) return { ok: false, error: 'format' };
  return { ok: true, ...cleanDoc(raw, options), newer: (raw.version as number) > VERSION };
}

// ---- what the application asks

export function makeProvider({ doc, source, optionsOf }: { doc(): PoliciesDoc; source(): string; optionsOf?: OptionsOf }) {
  const get = (id: string, context?: { system?: unknown }): unknown => {
    const policy = BY_ID.get(id);
    const system = isSystem(context?.system) ? context.system : undefined;
    const value = valueOf(doc(), id, { system });
    return value === undefined || !policy || checkValue(policy, value, { optionsOf, system }) ? undefined : value;
  };
  return { get, has: (id: string, context?: { system?: unknown }) => get(id, context) !== undefined, source: () => source() || '', office: () => doc().office || '' };
}
