/// A road or rail centre line as the suite's tools hold it. Lengths are in the project unit (metres or
/// feet) and map coordinates, angles in radians, gradients as ratios, cant in millimetres.

/// How a horizontal segment bends, in the terms of IFC. All but lines and arcs are transitions.
export type HorizontalKind =
  | 'LINE'
  | 'CIRCULARARC'
  | 'CLOTHOID'
  | 'CUBIC'
  | 'BLOSSCURVE'
  | 'COSINECURVE'
  | 'SINECURVE'
  | 'HELMERTCURVE'
  | 'VIENNESEBEND';

export type VerticalKind = 'CONSTANTGRADIENT' | 'CIRCULARARC' | 'PARABOLICARC' | 'CLOTHOID';

export interface HorizontalSegment {
  kind: HorizontalKind;
  x: number; // where it starts
  y: number;
  dir: number; // its direction there, from the x axis
  r0: number; // radii at start and end: above 0 turns left, 0 is straight
  r1: number;
  len: number;
  sta: number; // start station
  Lp?: number; // of a transition: how far its start lies from where the same spiral is straight
}

export interface VerticalSegment {
  kind: VerticalKind;
  sta: number;
  len: number; // measured horizontally
  z0: number;
  g0: number;
  g1: number;
}

/// A point of intersection: where the tangents of a curve meet. The first and last are the ends.
export interface Pi {
  x: number;
  y: number;
  r: number; // radius of the curve, 0 for none
  ls1: number; // lengths of the transitions into it and out of it
  ls2: number;
}

export interface Pvi {
  sta: number;
  z: number;
  L: number; // length of the vertical curve, 0 where two gradients meet without one
}

export interface PolyPoint {
  x: number;
  y: number;
  z: number;
  sta: number;
}

export interface SuperEvent {
  sta: number;
  slope: number; // ratio
}

export interface CantSegment {
  kind: string;
  start: number; // distance along the alignment
  length: number;
  left0: number; // mm
  left1: number;
  right0: number;
  right1: number;
}

export interface Cant {
  gauge: number; // mm between the rail heads
  segments: CantSegment[];
  curves: { sc: number; cs: number; cant: number }[]; // stations where the full cant begins and ends; mm
}

export interface Design {
  speed?: number;
  unit: 'mph' | 'km/h';
  cls?: string;
}

export interface AlignmentModel {
  name: string;
  start: number; // station
  end: number;
  length: number;
  h: HorizontalSegment[];
  v: VerticalSegment[] | null;
  pis: Pi[];
  pvis: Pvi[];
  poly: PolyPoint[];
  superEvents: SuperEvent[];
  cant: Cant | null;
  design?: Design;
  notes?: string[]; // in the user's language: what is carried otherwise than the file states
}

/// The lengths of each kind of record; everything else keeps its value.
const LENGTHS = {
  h: ['x', 'y', 'r0', 'r1', 'len', 'sta', 'Lp'],
  v: ['sta', 'len', 'z0'],
  pis: ['x', 'y', 'r', 'ls1', 'ls2'],
  pvis: ['sta', 'z', 'L'],
  poly: ['x', 'y', 'z', 'sta'],
  superEvents: ['sta'],
  segments: ['start', 'length'],
  curves: ['sc', 'cs'],
};

/// A copy with its lengths multiplied by `k`; the model itself when that changes nothing.
export function scaled(model: AlignmentModel, k: number): AlignmentModel {
  if (Math.abs(k - 1) <= 1e-12) return model;
  const one = <T extends object>(record: T, names: readonly string[]): T => {
    const lengths = names.flatMap((name) => {
      const value: unknown = Reflect.get(record, name);
      return typeof value === 'number' && Number.isFinite(value) ? [[name, value * k]] : [];
    });
    return { ...record, ...Object.fromEntries(lengths) };
  };
  const all = <T extends object>(list: T[] | null | undefined, names: readonly string[]): T[] => (list ?? []).map((record) => one(record, names));
  return {
    ...one(model, ['start', 'end', 'length']),
    h: all(model.h, LENGTHS.h),
    v: model.v ? all(model.v, LENGTHS.v) : null,
    pis: all(model.pis, LENGTHS.pis),
    pvis: all(model.pvis, LENGTHS.pvis),
    poly: all(model.poly, LENGTHS.poly),
    superEvents: all(model.superEvents, LENGTHS.superEvents),
    cant: model.cant
      ? { ...model.cant, segments: all(model.cant.segments, LENGTHS.segments), curves: all(model.cant.curves, LENGTHS.curves) }
      : null,
  };
}

/// The share of its whole turn that a transition has made at a share `t` of its length, twice over: the
/// curvature runs from its first to its last value along these shapes' derivatives.
function turned(kind: HorizontalKind, t: number): number {
  switch (kind) {
    case 'BLOSSCURVE':
      return t ** 3 - t ** 4 / 2;
    case 'COSINECURVE':
      return t / 2 - Math.sin(Math.PI * t) / (2 * Math.PI);
    case 'SINECURVE':
      return t ** 2 / 2 + (Math.cos(2 * Math.PI * t) - 1) / (4 * Math.PI ** 2);
    case 'HELMERTCURVE':
      return t < 0.5 ? (2 * t ** 3) / 3 : t - 0.5 + (2 * (1 - t) ** 3) / 3;
    case 'VIENNESEBEND':
      return 7 * t ** 5 - 14 * t ** 6 + 10 * t ** 7 - 2.5 * t ** 8;
    default:
      return t ** 2 / 2;
  }
}

export const curvature = (radius: number): number => (radius ? 1 / radius : 0);

/// The direction of a horizontal segment at a distance along it.
export function headingAt({ kind, dir, r0, r1, len }: HorizontalSegment, s: number): number {
  const [k0, k1] = [curvature(r0), curvature(r1)];
  if (kind === 'LINE') return dir;
  if (kind === 'CIRCULARARC' || len === 0) return dir + k0 * s;
  return dir + k0 * s + (k1 - k0) * len * turned(kind, s / len);
}

/// The height of a vertical segment at a distance along it. Clothoids are taken as parabolas.
export function heightAt({ kind, len, z0, g0, g1 }: VerticalSegment, d: number): number {
  if (kind === 'CIRCULARARC' && g0 !== g1) {
    const [s0, s1] = [Math.sin(Math.atan(g0)), Math.sin(Math.atan(g1))];
    const r = len / (s1 - s0);
    return z0 + r * (Math.sqrt(1 - s0 ** 2) - Math.sqrt(Math.max(0, 1 - (s0 + d / r) ** 2)));
  }
  return z0 + g0 * d + (kind === 'CONSTANTGRADIENT' || !len ? 0 : ((g1 - g0) * d * d) / (2 * len));
}
