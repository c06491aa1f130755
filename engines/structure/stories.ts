/// How storeys move: the rigid motion of each floor, and how far its corners drift against the floor below.

import type { Floor } from './floors';
import type { FrameModel } from './model';

export interface Story {
  name: string;
  z: number; // mm
  h: number; // above the storey below
  nodes: number[];
  xc: number; // the middle of its nodes in plan
  yc: number;
  probes: { x: number; y: number; node: number }[]; // where drift is measured
}

/// The outermost nodes of a floor are its probes.
export function storiesOf({ nodes }: Pick<FrameModel, 'nodes'>, floors: readonly Floor[], base: number): Story[] {
  const idx = new Map(nodes.map(({ id }, at) => [id, at]));
  return floors.map(({ name, z, nodes: ids }, at) => {
    const own = ids.map((id) => idx.get(id)!);
    const mean = (axis: 'x' | 'y') => own.reduce((sum, node) => sum + nodes[node][axis], 0) / own.length;
    const corners = new Set([[1, 1], [1, -1], [-1, 1], [-1, -1]].map(([a, b]) => own.reduce((best, node) => (a * nodes[node].x + b * nodes[node].y > a * nodes[best].x + b * nodes[best].y ? node : best))));
    return { name, z, h: z - (at ? floors[at - 1].z : base), nodes: own, xc: mean('x'), yc: mean('y'), probes: [...corners].map((node) => ({ x: nodes[node].x, y: nodes[node].y, node })) };
  });
}

/// Its middle along X and Y, and its turning; exact for a floor that keeps its shape. `u` has six movements for each node.
export function floorMotion({ nodes }: Pick<FrameModel, 'nodes'>, { nodes: own, xc, yc }: Story, u: ArrayLike<number>): [number, number, number] {
  const mean = (axis: number) => own.reduce((sum, node) => sum + u[6 * node + axis], 0) / own.length;
  const [ux, uy] = [mean(0), mean(1)];
  let [num, den] = [0, 0];
  for (const node of own) {
    const [dx, dy] = [nodes[node].x - xc, nodes[node].y - yc];
    num += dx * (u[6 * node + 1] - uy) - dy * (u[6 * node] - ux);
    den += dx * dx + dy * dy;
  }
  return [ux, uy, den > 1e-9 ? num / den : u[6 * own[0] + 5]];
}

export const probeCount = (stories: readonly Story[]): number => stories.reduce((sum, { probes }) => sum + probes.length, 0);

/// X and Y of each probe, storey after storey.
export function driftVector(model: Pick<FrameModel, 'nodes'>, stories: readonly Story[], u: ArrayLike<number>): number[] {
  const motions = stories.map((story) => floorMotion(model, story, u));
  const at = (k: number, x: number, y: number): [number, number] => {
    if (k < 0) return [0, 0];
    const [[ux, uy, turn], { xc, yc }] = [motions[k], stories[k]];
    return [ux - (y - yc) * turn, uy + (x - xc) * turn];
  };
  return stories.flatMap(({ probes }, k) => probes.flatMap(({ x, y }) => {
    const [here, below] = [at(k, x, y), at(k - 1, x, y)];
    return [here[0] - below[0], here[1] - below[1]];
  }));
}

export interface DriftRow {
  name: string;
  z: number;
  h: number;
  dx: number;
  dy: number;
  nodeX: number | null;
  nodeY: number | null;
  ratioX: number | null;
  ratioY: number | null;
}

export function driftRows(stories: readonly Story[], drift: ArrayLike<number>): DriftRow[] {
  let at = 0;
  return stories.map(({ name, z, h, probes }) => {
    const row: DriftRow = { name, z, h, dx: 0, dy: 0, nodeX: null, nodeY: null, ratioX: null, ratioY: null };
    for (const { node } of probes) {
      const [x, y] = [drift[at++], drift[at++]];
      if (Math.abs(x) > Math.abs(row.dx)) Object.assign(row, { dx: x, nodeX: node });
      if (Math.abs(y) > Math.abs(row.dy)) Object.assign(row, { dy: y, nodeY: node });
    }
    return h > 0 ? { ...row, ratioX: Math.abs(row.dx) / h, ratioY: Math.abs(row.dy) / h } : row;
  });
}
