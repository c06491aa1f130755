/// The lengths that tools begin with. They are round in millimetres; who works in feet and inches gets them round
/// in those, until a length is typed.

import { INCH, isMetric } from '../../core/units';

/// Sizes up to so many inches are rounded to steps of so many.
const STEPS = [[2, 0.25], [12, 1], [18, 2], [120, 6], [Infinity, 12]] as const;

export function roundInches(mm: number): number {
  const inches = mm / INCH;
  const [, step] = STEPS.find(([most]) => Math.abs(inches) <= most) ?? [0, 1];
  return Number.isFinite(mm) ? Math.round(inches / step) * step * INCH : mm;
}

const firsts = new WeakMap<object, Map<string, number>>();

/// A length of a tool's settings as it is now, brought to the display unit as long as nobody has set it.
export function firstLength(settings: object, key: string, units: string): number {
  const record = settings as Record<string, number>;
  const known = firsts.get(settings) ?? new Map<string, number>();
  firsts.set(settings, known);
  const first = known.get(key) ?? record[key];
  known.set(key, first);
  if (record[key] === first || record[key] === roundInches(first)) record[key] = isMetric(units) ? first : roundInches(first);
  return record[key];
}
