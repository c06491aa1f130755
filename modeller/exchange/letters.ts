/// Texts of a drawing as letters that lie on the ground: strokes of edges, or bands along them that are faces.

import { Clipper, EndType, JoinType, type PathD } from 'clipper2-ts';
import { inPolygon, polygonArea, type Point } from '../../base/plane';
import type { PlacedText } from '../../shell/drawing/compiled';
import { type Def, eAdd, fAdd, vAdd } from '../geometry/def';
import type { Vec3 } from '../geometry/vec';
import { textStrokes } from './strokefont';

const WEIGHT = 0.045; // half a band's width, in heights of the capitals
const ROUND = 0.012; // how far its corners may miss the circle

export type Place = (x: number, y: number) => Vec3;

/// The strokes of a text where it stands in its drawing.
export function strokesOf({ x, y, h, rot, s, ha, va, mirror, stretch, run }: PlacedText, oblique = 0): Point[][] {
  const natural = textStrokes(s, { h, wf: stretch, oblique });
  const k = run && natural.width ? run / natural.width : 1;
  const left = natural.width * k * [0, 0.5, 1][ha];
  const down = h * [0, -0.28, 0.5, 1][va];
  const [c, sn, flip] = [Math.cos(rot), Math.sin(rot), mirror ? -1 : 1];
  return natural.lines.map((line) =>
    line.map(([px, py]): Point => {
      const [u, v] = [(px * k - left) * flip, py - down];
      return [x + u * c - v * sn, y + u * sn + v * c];
    }),
  );
}

/// Draws letters as lines. Gives how many edges they took.
export function drawStrokes(def: Def, strokes: readonly Point[][], at: Place): number {
  const before = def.edges.size;
  for (const line of strokes) {
    const closed = line.length > 2 && Math.hypot(line[0][0] - line.at(-1)![0], line[0][1] - line.at(-1)![1]) < 1e-9;
    const corners = (closed ? line.slice(0, -1) : line).map(([x, y]) => vAdd(def, at(x, y)));
    corners.forEach((v, i) => i && eAdd(def, corners[i - 1], v));
    if (closed) eAdd(def, corners.at(-1)!, corners[0]);
  }
  return def.edges.size - before;
}

/// Draws letters as faces. Gives how many edges they took.
export function drawBands(def: Def, strokes: readonly Point[][], height: number, at: Place, colour: string): number {
  const before = def.edges.size;
  // in heights of the capitals about their start, as the library counts in whole numbers
  const [x0, y0] = strokes[0]?.[0] ?? [0, 0];
  const paths = strokes.map((line): PathD => line.map(([x, y]) => ({ x: (x - x0) / height, y: (y - y0) / height })));
  const loops = Clipper.inflatePathsD(paths, WEIGHT, JoinType.Round, EndType.Round, 2, 6, ROUND).map((path) => path.map(({ x, y }): Point => [x, y])).filter((loop) => loop.length > 2);
  const faces = loops.filter((loop) => polygonArea(loop) > 0).map((outer) => [outer]);
  for (const hole of loops.filter((loop) => polygonArea(loop) < 0)) {
    const around = faces.filter(([outer]) => inPolygon(outer, hole[0])).sort(([a], [b]) => polygonArea(a) - polygonArea(b));
    around[0]?.push(hole);
  }
  for (const face of faces) {
    const corners = face.map((loop) => loop.map(([x, y]) => vAdd(def, at(x0 + x * height, y0 + y * height))));
    for (const loop of corners) loop.forEach((v, i) => eAdd(def, v, loop[(i + 1) % loop.length]));
    fAdd(def, corners, colour);
  }
  return def.edges.size - before;
}
