/// How drafting items stand in the file, so that other programs show them: lines as polylines, arcs and circles as such,
/// areas with a fill. An item's shape is also where its geometry is read from.

import type { Point } from '../../../base/plane';
import type { ModelWriter } from '../../write/writer';
import type { DraftingSpec } from './items';
import { patternOf, type LineFamily } from './patterns';

/// The geometry of an item, plan millimetres.
export interface Drawn {
  /**
   * For closed outlines read back with a repeated first point, that last point is left out.
   * Circles and arcs leave the list empty.
   */
  pts: Point[];
  closed: boolean;
  holes: Point[][];
  curves: Point[][]; // all lines of a placed piece
  center?: Point;
  radius?: number;
  a0?: number; // degrees
  a1?: number;
}

const MASK = 'Orvane drafting: mask';
const WHITE = [1, 1, 1];
const BLACK = [0, 0, 0];
/**
 * Ends of a line that lie nearer than this count as one point, which makes the line closed.
 */
const SAME = 1e-6; // mm

/// Gives an element the shape of its item. `curves` are the lines of a placed piece.
export function writeDrawn(w: ModelWriter, id: number, spec: DraftingSpec, curves: readonly (readonly Point[])[] = []): void {
  // The first ring is the outer boundary and the rest are holes. Without holes the inner
  // boundaries are written as null, not as an empty list.
  if (spec.kind === 'hatch' || spec.kind === 'mask') {
    const rings = [spec.pts, ...(spec.holes ?? [])].map((ring) => w.H(w.polyline2(ring, true)));
    const area = w.make('IFCANNOTATIONFILLAREA', rings[0], rings.length > 1 ? rings.slice(1) : null);
    w.styleItem(area, spec.kind === 'mask' ? fillStyle(w, MASK, () => [colour(w, WHITE)]) : hatchStyle(w, spec.pattern, spec.scale));
    return w.setShape(id, [w.rep('annotation', 'Annotation', 'Annotation2D', [area])]);
  }
  // Lines of a piece with fewer than two points are dropped here. If none remain, the element gets
  // an empty shape below.
  const items =
    spec.kind === 'lines' ? [w.polyline2(spec.pts, spec.closed)]
    : spec.kind === 'piece' ? curves.filter((curve) => curve.length > 1).map((curve) => w.polyline2(curve))
    : [spec.kind === 'circle' ? circle(w, spec.center, spec.radius) : arc(w, spec)];
  w.setShape(id, items.length ? [w.rep('annotation', 'Annotation', 'GeometricCurveSet', [w.make('IFCGEOMETRICCURVESET', items.map((item) => w.H(item)))])] : []);
}

const circle = (w: ModelWriter, [x, y]: Point, radius: number): number =>
  w.make('IFCCIRCLE', w.H(w.make('IFCAXIS2PLACEMENT2D', w.H(w.point2mm(x, y)), null)), w.round(w.u(radius)));

function arc(w: ModelWriter, { center, radius, a0, a1 }: Extract<DraftingSpec, { kind: 'arc' }>): number {
  const at = (degrees: number) => w.T('IFCPARAMETERVALUE', w.round((degrees * Math.PI) / 180 / w.read.angleUnit, 9));
  // An end beyond a full turn is brought back: 350 to 370 is written as 350 to 10, and `readArc`
  // adds the 360 again. An arc of 360 degrees or more is left as it is, since 90 to 450 would
  // otherwise end where it starts.
  const end = a1 > 360 && a1 - a0 < 360 ? a1 - 360 : a1;
  return w.make('IFCTRIMMEDCURVE', w.H(circle(w, center, radius)), [at(a0)], [at(end)], true, w.E('PARAMETER'));
}

// Fills. They are shared, and found again by their names

const colour = (w: ModelWriter, [r, g, b]: readonly number[]): number => w.make('IFCCOLOURRGB', null, r, g, b);

/**
 * `fills` is called only when no style has this name, so a known style leaves no spare colours or
 * pens in the file. A style found by name is used with whatever it contains.
 */
function fillStyle(w: ModelWriter, name: string, fills: () => number[]): number {
  const [known] = w.index.withText('IFCFILLAREASTYLE', 'Name', name);
  return known ?? w.make('IFCFILLAREASTYLE', w.L(name), fills().map((id) => w.H(id)), ...(w.v4 ? [null] : []));
}

function hatchStyle(w: ModelWriter, pattern: string, scale: number): number {
  const lines: readonly LineFamily[] = patternOf(pattern).lines;
  // The scale is part of the name, so hatches share a style only when pattern and scale agree to
  // three decimals.
  return fillStyle(w, `Orvane drafting: ${pattern} ${w.round(scale, 3)}`, () => {
    // A pattern without lines becomes a plain fill, black for "solid" and white for the others.
    if (!lines.length) return [colour(w, pattern === 'solid' ? BLACK : WHITE)];
    const pen = w.make('IFCCURVESTYLE', null, null, null, w.H(colour(w, BLACK)), ...(w.v4 ? [null] : []));
    // Each family gives one hatching for offset 0 and one more for each offset in its group, all
    // with the same angle and gap.
    return lines.flatMap(({ angle, gap, group = [] }) =>
      [0, ...group].map((off) => {
        const turn = (angle * Math.PI) / 180;
        // The offset runs at right angles to the lines: at angle 0, an offset of 2 and a scale of
        // 10 start the lines at (0, 20), at angle 90 at (-20, 0).
        const start = off ? w.H(w.point2mm(-Math.sin(turn) * off * scale, Math.cos(turn) * off * scale)) : null;
        return w.make('IFCFILLAREASTYLEHATCHING', w.H(pen), w.T('IFCPOSITIVELENGTHMEASURE', w.round(w.u(gap * scale))), null, start, w.round(turn / w.read.angleUnit, 9));
      }),
    );
  });
}

// Reading

export function readDrawn(w: ModelWriter, id: number): Drawn {
  const { read } = w;
  const drawn: Drawn = { pts: [], closed: false, holes: [], curves: [] };
  // A curve set is replaced by its elements, so that the loop sees single lines, arcs and areas.
  const items = w.bodyItemsOf(id).flatMap((item) => (w.file.type(item) === 'IFCGEOMETRICCURVESET' ? read.refs(read.a(item, 'Elements')) : [item]));
  for (const item of items) {
    const type = w.file.type(item);
    if (type === 'IFCANNOTATIONFILLAREA') {
      drawn.pts = ringOf(w, read.r(item, 'OuterBoundary'));
      drawn.holes = read.refs(read.a(item, 'InnerBoundaries')).map((inner) => ringOf(w, inner));
      drawn.closed = true;
    } else if (type === 'IFCCIRCLE' || type === 'IFCTRIMMEDCURVE') Object.assign(drawn, readArc(w, item));
    else {
      const points = pointsOf(w, item);
      drawn.curves.push(points);
      // All lines are kept in `curves`, but the outline comes from the first one that has points.
      if (drawn.pts.length) continue;
      drawn.closed = meets(points);
      drawn.pts = drawn.closed ? points.slice(0, -1) : points;
    }
  }
  return drawn;
}

const pointsOf = (w: ModelWriter, curve: number | undefined): Point[] => w.read.curve(curve).map(([x, y]): Point => [x * w.unitMm, y * w.unitMm]);
/**
 * More than three points are asked for because a closed triangle has four, the first one repeated.
 */
const meets = (points: readonly Point[]) => points.length > 3 && Math.hypot(points[0][0] - points.at(-1)![0], points[0][1] - points.at(-1)![1]) < SAME;

function ringOf(w: ModelWriter, curve: number | undefined): Point[] {
  const points = pointsOf(w, curve);
  return meets(points) ? points.slice(0, -1) : points;
}

function readArc(w: ModelWriter, item: number): Partial<Drawn> {
  const { read } = w;
  const trimmed = w.file.type(item) === 'IFCTRIMMEDCURVE';
  const basis = trimmed ? read.r(item, 'BasisCurve') : item;
  const [x, y] = read.point(read.r(read.r(basis, 'Position'), 'Location'));
  const at = (name: string) => {
    const trim = read.a(item, name);
    return ((read.num(Array.isArray(trim) ? trim[0] : trim, 0) * read.angleUnit) * 180) / Math.PI;
  };
  const [a0, end] = trimmed ? [at('Trim1'), at('Trim2')] : [0, 360];
  // The end is kept above the start, so a stored 350 to 10 is read as 350 to 370.
  const a1 = end > a0 ? end : end + 360;
  return { center: [x * w.unitMm, y * w.unitMm], radius: read.num(read.a(basis, 'Radius'), 0) * w.unitMm, a0: clean(a0), a1: clean(a1) };
}

/// Degrees that went through radians.
const clean = (degrees: number): number => Math.round(degrees * 1e6) / 1e6;
