/// Groups of welds in the plane of a member's end: what each line of them carries by the elastic method, and what it
/// stands. Lengths are mm, forces N, line forces N/mm. Across the end, y and z are the section's axes; x is the member's.

import type { SectionShape } from '../model';
import { cleanDesign, gradeProps, type Design } from './settings';

export const FEXX_E70 = 483; // N/mm²

/// EN 1993-1-8, table 4.1.
export const BETA_W: Readonly<Record<string, number>> = { S235: 0.8, S275: 0.85, S355: 0.9, S420: 1, S450: 1, S460: 1 };
export const betaOf = (grade: string): number | null => BETA_W[/^S\d{3}/.exec(grade)?.[0] ?? ''] ?? null;

export interface WeldSettings {
  code: 'en' | 'asce-aisc';
  grade: string;
  fexx: number;
  betaW: number | null;
  na: Design['na'];
  design: Design;
}

export function cleanWeldSettings(x: unknown): WeldSettings {
  const given = (typeof x === 'object' && x !== null && !Array.isArray(x) ? x : {}) as Record<string, unknown>;
  const within = <D>(value: unknown, low: number, high: number, usual: D) => (typeof value === 'number' && value >= low && value <= high ? value : usual);
  const code = given.code === 'en' ? 'en' : 'asce-aisc';
  const design = cleanDesign({ ...given, code });
  return { code, grade: design.grade, fexx: within(given.fexx, 200, 1000, FEXX_E70), betaW: within(given.betaW, 0.5, 2, null), na: design.na, design };
}

export interface WeldSegment {
  kind: 'fillet' | 'butt';
  size: number; // leg of a fillet
  t: number; // of the part that it runs along; 0 when unknown
  y1: number;
  z1: number;
  y2: number;
  z2: number;
  grade?: string; // of the two sides
  grade2?: string;
  fu?: number;
}

const lengthOf = ({ y1, z1, y2, z2 }: WeldSegment): number => Math.hypot(y2 - y1, z2 - z1);

export interface WeldGroup {
  L: number;
  yc: number;
  zc: number;
  Iy: number; // ∫ z² dl about the centroid
  Iz: number;
  Iyz: number;
  Ip: number;
}

/// The welds as lines of unit width.
export function groupProps(segments: readonly WeldSegment[]): WeldGroup {
  const L = segments.reduce((sum, segment) => sum + lengthOf(segment), 0);
  if (!(L > 0)) return { L: 0, yc: 0, zc: 0, Iy: 0, Iz: 0, Iyz: 0, Ip: 0 };
  const centre = (a: 'y1' | 'z1', b: 'y2' | 'z2') => segments.reduce((sum, segment) => sum + (lengthOf(segment) * (segment[a] + segment[b])) / 2, 0) / L;
  const [yc, zc] = [centre('y1', 'y2'), centre('z1', 'z2')];
  let [Iy, Iz, Iyz] = [0, 0, 0];
  for (const segment of segments) {
    const l = lengthOf(segment);
    const [y1, y2, z1, z2] = [segment.y1 - yc, segment.y2 - yc, segment.z1 - zc, segment.z2 - zc];
    Iy += (l * (z1 * z1 + z1 * z2 + z2 * z2)) / 3;
    Iz += (l * (y1 * y1 + y1 * y2 + y2 * y2)) / 3;
    Iyz += (l * (2 * y1 * z1 + y1 * z2 + y2 * z1 + 2 * y2 * z2)) / 6;
  }
  return { L, yc, zc, Iy, Iz, Iyz, Ip: Iy + Iz };
}

export interface Actions {
  Fx: number;
  Fy: number;
  Fz: number;
  Mx: number;
  My: number;
  Mz: number;
}

export interface LineForce {
  qx: number; // along the member
  qy: number;
  qz: number;
}

/// The same actions about the group's centroid.
export const centroidActions = ({ yc, zc }: WeldGroup, { Fx, Fy, Fz, Mx, My, Mz }: Actions): Actions => ({ Fx, Fy, Fz, Mx: Mx - yc * Fz + zc * Fy, My: My - zc * Fx, Mz: Mz + yc * Fx });

export function lineForces(group: WeldGroup, actions: Actions): { c: Actions; at(y: number, z: number): LineForce } {
  const { L, yc, zc, Iy, Iz, Iyz, Ip } = group;
  const c = centroidActions(group, actions);
  if (!(L > 0)) return { c, at: () => ({ qx: 0, qy: 0, qz: 0 }) };
  // qx grows by b across and c up, so that its moments are My and Mz
  let [b, rise] = [0, 0];
  const det = Iyz ** 2 - Iy * Iz;
  if (Math.abs(det) > 1e-12 * Math.max(1, Iy * Iz)) {
    b = (c.My * Iyz + Iy * c.Mz) / det;
    rise = (-Iyz * c.Mz - Iz * c.My) / det;
  } else if (Ip > 0) {
    // one straight line carries what bends it along itself
    const long = Math.hypot(Iz, Iyz) >= Math.hypot(Iy, Iyz) ? [Iz, Iyz] : [Iyz, Iy];
    const [ey, ez] = long.map((each) => each / Math.hypot(...long));
    const along = (c.My * ez - c.Mz * ey) / Ip;
    [b, rise] = [along * ey, along * ez];
  }
  const kappa = Ip > 0 ? c.Mx / Ip : 0;
  return {
    c,
    at: (y, z) => ({ qx: c.Fx / L + b * (y - yc) + rise * (z - zc), qy: c.Fy / L - kappa * (z - zc), qz: c.Fz / L + kappa * (y - yc) }),
  };
}

export type WeldMaterial = { fu: number; fy: number; betaW: number | null; error?: undefined } | { error: 'no-grade' | 'no-beta' };

export function segmentMaterial({ kind, t, grade, grade2, fu }: WeldSegment, { code, grade: usual, betaW }: WeldSettings): WeldMaterial {
  const names = [grade ?? usual, grade2 ?? grade ?? usual];
  const [one, other] = [gradeProps(code, names[0], t), gradeProps(code, names[1], grade2 ? 0 : t)];
  if (!one || !other) return { error: 'no-grade' };
  const found = { fu: fu && fu > 0 ? fu : Math.min(one.fu, other.fu), fy: Math.min(one.fy, other.fy), betaW: null as number | null };
  if (code !== 'en' || kind !== 'fillet' || betaW !== null) return found;
  const betas = names.map(betaOf);
  if (betas.some((beta) => beta === null)) return { error: 'no-beta' };
  return { ...found, betaW: Math.max(...(betas as number[])) };
}

/// AISC 360, table J2.4: the least leg for the thinner part.
export const minLegAISC = (t: number): number => (t <= 6 ? 3 : t <= 13 ? 5 : t <= 19 ? 6 : 8);

export interface WeldDetail {
  code: 'min-leg' | 'max-leg' | 'min-length' | 'min-throat';
  need: number; // mm
  clause: string;
}

export function detailing(segment: WeldSegment, { code }: WeldSettings): WeldDetail[] {
  const { kind, size, t } = segment;
  if (kind !== 'fillet') return [];
  const l = lengthOf(segment);
  const rule = (broken: boolean, name: WeldDetail['code'], need: number, clause: string): WeldDetail[] => (broken ? [{ code: name, need, clause }] : []);
  if (code === 'en') {
    const a = size / Math.SQRT2;
    return [...rule(a < 3 - 1e-9, 'min-throat', 3, 'EN 1993-1-8 §4.5.1'), ...rule(l < Math.max(30, 6 * a) - 1e-9, 'min-length', Math.max(30, 6 * a), 'EN 1993-1-8 §4.5.1')];
  }
  const most = t >= 6 ? t - 2 : t;
  return [
    ...rule(t > 0 && size < minLegAISC(t), 'min-leg', minLegAISC(t), 'AISC 360-16 Table J2.4'), ...rule(t > 0 && size > most, 'max-leg', most, 'AISC 360-16 §J2.2b(b)'),
    ...rule(l < 4 * size, 'min-length', 4 * size, 'AISC 360-16 §J2.2b(c)'),
  ];
}

export interface WeldCheck {
  id: 'fillet-weld' | 'butt-weld' | 'base-metal';
  capacity: number; // N/mm
  demand: number;
  clause: string;
}

export function segmentChecks(segment: WeldSegment, { qx, qy, qz }: LineForce, { code, fexx, betaW, na }: Pick<WeldSettings, 'code' | 'fexx' | 'betaW' | 'na'>, { fu, fy, betaW: own }: Extract<WeldMaterial, { error?: undefined }>): WeldCheck[] {
  const { kind, size, t } = segment;
  const demand = Math.hypot(qx, qy, qz);
  const { gammaM0, gammaM2 } = na.steel;
  if (kind !== 'fillet') {
    // a weld through the whole thickness is as strong as the part; its stresses are compared as the part's are
    const stress = Math.hypot(qx, Math.sqrt(3) * Math.hypot(qy, qz));
    return [{ id: 'butt-weld', capacity: (t * fy) / (code === 'en' ? gammaM0 : 1 / 0.9), demand: stress, clause: code === 'en' ? 'EN 1993-1-8 4.7.1' : 'AISC 360 J2.5' }];
  }
  const throat = size / Math.SQRT2;
  if (code === 'en') return [{ id: 'fillet-weld', capacity: (throat * fu) / (Math.sqrt(3) * (betaW ?? own ?? 1) * gammaM2), demand, clause: 'EN 1993-1-8 4.5.3.3' }];
  // a weld is up to half as strong again across its line
  const l = lengthOf(segment) || 1;
  const along = Math.abs((qy * (segment.y2 - segment.y1) + qz * (segment.z2 - segment.z1)) / l);
  const sine = demand > 0 ? Math.sqrt(Math.max(0, 1 - (along / demand) ** 2)) : 0;
  const checks: WeldCheck[] = [{ id: 'fillet-weld', capacity: 0.75 * 0.6 * fexx * throat * (1 + 0.5 * sine ** 1.5), demand, clause: 'AISC 360 J2.4' }];
  if (t > 0) checks.push({ id: 'base-metal', capacity: Math.min(0.6 * fy, 0.75 * 0.6 * fu) * t, demand: Math.hypot(qy, qz), clause: 'AISC 360 J4.2' });
  return checks;
}

/// Welds all round a section's outline.
export function perimeterSegments(shape: SectionShape, size: number, kind: WeldSegment['kind'] = 'fillet'): WeldSegment[] {
  const line = (t: number, y1: number, z1: number, y2: number, z2: number): WeldSegment => ({ kind, size, t, y1, z1, y2, z2 });
  if (shape.kind === 'CHS') {
    const r = shape.D / 2;
    const at = (k: number) => [r * Math.cos((k * Math.PI) / 12), r * Math.sin((k * Math.PI) / 12)] as const;
    return Array.from({ length: 24 }, (_, k) => line(shape.t, ...at(k), ...at(k + 1)));
  }
  if (shape.kind === 'RHS') {
    const [y, z] = [shape.b / 2, shape.h / 2];
    const r = Math.min(shape.ro, y, z);
    return [-1, 1].flatMap((side) => [line(shape.t, -y + r, side * z, y - r, side * z), line(shape.t, side * y, -z + r, side * y, z - r)]);
  }
  const { d, bf, tw, tf, r } = shape;
  const [y, z, web] = [bf / 2, d / 2, d / 2 - tf - r];
  return [-1, 1].flatMap((side) => [
    line(tf, -y, side * z, y, side * z),
    line(tf, -y, side * (z - tf), -tw / 2 - r, side * (z - tf)),
    line(tf, tw / 2 + r, side * (z - tf), y, side * (z - tf)),
    line(tw, (side * tw) / 2, -web, (side * tw) / 2, web),
  ]);
}

/// How far a group is used, at the ends of its lines; null where the steel isn't known.
export function weldRatio(segments: readonly WeldSegment[], actions: Actions, settings: WeldSettings): { ratio: number; clause: string } | null {
  const { at } = lineForces(groupProps(segments), actions);
  let worst = { ratio: 0, clause: '' };
  for (const segment of segments) {
    const material = segmentMaterial(segment, settings);
    if (material.error) return null;
    for (const [y, z] of [[segment.y1, segment.z1], [segment.y2, segment.z2]]) {
      for (const { capacity, demand, clause } of segmentChecks(segment, at(y, z), settings, material)) if (demand / capacity > worst.ratio) worst = { ratio: demand / capacity, clause };
    }
  }
  return worst;
}
