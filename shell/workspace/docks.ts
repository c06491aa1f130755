/// The palettes at the left, at the right and below the stage. A dock keeps its width whatever stands in
/// it. Unpinned, it leaves only a strip of names beside the stage and opens over it. Palettes that share a
/// place are switched by the tabs below them; `data-ws-slot` names a palette's inside, `data-ws-tab` its tab.

import { dispose, type Dispose } from '../../base/dispose';
import { words } from '../commands/words';
import { menu } from '../dialogs/menu';
import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import { fitRow } from './fit';
import { rove } from './roving';
import { createSplitter } from './splitter';
import type { Palette } from './types';

/// How the person has arranged one dock.
export interface DockRecord {
  size?: number; // rem: width, or height of the one below the stage
  unpinned?: boolean;
  shut?: boolean; // the one below the stage
  front?: string[]; // palettes that are in front of those they share a place with
  /**
   * Keyed by the first palette of each place; one without an entry counts as 1.
   */
  shares?: Record<string, number>; // height of each place, as a part of the dock's
}

export interface Dock {
  element: HTMLElement;
  slot(id: string): HTMLElement | null;
  /// Brings a palette to the front, opens the dock when it is closed, and gives the palette's inside.
  reveal(id: string): HTMLElement | null;
  isShown(id: string): boolean;
  /**
   * Shuts the dock below the stage. At the sides it only folds away what is open over the stage,
   * and a pinned dock stays.
   */
  close(): void;
  /// Without the room to lie beside the stage, a dock behaves as if it were not pinned.
  setNarrow(narrow: boolean): void;
  dispose: Dispose;
}

const [loosePin, fixedPin] = iconNames('pin', 'pinned');
iconNames('chevron-down');
const SIZE = { left: 23.6, right: 26.4, bottom: 20 }; // rem
const TALL = 34; // rem: below the stage, for palettes that ask for it
const RANGE = { left: [16, 48], right: [18, 56], bottom: [10, 60] } as const;

/**
 * Builds the dock once and from then on redraws it through `show`. `kept` is the caller's own
 * record and is changed in place; `changed` tells the caller afterwards. The frames are made
 * first, since `size`, the lines between them and `show` all read them.
 */
export function createDock(side: Palette['side'], palettes: Palette[], kept: DockRecord, changed: () => void): Dock {
  const below = side === 'bottom';
  // A palette whose `with` names none in this dock has a place of its own. `with` has to name the
  // first palette of a place, as the next line gathers just those.
  const places = palettes.filter((palette) => !palettes.some((other) => other.id === palette.with));
  const frames = places.map((first) => createFrame([first, ...palettes.filter((palette) => palette.with === first.id).sort((a, b) => Number(!!a.guest) - Number(!!b.guest))]));
  let narrow = false;
  let over = false; // open over the stage

  const rem = () => parseFloat(getComputedStyle(document.documentElement).fontSize);
  // A palette that asks for height gets it just while it is in front of its place, so without a
  // kept size the dock's height can change with the tab.
  const size = () => kept.size ?? (below && palettes.some(({ id, tall }) => tall && frames.some(({ front }) => front === id)) ? TALL : SIZE[side]);
  const splitter = createSplitter({
    label: t(below ? 'ws.dock.height' : 'ws.dock.width'),
    line: below ? 'horizontal' : 'vertical',
    // below the stage it may be lower than it asked for
    size: () => (below && element.offsetHeight) || size() * rem(),
    range: () => RANGE[side].map((each) => each * rem()) as [number, number],
    set: (px) => {
      kept.size = Math.round((px / rem()) * 10) / 10;
      show();
    },
    reset: () => {
      delete kept.size;
      show();
    },
    // The right and lower docks grow as the pointer moves left or up, against the direction in
    // which px count.
    perPixel: () => (side === 'left' ? 1 : -1),
    done: changed,
  });

  const pin = h('button', { type: 'button', class: 'icon-button small', onclick: () => setPinned(!!kept.unpinned) }, icon('pin', 'small'));
  const shut = h(
    'button',
    { type: 'button', class: 'icon-button small', 'aria-label': t('shell.close'), 'data-tip': t('shell.close'), onclick: () => close() },
    icon('x', 'small'),
  );
  const strip = h('div', { class: 'dock-strip', role: 'toolbar', 'aria-orientation': 'vertical', 'aria-label': t(`ws.dock.${side}`) });
  const names = palettes.map((palette) => {
    const press = () => (over && isShown(palette.id) ? closeOver() : reveal(palette.id));
    return h('button', { type: 'button', 'data-ws-strip': palette.id, 'aria-expanded': 'false', onclick: press }, icon(palette.icon ?? 'point', 'small'), h('span', null, words(palette.label)));
  });
  strip.append(...names);
  const roving = rove(strip);

  const body = h('div', { class: 'dock-body' });
  const lines = frames.slice(1).map((frame, at) => betweenFrames(frames[at], frame));
  frames.forEach((frame, at) => body.append(...(at ? [lines[at - 1].element] : []), frame.element));
  const element = h(below ? 'section' : 'aside', { class: `dock ws-${side}`, role: 'region', 'aria-label': t(`ws.dock.${side}`) }, strip, body, splitter.element);
  frames[0]?.tools.append(below ? shut : pin);

  // Brings the page in step with `kept`, `narrow` and `over`. Whoever changes one of them calls
  // this afterwards, and `changed` too where it should be remembered.
  const show = () => {
    const loose = !below && (!!kept.unpinned || narrow);
    element.hidden = !palettes.length || (below && !!kept.shut);
    element.classList.toggle('loose', loose);
    element.classList.toggle('over', loose && over);
    element.style.setProperty('--dock-size', `${size()}rem`);
    element.classList.toggle('sized', !!kept.size);
    strip.hidden = !loose;
    body.hidden = loose && !over;
    splitter.element.hidden = body.hidden;
    splitter.update();
    const label = t(loose ? 'ws.dock.pin' : 'ws.dock.unpin');
    // Without room the dock is loose whether pinned or not, so the button would have no visible
    // effect.
    pin.hidden = narrow;
    pin.setAttribute('aria-label', label);
    pin.dataset.tip = label;
    pin.replaceChildren(icon(loose ? loosePin : fixedPin, 'small'));
    // `isShown` reads `hidden` of the dock and of its body, so both must be set before this.
    for (const name of names) name.setAttribute('aria-expanded', String(over && isShown(name.dataset.wsStrip ?? '')));
    roving.update();
    for (const frame of frames) frame.element.style.flexGrow = String(kept.shares?.[frame.id] ?? 1);
    for (const each of lines) each.update();
  };
  const setPinned = (pinned: boolean) => {
    kept.unpinned = !pinned;
    over = false;
    show();
    changed();
    // The pin that was pressed has just been hidden with the body, so focus moves to the strip.
    if (!pinned) names[0]?.focus({ preventScroll: true });
  };
  const closeOver = () => {
    if (!over) return;
    // Has to be read before `show`, which hides the focused element with the body and marks the
    // names as not expanded.
    const back = body.contains(document.activeElement) ? names.find((name) => name.getAttribute('aria-expanded') === 'true') : null;
    over = false;
    show();
    changed();
    back?.focus({ preventScroll: true });
  };
  const close = () => {
    if (below) {
      kept.shut = true;
      show();
      changed();
    } else closeOver();
  };
  const frameOf = (id: string) => frames.find((frame) => frame.slots.has(id));
  const isShown = (id: string) => !element.hidden && !body.hidden && frameOf(id)?.front === id;
  const reveal = (id: string) => {
    const frame = frameOf(id);
    if (!frame) return null;
    if (below) kept.shut = false;
    else over = !!kept.unpinned || narrow;
    // Comes before `show`, which takes the height for a tall palette and the expanded name from
    // what is in front.
    frame.bring(id);
    show();
    changed();
    return frame.slots.get(id) ?? null;
  };

  /// Palettes that share one place.
  function createFrame(members: Palette[]) {
    const tools = h('div', { class: 'line palette-tools' });
    const title = h('h2');
    const slots = new Map(
      members.map((palette) => [
        palette.id,
        h('div', { class: 'palette-slot', id: `ws-slot-${palette.id}`, 'data-ws-slot': palette.id, tabIndex: -1, role: members.length > 1 ? 'tabpanel' : null }),
      ]),
    );
    const actions = members.map(({ actions: own }) => h('div', { class: 'line' }, own ?? []));
    const tabs = members.map((palette) =>
      h(
        'button',
        { type: 'button', role: 'tab', id: `ws-tab-${palette.id}`, 'data-ws-tab': palette.id, 'aria-controls': `ws-slot-${palette.id}`, onclick: () => bring(palette.id, true) },
        words(palette.label),
      ),
    );
    const rest: HTMLButtonElement = h(
      'button',
      {
        type: 'button',
        class: 'icon-button small',
        hidden: true,
        'aria-haspopup': 'menu',
        'aria-label': t('ws.dock.more'),
        'data-tip': t('ws.dock.more'),
        // Read at the press, so the menu lists the tabs that are hidden by then, guests included.
        onclick: () => void menu(rest, '', members.filter((_, at) => tabs[at].hidden).map(({ id, label, icon: symbol }) => ({ label: words(label), icon: symbol, action: () => bring(id, true) }))),
      },
      icon('chevron-down', 'small'),
    );
    const list = h('div', { role: 'tablist', 'aria-label': t('ws.dock.tabs') }, tabs);
    const foot = h('div', { class: 'palette-tabs', hidden: members.length < 2 }, list, rest);
    const roles = rove(list, '[role="tab"]', true);
    // A guest has a tab just while it is in front. The row is fitted only when it has a width, as
    // a hidden foot has none; the observer calls again when it gets one.
    const fit = () => {
      const present = tabs.filter((tab, at) => !members[at].guest || tab.getAttribute('aria-selected') === 'true');
      for (const tab of tabs) tab.hidden = !present.includes(tab);
      if (foot.clientWidth) fitRow(foot, present, (tab) => tab.getAttribute('aria-selected') === 'true', rest);
      roles.update();
    };
    new ResizeObserver(fit).observe(foot);
    const frame = {
      id: members[0].id,
      element: h('section', { class: 'palette' }, h('header', { class: 'heading' }, title, actions, tools), [...slots.values()], foot),
      slots,
      tools,
      front: members.find(({ id }) => kept.front?.includes(id))?.id ?? members[0].id,
      // `bring` is defined further down, so it is wrapped and looked up at the call.
      bring: (id: string) => bring(id),
    };
    // Switches the place to one palette. `byHand` marks a press on a tab or in the menu, which has
    // to draw and report by itself; `reveal` does both after its own call.
    const bring = (id: string, byHand = false) => {
      const before = frame.front;
      frame.front = id;
      members.forEach((palette, at) => {
        const front = palette.id === id;
        slots.get(palette.id)!.hidden = !front;
        actions[at].hidden = !front || !palette.actions?.length;
        tabs[at].setAttribute('aria-selected', String(front));
        if (front) title.textContent = words(palette.label);
      });
      fit();
      // One list serves the whole dock, so only this place's former front goes: from `a, x`, with
      // `b` replacing `a`, comes `x, b`.
      kept.front = [...(kept.front ?? []).filter((each) => each !== before && each !== id), id];
      if (!byHand) return;
      show();
      changed();
    };
    // Not by hand, as `show` needs `pin`, `element` and others that `createDock` defines only
    // after the frames.
    bring(frame.front);
    return frame;
  }

  /// The line between two places of a dock moves height from one to the other.
  function betweenFrames(upper: (typeof frames)[number], lower: (typeof frames)[number]) {
    const heights = () => [upper.element.offsetHeight, lower.element.offsetHeight];
    const least = () => 8 * rem();
    return createSplitter({
      label: t('ws.dock.height'),
      line: 'horizontal',
      size: () => heights()[0],
      // With little room the upper end is raised to the least: two places of 100 px at 16 px per
      // rem would give 200 - 128 = 72, which becomes 128.
      range: () => [least(), Math.max(least(), heights()[0] + heights()[1] - least())],
      set: (px) => {
        const [above, under] = heights();
        const grow = (frame: typeof upper) => kept.shares?.[frame.id] ?? 1;
        const both = grow(upper) + grow(lower);
        const part = px / Math.max(1, above + under);
        // The two shares keep their sum, so other places keep theirs. With shares of 1 and 1, 400
        // px together and a drag to 100, the part is 0.25 and the shares become 0.5 and 1.5.
        kept.shares = { ...kept.shares, [upper.id]: both * part, [lower.id]: both * (1 - part) };
        show();
      },
      reset: () => {
        delete kept.shares;
        show();
      },
      done: changed,
    });
  }

  // what lies over the stage leaves it as soon as the person turns to something else
  const outside = (event: PointerEvent) => {
    const target = event.target as Element;
    // A press in a menu, a dialog or a tip doesn't count, even outside the dock's element:
    // choosing from the menu of further tabs could otherwise close the dock.
    if (over && !element.contains(target) && !target.closest('.menu, dialog, .tip')) closeOver();
  };
  const escape = (event: KeyboardEvent) => {
    // A key that something inside the dock has already used is left alone.
    if (event.key !== 'Escape' || !over || event.defaultPrevented) return;
    event.preventDefault();
    closeOver();
  };
  // In the capture phase, so a handler that stops the event further down doesn't keep the dock
  // open.
  document.addEventListener('pointerdown', outside, true);
  element.addEventListener('keydown', escape);
  show();

  return {
    element,
    slot: (id) => frameOf(id)?.slots.get(id) ?? null,
    reveal,
    isShown,
    close,
    setNarrow(next) {
      // A repeated call must not fold a dock that the person has open over the stage.
      if (next === narrow) return;
      narrow = next;
      over = false;
      show();
    },
    dispose: dispose(
      () => element.remove(),
      () => document.removeEventListener('pointerdown', outside, true),
    ),
  };
}
