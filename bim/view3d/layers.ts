/// One open model in the scene: a mesh per display batch, and the edge lines of a storey in one object. What
/// is hidden costs what is hidden: as long as nothing is ghosted or isolated, a batch keeps its index, and the triangles of
/// hidden elements are blanked in place.

import { Box3, BufferAttribute, BufferGeometry, Group, LineSegments, type Material, Mesh, Sphere, Vector3 } from 'three';
import type { MeshBVH } from 'three-mesh-bvh';
import { type Box, boundsOf, eachRun } from '../model/bounds';
import type { BatchEdges } from '../model/edges';
import type { ElementRuns, ModelBatch } from '../model/types';
import { batchIndex, edgeIndex, GHOST, SOLID, type States } from '../model/visibility';
import { spansOf } from './materials';

declare module '../model/types' {
  interface ModelBatch {
    box?: Box; // round its positions, where whoever made them found it on the way
  }
}

export interface BatchData {
  batch: ModelBatch;
  triIds: Uint32Array; // element key per drawn triangle
  nSolid: number; // triangles drawn solid; ghosted ones follow
  space: boolean;
  marker: boolean;
  boxes?: Float32Array; // of each element run, made by the first ray that asks
  treeWant?: Uint32Array; // the index a picking tree was asked for
  fullTree?: MeshBVH; // over the batch's own index, so it outlives every change of visibility
  dead?: boolean; // the layer was freed
  span?: KeySpan;
}

export type BatchMesh = Mesh<BufferGeometry, Material[]> & { userData: BatchData };

export interface EdgeData {
  batches: ModelBatch[]; // of one storey
  edges?: BatchEdges; // of all of them, once they are found
  parts: EdgePart[];
  blanks?: boolean; // some are blanked in place
  span?: KeySpan;
}

/// The runs of one batch among those of its storey, as its elements were when its edges were found.
export interface EdgePart {
  batch: ModelBatch;
  elems: ElementRuns;
  from: number;
  to: number;
}
export type EdgeLines = LineSegments<BufferGeometry, Material[]> & { userData: EdgeData };

export interface ModelLayer {
  mi: number;
  group: Group; // its matrix is the model's placement
  meshes: BatchMesh[];
  edges: EdgeLines[];
  spaceMeshes: BatchMesh[];
  batches: ModelBatch[];
  markers: BatchMesh[];
  markerLines: EdgeLines[];
  box: Box3; // of the elements, in the group's own space
  edgeJobs: EdgeLines[] | null;
  edgesReady: boolean;
  seeThrough: number; // 0 to 1
  hiddenStoreys: Set<number>;
  classAt(key: number): string | undefined;
  materials: Map<string, Material>; // by name: batches of one colour share theirs
}

export function batchMesh(batch: ModelBatch, materials: Material[], marker = false): BatchMesh {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(batch.positions, 3));
  geometry.setAttribute('normal', new BufferAttribute(batch.normals, 3));
  geometry.setIndex(new BufferAttribute(batch.indices, 1));
  if (batch.box) boundBy(geometry, boxOf(batch.box));
  else setBounds(geometry, batch.positions);
  const data: BatchData = { batch, triIds: batch.triIds, nSolid: batch.triIds.length, space: batch.space, marker };
  const mesh = new Mesh(geometry, materials) as BatchMesh;
  mesh.userData = data;
  mesh.matrixAutoUpdate = false;
  setRuns(geometry, data.nSolid * 3, 0);
  // ghosted elements cast no shadow
  mesh.onBeforeShadow = () => geometry.setDrawRange(0, data.nSolid * 3);
  mesh.onAfterShadow = () => geometry.setDrawRange(0, data.triIds.length * 3);
  return mesh;
}

/// Lines without segments yet; `fillLines` brings them.
export function edgeLines(batches: ModelBatch[], materials: Material[]): EdgeLines {
  const lines = new LineSegments(new BufferGeometry(), materials) as unknown as EdgeLines;
  lines.userData = { batches, parts: [] };
  lines.matrixAutoUpdate = false;
  lines.visible = false;
  return lines;
}

export function fillLines(lines: EdgeLines, edges: BatchEdges, parts: EdgePart[]): void {
  const { geometry } = lines;
  geometry.setAttribute('position', new BufferAttribute(edges.positions, 3));
  geometry.setAttribute('span', new BufferAttribute(spansOf(edges.positions), 1, true));
  setBounds(geometry, edges.positions);
  setRuns(geometry, edges.positions.length / 3, 0);
  Object.assign(lines.userData, { edges, parts });
}

/// Takes out the lines of elements that an edit took out of their batches, or of batches that are gone.
export function trimLines(lines: EdgeLines, batches: ReadonlySet<ModelBatch>): void {
  const { edges, parts } = lines.userData;
  if (!edges) return;
  const position = lines.geometry.attributes.position as BufferAttribute;
  for (const part of parts) {
    const elems = batches.has(part.batch) ? part.batch.elems : undefined;
    if (elems === part.elems) continue;
    const left = new Set(elems?.ids);
    for (let run = part.from; run < part.to; run++) {
      if (!edges.sn[run] || left.has(edges.ids[run])) continue;
      const start = edges.s0[run] * 6;
      const count = edges.sn[run] * 6;
      edges.positions.fill(0, start, start + count);
      edges.sn[run] = 0;
      position.addUpdateRange(start, count);
      position.needsUpdate = true;
    }
    if (elems) part.elems = elems;
  }
  lines.userData.parts = parts.filter(({ batch }) => batches.has(batch));
}

/// The box and bounding sphere of a geometry, in one pass over its raw positions. The sphere is the box's
/// own: it only decides what a ray or the camera may skip.
export function setBounds(geometry: BufferGeometry, positions: ArrayLike<number>): void {
  let [x0, y0, z0, x1, y1, z1] = [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
  for (let i = 0; i < positions.length; i += 3) {
    const x = positions[i];
    const y = positions[i + 1];
    const z = positions[i + 2];
    if (x < x0) x0 = x;
    if (x > x1) x1 = x;
    if (y < y0) y0 = y;
    if (y > y1) y1 = y;
    if (z < z0) z0 = z;
    if (z > z1) z1 = z;
  }
  boundBy(geometry, new Box3(new Vector3(x0, y0, z0), new Vector3(x1, y1, z1)));
}

const boxOf = ({ min, max }: Box) => new Box3(new Vector3().fromArray(min), new Vector3().fromArray(max));

function boundBy(geometry: BufferGeometry, box: Box3): void {
  geometry.boundingBox = box;
  geometry.boundingSphere = box.isEmpty() ? new Sphere() : new Sphere(box.getCenter(new Vector3()), box.min.distanceTo(box.max) / 2);
}

/// Takes elements out of a batch: their triangles become nothing, there and on the graphics card. False when nothing
/// is left of it.
export function takeRuns(mesh: BatchMesh, keys: ReadonlySet<number>, vis: States): boolean {
  const { geometry, userData: data } = mesh;
  const { batch } = data;
  const runs = new Set(runsOf(batch.elems.ids, keys));
  if (!runs.size) return true;
  if (runs.size === batch.elems.ids.length) return false;
  const index = geometry.index!;
  const inPlace = data.triIds === batch.triIds;
  for (const run of runs) {
    const start = batch.elems.t0[run] * 3;
    const count = batch.elems.tn[run] * 3;
    batch.indices.fill(0, start, start + count);
    if (!inPlace) continue;
    (index.array as Uint32Array).fill(0, start, start + count);
    index.addUpdateRange(start, count);
  }
  const kept = (_: number, run: number) => !runs.has(run);
  const { ids, t0, tn, v0, vn } = batch.elems;
  batch.elems = { ids: ids.filter(kept), t0: t0.filter(kept), tn: tn.filter(kept), v0: v0.filter(kept), vn: vn.filter(kept) };
  batch.box = boundsOf([batch], batch.elems.ids);
  boundBy(geometry, batch.box ? boxOf(batch.box) : new Box3());
  data.boxes = undefined;
  if (inPlace) index.needsUpdate = true;
  else showBatch(mesh, vis, 'all');
  return true;
}

/// Brings what a batch draws in line with the visibility, given the keys whose state changed.
export function showBatch(mesh: BatchMesh, vis: States, changed: ReadonlySet<number> | 'all'): void {
  const { geometry, userData: data } = mesh;
  const { batch } = data;
  const index = geometry.index!;
  const inPlace = data.triIds === batch.triIds;
  if (changed !== 'all') {
    if (untouched(data, batch.elems.ids, changed)) return;
    const runs = runsOf(batch.elems.ids, changed);
    if (!runs.length) return;
    if (inPlace && canBlank(batch.elems.ids, runs, vis)) {
      // the graphics card holds the same values as the copy, so only the runs travel
      if (index.array === batch.indices) index.array = batch.indices.slice();
      for (const run of runs) {
        const start = batch.elems.t0[run] * 3;
        const end = start + batch.elems.tn[run] * 3;
        if (vis.state(batch.elems.ids[run]) === SOLID) (index.array as Uint32Array).set(batch.indices.subarray(start, end), start);
        else index.array.fill(0, start, end);
        index.addUpdateRange(start, end - start);
      }
      index.needsUpdate = true;
      return;
    }
  }
  const drawn = batchIndex(batch, vis);
  if (index.array === drawn.index) return;
  if (inPlace && drawn.index === batch.indices) {
    index.array = batch.indices;
    index.clearUpdateRanges();
    index.needsUpdate = true;
    return;
  }
  geometry.setIndex(new BufferAttribute(drawn.index, 1));
  data.triIds = drawn.triIds;
  data.nSolid = drawn.nSolid;
  setRuns(geometry, drawn.nSolid * 3, drawn.nGhost * 3);
}

/// The same for edge lines. A segment with a span of 0 is not drawn.
export function showLines(lines: EdgeLines, vis: States, changed: ReadonlySet<number> | 'all'): void {
  const { geometry, userData: data } = lines;
  const { edges } = data;
  if (!edges) return;
  const span = geometry.attributes.span as BufferAttribute;
  if (changed !== 'all') {
    if (untouched(data, edges.ids, changed)) return;
    const runs = runsOf(edges.ids, changed);
    if (!runs.length) return;
    if (!geometry.index && canBlank(edges.ids, runs, vis)) {
      for (const run of runs) {
        const start = edges.s0[run] * 2;
        const end = start + edges.sn[run] * 2;
        if (vis.state(edges.ids[run]) === SOLID) (span.array as Uint8Array).set(spansOf(edges.positions.subarray(start * 3, end * 3)), start);
        else span.array.fill(0, start, end);
        span.addUpdateRange(start, end - start);
      }
      span.needsUpdate = true;
      data.blanks = true;
      return;
    }
  }
  if (data.blanks) {
    span.array = spansOf(edges.positions);
    span.clearUpdateRanges();
    span.needsUpdate = true;
    data.blanks = false;
  }
  const drawn = vis.plain ? null : edgeIndex(edges, vis);
  const whole = !drawn || drawn.nSolid === drawn.all;
  geometry.setIndex(whole ? null : new BufferAttribute(drawn.index, 1));
  if (whole) setRuns(geometry, edges.positions.length / 3, 0);
  else setRuns(geometry, drawn.nSolid * 2, drawn.nGhost * 2);
}

/// The lowest and highest key of a mesh or of lines, kept so that the many that a change doesn't touch cost next to
/// nothing.
interface KeySpan {
  ids: Uint32Array;
  first: number;
  last: number;
}

function untouched(data: { span?: KeySpan }, ids: Uint32Array, keys: ReadonlySet<number>): boolean {
  if (data.span?.ids !== ids) {
    data.span = { ids, first: Infinity, last: -Infinity };
    for (const id of ids) {
      if (id < data.span.first) data.span.first = id;
      if (id > data.span.last) data.span.last = id;
    }
  }
  const { first, last } = data.span;
  for (const key of keys) if (key >= first && key <= last) return false;
  return true;
}

/// Above this many runs, one new index is cheaper than many small changes.
const MOST_BLANKS = 256;

function runsOf(ids: Uint32Array, keys: ReadonlySet<number>): number[] {
  const runs: number[] = [];
  eachRun(ids, keys, (run) => runs.push(run));
  return runs;
}

function canBlank(ids: Uint32Array, runs: number[], vis: States): boolean {
  return runs.length <= MOST_BLANKS && runs.every((run) => vis.state(ids[run]) !== GHOST);
}

/// Solid things are drawn with the first material, ghosted ones with the second.
function setRuns(geometry: BufferGeometry, solid: number, ghost: number): void {
  geometry.clearGroups();
  if (solid) geometry.addGroup(0, solid, 0);
  if (ghost) geometry.addGroup(solid, ghost, 1);
  // without groups the whole index would be drawn
  geometry.setDrawRange(0, solid + ghost);
}

/// Gives back what a mesh or line object holds on the graphics card. Its materials belong to the layer.
export function freeObject(object: BatchMesh | EdgeLines): void {
  object.geometry.dispose();
}
