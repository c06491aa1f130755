/// What the 3D view draws, as triangles in the model's own millimetres: roofs to lay modules on, and all that throws shadows.

import { roofFaces, type RoofFace, type SolarSite } from '../../../engines/solar';
import { apply, mul, scaling } from '../../ifc/geometry/math';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { modelSpace } from '../../plan/plan-space';
import { partsOf } from '../../write/elements';
import type { ModelWriter } from '../../write/writer';

type Put = (id: number, corner: readonly number[]) => void;

/// Passes the corners of the wanted elements, three for each triangle.
function eachCorner(app: HalvynContext, entry: ModelEntry, wanted: (id: number) => boolean, put: Put): void {
  const { viewer } = app.ST;
  const space = modelSpace(viewer, entry);
  if (!space) return;
  const toModel = mul(space.fromViewer, viewer.modelMatrix(entry.mi) ?? scaling(1));
  const { batches, keyBase } = entry.model;
  for (const { space: isSpace, positions: p, indices, elems } of batches) {
    if (isSpace) continue;
    elems.ids.forEach((key, run) => {
      const id = key - keyBase;
      if (!wanted(id)) return;
      for (let i = 3 * elems.t0[run]; i < 3 * (elems.t0[run] + elems.tn[run]); i++) {
        const at = 3 * indices[i];
        put(id, apply(toModel, p[at], p[at + 1], p[at + 2]));
      }
    });
  }
}

/// The roofs' faces, by the GlobalId of what they are part of.
export function facesIn(app: HalvynContext, entry: ModelEntry, w: ModelWriter, site: SolarSite): RoofFace[] {
  const roofs = w.index.ofType('IFCROOF');
  const ids = new Set([
    ...roofs, ...roofs.flatMap((id) => partsOf(w, id)).filter((id) => !/WINDOW|WALL/.test(w.file.type(id) ?? '')),
    ...w.index.ofType('IFCSLAB').filter((id) => w.read.enm(w.read.a(id, 'PredefinedType')) === 'ROOF'),
  ]);
  const tris = new Map<number, number[]>();
  eachCorner(app, entry, (id) => ids.has(id), (id, corner) => {
    const own = tris.get(id);
    if (own) own.push(...corner);
    else tris.set(id, [...corner]);
  });
  return roofFaces([...tris].map(([id, own]) => ({ owner: w.guidOf(id) ?? '', tris: own })), site);
}

/// All that reaches above a height. The arrays themselves are left out.
export function shadesIn(app: HalvynContext, entry: ModelEntry, arrays: ReadonlySet<number>, above: number): Float64Array<ArrayBuffer> {
  let all = new Float64Array(9 * 4096);
  let [count, corner, high] = [0, 0, -Infinity];
  eachCorner(app, entry, (id) => !arrays.has(id), (_, [x, y, z]) => {
    if (count + 9 > all.length) {
      const more = new Float64Array(all.length * 2);
      more.set(all);
      all = more;
    }
    all[count + corner] = x;
    all[count + corner + 1] = y;
    all[count + corner + 2] = z;
    high = Math.max(high, z);
    corner += 3;
    if (corner < 9) return;
    if (high > above) count += 9;
    [corner, high] = [0, -Infinity];
  });
  return all.slice(0, count);
}
