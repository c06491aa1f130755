/// What a circuit is made of. Node "0" is ground.

import type { Wave } from './waves';

/// How many nodes each kind has: resistor, capacitor, inductor, voltage and current source, diode, bipolar and
/// field-effect transistor, the voltage and the current source that a voltage controls, and the switch.
export const NODE_COUNT = { R: 2, C: 2, L: 2, V: 2, I: 2, D: 2, Q: 3, M: 4, E: 4, G: 4, S: 4 } as const;

export type Kind = keyof typeof NODE_COUNT;

/// Device values beyond the basic ones; those left out leave the device as it is without them.
export const MODEL_KEYS = [
  'rs', 'bv', 'ibv', 'cjo', 'vj', 'm', 'tt', // diode
  'vaf', 'var', 'ikf', 'ikr', 'ise', 'ne', 'isc', 'nc', 'nr', 'cje', 'vje', 'mje', 'tf', 'cjc', 'vjc', 'mjc', 'tr', 'rc', 'rb', 're', // bipolar
  'cgs', 'cgd', 'rd', 'gamma', 'phi', // field-effect, with `rs` too
] as const;

export type ModelKey = 'Is' | 'n' | 'bf' | 'br' | 'kp' | 'vto' | 'lambda' | 'w' | 'l' | (typeof MODEL_KEYS)[number];

export interface Values extends Partial<Record<ModelKey, number>> {
  value?: number; // ohms, farads or henries
  ic?: number; // volts across a capacitor or amperes in an inductor at the start of a run without operating point
  mutual?: { with: string; m: number }[];
  wave?: Wave;
  gain?: number; // of E
  gm?: number; // of G, siemens
  polarity?: 1 | -1; // -1 for PNP and P-channel
  ron?: number; // of S: closed above vt + vh, open below vt - vh
  roff?: number;
  vt?: number;
  vh?: number;
}

export interface Element {
  name: string;
  kind: Kind;
  nodes: string[];
  p: Values;
}

/// What an element remembers between steps.
export interface History {
  v?: number; // across a capacitor or inductor
  i?: number; // through it
  q?: number[]; // charges of a device and their currents; replaced, never changed in place
  iq?: number[];
  lim?: boolean; // a voltage was held back in this iteration, so the solution is not there yet
  vj?: number[]; // controlling voltages of the last iteration
  on?: boolean; // a switch after the last point
  now?: boolean; // and in this iteration
  flips?: number;
}

export type State = Map<string, History>;
