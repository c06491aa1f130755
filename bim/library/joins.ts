/// Connectors of placed items, and the joins by which they stay side by side. A connector is a point of an item's plan
/// that faces a way; two of them meet where their points do. Points are millimetres, angles degrees.

export interface Connector {
  name: string;
  x: number; // from the insertion point
  y: number;
  dir: number; // 0 to 360
  kind: string; // one that ends in + meets the same with -, any other its own
  mode: Mode;
  z?: number;
  up?: true;
}
const MODES = ['end', 'along'] as const; // they face each other, or the same way
type Mode = (typeof MODES)[number];

export interface Spot {
  x: number;
  y: number;
  rot: number;
  z?: number;
}
export interface End {
  item: string; // GlobalId
  connector: string;
}
export interface Join {
  a: End;
  b: End;
}
export interface Joinable {
  item: string;
  connectors: readonly Connector[];
  placement: Spot;
}
export interface Pull {
  connector: string;
  to: End;
  placement: Spot;
  distance: number;
}

const NAME = /^[\p{L}\p{N}][\p{L}\p{N} ._-]{0,39}$/u;
const KIND = /^[a-z][a-z0-9.]{0,39}[+-]?$/;
const READ = 200; // raw connectors of an item
const MOST = 50;
const MOST_JOINS = 2000;
const CLOSE = 1; // mm between connectors that meet
const TURNED = 0.5; // degrees

const whole = (angle: number): number => ((angle % 360) + 360) % 360;
const QUARTERS: readonly (readonly [number, number])[] = [[1, 0], [0, 1], [-1, 0], [0, -1]];

/// Quarter turns are exact, so that items which stand square leave no gap.
export function cosSin(degrees: number): readonly [number, number] {
  const angle = whole(degrees);
  return QUARTERS[angle / 90] ?? [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)];
}

export function cleanConnectors(raw: unknown): Connector[] {
  const found: Connector[] = [];
  const names = new Set<string>();
  for (const each of Array.isArray(raw) ? (raw as unknown[]).slice(0, READ) : []) {
    if (found.length >= MOST) break;
    if (typeof each !== 'object' || each === null) continue;
    const { name, kind, x, y, dir, z, mode, up } = each as Record<string, unknown>;
    if (typeof name !== 'string' || typeof kind !== 'string' || ![x, y, dir].every(Number.isFinite) || (z !== undefined && !Number.isFinite(z))) continue;
    const [own, its] = [name.trim(), kind.trim()];
    if (!NAME.test(own) || !KIND.test(its) || names.has(own.toLowerCase())) continue;
    names.add(own.toLowerCase());
    found.push({
      name: own, kind: its, x: x as number, y: y as number, dir: whole(dir as number),
      mode: MODES.find((known) => known === mode) ?? 'end',
      ...(z === undefined ? {} : { z: z as number }),
      ...(up === true ? { up } : {}),
    });
  }
  return found;
}

export function matches(mine: Pick<Connector, 'kind'>, theirs: Pick<Connector, 'kind'>): boolean {
  const other = /[+-]$/.test(mine.kind) ? mine.kind.slice(0, -1) + (mine.kind.endsWith('+') ? '-' : '+') : mine.kind;
  return theirs.kind === other;
}

function placed({ x, y, dir, z }: Connector, at: Spot): { x: number; y: number; dir: number; z?: number } {
  const [c, s] = cosSin(at.rot);
  return { x: at.x + x * c - y * s, y: at.y + x * s + y * c, dir: whole(dir + at.rot), ...(z === undefined ? {} : { z: (at.z ?? 0) + z }) };
}

/// Where an item stands whose connector meets that of a placed one.
export function meet(mine: Connector, theirs: Connector, at: Spot): Spot {
  const to = placed(theirs, at);
  const rot = whole(to.dir - mine.dir + (mine.mode === 'end' ? 180 : 0));
  const [c, s] = cosSin(rot);
  return { x: to.x - (mine.x * c - mine.y * s), y: to.y - (mine.x * s + mine.y * c), rot, ...(to.z === undefined || mine.z === undefined ? {} : { z: to.z - mine.z }) };
}

const endKey = ({ item, connector }: End): string => `${item}\n${connector}`;
export const takenSet = (joins: readonly Join[]): Set<string> => new Set(joins.flatMap(({ a, b }) => [endKey(a), endKey(b)]));

/// The nearest meeting of a moving item with another, or nothing within reach.
export function pull(moving: Joinable, others: readonly Joinable[], reach: number, taken: ReadonlySet<string> = new Set()): Pull | null {
  let best: Pull | null = null;
  if (!(reach > 0 && Number.isFinite(reach))) return best;
  for (const mine of moving.connectors) {
    if (taken.has(endKey({ item: moving.item, connector: mine.name }))) continue;
    const from = placed(mine, moving.placement);
    for (const { item, connectors, placement } of others) {
      if (item === moving.item) continue;
      for (const theirs of connectors) {
        const to = { item, connector: theirs.name };
        if (!matches(mine, theirs) || taken.has(endKey(to))) continue;
        const at = placed(theirs, placement);
        const distance = Math.hypot(at.x - from.x, at.y - from.y);
        if (distance <= reach && distance < (best?.distance ?? Infinity)) best = { connector: mine.name, to, placement: meet(mine, theirs, placement), distance };
      }
    }
  }
  return best;
}

export type Added = { ok: true; joins: Join[] } | { ok: false; error: 'self' | 'taken'; joins: readonly Join[] };

export function addJoin(joins: readonly Join[], a: End, b: End): Added {
  if (a.item === b.item) return { ok: false, error: 'self', joins };
  const taken = takenSet(joins);
  if (taken.has(endKey(a)) || taken.has(endKey(b))) return { ok: false, error: 'taken', joins };
  return { ok: true, joins: [...joins, { a, b }] };
}

/// An item and all that is joined to it, directly or through others.
export function rowOf(joins: readonly Join[], item: string): string[] {
  const row = new Set([item]);
  // a set grows while it is walked
  for (const each of row) for (const { a, b } of joins) if (a.item === each || b.item === each) row.add(a.item).add(b.item);
  return [...row];
}

export function joinsFromText(text: unknown): Join[] {
  let rows: unknown;
  try {
    rows = JSON.parse(typeof text === 'string' && text ? text : '[]');
  } catch {
    return [];
  }
  const isText = (part: unknown): part is string => typeof part === 'string' && part.length > 0 && part.length < 200;
  return (Array.isArray(rows) ? (rows as unknown[]).slice(0, MOST_JOINS) : []).flatMap((row): Join[] => {
    if (!Array.isArray(row) || row.length !== 4 || !row.every(isText)) return [];
    const [item, connector, other, its] = row;
    return [{ a: { item, connector }, b: { item: other, connector: its } }];
  });
}

export const joinsToText = (joins: readonly Join[]): string => JSON.stringify(joins.map(({ a, b }) => [a.item, a.connector, b.item, b.connector]));

/// The joins that still hold: both items list them, and their connectors are there, match and meet.
export function aliveJoins(items: readonly (Joinable & { stored: readonly Join[] })[]): Join[] {
  const listed = new Map<string, { join: Join; by: Set<string> }>();
  for (const { item, stored } of items) {
    for (const join of stored) {
      if (join.a.item !== item && join.b.item !== item) continue;
      const key = joinsToText([join]);
      const known = listed.get(key) ?? { join, by: new Set() };
      known.by.add(item);
      listed.set(key, known);
    }
  }
  const known = new Map(items.map((each) => [each.item, each]));
  const connectorOf = ({ item, connector }: End) => known.get(item)?.connectors.find(({ name }) => name === connector);
  let joins: readonly Join[] = [];
  for (const { join, by } of listed.values()) {
    const [mine, theirs] = [connectorOf(join.a), connectorOf(join.b)];
    if (by.size < 2 || !mine || !theirs || !matches(mine, theirs)) continue;
    const [own, other] = [known.get(join.a.item)!.placement, known.get(join.b.item)!.placement];
    const at = meet(mine, theirs, other);
    const turn = Math.abs(((at.rot - own.rot + 540) % 360) - 180);
    if (Math.hypot(at.x - own.x, at.y - own.y) <= CLOSE && turn <= TURNED) joins = addJoin(joins, join.a, join.b).joins;
  }
  return [...joins];
}
