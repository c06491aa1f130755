/*
 * Checks how pictures get their ids and which ones are turned away, then takes a model through a
 * file and back. The helper makes pictures that differ only in their data, the part that ids are
 * made from.
 */
import { expect, test } from 'vitest';
import { imagePaint } from '../geometry/paint';
import { addPolygon } from '../geometry/regions';
import { readFile, writeFile } from './file';
import { addImage, type ModelImage, readImages } from './images';
import { Model } from './model';

const png = (data: string): ModelImage => ({ name: 'Oak', mime: 'image/png', data });

test('the same bytes are one picture, and what is none is refused or left out', () => {
  const images = new Map<string, ModelImage>();
  // The hash samples one character in 97, so here it is the code of "a" alone: 97 is 2 × 36 + 25,
  // which is "2p" in base 36.
  expect(addImage(images, png('abc'))).toBe('t2p');
  expect(addImage(images, png('abc'))).toBe('t2p');
  // alike where they are sampled, but not the same
  expect(addImage(images, png('abd'))).toBe('t2px');
  expect(images.size).toBe(2);
  for (const bad of [{ ...png('abc'), mime: 'image/svg+xml' }, png(''), png('a b')]) expect(() => addImage(images, bad)).toThrow('m3d.model.bad_image');
  expect([...readImages([{ id: 't1', ...png('abc') }, { id: '../x', ...png('abc') }, { id: 't3' }, null]).keys()]).toEqual(['t1']);
  // All 300 are well formed, but the list is cut to 256 entries before the first is read.
  expect(readImages(Array.from({ length: 300 }, (_, i) => ({ id: `t${i}`, ...png('abc') }))).size).toBe(256);
});

test('a file holds the pictures that faces show, and no others', async () => {
  const model = new Model();
  addPolygon(model.root, [[0, 0, 0], [1, 0, 0], [1, 1, 0]]);
  // Both are stored, but a face shows only the first, so the second must be gone from the file.
  const [shown] = [png('abc'), png('abd')].map((image) => addImage(model.images, image));
  const [face] = model.root.faces.values();
  face.color = imagePaint(shown, [1, 0, 0, 0], [0, 1, 0, 0], '#aa8844');
  const { json, images } = await readFile(await writeFile(model, {}));
  expect([...readImages(images)]).toEqual([[shown, png('abc')]]);
  const back = new Model();
  back.load(json);
  expect([...back.root.faces.values()][0].color).toBe(face.color);
});
