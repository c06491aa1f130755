/// Tables that the plan's tools have of what they drew. Each row knows its elements, so that a row and a place in the
/// plan are the same thing.

import { csvText, type Cell } from '../../../base/csv';
import type { DrawExtension } from '../draw/kit';

/// What a column holds, for those who lay schedules out or work with their numbers.
export interface ColumnAbout {
  id: string;
  title: string; // the heading that it stands under
  kind: 'text' | 'count' | 'number' | 'length' | 'area' | 'volume';
  role?: string; // what rows may be grouped by: "level", "type", "room"
  sum?: boolean; // false for numbers that mean nothing added up
  values?: (number | null)[]; // behind the cells, in mm, mm² and mm³
  edit?: 'mark' | 'name' | 'number' | 'width' | 'height' | 'sill'; // what typing into a cell changes
}

export interface Schedule {
  title: string;
  head: string[];
  rows: string[][];
  nums?: Record<string, number>[]; // plain numbers behind the shown cells of each row
  ids: number[][]; // line ids of the elements in each row
  total?: string[];
  note?: string;
  about?: ColumnAbout[];
  setup?: { name: string; layout: unknown };
}

export type Schedules = Record<string, Schedule>;

/// The schedules that tools bring, then the columns that they add to any.
export function gatherSchedules(extensions: readonly DrawExtension[]): Schedules {
  const all: Schedules = {};
  const calls = (name: string) => extensions.flatMap((each) => (typeof each[name] === 'function' ? [each[name] as (...args: unknown[]) => unknown] : []));
  for (const add of calls('schedules')) Object.assign(all, add());
  for (const widen of calls('scheduleColumns')) widen(all);
  return all;
}

const MEASURED = /^(-?\d+(?:\.\d+)?) (mm|cm|m|in|ft|m²|ft²|m³|ft³)$/;

/// The schedule as a file for spreadsheets. Where all cells of a column are numbers of one unit, the unit stands in
/// the heading, so that the numbers can be added up.
export function scheduleCsv({ head, rows, total }: Pick<Schedule, 'head' | 'rows' | 'total'>): string {
  const lines = [...rows, ...(total ? [total] : [])];
  const marks = head.map((_, column) => {
    const units = new Set(lines.flatMap((line) => (line[column] ? [MEASURED.exec(line[column])?.[2]] : [])));
    return units.size === 1 ? [...units][0] : undefined;
  });
  const cells = (line: string[]): Cell[] => line.map((text, column) => (marks[column] ? text.replace(MEASURED, '$1') : text));
  return csvText([head.map((title, column) => (marks[column] ? `${title} (${marks[column]})` : title)), ...lines.map(cells)]);
}

/// "Block A doors.csv"
export function csvName(file: string, title: string): string {
  // a title may come from the model, and a path separator in it would name another folder
  const safe = (text: string) => text.replace(/[\\/:*?"<>|\p{Cc}]+/gu, '-');
  return `${safe(file.replace(/\.ifc$/i, '') || 'model')} ${safe(title.toLowerCase())}.csv`;
}
