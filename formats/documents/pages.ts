/// Document blocks laid out on pages. Lines of Hebrew and Arabic run from the right, and their tables, too.

import type { DrawItem, DrawList } from '../pdf/draw-list';
import { shaped } from '../pdf/fonts/arabic';
import { hasRtl, isRtl, visualUnits } from '../pdf/fonts/bidi';
import { FontUse, segments, segmentWidth } from '../pdf/fonts/embedded';
import type { TrueType } from '../pdf/fonts/truetype';
import { plainText, type DocBlock, type DocRun } from './markdown';

export interface PageOptions {
  size?: readonly [width: number, height: number]; // mm
  fonts?: readonly TrueType[];
  foot?: string; // beside the page's number
}

/**
 * Millimetres in one point. Layout works in mm with y counted up from the foot of the page; only
 * text sizes are divided by this, so 3.6 mm is drawn at about 10.2 points.
 */
const POINT = 25.4 / 72; // mm
const MARGIN = { x: 22, top: 20, bottom: 22 };
const TEXT = 3.6; // mm, the size of plain text
const LEAD = 1.45;
const HEADINGS = [7, 5.4, 4.5, 4, 3.8, 3.6];
const CELL = { size: 3.1, x: 1.6, y: 1.2 };

interface Piece {
  s: string;
  run: DocRun;
  w: number; // mm
}
type Measure = (text: string, size: number, bold?: boolean) => number;

export function docPages(blocks: readonly DocBlock[], { size: [w, h] = [210, 297], fonts = [], foot = '' }: PageOptions = {}): DrawList[] {
  const uses = fonts.map((font, i) => new FontUse(font, `X${i}`));
  // Text is shaped before it is measured, since joined letters differ in width from single ones.
  const measure: Measure = (text, size, bold) => segments(shaped(text), uses, bold).reduce((sum, part) => sum + segmentWidth(part, size, bold), 0);
  const pages: DrawItem[][] = [[]];
  // The pen: the lower edge of what is laid out so far. `flow`, `table` and `room` all move it,
  // and only downwards within a page.
  let y = h - MARGIN.top;
  const width = w - 2 * MARGIN.x;
  const put = (...items: DrawItem[]) => pages[pages.length - 1].push(...items);
  // Begins a new page if `high` mm do not fit, and tells whether it did, so that a table can
  // repeat its head. With the pen at the top it never breaks: a row higher than a page would
  // otherwise give an empty page first.
  const room = (high: number) => {
    if (y - high >= MARGIN.bottom || y > h - MARGIN.top - 0.01) return false;
    pages.push([]);
    y = h - MARGIN.top;
    return true;
  };
  const flow = (runs: readonly DocRun[], { size = TEXT, x = MARGIN.x, wide = width, before = 0, after = 2.2, marker = '', keep = 0 } = {}) => {
    const rtl = isRtl(plainText(runs)); // once for the paragraph: a line of it may hold nothing but a name
    const high = size * LEAD;
    y -= before;
    // Runs without text still give one empty line, so an empty paragraph keeps its height.
    wrapped(runs, wide, size, measure).forEach((line, i) => {
      // Only the first line asks for the extra `keep`. A heading passes 3 × 3.6 × 1.45 = 15.66 mm,
      // so it is not left alone at the foot of a page.
      room(high + (i ? 0 : keep));
      y -= high;
      const base = y + size * 0.35;
      put(...lineItems(line, { x, y: base, size, wide, rtl, measure }));
      // The marker stands outside the text, on the side where reading begins. On a page 210 wide a
      // list item's text starts at 29 with its marker at 24; from the right, the text ends at 181
      // and the marker is at 183.
      if (!i && marker) put({ t: 'text', s: marker, x: rtl ? x + wide + 2 : x - 5, y: base, size: size / POINT, align: 'left' });
    });
    y -= after;
  };

  for (const block of blocks) {
    if (block.t === 'h') flow(block.runs.map((run) => ({ ...run, b: true })), { size: HEADINGS[Math.min(6, block.level) - 1], before: y < h - MARGIN.top ? 3.5 : 0, after: 1.8, keep: 3 * TEXT * LEAD });
    else if (block.t === 'table') table(block);
    else if ('runs' in block) flow(block.t === 'p' ? block.runs : block.runs.map((run) => ({ ...run, i: true })), block.t === 'p' ? {} : { x: MARGIN.x + 6, wide: width - 12 });
    else if (block.t === 'hr') {
      room(4);
      y -= 2;
      put({ t: 'line', pts: [[MARGIN.x, y], [MARGIN.x + width, y]], w: 0.2, g: 0.6 });
      y -= 3;
    } else {
      block.items.forEach((item, i) => {
        const inset = 7;
        // Each item has its own direction. From the right, x stays at the margin and the narrower
        // width leaves the inset on the right.
        const rtl = isRtl(plainText(item));
        flow(item, { x: rtl ? MARGIN.x : MARGIN.x + inset, wide: width - inset, after: i === block.items.length - 1 ? 2.2 : 0.6, marker: block.t === 'ul' ? '•' : `${i + 1}.` });
      });
    }
  }

  function table({ head, rows, align }: Extract<DocBlock, { t: 'table' }>): void {
    const rtl = head.some((cell) => isRtl(plainText(cell)));
    // The widest cell decides, but at least 8 mm. Row 0 is the head and is measured bold. Only the
    // first 400 rows are measured; longer texts further down wrap.
    const natural = head.map((_, i) => Math.max(8, ...[head, ...rows.slice(0, 400)].map((row, r) => measure(plainText(row[i] ?? []), CELL.size, !r) + 2 * CELL.x)));
    const whole = natural.reduce((sum, each) => sum + each, 0);
    // wide columns give way first
    const even = width / natural.length;
    const spare = natural.reduce((sum, each) => sum + Math.max(0, each - even), 0);
    // Only what exceeds an even share shrinks, in proportion. For 200 and 40 in 166 mm, the share
    // is 83 and 74 are too many: the first column becomes 126, the second stays 40. `spare` is
    // never 0 here, because a sum above the width needs a column above the share.
    const columns = natural.map((each) => (whole <= width ? each : each - (Math.max(0, each - even) * (whole - width)) / spare));
    const total = columns.reduce((sum, each) => sum + each, 0);
    const left = rtl ? MARGIN.x + width - total : MARGIN.x;
    const rule = (thick: number, g = 0) => put({ t: 'line', pts: [[left, y], [left + total, y]], w: thick, g });
    const row = (texts: readonly (readonly DocRun[])[], bold: boolean) => {
      const lines = columns.map((wide, i) => wrapped((texts[i] ?? []).map((run) => (bold ? { ...run, b: true } : run)), wide - 2 * CELL.x, CELL.size, measure));
      const high = Math.max(1, ...lines.map(({ length }) => length)) * CELL.size * 1.3 + 2 * CELL.y;
      // The head is repeated on a new page for body rows only; without the test of `bold`, the
      // head's own row could call `header` again.
      if (room(high) && !bold) header();
      // While a cell is drawn, x is its left edge: from the right it moves before drawing, from
      // the left after it.
      let x = rtl ? left + total : left;
      columns.forEach((wide, i) => {
        if (rtl) x -= wide;
        lines[i].forEach((line, k) => {
          // The order of the words follows the cell's own text, its alignment the table. A Latin
          // name in a Hebrew table reads from the left but sits on the right.
          const own = isRtl(plainText(texts[i] ?? []));
          put(...lineItems(line, { x: x + CELL.x, y: y - CELL.y - (k + 1) * CELL.size * 1.3 + CELL.size * 0.35, size: CELL.size, wide: wide - 2 * CELL.x, rtl: own, right: align[i] === 'r' || rtl, measure }));
        });
        if (!rtl) x += wide;
      });
      y -= high;
    };
    const header = () => {
      rule(0.35);
      if (!head.some((cell) => plainText(cell).trim())) return; // a list of facts has no heads
      row(head, true);
      rule(0.25);
    };
    // About 22.5 mm, so that the head does not stand without rows at the foot of a page.
    room(5 * CELL.size * LEAD);
    header();
    for (const texts of rows) {
      row(texts, false);
      rule(0.1, 0.6);
    }
    y -= 4;
  }

  // Numbers come last, as the count of pages is known only once everything is laid out.
  return pages.map((items, i) => {
    const small = 2.6 / POINT;
    const numbers: DrawItem = { t: 'text', s: `${i + 1} / ${pages.length}`, x: w - MARGIN.x, y: MARGIN.bottom - 9, size: small, align: 'right', g: 0.35 };
    return { w, h, items: [...items, ...(foot ? [{ t: 'text', s: foot, x: MARGIN.x, y: MARGIN.bottom - 9, size: small, align: 'left', g: 0.35 } as const] : []), numbers] };
  });
}

/// The runs in lines of a width. A word that is wider than the line is cut, so that an address is never lost.
function wrapped(runs: readonly DocRun[], width: number, size: number, measure: Measure): Piece[][] {
  const lines: Piece[][] = [[]];
  let used = 0;
  for (const run of runs) {
    // The end of a run also ends a word, so a word that is bold in part may break there.
    for (let word of run.s.match(/\s+|[^\s]+/g) ?? []) {
      const blank = !word.trim();
      if (blank && !lines[lines.length - 1].length) continue;
      if (blank) word = ' ';
      let w = measure(word, size, run.b);
      // A blank never starts a new line; it may run past the edge, as blanks at line ends are
      // dropped below.
      if (!blank && used + w > width && lines[lines.length - 1].length) {
        lines.push([]);
        used = 0;
      }
      // `used` is 0 here, since a word this wide has just begun a line. Cutting goes by code
      // points, so no surrogate pair is split, and at least one is taken each time, so the loop
      // ends even in a very narrow column.
      while (w > width && [...word].length > 1) {
        let most = [...word].length - 1;
        while (most > 1 && measure([...word].slice(0, most).join(''), size, run.b) > width) most--;
        const part = [...word].slice(0, most).join('');
        lines[lines.length - 1].push({ s: part, run, w: measure(part, size, run.b) });
        lines.push([]);
        word = [...word].slice(most).join('');
        w = measure(word, size, run.b);
      }
      lines[lines.length - 1].push({ s: word, run, w });
      used += w;
    }
  }
  // Blanks at the end would push right-aligned text away from its edge.
  for (const line of lines) while (line.length && !line[line.length - 1].s.trim()) line.pop();
  return lines;
}

interface LinePlace {
  x: number;
  y: number;
  size: number;
  wide: number;
  rtl: boolean; // the paragraph runs from the right
  right?: boolean;
  measure: Measure;
}

/// One line. Neighbouring pieces of one look are one text, so that copied text comes out whole.
function lineItems(line: readonly Piece[], { x, y, size, wide, rtl, right = rtl, measure }: LinePlace): DrawItem[] {
  const same = (a: DocRun, b: DocRun) => !a.b === !b.b;
  const parts: { s: string; run: DocRun; visual?: true }[] = [];
  const add = (s: string, run: DocRun, visual?: true) => {
    const last = parts.at(-1);
    if (last && same(last.run, run)) last.s += s;
    else parts.push({ s, run, ...(visual && { visual }) });
  };
  if (!rtl && !line.some(({ s }) => hasRtl(s))) for (const { s, run } of line) add(s, run);
  else {
    // Neighbours are passed along because a letter's form can depend on the piece beside it.
    const words = line.map(({ s, run }, i) => ({ s: shaped(s, line[i - 1]?.s ?? '', line[i + 1]?.s ?? ''), run }));
    // Where each word begins in the joined text, with the whole length last. Lengths 3, 1 and 4
    // give 0, 3, 4, 8, so a unit at 3 belongs to word 1 and takes its run.
    const starts = words.reduce<number[]>((all, { s }) => [...all, all[all.length - 1] + s.length], [0]);
    for (const { text, at } of visualUnits(words.map(({ s }) => s).join(''), rtl ? 'rtl' : 'ltr').units) add(text, words[starts.findLastIndex((start) => start <= at && start < starts[starts.length - 1])].run, true);
  }
  const widths = parts.map(({ s, run }) => measure(s, size, run.b));
  let at = right ? x + wide - widths.reduce((sum, each) => sum + each, 0) : x;
  return parts.flatMap(({ s, run, visual }, i): DrawItem[] => {
    // Leading blanks become an offset in x. A part of blanks alone draws nothing, but `at` still
    // moves on by its width.
    const blank = s.length - s.trimStart().length;
    const from = at + (blank ? measure(s.slice(0, blank), size, run.b) : 0);
    at += widths[i];
    return s.trim() ? [{ t: 'text', s: s.trimStart(), x: from, y, size: size / POINT, align: 'left', ...(run.b && { bold: true }), ...(visual && { visual }), ...(run.i && { g: 0.25 }) }] : [];
  });
}
