/*
 * Checks that what the meshes and edge lines really draw agrees with the visibility and with
 * edits. `setUp` builds batches, meshes and filled lines from eight boxes, and `drawn` reads the
 * element keys back from the raw buffers. The tests change the visibility or the runs of a batch,
 * let the layer functions follow, and compare the result with the expected keys.
 */
import { expect, test } from 'vitest';
import { boxes, modelOf } from '../../tests/page/view3d/house';
import { batchEdges, joinEdges } from '../model/edges';
import type { ModelBatch } from '../model/types';
import { Visibility } from '../model/visibility';
import { batchMesh, edgeLines, fillLines, showBatch, showLines, takeRuns, trimLines } from './layers';

const setUp = () => {
  const made = boxes(8);
  // Even ids get an alpha of 0 and odd ones 1, so the boxes don't all share one colour.
  for (const piece of made.pieces) piece.color = [1, 1, 1, piece.id % 2];
  const { batches } = modelOf(made);
  const found = batches.map((batch) => batchEdges(batch));
  const lines = edgeLines(batches, []);
  let runs = 0;
  // `from` is read before `to` moves the counter on, so the parts join without gaps: two batches
  // of four runs give 0 to 4 and 4 to 8. This must follow the order in which the edges were
  // joined.
  fillLines(lines, joinEdges(found), batches.map((batch, i) => ({ batch, elems: batch.elems, from: runs, to: (runs += found[i].ids.length) })));
  return { batches, lines, meshes: batches.map((batch) => batchMesh(batch, [])), vis: new Visibility() };
};

/// The element keys that are really drawn: triangles with an area, segments with a length.
function drawn({ meshes, lines }: ReturnType<typeof setUp>): { faces: number[]; edges: number[] } {
  const faces = new Set<number>();
  for (const { geometry, userData } of meshes) {
    const index = geometry.index!.array;
    for (const { start, count } of geometry.groups) {
      // A blanked triangle has the same vertex at all its corners, so equal first indices mean
      // that nothing is drawn. Going through every group counts ghosted triangles too.
      for (let i = start; i < start + count; i += 3) if (index[i] !== index[i + 1]) faces.add(userData.triIds[i / 3]);
    }
  }
  const edges = new Set<number>();
  const { ids, s0, sn, positions } = lines.userData.edges!;
  const shown = new Set(lines.geometry.index?.array);
  ids.forEach((key, run) => {
    // `s0` counts segments, each with two vertices of three values: a run from segment 12 starts
    // at vertex 24 and at value 72.
    const vertex = s0[run] * 2;
    const there = sn[run] > 0 && (!lines.geometry.index || shown.has(vertex)) && lines.geometry.attributes.span.array[vertex] > 0;
    if (there && positions.subarray(s0[run] * 6, s0[run] * 6 + 6).some((value) => value)) edges.add(key);
  });
  // The default sort compares numbers as text, which does no harm because the expected keys are
  // sorted the same way.
  return { faces: [...faces].sort(), edges: [...edges].sort() };
}

test('hiding one by one, isolating and showing again all draw what the visibility says', () => {
  const view = setUp();
  const keys = view.batches.flatMap((batch: ModelBatch) => [...batch.elems.ids]).sort();
  const follow = () => {
    // Taken once and handed to all meshes and the lines, so both follow the same set of changes.
    const changed = view.vis.takeChanged();
    for (const mesh of view.meshes) showBatch(mesh, view.vis, changed);
    showLines(view.lines, view.vis, changed);
    const expected = keys.filter((key) => !view.vis.isHidden(key));
    expect(drawn(view)).toEqual({ faces: expected, edges: expected });
  };
  view.vis.hide([keys[0], keys[5]]);
  follow();
  view.vis.unhide([keys[5]]);
  follow();
  view.vis.isolate(keys.slice(2, 5));
  follow();
  view.vis.hide([keys[3]]);
  follow();
  view.vis.isolate(keys.slice(2, 5), { ghost: true });
  follow();
  view.vis.showAll();
  follow();
  // One more hide after `showAll` checks that the return to the whole view left buffers that can
  // still be changed.
  view.vis.hide([keys[1]]);
  follow();
});

test('an element that an edit took out of its batch loses its lines; the others keep theirs', () => {
  const view = setUp();
  const [first, second] = view.batches;
  const gone = first.elems.ids[1];
  const kept = (_: number, run: number) => run !== 1;
  const { ids, t0, tn, v0, vn } = first.elems;
  // A new object is needed: `trimLines` compares `elems` by identity and would pass over one
  // changed in place. All five arrays lose the same position, so they stay parallel.
  first.elems = { ids: ids.filter(kept), t0: t0.filter(kept), tn: tn.filter(kept), v0: v0.filter(kept), vn: vn.filter(kept) };
  trimLines(view.lines, new Set([first, second]));
  expect(drawn(view).edges).toEqual([...first.elems.ids, ...second.elems.ids].sort());
  // With its batch missing from the set, every run of the first batch is trimmed.
  trimLines(view.lines, new Set([second]));
  expect(drawn(view).edges).toEqual([...second.elems.ids].sort());
  expect(drawn(view).edges).not.toContain(gone);
});

test('a batch is no larger than what an edit left of it', () => {
  const { meshes, vis } = setUp();
  const [mesh] = meshes;
  const { batch } = mesh.userData;
  const before = mesh.geometry.boundingBox!.clone();
  // Takes out all but the first element. With none left, `takeRuns` would return false and leave
  // the bounds alone.
  takeRuns(mesh, new Set(batch.elems.ids.slice(1)), vis);
  const { boundingBox, boundingSphere } = mesh.geometry;
  // `containsBox` also holds for an equal box, so only the second half proves that it shrank.
  expect(before.containsBox(boundingBox!) && !before.equals(boundingBox!)).toBe(true);
  expect(boundingSphere!.radius).toBeCloseTo(boundingBox!.min.distanceTo(boundingBox!.max) / 2);
});
