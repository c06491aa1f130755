/// The shape of a dormer on one side of a roof: a small roof with its walls, and the hole in the side under it. It is
/// as thick upwards as the roof that carries it, so that both meet flush in the valley, above and below.

import { add, anticlockwise, inPolygon, mix, mul, type Point } from '../../base/plane';
import type { Cell, Height } from '../walls/shapes/cell-mesh';
import { faceHeight } from './roof-geometry';
import { depthOf } from './roof-solid';
import type { Carrying } from './roofs-of-others';

export const DORMER_KINDS = ['gable', 'shed'] as const;

export interface DormerSpec {
  kind: (typeof DORMER_KINDS)[number];
  at: Point; // the middle of its front, in the plan of the walls under the roof
  width: number; // mm, over its walls
  height: number; // mm from the roof up to its own eaves, at the front
  pitch: number; // degrees
  overhang: number; // mm
  wall: number; // mm thick
}

export interface DormerShape {
  edge: number; // of the outline, from which its side of the roof rises
  u: Point; // along its front, to the right for somebody outside
  n: Point; // up the roof
  cut: Point[]; // what the roof leaves free for it
  footprint: Point[]; // with its overhang
  ridge: [Point, Point] | null;
  roof: Cell[]; // heights count from the walls' level
  walls: Cell[];
  foot: number; // height of the roof at the front
  depth: number; // of both roofs, measured upwards
}

const LEAST = 400; // mm
const SILL = 150; // mm between a window and what is above and below it
const JAMB = 120; // mm between a window and the sides

const slopeOf = (degrees: number): number => Math.tan((degrees * Math.PI) / 180);

/// The shape, or the text key of what is wrong.
export function dormerShape(placed: Pick<Carrying, 'plan' | 'plate' | 'roof'>, dormer: DormerSpec): DormerShape | { error: string } {
  const { plan, plate, roof } = placed;
  const { kind, at, width, height, pitch, overhang, wall } = dormer;
  const face = plan.pieces.find(({ poly }) => inPolygon(poly, at));
  if (!face) return { error: 'comforts.err.dormerface' };
  if (!(width >= LEAST + 2 * wall && height >= LEAST && wall >= 20 && overhang >= 0)) return { error: 'comforts.err.dormersize' };
  if (!(pitch >= 0 && pitch < 80)) return { error: 'model.err.pitch' };
  const [m, k] = [face.slope, slopeOf(pitch)];
  if (kind === 'shed' && k > m - 0.05) return { error: 'comforts.err.dormershed' };

  const { n } = face;
  const u: Point = [n[1], -n[0]];
  const spot = (s: number, d: number): Point => add(at, add(mul(u, s), mul(n, d)));
  const across = (p: Point): number => (p[0] - at[0]) * u[0] + (p[1] - at[1]) * u[1];
  const inwards = (p: Point): number => (p[0] - at[0]) * n[0] + (p[1] - at[1]) * n[1];
  const foot = plate + faceHeight(plan, face, at);
  const depth = depthOf(plan, roof.thickness);
  const half = width / 2;
  const eaves = foot + height + depth;

  // the own roof's upper side, and how far in it meets the one that carries it, at a height below that side
  const falls = kind === 'gable' ? k : 0;
  const rises = kind === 'shed' ? k : 0;
  const top = (s: number, d: number): number => eaves + (half - Math.abs(s)) * falls + d * rises;
  const meets = (s: number, below = 0): number => (top(s, 0) - below - foot) / (m - rises);
  const side = half + overhang;
  if (meets(side, depth) < wall) return { error: 'comforts.err.dormerlow' };

  const sameSide = plan.pieces.filter(({ edge, slope }) => edge === face.edge && Math.abs(slope - m) < 1e-9);
  const on = (p: Point) => sameSide.some(({ poly }) => inPolygon(poly, mix(p, at, 1e-4)));
  const cut = [spot(-half, 0), spot(half, 0), spot(half, meets(half)), ...(falls ? [spot(0, meets(0))] : []), spot(-half, meets(half))];
  if (!on(cut[0]) || !on(cut[1])) return { error: 'comforts.err.dormeredge' };
  if (![...cut, spot(side, meets(side)), spot(-side, meets(side))].every(on)) return { error: 'comforts.err.dormerhigh' };

  const over: Height = (p) => top(across(p), inwards(p));
  const under: Height = (p) => over(p) - depth;
  const main: Height = (p) => foot + m * inwards(p);
  const inner: Height = (p) => main(p) - depth;
  const cell = (base: Height, upper: Height, ...corners: [s: number, d: number][]): Cell => ({ poly: anticlockwise(corners.map(([s, d]) => spot(s, d))), base, top: upper });
  const sides = [-1, 1] as const;
  const roofCells = sides.flatMap((way): Cell[] => {
    const at = (s: number, d: number): [number, number] => [way * s, d];
    const body = cell(under, over, at(0, -overhang), at(half, -overhang), at(half, meets(half)), at(0, meets(0)));
    if (!(overhang > 0)) return [body];
    // beside its walls, the own roof lies on the other one where it comes down to it
    return [
      body,
      cell(under, over, at(half, -overhang), at(side, -overhang), at(side, meets(side, depth)), at(half, meets(half, depth))),
      cell(main, over, at(half, meets(half, depth)), at(side, meets(side, depth)), at(side, meets(side)), at(half, meets(half))),
    ];
  });
  const wallCells = sides.flatMap((way): Cell[] => {
    const at = (s: number, d: number): [number, number] => [way * s, d];
    return [
      cell(inner, under, at(0, 0), at(half, 0), at(half, wall), at(half - wall, wall), at(0, wall)),
      cell(inner, under, at(half - wall, wall), at(half, wall), at(half, meets(half)), at(half - wall, meets(half - wall))),
    ];
  });
  return {
    edge: face.edge,
    u,
    n,
    cut,
    footprint: [spot(-side, -overhang), spot(side, -overhang), spot(side, meets(side)), ...(falls ? [spot(0, meets(0))] : []), spot(-side, meets(side))],
    ridge: falls ? [spot(0, -overhang), spot(0, meets(0))] : null,
    roof: roofCells,
    walls: wallCells,
    foot,
    depth,
  };
}

/// The window that fits into the front, or null where there is no room for one.
export function dormerWindow({ width, height, wall }: DormerSpec): { width: number; height: number; sill: number } | null {
  const size = { width: width - 2 * wall - 2 * JAMB, height: height - 2 * SILL, sill: SILL };
  return size.width >= 300 && size.height >= 300 ? size : null;
}
