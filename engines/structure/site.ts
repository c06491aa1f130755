/// The ground motion that a building is designed for, from the values of its site: ASCE 7-16 with site coefficients,
/// ASCE 7-22 with values that hold for the ground already, or what the design service of the USGS answers.

export type SiteEdition = '7-16' | '7-22';

/**
 * 7-22 reads SMS and SM1 alone; 7-16 reads Ss, S1, the site class and what replaces its
 * coefficients.
 */
export interface SiteValues {
  edition: SiteEdition;
  Ss?: number; // g
  S1?: number;
  SMS?: number;
  SM1?: number;
  siteClass?: string;
  Fa?: number; // instead of the tables'
  Fv?: number;
  d1exception?: boolean; // half as much again instead of a study of the ground (11.4.8)
}

export type DesignValues =
  | { SMS: number; SM1: number; SDS: number; SD1: number; Fa?: number; Fv?: number; warnings: { code: string }[]; error?: undefined }
  | { error: 'values' | 'site-class' | 'site-specific'; Fa?: number; Fv?: number; SMS?: number };

/**
 * Null rather than a number, so that `lookup` can tell a gap in the tables from a coefficient.
 */
const S = null; // a study of the ground is asked for
/// ASCE 7-16, tables 11.4-1 and 11.4-2.
const FA = { at: [0.25, 0.5, 0.75, 1, 1.25, 1.5], A: [0.8, 0.8, 0.8, 0.8, 0.8, 0.8], B: [0.9, 0.9, 0.9, 0.9, 0.9, 0.9], C: [1.3, 1.3, 1.2, 1.2, 1.2, 1.2], D: [1.6, 1.4, 1.2, 1.1, 1, 1], E: [2.4, 1.7, 1.3, S, S, S] };
const FV = { at: [0.1, 0.2, 0.3, 0.4, 0.5, 0.6], A: [0.8, 0.8, 0.8, 0.8, 0.8, 0.8], B: [0.8, 0.8, 0.8, 0.8, 0.8, 0.8], C: [1.5, 1.5, 1.5, 1.5, 1.5, 1.4], D: [2.4, 2.2, 2, 1.9, 1.8, 1.7], E: [4.2, S, S, S, S, S] };
export const SITE_CLASSES = ['A', 'B', 'C', 'D', 'E'] as const;
type SiteClass = (typeof SITE_CLASSES)[number];

/**
 * Values outside the columns take the first or last entry; between two columns the coefficient
 * runs straight. Class D at Ss = 0.625 gives 1.4 − 0.2 · 0.125 / 0.25 = 1.3. A gap on either side
 * gives null: class E at 0.9 has 1.3 below but nothing above.
 */
function lookup(table: typeof FA | typeof FV, cls: SiteClass, value: number): number | null {
  const { at, [cls]: row } = table;
  if (value <= at[0]) return row[0];
  const k = at.findIndex((each) => value <= each);
  if (k < 0) return row[row.length - 1];
  const [a, b] = [row[k - 1], row[k]];
  return a === null || b === null ? null : a + ((b - a) * (value - at[k - 1])) / (at[k] - at[k - 1]);
}

/**
 * Values left out become NaN, which fails the comparisons below, so they are reported as 'values'
 * and don't slip into the results.
 */
export function designValues({ edition, Ss = NaN, S1 = NaN, SMS = NaN, SM1 = NaN, siteClass = 'D', Fa: ownFa, Fv: ownFv, d1exception = false }: SiteValues): DesignValues {
  if (edition === '7-22') return SMS > 0 && SM1 >= 0 ? { SMS, SM1, SDS: (2 / 3) * SMS, SD1: (2 / 3) * SM1, warnings: [] } : { error: 'values' };
  const cls = SITE_CLASSES.find((each) => each === siteClass);
  if (!cls) return { error: 'site-class' };
  if (!(Ss >= 0 && S1 >= 0)) return { error: 'values' };
  const [Fa, Fv] = [ownFa ?? lookup(FA, cls, Ss), ownFv ?? lookup(FV, cls, S1)];
  // Hands back the coefficient that was found, so a caller can show it and ask for the other one.
  if (Fa === null || Fv === null) return { error: 'site-specific', ...(Fa !== null && { Fa, SMS: Fa * Ss }), ...(Fv !== null && { Fv }) };
  // The rule for class D applies to an Fv from the table; one that was entered is taken as it is.
  // At S1 = 0.3 the table gives 2, and the factor 1.5 makes SM1 0.9 instead of 0.6.
  const raised = cls === 'D' && S1 >= 0.2 && ownFv === undefined;
  if (raised && !d1exception) return { error: 'site-specific', Fa, Fv, SMS: Fa * Ss };
  const all = { SMS: Fa * Ss, SM1: Fv * S1 * (raised ? 1.5 : 1) };
  return { ...all, SDS: (2 / 3) * all.SMS, SD1: (2 / 3) * all.SM1, Fa, Fv, warnings: raised ? [{ code: 'd-exception' }] : [] };
}

export const USGS = 'https://earthquake.usgs.gov';

/**
 * An edition other than '7-22' asks for 7-16. Slashes at the end of `host` are cut off, so the
 * path doesn't start with two.
 */
export function usgsUrl({ host = USGS, edition = '7-16', latitude, longitude, riskCategory = 'II', siteClass = 'D', title = 'Orvane' }: { host?: string; edition?: string; latitude: number; longitude: number; riskCategory?: string; siteClass?: string; title?: string }): string {
  const query = new URLSearchParams({ latitude: String(latitude), longitude: String(longitude), riskCategory, siteClass, title });
  return `${host.replace(/\/+$/, '')}/ws/building-codes/asce7-${edition === '7-22' ? '22' : '16'}/calculate?${query}`;
}

/**
 * Null marks a value that the reply lacked or didn't give as a finite number.
 */
export interface UsgsValues extends Record<'Ss' | 'S1' | 'SMS' | 'SM1' | 'SDS' | 'SD1' | 'TL', number | null> {
  periods?: number[];
  ordinates?: number[];
}

/**
 * Turns null, lists and plain values into an empty object, so fields can be read from a reply of
 * any shape without throwing.
 */
const record = (value: unknown): Record<string, unknown> => (typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {});

/// Nothing of a reply is trusted but its numbers.
export function parseUsgs(json: unknown): UsgsValues | { error: 'usgs' } {
  const { data } = record(record(json).response);
  if (typeof data !== 'object' || data === null) return { error: 'usgs' };
  const given = record(data);
  const number = (name: string) => (typeof given[name] === 'number' && Number.isFinite(given[name]) ? given[name] : null);
  const values = { Ss: number('ss'), S1: number('s1'), SMS: number('sms'), SM1: number('sm1'), SDS: number('sds'), SD1: number('sd1'), TL: number('tl') };
  // Ss and S1 are the least a reply must have; the other values may be null.
  if (values.Ss === null || values.S1 === null) return { error: 'usgs' };
  const { periods, ordinates } = record(given.multiPeriodDesignSpectrum);
  const finite = (list: unknown): list is number[] => Array.isArray(list) && list.every((each) => typeof each === 'number' && Number.isFinite(each));
  // The spectrum is kept when both lists hold finite numbers and are equally long, since they are
  // read in pairs.
  return { ...values, ...(finite(periods) && finite(ordinates) && periods.length === ordinates.length ? { periods, ordinates } : {}) };
}
