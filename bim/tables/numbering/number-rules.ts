/// Marks for the elements of one class: a rule, the pieces that a mark is put together from, the order in which
/// elements are numbered, and what places them in the building. No model and no page.

import { inPolygon, lengthOf, segmentDistance, sub, type Point, type Polygon } from '../../../base/plane';
import { letterNumber, letters } from './letters';

export const SCOPES = ['model', 'level', 'selection'] as const;
export const ORDERS = ['reading', 'across', 'prop'] as const;
export const RESTARTS = ['never', 'level', 'text'] as const;

export interface NumberRule {
  pattern: string;
  cls: string; // upper case
  scope: (typeof SCOPES)[number];
  level: string; // GlobalId of the chosen level
  order: (typeof ORDERS)[number];
  orderProp: string; // field of the property index
  rowTol: number; // mm
  restart: (typeof RESTARTS)[number]; // where the counter begins again
  keepExisting: boolean;
  sameForLike: boolean;
}

export interface SavedRule extends NumberRule {
  name: string;
}

export type CountingPiece = { kind: 'counter'; start: number; step: number; digits: number } | { kind: 'letter'; start: number; step: number; upper: boolean };
export type ValuePiece = { kind: 'text'; text: string } | { kind: 'level' | 'room' | 'roomTo' | 'type' | 'grid' } | { kind: 'prop'; field: string };
export type PatternPiece = CountingPiece | ValuePiece;

export interface FoundElement {
  guid: string;
  levelId: number;
  levelName: string;
  elevation?: number; // of its level, mm
  x: number; // mm, in the plan of its level
  y: number;
  room: string;
  roomTo: string; // the room on its other side
  typeName: string;
  grid: string;
  props: Readonly<Record<string, string | number | undefined>>;
  mark: string;
}

export const LIMITS = { name: 80, pattern: 120, rules: 100 };
export const MARK_MAX = 255; // an IFC identifier holds no more
export const COUNT = '#'; // stands for the counter in a preview
export const PROP_RE = /^p:[^.{}]{1,120}\.[^{}]{1,120}$/;
const ROW = 500; // mm

// ---- rules

export function cleanRule(given: unknown): NumberRule {
  const raw = (typeof given === 'object' && given !== null ? given : {}) as Record<string, unknown>;
  const text = (name: string, longest: number) => (typeof raw[name] === 'string' ? raw[name].slice(0, longest) : '');
  const one = <T extends string>(name: string, all: readonly T[]): T => all.find((each) => each === raw[name]) ?? all[0];
  const prop = text('orderProp', 250);
  return {
    pattern: text('pattern', LIMITS.pattern),
    cls: (typeof raw.cls === 'string' ? raw.cls.replace(/[^a-z0-9]/gi, '').toUpperCase().slice(0, 60) : '') || 'IFCDOOR',
    scope: one('scope', SCOPES),
    level: text('level', 80),
    order: one('order', ORDERS),
    orderProp: PROP_RE.test(prop) ? prop : '',
    rowTol: rowDepth(raw.rowTol, 100_000),
    restart: one('restart', RESTARTS),
    keepExisting: raw.keepExisting === true,
    sameForLike: raw.sameForLike === true,
  };
}

const rowDepth = (value: unknown, most = Infinity) => (typeof value === 'number' && value > 0 && value <= most ? value : ROW);

export const sameName = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

/// The rules in a stored text, list or record; whatever isn't one is left out.
export function cleanRules(stored: unknown): SavedRule[] {
  let list = stored;
  if (typeof list === 'string') {
    try {
      list = JSON.parse(list);
    } catch {
      return [];
    }
  }
  if (typeof list === 'object' && list !== null && 'rules' in list) list = list.rules;
  if (!Array.isArray(list)) return [];
  const clean: SavedRule[] = [];
  for (const each of list.slice(0, LIMITS.rules) as ({ name?: unknown } | null)[]) {
    const name = typeof each?.name === 'string' ? each.name.trim().slice(0, LIMITS.name) : '';
    if (!name || clean.some((other) => sameName(other.name, name))) continue;
    const rule = cleanRule(each);
    clean.push({ name, ...rule, level: rule.scope === 'level' ? rule.level : '' });
  }
  return clean;
}

// ---- marks

export const isCounting = (piece: PatternPiece): piece is CountingPiece => piece.kind === 'counter' || piece.kind === 'letter';

export function valueOf(piece: PatternPiece, element: FoundElement): string {
  switch (piece.kind) {
    case 'text':
      return piece.text;
    case 'level':
      return element.levelName;
    case 'room':
    case 'roomTo':
    case 'grid':
      return element[piece.kind];
    case 'type':
      return element.typeName;
    case 'prop':
      return String(element.props[piece.field] ?? '');
    default:
      return '';
  }
}

/// The mark of an element; without an index the counters show as `COUNT`.
export function render(pieces: readonly PatternPiece[], element: FoundElement, index?: number | null): string {
  const text = pieces.map((piece) => {
    if (!isCounting(piece)) return valueOf(piece, element);
    if (index === undefined || index === null) return COUNT;
    const number = piece.start + index * piece.step;
    return piece.kind === 'counter' ? String(number).padStart(piece.digits, '0') : letters(number, piece.upper);
  });
  return text.join('').slice(0, MARK_MAX);
}

/// The index that an old mark already has under this pattern, or −1 when it doesn't fit.
export function indexOfOld(pieces: readonly PatternPiece[], element: FoundElement, old: string): number {
  if (!old) return -1;
  const source = pieces.map((piece) => {
    if (piece.kind === 'counter') return `(\\d{${Math.max(1, piece.digits)},})`;
    if (piece.kind === 'letter') return piece.upper ? '([A-Z]+)' : '([a-z]+)';
    return valueOf(piece, element).replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&'); // names from the model are plain text
  });
  const found = new RegExp(`^${source.join('')}$`).exec(old);
  if (!found) return -1;
  const piece = pieces.find(isCounting);
  if (!piece) return 0;
  const number = piece.kind === 'counter' ? Number(found[1]) : letterNumber(found[1]);
  const index = (number - piece.start) / piece.step;
  return Number.isInteger(index) && index >= 0 ? index : -1;
}

// ---- order

const natural = new Intl.Collator(undefined, { numeric: true }).compare;

export interface OrderOptions {
  by?: string;
  prop?: string;
  rowTol?: number; // mm
}

/// Level by level from the lowest up, and on each in rows, in columns or by a property.
export function orderElements(elements: readonly FoundElement[], { by = 'reading', prop = '', rowTol }: OrderOptions = {}): FoundElement[] {
  const byLevel = new Map<number, FoundElement[]>();
  for (const each of elements) {
    const level = byLevel.get(each.levelId);
    if (level) level.push(each);
    else byLevel.set(each.levelId, [each]);
  }
  const levels = [...byLevel.values()];
  levels.sort(([a], [b]) => (a.elevation ?? 0) - (b.elevation ?? 0) || natural(a.levelName, b.levelName));
  const [row, place] = by === 'across' ? (['x', 'y'] as const) : (['y', 'x'] as const);
  return levels.flatMap((level) => {
    const read = inRows(level, row, place, rowDepth(rowTol));
    return by === 'prop' ? read.sort((a, b) => natural(String(a.props[prop] ?? ''), String(b.props[prop] ?? ''))) : read;
  });
}

function inRows(elements: readonly FoundElement[], row: 'x' | 'y', place: 'x' | 'y', depth: number): FoundElement[] {
  const rest = [...elements].sort((a, b) => a[row] - b[row] || a[place] - b[place] || natural(a.guid, b.guid));
  const rows: FoundElement[][] = [];
  for (const each of rest) {
    const last = rows.at(-1);
    if (last && each[row] <= last[0][row] + depth) last.push(each);
    else rows.push([each]);
  }
  return rows.flatMap((each) => each.sort((a, b) => a[place] - b[place] || natural(a.guid, b.guid)));
}

// ---- places

export interface RoomPlace {
  poly: Polygon;
  number: string;
}

/// The rooms that a point lies in or beside, the nearest first and two at most.
export function nearestRooms(point: Point, rooms: readonly RoomPlace[], max = 1200): { number: string; d: number }[] {
  const near = rooms.flatMap(({ poly, number }) => {
    if (poly.length < 3) return [];
    const d = inPolygon(poly, point) ? 0 : Math.min(...poly.map((a, i) => segmentDistance(point, a, poly[(i + 1) % poly.length])));
    return d <= max ? [{ number, d }] : [];
  });
  near.sort((a, b) => a.d - b.d || natural(a.number, b.number));
  return near.filter(({ number }, i) => near.findIndex((other) => other.number === number) === i).slice(0, 2);
}

export interface AxisPlace {
  a: Point;
  b: Point;
  tag: string;
  fam?: string;
}

/// "B-3": the lettered and the numbered grid line that pass nearest.
export function gridLabel(point: Point, axes: readonly AxisPlace[]): string {
  const nearest: { lettered?: string; numbered?: string } = {};
  const least = { lettered: Infinity, numbered: Infinity };
  for (const { a, b, tag, fam } of axes) {
    const d = sub(b, a);
    const length = lengthOf(d);
    if (!tag || !(length > 0)) continue;
    const family = fam === 'u' || /\d$/.test(tag) ? 'numbered' : 'lettered';
    const off = Math.abs(d[0] * (point[1] - a[1]) - d[1] * (point[0] - a[0])) / length;
    if (off < least[family]) [least[family], nearest[family]] = [off, tag];
  }
  return [nearest.lettered, nearest.numbered].filter(Boolean).join('-');
}
