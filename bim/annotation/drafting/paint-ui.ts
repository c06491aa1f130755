/// Draws drafting items on the plan's canvas, in their order: a mask covers what was drawn before it.

import { lengthOf, type Box, type Point } from '../../../base/plane';
import { penColour, penDash, type PlanColours } from '../../plan/canvas/colours';
import { boxOfLists, tracePolygon, traceSegments } from '../../plan/canvas/paths';
import type { PlanView } from '../../plan/canvas/plan-view';
import type { SceneDrafting, SceneHand } from '../../plan/scene/scene';
import type { DraftingSceneItem } from './scene';

const LINE = 1.2; // px
const THIN = 0.7;
const DENSE = 2.5; // px between strokes, below which they are only a tone

interface Paths {
  hand: string; // name of the hand that draws the outlines, or empty
  origin: Point; // paths keep their digits near it
  box: Box;
  outlines: Path2D[]; // one for each time that the hand goes over it
  strokes: Path2D;
  area: Path2D;
}

const RULED = [{ wMul: 1, alpha: 1 }];

const known = new WeakMap<SceneDrafting, Paths>();

function pathsOf(item: DraftingSceneItem, hand?: SceneHand): Paths {
  const kept = known.get(item);
  if (kept?.hand === (hand?.name ?? '')) return kept;
  const box = boxOfLists(item.lines);
  const origin: Point = [box.x0, box.y0];
  const [ox, oy] = origin;
  const outlines = (hand?.passes ?? RULED).map((_, pass) => {
    const path = new Path2D();
    const tracer = hand?.tracer(path, pass, ox, oy) ?? path;
    if (!item.arc) traceSegments(tracer, item.lines.flat(), ox, oy);
    else tracer.arc(item.arc.c[0] - ox, item.arc.c[1] - oy, item.arc.r, item.arc.a0, item.arc.a1);
    return path;
  });
  const paths = { hand: hand?.name ?? '', origin, box, outlines, strokes: new Path2D(), area: new Path2D() };
  traceSegments(paths.strokes, item.segs, ox, oy);
  traceSegments(paths.strokes, item.marks ?? [], ox, oy);
  for (const ring of item.rings ?? []) tracePolygon(paths.area, ring, ox, oy);
  known.set(item, paths);
  return paths;
}

/// Plan millimetres from a point on.
function toPlan(ctx: CanvasRenderingContext2D, view: PlanView, origin: Point): void {
  const angle = (view.turn * Math.PI) / 180;
  const k = view.scale * view.dpr;
  const [c, s] = [Math.cos(angle) * k, Math.sin(angle) * k];
  const [x, y] = view.toScreen(origin);
  ctx.setTransform(c, -s, -s, -c, x * view.dpr, y * view.dpr);
}

const isOurs = (item: SceneDrafting): item is DraftingSceneItem => 'segs' in item;

export function paintDrafting(ctx: CanvasRenderingContext2D, view: PlanView, colours: PlanColours): void {
  const shown = view.shown();
  const px = 1 / view.scale;
  ctx.lineCap = 'round';
  ctx.lineJoin = 'round';
  const { hand } = view.scene;
  for (const item of view.scene.drafting.filter(isOurs)) {
    const { origin, box, outlines, strokes, area } = pathsOf(item, hand);
    if (box.x0 > shown.x1 || box.x1 < shown.x0 || box.y0 > shown.y1 || box.y1 < shown.y0) continue;
    toPlan(ctx, view, origin);
    if (item.mask || item.solid) {
      ctx.fillStyle = item.mask ? colours.sheet : colours.ink2;
      ctx.fill(area, 'evenodd');
    }
    if (item.gap && item.gap * view.scale < DENSE) {
      ctx.fillStyle = colours.hatch;
      ctx.fill(area, 'evenodd');
    } else if (item.segs.length || item.marks?.length) {
      ctx.strokeStyle = colours.ink3;
      ctx.lineWidth = THIN * px;
      ctx.stroke(strokes);
    }
    if (item.noEdge) continue;
    const { pen } = item;
    ctx.strokeStyle = penColour(colours, pen, colours.ink);
    ctx.setLineDash(penDash(pen, px));
    (hand?.passes ?? RULED).forEach(({ wMul, alpha }, pass) => {
      ctx.lineWidth = (pen?.w || LINE) * wMul * px;
      ctx.globalAlpha = alpha;
      ctx.stroke(outlines[pass]);
    });
    ctx.globalAlpha = 1;
    ctx.setLineDash([]);
  }
}

/// Tints items as selected, or softly as pointed at.
export function tintDrafting(ctx: CanvasRenderingContext2D, view: PlanView, colours: PlanColours, keys: ReadonlySet<number | string>, soft: boolean): void {
  if (!keys.size) return;
  ctx.globalAlpha = soft ? 0.6 : 1;
  for (const item of view.scene.drafting) {
    if (!keys.has(item.key) || !isOurs(item)) continue;
    const { origin, outlines, area } = pathsOf(item, view.scene.hand);
    toPlan(ctx, view, origin);
    ctx.fillStyle = colours.actionSoft;
    if (item.rings) ctx.fill(area, 'evenodd');
    ctx.strokeStyle = colours.action;
    ctx.lineWidth = (soft ? LINE : 2) / view.scale;
    ctx.stroke(outlines[0]);
  }
  ctx.globalAlpha = 1;
}

// Texts

export interface SceneNote {
  key: number;
  at: Point; // the middle of its left side
  width?: number; // mm in the plan that a centred text was given
  lines: string[];
  height: number; // mm in the plan
  leader?: Point; // its tip
}

const LEADING = 1.35; // of the height of letters
const LEAST = 3; // px; smaller letters are only a line
const ARROW = 7; // px
const measured = new Map<string, number>();
let measure: CanvasRenderingContext2D | null = null;

/// The place that a note takes, from its lower left corner, in the plan of a view that isn't turned.
export function noteSize({ lines, height }: Pick<SceneNote, 'lines' | 'height'>, font: string): { w: number; h: number } {
  const widthOf = (text: string) => {
    const name = `${font}|${text}`;
    let width = measured.get(name);
    if (width === undefined) {
      measure ??= document.createElement('canvas').getContext('2d')!;
      measure.font = `400 100px ${font}`;
      measured.set(name, (width = measure.measureText(text).width / 100));
    }
    return width;
  };
  return { w: Math.max(...lines.map(widthOf), 0.5) * height * CAP, h: lines.length * height * CAP * LEADING };
}

/// Letters are measured by their capitals; the font's own size is larger.
const CAP = 1 / 0.72;

export function paintNotes(ctx: CanvasRenderingContext2D, view: PlanView, colours: PlanColours, notes: readonly SceneNote[], ink = colours.ink): void {
  ctx.setTransform(view.dpr, 0, 0, view.dpr, 0, 0);
  ctx.textAlign = 'left';
  ctx.textBaseline = 'middle';
  for (const { at, lines, height, leader, width } of notes) {
    const size = height * CAP * view.scale;
    const { w, h } = noteSize({ lines, height }, colours.font);
    const [left, y] = view.toScreen(at);
    const x = width ? left + ((width - w) * view.scale) / 2 : left;
    const [right, half] = [x + w * view.scale, (h * view.scale) / 2];
    ctx.strokeStyle = ink;
    ctx.fillStyle = ink;
    ctx.lineWidth = 0.9;
    if (leader) drawLeader(ctx, view.toScreen(leader), [x, right], y);
    if (right < 0 || x > view.w || y + half < 0 || y - half > view.h2) continue;
    if (size < LEAST) {
      ctx.globalAlpha = 0.4;
      ctx.fillRect(x, y - half, right - x, Math.max(1, half));
      ctx.globalAlpha = 1;
      continue;
    }
    ctx.font = `400 ${size}px ${colours.font}`;
    lines.forEach((text, i) => {
      const top = y + (i - (lines.length - 1) / 2) * size * LEADING;
      ctx.lineWidth = 3;
      ctx.strokeStyle = colours.sheet;
      const from = width ? x + ((w - noteSize({ lines: [text], height }, colours.font).w) * view.scale) / 2 : x;
      ctx.strokeText(text, from, top);
      ctx.fillText(text, from, top);
    });
  }
}

/// From the nearer side of the text to its tip, with an arrow.
function drawLeader(ctx: CanvasRenderingContext2D, [tx, ty]: Point, [left, right]: readonly [number, number], y: number): void {
  const from: Point = tx < (left + right) / 2 ? [left - 4, y] : [right + 4, y];
  const d: Point = [tx - from[0], ty - from[1]];
  const length = lengthOf(d);
  if (length < 1) return;
  const [ux, uy] = [d[0] / length, d[1] / length];
  ctx.beginPath();
  ctx.moveTo(...from);
  ctx.lineTo(tx, ty);
  ctx.stroke();
  ctx.beginPath();
  ctx.moveTo(tx, ty);
  ctx.lineTo(tx - ux * ARROW - uy * ARROW * 0.3, ty - uy * ARROW + ux * ARROW * 0.3);
  ctx.lineTo(tx - ux * ARROW + uy * ARROW * 0.3, ty - uy * ARROW - ux * ARROW * 0.3);
  ctx.fill();
}
