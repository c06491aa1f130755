/// What stands round and over the plan in sizes of the page: grid lines with their bubbles, the crop, the
/// project's origin and survey point, true north and a slice of a point cloud.

import { unit, sub, type Point } from '../../../base/plane';
import type { PlanScene, SceneGrid } from '../scene/scene';
import type { PlanColours } from './colours';
import type { PlanFrame } from './frame';

export interface Marker {
  p: Point;
  /**
   * A survey point is a ring with a triangle, an origin a ring with a cross, and 'both' has the
   * two in one ring.
   */
  kind: 'origin' | 'survey' | 'both';
  label: string;
}

export const BUBBLE = 11; // px, its radius at the base size

/**
 * Gives the ends on the canvas and the direction from a to b, or null where unit() finds no
 * direction.
 */
export function gridEnds({ a, b }: Pick<SceneGrid, 'a' | 'b'>, frame: PlanFrame): { p: Point; q: Point; d: Point } | null {
  const [p, q] = [frame.toScreen(a), frame.toScreen(b)];
  const d = unit(sub(q, p));
  return d && { p, q, d };
}

export function drawGridLine(ctx: CanvasRenderingContext2D, frame: PlanFrame, grid: SceneGrid, picked: boolean, colours: PlanColours, radius = BUBBLE): void {
  const ends = gridEnds(grid, frame);
  if (!ends) return;
  const { p, q, d } = ends;
  ctx.strokeStyle = picked ? colours.action : colours.ink2;
  ctx.globalAlpha = picked ? 1 : 0.85;
  ctx.lineWidth = picked ? 2 : 1;
  ctx.setLineDash([14, 4, 2, 4]);
  ctx.beginPath();
  ctx.moveTo(...p);
  ctx.lineTo(...q);
  ctx.stroke();
  ctx.setLineDash([]);
  ctx.globalAlpha = 1;
  const { bubbles = 'both', tag } = grid;
  const centres: Point[] = [];
  // The centre lies one radius beyond the end, so the line stops at the rim: with p at (100, 50),
  // d (1, 0) and radius 11 it is (89, 50).
  if (bubbles === 'both' || bubbles === 'start') centres.push([p[0] - d[0] * radius, p[1] - d[1] * radius]);
  if (bubbles === 'both' || bubbles === 'end') centres.push([q[0] + d[0] * radius, q[1] + d[1] * radius]);
  for (const [x, y] of centres) {
    ctx.beginPath();
    // An angle of 7 is more than a full turn of about 6.28, which the canvas draws as a closed
    // circle.
    ctx.arc(x, y, radius, 0, 7);
    ctx.fillStyle = colours.sheet;
    ctx.fill();
    ctx.strokeStyle = picked ? colours.action : colours.ink;
    ctx.lineWidth = 1.25;
    ctx.stroke();
    // A tag of three or more characters gets 9/11 of the size, which is 9 px in a bubble of radius
    // 11.
    ctx.font = `700 ${tag.length > 2 ? (radius * 9) / 11 : radius}px ${colours.font}`;
    ctx.textAlign = 'center';
    ctx.textBaseline = 'middle';
    ctx.fillStyle = picked ? colours.action : colours.ink;
    ctx.fillText(tag, x, y + 0.5);
  }
}

/// Veils what lies outside the crop. On a turned view its centre turns with the plan, while its sides keep their
/// lengths and stay level on the page.
export function drawCrop(ctx: CanvasRenderingContext2D, frame: PlanFrame, [x0, y0, x1, y1]: readonly number[], colours: PlanColours): void {
  const [x, y] = frame.toScreen([(x0 + x1) / 2, (y0 + y1) / 2]);
  const [w, h] = [(x1 - x0) * frame.scale, (y1 - y0) * frame.scale];
  const rectangle = [x - w / 2, y - h / 2, w, h] as const;
  ctx.beginPath();
  ctx.rect(0, 0, frame.w, frame.h2);
  ctx.rect(...rectangle);
  ctx.fillStyle = colours.sheet;
  ctx.globalAlpha = 0.62;
  // Under the even-odd rule the crop lies in both rectangles and stays clear, while the page round
  // it lies in one and is veiled.
  ctx.fill('evenodd');
  ctx.globalAlpha = 1;
  ctx.strokeStyle = colours.ink2;
  ctx.lineWidth = 1;
  ctx.setLineDash([8, 4]);
  ctx.strokeRect(...rectangle);
  ctx.setLineDash([]);
}

export function drawMarker(ctx: CanvasRenderingContext2D, frame: PlanFrame, { p, kind, label }: Marker, colours: PlanColours): void {
  const [x, y] = frame.toScreen(p);
  // The margin of 40 px lets a marker whose centre is just off the page still show the part that
  // reaches in.
  if (x < -40 || y < -40 || x > frame.w + 40 || y > frame.h2 + 40) return;
  const colour = kind === 'survey' ? colours.blue : colours.red;
  ctx.strokeStyle = colour;
  ctx.lineWidth = 1.5;
  ctx.beginPath();
  ctx.arc(x, y, 8, 0, 7);
  if (kind !== 'survey') {
    // Each stroke of the cross starts with its own moveTo, or a line would join it to the ring.
    ctx.moveTo(x - 11, y);
    ctx.lineTo(x + 11, y);
    ctx.moveTo(x, y - 11);
    ctx.lineTo(x, y + 11);
  }
  if (kind !== 'origin') {
    ctx.moveTo(x, y - 5.5);
    ctx.lineTo(x + 5, y + 3.5);
    ctx.lineTo(x - 5, y + 3.5);
    ctx.closePath();
  }
  ctx.stroke();
  if (!label) return;
  ctx.font = `600 11px ${colours.font}`;
  ctx.textAlign = 'left';
  ctx.textBaseline = 'alphabetic';
  ctx.fillStyle = colours.sheet;
  ctx.globalAlpha = 0.85;
  // The font has to be set before this, as the width is measured with it. The plate is 6 px wider
  // than the text, which starts 3 px inside it.
  ctx.fillRect(x + 12, y + 4, ctx.measureText(label).width + 6, 15);
  ctx.globalAlpha = 1;
  ctx.fillStyle = colour;
  ctx.fillText(label, x + 15, y + 15.5);
}

const NORTH = 16; // px

export function drawNorth(ctx: CanvasRenderingContext2D, frame: PlanFrame, north: Point, colours: PlanColours): void {
  // Here y points up, unlike on the canvas, so the fallback [0, 1] is an arrow to the top of the
  // page.
  const d = unit(frame.toPage(north)) ?? [0, 1];
  const [x, y] = [frame.w - 40, frame.padTop + 44];
  // Turns distances along and across the arrow into canvas points. With d = [0, 1], 16 along is
  // (x, y - 16) and 5 across is (x + 5, y).
  const at = (along: number, across: number): Point => [x + d[0] * along + d[1] * across, y - d[1] * along + d[0] * across];
  ctx.beginPath();
  ctx.arc(x, y, NORTH * 1.9, 0, 7);
  ctx.fillStyle = colours.sheet;
  ctx.globalAlpha = 0.85;
  ctx.fill();
  ctx.globalAlpha = 1;
  ctx.strokeStyle = colours.ink;
  ctx.fillStyle = colours.ink;
  ctx.lineWidth = 1.5;
  ctx.beginPath();
  // The shaft ends at 0.4 of the length, inside the head, which spans 0.25 to 1, so no gap shows
  // between them.
  ctx.moveTo(...at(-NORTH, 0));
  ctx.lineTo(...at(NORTH * 0.4, 0));
  ctx.stroke();
  ctx.beginPath();
  ctx.moveTo(...at(NORTH, 0));
  ctx.lineTo(...at(NORTH * 0.25, NORTH * 0.35));
  ctx.lineTo(...at(NORTH * 0.25, -NORTH * 0.35));
  ctx.fill();
  ctx.font = `700 11px ${colours.font}`;
  ctx.textAlign = 'center';
  ctx.textBaseline = 'middle';
  ctx.fillText('N', ...at(NORTH * 1.5, 0));
}

export function drawCloud(ctx: CanvasRenderingContext2D, frame: PlanFrame, { xy, n }: NonNullable<PlanScene['cloud']>, colours: PlanColours): void {
  // The dots have one of two sizes: at scale 0.2 the product is 3 and they are 2 px wide, at 0.1
  // it is 1.5 and they are 1.5 px.
  const side = 15 * frame.scale > 2 ? 2 : 1.5;
  ctx.fillStyle = colours.blue;
  ctx.globalAlpha = 0.75;
  // Coordinates lie in pairs, x before y, and n counts points, not numbers.
  for (let i = 0; i < n; i++) {
    const [x, y] = frame.toScreen([xy[i * 2], xy[i * 2 + 1]]);
    if (x >= -2 && y >= -2 && x <= frame.w + 2 && y <= frame.h2 + 2) ctx.fillRect(x - side / 2, y - side / 2, side, side);
  }
  ctx.globalAlpha = 1;
}
