/// The values that Halvyn offers for those default choices that are taken from its own lists.

import { t } from '../../shell/texts/i18n';
import { WALL_TYPES } from '../walls/starter-types';
import { PAPERS } from '../write/first-sheet';

export function defaultOptions(id: string): { value: string; label: string }[] | null {
  if (id === 'halvyn.wall.type') return WALL_TYPES.map(({ key }) => ({ value: key, label: t(`walls.type.${key}`) }));
  if (id === 'halvyn.sheet') return ['none', ...Object.keys(PAPERS)].map((value) => ({ value, label: value === 'none' ? t('new.sheet.none') : /^a\d$/.test(value) ? value.toUpperCase() : t(`new.paper.${value}`) }));
  return null;
}
