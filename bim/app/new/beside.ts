/// One more building in the open model: where it can stand, and what it would stand on.

import type { Point } from '../../../base/plane';
import { SHELL } from '../../edit/buildings/building-op';
import { describeBuildings, type Footprint, refusal, suggestOffset, uniqueBuildingName } from '../../edit/buildings/buildings';
import { modelSpace } from '../../plan/plan-space';
import { mul, scaling } from '../../ifc/geometry/math';
import { ModelWriter } from '../../write/writer';
import type { HalvynContext } from '../../core/state';

export interface BuildingSite {
  model: string; // its file's name
  name: string; // for the new building, free in the model
  at: Point; // mm, beside what stands there
  empty: boolean; // the model has no levels to draw on yet
  /// The building that one at this place would stand on, or nothing.
  taken(at: Point): string | undefined;
}

/// Nothing when no IFC model is open, or when its buildings can't be read.
export function buildingSite(app: HalvynContext | undefined, wanted: string): BuildingSite | null {
  const entry = app?.cur();
  if (!app || !entry) return null;
  try {
    const { ifc, editor, model } = entry;
    const space = modelSpace(app.ST.viewer, entry);
    if (!space) return null;
    // the batches are in the model's own view space, without the place that the person gave the model
    const own = mul(space.fromViewer, app.ST.viewer.modelMatrix(entry.mi) ?? scaling(1));
    const buildings = describeBuildings(new ModelWriter(editor.W, ifc.api, ifc.mid), model, own);
    const footprints = new Map(buildings.flatMap(({ guid, name, hull }): [string, Footprint][] => (hull && hull.length >= 3 ? [[guid, { name, hull }]] : [])));
    return {
      model: entry.name,
      name: uniqueBuildingName(buildings.map(({ name }) => name), wanted),
      empty: !model.storeys.length,
      at: suggestOffset(footprints, { count: buildings.length }),
      taken([x, y]) {
        const corners = [[0, 0], [SHELL.width, 0], [SHELL.width, SHELL.depth], [0, SHELL.depth]].map(([dx, dy]): Point => [x + dx, y + dy]);
        return refusal(footprints, { points: corners })?.building;
      },
    };
  } catch (error) {
    console.warn('The buildings of the open model could not be read.', error);
    return null;
  }
}
