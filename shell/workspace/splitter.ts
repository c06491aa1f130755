/// A line between two areas that is dragged, or moved with the arrow keys. A double click gives the
/// first size back.

import { h } from '../look/h';

export interface SplitterOptions {
  label: string;
  /// The line's own direction: a vertical line moves sideways.
  line: 'vertical' | 'horizontal';
  size(): number; // what the line changes, in its own unit
  range(): [least: number, most: number];
  set(size: number): void;
  reset(): void;
  /// How far the size goes with one pixel of the pointer; negative when the area lies behind the line.
  perPixel?(): number;
  done?(): void; // after a drag or a key
}

export interface Splitter {
  element: HTMLElement;
  /// Turns the line and renews what it tells screen readers.
  update(line?: 'vertical' | 'horizontal'): void;
}

const STEP = 16; // px for one press of an arrow key

export function createSplitter(options: SplitterOptions): Splitter {
  let { line } = options;
  const element = h('div', { class: 'splitter', role: 'separator', tabIndex: 0, 'aria-label': options.label });
  const perPixel = () => options.perPixel?.() ?? 1;
  const set = (size: number) => {
    const [least, most] = options.range();
    options.set(Math.max(least, Math.min(size, most)));
    update();
  };
  const update = (turned = line) => {
    line = turned;
    const [least, most] = options.range();
    element.setAttribute('aria-orientation', line);
    element.setAttribute('aria-valuemin', String(Math.round(least)));
    element.setAttribute('aria-valuemax', String(Math.round(Math.max(least, most))));
    element.setAttribute('aria-valuenow', String(Math.round(options.size())));
  };

  element.addEventListener('pointerdown', (down) => {
    if (down.button !== 0) return;
    down.preventDefault();
    element.focus({ preventScroll: true });
    element.setPointerCapture(down.pointerId);
    element.classList.add('dragged');
    const from = options.size();
    const at = (event: PointerEvent) => (line === 'vertical' ? event.clientX : event.clientY);
    const start = at(down);
    const move = (event: PointerEvent) => set(from + (at(event) - start) * perPixel());
    const end = () => {
      element.removeEventListener('pointermove', move);
      element.classList.remove('dragged');
      options.done?.();
    };
    element.addEventListener('pointermove', move);
    element.addEventListener('lostpointercapture', end, { once: true });
  });
  element.addEventListener('dblclick', () => {
    options.reset();
    update();
    options.done?.();
  });
  element.addEventListener('keydown', (event) => {
    const [back, on] = line === 'vertical' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
    const way = event.key === back ? -1 : event.key === on ? 1 : 0;
    if (way) set(options.size() + way * STEP * perPixel());
    else if (event.key === 'Enter') options.reset();
    else return;
    event.preventDefault();
    event.stopPropagation();
    update();
    options.done?.();
  });
  return { element, update };
}
