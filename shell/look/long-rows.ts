/// The body of a table that may be thousands of rows long. Only the rows in sight are there, between two gaps that are
/// as high as the others would be, so all rows have to be of one height.

import { h } from './h';

export const ALL = 200; // so many are simply drawn
const AROUND = 30; // drawn beyond what is in sight

export interface LongRows {
  show(count: number, row: (at: number) => HTMLTableRowElement): void;
  /// The row at this place, brought into sight where it wasn't drawn.
  at(place: number): HTMLTableRowElement | undefined;
  placeOf(row: Element): number; // -1 for one that isn't of these
}

export function longRows(table: HTMLTableElement, scroller: HTMLElement): LongRows & { body: HTMLTableSectionElement } {
  const body = h('tbody');
  const gaps = [h('tbody', { ariaHidden: 'true' }), h('tbody', { ariaHidden: 'true' })];
  const drawn = new Map<number, HTMLTableRowElement>();
  let [count, height] = [0, 0];
  let make: (at: number) => HTMLTableRowElement = () => h('tr');

  const fill = (from: number, to: number) => {
    for (const [place, row] of drawn) {
      if (place >= from && place < to) continue;
      drawn.delete(place);
      row.remove();
    }
    const after = [...drawn.keys()].reduce((least, place) => Math.min(least, place), Infinity);
    const first = drawn.get(after) ?? null;
    for (let place = from; place < to; place++) {
      if (drawn.has(place)) continue;
      const row = make(place);
      drawn.set(place, row);
      body.insertBefore(row, place < after ? first : null);
    }
    [from, count - to].forEach((rows, at) => gaps[at].replaceChildren(...(rows ? [h('tr', null, h('td', { colSpan: 999, style: `height: ${rows * height}px; padding: 0; border: 0` }))] : [])));
  };
  const follow = () => {
    if (count <= ALL || !height) return;
    const top = table.getBoundingClientRect().top + (table.tHead?.offsetHeight ?? 0); // of the first row
    const first = Math.floor((scroller.getBoundingClientRect().top - top) / height);
    const last = first + Math.ceil(scroller.clientHeight / height);
    const from = Math.max(0, Math.min(first, count - 1));
    const to = Math.min(count, Math.max(last, 1));
    if (drawn.has(from) && drawn.has(to - 1)) return;
    fill(Math.max(0, from - AROUND), Math.min(count, to + AROUND));
  };
  scroller.addEventListener('scroll', follow, { passive: true });
  new ResizeObserver(follow).observe(scroller);

  return {
    body,
    show(rows, row) {
      [count, make] = [rows, row];
      drawn.clear();
      body.replaceChildren();
      const long = count > ALL;
      table.classList.toggle('long', long);
      gaps.forEach((gap) => gap.remove());
      if (long) {
        body.before(gaps[0]);
        body.after(gaps[1]);
      }
      if (long) table.setAttribute('aria-rowcount', String(count));
      else table.removeAttribute('aria-rowcount');
      fill(0, Math.min(count, ALL));
      if (!long) return;
      const [one, other] = [body.rows[0], body.rows[ALL - 1]];
      height = (other.getBoundingClientRect().top - one.getBoundingClientRect().top) / (ALL - 1);
      fill(0, AROUND);
      follow();
    },
    at(place) {
      if (place < 0 || place >= count) return undefined;
      if (!drawn.has(place)) {
        scroller.scrollTop = place * height - scroller.clientHeight / 2;
        follow();
      }
      return drawn.get(place);
    },
    placeOf: (row) => [...drawn].find(([, each]) => each === row)?.[0] ?? -1,
  };
}
