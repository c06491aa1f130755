/// The classic converters, from their typed values.

import { Converter } from './converter';

interface Resistances {
  ron?: number; // of a closed switch or diode
  roff?: number;
}

export interface StageValues extends Resistances {
  vin: number;
  l: number;
  c: number;
  r: number; // load
  f: number; // switching frequency
  duty: number;
  vf?: number; // drop of the diode
}

/**
 * Shared start of the converters here. `ron` and `roff` are copied only when given, because
 * Object.assign would also copy an undefined over what opts already holds; `vf` is set in any
 * case, to 0 when absent.
 */
function stage(name: string, { ron, roff, vf = 0 }: Resistances & { vf?: number }): Converter {
  const converter = new Converter(name);
  Object.assign(converter.opts, { vf, ...(ron !== undefined && { ron }), ...(roff !== undefined && { roff }) });
  return converter;
}

/**
 * Without a delay the pulse is on from t = 0. At f = 50 000 and duty 0.4 the period is 20 µs, of
 * which the first 8 µs are on.
 */
const pulses = ({ f, duty }: StageValues) => ({ gate: { period: 1 / f, duty } });

/// `rl` is the resistance of the inductor.
export function buck(values: StageValues & { rl?: number }): Converter {
  const { vin, l, c, r, rl = 0 } = values;
  const converter = stage('buck', values).V('Vin', 'in', '0', vin).SW('S1', 'in', 'sw', pulses(values)).D('D1', '0', 'sw');
  // A resistance above 0 needs the extra node 'lx' between inductor and resistor; otherwise the
  // inductor goes straight to 'out' and no resistor of 0 ohms enters the circuit.
  if (rl > 0) converter.L('L1', 'sw', 'lx', l).R('RL', 'lx', 'out', rl);
  else converter.L('L1', 'sw', 'out', l);
  return converter.C('C1', 'out', '0', c).R('Rload', 'out', '0', r);
}

export function boost(values: StageValues): Converter {
  const { vin, l, c, r } = values;
  // The closed switch ties 'sw' to ground and the inductor current builds up; once it opens, that
  // current goes on through the diode to 'out'.
  const converter = stage('boost', values).V('Vin', 'in', '0', vin).L('L1', 'in', 'sw', l).SW('S1', 'sw', '0', pulses(values));
  return converter.D('D1', 'sw', 'out').C('C1', 'out', '0', c).R('Rload', 'out', '0', r);
}

/// The output is negative.
export function buckBoost(values: StageValues): Converter {
  const { vin, l, c, r } = values;
  // The inductor current runs from 'sw' to ground. With the switch open it is drawn through the
  // diode out of 'out', which pulls that node below ground.
  const converter = stage('buck-boost', values).V('Vin', 'in', '0', vin).SW('S1', 'in', 'sw', pulses(values)).L('L1', 'sw', '0', l);
  return converter.D('D1', 'out', 'sw').C('C1', 'out', '0', c).R('Rload', 'out', '0', r);
}

export interface RectifierValues extends Resistances {
  vm: number; // amplitude
  f: number;
  r: number;
  c?: number;
  l?: number;
  kind?: 'half' | 'bridge';
  vf?: number;
}

export function rectifier(values: RectifierValues): Converter {
  const { vm, f, r, c = 0, l = 0, kind = 'bridge' } = values;
  const converter = stage('rectifier', values);
  const source = { sin: { amp: vm, freq: f } };
  // The half-wave source shares ground with the load. In the bridge it floats between 'ac' and
  // 'acn', and only the diodes tie it to ground.
  if (kind === 'half') converter.V('Vac', 'ac', '0', source).D('D1', 'ac', 'p');
  else converter.V('Vac', 'ac', 'acn', source).D('D1', 'ac', 'p').D('D2', 'acn', 'p').D('D3', '0', 'ac').D('D4', '0', 'acn');
  // Without an inductor there is no node 'out', so capacitor and load sit directly on the diodes'
  // node 'p'.
  const out = l > 0 ? 'out' : 'p';
  if (l > 0) converter.L('L1', 'p', 'out', l);
  if (c > 0) converter.C('C1', out, '0', c);
  return converter.R('Rload', out, '0', r);
}
