/// What clash runs found, kept from run to run: hits, who approved them, and groups of them. A hit is known by the
/// GlobalIds of its two elements, so it is the same one in the next run and after the file was opened again. All
/// functions give a new result and leave the one they were given alone.

import type { RawClash, Vec3 } from '../../../engines/clash';
import { shapeKey } from '../../write/own-sets';
import { finite, listOf, recordOf } from '../../write/rows';

export const LIMITS = { hits: 20_000, groups: 2_000, note: 1_000 };
export const STATUSES = ['open', 'resolved', 'approved'] as const;
export const HOWS = ['hand', 'element', 'level', 'kind'] as const;
export type Status = (typeof STATUSES)[number];
export type How = (typeof HOWS)[number];

export interface Hit {
  id: string; // "ga|gb"
  ga: string; // GlobalId, or "k" and the element key; the smaller text first
  gb: string;
  na: string;
  nb: string;
  ca: string; // IFC classes
  cb: string;
  level: string;
  pt: Vec3; // IFC world, m
  depth: number; // m; for a soft clash the gap
  kind: 'hard' | 'soft';
  state: 'new' | 'active' | 'resolved';
  approved?: true;
  by?: string;
  at?: string;
  note?: string;
  since?: string;
  was?: string; // its id in the run before
  resolvedAt?: string;
  /// The rule set that found it, while another one ran last: only that one can tell whether it is resolved.
  set?: string;
}

export interface Group {
  id: string;
  name: string;
  status: Status;
  how: How;
  ids: string[]; // of hits, also of those that are gone and may come back
}

export interface Result {
  v: 1;
  runAt: string | null;
  rules: string;
  tol: number;
  hits: Hit[];
  resolved: Hit[]; // found by earlier runs and not by the last
  groups: Group[];
}

// ---- reading

const cut = (value: unknown, most: number): string => (typeof value === 'string' ? value.slice(0, most) : '');
const oneOf = <T extends string>(value: unknown, among: readonly T[], missing: T): T => among.find((each) => each === value) ?? missing;
const NAME = 160;

export function cleanHit(value: unknown): Hit | null {
  const given = recordOf(value);
  const id = cut(given.id, 100);
  if (!id) return null;
  const pt = listOf(given.pt);
  const optional = (['by', 'at', 'since', 'was', 'resolvedAt'] as const).flatMap((name) => (given[name] && typeof given[name] === 'string' ? [[name, cut(given[name], 120)]] : []));
  return {
    id,
    ga: cut(given.ga, 60),
    gb: cut(given.gb, 60),
    na: cut(given.na, NAME),
    nb: cut(given.nb, NAME),
    ca: cut(given.ca, 60),
    cb: cut(given.cb, 60),
    level: cut(given.level, 120),
    pt: pt.length === 3 ? (pt.map((each) => finite(each, 0)) as Vec3) : [0, 0, 0],
    depth: finite(given.depth, 0),
    kind: oneOf(given.kind, ['hard', 'soft'], 'hard'),
    state: oneOf(given.state, ['new', 'active', 'resolved'], 'active'),
    ...(given.approved === true ? { approved: true } : {}),
    ...Object.fromEntries(optional),
    ...(given.note && typeof given.note === 'string' ? { note: cut(given.note, LIMITS.note) } : {}),
    ...(typeof given.set === 'string' ? { set: cut(given.set, 120) } : {}),
  };
}

export function cleanResult(value: unknown): Result | null {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null;
  const given = recordOf(value);
  const hits = (list: unknown) => listOf(list).slice(0, LIMITS.hits).flatMap((each) => cleanHit(each) ?? []);
  return {
    v: 1,
    runAt: cut(given.runAt, 40) || null,
    rules: cut(given.rules, 120),
    tol: finite(given.tol, 0),
    hits: hits(given.hits),
    resolved: hits(given.resolved),
    groups: listOf(given.groups)
      .slice(0, LIMITS.groups)
      .map(recordOf)
      .filter(({ id }) => typeof id === 'string' && id)
      .map((group) => ({
        id: cut(group.id, 40),
        name: cut(group.name, NAME),
        status: oneOf(group.status, STATUSES, 'open'),
        how: oneOf(group.how, HOWS, 'hand'),
        ids: listOf(group.ids).slice(0, LIMITS.hits).flatMap((id) => (typeof id === 'string' ? [cut(id, 100)] : [])),
      })),
  };
}

// ---- a run

export interface ElementFacts {
  guid?: string;
  name: string;
  cls: string;
  level: string;
}

const elementId = ({ guid }: ElementFacts, key: number): string => guid || `k${key}`;
export const pairId = (one: string, other: string): string => (one < other ? `${one}|${other}` : `${other}|${one}`);

const rounded = (value: number) => Math.round(finite(value, 0) * 1e4) / 1e4 || 0;

/// One hit for each pair; since hard clashes stand first, a pair that is both keeps its hard one.
export function toHits(raw: readonly RawClash[], factsOf: (key: number) => ElementFacts, toWorld: (point: Vec3) => Vec3): Hit[] {
  const hits = new Map<string, Hit>();
  for (const { a, b, point, depth, kind } of raw) {
    const sides = [a, b].map((key) => ({ facts: factsOf(key), id: elementId(factsOf(key), key) }));
    const id = pairId(sides[0].id, sides[1].id);
    if (hits.has(id)) continue;
    const [first, second] = sides[0].id < sides[1].id ? sides : sides.toReversed();
    hits.set(id, {
      id,
      ga: first.id,
      gb: second.id,
      na: first.facts.name,
      nb: second.facts.name,
      ca: first.facts.cls,
      cb: second.facts.cls,
      level: sides[0].facts.level || sides[1].facts.level,
      pt: toWorld(point).map(rounded) as Vec3,
      depth: rounded(depth),
      kind: kind === 'soft' ? 'soft' : 'hard',
      state: 'new',
    });
  }
  return [...hits.values()];
}

export interface RunFacts {
  at: string;
  posTol?: number; // m
  rules?: string;
  tol?: number;
}

export type Compared = Result & { idMap: Map<string, string> };

/// Holds a run against all that earlier runs found. First by id, then by place: there one of the two elements must be
/// the same, or an approval would move to a clash that nobody looked at.
export function compareRuns(previous: Result | null, found: readonly Hit[], { at, posTol = 1e-6, rules = '', tol = 0 }: RunFacts): Compared {
  const left = new Map([...(previous?.resolved ?? []), ...(previous?.hits ?? [])].map((hit) => [hit.id, hit]));
  const matches = new Map<Hit, Hit>();
  const match = (hit: Hit, old: Hit) => {
    matches.set(hit, old);
    left.delete(old.id);
  };
  for (const hit of found) {
    const old = left.get(hit.id);
    if (old) match(hit, old);
  }
  const byElement = new Map<string, Hit[]>();
  for (const old of left.values()) for (const id of [old.ga, old.gb]) byElement.set(id, [...(byElement.get(id) ?? []), old]);
  const idMap = new Map<string, string>();
  for (const hit of found) {
    if (matches.has(hit)) continue;
    const away = ({ pt }: Hit) => Math.hypot(pt[0] - hit.pt[0], pt[1] - hit.pt[1], pt[2] - hit.pt[2]);
    const near = [hit.ga, hit.gb].flatMap((id) => byElement.get(id) ?? []).filter((old) => left.has(old.id) && away(old) <= posTol);
    if (!near.length) continue;
    const old = near.reduce((best, each) => (away(each) < away(best) ? each : best));
    match(hit, old);
    idMap.set(old.id, hit.id);
  }

  const hits = found.map((hit): Hit => {
    const old = matches.get(hit);
    if (!old) return { ...hit, state: 'new', since: at };
    const { since = at, approved, by, at: when, note } = old;
    return {
      ...hit,
      state: 'active',
      since,
      ...(approved ? { approved } : {}),
      ...(by ? { by } : {}),
      ...(when ? { at: when } : {}),
      ...(note ? { note } : {}),
      ...(old.id === hit.id ? {} : { was: old.id }),
    };
  });
  const resolved = [...left.values()].toReversed().map((old): Hit => {
    const askedBy = old.state === 'resolved' ? old.set : (previous?.rules ?? '');
    if (askedBy === undefined) return old; // resolved long ago
    const { set: _, ...rest } = old;
    return askedBy === rules ? { ...rest, state: 'resolved', resolvedAt: at } : { ...rest, state: 'resolved', set: askedBy };
  });
  return { v: 1, runAt: at, rules, tol, hits, resolved: resolved.slice(0, LIMITS.hits), groups: [], idMap };
}

/// The groups of the run before. They keep the ids of hits that are gone, so that one which comes back finds its group.
export function carryGroups(previous: Result | null, { idMap, ...next }: Compared): Result {
  const live = new Set(next.hits.map(({ id }) => id));
  const waiting = new Set(next.resolved.flatMap(({ id, set }) => (set === undefined ? [] : [id])));
  const groups = (previous?.groups ?? []).map((group): Group => {
    const ids = [...new Set(group.ids.map((id) => idMap.get(id) ?? id))];
    const alive = ids.some((id) => live.has(id));
    const gone = !alive && !ids.some((id) => waiting.has(id));
    const status = gone && group.status !== 'approved' ? 'resolved' : alive && group.status === 'resolved' ? 'open' : group.status;
    return { ...group, ids, status };
  });
  return { ...next, groups };
}

// ---- groups

/// Puts the hits that are in no group into groups of one way. Those of another way go; what was grouped by hand stays.
export function groupBy(result: Result, how: Exclude<How, 'hand'>, label: (cls: string) => string = (cls) => cls): Result {
  const groups = result.groups.filter((group) => group.how === 'hand' || group.how === how).map((group) => ({ ...group, ids: [...group.ids] }));
  const taken = new Set(groups.flatMap(({ ids }) => ids));
  const free = result.hits.filter(({ id }) => !taken.has(id));
  const add = (key: string, name: string, hits: readonly Hit[]) => {
    const id = `${how}-${shapeKey(key)}`;
    const known = groups.find((group) => group.id === id);
    if (!known) return void groups.push({ id, name: name.slice(0, NAME), status: 'open', how, ids: hits.map((hit) => hit.id) });
    known.ids.push(...hits.map((hit) => hit.id));
    if (hits.some(({ approved }) => !approved)) known.status = 'open';
  };
  if (how === 'element') for (const [id, name, hits] of byBusiest(free)) add(id, name, hits);
  else {
    const parts = new Map<string, Hit[]>();
    for (const hit of free) {
      const key = how === 'level' ? hit.level : [hit.ca, hit.cb].map(label).sort().join(' × ');
      parts.set(key, [...(parts.get(key) ?? []), hit]);
    }
    for (const [key, hits] of parts) add(key, key || '–', hits);
  }
  return { ...result, groups: groups.slice(0, LIMITS.groups) };
}

/// Each hit goes to that of its elements which has the most: a duct through twelve joists is one matter.
function* byBusiest(hits: readonly Hit[]): Generator<[id: string, name: string, hits: Hit[]]> {
  const of = new Map<string, { name: string; hits: Set<Hit> }>();
  for (const hit of hits) {
    for (const [id, name] of [[hit.ga, hit.na], [hit.gb, hit.nb]]) {
      if (!of.has(id)) of.set(id, { name, hits: new Set() });
      of.get(id)!.hits.add(hit);
    }
  }
  const byCount: string[][] = [];
  for (const [id, { hits: own }] of of) (byCount[own.size] ??= []).push(id);
  for (let count = byCount.length - 1; count > 0; count--) {
    for (const id of byCount[count] ?? []) {
      const { name, hits: own } = of.get(id)!;
      if (own.size < count) {
        if (own.size) (byCount[own.size] ??= []).push(id);
        continue;
      }
      const taken = [...own];
      for (const hit of taken) for (const other of [hit.ga, hit.gb]) of.get(other)!.hits.delete(hit);
      yield [id, name, taken];
    }
  }
}

/// A group of picked hits, which leave the groups that they were in. Where no group more fits, nothing changes.
export function handGroup(result: Result, ids: readonly string[], name = ''): Result {
  const live = new Set(result.hits.map(({ id }) => id));
  const picked = new Set(ids.filter((id) => live.has(id)));
  if (!picked.size) return result;
  const others = result.groups
    .map((group) => ({ ...group, ids: group.ids.filter((id) => !picked.has(id)) }))
    .filter((group, at) => group.ids.length || group.how === 'hand' || !result.groups[at].ids.length);
  if (others.length >= LIMITS.groups) return result;
  const taken = new Set(others.map((group) => group.id));
  let n = 1;
  while (taken.has(`g${n}`)) n++;
  return { ...result, groups: [...others, { id: `g${n}`, name: name.trim().slice(0, NAME) || `Group ${others.length + 1}`, status: 'open', how: 'hand', ids: [...picked] }] };
}

const changeGroup = (result: Result, id: string, change: (group: Group) => Group): Result =>
  result.groups.some((group) => group.id === id) ? { ...result, groups: result.groups.map((group) => (group.id === id ? change(group) : group)) } : result;

export const renameGroup = (result: Result, id: string, name: string): Result => (name.trim() ? changeGroup(result, id, (group) => ({ ...group, name: name.trim().slice(0, NAME) })) : result);

export const removeGroup = (result: Result, id: string): Result => ({ ...result, groups: result.groups.filter((group) => group.id !== id) });

export interface Who {
  by?: string;
  note?: string;
  at?: string;
}

/// Approving a group approves all its hits; opening it again leaves them so.
export function setGroupStatus(result: Result, id: string, status: Status, who: Who = {}): Result {
  const group = result.groups.find((each) => each.id === id);
  if (!group || !STATUSES.includes(status)) return result;
  const next = changeGroup(result, id, (each) => ({ ...each, status }));
  return status === 'approved' ? setApproved(next, group.ids, true, who) : next;
}

export function setApproved(result: Result, ids: readonly string[], on: boolean, { by, note, at }: Who = {}): Result {
  const wanted = new Set(ids);
  const hits = result.hits.map((hit): Hit => {
    if (!wanted.has(hit.id)) return hit;
    if (on) return { ...hit, approved: true, ...(by ? { by: by.slice(0, 120) } : {}), ...(note ? { note: note.slice(0, LIMITS.note) } : {}), ...(at ? { at } : {}) };
    const { approved: _, by: __, at: ___, ...rest } = hit;
    return rest;
  });
  return { ...result, hits };
}

// ---- told

export function countsOf(result: Result | null): Record<'total' | 'new' | 'active' | 'approved' | 'open' | 'resolved' | 'groups', number> {
  const count = (test: (hit: Hit) => unknown) => result?.hits.filter(test).length ?? 0;
  const approved = count((hit) => hit.approved);
  return {
    total: result?.hits.length ?? 0,
    new: count(({ state }) => state === 'new'),
    active: count(({ state }) => state === 'active'),
    approved,
    open: (result?.hits.length ?? 0) - approved,
    // what another rule set found is neither there nor resolved
    resolved: result?.resolved.filter(({ set }) => set === undefined).length ?? 0,
    groups: result?.groups.length ?? 0,
  };
}

export type GroupRow = Group & { count: number; open: number };

/// The groups with their live hits only.
export function groupRows(result: Result | null): GroupRow[] {
  const live = new Map(result?.hits.map((hit) => [hit.id, hit]));
  return (result?.groups ?? []).map((group) => {
    const hits = group.ids.flatMap((id) => live.get(id) ?? []);
    return { ...group, ids: hits.map(({ id }) => id), count: hits.length, open: hits.filter(({ approved }) => !approved).length };
  });
}

/// A group as an issue for other programs.
export interface GroupTopic {
  guid: string;
  title: string;
  description: string;
  type: string;
  status: string;
  author: string;
  created: string;
  labels: string[];
  comments: { author: string; date: string; text: string }[];
  viewpoints: GroupView[];
}

export interface GroupView {
  guid: string;
  camera: { kind: 'perspective'; viewPoint: Vec3; direction: Vec3; up: Vec3; fov: number }; // IFC world, m, z up
  selection: string[];
  visibility: { defaultVisible: boolean; exceptions: string[] };
  clipping: never[];
  snapshot: null;
}

export interface TopicOptions {
  guid: () => string;
  author?: string;
  /// A clash in a line of the description.
  say: (hit: Hit) => string;
}

const TOPIC_STATUS: Record<Status, string> = { open: 'Open', resolved: 'Resolved', approved: 'Approved' };
const MOST_TOLD = 100;

/// The groups that still hold clashes, each seen from above its corner.
export function groupTopics(result: Result, { guid, author = '', say }: TopicOptions): GroupTopic[] {
  const live = new Map(result.hits.map((hit) => [hit.id, hit]));
  return result.groups.flatMap(({ ids, name, status }): GroupTopic[] => {
    const hits = ids.flatMap((id) => live.get(id) ?? []);
    if (!hits.length) return [];
    const ends = (pick: (...values: number[]) => number) => [0, 1, 2].map((axis) => pick(...hits.map(({ pt }) => pt[axis])));
    const [low, high] = [ends(Math.min), ends(Math.max)];
    const away = Math.max(2, Math.hypot(...high.map((value, axis) => value - low[axis]))) * 1.5;
    const [flat, down] = [0.6, -0.53]; // a unit vector with its two level parts alike
    const direction: Vec3 = [flat, flat, down];
    const side = Math.hypot(flat, flat);
    return [{
      guid: guid(),
      title: name,
      description: [...hits.slice(0, MOST_TOLD).map(say), ...(hits.length > MOST_TOLD ? [`+ ${hits.length - MOST_TOLD}`] : [])].join('\n'),
      type: 'Clash',
      status: TOPIC_STATUS[status],
      author,
      created: hits.reduce((first, { since = '' }) => (since && (!first || since < first) ? since : first), '') || (result.runAt ?? ''),
      labels: [],
      comments: hits.flatMap(({ note, by = author, at = '' }) => (note ? [{ author: by, date: at, text: note }] : [])),
      viewpoints: [{
        guid: guid(),
        camera: {
          kind: 'perspective',
          viewPoint: low.map((value, axis) => (value + high[axis]) / 2 - direction[axis] * away) as Vec3,
          direction,
          up: [(-down * flat) / side, (-down * flat) / side, side],
          fov: 60,
        },
        selection: [...new Set(hits.flatMap(({ ga, gb }) => [ga, gb]))].filter((id) => !/^k\d+$/.test(id)),
        visibility: { defaultVisible: true, exceptions: [] },
        clipping: [],
        snapshot: null,
      }],
    }];
  });
}
