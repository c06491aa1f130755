/// An element as a part that another application works on: its shape in its own frame, and the new shape that comes
/// back. Where that is made of prisms it is written as extrusions, which stay exact and easy to change; else as a mesh.

import { meshToPrism } from '../../../base/prism';
import { refuse } from '../../../base/refusal';
import { type Context, contextMeshes } from '../../../formats/partlink/context';
import { localMesh, type Mesh, meshStats } from '../../../formats/partlink/mesh';
import type { PartPrism, PartSolid } from '../../../formats/partlink/solid';
import type { ReadUpdate } from '../../../formats/partlink/update';
import { placeOf } from '../../edit/cutters/touching';
import { apply, invert } from '../../ifc/geometry/math';
import { boundsMapOf } from '../../model/bounds';
import { dropSet } from '../../model/project/info';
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

/// What stands near an element, in that element's own frame.
export function meshesAround(w: ModelWriter, { batches, classOf, keyBase }: LoadedModel, id: number): Context {
  const boxes = boundsMapOf(batches, new Set([...classOf.keys()].map((each) => keyBase + each)));
  const own = boxes.get(keyBase + id);
  const back = invert(placeOf(w, id));
  if (!own || !back) return { meshes: [], omitted: 0, outside: 0, triangles: 0 };
  const others = [...boxes].map(([key, box]) => ({ each: key - keyBase, box })).filter(({ each }) => each !== id && mayLink(w, each));
  const neighbours = others.map(({ each, box }) => ({ box, about: () => ({ id: w.guidOf(each) ?? '', name: w.read.str(w.read.a(each, 'Name')) ?? '', cls: classOf.get(each) ?? '' }), triangles: () => w.trianglesOf(each) }));
  return contextMeshes(neighbours, own, { radius: NEAR, toLocal: (...p) => apply(back, ...p) });
}

// ---- the way back

/// How a shape that came back is written.
export type BodyForm = { as: 'csg'; solid: PartSolid } | { as: 'prism'; prism: PartPrism } | { as: 'mesh' };

export function bodyForm({ solid, mesh }: Pick<ReadUpdate, 'solid' | 'mesh'>): BodyForm {
  if (solid && solid.steps.length > 1) return { as: 'csg', solid };
  const prism = solid?.steps[0] ?? meshToPrism(mesh.positions, mesh.indices);
  return prism ? { as: 'prism', prism } : { as: 'mesh' };
}

export function prismItem(w: ModelWriter, prism: PartPrism): number {
  const { origin, n, x, depth } = prism;
  return w.extrudeAt('circle' in prism ? circleProfile(w, prism.circle) : w.profileVoids(prism.outer, prism.holes), w.axisFrame(origin, n, x), depth);
}

function circleProfile(w: ModelWriter, { c: [x, y], r }: { c: readonly [number, number]; r: number }): number {
  const at = w.make('IFCAXIS2PLACEMENT2D', w.H(w.point2(w.u(x), w.u(y))), null);
  return w.make('IFCCIRCLEPROFILEDEF', w.E('AREA'), null, w.H(at), w.round(w.u(r)));
}

export function solidItem(w: ModelWriter, form: Exclude<BodyForm, { as: 'mesh' }>): { type: string; item: number } {
  if (form.as === 'prism') return { type: 'SweptSolid', item: prismItem(w, form.prism) };
  const [first, ...steps] = form.solid.steps;
  const item = steps.reduce((whole, step) => w.make('IFCBOOLEANRESULT', w.E(step.op === 'cut' ? 'DIFFERENCE' : 'UNION'), w.H(whole), w.H(prismItem(w, step))), prismItem(w, first));
  return { type: 'CSG', item };
}

/// The surface style of the first item that has one; it may lie on what an item is made of.
function styleOf(w: ModelWriter, items: readonly number[], depth = 0): number | undefined {
  for (const item of items) {
    const [styled] = w.styledOf(item);
    const [given] = styled === undefined ? [] : w.read.refs(w.read.a(styled, 'Styles'));
    if (given !== undefined) return w.file.type(given) === 'IFCPRESENTATIONSTYLEASSIGNMENT' ? w.read.refs(w.read.a(given, 'Styles'))[0] : given;
    const source = w.file.type(item) === 'IFCMAPPEDITEM' ? w.read.r(w.read.r(item, 'MappingSource'), 'MappedRepresentation') : undefined;
    const below = source === undefined ? [w.read.r(item, 'FirstOperand')].filter((each) => each !== undefined) : w.read.refs(w.read.a(source, 'Items'));
    const found = depth < 8 && below.length ? styleOf(w, below, depth + 1) : undefined;
    if (found !== undefined) return found;
  }
  return undefined;
}

export interface PartOrigin {
  link: string;
  rev: number;
  app: string;
}

/// Gives an element the shape that came back.
export const replaceBodyOp = (guid: string, mesh: Mesh, { link, rev, app }: PartOrigin, form: BodyForm = { as: 'mesh' }) =>
  op((w) => {
    const [id] = w.index.withGuid(guid);
    if (id === undefined) refuse('partlink.err.gone');
    const solid = form.as === 'mesh' ? null : solidItem(w, form);
    const body = solid ? { type: solid.type, items: [solid.item] } : w.bodyItems({ type: 'mesh', positions: [...mesh.positions], indices: [...mesh.indices] });
    const style = styleOf(w, w.bodyItemsOf(id));
    if (style !== undefined) for (const item of body.items) w.styleItem(item, style);
    // axes and symbols stay; some programs give the body no name
    const shapes = w.read.refs(w.read.a(w.read.r(id, 'Representation'), 'Representations'));
    const isBody = (each: number) => w.read.str(w.read.a(each, 'RepresentationIdentifier'))?.toLowerCase() === 'body';
    const others = shapes.some(isBody) ? shapes.filter((each) => !isBody(each)) : [];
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
