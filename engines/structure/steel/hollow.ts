/// Rectangular and circular hollow sections, to EN 1993-1-1 and to AISC 360. N, mm and N/mm².

import type { FrameSection, SectionShape } from '../model';
import { criticalStress, FC } from './aisc';
import { ALPHA, chiOf, epsilonOf } from './en';
import type { SteelNA } from './settings';

export const SQRT3 = Math.sqrt(3);
type Hollow = Exclude<SectionShape, { kind: 'I' }>;

/// Null for a section that is no usable tube.
export function hollowShape({ shape }: Pick<FrameSection, 'shape'>): Hollow | null {
  if (shape?.kind === 'RHS') {
    const { h, b, t, ro, hot } = shape;
    // Written so that NaN fails a comparison and gives null. The wall must leave an opening
    // inside, and an outer radius that is missing, negative or infinite becomes 2t, so a 5 mm wall
    // gets 10 mm.
    return h >= 1 && b >= 1 && t >= 0.1 && h < Infinity && b < Infinity && 2 * t < Math.min(h, b) ? { kind: 'RHS', h, b, t, ro: ro >= 0 && ro < Infinity ? ro : 2 * t, hot } : null;
  }
  if (shape?.kind === 'CHS') return shape.D >= 1 && shape.D < Infinity && shape.t >= 0.1 && 2 * shape.t < shape.D ? shape : null;
  return null;
}

export interface HollowProps {
  A: number;
  Iy: number;
  Iz: number;
  J: number;
  rx: number;
  ry: number;
  Sx: number;
  Sy: number;
  Zx: number;
  Zy: number;
  ht: number; // flat widths over the wall; the diameter's for a round tube
  bt: number;
  Avz: number;
  Avy: number;
}

/**
 * The elastic moduli follow from the inertias handed in, the plastic ones from the dimensions
 * alone, so both must describe the same section.
 */
export function props(shape: Hollow, { A, Iy, Iz, J }: Pick<FrameSection, 'A' | 'Iy' | 'Iz' | 'J'>): HollowProps {
  const both = { A, Iy, Iz, J, rx: Math.sqrt(Iy / A), ry: Math.sqrt(Iz / A) };
  if (shape.kind === 'CHS') {
    const { D, t } = shape;
    const Z = (D ** 3 - (D - 2 * t) ** 3) / 6;
    return { ...both, Sx: Iy / (D / 2), Sy: Iz / (D / 2), Zx: Z, Zy: Z, ht: D / t, bt: D / t, Avz: (2 * A) / Math.PI, Avy: (2 * A) / Math.PI };
  }
  const { h, b, t, ro } = shape;
  // Plastic modulus of a solid block less its four rounded-off corners; each corner loses (1 −
  // π/4)r², whose centroid lies FC·r in from the edge.
  const block = (deep: number, wide: number, r: number) => (wide * deep * deep) / 4 - 4 * (1 - Math.PI / 4) * r * r * (deep / 2 - FC * r);
  // Solid outline minus the hole. With h = 100, b = 50, t = 5 and sharp corners that is 125,000 −
  // 81,000 = 44,000 mm³. The inner radius stops at zero when the wall is thicker than ro.
  const modulus = (deep: number, wide: number) => block(deep, wide, ro) - block(deep - 2 * t, wide - 2 * t, Math.max(ro - t, 0));
  return {
    ...both, Sx: Iy / (h / 2), Sy: Iz / (b / 2), Zx: modulus(h, b), Zy: modulus(b, h), ht: (h - 3 * t) / t, bt: (b - 3 * t) / t,
    Avz: (A * h) / (b + h), Avy: (A * b) / (b + h),
  };
}

/// Table 5.2; the whole wall counts as pressed as far as the axial force presses it.
export function enClass({ kind }: Hollow, { ht, bt, A }: HollowProps, fy: number, N: number): number {
  const epsilon = epsilonOf(fy);
  // The limits must rise. A ratio of 60 against 50, 70, 90 gives class 2; when none fits,
  // findIndex returns −1, the sum is 0 and the class becomes 4.
  const first = (ratio: number, limits: readonly number[]) => limits.findIndex((limit) => ratio <= limit) + 1 || 4;
  if (kind === 'CHS') return first(ht, [50, 70, 90].map((limit) => limit * epsilon ** 2));
  const pressed = first(bt, [33, 38, 42].map((limit) => limit * epsilon));
  // bent webs, stiffer the less of them is pressed
  const part = Math.min(1, Math.max(0, N) / (A * fy));
  // Slides each limit from pure bending to full compression, which is reached once N is half of
  // A·fy. At a quarter the class 1 limit is 72 − 39 · 0.5 = 52.5, times epsilon. Tension counts as
  // no pressure.
  const web = first(ht, [[72, 33], [83, 38], [124, 42]].map(([bent, full]) => (bent + (full - bent) * Math.min(1, 2 * part)) * epsilon));
  return Math.max(pressed, web);
}

/// 6.2.9.1(5) and (6).
export function enMomentAxial({ kind }: Hollow, shape: { b: number; h: number; t: number }, p: HollowProps, fy: number, { gammaM0 }: SteelNA, cls: number, NEd: number, My: number, Mz: number) {
  const [N, y, z] = [NEd, My, Mz].map(Math.abs);
  if (cls >= 3) return { ratio: (N / p.A + y / p.Sx + z / p.Sy) / (fy / gammaM0), eq: '6.42' };
  const n = N / ((p.A * fy) / gammaM0);
  // Must come before the reduced moments, which would be zero or negative from here on.
  if (n >= 1) return { ratio: Infinity, eq: '6.41' };
  const [plY, plZ] = [(p.Zx * fy) / gammaM0, (p.Zy * fy) / gammaM0];
  if (kind === 'CHS') return { ratio: Math.hypot(y, z) / (plY * (1 - n ** 1.7)), eq: '6.31' };
  const [aw, af] = [shape.b, shape.h].map((side) => Math.min((p.A - 2 * side * shape.t) / p.A, 0.5));
  // The cap matters under small axial forces: n = 0.1 with aw = 0.5 would give 0.9 / 0.75 = 1.2
  // times the plastic moment.
  const MNy = Math.min((plY * (1 - n)) / (1 - 0.5 * aw), plY);
  const MNz = Math.min((plZ * (1 - n)) / (1 - 0.5 * af), plZ);
  // The exponent grows from 1.66 without axial force to about 2.31 at n = 0.5 and stays at 6 from
  // about n = 0.8. The floor of 1e-9 keeps the divisor positive where 1.13n² passes 1.
  const power = Math.min(6, 1.66 / Math.max(1e-9, 1 - 1.13 * n * n));
  return { ratio: (y / MNy) ** power + (z / MNz) ** power, eq: '6.41' };
}

export function enBuckling({ hot }: Hollow, { A, Iy, Iz }: HollowProps, fy: number, E: number, Lcy: number, Lcz: number, { gammaM1 }: SteelNA) {
  const curve = hot ? (fy >= 460 ? 'a0' : 'a') : 'c';
  // A buckling length of zero makes the critical force infinite and the slenderness 0.
  const [lamY, lamZ] = [[Iy, Lcy], [Iz, Lcz]].map(([I, L]) => Math.sqrt((A * fy) / ((Math.PI ** 2 * E * I) / L ** 2)));
  const [chiY, chiZ] = [lamY, lamZ].map((lam) => chiOf(lam, ALPHA[curve]));
  const chi = Math.min(chiY, chiZ);
  return { NbRd: (chi * A * fy) / gammaM1, chi, mode: chiY <= chiZ ? 'y' : 'z', lamY, lamZ, chiY, chiZ };
}

/// Chapters E, F7, F8 and G of AISC 360; null with the reason when a wall is slender.
export function aiscStrength({ kind }: Hollow, p: HollowProps, shape: { t: number; h: number; b: number }, fy: number, E: number, Lcy: number, Lcz: number) {
  const k = Math.sqrt(E / fy);
  // Callers must handle null before reading strengths. With E = 200,000 and fy = 345 the limit is
  // about 63.8 for round tubes and 33.7 for flat walls.
  if (kind === 'CHS' ? p.ht > (0.11 * E) / fy : Math.max(p.ht, p.bt) > 1.4 * k) return null;
  const Fe = (Math.PI ** 2 * E) / Math.max(Lcy / p.rx, Lcz / p.ry) ** 2;
  const phiPn = 0.9 * criticalStress(fy, Fe) * p.A;
  if (kind === 'CHS') {
    const Mn = p.ht <= (0.07 * E) / fy ? fy * p.Zx : ((0.021 * E) / p.ht + fy) * p.Sx;
    const phiMn = 0.9 * Math.min(Mn, fy * p.Zx);
    const phiVn = 0.9 * 0.6 * fy * (p.A / 2);
    return { phiPn, phiMnx: phiMn, phiMny: phiMn, phiVny: phiVn, phiVnz: phiVn };
  }
  const moment = (Z: number, S: number, flange: number) => {
    const Mp = fy * Z;
    // Falls in a line from the plastic moment almost to fy·S at the slender limit of 1.4k, where
    // the bracket is 0.998. Just past 1.12k the bracket is slightly negative, so the inner minimum
    // holds the result at Mp.
    return 0.9 * (flange <= 1.12 * k ? Mp : Math.min(Mp, Mp - (Mp - fy * S) * (3.57 * flange * Math.sqrt(fy / E) - 4)));
  };
  const shear = (side: number) => 0.9 * 0.6 * fy * 2 * Math.max(0, side - 3 * shape.t) * shape.t;
  // Bending about y presses the walls of width b, hence bt beside Zx; about z it is the other way
  // round.
  return { phiPn, phiMnx: moment(p.Zx, p.Sx, p.bt), phiMny: moment(p.Zy, p.Sy, p.ht), phiVnz: shear(shape.h), phiVny: shear(shape.b) };
}
