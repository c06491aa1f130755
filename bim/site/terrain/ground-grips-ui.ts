/// Paving, regions and plantings are given another outline by dragging its corners in the plan.

import type { Point } from '../../../base/plane';
import type { Operation } from '../../write/operation';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { cornerGrips } from '../corner-grips-ui';
import { changePlanting } from '../planting/planting-model';
import type { PlantsHere } from '../planting/planting-ui';
import type { Ground } from './ground-here-ui';
import { toWorld } from './ground-tools-ui';
import { reshapeHardscape } from './hardscape';
import { changeRegion } from './regions';

/**
 * Finds the outline that belongs to a picked id and hands it to the corner grips, together with
 * the change to commit once it has been dragged. Paving is searched first, then regions, then
 * plantings, and an id found in none of them gets no grips. Outlines are in plan coordinates, so
 * the dragged points go through toWorld before an operation is built from them. The commit selects
 * the same element again. Regions whose source is a link yield null and can't be reshaped here,
 * and plantings in line mode stay open instead of closed.
 */
export const groundGrips = (kit: () => DrawKit, ground: Ground, plants: () => PlantsHere): DrawExtension =>
  cornerGrips(kit, (id) => {
    const { t, kb, commit } = kit();
    const picked = <T extends { id: number }>(list: readonly T[]) => list.find((each) => each.id === id);
    const line = (points: Point[], label: string, change: (points: Point[]) => Operation, closed = true) => ({
      points,
      closed,
      change: (to: Point[]) => void commit(change(toWorld(kit(), to)), { label, verb: t('model.verb.changed'), select: [kb + id] }),
    });
    const paving = picked(ground().paving);
    if (paving) return line(paving.points, t(`res.hard.${paving.kind}`), (points) => reshapeHardscape(paving.guid, points));
    const region = picked(ground().regions);
    if (region) return region.source === 'link' ? null : line(region.points, region.name || t('res.region'), (points) => changeRegion(region.guid, { points }));
    const planting = picked(plants().plantings);
    return planting ? line(planting.points, t('planting.name'), (points) => changePlanting(planting.guid, { points }), planting.rec.mode !== 'line') : null;
  });
