/// Solids of an evaluated family: plain numbers where the recipe has expressions. A plane's u, v and normal are x, y, z
/// on "xy", x, z, y on "xz" and y, z, x on "yz". An extrusion runs from `at` along the normal; a revolve turns about its
/// axis by the right hand.

import type { Plane } from './recipe';

export type Vec2 = [u: number, v: number];
export type Vec3 = [x: number, y: number, z: number];
export type Corner = [u: number, v: number, bulge?: number];
export type Box6 = [x0: number, y0: number, z0: number, x1: number, y1: number, z1: number];

interface Head {
  id: string;
  visible: boolean;
  style: string;
  material: string;
}
export type EvBox = Head & { op: 'box'; box: Box6 };
export type EvExtrude = Head & { op: 'extrude'; plane: Plane; at: number; profile: Corner[]; depth: number };
export type EvRevolve = Head & { op: 'revolve'; plane: Plane; at: number; profile: Corner[]; axis: [number, number, number, number]; angle: number };
export type EvSweep = Head & { op: 'sweep'; path: Vec3[]; radius: number };
export type EvSolid = EvBox | EvExtrude | EvRevolve | EvSweep;

/// A point of a plane in the family's axes.
export const inSpace = (plane: Plane, u: number, v: number, at: number): Vec3 => (plane === 'xy' ? [u, v, at] : plane === 'xz' ? [u, at, v] : [at, u, v]);

const nought = (value: number) => value || 0; // no negative zero

/// The solid turned a quarter about z: (x, y) becomes (−y, x).
export function quarterTurn(solid: EvSolid): EvSolid {
  if (solid.op === 'box') {
    const [x0, y0, z0, x1, y1, z1] = solid.box;
    return { ...solid, box: [nought(-y1), x0, z0, nought(-y0), x1, z1] };
  }
  if (solid.op === 'sweep') return { ...solid, path: solid.path.map(([x, y, z]): Vec3 => [nought(-y), x, z]) };
  const axis = (turn: (u: number, v: number) => Vec2) => (solid.op === 'revolve' ? { axis: [...turn(solid.axis[0], solid.axis[1]), ...turn(solid.axis[2], solid.axis[3])] } : {});
  if (solid.plane === 'xy') {
    const turn = (u: number, v: number): Vec2 => [nought(-v), u];
    return { ...solid, profile: solid.profile.map(([u, v, ...bulge]) => [...turn(u, v), ...bulge]), ...axis(turn) } as EvSolid;
  }
  const depth = solid.op === 'extrude' ? solid.depth : 0;
  if (solid.plane === 'xz') return { ...solid, plane: 'yz', at: nought(-(solid.at + depth)) };
  // seen from the other side, so arcs run the other way round
  const turn = (u: number, v: number): Vec2 => [nought(-u), v];
  return { ...solid, plane: 'xz', profile: solid.profile.map(([u, v, bulge]) => (bulge ? [nought(-u), v, -bulge] : [nought(-u), v])), ...axis(turn) } as EvSolid;
}

export function shifted(solid: EvSolid, [dx, dy, dz]: Vec3, id: string): EvSolid {
  if (solid.op === 'box') {
    const [x0, y0, z0, x1, y1, z1] = solid.box;
    return { ...solid, id, box: [x0 + dx, y0 + dy, z0 + dz, x1 + dx, y1 + dy, z1 + dz] };
  }
  if (solid.op === 'sweep') return { ...solid, id, path: solid.path.map(([x, y, z]): Vec3 => [x + dx, y + dy, z + dz]) };
  const [du, dv, dn] = solid.plane === 'xy' ? [dx, dy, dz] : solid.plane === 'xz' ? [dx, dz, dy] : [dy, dz, dx];
  const moved = { ...solid, id, at: solid.at + dn, profile: solid.profile.map(([u, v, ...bulge]): Corner => [u + du, v + dv, ...bulge]) };
  if (moved.op === 'revolve') moved.axis = [moved.axis[0] + du, moved.axis[1] + dv, moved.axis[2] + du, moved.axis[3] + dv];
  return moved;
}

/// The solid as a mirror shows it: x becomes `about` − x, or y `about` − y.
export function mirrored(solid: EvSolid, axis: 'x' | 'y', about: number): EvSolid {
  const i = axis === 'x' ? 0 : 1;
  if (solid.op === 'box') {
    const box = [...solid.box] as Box6;
    [box[i], box[i + 3]] = [about - box[i + 3], about - box[i]];
    return { ...solid, box };
  }
  if (solid.op === 'sweep') return { ...solid, path: solid.path.map((p) => p.map((value, at) => (at === i ? about - value : value)) as Vec3) };
  const own = { xy: ['x', 'y'], xz: ['x', 'z'], yz: ['y', 'z'] }[solid.plane].indexOf(axis);
  const turn = (u: number, v: number): Vec2 => [own === 0 ? about - u : u, own === 1 ? about - v : v];
  const at = own < 0 ? about - solid.at - (solid.op === 'extrude' ? solid.depth : 0) : solid.at;
  const profile = own < 0 ? solid.profile : solid.profile.map(([u, v, bulge]): Corner => (bulge ? [...turn(u, v), -bulge] : turn(u, v)));
  if (solid.op === 'extrude') return { ...solid, at, profile };
  // what turned one way turns the other way in a mirror
  const [u0, v0, u1, v1] = solid.axis;
  return { ...solid, at, profile, axis: [...turn(u1, v1), ...turn(u0, v0)] };
}

/// Whether a profile lies on one side of the axis that it is turned about.
export function besideAxis(profile: readonly Corner[], [u0, v0, u1, v1]: readonly number[]): boolean {
  const length = Math.hypot(u1 - u0, v1 - v0);
  if (length < 1e-6) return false;
  const sides = flattened(profile, true).map(([u, v]) => ((u1 - u0) * (v - v0) - (v1 - v0) * (u - u0)) / length);
  return sides.some((side) => side > 0.01) !== sides.some((side) => side < -0.01);
}

const STEP = Math.PI / 12;

/// The points of the arc between two points of a profile, without the two.
export function arcPoints([au, av]: Readonly<Corner>, [bu, bv]: Readonly<Corner>, bulge: number): Vec2[] {
  const chord = Math.hypot(bu - au, bv - av);
  const turn = 4 * Math.atan(bulge);
  if (chord < 1e-9 || Math.abs(turn) < 1e-9) return [];
  const radius = chord / (2 * Math.sin(turn / 2)); // signed as the bulge
  const reach = (radius * Math.cos(turn / 2)) / chord;
  const [cu, cv] = [(au + bu) / 2 - (bv - av) * reach, (av + bv) / 2 + (bu - au) * reach];
  const start = Math.atan2(av - cv, au - cu);
  const n = Math.max(2, Math.ceil(Math.abs(turn) / STEP - 1e-9));
  return Array.from({ length: n - 1 }, (_, i): Vec2 => {
    const angle = start + (turn * (i + 1)) / n;
    return [cu + Math.abs(radius) * Math.cos(angle), cv + Math.abs(radius) * Math.sin(angle)];
  });
}

/// A profile with its arcs as points.
export const flattened = (profile: readonly Corner[], closed: boolean): Vec2[] =>
  profile.flatMap((point, i): Vec2[] => {
    const next = profile[i + 1] ?? (closed ? profile[0] : undefined);
    return [[point[0], point[1]], ...(point[2] && next ? arcPoints(point, next, point[2]) : [])];
  });

/// The box round a solid, or null when it has none.
export function solidBox(solid: EvSolid): Box6 | null {
  if (solid.op === 'box') return solid.box;
  const points = solid.op === 'sweep' ? solid.path : solid.op === 'extrude' ? extruded(solid) : revolved(solid);
  if (!points.length) return null;
  const box: Box6 = [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
  for (const point of points) {
    for (let i = 0; i < 3; i++) {
      box[i] = Math.min(box[i], point[i]);
      box[i + 3] = Math.max(box[i + 3], point[i]);
    }
  }
  const r = solid.op === 'sweep' ? solid.radius : 0;
  const around = box.map((value, i) => value + (i < 3 ? -r : r)) as Box6;
  return around.every(Number.isFinite) ? around : null;
}

const extruded = ({ plane, at, depth, profile }: EvExtrude): Vec3[] => flattened(profile, true).flatMap(([u, v]) => [inSpace(plane, u, v, at), inSpace(plane, u, v, at + depth)]);

function revolved({ plane, at, profile, axis: [u0, v0, u1, v1], angle }: EvRevolve): Vec3[] {
  const from = inSpace(plane, u0, v0, at);
  const to = inSpace(plane, u1, v1, at);
  const length = Math.hypot(u1 - u0, v1 - v0) || 1;
  const k = to.map((value, i) => (value - from[i]) / length) as Vec3;
  const whole = (angle * Math.PI) / 180;
  const turns = [...Array.from({ length: Math.floor(Math.abs(whole) / STEP + 1e-9) + 1 }, (_, i) => i * STEP * Math.sign(whole || 1)), whole];
  return flattened(profile, true).flatMap(([u, v]) => {
    const p = inSpace(plane, u, v, at).map((value, i) => value - from[i]) as Vec3;
    const along = p[0] * k[0] + p[1] * k[1] + p[2] * k[2];
    const side: Vec3 = [k[1] * p[2] - k[2] * p[1], k[2] * p[0] - k[0] * p[2], k[0] * p[1] - k[1] * p[0]];
    return turns.map((turn): Vec3 => {
      const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
      return [0, 1, 2].map((i) => from[i] + p[i] * cos + side[i] * sin + k[i] * along * (1 - cos)) as Vec3;
    });
  });
}

export type Bounds2 = [x0: number, y0: number, x1: number, y1: number];
export function planBounds(solid: EvSolid): Bounds2 | null {
  const box = solidBox(solid);
  return box && [box[0], box[1], box[3], box[4]];
}
export function solidZ(solid: EvSolid): [low: number, high: number] {
  const box = solidBox(solid);
  return box ? [box[2], box[5]] : [0, 0];
}
