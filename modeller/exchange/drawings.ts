/// A CAD drawing as a plan to model on: its lines lie on the ground, each layer a group of its own, and its texts stand
/// at their places, as labels or as letters. Its lengths are dimensions of the model.

import { Refusal } from '../../base/refusal';
import type { Point } from '../../base/plane';
import type { Entity } from '../../formats/dwg/entities';
import type { Space } from '../../shell/drawing/compiled';
import { type Def, eAdd, vAdd } from '../geometry/def';
import type { Item } from '../geometry/selection';
import { add, dot, ident, sub, type Vec3 } from '../geometry/vec';
import { LONGEST_TEXT, type Model } from '../model/model';
import { cleanText } from '../model/stored';
import { drawBands, drawStrokes, strokesOf } from './letters';

export type TextAs = 'lines' | 'faces' | 'labels' | 'leave';

/// Metres in the units that drawings name.
const METRES_OF: Readonly<Record<number, number>> = { 1: 0.0254, 2: 0.3048, 3: 1609.344, 4: 0.001, 5: 0.01, 6: 1, 7: 1000, 10: 0.9144, 14: 0.1 };
const MOST_LINES = 200_000;
const MOST_TEXTS = 300;
const INK = '#34404e'; // of letters that a drawing leaves to its paper
const FAR = 10_000; // m from the origin, where lengths lose their fineness

export interface ReadDrawing {
  space: Space;
  off: ReadonlySet<string>; // layers that the drawing doesn't show
  metres: number | null; // in its unit, when it names one
}

export async function readDrawing(name: string, bytes: Uint8Array): Promise<ReadDrawing> {
  const [{ BinaryDxf, readDrawingModel }, { compileDrawing }] = await Promise.all([import('../../shell/drawing/read/read-drawing'), import('../../shell/drawing/compile')]);
  try {
    const model = await readDrawingModel(bytes, /\.dxf$/i.test(name) ? 'dxf' : 'dwg');
    const { spaces: [space], layers } = compileDrawing(model);
    return { space, off: new Set(layers.filter((layer) => layer.off).map((layer) => layer.name)), metres: METRES_OF[Number(model.header.INSUNITS)] ?? null };
  } catch (error) {
    throw new Refusal(error instanceof BinaryDxf ? 'm3d.io.binary_dxf' : 'm3d.io.unread');
  }
}

interface Measured {
  a: Point;
  b: Point;
  d: Point; // on the dimension's line
}

/// What a dimension of a length measures, along its own direction. One whose words were typed stays as it is drawn.
function measuredBy(entity: Entity): Measured | null {
  if ((entity.type !== 'DIMENSION_LINEAR' && entity.type !== 'DIMENSION_ALIGNED') || !entity.xline1 || !entity.xline2 || !entity.defPoint || !/^(<>)?$/.test(entity.text)) return null;
  const { xline1: p, xline2: q, defPoint: d } = entity;
  let [x, y] = [q.x - p.x, q.y - p.y];
  if (entity.type === 'DIMENSION_LINEAR') {
    const [u, v] = [Math.cos(entity.angle ?? 0), Math.sin(entity.angle ?? 0)];
    const along = x * u + y * v;
    [x, y] = [u * along, v * along];
  }
  return Math.hypot(x, y) > 1e-9 ? { a: [p.x, p.y], b: [p.x + x, p.y + y], d: [d.x, d.y] } : null;
}

export interface AddedDrawing {
  item: Item;
  moved: boolean; // it lay far away, and begins at the origin now
  textsLeft: number; // there were too many
}

export const hasTexts = ({ space, off }: ReadDrawing): boolean => space.batches.some(({ layer, texts }) => !off.has(layer) && texts.length > 0);

export function addDrawing(model: Model, { space, off }: ReadDrawing, name: string, metres: number, textAs: TextAs = 'labels'): AddedDrawing {
  const batches = space.batches.filter(({ layer }) => !off.has(layer));
  // the strokes of a hatch and the marks of points are no lines to build on
  const measured = new Map(space.entities.flatMap((entity): [Entity, Measured][] => {
    const found = off.has(entity.layer) ? null : measuredBy(entity);
    return found ? [[entity, found]] : [];
  }));
  if (measured.size > MOST_TEXTS) measured.clear(); // as lines they cost nothing
  const isDrawn = (entity: Entity | undefined) => !entity || (!/^(HATCH|POINT)$/.test(entity.type) && !measured.has(entity));
  const drawn = batches.flatMap(({ layer, lines, lineOf }) => lines.flatMap((points, i) => (isDrawn(space.entities[lineOf[i]]) ? [{ layer, points }] : [])));
  const count = drawn.reduce((sum, { points }) => sum + points.length / 2 - 1, 0);
  if (!count) throw new Refusal('m3d.io.empty');
  if (count > MOST_LINES) throw new Refusal('m3d.io.too_many_lines', { n: MOST_LINES });
  const { minX, minY } = space.bounds;
  const moved = Math.hypot(minX, minY) * metres > FAR;
  const [x0, y0] = moved ? [minX, minY] : [0, 0];
  const at = (x: number, y: number): Vec3 => [(x - x0) * metres, (y - y0) * metres, 0];

  const whole = model.newDef('group');
  const layers = new Map<string, { def: Def; corners: Map<string, number> }>();
  const layerOf = (layer: string) => {
    const def = model.newDef('group');
    whole.insts.set(whole.next++, { def: def.id, m: ident(), name: cleanText(layer) || '0' });
    return { def, corners: new Map<string, number>() };
  };
  for (const { layer, points } of drawn) {
    const known = layers.get(layer) ?? layerOf(layer);
    layers.set(layer, known);
    const { def, corners } = known;
    let last: number | null = null;
    for (let i = 0; i + 1 < points.length; i += 2) {
      const p = at(points[i], points[i + 1]);
      const key = `${Math.round(p[0] * 1e5)},${Math.round(p[1] * 1e5)}`;
      const v = corners.get(key) ?? vAdd(def, p);
      corners.set(key, v);
      if (last !== null) eAdd(def, last, v);
      last = v;
    }
  }
  const id = model.root.next++;
  model.root.insts.set(id, { def: whole.id, m: ident(), ...(cleanText(name) && { name: cleanText(name) }) });

  for (const { a, b, d } of measured.values()) {
    const [from, to, line] = [a, b, d].map(([x, y]) => at(x, y));
    const way = sub(to, from);
    const foot = add(from, way, dot(sub(line, from), way) / dot(way, way));
    model.dims.set(model.nextId++, { a: { p: from }, b: { p: to }, off: sub(line, foot) });
  }
  let textsLeft = 0;
  if (textAs === 'lines' || textAs === 'faces') {
    let left = MOST_LINES - count;
    for (const { layer, color, texts, textOf } of batches) {
      for (const [i, text] of texts.entries()) {
        const entity = space.entities[textOf[i]];
        if (!isDrawn(entity) || !text.s.trim()) continue;
        const strokes = strokesOf(text, 'oblique' in entity ? entity.oblique : 0);
        if (left <= 0) {
          textsLeft++;
          continue;
        }
        const known = layers.get(layer) ?? layerOf(layer);
        layers.set(layer, known);
        left -= textAs === 'lines' ? drawStrokes(known.def, strokes, at) : drawBands(known.def, strokes, text.h, at, color.startsWith('#') ? color : INK);
      }
    }
  } else if (textAs === 'labels') {
    const texts = batches.flatMap((batch) => batch.texts.filter((_, i) => isDrawn(space.entities[batch.textOf[i]]))).flatMap(({ x, y, s }) => (cleanText(s) ? [{ p: at(x, y), text: cleanText(s, LONGEST_TEXT) }] : []));
    for (const { p, text } of texts.slice(0, MOST_TEXTS)) model.dims.set(model.nextId++, { a: { p }, b: { p }, off: [0, 0, 0], text });
    textsLeft = Math.max(0, texts.length - MOST_TEXTS);
  }
  return { item: { t: 'i', id }, moved, textsLeft };
}
