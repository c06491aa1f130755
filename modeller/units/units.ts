/// Lengths, areas and volumes of the modeller as text. The model holds metres.

import { t } from '../../shell/texts/i18n';

export type LengthUnit = 'm' | 'mm' | 'cm' | 'km' | 'um' | 'in' | 'ft' | 'ft-in' | 'yd' | 'mi' | 'mil';

const INCH = 0.0254;
const FOOT = 0.3048;
const YARD = 0.9144;
const MILE = 1609.344;
const MIL = 2.54e-5;
/**
 * Has to be a power of two, because inchText() reduces its fractions by halving alone.
 */
const FRACTION = 16; // parts of an inch

/// Metres in the unit that a bare number is typed in. In feet and inches that is an inch.
export const METRES: Readonly<Record<LengthUnit, number>> = { m: 1, mm: 1e-3, cm: 1e-2, km: 1e3, um: 1e-6, in: INCH, ft: FOOT, 'ft-in': INCH, yd: YARD, mi: MILE, mil: MIL };

/// Where people measure in feet and inches.
const FEET_REGIONS = new Set(['US', 'LR', 'MM', 'PR', 'GU', 'VI', 'AS', 'MP', 'UM']);

/**
 * The sign is split off here so that sizeText() can round and floor a size of 0 or more; flooring
 * a negative one would give a foot too many. Anything not finite becomes an empty text.
 */
export function formatLength(m: number, unit: string = 'm'): string {
  if (!Number.isFinite(m)) return '';
  const a = Math.abs(m);
  return (m < -1e-9 ? '-' : '') + sizeText(a, unit);
}

function sizeText(a: number, unit: string): string {
  switch (unit) {
    case 'ft-in': {
      // Rounds once, to whole sixteenths, before feet are split off. Rounding the inches
      // afterwards could show 12" beside the feet: 0.3045 m is 191.8 sixteenths, so 192, and reads
      // 1' 0".
      const total = Math.round((a / INCH) * FRACTION);
      const feet = Math.floor(total / (12 * FRACTION));
      return `${feet ? `${feet}' ` : ''}${inchText(total - feet * 12 * FRACTION)}"`;
    }
    case 'in':
      return `${inchText(Math.round((a / INCH) * FRACTION))}"`;
    case 'ft':
      return `${trim(a / FOOT, 4)} ft`;
    case 'yd':
      return `${trim(a / YARD, 3)} yd`;
    case 'mi':
      return a >= MILE ? `${trim(a / MILE, 4)} mi` : `${trim(a / FOOT, 3)} ft`;
    case 'mil':
      return `${trim(a / MIL, 2)} mil`;
    case 'um':
      return `${trim(a * 1e6, 2)} µm`;
    case 'mm':
      return `${trim(a * 1e3, 1)} mm`;
    case 'cm':
      return `${trim(a * 100, 2)} cm`;
    case 'km':
      return a >= 1000 ? `${trim(a / 1000, 3)} km` : `${trim(a, 3)} m`;
    // Takes metres and also any unknown unit, since unit is a plain string.
    default:
      return `${trim(a, 3)} m`;
  }
}

export function formatArea(a: number, unit: string = 'm'): string {
  // The absolute size just picks the unit; the text is made from a itself and keeps its sign.
  const size = Math.abs(a);
  switch (unit) {
    case 'ft-in':
    case 'ft':
      return t('m3d.units.sqft', { v: trim(a / FOOT ** 2, 2) });
    case 'yd':
      return t('m3d.units.sqyd', { v: trim(a / YARD ** 2, 2) });
    case 'mi':
      // Below a hundredth of a square mile, about 25,900 m², square feet are shown: 1000 m² reads
      // as 10763.91.
      return size >= 0.01 * MILE ** 2 ? t('m3d.units.sqmi', { v: trim(a / MILE ** 2, 3) }) : t('m3d.units.sqft', { v: trim(a / FOOT ** 2, 2) });
    case 'um':
      return `${trim(a * 1e12, 1)} µm²`;
    case 'mil':
      return t('m3d.units.sqin', { v: trim(a / INCH ** 2, 4) });
    case 'in':
      return t('m3d.units.sqin', { v: trim(a / INCH ** 2, 2) });
    case 'mm':
      // 0.005 m² is written as 5000 mm², while 0.01 m² already stays in square metres.
      return size >= 0.01 ? `${trim(a, 3)} m²` : `${trim(a * 1e6, 0)} mm²`;
    case 'cm':
      return `${trim(a * 1e4, 1)} cm²`;
    case 'km':
      return size >= 1e6 ? `${trim(a / 1e6, 3)} km²` : `${trim(a, 3)} m²`;
    default:
      return `${trim(a, 3)} m²`;
  }
}

export function formatVolume(v: number, unit: string = 'm'): string {
  // As with areas, the size without its sign decides when a smaller unit takes over.
  const size = Math.abs(v);
  switch (unit) {
    case 'ft-in':
    case 'ft':
      return t('m3d.units.cuft', { v: trim(v / FOOT ** 3, 2) });
    case 'yd':
      return t('m3d.units.cuyd', { v: trim(v / YARD ** 3, 2) });
    case 'mi':
      return size >= 0.01 * MILE ** 3 ? t('m3d.units.cumi', { v: trim(v / MILE ** 3, 3) }) : t('m3d.units.cuft', { v: trim(v / FOOT ** 3, 2) });
    case 'um':
      return `${trim(v * 1e18, 1)} µm³`;
    case 'mil':
      return t('m3d.units.cuin', { v: trim(v / INCH ** 3, 4) });
    case 'in':
      return t('m3d.units.cuin', { v: trim(v / INCH ** 3, 1) });
    case 'mm':
      return size >= 0.01 ? `${trim(v, 3)} m³` : `${trim(v * 1e9, 0)} mm³`;
    case 'cm':
      return `${trim(v * 1e6, 1)} cm³`;
    case 'km':
      return size >= 1e9 ? `${trim(v / 1e9, 3)} km³` : `${trim(v, 3)} m³`;
    default:
      return `${trim(v, 3)} m³`;
  }
}

/// The unit to begin with where somebody lives.
export function localeUnits(locale: string): 'ft-in' | 'mm' {
  let region: string | undefined;
  try {
    // maximize() adds the likely region to a tag that has none, so "en" counts as US.
    region = new Intl.Locale(locale).maximize().region;
  } catch {
    // Tags with an underscore make Intl.Locale throw. Two letters count as a region if no third
    // follows, so a script such as "_Hant" isn't mistaken for one.
    region = /[-_]([a-z]{2})(?![a-z])/i.exec(locale)?.[1].toUpperCase();
  }
  return region && FEET_REGIONS.has(region) ? 'ft-in' : 'mm';
}

/// Decimals without the zeros at their end, and no minus before a zero.
export function trim(value: number, decimals: number): string {
  const text = value.toFixed(decimals);
  // Without the test for a point, 5000 with no decimals would lose its zeros and become 5.
  const short = text.includes('.') ? text.replace(/\.?0+$/, '') : text;
  return short === '-0' ? '0' : short;
}

/**
 * Takes a count of sixteenths, not below 0: 104 is 6 whole and 8/16, halved down to 1/2, so "6
 * 1/2".
 */
function inchText(count: number): string {
  const whole = Math.floor(count / FRACTION);
  let [over, under] = [count % FRACTION, FRACTION];
  while (over && over % 2 === 0) [over, under] = [over / 2, under / 2];
  // A whole 0 is dropped beside a fraction but kept alone, so 8 gives "1/2" and 0 gives "0". The
  // filter compares with '' because a test for truth would drop that 0.
  return [whole || !over ? whole : '', over ? `${over}/${under}` : ''].filter((part) => part !== '').join(' ');
}
