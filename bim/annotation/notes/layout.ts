/// How notes, dimensions and tags look: the one description that the plan, sheets and drawings for others are made of.

import { add, along, direction, distance, dot, segmentDistance, sub, unit, type Point } from '../../../base/plane';
import { textWidth } from '../../../formats/pdf/text';
import type { DisplayUnit } from '../../../shell/units/display';
import type { SceneArc, SceneDimension } from '../../plan/scene/scene';
import { dimFmt } from '../../walls/dimension-text';
import { markOf, markPicture, onPage } from '../marks/marks';
import { fillFields, type TagStyles } from '../marks/tag-styles';
import { dimensionFootprint, piecesOf, type AnnoSpec, type DimensionPiece } from './plan-annos';
import type { PlanContext } from './plan-context';
import { angleSweep, onArc, refElement, refPoint } from './references';

export interface AnnoLook {
  scale: number; // 1 : scale
  turn: number; // of the view, degrees
  heights: Readonly<Record<'note' | 'dimension' | 'tag', number>>; // of capitals, mm on paper
  figures: number; // those of dimensions, mm in the plan
  units: DisplayUnit;
  styles: TagStyles;
}

/// A text beside a point: its middle left, or its middle where `width` says how far it runs.
export interface PlacedText {
  at: Point; // the middle of its left side
  width?: number; // mm; other fonts centre their text in it
  lines: string[];
  height: number; // of capitals, mm in the plan
  leader?: Point;
}

export interface AnnoItems {
  dims: Pick<SceneDimension, 'a' | 'b' | 'text' | 'at' | 'row' | 'size'>[];
  thin: number[][];
  arcs: SceneArc[];
  frame: Point[] | null; // closed, and blank inside
  texts: PlacedText[];
}

const CAPITAL = 0.72; // of a font's size
const LEADING = 1.9; // of capitals
export const OVERALL = 8; // mm on paper between a chain and the dimension over all of it

export function annoItems(anno: AnnoSpec, context: PlanContext, look: AnnoLook): AnnoItems {
  const { scale, turn, heights, figures, units, styles } = look;
  const items: AnnoItems = { dims: [], thin: [], arcs: [], frame: null, texts: [] };
  const place = onPage(turn);
  const centred = (lines: string[], at: Point, height: number): PlacedText => {
    const width = Math.max(...lines.map((text) => textWidth(text, height / CAPITAL)));
    return { at: add(at, place([-width / 2, 0])), width, lines, height };
  };

  if (anno.kind === 'text') {
    const tip = anno.ref && refPoint(anno.ref, context);
    const text = fillFields(anno.text ?? '', refElement(anno.ref, context), units);
    items.texts.push({ at: anno.p!, lines: text.split('\n'), height: heights.note * scale, ...(tip && { leader: tip.p }) });
  } else if (anno.kind === 'dim' || anno.kind === 'chain') {
    const pieces = piecesOf(anno, context, OVERALL * scale);
    const said = pieces.map(({ value }) => dimFmt(value, anno, units));
    const places = figurePlaces(pieces, said.map((text) => textWidth(text, figures / CAPITAL) + 0.4 * figures));
    for (const [i, piece] of pieces.entries()) {
      const { a, b } = dimensionFootprint(piece);
      items.dims.push({ a, b, text: said[i], size: figures, ...places[i] });
      items.thin.push(...piece.witnesses.map((p, end) => witness(p, end ? b : a, scale)).filter((line) => line !== null));
    }
  } else if (anno.kind === 'angle') {
    const sweep = angleSweep(anno, context);
    const r = Number(anno.r) || 0;
    if (!sweep || r <= 0) return items;
    const { at, arms, a0, a1, degrees } = sweep;
    items.arcs.push({ c: at, r, a0: Math.min(a0, a1), a1: Math.max(a0, a1) });
    for (const arm of arms) items.thin.push([...at, ...along(at, arm, r + 1.5 * scale)]);
    const height = heights.dimension * scale;
    const middle = onArc(sweep, r, 0.5);
    const text = `${Math.round(degrees * 100) / 100}°`;
    const out = unit(sub(middle, at))!;
    items.texts.push(centred([text], along(middle, out, height + (textWidth(text, height / CAPITAL) / 2) * Math.abs(dot(out, place([1, 0])))), height));
  } else if (anno.kind === 'spot') {
    const at = anno.ref && refPoint(anno.ref, context)?.p;
    if (!at) return items;
    const [r, arm] = [1 * scale, 2.2 * scale];
    items.arcs.push({ c: at, r, a0: 0, a1: 2 * Math.PI });
    const cross: [Point, Point][] = [[[-arm, 0], [arm, 0]], [[0, -arm], [0, arm]]];
    items.thin.push(...cross.map((ends) => ends.flatMap((p) => add(at, place(p)))));
    const height = heights.dimension * scale;
    const text = levelText(context.floorAt(at), anno, units);
    const [from, wide, high] = [1.6 * scale, textWidth(text, height / CAPITAL), height / 2 + 0.9 * scale];
    // on the right, unless a wall stands there and none on the left: beside a building its height stands outside
    const crosses = (side: 1 | -1) => STEPS.some((step) => inWall(add(at, place([side * step * (from + wide), 0])), context));
    items.texts.push({ at: add(at, place([crosses(1) && !crosses(-1) ? -from - wide : from, high])), lines: [text], height });
  } else {
    const mark = markOf(anno);
    const picture = mark && markPicture(mark, context, { styles, units, height: heights.tag * scale, turn });
    if (!picture) return items;
    const { lines, at, frame, leader } = picture;
    items.frame = frame;
    if (leader) items.thin.push(leader.flat());
    items.texts.push(centred(lines, at, heights.tag * scale));
  }
  return items;
}

/// "+2800 mm", "±0".
export function levelText(mm: number, units: Pick<AnnoSpec, 'units'>, drawing: DisplayUnit): string {
  const words = dimFmt(Math.abs(mm), units, drawing);
  return Math.abs(mm) < 0.05 || !/[1-9]/.test(words) ? '±0' : `${mm > 0 ? '+' : '−'}${words}`;
}

const STEPS = Array.from({ length: 12 }, (_, i) => (i + 1) / 12);
const inWall = (p: Point, { wallsHere }: PlanContext): boolean => wallsHere.some(({ a, b, t }) => segmentDistance(p, a, b) < t / 2);

const STAND_OFF = 1; // mm on paper between what is measured and its line

/// The line from a measured point towards the dimension line. It starts a little off the point.
function witness(p: Point, to: Point, scale: number): number[] | null {
  const d = distance(p, to);
  const u = unit(sub(to, p));
  return u && d > 2 * STAND_OFF * scale ? [...along(p, u, STAND_OFF * scale), ...to] : null;
}

const ROWS = [0, -1, 1, 2]; // on the line, under it, over the others

/// Where the figures of a chain stand so that none lies on another: each at the middle of its piece, where it has room.
/// At the ends of the chain a figure too wide for its piece goes outside; others go under the line, or over their neighbours.
export function figurePlaces(pieces: readonly DimensionPiece[], widths: readonly number[]): { at?: number; row?: number }[] {
  const places = pieces.map((): { at?: number; row?: number } => ({}));
  const taken: { row: number; from: number; to: number }[] = [];
  const row = pieces.flatMap(({ overall }, i) => (overall ? [] : [i]));
  let start = 0;
  const starts = row.map((i) => (start += pieces[i].value) - pieces[i].value);
  const fits = (i: number) => widths[i] <= pieces[i].value;
  const put = (i: number, at: number, rows: readonly number[]) => {
    const middle = starts[i] + at * pieces[i].value;
    const [from, to] = [middle - widths[i] / 2, middle + widths[i] / 2];
    const free = rows.find((each) => !taken.some((other) => other.row === each && from < other.to && other.from < to));
    taken.push({ row: free ?? rows[0], from, to });
    places[i] = { ...(at !== 0.5 && { at }), ...(free && { row: free }) };
  };
  for (const i of row) if (fits(i)) put(i, 0.5, [0]);
  for (const i of row) {
    if (fits(i)) continue;
    const beyond = widths[i] / 2 / pieces[i].value;
    put(i, i === row.at(-1) ? 1 + beyond : i === 0 ? -beyond : 0.5, ROWS);
  }
  return places;
}

// What can be picked

/// Segments that a click on the annotation hits, as one list of numbers.
export function pickLines({ dims, thin, arcs, frame, texts }: AnnoItems, turn: number): number[] {
  const place = onPage(turn);
  const found: number[] = [];
  const go = (...points: readonly Point[]) => points.slice(1).forEach((p, i) => found.push(...points[i], ...p));
  for (const { a, b } of dims) go(a, b);
  for (const { c, r, a0, a1 } of arcs) go(...Array.from({ length: 9 }, (_, i) => along(c, direction(a0 + ((a1 - a0) * i) / 8), r)));
  if (frame) go(...frame);
  for (const { at, lines, height, width = Math.max(...lines.map((text) => textWidth(text, height / CAPITAL))), leader } of texts) {
    const high = lines.length * height * LEADING;
    const corner = (x: number, y: number) => add(at, place([x, y]));
    for (let i = 0; i <= lines.length * 2; i++) {
      const y = high / 2 - (high * i) / (lines.length * 2);
      go(corner(0, y), corner(width, y));
    }
    go(corner(0, -high / 2), corner(0, high / 2));
    go(corner(width, -high / 2), corner(width, high / 2));
    if (leader) go(corner(distance(leader, at) < distance(leader, corner(width, 0)) ? 0 : width, 0), leader);
  }
  if (!found.length) found.push(...thin.flat());
  return found;
}
