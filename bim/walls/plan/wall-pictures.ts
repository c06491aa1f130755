/// The walls of a storey as the plan draws them: joined outlines, open where doors and windows stand at the
/// height of the cut. After a change only the walls near it are joined again.

import { boxOf, clipHalf, type Box, type Point } from '../../../base/plane';
import { subtractPolygons } from '../../../base/overlay';
import { runsOf, type WallRuns } from '../graphics/layer-runs';
import { looksOf, wallLayers } from '../graphics/plan-graphics';
import { wallOutlines, type Outline } from '../outlines';
import { wallGeom } from '../wall-geometry';
import type { Opening, Wall, WallOpening } from '../wall';
import { Places } from '../../plan/cut/places';
import type { SceneWall } from '../../plan/scene/scene';

type Hole = Pick<Opening | WallOpening, 'offset' | 'width' | 'height' | 'sill'>;

interface Picture {
  wall: Wall;
  outline: Outline;
  holes: string; // what was cut out
  scene: SceneWall;
}

/// Walls of other programs keep their bodies, so the own ones give way at corners.
const outlinesOf = (walls: readonly Wall[]) => wallOutlines(walls.map((wall) => ({ ...wall, key: wall.guid, off: wall.joinOff, fixed: !!wall.foreign })));

const REACH = 50; // mm beyond a wall's thickness within which others are joined to it

/// Whether a plan at a height above the wall's storey cuts it.
export const isCut = ({ baseOffset, height }: Pick<Wall, 'baseOffset' | 'height'>, cut: number): boolean => baseOffset < cut && baseOffset + height > cut;

export class WallPictures {
  outlines = new Map<string, Outline>(); // by GlobalId
  private list: readonly Wall[] = [];
  private readonly walls = new Map<string, Wall>();
  private readonly places = new Places<Wall>();
  private pictures = new Map<string, Picture>();
  private runs: Map<string, WallRuns> | null = null;

  /// Joins the walls given. Records that are the same objects as before are known to be unchanged.
  update(walls: readonly Wall[]): void {
    const { gone, come } = this.differences(walls);
    this.list = walls;
    if (!gone.length && !come.length) return;
    this.runs = null;
    for (const wall of gone) {
      this.places.delete(wall);
      if (this.walls.get(wall.guid) === wall) this.walls.delete(wall.guid);
    }
    for (const wall of come) {
      this.walls.set(wall.guid, wall);
      this.places.set(wall, boxOfWall(wall));
    }
    if (come.length > walls.length / 4) {
      this.outlines = outlinesOf(walls);
      return;
    }
    // corners hang on the walls that meet there, and those on the walls at their other ends
    const near = this.places.near([...gone, ...come].map(boxOfWall));
    const joined = outlinesOf([...this.places.near([...near].map(boxOfWall))].sort((p, q) => p.id - q.id));
    for (const { guid } of gone) this.outlines.delete(guid);
    for (const { guid } of near) {
      const outline = joined.get(guid);
      if (outline) this.outlines.set(guid, outline);
      else this.outlines.delete(guid);
    }
  }

  /// Found when layers are drawn, which most plans don't.
  private readonly runsOf = (wall: Wall): WallRuns | undefined => (this.runs ??= runsOf(this.list)).get(wall.guid);

  private differences(walls: readonly Wall[]): { gone: Wall[]; come: Wall[] } {
    const { list } = this;
    if (list === walls) return { gone: [], come: [] };
    if (list.length === walls.length) {
      // mostly one record took the place of another
      const other = walls.flatMap((wall, i) => (wall === list[i] ? [] : [i]));
      if (other.length < 50) return { gone: other.map((i) => list[i]), come: other.map((i) => walls[i]) };
    }
    const [before, after] = [new Set(list), new Set(walls)];
    return { gone: list.filter((wall) => !after.has(wall)), come: walls.filter((wall) => !before.has(wall)) };
  }

  /// The pictures at a height above the storey. A wall that looks the same keeps its record. `leaning` gives the
  /// outline that a leaning wall has at that height.
  draw(keyBase: number, cut: number, holesOf: (wall: Wall) => readonly Hole[], leaning?: (wall: Wall, outline: Outline) => Point[]): SceneWall[] {
    const pictures = new Map<string, Picture>();
    for (const wall of this.list) {
      const { guid } = wall;
      const outline = this.outlines.get(guid);
      // the others are drawn from their own bodies
      if (wall.foreign || !outline || !isCut(wall, cut)) continue;
      const open = holesOf(wall).filter(({ sill, height }) => sill < cut && sill + height > cut);
      const leans = leaning && wall.shape?.slant;
      const holes = open.map(({ offset, width }) => `${offset}:${width}`).join() + (leans ? `@${cut}` : '');
      const before = this.pictures.get(guid);
      const same = before && before.wall === wall && before.outline === outline && before.holes === holes;
      pictures.set(guid, same ? before : { wall, outline, holes, scene: pictureOf(wall, leans ? leaning(wall, outline) : outline, open, keyBase, this.runsOf) });
    }
    this.pictures = pictures;
    return [...pictures.values()].map(({ scene }) => scene);
  }
}

function pictureOf(wall: Wall, outline: Outline, open: readonly Hole[], keyBase: number, runs: (wall: Wall) => WallRuns | undefined): SceneWall {
  const { a, b, t, guid, id, baseOffset, typeKey } = wall;
  let pieces: Point[][] = outline.pieces ?? [[...outline]];
  if (open.length) pieces = pieces.flatMap((piece) => withoutHoles(piece, wall, open));
  return { guid, key: keyBase + id, poly: [...outline], ...(outline.bulged ? { bulged: outline.bulged } : {}), pieces, a, b, t, z0: baseOffset, typeKey, ...(wall.bulge ? { bulge: wall.bulge } : {}), layers: (materials, within) => wallLayers(wall, within, looksOf(materials), runs(wall)) };
}

function withoutHoles(piece: Point[], wall: Wall, open: readonly Hole[]): Point[][] {
  const g = wallGeom(wall);
  const wide = wall.t * 2 + 100;
  if (g.arc) {
    const steps = 8;
    const cutters = open.map(({ offset, width }) => {
      const side = (off: number) => Array.from({ length: steps + 1 }, (_, i) => g.at(offset + (width * i) / steps, off));
      return [...side(-wide / 2), ...side(wide / 2).reverse()];
    });
    return subtractPolygons(piece, cutters, 0.01).map(({ poly }) => poly);
  }
  // between the openings, the wall stands from one jamb to the next
  const gaps = open.map(({ offset, width }) => [offset, offset + width]).sort((p, q) => p[0] - q[0]);
  const spans: [number | null, number | null][] = [];
  let from: number | null = null;
  for (const [start, end] of gaps) {
    spans.push([from, start]);
    from = Math.max(from ?? -Infinity, end);
  }
  spans.push([from, null]);
  return spans.flatMap(([start, end]) => {
    let part = piece;
    if (start !== null) part = clipHalf(part, g.at(start, wide), g.at(start, -wide));
    if (end !== null) part = clipHalf(part, g.at(end, -wide), g.at(end, wide));
    return part.length >= 3 ? [part] : [];
  });
}

const known = new WeakMap<Wall, Box>();

function boxOfWall(wall: Wall): Box {
  let box = known.get(wall);
  if (!box) {
    const g = wallGeom(wall);
    const { x0, y0, x1, y1 } = boxOf(g.arc ? Array.from({ length: 9 }, (_, i) => g.at((g.L * i) / 8)) : [wall.a, wall.b]);
    const by = wall.t + REACH;
    known.set(wall, (box = { x0: x0 - by, y0: y0 - by, x1: x1 + by, y1: y1 + by }));
  }
  return box;
}
