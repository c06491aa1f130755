/// A circuit over time: trapezoidal steps as long as the accuracy allows, ending wherever a source bends, a block
/// switches or a sample is due. The first step after such a bend is a short one by backward Euler, which does not ring.

import type { Circuit } from './circuit';
import type { State } from './elements';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import type { Solution, System } from './system';
import { nextBend } from './waves';

export interface TransientOptions {
  tstop: number;
  tstep: number; // between samples; steps may be shorter
  uic?: boolean; // start from the elements' initial conditions, not from the operating point
}

export interface Transient {
  ok: boolean;
  t: number[];
  v: Record<string, number[]>;
  i: Record<string, number[]>;
  problems: Problem[];
}

/// Fewer steps than this over the whole run would pass over things that happen between them.
const LEAST_STEPS = 50;
/// And this many over a period of the fastest sine.
const STEPS_PER_PERIOD = 40;
const MOST_SAMPLES = 10_000_000;

export function transient(circuit: Circuit, system: System, options: TransientOptions, state: State, start: Solution & { problems: Problem[] }): Transient {
  const { tstop, tstep } = options;
  const { index } = system;
  const { opts, blocks } = circuit;
  const result: Transient = { ok: false, t: [], v: {}, i: {}, problems: start.problems };
  const stop = (code: string, text: string) => ({ ...result, problems: [...result.problems, problem(code, text)] });
  if (!(tstop > 0) || !(tstep > 0) || !(tstop / tstep < MOST_SAMPLES)) return stop('circuit.time', msg('wjem.power.time'));
  if (!start.ok) return result;

  const waves = circuit._els!.flatMap(({ p }) => (p.wave ? [p.wave] : []));
  const fastest = Math.max(0, ...waves.map(({ sin }) => sin?.freq ?? 0));
  const longest = Math.min(tstep, tstop / LEAST_STEPS, fastest > 0 ? 1 / (STEPS_PER_PERIOD * fastest) : Infinity);
  const shortest = longest * 1e-12;
  const together = longest * 1e-9; // times closer than this are one

  let { x } = start;
  const vf = (node: string) => (index.map.has(node) ? x[index.map.get(node)! - 1] : 0);
  const cf = (name: string) => (index.br.has(name) ? x[index.br.get(name)!] : 0);
  const columns = [
    ...Array.from(index.map, ([node, number]): [number[], number] => [(result.v[node] = []), number - 1]),
    ...Array.from(index.br, ([name, at]): [number[], number] => [(result.i[name] = []), at]),
  ];
  const sample = (t: number) => {
    result.t.push(t);
    for (const [column, at] of columns) column.push(x[at]);
  };
  const nextBendAfter = (t: number) => waves.reduce((soonest, wave) => Math.min(soonest, nextBend(wave, t + together)), Infinity);

  const error = new StepError(system, 10 * opts.reltol, x);
  let t = 0;
  let h = longest / 100;
  let fresh = true; // no smooth past to build on
  let bend = nextBendAfter(-together);
  sample(0);
  for (let samples = 1; t < tstop - together; ) {
    const due = Math.min(samples * tstep, tstop);
    if (fresh) h = Math.max(Math.min(h, (bend - t) / 10, longest / 100), shortest);
    // two even steps in place of a long one and a tiny rest
    const left = Math.min(due, bend) - t;
    const step = left <= h * 1.001 ? left : left < 2 * h ? left / 2 : h;
    const trap = !fresh;
    const back = system.keep();
    const point = system.newton(x, { t: t + step, h: step, trap, gmin: opts.gmin, state }, opts);
    const growth = point.ok ? error.growth(point.x, step, fresh) : 0;
    // a switch is to flip at its time, not somewhere in a long step
    const late = system.flipped && step > longest / 100;
    if (!point.ok || late || (growth < 0.9 && step > shortest * 10)) {
      back();
      h = step * (point.ok && !late ? Math.max(growth, 0.1) : 0.125);
      if (h < shortest) return stop('circuit.no-convergence', msg('wjem.circuit.stopped', { t }));
      continue;
    }
    x = point.x;
    t = step === left ? Math.min(due, bend) : t + step;
    system.accept(x, { h: step, trap, state });
    error.accept(step);
    h = Math.min(step * growth, 2 * Math.max(step, h), longest);
    fresh = system.flipped;
    for (const block of blocks) if (block.step(t, vf, cf, step)) fresh = true;
    if (fresh || t >= bend - together) {
      fresh = true;
      error.restart();
      bend = nextBendAfter(t);
    }
    if (t >= due - together) {
      sample(due);
      samples++;
    }
  }
  return { ...result, ok: true };
}

/// How far what is stored in capacitors, inductors and devices goes astray in a step, judged by how the last points
/// bend: h³/12 · the third derivative for the trapezoidal rule, h²/2 · the second for backward Euler.
class StepError {
  readonly #system: System;
  readonly #reltol: number;
  readonly #peaks: Float64Array;
  #past: Float64Array[]; // the last points, newest first
  #steps: number[] = []; // between them
  #now: Float64Array;

  constructor(system: System, reltol: number, start: Float64Array) {
    this.#system = system;
    this.#reltol = reltol;
    this.#now = system.stored(start);
    this.#past = [this.#now];
    this.#peaks = this.#now.map(Math.abs);
  }

  /// By how much the step might have been longer; below 1 it was too long, and Infinity says that nothing is known.
  growth(x: Float64Array, step: number, euler: boolean): number {
    const now = (this.#now = this.#system.stored(x));
    const { noise } = this.#system;
    const [h1, h2] = this.#steps;
    const [p1, p2, p3] = this.#past;
    if (!p2 || (!p3 && !euler)) return Infinity;
    let worst = 0;
    for (let k = 0; k < now.length; k++) {
      const allowed = this.#reltol * Math.max(this.#peaks[k], Math.abs(now[k])) + noise[k];
      const slope = (p1[k] - p2[k]) / h1;
      const second = ((now[k] - p1[k]) / step - slope) / (step + h1); // half the second derivative
      let error = Math.abs(second) * step * step;
      if (!euler) {
        const third = (second - (slope - (p2[k] - p3[k]) / h2) / (h1 + h2)) / (step + h1 + h2); // a sixth of the third
        error = (Math.abs(third) * step ** 3) / 2;
      }
      if (error > worst * allowed) worst = error / allowed;
    }
    return worst === 0 ? Infinity : worst ** (euler ? -1 / 2 : -1 / 3);
  }

  accept(step: number): void {
    this.#steps = [step, this.#steps[0]];
    this.#past = [this.#now, ...this.#past.slice(0, 2)];
    for (let k = 0; k < this.#now.length; k++) this.#peaks[k] = Math.max(this.#peaks[k], Math.abs(this.#now[k]));
  }

  restart(): void {
    this.#past.length = 1;
  }
}
