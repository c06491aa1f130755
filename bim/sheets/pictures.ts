/// The pictures under a level's plan or behind an elevation or section, made ready for paper: on white, as strong as the plan shows them.

import { matrix, pictureData, readPictures } from '../underlay/pictures';
import { fromBase64 } from '../underlay/prepare';
import type { ModelWriter } from '../write/writer';
import type { PlanPicture } from './drawing/plan';

const MOST = 3500; // pixels along the longer side: 300 for an inch of A3

/// `under` is the level's line id, or the view's key.
export async function picturesUnder(w: ModelWriter, under: number | string): Promise<PlanPicture[]> {
  const made = await Promise.all(
    readPictures(w)
      .filter(({ storey, hidden, view }) => (view || storey) === under && !hidden)
      .map(async (picture): Promise<PlanPicture | null> => {
        const text = pictureData(w, picture.id);
        const bitmap = text && (await createImageBitmap(new Blob([fromBase64(text)], { type: picture.mime })).catch(() => null));
        if (!bitmap) return null; // the problems list names it
        const k = Math.min(1, MOST / Math.max(bitmap.width, bitmap.height));
        const canvas = new OffscreenCanvas(Math.max(1, Math.round(bitmap.width * k)), Math.max(1, Math.round(bitmap.height * k)));
        const ctx = canvas.getContext('2d')!;
        ctx.fillStyle = '#fff';
        ctx.fillRect(0, 0, canvas.width, canvas.height);
        ctx.globalAlpha = picture.opacity;
        ctx.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
        bitmap.close();
        const jpeg = new Uint8Array(await (await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.88 })).arrayBuffer());
        const [a, b, c, d, e, f] = matrix(picture);
        const at = (u: number, v: number) => [a * u + c * v + e, b * u + d * v + f] as [number, number];
        return { jpeg, px: [canvas.width, canvas.height], corners: [at(0, picture.h), at(picture.w, picture.h), at(0, 0)] };
      }),
  );
  return made.filter((each) => each !== null);
}
