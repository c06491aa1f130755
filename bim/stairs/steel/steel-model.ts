/// Steel stairs in the model: the section of each member by its name, its solid, and what an IfcStair keeps of how it was
/// made.

import { boxOf as boxOfPoints, type Point } from '../../../base/plane';
import { boxOf, exactArea, findSection, massOf, outline, STEEL_DENSITY } from '../../structure/steel/sections';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter, Point3 } from '../../write/writer';
import { clean, solve, type SteelLayout, type SteelPart, type SteelRecord } from './steel-stair';
import { steelRecord, type SteelSpec } from './steel-layout';

export const STEEL_PSET = 'Orvane_SteelStair';

export interface MemberProfile {
  name: string;
  kind: string;
  loops: Point[][]; // x across, y up
  width: number;
  depth: number;
  mass: number; // kg/m
}

/**
 * Keyed by the name in capitals. Null is kept as well, so an unknown name is looked up once;
 * undefined means not asked yet. Callers share the objects and must not change them.
 */
const known = new Map<string, MemberProfile | null>();

/// A rolled section, or a plate called by its thickness and width: "PL4x290".
export function profileOf(name: unknown): MemberProfile | null {
  if (typeof name !== 'string') return null;
  const key = name.trim().toUpperCase();
  let found = known.get(key);
  if (found === undefined) known.set(key, (found = profileNow(name.trim())));
  return found;
}

/**
 * "PL4x290" gives a plate 290 wide and 4 deep; its 1160 mm² times the density, over 1e6, is its
 * mass per metre. Thicknesses over 500 and widths over 5000 give null.
 */
function profileNow(name: string): MemberProfile | null {
  const [, thick, wide] = /^PL(\d+(?:\.\d+)?)\s*[x×]\s*(\d+(?:\.\d+)?)$/i.exec(name) ?? [];
  if (thick) {
    const [t, b] = [Number(thick), Number(wide)];
    if (!(t > 0 && t <= 500 && b > 0 && b <= 5000)) return null;
    return { name: `PL${t}x${b}`, kind: 'PL', loops: outline({ kind: 'PL', t, b }), width: b, depth: t, mass: (exactArea({ kind: 'PL', t, b }) * STEEL_DENSITY) / 1e6 };
  }
  // A plate name that can't be read ends here and isn't looked for among the rolled sections.
  if (/^PL/i.test(name)) return null;
  const section = findSection(name);
  if (!section) return null;
  const loops = outline(section);
  const { x0, y0, x1, y1 } = boxOfPoints(loops[0]);
  return { name: section.name, kind: section.kind, loops, width: x1 - x0, depth: y1 - y0, mass: massOf(section) };
}

/// A member's own axes: x along it, v up where it isn't upright itself, u to its left.
export function partFrame(start: Point3, end: Point3, rotation: number): { x: Point3; u: Point3; v: Point3; len: number } {
  const d: Point3 = [end[0] - start[0], end[1] - start[1], end[2] - start[2]];
  const len = Math.hypot(...d);
  // A member without length gets a fixed axis, as dividing by 0 would give NaN.
  const x: Point3 = len > 0 ? [d[0] / len, d[1] / len, d[2] / len] : [1, 0, 0];
  // The world's vertical less its share along the member. For x = (0.8, 0, 0.6) it is (-0.48, 0,
  // 0.64), of size 0.8, so v becomes (-0.6, 0, 0.8), square to x.
  const up: Point3 = [-x[0] * x[2], -x[1] * x[2], 1 - x[2] ** 2];
  const size = Math.hypot(...up);
  // For an upright member that remainder shrinks to nothing and has no direction, so v is set to
  // the world's x.
  const v: Point3 = Math.abs(x[2]) > 0.999999 ? [1, 0, 0] : [up[0] / size, up[1] / size, up[2] / size];
  const u: Point3 = [v[1] * x[2] - v[2] * x[1], v[2] * x[0] - v[0] * x[2], v[0] * x[1] - v[1] * x[0]];
  if (!rotation) return { x, u, v, len };
  // Turns u and v together about x, so they stay square to each other: at 90 degrees u becomes the
  // old v, and v the old u reversed.
  const [c, s] = [Math.cos((rotation * Math.PI) / 180), Math.sin((rotation * Math.PI) / 180)];
  const mix = (p: Point3, q: Point3, a: number, b: number): Point3 => [p[0] * a + q[0] * b, p[1] * a + q[1] * b, p[2] * a + q[2] * b];
  return { x, u: mix(u, v, c, s), v: mix(v, u, c, -s), len };
}

/// The solids of members. Those without a section or a length are left out and counted.
export function stairItems(w: ModelWriter, { parts }: { parts: readonly SteelPart[] }): { items: number[]; skipped: number } {
  const items = parts.flatMap(({ profileName, start, end, rotation, position }) => {
    const profile = profileOf(profileName);
    const { x, u, len } = partFrame(start, end, rotation);
    if (!profile || len <= 0.5 || !profile.loops.length) return [];
    // Puts the member's line at its top or bottom edge instead of its middle: a section 200 deep
    // placed by its top moves down 100.
    const shift = position === 'top' ? -profile.depth / 2 : position === 'bottom' ? profile.depth / 2 : 0;
    const [outer, ...holes] = profile.loops.map((loop) => loop.map(([px, py]): Point => [px, py + shift]));
    // The section is set at the start, square to the member, with its width along u, and extruded
    // over the full length.
    return [w.extrudeAt(w.profileVoids(outer, holes, profile.name), w.axisFrame(start, x, u), len)];
  });
  return { items, skipped: parts.length - items.length };
}

/// A section's box, for laying members beside each other.
export const sectionBox = (name: string): { width: number; depth: number } | null => {
  const section = findSection(name);
  return section && boxOf(section);
};

export interface SteelPreview {
  n: number;
  riser: number;
  going: number;
  run: number;
  flights: number;
  outline: Point[];
  problems: string[];
}

export function steelPreview(spec: Partial<SteelSpec>, height?: number): SteelPreview | { error: string } {
  const record = steelRecord(spec, height);
  if (!record) return { error: 'steel.err.size' };
  const { n, riser, going, flights, landingDepth, problems } = solve(record, sectionBox);
  // Each flight has one going less than it has risers, and a landing lies between every two
  // flights. Two flights of 8 risers with a going of 280 and a landing of 1000 run 2 × 1960 + 1000
  // = 4920.
  const run = flights.reduce((sum, { risers }) => sum + (risers - 1) * going, 0) + Math.max(0, flights.length - 1) * landingDepth;
  const [c, s] = [Math.cos((record.dir * Math.PI) / 180), Math.sin((record.dir * Math.PI) / 180)];
  // Turns a point along and across the stair into the plan; across is positive to the left of the
  // climb.
  const at = (along: number, across: number): Point => [record.x + c * along - s * across, record.y + s * along + c * across];
  const half = record.width / 2;
  return { n, riser, going, run, flights: flights.length, outline: [at(0, half), at(run, half), at(run, -half), at(0, -half)], problems };
}

export interface SteelStair {
  id: number;
  guid: string;
  rec: SteelRecord;
  rule: string;
  unverified: string;
  mass: number;
  parts: number;
}

export function readSteelStairs(w: ModelWriter): SteelStair[] {
  return w.index.ofType('IFCSTAIR').flatMap((id) => {
    const set = ownSet(w, id, STEEL_PSET);
    const text = set?.text('Record');
    // An empty Record, as writeSteel leaves on a stair no longer of steel, counts as none. A
    // stored record is checked by clean again, since the text may have been changed elsewhere.
    const rec = text ? clean(parsed(text)) : null;
    return set && rec ? [{ id, guid: w.guidOf(id) ?? '', rec, rule: set.text('Rule'), unverified: set.text('Unverified'), mass: set.number('SteelMass', 0), parts: set.number('Parts', 0) }] : [];
  });
}

/**
 * Text that isn't JSON gives null instead of throwing in the middle of reading the stairs.
 */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/**
 * Solves with the same section boxes as steelPreview, so that what is previewed and what is
 * written come from the same sizes.
 */
export const steelOf = (rec: SteelRecord): SteelLayout => solve(rec, sectionBox);
