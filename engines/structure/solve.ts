/// The frame solver: every load case, the combinations of their answers, and on request a second-order analysis, in
/// which the axial force of each member changes its bending. Faults of the model are told in the answer, never thrown.

import { assemble, equationsOf, expanded, reduced, type Element, type Equations } from './equations';
import { addGeometric, condense, condensedLoads, equivalentLoads, forces, localK, pieceOn, pieces, restored, type Condensed, type Piece } from './member';
import { axesOf, nodeIndex, place, type Axes, type Direction, type FrameModel, type LoadCase, type Vec3 } from './model';
import { plateElement, plateLoads, plateResults, preparePlates, type PreparedPlate } from './plate';
import { backSolve, factoring, type Panels } from './sparse';
import { expandTotals } from './totals';

export const G_ACC = 9.80665; // m/s²
export const SEGMENTS = 4; // into which a member is cut for the second order

export interface PreparedMember {
  i: number; // nodes
  j: number;
  ax: Axes;
  A: number;
  E: number;
  Iy: number;
  Iz: number;
  G: number;
  J: number;
  rho: number;
}

/// What the results need to be read.
export interface Prepared {
  /**
   * The model after expandTotals, when it comes from solving, and not the one the caller gave.
   */
  model: FrameModel;
  nn: number;
  idx: Map<string, number>;
  P: Vec3[];
  mem: PreparedMember[];
  plates: PreparedPlate[];
  n: number; // equations
  /**
   * The limit that runaway sets on movements.
   */
  size: number; // mm, from corner to corner
}

/// A member's bent line under the second order: six movements for each station, in its own axes.
export interface Bent {
  L: number;
  st: Float64Array[];
}

export interface ResultSet {
  id: string;
  name: string;
  kind: string;
  u: Float64Array; // six for each node
  reactions: Float64Array; // what the supports exert on the frame
  ends: Float64Array; // twelve for each member: what the nodes exert on it, in its own axes
  loads: Piece[][]; // along each member
  applied: Float64Array; // all loads about the origin: Fx, Fy, Fz, Mx, My, Mz
  reacted: Float64Array;
  second?: Bent[];
  plates?: Float64Array; // eight for each plate
}

export interface SolveError {
  code: 'empty' | 'no-support' | 'no-length' | 'no-section' | 'no-material' | 'no-node' | 'release-unstable' | 'unstable' | 'buckled' | 'internal';
  message: string;
  node?: string;
  member?: string;
  dof?: number; // 0 to 5
  set?: string; // the case or combination
}

export type Solution =
  | { ok: true; results: Record<string, ResultSet>; dofs: number; prep: Prepared; secondOrder?: { segments: number } }
  | { ok: false; error: SolveError };

export interface SolveOptions {
  secondOrder?: boolean;
}

/**
 * Carries a fault of the model out of nested calls; solving catches it and turns it into an
 * answer. Code that calls prepare directly has to catch it itself.
 */
export class Fault extends Error {
  constructor(readonly error: SolveError) {
    super(error.message);
  }
}
/**
 * Returning never lets it stand after ?? or in a return, and the types then count the value as
 * present.
 */
const fault = (code: SolveError['code'], message: string, about: Partial<SolveError> = {}): never => {
  throw new Fault({ code, message, ...about });
};

export function solveFrame(model: FrameModel, options: SolveOptions = {}): Solution {
  const steps = solving(model, options);
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}

/// The same in steps; each tells how far it is, from 0 to 1.
export function* solving(given: FrameModel, { secondOrder = false }: SolveOptions = {}): Generator<number, Solution> {
  try {
    // This comes first because loadSet passes over loads of type 'total'.
    const model = expandTotals(given);
    const frame = prepare(model);
    const sets = loadSets(model);
    const results: Record<string, ResultSet> = {};
    // Progress is shared out evenly in the second order: with 3 sets the first-order work takes
    // 0.25 and each set 0.25 more. In the first order the factoring takes 0.8 and the cases share
    // the rest.
    const share = secondOrder ? 1 / (sets.length + 1) : 0.8;
    // The first-order stiffness doesn't depend on the loads, so one factoring serves all the
    // cases.
    const factor = yield* factored(frame, frame.stiff.map(({ k }) => k), 0, share);
    const cases = sets.filter(({ combo }) => !combo);
    for (let at = 0; at < cases.length; at++) {
      results[cases[at].key] = resultOf(frame, factor, frame.stiff, cases[at]);
      yield share + (1 - share) * (secondOrder ? 0 : (at + 1) / cases.length);
    }
    // Combinations are sums of case answers, so they have to wait until the cases are solved.
    for (const { key, id, name, entries, combo } of sets) {
      if (combo) results[key] = combine(frame.prep, entries.flatMap(({ c, f }) => (results[`case:${c.id}`] ? [{ R: results[`case:${c.id}`], f }] : [])), { id, name, kind: 'combo' });
    }
    if (secondOrder) {
      // Answers of the second order can't be added up, so combinations are solved anew like cases.
      // The first-order answer gives the axial forces to start from and is then replaced.
      for (let at = 0; at < sets.length; at++) results[sets[at].key] = yield* bentResult(frame, sets[at], results[sets[at].key], (at + 1) * share, share);
    }
    return { ok: true, results, dofs: frame.prep.n, prep: frame.prep, ...(secondOrder ? { secondOrder: { segments: SEGMENTS } } : {}) };
  } catch (error) {
    if (error instanceof Fault) return { ok: false, error: error.error };
    return { ok: false, error: { code: 'internal', message: error instanceof Error ? error.message : String(error) } };
  }
}

interface LoadSet {
  key: string;
  id: string;
  name: string;
  kind: string;
  combo: boolean;
  entries: { c: LoadCase; f: number }[];
}

function loadSets({ cases, combos }: FrameModel): LoadSet[] {
  // Cases and combinations may share an id; the prefix in the key keeps their results apart. A
  // factor that names an unknown case is dropped.
  const byId = new Map(cases.map((each) => [each.id, each]));
  return [
    ...cases.map((c) => ({ key: `case:${c.id}`, id: c.id, name: c.name, kind: c.kind, combo: false, entries: [{ c, f: 1 }] })),
    ...combos.map(({ id, name, factors }) => ({
      key: `combo:${id}`, id, name, kind: 'combo', combo: true,
      entries: factors.flatMap(({ case: of, f }) => (byId.has(of) ? [{ c: byId.get(of)!, f }] : [])),
    })),
  ];
}

/// A member's stiffness at its two nodes, and how its inner stations follow.
export interface Stiff extends Condensed {
  /**
   * 1 in the first order, SEGMENTS in the second; the matrix before condensing has 6 * (segments +
   * 1) rows.
   */
  segments: number;
}

export interface Frame {
  prep: Prepared;
  /**
   * First-order stiffness in each member's own axes, in the order of prep.mem; the second order
   * makes its own list and leaves this one alone.
   */
  stiff: Stiff[];
  dofs: Int32Array[]; // of each member
  plateParts: Element[];
  equations: Equations;
}

/**
 * Checks the model and builds what doesn't depend on the loads. The first fault found is thrown,
 * so those after it stay unreported.
 */
export function prepare(model: FrameModel): Frame {
  const idx = nodeIndex(model);
  const P = model.nodes.map(place);
  const sections = new Map(model.sections.map((each) => [each.id, each]));
  const materials = new Map(model.materials.map((each) => [each.id, each]));
  if (!model.members.length && !model.plates?.length) fault('empty', 'The frame has no members.');
  // A support counts if its node exists and it fixes at least one movement or has a spring stiffer
  // than zero.
  if (!model.supports.some(({ node, fix, k }) => idx.has(node) && (fix.some(Boolean) || k?.some((each) => each > 0)))) fault('no-support', 'Nothing holds the frame.');
  const stiff: Stiff[] = [];
  const mem = model.members.map((member): PreparedMember => {
    const [i, j] = [idx.get(member.i) ?? -1, idx.get(member.j) ?? -1];
    const section = sections.get(member.section);
    const material = materials.get(member.material);
    const about = { member: member.id };
    if (i < 0 || j < 0) return fault('no-node', `Member ${member.id} ends at a node that isn't there.`, about);
    if (!section) return fault('no-section', `Member ${member.id} has no section.`, about);
    if (!material) return fault('no-material', `Member ${member.id} has no material.`, about);
    const ax = axesOf(P[i], P[j], (member.roll ?? 0) + (section.roll ?? 0));
    if (ax.L < 1e-6) fault('no-length', `Member ${member.id} has no length.`, about);
    const { E, G, rho } = material;
    const { A, Iy, Iz, J } = section;
    const free = releasedOf(member.rel, 0);
    // Released movements are condensed out here, so the matrix stays 12 by 12 and the equations
    // needn't know of releases. A null from condense becomes the fault.
    const condensed = condense(localK(E, G, A, Iy, Iz, J, ax.L), free) ?? fault('release-unstable', `Member ${member.id} is let go at both ends in the same way.`, about);
    stiff.push({ ...condensed, segments: 1 });
    return { i, j, ax, A, E, Iy, Iz, G, J, rho };
  });
  // Six numbers for node i, then six for node j: nodes 2 and 5 give 12 to 17 and 30 to 35. The
  // rows of the member's matrix follow the same order.
  const dofs = mem.map(({ i, j }) => Int32Array.from({ length: 12 }, (_, k) => (k < 6 ? 6 * i + k : 6 * j + k - 6)));
  const plates = preparePlates(model, idx, P, materials);
  const plateParts = plates.map(plateElement);
  const equations = equationsOf(model, idx, P, [...dofs, ...plateParts.map((part) => part.dofs)]);
  return { prep: { model, nn: P.length, idx, P, mem, plates, n: equations.order.n, size: sizeOf(P) }, stiff, dofs, plateParts, equations };
}

function sizeOf(P: readonly Vec3[]): number {
  // The span along each axis; the diagonal of a box 3000 by 4000 by 0 is 5000.
  const span = [0, 1, 2].map((k) => P.reduce((most, p) => Math.max(most, p[k]), -Infinity) - P.reduce((least, p) => Math.min(least, p[k]), Infinity));
  return Math.hypot(...span);
}

/// Released movements of a member that is cut into pieces, the last station's counted from `end`.
const releasedOf = (rel: { i: readonly boolean[]; j: readonly boolean[] } | undefined, end: number): number[] =>
  rel ? [...rel.i.flatMap((on, k) => (on ? [k] : [])), ...rel.j.flatMap((on, k) => (on ? [(end || 6) + k] : []))] : [];

/// Turns a member's matrix into the model's axes.
export function toGlobal(k: Float64Array, { ex, ey, ez }: Pick<Axes, 'ex' | 'ey' | 'ez'>, n = 12): Float64Array {
  // The rows of R are the member's axes, so R takes model components to own ones and the result is
  // Rᵀ k R. It is worked in blocks of three, so n must be a multiple of 3: 12 here for a member.
  const R = [...ex, ...ey, ...ez];
  // First k R, then Rᵀ times that; the second loop reads whole columns of `half`, so it can't
  // start before the first has ended.
  const half = new Float64Array(n * n);
  const out = new Float64Array(n * n);
  for (let r = 0; r < n; r++) {
    for (let c = 0; c < n; c += 3) {
      const at = r * n + c;
      for (let m = 0; m < 3; m++) half[at + m] = k[at] * R[m] + k[at + 1] * R[3 + m] + k[at + 2] * R[6 + m];
    }
  }
  for (let r = 0; r < n; r += 3) {
    for (let m = 0; m < 3; m++) {
      for (let c = 0; c < n; c++) out[(r + m) * n + c] = R[m] * half[r * n + c] + R[3 + m] * half[(r + 1) * n + c] + R[6 + m] * half[(r + 2) * n + c];
    }
  }
  return out;
}

/// Movements or forces of a part's nodes, from the model's axes to its own, or back.
export function turned(v: ArrayLike<number>, { ex, ey, ez }: Pick<Axes, 'ex' | 'ey' | 'ez'>, back = false): Float64Array {
  const out = new Float64Array(v.length);
  for (let at = 0; at < v.length; at += 3) {
    const [x, y, z] = [v[at], v[at + 1], v[at + 2]];
    // Back uses the axes as columns instead of rows. For a member whose ex is [0, 0, 1], an own
    // force [5, 0, 0] becomes [0, 0, 5] in the model.
    if (back) for (let m = 0; m < 3; m++) out[at + m] = ex[m] * x + ey[m] * y + ez[m] * z;
    else [ex, ey, ez].forEach((axis, m) => (out[at + m] = axis[0] * x + axis[1] * y + axis[2] * z));
  }
  return out;
}

export interface Factor {
  panels: Panels;
  locks: ReturnType<typeof assemble>['locks'];
}

/**
 * Puts the matrices `ks`, given in the members' own axes, together with the plates and factors the
 * whole. Progress runs from `from` to `from + share`. A set id in `buckling` makes a failure read
 * as buckling rather than as a loose frame.
 */
export function* factored({ prep, dofs, plateParts, equations }: Frame, ks: readonly Float64Array[], from: number, share: number, buckling?: string): Generator<number, Factor> {
  const parts = function* (): Generator<Element> {
    // Matrices are turned as they are asked for; plate parts go in as they are, in the model's
    // axes.
    for (let at = 0; at < ks.length; at++) yield { dofs: dofs[at], k: toGlobal(ks[at], prep.mem[at].ax) };
    yield* plateParts;
  };
  const { panels, locks } = assemble(equations, parts(), prep.nn);
  const steps = factoring(equations.order, panels);
  let step = steps.next();
  while (!step.done) {
    yield from + share * step.value;
    step = steps.next();
  }
  // Zero or more is the number of the equation that failed, which loose traces back to a node or
  // floor.
  if (step.value >= 0) loose(prep, equations, step.value, buckling);
  return { panels, locks };
}

function loose({ model }: Prepared, { eq, floors }: Equations, equation: number, set?: string): never {
  const dof = eq.indexOf(equation);
  // An equation that belongs to no single node may be one of a floor's three: movement along X,
  // along Y and the turn about Z, hence 0, 1 and 5. With first = 30, equation 32 gives dof 5, and
  // no node is named.
  const floor = floors.find(({ first }) => equation >= first && equation < first + 3);
  const about = dof >= 0 ? { node: model.nodes[Math.floor(dof / 6)].id, dof: dof % 6 } : floor ? { dof: [0, 1, 5][equation - floor.first] } : {};
  if (set !== undefined) return fault('buckled', 'The frame buckles under its loads.', { ...about, set });
  return fault('unstable', 'A part of the frame can move freely.', about);
}

export interface Acting {
  nodeF: Float64Array; // six for each node
  memLoads: Piece[][];
  plateP: Vec3[]; // on each plate, N/mm² in the model's axes
  moved: Map<number, number>; // movements of supports
}

/**
 * Sums the loads of the entries, each times its factor, so a case with factor 1 and a combination
 * take the same path. Loads on unknown nodes, plates or members are passed over.
 */
export function loadSet({ model, nn, idx, mem, plates }: Prepared, entries: readonly { c: LoadCase; f: number }[]): Acting {
  const nodeF = new Float64Array(6 * nn);
  const memLoads: Piece[][] = mem.map(() => []);
  const members = new Map(model.members.map(({ id }, at) => [id, at]));
  const plateAt = new Map(plates.map(({ id }, at) => [id, at]));
  const plateP = plates.map((): [number, number, number] => [0, 0, 0]);
  const moved: Acting['moved'] = new Map();
  for (const { c, f } of entries) {
    // With rho in kg/m³ and lengths in mm, 1e-9 brings the weight to N/mm³. A density of 7850 and
    // an area of 1000 mm² give about 0.077 N/mm, put on with a minus sign because Z points up.
    const weight = c.selfWeight * f * 1e-9 * G_ACC;
    if (weight) {
      mem.forEach(({ rho, A, ax }, at) => {
        const w = -weight * rho * A;
        if (w) pieces({ type: 'udl', member: '', dir: 'Z', w }, ax, memLoads[at]);
      });
      plates.forEach(({ rho, t }, at) => (plateP[at][2] -= weight * rho * t));
    }
    for (const load of c.loads) {
      if (load.type === 'node') {
        const at = idx.get(load.node);
        if (at !== undefined) for (let k = 0; k < 6; k++) nodeF[6 * at + k] += f * (load.F[k] ?? 0);
      } else if (load.type === 'area') {
        const at = plateAt.get(load.plate);
        // The pressure is split into model components whichever axes its direction is given in, so
        // loads of different directions can be added on one plate.
        if (at !== undefined) along(load.dir, plates[at].ax).forEach((part, k) => (plateP[at][k] += f * load.p * part));
      } else if (load.type === 'settle') {
        const at = idx.get(load.node);
        const dof = 6 * (at ?? 0) + 'XYZ'.indexOf(load.dir);
        // Movements given for the same support and direction add up, each with its factor.
        if (at !== undefined) moved.set(dof, (moved.get(dof) ?? 0) + f * load.by);
      } else if (load.type !== 'total') {
        const at = members.get(load.member);
        if (at === undefined) continue;
        // An absent w2 means an even load, so it takes the value of w before scaling: w = 10 with
        // factor 1.5 gives 15 at both ends. The copy leaves the model's load unscaled for other
        // sets.
        const scaled = load.type === 'point' ? { ...load, P: load.P * f } : { ...load, w: load.w * f, w2: (load.w2 ?? load.w) * f };
        pieces(scaled, mem[at].ax, memLoads[at]);
      }
    }
  }
  return { nodeF, memLoads, plateP, moved };
}

/**
 * Small letters are the part's own axes, capitals the model's.
 */
const along = (dir: Direction, { ex, ey, ez }: Pick<Axes, 'ex' | 'ey' | 'ez'>): Vec3 => ({ x: ex, y: ey, z: ez, X: [1, 0, 0] as Vec3, Y: [0, 1, 0] as Vec3, Z: [0, 0, 1] as Vec3 })[dir];

/**
 * The last three are the moment of the force about the origin, position cross force: 10 N downward
 * at x = 1000 gives My = 10000.
 */
const addForce = (sum: Float64Array, [x, y, z]: Vec3, [fx, fy, fz]: Vec3): void => {
  sum[0] += fx;
  sum[1] += fy;
  sum[2] += fz;
  sum[3] += y * fz - z * fy;
  sum[4] += z * fx - x * fz;
  sum[5] += x * fy - y * fx;
};

/// The resultant of all loads about the origin.
export function totals({ P, mem, plates }: Prepared, { nodeF, memLoads, plateP }: Omit<Acting, 'moved'>): Float64Array {
  const sum = new Float64Array(6);
  P.forEach((at, node) => {
    addForce(sum, at, [nodeF[6 * node], nodeF[6 * node + 1], nodeF[6 * node + 2]]);
    // Moments put on a node add directly; they are the same about every point.
    for (let k = 3; k < 6; k++) sum[k] += nodeF[6 * node + k];
  });
  memLoads.forEach((list, at) => {
    const { i, ax } = mem[at];
    for (const piece of list) {
      const axis = [ax.ex, ax.ey, ax.ez][piece.comp];
      // The force acts at distance x from node i on the member's axis, along the own axis that
      // piece.comp picks.
      forces(piece, (x, force) => addForce(sum, [0, 1, 2].map((k) => P[i][k] + ax.ex[k] * x) as unknown as Vec3, [axis[0] * force, axis[1] * force, axis[2] * force]));
    }
  });
  plates.forEach((plate, at) => {
    if (plateP[at].some(Boolean)) plateLoads(plate, plateP[at]).forEach(({ node, F }) => addForce(sum, P[node], F));
  });
  return sum;
}

/**
 * Solves one set with a stiffness already factored. `stiff` must be the list that `factor` was
 * made from, or the end forces won't fit the movements. It serves both orders; `second` adds the
 * bent lines and makes a runaway read as buckling.
 */
function resultOf(frame: Frame, { panels, locks }: Factor, stiff: readonly Stiff[], { id, name, kind, entries }: LoadSet, second = false): ResultSet {
  const { prep, dofs, plateParts, equations } = frame;
  const { mem, nn, plates } = prep;
  const acting = loadSet(prep, entries);
  const { nodeF, memLoads, plateP } = acting;
  // A copy, because the reactions below need nodeF without the member and plate loads that are
  // added here.
  const load = Float64Array.from(nodeF);
  const full = mem.map(({ ax }, at) => ownLoads(memLoads[at], ax.L, stiff[at]));
  // Loads between a member's ends become forces on its two nodes, with releases and inner stations
  // already accounted for. Null marks a member without loads.
  const fixed = full.map((p, at) => (p ? ends12(stiff[at], condensedLoads(stiff[at], p)) : null));
  fixed.forEach((p, at) => {
    if (p) turned(p, mem[at].ax, true).forEach((value, k) => (load[dofs[at][k]] += value));
  });
  plates.forEach((plate, at) => {
    if (plateP[at].some(Boolean)) for (const { node, F } of plateLoads(plate, plateP[at])) for (let k = 0; k < 3; k++) load[6 * node + k] += F[k];
  });
  // This looks at the loads as given, so it comes before the pull of moved supports is added.
  loadedNothing(frame, load, id);
  // supports that move pull at what they hold; their reactions count the loads as they are given
  const settled = new Float64Array(6 * nn);
  // A movement counts where the support holds that direction; elsewhere settled stays 0.
  for (const [dof, by] of acting.moved) if (equations.held[dof]) settled[dof] = by;
  if (settled.some(Boolean)) {
    const pull = (own: Int32Array, k: Float64Array, n: number) => {
      // Known movements go to the load side, for rows that are free. A stiffness of 200 N/mm and a
      // settlement of -5 mm add 1000 N to the row.
      for (let r = 0; r < n; r++) for (let c = 0; c < n; c++) if (settled[own[c]] && !equations.held[own[r]]) load[own[r]] -= k[r * n + c] * settled[own[c]];
    };
    mem.forEach(({ ax }, at) => {
      if (dofs[at].some((dof) => settled[dof])) pull(dofs[at], toGlobal(ends12x12(stiff[at]), ax), 12);
    });
    for (const { dofs: own, k } of plateParts) if (own.some((dof) => settled[dof])) pull(own, k, 24);
  }
  const u = expanded(equations, backSolve(equations.order, panels, reduced(equations, load)));
  // The solve leaves the given movements out, so they are added before the end forces and
  // reactions are worked out from u.
  for (const [dof] of acting.moved) u[dof] += settled[dof];

  runaway(frame, u, id, second);

  const ends = new Float64Array(12 * mem.length);
  const internal = new Float64Array(6 * nn);
  const bent: Bent[] = [];
  mem.forEach(({ ax }, at) => {
    const own = turned(Float64Array.from(dofs[at], (dof) => u[dof]), ax);
    const k = ends12x12(stiff[at]);
    const force = new Float64Array(12);
    for (let r = 0; r < 12; r++) {
      // What the nodes exert is the stiffness times the movements, less the node forces that stood
      // in for the loads between the ends.
      let sum = -(fixed[at]?.[r] ?? 0);
      for (let c = 0; c < 12; c++) sum += k[r * 12 + c] * own[c];
      force[r] = sum;
    }
    ends.set(force, 12 * at);
    // Gathers what the parts ask of each node, in the model's axes; at a held movement, the
    // support has to supply what the node loads don't.
    turned(force, ax, true).forEach((value, r) => (internal[dofs[at][r]] += value));
    if (second) bent.push(bentLine(stiff[at], own, full[at], ax.L));
  });
  // without the loads that act along the members, which their ends already hold
  plateParts.forEach(({ dofs: own, k }) => {
    for (let r = 0; r < 24; r++) for (let c = 0; c < 24; c++) internal[own[r]] += k[r * 24 + c] * u[own[c]];
  });
  plates.forEach((plate, at) => {
    // The stiffness times the movements still holds the plate's own loads, so they come off here;
    // for members the subtraction was made in their end forces.
    if (plateP[at].some(Boolean)) for (const { node, F } of plateLoads(plate, plateP[at])) for (let k = 0; k < 3; k++) internal[6 * node + k] -= F[k];
  });
  const reactions = new Float64Array(6 * nn);
  for (let dof = 0; dof < 6 * nn; dof++) if (equations.held[dof]) reactions[dof] = internal[dof] - nodeF[dof];
  // A spring pushes against its movement: 1000 N/mm pressed down by 2 mm gives a reaction of 2000
  // N upward.
  for (const [dof, k] of equations.springs) reactions[dof] -= k * u[dof];
  // With members and plates emptied, totals sums the reactions as if they were node loads, about
  // the same origin as `applied`, so the two can be compared.
  const reacted = totals({ ...prep, mem: [], plates: [] }, { nodeF: reactions, memLoads: [], plateP: [] });
  const applied = totals(prep, acting);
  checkTurns(frame, locks, u, ends, applied, id);
  return { id, name, kind, u, reactions, ends, loads: memLoads, applied, reacted, ...(second ? { second: bent } : {}), ...(plates.length ? { plates: plateResults(plates, u) } : {}) };
}

/// What moves further than the frame is large holds on by a hair: the answer is no answer.
function runaway({ prep: { model, size } }: Frame, u: Float64Array, set: string, second: boolean): void {
  for (let dof = 0; dof < u.length; dof++) {
    // Written as a negation so that NaN fails too, which a plain > would let through. Turns are
    // left out, since they can't be measured against a length.
    if (dof % 6 < 3 && !(Math.abs(u[dof]) <= size)) fault(second ? 'buckled' : 'unstable', 'A part of the frame can move freely.', { node: model.nodes[Math.floor(dof / 6)].id, dof: dof % 6, set });
  }
}

/// A load on a node that nothing joins would vanish.
function loadedNothing({ prep: { model }, equations: { eq, ties, held } }: Frame, load: Float64Array, set: string): void {
  // Such a movement has no equation, isn't held and isn't tied to another, so its load would drop
  // out without a trace.
  const dof = load.findIndex((value, at) => value !== 0 && eq[at] < 0 && !held[at] && !ties.has(at));
  if (dof >= 0) fault('unstable', 'A load acts where nothing holds it.', { node: model.nodes[Math.floor(dof / 6)].id, dof: dof % 6, set });
}

/// A moment about a turn that nothing holds would vanish in the stiffness that locks it.
function checkTurns({ prep: { model } }: Frame, locks: Factor['locks'], u: Float64Array, ends: Float64Array, applied: Float64Array, set: string): void {
  if (!locks.length) return;
  // The scale for the comparison below: the applied moments or the largest end moment, whichever
  // is greater, so that rounding in a large frame isn't taken for a real moment.
  let largest = Math.abs(applied[3]) + Math.abs(applied[4]) + Math.abs(applied[5]);
  for (let at = 0; at < ends.length; at++) if (at % 6 > 2) largest = Math.max(largest, Math.abs(ends[at]));
  for (const { node, axis, k } of locks) {
    // The moment that the added stiffness takes is k times the turn about its axis. With a scale
    // of 1e6 N mm, more than 10 is a fault.
    const moment = k * (axis[0] * u[6 * node + 3] + axis[1] * u[6 * node + 4] + axis[2] * u[6 * node + 5]);
    // The axis may be askew, so the dof told is the one of its largest component: [0.1, 0, 0.99]
    // gives 5.
    if (Math.abs(moment) > 1e-5 * largest) fault('unstable', 'A moment acts where nothing holds it.', { node: model.nodes[node].id, dof: 3 + axis.map(Math.abs).indexOf(Math.max(...axis.map(Math.abs))), set });
  }
}

// ---- members cut into pieces, whose inner stations follow by themselves

/// The loads on a member's stations.
function ownLoads(list: readonly Piece[], L: number, { segments, n }: Stiff): Float64Array | null {
  if (!list.length) return null;
  const out = new Float64Array(n);
  const step = L / segments;
  for (let at = 0; at < segments; at++) {
    const on = new Float64Array(12);
    for (const piece of list) {
      // An uncut member takes its pieces whole; otherwise each piece is trimmed to the segment,
      // and null means that it doesn't reach it.
      const part = segments === 1 ? piece : pieceOn(piece, at * step, (at + 1) * step, at === segments - 1);
      if (part) equivalentLoads(part, step, on);
    }
    // Neighbouring segments share a station, so values are added: entry 6 of segment 0 and entry 0
    // of segment 1 both go to place 6.
    on.forEach((value, k) => (out[6 * at + k] += value));
  }
  return out;
}

/**
 * Maps the twelve end movements to their places in a cut member's matrix: the first six stay and
 * the others go to the last station. With n = 30, 3 stays 3 and 6 becomes 24.
 */
const endAt = (n: number, k: number) => (k < 6 ? k : n - 12 + k);
/**
 * An uncut member gets back the array it gave, not a copy, so the result must not be written to;
 * ends12x12 does the same.
 */
const ends12 = ({ n }: Stiff, v: Float64Array): Float64Array => (n === 12 ? v : Float64Array.from({ length: 12 }, (_, k) => v[endAt(n, k)]));

function ends12x12({ n, k }: Stiff): Float64Array {
  if (n === 12) return k;
  const out = new Float64Array(144);
  for (let r = 0; r < 12; r++) for (let c = 0; c < 12; c++) out[r * 12 + c] = k[endAt(n, r) * n + endAt(n, c)];
  return out;
}

function bentLine(stiff: Stiff, own: Float64Array, load: Float64Array | null, L: number): Bent {
  const { n, segments } = stiff;
  const u = new Float64Array(n);
  // The node movements fill the first and last stations; restored works out the others from the
  // stiffness and the loads.
  own.forEach((value, k) => (u[endAt(n, k)] = value));
  const all = restored(stiff, u, load ?? new Float64Array(n));
  return { L, st: Array.from({ length: segments + 1 }, (_, at) => all.slice(6 * at, 6 * at + 6)) };
}

/// Null when the member buckles between its ends, whatever these do.
function cutMember({ model }: Prepared, { ax, A, E, Iy, Iz, G, J }: PreparedMember, at: number, N: number): Stiff | null {
  const step = ax.L / SEGMENTS;
  // The segments are alike and N is the same along the member, so one matrix serves them all. N is
  // positive in tension.
  const one = addGeometric(localK(E, G, A, Iy, Iz, J, step), N, step);
  // Five stations for four segments, so 30 movements, of which 6 to 23 are the inner ones.
  const n = 6 * (SEGMENTS + 1);
  const full = new Float64Array(n * n);
  for (let s = 0; s < SEGMENTS; s++) for (let r = 0; r < 12; r++) for (let c = 0; c < 12; c++) full[(6 * s + r) * n + 6 * s + c] += one[r * 12 + c];
  const inner = Array.from({ length: n - 12 }, (_, k) => k + 6);
  // Inner and released movements are condensed out together. The releases at the far end count
  // from n - 6, the start of the last station.
  const free = [...inner, ...releasedOf(model.members[at].rel, n - 6)].sort((p, q) => p - q);
  // Tension can't buckle a member, so the test is for compression alone. It has to come before
  // condensing, which may still give a matrix past the buckling load, where the answer would mean
  // nothing.
  if (N < 0 && !stands(full, n, free)) return null;
  const condensed = condense(full, free, n);
  return condensed && { ...condensed, segments: SEGMENTS };
}

/// Whether the movements push back, all other ones being held.
function stands(full: Float64Array, n: number, free: readonly number[]): boolean {
  const size = free.length;
  // A copy of the rows and columns of the free movements; the caller goes on to condense `full`,
  // so it has to stay as it is.
  const a = Float64Array.from({ length: size * size }, (_, at) => full[free[Math.floor(at / size)] * n + free[at % size]]);
  for (let r = 0; r < size; r++) {
    for (let c = 0; c <= r; c++) {
      let sum = a[r * size + c];
      for (let k = 0; k < c; k++) sum -= a[r * size + k] * a[c * size + k];
      // This is a Cholesky factoring, which succeeds just when the matrix is positive definite. A
      // pivot of zero, below zero or NaN means that some shape doesn't push back.
      if (r === c && !(sum > 0)) return false;
      a[r * size + c] = r === c ? Math.sqrt(sum) : sum / a[c * size + c];
    }
  }
  return true;
}

/**
 * Relative to the largest axial force in the frame: with 200000 N, a change of up to 2 N counts as
 * settled.
 */
const SETTLED = 1e-5;
/**
 * Forces that still change after this many rounds are told as buckling.
 */
const ROUNDS = 12;

/// Solves a load set again with the stiffness under its own axial forces, until these stay as they are.
function* bentResult(frame: Frame, set: LoadSet, first: ResultSet, from: number, share: number): Generator<number, ResultSet> {
  const { prep } = frame;
  let result = first;
  let forcesNow = axialOf(first);
  for (let round = 0; round < ROUNDS; round++) {
    // Each member takes its axial force from the last round, in the first round from the
    // first-order answer.
    const stiff = prep.mem.map((member, at) => cutMember(prep, member, at, forcesNow[at]) ?? fault('buckled', 'A member buckles under its loads.', { member: prep.model.members[at].id, set: set.id }));
    // The number of rounds isn't known beforehand, so each takes a smaller part of the share: they
    // end at 1/2, 2/3, 3/4 and so on, and progress neither falls back nor overruns.
    const factor = yield* factored(frame, stiff.map(ends12x12), from + (share * round) / (round + 1), share / ((round + 1) * (round + 2)), set.id);
    result = resultOf(frame, factor, stiff, set, true);
    const next = axialOf(result);
    // The small floor keeps the limit above zero where no member has an axial force; without
    // members the change is 0 and the first round ends it.
    const largest = next.reduce((most, each) => Math.max(most, Math.abs(each)), 1e-9);
    const change = next.reduce((most, each, at) => Math.max(most, Math.abs(each - forcesNow[at])), 0);
    forcesNow = next;
    if (change <= SETTLED * largest) return result;
  }
  return fault('buckled', 'The axial forces find no rest.', { set: set.id });
}

/// Tension positive, in the middle of each member.
const axialOf = ({ ends }: ResultSet): number[] => Array.from({ length: ends.length / 12 }, (_, at) => (ends[12 * at + 6] - ends[12 * at]) / 2);

// ---- combinations

export function combine({ nn, mem, plates }: Prepared, entries: readonly { R: ResultSet; f: number }[], meta: Pick<ResultSet, 'id' | 'name' | 'kind'>): ResultSet {
  // Starts from zeros in new arrays, so the case answers stay as they are. Bent lines are left
  // out, as they don't add up.
  const out: ResultSet = {
    ...meta,
    u: new Float64Array(6 * nn),
    reactions: new Float64Array(6 * nn),
    ends: new Float64Array(12 * mem.length),
    loads: mem.map(() => []),
    applied: new Float64Array(6),
    reacted: new Float64Array(6),
    ...(plates.length ? { plates: new Float64Array(8 * plates.length) } : {}),
  };
  // Either side may be absent, as plates are in a frame that has none.
  const add = (into: Float64Array | undefined, from: Float64Array | undefined, f: number) => from && into && from.forEach((value, at) => (into[at] += f * value));
  for (const { R, f } of entries) {
    for (const key of ['u', 'reactions', 'ends', 'applied', 'reacted', 'plates'] as const) add(out[key], R[key], f);
    R.loads.forEach((list, at) => {
      // Pieces are gathered as scaled copies rather than merged, so a member in two cases with one
      // load each ends up with two pieces.
      for (const piece of list) out.loads[at].push(piece.kind === 'point' ? { ...piece, P: piece.P * f } : { ...piece, w1: piece.w1 * f, w2: piece.w2 * f });
    });
  }
  return out;
}
