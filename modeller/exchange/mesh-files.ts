/// Meshes of other programs: glTF, COLLADA, OBJ and STL. What is placed several times becomes a component, triangles in
/// one plane become one face; flat colours stay, and the pictures of glTF.

import { type BufferGeometry, type Material, Matrix4, Mesh, type Object3D, Quaternion, Vector3 } from 'three';
import { Refusal } from '../../base/refusal';
import { type Def, newell, pointOf, vAdd } from '../geometry/def';
import { imagePaintFit } from '../geometry/paint';
import type { Item } from '../geometry/selection';
import { softenEdges } from '../geometry/surface';
import { ident, length, unit, type Vec3 } from '../geometry/vec';
import { addImage } from '../model/images';
import type { Model } from '../model/model';
import { cleanText } from '../model/stored';
import { addFaces, type Triangle } from './flat-faces';
import { notePictures, pictureOf } from './gltf-pictures';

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
      const gltf = await new GLTFLoader(await nothingElse()).parseAsync(buffer, '');
      await notePictures(gltf);
      return gltf.scene;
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
      fill(def, mesh, shape, model);
      made.set(key, def);
    }
    if (def.faces.size) whole.insts.set(whole.next++, { def: def.id, m: rigid.toArray() });
  }
  const id = model.root.next++;
  model.root.insts.set(id, { def: whole.id, m: ident(), ...(cleanText(name) && { name: cleanText(name) }) });
  model.purge();
  return { t: 'i', id };
}

function fill(def: Def, { geometry, material }: Mesh<BufferGeometry, Material | Material[]>, shape: Matrix4, { images }: Model): void {
  const places = geometry.getAttribute('position');
  const { index } = geometry;
  const count = index?.count ?? places.count;
  const materials = [material].flat();
  const paints = materials.map(colourOf);
  const used = new Map<number, number>(); // first corners of triangles, and their material
  for (const { start, count: size, materialIndex = 0 } of geometry.groups) for (let i = start; i < start + size; i += 3) used.set(i, materialIndex);
  const pictures = materials.map((each, i) => {
    const picture = pictureOf(each);
    const places = picture && geometry.getAttribute(picture.tc ? `uv${picture.tc}` : 'uv');
    const avg = paints[i] ?? '#ffffff';
    return places ? { id: addImage(images, { ...picture, avg }), places, avg } : null;
  });
  /// The colour of a triangle, or the picture as it lies there.
  const paintOf = (i: number, [a, b, c]: Triangle['loop'], order: readonly number[]): string | undefined => {
    const material = used.get(i) ?? 0;
    const picture = pictures[material];
    if (!picture) return paints[material];
    const points = [a, b, c].map((v) => pointOf(def, v));
    const n = newell(points);
    // the file counts from the top of a picture
    const uvs = order.map((k) => (index ? index.getX(k) : k)).map((k) => [picture.places.getX(k), 1 - picture.places.getY(k)] as const);
    return (length(n) > 0 && imagePaintFit(picture.id, points, uvs, unit(n), picture.avg)) || paints[material];
  };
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
    const order = mirrored ? [i, i + 2, i + 1] : [i, i + 1, i + 2];
    const loop = order.map(corner) as Triangle['loop'];
    if (new Set(loop).size === 3) triangles.push({ loop, color: paintOf(i, loop, order) });
  }
  addFaces(def, triangles);
  softenEdges(def, [...def.edges.keys()], ROUND);
}

/// How many materials show pictures that can't be kept.
export function picturesLeft(root: Object3D): number {
  const left = new Set<Material>();
  root.traverse((each) => {
    for (const material of [(each as Mesh).material ?? []].flat()) if (!pictureOf(material) && (material.userData.picture === null || (material as Material & { map?: unknown }).map)) left.add(material);
  });
  return left.size;
}

/// A material's flat colour. White is what programs write for none.
function colourOf(material: Material): string | undefined {
  const { color } = material as Material & { color?: { getHexString(): string } };
  const hex = color && `#${color.getHexString()}`;
  return hex && hex !== '#ffffff' ? hex : undefined;
}
