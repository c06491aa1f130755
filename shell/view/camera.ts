/// The camera of a 3D view: it looks from an eye at a target, with Z up, in perspective or parallel. It draws
/// nothing and knows no renderer. Matrices are 16 numbers, column by column; screen points are px from the top left.

export type Vec3 = readonly [x: number, y: number, z: number];
export interface Box3 {
  min: Vec3;
  max: Vec3;
}

/// Standard views, as directions from the target towards the eye. Top and bottom lean a hair, so that "right" stays defined.
export const VIEWS: Readonly<Record<string, Vec3>> = {
  iso: [1, -1.15, 0.85],
  top: [0, -1e-4, 1],
  bottom: [0, -1e-4, -1],
  front: [0, -1, 0],
  back: [0, 1, 0],
  left: [-1, 0, 0],
  right: [1, 0, 0],
};
export const VIEW_LABELS: Readonly<Record<string, string>> = { iso: 'Iso', top: 'Top', bottom: 'Bottom', front: 'Front', back: 'Back', left: 'Left', right: 'Right' };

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
const NEAREST = 1e-3; // of the eye to its target
const FARTHEST = 1e6;

/// What a scene keeps of a camera.
export interface SavedCamera {
  eye: Vec3;
  target: Vec3;
  fov: number;
  persp: boolean;
  up?: Vec3;
}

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
  /// Up on the screen, for a view that is rolled. Without it world Z is up.
  up?: Vec3;

  get tan(): number {
    return Math.tan((this.fov * Math.PI) / 360);
  }
  get aspect(): number {
    return this.w / this.h;
  }
  get distance(): number {
    return length(sub(this.eye, this.target));
  }
  /// What a parallel view shows from bottom to top.
  get height(): number {
    return 2 * this.distance * this.tan;
  }

  setSize(w: number, h: number): void {
    [this.w, this.h] = [w, h];
  }
  set({ eye, target, fov, persp, up }: SavedCamera): void {
    [this.eye, this.target, this.fov, this.persp, this.up] = [[...eye], [...target], fov, persp, up && [...up]];
  }
  saved(): SavedCamera {
    const { eye, target, fov, persp, up } = this;
    return { eye, target, fov, persp, ...(up && { up }) };
  }

  /// Right, up and back of the view.
  axes(): { x: Vec3; y: Vec3; z: Vec3 } {
    const z = unit(sub(this.eye, this.target));
    const right = cross(this.up ?? [0, 0, 1], z);
    const x = length(right) > 1e-12 ? unit(right) : ([1, 0, 0] as const);
    return { x, y: cross(z, x), z };
  }

  view(): number[] {
    const { x, y, z } = this.axes();
    return [x[0], y[0], z[0], 0, x[1], y[1], z[1], 0, x[2], y[2], z[2], 0, -dot(x, this.eye), -dot(y, this.eye), -dot(z, this.eye), 1];
  }
  proj(): number[] {
    const { near, far, tan, aspect } = this;
    if (this.persp) return [1 / (tan * aspect), 0, 0, 0, 0, 1 / tan, 0, 0, 0, 0, (far + near) / (near - far), -1, 0, 0, (2 * far * near) / (near - far), 0];
    const half = this.height / 2;
    return [1 / (half * aspect), 0, 0, 0, 0, 1 / half, 0, 0, 0, 0, -1 / far, 0, 0, 0, 0, 1];
  }
  viewProj(): number[] {
    const [p, v] = [this.proj(), this.view()];
    return Array.from({ length: 16 }, (_, i) => [0, 1, 2, 3].reduce((sum, k) => sum + p[k * 4 + (i % 4)] * v[(i >> 2) * 4 + k], 0));
  }

  /// Where a point lands: px, and its depth from -1 to 1. Null at or behind the eye.
  project([x, y, z]: Vec3, m: readonly number[] = this.viewProj()): [x: number, y: number, depth: number] | null {
    const w = m[3] * x + m[7] * y + m[11] * z + m[15];
    if (!(w > 1e-9)) return null;
    const at = (row: number) => (m[row] * x + m[4 + row] * y + m[8 + row] * z + m[12 + row]) / w;
    return [((at(0) + 1) * this.w) / 2, ((1 - at(1)) * this.h) / 2, at(2)];
  }

  /// The ray through a px. In a parallel view it starts behind the eye, as such a view also shows what lies there.
  ray(sx: number, sy: number): { o: Vec3; d: Vec3 } {
    const { x, y, z } = this.axes();
    const half = this.persp ? this.tan : this.height / 2;
    const [a, b] = [((2 * sx) / this.w - 1) * half * this.aspect, (1 - (2 * sy) / this.h) * half];
    const across = add(add([0, 0, 0], x, a), y, b);
    if (this.persp) return { o: this.eye, d: unit(sub(across, z)) };
    return { o: add(add(this.eye, across), z, this.far / 2), d: [-z[0], -z[1], -z[2]] };
  }

  /// What one px covers at the depth of a point.
  pixelSize(point: Vec3 = this.target): number {
    const depth = this.persp ? Math.max(this.near, dot(sub(this.eye, point), this.axes().z)) : this.distance;
    return (2 * depth * this.tan) / this.h;
  }

  /// Sets the depth range for a scene of a radius.
  clip(radius: number): void {
    this.sceneRadius = radius;
    const reach = this.distance + radius * 2;
    this.far = Math.max(reach * 2, 1);
    this.near = Math.max(this.distance - radius * 2, this.far / 50_000);
  }

  /// Looks at a box, from where it looks now or from a direction.
  fit(box: Box3 | null | undefined, direction: Vec3 = sub(this.eye, this.target)): void {
    const radius = box ? Math.max(0.01, length(sub(box.max, box.min)) / 2) : 5;
    const half = (Math.min(this.fov, this.fov * this.aspect) * Math.PI) / 360;
    this.target = box ? [(box.min[0] + box.max[0]) / 2, (box.min[1] + box.max[1]) / 2, (box.min[2] + box.max[2]) / 2] : [0, 0, 0];
    this.eye = add(this.target, unit(direction), (radius / Math.sin(half)) * 1.08);
    this.clip(radius);
  }

  /// Turns about a point by a drag of so many px.
  orbit(dx: number, dy: number, pivot?: Vec3 | null): void {
    const centre = pivot ?? this.target;
    const yaw = (-dx * Math.PI * this.orbitSpeed) / this.h;
    const { x, z } = this.axes();
    const height = Math.asin(Math.max(-1, Math.min(1, z[2])));
    const pitch = Math.max(-STEEPEST, Math.min(STEEPEST, height + (dy * Math.PI * this.orbitSpeed) / this.h)) - height;
    const turn = (v: Vec3): Vec3 => turnAbout(turnAbout(v, x, -pitch), [0, 0, 1], yaw);
    [this.eye, this.target] = [add(centre, turn(sub(this.eye, centre))), add(centre, turn(sub(this.target, centre)))];
    if (this.up) this.up = turn(this.up);
  }

  /// Slides by a drag of so many px; what lies at the pivot's depth stays under the pointer.
  pan(dx: number, dy: number, pivot?: Vec3 | null): void {
    const { x, y } = this.axes();
    const k = this.pixelSize(pivot ?? this.target) * this.panSpeed;
    const by = add(add([0, 0, 0], x, -dx * k), y, dy * k);
    [this.eye, this.target] = [add(this.eye, by), add(this.target, by)];
  }

  /// Zooms, below 1 in, and keeps what lies under a px where it is.
  zoomAt(factor: number, sx = this.w / 2, sy = this.h / 2, pivot?: Vec3 | null): void {
    const next = this.distance * factor;
    if (!(next >= NEAREST && next <= FARTHEST)) return;
    const { o, d } = this.ray(sx, sy);
    const { z } = this.axes();
    const facing = dot(d, z);
    const fixed = pivot ?? (Math.abs(facing) < 1e-12 ? this.target : add(o, d, dot(sub(this.target, o), z) / facing));
    const nearer = (point: Vec3) => add(fixed, sub(point, fixed), factor);
    const target = nearer(this.target);
    if (this.persp) [this.eye, this.target] = [nearer(this.eye), target];
    else {
      this.target = add(target, z, -dot(sub(target, this.target), z));
      this.eye = add(this.target, z, next);
    }
  }
}

/// A vector turned about a unit axis (Rodrigues).
export function turnAbout(v: Vec3, axis: Vec3, angle: number): Vec3 {
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  return add(add(add([0, 0, 0], v, c), cross(axis, v), s), axis, dot(axis, v) * (1 - c));
}

/// A camera on the way from one to another, t from 0 to 1.
export function lerpCam(a: SavedCamera, b: SavedCamera, t: number): SavedCamera {
  const s = t * t * (3 - 2 * t);
  const between = (p: Vec3, q: Vec3) => add(p, sub(q, p), s);
  return { eye: between(a.eye, b.eye), target: between(a.target, b.target), fov: a.fov + (b.fov - a.fov) * s, persp: s < 0.5 ? a.persp : b.persp };
}
