/// Pictures to paint with: from a file into the model, and small ones for the palette.

import { base64 } from '../../formats/dwg/bits/text';
import { Refusal } from '../../base/refusal';
import type { HostFile } from '../../shell/files/host-file';
import { addImage, imageType, type ModelImage } from '../model/images';
import type { Tile } from '../tools/tool';
import { decode } from '../view/pictures';

export const PICTURE_ENDINGS = ['.png', '.jpg', '.jpeg', '.webp'];
const WIDTH = 1; // m, until another is typed
const SMALL = 32; // px

/// Takes a picture into the model, ready to paint with.
export async function takePicture(images: Map<string, ModelImage>, file: HostFile): Promise<Tile> {
  // The average colour doubles as the test of the file: bytes of unknown type, or ones that can't
  // be decoded, give none, and the file is refused before anything is added to `images`.
  const bytes = await file.bytes();
  // Just the last ending goes: "oak.v2.png" becomes "oak.v2".
  const image = { name: file.name.replace(/\.[^.]+$/, ''), mime: imageType(bytes) ?? '', data: base64(bytes) };
  const avg = image.mime ? (await small(image, 1)).colour : undefined;
  if (!avg) throw new Refusal('m3d.model.bad_image');
  return tileOf(images, addImage(images, { ...image, avg }));
}

export async function tileOf(images: ReadonlyMap<string, ModelImage>, id: string): Promise<Tile> {
  // The id must be in the map already; it isn't checked here.
  const image = images.get(id)!;
  const { width, height } = await decode(image);
  // Height follows the picture's proportions: 2000 by 1000 pixels at a width of 1 m is 0.5 m high.
  return { id, width: WIDTH, height: (WIDTH * height) / width, avg: image.avg };
}

/**
 * Keeps the promise, not the result, so callers that ask while the first is still drawing share
 * its work. An entry doesn't keep its image alive.
 */
const thumbs = new WeakMap<ModelImage, Promise<string>>();

/// A small picture as an address.
export function thumbnail(image: ModelImage): Promise<string> {
  if (!thumbs.has(image)) thumbs.set(image, small(image, SMALL).then(({ canvas }) => canvas.toDataURL()));
  return thumbs.get(image)!;
}

/**
 * Stretches the picture to a square, whatever its proportions. A failed decode doesn't throw: the
 * canvas stays empty and `colour` is missing.
 */
async function small(image: ModelImage, size: number): Promise<{ canvas: HTMLCanvasElement; colour?: string }> {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = size;
  const bitmap = await decode(image, { resizeWidth: size, resizeHeight: size, resizeQuality: 'high' }).catch(() => null);
  const g = canvas.getContext('2d')!;
  if (bitmap) g.drawImage(bitmap, 0, 0);
  // One pixel is read, so the colour stands for the whole picture only when `size` is 1. Values
  // are padded to two digits: 255, 8, 0 becomes #ff0800.
  const [r, green, b] = g.getImageData(0, 0, 1, 1).data;
  return { canvas, ...(bitmap && { colour: `#${[r, green, b].map((value) => value.toString(16).padStart(2, '0')).join('')}` }) };
}
