/// Pipes as lines with true bends: how long they are, whether their bends have room, and whether two come too close.

export type Point3 = readonly [x: number, y: number, z: number];

const sub = (a: Point3, b: Point3): Point3 => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
const along = (p: Point3, d: Point3, k: number): Point3 => [p[0] + d[0] * k, p[1] + d[1] * k, p[2] + d[2] * k];
const dot = (a: Point3, b: Point3) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
const length = (a: Point3) => Math.hypot(a[0], a[1], a[2]);
const unit = (a: Point3): Point3 => {
  const long = length(a) || 1;
  return [a[0] / long, a[1] / long, a[2] / long];
};

/// The points without repeats and without those in the middle of a straight line. One where the line turns back stays.
export function tidyPath(points: readonly Point3[]): Point3[] {
  const kept: Point3[] = [];
  for (const p of points) {
    const last = kept.at(-1);
    if (last && length(sub(p, last)) < 0.5) continue;
    if (kept.length > 1 && dot(unit(sub(last!, kept[kept.length - 2])), unit(sub(p, last!))) > 1 - 1e-9) kept.pop();
    kept.push(p);
  }
  return kept;
}

export interface Bend {
  p0: Point3;
  p1: Point3;
  mid: Point3;
  centre: Point3;
  n: Point3; // into the bend
  d1: Point3;
  angle: number; // turned, radians
  T: number; // from its corner to where it begins
}

/// Why a line can't be bent: it turns back, or a leg is too short for the bends at its ends.
export type Short = { at: Point3; back: true } | { leg: number; have: number; need: number; at: Point3 };

export function bendsOf(points: readonly Point3[], radius: number): { bends: Bend[]; short: Short | null } {
  const bends: Bend[] = [];
  let short: Short | null = null;
  const room = new Array<number>(points.length).fill(0);
  for (let i = 1; i + 1 < points.length; i++) {
    const [d1, d2] = [unit(sub(points[i], points[i - 1])), unit(sub(points[i + 1], points[i]))];
    const angle = Math.acos(Math.min(1, Math.max(-1, dot(d1, d2))));
    if (angle < 1e-4) continue;
    if (angle > 0.97 * Math.PI) {
      short ??= { at: points[i], back: true };
      continue;
    }
    const T = (room[i] = radius * Math.tan(angle / 2));
    const n = unit(along(d2, d1, -Math.cos(angle)));
    const p0 = along(points[i], d1, -T);
    const centre = along(p0, n, radius);
    bends.push({ p0, p1: along(points[i], d2, T), mid: along(along(centre, n, -radius * Math.cos(angle / 2)), d1, radius * Math.sin(angle / 2)), centre, n, d1, angle, T });
  }
  for (let leg = 0; leg + 1 < points.length && !short; leg++) {
    const have = length(sub(points[leg + 1], points[leg]));
    const need = room[leg] + room[leg + 1];
    if (have + 0.05 < need) short = { leg, have, need, at: points[leg + 1] };
  }
  return { bends, short };
}

/// The line with its bends as chords of their arcs, and its true length.
export function filletPath(points: readonly Point3[], radius: number, step = Math.PI / 12): { pts: Point3[]; length: number; bends: { radius: number; angle: number }[]; ok: boolean; short: Short | null } {
  const { bends, short } = bendsOf(points, radius);
  const pts: Point3[] = [points[0]];
  const add = (p: Point3) => void (length(sub(p, pts[pts.length - 1])) >= 0.05 && pts.push(p));
  let [total, last] = [0, points[0]];
  for (const { p0, p1, centre, n, d1, angle } of bends) {
    total += length(sub(p0, last)) + radius * angle;
    add(p0);
    const parts = Math.max(2, Math.ceil(angle / step - 1e-9));
    for (let j = 1; j <= parts; j++) {
      const a = (angle * j) / parts;
      add(along(along(centre, n, -radius * Math.cos(a)), d1, radius * Math.sin(a)));
    }
    last = p1;
  }
  add(points[points.length - 1]);
  total += length(sub(points[points.length - 1], last));
  return { pts, length: total, bends: bends.map(({ angle }) => ({ radius, angle })), ok: !short, short };
}

/// The shortest distance between two segments.
export function segSeg(p1: Point3, q1: Point3, p2: Point3, q2: Point3): number {
  const clamp = (value: number) => Math.min(1, Math.max(0, value));
  const [d1, d2, r] = [sub(q1, p1), sub(q2, p2), sub(p1, p2)];
  const [a, e, f] = [dot(d1, d1), dot(d2, d2), dot(d2, r)];
  let [s, t] = [0, 0];
  if (a > 1e-12 && e > 1e-12) {
    const [b, c] = [dot(d1, d2), dot(d1, r)];
    const determinant = a * e - b * b;
    s = determinant > 1e-9 ? clamp((b * f - c * e) / determinant) : 0;
    t = (b * s + f) / e;
    if (t < 0) [t, s] = [0, clamp(-c / a)];
    else if (t > 1) [t, s] = [1, clamp((b - c) / a)];
  } else if (a > 1e-12) s = clamp(-dot(d1, r) / a);
  else if (e > 1e-12) t = clamp(f / e);
  return length(sub(along(p1, d1, s), along(p2, d2, t)));
}

const BUCKET = 200; // mm

/// A line in pieces no longer than `most`.
const cut = (points: readonly Point3[], most: number): Point3[] =>
  points.flatMap((p, i) => {
    const next = points[i + 1];
    const parts = next ? Math.max(1, Math.ceil(length(sub(next, p)) / most)) : 1;
    return Array.from({ length: parts }, (_, k) => (k ? along(p, sub(next, p), k / parts) : p));
  });

/// Whether two lines come closer than `min`, or one does to itself. Neighbouring pieces of one pipe don't count.
export function pathClash(one: readonly Point3[], other: readonly Point3[], min: number): boolean {
  // in short pieces, so that only what is really near along the pipe passes for a neighbour
  const a = one === other ? cut(one, min) : one;
  const b = one === other ? a : other;
  const eachBucket = (p: Point3, q: Point3, tell: (key: string) => boolean | void): boolean => {
    const range = (axis: 0 | 1) => [Math.floor((Math.min(p[axis], q[axis]) - min) / BUCKET), Math.floor((Math.max(p[axis], q[axis]) + min) / BUCKET)];
    const [[x0, x1], [y0, y1]] = [range(0), range(1)];
    for (let x = x0; x <= x1; x++) for (let y = y0; y <= y1; y++) if (tell(`${x},${y}`)) return true;
    return false;
  };
  const buckets = new Map<string, number[]>();
  for (let j = 0; j + 1 < b.length; j++) {
    eachBucket(b[j], b[j + 1], (key) => {
      const there = buckets.get(key);
      if (there) there.push(j);
      else buckets.set(key, [j]);
    });
  }
  const far = [0];
  for (let i = 1; i < a.length; i++) far.push(far[i - 1] + length(sub(a[i], a[i - 1])));
  for (let i = 0; i + 1 < a.length; i++) {
    const hit = eachBucket(a[i], a[i + 1], (key) => (buckets.get(key) ?? []).some((j) => (a !== b || (j > i && far[j] - far[i + 1] >= 2 * min)) && segSeg(a[i], a[i + 1], b[j], b[j + 1]) < min));
    if (hit) return true;
  }
  return false;
}
