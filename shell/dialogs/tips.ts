/// Tips: any element with `data-tip` shows it under the pointer after a moment and at once for the
/// keyboard's focus. `data-tip-keys` adds its shortcut. A greyed-out control says its reason this way,
/// so it is greyed out with `aria-disabled`, not `disabled`, which would keep the pointer from it.

import { dispose, type Dispose } from '../../base/dispose';
import { h } from '../look/h';
import { place } from './menu';

const WAIT = 450; // ms
const STAY_WARM = 300; // ms after a tip in which the next one needs no waiting

export function installTips(): Dispose {
  let target: HTMLElement | null = null;
  let shown: HTMLElement | null = null;
  let timer = 0;
  let hiddenAt = -Infinity;
  let pressed: Element | null = null; // its tip has served until the pointer leaves it
  let walks = false; // the last key goes from control to control. Focus that comes back when a dialog closes shows no tip

  const hide = () => {
    clearTimeout(timer);
    if (shown) {
      hiddenAt = performance.now();
      shown.remove();
      target?.removeAttribute('aria-describedby');
    }
    shown = target = null;
  };
  const show = () => {
    const text = target?.isConnected ? target.dataset.tip : '';
    if (!target || !text) return;
    const keys = target.dataset.tipKeys;
    shown = h('div', { class: 'tip', id: 'tip', role: 'tooltip', popover: 'manual' }, text, keys && h('span', { class: 'keys' }, keys));
    (target.closest('dialog[open]') ?? document.body).append(shown);
    shown.showPopover();
    place(shown, target, 6);
    if (text !== target.getAttribute('aria-label')) target.setAttribute('aria-describedby', 'tip');
  };
  const tipped = ({ target: at }: Event) => (at instanceof Element ? at.closest<HTMLElement>('[data-tip]') : null);
  const aim = (event: Event, wait: number) => {
    const next = tipped(event);
    if (next !== pressed) pressed = null;
    if (next === target || (next && next === pressed)) return;
    hide();
    target = next;
    if (next) timer = window.setTimeout(show, wait);
  };

  const stop = new AbortController();
  const { signal } = stop;
  const options = { capture: true, signal };
  const over = (event: PointerEvent) => {
    if (event.pointerType !== 'touch') aim(event, performance.now() - hiddenAt < STAY_WARM ? 0 : WAIT);
  };
  addEventListener('pointerover', over, options);
  addEventListener(
    'focusin',
    (event) => {
      if (walks && event.target instanceof Element && event.target.matches(':focus-visible')) aim(event, WAIT);
    },
    options,
  );
  addEventListener('focusout', hide, options);
  const press = (event: Event) => {
    hide();
    pressed = tipped(event);
  };
  addEventListener('pointerdown', press, options);
  addEventListener('wheel', hide, { ...options, passive: true });
  const key = (event: KeyboardEvent) => {
    hide();
    walks = /^(Tab|Arrow|Home|End|F6)/.test(event.key);
  };
  addEventListener('keydown', key, options);
  return dispose(() => stop.abort(), hide);
}
