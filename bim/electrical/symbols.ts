/// Plan symbols as electricians draw them. Each is told in its own axes: x out of the wall from its face, y along it to
/// the left; what stands free is drawn round its middle. Sizes are those of a drawing at 1:50.

import type { Point } from '../../base/plane';
import { isMetric } from '../core/units';
import type { Kind } from './device-kinds';

export interface DeviceSymbol {
  lines: number[][]; // flat segments; arcs too, since the plan draws these with the pen of door swings
  thin: number[][];
  poly: Point[]; // where it can be picked
}

type Arc = readonly [x: number, y: number, r: number, from?: number, to?: number]; // degrees

interface Drawing {
  lines?: Point[][]; // polylines
  thin?: Point[][];
  arcs?: readonly Arc[];
  box: readonly [x0: number, y0: number, x1: number, y1: number];
}

/// So that a socket is 4 mm wide on a plan at 1:50. Plans in feet are drawn at a quarter inch to the foot, a little larger.
export const symbolScale = (units: string): number => (isMetric(units) ? 1.25 : 1.2);

const ring = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1], [x0, y0]];

/// A cup that opens to the room, with the earth contact as a bar at its foot.
const cup = (x: number, y: number, r = 75): Pick<Drawing, 'lines' | 'arcs'> => ({ lines: [[[x, y - r], [x, y + r]]], arcs: [[x + r, y, r, 90, 270]] });

/// A lever with its foot at a point, in a direction in degrees, and the short stroke at its end.
function lever(x: number, y: number, degrees: number, long = 170): Point[] {
  const a = (degrees * Math.PI) / 180;
  const [c, s] = [Math.cos(a), Math.sin(a)];
  const end: Point = [x + c * long, y + s * long];
  return [[x, y], end, [end[0] + s * 55, end[1] - c * 55]];
}

const cross = (x: number, y: number, r: number): Point[][] => {
  const d = r * Math.SQRT1_2;
  return [[[x - d, y - d], [x + d, y + d]], [[x - d, y + d], [x + d, y - d]]];
};

const SOCKET: Drawing = { lines: [[[0, 0], [80, 0]], ...cup(80, 0).lines!], arcs: cup(80, 0).arcs, box: [0, -80, 160, 80] };
const SWITCH: Drawing = { lines: [lever(65, 25, 50)], arcs: [[35, 0, 35]], box: [0, -40, 180, 165] };

const DRAWINGS: Record<Kind, Drawing> = {
  socket: SOCKET,
  'socket.double': {
    lines: [[[0, 0], [80, 0]], [[80, -150], [80, 150]]],
    arcs: [[155, -75, 75, 90, 270], [155, 75, 75, 90, 270]],
    box: [0, -155, 160, 155],
  },
  // with its lid
  'socket.outdoor': { ...SOCKET, lines: [...SOCKET.lines!, [[155, -75], [155, 75]]] },
  'socket.3ph': { ...SOCKET, lines: [...SOCKET.lines!, ...[20, 40, 60].map((x): Point[] => [[x - 12, -30], [x + 12, 30]])] },
  cooker: { lines: [[[0, 0], [50, 0]], ring(50, -90, 230, 90)], arcs: [[100, -40, 18], [100, 40, 18], [180, 0, 18]], box: [0, -90, 230, 90] },
  'socket.data': { lines: [[[0, 0], [60, 0]], [[60, -80], [60, 80], [190, 0], [60, -80]]], box: [0, -80, 190, 80] },
  'socket.tv': { lines: [[[0, 0], [80, 0]], [[80, 0], [155, 0]], [[155, -40], [155, 40]]], arcs: [[155, 0, 75, 90, 270]], box: [0, -80, 160, 80] },
  switch: SWITCH,
  'switch.2way': { lines: [lever(125, 25, 50), lever(75, -25, 230, 90)], arcs: [[100, 0, 38]], box: [0, -110, 245, 165] },
  'switch.dimmer': { ...SWITCH, lines: [...SWITCH.lines!, [[150, -10], [60, -70], [150, -70], [150, -10]]], box: [0, -75, 180, 165] },
  pushbutton: { arcs: [[60, 0, 60], [60, 0, 22]], box: [0, -60, 120, 60] },
  sensor: { lines: [[[0, -70], [0, 70]]], thin: [-35, 0, 35].map((a): Point[] => [[75, 0], [75 + 130 * Math.cos((a * Math.PI) / 180), 130 * Math.sin((a * Math.PI) / 180)]]), arcs: [[0, 0, 70, -90, 90]], box: [0, -80, 205, 80] },
  luminaire: { lines: cross(0, 0, 120), arcs: [[0, 0, 120]], box: [-120, -120, 120, 120] },
  downlight: { arcs: [[0, 0, 70], [0, 0, 28]], box: [-70, -70, 70, 70] },
  'luminaire.wall': { lines: [[[0, 0], [50, 0]], ...cross(130, 0, 80)], arcs: [[130, 0, 80]], box: [0, -80, 210, 80] },
  smoke: { lines: [[[-50, 15], [-25, 40], [0, 15], [25, -10], [50, 15]]], arcs: [[0, 0, 90]], box: [-90, -90, 90, 90] },
  board: { lines: [ring(0, -250, 140, 250), [[0, -250], [140, 250]]], thin: [0.2, 0.4, 0.6, 0.8].map((k): Point[] => [[0, -250 + 500 * k], [140 * k, -250 + 500 * k]]), box: [0, -250, 140, 250] },
};

/// A kind's symbol at a place, its wall's way out at an angle in radians.
export function symbolOf(kind: Kind, at: Point, angle: number, units: string): DeviceSymbol {
  const { lines = [], thin = [], arcs = [], box } = DRAWINGS[kind];
  const k = symbolScale(units);
  const [c, s] = [Math.cos(angle) * k, Math.sin(angle) * k];
  const put = ([x, y]: Point): Point => [at[0] + x * c - y * s, at[1] + x * s + y * c];
  const flat = (path: readonly Point[]) => path.slice(1).flatMap((p, i) => [...put(path[i]), ...put(p)]);
  return { lines: [...lines, ...arcs.map(bent)].map(flat), thin: thin.map(flat), poly: ring(...box).slice(0, 4).map(put) };
}

const STEP = 12; // degrees

function bent([x, y, r, from = 0, to = 360]: Arc): Point[] {
  const steps = Math.ceil((to - from) / STEP);
  return Array.from({ length: steps + 1 }, (_, i) => {
    const a = ((from + ((to - from) * i) / steps) * Math.PI) / 180;
    return [x + r * Math.cos(a), y + r * Math.sin(a)];
  });
}
