/// A building as a stack of heavy floors on springs, under wind and shaken ground, and its rooms in a flood. Kilograms,
/// metres, newtons and seconds, but for the frame, which is in millimetres.

import { axesOf, nodeIndex, place, type FrameModel } from './model';
import { jacobi } from './modes';
import { solveFrame } from './solve';
import { invSmall } from './member';

const AIR = 1.25; // kg/m³

// ---- wind

export interface WindStorey {
  z: number; // above the ground
  h: number; // of facade that it takes
  width: number;
}

/**
 * The shear and moment of a storey sum the forces from the top down to it, and the moment is taken
 * about the ground, not about that storey.
 */
export type WindRun = { ok: true; storeys: (Pick<WindStorey, 'z' | 'h'> & { V: number; q: number; force: number; shear: number; moment: number })[]; base: { shear: number; moment: number }; floors: number[] } | { ok: false; reason: 'nowind' };

/**
 * Storeys must come lowest first, since the sums run from the last one down. The floor forces keep
 * that order, which is also the one that staticSway reads.
 */
export function windRun({ V10, alpha = 0.143, G = 1.2, cpWind = 0.8, cpLee = 0.5, storeys, rho = AIR }: { V10: number; alpha?: number; G?: number; cpWind?: number; cpLee?: number; storeys: readonly WindStorey[]; rho?: number }): WindRun {
  // Written as a negated comparison so that NaN is turned away along with zero and negative
  // speeds.
  if (!(V10 > 0) || !storeys.length) return { ok: false, reason: 'nowind' };
  const rows = storeys.map(({ z, h, width }) => {
    // The power law starts from the speed at 10 m and is held constant below 5 m: with V10 = 30 a
    // storey at 2 m gets 30 · 0.5^0.143 ≈ 27.2 m/s.
    const V = V10 * (Math.max(z, 5) / 10) ** alpha;
    const q = 0.5 * rho * V * V;
    // Pressure in front and suction behind push the same way, so cpLee is given as a positive
    // number and added.
    return { z, h, V, q, force: q * G * (cpWind + cpLee) * width * h, shear: 0, moment: 0 };
  });
  let [shear, moment] = [0, 0];
  // The copy is reversed but its row objects are shared, so the sums land in rows. Forces of 10 at
  // 3 m and 20 at 6 m give the top row 20 and 120, the lower one 30 and 150.
  for (const row of [...rows].reverse()) {
    shear += row.force;
    moment += row.force * row.z;
    Object.assign(row, { shear, moment });
  }
  return { ok: true, storeys: rows, base: { shear, moment }, floors: rows.map(({ force }) => force) };
}

// ---- the storey model

export interface StoreyMode {
  omega: number;
  period: number;
  shape: number[]; // 1 at the top
  /**
   * Share of the ground's acceleration that drives this mode. It depends on the shape being 1 at
   * the top.
   */
  gamma: number;
  effMass: number;
}

export interface StoreyModel {
  ok: true;
  n: number;
  m: number[];
  /**
   * With a full matrix these are figures read out of K, which alone then describes the stiffness.
   */
  k: number[]; // to the floor below, or the ground
  K: number[][];
  modes: StoreyMode[]; // the slowest first
  totalMass: number;
  full: boolean; // from a whole matrix, not from springs
}
export interface BadBuilding {
  ok: false;
  reason: 'badbuilding' | 'noframe';
}

export function shearBuilding(m: readonly number[], k: readonly number[]): StoreyModel | BadBuilding {
  // Needs one spring for each mass, all above zero. The comparison is negated so that NaN fails
  // too.
  if (!m.length || k.length !== m.length || [...m, ...k].some((each) => !(each > 0))) return { ok: false, reason: 'badbuilding' };
  const K = m.map(() => m.map(() => 0));
  k.forEach((each, i) => {
    // Spring i pulls on floor i and on the floor below, hence two diagonal entries and two
    // negative couplings. Spring 0 stands on the ground and adds to its own diagonal alone.
    // Springs [1, 1] give [[2, −1], [−1, 1]].
    K[i][i] += each;
    if (!i) return;
    K[i - 1][i - 1] += each;
    K[i - 1][i] -= each;
    K[i][i - 1] -= each;
  });
  return buildingFromK(m, K, k);
}

export function buildingFromK(m: readonly number[], K: readonly (readonly number[])[], k: readonly number[] | null = null): StoreyModel {
  // Dividing by the roots of both masses turns K·x = ω²·M·x into an ordinary symmetric
  // eigenproblem, whose values are ω². Masses must therefore be above zero.
  const { values, vectors } = jacobi(K.map((row, i) => row.map((value, j) => value / Math.sqrt(m[i] * m[j]))));
  const modes = values.map((value, at): StoreyMode => {
    // Undoes the scaling by mass, so that the entries are movements of the floors again.
    const raw = vectors[at].map((each, i) => each / Math.sqrt(m[i]));
    // A mode in which the top stands exactly still cannot be scaled to 1 there and keeps its own
    // size.
    const top = raw[raw.length - 1] || 1;
    const shape = raw.map((each) => each / top);
    // Rounding can push a value near zero slightly below it, and the root would be NaN. Such a
    // mode gets an infinite period.
    const omega = Math.sqrt(Math.max(0, value));
    const L = shape.reduce((sum, each, i) => sum + m[i] * each, 0);
    const M = shape.reduce((sum, each, i) => sum + m[i] * each * each, 0);
    // The scale of the shape cancels in L² / M but not in L / M, so effMass is the same however
    // the mode is scaled.
    return { omega, period: omega > 0 ? (2 * Math.PI) / omega : Infinity, shape, gamma: L / M, effMass: (L * L) / M };
  });
  // Without given springs, k[0] is the sum of the lowest row and the others are the negated
  // couplings to the floor below. For a plain stack this returns the springs: [[2, −1], [−1, 1]]
  // gives 1 and 1.
  return {
    ok: true, n: m.length, m: [...m], K: K.map((row) => [...row]), modes, totalMass: m.reduce((a, b) => a + b, 0), full: !k,
    k: k ? [...k] : K.map((row, i) => (i ? -row[i - 1] : row.reduce((a, b) => a + b, 0))),
  };
}

/// How far each storey moves against the one below under forces on the floors.
export function staticSway({ K }: StoreyModel, forces: readonly number[]): { u: number[]; drift: number[] } {
  const F = solveInverse(K);
  // The inverse of K gives the movement of each floor for a unit force on each other. A singular K
  // holds nothing, so the sway is infinite.
  const u = F ? F.map((row) => row.reduce((sum, each, j) => sum + each * forces[j], 0)) : forces.map(() => Infinity);
  // The ground does not move, so the lowest drift is the whole sway: u = [2, 3] gives [2, 1].
  return { u, drift: u.map((each, i) => each - (u[i - 1] ?? 0)) };
}

/// Null when it is singular.
export function solveInverse(matrix: readonly (readonly number[])[]): number[][] | null {
  const n = matrix.length;
  const found = invSmall(matrix.flat(), n);
  return found && Array.from({ length: n }, (_, r) => Array.from(found.subarray(r * n, (r + 1) * n)));
}

// ---- shaken ground

/// The same numbers for the same seed (Mulberry32).
function randomFrom(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let t = Math.imul(state ^ (state >>> 15), state | 1);
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61);
    return ((t ^ (t >>> 14)) >>> 0) / 4_294_967_296;
  };
}

export function groundMotion({ kind = 'ricker', pga = 2, duration = 20, dt = 0.01, f = 1.5, seed = 1 } = {}): Float64Array {
  // The small addition keeps a quotient that rounds to just under a whole number from losing a
  // step. The 1 counts the sample at time zero.
  const n = Math.floor(duration / dt + 1e-9) + 1;
  const a = new Float64Array(n);
  if (kind === 'ricker') {
    for (let i = 0; i < n; i++) {
      // The pulse is centred at 1.5 / f, early enough to hold it whole: at time zero it is about
      // 1e-8 of its peak.
      const x = Math.PI * f * (i * dt - 1.5 / f);
      a[i] = (1 - 2 * x * x) * Math.exp(-x * x);
    }
  } else {
    const random = randomFrom(seed);
    // Box–Muller: two even random numbers make one normal one. random() can return 0 but not 1, so
    // 1 − random() keeps the logarithm finite.
    const gauss = () => Math.sqrt(-2 * Math.log(1 - random())) * Math.cos(2 * Math.PI * random());
    const [wg, zg] = [2 * Math.PI * f, 0.6];
    // The envelope grows until 15 % of the duration, stays at one until 60 % and falls to zero at
    // the end: 3 s and 12 s of 20 s.
    const [rise, fall] = [0.15 * duration, 0.6 * duration];
    let [x, v] = [0, 0];
    for (let i = 0; i < n; i++) {
      // White noise drives a damped oscillator, which favours shaking near f. The position is
      // stepped with the new speed, so these two lines must keep their order.
      v += (2 * wg * gauss() - 2 * zg * wg * v - wg * wg * x) * dt;
      x += v * dt;
      const t = i * dt;
      a[i] = -(2 * zg * wg * v + wg * wg * x) * (t < rise ? t / rise : t < fall ? 1 : Math.max(0, 1 - (t - fall) / (duration - fall)));
    }
  }
  const peak = a.reduce((most, each) => Math.max(most, Math.abs(each)), 0);
  // Scales the record so that its largest value, up or down, is pga. An all-zero record is
  // returned as it is, since dividing would make it NaN.
  return peak > 0 ? a.map((each) => (each * pga) / peak) : a;
}

export interface QuakeRun {
  dt: number;
  u: Float64Array[]; // of each floor against the ground
  peak: { u: number[]; drift: number[] };
  shear: number; // largest at the base
}

/// All modes with the same damping, step by step (Newmark, constant acceleration).
export function quakeRun({ modes, n, k }: StoreyModel, a: Float64Array, dt: number, zeta: number): QuakeRun {
  const u = Array.from({ length: n }, () => new Float64Array(a.length));
  for (const { omega, gamma, shape } of modes) {
    // The mass starts at rest, so its first acceleration comes from the ground alone.
    let [x, v, acc] = [0, 0, -gamma * a[0]];
    const stiff = 4 / dt ** 2 + (4 * zeta * omega) / dt + omega ** 2;
    for (let i = 1; i < a.length; i++) {
      // Solves x″ + 2ζω·x′ + ω²·x = −gamma · a for the end of the step, from position, speed and
      // acceleration at its start.
      const next = (-gamma * a[i] + x * (4 / dt ** 2 + (4 * zeta * omega) / dt) + v * (4 / dt + 2 * zeta * omega) + acc) / stiff;
      const speed = (2 * (next - x)) / dt - v;
      // Still needs the old x and v, which is why the new speed waits in its own variable until
      // the next line.
      acc = (4 * (next - x)) / dt ** 2 - (4 * v) / dt - acc;
      [x, v] = [next, speed];
      for (let floor = 0; floor < n; floor++) u[floor][i] += shape[floor] * x;
    }
  }
  // Peaks are taken once all modes are summed, because modes reach their own peaks at different
  // times and adding those would overstate the result.
  const most = (value: (i: number) => number) => a.reduce((largest, _, i) => Math.max(largest, Math.abs(value(i))), 0);
  return {
    dt, u, shear: most((i) => k[0] * u[0][i]),
    peak: { u: u.map((each) => most((i) => each[i])), drift: u.map((each, floor) => most((i) => each[i] - (floor ? u[floor - 1][i] : 0))) },
  };
}

// ---- from an analysed frame

export interface FrameFloors {
  floors: { z: number; nodes: number[] }[];
  base: number;
  notes: { key: string; z: number }[];
}

type Frame = Pick<FrameModel, 'nodes' | 'members' | 'sections' | 'materials'>;

/**
 * Given levels replace the clusters found from the nodes. Either way the lowest level becomes the
 * base and is not a floor.
 */
export function frameFloors({ nodes }: Pick<FrameModel, 'nodes'>, { levels = null, tol = 150 }: { levels?: readonly number[] | null; tol?: number } = {}): FrameFloors {
  if (!nodes.length) return { floors: [], base: 0, notes: [] };
  const clusters: number[][] = [];
  for (const z of nodes.map((node) => node.z).sort((a, b) => a - b)) {
    const last = clusters.at(-1);
    // Compares with the last height in the cluster, not the first, so small steps chain: 0, 100
    // and 200 form one cluster at a tolerance of 150.
    if (last && z - last[last.length - 1] <= tol) last.push(z);
    else clusters.push([z]);
  }
  const [base, ...others] = levels?.length ? [...levels].sort((a, b) => a - b) : clusters.map((own) => own.reduce((a, b) => a + b, 0) / own.length);
  const found: FrameFloors = { floors: [], base, notes: [] };
  for (const z of others) {
    // Nodes are gathered anew around the level, by their index in the frame's list, which the mass
    // and push steps rely on.
    const own = nodes.flatMap((node, at) => (Math.abs(node.z - z) <= tol ? [at] : []));
    if (own.length > 1) found.floors.push({ z, nodes: own });
    else found.notes.push({ key: 'hazard.lone', z: Math.round(z) });
  }
  return found;
}

export function frameMasses({ nodes, members, sections, materials }: Frame, floors: FrameFloors['floors'], { addKgM2 = 0, tol = 150 } = {}): { m: number[]; area: number[]; self: number[] } {
  const idx = nodeIndex({ nodes });
  const [areas, densities] = [new Map(sections.map(({ id, A }) => [id, A])), new Map(materials.map(({ id, rho }) => [id, rho]))];
  const self = floors.map(() => 0);
  const floorAt = (z: number) => {
    // On a tie the earlier floor wins. Beyond the tolerance the answer is −1, so the half of a
    // column that ends at the base loads no floor.
    const nearest = floors.reduce((best, floor, at) => (best < 0 || Math.abs(floor.z - z) < Math.abs(floors[best].z - z) ? at : best), -1);
    return nearest >= 0 && Math.abs(floors[nearest].z - z) <= tol ? nearest : -1;
  };
  for (const { i, j, section, material } of members) {
    const [a, b, A, rho] = [idx.get(i), idx.get(j), areas.get(section), densities.get(material)];
    if (a === undefined || b === undefined || A === undefined || rho === undefined) continue;
    // mm² · mm · kg/m³ · 1e-9 gives kilograms: 1e4 · 3000 · 7850 · 1e-9 = 235.5, of which each end
    // takes 117.75.
    const half = (rho * A * axesOf(place(nodes[a]), place(nodes[b])).L * 1e-9) / 2;
    for (const at of [floorAt(nodes[a].z), floorAt(nodes[b].z)]) if (at >= 0) self[at] += half;
  }
  const area = floors.map(({ nodes: own }) => {
    // The floor area is the box around its nodes in plan. A frame in a single plane has no width
    // across it, so its area is zero and addKgM2 adds nothing.
    const wide = (axis: 'x' | 'y') => (Math.max(...own.map((at) => nodes[at][axis])) - Math.min(...own.map((at) => nodes[at][axis]))) / 1000;
    return wide('x') * wide('y');
  });
  // At least 1 kg, because buildingFromK divides by the root of each mass.
  return { m: self.map((own, at) => Math.max(1, own + area[at] * addKgM2)), area, self };
}

export type FrameBuilding = StoreyModel & { floors: { z: number; h: number; nodes: number; mass: number; area: number }[]; notes: FrameFloors['notes']; base: number };

/// Pushes each floor as a stiff plate and reads how far all go.
export function frameBuilding(frame: FrameModel, { dir = 'x', addKgM2 = 500, levels = null, tol = 150 }: { dir?: 'x' | 'y'; addKgM2?: number; levels?: readonly number[] | null; tol?: number } = {}): FrameBuilding | BadBuilding {
  const { floors, base, notes } = frameFloors(frame, { levels, tol });
  if (!floors.length) return { ok: false, reason: 'noframe' };
  const axis = dir === 'x' ? 0 : 1;
  const name = (at: number) => frame.nodes[at].id;
  // One case for each floor, with 1000 N shared evenly among its nodes. The frame's own cases and
  // combos are replaced, so nothing else moves it. Millimetres per 1000 N, divided by 1e6, are
  // metres per newton.
  const push = { ...frame, diaphragms: floors.map(({ nodes }, at) => ({ id: `${at}`, nodes: nodes.map(name) })), combos: [], cases: floors.map(({ nodes }, at) => ({ id: `${at}`, name: '', kind: 'push', selfWeight: 0, loads: nodes.map((node) => ({ type: 'node' as const, node: name(node), F: [0, 1].map((k) => (k === axis ? 1000 / nodes.length : 0)).concat(0, 0, 0, 0) })) })) };
  const sol = solveFrame(push);
  if (!sol.ok) return { ok: false, reason: 'noframe' };
  // metres for a newton
  const F = floors.map(({ nodes }) => floors.map((_, at) => nodes.reduce((sum, node) => sum + sol.results[`case:${at}`].u[6 * node + axis], 0) / nodes.length / 1e6));
  // Averaging with the transpose removes the small asymmetry left by rounding, as the eigenvalue
  // step needs a symmetric matrix. The inverse of these movements is the stiffness.
  const K = solveInverse(F.map((row, i) => row.map((value, j) => (value + F[j][i]) / 2)));
  if (!K) return { ok: false, reason: 'noframe' };
  const { m, area } = frameMasses(frame, floors, { addKgM2, tol });
  return { ...buildingFromK(m, K), floors: floors.map(({ z, nodes }, at) => ({ z, h: (z - (floors[at - 1]?.z ?? base)) / 1000, nodes: nodes.length, mass: m[at], area: area[at] })), notes, base };
}

// ---- water

export interface FloodRoom {
  name: string;
  floor: number; // m above ±0
  area: number; // m²
}
/// A closed door lets water through at its edges.
export interface FloodDoor {
  rooms: readonly [number, number]; // −1: outside
  sill: number; // m above ±0
  width: number;
}
export interface FloodRun {
  dt: number; // s
  outside: Float64Array; // height of the water
  /**
   * Depths count from the room's own floor. wetAfter is null for a room that never holds more than
   * 1 cm.
   */
  rooms: { name: string; maxDepth: number; wetAfter: number | null; depth: Float64Array }[]; // s
}

const LEAK = 0.02; // of a door's width that stays open
const FLOW = 0.6;
const STEP = 5; // s
/**
 * Must stay a multiple of STEP, or the samples would miss their slots.
 */
const KEPT = 60; // s between the heights that are kept

/// The water outside rises to its peak, stays and falls again, each in hours.
export function floodRun({ rooms, doors, peak, rise, hold, fall }: { rooms: readonly FloodRoom[]; doors: readonly FloodDoor[]; peak: number; rise: number; hold: number; fall: number }): FloodRun {
  const [up, still, down] = [rise, hold, fall].map((hours) => Math.max(0, hours) * 3600);
  // However long the flood is asked to last, the run ends after 14 days.
  const whole = Math.min(up + still + down, 14 * 86_400);
  const steps = Math.ceil(whole / STEP) + 1;
  // The order of the cases keeps zero lengths from dividing: with no rise t < up never holds, and
  // with no fall the water stays at its peak.
  const level = (t: number) => (t < up ? (peak * t) / up : t < up + still ? peak : down ? peak * Math.max(0, 1 - (t - up - still) / down) : peak);
  const volume = rooms.map(() => 0);
  const surface = (room: number, t: number) => (room < 0 ? level(t) : rooms[room].floor + volume[room] / rooms[room].area);
  const kept = Math.floor(steps / (KEPT / STEP)) + 1;
  const found = rooms.map(({ name }) => ({ name, maxDepth: 0, wetAfter: null as number | null, depth: new Float64Array(kept) }));
  const outside = new Float64Array(kept);
  for (let step = 0; step < steps; step++) {
    const t = step * STEP;
    // Flows are collected first and applied after all doors, so each door sees the heights from
    // the start of the step and their order does not matter.
    const change = rooms.map(() => 0);
    for (const { rooms: [a, b], sill, width } of doors) {
      const [ha, hb] = [surface(a, t), surface(b, t)];
      // Water below the sill cannot press back, so the lower side counts as standing at least at
      // the sill.
      const [high, low] = [Math.max(ha, hb), Math.max(Math.min(ha, hb), sill)];
      if (high <= Math.max(sill, low)) continue;
      // Volume in one step through the gap. With 0.5 m outside, a dry room, sill 0 and width 1 it
      // is 0.6 · 0.02 · 0.5 · √9.81 · 5 ≈ 0.094 m³.
      let flow = FLOW * LEAK * width * (high - sill) * Math.sqrt(2 * 9.81 * (high - low)) * STEP;
      const [from, to] = ha > hb ? [a, b] : [b, a];
      // never past the height at which both stand level, and no more than stands over the sill
      if (to >= 0) flow = Math.min(flow, ((high - low) * rooms[to].area) / 2);
      if (from >= 0) flow = Math.min(flow, ((high - low) * rooms[from].area) / 2);
      // The outside has no volume of its own, so its level follows the flood whatever flows in or
      // out.
      if (from >= 0) change[from] -= flow;
      if (to >= 0) change[to] += flow;
    }
    change.forEach((by, room) => {
      // Each door limits its flow by itself, but several may drain one room in the same step, so
      // the volume is held at zero.
      volume[room] = Math.max(0, volume[room] + by);
      const depth = volume[room] / rooms[room].area;
      found[room].maxDepth = Math.max(found[room].maxDepth, depth);
      // Keeps the first time over 1 cm; later steps do not overwrite it.
      if (depth > 0.01) found[room].wetAfter ??= t;
      if (t % KEPT === 0) found[room].depth[t / KEPT] = depth;
    });
    if (t % KEPT === 0) outside[t / KEPT] = level(t);
  }
  return { dt: KEPT, outside, rooms: found };
}
