/// Draws changed elements anew without touching the rest of their model. Their old triangles are blanked
/// where they lie; the new ones come into small batches of their own, which take in what earlier edits left
/// in such batches, so that their number stays that of the colours in use.

import { BatchBuilder } from '../model/batches';
import type { ModelBatch } from '../model/types';
import type { Piece } from '../ifc/meshes';
import { mul, scaling } from '../ifc/geometry/math';
import { nextTurn } from '../ifc/api';
import { place } from '../ifc/worker/place';
import type { Viewer3D } from '../view3d/viewer';
import type { ModelEntry } from '../core/state';
import type { Touched } from '../model/touched';

const SLICE = 12; // ms
const SMALL = 20_000; // triangles up to which a batch of edits takes in more
const Z_UP_TO_Y_UP = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];

/// Batches that edits made, by whose they are.
const edited = new WeakSet<ModelBatch>();

export async function remesh(viewer: Viewer3D, entry: ModelEntry, touched: Touched): Promise<void> {
  const { model, mi } = entry;
  const layer = viewer.layers.get(mi);
  const pieces = await piecesOf(entry, touched.drawn);
  if (!layer || viewer.layers.get(mi) !== layer) return;
  const keys = new Set([...touched.drawn, ...touched.gone].map((id) => model.keyBase + id));
  const builder = new BatchBuilder(model.keyBase, model.storeyOf);
  for (const piece of pieces) builder.add(piece);
  const merged = new Set(pieces.length ? model.batches.filter((batch) => edited.has(batch) && batch.triIds.length <= SMALL) : []);
  for (const batch of merged) for (const piece of piecesIn(batch, model.keyBase)) if (!keys.has(model.keyBase + piece.id)) builder.add(piece);
  const made = builder.finish();
  for (const batch of made) edited.add(batch);
  const now = viewer.replaceBatches(mi, keys, merged, made);
  model.batches.length = 0;
  for (const batch of now) model.batches.push(batch);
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
