/// Where people are and what they look at, as it travels: one small record for each, sent whole. Points are in the
/// model's own axes, Z up, in millimetres, so that a plan and a 3D view show the same place.

import { plain, recordOf } from './messages';

export type P3 = [x: number, y: number, z: number];
export type Box6 = [number, number, number, number, number, number]; // three lows, then three highs

export interface Presence {
  sp: string; // the plan that the person looks at, or empty in 3D
  cur: P3 | null; // under their pointer
  sel: Box6[]; // round what they have selected
  cmd: string; // what they are doing, or what they have selected
}

export interface View2d {
  k: '2d';
  c: [number, number]; // plan point in the middle, mm
  u: number; // mm per pixel
  w: number;
  h: number;
}

export interface View3d {
  k: '3d';
  e: P3; // eye
  t: P3; // what it looks at
  f?: number; // vertical field of view in degrees
}

const SPACE = 80; // characters
const COMMAND = 80;
export const MOST_BOXES = 12;

const isNumbers = (value: unknown, count: number): value is number[] => Array.isArray(value) && value.length === count && value.every((each) => Number.isFinite(each));
const isBox = (value: unknown): value is Box6 => isNumbers(value, 6) && [0, 1, 2].every((axis) => value[axis] <= value[axis + 3]);
const positive = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0;

/// What somebody else sent, cleaned. Null for what is no record.
export function readPresence(value: unknown): Presence | null {
  if (recordOf(value) !== value) return null;
  const { sp, cur, sel, cmd } = recordOf(value);
  return {
    sp: plain(sp, SPACE),
    cur: isNumbers(cur, 3) ? (cur as P3) : null,
    sel: (Array.isArray(sel) ? sel.slice(0, MOST_BOXES) : []).filter(isBox),
    cmd: plain(cmd, COMMAND),
  };
}

export function viewBody(value: unknown): View2d | View3d | null {
  const { k, c, u, w, h, e, t, f } = recordOf(value);
  if (k === '2d') return isNumbers(c, 2) && positive(u) && positive(w) && positive(h) ? { k, c: c as [number, number], u, w, h } : null;
  if (k !== '3d' || !isNumbers(e, 3) || !isNumbers(t, 3) || !distance(e as P3, t as P3)) return null;
  return { k, e: e as P3, t: t as P3, ...(positive(f) && f < 180 && { f }) };
}

/// As many boxes as travel: what is over the limit shares the last one.
export function capBoxes(boxes: readonly Box6[], most = MOST_BOXES): Box6[] {
  const good = boxes.filter(isBox);
  if (good.length <= most) return good;
  const rest = good.slice(most - 1);
  const round = [0, 1, 2, 3, 4, 5].map((i) => (i < 3 ? Math.min : Math.max)(...rest.map((box) => box[i]))) as Box6;
  return [...good.slice(0, most - 1), round];
}

const distance = (a: P3, b: P3) => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
const SAME = 0.005; // of the way from the eye to what it looks at

export function same3d(a: View3d | null, b: View3d | null): boolean {
  if (!a || !b) return false;
  const near = SAME * (distance(a.e, a.t) || 1);
  return distance(a.e, b.e) <= near && distance(a.t, b.t) <= near;
}

export type Project = (point: P3) => readonly [x: number, y: number] | null;

export interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

/// Where those corners of a box are that can be seen.
export const boxCorners = ([x0, y0, z0, x1, y1, z1]: Box6, project: Project): (readonly [x: number, y: number])[] =>
  [x0, x1].flatMap((x) => [y0, y1].flatMap((y) => [z0, z1].flatMap((z) => [project([x, y, z])].filter((at) => at !== null))));

/// A box as it is seen, from those of its corners that are.
export function boxRect(box: Box6, project: Project): Rect | null {
  const seen = boxCorners(box, project);
  if (!seen.length) return null;
  const [xs, ys] = [seen.map(([x]) => x), seen.map(([, y]) => y)];
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y };
}

export interface CameraMark {
  x: number;
  y: number;
  way: readonly [x: number, y: number] | null; // unit; none when the person looks straight at or away from us
  line: number; // px of their sight that is drawn
}

const SAME_PLACE = 0.02; // of the own eye's distance from what it looks at
const SIGHT = 60; // px
const FRACTIONS = [1, 0.5, 0.25, 0.1, 0.02];

/// Where somebody's camera stands in a view of this size, and which way it looks. `own` is the camera of a 3D view.
export function cameraMark(theirs: View3d, project: Project, { w, h }: { w: number; h: number }, own: View3d | null): CameraMark | null {
  if (own && distance(own.e, theirs.e) <= SAME_PLACE * distance(own.e, own.t)) return null;
  const at = project(theirs.e);
  if (!at || at[0] < 0 || at[0] > w || at[1] < 0 || at[1] > h) return null;
  const [x, y] = at;
  for (const k of FRACTIONS) {
    const ahead = project(theirs.e.map((eye, axis) => eye + (theirs.t[axis] - eye) * k) as P3);
    if (!ahead) continue;
    const [dx, dy] = [ahead[0] - x, ahead[1] - y];
    const length = Math.hypot(dx, dy);
    return length < 2 ? { x, y, way: null, line: 0 } : { x, y, way: [dx / length, dy / length], line: k === 1 ? Math.min(length, SIGHT) : SIGHT };
  }
  return { x, y, way: null, line: 0 };
}

/// One step of a plan towards one that is followed: by how much to zoom, then how far to pan, in pixels.
export function step2d(theirs: View2d, own: View2d): { zoom: number; pan: readonly [number, number] } {
  // all that they see is seen here, too
  const wanted = theirs.u * Math.max(theirs.w / own.w, theirs.h / own.h);
  const zoom = Math.abs(Math.log(own.u / wanted)) > 0.002 ? own.u / wanted : 1;
  const u = own.u / zoom;
  const [dx, dy] = [(own.c[0] - theirs.c[0]) / u, (theirs.c[1] - own.c[1]) / u];
  return { zoom, pan: Math.max(Math.abs(dx), Math.abs(dy)) > 0.5 ? [dx, dy] : [0, 0] };
}
