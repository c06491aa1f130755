/// Storeys of one building that lie at one height: their plans show the same, and stairs and walls don't know what is
/// above them. Some programs write every storey at ±0 and tell the heights elsewhere.

import { dispose, type Dispose } from '../../base/dispose';
import type { Problem } from '../../shell/context';
import type { HalvynContext } from '../core/state';
import { writerOf } from '../core/writer-of';
import { readLevels, type Level } from '../model/levels';

const SAME = 1; // mm

/// Groups of two and more storeys, each with its building.
export function sameHeights(levels: readonly Level[]): Level[][] {
  const groups: Level[][] = [];
  for (const level of levels) {
    const group = groups.find(([first]) => first.building === level.building && Math.abs(first.elevation - level.elevation) < SAME);
    if (group) group.push(level);
    else groups.push([level]);
  }
  return groups.filter(({ length }) => length > 1);
}

export function tellSameHeights(app: HalvynContext): Dispose {
  const { t } = app;
  const source = app.problems.source({
    id: 'halvyn.levels',
    kind: 'check',
    label: t('levels.title'),
    debounceMs: 400,
    run() {
      const entry = app.cur();
      if (!entry) return [];
      return sameHeights(readLevels(writerOf(entry))).map(
        (group): Problem => ({
          id: `halvyn.levels:same:${group[0].guid}`,
          code: 'same-height',
          severity: 'warning',
          text: t('levels.same', { n: group.length, names: group.slice(0, 4).map(({ name }) => name).join(', ') + (group.length > 4 ? ' …' : '') }),
        }),
      );
    },
  });
  const again = () => source.invalidate();
  return dispose(() => source.dispose(), app.on('edit', ({ touched }) => touched.storeys && again()), app.on('active', again));
}
