/// The bodies of products as their makers hand them out: STL, OBJ, glTF, or an item of this suite's library.

import { Mesh, type BufferGeometry, type Object3D } from 'three';
import { cleanItem } from '../../write/library-item';
import { boxMesh } from '../../write/item-frames';
import { refuse } from '../../../base/refusal';
import type { Family, FamilyBody } from './family';

/**
 * Whatever is not json, stl or obj goes to the glTF loader in readBodyFile, so .glb and .gltf have
 * no branch of their own there.
 */
export const MESH_FILES = ['.stl', '.obj', '.glb', '.gltf', '.json'];

export interface ReadBody {
  body: FamilyBody; // in the file's own units and axes
  name: string;
  maker: string;
  model: string;
  format: string;
  mm?: boolean; // in millimetres with z up already
}

export async function readBodyFile(file: { name: string; bytes(): Promise<Uint8Array> }): Promise<ReadBody> {
  // Only the last dot parts the name: "pump.v2.STL" gives the stem "pump.v2" and the ending "STL".
  // A name without a dot matches nothing and keeps the whole name as its stem.
  const [, stem = file.name, ending = ''] = /^(.*?)\.([^.]+)$/.exec(file.name) ?? [];
  const format = ending.toLowerCase();
  const bytes = await file.bytes();
  // The loaders take a whole ArrayBuffer. The copy holds exactly the bytes of the file, even when
  // the array is a view into a larger buffer.
  const buffer = bytes.slice().buffer;
  const text = () => new TextDecoder().decode(bytes);
  const plain = { name: stem, maker: '', model: '', format };
  try {
    if (format === 'json') {
      const item = cleanItem(JSON.parse(text()));
      if (!item.body) return refuse('mep.oem.err.body');
      const body = item.body.type === 'box' ? boxMesh(item.body) : item.body;
      return { body: { positions: [...body.positions], indices: [...body.indices] }, name: item.name || stem, maker: item.maker ?? '', model: item.model ?? '', format, mm: true };
    }
    if (format === 'stl') {
      const { STLLoader } = await import('three/examples/jsm/loaders/STLLoader.js');
      return { ...plain, body: bodyOf([[new STLLoader().parse(buffer), null]]) };
    }
    if (format === 'obj') {
      const { OBJLoader } = await import('three/examples/jsm/loaders/OBJLoader.js');
      return { ...plain, body: bodyOf(meshesOf(new OBJLoader().parse(text()))) };
    }
    const { GLTFLoader } = await import('three/examples/jsm/loaders/GLTFLoader.js');
    const { scene } = await new GLTFLoader().parseAsync(buffer, '');
    return { ...plain, body: bodyOf(meshesOf(scene)) };
  } catch {
    return refuse('mep.oem.err.file', { name: file.name });
  }
}

type Placed = [geometry: BufferGeometry, at: Object3D | null];

function meshesOf(root: Object3D): Placed[] {
  const found: Placed[] = [];
  // bodyOf places each mesh by its matrixWorld, which is stale until it is worked out from the
  // parents down.
  root.updateMatrixWorld(true);
  root.traverse((each) => {
    if (each instanceof Mesh) found.push([each.geometry as BufferGeometry, each]);
  });
  return found;
}

/// One mesh of all, with each corner once.
function bodyOf(meshes: readonly Placed[]): FamilyBody {
  const positions: number[] = [];
  const indices: number[] = [];
  const seen = new Map<string, number>();
  for (const [geometry, at] of meshes) {
    // Meshes can share one geometry. Without the clone, the matrix of the second would be applied
    // on top of that of the first.
    const own = geometry.clone();
    if (at) own.applyMatrix4(at.matrixWorld);
    const place = own.getAttribute('position');
    const corner = (i: number) => {
      const p = [place.getX(i), place.getY(i), place.getZ(i)];
      // Corners that agree to five decimals count as one, in the units of the file. The first of
      // them keeps its unrounded place.
      const key = p.map((value) => value.toFixed(5)).join();
      let there = seen.get(key);
      if (there === undefined) {
        // The length is read before the push, so it gives the index of the new corner: with 6
        // numbers there, the next corner is 2.
        seen.set(key, (there = positions.length / 3));
        positions.push(...p);
      }
      return there;
    };
    const list = own.getIndex();
    const count = list ? list.count : place.count;
    // Without an index the corners are taken as they come, three to a triangle. One or two left
    // over at the end are dropped.
    for (let i = 0; i + 2 < count; i += 3) {
      const corners = [0, 1, 2].map((k) => corner(list ? list.getX(i + k) : i + k));
      // A triangle with two corners merged into one has no area and is left out.
      if (new Set(corners).size === 3) indices.push(...corners);
    }
  }
  return { positions, indices };
}

export const UNITS: Record<string, number> = { mm: 1, cm: 10, m: 1000, in: 25.4 };

/// A body in millimetres with z up, standing on its foot over the middle of its plan.
export function settled({ positions, indices }: FamilyBody, mm: number, up: 'y' | 'z'): Family['body'] {
  const turned = positions.slice();
  for (let i = 0; i < turned.length; i += 3) {
    const [x, y, z] = [positions[i] * mm, positions[i + 1] * mm, positions[i + 2] * mm];
    // A quarter turn about x, so (1, 2, 3) becomes (1, -3, 2). The minus keeps it a turn and not a
    // mirroring, which would make the faces look inwards.
    [turned[i], turned[i + 1], turned[i + 2]] = up === 'y' ? [x, -z, y] : [x, y, z];
  }
  const range = [0, 1, 2].map((axis) => {
    let [from, to] = [Infinity, -Infinity];
    for (let i = axis; i < turned.length; i += 3) [from, to] = [Math.min(from, turned[i]), Math.max(to, turned[i])];
    return [from, to];
  });
  const by = [(range[0][0] + range[0][1]) / 2, (range[1][0] + range[1][1]) / 2, range[2][0]];
  // Rounded to a tenth of a millimetre, with -0 turned into 0. If x runs from 100 to 300, its
  // middle is 200 and the ends become -100 and 100.
  return { positions: turned.map((value, i) => Math.round((value - by[i % 3]) * 10) / 10 || 0), indices };
}
