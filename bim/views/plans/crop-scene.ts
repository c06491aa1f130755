/// Cuts a plan scene to a rectangle, as callouts show it: nothing outside is drawn, picked or fitted to.

import { boxOf, clipConvex, cross, inPolygon, mix, sub, type Box, type Point, type Polygon } from '../../../base/plane';
import type { PlanScene, SceneArc, SceneLines, SceneSymbol, SceneWall } from '../../plan/scene/scene';
import type { Crop } from '../records/plan-settings';

/// A flat segment list cut to a crop.
export const clipSegs = (segs: ArrayLike<number>, [x0, y0, x1, y1]: Crop): number[] => segsInside(segs, [[x0, y0], [x1, y0], [x1, y1], [x0, y1]]);

/// The same for any convex polygon that runs anticlockwise.
function segsInside(segs: ArrayLike<number>, frame: Polygon): number[] {
  // Each segment is kept as a stretch from enter to leave, shares of the way from p to q, and each
  // edge of the frame can only shorten it. This holds for convex frames alone, as one stretch is
  // all that can be left.
  const out: number[] = [];
  for (let i = 0; i + 3 < segs.length; i += 4) {
    const [p, q]: Point[] = [[segs[i], segs[i + 1]], [segs[i + 2], segs[i + 3]]];
    let [enter, leave] = [0, 1];
    for (let k = 0; k < frame.length && enter < leave; k++) {
      const a = frame[k];
      const edge = sub(frame[(k + 1) % frame.length], a);
      // Left of an edge is inside, as the frame runs anticlockwise; a negative value lies outside.
      // From (-5, 5) to (5, 5) against the left side of a 10 by 10 crop gives -50 and 50, so enter
      // is -50 / -100 = 0.5 and the segment starts at (0, 5).
      const [from, to] = [cross(edge, sub(p, a)), cross(edge, sub(q, a))];
      if (from < 0 && to < 0) leave = -1;
      else if (from < 0) enter = Math.max(enter, from / (from - to));
      else if (to < 0) leave = Math.min(leave, from / (from - to));
    }
    // A segment that only touches a corner ends with enter equal to leave and is dropped; one that
    // runs along an edge has no negative values there and stays.
    if (enter < leave) out.push(...mix(p, q, enter), ...mix(p, q, leave));
  }
  return out;
}

/// Changes the scene that is being built; its records stay as they are, since others hold them too.
export function cropScene(scene: PlanScene, corners: readonly Point[]): void {
  const frame = corners;
  // Around a turned frame this box is larger than the frame itself, so it serves only to rule
  // things out quickly and as the bounds of an empty scene.
  const box = boxOf(corners);
  const inside = (p: Point) => inPolygon(frame, p);
  const lists = (all: number[][] | undefined) => all?.map((segs) => segsInside(segs, frame)).filter((segs) => segs.length);
  const loops = (all: readonly (readonly Point[])[]) => all.map((loop) => clipConvex(loop, frame)).filter((loop) => loop.length >= 3);
  const wall = (each: SceneWall): SceneWall[] => {
    // The frame is convex, so a wall with all its corners inside lies inside as a whole and stays
    // the same record. One that crosses is copied without its bulged form, and goes when no piece
    // keeps three corners.
    if (each.poly.every(inside)) return [each];
    const pieces = loops(each.pieces);
    return pieces.length ? [{ ...each, poly: clipConvex(each.poly, frame), bulged: undefined, pieces }] : [];
  };
  const lines = (each: SceneLines): SceneLines[] => {
    if (each.box && !meet(each.box, box)) return [];
    // Without a box neither shortcut applies and the lines are always cut. The copy below gets no
    // box, since the old one would reach past the frame.
    if (each.box && cornersOf(each.box).every(inside)) return [each];
    const segs = segsInside(each.segs, frame);
    // Flat loops repeat their first point at the end. It is taken off before the cut and the new
    // first point is put there after, or the loop would no longer close.
    const flat = each.loops && loops(each.loops.map(pointsOf)).map((loop) => [...loop.flat(), ...loop[0]]);
    return segs.length || flat?.length ? [{ ...each, segs, loops: flat, inner: each.inner && segsInside(each.inner, frame), box: undefined }] : [];
  };
  const symbol = (each: SceneSymbol): SceneSymbol[] => {
    // An arc that isn't wholly inside can't stay an arc: it becomes chords, which are cut and join
    // the thin lines, while whole ones stay in arcs.
    const arcs = each.arcs?.flatMap((arc) => (arcPoints(arc).every(inside) ? [] : [segsInside(chords(arc), frame)])).filter((segs) => segs.length);
    const cut: SceneSymbol = {
      ...each,
      lines: lists(each.lines),
      thin: [...(lists(each.thin) ?? []), ...(arcs ?? [])],
      dashed: lists(each.dashed),
      arcs: each.arcs?.filter((arc) => arcPoints(arc).every(inside)),
      fills: each.fills && loops(each.fills),
      poly: each.poly && clipConvex(each.poly, frame),
    };
    // Line work decides: a symbol of which only fills or an outline are left goes.
    return [cut.lines, cut.thin, cut.dashed, cut.arcs].some((list) => list?.length) ? [cut] : [];
  };
  // Lists are replaced, not changed in place, so other holders of the old ones see no difference.
  // Rooms go by their label point, dimensions need both ends inside, and annotations stay whole if
  // any of their pick lines enters.
  Object.assign(scene, {
    walls: scene.walls.flatMap(wall),
    wallEdges: segsInside(scene.wallEdges, frame),
    through: scene.through.flatMap(wall),
    cut: scene.cut.flatMap(lines),
    below: scene.below.flatMap(lines),
    above: scene.above.flatMap(lines),
    symbols: scene.symbols.flatMap(symbol),
    rooms: scene.rooms.filter(({ at }) => inside(at)).map((room) => ({ ...room, poly: clipConvex(room.poly, frame) })),
    dims: scene.dims.filter(({ a, b }) => inside(a) && inside(b)),
    annos: scene.annos.filter(({ pick }) => segsInside(pick, frame).length),
    drafting: scene.drafting.map((item) => ({ ...item, lines: lists(item.lines) ?? [] })).filter((item) => item.lines.length),
    grids: scene.grids.flatMap((grid) => {
      // One segment goes in, so either four numbers come back or none, and then x0 is undefined.
      const [x0, y0, x1, y1] = segsInside([...grid.a, ...grid.b], frame);
      return x0 === undefined ? [] : [{ ...grid, a: [x0, y0] as Point, b: [x1, y1] as Point }];
    }),
    emptyBounds: box,
  });
}

const cornersOf = ({ x0, y0, x1, y1 }: Box): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
/**
 * Boxes that only touch count as meeting; the exact cut decides then.
 */
const meet = (a: Box, b: Box) => a.x0 <= b.x1 && a.x1 >= b.x0 && a.y0 <= b.y1 && a.y1 >= b.y0;

/**
 * Leaves out the closing point: ten numbers make four points.
 */
const pointsOf = (loop: readonly number[]): Point[] => Array.from({ length: loop.length / 2 - 1 }, (_, i) => [loop[i * 2], loop[i * 2 + 1]]);

const CHORDS = 12;
function arcPoints({ c, r, a0, a1 }: SceneArc): Point[] {
  return Array.from({ length: CHORDS + 1 }, (_, i) => {
    // Both ends are included, which makes 13 points for 12 chords. A quarter circle goes in steps
    // of 7.5 degrees, and a1 below a0 simply runs the other way.
    const angle = a0 + ((a1 - a0) * i) / CHORDS;
    return [c[0] + r * Math.cos(angle), c[1] + r * Math.sin(angle)];
  });
}

/// An arc as equal chords, a flat segment list.
export const chords = (arc: SceneArc): number[] => arcPoints(arc).flatMap((p, i, all) => (i ? [...all[i - 1], ...p] : []));
