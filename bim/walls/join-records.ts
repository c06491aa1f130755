/// Joins as the model keeps them: one path connection for each meeting of two walls, whose name tells the kind
/// of join and the style that the person chose. Connections with other names belong to other programs.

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

export function readJoinRecords(w: ModelWriter): JoinRecord[] {
  return w.index.derive('wall joins', [RELATION], () => {
    const { read } = w;
    const side = (relation: number, element: string, type: string): JoinSide | null => {
      const guid = w.guidOf(read.r(relation, element) ?? 0);
      const word = read.enm(read.a(relation, type));
      const pos = (Object.keys(CONNECTION) as Place[]).find((place) => CONNECTION[place] === word);
      return guid && pos ? { guid, pos } : null;
    };
    return w.index.ofType(RELATION).flatMap((relId): JoinRecord[] => {
      const name = read.str(read.a(relId, 'Name')) ?? '';
      if (!name.startsWith(JOIN_NAME)) return [];
      const [kind, word, digit] = name.slice(JOIN_NAME.length).trim().split(/\s+/);
      const a = side(relId, 'RelatingElement', 'RelatingConnectionType');
      const b = side(relId, 'RelatedElement', 'RelatedConnectionType');
      if (!a || !b || !['L', 'T', 'X'].includes(kind)) return [];
      const style = JOIN_STYLES.find((each) => each === word) ?? 'mitre';
      const through = style === 'mitre' ? null : digit === '2' ? b.guid : a.guid;
      return [{ relId, key: joinKey(a, b), kind: kind as JoinKind, a, b, style, through }];
    });
  });
}

/// The joins of each wall as it sees them, by GlobalId.
export function readJoins(w: ModelWriter): ReadonlyMap<string, WallJoin[]> {
  return w.index.derive('joins of walls', [RELATION], () => {
    const found = new Map<string, WallJoin[]>();
    for (const { a, b, kind, style, through } of readJoinRecords(w)) {
      for (const [own, other] of [[a, b], [b, a]]) {
        const list = found.get(own.guid);
        const join = { other: other.guid, pos: own.pos, otherPos: other.pos, kind, style, through };
        if (list) list.push(join);
        else found.set(own.guid, [join]);
      }
    }
    return found;
  });
}
