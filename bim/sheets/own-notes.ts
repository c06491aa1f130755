/// The project's own notes on a sheet: texts in a light markup, filled with facts of the project, wrapped and packed into
/// columns. Lengths are millimetres on the paper, text sizes are points.

import type { DrawItem, PagePoint } from '../../formats/pdf/draw-list';
import { capitalOf, pointsFor, runOf } from './drawing/sketch';

export type MarkupBlock = { gap: boolean; text: string } & ({ type: 'heading' | 'bullet' | 'para' } | { type: 'num'; n: number });

/// "# Heading", "1. item", "- item"; an empty line ends a block, and an indented line goes on with its item.
export function parseMarkup(text: string): MarkupBlock[] {
  const blocks: MarkupBlock[] = [];
  let open: MarkupBlock | null = null;
  let gap = false;
  let n = 0;
  const begin = (block: { type: 'heading' | 'bullet' | 'para'; text: string } | { type: 'num'; n: number; text: string }) => {
    open = { ...block, gap: gap && blocks.length > 0 };
    blocks.push(open);
    gap = false;
  };
  for (const raw of text.split(/\r\n|\r|\n/)) {
    const clean = raw.replace(/\p{Cc}/gu, ' ');
    const line = clean.replace(/\s+/g, ' ').trim();
    const heading = /^#{1,3} (.*)$/.exec(line);
    const item = /^\d{1,3}[.)] (.*)$/.exec(line);
    const bullet = /^[-*] (.*)$/.exec(line);
    const before = open as MarkupBlock | null;
    if (!line) {
      open = null;
      gap = true;
    } else if (heading) {
      begin({ type: 'heading', text: heading[1] });
      open = null;
      n = 0;
    } else if (item) begin({ type: 'num', n: ++n, text: item[1] });
    else if (bullet) begin({ type: 'bullet', text: bullet[1] });
    else if (before && (before.type === 'para' || /^\s/.test(clean))) before.text += ` ${line}`;
    else begin({ type: 'para', text: line });
  }
  return blocks;
}

/// "{project.name}" gets the fact of that name; one without a value stays as typed and is listed.
export function fillFields(text: string, values: Readonly<Record<string, string>>): { text: string; unfilled: string[] } {
  const unfilled: string[] = [];
  const filled = text.replace(/\{([a-z0-9]+(?:\.[a-z0-9]+)?)\}/g, (code, name: string) => {
    const value = Object.hasOwn(values, name) ? values[name].replace(/\s+/g, ' ').trim().slice(0, 600) : '';
    if (value) return value;
    unfilled.push(name);
    return code;
  });
  return { text: filled, unfilled };
}

export type Measure = (text: string, size: number, bold?: boolean) => number; // mm

export function wrapText(text: string, room: number, size: number, measure: Measure = runOf, bold = false): string[] {
  const lines: string[] = [];
  let line = '';
  for (let word of text.split(/\s+/).filter(Boolean)) {
    if (line && measure(`${line} ${word}`, size, bold) <= room) {
      line += ` ${word}`;
      continue;
    }
    if (line) lines.push(line);
    // a word that is wider than the column is cut
    while (measure(word, size, bold) > room && word.length > 1) {
      let most = word.length - 1;
      while (most > 1 && measure(word.slice(0, most), size, bold) > room) most--;
      lines.push(word.slice(0, most));
      word = word.slice(most);
    }
    line = word;
  }
  return line || !lines.length ? [...lines, line] : lines;
}

/// Units in columns of a height. The space that a unit wants above it is dropped at a column's head.
export function pack<U extends { h: number; gap: number }>(units: readonly U[], limit: number): U[][] {
  const columns: U[][] = [];
  let high = 0;
  for (const unit of units) {
    const column = columns.at(-1);
    if (column && high + unit.gap + unit.h <= limit + 1e-9) {
      column.push(unit);
      high += unit.gap + unit.h;
    } else {
      columns.push([unit]);
      high = unit.h;
    }
  }
  return columns;
}

export interface NoteLine {
  s: string;
  dx: number; // from the block's top left corner: right and down
  dy: number;
  size: number;
  bold?: boolean;
  mark?: string; // at the column's left edge
}

export interface NoteLayout {
  columns: NoteLine[][];
  colWidth: number;
  gap: number;
  height: number;
}

export const COLUMN_W = 62;
const SPACE = { columns: 6, block: 2.2, item: 0.8, indent: 5, line: 1.75 };

/// The text in a number of columns that are about as high as each other.
export function layoutNotes(text: string, { columns = 1, width, capital = 1.8 }: { columns?: number; width?: number; capital?: number }): NoteLayout {
  const colWidth = width ? (width - (columns - 1) * SPACE.columns) / columns : COLUMN_W;
  const units = parseMarkup(text).map((block) => {
    const heading = block.type === 'heading';
    const size = pointsFor(heading ? capital * 1.2 : capital);
    const item = block.type === 'num' || block.type === 'bullet';
    const leading = capitalOf(size) * SPACE.line;
    const lines = wrapText(block.text, colWidth - (item ? SPACE.indent : 0), size, runOf, heading);
    const mark = block.type === 'num' ? `${block.n}.` : block.type === 'bullet' ? '•' : undefined;
    return { lines, size, leading, heading, item, mark, h: lines.length * leading, gap: block.gap || heading ? SPACE.block : SPACE.item };
  });
  const total = units.reduce((sum, { h, gap }) => sum + h + gap, 0);
  let limit = Math.max(total / columns, ...units.map(({ h }) => h), 1);
  while (pack(units, limit).length > columns) limit *= 1.05;
  const packed = pack(units, limit);
  const made = packed.map((column) => {
    let y = 0;
    return column.flatMap((unit, i) => {
      if (i) y += unit.gap;
      return unit.lines.map((s, at): NoteLine => {
        const dy = y + capitalOf(unit.size);
        y += unit.leading;
        return { s, dx: unit.item ? SPACE.indent : 0, dy, size: unit.size, ...(unit.heading && { bold: true }), ...(!at && unit.mark && { mark: unit.mark }) };
      });
    });
  });
  return { columns: made, colWidth, gap: SPACE.columns, height: Math.max(0, ...made.flat().map(({ dy }) => dy)) + 1 };
}

export function ownNotesItems({ columns, colWidth, gap }: Pick<NoteLayout, 'columns' | 'colWidth' | 'gap'>, { x, y }: { x: number; y: number }): DrawItem[] {
  return columns.flatMap((lines, c) => {
    const edge = x + c * (colWidth + gap);
    return lines.flatMap(({ s, dx, dy, size, bold, mark }): DrawItem[] => [
      ...(mark ? [{ t: 'text' as const, s: mark, x: edge, y: y - dy, size, align: 'left' as const }] : []),
      { t: 'text', s, x: edge + dx, y: y - dy, size, align: 'left', ...(bold && { bold }) },
    ]);
  });
}

/// The rules and texts that a calculation came to.
export interface CalcLayout {
  rules: { pts: PagePoint[]; w: number; g: number }[];
  lines: NoteLine[];
}

export const calcItems = ({ rules, lines }: CalcLayout, { x, y }: { x: number; y: number }): DrawItem[] => [
  ...rules.map(({ pts, w, g }): DrawItem => ({ t: 'line', pts: pts.map(([a, b]): PagePoint => [x + a, y - b]), w, g })),
  ...lines.map(({ s, dx, dy, size, bold }): DrawItem => ({ t: 'text', s, x: x + dx, y: y - dy, size, align: 'left', ...(bold && { bold }) })),
];
