/// Puts slabs into a frame as plates that share its nodes.

import { meshOutline, type Mesh, type Point, type Quality } from './mesh';
import type { FrameNode, Plate } from './model';

/**
 * Both arrays are written in place, so the caller's own lists grow.
 */
export interface PlateRecord {
  nodes: FrameNode[];
  plates: Plate[];
}

/// Finds the node at a place, or adds one.
export function nodeFinder({ nodes }: Pick<PlateRecord, 'nodes'>, tol: number) {
  // A cell is four times tol wide, so a node within tol of a place lies in that place's cell or
  // one touching it, and looking at 27 cells is enough. With tol 1, x = 3.9 and x = 4.1 fall in
  // cells 0 and 1 yet still meet. The floor of 1e-6 keeps places from dividing by zero.
  const size = 4 * Math.max(tol, 1e-6);
  const cells = new Map<string, FrameNode[]>();
  const ids = new Set(nodes.map(({ id }) => id));
  const cell = (x: number, y: number, z: number) => `${x} ${y} ${z}`;
  const places = ({ x, y, z }: Pick<FrameNode, 'x' | 'y' | 'z'>) => [x, y, z].map((value) => Math.floor(value / size)) as [number, number, number];
  const file = (node: FrameNode) => {
    const key = cell(...places(node));
    cells.set(key, [...(cells.get(key) ?? []), node]);
  };
  nodes.forEach(file);
  const counts = new Map<string, number>();
  let added = 0;
  return {
    find(x: number, y: number, z: number, prefix: string): string {
      const [i, j, k] = places({ x, y, z });
      for (let a = -1; a < 2; a++) for (let b = -1; b < 2; b++) for (let c = -1; c < 2; c++) {
        // The first node found within tol is taken, which need not be the nearest.
        const found = cells.get(cell(i + a, j + b, k + c))?.find((node) => Math.hypot(node.x - x, node.y - y, node.z - z) <= tol);
        if (found) return found.id;
      }
      // Counting goes on from the last number given for this prefix and skips ids in use: where
      // slab.1 is taken, the next new node is slab.2.
      let count = counts.get(prefix) ?? 0;
      do count++;
      while (ids.has(`${prefix}.${count}`));
      counts.set(prefix, count);
      const node = { id: `${prefix}.${count}`, x, y, z };
      ids.add(node.id);
      nodes.push(node);
      // Without this a second search at the same place would add a twin.
      file(node);
      added++;
      return node.id;
    },
    added: () => added,
  };
}

export interface PlatesMade {
  nodes: number; // added
  plates: string[];
  kind: Mesh['kind'];
  warnings: { code: string }[];
  quality: Quality;
  nodeIds: string[]; // by mesh node
}

type Common = { id?: string; t: number; material: string; size: number; points?: readonly Point[]; tol?: number; from?: Plate['from'] };

/**
 * Nodes go in before plates, because a plate names its corners by the ids that the finder returns;
 * `place` carries a point of the flat mesh into space.
 */
function putIn(record: PlateRecord, mesh: ReturnType<typeof meshOutline>, place: (p: Point) => readonly [number, number, number], id: string, { t, material, tol = 1, from }: Common): PlatesMade {
  const finder = nodeFinder(record, tol);
  const nodeIds = mesh.nodes.map((p) => finder.find(...place(p), id));
  const plates = mesh.quads.map((quad, at): Plate => ({ id: `${id}.p${at + 1}`, nodes: quad.map((k) => nodeIds[k]) as unknown as Plate['nodes'], t, material, ...(from ? { from } : {}) }));
  for (const plate of plates) record.plates.push(plate);
  return { nodes: finder.added(), plates: plates.map((plate) => plate.id), kind: mesh.kind, warnings: mesh.warnings, quality: mesh.quality, nodeIds };
}

export function slabPlates(record: PlateRecord, { id = 'slab', outline, holes, z, ...rest }: Common & { outline: unknown; holes?: readonly unknown[]; z: number }): PlatesMade {
  return putIn(record, meshOutline(outline, { holes, size: rest.size, points: rest.points }), ([x, y]) => [x, y, z], id, rest);
}

export interface WallOpening {
  u0: number; // along the wall and up from its base, mm
  v0: number;
  u1: number;
  v1: number;
}

export function wallPlates(record: PlateRecord, { id = 'wall', from, to, z0 = 0, z1, openings = [], ...rest }: Omit<Common, 'from'> & { from: Point; to: Point; z0?: number; z1: number; openings?: readonly WallOpening[] }): PlatesMade {
  const [L, H] = [Math.hypot(to[0] - from[0], to[1] - from[1]), z1 - z0];
  // A wall without length or height gets an empty outline.
  const outline = L > 0 && H > 0 ? [[0, 0], [L, 0], [L, H], [0, H]] : [];
  const holes = openings.map(({ u0, v0, u1, v1 }) => [[u0, v0], [u1, v0], [u1, v1], [u0, v1]]);
  // The mesh is flat, u along the wall and v up. From [0, 0] to [3000, 4000], L is 5000 and u =
  // 2500 lands at x = 1500, y = 2000.
  return putIn(record, meshOutline(outline, { holes, size: rest.size, points: rest.points }), ([u, v]) => [from[0] + (u * (to[0] - from[0])) / L, from[1] + (u * (to[1] - from[1])) / L, z0 + v], id, rest);
}
