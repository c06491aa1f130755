/// Power converters, which switch far faster than their filters settle. Every element is linear, a switch or diode
/// being a small or a large resistance, and between two switching events the filter's state moves exactly: by the
/// exponential of the matrix that belongs to the devices which are on.

import { gateFrom, nextGateEdge, type Gate } from './gates';
import { expm1, solveMat, zeros, type Matrix } from './matrix';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';

export interface SineSource {
  dc?: number;
  sin: { amp: number; freq: number; phase?: number }; // degrees
}

type Source = number | SineSource;

interface Placed {
  name: string;
  a: string; // anode of a diode
  b: string;
}

interface Passive extends Placed {
  kind: 'R' | 'L' | 'C';
  value: number;
}

interface Supply extends Placed {
  kind: 'V' | 'I';
  value: Source;
}

interface Switch extends Placed {
  kind: 'SW';
  gate: Gate;
}

interface Diode extends Placed {
  kind: 'D';
  vf?: number;
}

export type ConverterElement = Passive | Supply | Switch | Diode;

export interface ConverterOptions {
  ron: number; // ohms of a closed switch or diode
  roff: number;
  vf: number; // forward drop of a diode that has none of its own
  itol: number; // a diode may carry so much backwards …
  vtol: number; // … or stand so far above its drop before it changes
}

export interface SimulateOptions {
  tstop: number;
  dt: number; // between samples
  from?: number; // recording starts here
  initial?: Readonly<Record<string, number>>; // volts of capacitors and amperes of inductors at the start
}

export interface ConverterRun {
  ok: boolean;
  t: number[];
  x: Record<string, number[]>; // by capacitor and inductor
  v: Record<string, number[]>; // by node
  dev: Record<string, { v: number[]; i: number[]; on: number[] }>; // by switch and diode
  mean: Record<string, number>; // of each node over the recorded time, exact between the samples too
  problems: Problem[];
}

interface ConverterIndex {
  nodes: Map<string, number>;
  capacitors: Passive[];
  inductors: Passive[];
  sources: { branch: number; element: Supply }[];
  devices: (Switch | Diode)[];
  pairs: { freq: number; phase: number }[]; // the sines, behind the constant 1
  states: number; // capacitors, then inductors
  size: number; // states and generator together
}

/// What a step does: the state moves by P·z, and Q·z is its integral over the step.
interface Step {
  p: Matrix;
  q: Matrix;
}

/// The system while certain devices are on.
interface Topology {
  on: boolean[];
  singular: boolean;
  z: Matrix; // d/dt of the full state
  nodes: Matrix; // each node's voltage from the state
  volts: Matrix; // and each device's voltage and current
  amps: Matrix;
  steps: Map<number, Step>;
}

const MOST_STEPS = 64;
/// Steps over the shortest period: a diode that opens and closes between two of them would be missed.
const STEPS_PER_PERIOD = 32;
const MOST_SAMPLES = 10_000_000;
/// Diodes that keep changing each other without time going on have no state.
const MOST_HURRIED = 10_000;

export class Converter {
  readonly name: string;
  elements: ConverterElement[] = [];
  opts: ConverterOptions = { ron: 1e-3, roff: 1e6, vf: 0, itol: 1e-6, vtol: 1e-6 };
  #index: ConverterIndex | null = null;
  #topologies = new Map<string, Topology>();

  constructor(name = '') {
    this.name = name;
  }

  #add(element: ConverterElement): this {
    if (this.elements.some(({ name }) => name === element.name)) throw new Error(`duplicate element name ${element.name}`);
    this.elements.push(element);
    this.#index = null;
    this.#topologies.clear();
    return this;
  }

  V(name: string, a: string, b: string, value: Source): this {
    return this.#add({ kind: 'V', name, a, b, value });
  }

  I(name: string, a: string, b: string, value: Source): this {
    return this.#add({ kind: 'I', name, a, b, value });
  }

  SW(name: string, a: string, b: string, { gate }: { gate?: Gate } = {}): this {
    return this.#add({ kind: 'SW', name, a, b, gate });
  }

  D(name: string, a: string, b: string, { vf }: { vf?: number } = {}): this {
    return this.#add({ kind: 'D', name, a, b, vf });
  }

  L(name: string, a: string, b: string, value: number): this {
    return this.#add({ kind: 'L', name, a, b, value });
  }

  C(name: string, a: string, b: string, value: number): this {
    return this.#add({ kind: 'C', name, a, b, value });
  }

  R(name: string, a: string, b: string, value: number): this {
    return this.#add({ kind: 'R', name, a, b, value });
  }

  check(): Problem[] {
    const problems: Problem[] = [];
    for (const element of this.elements) {
      const { name, kind } = element;
      if ((kind === 'R' || kind === 'L' || kind === 'C') && !(element.value > 0)) {
        problems.push(problem('power.bad-value', msg('wjem.power.bad_value', { name, value: element.value }), { element: name }));
      }
      if (kind === 'SW' && typeof element.gate === 'object' && 'period' in element.gate && !(element.gate.period > 0)) {
        problems.push(problem('power.bad-gate', msg('wjem.power.bad_gate', { name }), { element: name }));
      }
    }
    if (!this.elements.some(({ a, b }) => a === '0' || b === '0')) {
      problems.push(problem('power.no-ground', msg('wjem.power.no_ground'), { fix: msg('wjem.power.no_ground_fix') }));
    }
    return problems;
  }

  simulate(options: SimulateOptions): ConverterRun {
    const run: ConverterRun = { ok: false, t: [], x: {}, v: {}, dev: {}, mean: {}, problems: this.check() };
    const { tstop, dt } = options;
    if (!(tstop > 0) || !(dt > 0) || !(tstop / dt < MOST_SAMPLES)) run.problems.push(problem('power.time', msg('wjem.power.time')));
    if (run.problems.length) return run;
    try {
      run.ok = this.#run(options, run);
    } catch {
      run.ok = false; // a matrix without an exponential
    }
    if (!run.ok) run.problems.push(problem('power.no-solution', msg('wjem.power.no_solution')));
    return run;
  }

  // ----------------------------------------------------------------------------------------------

  #run({ tstop, dt, from = 0, initial = {} }: SimulateOptions, run: ConverterRun): boolean {
    const index = (this.#index ??= this.#makeIndex());
    const { devices, pairs, states, size } = index;
    const record = this.#recorder(index, run);
    const gates = devices.map((device) => (device.kind === 'SW' ? device.gate : undefined));
    const periods = [...gates.flatMap((gate) => (typeof gate === 'object' && 'period' in gate ? [gate.period] : [])), ...pairs.flatMap(({ freq }) => (freq > 0 ? [1 / freq] : []))];
    const longest = Math.min(dt, ...periods.map((period) => period / STEPS_PER_PERIOD));
    // lengths that differ by the rounding of t are one, so that their matrices are found again
    const grain = tstop * 2 ** -48;
    const ahead = Math.max(longest * 1e-3, grain);

    let t = 0;
    let z = new Array<number>(size).fill(0);
    [...index.capacitors, ...index.inductors].forEach(({ name }, i) => void (z[i] = initial[name] ?? 0));
    const generate = () => {
      z[states] = 1;
      pairs.forEach(({ freq, phase }, k) => {
        const angle = 2 * Math.PI * freq * t + (phase * Math.PI) / 180;
        [z[states + 1 + 2 * k], z[states + 2 + 2 * k]] = [Math.cos(angle), Math.sin(angle)];
      });
    };
    generate();
    let edge = 0;
    let hurried = 0; // diode changes that followed each other at once
    let odd = false; // whether t lies off the usual steps
    let on: boolean[] = devices.map(() => false);
    let topology: Topology | null = null;
    const integral = new Array<number>(index.nodes.size).fill(0);
    let samples = Math.ceil(from / dt - 1e-9);
    while (t < tstop - grain) {
      if (t >= edge - grain) {
        on = on.map((was, i) => (devices[i].kind === 'SW' ? gateFrom(gates[i], t) : was));
        edge = gates.reduce((soonest, gate) => Math.min(soonest, nextGateEdge(gate, t + grain) ?? Infinity), Infinity);
        topology = this.#settled(z, on, ahead);
        if (!topology) return false;
        on = topology.on;
      }
      if (t >= samples * dt - grain) {
        record(t, z, topology!);
        samples++;
      }
      const end = Math.min(edge, samples * dt, tstop);
      const last = end - t <= longest * (1 + 1e-6);
      let h = last ? Math.max(Math.round((end - t) / grain), 1) * grain : longest;
      const counted = t >= from - grain;
      // a rest behind a diode's change has a length that never comes again
      let step = odd && last ? stepOf(topology!.z, h, counted) : this._phi(topology!, h);
      let next = moved(z, step.p);
      const crossing = this.#crossing(topology!, z, next, h);
      const cut = crossing < h;
      hurried = cut && crossing < ahead ? hurried + 1 : 0;
      if (hurried > MOST_HURRIED) return false;
      if (cut) {
        h = Math.max(crossing, grain);
        step = stepOf(topology!.z, h, counted);
        next = moved(z, step.p);
      }
      if (counted) {
        const area = z.map((_, j) => dot(step.q[j], z));
        topology!.nodes.forEach((row, node) => void (integral[node] += dot(row, area)));
      }
      z = next;
      t = last && !cut ? end : t + h;
      odd = cut || (odd && !last);
      generate();
      if (crossing < Infinity) {
        topology = this.#settled(z, on, ahead);
        if (!topology) return false;
        on = topology.on;
      }
    }
    if (t >= samples * dt - grain) record(t, z, topology!);
    for (const [node, i] of index.nodes) run.mean[node] = integral[i] / (tstop - from);
    return true;
  }

  #recorder({ nodes, capacitors, inductors, devices }: ConverterIndex, run: ConverterRun): (t: number, z: number[], topology: Topology) => void {
    const x = [...capacitors, ...inductors].map(({ name }): number[] => (run.x[name] = []));
    const v = Array.from(nodes.keys(), (node): number[] => (run.v[node] = []));
    const dev = devices.map(({ name }): ConverterRun['dev'][string] => (run.dev[name] = { v: [], i: [], on: [] }));
    return (t, z, topology) => {
      run.t.push(t);
      x.forEach((list, i) => void list.push(z[i]));
      v.forEach((list, i) => void list.push(dot(topology.nodes[i], z)));
      dev.forEach((lists, i) => {
        lists.v.push(dot(topology.volts[i], z));
        lists.i.push(dot(topology.amps[i], z));
        lists.on.push(topology.on[i] ? 1 : 0);
      });
    };
  }

  /// By how many tolerances a diode breaks its rule at a state; 0 and below is as it should be.
  #violation(topology: Topology, i: number, z: number[]): number {
    const device = this.#index!.devices[i];
    if (device.kind !== 'D') return -1;
    return topology.on[i] ? -dot(topology.amps[i], z) / this.opts.itol : (dot(topology.volts[i], z) - (device.vf ?? this.opts.vf)) / this.opts.vtol;
  }

  /// Turns diodes over, the worst first, until none breaks its rule now or a moment later. Null when a set of
  /// devices has no solution.
  #settled(z: number[], on: readonly boolean[], ahead: number): Topology | null {
    let topology = this.#topology(on);
    for (let round = 0; round < 4 * on.length + 8; round++) {
      if (topology.singular) return null;
      const later = moved(z, this._phi(topology, ahead).p);
      let [worst, most] = [-1, 1];
      for (let i = 0; i < on.length; i++) {
        const violation = Math.max(this.#violation(topology, i, z) / 1000, this.#violation(topology, i, later));
        if (violation > most) [worst, most] = [i, violation];
      }
      if (worst < 0) break;
      topology = this.#topology(topology.on.map((was, i) => (i === worst ? !was : was)));
    }
    return topology.singular ? null : topology;
  }

  /// When within a step the first diode has to change: at the latest at its end, or Infinity when none has to.
  #crossing(topology: Topology, z: number[], next: number[], h: number): number {
    let first = Infinity;
    topology.on.forEach((_, i) => {
      const over = this.#violation(topology, i, next) - 1;
      if (!(over > 0)) return;
      let [low, high] = [0, h];
      let [below, above] = [this.#violation(topology, i, z) - 1, over];
      if (below > 0) high = h; // the devices did not settle before; they get another chance at the end
      // regula falsi (Illinois) on the exact solution, until the rule is only just broken
      let side = 0;
      for (let round = 0; round < 60 && below <= 0 && above > 1 && high - low > 1e-12 * h; round++) {
        const guess = low + ((high - low) * (0.5 - below)) / (above - below);
        const middle = guess > low && guess < high ? guess : (low + high) / 2;
        const value = this.#violation(topology, i, moved(z, expm1(scaled(topology.z, middle)))) - 1;
        if (value > 0) {
          [high, above] = [middle, value];
          if (side === 1) below /= 2;
          side = 1;
        } else {
          [low, below] = [middle, value];
          if (side === -1) above = Math.max(above / 2, 1.01);
          side = -1;
        }
      }
      first = Math.min(first, high);
    });
    return first;
  }

  _phi(topology: Pick<Topology, 'z' | 'steps'>, h: number): Step {
    const known = topology.steps.get(h);
    if (known) return known;
    const step = stepOf(topology.z, h);
    if (topology.steps.size < MOST_STEPS) topology.steps.set(h, step);
    return step;
  }

  #makeIndex(): ConverterIndex {
    const nodes = new Map<string, number>();
    for (const { a, b } of this.elements) for (const node of [a, b]) if (node !== '0' && !nodes.has(node)) nodes.set(node, nodes.size);
    const passive = (kind: 'L' | 'C') => this.elements.filter((element): element is Passive => element.kind === kind);
    const [capacitors, inductors] = [passive('C'), passive('L')];
    const supplies = this.elements.filter((element): element is Supply => element.kind === 'V' || element.kind === 'I');
    const devices = this.elements.filter((element): element is Switch | Diode => element.kind === 'SW' || element.kind === 'D');
    const pairs: ConverterIndex['pairs'] = [];
    for (const { value } of supplies) {
      if (typeof value === 'number') continue;
      const { freq, phase = 0 } = value.sin;
      if (!pairs.some((pair) => pair.freq === freq && pair.phase === phase)) pairs.push({ freq, phase });
    }
    const sources = supplies.filter(({ kind }) => kind === 'V').map((element, i) => ({ element, branch: nodes.size + i }));
    const states = capacitors.length + inductors.length;
    return { nodes, capacitors, inductors, sources, devices, pairs, states, size: states + 1 + 2 * pairs.length };
  }

  #topology(on: readonly boolean[]): Topology {
    const key = on.map(Number).join('');
    let topology = this.#topologies.get(key);
    if (!topology) this.#topologies.set(key, (topology = this.#makeTopology([...on])));
    return topology;
  }

  #makeTopology(on: boolean[]): Topology {
    const { ron, roff } = this.opts;
    // A capacitor across a source or another capacitor, and inductors that meet in a star, have no solution of their
    // own. A resistance as small as a closed switch in the one and as large as an open one beside the other helps.
    const plain = this.#solved(on, 0, 0);
    return plain.singular ? this.#solved(on, ron, 1 / roff) : plain;
  }

  /// Capacitors as voltage sources and inductors as current sources leave a circuit of resistors, whose solution
  /// gives everything as a sum over the full state.
  #solved(on: boolean[], series: number, leak: number): Topology {
    const { nodes, capacitors, inductors, sources, devices, pairs, states, size } = this.#index!;
    const { ron, roff } = this.opts;
    const unknowns = nodes.size + sources.length + capacitors.length;
    const left = zeros(unknowns, unknowns);
    const right = zeros(unknowns, size);
    const at = (node: string) => nodes.get(node) ?? -1;
    const add = (matrix: Matrix, row: number, col: number, value: number) => {
      if (row >= 0 && col >= 0) matrix[row][col] += value;
    };
    const resist = (a: number, b: number, g: number) => {
      add(left, a, a, g);
      add(left, b, b, g);
      add(left, a, b, -g);
      add(left, b, a, -g);
    };
    /// A current from a to b, as a share of an entry of the state.
    const inject = (a: number, b: number, entry: number, share: number) => {
      add(right, a, entry, -share);
      add(right, b, entry, share);
    };
    const branch = (a: number, b: number, k: number) => {
      add(left, a, k, 1);
      add(left, b, k, -1);
      add(left, k, a, 1);
      add(left, k, b, -1);
    };
    const shares = (value: Source): [entry: number, share: number][] => {
      if (typeof value === 'number') return [[states, value]];
      const pair = pairs.findIndex(({ freq, phase }) => freq === value.sin.freq && phase === (value.sin.phase ?? 0));
      return [[states, value.dc ?? 0], [states + 2 + 2 * pair, value.sin.amp]];
    };
    for (const element of this.elements) {
      if (element.kind === 'R') resist(at(element.a), at(element.b), 1 / element.value);
      if (element.kind === 'I') for (const [entry, share] of shares(element.value)) inject(at(element.a), at(element.b), entry, share);
    }
    for (const { element, branch: k } of sources) {
      branch(at(element.a), at(element.b), k);
      for (const [entry, share] of shares(element.value)) add(right, k, entry, share);
    }
    capacitors.forEach(({ a, b }, i) => {
      const k = nodes.size + sources.length + i;
      branch(at(a), at(b), k);
      left[k][k] -= series;
      right[k][i] = 1;
    });
    inductors.forEach(({ a, b }, i) => {
      inject(at(a), at(b), capacitors.length + i, 1);
      resist(at(a), at(b), leak);
    });
    const drops = devices.map((device, i) => (device.kind === 'D' && on[i] ? (device.vf ?? this.opts.vf) : 0));
    devices.forEach(({ a, b }, i) => {
      const g = 1 / (on[i] ? ron : roff);
      resist(at(a), at(b), g);
      inject(at(a), at(b), states, -g * drops[i]);
    });

    const none: Topology = { on, singular: true, z: [], nodes: [], volts: [], amps: [], steps: new Map() };
    const solved = solveMat(left, right);
    // a loop may also leave a pivot that is nothing but rounding
    if (!solved || solved.some((row) => row.some((value) => !(Math.abs(value) < 1e13)))) return none;
    const across = ({ a, b }: { a: string; b: string }) => {
      const row = new Array<number>(size).fill(0);
      for (let j = 0; j < size; j++) row[j] = (solved[at(a)]?.[j] ?? 0) - (solved[at(b)]?.[j] ?? 0);
      return row;
    };
    const z = zeros(size, size);
    capacitors.forEach(({ value }, i) => void (z[i] = solved[nodes.size + sources.length + i].map((current) => current / value)));
    inductors.forEach((inductor, i) => void (z[capacitors.length + i] = across(inductor).map((volts) => volts / inductor.value)));
    pairs.forEach(({ freq }, k) => {
      const cos = states + 1 + 2 * k;
      z[cos][cos + 1] = -2 * Math.PI * freq;
      z[cos + 1][cos] = 2 * Math.PI * freq;
    });
    const volts = devices.map(across);
    const amps = volts.map((row, i) => row.map((value, j) => (value - (j === states ? drops[i] : 0)) / (on[i] ? ron : roff)));
    return { on, singular: false, z, nodes: solved.slice(0, nodes.size), volts, amps, steps: new Map() };
  }
}

/// The blocks of the exponential of [[Z·h, 0], [h, 0]]; without the integral, only that of Z·h.
function stepOf(z: Matrix, h: number, integral = true): Step {
  const n = z.length;
  if (!integral) return { p: expm1(scaled(z, h)), q: [] };
  const block = zeros(2 * n, 2 * n);
  for (let i = 0; i < n; i++) {
    for (let j = 0; j < n; j++) block[i][j] = z[i][j] * h;
    block[n + i][i] = h;
  }
  const moves = expm1(block);
  return { p: moves.slice(0, n).map((row) => row.slice(0, n)), q: moves.slice(n).map((row) => row.slice(0, n)) };
}

function dot(row: number[], z: number[]): number {
  let sum = 0;
  for (let j = 0; j < z.length; j++) sum += row[j] * z[j];
  return sum;
}

function moved(z: number[], p: Matrix): number[] {
  return z.map((value, i) => value + dot(p[i], z));
}

const scaled = (matrix: Matrix, factor: number): Matrix => matrix.map((row) => row.map((value) => value * factor));
