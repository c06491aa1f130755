/// Wall joins: keeping the records of a storey in step with its walls, and what the join tools ask of them.

import { clipHalf, distance, nearestOn, mix, segmentOutside, subtractConvex, type Point } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import { layerPriority } from './assemblies';
import { prepare } from './faces';
import { CONNECTION, joinKey, joinName, joinsIn, RELATION, type JoinSide } from './join-records';
import { findCrossings, findMeetings, wallOfEnd } from './meetings';
import { NearbyAnswers } from './nearby';
import { stackTwins } from './outlines';
import type { End, JoinKind, JoinStyle, Place, Side, Wall, WallLayer } from './wall';

export { readJoinRecords, JOIN_NAME, JOIN_STYLES, type JoinRecord } from './join-records';
export { clipHalf, segmentOutside, subtractConvex };

export interface Meeting {
  key: string;
  kind: JoinKind;
  a: JoinSide;
  b: JoinSide;
}

/// The joins that walls make by where they stand. Walls stacked on a lower one have none.
export function joinsOf(walls: readonly Wall[]): Meeting[] {
  const lowest = walls.toSorted((v, w) => v.baseOffset - w.baseOffset);
  const twins = stackTwins(lowest, 1, ({ guid }) => guid);
  const list = prepare(walls.filter(({ guid }) => !twins.has(guid)).map((wall) => ({ ...wall, off: wall.joinOff })));
  const meetings = findMeetings(list);
  const found: Meeting[] = [];
  const add = (kind: JoinKind, a: JoinSide, b: JoinSide) => found.push({ key: joinKey(a, b), kind, a, b });
  const end = (id: number): JoinSide => ({ guid: list[wallOfEnd(id)].guid, pos: id & 1 ? 'end' : 'start' });
  const body = (i: number): JoinSide => ({ guid: list[i].guid, pos: 'mid' });
  for (const corner of meetings.corners) corner.forEach((one, i) => corner.slice(i + 1).forEach((other) => add('L', end(one), end(other))));
  for (const [one, host] of meetings.tees) add('T', end(one), body(host));
  for (const [i, j] of findCrossings(list, meetings)) add('X', body(i), body(j));
  return found;
}

/// The same, by wall: each meeting stands with its first wall and with its second.
const meetingsByWall = new NearbyAnswers<Wall & { key: string }, Meeting[]>(
  (walls) => {
    const found = new Map<string, Meeting[]>(walls.map(({ guid }) => [guid, []]));
    for (const meeting of joinsOf(walls)) for (const { guid } of [meeting.a, meeting.b]) found.get(guid)?.push(meeting);
    return found;
  },
  (one, other) => one.length === other.length && one.every(({ key, kind }) => other.some((each) => each.key === key && each.kind === kind)),
);

/// Walls in which nothing changed are the same objects, which makes them quick to compare.
function keyed(wall: Wall): Wall & { key: string } {
  let known = withKeys.get(wall);
  if (!known) withKeys.set(wall, (known = { ...wall, key: wall.guid, joins: undefined }));
  return known;
}
const withKeys = new WeakMap<Wall, Wall & { key: string }>();

/// The meetings of a storey's walls by their keys, found again only where something changed.
export function joinsNow(walls: readonly Wall[]): Map<string, Meeting> {
  const found = new Map<string, Meeting>();
  const all = meetingsByWall.of(walls.map(keyed));
  for (const [guid, meetings] of all) for (const meeting of meetings) if (meeting.a.guid === guid) found.set(meeting.key, meeting);
  return found;
}

/// Brings the join records of a storey in step with its walls. Those that still hold keep their style. Two walls of
/// other programs keep their bodies, so a join between them needs no record.
export function syncJoins(w: ModelWriter, walls: readonly Wall[]): { added: number; removed: number } {
  if (!walls.length) return { added: 0, removed: 0 };
  const ids = new Map(walls.map(({ guid, id }) => [guid, id]));
  const foreign = new Set(walls.flatMap((wall) => (wall.foreign ? wall.guid : [])));
  const stored = new Map<string, number>();
  const wanted = joinsNow(walls);
  let removed = 0;
  const { from } = joinsIn(w);
  for (const { key, kind, b, relId } of walls.flatMap(({ guid }) => from(guid))) {
    if (!ids.has(b.guid)) continue;
    if (wanted.get(key)?.kind === kind && !stored.has(key)) stored.set(key, relId);
    else {
      w.remove(relId);
      removed++;
    }
  }
  let added = 0;
  for (const { key, kind, a, b } of wanted.values()) {
    if (stored.has(key) || (foreign.has(a.guid) && foreign.has(b.guid))) continue;
    w.makeNamed(RELATION, {
      GlobalId: w.guid(),
      OwnerHistory: w.ownerHistory(),
      Name: w.L(joinName(kind)),
      RelatingElement: w.H(ids.get(a.guid) ?? 0),
      RelatedElement: w.H(ids.get(b.guid) ?? 0),
      RelatingPriorities: [],
      RelatedPriorities: [],
      RelatedConnectionType: w.E(CONNECTION[b.pos]),
      RelatingConnectionType: w.E(CONNECTION[a.pos]),
    });
    added++;
  }
  return { added, removed };
}

// What the join tools ask

/// The wall end that a point means: among those near it, that of the wall whose line passes nearest.
export function wallEndAt(walls: readonly Wall[], p: Point, tolerance: number): { guid: string; end: End; p: Point; off: boolean } | null {
  let best: { guid: string; end: End; p: Point; off: boolean } | null = null;
  let [nearest, apart] = [Infinity, Infinity];
  for (const wall of walls) {
    const line = distance(p, mix(wall.a, wall.b, nearestOn(p, wall.a, wall.b)));
    for (const end of ['a', 'b'] as const) {
      const to = distance(p, wall[end]);
      if (to > tolerance || line > nearest + 1e-9 || (Math.abs(line - nearest) <= 1e-9 && to >= apart)) continue;
      [nearest, apart] = [line, to];
      best = { guid: wall.guid, end, p: wall[end], off: !!wall.joinOff?.[end] };
    }
  }
  return best;
}

/// A join as the style tool offers it.
export interface JoinPlace {
  key: string;
  kind: JoinKind;
  a: string;
  b: string;
  at: Point;
  style: JoinStyle;
  through: string | null;
  can: 'style' | 'through' | null;
}

export interface JoinChoice {
  style: JoinStyle;
  through: string | null;
}

/// The choice that lets the other wall run through, or null where there is none.
export function otherThrough({ kind, a, b, style, through }: JoinPlace): JoinChoice | null {
  if (kind === 'X') return { style: 'butt', through: through === a ? b : a };
  return kind === 'L' && style !== 'mitre' ? { style, through: through === a ? b : a } : null;
}

/// The next choice at a corner: mitred, then each wall running through in turn.
export function nextStyle({ a, b, style, through }: JoinPlace): JoinChoice {
  if (style === 'mitre') return { style: 'butt', through: a };
  return through === a ? { style, through: b } : { style: 'mitre', through: null };
}

/// The joins of a storey's walls with the places where they are picked.
export function joinPlaces(walls: readonly Wall[]): JoinPlace[] {
  const byGuid = new Map(walls.map((wall) => [wall.guid, wall]));
  const at = (wall: Wall, pos: Place): Point | null => (pos === 'start' ? wall.a : pos === 'end' ? wall.b : null);
  const ends = new Map<string, number>();
  const spot = (p: Point) => p.map((value) => Math.round(value)).join();
  for (const wall of walls) for (const p of [wall.a, wall.b]) ends.set(spot(p), (ends.get(spot(p)) ?? 0) + 1);
  return walls.flatMap((wall) =>
    (wall.joins ?? []).flatMap(({ other: guid, pos, otherPos, kind, style, through }): JoinPlace[] => {
      const other = byGuid.get(guid);
      const [a, b] = [{ guid: wall.guid, pos }, { guid, pos: otherPos }];
      // each join stands in both walls' lists
      if (!other || `${wall.guid}:${pos}` > `${guid}:${otherPos}`) return [];
      const p = at(wall, pos) ?? at(other, otherPos) ?? crossing(wall, other);
      if (!p) return [];
      const can = kind === 'X' ? 'through' : kind === 'L' && (ends.get(spot(p)) ?? 0) <= 2 ? 'style' : null;
      return [{ key: joinKey(a, b), kind, a: wall.guid, b: guid, at: p, style, through, can }];
    }),
  );
}

function crossing(wall: Wall, other: Wall): Point | null {
  const [v, u] = prepare([wall, other]);
  if (!v || !u) return null;
  // the point of the first wall's axis that lies on the other's
  let best: Point | null = null;
  let off = Infinity;
  for (let i = 0; i <= 64; i++) {
    const p = v.g.at((v.L * i) / 64);
    const { s, off: away } = u.g.param(p);
    if (s < 0 || s > u.L || Math.abs(away) >= off) continue;
    [best, off] = [p, Math.abs(away)];
  }
  return best;
}

// Layers

export interface LayerBand {
  index: number; // in the type, from the exterior face
  lo: number; // offsets from the axis, mm
  hi: number;
  prio: number; // 1 runs through first
  mat: string;
}

/// The layers of a wall as bands along its axis, from the right to the left.
export function layerBands(layers: readonly WallLayer[], extSide: Side = 'left'): LayerBand[] {
  const sign = extSide === 'right' ? -1 : 1;
  let at = (sign * layers.reduce((sum, { t }) => sum + Math.max(0, t), 0)) / 2;
  return layers
    .flatMap((layer, index): LayerBand[] => {
      if (!(layer.t > 0)) return [];
      const from = at;
      at -= sign * layer.t;
      const mat = layer.kind === 'cavity' ? '(cavity)' : layer.materialId || layer.mat || '';
      return [{ index, lo: Math.min(from, at), hi: Math.max(from, at), prio: layerPriority(layer), mat }];
    })
    .sort((a, b) => a.lo - b.lo);
}
