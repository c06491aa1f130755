/// Steps that meet the active packs, for a stair drawn here. The new stair may run into no wall that it doesn't touch now.

import { ruleBounds, wallsHit, type Profile } from '../../../engines/regulations';
import { commit } from '../../core/commit';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import type { ModelWriter } from '../../write/writer';
import { readLevels } from '../../model/levels';
import { stairLayout } from '../../stairs/stair-layout';
import { changeStair, readStairs, stairHeight, type Stair, type StairSpec } from '../../stairs/stairs';
import { readWalls } from '../../walls/wall-model';

/**
 * Each reason is also the end of a text key, regs.fit.…, in fitStair(), so a new one needs its
 * text.
 */
export type StairFit = { changes: Partial<StairSpec> } | { reason: 'foreign' | 'limits' | 'walls' | 'same' };

/**
 * The strictest bound of all profiles: the highest low or the lowest high. Riser limits of 180 and
 * 175 give 175. Rules that aren't in mm are left out, and null means that no profile sets a bound.
 */
const bound = (profiles: readonly Pick<Profile, 'rule'>[], id: string, side: 'low' | 'high'): number | null => {
  const all = profiles.flatMap((profile) => {
    const rule = profile.rule(id);
    const value = rule?.unit === 'mm' ? ruleBounds(rule)[side] : null;
    return value === null ? [] : [value];
  });
  return all.length ? (side === 'low' ? Math.max(...all) : Math.min(...all)) : null;
};

export function planFit(w: ModelWriter, guid: string, profiles: readonly Pick<Profile, 'rule'>[]): StairFit {
  const stair = readStairs(w).find((each) => each.guid === guid);
  if (!stair) return { reason: 'foreign' };
  const [riser, tread, width] = [bound(profiles, 'stair.riser.max', 'high'), bound(profiles, 'stair.tread.min', 'low'), bound(profiles, 'stair.width.min', 'low')];
  // Only values that break a bound are changed. With limits of 175 and 250, a riserMax of 190
  // becomes 175, while a tread of 260 stays.
  const changes: Partial<StairSpec> = {
    ...(riser !== null && stair.riserMax > riser && { riserMax: riser }),
    ...(tread !== null && stair.tread < tread && { tread }),
    ...(width !== null && stair.width < width && { width }),
  };
  if (!Object.keys(changes).length) return { reason: 'same' };
  const levels = readLevels(w);
  // The height comes from the stair as it stands, so both layouts climb the same distance and
  // differ only by the changes.
  const layout = (spec: Stair) => stairLayout(spec, stairHeight(stair, stair.storey, levels).height);
  const [now, next] = [layout(stair), layout({ ...stair, ...changes })];
  if ('error' in next) return { reason: 'limits' };
  const walls = readWalls(w).filter(({ storey }) => storey === stair.storey);
  // If the present steps have no valid layout, no wall counts as touched, and the new stair may
  // then hit none.
  const before = 'error' in now ? new Set<number>() : wallsHit(now, walls);
  // Walls that are hit already don't count against the fit. With 3 and 5 hit now, a new stair that
  // hits 5 passes, and one that hits 5 and 8 is turned down for 8.
  return [...wallsHit(next, walls)].every((wall) => before.has(wall)) ? { changes } : { reason: 'walls' };
}

/// Gives a stair such steps and says what came of it.
export async function fitStair(app: HalvynContext, guid: string, profiles: readonly Pick<Profile, 'rule'>[]): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return;
  const answer = planFit(writerOf(entry), guid, profiles);
  if ('reason' in answer) return app.status(t(`regs.fit.${answer.reason}`), true);
  const { problem } = await commit(app, changeStair(guid, answer.changes), { label: t('res.stair'), verb: 'regs.verb.fit' });
  app.status(problem || t('regs.fit.done'), !!problem, !problem);
}
