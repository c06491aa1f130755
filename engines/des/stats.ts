/// Statistics that stay the same size however long a run is.

/// The average over time of a value that changes in steps.
export class TimeAvg {
  v = 0;
  last: number; // when it last changed
  area = 0;
  t0: number;
  max = 0;

  constructor(t = 0) {
    this.last = t;
    this.t0 = t;
  }

  set(v: number, t: number): void {
    this.area += this.v * (t - this.last);
    this.last = t;
    this.v = v;
    if (v > this.max) this.max = v;
  }

  /// Starts again from the present value.
  reset(t: number): void {
    this.area = 0;
    this.last = t;
    this.t0 = t;
    this.max = this.v;
  }

  avg(t: number): number {
    const span = t - this.t0;
    return span > 0 ? (this.area + this.v * (t - this.last)) / span : this.v;
  }

  report(t: number): Level {
    return { average: this.avg(t), max: this.max, now: this.v };
  }
}

export interface Level {
  average: number;
  max: number;
  now: number;
}

/// How many values are kept for the percentiles; later ones count in everything else.
const KEPT = 50_000;

export class Tally {
  n = 0;
  mean = 0;
  min = Infinity;
  max = -Infinity;
  #squares = 0;
  #kept: number[] = [];

  add(x: number): void {
    this.n++;
    // Welford's running mean and sum of squared deviations
    const d = x - this.mean;
    this.mean += d / this.n;
    this.#squares += d * (x - this.mean);
    if (x < this.min) this.min = x;
    if (x > this.max) this.max = x;
    if (this.#kept.length < KEPT) this.#kept.push(x);
  }

  report(): TallyReport {
    const sorted = Float64Array.from(this.#kept).sort();
    const percentile = (p: number) => sorted[Math.min(sorted.length - 1, Math.floor(p * sorted.length))] ?? 0;
    return {
      n: this.n,
      mean: this.mean,
      sd: this.n > 1 ? Math.sqrt(this.#squares / (this.n - 1)) : 0,
      min: this.n ? this.min : 0,
      max: this.n ? this.max : 0,
      p50: percentile(0.5),
      p95: percentile(0.95),
    };
  }
}

export interface TallyReport {
  n: number;
  mean: number;
  sd: number;
  min: number;
  max: number;
  p50: number;
  p95: number;
}

/// The value that Student's t with `df` degrees of freedom stays below with a probability of 97.5 %.
export function tQuantile(df: number): number {
  // with t = √df · tan θ, the share within ±t is a finite sum (Abramowitz and Stegun 26.7.3 and 26.7.4)
  const within = (angle: number) => {
    const cos = Math.cos(angle);
    const odd = df % 2;
    let term = odd ? cos : 1;
    let sum = df === 1 ? 0 : term;
    for (let k = 2 + odd; k < df; k += 2) sum += term *= (cos * cos * (k - 1)) / k;
    return odd ? ((angle + Math.sin(angle) * sum) * 2) / Math.PI : Math.sin(angle) * sum;
  };
  let [low, high] = [0, Math.PI / 2];
  for (let i = 0; i < 60; i++) {
    const middle = (low + high) / 2;
    if (within(middle) < 0.95) low = middle;
    else high = middle;
  }
  return Math.sqrt(df) * Math.tan(low);
}
