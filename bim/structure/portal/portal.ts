/// A single-storey building of portal frames, laid out from a few numbers: frames in a row, each of two columns and a
/// pitched roof of rafters or trusses, with purlins, wall rails, bracing and footings. Its own x runs across the span,
/// y along the building and z up; pieces keep their key when the numbers change.

import { familyRows, boxOf, findSection } from '../steel/sections';
import { refuse } from '../../../base/refusal';
import type { Sectioned } from '../sections';
import { finite, recordOf } from '../../write/rows';

export type Vec3 = readonly [number, number, number];

export interface PortalRecord {
  span: number; // mm, as all lengths
  eave: number;
  slope: number; // degrees
  bays: number;
  bay: number;
  material: 'steel' | 'timber';
  colSection: string; // of the steel tables, or "120x300" for timber
  rafterSection: string;
  haunch: number;
  purlinSection: string;
  purlinSpacing: number;
  girtSection: string;
  girtSpacing: number;
  braceSection: string;
  braceFirst: boolean;
  braceLast: boolean;
  braceRoof: boolean;
  braceWalls: boolean;
  footings: boolean;
  footingSize: number;
  footingThickness: number;
  roof: 'rafter' | 'truss';
  chord: 'pitched' | 'parallel';
  web: 'pratt' | 'howe' | 'warren';
  trussDepth: number;
  origin: readonly [number, number]; // in the level's plan
  angle: number; // degrees
  grid: boolean;
  levels: boolean;
}

export const SECTION_FIELDS = ['colSection', 'rafterSection', 'purlinSection', 'girtSection', 'braceSection'] as const;

export const defaults = (material: PortalRecord['material'] = 'steel'): PortalRecord => {
  const steel = material === 'steel';
  return {
    span: 12_000, eave: 4000, slope: 10, bays: 4, bay: 5000, material,
    colSection: steel ? 'IPE300' : '120x300', rafterSection: steel ? 'IPE300' : '120x300', haunch: 1200,
    purlinSection: steel ? 'UPN120' : '60x160', purlinSpacing: 1500, girtSection: steel ? 'UPN120' : '60x160', girtSpacing: 1500, braceSection: steel ? 'UPN80' : '60x100',
    braceFirst: true, braceLast: true, braceRoof: true, braceWalls: true, footings: true, footingSize: 1200, footingThickness: 450,
    roof: 'rafter', chord: 'pitched', web: 'pratt', trussDepth: 1500, origin: [0, 0], angle: 0, grid: true, levels: true,
  };
};

const LIMITS: Partial<Record<keyof PortalRecord, readonly [number, number]>> = {
  span: [2000, 100_000], eave: [1500, 40_000], slope: [0, 60], bays: [1, 100], bay: [1000, 30_000], haunch: [0, 10_000], purlinSpacing: [300, 10_000], girtSpacing: [300, 10_000],
  footingSize: [200, 10_000], footingThickness: [100, 5000], trussDepth: [200, 10_000], angle: [-360, 360],
};

/// Null when a size is out of its range or no number at all.
export function clean(given: unknown): PortalRecord | null {
  const raw = recordOf(given);
  if (!Object.keys(raw).length) return null;
  const out: Record<string, unknown> = { ...defaults(raw.material === 'timber' ? 'timber' : 'steel') };
  for (const [key, usual] of Object.entries(out)) {
    const value = raw[key];
    if (value === undefined) continue;
    const limits = LIMITS[key as keyof PortalRecord];
    if (limits) {
      if (typeof value !== 'number' || !(value >= limits[0] && value <= limits[1])) return null;
      out[key] = key === 'bays' ? Math.round(value) : value;
    } else if (typeof usual === 'boolean') out[key] = value === true;
    else if (key.endsWith('Section')) out[key] = typeof value === 'string' && value.trim() ? value.trim().slice(0, 80) : usual;
    else if (key === 'origin') out[key] = Array.isArray(value) ? [finite(value[0], 0), finite(value[1], 0)] : usual;
  }
  const one = <T>(value: unknown, allowed: readonly T[]): T => allowed.find((each) => each === value) ?? allowed[0];
  out.roof = one(raw.roof, ['rafter', 'truss']);
  out.chord = one(raw.chord, ['pitched', 'parallel']);
  out.web = one(raw.web, ['pratt', 'howe', 'warren']);
  return out as unknown as PortalRecord;
}

/// Sections to start from: as deep as a sixtieth of the span in steel, a twentieth in timber.
export function startSections(span: number, material: PortalRecord['material']): { frame: string; purlin: string; brace: string } {
  if (material === 'timber') {
    const d = Math.max(100, Math.ceil(span / 20 / 10) * 10);
    const b = Math.max(60, Math.ceil((0.4 * d) / 10) * 10);
    return { frame: `${b}x${d}`, purlin: `60x${Math.max(100, Math.min(240, Math.ceil(span / 80 / 10) * 10))}`, brace: '60x100' };
  }
  const rows = familyRows('IPE');
  const frame = rows.find((row) => boxOf(row).depth >= span / 60) ?? rows[rows.length - 1];
  return { frame: frame.name, purlin: span > 18_000 ? 'UPN160' : 'UPN120', brace: 'UPN80' };
}

export const withSections = (record: PortalRecord, { frame, purlin, brace }: ReturnType<typeof startSections>): PortalRecord =>
  ({ ...record, colSection: frame, rafterSection: frame, purlinSection: purlin, girtSection: purlin, braceSection: brace });

export type MemberSpec = Sectioned & { material: string };

/// What a section's text means. Refuses a timber size that is none, and a steel section that the tables lack.
export function sectionSpec(text: string, material: PortalRecord['material']): MemberSpec {
  if (material === 'timber') {
    const [width, depth] = (/^\s*(\d+(?:\.\d+)?)\s*[xX*×]\s*(\d+(?:\.\d+)?)\s*$/.exec(text) ?? []).slice(1).map(Number);
    if (!(width >= 10 && depth >= 10)) return refuse('portal.err.size');
    return { shape: 'rect', width, depth, section: '', profileId: '', material };
  }
  const row = findSection(text) ?? refuse('portal.err.section', { section: text });
  return { shape: 'steel', ...boxOf(row), section: row.name, profileId: '', material };
}

const cross = (a: Vec3, b: Vec3): Vec3 => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];

/// Across a section (u) and along its depth (v), for a member's direction and a turn about it in degrees.
export function axes(d: Vec3, rot = 0): { u: Vec3; v: Vec3 } {
  const flat = Math.hypot(d[0], d[1]);
  const u0: Vec3 = Math.abs(d[0]) < 1e-9 && Math.abs(d[1]) < 1e-9 ? [0, -1, 0] : [-d[1] / flat, d[0] / flat, 0];
  const v0 = cross(d, u0);
  const [c, s] = [Math.cos((rot * Math.PI) / 180), Math.sin((rot * Math.PI) / 180)];
  const mix = (p: number, q: number): Vec3 => [p * u0[0] + q * v0[0], p * u0[1] + q * v0[1], p * u0[2] + q * v0[2]];
  return { u: mix(c, s), v: mix(-s, c) };
}

export type PieceKind = 'column' | 'rafter' | 'chord' | 'web' | 'purlin' | 'girt' | 'brace' | 'haunch' | 'footing';

export type Piece = { key: string; kind: PieceKind } & (
  | { a: Vec3; b: Vec3; section: string; rot: number }
  | { plate: readonly Vec3[]; t: number } // haunches: a flat plate about its own plane
  | { at: Vec3 } // a footing's middle, on its top
);

export interface Portal {
  pieces: Piece[];
  stats: { members: number; columns: number; beams: number; braces: number; frames: number; ridge: number };
}

/// The pieces of a cleaned record.
export function build(record: PortalRecord): Portal {
  const { span, eave, slope, bays, bay, colSection, rafterSection, haunch, purlinSection, purlinSpacing, girtSection, girtSpacing, braceSection, material } = record;
  const pieces: Piece[] = [];
  const half = span / 2;
  const angle = (slope * Math.PI) / 180;
  const ridge = eave + half * Math.tan(angle);
  const depth = (text: string) => sectionSpec(text, material).depth;
  const wide = (text: string) => sectionSpec(text, material).width;
  const member = (key: string, kind: PieceKind, a: Vec3, b: Vec3, section: string, rot = 0) => {
    if (Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]) > 10) pieces.push({ key, kind, a, b, section, rot });
  };
  const [col, rafter] = [depth(colSection), depth(rafterSection)];

  for (let frame = 0; frame <= bays; frame++) {
    const y = frame * bay;
    const name = `F${frame + 1}`;
    for (const [side, x] of [['L', 0], ['R', span]] as const) {
      member(`${name}.C${side}`, 'column', [x, y, 0], [x, y, eave], colSection);
      if (record.footings) pieces.push({ key: `${name}.P${side}`, kind: 'footing', at: [x, y, 0] });
    }
    if (record.roof === 'truss') {
      truss(record, name, y, ridge, member);
      continue;
    }
    member(`${name}.RL`, 'rafter', [0, y, eave], [half, y, ridge], rafterSection);
    member(`${name}.RR`, 'rafter', [span, y, eave], [half, y, ridge], rafterSection);
    const along = Math.min(haunch, half * 0.45);
    if (along < 50 || material === 'timber') continue;
    // a wedge cut from the rafter's own section, under it at the eaves
    const [from, low] = [col / 2, rafter / 2 / Math.cos(angle)];
    for (const [side, x0, sign] of [['L', 0, 1], ['R', span, -1]] as const) {
      const under = (s: number): Vec3 => [x0 + sign * s, y, eave + s * Math.tan(angle) - low];
      const foot = under(from);
      pieces.push({ key: `${name}.H${side}`, kind: 'haunch', t: Math.max(6, wide(rafterSection) * 0.06), plate: [foot, under(from + along), [foot[0], y, foot[2] - rafter * 0.9]] });
    }
  }

  // purlins lie on the rafters, the first over the columns and the last beside the ridge
  const long = half / Math.cos(angle);
  const lift = rafter / 2 + depth(purlinSection) / 2;
  const rows = Math.max(1, Math.ceil((long - 200) / purlinSpacing));
  for (let row = 0; row <= rows; row++) {
    const s = Math.min(long - 100, (row * (long - 100)) / rows);
    for (const [side, sign, x0] of [['L', 1, 0], ['R', -1, span]] as const) {
      const x = x0 + sign * (s * Math.cos(angle) - lift * Math.sin(angle));
      const z = eave + s * Math.sin(angle) + lift * Math.cos(angle);
      for (let at = 0; at < bays; at++) member(`B${at + 1}.U${side}${row}`, 'purlin', [x, at * bay, z], [x, (at + 1) * bay, z], purlinSection, -sign * slope);
    }
  }
  const out = col / 2 + depth(girtSection) / 2;
  for (let row = 1; row * girtSpacing < eave - 300; row++) {
    for (const [side, x] of [['L', -out], ['R', span + out]] as const) {
      for (let at = 0; at < bays; at++) member(`B${at + 1}.G${side}${row}`, 'girt', [x, at * bay, row * girtSpacing], [x, (at + 1) * bay, row * girtSpacing], girtSection, side === 'L' ? 90 : -90);
    }
  }

  const braced = [...new Set([...(record.braceFirst ? [0] : []), ...(record.braceLast ? [bays - 1] : [])])];
  for (const at of braced) {
    const [y0, y1] = [at * bay, (at + 1) * bay];
    for (const [side, x] of [['L', 0], ['R', span]] as const) {
      if (record.braceWalls) {
        member(`B${at + 1}.W${side}1`, 'brace', [x, y0, 0], [x, y1, eave], braceSection);
        member(`B${at + 1}.W${side}2`, 'brace', [x, y1, 0], [x, y0, eave], braceSection);
      }
      if (record.braceRoof) {
        member(`B${at + 1}.X${side}1`, 'brace', [x, y0, eave], [half, y1, ridge], braceSection);
        member(`B${at + 1}.X${side}2`, 'brace', [x, y1, eave], [half, y0, ridge], braceSection);
      }
    }
  }
  const count = (...kinds: PieceKind[]) => pieces.filter(({ kind }) => kinds.includes(kind)).length;
  return { pieces, stats: { members: pieces.length, columns: count('column'), beams: count('rafter', 'chord', 'purlin', 'girt'), braces: count('brace', 'web'), frames: bays + 1, ridge } };
}

/// A truss between two columns: chords from eaves to ridge, posts and diagonals between them. With a pitched chord the
/// lower one is level; parallel ones keep their distance.
function truss({ span, eave, slope, rafterSection, braceSection, chord, web, trussDepth }: PortalRecord, name: string, y: number, ridge: number, member: (key: string, kind: PieceKind, a: Vec3, b: Vec3, section: string) => void): void {
  const rise = Math.tan((slope * Math.PI) / 180);
  const panels = 2 * Math.max(2, Math.round(span / 2 / Math.max(800, trussDepth * 1.1)));
  const top = (k: number): Vec3 => {
    const x = (k * span) / panels;
    return [x, y, eave + Math.min(x, span - x) * rise];
  };
  const heel = Math.max(0, trussDepth - (ridge - eave)); // depth over the columns under a pitched chord
  const low = (k: number): Vec3 => {
    const [x, , z] = top(k);
    return [x, y, chord === 'parallel' ? z - trussDepth : eave - heel];
  };
  const middle = panels / 2;
  member(`${name}.TL`, 'chord', top(0), top(middle), rafterSection);
  member(`${name}.TR`, 'chord', top(panels), top(middle), rafterSection);
  member(`${name}.LL`, 'chord', low(0), low(middle), rafterSection);
  member(`${name}.LR`, 'chord', low(panels), low(middle), rafterSection);
  for (let k = 1; k < panels; k++) if (web !== 'warren' || k === middle) member(`${name}.V${k}`, 'web', low(k), top(k), braceSection);
  const open = (k: number) => top(k)[2] - low(k)[2] > 10;
  for (let k = 0; k < panels; k++) {
    if (!open(k) || !open(k + 1)) continue; // the chords meet there
    const left = k < middle;
    // diagonals fall towards the middle in a Pratt truss, and away from it in a Howe truss
    const falls = web === 'warren' ? k % 2 === 0 : web === 'pratt' ? left : !left;
    member(`${name}.D${k}`, 'web', falls ? top(k) : low(k), falls ? low(k + 1) : top(k + 1), braceSection);
  }
}
