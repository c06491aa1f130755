/// The control loop of a converter: its averaged response from duty to output, and the compensator that closes it.

import type { Complex } from '../circuit/circuit';
import type { StageValues } from './stages';

export interface AveragedModel {
  poles: Complex[]; // rad/s
  response(f: number): Complex; // output volts per unit of duty, at a frequency in hertz
}

/// Small changes around an operating point in continuous conduction. `esr` is the output capacitor's resistance.
export function averaged(kind: 'buck' | 'boost' | 'buck-boost', { vin, l, c, r, duty, esr = 0 }: Pick<StageValues, 'vin' | 'l' | 'c' | 'r' | 'duty'> & { esr?: number }): AveragedModel {
  const off = kind === 'buck' ? 1 : 1 - duty; // the share of the period in which the inductor feeds the output
  const gain = kind === 'buck' ? vin : (kind === 'boost' ? vin : -vin) / off ** 2;
  const early = kind === 'buck' ? 0 : ((kind === 'boost' ? 1 : duty) * l) / (r * off ** 2); // the right half-plane zero
  // 1 + a·s + b·s²
  const a = l / (r * off ** 2) + esr * c;
  const b = (l * c) / off ** 2;
  const inside = a * a - 4 * b;
  const poles: Complex[] =
    inside < 0
      ? [[-a / (2 * b), Math.sqrt(-inside) / (2 * b)], [-a / (2 * b), -Math.sqrt(-inside) / (2 * b)]]
      : [[(-a + Math.sqrt(inside)) / (2 * b), 0], [(-a - Math.sqrt(inside)) / (2 * b), 0]];
  return {
    poles,
    response(f) {
      const w = 2 * Math.PI * f;
      const above = times([gain, -gain * early * w], [1, esr * c * w]);
      return over(above, [1 - b * w * w, a * w]);
    },
  };
}

export interface Compensator {
  k: number;
  zeros: number[]; // hertz
  poles: number[];
  integrator: boolean;
}

/// The compensator's response by frequency.
export function compensator({ k = 1, zeros = [], poles = [], integrator = false }: Partial<Compensator> = {}): (f: number) => Complex {
  return (f) => {
    let h: Complex = [k, 0];
    for (const zero of zeros) h = times(h, [1, f / zero]);
    for (const pole of poles) h = over(h, [1, f / pole]);
    return integrator ? over(h, [0, 2 * Math.PI * f]) : h;
  };
}

/// Two zeros below the power stage's resonance and two poles above the crossover `fc`, where the loop's gain is 1.
/// `vm` is the height of the modulator's ramp, `hf` the gain of the feedback.
export function typeIII(model: AveragedModel, { fc, vm = 1, hf = 1 }: { fc: number; vm?: number; hf?: number }): Compensator {
  const f0 = Math.hypot(...model.poles[0]) / (2 * Math.PI);
  const shape = { zeros: [0.35 * f0, 0.35 * f0], poles: [8 * fc, 8 * fc], integrator: true };
  const gain = (Math.hypot(...model.response(fc)) * Math.hypot(...compensator(shape)(fc)) * hf) / vm;
  return { k: 1 / gain, ...shape };
}

const times = ([a, b]: Complex, [c, d]: Complex): Complex => [a * c - b * d, a * d + b * c];

function over([a, b]: Complex, [c, d]: Complex): Complex {
  const size = c * c + d * d;
  return [(a * c + b * d) / size, (b * c - a * d) / size];
}
