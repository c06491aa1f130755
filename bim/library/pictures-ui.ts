/// Pictures of what the library offers, drawn when they come into sight and a few at a time, so that a long list opens at
/// once.

import { h } from '../../shell/look/h';
import { drawSolids, fitted, paint, type Camera, type PictureMesh } from './solid-picture';

const [WIDE, HIGH] = [112, 84]; // px
const SLICE = 10; // ms of drawing to a frame

export interface Pictured {
  meshes: readonly PictureMesh[];
  box: readonly number[];
  from: Pick<Camera, 'yaw' | 'pitch'>;
}

const waiting = new Map<Element, () => Pictured | null>();
const queue: HTMLCanvasElement[] = [];
const watcher = new IntersectionObserver((entries) => {
  for (const { target, isIntersecting } of entries) {
    if (!isIntersecting || !waiting.has(target)) continue;
    watcher.unobserve(target);
    if (queue.push(target as HTMLCanvasElement) === 1) requestAnimationFrame(drawSome);
  }
});

function drawSome(): void {
  const until = performance.now() + SLICE;
  do {
    const canvas = queue.shift()!;
    const pictured = waiting.get(canvas)?.();
    waiting.delete(canvas);
    if (pictured) paint(canvas, drawSolids(pictured.meshes, fitted(pictured.box, WIDE, HIGH, pictured.from, 0.04), WIDE, HIGH));
  } while (queue.length && performance.now() < until);
  if (queue.length) requestAnimationFrame(drawSome);
}

export function solidPicture(make: () => Pictured | null): HTMLCanvasElement {
  const canvas = h('canvas', { class: 'library-solid', 'aria-hidden': 'true', width: WIDE, height: HIGH });
  waiting.set(canvas, make);
  watcher.observe(canvas);
  return canvas;
}
