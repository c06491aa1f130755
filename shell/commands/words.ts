/// Labels of commands, groups and palettes come as text keys, or as words from those who have no catalogue.

import { has, t } from '../texts/i18n';

export function words(label: string): string {
  return has(label) || /^[a-z][\w-]*(\.[\w-]+)+$/i.test(label) ? t(label) : label;
}
