/*
 * Copies a render target's pixels from the GPU into an ImageData.
 */
import type { WebGLRenderer, WebGLRenderTarget } from 'three';

/// What was drawn into a target, the right way up.
export function targetPicture(renderer: WebGLRenderer, target: WebGLRenderTarget): ImageData {
  const { width, height } = target;
  const pixels = new Uint8Array(width * height * 4);
  renderer.readRenderTargetPixels(target, 0, 0, width, height, pixels);
  const picture = new ImageData(width, height);
  // WebGL gives the bottom row first, ImageData wants the top: at height 3, row 0 takes source row
  // 2.
  for (let row = 0; row < height; row++) picture.data.set(pixels.subarray((height - 1 - row) * width * 4, (height - row) * width * 4), row * width * 4);
  return picture;
}
