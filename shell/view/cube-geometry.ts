/// The geometry behind the view cube: what lies under a point of its drawing, which view each of its 26 targets,
/// letters and steps stands for, and how one view turns into another. World Z is up. A point of the drawing is in
/// cube units from its centre, x to the right and y downward; the cube reaches from -1 to 1.

import { add, cross, dot, length, sub, turnAbout, unit, type Vec3 } from './camera';

export interface ViewRecord {
  dir: Vec3; // from the eye into the scene
  up: Vec3; // on the screen
}

export const BAND = 0.6; // half the width of a face's middle square
export const RING = { r: 2.2, z: -1, band: 0.13, letter: 2.65, hit: 0.32 };

const UP: Vec3 = [0, 0, 1];
const NOTHING: Vec3 = [0, 0, 0];
const AXES: readonly Vec3[] = [[1, 0, 0], [0, 1, 0], [-1, 0, 0], [0, -1, 0], [0, 0, 1], [0, 0, -1]];
const LEVEL_AXES = AXES.slice(0, 4);

/// The side targets from the right, counter-clockwise seen from above, 45° apart.
export const RING8: readonly [x: number, y: number][] = [[1, 0], [1, 1], [0, 1], [-1, 1], [-1, 0], [-1, -1], [0, -1], [1, -1]];

const WORDS: Readonly<Record<string, [axis: number, sign: number]>> = { top: [2, 1], bottom: [2, -1], front: [1, -1], back: [1, 1], left: [0, -1], right: [0, 1] };

/// Right, up and into the scene.
export function basis({ dir, up }: ViewRecord): { r: Vec3; u: Vec3; d: Vec3 } {
  const d = unit(dir);
  let r = cross(d, up);
  if (length(r) < 1e-9) r = cross(d, Math.abs(d[2]) > 0.9 ? [0, 1, 0] : UP);
  r = unit(r);
  return { r, u: cross(r, d), d };
}

export const snapTo = (v: Vec3, to: readonly Vec3[] = AXES): Vec3 => to.reduce((best, each) => (dot(each, v) > dot(best, v) + 1e-12 ? each : best));

export function targetVector(key: string): Vec3 | null {
  const v = [0, 0, 0];
  for (const word of key.split('-')) {
    const at = Object.hasOwn(WORDS, word) ? WORDS[word] : null;
    if (!at) return null;
    v[at[0]] = at[1];
  }
  return v.some(Boolean) ? (v as unknown as Vec3) : null;
}

export function keyOf(v: Vec3): string {
  const word = (axis: number) => Object.keys(WORDS).find((name) => WORDS[name][0] === axis && WORDS[name][1] === v[axis]);
  return [2, 1, 0].map(word).filter(Boolean).join('-');
}

/// All 26 keys.
export const TARGETS: readonly string[] = [-1, 0, 1].flatMap((x) => [-1, 0, 1].flatMap((y) => [-1, 0, 1].map((z) => keyOf([x, y, z])))).filter(Boolean);

export function pickTarget(view: ViewRecord, x: number, y: number, band = BAND): string | null {
  const { r, u, d } = basis(view);
  const o = add(add(NOTHING, r, x), u, -y);
  let [enter, leave, axis] = [-Infinity, Infinity, -1];
  for (let i = 0; i < 3; i++) {
    if (Math.abs(d[i]) < 1e-12) {
      if (Math.abs(o[i]) > 1) return null;
      continue;
    }
    const [a, b] = [(-1 - o[i]) / d[i], (1 - o[i]) / d[i]];
    if (Math.min(a, b) > enter) [enter, axis] = [Math.min(a, b), i];
    leave = Math.min(leave, Math.max(a, b));
  }
  if (axis < 0 || enter > leave) return null;
  const p = add(o, d, enter);
  const sides = p.map((value, i) => (i === axis ? (d[axis] > 0 ? -1 : 1) : Math.abs(value) > band ? Math.sign(value) : 0));
  return keyOf(sides as unknown as Vec3);
}

/// Up for a view straight down or up: the screen keeps the way one was facing.
export function verticalUp(lookingDown: boolean, current?: ViewRecord | null): Vec3 {
  if (!current) return lookingDown ? [0, 1, 0] : [0, -1, 0];
  const { u, d } = basis(current);
  if (Math.abs(d[2]) > 0.999) return snapTo(u, LEVEL_AXES);
  const ahead = unit([d[0], d[1], 0]);
  return snapTo(lookingDown ? ahead : sub(NOTHING, ahead), LEVEL_AXES);
}

const level = (dir: Vec3): Vec3 => unit(add(UP, dir, -dir[2]));

export function viewForTarget(key: string, current?: ViewRecord | null): ViewRecord | null {
  const v = targetVector(key);
  if (!v) return null;
  const dir = unit(sub(NOTHING, v));
  return { dir, up: v[0] || v[1] ? level(dir) : verticalUp(v[2] > 0, current) };
}

/// The target nearest to where a view looks from.
export function nearestTarget({ dir }: ViewRecord): string {
  const from = sub(NOTHING, unit(dir));
  const near = (key: string) => dot(from, unit(targetVector(key) ?? UP));
  return TARGETS.reduce((best, key) => (near(key) > near(best) + 1e-9 ? key : best));
}

export type Step = 'up' | 'down' | 'left' | 'right' | 'cw' | 'ccw';

export function stepView(view: ViewRecord, which: string): ViewRecord {
  const { r, u, d } = basis(view);
  const [R, U, D] = [r, u, d].map((v) => snapTo(v));
  const back = (v: Vec3): Vec3 => sub(NOTHING, v);
  const steps: Record<Step, [Vec3, Vec3]> = { up: [back(U), D], down: [U, back(D)], left: [R, U], right: [back(R), U], cw: [D, back(R)], ccw: [D, R] };
  const [dir, up] = Object.hasOwn(steps, which) ? steps[which as Step] : [d, u];
  return { dir, up };
}

export const turnView = ({ dir, up }: ViewRecord, angle: number): ViewRecord => ({ dir: turnAbout(dir, UP, angle), up: turnAbout(up, UP, angle) });

const STEEPEST = Math.asin(0.999);

/// Turned by a drag on the cube. A tilt that would tip the view over is dropped whole.
export function orbitView(view: ViewRecord, dx: number, dy: number, k = 0.01): ViewRecord {
  const turned = turnView(view, -dx * k);
  let { r, u, d } = basis(turned);
  const height = Math.asin(Math.max(-1, Math.min(1, d[2])));
  if (Math.abs(height - dy * k) < STEEPEST) [d, u] = [turnAbout(d, r, -dy * k), turnAbout(u, r, -dy * k)];
  return { dir: d, up: Math.abs(d[2]) < 0.99 ? level(d) : u };
}

/// The compass ring under a point: its angle in the world. Seen from the side it only has a left and a right.
export function ringAt(view: ViewRecord, x: number, y: number): { angle: number; edgeOn: boolean } | null {
  const { r, u, d } = basis(view);
  if (Math.abs(d[2]) < 0.2) {
    const centre = -RING.z * u[2];
    return Math.abs(y - centre) <= 0.35 && Math.abs(x) <= RING.r + 0.3 ? { angle: x >= 0 ? 0 : Math.PI, edgeOn: true } : null;
  }
  const o = add(add(NOTHING, r, x), u, -y);
  const p = add(o, d, (RING.z - o[2]) / d[2]);
  return Math.abs(Math.hypot(p[0], p[1]) - RING.r) <= 1.6 * RING.band ? { angle: Math.atan2(p[1], p[0]), edgeOn: false } : null;
}

/// North and east on the ground, for a north that many radians clockwise from Y.
export function northEast(north = 0): { n: Vec3; e: Vec3 } {
  const [s, c] = [Math.sin(north), Math.cos(north)];
  return { n: [s, c, 0], e: [c, -s, 0] };
}

export type Letter = 'n' | 'e' | 's' | 'w';
const LETTERS: readonly Letter[] = ['n', 'e', 's', 'w'];

export function compassPoints(view: ViewRecord, north = 0): Record<Letter, { x: number; y: number; depth: number; out: Vec3 }> {
  const { r, u, d } = basis(view);
  const { n, e } = northEast(north);
  const at = (out: Vec3) => {
    const p = add([0, 0, RING.z], out, RING.letter);
    return { x: dot(p, r), y: -dot(p, u), depth: dot(out, d), out };
  };
  return { n: at(n), e: at(e), s: at(sub(NOTHING, n)), w: at(sub(NOTHING, e)) };
}

/// How clearly each letter shows: one seen end-on fades, and of two that close on each other the farther one.
export function letterVisibility(view: ViewRecord, north = 0): Record<Letter, number> {
  const points = compassPoints(view, north);
  const ramp = (value: number, from: number, over: number) => Math.max(0, Math.min(1, (value - from) / over));
  const centre = -RING.z * basis(view).u[2];
  const shown = Object.fromEntries(LETTERS.map((l) => [l, ramp(Math.hypot(points[l].x, points[l].y - centre) / RING.letter, 0.24, 0.16)])) as Record<Letter, number>;
  LETTERS.forEach((a, i) => {
    for (const b of LETTERS.slice(i + 1)) {
      const farther = points[a].depth > points[b].depth + 1e-12 ? a : b;
      shown[farther] = Math.min(shown[farther], ramp(Math.hypot(points[a].x - points[b].x, points[a].y - points[b].y), 0.3, 0.3));
    }
  });
  return shown;
}

export function letterAt(view: ViewRecord, x: number, y: number, north = 0): Letter | null {
  const [points, shown] = [compassPoints(view, north), letterVisibility(view, north)];
  let [found, nearest]: [Letter | null, number] = [null, RING.hit];
  for (const letter of LETTERS) {
    const away = Math.hypot(points[letter].x - x, points[letter].y - y);
    if (shown[letter] >= 0.5 && away < nearest) [found, nearest] = [letter, away];
  }
  return found;
}

export function viewFromLetter(letter: string, view: ViewRecord, north = 0): ViewRecord | null {
  const { n, e } = northEast(north);
  const out = { n, e, s: sub(NOTHING, n), w: sub(NOTHING, e) }[letter];
  if (!out) return null;
  const { d } = basis(view);
  if (Math.abs(d[2]) > 0.999) return { dir: d, up: d[2] < 0 ? sub(NOTHING, out) : out };
  const c = Math.sqrt(1 - d[2] * d[2]);
  const dir: Vec3 = [-out[0] * c, -out[1] * c, d[2]];
  return { dir, up: level(dir) };
}

/// Which way a view faces, clockwise from Y.
export function heading(view: ViewRecord): number {
  const { d, u } = basis(view);
  const ahead = Math.abs(d[2]) > 0.999 ? (d[2] < 0 ? u : sub(NOTHING, u)) : d;
  return Math.atan2(ahead[0], ahead[1]);
}

/// The next target of the arrow keys.
export function keyStep(key: string, which: 'left' | 'right' | 'up' | 'down', view?: ViewRecord | null): string {
  const v = targetVector(key) ?? [0, -1, 0];
  const pole = !v[0] && !v[1];
  const facing = Math.round((Math.PI / 2 - (view ? heading(view) : 0) + Math.PI) / (Math.PI / 4));
  const i = pole ? ((facing % 8) + 8) % 8 : RING8.findIndex(([x, y]) => x === v[0] && y === v[1]);
  const at = (index: number, z: number) => keyOf([...RING8[index % 8], z]);
  if (which === 'left' || which === 'right') return pole ? key : at(i + (which === 'left' ? 7 : 1), v[2]);
  const toward = which === 'up' ? 1 : -1;
  if (pole) return v[2] === toward ? key : at(i, -toward);
  return v[2] === toward ? keyOf([0, 0, toward]) : at(i, v[2] + toward);
}

export type Quat = [x: number, y: number, z: number, w: number];

/// The rotation whose columns are right, up and back.
export function frameQuat(view: ViewRecord): Quat {
  const { r, u, d } = basis(view);
  const b = sub(NOTHING, d);
  const trace = r[0] + u[1] + b[2];
  if (trace > 0) {
    const s = Math.sqrt(trace + 1) * 2;
    return [(u[2] - b[1]) / s, (b[0] - r[2]) / s, (r[1] - u[0]) / s, s / 4];
  }
  if (r[0] > u[1] && r[0] > b[2]) {
    const s = Math.sqrt(1 + r[0] - u[1] - b[2]) * 2;
    return [s / 4, (u[0] + r[1]) / s, (b[0] + r[2]) / s, (u[2] - b[1]) / s];
  }
  if (u[1] > b[2]) {
    const s = Math.sqrt(1 + u[1] - r[0] - b[2]) * 2;
    return [(u[0] + r[1]) / s, s / 4, (b[1] + u[2]) / s, (b[0] - r[2]) / s];
  }
  const s = Math.sqrt(1 + b[2] - r[0] - u[1]) * 2;
  return [(b[0] + r[2]) / s, (b[1] + u[2]) / s, s / 4, (r[1] - u[0]) / s];
}

const dot4 = (a: Quat, b: Quat) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];

export const viewAngle = (a: ViewRecord, b: ViewRecord): number => 2 * Math.acos(Math.min(1, Math.abs(dot4(frameQuat(a), frameQuat(b)))));

/// A view on the shortest turn between two.
export function slerpView(from: ViewRecord, to: ViewRecord, k: number): ViewRecord {
  const [a, b] = [frameQuat(from), frameQuat(to)];
  const near = dot4(a, b);
  const half = Math.acos(Math.min(1, Math.abs(near)));
  const [s, e] = half < 1e-6 ? [1 - k, k] : [Math.sin((1 - k) * half) / Math.sin(half), Math.sin(k * half) / Math.sin(half)];
  const [x, y, z, w] = a.map((value, i) => value * s + b[i] * e * (near < 0 ? -1 : 1));
  const n = x * x + y * y + z * z + w * w || 1;
  return {
    dir: [(-2 * (x * z + w * y)) / n, (-2 * (y * z - w * x)) / n, -1 + (2 * (x * x + y * y)) / n],
    up: [(2 * (x * y - w * z)) / n, 1 - (2 * (x * x + z * z)) / n, (2 * (y * z + w * x)) / n],
  };
}

export const reducedMotion = (): boolean => typeof matchMedia === 'function' && matchMedia('(prefers-reduced-motion: reduce)').matches;

/// Turns smoothly from one view to another. Gives what stops it.
export function animateView(from: ViewRecord, to: ViewRecord, apply: (view: ViewRecord, last: boolean) => void, { ms = 420, done }: { ms?: number; done?: () => void } = {}): () => void {
  if (typeof requestAnimationFrame !== 'function' || ms <= 0 || viewAngle(from, to) < 1e-4) {
    apply(to, true);
    done?.();
    return () => {};
  }
  const began = performance.now();
  const frame = () => {
    const k = Math.min(1, (performance.now() - began) / ms);
    if (k < 1) {
      apply(slerpView(from, to, k * k * (3 - 2 * k)), false);
      pending = requestAnimationFrame(frame);
      return;
    }
    apply(to, true);
    done?.();
  };
  let pending = requestAnimationFrame(frame);
  return () => cancelAnimationFrame(pending);
}
