/// Small pictures of solids without the 3D view: every face shaded flat, every edge a line. They need no graphics card,
/// so a list may show as many as it likes, and one can be drawn on each move of a drag.

import type { Vec3 } from '../../engines/family';

export interface PictureMesh {
  pos: ArrayLike<number>; // mm, z up
  idx: ArrayLike<number>;
  rgb: readonly number[]; // 0 to 1
  alpha: number;
  solid?: boolean; // closed, its faces turned outwards: those at the back need no drawing
}

export interface Camera {
  yaw: number; // degrees about the vertical; at 0 it looks towards +y
  pitch: number; // degrees from above
  centre: Vec3;
  scale: number; // pixels per mm
}

export interface Raster {
  width: number;
  height: number;
  data: Uint8ClampedArray<ArrayBuffer>; // red, green, blue, opacity
}

interface Basis {
  right: Vec3;
  up: Vec3;
  back: Vec3; // towards the eye
}

const dot = (a: Vec3, b: Vec3) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];

function basisOf({ yaw, pitch }: Pick<Camera, 'yaw' | 'pitch'>): Basis {
  const [a, b] = [(yaw * Math.PI) / 180, (pitch * Math.PI) / 180];
  const [c, s, cp, sp] = [Math.cos(a), Math.sin(a), Math.cos(b), Math.sin(b)];
  return { right: [c, s, 0], up: [-s * sp, c * sp, cp], back: [s * cp, -c * cp, sp] };
}

/// Where a point lies in a picture, in pixels from its top left.
export function projected(camera: Camera, width: number, height: number, p: Vec3): [x: number, y: number] {
  const { right, up } = basisOf(camera);
  const d: Vec3 = [p[0] - camera.centre[0], p[1] - camera.centre[1], p[2] - camera.centre[2]];
  return [width / 2 + dot(d, right) * camera.scale, height / 2 - dot(d, up) * camera.scale];
}

/// The camera that shows a box whole.
export function fitted([x0, y0, z0, x1, y1, z1]: readonly number[], width: number, height: number, { yaw, pitch }: Pick<Camera, 'yaw' | 'pitch'>, margin = 0.08): Camera {
  const centre: Vec3 = [(x0 + x1) / 2, (y0 + y1) / 2, (z0 + z1) / 2];
  const { right, up } = basisOf({ yaw, pitch });
  const half: Vec3 = [(x1 - x0) / 2, (y1 - y0) / 2, (z1 - z0) / 2];
  const reach = (axis: Vec3) => Math.max(1, Math.abs(axis[0]) * half[0] + Math.abs(axis[1]) * half[1] + Math.abs(axis[2]) * half[2]);
  return { yaw, pitch, centre, scale: (0.5 - margin) * Math.min(width / reach(right), height / reach(up)) };
}

const SHARP = 0.87; // cosine between two faces from which their edge is drawn
const APART = 2; // mm between faces that lie one behind the other

/// `fine` is how many rows and columns there are to a pixel: 1 for a picture that is about to change again.
export function drawSolids(meshes: readonly PictureMesh[], camera: Camera, width: number, height: number, fine = 2): Raster {
  const [w, h] = [width * fine, height * fine];
  const depth = new Float32Array(w * h).fill(-Infinity);
  const face = new Int32Array(w * h); // 0 for none
  const { right, up, back } = basisOf(camera);
  // from above and from the left of whoever looks
  const light: Vec3 = [0, 1, 2].map((i) => (i === 2 ? 0.85 : back[i] * 0.7) - 0.4 * right[i]) as Vec3;
  const bright = Math.hypot(...light);
  const scale = camera.scale * fine;

  // of each face: its normal, how far it lies along it, its colour
  const faces: { n: Vec3; d: number; mesh: number; rgb: [number, number, number] }[] = [{ n: [0, 0, 0], d: 0, mesh: -1, rgb: [0, 0, 0] }];
  const clear: [face: number, points: Float64Array][] = [];

  for (const [at, { pos, idx, rgb, alpha, solid }] of meshes.entries()) {
    const seen = new Float64Array(pos.length);
    for (let i = 0; i + 2 < pos.length; i += 3) {
      const p: Vec3 = [pos[i] - camera.centre[0], pos[i + 1] - camera.centre[1], pos[i + 2] - camera.centre[2]];
      seen[i] = w / 2 + dot(p, right) * scale;
      seen[i + 1] = h / 2 - dot(p, up) * scale;
      seen[i + 2] = dot(p, back);
    }
    for (let i = 0; i + 2 < idx.length; i += 3) {
      const [a, b, c] = [idx[i] * 3, idx[i + 1] * 3, idx[i + 2] * 3];
      const u: Vec3 = [pos[b] - pos[a], pos[b + 1] - pos[a + 1], pos[b + 2] - pos[a + 2]];
      const v: Vec3 = [pos[c] - pos[a], pos[c + 1] - pos[a + 1], pos[c + 2] - pos[a + 2]];
      const n: Vec3 = [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]];
      const length = Math.hypot(...n);
      if (length < 1e-9) continue;
      const away = dot(n, back) < 0;
      if (away && solid) continue;
      const side = away ? -1 / length : 1 / length;
      for (let k = 0; k < 3; k++) n[k] *= side;
      const shade = 0.56 + 0.5 * Math.max(0, dot(n, light) / bright);
      const number = faces.push({ n, d: n[0] * pos[a] + n[1] * pos[a + 1] + n[2] * pos[a + 2], mesh: at, rgb: [rgb[0] * shade, rgb[1] * shade, rgb[2] * shade] }) - 1;
      const points = Float64Array.of(seen[a], seen[a + 1], seen[a + 2], seen[b], seen[b + 1], seen[b + 2], seen[c], seen[c + 1], seen[c + 2]);
      if (alpha < 0.99) clear.push([number, points]);
      else
        fill(points, w, h, (pixel, z) => {
          if (z <= depth[pixel]) return;
          depth[pixel] = z;
          face[pixel] = number;
        });
    }
  }

  const edge = (a: number, b: number): boolean => {
    if (a === b || !a || !b) return false;
    const [p, q] = [faces[a], faces[b]];
    const turn = dot(p.n, q.n);
    return turn < SHARP || (turn > 0.9999 && Math.abs(p.d - q.d) > APART) || (p.mesh !== q.mesh && turn <= 0.9999);
  };
  // what is seen through: how much of what lies behind is left, and the colour over it
  const over = clear.length ? new Float32Array(w * h * 4) : null;
  for (const [number, points] of clear) {
    const { rgb } = faces[number];
    fill(points, w, h, (pixel, z) => {
      if (z <= depth[pixel]) return;
      const at = pixel * 4;
      for (let k = 0; k < 3; k++) over![at + k] = over![at + k] * (1 - VEIL) + rgb[k] * VEIL;
      over![at + 3] = 1 - (1 - over![at + 3]) * (1 - VEIL);
    });
  }

  const data = new Uint8ClampedArray(width * height * 4);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      let [r, g, b, a] = [0, 0, 0, 0];
      for (let k = 0; k < fine * fine; k++) {
        const px = x * fine + (k % fine);
        const pixel = (y * fine + Math.floor(k / fine)) * w + px;
        const own = face[pixel];
        const left = over ? 1 - over[pixel * 4 + 3] : 1;
        if (own) {
          const { rgb } = faces[own];
          const line = (px + 1 < w && edge(own, face[pixel + 1])) || (pixel + w < face.length && edge(own, face[pixel + w]));
          const share = left * (line ? 0.45 : 1);
          r += rgb[0] * share;
          g += rgb[1] * share;
          b += rgb[2] * share;
          a += left;
        }
        if (left === 1) continue;
        r += over![pixel * 4];
        g += over![pixel * 4 + 1];
        b += over![pixel * 4 + 2];
        a += 1 - left;
      }
      if (!a) continue;
      const at = (y * width + x) * 4;
      data[at] = (r / a) * 255;
      data[at + 1] = (g / a) * 255;
      data[at + 2] = (b / a) * 255;
      data[at + 3] = (a / fine / fine) * 255;
    }
  }
  return { width, height, data };
}

const VEIL = 0.28; // of what is seen through a face of glass

/// Visits the pixels whose middle lies in a triangle, with how near each is.
function fill([ax, ay, az, bx, by, bz, cx, cy, cz]: Float64Array, w: number, h: number, visit: (pixel: number, z: number) => void): void {
  const area = (bx - ax) * (cy - ay) - (by - ay) * (cx - ax);
  if (Math.abs(area) < 1e-9) return;
  const low = Math.max(0, Math.floor(Math.min(ax, bx, cx)));
  const high = Math.min(w - 1, Math.ceil(Math.max(ax, bx, cx)));
  // how the shares of the second and the third corner change from column to column
  const [ds, dt] = [(cy - ay) / area, -(by - ay) / area];
  for (let y = Math.max(0, Math.floor(Math.min(ay, by, cy))), end = Math.min(h - 1, Math.ceil(Math.max(ay, by, cy))); y <= end; y++) {
    const s = ((cy - ay) * (0.5 - ax) - (cx - ax) * (y + 0.5 - ay)) / area;
    const t = ((bx - ax) * (y + 0.5 - ay) - (by - ay) * (0.5 - ax)) / area;
    let [from, to] = [low, high];
    // each of the three shares must not be negative
    for (let side = 0; side < 3; side++) {
      const value = side === 0 ? s : side === 1 ? t : 1 - s - t;
      const step = side === 0 ? ds : side === 1 ? dt : -ds - dt;
      if (step > 0) from = Math.max(from, Math.ceil(-value / step));
      else if (step < 0) to = Math.min(to, Math.floor(-value / step));
      else if (value < 0) to = -1;
    }
    const row = y * w;
    const dz = ds * (bz - az) + dt * (cz - az);
    let z = az + s * (bz - az) + t * (cz - az) + from * dz;
    for (let x = from; x <= to; x++, z += dz) visit(row + x, z);
  }
}

export function paint(canvas: HTMLCanvasElement, { width, height, data }: Raster): void {
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
  canvas.getContext('2d')?.putImageData(new ImageData(data, width, height), 0, 0);
}
