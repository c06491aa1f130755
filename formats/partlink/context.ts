/// What stands near a part goes along with it, to be seen and measured from: the nearest first, and no more than the other
/// application can show at once.

import { localMesh, type Mesh } from './mesh';

interface About {
  id: string;
  name: string;
  cls: string; // IFC class
}

/// What it is and its shape are asked only where it is near.
export interface Neighbour {
  box: { min: ArrayLike<number>; max: ArrayLike<number> };
  about(): About;
  triangles(): readonly number[]; // nine numbers each
}

export interface ContextMesh extends About {
  mesh: Mesh;
}

export interface Context {
  meshes: ContextMesh[];
  omitted: number; // near, but too much
  outside: number;
  triangles: number;
}

export interface ContextOptions {
  radius: number; // in the unit of the boxes
  toLocal?: (x: number, y: number, z: number) => readonly number[]; // into the part's own frame
  budget?: number; // triangles of all together
  max?: number; // meshes
}

/// The distance between two boxes; 0 where they overlap.
const gap = (a: Neighbour['box'], b: Neighbour['box']): number => Math.hypot(...[0, 1, 2].map((axis) => Math.max(0, a.min[axis] - b.max[axis], b.min[axis] - a.max[axis])));

export function contextMeshes(elements: readonly Neighbour[], target: Neighbour['box'], { radius, toLocal, budget = 8000, max = 40 }: ContextOptions): Context {
  const near = elements.map((element) => ({ element, far: gap(target, element.box) })).filter(({ far }) => far <= radius).sort((a, b) => a.far - b.far);
  const found: Context = { meshes: [], omitted: 0, outside: elements.length - near.length, triangles: 0 };
  for (const { element: { about, triangles } } of near) {
    const soup = found.meshes.length < max ? triangles() : null;
    if (!soup || soup.length / 9 > budget - found.triangles) {
      found.omitted++;
      continue;
    }
    const mesh = soup.every(Number.isFinite) ? localMesh(soup, toLocal) : null;
    if (!mesh?.indices.length) continue;
    found.triangles += mesh.indices.length / 3;
    const { id, name, cls } = about();
    found.meshes.push({ id, name: name.slice(0, 200), cls: cls.slice(0, 64), mesh });
  }
  return found;
}
