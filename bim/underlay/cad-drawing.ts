/// The model space of a DWG or DXF drawing as line work under a plan.

import type { DrawingModel } from '../../formats/dwg/model';
import { emptyBounds, noBounds, type Bounds, type Space } from '../../shell/drawing/compiled';
import type { DrawingGroup, DrawingText, PackedDrawing } from './drawings';

export const MM_OF_UNIT: Readonly<Record<number, number>> = { 1: 25.4, 2: 304.8, 4: 1, 5: 10, 6: 1000, 10: 914.4, 14: 100 };

const XREF = 4; // flag of a block
const MOST_LINES = 400_000;
const PIXEL = 0.1; // mm

export interface CadDrawing {
  drawing: Omit<PackedDrawing, 'n'>;
  x: number; // its middle in the drawing's own place, mm
  y: number;
  left: number; // lines beyond those that a drawing may have
}

/// What a drawing holds that is no line work, or isn't shown in it: the number of things, or their names.
export interface LeftOut {
  off: number; // on layers that are off
  tone: number; // hatches too fine for lines
  pictures: number;
  xrefs: string[]; // drawings that it shows from other files
  others: string[]; // kinds of things
}

export function leftOut({ batches, images }: Space, off: ReadonlySet<string>, blocks: DrawingModel['blocks'], notes: readonly string[]): LeftOut {
  const hidden = new Set(batches.filter(({ layer }) => off.has(layer)).flatMap(({ lineOf, fillOf, textOf }) => [...lineOf, ...fillOf, ...textOf]));
  const tones = new Set(batches.filter(({ layer }) => !off.has(layer)).flatMap(({ fills, fillOf }) => fillOf.filter((_, i) => fills[i].pattern === 'tone')));
  const xrefs = blocks.filter(({ flags, entities }) => flags & XREF && !entities.length).map(({ name, xrefPath }) => xrefPath.split(/[\\/]/).at(-1) || name);
  return { off: hidden.size, tone: tones.size, pictures: images.length, xrefs, others: [...notes] };
}

/// Null when nothing is drawn. What lies on a layer that is off isn't taken along.
export function drawingOfSpace({ batches, bounds: drawn }: Space, mmPerUnit: number, off: ReadonlySet<string>): CadDrawing | null {
  const shown = batches.filter(({ layer, color }) => !off.has(layer) && color !== 'ground');
  const bounds = noBounds();
  for (const { bounds: each, lines, texts } of shown) {
    if (!lines.length && !texts.length) continue;
    bounds.minX = Math.min(bounds.minX, each.minX);
    bounds.minY = Math.min(bounds.minY, each.minY);
    bounds.maxX = Math.max(bounds.maxX, each.maxX);
    bounds.maxY = Math.max(bounds.maxY, each.maxY);
  }
  // construction lines go on for ever: they end where the rest of the drawing does
  if (!emptyBounds(drawn)) {
    bounds.minX = Math.max(bounds.minX, drawn.minX);
    bounds.minY = Math.max(bounds.minY, drawn.minY);
    bounds.maxX = Math.min(bounds.maxX, drawn.maxX);
    bounds.maxY = Math.min(bounds.maxY, drawn.maxY);
  }
  const k = mmPerUnit / PIXEL;
  const [w, h] = [Math.ceil((bounds.maxX - bounds.minX) * k), Math.ceil((bounds.maxY - bounds.minY) * k)];
  if (!(w >= 0) || !(h >= 0)) return null;
  const px = (x: number) => Math.round((x - bounds.minX) * k);
  const py = (y: number) => Math.round((bounds.maxY - y) * k);

  const groups = new Map<string, DrawingGroup>();
  const texts: DrawingText[] = [];
  let [count, left] = [0, 0];
  for (const batch of shown) {
    const color = batch.color === 'ink' ? '#000000' : batch.color;
    const pen = `${Math.max(1, Math.round(batch.weight / PIXEL))}${batch.dashes.length ? 'd' : ''}`;
    const key = [batch.layer, color, pen].join('|');
    let group = groups.get(key);
    if (!group) groups.set(key, (group = { key: String(groups.size + 1), layer: batch.layer, color, pen, segs: [] }));
    const outlines = batch.fills.flatMap(({ rings, pattern }) => (pattern ? [] : rings.map((ring) => [...ring, ring[0], ring[1]])));
    for (const line of [...batch.lines, ...outlines]) {
      for (let i = 0; i + 3 < line.length; i += 2) {
        const inside = within(bounds, line[i], line[i + 1], line[i + 2], line[i + 3]);
        if (!inside) continue;
        if (count >= MOST_LINES) left++;
        else {
          group.segs.push(px(inside[0]), py(inside[1]), px(inside[2]), py(inside[3]));
          count++;
        }
      }
    }
    for (const { x, y, h: high, rot, s, ha, va, run, stretch } of batch.texts) {
      // its place may be its middle, or its upper edge
      const wide = run ?? s.length * high * 0.9 * stretch;
      const [along, up] = [(-wide * ha) / 2, [0, 0, -high / 2, -high][va] ?? 0];
      const [c, sn] = [Math.cos(rot), Math.sin(rot)];
      texts.push({ s, x: px(x + along * c - up * sn), y: py(y + along * sn + up * c), h: Math.round(high * k * CAPITALS), w: Math.round(wide * k), rot: Math.round(rot * 1e4) / 1e4 });
    }
  }
  if (!count) return null;
  const middle = (a: number, b: number) => ((a + b) / 2) * mmPerUnit;
  return { drawing: { w: Math.max(1, w), h: Math.max(1, h), layers: [...groups.values()].filter(({ segs }) => segs.length), texts }, x: middle(bounds.minX, bounds.maxX), y: middle(bounds.minY, bounds.maxY), left };
}

/// The part of a line that lies in a rectangle, or null.
function within({ minX, minY, maxX, maxY }: Bounds, x: number, y: number, toX: number, toY: number): [number, number, number, number] | null {
  const [dx, dy] = [toX - x, toY - y];
  let [from, to] = [0, 1];
  for (const [d, room] of [[-dx, x - minX], [dx, maxX - x], [-dy, y - minY], [dy, maxY - y]]) {
    if (d < 0) from = Math.max(from, room / d);
    else if (d > 0) to = Math.min(to, room / d);
    else if (room < 0) return null;
  }
  return from <= to ? [x + dx * from, y + dy * from, x + dx * to, y + dy * to] : null;
}

const CAPITALS = 1.4; // the size of a font by the height of its capitals
export const MM_PER_PIXEL = PIXEL;
