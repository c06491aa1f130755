/// The camera of a drawing's 3D view: it looks from an eye at a target, with Z up, in perspective or parallel.
/// Matrices are 16 numbers, column by column.

export type Vec3 = readonly [x: number, y: number, z: number];
export interface Box3 {
  min: Vec3;
  max: Vec3;
}

/// Standard views, as directions from the target towards the eye.
export const VIEWS: Readonly<Record<string, Vec3>> = {
  iso: [1, -1.15, 0.85],
  top: [0, -1e-4, 1],
  bottom: [0, -1e-4, -1],
  front: [0, -1, 0],
  back: [0, 1, 0],
  left: [-1, 0, 0],
  right: [1, 0, 0],
};

export const add = (a: Vec3, b: Vec3, k = 1): Vec3 => [a[0] + b[0] * k, a[1] + b[1] * k, a[2] + b[2] * k];
export const sub = (a: Vec3, b: Vec3): Vec3 => add(a, b, -1);
export const dot = (a: Vec3, b: Vec3): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
export const cross = (a: Vec3, b: Vec3): Vec3 => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
export const length = (a: Vec3): number => Math.hypot(a[0], a[1], a[2]);
export const unit = (a: Vec3): Vec3 => {
  const l = length(a) || 1;
  return [a[0] / l, a[1] / l, a[2] / l];
};

const STEEPEST = Math.PI / 2 - 1e-3;

export class Camera {
  eye: Vec3 = [9, -12, 8];
  target: Vec3 = [0, 0, 1];
  fov = 35; // vertical, degrees
  persp = true;
  w = 800; // px
  h = 600;
  near = 0.05;
  far = 5000;
  sceneRadius = 20;
  orbitSpeed = 1;
  panSpeed = 1;

  get tan(): number {
    return Math.tan((this.fov * Math.PI) / 360);
  }
  get distance(): number {
    return length(sub(this.eye, this.target));
  }
  /// Right, up and back of the view.
  axes(): { right: Vec3; up: Vec3; back: Vec3 } {
    const back = unit(sub(this.eye, this.target));
    const right = unit(Math.abs(back[2]) > 1 - 1e-12 ? [1, 0, 0] : cross([0, 0, 1], back));
    return { right, up: cross(back, right), back };
  }

  view(): number[] {
    const { right: r, up: u, back: b } = this.axes();
    return [r[0], u[0], b[0], 0, r[1], u[1], b[1], 0, r[2], u[2], b[2], 0, -dot(r, this.eye), -dot(u, this.eye), -dot(b, this.eye), 1];
  }
  proj(): number[] {
    const aspect = this.w / this.h;
    const { near, far, tan } = this;
    if (this.persp) return [1 / (tan * aspect), 0, 0, 0, 0, 1 / tan, 0, 0, 0, 0, -(far + near) / (far - near), -1, 0, 0, (-2 * far * near) / (far - near), 0];
    const half = this.distance * tan;
    return [1 / (half * aspect), 0, 0, 0, 0, 1 / half, 0, 0, 0, 0, -1 / far, 0, 0, 0, 0, 1];
  }

  /// The ray through a px of the canvas.
  ray(x: number, y: number): { o: Vec3; d: Vec3 } {
    const { right, up, back } = this.axes();
    const half = this.tan * (this.persp ? 1 : this.distance);
    const [a, b] = [((2 * x) / this.w - 1) * half * (this.w / this.h), (1 - (2 * y) / this.h) * half];
    const across = add(add([0, 0, 0], right, a), up, b);
    if (this.persp) return { o: this.eye, d: unit(sub(across, back)) };
    return { o: add(add(this.target, across), back, this.far / 2), d: [-back[0], -back[1], -back[2]] };
  }

  /// Clips for a scene of a radius.
  clip(radius: number): void {
    this.sceneRadius = radius;
    const reach = this.distance + radius * 2;
    this.far = Math.max(reach * 2, 1);
    this.near = Math.max(this.distance - radius * 2, this.far / 50_000);
  }

  /// Looks at a box, from where it looks now or from a direction.
  fit(box: Box3 | null, direction: Vec3 = sub(this.eye, this.target)): void {
    const radius = box ? Math.max(0.01, length(sub(box.max, box.min)) / 2) : 5;
    const center: Vec3 = box ? [(box.min[0] + box.max[0]) / 2, (box.min[1] + box.max[1]) / 2, (box.min[2] + box.max[2]) / 2] : this.target;
    const half = Math.min(Math.atan(this.tan), Math.atan((this.tan * this.w) / this.h));
    this.target = center;
    this.eye = add(center, unit(direction), (radius / Math.sin(half)) * 1.08);
    this.clip(radius);
  }

  /// Turns about a point by a drag of so many px.
  orbit(dx: number, dy: number, pivot: Vec3 = this.target): void {
    const yaw = (-dx * Math.PI * this.orbitSpeed) / this.h;
    const { right, back } = this.axes();
    const height = Math.asin(Math.max(-1, Math.min(1, back[2])));
    const pitch = Math.max(-STEEPEST, Math.min(STEEPEST, height + (dy * Math.PI * this.orbitSpeed) / this.h)) - height;
    const turn = (point: Vec3): Vec3 => add(pivot, about(about(sub(point, pivot), right, -pitch), [0, 0, 1], yaw));
    [this.eye, this.target] = [turn(this.eye), turn(this.target)];
  }

  pan(dx: number, dy: number): void {
    const { right, up } = this.axes();
    const k = ((2 * this.distance * this.tan) / this.h) * this.panSpeed;
    const by = add(add([0, 0, 0], right, -dx * k), up, dy * k);
    [this.eye, this.target] = [add(this.eye, by), add(this.target, by)];
  }

  /// Zooms, below 1 in, and keeps what lies under a px where it is.
  zoomAt(factor: number, x: number, y: number, pivot?: Vec3 | null): void {
    const next = this.distance * factor;
    if (!(next >= 1e-3 && next <= 1e6)) return;
    const { o, d } = this.ray(x, y);
    const { back } = this.axes();
    const fixed = pivot ?? add(o, d, dot(sub(this.target, o), back) / (dot(d, back) || -1));
    const nearer = (point: Vec3) => add(fixed, sub(point, fixed), factor);
    [this.eye, this.target] = [nearer(this.eye), nearer(this.target)];
  }
}

/// A vector turned about an axis (Rodrigues).
function about(v: Vec3, axis: Vec3, angle: number): Vec3 {
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  const k = dot(axis, v) * (1 - c);
  const x = cross(axis, v);
  return [v[0] * c + x[0] * s + axis[0] * k, v[1] * c + x[1] * s + axis[1] * k, v[2] * c + x[2] * s + axis[2] * k];
}
