/// What the start screen says of a recent file: its symbol, its folder, when it was last used.

export interface RecentFile {
  name: string;
  path?: string | null;
  size: number | null; // bytes
  at: number; // ms since 1970, when it was last opened or saved
}

/// The folder of a path in the form "Projects / Lindenhof": its last two names, which tell files apart.
export function folderText(path?: string | null): string {
  return (path ?? '').split(/[\\/]+/).filter(Boolean).slice(0, -1).slice(-2).join(' / ');
}

/// "Today, 14:02", "Yesterday", "18 December", and with the year when it is another one.
export function dayText(at: number, now: number, locale: string): string {
  const then = new Date(at);
  const today = new Date(now);
  const days = Math.round((midnight(today) - midnight(then)) / 86_400_000);
  if (days === 0 || days === 1) {
    const word = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(-days, 'day');
    const day = word.charAt(0).toLocaleUpperCase(locale) + word.slice(1);
    if (days === 1) return day;
    return `${day}, ${new Intl.DateTimeFormat(locale, { hour: 'numeric', minute: '2-digit' }).format(then)}`;
  }
  const year = then.getFullYear() === today.getFullYear() ? undefined : 'numeric';
  return new Intl.DateTimeFormat(locale, { day: 'numeric', month: 'long', year }).format(then);
}

const midnight = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
