/// An element as a part that another application works on: its shape in its own frame, and the new shape that comes
/// back. A straight prism is written as an extrusion, which stays easy to change; everything else as a mesh.

import { refuse } from '../../../base/refusal';
import { localMesh, type Mesh, meshStats } from '../../../formats/partlink/mesh';
import { placeOf } from '../../edit/cutters/touching';
import { apply, invert } from '../../ifc/geometry/math';
import { type Box, boundsMapOf } from '../../model/bounds';
import { dropSet } from '../../model/project/info';
import { meshToPrism } from '../../model/solids/prism';
import type { LoadedModel } from '../../model/types';
import { WALL_PSET } from '../../walls/wall-model';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';

const PART_PSET = 'Orvane_PartLink';

/// Openings are seen only in what they cut, and spaces follow their walls.
export const mayLink = (w: ModelWriter, id: number): boolean => {
  const type = w.file.type(id) ?? '';
  return w.file.schema.isA(type, 'IFCELEMENT') && !w.file.schema.isA(type, 'IFCFEATUREELEMENT');
};

/// The shape in millimetres of the element's own frame. Its openings are not cut: they do that again in whatever shape
/// comes back, also when a door has moved meanwhile.
export function meshOfElement(w: ModelWriter, id: number): Mesh {
  const geometry = w.api.geometry(w.mid);
  const corners: number[] = [];
  for (const item of w.bodyItemsOf(id)) {
    for (const { mesh, geomId, matrix } of geometry.item(item)) {
      const { pos, idx } = mesh ?? geometry.mesh(geomId ?? 0) ?? { pos: [], idx: [] };
      for (const vertex of idx) corners.push(...apply(matrix, pos[vertex * 3], pos[vertex * 3 + 1], pos[vertex * 3 + 2]));
    }
  }
  return localMesh(corners, (...p) => p.map((value) => value * w.unitMm));
}

const NEAR = 3; // metres
const MOST_NEAR = 40;
const MOST_TRIANGLES = 8000; // of all of them

/// What stands near an element, the nearest first, in that element's own frame. What would be too much is left out.
export function meshesAround(w: ModelWriter, { batches, classOf, keyBase }: LoadedModel, id: number): { name: string; mesh: Mesh }[] {
  const boxes = boundsMapOf(batches, new Set([...classOf.keys()].map((each) => keyBase + each)));
  const own = boxes.get(keyBase + id);
  const back = invert(placeOf(w, id));
  if (!own || !back) return [];
  const gap = ({ min, max }: Box) => Math.hypot(...[0, 1, 2].map((axis) => Math.max(0, own.min[axis] - max[axis], min[axis] - own.max[axis])));
  const near = [...boxes].map(([key, box]) => ({ each: key - keyBase, far: gap(box) })).filter(({ each, far }) => each !== id && far <= NEAR && mayLink(w, each));
  const found: { name: string; mesh: Mesh }[] = [];
  let left = MOST_TRIANGLES;
  for (const { each } of near.sort((a, b) => a.far - b.far)) {
    if (found.length === MOST_NEAR) break;
    const triangles = w.trianglesOf(each);
    if (!triangles.length || triangles.length / 9 > left) continue;
    left -= triangles.length / 9;
    found.push({ name: w.read.str(w.read.a(each, 'Name')) ?? '', mesh: localMesh(triangles, (...p) => apply(back, ...p)) });
  }
  return found;
}

export interface PartOrigin {
  link: string;
  rev: number;
  app: string;
}

/// Gives an element the shape that came back.
export const replaceBody = (guid: string, mesh: Mesh, { link, rev, app }: PartOrigin) =>
  op((w) => {
    const [id] = w.index.withGuid(guid);
    if (id === undefined) refuse('partlink.err.gone');
    const prism = meshToPrism(mesh.positions, mesh.indices);
    const body = prism
      ? { type: 'SweptSolid', items: [w.extrudeAt(w.profileVoids(prism.outer, prism.holes), w.axisFrame(prism.origin, prism.n, prism.x), prism.depth)] }
      : w.bodyItems({ type: 'mesh', positions: [...mesh.positions], indices: [...mesh.indices] });
    // axes and symbols stay
    const others = w.read.refs(w.read.a(w.read.r(id, 'Representation'), 'Representations')).filter((each) => w.read.str(w.read.a(each, 'RepresentationIdentifier')) !== 'Body');
    w.setShape(id, [...others, w.rep('body', 'Body', body.type, body.items)]);
    // a wall that is drawn by its lengths and heights would get its old shape again: from now on it has one of its own
    dropSet(w, id, WALL_PSET);
    w.upsertPset(id, PART_PSET, [['Link', 'IFCLABEL', link], ['Revision', 'IFCINTEGER', rev], ['Application', 'IFCLABEL', app]]);
    return { id, ids: [id] };
  });

/// Whether an element has become what came back, and no rule of the model has given it another shape since.
export function builtAsSent(w: ModelWriter, guid: string, mesh: Mesh): boolean {
  const [id] = w.index.withGuid(guid);
  if (id === undefined) return false;
  const [built, sent] = [meshStats(meshOfElement(w, id)), meshStats(mesh)];
  const near = 0.5 + 0.0001 * Math.hypot(...[0, 1, 2].map((axis) => sent.box[axis + 3] - sent.box[axis]));
  return Math.abs(built.volume - sent.volume) <= 0.005 * sent.volume && built.box.every((value, i) => Math.abs(value - sent.box[i]) <= near);
}
