/// The buffers of a mesh. While only points move, as under a brush, those around them are written anew and all else stays:
/// a stroke on a large mesh costs what the brush touches.

import { type BufferAttribute, BufferGeometry, Color, Float32BufferAttribute } from 'three';
import { LineSegmentsGeometry } from 'three/examples/jsm/lines/LineSegmentsGeometry.js';
import { FL_SHARP, type Mesh } from '../geometry/mesh';
import { newell } from '../geometry/def';
import { onFace, type Picture, plainPaint, readPicture } from '../geometry/paint';
import { length, unit, type Vec3 } from '../geometry/vec';

/**
 * Holds one geometry for each plain colour, all with the same order of corners, so one index
 * serves them all. `follow` is to be called after each change of points; when it returns false,
 * the owner disposes of this drawing and makes another.
 */
export class MeshDrawing {
  edges: LineSegmentsGeometry | null;
  private readonly made = new Map<string, BufferGeometry | null>(); // by the colour of what isn't painted
  /**
   * The topology for which the buffers were made; `follow` compares it with the mesh's present
   * one.
   */
  private readonly form: string;
  private readonly tri: Int32Array; // half-edges, three to a triangle
  private readonly faceNormals: Float64Array;
  private readonly normals: Float32Array; // by half-edge
  private first: Int32Array | null = null; // where in `places` each half-edge begins
  private places: Int32Array | null = null; // the drawn corners of each half-edge
  private readonly pictures: (Picture | null)[]; // of the mesh's paints
  private readonly ids: string[]; // of those pictures that faces show
  private rows = new Map<number, Pick<Picture, 'u' | 'v'>>(); // how they lie, by face

  /// `rests` gives the places by which pictures lie, so that they stay on a shape that is only shown bent.
  constructor(
    readonly mesh: Mesh,
    private readonly rests: () => (h: number) => Vec3 = () => (h) => mesh.pos(mesh.hV[h]),
  ) {
    this.form = formOf(mesh);
    this.pictures = mesh.paints.map(readPicture);
    const { tri } = mesh.triangulate();
    // Pictures that no triangle shows are left out, so they get no group. Without any, the order
    // of the triangles stays and no picture coordinates are made.
    this.ids = this.pictures.some(Boolean) ? [...new Set([...tri].flatMap((h) => this.pictureAt(h)?.id ?? []))] : [];
    this.tri = this.ids.length ? this.sorted(tri) : tri;
    this.faceNormals = mesh.faceNormals();
    this.normals = mesh.cornerNormals(this.faceNormals);
    this.edges = edgesOf(mesh);
    // What moved until now is already in the buffers, so the record is taken and dropped; the next
    // `follow` then sees only later moves.
    mesh.takeMoved();
  }

  /**
   * A face without paint has no entry in `pictures` and ends at null.
   */
  private pictureAt = (h: number): Picture | null => this.pictures[this.mesh.fP[this.mesh.hF[h]]] ?? null;

  /// The triangles of a picture follow each other, those without any come first.
  private sorted(tri: Int32Array): Int32Array {
    // A map keeps the order of insertion, so flattening it yields the plain triangles first and
    // then the pictures in the order of `ids`, as `lay` numbers its groups.
    const byPicture = new Map<string, number[]>(['', ...this.ids].map((id) => [id, []]));
    for (let i = 0; i < tri.length; i += 3) byPicture.get(this.pictureAt(tri[i])?.id ?? '')!.push(tri[i], tri[i + 1], tri[i + 2]);
    return Int32Array.from([...byPicture.values()].flat());
  }

  /// The place of a corner in the picture of its face.
  private inPicture(h: number, picture: Picture, rest: (h: number) => Vec3): [number, number] {
    // How the picture lies is found once for each face, from the normal of its resting corners,
    // and kept in `rows` until `follow` sees the face move.
    const { mesh, rows } = this;
    const f = mesh.hF[h];
    let lies = rows.get(f);
    if (!lies) {
      const n = newell(mesh.faceCorners(f).map(rest));
      // A face without area has no normal to lay the picture by; its own rows are then used as
      // they are.
      rows.set(f, (lies = length(n) ? onFace(picture, unit(n)) : picture));
    }
    const p = rest(h);
    return [lies.u, lies.v].map((row) => row[0] * p[0] + row[1] * p[1] + row[2] * p[2] + row[3]) as [number, number];
  }

  faces(plain: string): BufferGeometry | null {
    if (!this.made.has(plain)) this.made.set(plain, this.make(plain));
    return this.made.get(plain)!;
  }

  private make(plain: string): BufferGeometry | null {
    const { mesh, tri, normals } = this;
    if (!tri.length) return null;
    const { P, hV, hF, fP } = mesh;
    // The plain colour stands in front, so a paint index of -1 reaches it by the + 1 below. A
    // paint without a plain colour of its own falls back to it too.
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
    if (this.ids.length) this.lay(geometry);
    return geometry;
  }

  /// Lays the pictures on the faces.
  private lay(geometry: BufferGeometry): void {
    const { tri, ids } = this;
    // Fetched once for the whole mesh, not for each corner.
    const rest = this.rests();
    const places = new Float32Array(tri.length * 2);
    const counts = new Map<string, number>();
    tri.forEach((h, i) => {
      const picture = this.pictureAt(h);
      if (picture) places.set(this.inPicture(h, picture, rest), i * 2);
      // Counts drawn corners, which is the unit of `addGroup`; there is nothing to multiply by
      // three.
      counts.set(picture?.id ?? '', (counts.get(picture?.id ?? '') ?? 0) + 1);
    });
    geometry.setAttribute('uv', new Float32BufferAttribute(places, 2));
    let start = 0;
    ['', ...ids].forEach((id, i) => {
      const count = counts.get(id) ?? 0;
      if (count) geometry.addGroup(start, count, i);
      start += count;
    });
    geometry.userData.pictures = ids;
  }

  /// Follows the mesh to its present state. False when it needs other buffers.
  follow(): boolean {
    const { mesh } = this;
    // Another topology means other triangles, and the index into the buffers would no longer fit.
    if (formOf(mesh) !== this.form) return false;
    const moved = mesh.takeMoved();
    if (!moved) return false;
    // A moved point turns the faces around it, and these change the shading at all their corners.
    // So the points to write reach one ring of faces beyond the moved ones.
    const touched = new Set<number>();
    const raw = [0, 0, 0];
    for (const v of moved) {
      for (const h of mesh.outgoing(v)) {
        const f = mesh.hF[h];
        this.faceNormals.set(mesh.faceNormalRaw(f, raw), f * 3);
        // The face may have turned, so how its picture lies is worked out again when next asked
        // for.
        this.rows.delete(f);
        for (const each of mesh.faceVerts(f)) touched.add(each);
      }
    }
    const [first, places] = this.index();
    const written = [...this.made.values()].flatMap((geometry) => (geometry ? [[geometry.getAttribute('position') as BufferAttribute, geometry.getAttribute('normal') as BufferAttribute]] : []));
    const laid = this.ids.length ? [...this.made.values()].flatMap((geometry) => (geometry ? [geometry.getAttribute('uv') as BufferAttribute] : [])) : [];
    const rest = laid.length ? this.rests() : null;
    // A second loop, because `shade` reads the normals of the faces around a point, and these have
    // to be renewed first.
    for (const v of touched) {
      mesh.shade(v, this.faceNormals, this.normals);
      const [x, y, z] = mesh.pos(v);
      for (const h of mesh.outgoing(v)) {
        const picture = rest && this.pictureAt(h);
        const place = picture && this.inPicture(h, picture, rest);
        // A corner of a face may belong to several of its triangles and is written at each of its
        // places.
        for (let i = first[h]; i < first[h + 1]; i++) {
          if (place) for (const uv of laid) uv.setXY(places[i], place[0], place[1]);
          for (const [position, normal] of written) {
            position.setXYZ(places[i], x, y, z);
            normal.setXYZ(places[i], this.normals[h * 3], this.normals[h * 3 + 1], this.normals[h * 3 + 2]);
          }
        }
      }
    }
    // Without this flag three.js would go on drawing the values uploaded before.
    for (const each of [...written.flat(), ...laid]) each.needsUpdate = true;
    this.edges?.dispose();
    // Lines are made anew as a whole, so whoever holds the former `edges` has to read the field
    // again.
    this.edges = edgesOf(mesh);
    return true;
  }

  /**
   * Lists, by half-edge, where its corners stand in the buffers. It is built at the first `follow`
   * and kept, since the triangles of a drawing don't change.
   */
  private index(): [Int32Array, Int32Array] {
    if (this.first && this.places) return [this.first, this.places];
    const { tri, mesh } = this;
    const first = new Int32Array(mesh.nh + 1);
    // Counts go one place up, so that the running sum turns them into beginnings. Triangles 0 1 2
    // and 0 2 3 give counts 0 2 1 2 1 and then `first` = 0 2 3 5 6: half-edge 0 has the places 0
    // and 3, half-edge 2 the places 2 and 4.
    for (const h of tri) first[h + 1]++;
    for (let h = 0; h < mesh.nh; h++) first[h + 1] += first[h];
    // A copy moves on while filling; `first` itself has to stay at the beginnings.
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

/**
 * The space keeps the pair 1 and 12 apart from 11 and 2.
 */
const formOf = ({ topo, liveTopo }: Mesh): string => `${topo} ${liveTopo}`;

function edgesOf(mesh: Mesh): LineSegmentsGeometry | null {
  const segments: number[] = [];
  // Lines are drawn at borders, where a half-edge has no twin, and at edges marked sharp; the
  // smooth ones between faces stay unseen.
  for (let h = 0; h < mesh.nh; h++) if (mesh.isEdge(h) && (mesh.hTw[h] < 0 || mesh.hFl[h] & FL_SHARP)) segments.push(...mesh.pos(mesh.hV[h]), ...mesh.pos(mesh.head(h)));
  return segments.length ? new LineSegmentsGeometry().setPositions(segments) : null;
}
