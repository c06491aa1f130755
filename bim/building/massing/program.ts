/// A room programme: the client's list of rooms with their areas, read from pasted text, totalled, and stacked onto
/// the floors of a massing study. Areas are square metres.

import { inPolygon, sub, turned, type Point, type Polygon } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';

export interface ProgramRow {
  name: string;
  count: number;
  area_m2: number; // of one
  ground: boolean; // has to be on the ground floor
}

export interface ProgramTotals {
  net: number; // m²
  gross: number;
  rooms: number;
  efficiency: number;
  rows: ProgramRow[];
  notes: string[]; // of rows that were skipped
}

export const DEFAULTS = { efficiency: 0.75 };
const number = (cell: string | undefined): number => (cell?.trim() ? Number(cell.replace(',', '.')) : NaN);

/// Lines with name, count, area and a mark for the ground floor, from a spreadsheet or typed with commas.
export function parseProgram(pasted: string): ProgramRow[] {
  return pasted
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean)
    .slice(0, 200)
    .map((line) => line.split(line.includes('\t') ? '\t' : ',').map((cell) => cell.trim()))
    .filter(([name, , area]) => !(/^(room|name|space)$/i.test(name) && Number.isNaN(number(area))))
    .map(([name, count, area, mark = '']) => ({ name, count: count ? number(count) : 1, area_m2: number(area), ground: /ground/i.test(mark) }));
}

export function cleanProgram(raw: unknown): { rows: ProgramRow[]; notes: string[] } {
  const rows: ProgramRow[] = [];
  const notes: string[] = [];
  for (const entry of Array.isArray(raw) ? raw.slice(0, 500) : []) {
    const { name, count = 1, area_m2, ground } = (typeof entry === 'object' && entry !== null ? entry : {}) as Record<string, unknown>;
    const words = String(name ?? '').replace(/\s+/g, ' ').trim();
    const [many, area] = [Math.round(Number(count ?? 1)), Number(area_m2)];
    if (!(area > 0 && area <= 100_000 && many >= 1 && many <= 1000)) notes.push(t('programmass.row_skipped', { name: words.slice(0, 40) }));
    else rows.push({ name: words.slice(0, 60) || t('programmass.room'), count: many, area_m2: area, ground: !!ground });
  }
  return { rows, notes };
}

export function programTotals(raw: unknown, options: { efficiency?: number } = {}): ProgramTotals {
  const given = options.efficiency ?? 0;
  const efficiency = given > 0.3 && given <= 1 ? given : DEFAULTS.efficiency;
  const { rows, notes } = cleanProgram(raw);
  const net = rows.reduce((sum, { count, area_m2 }) => sum + count * area_m2, 0);
  return { net, gross: net / efficiency, rooms: rows.reduce((sum, { count }) => sum + count, 0), efficiency, rows, notes };
}

export interface StackedFloor {
  floor: number; // from 1
  rooms: { name: string; area_m2: number }[];
  net_m2: number;
}

/// Puts each room on the lowest floor that still has room for it: those for the ground floor first, then the largest.
export function stackRooms(rows: readonly ProgramRow[], floors: number, usable: number): { stack: StackedFloor[]; over: string[] } {
  const stack: StackedFloor[] = Array.from({ length: Math.max(0, Math.floor(floors)) }, (_, i) => ({ floor: i + 1, rooms: [], net_m2: 0 }));
  const rooms = rows.flatMap((row) => Array.from({ length: row.count }, () => row)).sort((a, b) => Number(b.ground) - Number(a.ground) || b.area_m2 - a.area_m2);
  const over: string[] = [];
  for (const { name, area_m2 } of rooms) {
    const floor = stack.find(({ net_m2 }) => net_m2 + area_m2 <= usable + 1e-6);
    if (!floor) over.push(name);
    else {
      floor.rooms.push({ name, area_m2 });
      floor.net_m2 += area_m2;
    }
  }
  for (const floor of stack) floor.net_m2 = Math.round(floor.net_m2 * 100) / 100;
  return { stack, over };
}

export interface Study {
  floors: number;
  footprint_m2: number;
  stack: StackedFloor[];
}

/// The smallest footprint, to a hundredth, on which so many floors take every room.
export function studyOf(rows: readonly ProgramRow[], floors: number, efficiency: number): Study {
  const net = rows.reduce((sum, { count, area_m2 }) => sum + count * area_m2, 0);
  for (let usable = net / floors; ; usable *= 1.01) {
    const { stack, over } = stackRooms(rows, floors, usable);
    if (!over.length) return { floors, footprint_m2: usable / efficiency, stack };
  }
}

/// The corners of a rectangle where it fits inside an envelope, else null. Lying against the edge is inside.
export function rectFits(envelope: Polygon, x: number, y: number, width: number, depth: number, angle: number): Point[] | null {
  const place = (px: number, py: number): Point => {
    const [dx, dy] = turned([px, py], angle);
    return [x + dx, y + dy];
  };
  const [w, d] = [width / 2, depth / 2];
  const corners = [place(-w, -d), place(w, -d), place(w, d), place(-w, d)];
  const probes = [...corners.flatMap((a, i) => [0, 0.25, 0.5, 0.75].map((k): Point => {
    const b = corners[(i + 1) % 4];
    return [a[0] + (b[0] - a[0]) * k, a[1] + (b[1] - a[1]) * k];
  })), [x, y] as Point];
  const inside = probes.every(([px, py]) => {
    const far = Math.hypot(x - px, y - py);
    const pull = far > 1 ? 1 / far : 0;
    return inPolygon(envelope, [px + (x - px) * pull, py + (y - py) * pull]);
  });
  const bitten = envelope.some((p) => {
    const [u, v] = turned(sub(p, [x, y]), -angle);
    return Math.abs(u) < w - 1 && Math.abs(v) < d - 1;
  });
  return inside && !bitten ? corners : null;
}
