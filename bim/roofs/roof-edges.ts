/// What each edge of a building outline does under a roof: a pitched eave, a gable or nothing. Settings are kept
/// by the wall that lies under the edge, so they stay with it when the outline is drawn anew.

import { add, along, cross, distance, dot, inPolygon, left, meetLines, mix, mul, polygonArea, sub, unit, type Point, type Polygon } from '../../base/plane';
import type { Wall } from '../walls/wall';

export interface EdgeSetting {
  kind: 'pitch' | 'gable' | 'none';
  pitch?: number; // degrees
  overhang?: number; // mm
}

export interface EdgeKind {
  kind: EdgeSetting['kind'];
  pitch: number | null;
  overhang: number;
  wall: string | null;
  key: string; // its name in the roof's settings
}

type EdgeWall = Pick<Wall, 'guid' | 'a' | 'b' | 't'>;

/// The wall whose face lies on each edge, or null.
export function edgeWalls(outline: Polygon, walls: readonly EdgeWall[]): (string | null)[] {
  return outline.map((a, i) => {
    const b = outline[(i + 1) % outline.length];
    const u = unit(sub(b, a));
    if (!u || distance(a, b) < 1) return null;
    const middle = mix(a, b, 0.5);
    let [best, score]: [string | null, number] = [null, Infinity];
    for (const wall of walls) {
      const d = unit(sub(wall.b, wall.a));
      const long = distance(wall.a, wall.b);
      if (!d || long < 1 || Math.abs(cross(u, d)) > 1e-4) continue;
      const off = Math.abs(Math.abs(cross(d, sub(middle, wall.a))) - wall.t / 2);
      const s = dot(sub(middle, wall.a), d);
      if (off > 2 || s < -wall.t || s > long + wall.t) continue;
      const own = off + Math.max(0, -s, s - long);
      if (own < score) [best, score] = [wall.guid, own];
    }
    return best;
  });
}

/// Names each edge in a roof's settings, by its wall and its place among the edges over that wall. So a corner that
/// comes or goes elsewhere in the outline changes no name.
export function edgeKeys(outline: Polygon, walls: readonly EdgeWall[], under = edgeWalls(outline, walls)): string[] {
  const ends = new Map(walls.map((wall) => [wall.guid, wall]));
  const along = under.map((guid, i) => {
    const wall = guid && ends.get(guid);
    const middle = mix(outline[i], outline[(i + 1) % outline.length], 0.5);
    return wall ? dot(sub(middle, wall.a), sub(wall.b, wall.a)) : i;
  });
  return under.map((guid, i) => `${guid ?? ''}~${under.filter((other, k) => other === guid && (along[k] < along[i] || (along[k] === along[i] && k < i))).length}`);
}

/// An older name, by the edge's place in the whole outline.
const olderKey = (wall: string | null, i: number): string => `${wall ?? ''}.${i}`;

const LETTERS = { g: 'gable', n: 'none', p: 'pitch' } as const;

export function parseEdges(text: string | null | undefined): Map<string, EdgeSetting> {
  const found = new Map<string, EdgeSetting>();
  for (const piece of (text ?? '').split(';')) {
    const [key = '', value = ''] = piece.split('=');
    const [letter, pitch, overhang] = value.split(':');
    if (!key.trim() || !Object.hasOwn(LETTERS, letter)) continue;
    const kind = LETTERS[letter as keyof typeof LETTERS];
    const number = (field: string | undefined) => (field?.trim() && Number.isFinite(Number(field)) ? Number(field) : undefined);
    found.set(key.trim(), {
      kind,
      ...(kind === 'pitch' && number(pitch) !== undefined ? { pitch: number(pitch) } : {}),
      ...(number(overhang) !== undefined ? { overhang: number(overhang) } : {}),
    });
  }
  return found;
}

export function formatEdges(edges: ReadonlyMap<string, EdgeSetting>): string {
  const field = (value: number | undefined, decimals: number) => (Number.isFinite(value) ? String(Number(value!.toFixed(decimals))) : '');
  return [...edges]
    .filter(([, { kind }]) => kind)
    .map(([key, { kind, pitch, overhang }]) => {
      const letter = kind === 'gable' ? 'g' : kind === 'none' ? 'n' : 'p';
      return `${key}=${[letter, letter === 'p' ? field(pitch, 4) : '', field(overhang, 2)].join(':').replace(/:+$/, '')}`;
    })
    .join(';');
}

export interface EdgedRoof {
  pitch: number; // degrees
  overhang: number;
  rake?: number | null; // overhang at gables
  edges: string;
  gables?: readonly number[]; // an older form: edges by their place
}

/// What every edge of an outline does under a roof's settings.
export function edgeKinds(outline: Polygon, walls: readonly EdgeWall[], roof: EdgedRoof): EdgeKind[] {
  const settings = parseEdges(roof.edges);
  const under = edgeWalls(outline, walls);
  const keys = edgeKeys(outline, walls, under);
  return under.map((wall, i) => {
    const older = !settings.size && roof.gables?.includes(i);
    const { kind, pitch, overhang } = settings.get(keys[i]) ?? settings.get(olderKey(wall, i)) ?? { kind: older ? ('gable' as const) : ('pitch' as const) };
    const usual = kind === 'gable' ? (roof.rake ?? roof.overhang) : roof.overhang;
    return { kind, wall, key: keys[i], pitch: kind === 'pitch' ? (pitch ?? roof.pitch) : null, overhang: kind === 'none' ? 0 : (overhang ?? usual) };
  });
}

/// The outline round a room and its walls, for a roof over this part of the building alone. Where the roof ends at a wall,
/// it goes no further than the face of that wall.
export function aroundRoom(room: Polygon, walls: readonly EdgeWall[], edges: ReadonlyMap<string, EdgeSetting>): Point[] {
  const under = edgeWalls(room, walls);
  const keys = edgeKeys(room, walls, under);
  const faces = room.map((a, i) => {
    const u = unit(sub(room[(i + 1) % room.length], a)) ?? ([1, 0] as Point);
    const thick = edges.get(keys[i])?.kind === 'none' ? 0 : (walls.find(({ guid }) => guid === under[i])?.t ?? 0);
    return { u, o: along(a, left(u), -thick) };
  });
  return faces.map(({ u, o }, i) => {
    const before = faces[(i + faces.length - 1) % faces.length];
    return meetLines(before.o, before.u, o, u) ?? o;
  });
}

/// The edges of a room at whose walls a higher part of the building begins, given by its outlines.
export function higherEdges(room: Polygon, walls: readonly EdgeWall[], higher: readonly Polygon[]): Map<string, EdgeSetting> {
  const under = edgeWalls(room, walls);
  const keys = edgeKeys(room, walls, under);
  const behind = (i: number): boolean => {
    const [a, b] = [room[i], room[(i + 1) % room.length]];
    const u = unit(sub(b, a));
    const thick = walls.find(({ guid }) => guid === under[i])?.t;
    return !!u && thick !== undefined && higher.some((each) => inPolygon(each, along(mix(a, b, 0.5), left(u), -thick / 2)));
  };
  return new Map(keys.flatMap((key, i): [string, EdgeSetting][] => (behind(i) ? [[key, { kind: 'none' }]] : [])));
}

export type RoofPreset = 'hip' | 'gable-short' | 'gable-long' | 'shed';

/// The edges of a usual roof, or null when it does not fit the outline. A shed's low edge is the one nearest a
/// point, else the longest.
export function presetEdges(outline: Polygon, walls: readonly EdgeWall[], preset: RoofPreset, at?: Point): Map<string, EdgeSetting> | null {
  const keys = edgeKeys(outline, walls);
  const gables = (chosen: (i: number) => boolean) =>
    new Map(outline.flatMap((_, i): [string, EdgeSetting][] => (chosen(i) ? [[keys[i], { kind: 'gable' }]] : [])));
  const edge = (i: number) => [outline[i], outline[(i + 1) % outline.length]] as const;
  const lengths = outline.map((_, i) => distance(...edge(i)));
  if (preset === 'hip') return new Map();
  if (preset === 'shed') {
    const scores = at ? outline.map((_, i) => distance(at, mix(...edge(i), 0.5))) : lengths.map((long) => -long);
    const low = scores.indexOf(Math.min(...scores));
    return gables((i) => i !== low);
  }
  if (outline.length !== 4) {
    const ends = preset === 'gable-short' ? wingEnds(outline) : [];
    return ends.length ? gables((i) => ends.includes(i)) : null;
  }
  const short = lengths[0] + lengths[2] <= lengths[1] + lengths[3] ? 0 : 1;
  return gables((i) => i % 2 === (preset === 'gable-short' ? short : 1 - short));
}

/// The edges at which the wings of a building end: behind each, the outline keeps its width until a ridge between two
/// slopes could begin. The narrowest count first, and two that meet at a corner are not both ends.
function wingEnds(outline: Polygon): number[] {
  const inwards = polygonArea(outline) < 0 ? -1 : 1;
  const edge = (i: number) => [outline[i], outline[(i + 1) % outline.length]] as const;
  const isEnd = (i: number) => {
    const [a, b] = edge(i);
    const u = unit(sub(b, a));
    const [before, after] = [edge((i + outline.length - 1) % outline.length)[0], edge((i + 1) % outline.length)[1]];
    if (!u || inwards * cross(sub(a, before), u) <= 0 || inwards * cross(u, sub(after, b)) <= 0) return false;
    const long = distance(a, b);
    const depth = mul(left(u), (inwards * long) / 2);
    const [from, to] = [along(a, u, long * 0.01), along(b, u, -long * 0.01)];
    const behind = [from, to, add(to, depth), add(from, depth)];
    const near = [mix(from, add(from, depth), 0.01), mix(to, add(to, depth), 0.01), ...behind.slice(2)];
    return near.every((p) => inPolygon(outline, p)) && !outline.some((p) => inPolygon(behind, p));
  };
  const found = outline.map((_, i) => i).filter(isEnd).sort((i, j) => distance(...edge(i)) - distance(...edge(j)));
  const ends: number[] = [];
  for (const i of found) if (!ends.some((j) => Math.abs(i - j) === 1 || Math.abs(i - j) === outline.length - 1)) ends.push(i);
  return ends;
}
