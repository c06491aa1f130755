/// Plan symbols that are drawn rather than built: of plumbing, fire safety and drawing. Each is told in its own axes, in
/// mm: x out of the wall from its face and y along it, or round the middle of what stands free.

import type { Point } from '../../../base/plane';
import { ADJUSTABLE, adjusted, BLOCKS, blockOf } from './adjustable';

export interface PlanDrawing {
  lines: readonly (readonly Point[])[]; // polylines
  /**
   * Without from and to it is a full circle.
   */
  arcs?: readonly (readonly [x: number, y: number, r: number, from?: number, to?: number])[]; // degrees
  text?: string; // in its middle
  wall?: true; // it is fixed to a wall where one is near
  /**
   * Serves for picking, for the middle where text goes and for placing the tag. The sets below
   * give it by hand, so it has to follow when their lines or arcs change.
   */
  box: readonly [x0: number, y0: number, x1: number, y1: number];
}

/**
 * The first corner is repeated to close the outline, which makes five points; symbolPicture takes
 * the first four of them as the pick area.
 */
const box = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1], [x0, y0]];
/**
 * An ellipse within the given corners. Steps are 11.25 degrees, and the 33rd point falls on the
 * first to close it.
 */
const round = (x0: number, y0: number, x1: number, y1: number): Point[] =>
  Array.from({ length: 33 }, (_, i): Point => {
    const a = (i * Math.PI) / 16;
    // For the bowl of the wc, from 170, -180 to 620, 180, the middle is 395, 0 and the half widths
    // are 225 and 180, so the path starts at 620, 0.
    return [(x0 + x1) / 2 + ((x1 - x0) / 2) * Math.cos(a), (y0 + y1) / 2 + ((y1 - y0) / 2) * Math.sin(a)];
  });
/**
 * The hydrant takes text and box from this and puts a circle of radius 150 in place of the square.
 */
const sign = (text: string): PlanDrawing => ({ lines: [box(-150, -150, 150, 150)], text, box: [-150, -150, 150, 150] });

/**
 * Set and key are what the model stores, and they build the label's translation key, so renaming
 * one leaves placed symbols with the unknown picture. Order counts as well: the tool starts with
 * the first set and its first symbol. What has wall: true is drawn with its back at x = 0, because
 * that is where the wall's face will be. The satisfies clause checks each drawing and still keeps
 * the exact names for the type.
 */
export const SYMBOL_SETS = {
  plumbing: {
    wc: { wall: true, lines: [box(0, -190, 180, 190), round(170, -180, 620, 180)], box: [0, -190, 620, 190] },
    basin: { wall: true, lines: [box(0, -300, 460, 300), round(90, -230, 410, 230)], arcs: [[50, 0, 22]], box: [0, -300, 460, 300] },
    shower: { wall: true, lines: [box(0, -450, 900, 450), [[0, -450], [900, 450]], [[0, 450], [900, -450]]], arcs: [[450, 0, 45]], box: [0, -450, 900, 450] },
    bath: { wall: true, lines: [box(0, -850, 750, 850), [[90, -700], [90, 600], [200, 760], [550, 760], [660, 600], [660, -700], [560, -780], [190, -780], [90, -700]]], arcs: [[375, -650, 30]], box: [0, -850, 750, 850] },
    sink: { wall: true, lines: [box(0, -500, 500, 500), box(70, -440, 430, 20), [[90, 100], [410, 100]], [[90, 190], [410, 190]], [[90, 280], [410, 280]], [[90, 370], [410, 370]]], arcs: [[250, -210, 35]], box: [0, -500, 500, 500] },
    washer: { wall: true, lines: [box(0, -300, 600, 300), [[0, -300], [600, 300]]], text: 'WM', box: [0, -300, 600, 300] },
    drain: { lines: [box(-75, -75, 75, 75), [[-75, -75], [75, 75]], [[-75, 75], [75, -75]]], arcs: [[0, 0, 75]], box: [-75, -75, 75, 75] },
    tap: { wall: true, lines: [[[0, 0], [120, 0], [120, -60]], [[60, -45], [60, 45]]], box: [0, -70, 130, 70] },
    urinal: { wall: true, lines: [[[0, -170], [0, 170], [90, 170], [250, 90], [320, 0], [250, -90], [90, -170], [0, -170]]], arcs: [[150, 0, 25]], box: [0, -170, 320, 170] },
    bidet: { wall: true, lines: [round(0, -180, 560, 180), round(90, -120, 470, 120)], arcs: [[60, 0, 16]], box: [0, -180, 560, 180] },
    basins: { wall: true, lines: [box(0, -600, 500, 600), round(90, -510, 420, -90), round(90, 90, 420, 510)], arcs: [[50, -300, 22], [50, 300, 22]], box: [0, -600, 500, 600] },
    utility: { wall: true, lines: [box(0, -300, 500, 300), box(80, -230, 430, 230)], arcs: [[255, 0, 30]], box: [0, -300, 500, 300] },
    dishwasher: { wall: true, lines: [box(0, -300, 600, 300), [[0, 300], [600, -300]]], text: 'DW', box: [0, -300, 600, 300] },
    heater: { lines: [], arcs: [[0, 0, 270], [0, 0, 250]], text: 'WH', box: [-270, -270, 270, 270] },
    gully: { lines: [box(-150, -150, 150, 150), box(-110, -110, 110, 110), ...[-55, 0, 55].map((x): Point[] => [[x, -110], [x, 110]])], box: [-150, -150, 150, 150] },
    cleanout: { lines: [], arcs: [[0, 0, 110]], text: 'CO', box: [-110, -110, 110, 110] },
    valve: { lines: [[[-120, -70], [-120, 70], [120, -70], [120, 70], [-120, -70]]], box: [-120, -70, 120, 70] },
    meter: { lines: [box(-150, -100, 150, 100)], text: 'M', box: [-150, -100, 150, 100] },
    gas: { wall: true, lines: [[[0, 0], [80, 0]]], arcs: [[150, 0, 70]], text: 'G', box: [0, -70, 220, 70] },
    riser: { lines: [], arcs: [[0, 0, 60], [0, 0, 8]], box: [-60, -60, 60, 60] },
  },
  fire: {
    extinguisher: { wall: true, lines: [[[0, 0], [60, 0]], [[60, -110], [250, 0], [60, 110], [60, -110]]], box: [0, -110, 250, 110] },
    hose: { wall: true, lines: [box(0, -150, 220, 150), [[0, -150], [220, 150]]], box: [0, -150, 220, 150] },
    alarm: { wall: true, lines: [box(0, -90, 180, 90)], arcs: [[90, 0, 40]], box: [0, -90, 180, 90] },
    exit: { lines: [box(-250, -110, 250, 110), [[-170, 0], [150, 0]], [[70, 60], [170, 0], [70, -60]]], box: [-250, -110, 250, 110] },
    assembly: { lines: [box(-200, -200, 200, 200), [[-60, 0], [60, 0]], [[0, -60], [0, 60]], [[-170, 170], [-90, 90]], [[170, 170], [90, 90]], [[-170, -170], [-90, -90]], [[170, -170], [90, -90]]], box: [-200, -200, 200, 200] },
    hydrant: { ...sign('H'), lines: [], arcs: [[0, 0, 150]] },
  },
  drawing: {
    slope: { lines: [[[-500, 0], [500, 0]], [[360, 60], [500, 0], [360, -60]]], box: [-500, -80, 500, 80] },
    break: { lines: [[[-500, 0], [-80, 0], [-40, 150], [40, -150], [80, 0], [500, 0]]], box: [-500, -150, 500, 150] },
    centre: { lines: [[[-200, 0], [200, 0]], [[0, -200], [0, 200]]], arcs: [[0, 0, 110]], box: [-200, -200, 200, 200] },
    revision: { lines: [[[-170, -100], [170, -100], [0, 195], [-170, -100]]], box: [-170, -100, 170, 195] },
    entrance: { lines: [[[-170, -150], [170, -150], [0, 150], [-170, -150]]], box: [-170, -150, 170, 150] },
  },
} as const satisfies Record<string, Record<string, PlanDrawing>>;

export const SET_IDS = [...Object.keys(SYMBOL_SETS), ADJUSTABLE];
/**
 * An unknown set gives an empty list, inherited names such as 'toString' included.
 */
export const keysOf = (set: string): string[] => (set === ADJUSTABLE ? Object.keys(BLOCKS) : Object.hasOwn(SYMBOL_SETS, set) ? Object.keys(SYMBOL_SETS[set as keyof typeof SYMBOL_SETS]) : []);

/// A symbol that is made to measure is drawn as it comes.
export function drawingOf(set: string, key: string): PlanDrawing | null {
  const block = blockOf(set, key);
  // Empty choices give the block's defaults. A placed symbol with values of its own has to go
  // through adjusted with those instead.
  if (block) return adjusted(block, { values: {}, states: {} });
  const symbols: Record<string, PlanDrawing> | undefined = Object.hasOwn(SYMBOL_SETS, set) ? SYMBOL_SETS[set as keyof typeof SYMBOL_SETS] : undefined;
  // Null means that the symbol isn't known here. Callers then draw UNKNOWN or report it as
  // missing. The drawing is the shared entry itself, not a copy, so it must not be changed.
  return symbols && Object.hasOwn(symbols, key) ? symbols[key] : null;
}

/// What stands for a symbol that this program doesn't have.
export const UNKNOWN: PlanDrawing = { lines: [box(-150, -150, 150, 150)], text: '?', box: [-150, -150, 150, 150] };

export interface DrawnSymbol {
  /**
   * Each is a run of separate segments, four numbers apiece: x1, y1, x2, y2.
   */
  lines: number[][];
  poly: Point[]; // where it can be picked
  middle: Point;
}

/**
 * Brings a drawing from its own axes into the plan: arcs are first made into polylines, then each
 * point is turned round the origin and moved to the place. Text is left to the caller, who gets
 * the middle for it.
 */
export function symbolPicture({ lines, arcs = [], box: [x0, y0, x1, y1] }: PlanDrawing, [x, y]: Point, angle: number): DrawnSymbol {
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  // Turning comes before moving. With the place 1000, 500 and an angle of 90 degrees, the point
  // 100, 0 lands on 1000, 600.
  const put = ([u, v]: Point): Point => [x + u * c - v * s, y + u * s + v * c];
  // 25 points make 24 chords, 15 degrees each for a full circle.
  const bent = arcs.map(([cx, cy, r, from = 0, to = 360]) => Array.from({ length: 25 }, (_, i): Point => {
    // From 0 to 90, the point i = 12 is at 45 degrees.
    const a = ((from + ((to - from) * i) / 24) * Math.PI) / 180;
    return [cx + r * Math.cos(a), cy + r * Math.sin(a)];
  }));
  // As the first point is sliced off, path[i] is the one before p. Points a, b, c become the
  // segments a-b and b-c, and a path with a single point gives none.
  const flat = (path: readonly Point[]) => path.slice(1).flatMap((p, i) => [...put(path[i]), ...put(p)]);
  return { lines: [...lines, ...bent].map(flat), poly: box(x0, y0, x1, y1).slice(0, 4).map(put), middle: put([(x0 + x1) / 2, (y0 + y1) / 2]) };
}
