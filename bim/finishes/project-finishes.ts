/// The finishes that a person chooses from: those of the rooms and those that only walls have, as one list.

import { t } from '../../shell/texts/i18n';
import type { ModelWriter } from '../write/writer';
import { COAT_DEFAULTS } from './paint';
import { readFinishes } from './room-finish-model';
import type { Finish } from './room-finishes';
import { readWallFinishes } from './wall-finish-model';
import type { FinishType } from './wall-finishes';

const finishOf = ({ id, name, kind, layers, color, tile }: FinishType): Finish => ({
  id, name, kind, thickness: layers.filter(({ role }) => role === 'finish').reduce((sum, { thickness }) => sum + thickness, 0), pattern: 'grid',
  ...(color && { color }), ...(tile && { tile }), ...(kind === 'paint' && { coat: COAT_DEFAULTS }),
});

export function projectFinishes(w: ModelWriter): Finish[] {
  const own = readFinishes(w).finishes;
  return [...own, ...readWallFinishes(w).types.filter(({ id }) => !own.some((finish) => finish.id === id)).map(finishOf)];
}

/// What a project without any begins with.
const starterFinishes = (): Finish[] => [
  { id: 'tile-200', name: t('fin.start.tile200'), kind: 'tile', thickness: 7, pattern: 'grid', color: '#c9d8dd', tile: { w: 197, h: 197, joint: 3 } },
  { id: 'tile-600', name: t('fin.start.tile600'), kind: 'tile', thickness: 9, pattern: 'grid', color: '#b9b6ae', tile: { w: 597, h: 297, joint: 3 } },
  { id: 'paint', name: t('fin.start.paint'), kind: 'paint', thickness: 0, pattern: 'grid', color: '#e9e6dc', coat: COAT_DEFAULTS },
  { id: 'parquet', name: t('fin.start.parquet'), kind: 'wood', thickness: 14, pattern: 'grid', color: '#b98f62' },
];

/// Until somebody saved a list, the usual ones are on it too.
export function offeredFinishes(w: ModelWriter): Finish[] {
  const own = projectFinishes(w);
  return readFinishes(w).finishes.length ? own : [...own, ...starterFinishes().filter(({ id }) => !own.some((finish) => finish.id === id))];
}

export const freshId = (taken: Iterable<string>, begin: string): string => {
  const known = new Set(taken);
  for (let n = 1; ; n++) if (!known.has(`${begin}-${n}`)) return `${begin}-${n}`;
};
