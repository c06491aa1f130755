/// Typed values with their suffixes, and what sources give over time.

export interface Wave {
  dc?: number;
  ac?: { mag: number; phase: number }; // degrees; for the small-signal analysis
  sin?: { off?: number; amp?: number; freq?: number; delay?: number; damp?: number; phase?: number };
  pulse?: { v1?: number; v2?: number; td?: number; tr?: number; tf?: number; pw?: number; per?: number };
  pwl?: [time: number, value: number][];
}

/// Name, factor and divisor (dividing rounds once, so "2.2u" is the same number as 2.2e-6). Tried in this order,
/// so "meg" and "mil" come before "m".
const SUFFIXES: [string, number, number][] = [
  ['t', 1e12, 1], ['g', 1e9, 1], ['meg', 1e6, 1], ['k', 1e3, 1], ['mil', 254, 1e7],
  ['m', 1, 1e3], ['u', 1, 1e6], ['µ', 1, 1e6], ['n', 1, 1e9], ['p', 1, 1e12], ['f', 1, 1e15],
];

/// A typed number such as "10k", "4.7 µF" or "1e-3"; letters after the suffix are units. NaN for anything else.
export function parseValue(text: string): number {
  const parts = /^\s*([+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)\s*(µ?[a-z]*)\s*$/i.exec(text);
  if (!parts) return NaN;
  const unit = parts[2].toLowerCase().replace('\u03bc', 'µ'); // the Greek letter, which many keyboards give
  const [, times, over] = SUFFIXES.find(([name]) => unit.startsWith(name)) ?? ['', 1, 1];
  return (Number(parts[1]) * times) / over;
}

const EDGE = 1e-12; // of a pulse that is given none

/// What a source gives at a time; without one, what it holds before anything moves.
export function waveAt(wave: Wave | undefined, t?: number | null): number {
  if (!wave) return 0;
  const { sin, pulse, pwl, dc = 0 } = wave;
  if (t === undefined || t === null) return sin ? (sin.off ?? 0) : pulse ? (pulse.v1 ?? 0) : pwl?.length ? pwl[0][1] : dc;
  if (pwl?.length) return pwlAt(pwl, t);
  if (sin) {
    const { off = 0, amp = 0, freq = 0, delay = 0, damp = 0, phase = 0 } = sin;
    const since = t - delay;
    return since < 0 ? off : off + amp * Math.exp(-damp * since) * Math.sin(2 * Math.PI * freq * since + (phase * Math.PI) / 180);
  }
  if (pulse) {
    const { v1 = 0, v2 = 0, td = 0 } = pulse;
    const { rise, fall, width, period } = edges(pulse);
    if (t < td) return v1;
    const since = period === Infinity ? t - td : (t - td) % period;
    if (since < rise) return v1 + ((v2 - v1) * since) / rise;
    if (since < rise + width) return v2;
    return since < rise + width + fall ? v2 + ((v1 - v2) * (since - rise - width)) / fall : v1;
  }
  return dc;
}

function edges({ tr, tf, pw, per }: NonNullable<Wave['pulse']>): { rise: number; fall: number; width: number; period: number } {
  const period = per || Infinity;
  return { rise: tr || EDGE, fall: tf || EDGE, width: pw ?? period, period };
}

function pwlAt(points: readonly [number, number][], t: number): number {
  if (t <= points[0][0]) return points[0][1];
  let [low, high] = [0, points.length]; // the first point after t
  while (low < high) {
    const middle = (low + high) >> 1;
    if (points[middle][0] > t) high = middle;
    else low = middle + 1;
  }
  if (low === points.length) return points[low - 1][1];
  const [[t0, v0], [t1, v1]] = [points[low - 1], points[low]];
  return v0 + ((v1 - v0) * (t - t0)) / (t1 - t0);
}

/// The next time after t at which a source bends; steps must end there. Infinity when there is none.
export function nextBend(wave: Wave | undefined, t: number): number {
  const later = (time: number) => time > t + 1e-14 * Math.abs(t);
  if (wave?.pwl?.length) return wave.pwl.find(([time]) => later(time))?.[0] ?? Infinity;
  if (wave?.sin) return later(wave.sin.delay ?? 0) ? (wave.sin.delay ?? 0) : Infinity;
  if (!wave?.pulse) return Infinity;
  const { td = 0 } = wave.pulse;
  const { rise, fall, width, period } = edges(wave.pulse);
  const bends = [0, rise, rise + width, rise + width + fall];
  const first = period === Infinity ? 0 : Math.max(0, Math.floor((t - td) / period));
  for (const start of period === Infinity ? [td] : [td + first * period, td + (first + 1) * period]) {
    for (const bend of bends) if (bend < period && later(start + bend)) return start + bend;
  }
  return period === Infinity ? Infinity : td + (first + 2) * period;
}
