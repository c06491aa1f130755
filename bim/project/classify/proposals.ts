/// Codes that an assistant proposes. A proposal is no code: it waits in the project until a person accepts it. Whether
/// it still waits is told by the model: an element that has a code by now needs none.
///
/// The list is written beside the undo list, since it is nobody's work on the model. Accepting writes codes only, so
/// that an undo gives the proposals back as they are then.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import { listOf, parsed, recordOf } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import { cleanCode, cleanTitle, type PackIndex, SYSTEM_IDS } from './classify';
import { classificationIndex, codesOf, readProjectClassification, setCode } from './classify-model';

export interface Proposal {
  guid: string;
  system: string; // id
  code: string;
  title: string;
  reason: string;
  by: string;
  at: string;
  state: 'open' | 'declined';
  declined: string[]; // codes that the person didn't want before
}

const PSET = 'Orvane_ClassificationProposals';
export const MAX_ITEMS = 5000;
const MOST_DECLINED = 20;

export const proposalKey = ({ system, guid }: Pick<Proposal, 'system' | 'guid'>): string => `${system}|${guid}`;

const text = (value: unknown, most: number): string => (typeof value === 'string' ? value.replace(/[\s\p{Cc}]+/gu, ' ').trim().slice(0, most) : '');

export function cleanItem(value: unknown): Proposal | null {
  const { guid, system, code, title, reason, by, at, state, declined } = recordOf(value);
  const own = cleanCode(code);
  if (typeof guid !== 'string' || !guid || typeof system !== 'string' || !SYSTEM_IDS.includes(system) || !own) return null;
  return {
    guid: guid.slice(0, 64), system, code: own, title: cleanTitle(title), reason: text(reason, 200), by: text(by, 60) || 'assistant', at: text(at, 40),
    state: state === 'declined' ? 'declined' : 'open',
    declined: [...new Set(listOf(declined).map(cleanCode).filter(Boolean))].slice(0, MOST_DECLINED),
  };
}

const cleanItems = (items: unknown): Proposal[] => listOf(items).flatMap((each) => cleanItem(each) ?? []).slice(0, MAX_ITEMS);

function storedText(w: ModelWriter): string {
  const [project] = w.index.ofType('IFCPROJECT');
  const stored = project === undefined ? null : w.readPset(project, PSET)?.Record;
  return typeof stored === 'string' ? stored : '';
}

export function readProposals(w: ModelWriter): Proposal[] {
  const { version, items } = recordOf(parsed(storedText(w)));
  return version === 1 ? cleanItems(items) : [];
}

/// For use inside a run.
export function writeProposals(w: ModelWriter, items: readonly Proposal[]): Proposal[] {
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined) return refuse('classify.err.noproject');
  const before = storedText(w);
  if (before && recordOf(parsed(before)).version !== 1) return refuse('classify.err.foreign');
  const clean = cleanItems(items);
  if (clean.length || before) w.upsertPset(project, PSET, [['Record', 'IFCTEXT', JSON.stringify({ version: 1, items: clean })]]);
  return clean;
}

export function openProposals(w: ModelWriter, index = classificationIndex(w), items: readonly Proposal[] = readProposals(w)): Proposal[] {
  return items.filter(({ guid, system, state }) => {
    const id = state === 'open' ? w.productByGuid(guid) : null;
    if (id === null) return false;
    const { own, type } = codesOf(w, id, index);
    return !own[system] && !type[system];
  });
}

/// Adds proposals to the list; a new one takes the place of an older one for the same element and system. It gives how
/// many wait. When there is no room, those that are settled go first, then the oldest declined ones.
export function storeProposals(w: ModelWriter, accepted: readonly Proposal[]): number {
  const all = new Map(readProposals(w).map((item) => [proposalKey(item), item]));
  for (const item of accepted) {
    const before = all.get(proposalKey(item));
    const declined = [...(before?.declined ?? []), ...(before?.state === 'declined' ? [before.code] : [])];
    all.delete(proposalKey(item));
    all.set(proposalKey(item), { ...item, declined: [...new Set([...declined, ...item.declined])].slice(-MOST_DECLINED) });
  }
  let items = [...all.values()];
  if (items.length > MAX_ITEMS) {
    const waiting = new Set(openProposals(w, undefined, items));
    if (waiting.size > MAX_ITEMS) throw new Error(`Too many proposals are waiting (${MAX_ITEMS} at most). The person accepts or declines some first.`);
    const declined = items.filter(({ state, guid }) => state === 'declined' && w.productByGuid(guid) !== null);
    const kept = new Set([...waiting, ...declined.slice(Math.max(0, declined.length - (MAX_ITEMS - waiting.size)))]);
    items = items.filter((item) => kept.has(item));
  }
  return openProposals(w, undefined, writeProposals(w, items)).length;
}

/// Declines proposals, or opens them again.
export function setDeclined(w: ModelWriter, keys: ReadonlySet<string>, declined: boolean): void {
  writeProposals(w, readProposals(w).map((item) => (keys.has(proposalKey(item)) ? { ...item, state: declined ? 'declined' : 'open' } : item)));
}

/// Makes proposals the elements' own codes, as one step.
export const acceptProposals = (items: readonly Pick<Proposal, 'guid' | 'system' | 'code' | 'title'>[]) =>
  op((w) => {
    const { editions } = readProjectClassification(w);
    const ids = items.flatMap(({ guid, system, code, title }) => {
      const id = w.productByGuid(guid);
      return id !== null && setCode(w, id, system, code, title, { edition: editions[system] }) ? [id] : [];
    });
    if (!ids.length) refuse('classify.err.gone');
    return { id: ids[0], ids };
  });

// ---- what an assistant asks and proposes

export interface Candidate {
  id: string; // GlobalId
  name: string;
  class: string;
  declined?: string[];
}

/// Elements without a code in a system, in the order of the file, from a position on.
export function candidatesFor(w: ModelWriter, { system, elements, limit, after }: { system: string; elements: readonly number[]; limit: number; after: number }): { candidates: Candidate[]; total: number; next?: number } {
  const index = classificationIndex(w);
  const known = new Map(readProposals(w).map((item) => [proposalKey(item), item]));
  const all = elements.filter((id) => {
    const { own, type } = codesOf(w, id, index);
    const guid = w.guidOf(id);
    return guid && !own[system] && !type[system] && known.get(proposalKey({ system, guid }))?.state !== 'open';
  });
  const candidates = all.slice(after, after + limit).map((id): Candidate => {
    const guid = w.guidOf(id)!;
    const before = known.get(proposalKey({ system, guid }));
    const declined = before ? [...before.declined, before.code] : [];
    return { id: guid, name: w.read.str(w.read.a(id, 'Name')) ?? '', class: w.file.schema.entity(w.file.type(id) ?? '')?.name ?? '', ...(declined.length && { declined }) };
  });
  return { candidates, total: all.length, ...(after + limit < all.length && { next: after + limit }) };
}

export interface Checked {
  ok: (Proposal & { replaces?: string })[];
  refused: { id: string; code: string; why: string }[];
}

/// Each proposal is taken or refused by itself.
export function validate(w: ModelWriter, given: readonly unknown[], { system, tables, by, at }: { system: string; tables: PackIndex; by: string; at: string }): Checked {
  const index = classificationIndex(w);
  const known = new Map(readProposals(w).map((item) => [proposalKey(item), item]));
  const checked: Checked = { ok: [], refused: [] };
  for (const each of given) {
    const { id: guid, code, reason } = recordOf(each);
    const item = cleanItem({ guid, system, code, reason, by, at });
    const refused = (why: string) => checked.refused.push({ id: text(guid, 64), code: text(code, 60), why });
    if (!item) {
      refused('An element and a code are needed.');
      continue;
    }
    const line = w.productByGuid(item.guid);
    const row = tables.find(system, item.code);
    const before = known.get(proposalKey(item));
    const codes = line === null ? null : codesOf(w, line, index);
    if (!codes) refused('There is no such element.');
    else if (!row) refused(`The code table of ${system} has no such code.`);
    else if (codes.own[system] || codes.type[system]) refused('It has a code already.');
    else if (before && (before.declined.includes(row.code) || (before.state === 'declined' && before.code === row.code))) refused('The person declined this code for it.');
    else checked.ok.push({ ...item, code: row.code, title: row.title, ...(before?.state === 'open' && before.code !== row.code && { replaces: before.code }) });
  }
  return checked;
}
