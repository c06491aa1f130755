/// Four-node plates: slabs and walls. In their plane they stretch with extra bending modes and a stiffness against
/// turning (after Hughes and Brezzi); across it they bend and shear with the shear tied at the edges (MITC4), so that
/// thin plates don't lock. Across a plate βx = θy and βy = −θx; a slab that sags has negative curvatures.

import type { Element } from './equations';
import { invSmall } from './member';
import type { FrameMaterial, FrameModel, Vec3 } from './model';

export interface PlateAxes {
  ex: Vec3;
  ey: Vec3;
  ez: Vec3;
  c: Vec3; // middle of the corners
  xy: [number, number][]; // corners about it, counter-clockwise
  order: readonly number[]; // which given corner stands at each place
  h: number[]; // how far each corner stands off the plate's own plane
  warp: number; // the largest of these
  area: number;
}

export interface PreparedPlate {
  id: string;
  nodes: number[]; // counter-clockwise
  ax: PlateAxes;
  t: number;
  E: number;
  nu: number;
  rho: number;
  share: number; // of the floor, over its own area
}

const dot = (a: Vec3, b: Vec3) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
const sub = (a: Vec3, b: Vec3): Vec3 => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
const cross = (a: Vec3, b: Vec3): Vec3 => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
const unit = (a: Vec3): Vec3 => {
  const long = Math.hypot(...a) || 1;
  return [a[0] / long, a[1] / long, a[2] / long];
};

/// Level plates take the model's axes; others have x level and y up the slope.
export function plateAxes(corners: readonly Vec3[]): PlateAxes {
  let normal = unit(cross(sub(corners[2], corners[0]), sub(corners[3], corners[1])));
  let [ex, ey, ez]: Vec3[] = [[1, 0, 0], [0, 1, 0], [0, 0, 1]];
  if (Math.abs(normal[2]) <= 0.999999) {
    ex = unit([-normal[1], normal[0], 0]);
    if (ex[0] < -1e-9 || (Math.abs(ex[0]) <= 1e-9 && ex[1] < 0)) {
      ex = [-ex[0], -ex[1], 0];
      normal = [-normal[0], -normal[1], -normal[2]];
    }
    ez = normal;
    ey = cross(ez, ex);
  }
  const c = [0, 1, 2].map((k) => corners.reduce((sum, each) => sum + each[k], 0) / 4) as unknown as Vec3;
  const local = corners.map((each) => {
    const d = sub(each, c);
    return [dot(d, ex), dot(d, ey), dot(d, ez)];
  });
  const twice = local.reduce((sum, [x, y], at) => sum + x * local[(at + 1) % 4][1] - local[(at + 1) % 4][0] * y, 0);
  const order = twice >= 0 ? [0, 1, 2, 3] : [0, 3, 2, 1];
  const h = order.map((at) => local[at][2]);
  return { ex, ey, ez, c, xy: order.map((at) => [local[at][0], local[at][1]]), order, h, warp: Math.max(...h.map(Math.abs)), area: Math.abs(twice) / 2 };
}

export function preparePlates({ plates = [] }: FrameModel, idx: ReadonlyMap<string, number>, P: readonly Vec3[], materials: ReadonlyMap<string, FrameMaterial>): PreparedPlate[] {
  return plates.flatMap(({ id, nodes, t, material, share = 1 }) => {
    const at = nodes.map((node) => idx.get(node) ?? -1);
    const made = materials.get(material);
    if (at.some((node) => node < 0) || !made || !(t > 0)) return [];
    const ax = plateAxes(at.map((node) => P[node]));
    if (!(ax.area > 0)) return [];
    const { E, rho, nu = E / (2 * made.G) - 1 } = made;
    return [{ id, nodes: ax.order.map((k) => at[k]), ax, t, E, nu, rho, share }];
  });
}

const CORNERS = [[-1, -1], [1, -1], [1, 1], [-1, 1]] as const;
const G2 = 1 / Math.sqrt(3);
const POINTS = CORNERS.map(([x, y]) => [x * G2, y * G2] as const);

interface Shape {
  N: number[];
  dx: number[]; // along x and y of the plate
  dy: number[];
  inv: readonly [number, number, number, number];
  det: number;
}

/// The shape functions at a point of the plate's square.
function shapeAt(xy: readonly (readonly [number, number])[], xi: number, eta: number): Shape {
  const N = CORNERS.map(([a, b]) => ((1 + a * xi) * (1 + b * eta)) / 4);
  const dXi = CORNERS.map(([a, b]) => (a * (1 + b * eta)) / 4);
  const dEta = CORNERS.map(([a, b]) => (b * (1 + a * xi)) / 4);
  const sum = (d: readonly number[], k: 0 | 1) => d.reduce((all, each, at) => all + each * xy[at][k], 0);
  const J = [sum(dXi, 0), sum(dXi, 1), sum(dEta, 0), sum(dEta, 1)];
  const det = J[0] * J[3] - J[1] * J[2];
  const inv = [J[3] / det, -J[1] / det, -J[2] / det, J[0] / det] as const;
  return { N, dx: N.map((_, k) => inv[0] * dXi[k] + inv[1] * dEta[k]), dy: N.map((_, k) => inv[2] * dXi[k] + inv[3] * dEta[k]), inv, det };
}

/// Curvatures from w, θx and θy of the corners.
export function bendB({ dx, dy }: Pick<Shape, 'dx' | 'dy'>): Float64Array {
  const B = new Float64Array(36);
  for (let k = 0; k < 4; k++) {
    B[3 * k + 2] = dx[k];
    B[12 + 3 * k + 1] = -dy[k];
    B[24 + 3 * k + 2] = dy[k];
    B[24 + 3 * k + 1] = -dx[k];
  }
  return B;
}

/// The shear along the square's sides at the middles of its edges: along ξ at (0, ∓1), along η at (∓1, 0).
export function tying(xy: readonly (readonly [number, number])[]): Float64Array[] {
  return ([[0, 0, -1], [0, 0, 1], [1, -1, 0], [1, 1, 0]] as const).map(([along, xi, eta]) => {
    const N = CORNERS.map(([a, b]) => ((1 + a * xi) * (1 + b * eta)) / 4);
    const d = CORNERS.map(([a, b]) => (along ? (b * (1 + a * xi)) / 4 : (a * (1 + b * eta)) / 4));
    const [x, y] = [0, 1].map((k) => d.reduce((sum, each, at) => sum + each * xy[at][k], 0));
    const row = new Float64Array(12);
    for (let k = 0; k < 4; k++) row.set([d[k], -y * N[k], x * N[k]], 3 * k);
    return row;
  });
}

export function shearB(rows: readonly Float64Array[], { inv }: Pick<Shape, 'inv'>, xi: number, eta: number): Float64Array {
  const B = new Float64Array(24);
  for (let k = 0; k < 12; k++) {
    const alongXi = ((1 - eta) * rows[0][k] + (1 + eta) * rows[1][k]) / 2;
    const alongEta = ((1 - xi) * rows[2][k] + (1 + xi) * rows[3][k]) / 2;
    B[k] = inv[0] * alongXi + inv[1] * alongEta;
    B[12 + k] = inv[2] * alongXi + inv[3] * alongEta;
  }
  return B;
}

const planeStress = (E: number, nu: number): number[] => [1, nu, 0, nu, 1, 0, 0, 0, (1 - nu) / 2].map((each) => (each * E) / (1 - nu * nu));

/// Adds Bᵀ·D·B·by for a matrix of `rows` × `n`.
function square(k: Float64Array, n: number, B: ArrayLike<number>, D: readonly number[], rows: number, by: number): void {
  const DB = new Float64Array(rows * n);
  for (let r = 0; r < rows; r++) for (let m = 0; m < rows; m++) if (D[r * rows + m]) for (let c = 0; c < n; c++) DB[r * n + c] += D[r * rows + m] * B[m * n + c];
  for (let m = 0; m < rows; m++) {
    for (let r = 0; r < n; r++) {
      const b = B[m * n + r] * by;
      if (b) for (let c = 0; c < n; c++) k[r * n + c] += b * DB[m * n + c];
    }
  }
}

/// Stretching in the plane over u and v of the corners, with two bubbles each way that let it bend.
function membrane({ ax: { xy }, t, E, nu }: PreparedPlate): Float64Array {
  const middle = shapeAt(xy, 0, 0);
  const D = planeStress(E, nu);
  const k = new Float64Array(144);
  for (const [xi, eta] of POINTS) {
    const { dx, dy, det } = shapeAt(xy, xi, eta);
    const scale = middle.det / det;
    const extra = [[middle.inv[0] * -2 * xi, middle.inv[2] * -2 * xi], [middle.inv[1] * -2 * eta, middle.inv[3] * -2 * eta]].map(([x, y]) => [x * scale, y * scale]);
    const B = new Float64Array(36);
    [...dx.map((x, at) => [x, dy[at]]), ...extra].forEach(([x, y], at) => {
      B[2 * at] = x;
      B[12 + 2 * at + 1] = y;
      B[24 + 2 * at] = y;
      B[24 + 2 * at + 1] = x;
    });
    square(k, 12, B, D, 3, det * t);
  }
  const inner = new Float64Array(16);
  for (let r = 0; r < 4; r++) for (let c = 0; c < 4; c++) inner[r * 4 + c] = k[(8 + r) * 12 + 8 + c];
  const inverse = invSmall(inner, 4)!;
  const out = new Float64Array(64);
  for (let r = 0; r < 8; r++) {
    for (let c = 0; c < 8; c++) {
      let sum = k[r * 12 + c];
      for (let p = 0; p < 4; p++) for (let q = 0; q < 4; q++) sum -= k[r * 12 + 8 + p] * inverse[p * 4 + q] * k[(8 + q) * 12 + c];
      out[r * 8 + c] = sum;
    }
  }
  return out;
}

/// Against turning about the normal: how far the corners turn beside the plate itself.
const DRILL = 0.1; // of the shear modulus

function localPlate(plate: PreparedPlate): Float64Array {
  const { ax: { xy }, t, E, nu } = plate;
  const k = new Float64Array(576);
  const put = (part: Float64Array, n: number, dofs: readonly number[]) => {
    for (let r = 0; r < n; r++) for (let c = 0; c < n; c++) k[dofs[r] * 24 + dofs[c]] += part[r * n + c];
  };
  put(membrane(plate), 8, [0, 1, 6, 7, 12, 13, 18, 19]);
  const G = E / (2 * (1 + nu));
  const bend = new Float64Array(144);
  const drill = new Float64Array(144);
  const rows = tying(xy);
  const Db = planeStress(E, nu).map((each) => (each * t ** 3) / 12);
  const Ds = [(5 / 6) * G * t, 0, 0, (5 / 6) * G * t];
  for (const [xi, eta] of POINTS) {
    const shape = shapeAt(xy, xi, eta);
    square(bend, 12, bendB(shape), Db, 3, shape.det);
    square(bend, 12, shearB(rows, shape, xi, eta), Ds, 2, shape.det);
    square(drill, 12, shape.N.flatMap((N, at) => [shape.dy[at] / 2, -shape.dx[at] / 2, N]), [DRILL * G * t], 1, shape.det);
  }
  put(bend, 12, [2, 3, 4, 8, 9, 10, 14, 15, 16, 20, 21, 22]);
  put(drill, 12, [0, 1, 5, 6, 7, 11, 12, 13, 17, 18, 19, 23]);
  return k;
}

/// From the corners' movements in the model's axes to those of their feet in the plate's plane, in its own axes.
function ownMoves({ ax: { ex, ey, ez, h } }: PreparedPlate): Float64Array[] {
  return h.map((off) => {
    const T = new Float64Array(36);
    [ex, ey, ez].forEach((axis, r) => axis.forEach((value, c) => (T[r * 6 + c] = T[(r + 3) * 6 + c + 3] = value)));
    for (let c = 0; c < 3; c++) {
      T[3 + c] = -off * ey[c];
      T[9 + c] = off * ex[c];
    }
    return T;
  });
}

export function plateElement(plate: PreparedPlate): Element {
  const local = localPlate(plate);
  const T = ownMoves(plate);
  const half = new Float64Array(576);
  const k = new Float64Array(576);
  for (let r = 0; r < 24; r++) {
    for (let b = 0; b < 4; b++) for (let m = 0; m < 6; m++) {
      const value = local[r * 24 + 6 * b + m];
      if (value) for (let c = 0; c < 6; c++) half[r * 24 + 6 * b + c] += value * T[b][m * 6 + c];
    }
  }
  for (let b = 0; b < 4; b++) for (let m = 0; m < 6; m++) for (let r = 0; r < 6; r++) {
    const value = T[b][m * 6 + r];
    if (value) for (let c = 0; c < 24; c++) k[(6 * b + r) * 24 + c] += value * half[(6 * b + m) * 24 + c];
  }
  return { dofs: Int32Array.from({ length: 24 }, (_, at) => 6 * plate.nodes[Math.floor(at / 6)] + (at % 6)), k };
}

/// What an even pressure (in the model's axes) puts on the corners.
export function plateLoads({ nodes, ax: { xy }, share: whole }: PreparedPlate, p: Vec3): { node: number; F: Vec3 }[] {
  const share = [0, 0, 0, 0];
  for (const [xi, eta] of POINTS) {
    const { N, det } = shapeAt(xy, xi, eta);
    N.forEach((value, at) => (share[at] += value * det * whole));
  }
  return nodes.map((node, at) => ({ node, F: [p[0] * share[at], p[1] * share[at], p[2] * share[at]] }));
}

/// Eight numbers in the middle of each plate: Nx, Ny, Nxy (N/mm), Mx, My, Mxy (N·mm/mm), Qx, Qy (N/mm).
export function plateResults(plates: readonly PreparedPlate[], u: Float64Array): Float64Array {
  const out = new Float64Array(8 * plates.length);
  plates.forEach((plate, index) => {
    const { nodes, ax: { xy }, t, E, nu } = plate;
    const own = ownMoves(plate).map((T, at) => Array.from({ length: 6 }, (_, r) => [0, 1, 2, 3, 4, 5].reduce((sum, c) => sum + T[r * 6 + c] * u[6 * nodes[at] + c], 0)));
    const shape = shapeAt(xy, 0, 0);
    const strain = own.reduce(([x, y, g], [a, b], at) => [x + shape.dx[at] * a, y + shape.dy[at] * b, g + shape.dy[at] * a + shape.dx[at] * b], [0, 0, 0]);
    const bent = own.flatMap(([, , w, rx, ry]) => [w, rx, ry]);
    const rowsBy = (B: Float64Array) => Array.from({ length: B.length / 12 }, (_, r) => bent.reduce((sum, value, c) => sum + B[r * 12 + c] * value, 0));
    const D = planeStress(E, nu);
    const stress = (e: readonly number[], by: number) => [0, 1, 2].map((r) => by * (D[r * 3] * e[0] + D[r * 3 + 1] * e[1] + D[r * 3 + 2] * e[2]));
    const shear = rowsBy(shearB(tying(xy), shape, 0, 0)).map((each) => ((5 / 6) * E * t * each) / (2 * (1 + nu)));
    out.set([...stress(strain, t), ...stress(rowsBy(bendB(shape)), t ** 3 / 12), ...shear], 8 * index);
  });
  return out;
}
