/// A drawing on paper being made: lines, areas and hatches of a view are added to a list in the order in which they lie
/// over one another.

import { overlay } from '../../../base/overlay';
import { polygonArea, type Point } from '../../../base/plane';
import type { DrawItem, PagePoint, TextItem } from '../../../formats/pdf/draw-list';
import { textWidth } from '../../../formats/pdf/text';
import { hatchStrokes } from '../../annotation/drafting/patterns';
import { tracePolygon } from '../../plan/canvas/paths';
import type { SceneHand, Tracer } from '../../plan/scene/scene';
import { tinted, type Ink } from './pens';
import { Strokes, type Place } from './strokes';

/// The layers of drawings in CAD files, by the keys of their names.
export const CAD_LAYERS = ['walls', 'hatch', 'slabs', 'openings', 'stairs', 'furniture', 'below', 'above', 'rooms', 'dimensions', 'notes', 'drafting', 'marks', 'grid', 'levels', 'cut', 'view', 'table', 'titles', 'sheet'] as const;
export type CadLayer = (typeof CAD_LAYERS)[number];
export const isCadLayer = (name: string): name is CadLayer => CAD_LAYERS.some((each) => each === name);

const PATTERN_GAP = 150; // mm between the lines of the patterns at their own scale
const SNAP = 0.05; // mm: parts whose faces lie this close together touch
const RULED = [{ wMul: 1, alpha: 1 }];

export class Sketch {
  readonly items: DrawItem[] = [];

  constructor(
    readonly place: Place,
    private readonly hand?: SceneHand,
    readonly cad = false, // hatches stay whole
  ) {}

  /// Puts what is drawn meanwhile on a layer, unless it asks for one itself.
  on(layer: CadLayer, draw: () => void): void {
    const from = this.items.length;
    draw();
    for (let i = from; i < this.items.length; i++) this.items[i].layer ??= layer;
  }

  /// Lines that are traced in the view's millimetres. A hand that draws the view draws them, too.
  line(trace: (path: Tracer) => void, { w, g, color, dash }: Ink): void {
    for (const [pass, { wMul, alpha }] of (this.hand?.passes ?? RULED).entries()) {
      const strokes = new Strokes(this.place);
      trace(this.hand ? this.hand.tracer(strokes as unknown as Path2D, pass, 0, 0) : strokes); // a hand only draws into it
      for (const pts of strokes.lines) {
        if (pts.length > 1) this.items.push({ t: 'line', pts, w: w * wMul, g: 1 - alpha * (1 - g), ...(color && { color: alpha < 1 ? tinted(color, alpha) : color }), ...(dash && { dash }) });
      }
    }
  }

  /// An outline with its holes.
  area(rings: readonly (readonly Point[])[], fill: { g?: number; color?: string }): void {
    const polys = rings.filter((ring) => ring.length > 2).map((ring) => ring.map(this.place.at));
    if (polys.length) this.items.push({ t: 'fill', polys, ...fill });
  }

  /// Parallel lines over an area, a distance on paper apart. They run on from one area to the next.
  hatch(rings: readonly (readonly Point[])[], pattern: 'diagonal' | 'cross', gap: number, { w, g, color }: Ink): void {
    const polys = rings.map((ring) => ring.map((p): Point => [...this.place.at(p)]));
    if (this.cad) return void this.items.push({ t: 'fill', polys, g, ...(color && { color }), hatch: { cross: pattern === 'cross', gap } });
    const segs = hatchStrokes(polys, pattern, gap / PATTERN_GAP);
    for (let i = 0; i < segs.length; i += 4) this.items.push({ t: 'line', pts: [[segs[i], segs[i + 1]], [segs[i + 2], segs[i + 3]]], w, g, ...(color && { color }) });
  }

  outline(rings: readonly (readonly Point[])[], ink: Ink): void {
    this.line((path) => rings.forEach((ring) => tracePolygon(path, ring, 0, 0)), ink);
  }

  text(item: Omit<TextItem, 't'>): void {
    this.items.push({ t: 'text', ...item });
  }
}

/// Polygons that touch as one area each, with its holes, so that no line runs where they meet.
export function joined(polygons: readonly (readonly Point[])[]): Point[][][] {
  const real = polygons.filter((polygon) => polygon.length > 2 && Math.abs(polygonArea(polygon)) > 1);
  if (!real.length) return [];
  const regions = overlay({ layers: [real], lines: [], snap: SNAP }, (covered) => (covered ? 1 : 0));
  return regions.flatMap(({ kind, poly, holes }) => (kind === 1 ? [[poly, ...holes]] : []));
}

// Text

const CAPITAL = 0.718; // how much of a font's size its capitals are high
const POINT = 25.4 / 72; // mm

const BOLD = 1.04; // the bold font runs a little further than its measure says

/// The size in points that makes capitals so many millimetres high.
export const pointsFor = (capital: number): number => capital / CAPITAL / POINT;
export const capitalOf = (size: number): number => size * POINT * CAPITAL;
/// How far a text runs on paper, in mm.
export const runOf = (text: string, size: number, bold = false): number => textWidth(text, size * POINT, bold) * (bold ? BOLD : 1);

/// The text, cut off where there is no room for all of it.
export function clipped(text: string, size: number, width: number, bold = false): string {
  if (runOf(text, size, bold) <= width) return text;
  let most = text.length - 1;
  while (most > 0 && runOf(`${text.slice(0, most).trimEnd()}…`, size, bold) > width) most--;
  return most > 0 ? `${text.slice(0, most).trimEnd()}…` : '';
}

/// A place on paper from another one.
export const shifted = ([x, y]: PagePoint, dx: number, dy: number): PagePoint => [x + dx, y + dy];
