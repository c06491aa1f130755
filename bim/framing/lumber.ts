/// The timber that buildings are framed with: its sizes, the lengths that it is sold in, and how far it reaches as a
/// joist, a rafter or a header. Spans are starting values for a draft, not a proof.

import { LUMBER as SOLD } from '../building/panels/lumber';

export interface Lumber {
  name: string; // "2x10", "45x220"
  material: string; // of the panels' sizes
  sold: string; // its name among them
  t: number; // mm thick
  d: number; // mm deep
  metric: string; // as metric lists show it
}

const sizes = (material: string): Lumber[] =>
  SOLD[material].map(({ name, face, depth }) => ({ name: name.replace('×', 'x'), material, sold: name, t: face, d: depth, metric: `${Math.round(face)} × ${Math.round(depth)}` }));

/// In the order of lists: inch sizes, then metric ones.
const ALL = [...sizes('nominal'), ...sizes('timber')];
export const SIZES: readonly string[] = ALL.map(({ name }) => name);
export const LUMBER: Readonly<Record<string, Lumber>> = Object.fromEntries(ALL.map((size) => [size.name, size]));

const series = (metric: boolean): Lumber[] => ALL.filter(({ material }) => (material === 'timber') === metric);

/// The size that fills a stud layer: of the project's own series, or of the other where only that one fits.
export function studSize(depth: number, metric: boolean): Lumber {
  const exact = [...series(metric), ...series(!metric)].find(({ d }) => Math.abs(d - depth) < 2);
  return exact ?? series(metric).findLast(({ d }) => d <= depth + 1) ?? series(metric)[0];
}

// ---- lengths

const INCH = 25.4; // mm
const FOOT = 304.8;
const ROUNDING = 0.1; // mm: a length that went through a file in feet comes back a little longer

/// The length that a piece is cut from.
export function stockLength(length: number, metric: boolean): number {
  const [step, least] = metric ? [600, 2400] : [2 * FOOT, 8 * FOOT];
  return Math.max(least, Math.ceil((length - ROUNDING) / step) * step);
}

/// The longest piece that a yard sells; longer plates are joined.
export const longest = (metric: boolean): number => (metric ? 4800 : 16 * FOOT);

/// Board feet count a piece by the size that it is named after, so that a "2x4" is 2 by 4 inches.
export function boardFeet(name: string, stock: number): number {
  const size = LUMBER[name];
  if (!size) return 0;
  const [thick, deep] = size.material === 'nominal' ? name.split('x').map(Number) : [size.t / INCH, size.d / INCH];
  return (thick * deep * (stock / FOOT)) / 12;
}

// ---- spans

const E = 9650; // N/mm² of common structural softwood
export type Load = 'floor' | 'ceiling' | 'rafter';
/// What a square metre carries, in N/mm², and the part of the span by which it may bend.
const LOADS: Record<Load, readonly [load: number, part: number]> = { floor: [0.0024, 360], ceiling: [0.00072, 240], rafter: [0.0019, 240] };

/// How far a size reaches at a spacing: 5·q·L⁴ / 384·E·I = L / part, solved for L.
export function spanOf({ t, d }: Pick<Lumber, 't' | 'd'>, spacing: number, load: Load): number {
  const [each, part] = LOADS[load];
  const inertia = (t * d ** 3) / 12;
  return Math.cbrt((384 * E * inertia) / (5 * part * each * spacing));
}

/// The smallest size that reaches over a span, or the largest, which then doesn't.
export function sizeFor(span: number, spacing: number, load: Load, metric: boolean): { size: Lumber; over: boolean } {
  const all = series(metric).filter(({ d }) => d > 90 || load === 'ceiling');
  const found = all.find((size) => spanOf(size, spacing, load) >= span);
  return { size: found ?? all[all.length - 1], over: !found };
}

const HEADERS = [1200, 1800, 2400, 3600]; // mm wide at most, for one size after the other
const HEADER_SIZES = { nominal: ['2x6', '2x8', '2x10', '2x12'], timber: ['45x145', '45x195', '45x220', '45x245'] };

/// The header over an opening, and whether the opening is too wide for all of them.
export function headerFor(width: number, metric: boolean): { size: Lumber; over: boolean } {
  const at = HEADERS.findIndex((most) => width <= most);
  const names = HEADER_SIZES[metric ? 'timber' : 'nominal'];
  return { size: LUMBER[names[at < 0 ? names.length - 1 : at]], over: at < 0 };
}
