/// The pictures of a model. They lie beside the document: steps back and forth never lose one.

import { Refusal } from '../../base/refusal';
import type { Model } from './model';
import { readPicture } from '../geometry/paint';
import { cleanText, isColor } from './stored';

export interface ModelImage {
  name: string;
  mime: string;
  data: string; // base64
  avg?: string; // "#rrggbb"
}
export type StoredImage = ModelImage & { id: string };

const TYPES = ['image/png', 'image/jpeg', 'image/webp'];
const LONGEST = 24_000_000; // characters
const LONGEST_ALL = 96_000_000;
const MOST = 256;

const isData = (data: unknown): data is string => typeof data === 'string' && /^[A-Za-z0-9+/]+={0,2}$/.test(data);
const record = ({ name, mime, data, avg }: Record<keyof ModelImage, unknown>): ModelImage => ({ name: cleanText(name), mime: mime as string, data: data as string, ...(isColor(avg) && { avg: avg.toLowerCase() }) });

/// Gives the picture's id. The same bytes always have the same one.
export function addImage(images: Map<string, ModelImage>, image: ModelImage): string {
  if (!TYPES.includes(image.mime) || !isData(image.data) || image.data.length > LONGEST) throw new Refusal('m3d.model.bad_image');
  for (const [id, { data }] of images) if (data === image.data) return id;
  let h = 0;
  for (let i = 0; i < image.data.length; i += 97) h = (Math.imul(h, 31) + image.data.charCodeAt(i)) >>> 0;
  let id = `t${h.toString(36)}`;
  while (images.has(id)) id += 'x';
  images.set(id, record({ avg: undefined, ...image }));
  return id;
}

/// Reads the pictures of a file, as far as they are any.
export function readImages(given: unknown): Map<string, ModelImage> {
  const images = new Map<string, ModelImage>();
  let size = 0;
  for (const each of Array.isArray(given) ? given.slice(0, MOST) : []) {
    const { id, ...image } = (typeof each === 'object' && each !== null ? each : {}) as Record<keyof StoredImage, unknown>;
    if (typeof id !== 'string' || !/^[a-z0-9]{1,24}$/.test(id) || !TYPES.includes(image.mime as string) || !isData(image.data)) continue;
    size += image.data.length;
    if (size > LONGEST_ALL) break;
    images.set(id, record(image));
  }
  return images;
}

/// The pictures that some face shows, for the file.
export function usedImages(model: Pick<Model, 'defs' | 'images'>): StoredImage[] {
  const used = new Set<string | undefined>();
  for (const def of model.defs.values()) for (const { color } of def.faces.values()) if (color?.startsWith('img:')) used.add(readPicture(color)?.id);
  return [...model.images].flatMap(([id, image]) => (used.has(id) ? [{ id, ...image }] : []));
}

/// The type of a picture by its first bytes.
export function imageType(bytes: Uint8Array): string | null {
  const begins = (...values: number[]) => bytes.length > 12 && values.every((value, i) => value < 0 || bytes[i] === value);
  if (begins(0x89, 0x50, 0x4e, 0x47)) return 'image/png';
  if (begins(0xff, 0xd8, 0xff)) return 'image/jpeg';
  return begins(0x52, 0x49, 0x46, 0x46, -1, -1, -1, -1, 0x57, 0x45, 0x42, 0x50) ? 'image/webp' : null;
}
