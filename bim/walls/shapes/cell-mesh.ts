/// One closed body from pieces of a plan, each with heights of its own above and below. Pieces that touch share
/// their corners, and where they differ in height the step between them is closed.

import { add, distance, mix, mul, nearestOn, type Point } from '../../../base/plane';
import { triangulate } from '../../ifc/geometry/faces/triangulate';

/**
 * Crossings between neighbours are found as if heights ran straight along an edge, so a height
 * that bends within one would be met at the wrong place.
 */
export type Height = (p: Point) => number;

export interface Cell {
  poly: readonly Point[]; // convex, anticlockwise
  base: Height;
  top: Height;
}

export interface CellMesh {
  positions: [x: number, y: number, z: number][];
  indices: number[];
}

/// What lies closer than this is one, in plan and in height.
const SAME = 0.02; // mm

interface Ring {
  cell: Cell;
  corners: number[]; // places in the list of plan corners
}

/**
 * Corners are merged and put into the edges they lie on before any face is made, so neighbours
 * have the same edges in opposite directions. Heights then become levels at each corner, and faces
 * are built from pairs of corner and level, which lets touching pieces use the same vertices.
 */
export function cellMesh(cells: readonly Cell[]): CellMesh {
  const corners: Point[] = [];
  const cornerAt = (p: Point): number => {
    const found = corners.findIndex((q) => Math.abs(q[0] - p[0]) < SAME && Math.abs(q[1] - p[1]) < SAME);
    return found >= 0 ? found : corners.push(p) - 1;
  };
  const first = cells.map((cell): Ring => ({ cell, corners: cell.poly.map(cornerAt) }));
  let rings = first.map((ring) => withCornersOnEdges(ring, corners));
  const before = corners.length;
  for (const p of crossings(rings, corners)) cornerAt(p);
  // Starts from the first rings again, as a new corner may lie on edges of several pieces.
  if (corners.length > before) rings = first.map((ring) => withCornersOnEdges(ring, corners));

  // the heights that occur at each corner, lowest first; equal ones are one
  const heights: number[][] = corners.map(() => []);
  const spans = rings.map(({ cell, corners: ring }) =>
    ring.map((c) => {
      const base = cell.base(corners[c]);
      // A top below its base is raised to it, so the piece has no thickness there instead of being
      // inside out.
      return [base, Math.max(base, cell.top(corners[c]))];
    }),
  );
  rings.forEach(({ corners: ring }, r) => ring.forEach((c, i) => heights[c].push(...spans[r][i])));
  for (const [c, all] of heights.entries()) {
    // Each height is compared with the one before it in the sorted list, kept or not, so a run of
    // close heights shrinks to its lowest.
    heights[c] = all.sort((a, b) => a - b).filter((z, i, sorted) => i === 0 || z - sorted[i - 1] >= SAME);
  }
  // The highest level not above z. A height that was merged away thus finds the lowest of its run.
  const levelOf = (c: number, z: number): number => {
    const all = heights[c];
    let level = 0;
    while (level + 1 < all.length && all[level + 1] <= z + 1e-9) level++;
    return level;
  };

  const positions: CellMesh['positions'] = [];
  const known = new Map<string, number>();
  const vertex = (c: number, level: number): number => {
    const key = `${c} ${level}`;
    const at = known.get(key) ?? positions.push([...corners[c], heights[c][level]]) - 1;
    known.set(key, at);
    return at;
  };
  const indices: number[] = [];
  // Where base and top meet at a corner they are one vertex, and a triangle that uses it twice is
  // left out.
  const triangle = (a: number, b: number, c: number) => a !== b && b !== c && c !== a && indices.push(a, b, c);

  const edges = new Map<string, { r: number; i: number }>();
  rings.forEach(({ corners: ring }, r) => ring.forEach((c, i) => edges.set(`${c} ${ring[(i + 1) % ring.length]}`, { r, i })));
  const ends = (r: number, i: number) => {
    const { corners: ring } = rings[r];
    const next = (i + 1) % ring.length;
    return [0, 1].map((side) => [levelOf(ring[i], spans[r][i][side]), levelOf(ring[next], spans[r][next][side])]);
  };
  rings.forEach(({ corners: ring }, r) => {
    // Triangulated flat, so that top and base get the same triangles whatever their slopes. The
    // base turns them round to face down.
    const flat = ring.map((c) => [...corners[c], 0]);
    const [low, high] = [0, 1].map((side) => ring.map((c, i) => vertex(c, levelOf(c, spans[r][i][side]))));
    const faces = triangulate(flat);
    for (let k = 0; k < faces.length; k += 3) {
      const [a, b, c] = faces.slice(k, k + 3);
      triangle(high[a], high[b], high[c]);
      triangle(low[a], low[c], low[b]);
    }
    ring.forEach((c, i) => {
      const d = ring[(i + 1) % ring.length];
      const [base, top] = ends(r, i);
      // Twice the height at the middle of the edge. That is enough to tell which line is higher,
      // since lines that cross got a corner at the crossing.
      const middle = ([from, to]: number[]) => heights[c][from] + heights[d][to];
      const other = edges.get(`${d} ${c}`);
      // The neighbour runs along this edge from d to c, so its pairs are turned round to match.
      const [otherBase, otherTop] = other ? ends(other.r, other.i).map(([to, from]) => [from, to]) : [top, top];
      const side = (low: number[], high: number[]) => {
        if (middle(low) < middle(high)) strip(c, d, low, high);
      };
      // Without a common height the whole side is open. Otherwise what stands below or above the
      // neighbour is closed: 0 to 3000 beside 0 to 2500 gives a strip from 2500 to 3000, and the
      // neighbour adds none.
      if (!other || middle(otherTop) <= middle(base) || middle(otherBase) >= middle(top)) side(base, top);
      else {
        side(base, otherBase);
        side(otherTop, top);
      }
    });
  });
  return { positions, indices };

  /// An upright face over the edge from c to d, seen from its right.
  function strip(c: number, d: number, [c0, d0]: number[], [c1, d1]: number[]): void {
    const part = (corner: number, from: number, to: number, level: number) => {
      const all = heights[corner];
      return all[to] > all[from] ? (all[level] - all[from]) / (all[to] - all[from]) : 1;
    };
    // Climbs through all levels at both corners, so that no vertex of another piece is left in the
    // middle of a side. The corner whose next level is the smaller part of its climb goes first:
    // with 0, 1000, 3000 at c and 0, 3000 at d, c leads with a third.
    for (let [i, j] = [c0, d0]; i < c1 || j < d1; ) {
      if (j < d1 && (i >= c1 || part(d, d0, d1, j + 1) <= part(c, c0, c1, i + 1))) {
        triangle(vertex(c, i), vertex(d, j), vertex(d, j + 1));
        j++;
      } else {
        triangle(vertex(c, i), vertex(d, j), vertex(c, i + 1));
        i++;
      }
    }
  }
}

/**
 * Adds the corners that lie within an edge, in order along it. Without them a long edge beside two
 * short ones would find no neighbour.
 */
function withCornersOnEdges({ cell, corners: ring }: Ring, corners: readonly Point[]): Ring {
  const whole = ring.flatMap((c, i) => {
    const [a, b] = [corners[c], corners[ring[(i + 1) % ring.length]]];
    const on = corners.flatMap((p, k) => {
      if (k === c || k === ring[(i + 1) % ring.length]) return [];
      const t = nearestOn(p, a, b);
      return t > 0 && t < 1 && distance(p, mix(a, b, t)) < SAME ? [{ k, t }] : [];
    });
    return [c, ...on.sort((p, q) => p.t - q.t).map(({ k }) => k)];
  });
  return { cell, corners: whole.filter((c, i) => c !== whole[(i + 1) % whole.length]) };
}

/// Where the tops or bottoms of neighbours cross on the edge between them.
function crossings(rings: readonly Ring[], corners: readonly Point[]): Point[] {
  const edges = new Map<string, Cell>();
  const found: Point[] = [];
  for (const { cell, corners: ring } of rings) {
    ring.forEach((c, i) => {
      const d = ring[(i + 1) % ring.length];
      // The map holds the edges met so far, so a shared edge is compared once, when its second
      // piece comes.
      const other = edges.get(`${d} ${c}`);
      edges.set(`${c} ${d}`, cell);
      if (!other) return;
      const [p, q] = [corners[c], corners[d]];
      for (const mine of [cell.base, cell.top]) {
        for (const theirs of [other.base, other.top]) {
          const [from, to] = [mine(p) - theirs(p), mine(q) - theirs(q)];
          // Differences of 100 and -300 cross at 100 / 400, a quarter of the way from p. Lines
          // that meet at an end already have a corner there.
          if (Math.min(Math.abs(from), Math.abs(to)) > SAME && from * to < 0) found.push(add(p, mul([q[0] - p[0], q[1] - p[1]], from / (from - to))));
        }
      }
    });
  }
  return found;
}
