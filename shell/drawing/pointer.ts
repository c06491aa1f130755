/// The mouse, the fingers and the wheel over a drawing: dragging pans, the wheel zooms, a click is the caller's.

import type { Dispose } from '../../base/dispose';
import { PadDetector } from '../input/pad-detector';
import { wheelAlwaysZoom, wheelFactor } from '../input/profile';
import type { DrawingView } from './drawing-view';

const CLICK = 4; // px that a click may move

export interface DrawingPointer {
  click(x: number, y: number, event: PointerEvent): void;
  move(x: number, y: number): void;
  leave(): void;
}

/// Places are px of the canvas.
export function followDrawing(view: Pick<DrawingView, 'canvas' | 'panBy' | 'zoomAt'>, hooks: DrawingPointer): Dispose {
  const { canvas } = view;
  const pad = new PadDetector();
  const stop = new AbortController();
  // Pressed pointers by id, each with the place up to which its movement has been applied. A
  // pointer without an entry only hovers.
  const held = new Map<number, { x: number; y: number }>();
  let moved = 0;
  const at = (event: MouseEvent): [number, number] => {
    const { left, top } = canvas.getBoundingClientRect();
    return [event.clientX - left, event.clientY - top];
  };
  const on = <K extends keyof HTMLElementEventMap>(name: K, listener: (event: HTMLElementEventMap[K]) => void, options: AddEventListenerOptions = {}) =>
    canvas.addEventListener(name, listener, { ...options, signal: stop.signal });

  on('pointerdown', (event) => {
    const [x, y] = at(event);
    // Only the first finger resets the sum. A second one must not, or a pinch could end as a
    // click.
    if (!held.size) moved = 0;
    held.set(event.pointerId, { x, y });
    // Capture keeps the moves and the release coming when the pointer leaves the canvas in the
    // middle of a drag.
    canvas.setPointerCapture(event.pointerId);
    canvas.focus({ preventScroll: true });
    if (event.button === 1) event.preventDefault(); // no scrolling by the middle button
  });
  on('pointermove', (event) => {
    const [x, y] = at(event);
    const before = held.get(event.pointerId);
    if (!before) return hooks.move(x, y);
    // Each event moves one finger while the other stands still, so the middle shifts by half. With
    // the other at x 0, a move from 100 to 120 pans 10 and zooms by 1.2 about 60.
    const other = [...held].find(([id]) => id !== event.pointerId)?.[1];
    if (other) {
      const spread = (p: { x: number; y: number }) => Math.hypot(p.x - other.x, p.y - other.y) || 1;
      view.panBy((x - before.x) / 2, (y - before.y) / 2);
      view.zoomAt(spread({ x, y }) / spread(before), (x + other.x) / 2, (y + other.y) / 2);
      moved = Infinity;
    } else {
      moved += Math.hypot(x - before.x, y - before.y);
      // Returning here leaves the held place at the press, so the first pan makes up the whole
      // distance.
      if (moved <= CLICK) return;
      canvas.classList.add('panning');
      view.panBy(x - before.x, y - before.y);
    }
    held.set(event.pointerId, { x, y });
  });
  const end = (event: PointerEvent) => {
    if (!held.delete(event.pointerId)) return;
    canvas.classList.remove('panning');
    // After a pinch the sum is Infinity until a new first press, so lifting the last finger is no
    // click.
    if (event.type === 'pointerup' && event.button === 0 && moved <= CLICK && !held.size) hooks.click(...at(event), event);
  };
  on('pointerup', end);
  on('pointercancel', end);
  on('pointerleave', () => hooks.leave());
  on(
    'wheel',
    (event) => {
      event.preventDefault();
      const swipe = pad.isSwipe(event);
      if (swipe && !wheelAlwaysZoom()) return view.panBy(-event.deltaX, -event.deltaY);
      // a pinch on a trackpad comes in small steps, a wheel in notches
      const steps = event.ctrlKey || swipe ? -event.deltaY / 40 : -Math.sign(event.deltaY) * Math.min(3, Math.max(1, Math.abs(event.deltaY) / 100));
      // Steps are an exponent, so equal steps in and out cancel. A wheel deltaY of -120 gives 1.2
      // steps, and 0 leaves the scale alone.
      view.zoomAt(wheelFactor() ** steps, ...at(event));
    },
    { passive: false },
  );
  return () => stop.abort();
}
