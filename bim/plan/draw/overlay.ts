/// Draws what tools show over the plan: previews, grips, the snap mark and the readout beside the pointer.

import type { Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import type { PlanColours } from '../canvas/colours';
import { drawDimension } from '../canvas/painter';
import type { PlanView } from '../canvas/plan-view';
import type { SnapKind } from '../snap/snap';
import type { OverlayRecord } from './kit';

/**
 * Paints one overlay record over the plan, from an empty record whose lists tools fill. The order
 * is fixed and later things lie on top: outlines, symbols, lines, dashed lines, dimensions,
 * points, grips, the snap mark and last the readout. Places come in plan millimetres and are
 * turned into screen pixels first, so marks, line widths and words keep their size at any zoom.
 * The steps share one canvas context, so a setting such as dashes or transparency has to be put
 * back before the next step.
 */
export const emptyOverlay = (): OverlayRecord => ({ lines: [], dashed: [], points: [], grips: [], walls: [], symbols: [], dims: [] });

export function drawOverlayRecord(ctx: CanvasRenderingContext2D, view: PlanView, colours: PlanColours, overlay: OverlayRecord): void {
  // Called without its view from here on, so `toScreen` must not depend on `this` being set by the
  // call.
  const at = view.toScreen;
  // A preview that can't be placed turns red along with its points and snap mark. Grips keep their
  // own colours.
  const accent = overlay.bad ? colours.red : colours.action;
  const polygon = (points: readonly Point[]) => {
    // Starts no path of its own, so that several outlines can be gathered into one.
    points.forEach((p, i) => (i ? ctx.lineTo(...at(p)) : ctx.moveTo(...at(p))));
    ctx.closePath();
  };
  const segments = (list: readonly number[][]) => {
    ctx.beginPath();
    for (const line of list) {
      // A list may hold many segments one after the other. Of ten numbers the first eight give two
      // segments, and the incomplete rest is left out.
      for (let i = 0; i + 3 < line.length; i += 4) {
        ctx.moveTo(...at([line[i], line[i + 1]]));
        ctx.lineTo(...at([line[i + 2], line[i + 3]]));
      }
    }
    ctx.stroke();
  };
  ctx.lineJoin = 'round';
  ctx.strokeStyle = accent;

  if (overlay.walls.length) {
    ctx.beginPath();
    // All outlines are filled as one path. Where two that run the same way round overlap, the thin
    // tint is therefore not laid on twice.
    for (const wall of overlay.walls) polygon(wall);
    ctx.fillStyle = accent;
    ctx.globalAlpha = 0.14;
    ctx.fill();
    // Back to full strength before the outline is stroked, or that and all after it would be
    // faint.
    ctx.globalAlpha = 1;
    ctx.lineWidth = 1.4;
    ctx.stroke();
  }
  for (const symbol of overlay.symbols) {
    ctx.lineWidth = 1.2;
    segments([...(symbol.lines ?? []), ...(symbol.thin ?? [])]);
    for (const { c, r, a0, a1 } of symbol.arcs ?? []) {
      // An arc is drawn as 16 straight pieces, a quarter turn in steps of about 5.6°. Every point
      // goes through `at`, so the arc follows the view as the lines do. The first `lineTo` of an
      // empty path only sets its start.
      const steps = 16;
      ctx.beginPath();
      for (let i = 0; i <= steps; i++) {
        const angle = a0 + ((a1 - a0) * i) / steps;
        ctx.lineTo(...at([c[0] + r * Math.cos(angle), c[1] + r * Math.sin(angle)]));
      }
      ctx.stroke();
    }
  }
  ctx.lineWidth = 1.2;
  segments(overlay.lines);
  ctx.lineWidth = 1;
  ctx.setLineDash([4, 4]);
  segments(overlay.dashed);
  ctx.setLineDash([]);
  for (const dim of overlay.dims) drawDimension(ctx, view, { key: '', ...dim }, colours, dim.hot);

  for (const p of overlay.points) {
    ctx.beginPath();
    // An end angle of 7 is more than a full turn of about 6.28, so the circle closes.
    ctx.arc(...at(p), 2.5, 0, 7);
    ctx.fillStyle = accent;
    ctx.fill();
  }
  for (const grip of overlay.grips) {
    drawGrip(ctx, at(grip.p), grip.kind ?? 'end', !!grip.hot, colours);
    if (grip.label) drawWord(ctx, at(grip.p), grip.label, accent, colours);
  }
  if (overlay.snap) {
    drawSnap(ctx, at(overlay.snap.p), overlay.snap.kind, accent);
    drawCatch(ctx, at(overlay.snap.p), overlay.snap, accent, colours);
  }
  if (overlay.hud) drawHud(ctx, view, at(overlay.hud.p), overlay.hud.text, colours);
}

function drawGrip(ctx: CanvasRenderingContext2D, [x, y]: Point, kind: string, hot: boolean, colours: PlanColours): void {
  ctx.beginPath();
  // Only 'end' grips are round, and only they grow when hot. The other kinds share a rounded
  // square, which just changes its fill.
  if (kind === 'end') ctx.arc(x, y, hot ? 5.5 : 4.5, 0, 7);
  else ctx.roundRect(x - 4, y - 4, 8, 8, 2);
  ctx.fillStyle = hot ? colours.action : colours.cutFill;
  ctx.fill();
  ctx.strokeStyle = colours.action;
  ctx.lineWidth = 1.6;
  ctx.stroke();
}

/// Each kind of catch has its own mark, as drafting programs have them.
function drawSnap(ctx: CanvasRenderingContext2D, [x, y]: Point, kind: SnapKind, colour: string): void {
  if (kind === 'free') return;
  ctx.strokeStyle = colour;
  ctx.lineWidth = 1.6;
  ctx.beginPath();
  // A square for ends, a triangle for middles, a cross for 'on' and 'grid', and a small circle for
  // every other kind.
  if (kind === 'end') ctx.rect(x - 5, y - 5, 10, 10);
  else if (kind === 'mid') {
    ctx.moveTo(x, y - 6);
    ctx.lineTo(x + 6, y + 4.5);
    ctx.lineTo(x - 6, y + 4.5);
    ctx.closePath();
  } else if (kind === 'on' || kind === 'grid') {
    ctx.moveTo(x - 4.5, y - 4.5);
    ctx.lineTo(x + 4.5, y + 4.5);
    ctx.moveTo(x + 4.5, y - 4.5);
    ctx.lineTo(x - 4.5, y + 4.5);
  } else ctx.arc(x, y, 3.5, 0, 7);
  ctx.stroke();
}

/// Says in a word what caught the pointer. Angles stand beside the length already.
function drawCatch(ctx: CanvasRenderingContext2D, [x, y]: Point, { kind, crossing }: NonNullable<OverlayRecord['snap']>, colour: string, colours: PlanColours): void {
  if (kind === 'free' || kind === 'angle') return;
  // A crossing is named as such, whatever kind the catch has.
  drawWord(ctx, [x, y], t(`snap.kind.${crossing ? 'cross' : kind}`), colour, colours);
}

/// A word beside a mark, readable over any lines.
function drawWord(ctx: CanvasRenderingContext2D, [x, y]: Point, word: string, colour: string, colours: PlanColours): void {
  ctx.font = `500 11px ${colours.font}`;
  ctx.textAlign = 'left';
  ctx.textBaseline = 'alphabetic';
  ctx.lineWidth = 3.5;
  ctx.strokeStyle = colours.sheet;
  // The wide stroke in the colour of the sheet comes first and makes a halo. After the fill it
  // would cover the letters.
  ctx.strokeText(word, x + 10, y - 9);
  ctx.fillStyle = colour;
  ctx.fillText(word, x + 10, y - 9);
}

const HUD_WIDTH = 320; // px

/// A line of words in lines that are no longer than that, unless one word is.
function wrapped(ctx: CanvasRenderingContext2D, text: string, width: number): string[] {
  const lines = [''];
  for (const word of text.split(' ')) {
    const longer = lines.at(-1) ? `${lines.at(-1)} ${word}` : word;
    // Measured in the font that the context has now, so the caller must set it first. A word that
    // is too long alone still gets its line, and an empty text gives one empty line.
    if (lines.at(-1) && ctx.measureText(longer).width > width) lines.push(word);
    else lines[lines.length - 1] = longer;
  }
  return lines;
}

/// The top of a readout, below the box to type in where that one would cover it, or above it for want of room.
function clearOfTyped({ element, h2 }: PlanView, left: number, w: number, top: number, h: number): number {
  const typed = element.querySelector('.typed-box:not([hidden])')?.getBoundingClientRect();
  if (!typed) return top;
  const { left: x, top: y } = element.getBoundingClientRect();
  // The box in the plan's own pixels, with 4 px of air above and below, to compare it with the
  // readout.
  const [from, to] = [typed.top - y - 4, typed.bottom - y + 4];
  if (typed.left - x > left + w || typed.right - x < left || to < top || from > top + h) return top;
  // For a box from 300 to 320 and a readout 38 high, `from` is 296 and `to` is 324. In a plan 600
  // high it goes to 324, as 362 still fits; in one 350 high it goes above, to 258.
  return to + h < h2 ? to : from - h;
}

function drawHud(ctx: CanvasRenderingContext2D, view: PlanView, [x, y]: Point, text: string, colours: PlanColours): void {
  ctx.font = `500 11.5px ${colours.font}`;
  const lines = text.split('\n').flatMap((line) => wrapped(ctx, line, Math.min(HUD_WIDTH, view.w - 30)));
  ctx.textBaseline = 'middle';
  ctx.textAlign = 'left';
  const w = Math.max(...lines.map((line) => ctx.measureText(line).width)) + 14;
  // Each line takes 16 px, so two lines make a readout 38 high.
  const h = lines.length * 16 + 6;
  // The right edge has the last word: in a plan 800 wide, a readout 120 wide for a pointer at 790
  // moves from 806 back to 676.
  const left = Math.min(Math.max(4, x + 16), view.w - w - 4);
  const top = clearOfTyped(view, left, w, Math.min(Math.max(4, y + 16), view.h2 - h - 4), h);
  ctx.fillStyle = colours.cutFill;
  ctx.strokeStyle = colours.line;
  ctx.lineWidth = 1;
  ctx.beginPath();
  ctx.roundRect(left, top, w, h, 5);
  ctx.fill();
  ctx.stroke();
  ctx.fillStyle = colours.ink;
  lines.forEach((line, i) => ctx.fillText(line, left + 7, top + 11 + i * 16));
}
