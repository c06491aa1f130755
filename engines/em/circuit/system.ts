/// A circuit as equations: node voltages and branch currents by modified nodal analysis, and Newton's method for
/// one point. Linear elements are written down once for a point, devices anew in every iteration.

import { DEVICES, Sums, type Cell, type Device } from './devices';
import type { Element, State } from './elements';
import { SparseSystem } from './sparse';
import { waveAt } from './waves';

/// Where each unknown stands: node voltages first, then the branch currents of V, L and E.
export interface Index {
  map: Map<string, number>; // node to its number from 1, without ground
  nodeCount: number;
  br: Map<string, number>; // element to the place of its current
  size: number;
}

/// What one point is solved for.
export interface Context {
  t?: number | null; // absent at rest
  h: number; // the step that leads here, 0 at rest
  trap?: boolean; // trapezoidal rule, else backward Euler
  src?: number; // scale of all independent sources
  gmin?: number; // across junctions
  state: State;
}

export interface Options {
  maxIter: number;
  reltol: number;
  vntol: number;
  abstol: number;
  gmin: number;
}

export interface Solution {
  ok: boolean;
  x: Float64Array<ArrayBuffer>;
  iterations: number;
  singular?: true;
  nan?: true;
}

/// At rest a capacitor leaks this much, so that a node behind it has a voltage …
const LEAK = 1e-12;
/// … and an inductor has this resistance, so that it may lie across a source or another inductor.
const WIRE = 1e-9;
/// What a resistor of 0 ohms has.
const SHORT = 1e-6;

export function indexOf(elements: readonly Element[]): Index {
  const map = new Map<string, number>();
  for (const { nodes } of elements) for (const node of nodes) if (node !== '0' && !map.has(node)) map.set(node, map.size + 1);
  const br = new Map<string, number>();
  for (const { name, kind } of elements) if (kind === 'V' || kind === 'L' || kind === 'E') br.set(name, map.size + br.size);
  return { map, nodeCount: map.size, br, size: map.size + br.size };
}

/// The entries that a linear element adds to, in the order in which its values are written.
function slotsOf(kind: Element['kind'], [a, b, m, n]: readonly number[], branch: number): [row: number, col: number][] {
  if (kind === 'R' || kind === 'C') return [[a, a], [a, b], [b, a], [b, b]];
  if (kind === 'G') return [[a, m], [a, n], [b, m], [b, n]];
  if (kind === 'I') return [];
  const source: [number, number][] = [[a, branch], [b, branch], [branch, a], [branch, b]];
  if (kind === 'L') return [...source, [branch, branch]];
  return kind === 'E' ? [...source, [branch, m], [branch, n]] : source;
}

interface Linear {
  element: Element;
  a: number; // unknowns of its nodes, ground being the last
  b: number;
  branch: number;
  slots: number[];
  couplings: { m: { m: number }; slot: number; with: string }[];
}

export class System {
  readonly index: Index;
  flipped = false; // whether a switch is not where it was before the last point
  readonly #matrix: SparseSystem;
  readonly #sums: Sums;
  readonly #linear: Linear[] = [];
  readonly #devices: { name: string; device: Device; cell: Cell }[] = [];
  readonly #stores: Linear[]; // capacitors and inductors
  readonly noise: Float64Array; // how much of each stored value is nothing
  readonly #g: Float64Array<ArrayBuffer>; // the linear elements' part
  readonly #c: Float64Array<ArrayBuffer>;
  readonly #right: Float64Array<ArrayBuffer>;

  constructor(elements: readonly Element[], index: Index) {
    this.index = index;
    this.#matrix = new SparseSystem(index.size);
    const ground = index.size;
    const slot = (row: number, col: number) => (row === ground || col === ground ? 0 : this.#matrix.slot(row, col));
    for (const element of elements) {
      const at = element.nodes.map((node) => (index.map.get(node) ?? ground + 1) - 1);
      const { kind, name, p } = element;
      if (kind === 'D' || kind === 'Q' || kind === 'M' || kind === 'S') {
        // only the switched pair of a switch carries current
        const slots = at.flatMap((row, i) => at.map((col, j) => (kind === 'S' && (i > 1 || j > 1) ? 0 : slot(row, col))));
        this.#devices.push({ name, device: DEVICES[kind], cell: { p, at: Int32Array.from(at), slots: Int32Array.from(slots), state: {} } });
        continue;
      }
      const [a, b] = at;
      const branch = index.br.get(name) ?? -1;
      const slots = slotsOf(kind, at, branch).map(([row, col]) => slot(row, col));
      const couplings = (p.mutual ?? []).map((coupling) => {
        return { m: coupling, with: coupling.with, slot: slot(branch, index.br.get(coupling.with) ?? branch) };
      });
      this.#linear.push({ element, a, b, branch, slots, couplings });
    }
    this.#stores = this.#linear.filter(({ element }) => element.kind === 'C' || element.kind === 'L');
    const charges = this.#devices.flatMap(({ device, cell }) => device.charges(cell.p, () => 0));
    this.noise = Float64Array.from([...this.#stores.map(({ element }) => (element.kind === 'L' ? 1e-9 : 1e-6)), ...charges.map(() => 1e-16)]);
    this.#matrix.values = new Float64Array(this.#matrix.slots);
    this.#sums = new Sums(this.#matrix.slots, index.size);
    this.#g = new Float64Array(this.#matrix.slots);
    this.#c = new Float64Array(this.#matrix.slots);
    this.#right = new Float64Array(index.size + 1);
  }

  newton(start: ArrayLike<number>, context: Context, options: Options): Solution {
    this.#begin(context);
    this.flipped = false;
    let x = Float64Array.from(start);
    for (let iterations = 1; iterations <= options.maxIter; iterations++) {
      this.#add(x);
      const { g, c, rate, right } = this.#sums;
      const { values } = this.#matrix;
      for (let slot = 1; slot < values.length; slot++) values[slot] = g[slot] + rate * c[slot];
      if (!this.#matrix.factor()) return { ok: false, x, iterations, singular: true };
      const next = this.#matrix.solve(right);
      if (!next.every(Number.isFinite)) return { ok: false, x, iterations, nan: true };
      const settled = this.#settled(x, next, options);
      x = next;
      // without devices a second iteration would solve the same equations again
      if (!this.#devices.length) return { ok: true, x, iterations: 2 };
      if (settled && iterations > 1 && !this.#devices.some(({ cell }) => cell.state.lim)) {
        for (const { cell } of this.#devices) {
          if (cell.state.now === cell.state.on) continue;
          this.flipped ||= cell.state.on !== undefined;
          cell.state.on = cell.state.now;
        }
        return { ok: true, x, iterations };
      }
    }
    return { ok: false, x, iterations: options.maxIter };
  }

  #settled(old: Float64Array, next: Float64Array, { reltol, vntol, abstol }: Options): boolean {
    for (let i = 0; i < next.length; i++) {
      const near = i < this.index.nodeCount ? vntol : abstol;
      if (Math.abs(next[i] - old[i]) > reltol * Math.max(Math.abs(next[i]), Math.abs(old[i])) + near) return false;
    }
    return true;
  }

  /// Everything of a point that its iterations share.
  #begin({ t, h, trap = false, src = 1, gmin = 0, state }: Context): void {
    const sums = this.#sums;
    sums.rate = h > 0 ? (trap ? 2 : 1) / h : 0;
    sums.trap = trap;
    sums.gmin = gmin;
    const { rate } = sums;
    const [g, c, right] = [this.#g.fill(0), this.#c.fill(0), this.#right.fill(0)];
    const pair = (into: Float64Array, slots: number[], value: number) => {
      into[slots[0]] += value;
      into[slots[1]] -= value;
      into[slots[2]] -= value;
      into[slots[3]] += value;
    };
    for (const { element, a, b, branch, slots, couplings } of this.#linear) {
      const { kind, p } = element;
      if (kind === 'R') pair(g, slots, 1 / (p.value || SHORT));
      else if (kind === 'G') pair(g, slots, p.gm!);
      else if (kind === 'I') {
        const i = src * waveAt(p.wave, t);
        right[a] -= i;
        right[b] += i;
      } else if (kind === 'C') {
        pair(c, slots, p.value!);
        if (rate === 0) pair(g, slots, LEAK);
        else {
          const past = state.get(element.name);
          const i = rate * p.value! * (past?.v ?? 0) + (trap ? (past?.i ?? 0) : 0);
          right[a] += i;
          right[b] -= i;
        }
      } else {
        g[slots[0]] += 1;
        g[slots[1]] -= 1;
        g[slots[2]] += 1;
        g[slots[3]] -= 1;
        if (kind === 'V') right[branch] = src * waveAt(p.wave, t);
        else if (kind === 'E') {
          g[slots[4]] -= p.gain!;
          g[slots[5]] += p.gain!;
        } else {
          c[slots[4]] -= p.value!;
          for (const { m, slot } of couplings) c[slot] -= m.m;
          if (rate === 0) g[slots[4]] -= WIRE;
          else {
            const past = state.get(element.name);
            let flux = p.value! * (past?.i ?? 0);
            for (const coupling of couplings) flux += coupling.m.m * (state.get(coupling.with)?.i ?? 0);
            right[branch] = -rate * flux - (trap ? (past?.v ?? 0) : 0);
          }
        }
      }
    }
    for (const { name, cell } of this.#devices) {
      cell.state = state.get(name) ?? {};
      cell.state.flips = 0;
      cell.state.now = cell.state.on;
      state.set(name, cell.state);
    }
  }

  /// The equations at one guess.
  #add(x: Float64Array): void {
    const sums = this.#sums;
    sums.g.set(this.#g);
    sums.c.set(this.#c);
    sums.right.set(this.#right);
    sums.x.set(x);
    for (const { device, cell } of this.#devices) {
      cell.state.lim = false;
      device.stamp(sums, cell);
    }
  }

  /// Takes a solved point into the history, so that the next step starts from it. At rest no charge moves.
  accept(x: Float64Array, { h, trap = false, state }: Pick<Context, 'h' | 'trap' | 'state'>): void {
    const rate = h > 0 ? (trap ? 2 : 1) / h : 0;
    const voltage = (at: number) => (at === this.index.size ? 0 : x[at]);
    for (const { element, a, b, branch } of this.#stores) {
      let past = state.get(element.name);
      if (!past) state.set(element.name, (past = { v: 0, i: 0 }));
      const v = voltage(a) - voltage(b);
      if (element.kind === 'L') past.i = x[branch];
      else past.i = rate * element.p.value! * (v - (past.v ?? 0)) - (trap ? (past.i ?? 0) : 0);
      past.v = v;
    }
    for (const { device, cell } of this.#devices) {
      const past = cell.state;
      const q = device.charges(cell.p, (m, n) => voltage(cell.at[m]) - voltage(cell.at[n]));
      if (!q.length) continue;
      past.iq = q.map((charge, k) => (rate ? rate * (charge - (past.q?.[k] ?? charge)) - (trap ? (past.iq?.[k] ?? 0) : 0) : 0));
      past.q = q;
    }
  }

  /// What is stored at a solution, for judging steps: volts on capacitors, amperes in inductors, charges of devices.
  stored(x: Float64Array): Float64Array<ArrayBuffer> {
    const voltage = (at: number) => (at === this.index.size ? 0 : x[at]);
    const values = new Float64Array(this.noise.length);
    let k = 0;
    for (const { a, b, branch, element } of this.#stores) values[k++] = element.kind === 'L' ? x[branch] : voltage(a) - voltage(b);
    for (const { device, cell } of this.#devices) {
      for (const q of device.charges(cell.p, (m, n) => voltage(cell.at[m]) - voltage(cell.at[n]))) values[k++] = q;
    }
    return values;
  }

  /// Copies of the devices' histories, to go back to when a step is given up.
  keep(): () => void {
    const copies = this.#devices.map(({ cell }) => ({ ...cell.state }));
    return () => this.#devices.forEach(({ cell }, i) => void Object.assign(cell.state, { on: undefined, vj: undefined }, copies[i]));
  }

  /// The small-signal equations at a point at rest: conductances and capacitances by row and column.
  linearised(x: Float64Array, context: Context): { row: number; col: number; g: number; c: number }[] {
    this.#begin({ ...context, h: 0 });
    this.#add(x);
    return this.#matrix.entries().map(({ row, col, slot }) => ({ row, col, g: this.#sums.g[slot], c: this.#sums.c[slot] }));
  }
}
