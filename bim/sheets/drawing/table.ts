/// A schedule on paper: a head between two rules, a thin rule under each row, and the total at the foot.

import type { DrawItem } from '../../../formats/pdf/draw-list';
import { capitalOf, clipped, pointsFor, runOf } from './sketch';

export interface TableData {
  title: string;
  head: readonly string[];
  rows: readonly (readonly string[])[];
  total?: readonly string[];
  widths?: readonly number[]; // each column's share of the width; by their texts when absent
  note?: string;
  runsOn?: boolean; // a row without a first cell goes on from the one above
}

export const ROW = 2.7; // a row's height, by that of its capitals
const INSET = 1.5; // mm from a column's edge to its text
const WIDEST = 60; // mm of a column that takes its width from its texts

export interface TableSize {
  size: number; // points
  row: number; // mm, a row's height
  columns: number[]; // mm
  width: number;
  height: number;
}

export function tableSize({ head, rows, total, widths }: TableData, capital: number, width?: number): TableSize {
  const size = pointsFor(capital);
  const lines = rows.length + 1 + (total?.length ? 1 : 0);
  const natural = head.map((title, i) => {
    const bold = [title, (total && total.length > 1 && total[i]) || ''].map((text) => runOf(text, size, true));
    return Math.min(WIDEST, rows.reduce((widest, row) => Math.max(widest, runOf(row[i] ?? '', size)), Math.max(...bold)) + 2 * INSET);
  });
  const whole = width ?? natural.reduce((sum, each) => sum + each, 0);
  const shares = widths ?? natural.map((each) => each / natural.reduce((sum, other) => sum + other, 0));
  const row = capital * ROW;
  return { size, row, columns: shares.map((share) => share * whole), width: whole, height: lines * row };
}

export const BETWEEN = 8; // mm between the columns of a long table

/// How many columns a table needs in a room of some height. Each repeats its head.
export function columnsFor(table: TableData, capital: number, high: number): number {
  const { row } = tableSize(table, capital);
  const lines = Math.max(1, Math.floor(high / row) - 1);
  return Math.max(1, Math.ceil((table.rows.length + (table.total?.length ? 1 : 0)) / lines));
}

/// The table in so many columns beside each other, the total at the foot of the last.
export function tableColumns(table: TableData, capital: number, n: number, wide?: number): { part: TableData; x: number; size: TableSize }[] {
  const { width, columns } = tableSize(table, capital, wide);
  const lines = Math.ceil((table.rows.length + (table.total?.length ? 1 : 0)) / n);
  return Array.from({ length: n }, (_, i) => {
    const part = { ...table, rows: table.rows.slice(i * lines, (i + 1) * lines), total: i === n - 1 ? table.total : undefined };
    // all as wide as the whole table would be
    return { part, x: i * (width + BETWEEN), size: { ...tableSize(part, capital, width), columns } };
  });
}

/// The table from its top left corner down. `bottom` is where it ends.
export function tableItems(table: TableData, x: number, yTop: number, size: TableSize): { items: DrawItem[]; bottom: number } {
  const items: DrawItem[] = [];
  let y = yTop;
  const rule = (w: number, g = 0) => items.push({ t: 'line', pts: [[x, y], [x + size.width, y]], w, g });
  const cells = (texts: readonly string[], bold = false) => {
    y -= size.row;
    const baseline = y + (size.row - capitalOf(size.size)) / 2;
    let left = x;
    const whole = texts.length === 1;
    size.columns.forEach((width, i) => {
      const s = texts[i] ? clipped(texts[i], size.size, (whole ? size.width : width) - 2 * INSET + 0.2, bold) : '';
      if (s) items.push({ t: 'text', s, x: left + INSET, y: baseline, size: size.size, align: 'left', bold });
      left += width;
    });
  };
  rule(0.35);
  cells(table.head, true);
  rule(0.25);
  table.rows.forEach((row, i) => {
    cells(row);
    if (!table.runsOn || table.rows[i + 1]?.[0] !== '') rule(0.1, 0.6);
  });
  if (table.total?.length) cells(table.total, true);
  rule(0.35);
  return { items, bottom: y };
}
