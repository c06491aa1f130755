/// Normals for triangles that come without any, as every cut solid does. Faces that meet at a small angle
/// share a rounded normal, so that a cut column still looks round; at sharper edges each side gets vertices
/// of its own.

import { Mesh } from '../mesh';
import type { Welded } from './welded';

/// Circles have twelve segments or more, so their neighbouring faces meet at 30 degrees at most.
const ROUND = Math.cos((31 * Math.PI) / 180);

/// The angle in degrees from which two faces of an element have an edge between them. The planes of a roof meet at far
/// less than the sides of a round column do: those of a hip at a pitch of 15° at 21°. Arched ones have narrow bands.
/// The triangles of a steep hill are no planes, but a slope of 1 : 1 has its edge.
export const creaseAngle = (className: string | undefined): number => ANGLES[className?.toUpperCase() ?? ''] ?? 30;
const ANGLES: Record<string, number | undefined> = { IFCROOF: 9, IFCGEOGRAPHICELEMENT: 40 };

const MOST = 20_000; // triangles, beyond which a roof is tiles rather than planes

/// The same triangles with normals that keep the planes of a roof flat.
export function creasedRoof(mesh: Mesh): Mesh {
  const { pos, idx } = mesh;
  if (idx.length > MOST * 3) return mesh;
  const places = new Map<string, number>();
  const points: number[] = [];
  const place = (vertex: number): number => {
    const at = pos.subarray(vertex * 3, vertex * 3 + 3);
    const key = at.map((value) => Math.round(value * 1e4)).join();
    const known = places.get(key);
    if (known !== undefined) return known;
    places.set(key, points.length / 3);
    return points.push(...at) / 3 - 1;
  };
  return creased({ idx: idx.map(place), pos: Float64Array.from(points) }, Math.cos((creaseAngle('IFCROOF') * Math.PI) / 180));
}
const FLAT = 1 - 1e-9;

let faceNormals = new Float64Array(3 * 64);
let nextCorner = new Int32Array(3 * 64);
let cornerVertex = new Int32Array(3 * 64);
let firstCorner = new Int32Array(64);

export function creased({ pos, idx }: Welded, round = ROUND): Mesh {
  const vertices = pos.length / 3;
  const corners = idx.length;
  if (faceNormals.length < corners) {
    faceNormals = new Float64Array(corners * 2);
    nextCorner = new Int32Array(corners * 2);
    cornerVertex = new Int32Array(corners * 2);
  }
  if (firstCorner.length < vertices) firstCorner = new Int32Array(vertices * 2);
  firstCorner.fill(-1, 0, vertices);
  for (let t = 0; t < corners; t += 3) writeNormal(pos, idx, t);
  for (let c = corners - 1; c >= 0; c--) {
    cornerVertex[c] = -1;
    nextCorner[c] = firstCorner[idx[c]];
    firstCorner[idx[c]] = c;
  }

  const mesh = new Mesh(Math.min(corners, vertices * 4), corners / 3);
  const n = faceNormals;
  for (let v = 0; v < vertices; v++) {
    for (let c = firstCorner[v]; c >= 0; c = nextCorner[c]) {
      if (cornerVertex[c] >= 0) continue;
      const f = c - (c % 3);
      const at = mesh.vertexCount;
      let flat = true;
      for (let e = c; e >= 0; e = nextCorner[e]) {
        if (cornerVertex[e] >= 0) continue;
        const h = e - (e % 3);
        const likeness = n[f] * n[h] + n[f + 1] * n[h + 1] + n[f + 2] * n[h + 2];
        if (likeness < round && e !== c) continue;
        if (likeness < FLAT) flat = false;
        cornerVertex[e] = at;
      }
      let x = n[f];
      let y = n[f + 1];
      let z = n[f + 2];
      if (!flat) {
        // weighed by the angle at the corner, so that it does not matter how a face was cut into triangles
        x = y = z = 0;
        for (let e = c; e >= 0; e = nextCorner[e]) {
          if (cornerVertex[e] !== at) continue;
          const h = e - (e % 3);
          const angle = cornerAngle(pos, idx, e);
          x += n[h] * angle;
          y += n[h + 1] * angle;
          z += n[h + 2] * angle;
        }
        const l = Math.sqrt(x * x + y * y + z * z) || 1;
        x /= l;
        y /= l;
        z /= l;
      }
      mesh.put(pos[v * 3], pos[v * 3 + 1], pos[v * 3 + 2], x, y, z);
    }
  }
  for (let t = 0; t < corners; t += 3) mesh.triangle(cornerVertex[t], cornerVertex[t + 1], cornerVertex[t + 2]);
  return mesh;
}

function writeNormal(pos: Float64Array, idx: Uint32Array, t: number): void {
  const a = idx[t] * 3;
  const b = idx[t + 1] * 3;
  const c = idx[t + 2] * 3;
  const ux = pos[b] - pos[a];
  const uy = pos[b + 1] - pos[a + 1];
  const uz = pos[b + 2] - pos[a + 2];
  const vx = pos[c] - pos[a];
  const vy = pos[c + 1] - pos[a + 1];
  const vz = pos[c + 2] - pos[a + 2];
  const x = uy * vz - uz * vy;
  const y = uz * vx - ux * vz;
  const z = ux * vy - uy * vx;
  const l = Math.sqrt(x * x + y * y + z * z) || 1;
  faceNormals[t] = x / l;
  faceNormals[t + 1] = y / l;
  faceNormals[t + 2] = z / l;
}

function cornerAngle(pos: Float64Array, idx: Uint32Array, corner: number): number {
  const t = corner - (corner % 3);
  const a = idx[corner] * 3;
  const b = idx[t + ((corner + 1) % 3)] * 3;
  const c = idx[t + ((corner + 2) % 3)] * 3;
  const ux = pos[b] - pos[a];
  const uy = pos[b + 1] - pos[a + 1];
  const uz = pos[b + 2] - pos[a + 2];
  const vx = pos[c] - pos[a];
  const vy = pos[c + 1] - pos[a + 1];
  const vz = pos[c + 2] - pos[a + 2];
  const x = uy * vz - uz * vy;
  const y = uz * vx - ux * vz;
  const z = ux * vy - uy * vx;
  return Math.atan2(Math.sqrt(x * x + y * y + z * z), ux * vx + uy * vy + uz * vz);
}
