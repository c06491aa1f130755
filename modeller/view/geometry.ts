/// A definition's faces and edges as the renderer takes them. They are made once for each state of a definition, so a
/// frame of a drag builds only what the drag changes.

import { BufferGeometry, Color, Float32BufferAttribute } from 'three';
import { LineSegmentsGeometry } from 'three/examples/jsm/lines/LineSegmentsGeometry.js';
import { type Def, faceNormal, pointOf } from '../geometry/def';
import { smoothNormals } from '../geometry/surface';
import type { Vec3 } from '../geometry/vec';
import { shapeOf } from './scene';

export interface Drawn {
  faces: BufferGeometry | null;
  edges: LineSegmentsGeometry | null;
}

interface Kept {
  rev: number;
  edges: LineSegmentsGeometry | null;
  faces: Map<string, BufferGeometry | null>; // by the colour of what isn't painted
}

const kept = new WeakMap<Def, Kept>();

export function drawnOf(def: Def, plain: string): Drawn {
  let own = kept.get(def);
  if (own?.rev !== def.rev) {
    if (own) release(own);
    own = { rev: def.rev, edges: edgesOf(def), faces: new Map() };
    kept.set(def, own);
  }
  if (!own.faces.has(plain)) own.faces.set(plain, facesOf(def, plain));
  return { faces: own.faces.get(plain)!, edges: own.edges };
}

/// Gives the buffers of a definition back that is no longer drawn.
export function forget(def: Def): void {
  const own = kept.get(def);
  if (own) release(own);
  kept.delete(def);
}

function release({ edges, faces }: Kept): void {
  edges?.dispose();
  for (const each of faces.values()) each?.dispose();
}

function facesOf(def: Def, plain: string): BufferGeometry | null {
  const { tris } = shapeOf(def);
  if (!tris.length) return null;
  const smooth = smoothNormals(def);
  const [positions, normals, colours] = [new Float32Array(tris.length * 9), new Float32Array(tris.length * 9), new Float32Array(tris.length * 9)];
  const looks = new Map<number, { n: Vec3; rgb: number[] }>();
  const named = new Map<string, number[]>();
  const rgbOf = (color: string) => {
    if (!named.has(color)) named.set(color, new Color(color).toArray());
    return named.get(color)!;
  };
  tris.forEach(({ face: id, points, corners }, i) => {
    let look = looks.get(id);
    if (!look) {
      const face = def.faces.get(id)!;
      looks.set(id, (look = { n: faceNormal(def, face), rgb: rgbOf(face.color ?? plain) }));
    }
    for (let k = 0; k < 3; k++) {
      positions.set(points[k], i * 9 + k * 3);
      normals.set(smooth.get(`${id}|${corners[k]}`) ?? look.n, i * 9 + k * 3);
      colours.set(look.rgb, i * 9 + k * 3);
    }
  });
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('normal', new Float32BufferAttribute(normals, 3));
  geometry.setAttribute('color', new Float32BufferAttribute(colours, 3));
  return geometry;
}

function edgesOf(def: Def): LineSegmentsGeometry | null {
  const segments: number[] = [];
  for (const { a, b, soft, hidden } of def.edges.values()) if (!soft && !hidden) segments.push(...pointOf(def, a), ...pointOf(def, b));
  return segments.length ? new LineSegmentsGeometry().setPositions(segments) : null;
}
