/// Channels and angles, by their elastic strengths: no part of them yields before its edge. Twisting through loads beside
/// their shear centre is left out, as are joints on one leg alone.

import type { FrameSection, OpenShape } from '../model';
import { chiOf } from './en';

export interface OpenGiven {
  section: FrameSection;
  open: OpenShape;
  fy: number;
  fu: number;
  E: number;
  G: number;
  lengths: { y: number; z: number; lt: number };
}

/**
 * Magnitudes, not signed values: the checks add and compare them without taking absolutes, so a
 * negative moment would lower a ratio.
 */
export interface OpenForces {
  pressed: number;
  pulled: number;
  Vy: number;
  Vz: number;
  My: number;
  Mz: number;
}

/**
 * Receives one ratio for each check made; above 1 the strength is exceeded.
 */
type Note = (check: 'tension' | 'compression' | 'shear-z' | 'bending-y' | 'bending-z' | 'buckling' | 'ltb' | 'section' | 'member-z', clause: string, ratio: number) => void;

const ALPHA = { C: 0.49, L: 0.34, ltb: 0.76 }; // EN 1993-1-1, tables 6.2, 6.3 and 6.4

/// Without the strength that warping adds.
const criticalMoment = ({ section: { Iz, J }, E, G, lengths: { lt } }: OpenGiven): number => (Math.PI / lt) * Math.sqrt(E * Iz * G * J);

/// False when its walls buckle first.
export function enOpen(given: OpenGiven, { gammaM0, gammaM1 }: { gammaM0: number; gammaM1: number }, f: OpenForces, note: Note): boolean {
  const { section: { A, Iy, Iz }, open, fy, E, lengths } = given;
  const eps = Math.sqrt(235 / fy);
  // Wall limits count only once compression or My passes 2% of the yield capacity. The web limit
  // is 42 when mostly pressed and 124 otherwise, times eps. Leaving here comes before the first
  // note, so a refused section reports nothing.
  if ((f.pressed > 0.02 * A * fy || f.My > 0.02 * fy * (Iy / open.ey)) && (open.flange > 14 * eps || open.web > (f.pressed > f.pulled ? 42 : 124) * eps)) return false;
  const [Npl, Wy, Wz] = [(A * fy) / gammaM0, Iy / open.ey, Iz / open.ez];
  const [My, Mz] = [(Wy * fy) / gammaM0, (Wz * fy) / gammaM0];
  if (f.pulled) note('tension', 'EN 1993-1-1 6.2.3', f.pulled / Npl);
  if (f.pressed) note('compression', 'EN 1993-1-1 6.2.4', f.pressed / Npl);
  note('shear-z', 'EN 1993-1-1 6.2.6', Math.hypot(f.Vz, f.Vy) / ((open.Av * fy) / (Math.sqrt(3) * gammaM0)));
  note('section', 'EN 1993-1-1 6.2.1 (7)', Math.max(f.pressed, f.pulled) / Npl + f.My / My + f.Mz / Mz);
  // A longer lt lowers the critical moment, which raises the slenderness and lowers chiLT;
  // member-z below uses the same chiLT.
  const chiLT = chiOf(Math.sqrt((Wy * fy) / criticalMoment(given)), ALPHA.ltb);
  note('ltb', 'EN 1993-1-1 6.3.2.2', (f.My * gammaM1) / (chiLT * Wy * fy));
  // What follows needs compression; pulled or merely bent members are done.
  if (!f.pressed) return true;
  const chi = Math.min(...([[Iy, lengths.y], [Iz, lengths.z]] as const).map(([I, L]) => chiOf(Math.sqrt((A * fy) / ((Math.PI ** 2 * E * I) / L ** 2)), ALPHA[open.kind])));
  // Reused in the interaction below, where n = 0.5 makes k = 1.3 and k stops growing at 1.6.
  const n = (f.pressed * gammaM1) / (chi * A * fy);
  note('buckling', 'EN 1993-1-1 6.3.1', n);
  const k = 1 + 0.6 * Math.min(1, n); // table B.1, elastic sections with even moments
  note('member-z', 'EN 1993-1-1 (6.62)', n + (k * f.My * gammaM1) / (chiLT * Wy * fy) + (k * f.Mz * gammaM1) / (Wz * fy));
  return true;
}

export function aiscOpen(given: OpenGiven, f: OpenForces, note: Note): boolean {
  const { section: { A, Iy, Iz }, open, fy, fu, E, lengths } = given;
  const root = Math.sqrt(E / fy);
  if ((f.pressed > 0.02 * A * fy || f.My > 0.02 * fy * (Iy / open.ey)) && (open.flange > (open.kind === 'L' ? 0.45 : 0.56) * root || open.web > (f.pressed > f.pulled ? 1.49 : 5.7) * root)) return false;
  const [Wy, Wz] = [Iy / open.ey, Iz / open.ez];
  // Yielding at the edge or the elastic critical moment, whichever comes first.
  const My = 0.9 * Math.min(fy * Wy, criticalMoment(given));
  const Mz = 0.9 * fy * Wz;
  const slender = Math.max(lengths.y / Math.sqrt(Iy / A), lengths.z / Math.sqrt(Iz / A));
  const Fe = (Math.PI ** 2 * E) / slender ** 2;
  // The two branches meet at fy / Fe = 2.25, where both give about 0.39 fy. Zero lengths make Fe
  // infinite and leave the full yield stress.
  const Pn = 0.9 * A * (fy / Fe <= 2.25 ? 0.658 ** (fy / Fe) * fy : 0.877 * Fe);
  // Both limits use the gross area, so rupture governs only where fu is below 1.2 fy.
  const Tn = Math.min(0.9 * fy * A, 0.75 * fu * A);
  if (f.pulled) note('tension', 'AISC 360 D2', f.pulled / Tn);
  if (f.pressed) note('buckling', 'AISC 360 E3', f.pressed / Pn);
  note('shear-z', 'AISC 360 G3', Math.hypot(f.Vz, f.Vy) / (0.9 * 0.6 * fy * open.Av));
  note('ltb', 'AISC 360 F12', f.My / My);
  // Pn already includes buckling and My lateral-torsional buckling, so this sum covers the member
  // as well as its section.
  note('section', 'AISC 360 H2', Math.max(f.pressed / Pn, f.pulled / Tn) + f.My / My + f.Mz / Mz);
  return true;
}
