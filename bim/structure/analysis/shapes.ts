/// What is drawn of an analysis, as plain points in mm: the 3D view and the report's pictures both start from it.

import { diagram, type Action, type FrameModel, type Load, type Prepared, type ResultSet, type Vec3 } from '../../../engines/structure';
import type { FrameRecord } from './frame';

export const MODES = ['loads', 'deflected', 'util', 'My', 'Mz', 'Vz', 'Vy', 'N', 'T', 'slabx', 'slaby', 'reactions'] as const;
export type Mode = (typeof MODES)[number];

export interface Label {
  at: Vec3;
  text: string;
  value: number; // for which labels count most
}

/**
 * The three arrays run in step: entry k of line is entry k of base, shifted. In deflected curves,
 * values are lengths of movement and never negative; in ordinates they keep the sign of the
 * action. Neither has the drawing scale in it.
 */
export interface Curve {
  member: number;
  line: Vec3[]; // the bent line, or the heads of the ordinates
  base: Vec3[]; // the member itself, point for point
  values: number[];
}

export interface Arrow {
  from: Vec3;
  to: Vec3; // its head
}

export interface Foot {
  at: Vec3;
  kind: SupportKind;
}

export type SupportKind = 'fixed' | 'pinned' | 'other';
/**
 * The first three flags hold the node's movements. Full fixity is tested first because it would
 * pass the pinned test too; a foot free in one of those three is 'other'.
 */
export const supportKind = (fix: readonly boolean[]): SupportKind => (fix.every(Boolean) ? 'fixed' : fix[0] && fix[1] && fix[2] ? 'pinned' : 'other');

/**
 * Intervals along a member, not points: deflected divides a station's index by this to get its
 * part of the length, so station 5 lies at 0.25 and station 20 at the far end.
 */
const STATIONS = 20;
const along = (p: Vec3, d: Vec3, s: number): Vec3 => [p[0] + s * d[0], p[1] + s * d[1], p[2] + s * d[2]];

/**
 * The diagonal of the box around the nodes. It reduces rather than spreading the values into
 * Math.max, which can fail on very long lists.
 */
export function sizeOf({ nodes }: Pick<FrameModel, 'nodes'>): number {
  const span = (['x', 'y', 'z'] as const).map((axis) => {
    const values = nodes.map((node) => node[axis]);
    return values.reduce((a, b) => Math.max(a, b), -Infinity) - values.reduce((a, b) => Math.min(a, b), Infinity);
  });
  // Extents of 3000, 4000 and 0 give 5000. When all nodes share one place the diagonal is 0, and
  // 1000 keeps scales based on it above zero.
  return Math.hypot(...span) || 1000;
}

/**
 * The pairs keep the order of model.members, so an index means the same member in both. Each i and
 * j must name a node of the model.
 */
export function membersOf({ model }: FrameRecord): [Vec3, Vec3][] {
  const at = new Map(model.nodes.map(({ id, x, y, z }): [string, Vec3] => [id, [x, y, z]]));
  return model.members.map(({ i, j }) => [at.get(i)!, at.get(j)!]);
}

export function feetOf({ model }: FrameRecord): Foot[] {
  const at = new Map(model.nodes.map(({ id, x, y, z }): [string, Vec3] => [id, [x, y, z]]));
  return model.supports.map(({ node, fix }) => ({ at: at.get(node)!, kind: supportKind(fix) }));
}

/// The members' bent lines, movements times a scale.
export function deflected(prep: Prepared, set: ResultSet, scale: number): Curve[] {
  return prep.mem.map(({ i, j, ax }, member) => {
    const found = diagram(prep, set, member, STATIONS);
    const base = Array.from(found.x, (x) => along(prep.P[i], ax.ex, x));
    // The solution holds six values for each node; only the first three, the movements in X, Y and
    // Z, are read here.
    const move = (node: number, k: number) => set.u[6 * node + k];
    // The movements of both ends are blended in a straight line, then the member's own bending v
    // and w is added along its local axes. At a quarter of the length, end i counts 0.75 and end j
    // 0.25.
    const moved = base.map((_, at) => {
      const part = at / STATIONS;
      return [0, 1, 2].map((k) => move(i, k) * (1 - part) + move(j, k) * part + found.v[at] * ax.ey[k] + found.w[at] * ax.ez[k]) as unknown as Vec3;
    });
    return { member, base, line: base.map((p, at) => along(p, moved[at], scale)), values: moved.map((each) => Math.hypot(...each)) };
  });
}

export interface Face {
  corners: Vec3[];
  value: number; // mm of movement, or kNm/m
}

/// The slabs' plates, moved times a scale.
export function slabFaces({ plates, P }: Prepared, set: ResultSet, scale: number, value: 'move' | 'mx' | 'my'): Face[] {
  return plates.map(({ nodes }, at) => {
    const moved = nodes.map((node) => [0, 1, 2].map((k) => set.u[6 * node + k]));
    const corners = nodes.map((node, k) => along(P[node], moved[k] as unknown as Vec3, scale));
    // A plate has one value: the largest movement among its corners, unscaled, or its moment.
    const size = value === 'move' ? Math.max(...moved.map((each) => Math.hypot(...each))) : slabMoment(set, at, value);
    return { corners, value: size };
  });
}

/// kNm/m, positive where the slab sags.
export const slabMoment = ({ plates }: ResultSet, plate: number, way: 'mx' | 'my'): number => -(plates?.[8 * plate + (way === 'mx' ? 3 : 4)] ?? 0) / 1000;

/// Ordinates across the members. Moments stand on the side that is pulled.
export function ordinates(prep: Prepared, set: ResultSet, action: Action, scale: number): Curve[] {
  return prep.mem.map(({ i, ax }, member) => {
    const found = diagram(prep, set, member, STATIONS);
    const values = Array.from(found[action]);
    const base = Array.from(found.x, (x) => along(prep.P[i], ax.ex, x));
    // Mz and Vy belong to bending in the plane of the local y axis, so they are drawn along ey;
    // the others, N and T included, go along ez.
    const axis = action === 'Mz' || action === 'Vy' ? ax.ey : ax.ez;
    const sign = action === 'My' || action === 'Mz' ? -1 : 1;
    return { member, base, values, line: base.map((p, at) => along(p, axis, sign * scale * values[at])) };
  });
}

/// The scale at which the largest value takes up a part of the frame, as a round number.
export function fittingScale(curves: readonly Pick<Curve, 'values'>[], size: number, part: number): number {
  let largest = 0;
  for (const { values } of curves) for (const value of values) largest = Math.max(largest, Math.abs(value));
  // With a size of 10000, a part of 0.1 and a largest value of 20 the scale is 50. When all values
  // are zero it is 1, which avoids dividing by zero.
  return largest > 0 ? (part * size) / largest : 1;
}

/**
 * Goes down to the next 1, 2 or 5 times a power of ten: 37 gives 20. The small allowance lets
 * 49.999 still count as 50. The scale must be above zero.
 */
export function roundScale(scale: number): number {
  const power = 10 ** Math.floor(Math.log10(scale));
  return ([5, 2, 1].find((step) => step * power <= scale * 1.0001) ?? 1) * power;
}

const DIRECTION = { X: [1, 0, 0], Y: [0, 1, 0], Z: [0, 0, 1] } as const;

/**
 * F already includes the case factor. Its meaning depends on the load: three force components at a
 * node, the signed value first for a point load or settlement, and the start and end values for a
 * line load.
 */
export interface LoadPicture {
  arrows: Arrow[];
  lines: [Vec3, Vec3][]; // over the tails of a line load
  labels: { at: Vec3; load: Load; F: Vec3 }[];
}

/// The loads of some cases as arrows, the largest of each kind as long as `long`.
export function loadPicture({ model }: FrameRecord, axesAt: (member: number) => { P: Vec3; ex: Vec3; ey: Vec3; ez: Vec3; L: number }, cases: readonly { id: string; f: number }[], long: number): LoadPicture {
  const out: LoadPicture = { arrows: [], lines: [], labels: [] };
  const members = new Map(model.members.map(({ id }, at) => [id, at]));
  const nodes = new Map(model.nodes.map(({ id, x, y, z }): [string, Vec3] => [id, [x, y, z]]));
  // Each load travels with the factor of its case; an id that the model lacks adds nothing.
  const loads = cases.flatMap(({ id, f }) => (model.cases.find((each) => each.id === id)?.loads ?? []).map((load) => ({ load, f })));
  const size = ({ load }: { load: Load }) => (load.type === 'udl' ? Math.max(Math.abs(load.w), Math.abs(load.w2 ?? load.w)) : 0);
  const most = Math.max(1e-9, ...loads.map(size));
  // The head stays on the loaded point and the tail lies back against the direction, which must be
  // a unit vector. The tail is returned even when the arrow is too short to draw, so the line over
  // a line load has no gaps.
  const arrow = (head: Vec3, way: Vec3, part: number): Vec3 => {
    const tail = along(head, way, -long * part);
    if (part > 0.02) out.arrows.push({ from: tail, to: head });
    return tail;
  };
  for (const { load, f } of loads) {
    if (load.type === 'node') {
      const head = nodes.get(load.node);
      // Only the forces are drawn; a load that consists of moments alone has size 0 and is left
      // out.
      const F = load.F.slice(0, 3).map((each) => (each ?? 0) * f) as unknown as Vec3;
      const size = Math.hypot(...F);
      if (head && size) out.labels.push({ at: arrow(head, [F[0] / size, F[1] / size, F[2] / size], 1), load, F });
    } else if (load.type === 'settle') {
      const head = nodes.get(load.node);
      const value = load.by * f;
      const axis = DIRECTION[load.dir];
      if (head && value) out.labels.push({ at: arrow(head, value < 0 ? [-axis[0], -axis[1], -axis[2]] : axis, 1), load, F: [value, 0, 0] });
    } else if (load.type === 'point' || load.type === 'udl') {
      const at = members.get(load.member);
      if (at === undefined) continue;
      const { P, ex, ey, ez, L } = axesAt(at);
      // Capital letters are global axes and small ones the member's own, so the lookup must keep
      // the case of the letter.
      const axis = load.dir in DIRECTION ? DIRECTION[load.dir as 'X'] : { x: ex, y: ey, z: ez }[load.dir as 'x'];
      const way = (value: number): Vec3 => (value < 0 ? [-axis[0], -axis[1], -axis[2]] : [axis[0], axis[1], axis[2]]);
      if (load.type === 'point') {
        const value = load.P * f;
        out.labels.push({ at: arrow(along(P, ex, load.a), way(value), 1), load, F: [value, 0, 0] });
        continue;
      }
      const { w, w2 = w, a = 0, b = L } = load;
      // Arrows stand about 0.8 of their full length apart, in 1 to 12 intervals: 6000 mm with a
      // length of 1000 gives 8 intervals and 9 arrows.
      const count = Math.max(1, Math.min(12, Math.round((b - a) / (long * 0.8))));
      const tails = Array.from({ length: count + 1 }, (_, k) => {
        const value = (w + ((w2 - w) * k) / count) * f;
        // The factor cancels out, so it changes labels but not lengths. With w 10, w2 20 and a
        // largest load of 20, the arrows grow from 0.35 to 0.7 of full length. A factor of 0 would
        // divide by zero without the 1.
        return arrow(along(P, ex, a + ((b - a) * k) / count), way(value), (0.7 * Math.abs(value)) / (most * Math.abs(f) || 1));
      });
      // After the slice, k is one behind, so tails[k] is the neighbour before this tail.
      tails.slice(1).forEach((tail, k) => out.lines.push([tails[k], tail]));
      out.labels.push({ at: tails[Math.floor(count / 2)], load, F: [w * f, w2 * f, 0] });
    }
  }
  return out;
}
