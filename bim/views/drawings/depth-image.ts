/// What lies nearest at each place of a view, in small pixels. Each pixel knows its triangle, so that the nearest
/// surface can be followed to a point beside the pixel's middle: an edge is never hidden by its own face.
///
/// An edge is seen where nothing nearer lies in the pixels round it. One that only touches another element's surface,
/// while nothing of its own element shows beside it, lies under that surface.

import type { Box } from '../../../base/plane';
import { Grow } from '../../model/batches';

const PLANE = 7; // numbers a triangle: x, y and depth of a corner, the rise of the depth along x and y, its range
const TOUCH = 3; // mm between surfaces that touch
const FLUSH = 1; // mm between faces that go on from one another

export class DepthImage {
  readonly nx: number;
  readonly ny: number;
  private readonly depth: Float32Array;
  private readonly tri: Uint32Array; // triangle + 1, or 0
  private readonly planes = new Grow<Float32Array>((length) => new Float32Array(length));
  private readonly owners = new Grow<Uint32Array>((length) => new Uint32Array(length)); // element key and surface

  /// `near` is a depth that nothing is much nearer than: depths are kept relative to it.
  constructor(
    readonly box: Box,
    readonly px: number, // mm
    private readonly near: number,
  ) {
    this.nx = Math.max(1, Math.ceil((box.x1 - box.x0) / px));
    this.ny = Math.max(1, Math.ceil((box.y1 - box.y0) / px));
    this.depth = new Float32Array(this.nx * this.ny).fill(Infinity);
    this.tri = new Uint32Array(this.nx * this.ny);
  }

  /// Lays in the triangle whose corners stand in `t` from `at` on. Faces with the same `surface`, which is not 0, can
  /// go on from one another without a line between them.
  cover(t: ArrayLike<number>, at: number, key: number, surface = 0): void {
    const { box, px, near } = this;
    const [ax, ay, ad] = [(t[at] - box.x0) / px, (t[at + 1] - box.y0) / px, t[at + 2] - near];
    const [bx, by, bd] = [(t[at + 3] - box.x0) / px, (t[at + 4] - box.y0) / px, t[at + 5] - near];
    const [cx, cy, cd] = [(t[at + 6] - box.x0) / px, (t[at + 7] - box.y0) / px, t[at + 8] - near];
    const twice = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay);
    if (Math.abs(twice) < 1e-6) return;
    const gx = ((bd - ad) * (cy - ay) - (cd - ad) * (by - ay)) / twice;
    const gy = ((cd - ad) * (bx - ax) - (bd - ad) * (cx - ax)) / twice;
    const [least, most] = [Math.min(ad, bd, cd), Math.max(ad, bd, cd)];
    let plane = 0; // until a pixel needs it
    const { nx, depth, tri } = this;
    const first = Math.max(0, Math.ceil(Math.min(ay, by, cy) - 0.5));
    const last = Math.min(this.ny - 1, Math.floor(Math.max(ay, by, cy) - 0.5));
    for (let j = first; j <= last; j++) {
      const y = j + 0.5;
      let [from, to] = [Infinity, -Infinity];
      if (ay > y !== by > y) from = to = ax + ((bx - ax) * (y - ay)) / (by - ay);
      if (by > y !== cy > y) {
        const x = bx + ((cx - bx) * (y - by)) / (cy - by);
        if (x < from) from = x;
        if (x > to) to = x;
      }
      if (cy > y !== ay > y) {
        const x = cx + ((ax - cx) * (y - cy)) / (ay - cy);
        if (x < from) from = x;
        if (x > to) to = x;
      }
      const start = Math.max(0, Math.ceil(from - 0.5));
      const end = Math.min(nx - 1, Math.floor(to - 0.5)) + j * nx;
      let d = ad + gx * (start + 0.5 - ax) + gy * (y - ay);
      for (let place = start + j * nx; place <= end; place++, d += gx) {
        if (d >= depth[place]) continue;
        plane ||= this.addPlane(key, surface, ax, ay, ad, gx, gy, least, most);
        depth[place] = d;
        tri[place] = plane;
      }
    }
  }

  private addPlane(key: number, surface: number, ...plane: number[]): number {
    this.owners.append([key, surface]);
    this.planes.append(plane);
    return this.owners.n / 2;
  }

  /// Lays in the inside of closed loops as one face at a depth.
  coverLoops(loops: readonly ArrayLike<number>[], depth: number, key: number): void {
    const { box, px, nx } = this;
    let plane = 0;
    let [low, high] = [Infinity, -Infinity];
    for (const loop of loops) {
      for (let i = 1; i < loop.length; i += 2) {
        low = Math.min(low, loop[i]);
        high = Math.max(high, loop[i]);
      }
    }
    const d = depth - this.near;
    const last = Math.min(this.ny - 1, Math.floor((high - box.y0) / px - 0.5));
    for (let j = Math.max(0, Math.ceil((low - box.y0) / px - 0.5)); j <= last; j++) {
      const y = box.y0 + (j + 0.5) * px;
      const crossings: number[] = [];
      for (const loop of loops) {
        for (let i = 0; i + 3 < loop.length; i += 2) {
          const [x0, y0, x1, y1] = [loop[i], loop[i + 1], loop[i + 2], loop[i + 3]];
          if (y0 > y !== y1 > y) crossings.push((x0 + ((x1 - x0) * (y - y0)) / (y1 - y0) - box.x0) / px);
        }
      }
      crossings.sort((p, q) => p - q);
      for (let k = 0; k + 1 < crossings.length; k += 2) {
        const end = Math.min(nx - 1, Math.floor(crossings[k + 1] - 0.5));
        for (let i = Math.max(0, Math.ceil(crossings[k] - 0.5)); i <= end; i++) {
          if (d >= this.depth[j * nx + i]) continue;
          plane ||= this.addPlane(key, 0, 0, 0, d, 0, 0, d, d);
          this.depth[j * nx + i] = d;
          this.tri[j * nx + i] = plane;
        }
      }
    }
  }

  /// Whether an element's edge is seen at a point. (sx, sy) leads square off the edge. The own body hides a rim only
  /// when it lies nearer on both sides: near its contour a round body rises steeply towards the viewer.
  shows(x: number, y: number, depth: number, key: number, rim: boolean, sx: number, sy: number): boolean {
    const { box, px, nx, ny, tri } = this;
    const [planes, owners] = [this.planes.room(0), this.owners.room(0)];
    const [u, v, d] = [(x - box.x0) / px, (y - box.y0) / px, depth - this.near];
    const [i, j] = [Math.floor(u), Math.floor(v)];
    const [i0, i1, j0, j1] = [Math.max(0, i - 1), Math.min(nx - 1, i + 1), Math.max(0, j - 1), Math.min(ny - 1, j + 1)];
    // most of what is hidden is so by the pixel that it lies in
    const here = i >= i0 && i <= i1 && j >= j0 && j <= j1 ? tri[j * nx + i] : 0;
    if (here && owners[here * 2 - 2] !== key && planes[(here - 1) * PLANE + 6] < d - TOUCH) return false;
    let [own, touched] = [false, false];
    for (let row = j0; row <= j1; row++) {
      for (let column = i0; column <= i1; column++) {
        const found = tri[row * nx + column];
        if (!found) continue;
        const mine = owners[found * 2 - 2] === key;
        own ||= mine;
        if (mine && rim) continue;
        const there = this.depthAt(found, u, v);
        if (there < d - TOUCH) return false;
        touched ||= !mine && there <= d + TOUCH;
      }
    }
    const covers = (by: number) => {
      const found = this.triangleAt(u + sx * by, v + sy * by);
      return !!found && owners[found * 2 - 2] === key && planes[(found - 1) * PLANE + 5] < d && this.depthAt(found, u + sx * by, v + sy * by) < d - TOUCH;
    };
    return (own || !touched) && !(rim && own && covers(2) && covers(-2));
  }

  /// How deep a triangle's face lies at a place, as far as the triangle reaches.
  private depthAt(found: number, u: number, v: number): number {
    const planes = this.planes.room(0);
    const at = (found - 1) * PLANE;
    const there = planes[at + 2] + planes[at + 3] * (u - planes[at]) + planes[at + 4] * (v - planes[at + 1]);
    return Math.max(planes[at + 5], Math.min(planes[at + 6], there));
  }

  /// Whether the faces on both sides of an edge go on from one another. (sx, sy) leads square off the edge.
  isJoint(x: number, y: number, sx: number, sy: number): boolean {
    const { box, px } = this;
    const [planes, owners] = [this.planes.room(0), this.owners.room(0)];
    const [u, v] = [(x - box.x0) / px, (y - box.y0) / px];
    const [p, q] = [this.triangleAt(u + sx * 1.5, v + sy * 1.5), this.triangleAt(u - sx * 1.5, v - sy * 1.5)];
    const surface = p && owners[p * 2 - 1];
    if (!surface || !q || owners[q * 2 - 1] !== surface) return false;
    const depthOn = (found: number, by: number) => {
      const at = (found - 1) * PLANE;
      return planes[at + 2] + planes[at + 3] * (u + sx * by - planes[at]) + planes[at + 4] * (v + sy * by - planes[at + 1]);
    };
    return Math.abs(depthOn(p, 0) - depthOn(q, 0)) < FLUSH && Math.abs(depthOn(p, 10) - depthOn(q, 10)) < FLUSH;
  }

  private triangleAt(u: number, v: number): number {
    const [i, j] = [Math.floor(u), Math.floor(v)];
    return i >= 0 && j >= 0 && i < this.nx && j < this.ny ? this.tri[j * this.nx + i] : 0;
  }

  /// The element seen at each pixel, row by row from the bottom; 0 for none.
  keys(): Uint32Array {
    const owners = this.owners.room(0);
    return this.tri.map((found) => (found ? owners[found * 2 - 2] : 0));
  }
}
