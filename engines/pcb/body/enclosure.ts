/// Whether a board with its parts fits its enclosure, and what it hands to the cooling calculator.

import { sizeOf, subtract, union } from '../geometry/areas';
import { anticlockwise, areaOf, boxCorners, edgesOf, grownBox, inPolygon, type Point } from '../geometry/plane';
import type { Board, Side } from '../board/board';
import { disc, gap, type Primitive } from '../board/copper';
import { partHeight } from '../board/height';
import { isRecord } from '../board/read';
import type { CodeProblem } from '../checks/clean';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';

export interface Boss {
  x: number;
  y: number;
  d: number; // diameter
}

export interface Enclosure {
  inner: Point[] | null; // the walls' inner faces; without them, 1 mm around the board
  lid: number; // from the board's upper face to the lid
  floor: number; // from its lower face to the floor
  clearance: number; // that parts must keep from all of these
  bosses: Boss[]; // posts beside the board's parts, from floor to lid
}

export const EXAMPLE_ENCLOSURE: Enclosure = { inner: null, lid: 12, floor: 3, clearance: 0.5, bosses: [] };

/// The inner outline may be a box with `x0`, `y0`, `x1`, `y1` or a list of points.
export function cleanEnclosure(input: unknown): { enclosure: Enclosure; problems: CodeProblem[] } {
  const raw = isRecord(input) ? input : {};
  const problems: CodeProblem[] = [];
  const number = (value: unknown): number => (typeof value === 'number' || (typeof value === 'string' && value.trim()) ? Number(value) : NaN);
  const size = (key: 'lid' | 'floor' | 'clearance'): number => {
    const value = raw[key];
    if (value === undefined || value === null || value === '') return EXAMPLE_ENCLOSURE[key];
    const read = number(value);
    if (read >= 0 && read <= 1000) return read;
    problems.push({ code: 'enclosure.value', key });
    return EXAMPLE_ENCLOSURE[key];
  };
  const bosses = (Array.isArray(raw.bosses) ? raw.bosses : []).flatMap((boss: unknown, i): Boss[] => {
    const made = isRecord(boss) ? { x: number(boss.x), y: number(boss.y), d: number(boss.d) } : null;
    if (made && Number.isFinite(made.x) && Number.isFinite(made.y) && made.d > 0) return [made];
    problems.push({ code: 'enclosure.boss', row: i + 1 });
    return [];
  });
  const inner = outlineOf(raw.inner);
  if (raw.inner && !inner) problems.push({ code: 'enclosure.inner' });
  return { enclosure: { inner, lid: size('lid'), floor: size('floor'), clearance: size('clearance'), bosses }, problems };
}

function outlineOf(value: unknown): Point[] | null {
  const points = isRecord(value) ? boxCorners([Number(value.x0), Number(value.y0), Number(value.x1), Number(value.y1)]) : Array.isArray(value) ? value.map((p): Point => [Number(p?.[0]), Number(p?.[1])]) : [];
  return points.length > 2 && points.flat().every(Number.isFinite) && areaOf(points) ? points : null;
}

export interface FitRow {
  ref: string;
  side: Side;
  h: number;
  top: number; // of the body, from the board's lower face; below it for parts on the bottom
  lid: number; // gaps; 0 or less when something is in the way
  floor: number;
  wall: number;
  boss: number | null; // null without bosses
}

export interface Fit {
  table: FitRow[];
  problems: Problem[];
  tightest: { ref: string; to: 'lid' | 'floor' | 'wall' | 'boss'; gap: number } | null;
  ok: boolean;
}

export function enclosureFit(board: Board, input: unknown = {}): Fit {
  const { enclosure, problems: unread } = cleanEnclosure(input);
  const { inner, lid, floor, clearance, bosses } = enclosure;
  const walls = inner ?? boxCorners(grownBox(board.extent(), 1));
  const problems = unread.map(({ code, key = code.split('.')[1], row }) => problem('enclosure.read', msg('vadizavir.m.enclosure.read', { key: row ? `${key} ${row}` : key }), { key, ...(row && { row }) }));
  let tightest: Fit['tightest'] = null;
  // also a rib of the walls between two corners of the board is in its way
  const outside = subtract(union([anticlockwise(board.outline)]), [anticlockwise(walls)]).reduce((sum, area) => sum + sizeOf(area), 0);
  if (outside > 1e-4) problems.push(problem('enclosure.board', msg('vadizavir.m.enclosure.board')));
  const table = board.parts.map((part): FitRow => {
    const { h } = partHeight(part);
    const yard = board.courtyardWorld(part);
    const below = part.side === 'bottom';
    const body: Primitive = { k: 'poly', pts: yard, r: 0 };
    const row: FitRow = {
      ref: part.ref, side: part.side, h,
      top: below ? -h : board.thickness + h,
      lid: below ? lid : lid - h,
      floor: below ? floor - h : floor,
      wall: inPolygon(walls, yard[0]) ? Math.min(...edgesOf(walls).map(([a, b]) => gap({ k: 'cap', a, b, r: 0 }, body))) : 0,
      boss: bosses.length ? Math.min(...bosses.map(({ x, y, d }) => gap(disc([x, y], d / 2), body))) : null,
    };
    for (const to of ['lid', 'floor', 'wall', 'boss'] as const) {
      const found = row[to];
      if (found === null) continue;
      if (!tightest || found < tightest.gap) tightest = { ref: part.ref, to, gap: found };
      if (found < clearance - 1e-6) problems.push(problem(`enclosure.${to}`, msg(`vadizavir.m.enclosure.${to}`, { ref: part.ref, found: Math.round(found * 100) / 100, req: clearance }), { ref: part.ref, found, req: clearance }));
    }
    return row;
  });
  return { table, problems, tightest, ok: !problems.length };
}

export interface PartPower {
  power: number | string; // W
  jc?: number | string; // thermal resistances, K/W: junction to case, case to board, case to the air
  cb?: number | string;
  ca?: number | string;
}

export interface ThermalOptions {
  ambient?: number;
  emissivity?: number;
  orient?: string;
  speed?: number;
  extra?: number;
}

/// The parts that give heat, as the cooling calculator takes them.
export function thermalHandoff(board: Board, powers: Readonly<Record<string, PartPower>>, { ambient = 25, emissivity = 0.9, orient, speed = 0, extra = 0 }: ThermalOptions = {}) {
  const given = (value: unknown): boolean => value !== undefined && value !== null && String(value).trim() !== '' && Number.isFinite(Number(value));
  const or = (value: number | string | null | undefined, otherwise: number, least: number) => Math.max(least, given(value) ? Number(value) : otherwise);
  const rows = board.parts.flatMap(({ ref }) => {
    const own = Object.hasOwn(powers, ref) ? powers[ref] : null;
    const power = Number(own?.power);
    return own && power > 0 && power < Infinity ? [{ ref, power, jc: or(own.jc, 1, 0.01), cb: or(own.cb, 20, 0.01), ca: or(own.ca, 0, 0) }] : [];
  });
  const [x0, y0, x1, y1] = board.extent();
  const size = (value: number) => Math.round(value * 100) / 100;
  return {
    tool: 'cool' as const,
    values: {
      mode: 'board' as const, ambient, w: size(x1 - x0), h: size(y1 - y0), emis: emissivity, orient: orient === 'horizontal' ? 'horizontal' : 'vertical', speed, extra,
      parts: rows.map(({ ref, power, jc, cb, ca }) => [ref, power, jc, cb, ca].join(', ')).join('\n'),
    },
    rows,
    notes: rows.length ? [] : ['none'],
  };
}
