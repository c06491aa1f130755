/// Logic on an analogue circuit: blocks read node voltages through thresholds, decide, and act through the values
/// of their own sources and resistors.

import type { Circuit } from './circuit';
import type { Element } from './elements';

export type VoltageOf = (node: string) => number;
export type CurrentOf = (element: string) => number;

/// What the circuit calls. `settle` and `step` answer whether the block changed something.
export interface Block {
  readonly name: string;
  readonly kind: string;
  reset(): void;
  settle(vf: VoltageOf, cf: CurrentOf, pass: number): boolean;
  step(t: number, vf: VoltageOf, cf: CurrentOf, h: number): boolean;
  state(): object;
}

export type Bit = 0 | 1;

export class Reader {
  readonly node: string;
  readonly vil: number; // at or below it reads 0
  readonly vih: number; // at or above it reads 1
  bit: Bit = 0;

  constructor(node: string, vil: number, vih: number) {
    this.node = node;
    this.vil = vil;
    this.vih = vih;
  }

  /// Between the thresholds the bit stays what it was; without a past, the middle decides.
  sample(vf: VoltageOf, fresh = false): Bit {
    const v = vf(this.node);
    if (v >= this.vih) this.bit = 1;
    else if (v <= this.vil) this.bit = 0;
    else if (fresh) this.bit = v > (this.vil + this.vih) / 2 ? 1 : 0;
    return this.bit;
  }
}

export interface Levels {
  low: number; // volts
  high: number;
  rout: number; // ohms
  edge: number; // seconds from one level to the other
}

export const LEVELS: Levels = { low: 0, high: 5, rout: 50, edge: 10e-9 };

/// An output: a source between two levels behind a resistance.
export class Driver {
  bit: Bit | undefined;
  readonly #source: Element;
  readonly #levels: Levels;

  constructor(circuit: Circuit, name: string, node: string, levels: Partial<Levels> = {}) {
    this.#levels = { ...LEVELS, ...levels };
    circuit.V(`${name}.o`, `${name}#o`, '0', { dc: this.#levels.low });
    this.#source = circuit.elements.at(-1)!;
    circuit.R(`${name}.r`, `${name}#o`, node, this.#levels.rout);
  }

  reset(): void {
    this.bit = undefined;
  }

  /// Whether the bit changed. A fresh level stands at once, later ones are reached over an edge.
  set(bit: Bit, t = 0, fresh = false): boolean {
    if (bit === this.bit) return false;
    const { low, high, edge } = this.#levels;
    const [from, to] = bit ? [low, high] : [high, low];
    this.#source.p.wave = fresh || this.bit === undefined ? { dc: to } : { pwl: [[t, from], [t + edge, to]] };
    this.bit = bit;
    return true;
  }
}

export type Logic = (bits: readonly Bit[]) => boolean;

export const LOGIC = {
  buf: ([a]) => a === 1,
  not: ([a]) => a === 0,
  and: (bits) => bits.every(Boolean),
  or: (bits) => bits.some(Boolean),
  nand: (bits) => !bits.every(Boolean),
  nor: (bits) => !bits.some(Boolean),
  xor: (bits) => bits.filter(Boolean).length % 2 === 1,
  xnor: (bits) => bits.filter(Boolean).length % 2 === 0,
} satisfies Record<string, Logic>;

/// Gates in a loop that would flip for ever are let flip this often while the circuit settles; then each moves
/// only in every other round.
const FREE_PASSES = 6;

export class Gate implements Block {
  readonly kind = 'gate';
  readonly name: string;
  readonly parity: Bit; // the two gates of a latch get different ones
  readonly #inputs: readonly Reader[];
  readonly #output: Driver;
  readonly #logic: Logic;

  constructor(name: string, inputs: readonly Reader[], output: Driver, logic: Logic, parity: Bit = 0) {
    this.name = name;
    this.parity = parity;
    this.#inputs = inputs;
    this.#output = output;
    this.#logic = logic;
  }

  reset(): void {
    this.#output.reset();
  }

  #decide(vf: VoltageOf, fresh: boolean): Bit {
    return this.#logic(this.#inputs.map((input) => input.sample(vf, fresh))) ? 1 : 0;
  }

  settle(vf: VoltageOf, _cf: CurrentOf, pass: number): boolean {
    if (pass >= FREE_PASSES && pass % 2 === this.parity) return false;
    return this.#output.set(this.#decide(vf, true), 0, true);
  }

  step(t: number, vf: VoltageOf): boolean {
    return this.#output.set(this.#decide(vf, false), t);
  }

  state(): { out: Bit | undefined } {
    return { out: this.#output.bit };
  }
}

export interface SequentialParts {
  clk: Reader;
  rst?: Reader;
  data?: readonly Reader[];
  drives: readonly Driver[];
  init?: number;
  rstTo?: number;
  next: (q: number, bits: readonly Bit[]) => number; // on a rising clock edge
  show?: (q: number) => readonly Bit[]; // the outputs of a state; its bits, the lowest first, when missing
}

/// Flip-flops, counters and registers: a state that moves on a rising clock edge.
export class Sequential implements Block {
  readonly kind = 'seq';
  readonly name: string;
  readonly #parts: SequentialParts;
  q: number | undefined;
  prev: Bit = 0; // the clock

  constructor(name: string, parts: SequentialParts) {
    this.name = name;
    this.#parts = parts;
  }

  reset(): void {
    this.q = undefined;
    this.prev = 0;
    for (const drive of this.#parts.drives) drive.reset();
  }

  settle(vf: VoltageOf): boolean {
    const { clk, rst, data = [], init = 0, rstTo = 0 } = this.#parts;
    this.q ??= init;
    if (rst?.sample(vf, true)) this.q = rstTo;
    this.prev = clk.sample(vf, true);
    for (const reader of data) reader.sample(vf, true);
    return this.#drive(0, true);
  }

  step(t: number, vf: VoltageOf): boolean {
    const { clk, rst, data = [], rstTo = 0, next } = this.#parts;
    const before = this.q ?? 0;
    const clock = clk.sample(vf);
    const bits = data.map((reader) => reader.sample(vf));
    if (rst?.sample(vf)) this.q = rstTo;
    else if (clock && !this.prev) this.q = next(before, bits);
    this.prev = clock;
    return this.q !== before && this.#drive(t, false);
  }

  #drive(t: number, fresh: boolean): boolean {
    const { drives, show } = this.#parts;
    const q = this.q!;
    const bits = show ? show(q) : drives.map((_, i): Bit => ((q >> i) & 1 ? 1 : 0));
    return drives.reduce((changed, drive, i) => drive.set(bits[i], t, fresh) || changed, false);
  }

  state(): { q: number | undefined } {
    return { q: this.q };
  }
}

/// What the common sequential parts do on a clock edge.
export const NEXT = {
  d: (_q, [d]) => d,
  t: (q, [t]) => (t ? 1 - q : q),
  jk: (q, [j, k]) => (j && k ? 1 - q : j ? 1 : k ? 0 : q),
} satisfies Record<string, SequentialParts['next']>;

/// Counts up and begins again after so many states.
export const counter = (states: number): SequentialParts['next'] => (q) => (q + 1) % states;

/// Segments a to g of the digits 0 to 9 and A, b, C, d, E, F.
const SEGMENTS = [
  'abcdef', 'bc', 'abdeg', 'abcdg', 'bcfg', 'acdfg', 'acdefg', 'abc', 'abcdefg', 'abcdfg', 'abcefg', 'cdefg', 'adef', 'bcdeg', 'adefg', 'aefg',
];

export class Display implements Block {
  readonly kind = 'display';
  readonly name: string;
  readonly #inputs: readonly Reader[]; // the lowest bit first
  value = 0;

  constructor(name: string, inputs: readonly Reader[]) {
    this.name = name;
    this.#inputs = inputs;
  }

  reset(): void {
    this.value = 0;
  }

  #read(vf: VoltageOf, fresh: boolean): false {
    this.value = this.#inputs.reduce((sum, input, i) => sum + input.sample(vf, fresh) * 2 ** i, 0);
    return false;
  }

  settle(vf: VoltageOf): boolean {
    return this.#read(vf, true);
  }

  step(_t: number, vf: VoltageOf): boolean {
    return this.#read(vf, false);
  }

  state(): { value: number; segments: string } {
    return { value: this.value, segments: SEGMENTS[this.value] ?? '' };
  }
}

export interface FuseValues {
  rcold: number; // ohms while whole
  ropen: number; // and when blown
  i2t: number; // A²s
}

export class Fuse implements Block {
  readonly kind = 'fuse';
  readonly name: string;
  readonly #resistor: Element;
  readonly #values: FuseValues;
  blown = false;
  i2t = 0; // melted so far
  at: number | null = null; // when it blew
  #current = 0;

  constructor(name: string, resistor: Element, values: FuseValues) {
    this.name = name;
    this.#resistor = resistor;
    this.#values = values;
  }

  reset(): void {
    this.blown = false;
    this.i2t = this.#current = 0;
    this.at = null;
    this.#resistor.p.value = this.#values.rcold;
  }

  #now(vf: VoltageOf): number {
    const [a, b] = this.#resistor.nodes;
    return (vf(a) - vf(b)) / this.#resistor.p.value!;
  }

  settle(vf: VoltageOf): boolean {
    this.#current = this.#now(vf);
    return false;
  }

  step(t: number, vf: VoltageOf, _cf: CurrentOf, h: number): boolean {
    if (this.blown) return false;
    const current = this.#now(vf);
    this.i2t += ((this.#current ** 2 + current ** 2) * h) / 2;
    this.#current = current;
    if (this.i2t < this.#values.i2t) return false;
    this.blown = true;
    this.at = t;
    this.#resistor.p.value = this.#values.ropen;
    return true;
  }

  state(): { blown: boolean; i2t: number; at: number | null } {
    return { blown: this.blown, i2t: this.i2t, at: this.at };
  }
}

export interface RelayValues {
  ron: number; // ohms of a closed contact
  roff: number;
  pull: number; // shares of the nominal coil current
  drop: number;
  vnom: number; // volts of the coil
  rcoil: number; // ohms
}

export class Relay implements Block {
  readonly kind = 'relay';
  readonly name: string;
  readonly #open: Element; // normally open and normally closed contact
  readonly #closed: Element;
  readonly #values: RelayValues;
  on = false;

  constructor(name: string, open: Element, closed: Element, values: RelayValues) {
    this.name = name;
    this.#open = open;
    this.#closed = closed;
    this.#values = values;
  }

  reset(): void {
    this.#turn(false);
  }

  #turn(on: boolean): void {
    const { ron, roff } = this.#values;
    this.on = on;
    this.#open.p.value = on ? ron : roff;
    this.#closed.p.value = on ? roff : ron;
  }

  settle(_vf: VoltageOf, cf: CurrentOf): boolean {
    const { pull, drop, vnom, rcoil } = this.#values;
    const share = (Math.abs(cf(`${this.name}.L`)) * rcoil) / vnom;
    if (this.on ? share > drop : share < pull) return false;
    this.#turn(!this.on);
    return true;
  }

  step(_t: number, vf: VoltageOf, cf: CurrentOf): boolean {
    return this.settle(vf, cf);
  }

  state(): { energized: boolean } {
    return { energized: this.on };
  }
}
