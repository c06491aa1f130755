/// The pointer over the plan: panning and zooming after the person's own settings, and everything else handed
/// to the tools. A press that hardly moves is a click, also with an unsteady hand.

import type { Point } from '../../../base/plane';
import { dispose, type Dispose } from '../../../base/dispose';
import { PadDetector } from '../../../shell/input/pad-detector';
import { dragSelect, panButton, wheelAlwaysZoom, wheelFactor } from '../../../shell/input/profile';
import type { PlanView } from '../canvas/plan-view';
import { keyPointer } from './key-pointer';

export const CLICK = 4; // px that a click may move
const DRAWN = 12; // px from which a drag is a box and no unsteady click
const TWICE = 400; // ms between the clicks of a double one

export interface PointerHooks {
  move(p: Point, event: MouseEvent): void;
  /// True when a tool takes the drag.
  down(p: Point, event: MouseEvent): boolean;
  drag(p: Point, event: MouseEvent): void;
  up(p: Point, event: MouseEvent, end: { moved: number; cancel: boolean }): void;
  click(p: Point, event: MouseEvent): void;
  /// A press goes on as a drag. True when the tool in hand has taken its beginning as a first corner.
  corner(from: Point, event: MouseEvent): boolean;
  double(): void;
  whole(): void; // the wheel was clicked twice
  context(p: Point, event: MouseEvent): void;
  leave(): void;
  /// The space bar was pressed without panning.
  space(event: KeyboardEvent): void;
  /// Whether a drag over empty plan picks by window now.
  picks(): boolean;
  pickBox(from: Point, to: Point, event: MouseEvent): void;
  boxing(from: Point | null, to: Point): void; // null ends it
}

export function followPointer(view: PlanView, hooks: PointerHooks): Dispose {
  const { element } = view;
  const pad = new PadDetector();
  const touches = new Map<number, Point>();
  let press: { id: number; x: number; y: number; p: Point; moved: number; what: 'pan' | 'tool' | 'box' | 'click' | 'over'; cornered?: boolean; last: Point } | null = null;
  let latest: MouseEvent | null = null;
  let pinch: { distance: number; scale: number; page: Point } | null = null;
  let space = false;
  let wheelPressed = -Infinity; // ms
  let panned = false; // while the space bar was down
  const keys = keyPointer(view, hooks, () => latest);

  const place = (event: MouseEvent): Point => {
    const { left, top } = element.getBoundingClientRect();
    return [event.clientX - left, event.clientY - top];
  };
  const plan = (event: MouseEvent) => view.toPlan(event.clientX, event.clientY);

  const startPinch = () => {
    const [a, b] = [...touches.values()];
    const middle: Point = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
    pinch = { distance: Math.hypot(a[0] - b[0], a[1] - b[1]) || 1, scale: view.scale, page: view.pageFromCanvas(...middle) };
  };

  const down = (event: PointerEvent) => {
    latest = event;
    element.focus({ preventScroll: true });
    element.setPointerCapture(event.pointerId);
    if (event.pointerType === 'touch') {
      touches.set(event.pointerId, place(event));
      if (touches.size === 2) {
        if (press?.what === 'tool') hooks.up(press.p, event, { moved: press.moved, cancel: true });
        press = null;
        return startPinch();
      }
    }
    if (press || pinch) return;
    const p = plan(event);
    const start = { id: event.pointerId, x: event.clientX, y: event.clientY, p, moved: 0, last: [event.clientX, event.clientY] as Point };
    const pans = event.button === panButton() || (event.button === 0 && space) || event.button === 1;
    if (pans) {
      panned = true;
      press = { ...start, what: 'pan' };
    }
    else if (event.button === 0) {
      const taken = hooks.down(p, event);
      press = { ...start, what: taken ? 'tool' : 'click' };
    }
    if (press?.what === 'pan') event.preventDefault();
    if (event.button !== 1) return;
    if (event.timeStamp - wheelPressed < TWICE) hooks.whole();
    wheelPressed = event.timeStamp;
  };

  const move = (event: PointerEvent) => {
    latest = event;
    keys.leave();
    if (touches.has(event.pointerId)) touches.set(event.pointerId, place(event));
    if (pinch && touches.size === 2) {
      const [a, b] = [...touches.values()];
      const distance = Math.hypot(a[0] - b[0], a[1] - b[1]) || 1;
      view.hold(pinch.page, (pinch.scale * distance) / pinch.distance, [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2]);
      return view.render();
    }
    const p = plan(event);
    if (!press) return hooks.move(p, event);
    press.moved = Math.max(press.moved, Math.hypot(event.clientX - press.x, event.clientY - press.y));
    if (press.what === 'click' && press.moved > CLICK) {
      if (event.pointerType === 'touch') press.what = 'pan';
      // with picking by dragging switched off, Shift still draws the window, and any other drag picks nothing
      else if (hooks.picks()) press.what = dragSelect() || event.shiftKey ? 'box' : 'over';
    }
    if (press.what === 'click' && press.moved > DRAWN) press.cornered ??= hooks.corner(press.p, event);
    if (press.what === 'pan') {
      view.pan(event.clientX - press.last[0], event.clientY - press.last[1]);
      view.render();
      element.classList.add('panning');
    } else if (press.what === 'tool') hooks.drag(p, event);
    else if (press.what === 'box') hooks.boxing(press.p, p);
    else hooks.move(p, event);
    press.last = [event.clientX, event.clientY];
  };

  const end = (event: PointerEvent, cancel: boolean) => {
    touches.delete(event.pointerId);
    if (pinch) {
      if (touches.size < 2) pinch = null;
      return;
    }
    if (!press || press.id !== event.pointerId) return;
    const { what, moved, p: from } = press;
    press = null;
    const p = plan(event);
    if (what === 'pan') element.classList.remove('panning');
    else if (what === 'tool') hooks.up(p, event, { moved, cancel });
    else if (what === 'box') {
      hooks.boxing(null, p);
      if (!cancel) hooks.pickBox(from, p, event);
    } else if (what === 'click' && !cancel) hooks.click(p, event);
  };
  const up = (event: PointerEvent) => end(event, false);
  const cancelled = (event: PointerEvent) => end(event, true);

  const wheel = (event: WheelEvent) => {
    event.preventDefault();
    const swipe = pad.isSwipe(event);
    if (swipe && !wheelAlwaysZoom()) view.pan(-event.deltaX, -event.deltaY);
    else {
      // a pinch on a trackpad comes in small steps, a wheel in notches
      const steps = event.ctrlKey || swipe ? -event.deltaY / 40 : -Math.sign(event.deltaY) * Math.min(3, Math.max(1, Math.abs(event.deltaY) / 100));
      view.zoom(view.scale * wheelFactor() ** steps, place(event));
    }
    view.render();
    hooks.move(plan(event), event);
  };

  const context = (event: MouseEvent) => {
    event.preventDefault();
    if (panButton() !== 2) hooks.context(plan(event), event);
  };
  const key = (event: KeyboardEvent) => {
    if (event.type === 'keydown' && keys.press(event)) {
      event.preventDefault();
      return event.stopImmediatePropagation();
    }
    if (event.key === ' ' && document.activeElement === element) {
      if (event.type === 'keydown' && !event.repeat) panned = false;
      space = event.type === 'keydown';
      element.classList.toggle('pans', space);
      if (!space && !panned) hooks.space(event);
      event.preventDefault();
    }
    if (event.key === 'Escape' && event.type === 'keydown' && press?.what === 'tool') {
      // a drag that goes wrong is taken back while the button is still down
      const { p } = press;
      press.what = 'over';
      hooks.up(p, latest!, { moved: press.moved, cancel: true });
      event.stopImmediatePropagation();
      event.preventDefault();
    }
  };

  const on = <K extends keyof HTMLElementEventMap>(name: K, listener: (event: HTMLElementEventMap[K]) => void, options?: AddEventListenerOptions): Dispose => {
    element.addEventListener(name, listener, options);
    return () => element.removeEventListener(name, listener, options);
  };
  addEventListener('keydown', key, true);
  addEventListener('keyup', key, true);
  return dispose(
    on('pointerdown', down),
    on('pointermove', move),
    on('pointerup', up),
    on('pointercancel', cancelled),
    on('pointerleave', () => !press && hooks.leave()),
    on('dblclick', () => hooks.double()),
    on('wheel', wheel, { passive: false }),
    on('contextmenu', context),
    () => removeEventListener('keydown', key, true),
    () => removeEventListener('keyup', key, true),
  );
}
