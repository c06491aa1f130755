/// The parts of a practice bench, built from ordinary elements and one block each. What a part adds is named by
/// the part's name, a point and a suffix; its inner nodes by the name, "#" and a suffix.

import type { Circuit } from './circuit';
import { Fuse, Relay, type Block, type VoltageOf } from './digital';
import type { Element } from './elements';
import { msg } from '../messages';

/// Typed values by key; a value left empty is missing.
export type PartValues = Readonly<Record<string, number>>;
export type NodeOf = (pin: string) => string;

/// Adds a part to a circuit, or throws what is wrong with its values.
export type Builder = (c: Circuit, tag: string, N: NodeOf, v: PartValues) => void;

function resistor(c: Circuit, name: string, a: string, b: string, ohms: number): Element {
  c.R(name, a, b, ohms);
  return c.elements.at(-1)!;
}

/// The duty is measured at half height, so the top is shorter than its share of the period by one edge.
const clock: Builder = (c, tag, N, { freq, duty, tr, vlow, vhigh, rout }) => {
  const per = 1 / freq;
  const pw = duty * per - tr;
  if (!(duty > 0 && duty < 1 && pw > 0 && tr + pw + tr <= per)) throw new Error(msg('wjem.digital.pulse_fit'));
  c.V(`${tag}.o`, `${tag}#o`, '0', { pulse: { v1: vlow, v2: vhigh, td: 0, tr, tf: tr, pw, per } });
  c.R(`${tag}.r`, `${tag}#o`, N('out'), rout);
};

const fuse: Builder = (c, tag, N, { rcold, ropen, i2t }) => {
  c.addBlock(new Fuse(tag, resistor(c, `${tag}.r`, N('a'), N('b'), rcold), { rcold, ropen, i2t }));
};

const relay: Builder = (c, tag, N, { rcoil, lcoil, ron, roff, pull, drop, vnom }) => {
  if (!(drop < pull)) throw new Error('drop-out must be below pull-in');
  c.R(`${tag}.rc`, N('c1'), `${tag}#m`, rcoil).L(`${tag}.L`, `${tag}#m`, N('c2'), lcoil);
  const open = resistor(c, `${tag}.no`, N('com'), N('no'), roff);
  const closed = resistor(c, `${tag}.nc`, N('com'), N('nc'), ron);
  c.addBlock(new Relay(tag, open, closed, { ron, roff, pull, drop, vnom, rcoil }));
};

/// The dots are at p1 and s1; `n` is secondary turns over primary turns.
const transformer: Builder = (c, tag, N, { l1, n, k, rpri, rsec }) => {
  if (!(k > 0 && k < 1)) throw new Error(msg('wjem.digital.coupling_range'));
  const winding = (name: string, pin: string, inner: string, ohms: number) => {
    if (!(ohms > 0)) return N(pin);
    c.R(`${tag}.${name}`, N(pin), `${tag}#${inner}`, ohms);
    return `${tag}#${inner}`;
  };
  c.L(`${tag}.l1`, winding('rp', 'p1', 'p', rpri), N('p2'), l1);
  c.L(`${tag}.l2`, winding('rs', 's1', 's', rsec), N('s2'), l1 * n * n);
  c.K(`${tag}.l1`, `${tag}.l2`, k);
};

const OFF = 1e9; // ohms of an output that does not conduct

interface TimerPins {
  gnd: string;
  trig: string;
  thr: string;
  ctl: string;
  rst: string;
  mid: string;
}

interface TimerOutputs {
  up: Element;
  down: Element;
  discharge: Element;
}

interface TimerValues {
  rhigh: number; // ohms of the output towards supply and ground, and of the discharge pin
  rlow: number;
  rdis: number;
  vrst: number; // the reset pin holds the output low below this
}

/// The classic timer: set below a third of the supply, reset above two thirds, which the divider holds.
class Timer implements Block {
  readonly kind = 'timer';
  readonly name: string;
  readonly #pins: TimerPins;
  readonly #outputs: TimerOutputs;
  readonly #values: TimerValues;
  on: boolean | undefined;

  constructor(name: string, pins: TimerPins, outputs: TimerOutputs, values: TimerValues) {
    this.name = name;
    this.#pins = pins;
    this.#outputs = outputs;
    this.#values = values;
  }

  reset(): void {
    this.on = undefined;
    for (const output of Object.values(this.#outputs)) output.p.value = OFF;
  }

  settle(vf: VoltageOf): boolean {
    const { gnd, trig, thr, ctl, rst, mid } = this.#pins;
    let on = this.on ?? false;
    if (vf(rst) - vf(gnd) < this.#values.vrst) on = false;
    else if (vf(trig) < vf(mid)) on = true;
    else if (vf(thr) > vf(ctl)) on = false;
    if (on === this.on) return false;
    const { up, down, discharge } = this.#outputs;
    const { rhigh, rlow, rdis } = this.#values;
    this.on = on;
    up.p.value = on ? rhigh : OFF;
    down.p.value = on ? OFF : rlow;
    discharge.p.value = on ? OFF : rdis;
    return true;
  }

  step(_t: number, vf: VoltageOf): boolean {
    return this.settle(vf);
  }

  state(): { out: boolean } {
    return { out: this.on ?? false };
  }
}

const timer: Builder = (c, tag, N, { rdiv, rin, rrst, rhigh = 10, rlow = 10, rdis = 10, vrst = 0.7 }) => {
  const [mid, gnd] = [`${tag}#mid`, N('gnd')];
  c.R(`${tag}.r1`, N('vcc'), N('ctl'), rdiv).R(`${tag}.r2`, N('ctl'), mid, rdiv).R(`${tag}.r3`, mid, gnd, rdiv);
  c.R(`${tag}.itrig`, N('trig'), gnd, rin).R(`${tag}.ithr`, N('thr'), gnd, rin).R(`${tag}.rrst`, N('rst'), N('vcc'), rrst);
  const outputs = {
    up: resistor(c, `${tag}.ou`, N('out'), N('vcc'), OFF),
    down: resistor(c, `${tag}.od`, N('out'), gnd, OFF),
    discharge: resistor(c, `${tag}.dis`, N('dis'), gnd, OFF),
  };
  const pins = { gnd, trig: N('trig'), thr: N('thr'), ctl: N('ctl'), rst: N('rst'), mid };
  c.addBlock(new Timer(tag, pins, outputs, { rhigh, rlow, rdis, vrst }));
};

/// By part type.
export const build: Readonly<Record<string, Builder>> = { CLOCK: clock, FUSE: fuse, RELAY: relay, XFMR: transformer, TIMER: timer };
