/// One Tab stop for a bar of buttons; the arrow keys go from button to button, to the one that lies next
/// in that direction, so that rows and columns both work.

import type { Dispose } from '../../base/dispose';

const DIRECTIONS: Record<string, [number, number]> = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] };

export interface Roving {
  /// After buttons came or went.
  update(): void;
  dispose: Dispose;
}

/// `choose` also presses the button that is reached, as tabs do.
export function rove(bar: HTMLElement, selector = 'button', choose = false): Roving {
  let stop: HTMLElement | null = null;
  const all = () => [...bar.querySelectorAll<HTMLElement>(selector)].filter((each) => each.checkVisibility());
  const update = () => {
    const items = all();
    // a bar that is not on the page yet has no visible buttons, but needs its stop all the same
    const first = items.find((item) => item.getAttribute('aria-selected') === 'true') ?? items[0] ?? bar.querySelector<HTMLElement>(selector);
    if (!stop || !items.includes(stop) || (choose && stop !== document.activeElement)) stop = first ?? null;
    for (const item of bar.querySelectorAll<HTMLElement>(selector)) item.tabIndex = item === stop ? 0 : -1;
  };
  const focus = (event: FocusEvent) => {
    const item = (event.target as Element).closest<HTMLElement>(selector);
    if (!item || item === stop) return;
    if (stop) stop.tabIndex = -1;
    stop = item;
    item.tabIndex = 0;
  };
  const key = (event: KeyboardEvent) => {
    const at = (event.target as Element).closest<HTMLElement>(selector);
    if (!at || event.altKey || event.ctrlKey || event.metaKey) return;
    const items = all();
    const to = event.key === 'Home' ? items[0] : event.key === 'End' ? items.at(-1) : next(items, at, DIRECTIONS[event.key]);
    if (!to) return;
    event.preventDefault();
    event.stopPropagation();
    to.focus();
    if (choose) to.click();
  };
  bar.addEventListener('focusin', focus);
  bar.addEventListener('keydown', key);
  update();
  return {
    update,
    dispose() {
      bar.removeEventListener('focusin', focus);
      bar.removeEventListener('keydown', key);
    },
  };
}

/// The nearest item ahead; what lies off to the side counts three times as far.
function next(items: HTMLElement[], from: HTMLElement, direction: [number, number] | undefined): HTMLElement | null {
  if (!direction) return null;
  const [dx, dy] = direction;
  const centre = (item: HTMLElement) => {
    const box = item.getBoundingClientRect();
    return { x: box.x + box.width / 2, y: box.y + box.height / 2, box };
  };
  const here = centre(from);
  let best: HTMLElement | null = null;
  let least = Infinity;
  for (const item of items) {
    const { x, y, box } = centre(item);
    // an item counts as ahead when its near edge lies beyond this one's middle
    const ahead = dx ? (dx > 0 ? box.left - here.x : here.x - box.right) : dy > 0 ? box.top - here.y : here.y - box.bottom;
    if (item === from || ahead < 0) continue;
    const aside = dx ? Math.max(0, Math.abs(y - here.y) - here.box.height / 4) : Math.max(0, Math.abs(x - here.x) - here.box.width / 4);
    const far = ahead + 3 * aside;
    // what lies far off to the side is not in that direction at all
    if (far < least && aside <= 2 * ahead + 8) {
      least = far;
      best = item;
    }
  }
  return best;
}
