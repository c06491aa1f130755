/// A definition's faces and edges as the renderer takes them. They are made once for each state of a definition, so a
/// frame of a drag builds only what the drag changes.

import { BufferGeometry, Color, Float32BufferAttribute } from 'three';
import { LineSegmentsGeometry } from 'three/examples/jsm/lines/LineSegmentsGeometry.js';
import { type Def, faceNormal, pointOf } from '../geometry/def';
import { smoothNormals } from '../geometry/surface';
import { MeshDef } from '../geometry/mesh-def';
import { onFace, type Picture, plainPaint, readPicture } from '../geometry/paint';
import { dot, type Vec3 } from '../geometry/vec';
import { MeshDrawing } from './mesh-drawing';
import { shapeOf } from './scene';

/**
 * What one definition gives the renderer. A null stands for a definition without triangles or
 * without lines to draw.
 */
export interface Drawn {
  /**
   * Group 0 holds the plain triangles and group i + 1 those of `pictures[i]`, so a list of
   * materials has to keep that order.
   */
  faces: BufferGeometry | null; // `userData.pictures` names those of its groups, which follow that of plain colours
  edges: LineSegmentsGeometry | null;
}

interface Kept {
  rev: number;
  edges: LineSegmentsGeometry | null;
  faces: Map<string, BufferGeometry | null>; // by the colour of what isn't painted
}

/**
 * The weak keys let an entry go with its definition, but buffers held by the renderer are given
 * back only by `dispose`; `release` and `forget` see to that.
 */
const kept = new WeakMap<Def, Kept>();

const meshes = new WeakMap<Def, { rev: number; drawing: MeshDrawing }>();

/**
 * As long as the shown mesh is the same object, the drawing is first asked to follow it. If it
 * can't, or the mesh is another, its buffers are disposed of before a new drawing takes its place.
 */
function meshOf(def: MeshDef): MeshDrawing {
  let own = meshes.get(def);
  if (own?.rev !== def.rev) {
    if (own?.drawing.mesh !== def.shown || !own.drawing.follow()) {
      own?.drawing.dispose();
      own = { rev: def.rev, drawing: new MeshDrawing(def.shown, () => def.rests()) };
      meshes.set(def, own);
    }
    // Noted after a successful `follow` too, or the next call at the same state would ask to
    // follow again, find nothing moved and build all anew.
    own.rev = def.rev;
  }
  return own.drawing;
}

export function drawnOf(def: Def, plain: string): Drawn {
  if (def instanceof MeshDef) {
    const drawing = meshOf(def);
    return { faces: drawing.faces(plain), edges: drawing.edges };
  }
  let own = kept.get(def);
  if (own?.rev !== def.rev) {
    if (own) release(own);
    own = { rev: def.rev, edges: edgesOf(def), faces: new Map() };
    kept.set(def, own);
  }
  // Asked with `has`, because null is a valid result for a definition without faces and shouldn't
  // be worked out again.
  if (!own.faces.has(plain)) own.faces.set(plain, facesOf(def, plain));
  return { faces: own.faces.get(plain)!, edges: own.edges };
}

/// Gives the buffers of a definition back that is no longer drawn.
export function forget(def: Def): void {
  const own = kept.get(def);
  if (own) release(own);
  kept.delete(def);
  meshes.get(def)?.drawing.dispose();
  meshes.delete(def);
}

function release({ edges, faces }: Kept): void {
  edges?.dispose();
  for (const each of faces.values()) each?.dispose();
}

/**
 * Builds unindexed triangles: each corner has its own position, normal and colour, so neighbouring
 * faces can differ at a shared point.
 */
function facesOf(def: Def, plain: string): BufferGeometry | null {
  const all = shapeOf(def).tris;
  if (!all.length) return null;
  const pictures = new Map<number, Picture>();
  for (const [id, face] of def.faces) {
    const picture = readPicture(face.color);
    if (picture) pictures.set(id, { ...picture, ...onFace(picture, faceNormal(def, face)) });
  }
  // the triangles of a picture follow each other, those without any come first
  const ids = [...new Set([...pictures.values()].map(({ id }) => id))];
  // One pass over the triangles for each picture, and one for `''`, which stands for no picture.
  // Within a pass the order stays.
  const tris = ids.length ? ['', ...ids].flatMap((id) => all.filter(({ face }) => (pictures.get(face)?.id ?? '') === id)) : all;
  // Two numbers for each of three corners. Triangles without a picture keep zeros, since the
  // attribute has to cover all corners.
  const places = ids.length ? new Float32Array(tris.length * 6) : null;
  const smooth = smoothNormals(def);
  const [positions, normals, colours] = [new Float32Array(tris.length * 9), new Float32Array(tris.length * 9), new Float32Array(tris.length * 9)];
  const looks = new Map<number, { n: Vec3; rgb: number[] }>();
  const named = new Map<string, number[]>();
  const rgbOf = (color: string) => {
    if (!named.has(color)) named.set(color, new Color(color).toArray());
    return named.get(color)!;
  };
  // Normal and colour are worked out once for each face, however many triangles it has.
  tris.forEach(({ face: id, points, corners }, i) => {
    let look = looks.get(id);
    if (!look) {
      const face = def.faces.get(id)!;
      looks.set(id, (look = { n: faceNormal(def, face), rgb: rgbOf(plainPaint(face.color) ?? plain) }));
    }
    const picture = pictures.get(id);
    for (let k = 0; k < 3; k++) {
      // Each row is a direction and an offset: with u = (0.5, 0, 0, 0.1), a corner at x = 2 gets
      // 0.5 · 2 + 0.1 = 1.1.
      if (picture) places!.set([picture.u, picture.v].map((row) => dot([row[0], row[1], row[2]], points[k]) + row[3]), i * 6 + k * 2);
      positions.set(points[k], i * 9 + k * 3);
      // A corner that no smoothing touches takes the flat normal of its face.
      normals.set(smooth.get(`${id}|${corners[k]}`) ?? look.n, i * 9 + k * 3);
      colours.set(look.rgb, i * 9 + k * 3);
    }
  });
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('normal', new Float32BufferAttribute(normals, 3));
  geometry.setAttribute('color', new Float32BufferAttribute(colours, 3));
  if (places) {
    geometry.setAttribute('uv', new Float32BufferAttribute(places, 2));
    let start = 0;
    ['', ...ids].forEach((id, i) => {
      const count = tris.filter(({ face }) => (pictures.get(face)?.id ?? '') === id).length * 3;
      // An empty group is left out, yet `i` still counts on, so the later pictures keep their
      // numbers.
      if (count) geometry.addGroup(start, count, i);
      start += count;
    });
    geometry.userData.pictures = ids;
  }
  return geometry;
}

function edgesOf(def: Def): LineSegmentsGeometry | null {
  const segments: number[] = [];
  for (const { a, b, soft, hidden } of def.edges.values()) if (!soft && !hidden) segments.push(...pointOf(def, a), ...pointOf(def, b));
  return segments.length ? new LineSegmentsGeometry().setPositions(segments) : null;
}
