/// The arrow keys move a pointer of their own over the plan, and Enter presses it, so that everything can be drawn
/// and picked without a mouse. At the edge of the plan the drawing moves on below it.

import type { Dispose } from '../../../base/dispose';
import type { Point } from '../../../base/plane';
import type { PlanView } from '../canvas/plan-view';
import type { PointerHooks } from './pointer';

const ARROWS: Record<string, Point> = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] };
const STRIDE = 10; // px, 1 with Shift

export interface KeyPointer {
  /// True when the key was meant for it.
  press(event: KeyboardEvent): boolean;
  /// The mouse is back.
  leave: Dispose;
}

export function keyPointer(view: PlanView, hooks: PointerHooks, mouse: () => MouseEvent | null): KeyPointer {
  const { element } = view;
  const mark = document.createElement('div');
  mark.className = 'key-pointer';
  let at: Point | null = null; // from the plan's corner, in pixels
  let drags = false;

  const start = ({ left, top, width, height }: DOMRect): Point => {
    const event = mouse();
    const [x, y] = event ? [event.clientX - left, event.clientY - top] : [-1, -1];
    return x >= 0 && y >= 0 && x < width && y < height ? [x, y] : [width / 2, height / 2];
  };
  const walk = ([x, y]: Point, by: number, { width, height }: DOMRect) => {
    const wanted: Point = [at![0] + x * by, at![1] + y * by];
    at = [Math.min(width - 1, Math.max(0, wanted[0])), Math.min(height - 1, Math.max(0, wanted[1]))];
    if (at[0] === wanted[0] && at[1] === wanted[1]) return;
    view.pan(at[0] - wanted[0], at[1] - wanted[1]);
    view.render();
  };
  const leave = () => {
    at = null;
    mark.remove();
  };

  return {
    leave,
    press(event) {
      const way = ARROWS[event.key];
      if (document.activeElement !== element || event.ctrlKey || event.metaKey || event.altKey) return false;
      if (!way && !(at && event.key === 'Enter')) return false;
      const box = element.getBoundingClientRect();
      at ??= start(box);
      if (way) walk(way, event.shiftKey ? 1 : STRIDE, box);
      const made = new MouseEvent('mousemove', { clientX: box.left + at[0], clientY: box.top + at[1], shiftKey: !way && event.shiftKey });
      const p = view.toPlan(made.clientX, made.clientY);
      if (way) (drags ? hooks.drag : hooks.move)(p, made);
      else if (drags) {
        drags = false;
        hooks.up(p, made, { moved: Infinity, cancel: false });
      } else if (hooks.down(p, made)) drags = true;
      else hooks.click(p, made);
      mark.style.translate = `${at[0]}px ${at[1]}px`;
      element.append(mark);
      return true;
    },
  };
}
