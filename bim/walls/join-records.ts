/// Joins as the model keeps them: one path connection for each meeting of two walls, whose name tells the kind
/// of join and the style that the person chose. Connections with other names belong to other programs.

import type { ModelWriter } from '../write/writer';
import { perFile, readingOf, Readings } from './readings';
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

/// A relation is read once and then only when it was written again: a storey has thousands, and an edit changes few.
export function readJoinRecords(w: ModelWriter): JoinRecord[] {
  return w.index.derive('wall joins', [RELATION], () => {
    const kept = records(w.file);
    return w.index.ofType(RELATION).flatMap((relId) => {
      let record = kept.get(relId);
      if (record === undefined) kept.set(relId, (record = readJoinRecord(w, relId)), readingOf(w, [relId, ...elementsOf(w, relId)], 0));
      return record ?? [];
    });
  });
}

/// The records by the GlobalId of their first wall: a storey needs only its own.
export const recordsByWall = (w: ModelWriter): ReadonlyMap<string, readonly JoinRecord[]> =>
  w.index.derive('wall joins by wall', [RELATION], () => {
    const found = new Map<string, JoinRecord[]>();
    for (const record of readJoinRecords(w)) {
      const list = found.get(record.a.guid);
      if (list) list.push(record);
      else found.set(record.a.guid, [record]);
    }
    return found;
  });

const elementsOf = ({ read }: ModelWriter, relId: number) => ['RelatingElement', 'RelatedElement'].flatMap((name) => read.r(relId, name) ?? []);
const records = perFile((file) => new Readings<JoinRecord | null>(file));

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

/// The joins of each wall as it sees them, by GlobalId. Lists in which nothing changed stay the same ones.
export function readJoins(w: ModelWriter): ReadonlyMap<string, WallJoin[]> {
  return w.index.derive('joins of walls', [RELATION], () => {
    const found = new Map<string, WallJoin[]>();
    for (const record of readJoinRecords(w)) {
      const [ofA, ofB] = seenBy(record);
      for (const [guid, join] of [[record.a.guid, ofA], [record.b.guid, ofB]] as const) {
        const list = found.get(guid);
        if (list) list.push(join);
        else found.set(guid, [join]);
      }
    }
    const before = lists(w.file);
    for (const [guid, list] of found) {
      const old = before.get(guid);
      if (old?.length === list.length && list.every((join, i) => join === old[i])) found.set(guid, old);
      else before.set(guid, list);
    }
    return found;
  });
}
const lists = perFile(() => new Map<string, WallJoin[]>());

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
