/// Which movements of the nodes are unknown, and the matrix that holds them: supports take movements out, rigid floors
/// express them by the three of the floor.

import type { FrameModel, Vec3 } from './model';
import { addEntry, emptyPanels, entry, plan, type Block, type Panels, type Plan } from './sparse';

/// A part with stiffness: the movements it joins (node × 6 + component) and its matrix over them, in the model's axes.
export interface Element {
  /**
   * They come in runs of six, one run for each node and starting at its ux: the code below steps
   * by six and divides by six to find the nodes.
   */
  dofs: Int32Array;
  /**
   * Row by row and full, both halves: which half is read depends on the order of the equations,
   * not on the order in here.
   */
  k: Float64Array;
}

/// A turn that no part holds, as at a node where all members end in hinges. It is held by a stiffness of its own, which
/// takes no load unless one acts there.
interface Lock {
  node: number;
  axis: Vec3;
  k: number;
}

/**
 * A movement has an equation of its own, or is tied to those of a floor, or has neither. The last
 * kind is held or belongs to a node that no element joins, and stays at zero.
 */
export interface Equations {
  order: Plan;
  held: Uint8Array; // by movement
  eq: Int32Array; // by movement: its equation, or -1
  ties: Map<number, [number, number][]>; // movements on rigid floors: equations and factors
  springs: [number, number][]; // movement, stiffness
  floors: { centre: Vec3; first: number }[]; // equations of ux, uy and the turn about the vertical
}

/**
 * Sorts out supports, joined nodes and floors first, since these decide how many equations each
 * node keeps. Only then is the order planned and each movement numbered.
 */
export function equationsOf({ supports, diaphragms = [] }: FrameModel, idx: ReadonlyMap<string, number>, P: readonly Vec3[], joined: readonly Int32Array[]): Equations {
  const nn = P.length;
  const held = new Uint8Array(6 * nn);
  const springs: [number, number][] = [];
  for (const { node, fix, k = [] } of supports) {
    const at = idx.get(node);
    if (at === undefined) continue;
    fix.forEach((on, c) => {
      // A held movement ignores its spring, and a stiffness that is missing, zero or negative adds
      // none.
      if (on) held[6 * at + c] = 1;
      else if (k[c] > 0) springs.push([6 * at + c, k[c]]);
    });
  }
  // A node that no element joins gets no equations, as its rows would be empty and the matrix
  // could not be solved.
  const used = new Uint8Array(nn);
  for (const dofs of joined) for (let at = 0; at < dofs.length; at += 6) used[dofs[at] / 6] = 1;

  const floorOf = new Int32Array(nn).fill(-1);
  const floors = diaphragms.map(({ nodes }, floor) => {
    // a node that is held sideways belongs to the ground
    const on = nodes.flatMap((id) => idx.get(id) ?? []).filter((at) => used[at] && floorOf[at] < 0 && !held[6 * at] && !held[6 * at + 1] && !held[6 * at + 5]);
    // One node alone needs no tie and keeps its own movements. A node named by two floors stays
    // with the first that took it.
    if (on.length > 1) for (const at of on) floorOf[at] = floor;
    const sum = on.reduce(([x, y, z], at) => [x + P[at][0], y + P[at][1], z + P[at][2]], [0, 0, 0]);
    return { size: on.length > 1 ? 3 : 0, centre: sum.map((value) => value / (on.length || 1)) as unknown as Vec3 };
  });

  // A node on a floor gives up ux, uy and the turn about the vertical, and keeps at most uz and
  // the two other turns.
  const own = (at: number) => [0, 1, 2, 3, 4, 5].filter((c) => !held[6 * at + c] && !(floorOf[at] >= 0 && (c < 2 || c === 5)));
  // Nodes come first, then floors, so floor f is block nn + f. The cliques and the starts below
  // count on this order.
  const blocks: Block[] = [
    ...P.map((at, node) => ({ at, size: used[node] ? own(node).length : 0 })),
    ...floors.map(({ centre, size }) => ({ at: centre, size, last: true })),
  ];
  // The floors of an element's nodes join its clique, because its stiffness is also written to the
  // equations of those floors.
  const cliques = joined.map((dofs) => {
    const set = new Set<number>();
    for (let at = 0; at < dofs.length; at += 6) {
      const node = dofs[at] / 6;
      set.add(node);
      if (floorOf[node] >= 0) set.add(nn + floorOf[node]);
    }
    return [...set];
  });
  const order = plan(blocks, cliques);
  const eq = new Int32Array(6 * nn).fill(-1);
  const ties: Equations['ties'] = new Map();
  for (let node = 0; node < nn; node++) {
    if (!used[node]) continue;
    // Numbers run on from the start of the block in the order of `own`, the same list that gave
    // the block its size.
    own(node).forEach((c, k) => (eq[6 * node + c] = order.start[node] + k));
    const floor = floorOf[node];
    if (floor < 0) continue;
    const first = order.start[nn + floor];
    const [dx, dy] = [P[node][0] - floors[floor].centre[0], P[node][1] - floors[floor].centre[1]];
    // A small turn moves a node by -dy along x and dx along y for each radian. With dy = 3000 mm
    // and a turn of 0.001, ux is 3 mm less than that of the centre.
    ties.set(6 * node, [[first, 1], [first + 2, -dy]]);
    ties.set(6 * node + 1, [[first + 1, 1], [first + 2, dx]]);
    ties.set(6 * node + 5, [[first + 2, 1]]);
  }
  // Floors without equations are dropped here, but `at` still counts all of them, so the starts
  // fit.
  return { order, held, eq, ties, springs, floors: floors.flatMap(({ centre, size }, at) => (size ? [{ centre, first: order.start[nn + at] }] : [])) };
}

/// What a movement is made of.
export const termsOf = ({ eq, ties }: Equations, dof: number): readonly (readonly [number, number])[] => (eq[dof] >= 0 ? [[eq[dof], 1]] : (ties.get(dof) ?? []));

function addElement(equations: Equations, panels: Panels, { dofs, k }: Element): void {
  const n = dofs.length;
  const { eq, ties, order } = equations;
  if (ties.size && dofs.some((dof) => ties.has(dof))) {
    const terms = [...dofs].map((dof) => termsOf(equations, dof));
    // Each entry is spread by the factors of its row and its column. Just the half with a >= b is
    // stored, and since p and q both run over everything, no share is lost.
    for (let p = 0; p < n; p++) for (let q = 0; q < n; q++) for (const [a, f] of terms[p]) for (const [b, g] of terms[q]) if (a >= b) addEntry(order, panels, a, b, f * g * k[p * n + q]);
    return;
  }
  for (let p = 0; p < n; p++) {
    const a = eq[dofs[p]];
    if (a < 0) continue;
    for (let q = 0; q < n; q++) {
      const b = eq[dofs[q]];
      if (b >= 0 && a >= b && k[p * n + q]) addEntry(order, panels, a, b, k[p * n + q]);
    }
  }
}

/// The matrix of all parts and springs, with the turns locked that nothing holds.
export function assemble(equations: Equations, elements: Iterable<Element>, nn: number): { panels: Panels; locks: Lock[] } {
  const { order, eq, springs } = equations;
  const panels = emptyPanels(order);
  for (const element of elements) addElement(equations, panels, element);
  // A spring under a rigid floor also resists its turn: on ux it adds k to the shift, k · dy² to
  // the turn, and -k · dy between them.
  for (const [dof, k] of springs) for (const [a, f] of termsOf(equations, dof)) for (const [b, g] of termsOf(equations, dof)) if (a >= b) addEntry(order, panels, a, b, f * g * k);
  const turns = (node: number) => [3, 4, 5].map((c) => eq[6 * node + c]);
  let usual = 0;
  // The largest turning stiffness in the model, a measure for nodes that have none themselves.
  for (let node = 0; node < nn; node++) for (const a of turns(node)) if (a >= 0) usual = Math.max(usual, entry(order, panels, a, a));
  const locks: Lock[] = [];
  for (let node = 0; node < nn; node++) {
    const own = turns(node);
    // Nothing to lock where no turn has an equation of its own.
    if (own.every((a) => a < 0)) continue;
    const block = new Float64Array(9);
    // Turns without an equation get a stiff diagonal and no coupling, so they are not taken for
    // loose ones.
    own.forEach((a, r) => own.forEach((b, c) => (block[r * 3 + c] = a >= 0 && b >= 0 ? entry(order, panels, a, b) : r === c ? usual || 1 : 0)));
    const largest = Math.max(block[0], block[4], block[8]);
    // Most of the work is spared here: with no coupling the diagonals are the eigenvalues, and
    // none of them is near zero.
    if (Math.min(block[0], block[4], block[8]) > 1e-3 * largest && block[1] === 0 && block[2] === 0 && block[5] === 0) continue;
    const { values, vectors } = eigSym3(block);
    values.forEach((value, at) => {
      // The tiny lower bound keeps the limit above zero for an empty block, where all values are 0
      // and each needs a lock.
      if (value > 1e-10 * Math.max(largest, 1e-300)) return;
      const k = largest || usual || 1;
      const axis = vectors[at];
      // Adds k · axis · axisᵀ, which stiffens the turn about this axis and leaves those at right
      // angles to it as they were. For the axis (0, 0, 1) only the diagonal of the third turn
      // grows.
      own.forEach((a, r) => own.forEach((b, c) => a >= 0 && b >= 0 && a >= b && addEntry(order, panels, a, b, k * axis[r] * axis[c])));
      locks.push({ node, axis, k });
    });
  }
  return { panels, locks };
}

/**
 * Gathers loads by movement into loads by equation. A force on a floor node goes to the floor with
 * its moment about the centre: Fx at dy gives -dy · Fx. Loads on held movements drop out.
 */
export function reduced(equations: Equations, full: ArrayLike<number>): Float64Array {
  const { eq, ties, order } = equations;
  const out = new Float64Array(order.n);
  for (let dof = 0; dof < full.length; dof++) if (eq[dof] >= 0) out[eq[dof]] += full[dof];
  for (const [dof, terms] of ties) for (const [a, f] of terms) out[a] += f * full[dof];
  return out;
}

/**
 * The way back, from the solved equations to all movements, with the same factors as `reduced`.
 * Movements without any equation stay 0.
 */
export function expanded({ eq, ties }: Equations, x: Float64Array): Float64Array {
  const out = new Float64Array(eq.length);
  for (let dof = 0; dof < eq.length; dof++) if (eq[dof] >= 0) out[dof] = x[eq[dof]];
  for (const [dof, terms] of ties) out[dof] = terms.reduce((sum, [a, f]) => sum + f * x[a], 0);
  return out;
}

/// Eigenvalues of a symmetric matrix of three rows, the least first, with their unit vectors (cyclic Jacobi).
export function eigSym3(matrix: ArrayLike<number>): { values: number[]; vectors: Vec3[] } {
  const a = Float64Array.from(matrix);
  const V = Float64Array.from([1, 0, 0, 0, 1, 0, 0, 0, 1]);
  const turn = (of: Float64Array, p: number, q: number, c: number, s: number) => {
    const [x, y] = [of[p], of[q]];
    of[p] = c * x - s * y;
    of[q] = s * x + c * y;
  };
  for (let sweep = 0; sweep < 50; sweep++) {
    const off = Math.abs(a[1]) + Math.abs(a[2]) + Math.abs(a[5]);
    // The first test ends an empty matrix, for which the relative one could never hold.
    if (off <= 1e-300 || off < 1e-15 * (Math.abs(a[0]) + Math.abs(a[4]) + Math.abs(a[8]))) break;
    for (const [p, q] of [[0, 1], [0, 2], [1, 2]]) {
      // Already zero, and theta would divide by it.
      if (a[p * 3 + q] === 0) continue;
      const theta = (a[q * 4] - a[p * 4]) / (2 * a[p * 3 + q]);
      // The smaller of the two possible turns, at most 45°, which keeps the sweeps converging.
      // Equal diagonals give theta = 0, t = 1 and c = 1/√2.
      const t = (theta < 0 ? -1 : 1) / (Math.abs(theta) + Math.sqrt(theta * theta + 1));
      const c = 1 / Math.sqrt(t * t + 1);
      for (let k = 0; k < 3; k++) turn(a, k * 3 + p, k * 3 + q, c, t * c);
      // Columns first, then rows: both are needed to clear the entry and keep the matrix
      // symmetric. V takes the columns only, so its columns become the eigenvectors.
      for (let k = 0; k < 3; k++) turn(a, p * 3 + k, q * 3 + k, c, t * c);
      for (let k = 0; k < 3; k++) turn(V, k * 3 + p, k * 3 + q, c, t * c);
    }
  }
  const found = [0, 1, 2].map((k) => ({ value: a[k * 4], vector: [V[k], V[3 + k], V[6 + k]] as Vec3 })).sort((p, q) => p.value - q.value);
  return { values: found.map(({ value }) => value), vectors: found.map(({ vector }) => vector) };
}
