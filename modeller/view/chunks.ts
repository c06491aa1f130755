/// Many small shapes drawn as one. A model of thousands of groups is drawn in some dozens of pieces, and a frame of a
/// drag makes only the piece anew in which something changed.

import { BufferGeometry, Float32BufferAttribute } from 'three';
import { LineSegmentsGeometry } from 'three/examples/jsm/lines/LineSegmentsGeometry.js';
import type { Def } from '../geometry/def';
import { MeshDef } from '../geometry/mesh-def';
import { apply, det3, invert, type Matrix } from '../geometry/vec';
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
const MOST = 64; // shapes in one piece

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

function isSame(a: readonly Part[], b: readonly Part[]): boolean {
  if (a.length !== b.length) return false;
  for (let i = 0; i < a.length; i++) {
    const [p, q] = [a[i], b[i]];
    if (p.def !== q.def || p.rev !== q.rev || p.plain !== q.plain) return false;
    for (let k = 0; k < 16; k++) if (p.m[k] !== q.m[k]) return false;
  }
  return true;
}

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
        const [x, y, z, u, v, w] = [p[from], p[from + 1], p[from + 2], n[from], n[from + 1], n[from + 2]];
        positions[at] = m[0] * x + m[4] * y + m[8] * z + m[12];
        positions[at + 1] = m[1] * x + m[5] * y + m[9] * z + m[13];
        positions[at + 2] = m[2] * x + m[6] * y + m[10] * z + m[14];
        // normals go by the inverse, turned over
        const [nx, ny, nz] = [inv[0] * u + inv[1] * v + inv[2] * w, inv[4] * u + inv[5] * v + inv[6] * w, inv[8] * u + inv[9] * v + inv[10] * w];
        const size = Math.hypot(nx, ny, nz) || 1;
        normals[at] = nx / size;
        normals[at + 1] = ny / size;
        normals[at + 2] = nz / size;
        for (let k = 0; k < 3; k++) colours[at + k] = c[from + k];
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
