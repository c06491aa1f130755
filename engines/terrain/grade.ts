/// Building pads in the ground: a level platform within each outline, and slopes from its edge to where they meet the
/// ground. A slope of 2 runs two metres for one of height. Where the slopes of two pads would cut into each other, the
/// ground between them runs straight from one to the other.

import { relaid } from './build';
import { engraved } from './engrave';
import { chain, distanceTo, nearestOn, type Keyed, type Point } from './plan';
import type { Surface } from './surface';

export interface Pad {
  poly: readonly Point[];
  z: number;
  slope: number; // run over rise
}

interface Node {
  x: number;
  y: number;
  z: number; // of the graded ground
  away: number; // from the nearest pad
}

const MOST = 150_000; // nodes of the grid on which the slopes are found
const CLOSE = 2; // mm from a pad within which no slope ends
const CREASE = 30; // mm by which the ground may bend between two nodes without a point of its own

/// The ground with the pads graded in. A pad that reaches beyond the ground is left out.
export function graded(ground: Surface, pads: readonly Pad[]): Surface {
  const lying = pads.filter(({ poly }) => poly.length > 2 && poly.every(([x, y]) => ground.elevationAt(x, y) !== null));
  if (!lying.length) return ground;
  const least = Math.min(...lying.map(({ poly }) => Math.min(spanOf(poly, 0), spanOf(poly, 1))));
  let step = Math.min(1000, Math.max(50, least / 16));
  for (;;) {
    const nodes = reach(ground, lying, step);
    if (nodes) return laidIn(ground, lying, nodes, step);
    step *= 2;
  }
}

const spanOf = (poly: readonly Point[], axis: 0 | 1) => Math.max(...poly.map((p) => p[axis])) - Math.min(...poly.map((p) => p[axis]));

/// The graded ground at a point, or null where the ground stays as it is.
function gradedAt(ground: Surface, pads: readonly Pad[], margin: number, x: number, y: number): Node | null {
  const old = ground.elevationAt(x, y);
  if (old === null) return null;
  let [low, high, away] = [-Infinity, Infinity, Infinity];
  let [lower, upper] = [pads[0], pads[0]];
  const distances = new Map<Pad, number>();
  for (const pad of pads) {
    const d = distanceTo(pad.poly, x, y);
    if (d === 0) return { x, y, z: pad.z, away: 0 };
    distances.set(pad, d);
    away = Math.min(away, d);
    if (pad.z - d / pad.slope > low) [low, lower] = [pad.z - d / pad.slope, pad];
    if (pad.z + d / pad.slope < high) [high, upper] = [pad.z + d / pad.slope, pad];
  }
  if (low > high) {
    const [p, q] = [distances.get(lower)!, distances.get(upper)!];
    return { x, y, z: (lower.z * q + upper.z * p) / (p + q), away };
  }
  const z = Math.min(high, Math.max(low, old));
  return z === old && away >= margin ? null : { x, y, z, away };
}

const keyOf = (i: number, j: number) => `${i},${j}`;
const SIDES = [[1, 0], [-1, 0], [0, 1], [0, -1]] as const;

/// The grid's nodes in the area that changes, found outwards from the pads: a steep hill far away stays.
function reach(ground: Surface, pads: readonly Pad[], step: number): Map<string, Node> | null {
  const found = new Map<string, Node>();
  const open: [number, number][] = [];
  const visit = (i: number, j: number) => {
    const key = keyOf(i, j);
    if (found.has(key)) return;
    const node = gradedAt(ground, pads, 1.5 * step, i * step, j * step);
    if (!node) return;
    found.set(key, node);
    open.push([i, j]);
  };
  for (const { poly } of pads) {
    const range = (axis: 0 | 1) => [Math.floor(Math.min(...poly.map((p) => p[axis])) / step), Math.ceil(Math.max(...poly.map((p) => p[axis])) / step)];
    const [[i0, i1], [j0, j1]] = [range(0), range(1)];
    if ((i1 - i0) * (j1 - j0) > MOST) return null;
    for (let i = i0; i <= i1; i++) for (let j = j0; j <= j1; j++) if (distanceTo(poly, i * step, j * step) < step) visit(i, j);
  }
  while (open.length) {
    if (found.size > MOST) return null;
    const [i, j] = open.pop()!;
    for (const [di, dj] of SIDES) visit(i + di, j + dj);
  }
  return found;
}

function laidIn(ground: Surface, pads: readonly Pad[], nodes: ReadonlyMap<string, Node>, step: number): Surface {
  const rings = border(ground, pads, nodes, step);
  const { area, added, edges, add } = engraved(ground, rings, false);
  for (const { poly, z } of pads) {
    const row = poly.map(([x, y]) => add(x, y, z));
    row.forEach((v, i) => edges.push([v, row[(i + 1) % row.length]]));
  }
  for (const { x, y, z } of [...creases(nodes, step), ...feet(ground, pads, rings, step)]) add(x, y, z);
  return relaid(ground, area, added, edges);
}

/// The closed lines round the changed area, where the slopes meet the ground.
function border(ground: Surface, pads: readonly Pad[], nodes: ReadonlyMap<string, Node>, step: number): Point[][] {
  const numbers = new Map<string, number>();
  const points = new Map<string, Keyed>();
  const cut = (i: number, j: number, k: number, l: number): Keyed => {
    const [from, to] = nodes.has(keyOf(i, j)) ? [[i, j], [k, l]] : [[k, l], [i, j]];
    const name = `${keyOf(from[0], from[1])}|${keyOf(to[0], to[1])}`;
    const known = points.get(name);
    if (known) return known;
    let [low, high] = [0, 1];
    const at = (t: number): Point => [(from[0] + (to[0] - from[0]) * t) * step, (from[1] + (to[1] - from[1]) * t) * step];
    for (let round = 0; round < 20; round++) {
      const t = (low + high) / 2;
      if (gradedAt(ground, pads, 1.5 * step, ...at(t))) low = t;
      else high = t;
    }
    numbers.set(name, numbers.size);
    const [x, y] = at(Math.min(0.98, Math.max(0.02, low))); // never on a node, where two lines would touch
    const made = { x, y, k: numbers.get(name)! };
    points.set(name, made);
    return made;
  };
  const segs: [Keyed, Keyed][] = [];
  const seen = new Set<string>();
  for (const name of nodes.keys()) {
    const [ni, nj] = name.split(',').map(Number);
    for (const [i, j] of [[ni, nj], [ni - 1, nj], [ni, nj - 1], [ni - 1, nj - 1]]) {
      if (seen.has(keyOf(i, j))) continue;
      seen.add(keyOf(i, j));
      const corners = [[i, j], [i + 1, j], [i + 1, j + 1], [i, j + 1]];
      const within = corners.map(([p, q]) => nodes.has(keyOf(p, q)));
      const cuts = corners.flatMap(([p, q], at) => {
        const [r, s] = corners[(at + 1) % 4];
        return within[at] === within[(at + 1) % 4] ? [] : [cut(p, q, r, s)];
      });
      if (cuts.length === 2) segs.push([cuts[0], cuts[1]]);
      // two corners across from each other: each is cut off by itself
      else if (cuts.length === 4) segs.push(...(within[0] ? ([[cuts[3], cuts[0]], [cuts[1], cuts[2]]] as [Keyed, Keyed][]) : ([[cuts[0], cuts[1]], [cuts[2], cuts[3]]] as [Keyed, Keyed][])));
    }
  }
  return chain(segs).map(({ pts }) => pts.slice(0, -1).map(({ x, y }): Point => [x, y])).filter((ring) => ring.length > 2);
}

/// Nodes at which the slopes bend: valleys at inner corners, cones round outer ones.
function creases(nodes: ReadonlyMap<string, Node>, step: number): Node[] {
  return [...nodes].flatMap(([name, node]) => {
    if (node.away < step / 2) return [];
    const [i, j] = name.split(',').map(Number);
    const beside = (di: number, dj: number) => nodes.get(keyOf(i + di, j + dj));
    const [a, b, c, d] = SIDES.map(([di, dj]) => beside(di, dj));
    if (!a || !b || !c || !d) return [];
    return Math.max(Math.abs(a.z + b.z - 2 * node.z), Math.abs(c.z + d.z - 2 * node.z)) > CREASE ? [node] : [];
  });
}

/// Where a slope ends before it reaches the border of the changed area, which keeps off the pads. A steep one ends close
/// to its pad, like the ground above and below a retaining wall.
function feet(ground: Surface, pads: readonly Pad[], rings: readonly Point[][], step: number): Node[] {
  return rings.flat().flatMap(([x, y]) => {
    const [near] = pads.map(({ poly, z }) => ({ at: nearestOn(poly, x, y), z })).sort((p, q) => Math.hypot(p.at[0] - x, p.at[1] - y) - Math.hypot(q.at[0] - x, q.at[1] - y));
    const [nx, ny] = near.at;
    const far = Math.hypot(nx - x, ny - y);
    if (far > 1.6 * step) return [];
    const at = (t: number) => gradedAt(ground, pads, 0, nx + (x - nx) * t, ny + (y - ny) * t);
    let [low, high] = [CLOSE / far, 1];
    if (!at(low) || at(0.98)) return [];
    for (let round = 0; round < 20; round++) {
      const t = (low + high) / 2;
      if (at(t)) low = t;
      else high = t;
    }
    const foot = at(low);
    return foot && Math.abs(foot.z - near.z) > CREASE ? [foot] : [];
  });
}
