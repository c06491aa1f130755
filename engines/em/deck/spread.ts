/// How much a circuit's results scatter when its parts do: rules give parts a tolerance, and runs draw from it.

import type { Circuit } from '../circuit/circuit';
import type { Element } from '../circuit/elements';
import { msg } from '../messages';
import { Stream } from '../shared/stream';

export interface ToleranceRule {
  match: string; // an element's name, or the letter of a kind
  tol: number; // a fraction of the value
  dist: 'uniform' | 'gauss';
  group?: string; // members go up and down together …
  track?: number; // … to within this fraction of their value
}

export type ReadRule = ToleranceRule | { error: string };

export function parseRules(text: string): ReadRule[] {
  return text
    .split(/[\r\n;]+/)
    .map((rule) => rule.trim())
    .filter((rule) => rule && !/^[#*]/.test(rule))
    .map((rule) => {
      const [match, written = '', ...words] = rule.split(/\s+/);
      const [, digits, percent] = /^([\d.]+)(%?)$/.exec(written) ?? [];
      const tol = Number(digits) / (percent ? 100 : 1);
      if (!Number.isFinite(tol)) return { error: msg('wjem.spread.needs_tolerance', { rule }) };
      const read: ToleranceRule = { match, tol, dist: 'uniform' };
      for (const word of words) {
        if (/^gauss(ian)?$/i.test(word)) read.dist = 'gauss';
        else if (/^uniform$/i.test(word)) read.dist = 'uniform';
        const [, key, value] = /^(group|track)=(.+)$/i.exec(word) ?? [];
        if (key?.toLowerCase() === 'group') read.group = value;
        else if (key && /^[\d.]+$/.test(value) && Number.isFinite(Number(value))) read.track = Number(value);
      }
      return read;
    });
}

export interface SpreadParam {
  name: string; // the element's
  nominal: number;
  tol: number;
  dist: 'uniform' | 'gauss';
  group?: string;
  track?: number;
  element: Element;
}

/// One parameter for each passive part and source that a rule matches; the longest match counts.
export function paramsFromCircuit({ elements }: Circuit, rules: readonly ReadRule[]): SpreadParam[] {
  return elements.flatMap((element): SpreadParam[] => {
    const { name, kind, p } = element;
    if (!'RCLVI'.includes(kind)) return [];
    let best: ToleranceRule | null = null;
    for (const rule of rules) {
      if ('error' in rule || (best && rule.match.length <= best.match.length)) continue;
      const match = rule.match.toLowerCase();
      if (match === name.toLowerCase() || match === name[0].toLowerCase()) best = rule;
    }
    const nominal = (kind === 'V' || kind === 'I' ? p.wave?.dc : p.value) ?? 0;
    if (!best || nominal === 0) return [];
    const { tol, dist, group, track } = best;
    return [{ name, nominal, tol, dist, group, track, element }];
  });
}

export interface SpreadResult {
  runs: number;
  measures: Record<string, { mean: number; sd: number; min: number; max: number; values: number[] }>;
}

const MOST_RUNS = 100_000;

/// Measures the circuit again and again with drawn values, and leaves it as it was.
export function spread(circuit: Circuit, params: readonly SpreadParam[], { n = 100, seed = 1 }: { n?: number; seed?: number }, measure: (circuit: Circuit) => Record<string, number>): SpreadResult {
  const runs = Math.min(Math.max(Math.round(n) || 1, 1), MOST_RUNS);
  const streams = new Map<string, Stream>();
  const draw = (name: string, dist: SpreadParam['dist']) => {
    let stream = streams.get(name);
    if (!stream) streams.set(name, (stream = new Stream(seed, name)));
    return dist === 'gauss' ? bell(stream) : 2 * stream.next() - 1;
  };
  const found: Record<string, number[]> = {};
  // coupled coils keep their factor, not their mutual inductance
  const byName = new Map(circuit.elements.map((element) => [element.name, element]));
  const couplings = circuit.elements.flatMap(({ kind, p }) => {
    return (kind === 'L' && p.mutual ? p.mutual : []).map((coupling) => {
      const other = byName.get(coupling.with)!.p;
      return { coupling, m: coupling.m, p, other, k: coupling.m / Math.sqrt(p.value! * other.value!) };
    });
  });
  const set = ({ element, nominal }: SpreadParam, factor: number) => {
    const { p, kind } = element;
    if (kind === 'V' || kind === 'I') p.wave = { ...p.wave, dc: nominal * factor };
    else p.value = nominal * factor;
  };
  try {
    for (let run = 0; run < runs; run++) {
      const shared = new Map<string, number>();
      for (const param of params) {
        const { name, tol, dist, group, track = 0 } = param;
        if (group === undefined) {
          set(param, 1 + tol * draw(name, dist));
          continue;
        }
        const common = shared.get(group) ?? draw(`group ${group}`, dist);
        shared.set(group, common);
        set(param, 1 + tol * common + (track ? track * draw(name, dist) : 0));
      }
      for (const { coupling, p, other, k } of couplings) coupling.m = k * Math.sqrt(p.value! * other.value!);
      for (const [name, value] of Object.entries(measure(circuit))) (found[name] ??= []).push(value);
    }
  } finally {
    for (const param of params) set(param, 1);
    for (const { coupling, m } of couplings) coupling.m = m;
  }
  const measures = Object.entries(found).map(([name, values]) => {
    const mean = values.reduce((sum, value) => sum + value, 0) / values.length;
    const squares = values.reduce((sum, value) => sum + (value - mean) ** 2, 0);
    const [min, max] = values.reduce(([low, high], value) => [Math.min(low, value), Math.max(high, value)], [Infinity, -Infinity]);
    return [name, { mean, sd: Math.sqrt(squares / Math.max(values.length - 1, 1)), min, max, values }];
  });
  return { runs, measures: Object.fromEntries(measures) };
}

/// A bell curve whose third standard deviation is the tolerance; what lies beyond was sorted out by the maker.
function bell(stream: Stream): number {
  for (;;) {
    const value = (Math.sqrt(-2 * Math.log(1 - stream.next())) * Math.cos(2 * Math.PI * stream.next())) / 3;
    if (Math.abs(value) <= 1) return value;
  }
}
