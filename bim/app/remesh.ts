/// Draws changed elements anew without touching the rest of their model. Their old triangles are blanked
/// where they lie; the new ones come into small batches of their own, which take in what earlier edits left
/// in such batches, so that their number stays that of the colours in use.

import { BatchBuilder } from '../model/batches';
import { eachRun } from '../model/bounds';
import type { ModelBatch, Piece } from '../model/types';
import { mul, scaling } from '../ifc/geometry/math';
import { nextTurn } from '../ifc/api';
import { place } from '../ifc/worker/place';
import { type BatchMesh, type EdgeLines, freeObject, type ModelLayer, showBatch, showLines } from '../view3d/layers';
import type { Viewer3D } from '../view3d/viewer';
import type { ModelEntry } from './state';
import type { Touched } from './touched';

const SLICE = 12; // ms
const SMALL = 20_000; // triangles up to which a batch of edits takes in more
const Z_UP_TO_Y_UP = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];

/// Batches that edits made, by whose they are.
const edited = new WeakSet<ModelBatch>();

export async function remesh(viewer: Viewer3D, entry: ModelEntry, touched: Touched): Promise<void> {
  const { model } = entry;
  const layer = viewer.layers.get(entry.mi);
  const pieces = await piecesOf(entry, touched.drawn);
  if (!layer || viewer.layers.get(entry.mi) !== layer) return;
  const old = new Set([...touched.drawn, ...touched.gone].map((id) => model.keyBase + id));
  const builder = new BatchBuilder(model.keyBase, model.storeyOf);
  for (const piece of pieces) builder.add(piece);
  takeOut(viewer, layer, entry, old);
  for (const batch of pieces.length ? [...model.batches] : []) {
    if (!edited.has(batch) || batch.triIds.length > SMALL) continue;
    for (const piece of piecesIn(batch, model.keyBase)) builder.add(piece);
    drop(viewer, layer, entry, batch);
  }
  const made = builder.finish();
  for (const batch of made) edited.add(batch);
  if (made.length) putIn(viewer, layer, entry, made);
  viewer.relist();
  viewer.applyVisibility();
}

/// The placed pieces of some products as the file stands now.
async function piecesOf({ ifc }: ModelEntry, ids: Iterable<number>): Promise<Piece[]> {
  const { api, mid } = ifc;
  const file = api.file(mid);
  const toWorld = mul(api.GetCoordinationMatrix(mid), mul(Z_UP_TO_Y_UP, scaling(api.geometry(mid).g.lengthUnit)));
  const pieces: Piece[] = [];
  let slice = performance.now();
  let index = 0;
  for (const id of ids) {
    const type = file.type(id);
    // openings are holes, not things
    if (!type || file.schema.isA(type, 'IFCFEATUREELEMENTSUBTRACTION')) continue;
    const geometry = api.geometry(mid);
    for (const { geomId, matrix, color } of geometry.pieces(id)) {
      const mesh = geometry.mesh(geomId)?.interleaved();
      if (!mesh?.indices.length) continue;
      const { pos, nrm } = place(mesh.vertices, mul(toWorld, matrix));
      pieces.push({ id, color: [color.x, color.y, color.z, color.w], pos, nrm, idx: mesh.indices, pass: type === 'IFCSPACE' ? 1 : 0, index, total: 0 });
    }
    index++;
    if (performance.now() - slice < SLICE) continue;
    await nextTurn();
    slice = performance.now();
  }
  return pieces;
}

/// What a batch still shows, as pieces again.
function piecesIn({ color, space, positions, normals, indices, elems }: ModelBatch, keyBase: number): Piece[] {
  return Array.from(elems.ids, (key, run): Piece => {
    const [v0, v1] = [elems.v0[run], elems.v0[run] + elems.vn[run]];
    const idx = indices.slice(elems.t0[run] * 3, (elems.t0[run] + elems.tn[run]) * 3).map((vertex) => vertex - v0);
    return { id: key - keyBase, color, pos: positions.subarray(v0 * 3, v1 * 3), nrm: normals.subarray(v0 * 3, v1 * 3), idx, pass: space ? 1 : 0, index: 0, total: 0 };
  });
}

function takeOut(viewer: Viewer3D, layer: ModelLayer, entry: ModelEntry, keys: ReadonlySet<number>): void {
  for (const mesh of [...layer.meshes]) {
    const { batch } = mesh.userData;
    const dead = new Set<number>();
    eachRun(batch.elems.ids, keys, (run) => dead.add(run));
    if (!dead.size) continue;
    if (dead.size === batch.elems.ids.length) {
      drop(viewer, layer, entry, batch);
      continue;
    }
    blank(mesh, dead);
    const kept = (_: number, run: number) => !dead.has(run);
    const { ids, t0, tn, v0, vn } = batch.elems;
    batch.elems = { ids: ids.filter(kept), t0: t0.filter(kept), tn: tn.filter(kept), v0: v0.filter(kept), vn: vn.filter(kept) };
    mesh.userData.boxes = undefined;
    if (mesh.userData.triIds !== batch.triIds) showBatch(mesh, viewer.vis, 'all');
    const lines = layer.edges.find((each) => each.userData.batch === batch);
    if (lines) blankLines(lines, keys, viewer);
  }
}

/// Makes the triangles of some runs nothing, in the batch and on the graphics card.
function blank({ geometry, userData }: BatchMesh, runs: ReadonlySet<number>): void {
  const { batch } = userData;
  const index = geometry.index!;
  for (const run of runs) {
    const start = batch.elems.t0[run] * 3;
    const count = batch.elems.tn[run] * 3;
    batch.indices.fill(0, start, start + count);
    if (userData.triIds !== batch.triIds) continue;
    index.array.fill(0, start, start + count);
    index.addUpdateRange(start, count);
  }
  index.needsUpdate = true;
}

function blankLines(lines: EdgeLines, keys: ReadonlySet<number>, viewer: Viewer3D): void {
  const { edges } = lines.userData;
  if (!edges) return;
  const dead = new Set<number>();
  const position = lines.geometry.attributes.position;
  eachRun(edges.ids, keys, (run) => {
    dead.add(run);
    const start = edges.s0[run] * 6;
    edges.positions.fill(0, start, start + edges.sn[run] * 6);
    if ('addUpdateRange' in position) position.addUpdateRange(start, edges.sn[run] * 6);
  });
  if (!dead.size) return;
  position.needsUpdate = true;
  const kept = (_: number, run: number) => !dead.has(run);
  lines.userData.edges = { ...edges, ids: edges.ids.filter(kept), s0: edges.s0.filter(kept), sn: edges.sn.filter(kept) };
  showLines(lines, viewer.vis, 'all');
}

function drop(viewer: Viewer3D, layer: ModelLayer, { model }: ModelEntry, batch: ModelBatch): void {
  const mine = (object: BatchMesh | EdgeLines) => object.userData.batch === batch;
  for (const object of [...layer.meshes.filter(mine), ...layer.edges.filter(mine)]) {
    if ('isMesh' in object) Object.assign(object.userData, { dead: true, treeWant: undefined, fullTree: undefined });
    freeObject(object);
    object.removeFromParent();
  }
  layer.meshes = layer.meshes.filter((mesh) => !mine(mesh));
  layer.spaceMeshes = layer.spaceMeshes.filter((mesh) => !mine(mesh));
  layer.edges = layer.edges.filter((lines) => !mine(lines));
  layer.batches = layer.batches.filter((other) => other !== batch);
  model.batches.splice(model.batches.indexOf(batch), 1);
  viewer.shifts.delete(batch);
}

function putIn(viewer: Viewer3D, layer: ModelLayer, { model }: ModelEntry, batches: ModelBatch[]): void {
  // the view makes them as it makes a whole model's; they then move into the layer that is there
  const made = viewer['makeLayer'](batches, layer.mi, []);
  layer.group.add(...made.meshes, ...made.edges);
  layer.meshes = [...layer.meshes, ...made.meshes];
  layer.spaceMeshes = [...layer.spaceMeshes, ...made.spaceMeshes];
  layer.edges = [...layer.edges, ...made.edges];
  layer.batches = [...layer.batches, ...batches];
  layer.box.union(made.box);
  layer.edgeJobs = made.edgeJobs;
  model.batches.push(...batches);
  layer.group.updateMatrixWorld(true);
  for (const mesh of made.meshes) showBatch(mesh, viewer.vis, 'all');
  if (viewer.colorMap || viewer.look === 'clay') viewer.applyClay();
  void viewer.fillEdges(layer);
  void viewer.prepareHits(layer);
}
