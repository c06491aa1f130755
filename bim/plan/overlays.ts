/// Pictures that others lay on a storey's plan, such as a map of daylight. They are held in the page only. Each owner has
/// one on a storey, which it replaces as a whole.

import type { Point } from '../../base/plane';
import type { Overlay } from './canvas/plan-view';

export const LIMIT_PX = 8192; // a side

export interface PlanOverlay {
  canvas: HTMLCanvasElement | OffscreenCanvas;
  bounds: readonly [x0: number, y0: number, x1: number, y1: number]; // plan mm
  opacity?: number; // 0 to 1
}

const storeys = new Map<string, Map<unknown, Required<PlanOverlay>>>();
const listeners = new Set<() => void>();

/// Called after every change, until the answer is called.
export function onPlanOverlays(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const planOverlays = (storey: string): Required<PlanOverlay>[] => [...(storeys.get(storey)?.values() ?? [])];

/// Sets an owner's picture on a storey, or clears it without one. The answer clears it too.
export function setPlanOverlay(owner: unknown, storey: string, spec: PlanOverlay | null): () => void {
  if (spec) {
    const { canvas, bounds, opacity = 0.6 } = spec;
    const fits = (side: unknown) => typeof side === 'number' && side > 0 && side <= LIMIT_PX;
    if (typeof canvas?.getContext !== 'function' || !fits(canvas.width) || !fits(canvas.height)) throw new Error(`planOverlay: a canvas of at most ${LIMIT_PX} px a side`);
    const [x0, y0, x1, y1]: readonly number[] & PlanOverlay['bounds'] = Array.isArray(bounds) && bounds.length === 4 ? bounds : [NaN, NaN, NaN, NaN];
    if (![x0, y0, x1, y1].every(Number.isFinite) || !(x1 > x0) || !(y1 > y0)) throw new Error('planOverlay: bounds [x0, y0, x1, y1] in plan mm');
    const own = storeys.get(storey) ?? new Map<unknown, Required<PlanOverlay>>();
    storeys.set(storey, own.set(owner, { canvas, bounds: [x0, y0, x1, y1], opacity: Math.min(1, Math.max(0, Number(opacity) || 0)) }));
  } else {
    storeys.get(storey)?.delete(owner);
    if (!storeys.get(storey)?.size) storeys.delete(storey);
  }
  for (const listener of [...listeners]) {
    try {
      listener();
    } catch (error) {
      console.error(error);
    }
  }
  return () => void (storeys.get(storey)?.has(owner) && setPlanOverlay(owner, storey, null));
}

/// Draws the pictures of the storey that `shown` gives.
export const paintOverlays = (shown: () => string | null): Overlay => (ctx, view) => {
  const storey = shown();
  for (const { canvas, bounds: [x0, y0, x1, y1], opacity } of storey ? planOverlays(storey) : []) {
    const [o, x, y] = ([[x0, y1], [x1, y1], [x0, y0]] as Point[]).map((p) => view.toScreen(p)); // a canvas runs down
    ctx.save();
    ctx.transform((x[0] - o[0]) / canvas.width, (x[1] - o[1]) / canvas.width, (y[0] - o[0]) / canvas.height, (y[1] - o[1]) / canvas.height, o[0], o[1]);
    ctx.globalAlpha = opacity;
    ctx.drawImage(canvas, 0, 0);
    ctx.restore();
  }
};
