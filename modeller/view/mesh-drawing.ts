/// The buffers of a mesh. While only points move, as under a brush, those around them are written anew and all else stays:
/// a stroke on a large mesh costs what the brush touches.

import { type BufferAttribute, BufferGeometry, Color, Float32BufferAttribute } from 'three';
import { LineSegmentsGeometry } from 'three/examples/jsm/lines/LineSegmentsGeometry.js';
import { FL_SHARP, type Mesh } from '../geometry/mesh';
import { plainPaint } from '../geometry/paint';

export class MeshDrawing {
  edges: LineSegmentsGeometry | null;
  private readonly made = new Map<string, BufferGeometry | null>(); // by the colour of what isn't painted
  private readonly form: string;
  private readonly tri: Int32Array; // half-edges, three to a triangle
  private readonly faceNormals: Float64Array;
  private readonly normals: Float32Array; // by half-edge
  private first: Int32Array | null = null; // where in `places` each half-edge begins
  private places: Int32Array | null = null; // the drawn corners of each half-edge

  constructor(readonly mesh: Mesh) {
    this.form = formOf(mesh);
    this.tri = mesh.triangulate().tri;
    this.faceNormals = mesh.faceNormals();
    this.normals = mesh.cornerNormals(this.faceNormals);
    this.edges = edgesOf(mesh);
    mesh.takeMoved();
  }

  faces(plain: string): BufferGeometry | null {
    if (!this.made.has(plain)) this.made.set(plain, this.make(plain));
    return this.made.get(plain)!;
  }

  private make(plain: string): BufferGeometry | null {
    const { mesh, tri, normals } = this;
    if (!tri.length) return null;
    const { P, hV, hF, fP } = mesh;
    const paints = [plain, ...mesh.paints.map((paint) => plainPaint(paint) ?? plain)].map((paint) => new Color(paint).toArray());
    const parts = [0, 1, 2].map(() => new Float32Array(tri.length * 3));
    for (let i = 0; i < tri.length; i++) {
      const h = tri[i];
      const rgb = paints[fP[hF[h]] + 1];
      for (let k = 0; k < 3; k++) {
        parts[0][i * 3 + k] = P[hV[h] * 3 + k];
        parts[1][i * 3 + k] = normals[h * 3 + k];
        parts[2][i * 3 + k] = rgb[k];
      }
    }
    const geometry = new BufferGeometry();
    ['position', 'normal', 'color'].forEach((name, i) => geometry.setAttribute(name, new Float32BufferAttribute(parts[i], 3)));
    return geometry;
  }

  /// Follows the mesh to its present state. False when it needs other buffers.
  follow(): boolean {
    const { mesh } = this;
    if (formOf(mesh) !== this.form) return false;
    const moved = mesh.takeMoved();
    if (!moved) return false;
    const touched = new Set<number>();
    const raw = [0, 0, 0];
    for (const v of moved) {
      for (const h of mesh.outgoing(v)) {
        const f = mesh.hF[h];
        this.faceNormals.set(mesh.faceNormalRaw(f, raw), f * 3);
        for (const each of mesh.faceVerts(f)) touched.add(each);
      }
    }
    const [first, places] = this.index();
    const written = [...this.made.values()].flatMap((geometry) => (geometry ? [[geometry.getAttribute('position') as BufferAttribute, geometry.getAttribute('normal') as BufferAttribute]] : []));
    for (const v of touched) {
      mesh.shade(v, this.faceNormals, this.normals);
      const [x, y, z] = mesh.pos(v);
      for (const h of mesh.outgoing(v)) {
        for (let i = first[h]; i < first[h + 1]; i++) {
          for (const [position, normal] of written) {
            position.setXYZ(places[i], x, y, z);
            normal.setXYZ(places[i], this.normals[h * 3], this.normals[h * 3 + 1], this.normals[h * 3 + 2]);
          }
        }
      }
    }
    for (const each of written.flat()) each.needsUpdate = true;
    this.edges?.dispose();
    this.edges = edgesOf(mesh);
    return true;
  }

  private index(): [Int32Array, Int32Array] {
    if (this.first && this.places) return [this.first, this.places];
    const { tri, mesh } = this;
    const first = new Int32Array(mesh.nh + 1);
    for (const h of tri) first[h + 1]++;
    for (let h = 0; h < mesh.nh; h++) first[h + 1] += first[h];
    const next = first.slice();
    const places = new Int32Array(tri.length);
    tri.forEach((h, i) => (places[next[h]++] = i));
    return ([this.first, this.places] = [first, places]);
  }

  dispose(): void {
    this.edges?.dispose();
    for (const geometry of this.made.values()) geometry?.dispose();
  }
}

const formOf = ({ topo, liveTopo }: Mesh): string => `${topo} ${liveTopo}`;

function edgesOf(mesh: Mesh): LineSegmentsGeometry | null {
  const segments: number[] = [];
  for (let h = 0; h < mesh.nh; h++) if (mesh.isEdge(h) && (mesh.hTw[h] < 0 || mesh.hFl[h] & FL_SHARP)) segments.push(...mesh.pos(mesh.hV[h]), ...mesh.pos(mesh.head(h)));
  return segments.length ? new LineSegmentsGeometry().setPositions(segments) : null;
}
