/// The frame in a wall: the studs, plates, headers and sills of its panel, stretched to the corners that it makes with
/// its neighbours, with studs to nail linings to, blocking, and a top that may slope. Stations run along the axis.

import { wallPanel, type PanelOpening } from '../building/panels/builders';
import type { Point } from '../../base/plane';
import type { Point3 } from '../write/writer';
import type { WallGeom } from '../walls/wall-geometry';
import { headerFor, LUMBER, longest, type Lumber } from './lumber';
import { rectangle, type FramePiece, type Role } from './pieces';

/// Where another wall's studs stand behind this wall's face.
export interface Backing {
  s: number; // the middle of that wall's studs
  deep: number; // of its studs
  side: 1 | -1; // left or right of this wall
  corner?: 'start' | 'end'; // this wall runs through there
}

export interface FramedWall {
  geom: Pick<WallGeom, 'at' | 'tan' | 'arc'>;
  from: number; // its studs' first and last station
  to: number;
  band: readonly [y0: number, y1: number]; // its stud layer, mm to the left of the axis
  z: number; // its base above the storey
  top: (s: number) => number; // above its base
  breaks: readonly number[]; // stations where the top changes its slope
  openings: readonly PanelOpening[]; // x is a station
  backings: readonly Backing[];
  size: Lumber;
  spacing: number;
  corners: 'california' | 'three-stud';
  blocking: boolean;
  metric: boolean;
}

interface Box {
  role: Role;
  s0: number;
  s1: number;
  z0: number;
  z1: number;
  size?: Lumber;
  plies?: number;
  over?: true;
  flat?: 1 | -1; // a stud turned flat against this side
}

const CLEAR = 5; // mm: studs that come nearer to others stand in their way
const LAP = 25; // mm of a stud that a lining is nailed to
const LEAST = 20; // mm high or long

export function frameWall(wall: FramedWall): FramePiece[] {
  const { from, to, top, openings, size, spacing, metric } = wall;
  const { t } = size;
  const stations = [from, ...wall.breaks.filter((s) => s > from && s < to), to];
  const height = Math.max(...stations.map(top));
  if (to - from < 3 * t || height < 4 * t) return [];
  const sloping = stations.some((s) => Math.abs(top(s) - height) > 1);
  const panel = wallPanel({
    kind: 'wall', material: size.material, size: size.sold, spacing, width: to - from, height,
    openings: openings.map((one) => ({ ...one, x: one.x - from })),
    header: (width) => headerFor(width, metric).size.d,
  });

  const boxes = panel.pieces.flatMap(({ kind, x, y, w, h }): Box[] => {
    const [s0, s1, z0, z1] = [from + x, from + x + w, y, y + h];
    if (kind === 'plate') return y > t ? (sloping ? [] : [{ role: 'topplate', s0, s1, z0, z1 }]) : [{ role: 'plate', s0, s1, z0, z1 }];
    if (kind !== 'header') return [{ role: kind as Role, s0, s1, z0, z1 }];
    const { size: wanted, over } = headerFor(w - 2 * t, metric);
    const plies = Math.max(1, Math.floor((size.d + 1) / wanted.t));
    // where there is less room it is cut from the next smaller size
    const fits = Object.values(LUMBER).filter((each) => each.material === wanted.material && each.d <= h + 1).at(-1) ?? wanted;
    return [{ role: 'header', s0, s1, z0, z1, size: wanted.d <= h + 1 ? wanted : fits, plies, ...(over && { over }) }];
  });

  const doors = openings.filter(({ sill }) => sill <= t).map(({ x, width }) => [x, x + width] as const);
  const plates = boxes.filter(({ role }) => role === 'plate').flatMap((box) => without(box, doors));
  const rest = boxes.filter(({ role }) => role !== 'plate');
  const taken = rest.filter(({ role }) => role !== 'stud' && role !== 'topplate');
  const added = backingStuds(wall, height).filter((box) => !taken.some((other) => meets(box, other)) && !doors.some(([a, b]) => box.s1 > a && box.s0 < b));
  const studs = rest.filter((box) => box.role !== 'stud' || !added.some((other) => meets(box, other)));
  const upright = [...studs, ...added];
  const all = [...plates, ...upright, ...(wall.blocking ? blocks(upright, height, t) : [])];
  const pieces = all.flatMap((box) => piecesOf(wall, box, sloping));
  return sloping ? [...pieces, ...slopedPlates(wall, stations)] : pieces;
}

const meets = (a: Box, b: Box): boolean => a.s1 > b.s0 - CLEAR && a.s0 < b.s1 + CLEAR && a.z1 > b.z0 && a.z0 < b.z1 && a !== b;

function without(box: Box, gaps: readonly (readonly [number, number])[]): Box[] {
  let left = [box];
  for (const [a, b] of gaps) left = left.flatMap((one) => (b <= one.s0 || a >= one.s1 ? [one] : [{ ...one, s1: a }, { ...one, s0: b }])).filter(({ s0, s1 }) => s1 - s0 > LEAST);
  return left;
}

/// Studs at corners and behind walls that end here, so that linings find something to hold on.
function backingStuds({ from, to, backings, size, corners }: FramedWall, height: number): Box[] {
  const { t, d } = size;
  const stud = (role: Role, s0: number, wide = t, flat?: 1 | -1): Box => ({ role, s0, s1: s0 + wide, z0: t, z1: height - 2 * t, ...(flat && { flat }) });
  return backings.flatMap(({ s, deep, side, corner }): Box[] => {
    if (!corner) return corners === 'california' ? [stud('studbacking', s - d / 2, d, side)] : [stud('studbacking', s - deep / 2 - t + LAP), stud('studbacking', s + deep / 2 - LAP)];
    const at = (off: number, wide: number) => (corner === 'start' ? from + off : to - off - wide);
    // beside the end stud there is one turned flat, or two that reach past the other wall
    if (corners === 'california') return [stud('studcorner', at(t + CLEAR, d), d, side)];
    const last = Math.max(2 * t + 2 * CLEAR, deep + LAP - t);
    return [stud('studcorner', at(t + CLEAR, t)), stud('studcorner', at(last, t))];
  });
}

/// A row of short pieces halfway up, between studs that stand side by side.
function blocks(upright: readonly Box[], height: number, t: number): Box[] {
  const middle = height / 2;
  const across = upright.filter(({ z0, z1, role }) => z0 < middle + t && z1 > middle - t && role !== 'topplate').sort((a, b) => a.s0 - b.s0);
  let reach = -Infinity;
  return across.flatMap((box, i): Box[] => {
    const from = (reach = Math.max(reach, i ? across[i - 1].s1 : -Infinity));
    const full = i > 0 && [across[i - 1], box].every(({ z0, z1 }) => z0 < middle - t / 2 && z1 > middle + t / 2);
    return full && box.s0 - from > LEAST * 2 && !between(upright, from, box.s0, middle) ? [{ role: 'blocking', s0: from, s1: box.s0, z0: middle - t / 2, z1: middle + t / 2 }] : [];
  });
}

/// An opening has no blocks: its sill or header would be met above or below.
const between = (all: readonly Box[], s0: number, s1: number, z: number): boolean =>
  all.some((box) => (box.role === 'header' || box.role === 'sill') && box.s0 < s1 - CLEAR && box.s1 > s0 + CLEAR && (box.role === 'header' ? box.z1 > z : true));

// ---- from stations to the plan

function piecesOf(wall: FramedWall, box: Box, sloping: boolean): FramePiece[] {
  const { size: own, metric, top } = wall;
  const size = box.size ?? own;
  const plies = box.plies ?? 1;
  const [wide, high] = [box.s1 - box.s0, box.z1 - box.z0];
  const lying = wide > high && box.role !== 'header' && !box.flat;
  if (!lying && box.role !== 'header') {
    const sides = [box.s0, box.s1].map((s) => Math.min(box.z1, sloping ? top(s) - 2 * own.t : Infinity));
    if (Math.min(...sides) - box.z0 < LEAST) return [];
    return [Math.abs(sides[0] - sides[1]) > 1 ? bevelled(wall, box, size, sides) : upright(wall, { ...box, z1: Math.min(...sides) }, size)];
  }
  // a long plate is joined, the upper one of two elsewhere than the lower
  const most = wall.geom.arc ? wall.spacing : longest(metric);
  const shift = box.role === 'topplate' && box.z1 > top(box.s0) - own.t / 2 ? most / 2 : 0;
  const cuts = lying ? joints(box.s0, box.s1, most, shift) : [box.s0, box.s1];
  return cuts.slice(1).map((s1, i) => along(wall, { ...box, s0: cuts[i], s1 }, size, plies));
}

function joints(from: number, to: number, most: number, shift: number): number[] {
  const cuts = [from];
  for (let s = from + most - shift; s < to - LEAST * 5; s += most) if (to - from > most) cuts.push(s);
  return [...cuts, to];
}

const up: Point3 = [0, 0, 1];
const flat3 = ([x, y]: Point): Point3 => [x, y, 0];

/// Where a box stands: its lower corner on its right side, and the way along it.
function frameAt({ geom, band: [y0, y1], z }: FramedWall, { s0, s1, z0, flat }: Box, deep: number): { at: Point3; u: Point3; off: number } {
  const middle = (s0 + s1) / 2;
  const u = geom.tan(middle);
  const off = flat ? (flat > 0 ? y1 - deep : y0) : (y0 + y1 - deep) / 2;
  const [x, y] = geom.at(middle, off);
  const half = (s1 - s0) / 2;
  return { at: [x - u[0] * half, y - u[1] * half, z + z0], u: flat3(u), off };
}

function upright(wall: FramedWall, box: Box, { name, t, d }: Lumber): FramePiece {
  const [wide, deep] = box.flat ? [d, t] : [t, d];
  const { at, u } = frameAt(wall, box, deep);
  return { role: box.role, size: name, plies: 1, length: box.z1 - box.z0, section: rectangle(wide, deep), at, z: up, x: u, long: box.z1 - box.z0 };
}

function along(wall: FramedWall, box: Box, { name, t, d }: Lumber, plies: number): FramePiece {
  const header = box.role === 'header';
  const [deep, high] = header ? [plies * t, box.z1 - box.z0] : [d, box.z1 - box.z0];
  const { at, u } = frameAt(wall, box, deep);
  const long = box.s1 - box.s0;
  return { role: box.role, size: name, plies, length: long, section: rectangle(deep, high), at, z: u, x: [-u[1], u[0], 0], long, ...(box.over && { over: true }) };
}

/// A stud under a slope: seen from the right side and as deep as its layer.
function bevelled(wall: FramedWall, box: Box, { name, t, d }: Lumber, [a, b]: readonly number[]): FramePiece {
  const deep = box.flat ? t : d;
  const { at, u } = frameAt(wall, box, deep);
  const wide = box.s1 - box.s0;
  const n: Point3 = [u[1], -u[0], 0];
  const section: Point[] = [[0, 0], [wide, 0], [wide, b - box.z0], [0, a - box.z0]];
  return { role: box.role, size: name, plies: 1, length: Math.max(a, b) - box.z0, section, at: [at[0] - n[0] * deep, at[1] - n[1] * deep, at[2]], z: n, x: u, long: deep };
}

/// Two plates along each straight stretch of a sloping top.
function slopedPlates(wall: FramedWall, stations: readonly number[]): FramePiece[] {
  const { top, size: { name, t, d } } = wall;
  return stations.slice(1).flatMap((s1, i) => {
    const s0 = stations[i];
    // just inside the stretch: at a step the height is another one beyond
    const [a, b] = [top(s0 + 0.01), top(s1 - 0.01)];
    if (s1 - s0 < LEAST || Math.min(a, b) < 3 * t) return [];
    return [1, 2].map((k): FramePiece => {
      const low = Math.min(a, b) - k * t;
      const box: Box = { role: 'topplate', s0, s1, z0: low, z1: low + t };
      const { at, u } = frameAt(wall, box, d);
      const n: Point3 = [u[1], -u[0], 0];
      const [za, zb] = [a - Math.min(a, b), b - Math.min(a, b)];
      const section: Point[] = [[0, za], [s1 - s0, zb], [s1 - s0, zb + t], [0, za + t]];
      return { role: 'topplate', size: name, plies: 1, length: Math.hypot(s1 - s0, b - a), section, at: [at[0] - n[0] * d, at[1] - n[1] * d, at[2]], z: n, x: u, long: d };
    });
  });
}
