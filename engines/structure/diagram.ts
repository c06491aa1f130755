/// Forces inside a member and its bent line, read from the forces at its ends and the loads along it.
/// N is positive in tension. A moment is positive when the member sags against its own axis: My for z, Mz for y.

import type { Piece } from './member';
import type { Bent, Prepared, ResultSet } from './solve';

export const ACTIONS = ['N', 'Vy', 'Vz', 'T', 'My', 'Mz'] as const;
export type Action = (typeof ACTIONS)[number];

export interface Diagram extends Record<Action, Float64Array> {
  x: Float64Array; // mm from end i
  v: Float64Array; // off the straight line between the moved ends, along y and z of the member
  w: Float64Array;
  rel: Float64Array; // both together
}

/// The same load summed up once, twice and four times along the member: its shear, its moment, and EI times its
/// deflection.
function sums(piece: Piece, x: number): [number, number, number] {
  const past = (from: number) => Math.max(0, x - from);
  if (piece.kind === 'point') {
    const d = past(piece.a);
    return [x >= piece.a ? piece.P : 0, piece.P * d, (piece.P * d ** 3) / 6];
  }
  const { a, b, w1, w2 } = piece;
  const slope = (w2 - w1) / (b - a);
  const [p, q] = [past(a), past(b)];
  const sum = (power: number, by: number) => (w1 * p ** power - w2 * q ** power) / by + (slope * (p ** (power + 1) - q ** (power + 1))) / (by * (power + 1));
  return [sum(1, 1), sum(2, 2), sum(4, 24)];
}

/// Stations at equal distances, both ends included.
export function diagram({ mem }: Prepared, { ends, loads, second }: ResultSet, member: number, n = 40): Diagram {
  const { ax: { L }, E, Iy, Iz } = mem[member];
  const f = ends.subarray(12 * member, 12 * member + 12);
  const series = () => new Float64Array(n + 1);
  const out: Diagram = { x: series(), N: series(), Vy: series(), Vz: series(), T: series(), My: series(), Mz: series(), v: series(), w: series(), rel: series() };
  const bent = second?.[member];
  const [v0, w0] = bent ? subDisp(bent, 0) : [0, 0];
  const [v1, w1] = bent ? subDisp(bent, L) : [0, 0];
  const whole = (comp: number, x: number) => loads[member].reduce((all, piece) => (piece.comp === comp ? sums(piece, x).map((each, k) => each + all[k]) : all), [0, 0, 0]);
  /// EI times the deflection from an end's moment and shear and the loads, before the chord is taken off.
  const line = (M: number, V: number, comp: number, x: number) => (M * x * x) / 2 + (V * x ** 3) / 6 + whole(comp, x)[2];
  const [endV, endW] = [line(-f[5], f[1], 1, L), line(f[4], f[2], 2, L)];
  for (let at = 0; at <= n; at++) {
    const x = (L * at) / n;
    const [along, across, up] = [0, 1, 2].map((comp) => whole(comp, x));
    out.x[at] = x;
    out.N[at] = -f[0] - along[0];
    out.Vy[at] = f[1] + across[0];
    out.Vz[at] = f[2] + up[0];
    out.T[at] = -f[3];
    out.My[at] = f[4] + x * f[2] + up[1];
    out.Mz[at] = -f[5] + x * f[1] + across[1];
    if (bent) {
      const [v, w] = subDisp(bent, x);
      out.My[at] += (w0 - w) * f[0];
      out.Mz[at] += (v0 - v) * f[0];
      out.v[at] = v - v0 - ((v1 - v0) * x) / L;
      out.w[at] = w - w0 - ((w1 - w0) * x) / L;
    } else {
      out.v[at] = (line(-f[5], f[1], 1, x) - (endV * x) / L) / (E * Iz);
      out.w[at] = (line(f[4], f[2], 2, x) - (endW * x) / L) / (E * Iy);
    }
    out.rel[at] = Math.hypot(out.v[at], out.w[at]);
  }
  return out;
}

/// A member's own movement across it, at a distance from end i, between the stations of the second order.
export function subDisp({ st, L }: Bent, x: number): [number, number] {
  const s = st.length - 1;
  const Ls = L / s;
  const q = Math.min(Math.max(Math.floor(x / Ls), 0), s - 1);
  const t = Math.min(Math.max(x / Ls - q, 0), 1);
  const H = [1 - 3 * t * t + 2 * t ** 3, Ls * (t - 2 * t * t + t ** 3), 3 * t * t - 2 * t ** 3, Ls * (t ** 3 - t * t)];
  const [a, b] = [st[q], st[q + 1]];
  return [H[0] * a[1] + H[1] * a[5] + H[2] * b[1] + H[3] * b[5], H[0] * a[2] - H[1] * a[4] + H[2] * b[2] - H[3] * b[4]];
}

export interface Extreme {
  max: number;
  min: number;
  xMax: number;
  xMin: number;
  abs: number;
}

export interface Extremes extends Record<Action, Extreme> {
  defl: { value: number; x: number; ratio: number }; // largest, and the member's length over it
}

export function memberExtremes(prep: Prepared, set: ResultSet, member: number, n = 40): Extremes {
  const found = diagram(prep, set, member, n);
  const { x, rel } = found;
  const of = (values: Float64Array): Extreme => {
    let [high, low] = [0, 0];
    for (let at = 1; at <= n; at++) {
      if (values[at] > values[high]) high = at;
      if (values[at] < values[low]) low = at;
    }
    return { max: values[high], min: values[low], xMax: x[high], xMin: x[low], abs: Math.max(Math.abs(values[high]), Math.abs(values[low])) };
  };
  const { max: value, xMax } = of(rel);
  const defl = value > 0 ? { value, x: xMax } : { value: 0, x: 0 };
  return {
    ...(Object.fromEntries(ACTIONS.map((action) => [action, of(found[action])])) as Record<Action, Extreme>),
    defl: { ...defl, ratio: defl.value > 1e-12 ? prep.mem[member].ax.L / defl.value : Infinity },
  };
}
