/// Points in time as they are stored, in the words of the page's language.

import { formatLocale } from './i18n';

const written = (stamp: string, style: Intl.DateTimeFormatOptions): string => {
  const time = Date.parse(stamp);
  return Number.isNaN(time) ? stamp : new Intl.DateTimeFormat(formatLocale(), style).format(time);
};

/// What is no date stays as it is.
export const dayText = (stamp: string): string => written(stamp, { dateStyle: 'medium' });
export const momentText = (stamp: string): string => written(stamp, { dateStyle: 'medium', timeStyle: 'short' });
