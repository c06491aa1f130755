/// "now", "5 minutes ago", "yesterday", and the date when it is a week or more away.
export function whenText(time: number, now: number, locale?: string): string {
  const seconds = Math.round((time - now) / 1000);
  const away = Math.abs(seconds);
  try {
    const relative = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' });
    if (away < 45) return relative.format(0, 'second');
    if (away < 3600) return relative.format(Math.round(seconds / 60), 'minute');
    if (away < 86_400) return relative.format(Math.round(seconds / 3600), 'hour');
    if (away < 7 * 86_400) return relative.format(Math.round(seconds / 86_400), 'day');
    return new Intl.DateTimeFormat(locale, { dateStyle: 'medium' }).format(time);
  } catch {
    return new Date(time).toLocaleString();
  }
}
