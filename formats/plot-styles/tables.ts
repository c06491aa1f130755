/// Plot style tables: how the colours of a drawing come onto paper. A colour table has a pen for each of the 255 colour
/// numbers, a named one has styles that layers ask for by name, always with "Normal".

import { ACI } from '../dwg/colors';

export const CAPS = ['butt', 'square', 'round', 'diamond'] as const;
export const JOINS = ['miter', 'bevel', 'round', 'diamond'] as const;

export interface PlotPen {
  color: string | null; // "#rrggbb"; null, here and below, for what the object has itself
  gray: boolean;
  screen: number; // 100 prints the whole colour, 0 nothing
  lw: number | null; // mm
  lt: string | null;
  cap: (typeof CAPS)[number] | null;
  join: (typeof JOINS)[number] | null;
  fill: string | null;
}

export interface NamedStyle extends PlotPen {
  name: string;
  description: string;
}

export interface ColourTable {
  name: string;
  description: string;
  pens: Readonly<Record<number, PlotPen>>; // by colour number; others change nothing
  builtin?: true;
}

export interface NamedTable {
  name: string;
  named: true;
  description: string;
  styles: NamedStyle[];
  lwList?: number[]; // mm
}

export type PlotStyleTable = ColourTable | NamedTable;

export const NORMAL = 'Normal';
export const MAX_STYLES = 1000;
const WIDEST = 2.11;
export const DEFAULT_PEN: PlotPen = Object.freeze({ color: null, gray: false, screen: 100, lw: null, lt: null, cap: null, join: null, fill: null });

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
const word = (value: unknown, longest: number): string => (typeof value === 'string' ? value.replace(/\p{Cc}/gu, ' ').trim().slice(0, longest) : '');
const thousandths = (value: number) => Math.round(value * 1000) / 1000;

export function cleanPen(raw: unknown): PlotPen {
  if (!isRecord(raw)) return DEFAULT_PEN;
  const { color, gray, screen, lw, lt, cap, join, fill } = raw;
  return {
    color: typeof color === 'string' && /^#[\da-f]{6}$/i.test(color) ? color.toLowerCase() : null,
    gray: gray === true,
    screen: typeof screen === 'number' && Number.isFinite(screen) ? Math.round(Math.min(100, Math.max(0, screen))) : 100,
    lw: typeof lw === 'number' && lw >= 0 && lw <= WIDEST ? thousandths(lw) : null,
    lt: word(lt, 64) || null,
    cap: CAPS.find((each) => each === cap) ?? null,
    join: JOINS.find((each) => each === join) ?? null,
    fill: word(fill, 40) && fill !== 'solid' ? word(fill, 40) : null,
  };
}

/// "monochrome" prints every colour black, "grayscale" every one as its grey. Names are compared in any case.
export function builtinTable(name: string): ColourTable | null {
  const pen = { monochrome: { color: '#000000' }, grayscale: { gray: true } }[name.toLowerCase()];
  if (!pen) return null;
  const pens = Object.fromEntries(Array.from({ length: 255 }, (_, i) => [i + 1, { ...DEFAULT_PEN, ...pen }]));
  return { name: name.toLowerCase(), description: '', pens, builtin: true };
}

export function cleanColourTable(raw: unknown): ColourTable | null {
  if (!isRecord(raw) || !word(raw.name, 120)) return null;
  const pens = Object.entries(isRecord(raw.pens) ? raw.pens : {}).filter(([key]) => /^\d{1,3}$/.test(key) && Number(key) >= 1 && Number(key) <= 255);
  return { name: word(raw.name, 120), description: word(raw.description, 255), pens: Object.fromEntries(pens.map(([key, pen]) => [Number(key), cleanPen(pen)])) };
}

export function cleanNamedStyles(raw: unknown, name = ''): NamedTable | null {
  if (!isRecord(raw) || !Array.isArray(raw.styles)) return null;
  const own = new Map<string, NamedStyle>();
  for (const each of raw.styles.slice(0, MAX_STYLES) as unknown[]) {
    const styleName = isRecord(each) ? word(each.name, 255) : '';
    if (styleName && !own.has(styleName.toUpperCase())) own.set(styleName.toUpperCase(), { ...cleanPen(each), name: styleName, description: word((each as Record<string, unknown>).description, 255) });
  }
  const normal = own.get(NORMAL.toUpperCase()) ?? { ...DEFAULT_PEN, name: NORMAL, description: '' };
  own.delete(NORMAL.toUpperCase());
  const widths = [...new Set((Array.isArray(raw.lwList) ? raw.lwList : []).flatMap((lw: unknown) => (typeof lw === 'number' && lw >= 0 && lw <= WIDEST ? thousandths(lw) : [])))].sort((a, b) => a - b).slice(0, 40);
  return { name: name || word(raw.name, 120), named: true, description: word(raw.description, 255), styles: [normal, ...own.values()], ...(widths.length && { lwList: widths }) };
}

// Printing

const parts = (color: string): number[] => [1, 3, 5].map((at) => parseInt(color.slice(at, at + 2), 16));
const hex = (channels: readonly number[]): string => `#${channels.map((value) => Math.round(value).toString(16).padStart(2, '0')).join('')}`;

/// What a colour and a width become through a pen.
export function applyPen(pen: PlotPen | null | undefined, color: string, lw: number): { color: string; lw: number } {
  if (!pen) return { color, lw };
  let channels = parts(pen.color ?? color);
  if (pen.gray) channels = Array(3).fill(0.299 * channels[0] + 0.587 * channels[1] + 0.114 * channels[2]) as number[];
  return { color: hex(channels.map((value) => 255 - ((255 - value) * pen.screen) / 100)), lw: pen.lw ?? lw };
}

/// The pen that prints a colour number, or a layer's style.
export function penOf(table: PlotStyleTable, index: number, layer = ''): PlotPen {
  if (!('named' in table)) return table.pens[index] ?? DEFAULT_PEN;
  return table.styles.find(({ name }) => name.toUpperCase() === layer.toUpperCase()) ?? table.styles[0];
}

/// The grey of a colour number. White is the ink of a drawing, and prints black.
export function greyOf(index: number): string {
  const rgb = index === 7 ? 0 : ACI[index];
  return hex(Array(3).fill(Math.round(0.299 * (rgb >> 16) + 0.587 * ((rgb >> 8) & 255) + 0.114 * (rgb & 255))) as number[]);
}
