/// An analogue circuit: named elements between named nodes, and its operating point, sweeps and transients.

import type { Block } from './digital';
import { NODE_COUNT, type Element, type Kind, type State, type Values } from './elements';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { SparseSystem } from './sparse';
import { indexOf, System, type Context, type Index, type Options, type Solution } from './system';
import { transient, type Transient, type TransientOptions } from './transient';
import type { Wave } from './waves';

/**
 * `x` and `state` cover the inner nodes of expanded devices too, so whoever steps on from them
 * needs an index made from `_expand()`, not from `elements`. `state` is live: later steps write
 * into it.
 */
export interface OperatingPoint {
  ok: boolean;
  v: Record<string, number>; // by node
  i: Record<string, number>; // through V, L and E, from their first node to their second
  x: Float64Array<ArrayBuffer>; // the solution itself and the elements' histories, to step on from
  state: State;
  problems: Problem[];
}

/**
 * `sweep` lists the requested values, while the lists in `v` and `i` end at the last solved one,
 * so they are shorter after a failure.
 */
export interface Sweep {
  ok: boolean;
  sweep: number[];
  v: Record<string, number[]>;
  i: Record<string, number[]>;
  problems: Problem[];
}

export type Complex = [re: number, im: number];

/**
 * Without an operating point `v` and `i` are empty. When one frequency fails they hold the points
 * before it, and `ok` is false.
 */
export interface Response {
  ok: boolean;
  freqs: number[];
  v: Record<string, Complex[]>;
  i: Record<string, Complex[]>;
  problems: Problem[];
}

/// Blocks that have not come to rest after so many rounds never will.
const MOST_PASSES = 100;

export class Circuit {
  elements: Element[] = [];
  names = new Set<string>();
  blocks: Block[] = [];
  opts: Options = { maxIter: 100, reltol: 1e-4, vntol: 1e-6, abstol: 1e-12, gmin: 1e-12 };
  /// The expanded elements that are being solved; who steps a circuit by hand sets them.
  _els: Element[] | null = null;
  #system: { elements: readonly Element[]; system: System } | null = null;

  /**
   * The checks come before any change, so a refused element leaves the circuit as it was. Node
   * numbers become strings, which makes 0 and '0' one node. `p` is kept by reference, and `K` and
   * `dc` write into it.
   */
  add(name: string, kind: Kind, nodes: readonly (string | number)[], p: Values = {}): this {
    if (!Object.hasOwn(NODE_COUNT, kind)) throw new Error(`unknown element kind ${kind}`);
    if (this.names.has(name)) throw new Error(`duplicate element name ${name}`);
    if (nodes.length !== NODE_COUNT[kind]) throw new Error(`${name}: ${kind} needs ${NODE_COUNT[kind]} nodes`);
    this.names.add(name);
    this.elements.push({ name, kind, nodes: nodes.map(String), p });
    return this;
  }

  R(name: string, a: string, b: string, ohms: number): this {
    return this.add(name, 'R', [a, b], { value: ohms });
  }

  C(name: string, a: string, b: string, farads: number): this {
    return this.add(name, 'C', [a, b], { value: farads });
  }

  L(name: string, a: string, b: string, henries: number): this {
    return this.add(name, 'L', [a, b], { value: henries });
  }

  V(name: string, plus: string, minus: string, wave: Wave): this {
    return this.add(name, 'V', [plus, minus], { wave });
  }

  I(name: string, from: string, to: string, wave: Wave): this {
    return this.add(name, 'I', [from, to], { wave });
  }

  D(name: string, anode: string, cathode: string, model: Values = {}): this {
    return this.add(name, 'D', [anode, cathode], model);
  }

  /// Couples two inductors by a factor.
  K(l1: string, l2: string, k: number): this {
    const [first, second] = [l1, l2].map((name) => this.elements.find((element) => element.name === name && element.kind === 'L'));
    if (!first || !second || first === second) throw new Error(msg('wjem.k.two_inductors'));
    // Written as a negation so that NaN is refused too. At |k| = 1, m² would equal L1 · L2 and the
    // pair's inductance matrix could not be inverted.
    if (!(Math.abs(k) < 1)) throw new Error(msg('wjem.k.range'));
    const m = k * Math.sqrt(first.p.value! * second.p.value!);
    (first.p.mutual ??= []).push({ with: l2, m });
    (second.p.mutual ??= []).push({ with: l1, m });
    return this;
  }

  addBlock(block: Block): this {
    this.blocks.push(block);
    return this;
  }

  // ----------------------------------------------------------------------------------------------

  op(): OperatingPoint {
    return this.#analyse((index) => {
      const state: State = new Map();
      const { ok, x, problems } = this.#rest(index, state, new Float64Array(index.size));
      const { v, i } = this.#read(index, x);
      return { ok, v, i, x, state, problems };
    });
  }

  /// The operating point at each value of a source, each solved from the one before.
  dc(source: string, values: readonly number[]): Sweep {
    const swept = this.elements.find(({ name, kind }) => name === source && (kind === 'V' || kind === 'I'));
    const result: Sweep = { ok: true, sweep: [...values], v: {}, i: {}, problems: [] };
    if (!swept) return { ...result, ok: false, problems: [problem('circuit.no-source', msg('wjem.circuit.no_source', { source }))] };
    const own = swept.p.wave;
    try {
      return this.#analyse((index) => {
        for (const node of index.map.keys()) result.v[node] = [];
        for (const name of index.br.keys()) result.i[name] = [];
        let state: State = new Map();
        let x = new Float64Array(index.size);
        for (const value of values) {
          // The expanded elements share their `p` with the user's, so setting the wave here
          // reaches the solver. The finally block puts the source's own wave back, after a failure
          // or a throw as well.
          swept.p.wave = { dc: value };
          let point = this.#settle(index, x, { h: 0, gmin: this.opts.gmin, state });
          // The second try starts from zero with empty histories and a leak of 1e-9, stronger than
          // the default 1e-12. The new map stays in use for the values that follow.
          if (!point.ok) point = this.#settle(index, new Float64Array(index.size), { h: 0, gmin: 1e-9, state: (state = new Map()) });
          if (!point.ok) {
            result.ok = false;
            result.problems.push(problem('circuit.no-convergence', msg('wjem.circuit.sweep_stopped', { source, value }), { element: source }));
            break;
          }
          x = point.x;
          const { v, i } = this.#read(index, x);
          for (const [node, list] of Object.entries(result.v)) list.push(v[node]);
          for (const [name, list] of Object.entries(result.i)) list.push(i[name]);
        }
        return result;
      });
    } finally {
      swept.p.wave = own;
    }
  }

  /// The response to the sources' `ac` around the operating point.
  ac(freqs: readonly number[]): Response {
    return this.#analyse((index) => {
      const result: Response = { ok: false, freqs: [...freqs], v: {}, i: {}, problems: [] };
      const state: State = new Map();
      const rest = this.#rest(index, state, new Float64Array(index.size));
      result.problems = rest.problems;
      if (!rest.ok) return result;
      const { size } = index;
      const entries = this.#solver(index).linearised(rest.x, { h: 0, gmin: this.opts.gmin, state });
      // (g + jωc)(re + j im) as one real system of twice the size
      const system = new SparseSystem(2 * size);
      // Each entry fills four places, because (g + jb)(re + j im) = (g·re − b·im) + j(b·re +
      // g·im). The first two take g for the real and the imaginary rows, the third takes -b and
      // the fourth b, which tie the halves together.
      const slots = entries.map(({ row, col }) => [
        system.slot(row, col), system.slot(row + size, col + size), system.slot(row, col + size), system.slot(row + size, col),
      ]);
      // Has to follow the `slot` calls, which settle how many values there are.
      system.values = new Float64Array(system.slots);
      const right = this.#excitation(index);
      for (const node of index.map.keys()) result.v[node] = [];
      for (const name of index.br.keys()) result.i[name] = [];
      for (const freq of freqs) {
        entries.forEach(({ g, c }, k) => {
          // The values are assigned, not added, so this relies on `entries` naming each pair of
          // row and column once. As an example, 1 µF at 1 kHz gives b = 6.28e-3.
          const b = 2 * Math.PI * freq * c;
          [system.values[slots[k][0]], system.values[slots[k][1]], system.values[slots[k][2]], system.values[slots[k][3]]] = [g, g, -b, b];
        });
        if (!system.factor()) {
          result.problems.push(problem('circuit.singular', msg('wjem.circuit.singular_at', { freq })));
          return result;
        }
        const x = system.solve(right);
        for (const [node, number] of index.map) result.v[node].push([x[number - 1], x[number - 1 + size]]);
        for (const [name, at] of index.br) result.i[name].push([x[at], x[at + size]]);
      }
      return { ...result, ok: true };
    });
  }

  /**
   * Real parts go into the first half and imaginary parts into the second: mag 2 at a phase of 90
   * degrees gives 0 and 2. A source without `ac` adds nothing, which leaves a voltage source as a
   * short and a current source as open.
   */
  #excitation({ map, br, size }: Index): Float64Array {
    const right = new Float64Array(2 * size);
    for (const { name, kind, nodes, p } of this._els!) {
      if ((kind !== 'V' && kind !== 'I') || !p.wave?.ac) continue;
      const { mag, phase } = p.wave.ac;
      const angle = ((phase || 0) * Math.PI) / 180;
      const add = (at: number, sign: number) => {
        right[at] += sign * mag * Math.cos(angle);
        right[at + size] += sign * mag * Math.sin(angle);
      };
      // A voltage source sets the right side of its own branch equation. A current source takes
      // from its first node and gives to its second, and nodes absent from the map are left out.
      if (kind === 'V') add(br.get(name)!, 1);
      else nodes.forEach((node, k) => map.has(node) && add(map.get(node)! - 1, k ? 1 : -1));
    }
    return right;
  }

  /// Voltages and currents from 0 to `tstop`, one sample every `tstep`.
  tran(options: TransientOptions): Transient {
    return this.#analyse((index) => {
      const state: State = new Map();
      const nothing = new Float64Array(index.size);
      // The time 0 gives the sources the values their waves have at that moment, where `op` passes
      // no time and gets their values at rest. Both ways fill `state`, from which `transient` goes
      // on.
      const start = options.uic ? this.#released(index, state, nothing, options.tstep) : this.#rest(index, state, nothing, 0);
      return transient(this, this.#solver(index), options, state, start);
    });
  }

  // ------------------------------------------------------------------------------- for live stepping

  /// The elements that the solver steps: devices with series resistances get real resistors on inner nodes.
  _expand(): Element[] {
    const tags: Partial<Record<Kind, [tag: string, terminal: number, key: 'rs' | 'rc' | 'rb' | 're' | 'rd'][]>> = {
      D: [['k', 1, 'rs']],
      Q: [['c', 0, 'rc'], ['b', 1, 'rb'], ['e', 2, 're']],
      M: [['d', 0, 'rd'], ['s', 2, 'rs']],
    };
    return this.elements.flatMap((element) => {
      const { name, kind, p } = element;
      // A missing resistance is undefined, and `undefined > 0` is false, so absent and zero values
      // both leave the terminal where it is.
      const series = (tags[kind] ?? []).filter(([, , key]) => p[key]! > 0);
      if (!series.length) return [element];
      const nodes = [...element.nodes];
      const resistors = series.map(([tag, terminal, key]): Element => {
        const inner = `${name}#${tag}`;
        const resistor: Element = { name: `${name}#r${tag}`, kind: 'R', nodes: [inner, nodes[terminal]], p: { value: p[key] } };
        // Must come after the resistor is built, which needs the outer node that is replaced here.
        // `nodes` is a copy, so the user's element keeps its own.
        nodes[terminal] = inner;
        return resistor;
      });
      return [{ ...element, nodes }, ...resistors];
    });
  }

  _index(): Index {
    return indexOf(this._els ?? this.elements);
  }

  /**
   * Solves without accepting, but the devices still write their limited voltages into
   * `context.state`, so a caller that drops the result has to restore the histories.
   */
  _newton(index: Index, start: ArrayLike<number>, context: Context): Solution {
    return this.#solver(index).newton(start, context, this.opts);
  }

  /// Takes a solved point into the elements' histories.
  _accept(index: Index, x: Float64Array, context: Pick<Context, 'h' | 'trap' | 'state'>): void {
    this.#solver(index).accept(x, context);
  }

  // ----------------------------------------------------------------------------------------------

  #solver(index: Index): System {
    const elements = this._els ?? this.elements;
    // Both are compared by identity. Stepping by hand therefore needs the same element array and
    // the same index throughout; with another object the System is built again.
    if (this.#system?.elements !== elements || this.#system.system.index !== index) this.#system = { elements, system: new System(elements, index) };
    return this.#system.system;
  }

  /**
   * Runs one analysis on a freshly expanded list with the blocks reset. `_els` is set before
   * `_index` is called, since that reads it, and is put back even after a throw, so a circuit
   * being stepped by hand keeps its list.
   */
  #analyse<T>(work: (index: Index) => T): T {
    const kept = this._els;
    this._els = this._expand();
    for (const block of this.blocks) block.reset();
    try {
      return work(this._index());
    } finally {
      this._els = kept;
    }
  }

  #read({ map, br }: Index, x: Float64Array): { v: Record<string, number>; i: Record<string, number> } {
    const v = Object.fromEntries(Array.from(map, ([node, number]) => [node, x[number - 1]]));
    return { v, i: Object.fromEntries(Array.from(br, ([name, at]) => [name, x[at]])) };
  }

  /// One point at rest, solved again until no block changes anything any more.
  #settle(index: Index, start: ArrayLike<number>, context: Context): Solution & { restless?: true } {
    let point = this._newton(index, start, context);
    // Both readers look at `point` when they are called, so after another solve the blocks see the
    // new values.
    const vf = (node: string) => (index.map.has(node) ? point.x[index.map.get(node)! - 1] : 0);
    const cf = (name: string) => (index.br.has(name) ? point.x[index.br.get(name)!] : 0);
    for (let pass = 0; point.ok; pass++) {
      let changed = false;
      for (const block of this.blocks) if (block.settle(vf, cf, pass)) changed = true;
      if (!changed) break;
      // The point still counts as solved here, although the blocks have moved on since. `#rest`
      // turns the mark into a warning and does not try its ramps.
      if (pass === MOST_PASSES) return { ...point, restless: true };
      point = this._newton(index, point.x, context);
    }
    return point;
  }

  /// The point at which a run starts from its initial conditions: over a step this short nothing stored moves.
  #released(index: Index, state: State, start: ArrayLike<number>, tstep: number): Solution & { problems: Problem[] } {
    // Capacitors start from their voltage and inductors from their current, 0 where no `ic` is
    // given. The step that follows is a billionth of `tstep`, 1e-13 s for 1e-4 s, so these values
    // hold while the rest of the circuit settles around them.
    for (const { name, kind, p } of this._els!) {
      if (kind === 'C') state.set(name, { v: p.ic ?? 0, i: 0 });
      if (kind === 'L') state.set(name, { v: 0, i: p.ic ?? 0 });
    }
    const point = this.#settle(index, start, { t: 0, h: tstep * 1e-9, gmin: this.opts.gmin, state });
    this._accept(index, point.x, { h: 0, state });
    return { ...point, problems: point.ok ? [] : [problem('circuit.no-convergence', msg('wjem.circuit.no_start'))] };
  }

  /// The operating point with its histories; with a time, for the sources as they are then. Where Newton's method fails from nothing, leaking junctions or
  /// sources turned up slowly lead the way.
  #rest(index: Index, state: State, start: ArrayLike<number>, t?: number): Solution & { problems: Problem[] } {
    const context = { t, h: 0, gmin: this.opts.gmin, state };
    let point = this.#settle(index, start, context);
    if (point.restless) {
      this._accept(index, point.x, { h: 0, state });
      return { ...point, problems: [problem('circuit.restless', msg('wjem.circuit.restless'), { severity: 'warning' })] };
    }
    if (!point.ok && !point.singular) {
      // Junction voltages left by the failed try would steer the limiting in the next one, so the
      // histories are emptied first.
      state.clear();
      point = this._newton(index, start, { ...context, gmin: 0.01 });
      // Each solution is the start for a tenth of the leak: 1e-2, 1e-3, 1e-4 and so on. The true
      // `gmin` and the blocks come in with `#settle` afterwards.
      for (let gmin = 1e-3; point.ok && gmin > this.opts.gmin; gmin /= 10) point = this._newton(index, point.x, { ...context, gmin });
      if (point.ok) point = this.#settle(index, point.x, context);
    }
    if (!point.ok && !point.singular) {
      state.clear();
      point = this._newton(index, start, { ...context, src: 0 });
      // Success doubles the step and failure quarters it. If every try succeeds, the sources go
      // through 0, 0.1, 0.3, 0.7 and 1.
      for (let [src, step] = [0, 0.1]; point.ok && src < 1 && step > 1e-5; ) {
        const next = Math.min(1, src + step);
        const tried = this._newton(index, point.x, { ...context, src: next });
        if (tried.ok) [point, src, step] = [tried, next, step * 2];
        else step /= 4;
        // Giving up takes over the failed solution. Otherwise the last good point, solved with
        // weaker sources, would pass as the answer.
        if (step <= 1e-5) point = tried;
      }
      if (point.ok) point = this.#settle(index, point.x, context);
    }
    this._accept(index, point.x, { h: 0, state });
    if (point.ok) return { ...point, problems: [] };
    const found = point.singular
      ? problem('circuit.singular', msg('wjem.circuit.singular'))
      : problem('circuit.no-convergence', msg('wjem.circuit.no_rest'));
    return { ...point, problems: [found] };
  }
}
