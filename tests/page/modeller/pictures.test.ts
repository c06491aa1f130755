/// Pictures on faces: from a file by the Paint tool, and those that a glTF mesh brings along.

import { expect, test } from 'vitest';
import type { Vec3 } from '../../../shell/view/camera';
import { command } from '../harness';
import { newModel } from './drive';

test('a picture lies on faces in its typed width, and comes along with a mesh', async () => {
  const app = await newModel({ downloads: true });
  const { page } = app;
  // red on the left, blue on the right, with a white strip at the top
  const png = await page.evaluate(() => {
    // Drawn in the page, which has a canvas to encode a PNG with. The white strip is 8 of 32 rows,
    // the upper quarter.
    const canvas = document.createElement('canvas');
    [canvas.width, canvas.height] = [64, 32];
    const g = canvas.getContext('2d')!;
    for (const [colour, x, w, h] of [['#d01010', 0, 32, 32], ['#1010d0', 32, 32, 32], ['#ffffff', 0, 64, 8]] as const) {
      g.fillStyle = colour;
      g.fillRect(x, 0, w, h);
    }
    // A data URL has its base64 part after the comma; the same text serves as a file and inside
    // the mesh.
    return canvas.toDataURL().split(',')[1];
  });
  const give = async (press: () => Promise<unknown>, name: string, buffer: Buffer) => {
    // The wait has to begin before the press, or the event could be over before anyone listens. It
    // is awaited afterwards, since it can't come earlier.
    const chooser = page.waitForEvent('filechooser');
    await press();
    await (await chooser).setFiles({ name, mimeType: 'application/octet-stream', buffer });
  };
  /// What the picture of the view has at a point of the model.
  const colourAt = (p: Vec3) =>
    page.evaluate(async (point) => {
      const { view } = globalThis.wexlanApp!;
      const bitmap = await createImageBitmap(await view.picture());
      const g = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
      g.drawImage(bitmap, 0, 0);
      const [x, y] = view.cam.project(point as unknown as Vec3)!;
      const [r, , b] = g.getImageData((x * bitmap.width) / view.cam.w, (y * bitmap.height) / view.cam.h, 1, 1).data;
      // Light changes how bright a colour is, so the channels are compared with each other:
      // #d01010 has 208 against 2 × 16 and is red, while white, with equal channels, is neither
      // and comes out as grey.
      return r > 2 * b ? 'red' : b > 2 * r ? 'blue' : 'grey';
    }, p as unknown as number[]);

  await app.block([0, 0], '4m;3m', '2m');
  await page.keyboard.press('b');
  await give(() => page.getByRole('button', { name: 'Picture' }).click(), 'tiles.png', Buffer.from(png, 'base64'));
  await expect.poll(() => page.getByRole('button', { name: 'tiles' }).getAttribute('aria-pressed')).toBe('true');
  await app.click([1, 0, 1]);
  // At 64 to 32 pixels, a width of 4 m makes a height of 2 m, just the size of the front. Red then
  // lies from x = 0 to 2, blue from 2 to 4, and the white strip above z = 1.5, which the three
  // points below look at.
  await app.type('4m');
  await expect.poll(() => colourAt([1, 0, 0.8])).toBe('red');
  await expect.poll(() => colourAt([3, 0, 0.8])).toBe('blue');
  await expect.poll(() => colourAt([1, 0, 1.8])).toBe('grey');
  expect((await app.info()).closed).toBe(true);

  // a square of one metre that shows the same picture
  const data = new Float32Array([0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 0, 0, 1, 1, 0, 0, 1, 0, /* places in the picture */ 0, 1, 1, 1, 1, 0, 0, 1, 1, 0, 0, 0]);
  const mesh = {
    ...{ asset: { version: '2.0' }, scene: 0, scenes: [{ nodes: [0] }], nodes: [{ mesh: 0, translation: [6, 0, 0] }] },
    ...{ buffers: [{ uri: `data:application/octet-stream;base64,${Buffer.from(data.buffer).toString('base64')}`, byteLength: 120 }], bufferViews: [{ buffer: 0, byteLength: 72 }, { buffer: 0, byteOffset: 72, byteLength: 48 }] },
    accessors: [{ bufferView: 0, componentType: 5126, count: 6, type: 'VEC3', min: [0, 0, 0], max: [1, 1, 0] }, { bufferView: 1, componentType: 5126, count: 6, type: 'VEC2' }],
    ...{ images: [{ uri: `data:image/png;base64,${png}` }], textures: [{ source: 0 }], materials: [{ pbrMetallicRoughness: { baseColorTexture: { index: 0 } } }] },
    meshes: [{ name: 'Sign', primitives: [{ attributes: { POSITION: 0, TEXCOORD_0: 1 }, material: 0 }] }],
  };
  await give(() => command(page, 'Import', 'File'), 'sign.gltf', Buffer.from(JSON.stringify(mesh)));
  // The mesh is moved by 6 along x, and its upright y becomes z here. A quarter of the way along
  // is in the red half, and 0.4 is below the white strip, which begins at 0.75.
  await expect.poll(() => colourAt([6.25, 0, 0.4])).toBe('red');
  await expect.poll(() => colourAt([6.75, 0, 0.4])).toBe('blue');
  const { images, faces } = await page.evaluate(() => {
    const { model } = globalThis.wexlanApp!;
    return { images: model.images.size, faces: [...model.defs.values()].find(({ name }) => name === 'Sign')?.faces.size };
  });
  // The picture has the same bytes as the painted one and is kept once, and the two triangles have
  // become one face.
  expect([images, faces]).toEqual([1, 1]);

  // a mesh to knead has it still, also where it is only shown rounded
  await page.keyboard.press('Space');
  await app.click([1, 0, 1], { clickCount: 3 });
  await page.keyboard.press('g');
  await command(page, 'Make it a mesh', 'Sculpt');
  await expect.poll(() => colourAt([1, 0, 0.8])).toBe('red');
  await expect.poll(() => colourAt([3, 0, 0.8])).toBe('blue');
  await command(page, 'Rounded', 'Sculpt');
  // Rounding draws the corners in, so the points are nearer to the middle and a little behind the
  // old front. Red and blue still meet at x = 2.
  await expect.poll(() => colourAt([1.6, 0.1, 0.9])).toBe('red');
  await expect.poll(() => colourAt([2.4, 0.1, 0.9])).toBe('blue');
  await app.look('pictures-rounded');
});
