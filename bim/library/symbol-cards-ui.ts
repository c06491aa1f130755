/// The symbols that are drawn in plans, among the things that the library offers.

import type { Point } from '../../base/plane';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { drawingOf, keysOf, SET_IDS, symbolPicture } from '../annotation/symbols/symbol-sets';
import type {} from '../annotation/views/drafting-seam';
import type { HalvynContext } from '../core/state';
import { noLevels, startBuilding } from '../core/start-building';
import { createFavourites } from './favourites';
import type { OtherCards } from './other-cards';

const [starIcon] = iconNames('star');

/// The sets, and before them what the person marked.
export function symbolCards(app: HalvynContext, changed: () => void): OtherCards[] {
  const { t } = app;
  const favourites = createFavourites(() => localStorage);
  // This one object is handed out and later changed in place by `fill`, so whoever holds the
  // returned list finds the current marks in it.
  const marked: OtherCards = { id: 'symbols-marked', title: t('library.marked'), cards: [] };
  // A marked symbol has two cards, one in its set and one among the marked. Each star leaves its
  // `show` here, so that a toggle on one card also updates the other.
  const stars: (() => void)[] = [];
  const card = (set: string, key: string): OtherCards['cards'][number] => {
    const drawing = drawingOf(set, key)!;
    const { lines, poly } = symbolPicture(drawing, [0, 0], drawing.wall ? -Math.PI / 2 : 0);
    const name = t(`plansym.${set}.${key}`);
    const { element } = symbolCard(app, { id: `${set}.${key}`, name, lines, poly, text: drawing.text, take: () => app.ST.drafting?.takeSymbol(set, key) });
    const toggle = () => {
      const now = favourites.toggle(set, key);
      // The marked list is filled before `changed` runs, so a redraw started there already sees
      // the new cards.
      fill();
      for (const show of stars) show();
      changed();
      app.status(t(now ? 'library.mark.done' : 'library.mark.undone', { name }));
    };
    const star = h('button', { type: 'button', class: 'icon-button small', onclick: toggle }, icon(starIcon, 'small'));
    const show = () => {
      const on = favourites.has(set, key);
      star.setAttribute('aria-pressed', String(on));
      star.setAttribute('aria-label', t('library.mark', { name }));
      star.dataset.tip = t('library.mark', { name });
    };
    stars.push(show);
    show();
    element.addEventListener('keydown', (event) => {
      // Only the bare key marks a symbol; with Ctrl, Meta or Alt the event is left to others.
      if (event.key.toLowerCase() !== 'f' || event.ctrlKey || event.metaKey || event.altKey) return;
      event.preventDefault();
      event.stopPropagation();
      toggle();
      // The toggle may have led to a redraw that cost the card its focus, so it is given back for
      // further use of the keyboard.
      element.focus();
    });
    return { name, element: h('div', { class: 'library-own' }, element, star) };
  };
  // An element can stand in only one place on the page, hence a second card. Keeping it when the
  // mark is removed means that marking again reuses it and adds no further entry to `stars`.
  const again = new Map<string, OtherCards['cards'][number]>(); // the second cards of those that were ever marked
  const fill = () => {
    marked.cards = favourites.list().flatMap((each) => {
      // A mark reads "set/key". One whose drawing is no longer known is passed over, so the `!` in
      // `card` holds.
      const [set, key] = each.split('/');
      if (!drawingOf(set, key)) return [];
      if (!again.has(each)) again.set(each, card(set, key));
      return again.get(each)!;
    });
  };
  fill();
  return [marked, ...SET_IDS.map((set) => ({ id: `symbols-${set}`, title: t('library.symbols', { set: t(`plansym.${set}`) }), cards: keysOf(set).map((key) => card(set, key)) }))];
}

export interface SymbolCard {
  id: string;
  name: string;
  lines: readonly (readonly number[])[]; // segments of four numbers
  poly: readonly Point[]; // round them
  text?: string;
  take(): void;
}

export function symbolCard(app: HalvynContext, { id, name, lines, poly, text, take }: SymbolCard): OtherCards['cards'][number] {
  const start = async () => {
    // An empty text means that work can begin, and any other text is the reason why not. `take`
    // therefore runs only once levels are there or `startBuilding` has raised no objection.
    const missing = noLevels(app) ? await startBuilding(app) : '';
    if (missing) app.status(missing, true);
    else take();
  };
  const picture = h('span', { class: 'library-symbol', 'aria-hidden': 'true' });
  // SVG counts y downwards and the drawing upwards, so y is negated here and again in the path.
  // `poly` needs at least one point, or the bounds would be infinite.
  const [xs, ys] = [poly.map(([x]) => x), poly.map(([, y]) => -y)];
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  const [w, d] = [Math.max(...xs) - x, Math.max(...ys) - y];
  // With an outline of 400 by 200 the margin is 48, the view box 496 by 296 and the letters 84
  // high.
  const edge = Math.max(w, d) * 0.12;
  // The four numbers 0, 100, 50, 100 become "M0 -100L50 -100". Numbers left over after the last
  // full four are ignored.
  const path = lines.map((segments) => Array.from({ length: segments.length >> 2 }, (_, i) => `M${segments[4 * i]} ${-segments[4 * i + 1]}L${segments[4 * i + 2]} ${-segments[4 * i + 3]}`).join('')).join('');
  const size = Math.min(w, d) * 0.42;
  // The text goes straight into markup, so only letters, digits and underscores are drawn. The
  // shift by 0.36 of the size sets the baseline below the middle, which centres the letters by
  // eye.
  const letters = text && /^\w+$/.test(text) ? `<text x="${x + w / 2}" y="${y + d / 2 + size * 0.36}" font-size="${size}" text-anchor="middle" fill="currentColor">${text}</text>` : '';
  picture.innerHTML = `<svg viewBox="${x - edge} ${y - edge} ${w + 2 * edge} ${d + 2 * edge}"><path d="${path}" fill="none" stroke="currentColor" />${letters}</svg>`;
  const element = h('button', { type: 'button', class: 'library-card', 'data-item': id, onclick: () => void start() }, picture, h('span', null, name));
  return { name, element };
}
