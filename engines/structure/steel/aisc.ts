/// AISC 360, LRFD, for doubly symmetric rolled I-shapes. N, mm and N/mm²; x is the strong axis.

import type { FrameSection, SectionShape } from '../model';

type IShape = Extract<SectionShape, { kind: 'I' }>;

export interface AiscProps extends IShape {
  ho: number;
  hw: number;
  A: number;
  Ix: number;
  Iy: number;
  J: number;
  Zx: number;
  Zy: number;
  Sx: number;
  Sy: number;
  Cw: number;
  rx: number;
  ry: number;
  rts: number;
  htw: number;
  bt: number;
}

/**
 * About 0.223, measured from the corner where the faces of web and flange meet.
 */
export const FC = (10 - 3 * Math.PI) / (3 * (4 - Math.PI)); // a fillet's middle, in parts of its radius

/**
 * The axes change names here: the model's Iy is the strong one and becomes Ix, its Iz becomes Iy.
 * Swapping them would upset every check below.
 */
export function props(shape: IShape, { A, Iy: Ix, Iz: Iy, J }: Pick<FrameSection, 'A' | 'Iy' | 'Iz' | 'J'>): AiscProps {
  const { d, bf, tw, tf, r = 0 } = shape;
  const hc = d - 2 * tf;
  // One fillet: the square of its radius less a quarter circle, 21.5 mm² for r = 10. The four of
  // them enter Zx and Zy with their own lever arms; r = 0 leaves plain plates.
  const Af = (1 - Math.PI / 4) * r * r;
  const ho = d - tf;
  const Cw = (Iy * ho * ho) / 4;
  const Sx = Ix / (d / 2);
  const hw = d - 2 * (tf + r);
  return {
    ...shape, r, ho, hw, A, Ix, Iy, J, Cw, Sx, Sy: Iy / (bf / 2),
    Zx: bf * tf * (d - tf) + (tw * hc * hc) / 4 + 4 * Af * (hc / 2 - FC * r),
    Zy: (tf * bf * bf) / 2 + (hc * tw * tw) / 4 + 4 * Af * (tw / 2 + FC * r),
    rx: Math.sqrt(Ix / A), ry: Math.sqrt(Iy / A), rts: Math.sqrt(Math.sqrt(Iy * Cw) / Sx), htw: hw / tw, bt: bf / (2 * tf),
  };
}

export interface Slender {
  why: 'slender-compression' | 'slender-flange' | 'noncompact-web';
  clause: string;
}

/// Tables B4.1a and b.
export function slender({ bt, htw }: AiscProps, fy: number, E: number): { compression: Slender | null; bending: Slender | null } {
  // For E = 200000 and fy = 345, k is 24.1: the limits are 13.5 for the flange and 35.9 for the
  // web in compression. In bending the flange is asked first, so a section failing both names only
  // the flange.
  const k = Math.sqrt(E / fy);
  return {
    compression: bt > 0.56 * k || htw > 1.49 * k ? { why: 'slender-compression', clause: 'E7' } : null,
    bending: bt > k ? { why: 'slender-flange', clause: 'F3' } : htw > 3.76 * k ? { why: 'noncompact-web', clause: 'F4' } : null,
  };
}

export function tension({ A }: { A: number }, fy: number, fu: number, Ae: number | null = null) {
  const yielding = 0.9 * fy * A;
  // Without a net area rupture is infinite and yielding decides.
  const rupture = Ae === null ? Infinity : 0.75 * fu * Ae;
  return { phiPn: Math.min(yielding, rupture), yielding, rupture, clause: rupture < yielding ? 'D2(b)' : 'D2(a)' };
}

/**
 * The two branches meet at 2.25, where both give about 0.39 fy. An infinite Fe gives fy itself.
 */
export const criticalStress = (fy: number, Fe: number): number => (fy / Fe <= 2.25 ? 0.658 ** (fy / Fe) * fy : 0.877 * Fe);

/// E3 and E4.
export function compression({ A, Ix, Iy, J, Cw, rx, ry }: AiscProps, fy: number, E: number, G: number, Lcy: number, Lcz: number, Lt: number) {
  // y and z are the model's axes again, so the length about y goes with rx, the strong radius.
  const [KLry, KLrz] = [Lcy / rx, Lcz / ry];
  // A length of zero gives infinite stress, so that mode never governs.
  const [Fey, Fez] = [KLry, KLrz].map((slenderness) => (Math.PI ** 2 * E) / slenderness ** 2);
  const Fet = ((Math.PI ** 2 * E * Cw) / Lt ** 2 + G * J) / (Ix + Iy);
  // The lowest elastic stress decides; at a tie the earlier mode keeps its place.
  const [mode, Fe] = ([['y', Fey], ['z', Fez], ['t', Fet]] as const).reduce((best, each) => (each[1] < best[1] ? each : best));
  const Fcr = criticalStress(fy, Fe);
  return { phiPn: 0.9 * Fcr * A, mode, Fe, Fcr, KLr: { y: KLry, z: KLrz, t: null }[mode], KLry, KLrz, Fey, Fez, Fet };
}

/// F2 and F3.
export function flexureMajor({ Zx, Sx, J, ho, ry, rts, bt }: AiscProps, fy: number, E: number, Lb: number, Cb: number) {
  const k = Math.sqrt(E / fy);
  const Mp = fy * Zx;
  const Lp = 1.76 * ry * k;
  const X = J / (Sx * ho);
  const Lr = ((1.95 * rts * E) / (0.7 * fy)) * Math.sqrt(X + Math.sqrt(X * X + 6.76 * ((0.7 * fy) / E) ** 2));
  // What is lost between the full plastic moment and 0.7 fy Sx. Both lateral buckling and flange
  // buckling come down by it along a straight line.
  const rest = Mp - 0.7 * fy * Sx;
  let [zone, Mn]: ['plastic' | 'inelastic' | 'elastic', number] = ['plastic', Mp];
  if (Lb > Lr) {
    const q = Lb / rts;
    [zone, Mn] = ['elastic', Math.min(Mp, ((Cb * Math.PI ** 2 * E) / q ** 2) * Math.sqrt(1 + 0.078 * X * q * q) * Sx)];
  } else if (Lb > Lp) [zone, Mn] = ['inelastic', Math.min(Mp, Cb * (Mp - (rest * (Lb - Lp)) / (Lr - Lp)))];
  // The line reaches 0.7 fy Sx at bt = k, the limit past which `slender` reports the flange. Null
  // stands for a compact flange, which sets no limit.
  const flb = bt > 0.38 * k ? Mp - (rest * (bt - 0.38 * k)) / (0.62 * k) : null;
  return { phiMn: 0.9 * Math.min(Mn, flb ?? Infinity), Mp, Lp, Lr, zone, flb, Cb };
}

/// F6.
export function flexureMinor({ Zy, Sy, bt }: AiscProps, fy: number, E: number) {
  const k = Math.sqrt(E / fy);
  // The cap at 1.6 times the yield moment holds back shapes whose plastic modulus is far above the
  // elastic one.
  const Mp = Math.min(fy * Zy, 1.6 * fy * Sy);
  const Mn = bt > 0.38 * k ? Mp - ((Mp - 0.7 * fy * Sy) * (bt - 0.38 * k)) / (0.62 * k) : Mp;
  return { phiMn: 0.9 * Mn, Mp };
}

/// The web shear coefficient.
export function cv(ratio: number, kv: number, fy: number, E: number): number {
  const a = Math.sqrt((kv * E) / fy);
  if (ratio <= 1.1 * a) return 1;
  // The middle branch starts at 1 and joins the last near 0.80.
  return ratio <= 1.37 * a ? (1.1 * a) / ratio : (1.51 * kv * E) / (ratio * ratio * fy);
}

export function shearMajor({ d, tw, htw }: AiscProps, fy: number, E: number) {
  // Just past this limit `cv` with 5 still gives 1, up to 2.46 times the same root; only phi
  // drops, from 1 to 0.9.
  const plain = htw <= 2.24 * Math.sqrt(E / fy);
  const [phi, Cv] = plain ? [1, 1] : [0.9, cv(htw, 5, fy, E)];
  return { phiVn: phi * 0.6 * fy * d * tw * Cv, phi, Cv };
}

/// F1-1: what the shape of the moment diagram between restraints is worth.
export function cbOf(x: ArrayLike<number>, M: ArrayLike<number>): number {
  const last = x.length - 1;
  // The moment at a part of the length, straight between stations that must ascend. The sign is
  // dropped after interpolating, so a change of sign between two stations passes through zero.
  const at = (part: number) => {
    const place = x[0] + part * (x[last] - x[0]);
    let k = 0;
    while (k < last - 1 && x[k + 1] < place) k++;
    return Math.abs(M[k] + ((M[k + 1] - M[k]) * (place - x[k])) / (x[k + 1] - x[k] || 1));
  };
  let most = 0;
  for (let k = 0; k <= last; k++) most = Math.max(most, Math.abs(M[k]));
  // A constant moment gives 1; a parabola with quarter values 0.75, 1 and 0.75 of its peak gives
  // 12.5 / 11 = 1.14. A diagram of next to nothing gives 1 instead of 0 / 0.
  return most > 1e-9 ? (12.5 * most) / (2.5 * most + 3 * at(0.25) + 4 * at(0.5) + 3 * at(0.75)) : 1;
}
