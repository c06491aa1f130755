import { expect, test } from 'vitest';
import { encodeMesh, localMesh, meshStats } from '../../formats/partlink/mesh';
import { type PartPackage, readUpdate } from '../../formats/partlink/update';
import type { PartStore } from '../../shell/files/part-links';
import { Model } from '../model/model';
import { openPart, returnPart } from './part';

const link = '0'.repeat(32);
/**
 * Both tests share this object, and `returnPart` raises its `rev` in place, so the second test
 * doesn't start from 0.
 */
const source = { link, globalId: 'g', name: 'Wall', ifcClass: 'IfcWall', file: 'a.ifc', hash: '', rev: 0 };

test('a box arrives with six faces, and goes back as the same box', async () => {
  // The three bits of the number choose the ends in x, y and z: corner 5 is 101 in binary, so x =
  // 4000, y = 0, z = 3000.
  const corner = (i: number) => [i & 1 ? 4000 : 0, i & 2 ? 200 : 0, i & 4 ? 3000 : 0];
  const quads = [[2, 3, 1, 0], [4, 5, 7, 6], [0, 1, 5, 4], [1, 3, 7, 5], [3, 2, 6, 7], [2, 0, 4, 6]];
  // Each quad is cut into two triangles along a–c. The twelve triangles must come back together as
  // six faces, or the counts below would be higher.
  const mesh = localMesh(quads.flatMap(([a, b, c, d]) => [a, b, c, a, c, d].flatMap(corner)));
  const part: PartPackage = { source, mesh: encodeMesh(mesh), context: [] };
  const model = new Model();
  openPart(model, part);
  expect([model.root.faces.size, model.root.edges.size, model.root.verts.size]).toEqual([6, 12, 8]);

  const kept = new Map<string, unknown>();
  const store = { get: async () => null, put: async (kind: string, key: string, value: unknown) => void kept.set(kind + key, value) } as unknown as PartStore;
  // Sent twice on purpose: the store returns null, so the revision grows from the part's own
  // count, 0 to 1 to 2.
  await returnPart(store, model, part);
  await returnPart(store, model, part);
  const update = readUpdate(kept.get(`update${link}`));
  const { volume, closed, box } = meshStats(update.mesh);
  expect([update.rev, Math.round(volume), closed, box.map(Math.round)]).toEqual([2, 4000 * 200 * 3000, true, [0, 0, 0, 4000, 200, 3000]]);
});

test('what stands around a part is seen, and does not go back with it', async () => {
  const triangle = (x: number) => encodeMesh(localMesh([x, 0, 0, x + 1000, 0, 0, x, 1000, 0]));
  const part: PartPackage = { source, mesh: triangle(0), context: [{ id: '', name: 'Column', cls: 'IfcColumn', mesh: triangle(5000) }] };
  const model = new Model();
  openPart(model, part);
  expect([model.root.faces.size, [...model.root.insts.values()].map(({ name }) => name), model.folders[0].locked]).toEqual([1, ['Column'], true]);
  let sent: unknown;
  await returnPart({ get: async () => null, put: async (kind: string, _: string, value: unknown) => void (kind === 'update' && (sent = value)) } as unknown as PartStore, model, part);
  // Three indices are the part's one triangle; with the column there would be six.
  expect(readUpdate(sent).mesh.indices.length).toBe(3);
});
