/// What the elevation of a room says of itself: the marks of the doors and windows in its walls, and the numbers of what
/// stands in front of them. They are worked out anew for each picture.

import { dot, left, mix, sub, unit, type Point } from '../../../base/plane';
import { textWidth } from '../../../formats/pdf/text';
import type { DisplayUnit } from '../../core/units';
import { invert } from '../../ifc/geometry/math';
import type { SceneSymbol } from '../../plan/scene/scene';
import type { ViewFrame } from '../../views/drawings/view-frame';
import type { Opening, Wall } from '../../walls/wall';
import type { ModelWriter } from '../../write/writer';
import { planContext } from '../notes/plan-context';
import { framePoints, readTagStyles, secondText, type Shape } from './tag-styles';

const CAPITAL = 0.72; // of a font's size
const LEADING = 1.9; // of capitals
const PAD = 0.75; // round the text, of capitals
const OBLIQUE = 0.5; // a wall that is seen from further aside shows no marks
const HEIGHT = 900; // mm of an item that doesn't say its own

interface Seen {
  walls: readonly Wall[];
  openings: readonly Opening[];
  elevationOf(storey: number): number;
}

/// `height` is that of capitals, in mm of the view. Only views of a room's wall have marks of their own.
export function marksInView(w: ModelWriter, frame: ViewFrame, { walls, openings, elevationOf }: Seen, height: number, units: DisplayUnit): SceneSymbol[] {
  const { line, right, dir, o, base, depth } = frame;
  if (!line?.title) return [];
  const styles = readTagStyles(w);
  const known = new Map(walls.map((wall) => [wall.id, wall]));
  const from = dot(o, dir);
  const { propOf } = planContext(w, line.storey ?? 0, { walls, openings });
  const within = (p: Point, thick = 0) => dot(p, dir) >= from && dot(p, dir) - thick <= from + depth;
  const inWalls = openings.flatMap((opening): SceneSymbol[] => {
    const wall = known.get(opening.wall);
    const u = wall && !wall.bulge ? unit(sub(wall.b, wall.a)) : null;
    if (!wall || !u || wall.storey !== line.storey || Math.abs(dot(left(u), dir)) < OBLIQUE) return [];
    const at = mix(wall.a, wall.b, (opening.offset + opening.width / 2) / wall.len);
    const texts = [opening.mark, secondText(opening, styles[opening.kind], (path) => propOf(opening.id, path), units)].filter(Boolean);
    const y = elevationOf(wall.storey) - base + opening.sill + opening.height / 2;
    return within(at, wall.t) && texts.length ? [markOf(`mark ${opening.guid}`, [dot(at, right), y], texts, styles[opening.kind].shape, height)] : [];
  });
  const toStorey = line.storey === null ? null : invert(w.storeyWorld(line.storey));
  const items = w.placements().flatMap(({ guid, storey, x, y, z, itemNumber, equipment }): SceneSymbol[] => {
    if (!itemNumber || !toStorey || storey !== line.storey) return [];
    const p: Point = [toStorey[0] * x + toStorey[4] * y + toStorey[12], toStorey[1] * x + toStorey[5] * y + toStorey[13]];
    const high = Number(equipment.Height) * w.unitMm || HEIGHT;
    return within(p) ? [markOf(`mark ${guid}`, [dot(p, right), z + high / 2], [itemNumber], 'box', height)] : [];
  });
  return [...inWalls, ...items];
}

function markOf(key: string, at: Point, texts: readonly string[], shape: Shape, height: number): SceneSymbol {
  const size = height / CAPITAL;
  const w = Math.max(...texts.map((text) => textWidth(text, size))) / 2 + (shape === 'box' ? PAD : 0.3) * height;
  const h = ((texts.length - 1) * LEADING * height + height) / 2 + (shape === 'circle' ? 0.4 : PAD) * height;
  const outline = framePoints(shape, at, w, h);
  return {
    key,
    mark: 'tag',
    ...(outline && { fills: [outline.slice(0, -1)], thin: [outline.slice(1).flatMap((p, i) => [...outline[i], ...p])] }),
    texts: texts.map((text, i) => ({ at: [at[0], at[1] + ((texts.length - 1) / 2 - i) * LEADING * height], text, size })),
  };
}
