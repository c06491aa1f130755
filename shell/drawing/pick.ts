/// Finds what lies under a point of a drawing: entities to pick, and corners that measuring catches.

import type { Entity } from '../../formats/dwg/entities';
import { type Affine, applyX, applyY, IDENTITY, inverse } from './affine';
import type { Batch, Bounds, Space } from './compiled';
import { type DrawingView, vpMatrix } from './drawing-view';
import { runOf } from './writing';

/// A place in a space: on a sheet, a point inside a viewport belongs to the model.
export interface Place {
  space: Space;
  x: number;
  y: number;
  unit: number; // px of one drawing unit there
  m: Affine; // from the space to the space that is shown
}

/// Where a px of the canvas lies.
export function placeAt(view: DrawingView, px: number, py: number): Place | null {
  const { space, drawing, zoom } = view;
  if (!space || !drawing) return null;
  const [x, y] = view.toDrawing(px, py);
  const port = space.viewports.findLast(({ cx, cy, w, h }) => Math.abs(x - cx) <= w / 2 && Math.abs(y - cy) <= h / 2);
  const m = port && vpMatrix(port);
  const back = m && inverse(m);
  if (!m || !back) return { space, x, y, unit: zoom, m: IDENTITY };
  return { space: drawing.spaces[0], x: applyX(back, x, y), y: applyY(back, x, y), unit: zoom * Math.hypot(m[0], m[1]), m };
}

export interface PickedEntity {
  entity: Entity;
  index: number;
  place: Place;
  batches: Batch[]; // where it has primitives
}

/// The entity whose lines pass nearest, or whose text lies there; a filled area only when nothing else does.
export function entityAt(place: Place, reach: number, hidden: ReadonlySet<string>): PickedEntity | null {
  const { space, x, y, unit } = place;
  const near = reach / unit;
  let best = near;
  let found = -1;
  let filled = -1;
  for (const batch of space.batches) {
    if (hidden.has(batch.layer)) continue;
    batch.texts.forEach((text, i) => {
      const [c, s] = [Math.cos(text.rot), Math.sin(text.rot)];
      const [dx, dy] = [x - text.x, y - text.y];
      const length = text.run ?? runOf(text.s) * text.h * text.stretch;
      const along = (dx * c + dy * s) * (text.mirror ? -1 : 1) + (length * text.ha) / 2;
      const up = dy * c - dx * s + [0, 0.25, 0.5, 1][text.va] * text.h;
      if (along >= 0 && along <= length && up >= -0.2 * text.h && up <= 1.1 * text.h) [best, found] = [0, batch.textOf[i]];
    });
    if (!within(batch.bounds, x, y, near)) continue;
    batch.lines.forEach((line, i) => {
      const distance = distanceTo(line, x, y);
      if (distance < best) [best, found] = [distance, batch.lineOf[i]];
    });
    batch.fills.forEach(({ rings }, i) => {
      if (batch.color !== 'ground' && insideRings(rings, x, y)) filled = batch.fillOf[i];
    });
  }
  const index = found >= 0 ? found : filled;
  if (index < 0) return null;
  const batches = space.batches.filter(({ lineOf, fillOf, textOf }) => lineOf.includes(index) || fillOf.includes(index) || textOf.includes(index));
  return { entity: space.entities[index], index, place, batches };
}

/// The corner of a line nearest to a place, within reach.
export function cornerAt(place: Place, reach: number, hidden: ReadonlySet<string>): [x: number, y: number] | null {
  const { space, x, y, unit } = place;
  let best = (reach / unit) ** 2;
  let found: [number, number] | null = null;
  for (const { layer, bounds, lines } of space.batches) {
    if (hidden.has(layer) || !within(bounds, x, y, reach / unit)) continue;
    for (const line of lines) {
      for (let i = 0; i < line.length; i += 2) {
        const distance = (line[i] - x) ** 2 + (line[i + 1] - y) ** 2;
        if (distance < best) [best, found] = [distance, [line[i], line[i + 1]]];
      }
    }
  }
  return found;
}

const within = ({ minX, minY, maxX, maxY }: Bounds, x: number, y: number, near: number) => x >= minX - near && x <= maxX + near && y >= minY - near && y <= maxY + near;

function distanceTo(line: readonly number[], x: number, y: number): number {
  let best = Infinity;
  for (let i = 0; i + 3 < line.length; i += 2) {
    const [ax, ay] = [line[i], line[i + 1]];
    const [dx, dy] = [line[i + 2] - ax, line[i + 3] - ay];
    const length = dx * dx + dy * dy;
    const t = length ? Math.max(0, Math.min(1, ((x - ax) * dx + (y - ay) * dy) / length)) : 0;
    best = Math.min(best, (ax + dx * t - x) ** 2 + (ay + dy * t - y) ** 2);
  }
  return Math.sqrt(best);
}

function insideRings(rings: readonly number[][], x: number, y: number): boolean {
  let inside = false;
  for (const ring of rings) {
    for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
      if (ring[i + 1] > y !== ring[j + 1] > y && x < ((ring[j] - ring[i]) * (y - ring[i + 1])) / (ring[j + 1] - ring[i + 1]) + ring[i]) inside = !inside;
    }
  }
  return inside;
}

/// Every text with a word in it: those of the shown space first, then the others in their order.
export function findTexts(view: DrawingView, wanted: string): { key: string; x: number; y: number }[] {
  const { drawing, space, hidden } = view;
  const word = wanted.trim().toLowerCase();
  if (!drawing || !word) return [];
  const spaces = [...drawing.spaces].sort((a, b) => Number(b === space) - Number(a === space));
  return spaces.flatMap(({ key, batches }) =>
    batches.flatMap(({ layer, texts }) => (hidden.has(layer) ? [] : texts.filter(({ s }) => s.toLowerCase().includes(word)).map(({ x, y }) => ({ key, x, y })))),
  );
}
