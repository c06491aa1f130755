/// The edges of a mesh that a look from straight above can show: creases, open rims and contours that have a
/// face turned upwards beside them. What lies hidden under other things is told later, by `depth.ts`.

/// Seven numbers an edge: both ends (x, y, z) and how steep the face beside it rises, as a tangent.
export const EDGE = 7;

export const CREASE = 25; // degrees
const UP = 0.02; // faces that are steeper than this are walls, seen from above as a line
const WELD = 10; // corners per millimetre that are told apart
const SHORT = 0.5; // mm in plan; shorter edges are points

const NONE = 0xffffffff;

export class TopEdges {
  private mask = 0;
  private flat = 1; // cosine between faces from which they are one surface
  private cornerAt = new Uint32Array(0); // hash slot → corner
  private edgeAt = new Uint32Array(0); // hash slot → edge
  private place = new Int32Array(0); // corner → its rounded place
  private vertex = new Uint32Array(0); // corner → a vertex there
  private ends = new Uint32Array(0); // edge → its corners
  private normals = new Float32Array(0); // edge → normal of its first face
  private shown = new Uint8Array(0); // edge → 1 when it is drawn
  private slope = new Float32Array(0); // edge → least slope of its upward faces, or infinity
  private corners = 0;
  private edges = 0;

  /// The edges of one mesh up to the height `most`; triangles are three vertex numbers each.
  find(X: ArrayLike<number>, Y: ArrayLike<number>, Z: ArrayLike<number>, triangles: ArrayLike<number>, most: number, crease = CREASE): Float64Array {
    this.flat = Math.cos((crease * Math.PI) / 180);
    this.makeRoom(triangles.length);
    for (let at = 0; at < triangles.length; at += 3) {
      const [p, q, r] = [triangles[at], triangles[at + 1], triangles[at + 2]];
      const [ux, uy, uz] = [X[q] - X[p], Y[q] - Y[p], Z[q] - Z[p]];
      const [vx, vy, vz] = [X[r] - X[p], Y[r] - Y[p], Z[r] - Z[p]];
      const [nx, ny, nz] = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
      const length = Math.sqrt(nx * nx + ny * ny + nz * nz);
      if (length < 1e-6) continue;
      const [a, b, c] = [this.corner(X, Y, Z, p), this.corner(X, Y, Z, q), this.corner(X, Y, Z, r)];
      if (a === b || b === c || c === a) continue;
      this.meet(a, b, nx / length, ny / length, nz / length);
      this.meet(b, c, nx / length, ny / length, nz / length);
      this.meet(c, a, nx / length, ny / length, nz / length);
    }
    const out: number[] = [];
    for (let edge = 0; edge < this.edges; edge++) {
      if (!this.shown[edge] || this.slope[edge] === Infinity) continue;
      let [from, to] = [this.vertex[this.ends[edge * 2]], this.vertex[this.ends[edge * 2 + 1]]];
      if (Z[from] > Z[to]) [from, to] = [to, from];
      if (Z[from] > most) continue;
      const part = Z[to] > most ? (most - Z[from]) / (Z[to] - Z[from]) : 1;
      const [dx, dy] = [(X[to] - X[from]) * part, (Y[to] - Y[from]) * part];
      if (Math.abs(dx) + Math.abs(dy) < SHORT) continue;
      out.push(X[from], Y[from], Z[from], X[from] + dx, Y[from] + dy, Math.min(Z[to], most), this.slope[edge]);
    }
    return Float64Array.from(out);
  }

  private meet(a: number, b: number, nx: number, ny: number, nz: number): void {
    const steep = nz > UP ? Math.sqrt(nx * nx + ny * ny) / nz : Infinity;
    const [low, high] = a < b ? [a, b] : [b, a];
    let slot = hash(low, high, 0) & this.mask;
    for (; this.edgeAt[slot] !== NONE; slot = (slot + 1) & this.mask) {
      const edge = this.edgeAt[slot];
      if (this.ends[edge * 2] !== low || this.ends[edge * 2 + 1] !== high) continue;
      const n = this.normals;
      const creased = n[edge * 3] * nx + n[edge * 3 + 1] * ny + n[edge * 3 + 2] * nz < this.flat;
      const contour = n[edge * 3 + 2] > UP !== nz > UP;
      this.shown[edge] = creased || contour ? 1 : 0;
      this.slope[edge] = Math.min(this.slope[edge], steep);
      return;
    }
    const edge = this.edges++;
    this.edgeAt[slot] = edge;
    this.ends[edge * 2] = low;
    this.ends[edge * 2 + 1] = high;
    this.normals[edge * 3] = nx;
    this.normals[edge * 3 + 1] = ny;
    this.normals[edge * 3 + 2] = nz;
    this.shown[edge] = 1; // until another face goes on from it
    this.slope[edge] = steep;
  }

  private corner(X: ArrayLike<number>, Y: ArrayLike<number>, Z: ArrayLike<number>, vertex: number): number {
    const x = Math.round(X[vertex] * WELD) | 0;
    const y = Math.round(Y[vertex] * WELD) | 0;
    const z = Math.round(Z[vertex] * WELD) | 0;
    let slot = hash(x, y, z) & this.mask;
    for (; this.cornerAt[slot] !== NONE; slot = (slot + 1) & this.mask) {
      const at = this.cornerAt[slot] * 3;
      if (this.place[at] === x && this.place[at + 1] === y && this.place[at + 2] === z) return at / 3;
    }
    const made = this.corners++;
    this.cornerAt[slot] = made;
    this.vertex[made] = vertex;
    this.place[made * 3] = x;
    this.place[made * 3 + 1] = y;
    this.place[made * 3 + 2] = z;
    return made;
  }

  /// Tables for so many corners and as many edges, empty.
  private makeRoom(count: number): void {
    let size = 256;
    while (size < count * 2) size *= 2;
    if (this.cornerAt.length < size) {
      const half = size / 2;
      this.cornerAt = new Uint32Array(size);
      this.edgeAt = new Uint32Array(size);
      this.place = new Int32Array(half * 3);
      this.vertex = new Uint32Array(half);
      this.ends = new Uint32Array(half * 2);
      this.normals = new Float32Array(half * 3);
      this.shown = new Uint8Array(half);
      this.slope = new Float32Array(half);
    }
    this.mask = size - 1;
    this.corners = 0;
    this.edges = 0;
    this.cornerAt.fill(NONE, 0, size);
    this.edgeAt.fill(NONE, 0, size);
  }
}

function hash(a: number, b: number, c: number): number {
  let mixed = Math.imul(a, 0x9e3779b1) ^ Math.imul(b, 0x85ebca6b) ^ Math.imul(c, 0xc2b2ae35);
  mixed = Math.imul(mixed ^ (mixed >>> 15), 0x2c1b3c6d);
  return (mixed ^ (mixed >>> 13)) >>> 0;
}
