/// Lengths as the person reads and types them in panels. The model's tools have the full reader of typed
/// points; a field needs a number, perhaps with its unit, or feet and inches.

import { FACTOR, fmtLen, INCH, lenMark, unitMark, type DisplayUnit } from '../../shell/units/display';
import { read } from '../../shell/units/preferences';

const OF_TABLE: Record<string, DisplayUnit> = { mm: 'mm', cm: 'cm', m: 'm', in: 'in', ft: 'ftdec', 'ft-in': 'ftin' };

export function displayUnit(): DisplayUnit {
  try {
    const kept = localStorage.getItem('halvyn.model.units');
    if (kept && Object.values(OF_TABLE).includes(kept as DisplayUnit)) return kept as DisplayUnit;
  } catch {
    // without storage the preferences decide
  }
  const { length } = read().star;
  const region = new Intl.Locale(navigator.language).maximize().region;
  return OF_TABLE[length ?? ''] ?? (region === 'US' ? 'ftin' : 'mm');
}

/// Millimetres, or not-a-number.
export function parseLength(text: string, unit: DisplayUnit = displayUnit()): number {
  const typed = text.trim().toLowerCase().replace(/[′’]/g, "'").replace(/[″”]/g, '"').replace(/(\d)[\s\u00a0](?=\d{3}\b)/g, '$1');
  const feet = /^(-?)(?:(\d+(?:\.\d+)?)')?[-\s]*(\d+(?:\.\d+)?)?(?:\s*(\d+)\/(\d+))?"?$/.exec(typed);
  if (feet && /['"/]/.test(typed)) {
    const [, sign, whole = 0, inches = 0, over = 0, under = 1] = feet;
    return (sign ? -1 : 1) * (Number(whole) * 12 + Number(inches) + Number(over) / Number(under)) * INCH;
  }
  const plain = /^(-?\d+(?:[.,]\d+)?)\s*(mm|cm|m|in|ft)?$/.exec(typed);
  if (!plain) return NaN;
  const factor = plain[2] === 'ft' ? FACTOR.ftdec : FACTOR[plain[2] ?? unit];
  return Number(plain[1].replace(',', '.')) * (factor ?? INCH);
}

export const lengths = {
  text: (mm: number) => lenMark(mm, displayUnit()),
  num: (mm: number) => fmtLen(mm, displayUnit()),
  mark: () => (displayUnit() === 'ftin' ? '' : unitMark(displayUnit())),
  parse: (text: string) => parseLength(text),
};
