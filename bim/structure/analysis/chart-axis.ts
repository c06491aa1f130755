/// What the axes of a chart say, and which points of a long series are drawn.

export interface ChartAxis {
  lo: number;
  hi: number;
  ticks: number[];
}

/// Round ends and steps.
export function nice(lo: number, hi: number, n = 5): ChartAxis {
  // Equal ends would make the step zero and its logarithm infinite, so 3 to 3 becomes 3 to 4.
  const top = hi > lo ? hi : lo + 1;
  const raw = (top - lo) / n;
  const p = 10 ** Math.floor(Math.log10(raw));
  const f = raw / p;
  // For 0 to 37 in 5 parts, raw is 7.4 and p is 1, so the step is 10 and the ticks run from 0 to
  // 40.
  const step = p * (f < 1.5 ? 1 : f < 3 ? 2 : f < 7 ? 5 : 10);
  const [from, to] = [Math.floor(lo / step) * step, Math.ceil(top / step) * step];
  const ticks: number[] = [];
  // Each tick is multiplied out, not summed, so rounding does not pile up; one that is nearly zero
  // becomes exactly 0.
  for (let k = 0; from + k * step <= to + step * 1e-9; k++) ticks.push(Math.abs(from + k * step) < step * 1e-9 ? 0 : from + k * step);
  return { lo: from, hi: to, ticks };
}

/// At most n points; every peak stays.
export function thin(xs: ArrayLike<number>, ys: ArrayLike<number>, n = 900): [x: number, y: number][] {
  const { length } = ys;
  if (length <= n) return Array.from({ length }, (_, k) => [xs[k], ys[k]]);
  // Every stretch gives two points, its lowest and highest: 1800 values with n = 900 make 450
  // stretches of 4.
  const step = length / (n / 2);
  const kept: [number, number][] = [];
  for (let a = 0; a < length - 1e-9; a += step) {
    const [from, to] = [Math.floor(a), Math.min(length, Math.floor(a + step))];
    let [low, high] = [from, from];
    for (let k = from; k < to; k++) {
      if (ys[k] < ys[low]) low = k;
      if (ys[k] > ys[high]) high = k;
    }
    for (const k of [Math.min(low, high), Math.max(low, high)]) kept.push([xs[k], ys[k]]);
  }
  return kept;
}

export function fmt(value: number): string {
  const size = Math.abs(value);
  return size >= 1000 || (size > 0 && size < 0.01) ? value.toExponential(1) : String(Number(value.toFixed(3)));
}
