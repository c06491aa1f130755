/// Meshes of other programs: glTF, COLLADA, OBJ and STL. What is placed several times becomes a component, triangles in
/// one plane become one face, and flat colours stay.

import { type BufferGeometry, type Material, Matrix4, Mesh, type Object3D, Quaternion, Vector3 } from 'three';
import { Refusal } from '../../base/refusal';
import { type Def, vAdd } from '../geometry/def';
import type { Item } from '../geometry/selection';
import { softenEdges } from '../geometry/surface';
import { ident, type Vec3 } from '../geometry/vec';
import type { Model } from '../model/model';
import { cleanText } from '../model/stored';
import { addFaces, type Triangle } from './flat-faces';

export const MESH_ENDINGS = ['.glb', '.gltf', '.dae', '.obj', '.stl'];

/// How a file without units is meant.
export interface MeshScale {
  metres: number; // in one unit of the file
  up: 'y' | 'z';
}

const MOST = 300_000; // triangles
const ROUND = 40; // degrees below which an edge is only shading
const TEXT = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

/// What a file says of its size itself; nothing when the person must.
export function statedScale(name: string, bytes: Uint8Array): MeshScale | null {
  if (/\.(glb|gltf|dae)$/i.test(name)) return { metres: 1, up: 'y' }; // the readers turn COLLADA so
  return /^# Wexlan/.test(TEXT(bytes.subarray(0, 20))) ? { metres: 1, up: 'z' } : null;
}

export async function readMeshes(name: string, bytes: Uint8Array): Promise<Object3D> {
  const buffer = bytes.slice().buffer;
  try {
    if (/\.stl$/i.test(name)) {
      const { STLLoader } = await import('three/examples/jsm/loaders/STLLoader.js');
      return new Mesh(new STLLoader().parse(buffer));
    }
    if (/\.obj$/i.test(name)) {
      const { OBJLoader } = await import('three/examples/jsm/loaders/OBJLoader.js');
      return new OBJLoader().parse(TEXT(bytes));
    }
    if (/\.dae$/i.test(name)) {
      const { ColladaLoader } = await import('three/examples/jsm/loaders/ColladaLoader.js');
      const read = new ColladaLoader(await nothingElse()).parse(TEXT(bytes), '');
      if (read) return read.scene;
    } else {
      const { GLTFLoader } = await import('three/examples/jsm/loaders/GLTFLoader.js');
      return (await new GLTFLoader(await nothingElse()).parseAsync(buffer, '')).scene;
    }
  } catch (error) {
    if (/DRACO|Meshopt|KTX2/i.test(String(error))) throw new Refusal('m3d.io.packed');
  }
  throw new Refusal('m3d.io.unread');
}

/// Nothing is fetched for a file: what lies beside it stays away.
async function nothingElse() {
  const { LoadingManager } = await import('three');
  return new LoadingManager().setURLModifier((url) => (/^(data|blob):/.test(url) ? url : 'data:,'));
}

/// Puts what was read into a group of the model's root.
export function addMeshes(model: Model, root: Object3D, name: string, { metres, up }: MeshScale): Item {
  root.updateMatrixWorld(true);
  const world = new Matrix4().makeScale(metres, metres, metres);
  if (up === 'y') world.premultiply(new Matrix4().makeRotationX(Math.PI / 2));
  const meshes: Mesh<BufferGeometry, Material | Material[]>[] = [];
  root.traverse((each) => {
    if (each instanceof Mesh && each.visible) meshes.push(each as (typeof meshes)[number]);
  });
  const count = meshes.reduce((sum, { geometry }) => sum + (geometry.index?.count ?? geometry.getAttribute('position')?.count ?? 0) / 3, 0);
  if (!count) throw new Refusal('m3d.io.empty');
  if (count > MOST) throw new Refusal('m3d.io.too_large', { n: MOST });

  const whole = model.newDef('group');
  const made = new Map<string, Def>();
  for (const mesh of meshes) {
    const at = new Matrix4().multiplyMatrices(world, mesh.matrixWorld);
    const [p, q, s] = [new Vector3(), new Quaternion(), new Vector3()];
    at.decompose(p, q, s);
    const rigid = new Matrix4().compose(p, q, new Vector3(1, 1, 1));
    // sizes belong to the shape, so that lengths within it are true
    const shape = new Matrix4().copy(rigid).invert().multiply(at);
    const key = [mesh.geometry.uuid, [mesh.material].flat().map(colourOf), shape.elements.map((value) => value.toFixed(6))].join();
    let def = made.get(key);
    if (!def) {
      def = model.newDef('component', model.uniqueName(cleanText((mesh.name || mesh.geometry.name || mesh.parent?.name || name).replace(/_instance_\d+$/, '')) || 'Mesh'));
      fill(def, mesh, shape);
      made.set(key, def);
    }
    if (def.faces.size) whole.insts.set(whole.next++, { def: def.id, m: rigid.toArray() });
  }
  const id = model.root.next++;
  model.root.insts.set(id, { def: whole.id, m: ident(), ...(cleanText(name) && { name: cleanText(name) }) });
  model.purge();
  return { t: 'i', id };
}

function fill(def: Def, { geometry, material }: Mesh<BufferGeometry, Material | Material[]>, shape: Matrix4): void {
  const places = geometry.getAttribute('position');
  const { index } = geometry;
  const count = index?.count ?? places.count;
  const materials = [material].flat();
  const paints = materials.map(colourOf);
  const paint = new Map<number, string | undefined>();
  for (const { start, count: size, materialIndex = 0 } of geometry.groups) for (let i = start; i < start + size; i += 3) paint.set(i, paints[materialIndex]);
  const corners = new Map<string, number>();
  const point = new Vector3();
  const corner = (i: number): number => {
    point.fromBufferAttribute(places, index ? index.getX(i) : i).applyMatrix4(shape);
    const p: Vec3 = [point.x, point.y, point.z];
    const key = p.map((value) => Math.round(value * 1e5)).join();
    let v = corners.get(key);
    if (v === undefined) corners.set(key, (v = vAdd(def, p)));
    return v;
  };
  const mirrored = shape.determinant() < 0;
  const triangles: Triangle[] = [];
  for (let i = 0; i + 2 < count; i += 3) {
    const [a, b, c] = [corner(i), corner(i + (mirrored ? 2 : 1)), corner(i + (mirrored ? 1 : 2))];
    if (a !== b && b !== c && c !== a) triangles.push({ loop: [a, b, c], color: paint.has(i) ? paint.get(i) : paints[0] });
  }
  addFaces(def, triangles);
  softenEdges(def, [...def.edges.keys()], ROUND);
}

/// A material's flat colour. White is what programs write for none.
function colourOf(material: Material): string | undefined {
  const { color } = material as Material & { color?: { getHexString(): string } };
  const hex = color && `#${color.getHexString()}`;
  return hex && hex !== '#ffffff' ? hex : undefined;
}
