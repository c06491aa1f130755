/// A chair of another program goes from one window to another by the clipboard.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { driven, newModel } from './drive';

/// A chair as programs write it: y up, four legs of one shape, and a seat with its back in a group.
function chair(): Buffer {
  // The bits of i choose the corner: 1 for the width, 2 for the height, 4 for the depth. So i = 5
  // is [w, 0, d]. Eight corners of three numbers make 24.
  const box = ([w, h, d]: number[]) => Array.from({ length: 8 }, (_, i) => [i & 1 ? w : 0, i & 2 ? h : 0, i & 4 ? d : 0]).flat();
  const points = new Float32Array([...box([0.04, 0.44, 0.04]), ...box([0.45, 0.04, 0.45]), ...box([0.45, 0.45, 0.03])]);
  // Twelve triangles for the six sides. One list serves the three boxes, since their corners are
  // numbered alike.
  const sides = new Uint16Array([0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4, 2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5]);
  // The points take 3 × 24 × 4 = 288 bytes and the corner numbers 36 × 2 = 72, together the 360
  // that the buffer names. Each box starts 96 bytes after the one before.
  const data = Buffer.concat([Buffer.from(points.buffer), Buffer.from(sides.buffer)]);
  // Accessors 0 to 2 are the points of the boxes, and 3 is the common list of corners. Mesh 0, the
  // leg, gets the first wood, the others the second.
  const mesh = (name: string, i: number) => ({ name, primitives: [{ attributes: { POSITION: i }, indices: 3, material: i ? 1 : 0 }] });
  const wood = (factor: number[]) => ({ pbrMetallicRoughness: { baseColorFactor: [...factor, 1] } });
  const json = JSON.stringify({
    ...{ asset: { version: '2.0' }, scene: 0, scenes: [{ nodes: [0] }] },
    nodes: [{ name: 'Chair', children: [1, 2, 3, 4, 5] }, ...[[0, 0], [0.41, 0], [0, 0.41], [0.41, 0.41]].map(([x, z], i) => ({ name: `Leg ${i + 1}`, mesh: 0, translation: [x, 0, z] })), { name: 'Top', children: [6, 7] }, { mesh: 1, translation: [0, 0.44, 0] }, { mesh: 2, translation: [0, 0.48, 0] }],
    meshes: [mesh('Leg', 0), mesh('Seat', 1), mesh('Back', 2)],
    materials: [wood([0.1, 0.05, 0.03]), wood([0.5, 0.3, 0.15])],
    accessors: [...[0, 1, 2].map((i) => ({ bufferView: 0, byteOffset: i * 96, componentType: 5126, count: 8, type: 'VEC3' })), { bufferView: 1, componentType: 5123, count: 36, type: 'SCALAR' }],
    bufferViews: [{ buffer: 0, byteLength: 288 }, { buffer: 0, byteOffset: 288, byteLength: 72 }],
    buffers: [{ byteLength: 360 }],
  });
  // Chunks of a GLB file have lengths that divide by 4, so the JSON is filled up with spaces,
  // which parsers skip: 1001 characters become 1004. The data needs none, as 360 divides already.
  const text = Buffer.from(json.padEnd(Math.ceil(json.length / 4) * 4));
  const chunk = (type: number, bytes: Buffer) => {
    const head = Buffer.alloc(8);
    head.writeUInt32LE(bytes.length, 0);
    head.writeUInt32LE(type, 4);
    return [head, bytes];
  };
  const parts = [...chunk(0x4e4f534a, text), ...chunk(0x004e4942, data)];
  const head = Buffer.alloc(12);
  // The head counts itself: with 1000 bytes of JSON the length is 12 + 8 + 1000 + 8 + 360 = 1388.
  // The numbers are little-endian, as the format asks.
  [0x46546c67, 2, 12 + parts.reduce((sum, { length }) => sum + length, 0)].forEach((value, i) => head.writeUInt32LE(value, i * 4));
  return Buffer.concat([head, ...parts]);
}

test('a chair from a glTF file is copied into another window, and its legs stay one component', async () => {
  const app = await newModel({ downloads: true });
  const { page } = app;
  const chooser = page.waitForEvent('filechooser');
  await command(page, 'Import', 'File');
  await (await chooser).setFiles({ name: 'chair.glb', mimeType: 'model/gltf-binary', buffer: chair() });
  const shapes = (on: typeof page) => on.evaluate(() => [...globalThis.wexlanApp!.model.defs.values()].map(({ kind, name, faces, insts }) => [kind, name, faces.size, insts.size]));
  // The root, the chair, its top and three shapes. The four legs count once; as copies of their
  // own they would bring it to nine.
  await expect.poll(async () => (await shapes(page)).length).toBe(6);
  await app.look('chair');
  // Nothing is clicked after the import, so this relies on the chair being selected by it.
  await page.keyboard.press('Control+c');

  const next = await app.context.newPage();
  // Each page reports its own errors, so the new one has to be joined to the same list.
  next.on('pageerror', (error) => app.errors.push(String(error)));
  await next.goto(page.url());
  await next.getByRole('button', { name: 'New model' }).click();
  await next.waitForFunction(() => !!globalThis.wexlanApp);
  // The same helpers with another page, so that clicks and typing go to the second window.
  const other = driven({ ...app, page: next });
  await other.click([0, 0, 0]);
  await other.move([2, 1, 0]);
  await other.type('2m;2m');
  await next.keyboard.press('Control+v');
  // The root is written out, as it has the new rectangle for its one face and one chair in it. The
  // other shapes must come in the same order as in the first window, with the same names and
  // counts.
  await expect.poll(() => shapes(next)).toEqual([['root', '', 1, 1], ...(await shapes(page)).slice(1).map((each) => expect.arrayContaining(each) as unknown)]);
  // in hand where it stood: beside it goes
  await other.click([0, 0, 0]);
  await next.keyboard.press('ArrowRight');
  await other.move([1, 0, 0]);
  await other.type('1m');
  await next.keyboard.press('Control+v');
  // In a matrix stored by columns, m[12] is the shift along x, here in millimetres. The first
  // chair was moved by 1 m, and the second one came in at the old place.
  await expect.poll(() => next.evaluate(() => [...globalThis.wexlanApp!.model.root.insts.values()].map(({ name, m }) => [name, Math.round(m[12] * 1000)]))).toEqual([['chair', 1000], ['chair', 0]]);
  // Still six: the second chair uses the shapes that the first one brought.
  await expect.poll(() => shapes(next)).toHaveLength(6);
  await next.screenshot({ path: 'test-results/chairs-pasted.png' });
});
