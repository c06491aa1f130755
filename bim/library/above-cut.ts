/// What the library hung above the height at which a plan is cut, such as the wall units of a kitchen: the plan shows it
/// dashed.

import { ringOf, turned, type Point } from '../../base/plane';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { convexHull, type XY } from '../write/library-item';
import { turnOf } from '../write/placer';
import type { ModelWriter } from '../write/writer';
import { spotOf } from './blocks';
import { invertPoint } from './plan-axes';

interface Shape {
  from: number; // mm above the insertion point
  outline: XY[]; // in its own axes
}
const TYPES = ['IFCFURNITURETYPE', 'IFCFURNISHINGELEMENTTYPE', 'IFCELECTRICAPPLIANCETYPE'];

export function aboveCut(kit: () => DrawKit): DrawExtension {
  // Keyed by the writer's file, then by type id. The outline is measured on the first occurrence
  // of a type and shared by the others. A null is kept as well, so a type without a usable outline
  // is not measured again.
  const shapes = new WeakMap<object, Map<number, Shape | null>>(); // by type
  let known: { file: unknown; version: number; all: { id: number; shape: Shape }[] } | null = null;

  const shapeOf = (w: ModelWriter, type: number, id: number): Shape | null => {
    const own = shapes.get(w.file) ?? new Map<number, Shape | null>();
    shapes.set(w.file, own);
    if (!own.has(type)) own.set(type, read(w, id));
    return own.get(type)!;
  };
  const hung = (w: ModelWriter) => {
    // The list is good as long as both the file and its version are the same; any other pair
    // gathers it anew.
    if (known?.file === w.file && known.version === w.file.version) return known.all;
    // A schema may lack some of these classes, so the index is asked only for those it has.
    const all = TYPES.flatMap((name) => (w.file.schema.entity(name) ? w.index.ofType(name) : [])).flatMap((type) => {
      // The two alternatives stand apart: a Tag passes when it starts with "sha:", or when "@" and
      // a digit occur anywhere in it.
      if (!/^sha:|@\d+/.test(w.read.str(w.read.a(type, 'Tag')) ?? '')) return []; // none of the library's
      const ids = w.relationsOf(type, 'IFCRELDEFINESBYTYPE', 'RelatingType').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')));
      const shape = ids.length ? shapeOf(w, type, ids[0]) : null;
      return shape && shape.from > 0 ? ids.map((id) => ({ id, shape })) : [];
    });
    known = { file: w.file, version: w.file.version, all };
    return all;
  };

  return {
    tools: [],
    scene(scene, view) {
      if (!view || kit().S.kind !== 'plan' || scene.draftingView) return;
      const w = kit().writer();
      const matrix = kit().storeyMatrix(view.level.id);
      // Without a matrix the loop has nothing to run over, which is what makes `matrix!` hold
      // inside it.
      for (const { id, shape } of matrix ? hung(w) : []) {
        // With the cut at 1200, a shape that starts at 1400 is drawn and one at 900 is skipped.
        if (shape.from < scene.cutZ || w.storeyOf(id) !== view.level.id) continue;
        const spot = spotOf(w, id);
        const { x, y } = invertPoint(matrix!, spot.x, spot.y);
        // A unit at 120° on a storey turned by 30° is drawn at 90°.
        const angle = ((spot.rot - turnOf(matrix!)) * Math.PI) / 180;
        const poly = shape.outline.map((p): Point => {
          const [u, v] = turned(p, angle);
          return [x + u, y + v];
        });
        scene.symbols.push({ key: kit().kb + id, guid: w.guidOf(id) ?? undefined, dashed: [ringOf(poly)], poly });
      }
    },
  };
}

function read(w: ModelWriter, id: number): Shape | null {
  const { x, y, rot } = spotOf(w, id);
  const floor = w.read.placement(w.read.r(id, 'ObjectPlacement'))[14] * w.unitMm;
  const corners = w.trianglesOf(id);
  let from = Infinity;
  const points: XY[] = [];
  for (let i = 0; i < corners.length; i += 3) {
    from = Math.min(from, corners[i + 2] - floor);
    // Undoes the place and turn of this one occurrence, so that `scene` can apply those of any
    // other.
    points.push(turned([corners[i] - x, corners[i + 1] - y], (-rot * Math.PI) / 180));
  }
  const outline = convexHull(points);
  // Without triangles `from` is still Infinity, but the hull is then too short and null is given.
  return outline.length < 3 ? null : { from: Math.round(from), outline };
}
