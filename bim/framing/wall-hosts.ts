/// What the frame of a wall follows from, read from the model: its stud layer, how far it reaches into its corners, what
/// stands in it, and its top.

import { cross, dot, sub } from '../../base/plane';
import { layerBands } from '../walls/joins';
import { ownPlace, readOpenings } from '../walls/openings/opening-records';
import { heightsFor } from '../walls/shapes/heights';
import type { SurfaceCache } from '../walls/shapes/surfaces';
import type { End, Opening, Wall, WallJoin, WallLayer } from '../walls/wall';
import { wallGeom } from '../walls/wall-geometry';
import { wallType } from '../walls/wall-types';
import type { ModelWriter } from '../write/writer';
import type { Backing, FramedWall } from './frame-wall';
import { studSize } from './lumber';

/// A layer of studs, or a structure of sawn timber that nobody called otherwise.
const isStuds = ({ mat, materialId, function: use, t }: WallLayer): boolean => t > 0 && (mat === 'studs' || (use === 'structure' && materialId === 'material-timber'));

/// Where the stud layer lies across a wall, or nothing for a wall without one.
export function studBand(wall: Pick<Wall, 'assembly' | 'typeKey' | 'extSide'>): { y0: number; y1: number; depth: number } | null {
  const layers = (wall.assembly ?? wallType(wall.typeKey))?.layers ?? [];
  const index = layers.findLastIndex(isStuds);
  const band = layerBands(layers, wall.extSide).find((each) => each.index === index);
  return band ? { y0: band.lo, y1: band.hi, depth: band.hi - band.lo } : null;
}

export interface WallFrameOptions {
  spacing: number;
  corners: 'california' | 'three-stud';
  blocking: boolean;
}

/// The walls of a model with what one pass over them shares.
export interface WallContext {
  walls: ReadonlyMap<string, Wall>;
  surfaces: SurfaceCache;
  metric: boolean;
}

export function framedWall(w: ModelWriter, wall: Wall, options: WallFrameOptions, { walls, surfaces, metric }: WallContext): FramedWall | null {
  const band = studBand(wall);
  if (!band) return null;
  const geom = wallGeom(wall);
  const size = studSize(band.depth, metric);
  const middle = (band.y0 + band.y1) / 2;
  const { topAt, breaks } = heightsFor(w, wall, surfaces);
  const joined = (wall.joins ?? []).flatMap((join) => {
    const other = walls.get(join.other);
    const studs = other && studBand(other);
    return other ? [{ join, other, studs: studs ?? { y0: -other.t / 2, y1: other.t / 2 }, framed: !!studs }] : [];
  });
  const ends = { start: 0, end: geom.L };
  const backings: Backing[] = [];
  for (const { join, other, studs, framed } of joined) {
    const along = meeting(wall, other, studs, middle);
    if (!along) continue;
    const [near, far] = along;
    const side = sideOf(wall, other, join);
    if (join.pos === 'mid') {
      if (framed && join.kind === 'T') backings.push({ s: (near + far) / 2, deep: far - near, side });
      continue;
    }
    const end = join.pos;
    const through = join.kind === 'L' && runsThrough(wall, join);
    const [inner, outer] = end === 'start' ? [far, near] : [near, far];
    const to = through ? outer : inner;
    // of several walls at a corner the nearest stops it
    const stops = end === 'start' ? Math.max : Math.min;
    ends[end] = ends[end] === (end === 'start' ? 0 : geom.L) ? to : stops(ends[end], to);
    if (through && framed) backings.push({ s: (near + far) / 2, deep: far - near, side, corner: end });
  }
  const openings = placesIn(w, wall).map(({ offset, width, height, sill }) => ({ x: offset, width, height, sill: sill - wall.baseOffset }));
  return {
    geom, from: ends.start, to: ends.end, band: [band.y0, band.y1], z: wall.baseOffset, breaks, openings, backings, size, metric, ...options,
    top: (s) => topAt(geom.at(Math.min(geom.L, Math.max(0, s)), middle), Math.min(geom.L, Math.max(0, s))),
  };
}

/// Where a wall is open. Only the place counts, and every edit asks for it: another program's door is read whole.
function placesIn(w: ModelWriter, wall: Wall): Pick<Opening, 'offset' | 'width' | 'height' | 'sill'>[] {
  const { voids, fills } = w.hostIndex();
  return (voids.get(wall.id) ?? []).flatMap((id) => {
    const own = ownPlace(w, id, wall);
    if (own) return [own];
    return fills.get(id)?.length ? readOpenings(w, null, [wall]).filter(({ openingId }) => openingId === id) : [];
  });
}

/// At a mitred corner nobody says which wall runs through, so it is always the same one.
const runsThrough = ({ guid }: Wall, { other, style, through }: WallJoin): boolean => (style === 'butt' && through ? through === guid : guid < other);

/// Between which stations of a wall another one's studs lie, on a line beside its axis.
function meeting(wall: Wall, other: Wall, { y0, y1 }: { y0: number; y1: number }, off: number): [number, number] | null {
  const [own, its] = [wallGeom(wall), wallGeom(other)];
  const [p, u] = [own.at(0, off), own.tan(0)];
  if (own.arc || its.arc) return null;
  const rate = cross(its.tan(0), u);
  if (Math.abs(rate) < 0.2) return null; // in line with it
  const from = its.param(p).off;
  const [a, b] = [(y0 - from) / rate, (y1 - from) / rate];
  return a < b ? [a, b] : [b, a];
}

/// On which side of a wall the other one goes on.
function sideOf(wall: Wall, other: Wall, { otherPos }: WallJoin): 1 | -1 {
  const away: End = otherPos === 'start' ? 'b' : 'a';
  const its = wallGeom(wall);
  const d = sub(other[away], other[away === 'a' ? 'b' : 'a']);
  return dot(d, its.normal(0)) >= 0 ? 1 : -1;
}
