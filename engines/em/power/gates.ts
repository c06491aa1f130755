/// The signals that open and close the switches of a converter.

export interface PulseTrain {
  period: number;
  duty: number;
  delay?: number;
  invert?: boolean;
}

/// Always on or off, flipped at listed times, or a pulse train.
export type Gate = boolean | { times: readonly number[]; on0?: boolean } | PulseTrain | undefined;

export function gateAt(gate: Gate, t: number): boolean {
  if (gate === undefined || typeof gate === 'boolean') return gate ?? false;
  if ('times' in gate) {
    const flips = gate.times.findIndex((time) => time > t);
    return (gate.on0 ?? false) !== ((flips < 0 ? gate.times.length : flips) % 2 === 1);
  }
  const { period, duty, delay = 0, invert = false } = gate;
  const phase = (((t - delay) / period) % 1 + 1) % 1;
  return phase < duty - 1e-12 !== invert;
}

/// When the gate changes next, or null.
export function nextGateEdge(gate: Gate, t: number): number | null {
  if (gate === undefined || typeof gate === 'boolean') return null;
  if ('times' in gate) return gate.times.find((time) => time > t * (1 + 1e-15) + 1e-18) ?? null;
  const { period, duty, delay = 0 } = gate;
  if (!(period > 0 && duty > 0 && duty < 1)) return null;
  const k = Math.floor((t - delay) / period);
  const edges = [k, k + duty, k + 1, k + 1 + duty].map((count) => delay + count * period);
  return edges.find((edge) => edge > t + period * 1e-12) ?? null;
}

/// Whether the gate is on from t up to its next edge. Read in between, where no rounding can mistake it.
export function gateFrom(gate: Gate, t: number): boolean {
  const edge = nextGateEdge(gate, t);
  if (edge !== null) return gateAt(gate, (t + edge) / 2);
  return gateAt(gate, gate && typeof gate === 'object' && 'period' in gate ? (gate.delay ?? 0) + gate.period / 2 : Infinity);
}
