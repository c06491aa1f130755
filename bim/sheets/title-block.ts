/// Title blocks drawn as a band along the bottom or a column at the right of the sheet: what the project, the sheet
/// and its fields say, in cells between thin rules.

import type { DrawItem } from '../../formats/pdf/draw-list';
import { capitalOf, clipped, pointsFor, runOf } from './drawing/sketch';

export interface TitleField {
  key: string;
  label: string;
  size: 'large' | 'normal';
}

export interface BandBlock {
  place: 'bottom' | 'right';
  size: number; // mm: a band's height, a column's width
  fields: readonly TitleField[];
}

/// What the cells say.
export interface TitleWords {
  values: Readonly<Record<string, string>>; // "number", "title", "scale" and the fields by key; project information by "@group.field"
  label(key: string): string; // of what is always there: "project", "title", "scale", "number"
}

/// Left, bottom, right and top of what is left for the views.
export type Room = readonly [left: number, bottom: number, right: number, top: number];

const FRAME = 0.5; // mm
const RULE = 0.18;
const INSET = 1.6;
const NUMBER = 36; // mm, the cell of the sheet's number
const FIELD = 25;
const SMALL = pointsFor(1.35);

interface Cell {
  x: number;
  y: number; // its lower edge
  w: number;
  h: number;
}

export function titleBlockItems(block: BandBlock, [W, H]: readonly [number, number], margin: number, words: TitleWords): { items: DrawItem[]; room: Room } {
  const [x0, y0, x1, y1] = [margin, margin, W - margin, H - margin];
  const items: DrawItem[] = [{ t: 'line', pts: [[x0, y0], [x1, y0], [x1, y1], [x0, y1], [x0, y0]], w: FRAME }];
  if (block.place === 'bottom') {
    const top = Math.min(y0 + block.size, y1);
    items.push({ t: 'line', pts: [[x0, top], [x1, top]], w: FRAME });
    items.push(...bandItems(block, { x: x0, y: y0, w: x1 - x0, h: top - y0 }, words));
    return { items, room: [x0, top, x1, y1] };
  }
  const left = Math.max(x1 - block.size, x0);
  items.push({ t: 'line', pts: [[left, y0], [left, y1]], w: FRAME });
  items.push(...columnItems(block, { x: left, y: y0, w: x1 - left, h: y1 - y0 }, words));
  return { items, room: [x0, y0, left, y1] };
}

/// From the right: the number, the fields in two rows, the sheet's title, the project.
function bandItems({ fields }: BandBlock, { x, y, w, h }: Cell, words: TitleWords): DrawItem[] {
  const items: DrawItem[] = [];
  let right = x + w;
  const column = (width: number): Cell => {
    right -= width;
    items.push({ t: 'line', pts: [[right, y], [right, y + h]], w: RULE });
    return { x: right, y, w: width, h };
  };
  items.push(...numberItems(column(Math.min(NUMBER, w / 5)), words));
  const large = fields.filter(({ size }) => size === 'large');
  const small = [{ key: 'scale', label: words.label('scale') }, ...fields.filter(({ size }) => size === 'normal')];
  const most = Math.max(1, Math.floor((w * 0.45) / FIELD)); // columns
  const rows = h >= 27 ? 3 : h >= 14 ? 2 : 1;
  const columns = Math.min(most, Math.ceil(small.length / rows));
  const area = column(columns * FIELD);
  small.slice(0, columns * rows).forEach((field, i) => {
    const cell = { x: area.x + Math.floor(i / rows) * FIELD, y: y + h - ((i % rows) + 1) * (h / rows), w: FIELD, h: h / rows };
    items.push(...fieldItems(cell, field.label, words.values[field.key], 2));
    if (i % rows === 0 && i) items.push({ t: 'line', pts: [[cell.x, y], [cell.x, y + h]], w: RULE });
  });
  for (let row = 1; row < rows; row++) items.push({ t: 'line', pts: [[area.x, y + (h / rows) * row], [area.x + area.w, y + (h / rows) * row]], w: RULE });
  for (const field of large) if (right - x > w * 0.35) items.push(...fieldItems(column(FIELD * 1.4), field.label, words.values[field.key], 3));
  const rest = right - x;
  items.push(...titleItems(column(rest * 0.5), words), ...projectItems({ x, y, w: rest * 0.5, h }, words));
  return items;
}

/// From the bottom: the number, the title, the fields two by two, the project; the rest stays free for notes.
function columnItems({ fields }: BandBlock, { x, y, w, h }: Cell, words: TitleWords): DrawItem[] {
  const items: DrawItem[] = [];
  let bottom = y;
  const row = (height: number): Cell => {
    const cell = { x, y: bottom, w, h: height };
    bottom += height;
    if (bottom < y + h - 1) items.push({ t: 'line', pts: [[x, bottom], [x + w, bottom]], w: RULE });
    return cell;
  };
  items.push(...numberItems(row(18), words), ...titleItems(row(18), words));
  for (const field of fields.filter(({ size }) => size === 'large')) if (bottom + 12 < y + h) items.push(...fieldItems(row(12), field.label, words.values[field.key], 3));
  const small = [{ key: 'scale', label: words.label('scale') }, ...fields.filter(({ size }) => size === 'normal')];
  // the first ones stand on top
  for (let i = (small.length - 1) & ~1; i >= 0 && bottom + 9 < y + h; i -= 2) {
    const both = row(9);
    items.push({ t: 'line', pts: [[x + w / 2, both.y], [x + w / 2, both.y + both.h]], w: RULE });
    small.slice(i, i + 2).forEach((field, at) => items.push(...fieldItems({ ...both, x: x + (at * w) / 2, w: w / 2 }, field.label, words.values[field.key], 2)));
  }
  if (bottom + 20 < y + h) items.push(...projectItems(row(20), words));
  return items;
}

const labelItem = ({ x, y, w, h }: Cell, s: string): DrawItem => ({ t: 'text', s: clipped(s, SMALL, w - 2 * INSET), x: x + INSET, y: y + h - INSET - capitalOf(SMALL), size: SMALL, align: 'left', g: 0.4 });

function fieldItems(cell: Cell, label: string, value: string | undefined, capital: number): DrawItem[] {
  const size = pointsFor(Math.min(capital, cell.h * 0.24));
  const text = fitted(value ?? '', size, cell.w - 2 * INSET);
  return [labelItem(cell, label), ...(text.s ? [{ t: 'text' as const, ...text, x: cell.x + INSET, y: cell.y + INSET, align: 'left' as const }] : [])];
}

function numberItems(cell: Cell, { values, label }: TitleWords): DrawItem[] {
  const text = fitted(values.number ?? '', pointsFor(Math.min(6, cell.h * 0.36)), cell.w - 2 * INSET, true, 0.4);
  return [labelItem(cell, label('number')), { t: 'text', ...text, x: cell.x + cell.w / 2, y: cell.y + (cell.h - 3) / 2 - capitalOf(text.size) / 2 }];
}

function titleItems(cell: Cell, { values, label }: TitleWords): DrawItem[] {
  const room = cell.w - 2 * INSET;
  const lines = wrapped(values.title ?? '', pointsFor(3.2), room, 2);
  const size = lines.length > 1 ? pointsFor(2.5) : pointsFor(3.2);
  const leading = capitalOf(size) * 1.6;
  const foot = cell.y + (cell.h - 3 - capitalOf(size) - (lines.length - 1) * leading) / 2;
  return [labelItem(cell, label('title')), ...lines.map((s, i): DrawItem => ({ t: 'text', ...fitted(s, size, room, true, 0.7), x: cell.x + INSET, y: foot + (lines.length - 1 - i) * leading, align: 'left' }))];
}

function projectItems(cell: Cell, { values, label }: TitleWords): DrawItem[] {
  const room = cell.w - 2 * INSET;
  // many programs keep a number in the name
  const lines = [values['@project.longname'] || values['@project.name'], values['@site.address']?.replace(/\s*\n\s*/g, ', '), values['@client.name']].filter((each): each is string => !!each);
  const top = cell.y + cell.h - INSET - capitalOf(SMALL);
  return [
    labelItem(cell, label('project')),
    ...lines.slice(0, cell.h < 14 ? 1 : 3).map((s, i): DrawItem => ({ t: 'text', ...fitted(s, pointsFor(i ? 1.7 : 2.5), room, !i, 0.8), x: cell.x + INSET, y: top - 4.6 - (i ? 0.6 + i * 3.1 : 0), align: 'left', g: i ? 0.2 : 0 })),
  ];
}

/// A text in the size that its room allows: smaller to a share, then cut off.
function fitted(s: string, size: number, room: number, bold = false, least = 0.75): { s: string; size: number; bold: boolean } {
  const fits = Math.min(size, Math.max(size * least, (size * room) / Math.max(0.01, runOf(s, size, bold))));
  return { s: clipped(s, fits, room + 0.05, bold), size: fits, bold };
}

/// A title on one line, or on some when it is long.
function wrapped(text: string, size: number, room: number, most: number): string[] {
  if (!text) return [];
  if (runOf(text, size, true) <= room) return [text];
  const lines = [''];
  for (const word of text.split(' ')) {
    const longer = lines.at(-1) ? `${lines.at(-1)} ${word}` : word;
    if (lines.length < most && lines.at(-1) && runOf(longer, size * 0.78, true) > room) lines.push(word);
    else lines[lines.length - 1] = longer;
  }
  return lines;
}
