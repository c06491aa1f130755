/// The settings of views from the side: elevations and sections. Each is a record of the project under the view's
/// key; a view without one has the defaults.

import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { refuse } from '../../../base/refusal';
import { isUpright } from '../keys';
import { cleanDetail, cleanPhase, MOST_SCALE, type Crop, type Detail } from './plan-settings';
import { finite, listOf, readRows, recordOf, within, writeRows } from '../../write/rows';

export interface ProjectedSettings {
  detail: Detail;
  scale: number; // 1 : scale; 0 to fit
  crop: Crop | null; // in the view's own axes, mm
  cutPriority: boolean; // stronger elements cut the faces of weaker ones
  phase: string; // which phases show; empty for all
}

const PROJECTED_PSET = 'Orvane_ProjectedViews';

export function cleanProjected(raw: unknown): ProjectedSettings {
  const { detail, scale, crop, cutPriority, phase } = recordOf(raw);
  const [x0, y0, x1, y1, ...more] = listOf(crop).map((each) => finite(each, NaN));
  return {
    detail: cleanDetail(detail),
    scale: within(finite(scale, 0), 0, MOST_SCALE),
    crop: !more.length && x1 > x0 && y1 > y0 ? [x0, y0, x1, y1] : null,
    cutPriority: cutPriority !== false,
    phase: cleanPhase(phase),
  };
}

export const readProjected = (w: ModelWriter): Map<string, ProjectedSettings> =>
  new Map([...readRows(w, PROJECTED_PSET)].filter(([key]) => isUpright(key)).map(([key, row]) => [key, cleanProjected(row)]));

export const setProjected = (key: string, change: Partial<ProjectedSettings>) =>
  op((w) => {
    if (!isUpright(key)) refuse('model.err.copy.gone');
    return writeRows(w, PROJECTED_PSET, [[key, cleanProjected({ ...readProjected(w).get(key), ...change })]]);
  });
