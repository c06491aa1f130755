/// Menus at a point or below a control. Arrow keys, Home, End and first letters move, Enter chooses,
/// Escape, Tab and a click outside close; the focus returns to where it was.

import { icon } from '../icons/icon';
import { h } from '../look/h';

export interface MenuItem {
  label: string; // words, not a key
  action?: () => unknown;
  icon?: string;
  keys?: string; // "Ctrl+S"
  why?: string; // why it can't be chosen now; greys it out
  checked?: boolean;
  line?: boolean; // a dividing line above it
}

/// Where a menu opens: a point of the page, or a control it belongs to.
export type Anchor = { x: number; y: number } | Element;

export interface Menu {
  ul: HTMLUListElement; // one element per item, in their order
  onClose: (() => void) | null;
  close(): void;
}

let open: Menu | null = null;

export function menu(anchor: Anchor, caption: string, items: MenuItem[]): Menu | null {
  open?.close();
  if (!items.length) return null;
  const before = document.activeElement;
  const ul = h('ul', { role: 'menu', 'aria-label': caption });
  const frame = h('div', { class: 'menu', popover: 'manual' }, caption && h('div', { class: 'caption', 'aria-hidden': 'true' }, caption), ul);
  const control = anchor instanceof Element ? anchor : null;

  const self: Menu = { ul, onClose: null, close: () => close(true) };
  const stop = new AbortController();
  const close = (giveBack: boolean) => {
    if (stop.signal.aborted) return;
    stop.abort();
    if (open === self) open = null;
    control?.removeAttribute('aria-expanded');
    const hadFocus = frame.contains(document.activeElement);
    frame.remove();
    if (giveBack && hadFocus && before instanceof HTMLElement) before.focus({ preventScroll: true });
    self.onClose?.();
  };
  const choose = (item: MenuItem) => {
    if (item.why) return;
    close(true);
    void item.action?.();
  };

  ul.append(
    ...items.map((item) =>
      h(
        'li',
        {
          role: item.checked === undefined ? 'menuitem' : 'menuitemcheckbox',
          class: item.line ? 'line-above' : '',
          tabIndex: -1,
          'aria-checked': item.checked,
          'aria-disabled': item.why ? 'true' : null,
          'data-tip': item.why || null,
          onclick: () => choose(item),
          onpointermove: (event) => (event.currentTarget as HTMLElement).focus({ preventScroll: true }),
        },
        icon(item.checked ? 'check' : (item.icon ?? ''), 'small'),
        h('span', null, item.label),
        item.keys && h('span', { class: 'keys' }, item.keys),
      ),
    ),
  );
  if (!items.some((item) => item.icon || item.checked !== undefined)) frame.classList.add('bare');

  const rows = [...ul.children] as HTMLElement[];
  frame.addEventListener('keydown', (event) => {
    event.stopPropagation();
    const at = rows.indexOf(document.activeElement as HTMLElement);
    const to = nextRow(event.key, at, items);
    if (to !== null) rows[to].focus();
    else if (event.key === 'Enter' || event.key === ' ') rows[at]?.click();
    else if (event.key === 'Escape' || event.key === 'Tab') close(true);
    else return;
    event.preventDefault();
  });
  const outside = (event: Event) => {
    if (!(event.target instanceof Node && frame.contains(event.target))) close(false);
  };
  const options = { capture: true, signal: stop.signal };
  addEventListener('pointerdown', outside, options);
  addEventListener('wheel', outside, { ...options, passive: true });
  addEventListener('resize', () => close(false), options);
  addEventListener('blur', () => close(false), { signal: stop.signal });

  // what lies outside an open dialog can't be reached, so a dialog's menu stands inside it
  (control?.closest('dialog[open]') ?? before?.closest('dialog[open]') ?? document.body).append(frame);
  frame.showPopover();
  place(frame, anchor);
  control?.setAttribute('aria-expanded', 'true');
  (rows.find((_, at) => !items[at].why) ?? rows[0]).focus({ preventScroll: true });
  open = self;
  return self;
}

function nextRow(key: string, at: number, items: MenuItem[]): number | null {
  const { length } = items;
  if (key === 'ArrowDown') return (at + 1) % length;
  if (key === 'ArrowUp') return (at + length - (at < 0 ? 0 : 1)) % length;
  if (key === 'Home') return 0;
  if (key === 'End') return length - 1;
  if (key.length !== 1 || key === ' ') return null;
  const letter = key.toLocaleLowerCase();
  const order = items.map((_, step) => (at + 1 + step) % length);
  return order.find((index) => items[index].label.toLocaleLowerCase().startsWith(letter)) ?? null;
}

/// Below the control or at the point, turned over or moved in where the window ends.
export function place(frame: HTMLElement, anchor: Anchor, gap = 4): void {
  const box = anchor instanceof Element ? anchor.getBoundingClientRect() : new DOMRect(anchor.x, anchor.y, 0, 0);
  const { width, height } = frame.getBoundingClientRect();
  const space = anchor instanceof Element ? gap : 0;
  const below = box.bottom + space;
  const top = below + height > innerHeight - 8 ? box.top - space - height : below;
  frame.style.left = `${Math.max(8, Math.min(box.left, innerWidth - width - 8))}px`;
  frame.style.top = `${Math.max(8, Math.min(top, innerHeight - height - 8))}px`;
}

declare global {
  var wjWindows: { menu: typeof menu } | undefined;
}
globalThis.wjWindows = { menu };
