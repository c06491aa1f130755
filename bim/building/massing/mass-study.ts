/// Massing options for a room programme on a plot: a box for each number of floors, as wide and deep as the plot allows.

import { angleOf, distance, polygonArea, sub, turned, type Point, type Polygon } from '../../../base/plane';
import { FLOOR_HEIGHT } from './mass-faces';
import { programTotals, rectFits, studyOf, type ProgramTotals, type StackedFloor } from './program';

export interface MassingInput {
  program: unknown;
  envelope: Polygon; // mm
  floorHeight?: number; // mm
  heightCap?: number; // mm; 0 for none
  efficiency?: number;
}

export interface MassingOption {
  key: string;
  floors: number;
  height: number; // mm
  footprint_m2: number;
  gross_m2: number;
  surplus_m2: number; // beyond what the programme needs
  coverage: number; // part of the plot
  fits: boolean;
  pts: Point[]; // empty when it finds no place on the plot
  stack: StackedFloor[];
  tooHigh: boolean;
}

const MOST_FLOORS = 12;
const DEPTHS = [12, 11, 13, 10, 14, 9, 15, 16, 18, 20, 8, 7, 6, 25, 30, 40, 60]; // m, the liked ones first

export function massingOptions({ program, envelope, floorHeight = FLOOR_HEIGHT, heightCap = 0, efficiency }: MassingInput): { totals: ProgramTotals; options: MassingOption[] } {
  const totals = programTotals(program, { efficiency });
  const plot = Math.abs(polygonArea(envelope)) / 1e6;
  const options = Array.from({ length: totals.rows.length ? Math.min(MOST_FLOORS, totals.rooms) : 0 }, (_, at): MassingOption => {
    const floors = at + 1;
    const { footprint_m2, stack } = studyOf(totals.rows, floors, totals.efficiency);
    const pts = placeBox(envelope, footprint_m2 * 1e6);
    const height = floors * floorHeight;
    const tooHigh = heightCap > 0 && height > heightCap;
    const gross_m2 = footprint_m2 * floors;
    return { key: `${floors}-floors`, floors, height, footprint_m2, gross_m2, surplus_m2: Math.max(0, gross_m2 - totals.gross), coverage: plot ? footprint_m2 / plot : 0, fits: pts.length > 0 && !tooHigh, pts, stack, tooHigh };
  });
  return { totals, options };
}

/// A rectangle of an area inside a plot, along its longest side.
function placeBox(envelope: Polygon, area: number): Point[] {
  const sides = envelope.map((a, i) => [a, envelope[(i + 1) % envelope.length]] as const);
  const [a, b] = sides.reduce((longest, side) => (distance(...side) > distance(...longest) ? side : longest));
  const angle = angleOf(sub(b, a));
  const own = envelope.map((p) => turned(p, -angle));
  const range = (axis: 0 | 1) => [Math.min(...own.map((p) => p[axis])), Math.max(...own.map((p) => p[axis]))];
  const [[x0, x1], [y0, y1]] = [range(0), range(1)];
  for (const metres of DEPTHS) {
    const depth = Math.min(metres * 1000, y1 - y0);
    const width = area / depth;
    if (width > x1 - x0 + 1) continue;
    for (const [u, v] of [[0.5, 0.5], [0, 0], [1, 0], [0, 1], [1, 1]]) {
      const [x, y] = turned([x0 + width / 2 + u * (x1 - x0 - width), y0 + depth / 2 + v * (y1 - y0 - depth)], angle);
      const found = rectFits(envelope, x, y, width, depth, angle);
      if (found) return found;
    }
  }
  return [];
}
