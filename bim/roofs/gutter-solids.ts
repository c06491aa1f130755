/// The closed bodies of gutters, of the boards that they hang on and of downpipes, as rings joined to skins. Heights
/// count from the level of the walls under the roof.

import { add, along, cross, distance, dot, mul, sub, type Point } from '../../base/plane';
import { triangulate } from '../ifc/geometry/faces/triangulate';
import type { Point3 } from '../write/writer';
import { channel, endPlate, FASCIA, gutterRuns, outletPoints, runDrainage, SHEET, type GutterRun, type Gutters } from './gutters';
import { faceHeight } from './roof-geometry';
import type { PlacedRoof } from './roofs';

export interface Skin {
  positions: number[]; // mm
  indices: number[];
}

export interface GutterPart {
  kind: 'gutter' | 'board' | 'pipe';
  edge: number;
  place: number; // among those of its kind on this edge
  skins: Skin[];
  length: number; // mm
}

const BELOW = 15; // mm between a roof's edge and the rim of the gutter
const OFF_WALL = 30; // mm that a downpipe keeps from the wall

/// Rings of equally many corners joined from the first to the last, which is closed like the first. Seen from before
/// the first one, they run anticlockwise.
function skin(section: readonly Point[], rings: readonly (readonly Point3[])[]): Skin {
  const n = section.length;
  const cap = triangulate(section.map(([x, y]) => [x, y, 0]));
  const last = (rings.length - 1) * n;
  const indices = [...cap];
  for (let k = 0; k < cap.length; k += 3) indices.push(last + cap[k], last + cap[k + 2], last + cap[k + 1]);
  for (let r = 0; r + 1 < rings.length; r++) {
    for (let i = 0; i < n; i++) {
      const [a, b] = [r * n + i, r * n + ((i + 1) % n)];
      indices.push(b, a, a + n, b, a + n, b + n);
    }
  }
  return { positions: rings.flatMap((ring) => ring.flatMap((p) => [...p])), indices };
}

/// All that hangs on the eaves of a roof. `ground` is where downpipes end.
export function gutterParts({ plan, plate, outline, roof }: PlacedRoof, set: Gutters, ground: number): GutterPart[] {
  const section = channel(set);
  const { eave } = plan;
  const count = eave.length;
  const rimOf = (edge: number): number => {
    const face = plan.faces.find((each) => each.edge === edge)!;
    return plate + faceHeight(plan, face, eave[edge]) - BELOW;
  };
  const runs = gutterRuns(plan, set);
  const has = (edge: number) => runs.some((run) => run.edge === edge);
  /// How much longer an edge is for each mm further out, where another gutter goes on round the corner.
  const turnAt = (corner: number): number => {
    const [before, after] = [(corner + count - 1) % count, corner].map((i) => runs.find(({ edge }) => edge === i));
    if (!before || !after) return 0;
    return cross(before.u, after.u) / (1 + dot(before.u, after.u));
  };
  const drops = new Map<number, (s: number) => number>();

  const parts = runs.flatMap((run): GutterPart[] => {
    const { edge, a, u, out, len } = run;
    const next = (edge + 1) % count;
    const [start, end] = [-turnAt(edge), turnAt(next)];
    const rim = rimOf(edge);
    const { pieces } = runDrainage(run, set);
    const lowest = set.fall * Math.max(...pieces.map(({ s0, s1 }) => s1 - s0));
    const drop = (s: number): number => {
      const piece = pieces.find(({ s0, s1 }) => s >= s0 - 1 && s <= s1 + 1);
      if (!piece) return lowest;
      return piece.outlet === null ? set.fall * (s - piece.s0) : lowest - set.fall * Math.abs(s - piece.outlet);
    };
    drops.set(edge, drop);
    /// Where a corner of a section lies at a place of the run. At its ends it goes on to the mitre.
    const at = (s: number, [x, y]: Point, z: number): Point3 => {
      const more = s <= 0 ? start : s >= len ? end : 0;
      return [...along(along(a, u, s + more * x), out, x), z + y] as Point3;
    };
    const ring = (s: number, shape: readonly Point[], z: number) => shape.map((p) => at(s, p, z));
    const hung = section.map((p) => add(p, [FASCIA, 0]));
    const skins = pieces.map(({ s0, s1 }) => skin(hung, [ring(s0, hung, rim - drop(s0)), ring(s1, hung, rim - drop(s1))]));
    const lid = endPlate(section).map((p) => add(p, [FASCIA, 0]));
    const ends: [open: boolean, s: number, other: number][] = [[!has((edge + count - 1) % count), 0, SHEET], [!has(next), len - SHEET, len]];
    for (const [open, s0, s1] of ends) {
      if (!open) continue;
      const flat = (s: number) => lid.map(([x, y]): Point3 => [...along(along(a, u, s), out, x), rim - drop(s) + y] as Point3);
      skins.push(skin(lid, [flat(s0), flat(s1)]));
    }
    const top = rim + BELOW;
    const board: Point[] = [[0, -Math.max(roof.fascia, 100)], [FASCIA, -Math.max(roof.fascia, 100)], [FASCIA, 0], [0, 0]];
    return [
      { kind: 'gutter', edge, place: 0, skins, length: len },
      { kind: 'board', edge, place: 0, skins: [skin(board, [ring(0, board, top), ring(len, board, top)])], length: len },
    ];
  });

  const number = new Map<number, number>();
  const deep = set.profile === 'box' ? 0.8 * set.width : set.width / 2;
  for (const { edge, s, c, run } of outletPoints(plan, set)) {
    const place = number.get(edge) ?? 0;
    number.set(edge, place + 1);
    const z = rimOf(edge) - drops.get(edge)!(s) - deep + SHEET;
    if (z - ground < 200) continue;
    // down along the wall, which may end before the eaves do
    const [from, to] = [outline.poly[edge], outline.poly[(edge + 1) % count]];
    const clear = OFF_WALL + set.pipeSize / 2;
    const long = distance(from, to);
    const along0 = Math.min(long - clear, Math.max(clear, dot(sub(c, from), run.u)));
    const foot = along(along(from, run.u, along0), run.out, clear);
    const back = distance(c, foot);
    const path: Point3[] = [[...c, z]];
    const bent = back > 50 && z - back * 0.7 - 300 > ground;
    if (bent) path.push([...c, z - 100], [...foot, z - 100 - back * 0.7]);
    path.push([...(bent ? foot : c), ground]);
    parts.push({ kind: 'pipe', edge, place, skins: [pipe(path, set, run)], length: z - ground });
  }
  return parts;
}

/// A pipe along a path that begins and ends upright. Each bend is mitred.
function pipe(path: readonly Point3[], { pipe: form, pipeSize }: Gutters, { u, out }: GutterRun): Skin {
  const r = pipeSize / 2;
  const section: Point[] = form === 'square'
    ? ([[-1, -1], [1, -1], [1, 1], [-1, 1]] as const).map(([x, y]) => add(mul(u, x * r), mul(out, -y * r)))
    : Array.from({ length: 16 }, (_, i) => [r * Math.cos((i * Math.PI) / 8), r * Math.sin((i * Math.PI) / 8)]);
  const way = (i: number): Point3 => {
    const d = [0, 1, 2].map((k) => path[i + 1][k] - path[i][k]);
    const long = Math.hypot(...d);
    return [d[0] / long, d[1] / long, d[2] / long];
  };
  const scalar = (a: Point3, b: Point3) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
  let ring = section.map(([x, y]): Point3 => [path[0][0] + x, path[0][1] + y, path[0][2]]);
  const rings = [ring];
  for (let i = 1; i < path.length; i++) {
    const from = way(i - 1);
    const to = i + 1 < path.length ? way(i) : from;
    const across: Point3 = [from[0] + to[0], from[1] + to[1], from[2] + to[2]];
    ring = ring.map((p): Point3 => {
      const t = scalar([path[i][0] - p[0], path[i][1] - p[1], path[i][2] - p[2]], across) / scalar(from, across);
      return [p[0] + from[0] * t, p[1] + from[1] * t, p[2] + from[2] * t];
    });
    rings.push(ring);
  }
  return skin(section, rings);
}
