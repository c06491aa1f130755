/// Sweep profiles: named sections of closed loops whose edges may be arcs. Skirtings, cornices, copings and
/// gutters run them along walls and roof edges; beams and railings may use one as their section. Lengths are
/// millimetres in the profile's own plane, x across and y up.

import { arcPoints } from '../../base/arcs';
import { cross, distance, polygonArea, sub, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import type { ModelWriter } from '../write/writer';

export interface ProfileVertex {
  x: number;
  y: number;
  bulge?: number; // of the edge to the next vertex
}

export type ProfileFace = 'left' | 'right' | 'bottom' | 'top';

export interface SweepProfile {
  id: string;
  name: string;
  loops: ProfileVertex[][];
  insert: Point;
  face: ProfileFace; // which side faces the host
  note?: string;
}

export interface ProfileList {
  format: string;
  version: 1;
  profiles: SweepProfile[];
}

export interface ProfileError {
  code: string;
  at: number;
  name?: string;
}

export const FACES: readonly ProfileFace[] = ['left', 'right', 'bottom', 'top'];
export const PROFILES_FORMAT = 'orvane-profiles';
export const PROFILES_PSET = 'Orvane_SweepProfiles';
const EPS = 1e-9;

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;
const round = (value: unknown, decimals: number): number => {
  const number = Number(value);
  return Number.isFinite(number) ? Math.round(number * 10 ** decimals) / 10 ** decimals || 0 : 0;
};
const text = (value: unknown): string => (value === undefined || value === null ? '' : String(value).trim());

/// A profile from outside, or null when it is no object.
export function cleanProfile(raw: unknown): SweepProfile | null {
  if (!isRecord(raw) || Array.isArray(raw)) return null;
  const vertex = (given: unknown): ProfileVertex => {
    const [x, y, bulge] = Array.isArray(given) ? given : isRecord(given) ? [given.x, given.y, given.bulge] : [];
    const point = { x: round(x, 3), y: round(y, 3) };
    const bend = typeof bulge === 'number' ? round(bulge, 9) : 0;
    return bend ? { ...point, bulge: bend } : point;
  };
  const loops = Array.isArray(raw.loops) ? raw.loops : [];
  const insert = Array.isArray(raw.insert) ? raw.insert : [0, 0];
  const note = raw.note === undefined || raw.note === null ? null : String(raw.note).slice(0, 200);
  return {
    id: text(raw.id),
    name: text(raw.name),
    loops: loops.map((loop) => (Array.isArray(loop) ? loop.map(vertex) : [])),
    insert: [round(insert[0], 3), round(insert[1], 3)],
    face: FACES.find((face) => face === raw.face) ?? 'left',
    ...(note === null ? {} : { note }),
  };
}

/// Whether sweeps and sections can be built from a profile: "few" corners or loops, edges that "cross", or
/// a loop too "small" to have an area.
export function validateProfile({ loops }: SweepProfile): { ok: boolean; errors: string[] } {
  const errors = new Set<string>();
  if (!loops.length) errors.add('few');
  const rings = loops.map((loop) => {
    const curved = loop.some(({ bulge }) => bulge);
    if (loop.length < (curved ? 2 : 3)) errors.add('few');
    return flattenLoop(loop);
  });
  if (!errors.size && rings.some((ring, i) => rings.slice(i).some((other, j) => ringsCross(ring, other, j === 0)))) errors.add('cross');
  if (!errors.size && rings.some((ring) => Math.abs(polygonArea(ring)) < 1e-3)) errors.add('small');
  return { ok: !errors.size, errors: [...errors] };
}

function ringsCross(one: readonly Point[], other: readonly Point[], same: boolean): boolean {
  const count = one.length;
  return one.some((p, i) =>
    other.some((q, j) => {
      if (same && (j <= i + 1 || (i === 0 && j === count - 1))) return false; // neighbours share an end
      return segsCross(p, one[(i + 1) % count], q, other[(j + 1) % other.length]);
    }),
  );
}

/// The profiles of a list that can be used, and what is wrong with the others.
export function cleanProfiles(raw: unknown): { doc: ProfileList; errors: ProfileError[] } {
  const given = Array.isArray(raw) ? raw : isRecord(raw) && Array.isArray(raw.profiles) ? raw.profiles : [];
  const doc = emptyProfiles();
  const errors: ProfileError[] = [];
  const taken = new Set<string>();
  given.forEach((entry: unknown, at) => {
    const profile = cleanProfile(entry);
    const code = profile ? validateProfile(profile).errors[0] : 'few';
    if (!profile || code) {
      errors.push({ code: code ?? 'few', at, ...(profile?.name ? { name: profile.name } : {}) });
      return;
    }
    if (!profile.id || taken.has(profile.id)) {
      let n = 1;
      while (taken.has(`p${n}`)) n++;
      profile.id = `p${n}`;
    }
    taken.add(profile.id);
    doc.profiles.push(profile);
  });
  return { doc, errors };
}

export const emptyProfiles = (): ProfileList => ({ format: PROFILES_FORMAT, version: 1, profiles: [] });

/// The profiles that every model offers. A saved one is the person's own data, so the names are not translated.
export function startingProfiles(): SweepProfile[] {
  const quarter = Math.tan(Math.PI / 8);
  const starters: [id: string, name: string, face: ProfileFace, loop: number[][]][] = [
    ['start-skirting', 'Plain skirting', 'left', [[0, 0], [15, 0], [15, 100], [0, 100]]],
    ['start-skirting-round', 'Rounded skirting', 'left', [[0, 0], [15, 0], [15, 92, quarter], [7, 100], [0, 100]]],
    ['start-cornice-cove', 'Cove cornice', 'left', [[0, 0], [90, 0, quarter], [0, -90]]],
    ['start-coping-flat', 'Flat coping', 'bottom', [[-230, 0], [30, 0], [30, 35], [-230, 35]]],
    ['start-gutter-half', 'Half-round gutter', 'left', [[0, 0, 1], [120, 0], [114, 0, -1], [6, 0]]],
  ];
  return starters.flatMap(([id, name, face, loop]) => cleanProfile({ id, name, face, loops: [loop], insert: [0, 0], note: '' }) ?? []);
}

/// A profile from a drawn closed line, moved so that its lowest corner values are 0.
export function profileFromLine(points: readonly (readonly number[])[], name = ''): SweepProfile {
  const kept = points.map(([x, y]): Point => [x, y]).filter((point) => point.every(Number.isFinite));
  if (kept.length > 2 && distance(kept[0], kept[kept.length - 1]) < 1e-6) kept.pop();
  const [x0, y0] = [Math.min(...kept.map(([x]) => x)), Math.min(...kept.map(([, y]) => y))];
  const loop = kept.map(([x, y]) => [x - x0, y - y0]);
  return cleanProfile({ name, loops: [loop], insert: [0, 0], face: 'left' }) as SweepProfile; // an object always cleans
}

/// The profiles of a file's text.
export function profileFromText(file: string): { profiles: SweepProfile[]; errors: ProfileError[] } {
  const raw = parsed(file);
  if (!isRecord(raw) || raw.format !== PROFILES_FORMAT) return { profiles: [], errors: [{ code: 'file', at: 0 }] };
  const { doc, errors } = cleanProfiles(raw);
  return { profiles: doc.profiles, errors };
}

export const PROFILES_FILE = 'profiles.orvane-profiles.json';
export const profilesText = (profiles: readonly SweepProfile[]): string => JSON.stringify({ ...emptyProfiles(), profiles });

function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

/// A loop as a polygon, its arcs in equal steps of at most so many degrees.
export function flattenLoop(loop: readonly ProfileVertex[], step = 10): Point[] {
  return loop.flatMap(({ x, y, bulge }, i) => {
    const next = loop[(i + 1) % loop.length];
    return [[x, y] as Point, ...arcPoints([x, y], [next.x, next.y], bulge, (step * Math.PI) / 180)];
  });
}

/// Whether two segments that share no end cross or touch.
export function segsCross(p: Point, q: Point, r: Point, s: Point): boolean {
  const side = (a: Point, b: Point, c: Point) => cross(sub(b, a), sub(c, a));
  const beside = (a: number, b: number) => (a > EPS && b < -EPS) || (a < -EPS && b > EPS);
  const [r1, s1, p1, q1] = [side(p, q, r), side(p, q, s), side(r, s, p), side(r, s, q)];
  if (beside(r1, s1) && beside(p1, q1)) return true;
  const on = (value: number, c: Point, a: Point, b: Point) =>
    Math.abs(value) <= EPS && [0, 1].every((k) => c[k] >= Math.min(a[k], b[k]) - EPS && c[k] <= Math.max(a[k], b[k]) + EPS);
  return on(r1, r, p, q) || on(s1, s, p, q) || on(p1, p, r, s) || on(q1, q, r, s);
}

// Storage on the project

/// The profiles that a model offers: the starters, where it has no changed ones, then its own.
export function allProfiles(w: ModelWriter): SweepProfile[] {
  const own = readProfiles(w);
  return [...startingProfiles().filter(({ id }) => !own.some((profile) => profile.id === id)), ...own];
}

/// Those that the model itself holds.
export const readProfiles = (w: ModelWriter): SweepProfile[] => cleanProfiles(parsed(storedText(w))).doc.profiles;

/// Stores a model's list, without the starters as they are. Text that cannot be read is not written over.
export function writeProfiles(w: ModelWriter, profiles: readonly SweepProfile[]): void {
  const before = storedText(w);
  if (before && parsed(before) === undefined) refuse('sweep.err.file');
  const starters = new Map(startingProfiles().map((profile) => [profile.id, JSON.stringify(profile)]));
  const own = profiles.filter((profile) => starters.get(profile.id) !== JSON.stringify(cleanProfile(profile)));
  if (!before && !own.length) return;
  const [project] = w.index.ofType('IFCPROJECT');
  w.upsertPset(project, PROFILES_PSET, [
    ['Profiles', 'IFCTEXT', profilesText(own)],
    ['Format', 'IFCLABEL', `${PROFILES_FORMAT} 1`],
  ]);
}

function storedText(w: ModelWriter): string {
  const [project] = w.index.ofType('IFCPROJECT');
  const stored = project === undefined ? null : w.readPset(project, PROFILES_PSET)?.Profiles;
  return typeof stored === 'string' ? stored : '';
}
