/// The distributions that times are drawn from.

import type { Stream } from './shared/stream';

/// A length of time, or how it varies. A plain number is always itself.
export type Distribution =
  | number
  | { dist: 'exponential'; mean: number }
  | { dist: 'uniform'; min: number; max: number }
  | { dist: 'triangular'; min: number; mode: number; max: number }
  | { dist: 'normal'; mean: number; sd: number } // draws below 0 count as 0
  | { dist: 'lognormal'; mean: number; sd: number } // of the values, not of their logarithms
  | { dist: 'erlang'; mean: number; k: number }
  | { dist: 'weibull'; scale: number; shape: number }
  | { dist: 'values'; values: number[] }; // each as likely as the others

/// One draw, never below 0.
export function sample(dist: Distribution, stream: Stream): number {
  return Math.max(0, draw(dist, stream));
}

function draw(dist: Distribution, stream: Stream): number {
  if (typeof dist === 'number') return dist;
  switch (dist.dist) {
    case 'exponential':
      // Inverts the distribution function: mean 10 and a draw of 0.5 give about 6.93. For draws
      // from 0 up to but not including 1, `1 - u` keeps the logarithm's argument above 0.
      return -dist.mean * Math.log(1 - stream.next());
    case 'uniform':
      return dist.min + (dist.max - dist.min) * stream.next();
    case 'triangular': {
      const { min, mode, max } = dist;
      const u = stream.next();
      // Multiplied out rather than divided by `max - min`, so `min === max` works and returns that
      // value. With 0, 2 and 10 the sides meet at a draw of 0.2, where the falling one gives 10 -
      // sqrt(0.8 * 10 * 8) = 2, the mode.
      const rising = u * (max - min) < mode - min;
      return rising ? min + Math.sqrt(u * (max - min) * (mode - min)) : max - Math.sqrt((1 - u) * (max - min) * (max - mode));
    }
    case 'normal':
      return dist.mean + dist.sd * normal(stream);
    case 'lognormal': {
      // Turns the mean and deviation of the values into the variance of their logarithms; taking
      // half of it off the exponent keeps the mean at `mean`. Mean 10 and sd 10 give ln 2, about
      // 0.693. A mean of 0 would divide by zero, so `isDistribution` refuses it.
      const variance = Math.log(1 + (dist.sd / dist.mean) ** 2);
      return dist.mean * Math.exp(Math.sqrt(variance) * normal(stream) - variance / 2);
    }
    case 'erlang': {
      let sum = 0;
      // Adds `k` exponential draws of mean 1, which the return scales to `mean`. Larger `k` varies
      // less, with a deviation of `mean / sqrt(k)`, but costs a draw each, and `isDistribution`
      // stops at 1000.
      for (let i = 0; i < dist.k; i++) sum -= Math.log(1 - stream.next());
      return (sum * dist.mean) / dist.k;
    }
    case 'weibull':
      return dist.scale * (-Math.log(1 - stream.next())) ** (1 / dist.shape);
    case 'values':
      // Four values and a draw of 0.6 pick index 2.
      return dist.values[Math.floor(stream.next() * dist.values.length)];
  }
}

/// Box and Muller's transform.
function normal(stream: Stream): number {
  // Each call uses two draws, the first for the distance and the second for the angle.
  return Math.sqrt(-2 * Math.log(1 - stream.next())) * Math.cos(2 * Math.PI * stream.next());
}

export function meanOf(dist: Distribution): number {
  if (typeof dist === 'number') return dist;
  switch (dist.dist) {
    case 'uniform':
      return (dist.min + dist.max) / 2;
    case 'triangular':
      return (dist.min + dist.mode + dist.max) / 3;
    case 'weibull':
      return dist.scale * gamma(1 + 1 / dist.shape);
    case 'values':
      return dist.values.reduce((sum, value) => sum + value, 0) / dist.values.length;
    default:
      // For the remaining kinds the mean is a parameter itself.
      return dist.mean;
  }
}

/// The gamma function for arguments above 0: Stirling's series, moved up to where it is exact enough.
function gamma(x: number): number {
  let below = 1;
  // Uses gamma(x) = gamma(x + 1) / x: 1.5 climbs to 10.5 while `below` gathers 1.5 * 2.5 * ... *
  // 9.5, which the result is divided by.
  for (; x < 10; x++) below *= x;
  const series = 1 / (12 * x) - 1 / (360 * x ** 3) + 1 / (1260 * x ** 5);
  return (Math.sqrt((2 * Math.PI) / x) * (x / Math.E) ** x * Math.exp(series)) / below;
}

/// Whether a value out of a model's text can be drawn from.
export function isDistribution(value: unknown): value is Distribution {
  // `Number.isFinite` converts nothing, so numeric strings, NaN, infinities and missing fields all
  // fail.
  const amount = (number: unknown): number is number => Number.isFinite(number) && (number as number) >= 0;
  if (typeof value === 'number') return amount(value);
  if (typeof value !== 'object' || value === null) return false;
  const { dist, mean, sd, min, mode, max, k, scale, shape, values } = value as Record<string, unknown>;
  switch (dist) {
    case 'exponential':
      return amount(mean);
    case 'uniform':
      return amount(min) && amount(max) && min <= max;
    case 'triangular':
      return amount(min) && amount(mode) && amount(max) && min <= mode && mode <= max;
    case 'normal':
      return amount(mean) && amount(sd);
    case 'lognormal':
      return amount(mean) && mean > 0 && amount(sd);
    case 'erlang':
      return amount(mean) && Number.isInteger(k) && (k as number) > 0 && (k as number) <= 1000;
    case 'weibull':
      // `draw` takes `1 / shape`, so a shape of 0 is out, while a scale of 0 just makes every draw
      // 0.
      return amount(scale) && amount(shape) && shape > 0;
    case 'values':
      // An empty list would make `draw` return undefined.
      return Array.isArray(values) && values.length > 0 && values.every(amount);
    default:
      return false;
  }
}
