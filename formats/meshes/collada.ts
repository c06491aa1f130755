/// Reads COLLADA. References are followed within the file only.

import { refuse } from '../../base/refusal';
import { childOf, childrenOf, parseXml, type XmlNode } from '../../base/xml';
import { DEEPEST, type MeshScene, type Note, noteOn, type Piece, type SceneNode, type Shape } from './scene';

/// The colours of an instance by the symbols that its geometry names.
export type Binding = ReadonlyMap<string, string | undefined>;

interface Read {
  name: string;
  pieces: (Piece & { symbol: string })[];
}

const numbersOf = (node: XmlNode | undefined): number[] => {
  const text = node?.text.trim();
  return text ? text.split(/\s+/).map(Number) : [];
};
const nameOf = ({ attrs }: XmlNode): string => attrs.name || attrs.id || '';

export function readCollada(text: string): MeshScene {
  let root: XmlNode;
  try {
    root = parseXml(text);
  } catch {
    return refuse('m3d.io.unread');
  }
  if (root.name !== 'COLLADA') refuse('m3d.io.unread');
  const ids = new Map<string, XmlNode>();
  for (const open = [root]; open.length; ) {
    const node = open.pop()!;
    if (node.attrs.id) ids.set(node.attrs.id, node);
    for (const child of node.children) open.push(child);
  }
  const notes: Note[] = [];

  const ref = (url: string | undefined, tag?: string): XmlNode | undefined => {
    if (!url?.startsWith('#')) {
      noteOn(notes, 'm3d.io.references_to_other_files');
      return undefined;
    }
    let id = url.slice(1);
    try {
      id = decodeURIComponent(id);
    } catch {
      // an id with a per cent sign of its own
    }
    const found = ids.get(id);
    if (found && (!tag || found.name === tag)) return found;
    noteOn(notes, 'm3d.io.missing', { kind: tag ?? 'element' });
    return undefined;
  };

  // ---- materials

  const colours = new Map<XmlNode, string | undefined>();
  const colorOfMat = (material: XmlNode | undefined): string | undefined => {
    if (material?.name !== 'material') return undefined;
    if (!colours.has(material)) colours.set(material, readColour(material));
    return colours.get(material);
  };
  const readColour = (material: XmlNode): string | undefined => {
    const effect = ref(childOf(material, 'instance_effect')?.attrs.url, 'effect');
    const technique = childOf(childOf(effect, 'profile_COMMON'), 'technique');
    const shader = ['lambert', 'phong', 'blinn', 'constant'].map((name) => childOf(technique, name)).find(Boolean);
    const slot = childOf(shader, shader?.name === 'constant' ? 'emission' : 'diffuse');
    const rgb = numbersOf(childOf(slot, 'color')).slice(0, 3);
    if (rgb.length === 3 && rgb.every(Number.isFinite)) return `#${rgb.map((part) => Math.round(Math.max(0, Math.min(1, part)) * 255).toString(16).padStart(2, '0')).join('')}`;
    if (childOf(slot, 'texture')) noteOn(notes, 'm3d.io.textures_faces_keep_no_colour');
    return undefined;
  };
  const bindingsOf = (instance: XmlNode): Binding => {
    const bound = childrenOf(childOf(childOf(instance, 'bind_material'), 'technique_common'), 'instance_material');
    return new Map(bound.flatMap(({ attrs: { symbol, target } }) => (symbol ? [[symbol, target?.startsWith('#') ? colorOfMat(ids.get(target.slice(1))) : undefined] as const] : [])));
  };

  // ---- geometries

  let geometries = 0;
  const read = new Map<XmlNode, Read | undefined>();
  const readGeometry = (geometry: XmlNode): Read | undefined => {
    if (read.has(geometry)) return read.get(geometry);
    const mesh = childOf(geometry, 'mesh');
    if (mesh) geometries++;
    else noteOn(notes, childOf(geometry, 'convex_mesh') ? 'm3d.io.convex_meshes' : 'm3d.io.curves_and_surfaces');
    const found = mesh && { name: nameOf(geometry) || 'Geometry', pieces: mesh.children.flatMap((part) => pieceOf(part) ?? []) };
    read.set(geometry, found);
    return found;
  };

  const points = new Map<XmlNode, Float64Array | undefined>();
  /// The points of a source: three of its named values each.
  const pointsOf = (source: XmlNode): Float64Array | undefined => {
    if (points.has(source)) return points.get(source);
    const accessor = childOf(childOf(source, 'technique_common'), 'accessor');
    const list = accessor ? ref(accessor.attrs.source, 'float_array') : childOf(source, 'float_array');
    const values = numbersOf(list);
    const named = childrenOf(accessor, 'param').flatMap(({ attrs }, i) => (attrs.name ? [i] : []));
    const [x, y, z] = named.length >= 3 ? named : [0, 1, 2];
    const [step, offset] = [Number(accessor?.attrs.stride ?? 3), Number(accessor?.attrs.offset ?? 0)];
    const count = Math.min(Number(accessor?.attrs.count ?? Infinity), Math.floor((values.length - offset) / step));
    const found = list && Number.isSafeInteger(step) && step > 0 && offset >= 0 && count >= 0 ? Float64Array.from({ length: count * 3 }, (_, i) => values[offset + Math.floor(i / 3) * step + [x, y, z][i % 3]]) : undefined;
    if (found && !found.every(Number.isFinite)) refuse('m3d.io.unread');
    points.set(source, found);
    return found;
  };

  /// What one element of a mesh draws; nothing when it is something else.
  const pieceOf = (part: XmlNode): Read['pieces'][number] | undefined => {
    const loops = LOOPS.get(part.name);
    if (!loops) return undefined;
    const inputs = childrenOf(part, 'input');
    const step = Math.max(0, ...inputs.map(({ attrs }) => Number(attrs.offset) || 0)) + 1;
    const corner = inputs.find(({ attrs }) => attrs.semantic === 'VERTEX');
    const vertices = corner && ref(corner.attrs.source, 'vertices');
    const place = childrenOf(vertices, 'input').find(({ attrs }) => attrs.semantic === 'POSITION');
    const source = place && ref(place.attrs.source, 'source');
    const held = source && pointsOf(source);
    if (!held) return undefined;
    const offset = Number(corner!.attrs.offset) || 0;
    const corners = (p: XmlNode) => {
      const found = numbersOf(p).filter((_, i) => i % step === offset);
      return found.every((v) => Number.isInteger(v) && v >= 0 && v * 3 < held.length) ? found : refuse('m3d.io.unread');
    };
    return { points: held, symbol: part.attrs.material ?? '', ...loops(part, corners) };
  };

  const shapes = new Map<XmlNode, Map<string, Shape>>();
  /// One for each geometry and the colours that it is bound to.
  const shapeOf = (geometry: XmlNode, binding: Binding): Shape[] => {
    const own = shapes.get(geometry) ?? new Map<string, Shape>();
    shapes.set(geometry, own);
    const key = [...binding].map(([symbol, colour]) => `${symbol}=${colour ?? ''}`).sort().join('|');
    const there = own.get(key);
    if (there) return [there];
    const found = readGeometry(geometry);
    if (!found) return [];
    const shape: Shape = {
      name: found.name,
      pieces: found.pieces.map(({ symbol, ...piece }) => {
        const colour = binding.get(symbol);
        return { ...piece, ...(colour && { look: { colour } }) };
      }),
    };
    own.set(key, shape);
    return [shape];
  };
  /// A body with a skeleton stands as it was modelled.
  const skinOf = (controller: XmlNode | undefined): XmlNode | undefined => {
    const skin = childOf(controller, 'skin') ?? childOf(controller, 'morph');
    return skin && ref(skin.attrs.source, 'geometry');
  };

  // ---- nodes

  const nodes = new Map<XmlNode, SceneNode | null>(); // null while its own nodes are read: none stands within itself
  const nodeOf = (given: XmlNode | undefined, depth: number): SceneNode[] => {
    const there = given && nodes.get(given);
    if (!given || there !== undefined) return there ? [there] : [];
    if (depth > DEEPEST) {
      noteOn(notes, 'm3d.io.too_deep');
      return [];
    }
    nodes.set(given, null);
    const node: SceneNode = { name: nameOf(given), m: nodeMatrix(given, (name) => noteOn(notes, 'm3d.io.transforms', { name })), shapes: [], nodes: [] };
    for (const child of given.children) {
      if (child.name === 'instance_geometry' || child.name === 'instance_controller') {
        const geometry = child.name === 'instance_geometry' ? ref(child.attrs.url, 'geometry') : skinOf(ref(child.attrs.url, 'controller'));
        if (geometry) node.shapes.push(...shapeOf(geometry, bindingsOf(child)));
      } else if (child.name === 'instance_node') node.nodes.push(...nodeOf(ref(child.attrs.url, 'node'), depth + 1));
      else if (child.name === 'node') node.nodes.push(...nodeOf(child, depth + 1));
    }
    nodes.set(given, node);
    return [node];
  };
  const shown = childOf(childOf(root, 'scene'), 'instance_visual_scene');
  const scene = shown ? ref(shown.attrs.url, 'visual_scene') : childOf(childOf(root, 'library_visual_scenes'), 'visual_scene');
  const asset = childOf(root, 'asset');
  const metres = Number(childOf(asset, 'unit')?.attrs.meter ?? 1);
  const up = childOf(asset, 'up_axis')?.text.trim().charAt(0).toLowerCase();
  const found = childrenOf(scene, 'node').flatMap((node) => nodeOf(node, 0));
  return { nodes: found, metres: metres > 0 && Number.isFinite(metres) ? metres : 1, up: up === 'z' || up === 'x' ? up : 'y', notes, geometries };
}

// ---- what the elements of a mesh draw

type Drawn = Pick<Piece, 'triangles' | 'polygons' | 'lines'>;
type Corners = (p: XmlNode) => number[];

/// Polygons of more than three corners, or with holes, stay whole.
function sorted(loops: readonly number[][][]): Drawn {
  const isTriangle = (polygon: number[][]) => polygon.length === 1 && polygon[0].length === 3;
  return { triangles: loops.filter(isTriangle).flatMap(([triangle]) => triangle), polygons: loops.filter((polygon) => !isTriangle(polygon) && polygon[0].length > 3) };
}
const each = (part: XmlNode, corners: Corners) => childrenOf(part, 'p').map(corners);
const row = (list: readonly number[]): number[] => list.slice(1).flatMap((v, i) => [list[i], v]);

const LOOPS: ReadonlyMap<string, (part: XmlNode, corners: Corners) => Drawn> = new Map(Object.entries({
  triangles: (part: XmlNode, corners: Corners): Drawn => ({ triangles: each(part, corners).flatMap((list) => list.slice(0, list.length - (list.length % 3))) }),
  trifans: (part: XmlNode, corners: Corners): Drawn => ({ triangles: each(part, corners).flatMap((list) => list.slice(2).flatMap((v, i) => [list[0], list[i + 1], v])) }),
  tristrips: (part: XmlNode, corners: Corners): Drawn => ({ triangles: each(part, corners).flatMap((list) => list.slice(2).flatMap((v, i) => (i % 2 ? [list[i + 1], list[i], v] : [list[i], list[i + 1], v]))) }),
  polylist: (part: XmlNode, corners: Corners): Drawn => {
    const list = each(part, corners).flat();
    let at = 0;
    const loops = numbersOf(childOf(part, 'vcount')).map((size) => [list.slice(at, (at += size))]);
    return at <= list.length ? sorted(loops) : refuse('m3d.io.unread');
  },
  polygons: (part: XmlNode, corners: Corners): Drawn => {
    const holed = childrenOf(part, 'ph').map((ph) => [...childrenOf(ph, 'p'), ...childrenOf(ph, 'h')].map(corners));
    return sorted([...each(part, corners).map((loop) => [loop]), ...holed.filter((loops) => loops.length)]);
  },
  lines: (part: XmlNode, corners: Corners): Drawn => ({ triangles: [], lines: each(part, corners).flatMap((list) => list.slice(0, list.length - (list.length % 2))) }),
  linestrips: (part: XmlNode, corners: Corners): Drawn => ({ triangles: [], lines: each(part, corners).flatMap(row) }),
}));

// ---- transforms

const times = (a: readonly number[], b: readonly number[]): number[] => Array.from({ length: 16 }, (_, i) => [0, 1, 2, 3].reduce((sum, k) => sum + a[k * 4 + (i % 4)] * b[i - (i % 4) + k], 0));

/// The transforms of a node in their order, each on the right of those before it.
export function nodeMatrix(node: XmlNode, leftOut: (tag: string) => void): number[] {
  let m = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
  for (const child of node.children) {
    if (child.name === 'lookat' || child.name === 'skew') leftOut(child.name);
    const own = TRANSFORMS.get(child.name);
    if (!own) continue;
    const values = numbersOf(child);
    if (!values.every(Number.isFinite)) refuse('m3d.io.a_node_transform_is_not_a');
    if (values.length !== own.count) throw new Error(`a <${child.name}> has the wrong number of values`);
    m = times(m, own.of(values));
  }
  return m;
}

const TRANSFORMS: ReadonlyMap<string, { count: number; of(values: number[]): number[] }> = new Map(Object.entries({
  // written by rows
  matrix: { count: 16, of: (v: number[]) => v.map((_, i) => v[(i % 4) * 4 + Math.floor(i / 4)]) },
  translate: { count: 3, of: ([x, y, z]: number[]) => [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1] },
  scale: { count: 3, of: ([x, y, z]: number[]) => [x, 0, 0, 0, 0, y, 0, 0, 0, 0, z, 0, 0, 0, 0, 1] },
  rotate: {
    count: 4,
    of([ax, ay, az, degrees]: number[]) {
      const size = Math.hypot(ax, ay, az);
      if (!size) return [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
      const [x, y, z] = [ax / size, ay / size, az / size];
      const [c, s] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];
      const k = 1 - c;
      return [k * x * x + c, k * x * y + s * z, k * x * z - s * y, 0, k * x * y - s * z, k * y * y + c, k * y * z + s * x, 0, k * x * z + s * y, k * y * z - s * x, k * z * z + c, 0, 0, 0, 0, 1];
    },
  },
}));
