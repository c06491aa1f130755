/// When a copy was saved and how large it is, in the page's language.

export function whenText(time: number, now: number, locale?: string): string {
  // counted back from now, so that a half rounds towards it
  const seconds = Math.round((time - now) / 1000);
  try {
    const relative = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' });
    if (seconds > -45) return relative.format(0, 'second');
    if (seconds > -3600) return relative.format(Math.round(seconds / 60), 'minute');
    if (seconds > -86_400) return relative.format(Math.round(seconds / 3600), 'hour');
    return new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short' }).format(time);
  } catch {
    return new Date(time).toLocaleString();
  }
}

const UNITS = ['byte', 'kilobyte', 'megabyte', 'gigabyte'];

export function sizeText(bytes: number, locale?: string): string {
  const step = bytes < 1024 ? 0 : bytes < 1024 ** 2 ? 1 : bytes < 1024 ** 3 ? 2 : 3;
  const value = bytes / 1024 ** step;
  try {
    const maximumFractionDigits = step > 0 && value < 10 ? 1 : 0;
    return new Intl.NumberFormat(locale, { style: 'unit', unit: UNITS[step], unitDisplay: 'short', maximumFractionDigits }).format(value);
  } catch {
    return `${Math.round(value)} ${UNITS[step]}`;
  }
}
