/// Changes the settings of an elevation, a section or a copy of one, wherever they are kept.

import type { Run } from '../browser/folders-ui';
import { isUpright, splitKey } from '../keys';
import type { ProjectViews } from '../project-views';
import { saveCopy } from '../records/copies';
import { setProjected, type ProjectedSettings } from '../records/projected';

/// The refusal in words, or nothing.
export type ChangeProjected = (key: string, change: Partial<ProjectedSettings>) => string | null;

export const changeProjected =
  (views: ProjectViews, run: Run): ChangeProjected =>
  (key, change) => {
    const owner = views.projectedOf(key);
    if (!owner) return null;
    return run(isUpright(owner) ? setProjected(owner, change) : saveCopy(splitKey(owner)!.ref, { range: change }), views.anyName(owner), 'model.verb.changed');
  };
