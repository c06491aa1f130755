/// The equations of a network: at every node the through values add up to nothing, and each element that can't say its
/// through value from the nodes alone has it as an unknown of its own, with one equation more.

import type { Matrix } from '../shared/linear';
import type { ElementKind } from './elements';

export interface Part {
  id: string;
  kind: ElementKind;
  a: number; // node, −1 for the ground
  b: number;
  a2?: number;
  b2?: number;
  branch: number; // its own unknown, −1 without one
  value: number;
  ic: number;
  amp: number;
  freq: number;
  phase: number;
}

/// Where a run stands: the step, and the unknowns of one and two steps before.
export interface Past {
  h: number;
  last: Float64Array;
  before: Float64Array | null;
}

/// "dc": at rest, nothing changes any more. "ic": at the start, the stores hold what they begin with.
export type Mode = 'dc' | 'ic' | Past;

const THERMAL_VOLTAGE = 0.02585; // V, at 300 K
const STEEPEST = 40; // e^40 times its saturation current, a diode goes on in a straight line

export class System {
  readonly N: number;
  readonly size: number;

  constructor(
    readonly nodeNames: readonly string[],
    readonly parts: readonly Part[],
  ) {
    this.N = nodeNames.length;
    this.size = this.N + parts.filter(({ branch }) => branch >= 0).length;
  }

  /// Fills `r` with what each equation is off by, and `S` with how that changes with each unknown.
  eval(x: Float64Array, t: number, mode: Mode, r: Float64Array, S: Matrix): void {
    r.fill(0);
    for (const row of S) row.fill(0);
    const at = (node: number) => (node < 0 ? 0 : x[node]);
    const add = (row: number, column: number, slope: number) => {
      if (row >= 0 && column >= 0) S[row][column] += slope;
    };
    const flow = (from: number, to: number, through: number) => {
      if (from >= 0) r[from] += through;
      if (to >= 0) r[to] -= through;
    };
    /// A through value from `a` to `b` that changes by `slope` with the across value from `c` to `d`.
    const follow = (a: number, b: number, c: number, d: number, slope: number) => {
      for (const [row, sign] of [[a, 1], [b, -1]]) {
        add(row, c, sign * slope);
        add(row, d, -sign * slope);
      }
    };
    for (const part of this.parts) {
      const { kind, a, b, a2 = -1, b2 = -1, branch, value } = part;
      const across = at(a) - at(b);
      const across2 = at(a2) - at(b2);
      if (branch < 0) {
        const [through, slope] = kind === 'Y' ? [value * across2, value] : direct(part, across, t);
        flow(a, b, through);
        if (kind === 'Y') {
          follow(a, b, a2, b2, slope);
          flow(a2, b2, -value * across);
          follow(a2, b2, a, b, -slope);
        } else follow(a, b, a, b, slope);
        continue;
      }
      flow(a, b, x[branch]);
      add(a, branch, 1);
      add(b, branch, -1);
      if (kind === 'X') {
        flow(a2, b2, -value * x[branch]);
        add(a2, branch, -value);
        add(b2, branch, value);
        add(branch, a2, -value);
        add(branch, b2, value);
      }
      const [off, byAcross, byThrough] = this.#own(part, across, across2, x[branch], t, mode);
      r[branch] = off;
      add(branch, a, byAcross);
      add(branch, b, -byAcross);
      add(branch, branch, byThrough);
    }
  }

  /// What an element's own equation is off by, and its slopes with the element's across and through value.
  #own(part: Part, across: number, across2: number, through: number, t: number, mode: Mode): [number, number, number] {
    const { kind, value, ic } = part;
    if (kind === 'V') return [across - sourceAt(part, t), 1, 0];
    if (kind === 'X') return [across - value * across2, 1, 0];
    const held = kind === 'C' ? across : through; // what the store keeps
    const other = kind === 'C' ? through : across; // what changes it
    const [off, byHeld, byOther] = mode === 'dc' ? [other, 0, 1] : mode === 'ic' ? [held - ic, 1, 0] : this.#changing(part, held, other, mode);
    return kind === 'C' ? [off, byHeld, byOther] : [off, byOther, byHeld];
  }

  /// other = value · d(held)/dt, with the backward difference over two steps, or one at the start.
  #changing(part: Part, held: number, other: number, { h, last, before }: Past): [number, number, number] {
    const kept = (x: Float64Array) => (part.kind === 'C' ? this.#across(part, x) : x[part.branch]);
    const weight = part.value / h;
    const rate = before ? 1.5 * held - 2 * kept(last) + 0.5 * kept(before) : held - kept(last);
    return [other - weight * rate, (before ? -1.5 : -1) * weight, 1];
  }

  #across({ a, b }: Part, x: Float64Array): number {
    return (a < 0 ? 0 : x[a]) - (b < 0 ? 0 : x[b]);
  }

  /// The across value at a node; NaN for an unknown one.
  across(name: string | number | null, x: Float64Array): number {
    if (isGround(name)) return 0;
    const node = this.nodeNames.indexOf(String(name));
    return node < 0 ? NaN : x[node];
  }

  /// The through value of an element, on its first side; NaN for an unknown one.
  through(id: string, x: Float64Array, t = 0): number {
    const part = this.parts.find((each) => each.id === id);
    if (!part) return NaN;
    if (part.branch >= 0) return x[part.branch];
    const { a2 = -1, b2 = -1 } = part;
    return part.kind === 'Y' ? part.value * ((a2 < 0 ? 0 : x[a2]) - (b2 < 0 ? 0 : x[b2])) : direct(part, this.#across(part, x), t)[0];
  }
}

export const isGround = (name: unknown): boolean => name === undefined || name === null || name === 0 || name === '0' || name === 'gnd';

const sourceAt = ({ value, amp, freq, phase }: Part, t: number) => value + amp * Math.sin(2 * Math.PI * freq * t + phase);

/// The through value of an element that knows it from its across value, and its slope.
function direct(part: Part, across: number, t: number): [through: number, slope: number] {
  const { kind, value } = part;
  switch (kind) {
    case 'R': return [across / value, 1 / value];
    case 'G': return [across * value, value];
    case 'Q': return [value * across * Math.abs(across), 2 * value * Math.max(Math.abs(across), 1e-6)]; // a slope to start from
    case 'J': return [sourceAt(part, t), 0];
    default: { // a diode
      const drive = across / THERMAL_VOLTAGE;
      const growth = value * Math.exp(Math.min(drive, STEEPEST));
      return [growth * (1 + Math.max(drive - STEEPEST, 0)) - value, growth / THERMAL_VOLTAGE];
    }
  }
}
