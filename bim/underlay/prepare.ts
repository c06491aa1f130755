/// A picture file made ready to be kept in a model: as it is when it is small enough, else drawn smaller.

import { LIMITS, sniff } from './pictures';

export interface Prepared {
  bytes: Uint8Array;
  mime: string;
  w: number;
  h: number;
}

export async function prepare(file: Blob): Promise<Prepared | { error: string }> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  const known = sniff(bytes);
  if (!known) return { error: 'pic.err.type' };
  const { mime } = known;
  const fits = Math.min(1, LIMITS.pixels / Math.max(known.w, known.h));
  const bitmap = await createImageBitmap(new Blob([bytes], { type: mime })).catch(() => null);
  if (!bitmap) return { error: 'pic.err.damaged' };
  // a photograph may say that it is to be turned
  const { width: w, height: h } = bitmap;
  try {
    if (fits === 1 && bytes.length <= LIMITS.keepBytes) return { bytes, mime, w, h };
    for (let attempt = 0, k = fits; attempt < 4; attempt++, k *= 0.7) {
      const canvas = new OffscreenCanvas(Math.max(1, Math.round(w * k)), Math.max(1, Math.round(h * k)));
      const ctx = canvas.getContext('2d')!;
      const type = attempt === 0 && mime === 'image/png' ? mime : 'image/jpeg';
      if (type === 'image/jpeg') {
        ctx.fillStyle = '#fff'; // it has no clear pixels, and would make them black
        ctx.fillRect(0, 0, canvas.width, canvas.height);
      }
      ctx.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
      const made = new Uint8Array(await (await canvas.convertToBlob({ type, quality: 0.88 })).arrayBuffer());
      if (made.length <= LIMITS.keepBytes) return { bytes: made, mime: type, w: canvas.width, h: canvas.height };
    }
  } finally {
    bitmap.close();
  }
  return { error: 'pic.err.big' };
}

const CHUNK = 0x8000; // characters that a call takes at once

export function toBase64(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at += CHUNK) text += String.fromCharCode(...bytes.subarray(at, at + CHUNK));
  return btoa(text);
}

/// Padding, blanks and line breaks don't matter.
export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const plain = text.replace(/[^A-Za-z0-9+/]/g, '');
  const whole = atob(plain.slice(0, plain.length - (plain.length % 4 === 1 ? 1 : 0)));
  return Uint8Array.from(whole, (letter) => letter.charCodeAt(0));
}
