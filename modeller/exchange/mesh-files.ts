/// Meshes of other programs: glTF, COLLADA, OBJ and STL. Nodes that hold several things become groups, what is placed
/// several times becomes a component, and triangles in one plane become one face; flat colours stay, and the pictures of
/// glTF. Definitions are made upright and in metres, and as large as they first stand, so that lengths in them are true.

import { type BufferGeometry, Mesh, type Object3D } from 'three';
import { Refusal } from '../../base/refusal';
import { base64 } from '../../formats/dwg/bits/text';
import { readCollada } from '../../formats/meshes/collada';
import { readGltf } from '../../formats/meshes/gltf';
import { DEEPEST, type Look, type MeshScene, type Note, noteOn, type Piece, type SceneNode, type Shape } from '../../formats/meshes/scene';
import { type Def, eAdd, frame, newell, pointOf, to2, triangulate, vAdd } from '../geometry/def';
import { imagePaintFit } from '../geometry/paint';
import type { Item } from '../geometry/selection';
import { softenEdges } from '../geometry/surface';
import { apply, det3, dot, ident, invert, length, type Matrix, mmul, unit, type Vec3 } from '../geometry/vec';
import { addImage, imageType } from '../model/images';
import type { Model } from '../model/model';
import { cleanText } from '../model/stored';
import { addFaces, type Triangle } from './flat-faces';

export const MESH_ENDINGS = ['.glb', '.gltf', '.dae', '.obj', '.stl'];

const MOST = 300_000; // triangles
const ROUND = 40; // degrees below which an edge is only shading
const TEXT = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

export interface MeshesAdded {
  item: Item;
  defs: string[]; // made for shapes
  notes: Note[]; // of what was left out
}

export async function readMeshes(name: string, bytes: Uint8Array): Promise<MeshScene> {
  if (/\.dae$/i.test(name)) return readCollada(TEXT(bytes));
  if (/\.(glb|gltf)$/i.test(name)) return readGltf(bytes);
  const own = /^# Wexlan/.test(TEXT(bytes.subarray(0, 20)));
  try {
    const stl = /\.stl$/i.test(name);
    const shapes = stl ? [shapeOf(new (await import('three/examples/jsm/loaders/STLLoader.js')).STLLoader().parse(bytes.slice().buffer), '')] : shapesOf(new (await import('three/examples/jsm/loaders/OBJLoader.js')).OBJLoader().parse(TEXT(bytes)));
    return { nodes: shapes.map((shape) => ({ name: shape.name, m: ident(), shapes: [shape], nodes: [] })), metres: own ? 1 : null, up: stl || own ? 'z' : 'y', notes: [], geometries: shapes.length };
  } catch {
    throw new Refusal('m3d.io.unread');
  }
}

function shapesOf(root: Object3D): Shape[] {
  const found: Shape[] = [];
  root.traverse((each) => {
    if (each instanceof Mesh) found.push(shapeOf(each.geometry as BufferGeometry, each.name));
  });
  return found;
}
function shapeOf(geometry: BufferGeometry, name: string): Shape {
  const points = geometry.getAttribute('position').array;
  return { name, pieces: [{ points, triangles: Int32Array.from({ length: points.length / 3 }, (_, i) => i) }] };
}

export const importGLTF = (model: Model, bytes: Uint8Array, name = ''): MeshesAdded => addMeshes(model, readGltf(bytes), name);
export const importDAE = (model: Model, text: string, name = ''): MeshesAdded => addMeshes(model, readCollada(text), name);

/// From the file's axes to those with z up.
const UP: Readonly<Record<MeshScene['up'], Matrix>> = {
  x: [0, 0, 1, 0, -1, 0, 0, 0, 0, -1, 0, 0, 0, 0, 0, 1],
  y: [1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1],
  z: ident(),
};

/// A definition, and the way from the file's axes within a node or shape to its own.
interface Made {
  def: Def;
  base: Matrix;
}
/// What goes into a holder, and what it is called there.
interface Put {
  def: string;
  m: number[];
  name: string;
}

/// Puts what was read into the model's root, as one group or component.
export function addMeshes(model: Model, scene: MeshScene, name: string): MeshesAdded {
  const notes = scene.notes.map(({ key, fill }) => ({ key, fill: { ...fill } }));
  const whole: SceneNode = { name, m: ident(), shapes: [], nodes: scene.nodes };
  const { uses, triangles } = counted(whole);
  if (triangles.get(whole)! > MOST) throw new Refusal('m3d.io.too_large', { n: MOST });
  const pictures = new Map<Look, string | null>();
  const pictureOf = (look: Look): string | null => {
    if (!pictures.has(look)) pictures.set(look, look.picture ? addPicture(model, look, notes) : null);
    return pictures.get(look)!;
  };
  const up = UP[scene.up];
  const scaled = ([x, y, z]: Vec3): Matrix => mmul(up, [x, 0, 0, 0, 0, y, 0, 0, 0, 0, z, 0, 0, 0, 0, 1]);
  const made = new Map<SceneNode | Shape, Made | null>();
  const defs: string[] = [];

  const shapeDef = (shape: Shape, at: Matrix, label: string): Made | null => {
    let own = made.get(shape);
    if (own !== undefined) return own;
    const base = scaled(sizesOf(at));
    const def = model.newDef('component', model.uniqueName(cleanText(shape.name) || cleanText(label) || cleanText(name) || 'Mesh'));
    fill(def, shape, base, pictureOf);
    own = def.edges.size ? { def, base } : null;
    if (own) defs.push(def.id);
    else model.defs.delete(def.id);
    made.set(shape, own);
    return own;
  };
  const put = (own: Made | null, at: Matrix, label: string): Put[] => (own ? [{ def: own.def.id, m: mmul(at, invert(own.base)).map((value) => Math.round(value * 1e12) / 1e12 + 0), name: label }] : []);
  const place = (holder: Def, { def, m, name: label }: Put): Item => {
    const id = holder.next++;
    const own = cleanText(label);
    holder.insts.set(id, { def, m, ...(own && own !== model.def(def)?.name && { name: own }) });
    return { t: 'i', id };
  };
  /// What a node puts into its holder. `above` leads from the file's axes round the node to the holder's.
  const putNode = (node: SceneNode, above: Matrix): Put[] => {
    const at = mmul(above, node.m);
    // what has no extent in some way isn't to be seen
    if (!sizesOf(at).every((size) => size > 1e-9) || !det3(at)) return [];
    const nodes = node.nodes.filter((each) => triangles.get(each));
    const inside = (to: Matrix) => [...node.shapes.flatMap((shape) => put(shapeDef(shape, to, node.name), to, '')), ...nodes.flatMap((each) => putNode(each, to))];
    // one thing needs no group around it
    if (node.shapes.length + nodes.length === 1) return inside(at).map((each) => ({ ...each, name: node.name || each.name }));
    let own = made.get(node);
    if (own === undefined) {
      const size = Math.cbrt(Math.abs(det3(at)));
      const base = scaled([size, size, size]);
      const parts = inside(base);
      const shared = uses.get(node)! > 1;
      const def = parts.length ? model.newDef(shared ? 'component' : 'group', shared ? model.uniqueName(cleanText(node.name) || 'Component') : '') : null;
      for (const each of parts) place(def!, each);
      own = def && { def, base };
      made.set(node, own);
    }
    return put(own, at, node.name);
  };
  const metres = scene.metres ?? 1;
  const [placed] = putNode(whole, scaled([metres, metres, metres]));
  if (!placed) throw new Refusal('m3d.io.empty');
  return { item: place(model.root, { ...placed, name }), defs, notes };
}

/// How many triangles are to be seen in the end.
export function trianglesOf({ nodes }: MeshScene): number {
  const whole: SceneNode = { name: '', m: ident(), shapes: [], nodes };
  return counted(whole).triangles.get(whole)!;
}

const sizesOf = (at: Matrix): Vec3 => [Math.hypot(at[0], at[1], at[2]), Math.hypot(at[4], at[5], at[6]), Math.hypot(at[8], at[9], at[10])];

/// How often nodes are used, and how many triangles are to be seen in each: a node that stands twice within each of thirty
/// others would fill any memory.
function counted(whole: SceneNode): { uses: Map<SceneNode, number>; triangles: Map<SceneNode, number> } {
  const uses = new Map<SceneNode, number>();
  const triangles = new Map<SceneNode, number>();
  const visit = (node: SceneNode, depth: number): number => {
    uses.set(node, (uses.get(node) ?? 0) + 1);
    const known = triangles.get(node);
    if (known !== undefined || depth > DEEPEST + 1) return known ?? 0;
    const own = node.shapes.reduce((sum, { pieces }) => sum + pieces.reduce((more, piece) => more + sizeOf(piece), 1), 0);
    const total = node.nodes.reduce((sum, each) => sum + visit(each, depth + 1), own);
    triangles.set(node, total);
    return total;
  };
  visit(whole, 0);
  return { uses, triangles };
}
const sizeOf = ({ triangles, polygons = [], lines = [] }: Piece): number => triangles.length / 3 + polygons.reduce((sum, loops) => sum + loops.reduce((n, loop) => n + loop.length, 0), 0) + lines.length / 2;

/// Keeps the picture of a look in the model, and gives its id.
function addPicture({ images }: Model, { picture, colour }: Look, notes: Note[]): string | null {
  const { name, bytes } = picture!;
  const mime = bytes && imageType(bytes);
  if (!mime) {
    noteOn(notes, 'm3d.io.textures_faces_keep_no_colour');
    return null;
  }
  try {
    return addImage(images, { name: name.slice(0, 120), mime, data: base64(bytes), avg: colour ?? '#ffffff' });
  } catch {
    return null; // too large a picture to keep
  }
}

function fill(def: Def, { pieces }: Shape, base: Matrix, pictureOf: (look: Look) => string | null): void {
  const corners = new Map<string, number>();
  const found: Triangle[] = [];
  let whole = 0; // polygons, whose triangles become one face each
  for (const { points, triangles, polygons = [], lines = [], places, look } of pieces) {
    const own = new Int32Array(points.length / 3);
    const corner = (i: number): number => {
      if (own[i]) return own[i];
      const p = apply(base, [points[i * 3], points[i * 3 + 1], points[i * 3 + 2]]);
      const key = p.map((value) => Math.round(value * 1e5)).join();
      let v = corners.get(key);
      if (v === undefined) corners.set(key, (v = vAdd(def, p)));
      return (own[i] = v);
    };
    const at = (i: number) => pointOf(def, corner(i));
    const picture = look && places ? pictureOf(look) : null;
    /// The colour of a triangle, or the picture as it lies there.
    const paintOf = (ring: readonly number[]): string | undefined => {
      const n = picture && newell(ring.map(at));
      if (!n || !length(n)) return look?.colour;
      return imagePaintFit(picture!, ring.map(at), ring.map((i) => [places![i * 2], places![i * 2 + 1]] as const), unit(n), look!.colour ?? '#ffffff') ?? look!.colour;
    };
    const add = (ring: readonly number[], of?: number) => {
      const loop = ring.map(corner) as Triangle['loop'];
      if (new Set(loop).size === 3) found.push({ loop, color: paintOf(ring), of });
    };
    for (let i = 0; i + 2 < triangles.length; i += 3) add([triangles[i], triangles[i + 1], triangles[i + 2]]);
    for (const loops of polygons) {
      whole++;
      const n = newell(loops[0].map(at));
      if (!length(n)) continue;
      const axes = frame(unit(n));
      const all = loops.flat();
      for (const three of triangulate(loops.map((loop) => loop.map((i) => to2(axes, at(i)))))) {
        const [a, b, c] = three.map((i) => all[i]);
        add(dot(newell([a, b, c].map(at)), n) < 0 ? [a, c, b] : [a, b, c], whole);
      }
    }
    for (let i = 0; i + 1 < lines.length; i += 2) eAdd(def, corner(lines[i]), corner(lines[i + 1]));
  }
  const drawn = new Set(def.edges.keys());
  addFaces(def, found);
  softenEdges(def, [...def.edges.keys()].filter((id) => !drawn.has(id)), ROUND);
}
