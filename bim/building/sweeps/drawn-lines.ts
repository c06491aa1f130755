/// Closed lines of the model that a profile can be taken from: those of annotations, and the outline of a sketched
/// element that somebody picked.

import { distance, type Point } from '../../../base/plane';
import type { ModelWriter } from '../../write/writer';
import { bodyOutline } from '../../write/elements';

const CURVES = new Set(['IFCPOLYLINE', 'IFCINDEXEDPOLYCURVE', 'IFCCOMPOSITECURVE', 'IFCTRIMMEDCURVE', 'IFCCIRCLE', 'IFCELLIPSE']);
const MEET = 0.5; // mm

/// The first closed line among some elements, else among all annotations, in mm.
export function closedLine(w: ModelWriter, picked: readonly number[]): Point[] | null {
  for (const id of picked) {
    const line = lineOf(w, id) ?? bodyOutline(w, id);
    if (line.length >= 3) return line;
  }
  for (const id of w.index.ofType('IFCANNOTATION')) {
    const line = lineOf(w, id);
    if (line) return line;
  }
  return null;
}

function lineOf(w: ModelWriter, id: number): Point[] | null {
  const items = w.bodyItemsOf(id).flatMap((item) => (/^IFCGEOMETRIC(CURVE)?SET$/.test(w.file.type(item) ?? '') ? w.read.refs(w.read.a(item, 'Elements')) : [item]));
  for (const item of items) {
    if (!CURVES.has(w.file.type(item) ?? '')) continue;
    const points = w.read.curve(item).map(([x, y]): Point => [x * w.unitMm, y * w.unitMm]);
    if (points.length > 3 && distance(points[0], points[points.length - 1]) < MEET) return points.slice(0, -1);
  }
  return null;
}
