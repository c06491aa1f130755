/// The client's brief: the rooms that were asked for, what may be spent, and how the drawn rooms answer it. Rooms that
/// are only asked for are kept as a list, so that nobody counts them among the rooms of the building.

import { csvText } from '../../../base/csv';
import { refuse } from '../../../base/refusal';
import type { Translate } from '../../../base/texts';
import type { GivenProblem } from '../../../shell/problems/problems';
import { norm } from '../../quantities/measured/match';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { isRecord, oneLine, readDocument, writeDocument } from '../document';

const KEPT = { set: 'Orvane_Brief', property: 'Brief', format: 'orvane-brief-1' };
export const LIMIT = { rooms: 1000, area: 100_000, count: 10_000, budget: 1e12 };

export interface AskedRoom {
  name: string;
  count: number;
  area: number; // m² of one
}

export interface Brief {
  client: string;
  site: string;
  notes: string;
  budget: number; // 0 for none
  currency: string;
  tolerance: number; // per cent that a room may be smaller or larger
  efficiency: number; // net to gross
  rooms: AskedRoom[];
}

export const EMPTY: Brief = { client: '', site: '', notes: '', budget: 0, currency: '', tolerance: 5, efficiency: 0.8, rooms: [] };

const between = (value: unknown, least: number, most: number, otherwise: number) => (typeof value === 'number' && value >= least && value <= most ? value : otherwise);

export function cleanRoom(given: unknown): AskedRoom | null {
  if (!isRecord(given)) return null;
  const [name, count, area] = [oneLine(given.name, 80), Number(given.count ?? 1), Number(given.area)];
  return name && Number.isInteger(count) && count >= 1 && count <= LIMIT.count && area > 0 && area <= LIMIT.area ? { name, count, area } : null;
}

function clean(given: unknown): Brief {
  if (!isRecord(given)) return { ...EMPTY };
  const { notes, budget, tolerance, efficiency, rooms } = given;
  return {
    client: oneLine(given.client, 120),
    site: oneLine(given.site, 300),
    notes: typeof notes === 'string' ? notes.slice(0, 3000) : '',
    budget: between(budget, 0, LIMIT.budget, 0),
    currency: oneLine(given.currency, 8),
    tolerance: between(tolerance, 0, 50, EMPTY.tolerance),
    efficiency: between(efficiency, 0.01, 1, EMPTY.efficiency),
    rooms: (Array.isArray(rooms) ? rooms : []).slice(0, LIMIT.rooms).flatMap((room) => cleanRoom(room) ?? []),
  };
}

export const readBrief = (w: ModelWriter): Brief => clean(readDocument(w, KEPT));

export function saveBrief(brief: Brief) {
  if (brief.rooms.length > LIMIT.rooms) refuse('brief.err.many', { n: LIMIT.rooms });
  const given = clean(brief);
  return op((w) => {
    const id = writeDocument(w, KEPT, given);
    return { id, ids: [id] };
  });
}

// Pasted lists

const UNIT = String.raw`\s*(?:m2|m²|sqm)?\s*`;
const SIZE = /^(\d+(?:\.\d+)?|\.\d+)$/;

/// "Office, 12.5", "Meeting room; 2; 18 m²" or cells of a spreadsheet: name, count where there is one, area of one room.
export function parseRooms(text: string): { rooms: AskedRoom[]; skipped: string[] } {
  const found = { rooms: [] as AskedRoom[], skipped: [] as string[] };
  for (const line of text.split(/\r?\n/).map((each) => each.trim())) {
    if (!line || line.startsWith('#')) continue;
    // beside a tab or semicolon, a comma between two digits is the decimal mark
    const plain = /[\t;]/.test(line) ? line.replace(/(?<=\d),(?=\d)/g, '.') : line;
    const [first = '', ...rest] = plain.split(new RegExp(`[\\t;]|,(?=\\s*[\\d.]+${UNIT}(?:[;,]|$))`, 'i')).map((part) => part.trim()).filter(Boolean);
    const numbers = rest.map((part) => part.replace(new RegExp(`${UNIT}$`, 'i'), '').replace(',', '.')).map((part) => (SIZE.test(part) ? Number(part) : NaN));
    const [one, other] = numbers;
    const room = cleanRoom(other === undefined ? { name: first, count: 1, area: one } : { name: first, count: one, area: other });
    if (!room) found.skipped.push(line.slice(0, 80));
    else if (found.rooms.length < LIMIT.rooms) found.rooms.push(room);
  }
  return found;
}

// Asked for and drawn

export interface DrawnRoom {
  id: number;
  name: string;
  area: number; // m²
}

export type Answer = 'met' | 'over' | 'short' | 'notdrawn';

export interface Answered extends AskedRoom {
  asked: number; // m² of all
  drawn: DrawnRoom[];
  area_drawn: number;
  status: Answer;
}

/// "Bedroom 2" answers "Bedrooms".
const kindOf = (name: string) => norm(name).replace(/( \d+[a-z]?)+$/, '').replace(/(?<=\p{L}{3})s$/u, '');

/// Each drawn room answers one line: the one with its very name, else the one of its kind that still lacks rooms.
export function answer({ rooms, tolerance }: Pick<Brief, 'rooms' | 'tolerance'>, drawn: readonly DrawnRoom[]): { rows: Answered[]; others: DrawnRoom[] } {
  const rows = rooms.map((room): Answered => ({ ...room, asked: room.count * room.area, drawn: [], area_drawn: 0, status: 'notdrawn' }));
  const exact = new Map<string, Answered[]>();
  const kinds = new Map<string, Answered[]>();
  const put = (map: Map<string, Answered[]>, key: string, row: Answered) => void map.set(key, [...(map.get(key) ?? []), row]);
  for (const row of rows) {
    put(exact, norm(row.name), row);
    put(kinds, kindOf(row.name), row);
  }
  const others: DrawnRoom[] = [];
  for (const room of drawn) {
    const same = exact.get(norm(room.name)) ?? kinds.get(kindOf(room.name)) ?? [];
    const row = same.find((each) => each.drawn.length < each.count) ?? same.at(-1);
    if (!row) others.push(room);
    else {
      row.drawn.push(room);
      row.area_drawn += room.area;
    }
  }
  for (const row of rows) {
    if (!row.drawn.length) continue;
    const part = row.area_drawn / row.asked;
    row.status = row.drawn.length < row.count || part < 1 - tolerance / 100 - 1e-9 ? 'short' : part > 1 + tolerance / 100 + 1e-9 ? 'over' : 'met';
  }
  return { rows, others };
}

/// Rooms that the client asked for and that are too few or too small. What isn't drawn yet is no problem.
export const briefProblems = (brief: Brief, drawn: readonly DrawnRoom[], t: Translate, guidOf: (id: number) => string): GivenProblem[] =>
  answer(brief, drawn).rows.filter(({ status }) => status === 'short').map(({ name, count, asked, area_drawn, drawn: found }) => {
    const vars = { name, count, n: found.length, asked: Math.round(asked * 10) / 10, drawn: Math.round(area_drawn * 10) / 10 };
    return { id: `brief:${norm(name)}`, code: 'brief.short', severity: 'warning', msg: { key: 'brief.p.short', vars }, text: t('brief.p.short', vars), about: found.map((room) => ({ kind: 'element', id: guidOf(room.id), label: room.name })) };
  });

export const briefCsv = (rows: readonly Answered[]): string =>
  csvText([['room', 'count', 'area of one m2', 'asked m2', 'rooms drawn', 'drawn m2', 'status'], ...rows.map(({ name, count, area, asked, drawn, area_drawn, status }) => [name, count, area, Number(asked.toFixed(2)), drawn.length, Number(area_drawn.toFixed(2)), status])]);
