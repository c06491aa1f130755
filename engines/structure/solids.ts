/// Bodies of ten-node tetrahedra under pressure and forces. N, mm.

import { addEntry, backSolve, emptyPanels, factoring, plan } from './sparse';
import { faceLoad, tetK, tetStress, vonMises, type Point3 } from './tet10';

export interface SolidModel {
  nodes: readonly Point3[];
  solids: readonly { n: readonly number[]; E: number; nu: number }[];
  fix: readonly { node: number; dofs: readonly (0 | 1 | 2)[]; values?: readonly number[] }[];
  loads: { nodal?: readonly { node: number; F: Point3 }[]; pressure?: readonly { solid: number; face: number; p: number }[] };
}

export type SolidAnswer = { ok: true; u: Float64Array; reactions: Float64Array; stress: { sigma: Float64Array; vonMises: number }[] } | { ok: false; error: 'unstable' };

/**
 * Held movements are left out of the unknowns: their effect goes to the right side, the free ones
 * are solved for, and the reactions follow from the full set of movements.
 */
export function solveSolids({ nodes, solids, fix, loads }: SolidModel): SolidAnswer {
  const held = new Map<number, number>();
  // Where two entries hold the same movement, the later value wins; a missing value means held at
  // zero.
  for (const { node, dofs, values = [] } of fix) dofs.forEach((dof, k) => held.set(3 * node + dof, values[k] ?? 0));
  const free = nodes.map((_, node) => [0, 1, 2].filter((c) => !held.has(3 * node + c)));
  // A node's block is as large as its free directions, 0 to 3, so order.start tells where its
  // equations begin.
  const order = plan(nodes.map((at, node) => ({ at: [...at] as [number, number, number], size: free[node].length })), solids.map(({ n }) => [...n]));
  const eq = new Int32Array(3 * nodes.length).fill(-1);
  free.forEach((own, node) => own.forEach((c, k) => (eq[3 * node + c] = order.start[node] + k)));
  const own = solids.map(({ n }) => n.flatMap((node) => [3 * node, 3 * node + 1, 3 * node + 2]));
  const X = solids.map(({ n }) => n.flatMap((node) => [...nodes[node]]));

  const F = new Float64Array(3 * nodes.length);
  for (const { node, F: force } of loads.nodal ?? []) force.forEach((value, c) => (F[3 * node + c] += value));
  for (const { solid, face, p } of loads.pressure ?? []) faceLoad(X[solid], face, p).forEach((value, k) => (F[own[solid][k]] += value));

  const panels = emptyPanels(order);
  const right = new Float64Array(order.n);
  // Loads on held movements have no equation; they stay in F and are taken off the reactions at
  // the end.
  F.forEach((value, dof) => eq[dof] >= 0 && (right[eq[dof]] += value));
  solids.forEach(({ E, nu }, at) => {
    const K = tetK(X[at], E, nu);
    own[at].forEach((p, r) => own[at].forEach((q, c) => {
      if (eq[p] < 0) return;
      // A known movement is no unknown, so its stiffness times its value moves to the right side.
      // Below, pairs with eq[p] < eq[q] are skipped, since the matrix is symmetric and one
      // triangle holds it.
      if (eq[q] < 0) right[eq[p]] -= K[30 * r + c] * held.get(q)!;
      else if (eq[p] >= eq[q]) addEntry(order, panels, eq[p], eq[q], K[30 * r + c]);
    }));
  });
  const steps = factoring(order, panels);
  let step = steps.next();
  while (!step.done) step = steps.next();
  // A value of zero or more is the equation at which the factoring failed.
  if (step.value >= 0) return { ok: false, error: 'unstable' };
  const x = backSolve(order, panels, right);
  const u = Float64Array.from(eq, (at, dof) => (at < 0 ? held.get(dof)! : x[at]));
  // supports bear what the loads leave over
  const reactions = new Float64Array(u.length);
  solids.forEach(({ E, nu }, at) => {
    const K = tetK(X[at], E, nu);
    own[at].forEach((p, r) => {
      if (eq[p] < 0) own[at].forEach((q, c) => (reactions[p] += K[30 * r + c] * u[q]));
    });
  });
  for (const dof of held.keys()) reactions[dof] -= F[dof];
  return { ok: true, u, reactions, stress: solids.map(({ E, nu }, at) => {
    const sigma = tetStress(X[at], own[at].map((dof) => u[dof]), E, nu);
    return { sigma, vonMises: vonMises(sigma) };
  }) };
}

/// A block cut into six tetrahedra for each of its cells.
export function blockOfSolids([lx, ly, lz]: Point3, [nx, ny, nz]: Point3, E: number, nu: number): Pick<SolidModel, 'nodes' | 'solids'> {
  // twice as many places as cells, for the nodes in the middle of edges
  const at = (i: number, j: number, k: number) => (k * (2 * ny + 1) + j) * (2 * nx + 1) + i;
  // x runs fastest, then y, then z, as in `at`. One cell gives 27 places, and its tetrahedra use
  // them all: 8 corners, 12 edges, 6 face diagonals and the diagonal through the cell.
  const nodes = Array.from({ length: (2 * nx + 1) * (2 * ny + 1) * (2 * nz + 1) }, (_, n): Point3 => [((n % (2 * nx + 1)) * lx) / (2 * nx), ((Math.floor(n / (2 * nx + 1)) % (2 * ny + 1)) * ly) / (2 * ny), (Math.floor(n / (2 * nx + 1) / (2 * ny + 1)) * lz) / (2 * nz)]);
  // Each way is an order in which to walk the three axes from a cell's low corner to its high one;
  // the four corners passed make one tetrahedron, and the six fill the cell.
  const ways = [[0, 1, 2], [0, 2, 1], [1, 0, 2], [1, 2, 0], [2, 0, 1], [2, 1, 0]];
  const solids = Array.from({ length: nx * ny * nz }, (_, n) => [2 * (n % nx), 2 * (Math.floor(n / nx) % ny), 2 * Math.floor(n / nx / ny)]).flatMap((low) => ways.map((way, w) => {
    const corners = [[...low]];
    for (const axis of way) {
      const next = [...corners[corners.length - 1]];
      next[axis] += 2;
      corners.push(next);
    }
    // These three are the odd orders of the axes, which give a mirrored tetrahedron; swapping two
    // corners mirrors it back.
    if ([1, 2, 5].includes(w)) [corners[1], corners[2]] = [corners[2], corners[1]]; // the others turn the right way by themselves
    const middle = ([a, b]: readonly number[]) => corners[a].map((value, c) => (value + corners[b][c]) / 2);
    // Corners count in half cells and differ by 0 or 2, so middles are whole: [0, 0, 0] and [2, 0,
    // 0] give [1, 0, 0].
    const places = [...corners, ...([[0, 1], [1, 2], [0, 2], [0, 3], [1, 3], [2, 3]] as const).map(middle)];
    return { n: places.map(([i, j, k]) => at(i, j, k)), E, nu };
  }));
  return { nodes, solids };
}
