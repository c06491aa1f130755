/// The walls that a drawing or picture under the plan shows, where it lies.

import { findWalls, roomLabels, type FoundPlan, type PageText, type RoomLabel } from '../../engines/tracing';
import { penOf, type PackedDrawing } from './drawings';
import { matrix, type StoredPicture } from './pictures';
import { linesInPlan, type Matrix } from './shown-drawing';

export type ShownPicture = { drawing: PackedDrawing } | { light: ImageBitmap };

export interface ReadPlan {
  plan: FoundPlan;
  labels: RoomLabel[];
  turn: number; // degrees by which a scan was found to be turned
}

export async function readPlan(picture: StoredPicture, shown: ShownPicture): Promise<ReadPlan> {
  if (!('drawing' in shown)) throw new Error('not yet');
  const { drawing } = shown;
  const m = matrix(picture);
  // what is dashed lies above or below the plan
  const off = [...picture.layersOff, ...drawing.layers.flatMap(({ key, pen }) => (penOf(pen).dashed ? [key] : []))];
  const texts = textsInPlan(drawing, m, picture.angle);
  return { plan: findWalls({ segs: linesInPlan(drawing, m, off), texts }), labels: roomLabels(texts), turn: 0 };
}

function textsInPlan({ texts }: PackedDrawing, [a, b, c, d, e, f]: Matrix, angle: number): PageText[] {
  const k = Math.hypot(a, b);
  return texts.map(({ s, x, y, h, w, rot }) => ({ s, x: a * x + c * y + e, y: b * x + d * y + f, h: h * k, w: w * k, rot: rot + (angle * Math.PI) / 180 }));
}
