/// A report on paper: pictures of the frame, then tables, which go on over as many pages as they need.

import type { DrawItem, DrawList, PagePoint } from '../../../formats/pdf/draw-list';
import { textWidth } from '../../../formats/pdf/text';
import type { Vec3 } from '../../../engines/structure';

export interface ReportTable {
  title: string;
  head: readonly string[];
  numeric: readonly number[]; // columns that are set flush right
  rows: readonly (readonly string[])[];
}

export interface ReportPicture {
  title: string;
  lines: readonly { points: readonly Vec3[]; w: number; g: number }[]; // line width in mm, grey
  fills: readonly (readonly Vec3[])[];
  labels: readonly { at: Vec3; text: string }[];
}

export interface ReportOptions {
  title: string;
  sub: string;
  page(n: number, of: number): string;
  continued: string;
  paper?: keyof typeof PAPER;
}

export const PAPER = { a4: [297, 210], letter: [279.4, 215.9] } as const; // mm

const MARGIN = 15;
const ROW = 5; // mm
const TEXT = 8.5; // points
const SMALL = 7.5;
const MM = 25.4 / 72;

/// Characters that the fonts of every reader lack, written out.
const PLAIN: Record<string, string> = { '⁴': '4', '−': '-', '≤': '<=', '≥': '>=', 'Δ': 'D', 'φ': 'phi', 'χ': 'chi', 'λ': 'lambda', 'γ': 'gamma', 'ψ': 'psi', '√': 'sqrt' };
export const plainText = (text: string): string => text.replace(/[⁴−≤≥Δφχλγψ√]/gu, (each) => PLAIN[each]);

const wide = (text: string, size: number, bold = false): number => textWidth(plainText(text), size, bold) * MM;

export function reportPages(pictures: readonly ReportPicture[], tables: readonly ReportTable[], { title, sub, page, continued, paper = 'a4' }: ReportOptions): DrawList[] {
  const [w, h] = PAPER[paper];
  const pages: DrawItem[][] = [];
  let items: DrawItem[] = [];
  let y = 0;
  const text = (s: string, x: number, at: number, size: number, more: Partial<Extract<DrawItem, { t: 'text' }>> = {}) => {
    if (s) items.push({ t: 'text', s: plainText(s), x, y: at, size, align: 'left', ...more });
  };
  const turn = () => {
    items = [];
    pages.push(items);
    y = h - MARGIN;
  };
  turn();
  text(title, MARGIN, y - 5, 16, { bold: true });
  text(sub, MARGIN, y - 11, 10, { g: 0.35 });
  y -= 17;

  const [across, tall] = [(w - 2 * MARGIN - 8) / 2, 68];
  pictures.forEach((picture, at) => {
    if (at % 2 === 0 && y - tall < MARGIN) turn();
    const left = MARGIN + (at % 2) * (across + 8);
    text(picture.title, left, y - 4, TEXT, { bold: true });
    items.push(...drawn(picture, [left, y - tall, left + across, y - 6]));
    if (at % 2 || at === pictures.length - 1) y -= tall + 6;
  });

  for (const table of tables) {
    const columns = widths(table, w - 2 * MARGIN);
    const head = (more: string) => {
      text(table.title + more, MARGIN, y - 4, 10, { bold: true });
      y -= 6.5;
      row(table.head, true);
      items.push({ t: 'line', pts: [[MARGIN, y - 0.3], [MARGIN + columns.reduce((a, b) => a + b, 0), y - 0.3]], w: 0.25 });
    };
    const row = (cells: readonly string[], bold = false) => {
      let x = MARGIN;
      cells.forEach((cell, at) => {
        const right = table.numeric.includes(at);
        text(fitted(cell, columns[at] - 2, bold), right ? x + columns[at] - 1.5 : x, y - 3.6, bold ? SMALL : TEXT, { bold, align: right ? 'right' : 'left', g: bold ? 0.3 : 0 });
        x += columns[at];
      });
      y -= ROW;
    };
    if (y - 6.5 - 3 * ROW < MARGIN + 5) turn();
    head('');
    for (const cells of table.rows) {
      if (y - ROW < MARGIN + 5) {
        turn();
        head(` ${continued}`);
      }
      row(cells);
    }
    y -= 5;
  }
  return pages.map((list, at) => ({ w, h, items: [...list, { t: 'text', s: plainText(page(at + 1, pages.length)), x: w - MARGIN, y: MARGIN - 6, size: SMALL, align: 'right', g: 0.35 }] }));
}

/// As wide as what stands in them, made narrower together when they don't fit.
function widths({ head, rows }: ReportTable, room: number): number[] {
  const wanted = head.map((text, at) => Math.max(14, wide(text, SMALL, true), ...rows.slice(0, 400).map((cells) => Math.min(head.length > 3 ? 90 : 200, wide(cells[at] ?? '', TEXT)))) + 5);
  const all = wanted.reduce((sum, each) => sum + each, 0);
  return wanted.map((each) => (all > room ? (each * room) / all : each));
}

function fitted(text: string, room: number, bold: boolean): string {
  const size = bold ? SMALL : TEXT;
  if (wide(text, size, bold) <= room) return text;
  let end = text.length;
  while (end > 1 && wide(`${text.slice(0, end)}…`, size, bold) > room) end--;
  return `${text.slice(0, end)}…`;
}

/// Seen from above and the side; a flat frame is seen from its front.
function drawn({ lines, fills, labels }: ReportPicture, [x0, y0, x1, y1]: readonly [number, number, number, number]): DrawItem[] {
  const points = lines.flatMap((line) => [...line.points]);
  if (!points.length) return [];
  const span = [0, 1, 2].map((k) => points.reduce((most, p) => Math.max(most, p[k]), -Infinity) - points.reduce((least, p) => Math.min(least, p[k]), Infinity));
  const [flatX, flatY] = [span[0] < 0.05 * span[1], span[1] < 0.05 * span[0]];
  const project = ([x, y, z]: Vec3): PagePoint => (flatY ? [x, z] : flatX ? [y, z] : [x * 0.866 - y * 0.5, x * 0.25 + y * 0.433 + z * 0.866]);
  const flat = points.map(project);
  const [left, right] = [flat.reduce((a, [x]) => Math.min(a, x), Infinity), flat.reduce((a, [x]) => Math.max(a, x), -Infinity)];
  const [low, high] = [flat.reduce((a, [, y]) => Math.min(a, y), Infinity), flat.reduce((a, [, y]) => Math.max(a, y), -Infinity)];
  const scale = Math.min((x1 - x0 - 14) / (right - left || 1), (y1 - y0 - 8) / (high - low || 1));
  const on = (p: Vec3): PagePoint => {
    const [x, y] = project(p);
    return [(x0 + x1) / 2 + (x - (left + right) / 2) * scale, (y0 + y1) / 2 + (y - (low + high) / 2) * scale];
  };
  return [
    ...fills.map((ring): DrawItem => ({ t: 'fill', polys: [ring.map(on)], g: 0.85 })),
    ...lines.map(({ points: line, w, g }): DrawItem => ({ t: 'line', pts: line.map(on), w, g })),
    ...labels.map(({ at, text }): DrawItem => ({ t: 'text', s: plainText(text), x: on(at)[0], y: on(at)[1] + 1.2, size: 6.5 })),
  ];
}
