/// The shapes of trees and shrubs, from a few figures: a trunk and a crown turned about it, or bare branches. Lengths
/// are metres, z is up, and the tree stands on the origin.

import { randomFrom } from '../../../base/random';

/**
 * The list is there at run time as well as in the type, so that `treeSpec` can check a shape that
 * comes from stored data.
 */
export const SHAPES = ['round', 'oval', 'cone', 'column', 'umbrella', 'weeping'] as const;
export type CrownShape = (typeof SHAPES)[number];

export interface TreeSpec {
  height: number;
  crown: number; // width
  shape: CrownShape;
  leaf: boolean;
  trunkClear: number; // below the crown
  trunkDia: number;
}

/**
 * Shares of the crown in `PROFILE`, metres once `crownRings` has scaled them.
 */
type Ring = readonly [r: number, z: number];
type Corner = readonly [x: number, y: number, z: number];

/// An egg that is widest at a share of its height. Its rings turn by no more than a person sees as round.
const egg = (widest: number, full = 1): Ring[] =>
  Array.from({ length: 11 }, (_, i) => {
    // Eleven rings from -90° to 90° in steps of 18°.
    const angle = ((i - 5) * Math.PI) / 10;
    // The two ends are set to exactly 0 so that `revolve` closes them in a point. A power below 1
    // makes the egg fuller: at 72° the radius is 0.31 with 1 and 0.49 with 0.6.
    const r = i % 10 ? Math.cos(angle) ** full : 0;
    // The lower half is stretched over `widest` and the upper half over the rest, and they meet at
    // the widest ring.
    return [r, i < 5 ? widest * (1 + Math.sin(angle)) : widest + (1 - widest) * Math.sin(angle)];
  });

/// Crowns from the bottom up: shares of the crown's radius and of its height.
const PROFILE: Record<CrownShape, readonly Ring[]> = {
  round: egg(0.5),
  oval: egg(0.4, 0.85),
  cone: [[0, 0], [0.94, 0.01], [1, 0.05], [0.68, 0.34], [0.35, 0.67], [0, 1]],
  column: egg(0.35, 0.6),
  umbrella: egg(0.3, 0.8),
  weeping: [[0.86, 0], [0.96, 0.08], ...egg(0.2).slice(5)],
};
const SEG = 16;

const within = (value: unknown, low: number, high: number, missing: number) => {
  // `Number(null)` is 0, which would pass as a figure; hence the test for null below. What is no
  // finite number gives `missing`, and a finite one is brought into the range.
  const number = Number(value);
  return value !== undefined && value !== null && Number.isFinite(number) ? Math.min(high, Math.max(low, number)) : missing;
};

export function treeSpec(given: Partial<TreeSpec> = {}): TreeSpec {
  // Comes first because the limits and defaults of the trunk depend on it: a height of 10 gives a
  // clear trunk of 2.4 and a diameter of 0.25.
  const height = within(given.height, 0.1, 120, 8);
  return {
    height,
    crown: within(given.crown, 0.05, 60, 5),
    shape: SHAPES.find((shape) => shape === given.shape) ?? 'round',
    leaf: given.leaf !== false,
    trunkClear: within(given.trunkClear, 0, height, Math.min(2.4, height * 0.25)),
    trunkDia: within(given.trunkDia, 0.01, 6, Math.max(0.06, height * 0.025)),
  };
}

export function crownRings({ height, crown, shape, trunkClear }: TreeSpec): Ring[] {
  // Leaves the crown at least a tenth of the height, however long the clear trunk is.
  const bottom = Math.min(0.9 * height, shape === 'weeping' ? Math.max(trunkClear, 0.15 * height) : trunkClear);
  // With height 10, crown 5 and a clear trunk of 2.4, the widest ring of a round crown has radius
  // 2.5 and lies at 2.4 + 0.5 × 7.6 = 6.2.
  return PROFILE[shape].map(([r, z]): Ring => [(r * crown) / 2, bottom + z * (height - bottom)]);
}

const POINT = 1e-9;

/// A surface turned about the axis from rings that go up. It faces outwards.
export function revolve(rings: readonly Ring[], positions: number[], indices: number[], start = 0): void {
  const rows = rings.map(([r, z]) => {
    // Counted from what the arrays already hold, so that several bodies can share one pair of
    // arrays.
    const first = positions.length / 3;
    if (r <= POINT) positions.push(0, 0, z);
    else for (let i = 0; i < SEG; i++) positions.push(r * Math.cos(start + (2 * Math.PI * i) / SEG), r * Math.sin(start + (2 * Math.PI * i) / SEG), z);
    return { first, single: r <= POINT };
  });
  for (let k = 1; k < rows.length; k++) {
    const [a, b] = [rows[k - 1], rows[k]];
    for (let i = 0; i < SEG; i++) {
      // The last side returns to the first corner instead of a copy of it; otherwise the surface
      // would have an open seam.
      const j = (i + 1) % SEG;
      // Two points in a row have no surface between them. A point beside a ring gives one triangle
      // per side, two rings give two.
      if (a.single && b.single) continue;
      if (a.single) indices.push(a.first, b.first + j, b.first + i);
      else if (b.single) indices.push(a.first + i, a.first + j, b.first);
      else indices.push(a.first + i, a.first + j, b.first + j, a.first + i, b.first + j, b.first + i);
    }
  }
  // Closes an end that is a ring and not a point, with a fan about a new centre. The bottom fan
  // runs the other way round so that it faces down.
  const cap = ({ first, single }: (typeof rows)[number], z: number, up: boolean) => {
    if (single) return;
    const centre = positions.length / 3;
    positions.push(0, 0, z);
    for (let i = 0; i < SEG; i++) {
      const j = (i + 1) % SEG;
      indices.push(centre, first + (up ? i : j), first + (up ? j : i));
    }
  };
  cap(rows[0], rings[0][1], false);
  cap(rows[rows.length - 1], rings[rings.length - 1][1], true);
}

/// A square stick.
export function prism(p0: Corner, p1: Corner, w: number, positions: number[], indices: number[]): void {
  const d = [0, 1, 2].map((axis) => p1[axis] - p0[axis]);
  // Where both ends coincide the length is taken as 1, which avoids a division by zero.
  const long = Math.hypot(...d) || 1;
  const u = d.map((each) => each / long);
  const flat = Math.hypot(u[0], u[1]);
  // An upright stick has no horizontal direction to take a normal from, so the x axis serves.
  const v = flat < 1e-6 ? [1, 0, 0] : [-u[1] / flat, u[0] / flat, 0];
  const x = [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]];
  const first = positions.length / 3;
  // Corners 0 to 3 surround `p0` and 4 to 7 surround `p1`, in the same order. `w` is the full
  // side, hence the half.
  for (const p of [p0, p1]) for (const [a, b] of [[1, 1], [-1, 1], [-1, -1], [1, -1]]) for (let axis = 0; axis < 3; axis++) positions.push(p[axis] + (w / 2) * (a * v[axis] + b * x[axis]));
  const add = (...corners: number[]) => indices.push(...corners.map((corner) => first + corner));
  for (let i = 0; i < 4; i++) {
    const j = (i + 1) % 4;
    add(i, j, 4 + j, i, 4 + j, 4 + i);
  }
  // The end at `p0` runs backwards and the one at `p1` forwards, so that both face outwards.
  add(0, 2, 1, 0, 3, 2, 4, 5, 6, 4, 6, 7);
}

export interface Part {
  positions: number[];
  indices: number[];
}

/// Trunk with its branches, and the crown of a tree in leaf.
export function treeMesh(spec: TreeSpec, seed: number): { wood: Part; leaves: Part | null } {
  const wood: Part = { positions: [], indices: [] };
  const rings = crownRings(spec);
  const low = rings[0][1];
  const [t, top] = [spec.trunkDia / 2, spec.leaf ? low + 0.25 * (spec.height - low) : spec.height * 0.82];
  // The rings must go up. A bare tree 10 high with its crown from 9 would have its trunk top at
  // 8.2, so the top is lifted to 9.01.
  revolve([[t, 0], [0.75 * t, low], [0.35 * t, Math.max(top, low + 0.01)]], wood.positions, wood.indices);
  if (spec.leaf) {
    const leaves: Part = { positions: [], indices: [] };
    // Turned by half a side against the trunk.
    revolve(rings, leaves.positions, leaves.indices, Math.PI / SEG);
    return { wood, leaves };
  }
  // The seed fixes the bare branches through the order of the draws below; one draw more or fewer
  // changes the trees that follow from a seed.
  const random = randomFrom(seed);
  const count = 14;
  // The crown's radius at a height, interpolated between the rings below and above it, so that
  // bare branches keep to the shape of the crown.
  const radiusAt = (z: number) => {
    const k = Math.max(1, rings.findIndex(([, each]) => each >= z));
    const [a, b] = [rings[k - 1], rings[k] ?? rings[k - 1]];
    return a[0] + (b[0] - a[0]) * (b[1] > a[1] ? (z - a[1]) / (b[1] - a[1]) : 0);
  };
  for (let i = 0; i < count; i++) {
    const from = low + ((spec.height - low) * 0.75 * i) / count;
    // 2.4 radians is about 137.5°, which keeps successive branches from standing above one
    // another.
    const angle = i * 2.4 + random() * 0.8;
    const to = Math.min(spec.height * 0.97, from + (spec.height - low) * (0.18 + 0.14 * random()));
    const r = radiusAt(to) * (0.75 + 0.2 * random());
    const tip: Corner = [r * Math.cos(angle), r * Math.sin(angle), to];
    prism([0, 0, from], tip, t * 0.5, wood.positions, wood.indices);
    for (const side of [-1, 1]) {
      const turned = angle + side * (0.4 + 0.3 * random());
      // The same share of all three coordinates puts the fork on the branch's own axis.
      const half: Corner = [tip[0] * 0.55, tip[1] * 0.55, from + (to - from) * 0.55];
      prism(half, [half[0] + r * 0.4 * Math.cos(turned), half[1] + r * 0.4 * Math.sin(turned), to + 0.04 * spec.height], t * 0.25, wood.positions, wood.indices);
    }
  }
  return { wood, leaves: null };
}

/// Its outlines seen from the side.
export function treeOutline(given: Partial<TreeSpec>): { trunk: [number, number][]; crown: [number, number][] } {
  const spec = treeSpec(given);
  const rings = crownRings(spec);
  const [t, z0] = [spec.trunkDia / 2, rings[0][1]];
  // Up the right side and back down the left. `|| 0` turns the -0 of a pointed end into 0.
  const crown: [number, number][] = spec.leaf ? [...rings.map(([r, z]): [number, number] => [r, z]), ...rings.toReversed().map(([r, z]): [number, number] => [-r || 0, z])] : [];
  // Drops a point equal to the one before it, such as the tip, which ends one side and starts the
  // other.
  return { trunk: [[-t, 0], [t, 0], [0.6 * t, z0], [-0.6 * t, z0]], crown: crown.filter(([x, z], i) => !i || x !== crown[i - 1][0] || z !== crown[i - 1][1]) };
}

export function treePlan(given: Partial<TreeSpec>, n = 24): { r: number; ring: [number, number][] } {
  const r = treeSpec(given).crown / 2;
  return { r, ring: Array.from({ length: n }, (_, i) => [r * Math.cos((2 * Math.PI * i) / n), r * Math.sin((2 * Math.PI * i) / n)]) };
}

/// Equal for trees with equal meshes: in leaf, the seed makes no difference.
export function treeKey(given: Partial<TreeSpec>, seed = 1): string {
  const { shape, leaf, height, crown, trunkClear, trunkDia } = treeSpec(given);
  // Built from the completed figures, so a default that is left out and one that is written out
  // give the same key.
  return [shape, leaf ? 'L' : 'B', height, crown, trunkClear, trunkDia, leaf ? 0 : seed | 0].join('|');
}
