/// Places texts in a batch.

import type { MTextFields, TextFields } from '../../formats/dwg/entities';
import type { Point2 } from '../../formats/dwg/model';
import { type Affine, applyX, applyY, mirrors } from './affine';
import { type Batch, type Bounds, grow, type PlacedText } from './compiled';
import { mtextLines, plainText, wrap } from './writing';

export interface TextLook {
  stretch?: number;
  run?: number;
}

/// One line of text, with its anchor in the entity's own coordinates.
export function place(
  batch: Batch,
  bounds: Bounds,
  m: Affine,
  x: number,
  y: number,
  height: number,
  rotation: number,
  s: string,
  ha: number,
  va: number,
  mirror: boolean,
  { stretch = 1, run }: TextLook = {},
): void {
  const [px, py] = [applyX(m, x, y), applyY(m, x, y)];
  const [sx, sy] = [Math.hypot(m[0], m[1]), Math.hypot(m[2], m[3])];
  const flipped = mirrors(m);
  // under a mirroring transform the text runs backwards, so its direction turns by half a turn and it is painted flipped
  const rot = Math.atan2(m[1], m[0]) + (flipped ? -rotation + Math.PI : rotation);
  const h = height * sy;
  const wide = sx / (sy || 1);
  const text: PlacedText = { x: px, y: py, h, rot, s, ha, va, mirror: mirror !== flipped, stretch: stretch * wide };
  if (run) text.run = run * sx;
  batch.texts.push(text);
  grow(bounds, px, py);
  const length = 0.6 * h * s.length * wide * (text.mirror ? -1 : 1);
  grow(bounds, px + Math.cos(rot) * length, py + Math.sin(rot) * length);
}

const ANCHORS = [0, 1, 2, 0, 1, 0]; // of left, centre, right, aligned, middle, fit

/// True when something was drawn.
export function text(entity: TextFields, m: Affine, batch: Batch, bounds: Bounds): boolean {
  const { insert, align, height, hAlign, vAlign, generation = 0, rotation, widthFactor } = entity;
  const s = plainText(entity.value ?? '');
  if (!s.trim() || !(height > 0)) return false;
  const between = hAlign === 3 || hAlign === 5; // from the insertion point to the alignment point
  const anchored = !between && (hAlign || vAlign) && align && (align.x || align.y);
  const at = anchored ? align : insert;
  const look: TextLook = { stretch: widthFactor || 1 };
  if (between && align) look.run = Math.hypot(align.x - insert.x, align.y - insert.y) || undefined;
  place(batch, bounds, m, at.x, at.y, height, rotation || 0, s, ANCHORS[hAlign] ?? 0, hAlign === 4 ? 2 : vAlign || 0, (generation & 2) !== 0, look);
  return true;
}

/// The direction of a paragraph's lines.
export const turnOf = (xAxis: Point2 | undefined, rotation: number): number => (xAxis && (xAxis.x || xAxis.y) ? Math.atan2(xAxis.y, xAxis.x) : rotation);

/// Each line on its own. A line that runs past the width of the text's rectangle is broken there.
export function mtext(entity: Partial<MTextFields>, m: Affine, batch: Batch, bounds: Bounds): boolean {
  const { insert, height = 0, xAxis, rotation = 0, attach = 1, lineSpacing = 1, width = 0 } = entity;
  const lines = mtextLines(entity.value ?? '').flatMap((line) => wrap(line, width / (height || 1)));
  while (lines.length && !lines[lines.length - 1].trim()) lines.pop();
  if (!lines.length || !(height > 0) || !insert) return false;
  const angle = turnOf(xAxis, rotation);
  const [column, row] = [(attach - 1) % 3, Math.floor((attach - 1) / 3)];
  const gap = height * 1.667 * (lineSpacing || 1);
  const total = gap * (lines.length - 1);
  const first = row === 0 ? -height : row === 1 ? total / 2 - height / 2 : total;
  lines.forEach((line, i) => {
    if (!line.trim()) return;
    const up = first - gap * i;
    place(batch, bounds, m, insert.x - Math.sin(angle) * up, insert.y + Math.cos(angle) * up, height, angle, line, column, 0, false);
  });
  return true;
}

