/// The walls that a drawing or picture under the plan shows, where it lies.

import type { PageText } from '../../engines/tracing';
import { penOf, type PackedDrawing } from './drawings';
import type { PlanRequest, ReadPlan } from './find-plan';
import type { StoredPicture } from './pictures';
import { matrix, toPlan, type Matrix, type Placed } from './placed';
import { linesInPlan } from './shown-drawing';

/**
 * Turns what is shown of a picture into a request for walls and has a worker answer it. A drawing
 * goes in as line segments and texts that are already moved into plan, a scan as raw pixels
 * together with its placing. Either request then runs in a worker of its own, so the page stays
 * usable, and the signal can end the wait.
 */
export type ShownPicture = { drawing: PackedDrawing } | { light: ImageBitmap };

export const readPlan = (picture: StoredPicture, shown: ShownPicture, signal: AbortSignal): Promise<ReadPlan> =>
  found('drawing' in shown ? drawingRequest(picture, shown.drawing) : scanRequest(picture, shown.light), signal);

/**
 * The worker lives for one request: it is ended once the promise settles, be it by answer, error
 * or abort, so a cancelled search doesn't go on computing.
 */
export function found(request: PlanRequest, signal: AbortSignal): Promise<ReadPlan> {
  const worker = new Worker(new URL('./find-plan.worker.ts', import.meta.url), { type: 'module', name: 'walls of a plan' });
  const answer = new Promise<ReadPlan>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<ReadPlan>) => resolve(data);
    worker.onerror = (event) => reject(new Error(event.message || 'The plan could not be read.'));
    signal.addEventListener('abort', () => reject(signal.reason as Error));
    // The pixel buffer is handed over, not copied, so the caller can't read the scan's pixels
    // after this.
    worker.postMessage(request, request.scan ? [request.scan.pixels.buffer] : []);
  });
  return answer.finally(() => worker.terminate());
}

export function drawingRequest(picture: Placed & Pick<StoredPicture, 'layersOff'>, drawing: Pick<PackedDrawing, 'layers' | 'texts'>): PlanRequest {
  const m = matrix(picture);
  // what is dashed lies above or below the plan
  const off = [...picture.layersOff, ...drawing.layers.flatMap(({ key, pen }) => (penOf(pen).dashed ? [key] : []))];
  return { lines: { segs: linesInPlan(drawing, m, off), texts: textsInPlan(drawing, m, picture.angle) } };
}

function textsInPlan({ texts }: Pick<PackedDrawing, 'texts'>, m: Matrix, angle: number): PageText[] {
  // The first two numbers of the matrix are one drawing pixel along x, seen in plan, so their
  // length is the scale: with (3, 4) it is 5, and a text 2 high becomes 10 high.
  const k = Math.hypot(m[0], m[1]);
  return texts.map(({ s, x, y, h, w, rot }) => {
    const [px, py] = toPlan(m, [x, y]);
    return { s, x: px, y: py, h: h * k, w: w * k, rot: rot + (angle * Math.PI) / 180 };
  });
}

export function scanRequest(picture: Placed & Pick<StoredPicture, 'locked'>, light: CanvasImageSource): PlanRequest {
  const { w, h, x, y, mmPerPx, angle, locked } = picture;
  const ctx = new OffscreenCanvas(w, h).getContext('2d', { willReadFrequently: true })!;
  ctx.fillStyle = '#fff'; // behind what is clear
  ctx.fillRect(0, 0, w, h);
  ctx.drawImage(light, 0, 0, w, h);
  // one that somebody has turned already lies as it is meant to
  return { scan: { pixels: ctx.getImageData(0, 0, w, h).data, placed: { w, h, x, y, mmPerPx, angle }, straighten: !locked && angle === 0 } };
}
