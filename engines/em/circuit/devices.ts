/// The equations of the nonlinear devices, written down as currents between terminals and how these change with
/// the voltages that control them. The models are those that circuit simulators share: the exponential diode with
/// breakdown, the Gummel–Poon transistor, the square-law field-effect transistor with its body diodes.

import type { History, Values } from './elements';

/// k · T / q at 27 °C.
const VT = (1.380649e-23 * 300.15) / 1.602176634e-19;

/// One element's place in the system: its unknowns, ground being the last, and the slots between its terminals.
export interface Cell {
  p: Values;
  at: Int32Array;
  slots: Int32Array; // terminal by terminal
  state: History;
}

/// What one iteration adds up: i = g·v + dq/dt, with the charges' part kept apart for the small-signal analysis.
export class Sums {
  readonly g: Float64Array;
  readonly c: Float64Array;
  readonly right: Float64Array; // ends with ground's, which nobody reads
  readonly x: Float64Array; // ends with ground's 0
  rate = 0; // what a change of charge counts as current: 1/h or 2/h, 0 at rest
  trap = false;
  gmin = 0;

  constructor(slots: number, size: number) {
    this.g = new Float64Array(slots);
    this.c = new Float64Array(slots);
    this.right = new Float64Array(size + 1);
    this.x = new Float64Array(size + 1);
  }

  across({ at }: Cell, a: number, b: number): number {
    return this.x[at[a]] - this.x[at[b]];
  }

  /// A current from terminal a through the device to terminal b.
  flow({ at }: Cell, a: number, b: number, i: number): void {
    this.right[at[a]] -= i;
    this.right[at[b]] += i;
  }

  /// How the current from a to b grows with the voltage between terminals m and n, which was v.
  slope(cell: Cell, a: number, b: number, m: number, n: number, g: number, v: number): void {
    spread(this.g, cell, a, b, m, n, g);
    this.flow(cell, a, b, -g * v);
  }

  /// A charge between a and b, its capacitance at the voltage v there, and what it was.
  store(cell: Cell, index: number, a: number, b: number, { q, c }: Charge, v: number): void {
    spread(this.c, cell, a, b, a, b, c);
    if (this.rate === 0) return;
    const { q: before, iq } = cell.state;
    const i = this.rate * (q - (before?.[index] ?? q)) - (this.trap ? (iq?.[index] ?? 0) : 0);
    this.flow(cell, a, b, i - this.rate * c * v);
  }

  /// How a charge between a and b also changes with the voltage between m and n, which was v.
  lean(cell: Cell, a: number, b: number, m: number, n: number, c: number, v: number): void {
    spread(this.c, cell, a, b, m, n, c);
    this.flow(cell, a, b, -this.rate * c * v);
  }
}

function spread(into: Float64Array, { slots, at }: Cell, a: number, b: number, m: number, n: number, g: number): void {
  const width = at.length;
  into[slots[a * width + m]] += g;
  into[slots[a * width + n]] -= g;
  into[slots[b * width + m]] -= g;
  into[slots[b * width + n]] += g;
}

export interface Charge {
  q: number;
  c: number; // dq/dv
}

/// The charge of a junction's depletion layer, straight on above half its built-in voltage.
function depletion(v: number, c0: number, vj: number, m: number): Charge {
  const knee = vj / 2;
  if (v < knee) {
    const left = 1 - v / vj;
    const c = c0 * left ** -m;
    return { q: (c0 * vj - c * vj * left) / (1 - m), c };
  }
  const atKnee = c0 * 0.5 ** -m;
  const slope = (atKnee * m) / (vj / 2);
  const over = v - knee;
  return { q: (c0 * vj - atKnee * knee) / (1 - m) + over * (atKnee + (slope * over) / 2), c: atKnee + slope * over };
}

const plus = (a: Charge, b: Charge): Charge => ({ q: a.q + b.q, c: a.c + b.c });
const NO_CHARGE: Charge = { q: 0, c: 0 };

interface Current {
  i: number;
  g: number; // di/dv
}

function exponential(v: number, is: number, vt: number): Current {
  const e = is * Math.exp(Math.min(v / vt, 300));
  return { i: e - is, g: e / vt };
}

/// A junction's voltage for this iteration. One step up the exponential may not go further than a few VT.
function limited(state: History, next: number[], v: number, is: number, vt: number, first: boolean): number {
  const critical = vt * Math.log(vt / (Math.SQRT2 * is));
  const before = state.vj?.[next.length];
  let held = v;
  if (before === undefined) {
    if (v > critical || (first && v === 0)) held = critical;
  } else if (v > critical && Math.abs(v - before) > 2 * vt) {
    const rise = 1 + (v - before) / vt;
    held = before > 0 ? (rise > 0 ? before + vt * Math.log(rise) : critical) : vt * Math.log(v / vt);
  }
  if (held !== v) state.lim = true;
  next.push(held);
  return held;
}

// ------------------------------------------------------------------------------------------------

export interface Device {
  stamp(sums: Sums, cell: Cell): void;
  /// The charges at given terminal voltages, in the order in which `stamp` stores them.
  charges(p: Values, v: (a: number, b: number) => number): number[];
}

/// Terminals: anode, cathode.
const diode: Device = {
  stamp(sums, cell) {
    const { p, state } = cell;
    const { Is = 1e-14, n = 1, bv, ibv = 1e-3 } = p;
    const vt = n * VT;
    const next: number[] = [];
    let v = sums.across(cell, 0, 1);
    const broken = bv !== undefined && v < -bv + 10 * vt;
    const shift = bv === undefined ? 0 : bv - vt * Math.log(ibv / Is); // where the breakdown's exponential starts
    if (broken) {
      // the same limit, seen from the other side
      const mirrored: History = { vj: state.vj && [-state.vj[0] - shift] };
      v = -limited(mirrored, next, -v - shift, Is, vt, false) - shift;
      if (mirrored.lim) state.lim = true;
      next[0] = v;
    } else v = limited(state, next, v, Is, vt, true);
    state.vj = next;
    const { i, g } = exponential(v, Is, vt);
    const back = bv === undefined ? { i: 0, g: 0 } : exponential(-v - shift, Is, vt);
    sums.flow(cell, 0, 1, i - (back.i + (bv === undefined ? 0 : Is)) + sums.gmin * v);
    sums.slope(cell, 0, 1, 0, 1, g + back.g + sums.gmin, v);
    if (p.cjo || p.tt) sums.store(cell, 0, 0, 1, diodeCharge(p, v), v);
  },
  charges: (p, v) => (p.cjo || p.tt ? [diodeCharge(p, v(0, 1)).q] : []),
};

function diodeCharge({ Is = 1e-14, n = 1, cjo = 0, vj = 1, m = 0.5, tt = 0 }: Values, v: number): Charge {
  const { i, g } = exponential(v, Is, n * VT);
  return plus(cjo ? depletion(v, cjo, vj, m) : NO_CHARGE, { q: tt * i, c: tt * g });
}

/// What a bipolar transistor's voltages cause inside; the base charge holds the Early effect and high currents.
function gummelPoon({ Is = 1e-16, n = 1, nr = 1, vaf, var: varr, ikf, ikr }: Values, vbe: number, vbc: number) {
  const forward = exponential(vbe, Is, n * VT);
  const reverse = exponential(vbc, Is, nr * VT);
  const early = 1 / (1 - (vaf ? vbc / vaf : 0) - (varr ? vbe / varr : 0));
  const high = (ikf ? forward.i / ikf : 0) + (ikr ? reverse.i / ikr : 0);
  const root = Math.sqrt(Math.max(1 + 4 * high, 1e-9));
  const qb = (early * (1 + root)) / 2;
  return {
    forward,
    reverse,
    qb,
    qbBe: (varr ? (qb * early) / varr : 0) + (ikf ? (early * forward.g) / ikf / root : 0), // dqb/dvbe
    qbBc: (vaf ? (qb * early) / vaf : 0) + (ikr ? (early * reverse.g) / ikr / root : 0), // dqb/dvbc
  };
}

/// Terminals: collector, base, emitter.
const bipolar: Device = {
  stamp(sums, cell) {
    const { p, state } = cell;
    const { Is = 1e-16, n = 1, nr = 1, bf = 100, br = 1, ise = 0, ne = 1.5, isc = 0, nc = 2, polarity = 1 } = p;
    const next: number[] = [];
    const vbe = limited(state, next, polarity * sums.across(cell, 1, 2), Is, n * VT, true);
    const vbc = limited(state, next, polarity * sums.across(cell, 1, 0), Is, nr * VT, false);
    state.vj = next;
    const inside = gummelPoon(p, vbe, vbc);
    const { forward, reverse, qb, qbBe, qbBc } = inside;

    const through = (forward.i - reverse.i) / qb; // collector to emitter
    sums.flow(cell, 0, 2, polarity * through);
    sums.slope(cell, 0, 2, 1, 2, (forward.g - through * qbBe) / qb, polarity * vbe);
    sums.slope(cell, 0, 2, 1, 0, (-reverse.g - through * qbBc) / qb, polarity * vbc);

    for (const [to, v, ideal, beta, leak, nl] of [[2, vbe, forward, bf, ise, ne], [0, vbc, reverse, br, isc, nc]] as const) {
      const leaking = leak ? exponential(v, leak, nl * VT) : { i: 0, g: 0 };
      sums.flow(cell, 1, to, polarity * (ideal.i / beta + leaking.i + sums.gmin * v));
      sums.slope(cell, 1, to, 1, to, ideal.g / beta + leaking.g + sums.gmin, polarity * v);
    }
    if (!hasCharge(p)) return;
    const [be, bc] = bipolarCharges(p, inside, vbe, vbc);
    sums.store(cell, 0, 1, 2, { q: polarity * be.q, c: be.c }, polarity * vbe);
    sums.store(cell, 1, 1, 0, { q: polarity * bc.q, c: bc.c }, polarity * vbc);
    // the Early effect lets the collector's voltage move the charge at the emitter too
    if (p.tf) sums.lean(cell, 1, 2, 1, 0, (-p.tf * forward.i * qbBc) / (qb * qb), polarity * vbc);
  },
  charges(p, v) {
    if (!hasCharge(p)) return [];
    const { polarity = 1 } = p;
    const [vbe, vbc] = [polarity * v(1, 2), polarity * v(1, 0)];
    return bipolarCharges(p, gummelPoon(p, vbe, vbc), vbe, vbc).map(({ q }) => polarity * q);
  },
};

const hasCharge = ({ cje, cjc, tf, tr }: Values) => Boolean(cje || cjc || tf || tr);

function bipolarCharges(p: Values, { forward, reverse, qb, qbBe }: ReturnType<typeof gummelPoon>, vbe: number, vbc: number): [Charge, Charge] {
  const { cje = 0, vje = 0.75, mje = 0.33, tf = 0, cjc = 0, vjc = 0.75, mjc = 0.33, tr = 0 } = p;
  return [
    plus(cje ? depletion(vbe, cje, vje, mje) : NO_CHARGE, { q: (tf * forward.i) / qb, c: (tf * (forward.g - (forward.i * qbBe) / qb)) / qb }),
    plus(cjc ? depletion(vbc, cjc, vjc, mjc) : NO_CHARGE, { q: tr * reverse.i, c: tr * reverse.g }),
  ];
}

/// Terminals: drain, gate, source, body.
const fieldEffect: Device = {
  stamp(sums, cell) {
    const { p, state } = cell;
    const { kp = 2e-5, vto = 0, lambda = 0, gamma = 0, phi = 0.6, w = 1e-4, l = 1e-4, Is = 1e-14, polarity = 1 } = p;
    const next: number[] = [];
    const body = [2, 0].map((to) => limited(state, next, polarity * sums.across(cell, 3, to), Is, VT, false));
    const step = (v: number) => {
      const before = state.vj?.[next.length];
      const most = before === undefined ? Infinity : 2 + Math.abs(before);
      const held = before === undefined ? v : Math.min(Math.max(v, before - most), before + most);
      if (held !== v) state.lim = true;
      next.push(held);
      return held;
    };
    const vgs = step(polarity * sums.across(cell, 1, 2));
    const vds = step(polarity * sums.across(cell, 0, 2));
    state.vj = next;

    // the terminal at the higher voltage is the drain
    const [drain, source] = vds >= 0 ? [0, 2] : [2, 0];
    const high = Math.abs(vds);
    const gate = vds >= 0 ? vgs : vgs - vds;
    const back = body[vds >= 0 ? 0 : 1];
    const depth = back <= 0 ? Math.sqrt(phi - back) : Math.max(Math.sqrt(phi) - back / (2 * Math.sqrt(phi)), 0);
    const over = gate - polarity * vto - gamma * (depth - Math.sqrt(phi));
    if (over > 0) {
      const beta = (kp * w * (1 + lambda * high)) / l;
      const flat = high >= over;
      const i = flat ? (beta * over * over) / 2 : beta * high * (over - high / 2);
      const gm = beta * (flat ? over : high);
      const gds = (flat ? 0 : beta * (over - high)) + (i * lambda) / (1 + lambda * high);
      const gb = depth > 0 ? (gm * gamma) / (2 * (back <= 0 ? depth : Math.sqrt(phi))) : 0;
      sums.flow(cell, drain, source, polarity * i);
      sums.slope(cell, drain, source, 1, source, gm, polarity * gate);
      sums.slope(cell, drain, source, drain, source, gds, polarity * high);
      sums.slope(cell, drain, source, 3, source, gb, polarity * back);
    }
    [2, 0].forEach((to, k) => {
      const { i, g } = exponential(body[k], Is, VT);
      sums.flow(cell, 3, to, polarity * (i + sums.gmin * body[k]));
      sums.slope(cell, 3, to, 3, to, g + sums.gmin, polarity * body[k]);
    });
    const { cgs = 0, cgd = 0 } = p;
    if (!cgs && !cgd) return;
    const [toSource, toDrain] = [sums.across(cell, 1, 2), sums.across(cell, 1, 0)];
    sums.store(cell, 0, 1, 2, { q: cgs * toSource, c: cgs }, toSource);
    sums.store(cell, 1, 1, 0, { q: cgd * toDrain, c: cgd }, toDrain);
  },
  charges: ({ cgs = 0, cgd = 0 }, v) => (cgs || cgd ? [cgs * v(1, 2), cgd * v(1, 0)] : []),
};

/// A switch that flips back and forth within one point stays where it is after this many times.
const MOST_FLIPS = 6;

/// Terminals: the switched pair, then the pair whose voltage decides.
const voltageSwitch: Device = {
  stamp(sums, cell) {
    const { p, state } = cell;
    const { ron = 1, roff = 1e12, vt = 0, vh = 0 } = p;
    const v = sums.across(cell, 2, 3);
    const on = v > vt + Math.abs(vh) || (v >= vt - Math.abs(vh) && (state.on ?? false));
    if (on !== state.now && (state.flips ?? 0) < MOST_FLIPS) {
      state.now = on;
      state.flips = (state.flips ?? 0) + 1;
      state.lim = true;
    }
    sums.slope(cell, 0, 1, 0, 1, 1 / (state.now ? ron : roff), 0);
  },
  charges: () => [],
};

export const DEVICES = { D: diode, Q: bipolar, M: fieldEffect, S: voltageSwitch } as const;
