/// The layout of a curtain system in its own plane: u runs along it, v up. Grid lines divide the outline into
/// panes; mullions stand on chosen lines and round the border. Lengths are millimetres.

import { anticlockwise, boxOf, clipConvex, clipSegment, distance, isConvex, perimeterOf, polygonArea, type Point, type Polygon } from '../../../base/plane';
import { makeFrame, type Frame, type Vector } from '../../../base/plane-frame';
import { overlay } from '../../../base/overlay';

export interface GridLine {
  at: number;
  m: boolean; // a mullion stands on it
}

export interface CurtainSpec {
  source: string; // "line" when drawn in plan along a line
  frame: Frame; // in the model's axes
  outline: Polygon;
  linesU: readonly GridLine[]; // at positions along u: the upright ones
  linesV: readonly GridLine[];
  spacingU: number; // 0 once the lines were set one by one
  spacingV: number;
  mullions: boolean;
  border: boolean;
  mullion: { width: number; depth: number };
  panel: { thickness: number };
  attachTop: string; // GlobalId of a roof
  hadAttach: boolean;
  cutKey: string;
}

export interface Piece {
  kind: 'u' | 'v' | 'border' | 'head';
  a: Point;
  b: Point;
  length: number;
}

export interface Panel {
  glass: Point[];
  perimeter: number;
  gross: number;
  net: number; // without what mullions cover
}

export interface CurtainLayout {
  linesU: readonly GridLine[];
  linesV: readonly GridLine[];
  panels: Panel[];
  mullions: Piece[];
  totals: { uMin: number; uMax: number; vMin: number; vMax: number; panels: number; gross: number; net: number; mullions: number; mullionLength: number };
}

export const CURTAIN_DEFAULTS = {
  source: 'line', spacingU: 1200, spacingV: 0, mullions: true, border: true, mullion: { width: 50, depth: 150 }, panel: { thickness: 24 }, attachTop: '', hadAttach: false, cutKey: '',
} satisfies Partial<CurtainSpec>;

export const MULLION_PROFILES = [[50, 100], [50, 150], [50, 200], [60, 150], [80, 200]].map(([width, depth]) => ({ width, depth }));

const MERGE = 1; // mm between lines that are one

export function linesAtSpacing(lo: number, hi: number, spacing: number, on = true): GridLine[] {
  const lines: GridLine[] = [];
  if (!(spacing > 1)) return lines;
  for (let i = 1; lo + i * spacing < hi - 1; i++) lines.push({ at: lo + i * spacing, m: on });
  return lines;
}

/// The lines inside a range, in order. Of two in one place the first stays.
export const cleanLines = (lines: readonly GridLine[], lo: number, hi: number): GridLine[] =>
  lines
    .filter(({ at }) => at > lo + MERGE && at < hi - MERGE)
    .map(({ at, m }) => ({ at, m: !!m }))
    .sort((a, b) => a.at - b.at)
    .filter(({ at }, i, all) => i === 0 || at - all[i - 1].at > MERGE);

export function nearestLine(lines: readonly GridLine[], at: number): number {
  return lines.reduce((best, line, i) => (best < 0 || Math.abs(line.at - at) < Math.abs(lines[best].at - at) ? i : best), -1);
}

/// An upright system from a to b, or null when these make none.
export function wallCurtain({ a, b, z, height }: { a: Point; b: Point; z: number; height: number }): { frame: Frame; outline: Point[] } | null {
  const length = distance(a, b);
  if (!(length >= 1 && height > 0)) return null;
  const x: Vector = [(b[0] - a[0]) / length, (b[1] - a[1]) / length, 0];
  return { frame: makeFrame([a[0], a[1], z], [x[1], -x[0], 0], x), outline: [[0, 0], [length, 0], [length, height], [0, height]] };
}

export function layoutCurtain({ outline, linesU, linesV, border, mullion }: Pick<CurtainSpec, 'outline' | 'linesU' | 'linesV' | 'border' | 'mullion'>): CurtainLayout {
  const ring = anticlockwise(outline);
  const { x0: uMin, y0: vMin, x1: uMax, y1: vMax } = boxOf(ring);
  const [us, vs] = [[uMin, ...linesU.map(({ at }) => at), uMax], [vMin, ...linesV.map(({ at }) => at), vMax]];
  const panels = us.slice(1).flatMap((u1, i) =>
    vs.slice(1).flatMap((v1, k): Panel[] => {
      const cell: Point[] = [[us[i], vs[k]], [u1, vs[k]], [u1, v1], [us[i], v1]];
      return within(ring, cell).map((glass) => panelOf(glass));
    }),
  );

  const mullions: Piece[] = [];
  const add = (kind: Piece['kind'], a: Point, b: Point) => distance(a, b) > 1 && mullions.push({ kind, a, b, length: distance(a, b) });
  for (const { at } of linesU.filter(({ m }) => m)) for (const [a, b] of clipSegment(ring, [at, vMin - 1], [at, vMax + 1])) add('u', a, b);
  // level ones run from one upright to the next
  const stops = linesU.filter(({ m }) => m).map(({ at }) => at);
  for (const { at } of linesV.filter(({ m }) => m)) {
    for (const [a, b] of clipSegment(ring, [uMin - 1, at], [uMax + 1, at])) {
      const ends = [a[0], ...stops.filter((u) => u > a[0] + MERGE && u < b[0] - MERGE), b[0]];
      ends.slice(1).forEach((u, i) => add('v', [ends[i], at], [u, at]));
    }
  }
  if (border) ring.forEach((a, i) => add('border', a, ring[(i + 1) % ring.length]));

  const covered = coveredBy(mullion.width);
  for (const panel of panels) panel.net = Math.max(0, panel.gross - covered(panel.glass, linesU, linesV, border, ring));
  return { linesU, linesV, panels, mullions, totals: totalsOf(panels, mullions, { uMin, uMax, vMin, vMax }) };
}

export const panelOf = (glass: Point[]): Panel => {
  const area = Math.abs(polygonArea(glass));
  return { glass, perimeter: perimeterOf(glass), gross: area, net: area };
};

export function totalsOf(panels: readonly Panel[], mullions: readonly Piece[], extent: { uMin: number; uMax: number; vMin: number; vMax: number }): CurtainLayout['totals'] {
  const sum = (values: readonly number[]) => values.reduce((all, value) => all + value, 0);
  return {
    ...extent,
    panels: panels.length,
    gross: sum(panels.map(({ gross }) => gross)),
    net: sum(panels.map(({ net }) => net)),
    mullions: mullions.length,
    mullionLength: sum(mullions.map(({ length }) => length)),
  };
}

function within(ring: Polygon, cell: Point[]): Point[][] {
  const parts = isConvex(ring) ? [clipConvex(cell, ring)] : overlay({ layers: [[ring], [cell]], snap: 0.01 }, (first, second) => (first && second ? 1 : 0)).filter(({ kind }) => kind === 1).map(({ poly }) => poly);
  return parts.filter((part) => part.length >= 3 && Math.abs(polygonArea(part)) > 1);
}

/// What half a mullion takes of a pane along each edge with one. Corners are counted once.
const coveredBy = (width: number) => (glass: Polygon, linesU: readonly GridLine[], linesV: readonly GridLine[], border: boolean, ring: Polygon): number => {
  const on = (lines: readonly GridLine[], at: number) => lines.some((line) => line.m && Math.abs(line.at - at) < MERGE);
  const onBorder = (p: Point, q: Point) => border && ring.some((a, i) => [p, q].every((each) => offLine(each, a, ring[(i + 1) % ring.length]) < 0.1));
  const edges = glass.map((p, i) => {
    const q = glass[(i + 1) % glass.length];
    const held = (Math.abs(p[0] - q[0]) < 0.1 && on(linesU, p[0])) || (Math.abs(p[1] - q[1]) < 0.1 && on(linesV, p[1])) || onBorder(p, q);
    return held ? distance(p, q) : 0;
  });
  const corners = edges.filter((length, i) => length && edges[(i + 1) % edges.length]).length;
  return (edges.reduce((sum, length) => sum + length, 0) * width) / 2 - (corners * width * width) / 4;
};

function offLine(p: Point, a: Point, b: Point): number {
  return Math.abs((b[0] - a[0]) * (p[1] - a[1]) - (b[1] - a[1]) * (p[0] - a[0])) / (distance(a, b) || 1);
}
