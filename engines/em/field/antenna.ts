/// Thin-wire antennas by the method of moments: the current runs in straight ramps from node to node, and the
/// voltages that it causes along the wires are held against the 1 V at the feed. A perfect ground at z = 0 is
/// replaced by the wires' image.

import { along, dot, minus, type Vec } from './field';
import { msg } from '../messages';

const LIGHT = 299792458; // m/s
const ETA0 = 376.730313668; // ohms of free space

export interface Wire {
  a: Vec;
  b: Vec;
  radius?: number;
  segments?: number; // at least; more where other wires join
}

export interface AntennaSpec {
  wires: readonly Wire[];
  radius?: number; // of the wires that name none
  freq: number;
  feed: Vec; // on a wire
  ground?: 'perfect';
}

interface Segment {
  a: number; // node
  b: number;
  len: number;
  u: Vec;
  mid: Vec;
  radius: number;
}

/// One end's ramp on a segment: 1 − s for end 0 and s for end 1, times the direction of the current.
interface Part {
  seg: number;
  end: 0 | 1;
  sigma: 1 | -1;
}

/// Gauss and Legendre's points and weights on [0, 1].
const RULES: Readonly<Record<3 | 4, readonly (readonly [x: number, w: number])[]>> = {
  3: mapped([[0, 0.8888888888888888], [0.7745966692414834, 0.5555555555555556]]),
  4: mapped([[0.33998104358485626, 0.6521451548625461], [0.8611363115940526, 0.34785484513745385]]),
};

function mapped(half: [number, number][]): [number, number][] {
  return half.flatMap(([x, w]): [number, number][] => (x === 0 ? [[0.5, w / 2]] : [[(1 - x) / 2, w / 2], [(1 + x) / 2, w / 2]]));
}

const SEGMENTS_PER_WAVE = 24;

export interface Intensity {
  U: number; // W/sr
  Ut: number;
  Up: number;
}

export interface Pattern {
  P: number; // watts radiated
  Umax: number;
  dirMax: [theta: number, phi: number];
  Dmax: number;
  Pin: number;
  balance: number; // of radiated to fed power, 1 for wires without loss
}

export class Antenna {
  readonly nodes: Vec[] = [];
  readonly segments: Segment[] = [];
  readonly functions: Part[][] = [];
  readonly I: { re: Float64Array; im: Float64Array }; // by basis function
  readonly V: [re: number, im: number] = [1, 0];
  readonly feed: number; // the basis function there
  readonly ground: 'perfect' | undefined;
  readonly k: number; // wave number

  constructor({ wires, radius = 0, freq, feed, ground }: AntennaSpec) {
    const wave = LIGHT / freq;
    this.k = (2 * Math.PI) / wave;
    this.ground = ground;
    const usable = wires.length > 0 && freq > 0 && wires.every(({ a, b, radius: own = radius }) => own > 0 && Math.hypot(...minus(b, a)) > 0);
    if (!usable) throw new Error(msg('wjem.antenna.no_wire'));
    this.#build(wires, radius, feed, wave);
    this.feed = this.#feedAt(feed);
    this.I = this.#solve();
  }

  get impedance(): [re: number, im: number] {
    const [re, im] = [this.I.re[this.feed], this.I.im[this.feed]];
    const size = re * re + im * im;
    return [re / size, -im / size];
  }

  // ----------------------------------------------------------------------------------------------

  /// Cuts the wires where others end on them and at the feed, then into segments that share their nodes.
  #build(wires: readonly Wire[], common: number, feed: Vec, wave: number): void {
    const near = wave * 1e-6;
    const joints = [feed, ...wires.flatMap(({ a, b }) => [a, b])];
    const nodeAt = (point: Vec) => {
      const known = this.nodes.findIndex((node) => Math.hypot(...minus(node, point)) <= near);
      return known < 0 ? this.nodes.push(point) - 1 : known;
    };
    for (const { a, b, radius = common, segments = 0 } of wires) {
      const whole = minus(b, a);
      const length = Math.hypot(...whole);
      const cuts = joints
        .map((joint) => ({ joint, at: dot(minus(joint, a), whole) / length ** 2 }))
        .filter(({ joint, at }) => at * length > near && (1 - at) * length > near && Math.hypot(...minus(along(a, whole, at), joint)) <= near)
        .map(({ at }) => at)
        .sort((one, other) => one - other)
        .filter((at, i, all) => i === 0 || (at - all[i - 1]) * length > near);
      const ends = [0, ...cuts, 1];
      for (let piece = 1; piece < ends.length; piece++) {
        const [from, to] = [ends[piece - 1], ends[piece]];
        const count = Math.max(2, Math.round(segments * (to - from)), segments ? 0 : Math.ceil(((to - from) * length * SEGMENTS_PER_WAVE) / wave));
        const chain = Array.from({ length: count + 1 }, (_, i) => nodeAt(along(a, whole, from + ((to - from) * i) / count)));
        for (let i = 0; i < count; i++) {
          const [p, q] = [this.nodes[chain[i]], this.nodes[chain[i + 1]]];
          const len = Math.hypot(...minus(q, p));
          this.segments.push({ a: chain[i], b: chain[i + 1], len, u: along([0, 0, 0], minus(q, p), 1 / len), mid: along(p, minus(q, p), 0.5), radius });
        }
      }
    }
    const at = this.nodes.map((): Part[] => []);
    this.segments.forEach(({ a, b }, seg) => {
      at[a].push({ seg, end: 0, sigma: 1 });
      at[b].push({ seg, end: 1, sigma: 1 });
    });
    at.forEach((parts, node) => {
      const [first, ...others] = parts;
      // on the ground the current goes on in the image
      if (this.ground && Math.abs(this.nodes[node][2]) <= near) for (const part of parts) this.functions.push([part]);
      // else what comes in by one segment goes out by another
      else for (const other of others) this.functions.push([first, { ...other, sigma: other.end === first.end ? -1 : 1 }]);
    });
  }

  #feedAt(feed: Vec): number {
    const peak = ([{ seg, end }]: Part[]) => this.nodes[end ? this.segments[seg].b : this.segments[seg].a];
    const distances = this.functions.map((parts) => Math.hypot(...minus(peak(parts), feed)));
    const nearest = distances.indexOf(Math.min(...distances));
    if (!(distances[nearest] <= Math.min(...this.segments.map(({ len }) => len)))) throw new Error(msg('wjem.antenna.no_feed'));
    return nearest;
  }

  #solve(): { re: Float64Array; im: Float64Array } {
    const n = this.functions.length;
    const [re, im] = [0, 1].map(() => Array.from({ length: n }, () => new Float64Array(n)));
    const users = this.segments.map((): { m: number; part: Part }[] => []);
    this.functions.forEach((parts, m) => parts.forEach((part) => users[part.seg].push({ m, part })));
    const reach = ETA0 * this.k;
    const charge = ETA0 / this.k;
    this.segments.forEach((source, s) => {
      this.segments.forEach((test, t) => {
        for (const image of this.ground ? [false, true] : [false]) {
          const { g, r } = this.#pair(source, test, s === t && !image, image);
          // an image carries the upright part of the current on and turns the level part round, with the charge opposite
          const facing = image ? source.u[2] * test.u[2] - source.u[0] * test.u[0] - source.u[1] * test.u[1] : dot(source.u, test.u);
          const currents = reach * facing * source.len * test.len;
          for (const { m, part } of users[t]) {
            for (const { m: other, part: from } of users[s]) {
              const sign = part.sigma * from.sigma;
              const charges = charge * (part.end === from.end ? 1 : -1) * (image ? -1 : 1);
              const ramps = r[from.end][part.end];
              // j·(A·r − Φ·g) with complex r and g
              re[m][other] -= sign * (currents * ramps[1] - charges * g[1]);
              im[m][other] += sign * (currents * ramps[0] - charges * g[0]);
            }
          }
        }
      });
    });
    const right = { re: new Float64Array(n), im: new Float64Array(n) };
    [right.re[this.feed], right.im[this.feed]] = this.V;
    return solveComplex(re, im, right);
  }

  /// The integrals of e^(−jkR) / 4πR over a pair of segments, each as [real, imaginary]: plain, and weighted by the
  /// ramps of the source's and the test's ends. For close pairs the steep 1/R is integrated along the source in
  /// closed form, and the points only have to follow the smooth rest.
  #pair(source: Segment, test: Segment, same: boolean, image: boolean): { g: [number, number]; r: [number, number][][] } {
    const { k } = this;
    const mirror = (p: Vec): Vec => (image ? [p[0], p[1], -p[2]] : p);
    const close = Math.hypot(...minus(source.mid, mirror(test.mid))) < 2.5 * Math.max(source.len, test.len);
    const pieces = !close ? 1 : same ? 8 : 4;
    const rule = RULES[close ? 3 : 4];
    const start = this.nodes[source.a];
    const testStart = this.nodes[test.a];
    const g: [number, number] = [0, 0];
    const r: [number, number][][] = [[[0, 0], [0, 0]], [[0, 0], [0, 0]]];
    const add = (x: number, y: number, re: number, im: number) => {
      g[0] += re;
      g[1] += im;
      for (const [e, ramp] of [1 - x, x].entries()) {
        for (const [f, other] of [1 - y, y].entries()) {
          r[e][f][0] += ramp * other * re;
          r[e][f][1] += ramp * other * im;
        }
      }
    };
    for (let j = 0; j < pieces; j++) {
      for (const [yPoint, yWeight] of rule) {
        const y = (j + yPoint) / pieces;
        const point = mirror(along(testStart, test.u, y * test.len));
        const weight = yWeight / pieces / (4 * Math.PI);
        if (close) {
          // ∫ 1/R and ∫ x/R along the source, with z the foot of the point and d its distance from the line
          const from = minus(point, start);
          const z = dot(from, source.u);
          const d = Math.sqrt(Math.max(dot(from, from) - z * z, 0) + test.radius ** 2);
          const plain = (Math.asinh((source.len - z) / d) + Math.asinh(z / d)) / source.len;
          const first = (Math.hypot(source.len - z, d) - Math.hypot(z, d)) / source.len ** 2 + (z / source.len) * plain;
          g[0] += weight * plain;
          for (const [f, other] of [1 - y, y].entries()) {
            r[0][f][0] += weight * other * (plain - first);
            r[1][f][0] += weight * other * first;
          }
        }
        for (let i = 0; i < pieces; i++) {
          for (const [xPoint, xWeight] of rule) {
            const x = (i + xPoint) / pieces;
            const apart = minus(along(start, source.u, x * source.len), point);
            const R = Math.sqrt(dot(apart, apart) + test.radius ** 2);
            const share = (weight * xWeight) / pieces / R;
            add(x, y, share * (Math.cos(k * R) - (close ? 1 : 0)), -share * Math.sin(k * R));
          }
        }
      }
    }
    return { g, r };
  }

  // ----------------------------------------------------------------------------------------------

  intensity(theta: number, phi: number): Intensity {
    const { k } = this;
    const [st, ct, sp, cp] = [Math.sin(theta), Math.cos(theta), Math.sin(phi), Math.cos(phi)];
    const out: Vec = [st * cp, st * sp, ct];
    const et: Vec = [ct * cp, ct * sp, -st];
    const ep: Vec = [-sp, cp, 0];
    const N = { t: [0, 0], p: [0, 0] };
    this.functions.forEach((parts, m) => {
      const [re, im] = [this.I.re[m], this.I.im[m]];
      for (const { seg, end, sigma } of parts) {
        const { a, u, len } = this.segments[seg];
        const start = this.nodes[a];
        for (const image of this.ground ? [false, true] : [false]) {
          const [from, way, flow]: Vec[] = image ? [[start[0], start[1], -start[2]], [u[0], u[1], -u[2]], [-u[0], -u[1], u[2]]] : [start, u, u];
          let [c, s] = [0, 0];
          for (const [x, w] of RULES[4]) {
            const path = k * dot(out, along(from, way, x * len));
            const ramp = w * len * (end ? x : 1 - x) * sigma;
            c += ramp * Math.cos(path);
            s += ramp * Math.sin(path);
          }
          const [total, turned] = [re * c - im * s, re * s + im * c];
          for (const [sum, axis] of [[N.t, dot(flow, et)], [N.p, dot(flow, ep)]] as const) {
            sum[0] += axis * total;
            sum[1] += axis * turned;
          }
        }
      }
    });
    const scale = (ETA0 * k * k) / (32 * Math.PI ** 2);
    const Ut = scale * (N.t[0] ** 2 + N.t[1] ** 2);
    const Up = scale * (N.p[0] ** 2 + N.p[1] ** 2);
    return { U: Ut + Up, Ut, Up };
  }

  /// Over the whole sphere, or its upper half above a ground.
  pattern(nth = 90, nph = 72): Pattern {
    const [dt, dp] = [(this.ground ? Math.PI / 2 : Math.PI) / nth, (2 * Math.PI) / nph];
    let [P, Umax] = [0, 0];
    let dirMax: [number, number] = [dt / 2, dp / 2];
    for (let i = 0; i < nth; i++) {
      for (let j = 0; j < nph; j++) {
        const [theta, phi] = [(i + 0.5) * dt, (j + 0.5) * dp];
        const { U } = this.intensity(theta, phi);
        P += U * Math.sin(theta) * dt * dp;
        if (U > Umax) [Umax, dirMax] = [U, [theta, phi]];
      }
    }
    const Pin = 0.5 * (this.V[0] * this.I.re[this.feed] + this.V[1] * this.I.im[this.feed]);
    return { P, Umax, dirMax, Dmax: (4 * Math.PI * Umax) / P, Pin, balance: P / Pin };
  }
}

/// Gaussian elimination with partial pivoting; the matrix is used up.
function solveComplex(re: Float64Array[], im: Float64Array[], { re: x, im: y }: { re: Float64Array; im: Float64Array }): { re: Float64Array; im: Float64Array } {
  const n = x.length;
  for (let k = 0; k < n; k++) {
    let pivot = k;
    for (let i = k + 1; i < n; i++) if (Math.hypot(re[i][k], im[i][k]) > Math.hypot(re[pivot][k], im[pivot][k])) pivot = i;
    [re[k], re[pivot], im[k], im[pivot]] = [re[pivot], re[k], im[pivot], im[k]];
    [x[k], x[pivot], y[k], y[pivot]] = [x[pivot], x[k], y[pivot], y[k]];
    const size = re[k][k] ** 2 + im[k][k] ** 2;
    for (let i = k + 1; i < n; i++) {
      const c = (re[i][k] * re[k][k] + im[i][k] * im[k][k]) / size;
      const s = (im[i][k] * re[k][k] - re[i][k] * im[k][k]) / size;
      const [ri, ii, rk, ik] = [re[i], im[i], re[k], im[k]];
      for (let j = k + 1; j < n; j++) {
        ri[j] -= c * rk[j] - s * ik[j];
        ii[j] -= c * ik[j] + s * rk[j];
      }
      [x[i], y[i]] = [x[i] - (c * x[k] - s * y[k]), y[i] - (c * y[k] + s * x[k])];
    }
  }
  for (let k = n - 1; k >= 0; k--) {
    for (let j = k + 1; j < n; j++) {
      [x[k], y[k]] = [x[k] - (re[k][j] * x[j] - im[k][j] * y[j]), y[k] - (re[k][j] * y[j] + im[k][j] * x[j])];
    }
    const size = re[k][k] ** 2 + im[k][k] ** 2;
    [x[k], y[k]] = [(x[k] * re[k][k] + y[k] * im[k][k]) / size, (y[k] * re[k][k] - x[k] * im[k][k]) / size];
  }
  return { re: x, im: y };
}

/// The closest distance between two straight segments.
export function segDist(p1: Vec, p2: Vec, q1: Vec, q2: Vec): number {
  const clamp = (value: number) => Math.min(Math.max(value, 0), 1);
  const [d1, d2, r] = [minus(p2, p1), minus(q2, q1), minus(p1, q1)];
  const [a, b, c, e, f] = [dot(d1, d1), dot(d1, d2), dot(d1, r), dot(d2, d2), dot(d2, r)];
  const den = a * e - b * b;
  let s = den > 1e-30 ? clamp((b * f - c * e) / den) : 0;
  let t = e > 0 ? (b * s + f) / e : -1; // a point has only its start
  if (t < 0) [s, t] = [a > 0 ? clamp(-c / a) : 0, 0];
  else if (t > 1) [s, t] = [a > 0 ? clamp((b - c) / a) : 0, 1];
  return Math.hypot(...minus(along(p1, d1, s), along(q1, d2, t)));
}
