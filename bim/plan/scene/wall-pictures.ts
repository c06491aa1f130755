/// The walls of a storey as the plan draws them: joined outlines, open where doors and windows stand at the
/// height of the cut. After a change only the walls near it are joined again.

import { boxOf, clipHalf, type Box, type Point } from '../../../base/plane';
import { subtractPolygons } from '../../../base/overlay';
import { wallOutlines, type Outline } from '../../walls/outlines';
import { wallGeom } from '../../walls/wall-geometry';
import type { Opening, Wall, WallOpening } from '../../walls/wall';
import type { SceneWall } from './scene';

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

export class WallPictures {
  outlines = new Map<string, Outline>(); // by GlobalId
  private walls = new Map<string, Wall>();
  private pictures = new Map<string, Picture>();

  /// Joins the walls given. Records that are the same objects as before are known to be unchanged.
  update(walls: readonly Wall[]): void {
    const next = new Map(walls.map((wall) => [wall.guid, wall]));
    const changed: Wall[] = [];
    for (const [guid, wall] of this.walls) if (next.get(guid) !== wall) changed.push(wall);
    for (const [guid, wall] of next) if (this.walls.get(guid) !== wall) changed.push(wall);
    this.walls = next;
    if (!changed.length) return;
    if (changed.length > walls.length / 4) {
      this.outlines = outlinesOf(walls);
      return;
    }
    // corners hang on the walls that meet there, and those on the walls at their other ends
    const near = within(walls, changed);
    const context = within(walls, near);
    const joined = outlinesOf(context);
    const outlines = new Map(this.outlines);
    for (const { guid } of changed) if (!next.has(guid)) outlines.delete(guid);
    for (const { guid } of near) {
      const outline = joined.get(guid);
      if (outline) outlines.set(guid, outline);
      else outlines.delete(guid);
    }
    this.outlines = outlines;
  }

  /// The pictures at a height above the storey. A wall that looks the same keeps its record.
  draw(keyBase: number, cut: number, holesOf: (wall: Wall) => readonly Hole[]): SceneWall[] {
    const pictures = new Map<string, Picture>();
    for (const [guid, wall] of this.walls) {
      const outline = this.outlines.get(guid);
      // the others are drawn from their own bodies
      if (wall.foreign || !outline || wall.baseOffset >= cut || wall.baseOffset + wall.height <= cut) continue;
      const open = holesOf(wall).filter(({ sill, height }) => sill < cut && sill + height > cut);
      const holes = open.map(({ offset, width }) => `${offset}:${width}`).join();
      const before = this.pictures.get(guid);
      const same = before && before.wall === wall && before.outline === outline && before.holes === holes;
      pictures.set(guid, same ? before : { wall, outline, holes, scene: pictureOf(wall, outline, open, keyBase) });
    }
    this.pictures = pictures;
    return [...pictures.values()].map(({ scene }) => scene);
  }
}

function pictureOf(wall: Wall, outline: Outline, open: readonly Hole[], keyBase: number): SceneWall {
  const { a, b, t, guid, id, baseOffset, typeKey } = wall;
  let pieces: Point[][] = outline.pieces ?? [[...outline]];
  if (open.length) pieces = pieces.flatMap((piece) => withoutHoles(piece, wall, open));
  return { guid, key: keyBase + id, poly: [...outline], ...(outline.bulged ? { bulged: outline.bulged } : {}), pieces, a, b, t, z0: baseOffset, typeKey };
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

/// The walls that come near one of some others, themselves included.
function within(walls: readonly Wall[], others: readonly Wall[]): Wall[] {
  const boxes = others.map(boxOfWall);
  return walls.filter((wall) => {
    const box = boxOfWall(wall);
    return boxes.some((other) => box.x0 <= other.x1 && other.x0 <= box.x1 && box.y0 <= other.y1 && other.y0 <= box.y1);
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
