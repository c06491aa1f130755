/// The plan after one change: what it costs must not grow with the rest of the storey.

import { refPoint } from '../bim/annotation/notes/references';
import { NOTHING, type PlanContext } from '../bim/annotation/notes/plan-context';
import { StoreyCut } from '../bim/plan/cut/storey-cut';
import { WallPictures } from '../bim/walls/plan/wall-pictures';
import { snapPoint, SnapIndex } from '../bim/plan/snap/snap';
import { BatchBuilder } from '../bim/model/batches';
import type { LoadedModel } from '../bim/model/types';
import type { Piece } from '../bim/ifc/meshes';
import type { Wall } from '../bim/walls/wall';
import { timed } from './tools/timed';

export default async function measure(): Promise<Record<string, number>> {
  // The large storey has ten times the elements of the small one: a result near 1 means that the
  // rest of the storey costs nothing, and one near 10 that the cost grows along with it.
  const ratio = async (cost: (count: number) => Promise<number> | number) => {
    await cost(100); // so that both meet warm code
    return (await cost(4000)) / (await cost(400));
  };
  return {
    'cutting one changed element among 4,000 against among 400': await ratio(recut),
    'joining one changed wall among 4,000 against among 400': await ratio(rejoin),
    'snapping among 4,000 walls against among 400': await ratio(snapping),
    'finding what 200 dimensions measure among 4,000 walls against among 400': await ratio(measuring),
  };
}

/// Boxes side by side, 40 in a row.
async function recut(count: number): Promise<number> {
  const builder = new BatchBuilder(0, new Map());
  for (let id = 1; id <= count; id++) builder.add(box(id));
  const classOf = new Map(Array.from({ length: count }, (_, i) => [i + 1, 'IfcFurniture']));
  const model: LoadedModel = { modelID: 0, keyBase: 0, storeys: [], storeyOf: new Map(), batches: builder.finish(), classOf, types: [] };
  // The matrix goes from metres to millimetres and from y up to a flat plan: height is 1000 y, and
  // the plan's second axis is -1000 z. The boxes reach from 0 to 2000 in height, so the cut at
  // 1200 goes through each of them.
  const cut = new StoreyCut(model, { cut: 1200, bottom: 0, toPlan: [1000, 0, 0, 0, 0, 0, 1000, 0, 0, -1000, 0, 0, 0, 0, 0, 1] }, () => false);
  await cut.build(async () => {});
  // The full cut is made before, outside the timing; here one element from the middle is cut
  // again, number 200 of 400.
  return timed(() => cut.update(new Set([count >> 1])), 30);
}

function box(id: number): Piece {
  // Boxes are 1 wide and 2 apart, so they never touch: number 85 stands at x = 10, z = -4.
  const [x, z] = [(id % 40) * 2, -Math.floor(id / 40) * 2];
  // The lowest bit of the corner's number gives x, the next the depth towards -z, the third the
  // height.
  const pos = Float32Array.from([0, 1, 2, 3, 4, 5, 6, 7].flatMap((i) => [x + (i & 1), i & 4 ? 2 : 0, z - (i & 2) / 2]));
  const faces = [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [3, 2, 6, 7], [2, 0, 4, 6], [1, 3, 7, 5]];
  return { id, color: [1, 1, 1, 1], pos, nrm: new Float32Array(24), idx: Uint32Array.from(faces.flatMap(([a, b, c, d]) => [a, b, c, a, c, d])), pass: 0, index: 0, total: 0 };
}

function walls(count: number): Wall[] {
  return Array.from({ length: count }, (_, i): Wall => {
    const [x, y] = [(i % 40) * 3000, Math.floor(i / 40) * 3000];
    // Odd walls run along x and even ones along y, so that they meet and there is something to
    // join: wall 1 ends at (6000, 0), where wall 2 begins, and wall 2 ends where wall 42 begins.
    return {
      id: i, guid: `w${i}`, storey: 1, name: '', mark: '', a: [x, y], b: i % 2 ? [x + 3000, y] : [x, y + 3000], bulge: 0, len: 3000, t: 200, typeKey: '', typeName: '', extSide: 'left',
      justification: 'center', baseOffset: 0, topLevel: '', topOffset: 0, fixedHeight: 0, height: 2700, lp: 0,
    };
  });
}

function rejoin(count: number): number {
  let all = walls(count);
  const pictures = new WallPictures();
  pictures.update(all);
  return timed(() => {
    // Gives a new list with a new object for one wall, equal in its values. All others remain the
    // same objects, so a comparison by identity finds exactly one changed wall.
    all = all.with(count >> 1, { ...all[count >> 1] });
    pictures.update(all);
  }, 30);
}

function snapping(count: number): number {
  const index = new SnapIndex(walls(count));
  // Prepared before the timing, so that the laps contain the look-ups and not the making of the
  // index.
  index.prepare();
  return timed(() => {
    // The points depend only on i and end at (3383, 6169), so both storeys are asked about the
    // same small corner, and only the number of walls elsewhere differs.
    for (let i = 0; i < 200; i++) snapPoint([i * 17, i * 31], { index, lines: [], points: [], anchors: [] }, { tol: 200, from: [0, 0], round: 10 });
  }, 10);
}

function measuring(count: number): number {
  const wallsHere = walls(count);
  const context: PlanContext = { ...NOTHING, wallsHere, walls: new Map(wallsHere.map((wall) => [wall.guid, wall])) };
  return timed(() => {
    // Two ends for each of 200 walls, 400 look-ups a run. Both measured storeys have all of these
    // walls; the warm-up with 100 has only the first half of them.
    for (let i = 0; i < 200; i++) for (const station of [0, 1]) refPoint({ k: 'w', wall: `w${i}`, reference: 'exterior', station }, context);
  }, 30);
}
