/// Magnetic fields of wires and electric fields in the plane, in SI units. A wire path is a list of straight pieces,
/// each carrying its current from `a` to `b`.

import { msg } from '../messages';
import { problem, type Problem } from '../problem';

export const MU0 = 1.25663706212e-6;
export const EPS0 = 8.8541878128e-12;

export type Vec = [number, number, number];

export interface CurrentSegment {
  a: Vec;
  b: Vec;
  I: number;
}

export const minus = (p: Vec, q: Vec): Vec => [p[0] - q[0], p[1] - q[1], p[2] - q[2]];
export const along = (p: Vec, u: Vec, t: number): Vec => [p[0] + t * u[0], p[1] + t * u[1], p[2] + t * u[2]];
export const dot = (p: Vec, q: Vec): number => p[0] * q[0] + p[1] * q[1] + p[2] * q[2];
const cross = (p: Vec, q: Vec): Vec => [p[1] * q[2] - p[2] * q[1], p[2] * q[0] - p[0] * q[2], p[0] * q[1] - p[1] * q[0]];
/**
 * A vector without length gives NaN, so a caller has to rule it out first, as biotSavart does.
 */
const unit = (p: Vec): Vec => along([0, 0, 0], p, 1 / Math.hypot(...p));

/// The flux density at a point, by Biot and Savart. On a piece's own line that piece adds nothing.
export function biotSavart(segs: readonly CurrentSegment[], p: Vec): Vec {
  let total: Vec = [0, 0, 0];
  for (const { a, b, I } of segs) {
    const length = Math.hypot(...minus(b, a));
    if (length === 0) continue;
    const u = unit(minus(b, a));
    const toStart = minus(a, p);
    // Signed distances along the wire, from the foot of the perpendicular through p: za to the
    // start and, below, zb to the end.
    const za = dot(toStart, u);
    const toLine = along(toStart, u, -za);
    const d = Math.hypot(...toLine);
    // On the line the formula would divide by zero. The limit scales with the piece, so it works
    // alike for millimetres and kilometres.
    if (d < 1e-12 * length) continue;
    const zb = za + length;
    // The bracket is the difference of the sines of the angles to both ends. For a long wire it
    // tends to 2, which leaves the familiar μ0·I / (2π·d).
    const size = ((MU0 * I) / (4 * Math.PI * d)) * (zb / Math.hypot(zb, d) - za / Math.hypot(za, d));
    // toLine points from p to the wire, opposite to the radius the right-hand rule needs, hence
    // the minus; dividing by d removes its length.
    total = along(total, cross(u, toLine), -size / d);
  }
  return total;
}

/// A circle around the normal, in `n` pieces; the current turns right-handed about it.
export function circleLoop(c: Vec, r: number, nrm: Vec, I: number, n = 128): CurrentSegment[] {
  const z = unit(nrm);
  // The helper axis changes when the normal is close to x, since the cross product of nearly
  // parallel vectors has almost no length to normalise.
  const x = unit(cross(Math.abs(z[0]) < 0.9 ? [1, 0, 0] : [0, 1, 0], z));
  const y = cross(z, x);
  const point = (k: number) => {
    // The remainder brings the last end point back to angle 0, so the loop closes on exactly the
    // same coordinates.
    const angle = (2 * Math.PI * (k % n)) / n;
    return along(along(c, x, r * Math.cos(angle)), y, r * Math.sin(angle));
  };
  return Array.from({ length: n }, (_, k) => ({ a: point(k), b: point(k + 1), I }));
}

/// Neumann's formula, each piece cut into `sub`.
export function mutualInductance(l1: readonly CurrentSegment[], l2: readonly CurrentSegment[], sub = 4): number {
  // Replaces each piece by short elements, placed at their midpoints: with sub = 4 they sit at
  // 1/8, 3/8, 5/8 and 7/8. The current is not read, because inductance is flux per ampere.
  const cut = (path: readonly CurrentSegment[]) =>
    path.flatMap(({ a, b }) => {
      const whole = minus(b, a);
      const dl = along([0, 0, 0], whole, 1 / sub);
      return Array.from({ length: sub }, (_, k) => ({ at: along(a, whole, (k + 0.5) / sub), dl }));
    });
  const others = cut(l2);
  let sum = 0;
  for (const one of cut(l1)) {
    for (const other of others) {
      const distance = Math.hypot(...minus(one.at, other.at));
      // Coinciding midpoints are left out, as their term would be infinite.
      if (distance >= 1e-15) sum += dot(one.dl, other.dl) / distance;
    }
  }
  return (MU0 / (4 * Math.PI)) * sum;
}

/// The complete elliptic integrals of a modulus k, by the arithmetic-geometric mean.
export function agmKE(k: number): { K: number; E: number } {
  // The modulus must lie between -1 and 1. Beyond that the root is NaN; at exactly 1 K has no
  // finite value and the loop stops only at its limit of 30 rounds.
  let [a, b, c, p] = [1, Math.sqrt(1 - k * k), k, 0.5];
  let sum = 0.5 * c * c;
  for (let round = 0; round < 30 && Math.abs(c) > 1e-16; round++) {
    // The right side is computed in full before anything is assigned, so all three means use the
    // old a and b.
    [a, b, c] = [(a + b) / 2, Math.sqrt(a * b), (a - b) / 2];
    p *= 2;
    // p doubles each round and weights c² by 1, 2, 4 and so on, after the half given to the first
    // term; E is K times one less this sum.
    sum += p * c * c;
  }
  const K = Math.PI / (2 * a);
  return { K, E: K * (1 - sum) };
}

// ---------------------------------------------------------------------------------- in the plane

export type Point = [number, number];

/**
 * Triangles refer to nodes by index and share them with their neighbours. solve2d refuses a mesh
 * with a clockwise or empty triangle.
 */
export interface Mesh {
  nodes: Point[];
  tris: [number, number, number][]; // counter-clockwise
}

/**
 * Nodes run row by row from y0, so node (i, j) has the index j · (nx + 1) + i. A single cell gives
 * the triangles (0, 1, 3) and (0, 3, 2), counter-clockwise while x1 > x0 and y1 > y0.
 */
export function gridMesh(x0: number, x1: number, y0: number, y1: number, nx: number, ny: number): Mesh {
  const nodes: Point[] = [];
  const tris: Mesh['tris'] = [];
  for (let j = 0; j <= ny; j++) for (let i = 0; i <= nx; i++) nodes.push([x0 + ((x1 - x0) * i) / nx, y0 + ((y1 - y0) * j) / ny]);
  for (let j = 0; j < ny; j++) {
    for (let i = 0; i < nx; i++) {
      const at = j * (nx + 1) + i;
      const above = at + nx + 1;
      tris.push([at, at + 1, above + 1], [at, above + 1, above]);
    }
  }
  return { nodes, tris };
}

/// A ring, or a disk when r0 is 0. With a grade above 1 the rings lie closer together inside.
export function annulusMesh(r0: number, r1: number, nr: number, nth: number, grade = 1): Mesh {
  const disk = r0 === 0;
  const nodes: Point[] = disk ? [[0, 0]] : [];
  const tris: Mesh['tris'] = [];
  // Index of a ring's first node. A disk has its centre as node 0, so with nth = 6 ring 1 starts
  // at 1 and ring 2 at 7.
  const ring = (i: number) => (disk ? 1 + (i - 1) * nth : i * nth);
  for (let i = disk ? 1 : 0; i <= nr; i++) {
    // From 1 to 3 in two steps with grade 2, the middle ring lies at 1 + 2 · 0.25 = 1.5 instead of
    // 2.
    const r = r0 + (r1 - r0) * (i / nr) ** grade;
    for (let k = 0; k < nth; k++) nodes.push([r * Math.cos((2 * Math.PI * k) / nth), r * Math.sin((2 * Math.PI * k) / nth)]);
  }
  if (disk) for (let k = 0; k < nth; k++) tris.push([0, ring(1) + k, ring(1) + ((k + 1) % nth)]);
  for (let i = disk ? 1 : 0; i < nr; i++) {
    for (let k = 0; k < nth; k++) {
      const next = (k + 1) % nth;
      // a and b lie on the inner ring, d and c outside them; the remainder in `next` joins the
      // last sector to the first.
      const [a, b, c, d] = [ring(i) + k, ring(i) + next, ring(i + 1) + next, ring(i + 1) + k];
      tris.push([a, d, c], [a, c, b]);
    }
  }
  return { nodes, tris };
}

/**
 * Either one value for the whole mesh or a list in the order of its triangles.
 */
type PerTriangle = number | readonly number[];
const of = (value: PerTriangle, triangle: number) => (typeof value === 'number' ? value : value[triangle]);

/**
 * On failure u and grad are empty, while area still holds the signed areas, so check `ok` before
 * indexing by node.
 */
export interface Solved2d {
  ok: boolean;
  u: number[]; // by node
  grad: Point[]; // by triangle
  area: number[];
  problems: Problem[];
}

/// −∇·(coefficient ∇u) = source with linear triangles; `fixed` holds the known values by node.
export function solve2d({ nodes, tris }: Mesh, coefficient: PerTriangle, source: PerTriangle, fixed: Readonly<Record<number, number>>): Solved2d {
  const n = nodes.length;
  const u = new Float64Array(n);
  const free = new Uint8Array(n).fill(1);
  // Known values go into u at once and stay there, because the search direction below is zero at
  // these nodes.
  for (const [node, value] of Object.entries(fixed)) [u[Number(node)], free[Number(node)]] = [value, 0];

  // the gradients of a triangle's three shape functions are its edges, turned and divided by twice its area
  const area: number[] = [];
  const shapes = tris.map((tri): Point[] => {
    const [a, b, c] = tri.map((node) => nodes[node]);
    const twice = (b[0] - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (b[1] - a[1]);
    area.push(twice / 2);
    return [[(b[1] - c[1]) / twice, (c[0] - b[0]) / twice], [(c[1] - a[1]) / twice, (a[0] - c[0]) / twice], [(a[1] - b[1]) / twice, (b[0] - a[0]) / twice]];
  });
  const failed = { ok: false, u: [], grad: [], area, problems: [problem('field.not-fixed', msg('wjem.field.not_fixed'))] };
  // Without a fixed node any constant could be added to u. The negated test also catches NaN and a
  // coefficient list that is too short.
  if (free.every(Boolean) || tris.some((_, i) => !(area[i] > 0 && of(coefficient, i) > 0))) return failed;

  // Multiplies by the stiffness matrix triangle by triangle without storing it: weighted gradient
  // first, then its product with each shape gradient.
  const apply = (x: Float64Array): Float64Array<ArrayBuffer> => {
    const y = new Float64Array(n);
    tris.forEach((tri, t) => {
      const [p, q, r] = shapes[t];
      const weight = of(coefficient, t) * area[t];
      const gx = weight * (p[0] * x[tri[0]] + q[0] * x[tri[1]] + r[0] * x[tri[2]]);
      const gy = weight * (p[1] * x[tri[0]] + q[1] * x[tri[1]] + r[1] * x[tri[2]]);
      y[tri[0]] += p[0] * gx + p[1] * gy;
      y[tri[1]] += q[0] * gx + q[1] * gy;
      y[tri[2]] += r[0] * gx + r[1] * gy;
    });
    return y;
  };
  const diagonal = new Float64Array(n);
  const right = new Float64Array(n);
  tris.forEach((tri, t) => {
    tri.forEach((node, k) => {
      diagonal[node] += of(coefficient, t) * area[t] * (shapes[t][k][0] ** 2 + shapes[t][k][1] ** 2);
      // A constant source is shared equally among the three corners.
      right[node] += (of(source, t) * area[t]) / 3;
    });
  });

  // conjugate gradients over the free nodes, each scaled by its diagonal
  const known = apply(u);
  // The remaining error at the free nodes, with the pull of the fixed values already taken off.
  const rest = right.map((value, i) => (free[i] ? value - known[i] : 0));
  // A node used by no triangle has a zero diagonal; it gets 0 here instead of a division by zero.
  const precondition = () => rest.map((value, i) => (free[i] && diagonal[i] > 0 ? value / diagonal[i] : 0));
  let z = precondition();
  const direction = z.slice();
  const inner = (x: Float64Array, y: Float64Array) => x.reduce((sum, value, i) => sum + value * y[i], 0);
  let size = inner(rest, z);
  // `size` is quadratic in the error, so 1e-24 means a reduction by 1e-12. If nothing needs
  // solving it is 0 and the loop is skipped, which avoids 0 / 0.
  const enough = size * 1e-24;
  for (let round = 0; round < 10 * n && size > enough; round++) {
    const moved = apply(direction).map((value, i) => (free[i] ? value : 0));
    const step = size / inner(direction, moved);
    for (let i = 0; i < n; i++) {
      u[i] += step * direction[i];
      rest[i] -= step * moved[i];
    }
    z = precondition();
    const next = inner(rest, z);
    // Needs the old `size` for the ratio, so that is replaced only afterwards.
    for (let i = 0; i < n; i++) direction[i] = z[i] + (next / size) * direction[i];
    size = next;
  }
  const grad = tris.map((tri, t) => [0, 1].map((axis) => tri.reduce((sum, node, k) => sum + shapes[t][k][axis] * u[node], 0)) as Point);
  return { ok: true, u: [...u], grad, area, problems: [] };
}

export interface Electrostatic {
  ok: true;
  V: number[]; // by node
  E: Point[]; // by triangle
  energy: number; // joules per metre of depth
  problems: Problem[];
}

/**
 * Hands permittivity and charge density to solve2d as coefficient and source, then turns the
 * gradient into the field and sums the energy. A failure is passed on, so test `ok` before reading
 * V.
 */
export function electrostatic2d(
  mesh: Mesh,
  { eps = EPS0, rho = 0, fixed }: { eps?: PerTriangle; rho?: PerTriangle; fixed: Readonly<Record<number, number>> },
): Electrostatic | (Solved2d & { ok: false }) {
  const { ok, u, grad, area, problems } = solve2d(mesh, eps, rho, fixed);
  if (!ok) return { ok, u, grad, area, problems };
  const E = grad.map(([x, y]): Point => [-x, -y]);
  const energy = E.reduce((sum, [x, y], t) => sum + 0.5 * of(eps, t) * (x * x + y * y) * area[t], 0);
  return { ok, V: u, E, energy, problems };
}

/// The force per metre of depth on the triangles inside, from the Maxwell stress on their boundary with the others.
export function maxwellForce({ nodes, tris }: Mesh, B: readonly Point[], inside: ReadonlySet<number>, mu = MU0): Point {
  const edges = new Map<number, { tri: number; from: number; to: number }[]>();
  tris.forEach((tri, t) => {
    tri.forEach((from, k) => {
      const to = tri[(k + 1) % 3];
      // Neighbours run along a shared edge in opposite directions; putting the lower index first
      // gives both the same key. With 25 nodes, edge 7 to 3 becomes 3 · 25 + 7 = 82.
      const key = Math.min(from, to) * nodes.length + Math.max(from, to);
      edges.set(key, [...(edges.get(key) ?? []), { tri: t, from, to }]);
    });
  });
  const force: Point = [0, 0];
  for (const sides of edges.values()) {
    // Only edges between an inside and an outside triangle count. The rim of the mesh has one side
    // only, so a body touching it gets no force there.
    if (sides.length !== 2 || inside.has(sides[0].tri) === inside.has(sides[1].tri)) continue;
    const { tri, from, to } = inside.has(sides[0].tri) ? sides[0] : sides[1];
    const [p, q] = [nodes[from], nodes[to]];
    const length = Math.hypot(q[0] - p[0], q[1] - p[1]);
    let n: Point = [(q[1] - p[1]) / length, (p[0] - q[0]) / length];
    const centre = [0, 1].map((axis) => tris[tri].reduce((sum, node) => sum + nodes[node][axis], 0) / 3);
    // Makes the normal point out of the inside triangle whichever way its corners run; otherwise
    // the force would change sign.
    if (n[0] * (centre[0] - p[0]) + n[1] * (centre[1] - p[1]) > 0) n = [-n[0], -n[1]];
    const b = [0, 1].map((axis) => (B[sides[0].tri][axis] + B[sides[1].tri][axis]) / 2);
    const across = b[0] * n[0] + b[1] * n[1];
    const pressure = (b[0] ** 2 + b[1] ** 2) / 2;
    // For b = n = (0, 1) and length 1 this adds (1 − 0.5) / μ, the pull of 1 / (2μ) on a pole
    // face.
    for (const axis of [0, 1]) force[axis] += ((across * b[axis] - pressure * n[axis]) * length) / mu;
  }
  return force;
}
