/// The scales that are offered, and how a scale is said: "1 : 50", or `1/4" = 1'-0"` by those who build in feet.

import { isMetric } from '../../../shell/units/display';

const METRIC = [5, 10, 20, 25, 50, 100, 200, 500, 1000];
const DETAILS = [1, 2, 5, 10, 20, 25, 50, 100, 200];
/// A foot on so many eighths or sixteenths of an inch, then ten feet and more on an inch.
const IMPERIAL = [4, 8, 12, 16, 24, 32, 48, 64, 96, 128, 192, 240, 360, 480, 600, 1200];

/// Scales for plans, elevations and sections, or for drafted details. 0 fits the view to its window.
export function scalesFor(unit: string, drafting = false): number[] {
  if (drafting) return isMetric(unit) ? DETAILS : [1, 2, ...IMPERIAL.filter((scale) => scale <= 192)];
  return [0, ...(isMetric(unit) ? METRIC : IMPERIAL)];
}

export function scaleText(scale: number, unit: string): string {
  const inches = 12 / scale; // on paper, for a foot
  const parts = inches * 32;
  if (isMetric(unit) || scale < 4) return `1 : ${scale}`;
  if (scale % 120 === 0) return `1" = ${scale / 12}'-0"`;
  if (Math.abs(parts - Math.round(parts)) > 1e-9) return `1 : ${scale}`;
  let [over, under] = [Math.round(parts), 32];
  while (over % 2 === 0 && under > 1) [over, under] = [over / 2, under / 2];
  const whole = Math.floor(over / under);
  const rest = over % under;
  return `${[whole || '', rest ? `${rest}/${under}` : ''].filter(Boolean).join(' ')}" = 1'-0"`;
}

/// "1:20", "1 : 20", "20", `1/4" = 1'-0"` or `1" = 10'`; null for anything else.
export function readScale(text: string): number | null {
  const plain = /^(?:1\s*[:/]\s*)?(\d+(?:[.,]\d+)?)$/.exec(text.trim());
  if (plain) return Number(plain[1].replace(',', '.'));
  const [, whole = '', over = '', under = '', feet = '', inches = ''] = /^(?:(\d+)(?![\d/]))?\s*(?:(\d+)\/(\d+))?\s*(?:"|in|″)\s*=\s*(\d+)\s*(?:'|ft|′)\s*-?\s*(?:(\d+)\s*(?:"|in|″)?)?$/.exec(text.trim()) ?? [];
  const paper = Number(whole) + (under ? Number(over) / Number(under) : 0);
  const real = Number(feet) * 12 + Number(inches);
  return paper > 0 && real > 0 ? real / paper : null;
}
