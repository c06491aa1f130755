/// A view for two eyes. Both look the same way through one window, which stands where they focus: what lies there is
/// seen alike by both, what lies before it stands out, and what lies behind goes back.

import { add, type Camera, dot, type Vec3 } from '../../shell/view/camera';

export interface Eye {
  view: number[]; // 4 × 4, column by column
  proj: number[];
}

export interface StereoPair {
  left: Eye;
  right: Eye;
  eye: number; // m between the two
  focus: number; // m to the window
}

export function stereoEyes(cam: Camera, { eye, focus }: { eye: number; focus?: number }): StereoPair {
  const half = Number.isFinite(eye) ? Math.max(0, eye) / 2 : 0;
  const F = Number.isFinite(focus) && focus! > 0 ? focus! : cam.distance;
  const { near: n, far: f, tan, aspect } = cam;
  const { x, y, z } = cam.axes();
  const t = n * tan;
  const window = F * tan * aspect;
  const at = (s: number): Eye => {
    const e: Vec3 = add(cam.eye, x, s);
    const [l, r] = [((-window - s) * n) / F, ((window - s) * n) / F];
    return {
      view: [x[0], y[0], z[0], 0, x[1], y[1], z[1], 0, x[2], y[2], z[2], 0, -dot(x, e), -dot(y, e), -dot(z, e), 1],
      proj: [(2 * n) / (r - l), 0, 0, 0, 0, n / t, 0, 0, (r + l) / (r - l), 0, (f + n) / (n - f), -1, 0, 0, (2 * f * n) / (n - f), 0],
    };
  };
  return { left: at(-half), right: at(half), eye: 2 * half, focus: F };
}
