/// Parts lists that stand on the project's sheets, as they were when somebody put them there. They are schedules of the
/// project: the vault that they came from need not be at hand.

import type { Schedules } from '../../plan/schedules/schedules';
import { readSheets } from '../../views/records/sheets';
import { op } from '../../write/operation';
import { line, listOf, readRows, writeRows } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';

const SET = 'Orvane_VaultLists';
const KEY = /^vault-[0-9a-f]{16}$/;

export interface PartsList {
  title: string;
  head: string[];
  rows: string[][];
}

/// By the key under which sheets know them.
export function readPartsLists(w: ModelWriter): Map<string, PartsList> {
  const texts = (raw: unknown, most: number) => listOf(raw).slice(0, most).map((cell) => line(cell, 200));
  return new Map([...readRows(w, SET)].flatMap(([key, row]): [string, PartsList][] => {
    const head = texts(row.head, 12);
    return KEY.test(key) && head.length ? [[key, { title: line(row.title, 200), head, rows: listOf(row.rows).map((cells) => head.map((_, i) => texts(cells, head.length)[i] ?? '')) }]] : [];
  }));
}

/// Those that stand on a sheet: one that was taken off the last is nobody's any more.
export function partsSchedules(w: ModelWriter): Schedules {
  const lists = readPartsLists(w);
  const placed = new Set(lists.size ? readSheets(w).flatMap(({ views }) => views.map(({ ref }) => ref)) : []);
  return Object.fromEntries([...lists].filter(([key]) => placed.has(key)).map(([key, { title, head, rows }]) => [key, { title, head, rows, ids: rows.map(() => []) }]));
}

/// The key of a document's list.
export const keyOf = (doc: string): string => `vault-${doc}`;

export const keepPartsList = (doc: string, list: PartsList) => op((w) => writeRows(w, SET, [[keyOf(doc), list]]));
