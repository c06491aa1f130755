/// Forces and lengths as an engineer reads them: kN, kN/m, kNm and mm, as the person's language writes numbers.

import { formatLocale } from '../../../shell/texts/i18n';

export const number = (value: number, digits = 2): string => {
  const text = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: digits, minimumFractionDigits: 0 }).format(value);
  return text === '-0' ? '0' : text;
};

/// As many digits as say something: 0.0123, 1.23, 123.
export const figure = (value: number): string => number(value, Math.abs(value) >= 100 ? 0 : Math.abs(value) >= 10 ? 1 : Math.abs(value) >= 1 ? 2 : 3);

export const kN = (N: number): string => figure(N / 1e3);
export const kNm = (Nmm: number): string => figure(Nmm / 1e6);
