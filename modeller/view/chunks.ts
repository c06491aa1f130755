/// Many small shapes drawn as one. A model of thousands of groups is drawn in some dozens of pieces, and a frame of a
/// drag makes only the piece anew in which something changed.

import { BufferGeometry, Float32BufferAttribute } from 'three';
import { LineSegmentsGeometry } from 'three/examples/jsm/lines/LineSegmentsGeometry.js';
import type { Def } from '../geometry/def';
import { MeshDef } from '../geometry/mesh-def';
import { apply, det3, invert, type Matrix, unit, type Vec3 } from '../geometry/vec';
import { drawnOf } from './geometry';
import { shapeOf } from './scene';

export interface Part {
  def: Def;
  rev: number;
  m: Matrix;
  plain: string; // the colour of what isn't painted
}

export interface Chunk {
  parts: readonly Part[];
  faces: BufferGeometry | null;
  edges: LineSegmentsGeometry | null;
}

const SMALL = 400; // triangles up to which a shape is drawn together with others
const MOST = 128; // shapes in one piece

/// A shape with pictures on its faces needs materials of its own, and a mesh changes many times a second.
export const isSmall = (def: Def): boolean => !(def instanceof MeshDef) && shapeOf(def).tris.length <= SMALL && ![...def.faces.values()].some(({ color }) => color?.startsWith('img:'));

/// The pieces for some shapes. Those of before that still fit are taken over, the others give their buffers back.
export function chunksOf(parts: readonly Part[], before: readonly Chunk[]): Chunk[] {
  const chunks: Chunk[] = [];
  for (let from = 0; from < parts.length; from += MOST) {
    const own = parts.slice(from, from + MOST);
    const old = before[chunks.length];
    chunks.push(old && isSame(old.parts, own) ? old : merged(own));
  }
  for (const [i, old] of before.entries()) if (chunks[i] !== old) dropChunk(old);
  return chunks;
}

export function dropChunk({ faces, edges }: Chunk): void {
  faces?.dispose();
  edges?.dispose();
}

const isSame = (a: readonly Part[], b: readonly Part[]): boolean =>
  a.length === b.length && a.every((part, i) => part.def === b[i].def && part.rev === b[i].rev && part.plain === b[i].plain && part.m.every((value, k) => value === b[i].m[k]));

function merged(parts: readonly Part[]): Chunk {
  const count = parts.reduce((sum, { def }) => sum + shapeOf(def).tris.length * 9, 0);
  const [positions, normals, colours] = [new Float32Array(count), new Float32Array(count), new Float32Array(count)];
  const lines: number[] = [];
  let at = 0;
  for (const { def, m, plain } of parts) {
    const { faces } = drawnOf(def, plain);
    const inv = invert(m);
    const mirrored = det3(m) < 0;
    if (faces) {
      const [p, n, c] = ['position', 'normal', 'color'].map((name) => faces.getAttribute(name).array);
      for (let i = 0; i < p.length; i += 3, at += 3) {
        // a mirrored triangle runs the other way round
        const corner = (i / 3) % 3;
        const from = mirrored && corner ? i + (corner === 1 ? 3 : -3) : i;
        positions.set(apply(m, [p[from], p[from + 1], p[from + 2]]), at);
        const [x, y, z] = [n[from], n[from + 1], n[from + 2]];
        const normal: Vec3 = [inv[0] * x + inv[1] * y + inv[2] * z, inv[4] * x + inv[5] * y + inv[6] * z, inv[8] * x + inv[9] * y + inv[10] * z];
        normals.set(unit(normal), at);
        colours.set([c[from], c[from + 1], c[from + 2]], at);
      }
    }
    for (const { a, b, unseen } of shapeOf(def).edges) if (!unseen) lines.push(...apply(m, a), ...apply(m, b));
  }
  const faces = new BufferGeometry();
  faces.setAttribute('position', new Float32BufferAttribute(positions, 3));
  faces.setAttribute('normal', new Float32BufferAttribute(normals, 3));
  faces.setAttribute('color', new Float32BufferAttribute(colours, 3));
  return { parts, faces: count ? faces : null, edges: lines.length ? new LineSegmentsGeometry().setPositions(lines) : null };
}
