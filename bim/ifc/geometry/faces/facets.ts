/// Solids and surfaces made of flat polygons over numbered points: faceted breps and tessellated face sets.
/// They are the bulk of many files, so triangles and convex quadrilaterals skip the triangulator, and
/// vertices are shared between faces by their number instead of being found by place.

import type { Welded } from '../cuts/welded';
import type { Vec } from '../math';
import { planeTriangulate } from './triangulate';

/// Which point a line became, for one item at a time. Typed arrays, as there are millions of them.
class Known {
  private lines = new Uint32Array(1024);
  private points = new Int32Array(1024);
  private items = new Uint32Array(1024); // the item that an entry belongs to
  private item = 1;
  private count = 0;

  clear(): void {
    this.item++;
    this.count = 0;
  }

  /// The point of a line, or -1 when it had none; then it has `next` from now on.
  find(line: number, next: number): number {
    if (this.count * 2 >= this.lines.length) this.grow();
    const { lines, items, item } = this;
    const last = lines.length - 1;
    let slot = (Math.imul(line, 0x9e3779b1) >>> 8) & last;
    while (items[slot] === item) {
      if (lines[slot] === line) return this.points[slot];
      slot = (slot + 1) & last;
    }
    lines[slot] = line;
    this.points[slot] = next;
    items[slot] = item;
    this.count++;
    return -1;
  }

  private grow(): void {
    const { lines, points, items, item } = this;
    const size = lines.length * 2;
    this.lines = new Uint32Array(size);
    this.points = new Int32Array(size);
    this.items = new Uint32Array(size);
    this.count = 0;
    for (let slot = 0; slot < lines.length; slot++) if (items[slot] === item) this.find(lines[slot], points[slot]);
  }
}

export class Facets {
  private readonly known = new Known();
  private p = new Float64Array(256 * 3);
  private i = new Uint32Array(512 * 3);
  private points = 0;
  private corners = 0;

  /// Makes room for the next item; what `faces` gave is lost.
  clear(): this {
    this.points = this.corners = 0;
    this.known.clear();
    return this;
  }

  /// The number of the point that a line of the file stands for; -1 when it is new and `point` must follow.
  pointOf(line: number): number {
    return this.known.find(line, this.points);
  }

  /// A window on what was added, good until more is.
  get faces(): Welded {
    return { pos: this.p.subarray(0, this.points * 3), idx: this.i.subarray(0, this.corners) };
  }

  get triangleCount(): number {
    return this.corners / 3;
  }

  /// Adds a point and gives its number.
  point(x: number, y: number, z: number): number {
    const at = this.points * 3;
    if (at + 3 > this.p.length) {
      const p = new Float64Array(this.p.length * 2);
      p.set(this.p);
      this.p = p;
    }
    this.p[at] = x;
    this.p[at + 1] = y;
    this.p[at + 2] = z;
    return this.points++;
  }

  triangle(a: number, b: number, c: number): void {
    if (a === b || b === c || c === a) return;
    const at = this.corners;
    if (at + 3 > this.i.length) {
      const i = new Uint32Array(this.i.length * 2);
      i.set(this.i);
      this.i = i;
    }
    this.i[at] = a;
    this.i[at + 1] = b;
    this.i[at + 2] = c;
    this.corners += 3;
  }

  /// A flat polygon of known points, facing the side from which its outer ring runs counter-clockwise.
  polygon(ring: readonly number[], holes?: readonly (readonly number[])[]): void {
    if (!holes?.length) {
      if (ring.length === 3) {
        this.triangle(ring[0], ring[1], ring[2]);
        return;
      }
      if (ring.length === 4 && this.quad(ring[0], ring[1], ring[2], ring[3])) return;
    }
    const at = holes?.length ? [ring, ...holes] : [ring];
    const order = holes?.length ? at.flat() : ring;
    const place = (v: number): Vec => [this.p[v * 3], this.p[v * 3 + 1], this.p[v * 3 + 2]];
    const triangles = planeTriangulate(at.map((r) => r.map(place)));
    for (let k = 0; k < triangles.length; k += 3) this.triangle(order[triangles[k]], order[triangles[k + 1]], order[triangles[k + 2]]);
  }

  /// A convex quadrilateral, cut along its shorter diagonal. Gives false for any other.
  quad(a: number, b: number, c: number, d: number): boolean {
    const { p } = this;
    const [i, j, k, l] = [a * 3, b * 3, c * 3, d * 3];
    const acx = p[k] - p[i];
    const acy = p[k + 1] - p[i + 1];
    const acz = p[k + 2] - p[i + 2];
    const bdx = p[l] - p[j];
    const bdy = p[l + 1] - p[j + 1];
    const bdz = p[l + 2] - p[j + 2];
    const nx = acy * bdz - acz * bdy;
    const ny = acz * bdx - acx * bdz;
    const nz = acx * bdy - acy * bdx;
    const turns = (u: number, v: number, w: number): boolean => {
      const ux = p[v] - p[u];
      const uy = p[v + 1] - p[u + 1];
      const uz = p[v + 2] - p[u + 2];
      const vx = p[w] - p[v];
      const vy = p[w + 1] - p[v + 1];
      const vz = p[w + 2] - p[v + 2];
      return (uy * vz - uz * vy) * nx + (uz * vx - ux * vz) * ny + (ux * vy - uy * vx) * nz > 0;
    };
    if (!turns(i, j, k) || !turns(j, k, l) || !turns(k, l, i) || !turns(l, i, j)) return false;
    if (acx * acx + acy * acy + acz * acz <= bdx * bdx + bdy * bdy + bdz * bdz) {
      this.triangle(a, b, c);
      this.triangle(a, c, d);
    } else {
      this.triangle(b, c, d);
      this.triangle(b, d, a);
    }
    return true;
  }
}
