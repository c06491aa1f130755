/// Slopes as people write them: per cent, one in so many, inches a foot. A slope is a ratio: fall by length in plan.

import { isMetric, type DisplayUnit } from '../../core/units';

export function fmtSlope(slope: number | null | undefined, units: DisplayUnit): string {
  if (!(slope! > 0)) return '0';
  if (isMetric(units)) return `${Math.round(slope! * 1000) / 10} %`;
  const inches = slope! * 12;
  const over = [2, 4, 8, 16, 32].find((d) => Math.abs(inches * d - Math.round(inches * d)) < 1e-6);
  if (!over) return `${inches.toFixed(3)}"/ft`;
  const whole = Math.floor(inches + 1e-9);
  const parts = Math.round((inches - whole) * over);
  if (!parts) return `${whole}"/ft`;
  let [top, bottom] = [parts, over];
  while (top % 2 === 0) [top, bottom] = [top / 2, bottom / 2];
  return `${whole ? `${whole}-` : ''}${top}/${bottom}"/ft`;
}

/// A typed slope, or not-a-number. A bare fraction is inches a foot: "1/4" is 1 in 48.
export function parseSlope(typed: string): number {
  const text = typed.trim().toLowerCase().replace(',', '.');
  if (text === '' || text === '0') return 0;
  const number = String.raw`(\d+(?:\.\d+)?|\.\d+)`;
  const inches = String.raw`\s*(?:"|in)?(?:\s*\/\s*(?:ft|'))?`;
  const match = (pattern: string) => new RegExp(`^${pattern}$`).exec(text);
  const finite = (value: number) => (Number.isFinite(value) ? value : NaN);
  let found = match(String.raw`${number}\s*%`);
  if (found) return Number(found[1]) / 100;
  found = match(String.raw`1\s*:\s*${number}`);
  if (found) return finite(1 / Number(found[1]));
  found = match(String.raw`(?:(\d+)[-\s]+)?(\d+)\/(\d+)${inches}`);
  if (found) return finite((Number(found[1] ?? 0) + Number(found[2]) / Number(found[3])) / 12);
  found = match(String.raw`${number}\s*(?:"|in)(?:\s*\/\s*(?:ft|'))?`);
  if (found) return Number(found[1]) / 12;
  found = match(number);
  return found && Number(found[1]) < 0.2 ? Number(found[1]) : NaN;
}
