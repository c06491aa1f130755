/// A level that holds a roof and no walls is looked at from above: its plan is cut over the roof, unless somebody says
/// otherwise.

import type { Level } from '../../model/levels';
import { partsOf } from '../../write/elements';
import { kept, shapeLines } from '../../write/kept';
import type { ModelWriter } from '../../write/writer';
import { RANGE_DEFAULTS } from './plan-settings';

const WALLS = ['IFCWALL', 'IFCWALLSTANDARDCASE', 'IFCWALLELEMENTEDCASE', 'IFCCURTAINWALL'];
const OVER = 100; // mm

/// How high the highest corner of an element lies in the world, in mm.
const topOf = kept<number>((w, id) => (w.api.geometry(w.mid).uncut(id).bounds?.max[2] ?? -Infinity) * w.unitMm, shapeLines);

/// The heights at which the plans of such levels are cut, by their line ids.
export function roofCuts(w: ModelWriter, levels: readonly Pick<Level, 'id' | 'elevation'>[]): Map<number, number> {
  const roofs = w.index.ofType('IFCROOF');
  if (!roofs.length) return new Map();
  const storeyOf = w.storeyOf();
  const walled = new Set(WALLS.flatMap((name) => (w.file.schema.entity(name) ? w.index.ofType(name) : [])).map((id) => storeyOf.get(id)));
  return new Map(
    levels.flatMap(({ id, elevation }): [number, number][] => {
      const here = walled.has(id) ? [] : roofs.filter((roof) => storeyOf.get(roof) === id);
      const top = Math.max(...here.flatMap((roof) => [roof, ...partsOf(w, roof)]).map((each) => topOf(w, each))) - elevation;
      const cut = Math.ceil((top + OVER) / OVER) * OVER;
      return cut > RANGE_DEFAULTS.cut ? [[id, cut]] : []; // a low one lies under the usual cut
    }),
  );
}
