/// Joins as the model keeps them: one path connection for each meeting of two walls, whose name tells the kind
/// of join and the style that the person chose. Connections with other names belong to other programs.

import { lineIndex } from '../write/line-index';
import type { ModelWriter } from '../write/writer';
import type { JoinKind, JoinStyle, Place, WallJoin } from './wall';

export const JOIN_NAME = 'Orvane join';
export const JOIN_STYLES: readonly JoinStyle[] = ['mitre', 'butt'];
export const RELATION = 'IFCRELCONNECTSPATHELEMENTS';

/// The connection types of IFC for the places of a join.
export const CONNECTION: Record<Place, string> = { start: 'ATSTART', end: 'ATEND', mid: 'ATPATH' };

export interface JoinRecord {
  relId: number;
  key: string;
  kind: JoinKind;
  a: JoinSide;
  b: JoinSide;
  style: JoinStyle;
  through: string | null; // GlobalId of the wall that runs through; null for a mitre
}
export interface JoinSide {
  guid: string;
  pos: Place;
}

/// The same for the same two places, whichever wall comes first.
export const joinKey = (a: JoinSide, b: JoinSide): string => [a, b].map(({ guid, pos }) => `${guid}:${pos}`).sort().join('|');

export function joinName(kind: JoinKind, style: JoinStyle = 'mitre', through: 1 | 2 = 1): string {
  return [JOIN_NAME, kind, ...(style === 'mitre' || !JOIN_STYLES.includes(style) ? [] : [style, through])].join(' ');
}

/// The joins of a file. A storey has thousands and an edit changes few, so only relations among the changed lines are
/// read again. Walls whose joins stayed the same keep their list.
class Joins {
  readonly byWall = new Map<string, WallJoin[]>(); // as each wall sees them
  changes = 0; // of it
  private readonly records = new Map<number, JoinRecord>();
  private readonly touching = new Map<string, JoinRecord[]>(); // by either wall's GlobalId, in the order of their lines
  private readonly ofElement = new Map<number, number[]>();
  private version = -1;

  follow(w: ModelWriter): this {
    const { file } = w;
    if (this.version === file.version) return this;
    const index = lineIndex(file);
    // a writer may be given an index that knows of a few lines only
    const changed = this.version < 0 || w.index !== index ? null : index.changedSince(this.version);
    this.version = file.version;
    const relations = new Set<number>(changed ? [] : [...w.index.ofType(RELATION), ...this.records.keys()]);
    for (const line of changed ?? []) {
      if (this.records.has(line) || file.type(line) === RELATION) relations.add(line);
      for (const relation of this.ofElement.get(line) ?? []) relations.add(relation);
    }
    this.readAgain(w, relations);
    return this;
  }

  private readAgain(w: ModelWriter, relations: Iterable<number>): void {
    const walls = new Set<string>();
    for (const relId of relations) {
      const old = this.records.get(relId);
      const next = w.file.has(relId) ? readJoinRecord(w, relId) : null;
      if (old && next && JSON.stringify(old) === JSON.stringify(next)) continue;
      for (const guid of old ? sidesOf(old) : []) {
        walls.add(guid);
        this.touching.set(guid, this.touching.get(guid)!.filter((each) => each !== old));
      }
      this.records.delete(relId);
      if (!next) continue;
      this.records.set(relId, next);
      for (const guid of sidesOf(next)) {
        walls.add(guid);
        put(this.touching, guid, next);
      }
      for (const element of elementsOf(w, relId)) put(this.ofElement, element, relId);
    }
    if (walls.size) this.changes++;
    for (const guid of walls) {
      const list = this.touching.get(guid)!.sort((p, q) => p.relId - q.relId);
      if (list.length) this.byWall.set(guid, list.flatMap((record) => seenBy(record).filter((_, i) => (i ? record.b : record.a).guid === guid)));
      else this.byWall.delete(guid);
    }
  }

  all = (): JoinRecord[] => [...this.records.values()].sort((p, q) => p.relId - q.relId);
  /// Those whose first wall this is.
  from = (guid: string): JoinRecord[] => (this.touching.get(guid) ?? []).filter(({ a }) => a.guid === guid);
}

const known = new WeakMap<ModelWriter['index'], Joins>();
export function joinsIn(w: ModelWriter): Joins {
  let joins = known.get(w.index);
  if (!joins) known.set(w.index, (joins = new Joins()));
  return joins.follow(w);
}

export const readJoinRecords = (w: ModelWriter): JoinRecord[] => joinsIn(w).all();

/// The joins of each wall as it sees them, by GlobalId.
export const readJoins = (w: ModelWriter): ReadonlyMap<string, WallJoin[]> => joinsIn(w).byWall;

const sidesOf = ({ a, b }: JoinRecord): Set<string> => new Set([a.guid, b.guid]);
const elementsOf = ({ read }: ModelWriter, relId: number) => ['RelatingElement', 'RelatedElement'].flatMap((name) => read.r(relId, name) ?? []);

function put<K, V>(lists: Map<K, V[]>, key: K, value: V): void {
  const list = lists.get(key);
  if (!list) lists.set(key, [value]);
  else if (!list.includes(value)) list.push(value);
}

function readJoinRecord(w: ModelWriter, relId: number): JoinRecord | null {
  const { read } = w;
  const name = read.str(read.a(relId, 'Name')) ?? '';
  if (!name.startsWith(JOIN_NAME)) return null;
  const side = (element: string, type: string): JoinSide | null => {
    const guid = w.guidOf(read.r(relId, element) ?? 0);
    const word = read.enm(read.a(relId, type));
    const pos = (Object.keys(CONNECTION) as Place[]).find((place) => CONNECTION[place] === word);
    return guid && pos ? { guid, pos } : null;
  };
  const [kind, word, digit] = name.slice(JOIN_NAME.length).trim().split(/\s+/);
  const a = side('RelatingElement', 'RelatingConnectionType');
  const b = side('RelatedElement', 'RelatedConnectionType');
  if (!a || !b || !['L', 'T', 'X'].includes(kind)) return null;
  const style = JOIN_STYLES.find((each) => each === word) ?? 'mitre';
  const through = style === 'mitre' ? null : digit === '2' ? b.guid : a.guid;
  return { relId, key: joinKey(a, b), kind: kind as JoinKind, a, b, style, through };
}

const views = new WeakMap<JoinRecord, readonly [WallJoin, WallJoin]>();

/// A record as each of its two walls sees it.
function seenBy(record: JoinRecord): readonly [WallJoin, WallJoin] {
  let pair = views.get(record);
  if (!pair) {
    const { a, b, kind, style, through } = record;
    const view = (own: JoinSide, other: JoinSide): WallJoin => ({ other: other.guid, pos: own.pos, otherPos: other.pos, kind, style, through });
    views.set(record, (pair = [view(a, b), view(b, a)]));
  }
  return pair;
}
