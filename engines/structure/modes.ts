/// Natural vibrations: the lowest modes of K·φ = ω²·M·φ by subspace iteration on the factor of K, so that movements
/// without mass do no harm. Members are cut into pieces first, since one that swings between its ends has its own modes.

import { expanded, reduced, type Equations } from './equations';
import { equivalentLoads } from './member';
import { place, type FrameModel, type FrameNode, type Load, type Member, type Vec3 } from './model';
import { G_ACC, loadSet, prepare, factored, toGlobal, turned, type SolveError, Fault } from './solve';
import { backSolve } from './sparse';
import { expandTotals } from './totals';

export interface ModeRow {
  /**
   * Place among the modes found, from 1; one that is skipped for its value leaves a gap.
   */
  n: number;
  hz: number;
  period: number; // s
  mass: Vec3; // effective modal mass along X, Y and Z, t
}

export interface Mode {
  members: Vec3[][]; // of each member: how its stations move, from end i to end j
  nodes: Vec3[]; // of each node of the model
}

/// A mode with all that follows from how far it swings.
export interface Swing {
  omega: number; // rad/s
  /**
   * Since each mode is scaled to a modal mass of 1, the square of this is the effective mass in
   * its row.
   */
  gamma: Vec3; // how much shaking along X, Y and Z sets it going
  u: Float64Array; // six movements for each node of the model
  /**
   * In each member's own axes: six at end i from its first piece, then six at end j from its last.
   */
  ends: Float64Array; // twelve forces for each member
}

export type ModalAnswer =
  | { ok: true; rows: ModeRow[]; total: Vec3; modes: Mode[]; swings: Swing[]; dofs: number }
  | { ok: false; error: SolveError };

export interface ModalOptions {
  n?: number;
  masses?: readonly { case: string; f: number }[]; // whose loads swing along, beside the members themselves
}

/**
 * A 12 × 12 matrix in the model's axes, row by row, with the places of its rows among all
 * movements.
 */
interface MassPart {
  dofs: ArrayLike<number>;
  m: Float64Array;
}

export function modal(model: FrameModel, options: ModalOptions = {}): ModalAnswer {
  const steps = findingModes(model, options);
  let step = steps.next();
  // The yielded progress is dropped; only the last step, the one that is done, carries the answer.
  while (!step.done) step = steps.next();
  return step.value;
}

/// The same in steps; each tells how far it is, from 0 to 1.
export function* findingModes(given: FrameModel, { n = 6, masses = [] }: ModalOptions = {}): Generator<number, ModalAnswer> {
  try {
    // Totals are shared out first: the cutting moves only line and point loads to the pieces, and
    // a total would still name members that no longer exist.
    const { model, stations } = refined(expandTotals(given));
    const frame = prepare(model);
    const { prep, equations, dofs } = frame;
    const { panels } = yield* factored(frame, frame.stiff.map(({ k }) => k), 0, 0.4);
    // Members swing in their own axes, so each mass matrix is turned to the model's before the
    // parts are added up.
    const parts: MassPart[] = prep.mem.map(({ A, Iy, Iz, rho, ax }, at) => ({ dofs: dofs[at], m: toGlobal(beamMass(rho, A, Iy + Iz, ax.L), ax) }));
    const lumps = new Float64Array(6 * prep.nn);
    // A quarter of the plate to each corner. The factor 1e-12 turns kg/m³ into t/mm³, so that with
    // N and mm the frequencies come out in rad/s.
    prep.plates.forEach(({ nodes, t, rho, share, ax }) => nodes.forEach((node) => addMass(lumps, node, (rho * 1e-12 * t * ax.area * share) / 4)));
    addLoads(lumps, frame, masses);
    const M = massOf(equations, parts, lumps);

    // More vectors than wanted make the wanted ones settle sooner: 6 modes use 14, 10 modes use
    // 20. There can't be more than there are equations.
    const size = Math.min(equations.order.n, Math.max(2 * n, n + 8));
    const found = yield* subspace(equations.order.n, size, Math.min(n, size), M, (x) => backSolve(equations.order, panels, x));
    // a unit movement of the ground along each axis
    const unit = [0, 1, 2].map((axis) => Float64Array.from({ length: 6 * prep.nn }, (_, dof) => (dof % 6 === axis && !equations.held[dof] ? 1 : 0)));
    const ways = unit.map((r) => withMass(parts, lumps, r));
    // All mass that can move along each axis, against which the effective masses of the rows can
    // be measured.
    const total = ways.map((Mr, axis) => dot(Mr, unit[axis])) as unknown as Vec3;
    const rows: ModeRow[] = [];
    const modes: Mode[] = [];
    const swings: Swing[] = [];
    const own = given.nodes.map(({ id }) => prep.idx.get(id)!);
    // the first and the last piece of each member
    let first = 0;
    // Relies on the pieces following each other in the order of the members. With 7 stations each,
    // the first member has pieces 0 to 5 and the second 6 to 11.
    const tips = stations.map((list) => {
      const from = first;
      first += list.length - 1;
      return [from, first - 1];
    });
    found.forEach(({ value, vector }, at) => {
      // A value of zero or below, or one that isn't finite, has no frequency.
      if (!(value > 0) || !Number.isFinite(value)) return;
      const omega = Math.sqrt(value);
      const u = expanded(equations, vector);
      // The squared product is the effective mass only because the vector arrives with a modal
      // mass of 1.
      rows.push({ n: at + 1, hz: omega / (2 * Math.PI), period: (2 * Math.PI) / omega, mass: ways.map((Mr) => dot(Mr, u) ** 2) as unknown as Vec3 });
      const move = (node: number): Vec3 => [u[6 * node], u[6 * node + 1], u[6 * node + 2]];
      const endsOf = (piece: number) => {
        // The stiffness of a piece is multiplied in its own axes, so the twelve end movements are
        // turned there first.
        const local = turned(Float64Array.from(dofs[piece], (dof) => u[dof]), prep.mem[piece].ax);
        const { k } = frame.stiff[piece];
        return Float64Array.from({ length: 12 }, (_, r) => local.reduce((sum, value, c) => sum + k[r * 12 + c] * value, 0));
      };
      const ends = new Float64Array(12 * tips.length);
      tips.forEach(([from, to], member) => {
        ends.set(endsOf(from).subarray(0, 6), 12 * member);
        ends.set(endsOf(to).subarray(6), 12 * member + 6);
      });
      // Only the nodes the caller gave are handed back; those added by the cutting show up in the
      // stations of the modes.
      swings.push({ omega, gamma: ways.map((Mr) => dot(Mr, u)) as unknown as Vec3, u: Float64Array.from({ length: 6 * own.length }, (_, dof) => u[6 * own[Math.floor(dof / 6)] + (dof % 6)]), ends });
      modes.push({ members: stations.map((list) => list.map((id) => move(prep.idx.get(id)!))), nodes: given.nodes.map(({ id }) => move(prep.idx.get(id)!)) });
    });
    return { ok: true, rows, total, modes, swings, dofs: equations.order.n };
  } catch (error) {
    // A Fault already carries its answer; whatever else is thrown is reported as internal, so the
    // caller gets no exception.
    if (error instanceof Fault) return { ok: false, error: error.error };
    return { ok: false, error: { code: 'internal', message: error instanceof Error ? error.message : String(error) } };
  }
}

const dot = (a: ArrayLike<number>, b: ArrayLike<number>): number => {
  let sum = 0;
  for (let at = 0; at < a.length; at++) sum += a[at] * b[at];
  return sum;
};

// ---- masses, in tonnes

/// Consistent with the way a member bends; without the turning of its own section about its bending axes.
export function beamMass(rho: number, A: number, Ip: number, L: number): Float64Array {
  const m = new Float64Array(144);
  const r = rho * 1e-12;
  const put = (p: number, q: number, value: number) => {
    m[p * 12 + q] = value;
    m[q * 12 + p] = value;
  };
  // Stretching and twisting run straight from end to end: a third of the whole at each end and a
  // sixth for each coupling, which add up to the whole.
  for (const [at, whole] of [[0, r * A * L], [3, r * Ip * L]]) {
    put(at, at, whole / 3);
    put(at + 6, at + 6, whole / 3);
    put(at, at + 6, whole / 6);
  }
  // From the cubic bending shape. The entries for plain movement, 156 + 54 + 54 + 156, make 420,
  // so a sideways shift moves exactly the member's mass.
  const rows = [[156, 22 * L, 54, -13 * L], [22 * L, 4 * L * L, 13 * L, -3 * L * L], [54, 13 * L, 156, -22 * L], [-13 * L, -3 * L * L, -22 * L, 4 * L * L]];
  // The two bending planes. Turning about y tips the member towards −z, so in the second plane the
  // terms that couple a movement with a turn change sign; p + q is odd for just those.
  for (const [list, sign] of [[[1, 5, 7, 11], 1], [[2, 4, 8, 10], -1]] as const) {
    for (let p = 0; p < 4; p++) for (let q = 0; q < 4; q++) m[list[p] * 12 + list[q]] = ((r * A * L) / 420) * rows[p][q] * ((p + q) % 2 ? sign : 1);
  }
  return m;
}

function addMass(lumps: Float64Array, node: number, mass: number): void {
  // Movements only, no turning, so nodes can have turns without mass.
  for (let k = 0; k < 3; k++) lumps[6 * node + k] += mass;
}

/// What presses down has mass.
function addLoads(lumps: Float64Array, frame: ReturnType<typeof prepare>, masses: NonNullable<ModalOptions['masses']>): void {
  const { prep } = frame;
  const entries = masses.flatMap(({ case: id, f }) => {
    const found = prep.model.cases.find((each) => each.id === id);
    // A case that isn't found or has no positive factor adds nothing.
    return found && f > 0 ? [{ c: { ...found, selfWeight: 0 }, f }] : []; // the members swing by themselves
  });
  if (!entries.length) return;
  const down = pressing(frame, entries);
  // N over mm/s² gives tonnes: at about 9.81 m/s², 9810 N is 1 t. Where the loads lift more than
  // they press, no mass is taken away.
  for (let node = 0; node < prep.nn; node++) if (down[node] > 0) addMass(lumps, node, down[node] / (G_ACC * 1000));
}

/// How hard load cases press each node down, N.
export function pressing({ prep }: ReturnType<typeof prepare>, entries: Parameters<typeof loadSet>[1]): Float64Array {
  const { nodeF, memLoads, plateP } = loadSet(prep, entries);
  const down = new Float64Array(prep.nn);
  // Z is up, so a force that presses down is negative and the sign is turned.
  for (let node = 0; node < prep.nn; node++) down[node] -= nodeF[6 * node + 2];
  memLoads.forEach((list, at) => {
    const { i, j, ax } = prep.mem[at];
    const ends = new Float64Array(12);
    for (const piece of list) equivalentLoads(piece, ax.L, ends);
    // Turned to the model's axes, where 2 and 8 are the upright forces at the two ends. The end
    // moments play no part.
    const global = turned(ends, ax, true);
    down[i] -= global[2];
    down[j] -= global[8];
  });
  prep.plates.forEach(({ nodes, ax, share }, at) => nodes.forEach((node) => (down[node] -= (plateP[at][2] * ax.area * share) / 4)));
  return down;
}

/**
 * M·u without ever putting the whole matrix together: first the lumps, which stand on the
 * diagonal, then each member's part on top, as members share nodes.
 */
function withMass(parts: readonly MassPart[], lumps: Float64Array, u: Float64Array): Float64Array {
  const out = new Float64Array(u.length);
  for (let dof = 0; dof < u.length; dof++) out[dof] = lumps[dof] * u[dof];
  for (const { dofs, m } of parts) {
    for (let r = 0; r < 12; r++) {
      let sum = 0;
      for (let c = 0; c < 12; c++) sum += m[r * 12 + c] * u[dofs[c]];
      out[dofs[r]] += sum;
    }
  }
  return out;
}

/**
 * The iteration knows only the free equations, so a vector is spread to all movements, multiplied,
 * and gathered again.
 */
const massOf = (equations: Equations, parts: readonly MassPart[], lumps: Float64Array) => (x: Float64Array): Float64Array => reduced(equations, withMass(parts, lumps, expanded(equations, x)));

// ---- the modes

const ROUNDS = 60;
/**
 * Largest change of a value between two rounds, relative to the value itself.
 */
const SETTLED = 1e-8;

function* subspace(n: number, size: number, wanted: number, M: (x: Float64Array) => Float64Array, solve: (x: Float64Array) => Float64Array): Generator<number, { value: number; vector: Float64Array }[]> {
  let seed = 12_345; // the same start each time
  // The products stay far below 2^53, so the remainder is exact and the sequence is the same on
  // each machine.
  const random = () => (seed = (seed * 16_807) % 2_147_483_647) / 2_147_483_647 - 0.5;
  // The first vector is nearly even, the others are scattered about zero, so that together they
  // hold something of each low mode.
  let X = Array.from({ length: size }, (_, k) => Float64Array.from({ length: n }, () => (k ? random() : 1 + 0.01 * random())));
  let before: number[] = [];
  let values: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const MX = X.map(M);
    const Y: Float64Array[] = [];
    for (const each of MX) {
      // The solver gets a copy, because MX is needed unchanged for K below.
      Y.push(solve(Float64Array.from(each)));
      // Counts on about 15 rounds and stops short of 1 if it takes more.
      yield 0.4 + 0.6 * Math.min(0.99, (round + Y.length / size) / 15);
    }
    const MY = Y.map(M);
    // Yᵀ·K·Y = Yᵀ·M·X
    const K = Y.map((y) => MX.map((mx) => dot(y, mx)));
    const m = Y.map((y) => MY.map((my) => dot(y, my)));
    const { values: found, vectors } = generalEigen(K, m);
    values = found;
    // The small problem tells how to mix the solved vectors; the mixtures start the next round.
    // There may be fewer than before when directions without mass fell away.
    X = vectors.map((q) => {
      const x = new Float64Array(n);
      q.forEach((by, k) => {
        if (by) for (let at = 0; at < n; at++) x[at] += by * Y[k][at];
      });
      return x;
    });
    // Only the wanted values have to settle; the extra ones are there to help and may still drift.
    if (before.length && values.slice(0, wanted).every((value, k) => Math.abs(value - before[k]) <= SETTLED * Math.abs(value))) break;
    before = values;
  }
  return values.slice(0, wanted).map((value, k) => {
    // Scales to a modal mass of 1, on which the effective masses and gamma rest. The 1 stands in
    // where a vector has no mass.
    const scale = 1 / Math.sqrt(dot(X[k], M(X[k])) || 1);
    return { value, vector: X[k].map((each) => each * scale) };
  });
}

/// Small dense pairs K·q = λ·M·q, the least value first. Directions without mass fall away.
function generalEigen(K: readonly number[][], M: readonly number[][]): { values: number[]; vectors: number[][] } {
  const n = K.length;
  // Brings the diagonal of M to 1, so that large and small entries can be judged by one limit; the
  // floor keeps a massless row from dividing by zero.
  const scale = M.map((row, k) => 1 / Math.sqrt(Math.max(row[k], 1e-300)));
  const scaled = (A: readonly number[][]) => A.map((row, r) => row.map((value, c) => ((value + A[c][r]) / 2) * scale[r] * scale[c]));
  const mass = jacobi(scaled(M));
  // The values rise, so the last is the largest; directions with less than 1e-12 of it would blow
  // up in the division below.
  const kept = mass.values.flatMap((value, k) => (value > 1e-12 * mass.values[n - 1] ? [k] : []));
  // These columns turn M into the unit matrix, which leaves an ordinary symmetric problem for K.
  const W = kept.map((k) => mass.vectors[k].map((value, r) => (value * scale[r]) / Math.sqrt(mass.values[k])));
  const inner = W.map((a) => W.map((b) => a.reduce((sum, va, r) => sum + va * K[r].reduce((row, value, c) => row + value * b[c], 0), 0)));
  const { values, vectors } = jacobi(inner);
  return { values, vectors: vectors.map((q) => Array.from({ length: n }, (_, r) => q.reduce((sum, by, k) => sum + by * W[k][r], 0))) };
}

/// Eigenvalues of a symmetric matrix, rising, with their vectors (cyclic Jacobi).
export function jacobi(given: readonly number[][]): { values: number[]; vectors: number[][] } {
  const n = given.length;
  // A copy made even across the diagonal, so the caller's matrix stays as it was.
  const a = given.map((row, r) => row.map((value, c) => (value + given[c][r]) / 2));
  const V = a.map((_, r) => a.map((__, c): number => (r === c ? 1 : 0)));
  for (let sweep = 0; sweep < 60; sweep++) {
    let off = 0;
    let all = 0;
    for (let r = 0; r < n; r++) {
      for (let c = 0; c < n; c++) {
        if (r === c) all += a[r][c] ** 2;
        else off += a[r][c] ** 2;
      }
    }
    // `all` holds the squares on the diagonal only; the rest must shrink to about 1e-13 of it in
    // size.
    if (off <= 1e-26 * all) break;
    for (let p = 0; p < n; p++) {
      for (let q = p + 1; q < n; q++) {
        if (a[p][q] === 0) continue;
        const theta = (a[q][q] - a[p][p]) / (2 * a[p][q]);
        // The smaller of the two possible turns, at most 45 degrees. With 2 and 2 on the diagonal
        // and 1 beside it, t is 1 and the values become 1 and 3.
        const t = (theta < 0 ? -1 : 1) / (Math.abs(theta) + Math.sqrt(theta * theta + 1));
        const c = 1 / Math.sqrt(t * t + 1);
        const s = t * c;
        // Columns first, then rows: both are needed to keep the matrix symmetric and its
        // eigenvalues unchanged. V takes the columns only and so collects the vectors.
        for (let k = 0; k < n; k++) [a[k][p], a[k][q]] = [c * a[k][p] - s * a[k][q], s * a[k][p] + c * a[k][q]];
        for (let k = 0; k < n; k++) [a[p][k], a[q][k]] = [c * a[p][k] - s * a[q][k], s * a[p][k] + c * a[q][k]];
        for (let k = 0; k < n; k++) [V[k][p], V[k][q]] = [c * V[k][p] - s * V[k][q], s * V[k][p] + c * V[k][q]];
      }
    }
  }
  const order = a.map((_, k) => k).sort((p, q) => a[p][p] - a[q][q]);
  return { values: order.map((k) => a[k][k]), vectors: order.map((k) => V.map((row) => row[k])) };
}

// ---- members in pieces

/// The same frame with its members cut into equal pieces, and the nodes along each.
function refined(model: FrameModel): { model: FrameModel; stations: string[][] } {
  const count = model.members.length;
  // Fewer pieces for larger frames keep the equations in bounds: 400 members make 2400 pieces, 401
  // make 1203.
  const pieces = count <= 400 ? 6 : count <= 1500 ? 3 : count <= 6000 ? 2 : 1;
  const at = new Map(model.nodes.map((node) => [node.id, place(node)]));
  const nodes: FrameNode[] = [...model.nodes];
  const members: Member[] = [];
  const own = new Map<string, { L: number; ids: string[] }>();
  const none = [false, false, false, false, false, false] as const;
  const stations = model.members.map((member) => {
    const [a, b] = [at.get(member.i), at.get(member.j)];
    // With an end missing there is nothing to cut; the member stays one piece, and its two
    // stations keep the count in step.
    if (!a || !b) {
      members.push(member);
      return [member.i, member.j];
    }
    const ids = [member.i, ...Array.from({ length: pieces - 1 }, (_, k) => `${member.id}~${k + 1}`), member.j];
    for (let k = 1; k < pieces; k++) nodes.push({ id: ids[k], x: a[0] + ((b[0] - a[0]) * k) / pieces, y: a[1] + ((b[1] - a[1]) * k) / pieces, z: a[2] + ((b[2] - a[2]) * k) / pieces });
    // Releases stay at the member's true ends. Repeated at each cut they would put hinges along it
    // and let it fold.
    const made = ids.slice(1).map((id, k): Member => ({
      ...member, id: `${member.id}~${k}`, i: ids[k], j: id, rel: member.rel && { i: k ? none : member.rel.i, j: k === pieces - 1 ? member.rel.j : none },
    }));
    own.set(member.id, { L: Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]), ids: made.map(({ id }) => id) });
    members.push(...made);
    return ids;
  });
  const cut = (load: Load): Load[] => {
    if (load.type !== 'udl' && load.type !== 'point') return [load];
    const { L, ids } = own.get(load.member) ?? { L: 0, ids: [] };
    const step = L / pieces;
    if (load.type === 'point') {
      // For 6000 mm in 6 pieces, a load at 2500 lands on piece 2 at 500. One right at the end
      // would fall on piece 6, so it is held to piece 5 at 1000.
      const k = Math.min(pieces - 1, Math.max(0, Math.floor(load.a / step)));
      return ids.length ? [{ ...load, member: ids[k], a: Math.min(step, load.a - k * step) }] : [];
    }
    const { a = 0, b = L, w, w2 = w } = load;
    // A load of no length would divide by zero here, so it keeps w.
    const along = (x: number) => (b > a ? w + ((w2 - w) * (x - a)) / (b - a) : w);
    return ids.flatMap((id, k): Load[] => {
      // The part of the load that lies on this piece. On the same member, 0 to 20 between 500 and
      // 2500 becomes 0 to 5, 5 to 15 and 15 to 20 on the first three pieces, with places measured
      // from each piece's start.
      const [from, to] = [Math.max(a, k * step), Math.min(b, (k + 1) * step)];
      return to - from > 1e-6 ? [{ ...load, member: id, w: along(from), w2: along(to), a: from - k * step, b: to - k * step }] : [];
    });
  };
  return { model: { ...model, nodes, members, cases: model.cases.map((each) => ({ ...each, loads: each.loads.flatMap(cut) })) }, stations };
}
