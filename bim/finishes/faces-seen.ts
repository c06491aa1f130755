/// The faces of walls that an elevation or a section looks at, with the finishes laid on them.

import { dot, left, sub, unit, type Point } from '../../base/plane';
import type { ViewFrame } from '../views/drawings/view-frame';
import type { Side, Wall } from '../walls/wall';
import type { ModelWriter } from '../write/writer';
import { setOut } from './tiles';
import { openingRects, readWallFinishes, surfaces, wallRows, type Surface } from './wall-finish-model';

const SLANT = 0.1; // how much of a wall's length must be seen

/// A wall's face as a view shows it: x of the view for a station, and the height of its foot.
export interface Seen {
  wall: Wall;
  face: Side;
  xa: number;
  run: number; // mm of the view for 1 mm of the wall; below 0 where it runs against the view
  y0: number;
  depthAt(s: number): number;
}

/// The faces of straight walls that a view looks at, in no order.
export function facesSeen({ right, dir, o, base, line, depth }: ViewFrame, walls: readonly Wall[], elevationOf: (storey: number) => number): Seen[] {
  const from = line ? dot(o, dir) : -Infinity;
  const to = line && depth ? from + depth : Infinity;
  return walls.flatMap((wall): Seen[] => {
    const u = wall.bulge ? null : unit(sub(wall.b, wall.a));
    const run = u ? dot(u, right) : 0;
    if (!u || Math.abs(run) < SLANT) return [];
    const depthAt = (s: number) => dot(wall.a, dir) + s * dot(u, dir);
    if (![0, wall.len].some((s) => depthAt(s) >= from && depthAt(s) <= to)) return [];
    return [{ wall, face: dot(left(u), dir) < 0 ? 'left' : 'right', xa: dot(wall.a, right), run, y0: elevationOf(wall.storey) - base + wall.baseOffset, depthAt }];
  });
}

/// The face in front at a place of the view, with that place on it.
export function faceAt(seen: readonly Seen[], [x, y]: Point): { face: Seen; s: number; v: number } | null {
  const hits = seen.flatMap((face) => {
    const { wall, xa, run, y0 } = face;
    const [s, v] = [(x - xa) / run, y - y0];
    return s >= -wall.t && s <= wall.len + wall.t && v >= -1 && v <= wall.height + 1 ? [{ face, s, v }] : [];
  });
  return hits.sort((p, q) => p.face.depthAt(p.s) - q.face.depthAt(q.s))[0] ?? null;
}

export const onView = ({ xa, run, y0 }: Seen, [s, v]: Point): Point => [xa + s * run, y0 + v];

/// A zone that is seen, with the joints of its tiles as segments on its face.
export interface LaidZone {
  of: Seen;
  surface: Surface;
  joints: readonly number[];
}

export function zonesSeen(w: ModelWriter, seen: readonly Seen[]): LaidZone[] {
  const doc = readWallFinishes(w);
  if (!doc.faces.length) return [];
  return surfaces(doc, wallRows(w, new Set(doc.faces.map(({ wall }) => wall)))).flatMap((surface) => {
    const { rect, row, face, lost, type, holes, zone } = surface;
    const of = lost ? undefined : seen.find((each) => each.wall.guid === row.wall.guid && each.face === face);
    // not behind another wall
    if (!of || faceAt(seen, onView(of, [(rect.s0 + rect.s1) / 2, (rect.v0 + rect.v1) / 2]))?.face !== of) return [];
    return [{ of, surface, joints: type.tile ? setOut(rect, holes, type.tile, zone.setout, openingRects(surface)).jointLines : [] }];
  });
}

/// The joints of tiles that are no smaller than this, as segments of the view.
export const jointsSeen = (zones: readonly LaidZone[], least: number): number[] =>
  zones.flatMap(({ of, surface: { type: { tile } }, joints }) =>
    tile && Math.min(tile.w, tile.h) >= least ? joints.flatMap((s, i) => (i % 2 ? [] : onView(of, [s, joints[i + 1]]))) : []);
