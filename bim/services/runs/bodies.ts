/// The shapes of a run's parts. Straight pieces and bends are swept from the run's profile, whose x lies along the
/// width side; what goes from one section to another is a faceted body between their outlines.

import { add, cross, dot, mul, sub, type Vector } from '../../../base/plane-frame';
import type { Point } from '../../../base/plane';
import type { ModelWriter } from '../../write/writer';
import type { Part } from './layout';
import { reachOf, type RunSection } from './run';
import { products } from './valves';

export function profileFor(w: ModelWriter, sec: RunSection): number {
  const { label } = sec;
  const place = () => w.H(w.make('IFCAXIS2PLACEMENT2D', w.H(w.point2(0, 0)), null));
  const size = (mm: number) => w.round(w.u(mm));
  if (sec.kind === 'pipe') return w.make('IFCCIRCLEHOLLOWPROFILEDEF', w.E('AREA'), w.L(label), place(), size(sec.w / 2), size(sec.wall!));
  if (sec.round) return w.make('IFCCIRCLEPROFILEDEF', w.E('AREA'), w.L(label), place(), size(sec.w / 2));
  if (sec.shape === 'oval') return w.profile(ovalOutline(sec.w, sec.h, 12), label);
  return w.make('IFCRECTANGLEPROFILEDEF', w.E('AREA'), w.L(label), place(), size(sec.w), size(sec.h));
}

/// The solids of a part, with the type of their representation.
export function bodyOf(w: ModelWriter, part: Part, sec: RunSection): { type: string; items: number[] } {
  const swept = (...items: number[]) => ({ type: 'SweptSolid', items });
  const along = (section: RunSection, a: Vector, d: Vector, wd: Vector, long: number) => w.extrudeAt(profileFor(w, section), w.axisFrame(a, d, squared(wd, d)), long);
  switch (part.kind) {
    case 'segment':
      return swept(along(sec, part.a, part.d, part.wd, length(part)));
    case 'bend':
      return swept(turned(w, part, sec));
    case 'reducer':
      return { type: 'Brep', items: [loft(w, part, part.from, part.to)] };
    case 'tee': {
      const { at, d, m, bd, mb, wd, bwd, branch } = part;
      // the branch begins within the wall of what it leaves, so that nothing stands in the way
      const surface = reachOf(sec, wd, d, bd);
      const start = sec.round && branch.w < sec.w ? Math.sqrt(surface ** 2 - (branch.w / 2) ** 2) * 0.98 : sec.round ? 0 : surface;
      return swept(along(sec, sub(at, mul(d, m)), d, wd, 2 * m), along(branch, add(at, mul(bd, Math.min(start, mb - 1))), bd, bwd, mb - Math.min(start, mb - 1)));
    }
    case 'valve': {
      const { a, d, wd } = part;
      const product = products.of(part.valve.fam);
      if (product) return w.bodyItems({ type: 'mesh', ...product.body(a, d, Math.abs(d[2]) > 0.7 ? wd : [0, 0, 1]) });
      const long = length(part);
      const body = along(sec, a, d, wd, long);
      if (sec.kind === 'duct') {
        const frame = { ...sec, w: sec.w + 40, h: sec.h + 40 };
        return swept(body, along(frame, add(a, mul(d, long / 2 - 20)), d, wd, 40));
      }
      // a body, and a stem with its wheel on the upper side
      const up: Vector = Math.abs(d[2]) > 0.7 ? wd : cross(d, wd);
      const high = up[2] < -0.01 ? mul(up, -1) : up;
      const rod = (size: number): RunSection => ({ kind: 'duct', round: true, shape: 'round', od: size, w: size, h: size, label: '' });
      const middle = add(a, mul(d, long / 2));
      return swept(
        body,
        along(rod(1.7 * sec.w), add(a, mul(d, 0.2 * long)), d, wd, 0.6 * long),
        along(rod(0.35 * sec.w), middle, high, d, 1.9 * sec.w),
        along(rod(1.6 * sec.w), add(middle, mul(high, 1.9 * sec.w)), high, d, 0.2 * sec.w),
      );
    }
  }
}

const length = ({ a, b }: { a: Vector; b: Vector }) => Math.hypot(...sub(b, a));

/// A side made square to a direction: that of a sloping run's width is so already.
function squared(wd: Vector, d: Vector): Vector {
  const off = dot(wd, d);
  return Math.abs(off) < 1e-9 ? wd : sub(wd, mul(d, off));
}

function turned(w: ModelWriter, { p0, d1, n, R, th, wd }: Extract<Part, { kind: 'bend' }>, sec: RunSection): number {
  const x = squared(wd, d1);
  const y = cross(d1, x);
  const axis = cross(d1, n); // so that the sweep sets out along d1
  const local = (v: Vector) => [dot(v, x), dot(v, y)] as const;
  const [cx, cy] = local(mul(n, R));
  const placed = w.make('IFCAXIS1PLACEMENT', w.H(w.point3(w.u(cx), w.u(cy), 0)), w.H(w.dir(...local(axis), 0)));
  return w.make('IFCREVOLVEDAREASOLID', w.H(profileFor(w, sec)), w.H(w.axisFrame(p0, d1, x)), w.H(placed), w.round(th / w.read.angleUnit, 9));
}

// Outlines, in the axes of the section

export function ovalOutline(W: number, H: number, n: number): Point[] {
  const r = H / 2;
  const c = W / 2 - r;
  const half = (x: number, from: number) => Array.from({ length: n + 1 }, (_, i): Point => {
    const angle = from + (Math.PI * i) / n;
    return [x + r * Math.cos(angle), r * Math.sin(angle)];
  });
  return [...half(c, -Math.PI / 2), ...half(-c, Math.PI / 2)];
}

/// Two outlines with as many points, whose corners stand among them.
export function loftOutlines(from: RunSection, to: RunSection): [Point[], Point[]] {
  const cornersOf = (sec: RunSection) => (sec.round || sec.shape === 'oval' ? [] : [1, -1, -1, 1].map((x, i): Point => [(x * sec.w) / 2, ((i < 2 ? 1 : -1) * sec.h) / 2]));
  const step = (2 * Math.PI) / 24;
  const angles = new Set(Array.from({ length: 24 }, (_, i) => i * step));
  for (const [x, y] of [...cornersOf(from), ...cornersOf(to)]) angles.add((Math.atan2(y, x) + 2 * Math.PI) % (2 * Math.PI));
  const all = [...angles].sort((a, b) => a - b).filter((angle, i, list) => !i || angle - list[i - 1] > 1e-6);
  return [all.map((angle) => atAngle(from, angle)), all.map((angle) => atAngle(to, angle))];
}

/// Where a ray from the middle leaves a section.
function atAngle(sec: RunSection, angle: number): Point {
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  const [x, y] = [sec.w / 2, sec.h / 2];
  let far: number;
  if (sec.round) far = x;
  else if (sec.shape === 'oval') {
    // the straight sides, else the round end about its own middle
    const mid = x - y;
    const flat = Math.abs(s) > 1e-12 ? y / Math.abs(s) : Infinity;
    far = Math.abs(flat * c) <= mid ? flat : mid * Math.abs(c) + Math.sqrt(y ** 2 - (mid * s) ** 2);
  } else far = Math.min(Math.abs(c) > 1e-12 ? x / Math.abs(c) : Infinity, Math.abs(s) > 1e-12 ? y / Math.abs(s) : Infinity);
  return [far * c, far * s];
}

/// A body between two sections. Its sides are triangles: four points of a transition hardly ever lie in one plane.
export function loft(w: ModelWriter, { a, b, d, wd }: { a: Vector; b: Vector; d: Vector; wd: Vector }, from: RunSection, to: RunSection): number {
  const x = squared(wd, d);
  const y = cross(d, x);
  const ring = (o: Vector, outline: readonly Point[]) =>
    outline.map(([u, v]) => {
      const [px, py, pz] = add(o, add(mul(x, u), mul(y, v)));
      return w.H(w.point3(w.u(px), w.u(py), w.u(pz)));
    });
  const [A, B] = loftOutlines(from, to);
  const [one, two] = [ring(a, A), ring(b, B)];
  const sides = one.flatMap((p, i) => {
    const j = (i + 1) % one.length;
    return [[p, one[j], two[j]], [p, two[j], two[i]]];
  });
  const faces = [one.toReversed(), two, ...sides].map((points) => {
    const loop = w.make('IFCPOLYLOOP', points);
    return w.H(w.make('IFCFACE', [w.H(w.make('IFCFACEOUTERBOUND', w.H(loop), true))]));
  });
  return w.make('IFCFACETEDBREP', w.H(w.make('IFCCLOSEDSHELL', faces)));
}
