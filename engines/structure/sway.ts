/// First-order results of a frame that can sway: how far each combination is from buckling sideways, and the same results
/// with what sideways loads do raised for it, storey by storey (EN 1993-1-1, 5.2.1 and 5.2.2; AISC 360, appendix 8.2).

import { baseOf, suggestFloors } from './floors';
import type { FrameModel } from './model';
import { combine, type ResultSet, type Solution } from './solve';
import type { DesignCode } from './steel/settings';

export interface Swayed {
  results: Record<string, ResultSet>;
  least: { alpha: number; factor: number; set: string } | null; // the combination that is the nearest to buckling
}

const ENOUGH = 10; // EN 1993-1-1, 5.2.1 (3): from there on nothing has to be raised
const RIGID = 0.85; // AISC 360, appendix 8.2.2: RM of rigid frames
const HIGHEST = 20;

interface Storey {
  top: number[]; // nodes
  below: number[];
  h: number;
  cut: number | null; // height of the cut; null: the feet
}

export function raisedForSway(model: FrameModel, sol: Extract<Solution, { ok: true }>, code: DesignCode): Swayed {
  const { prep } = sol;
  const storeys = storeysOf(model, prep.idx);
  const results = { ...sol.results };
  let least: Swayed['least'] = null;
  const mean = ({ u }: ResultSet, nodes: readonly number[], axis: number) => nodes.reduce((sum, node) => sum + u[6 * node + axis], 0) / (nodes.length || 1);
  for (const combo of model.combos) {
    const key = `combo:${combo.id}`;
    const whole = sol.results[key];
    if (!whole) continue;
    let raised = false;
    const entries = combo.factors.flatMap(({ case: id, f }) => {
      const own = sol.results[`case:${id}`];
      if (!own || !f) return [];
      const axis = Math.abs(own.applied[0]) >= Math.abs(own.applied[1]) ? 0 : 1;
      if (!(Math.abs(own.applied[axis]) > 0.001 * Math.abs(whole.applied[2]))) return [{ R: own, f }];
      let alpha = Infinity;
      for (const { top, below, h, cut } of storeys) {
        const shear = Math.abs(passing(sol, own, cut, axis));
        const down = passing(sol, whole, cut, 2);
        const drift = Math.abs(mean(own, top, axis) - mean(own, below, axis));
        if (down > 0 && shear > 0 && drift > 1e-9) alpha = Math.min(alpha, (shear * h) / (drift * down));
      }
      const counted = code === 'asce-aisc' ? alpha * RIGID : alpha;
      const factor = code === 'en' && alpha >= ENOUGH ? 1 : counted > 1 ? Math.min(HIGHEST, 1 / (1 - 1 / counted)) : HIGHEST;
      if (alpha < (least?.alpha ?? Infinity)) least = { alpha, factor, set: key };
      raised ||= factor > 1;
      return [{ R: own, f: f * factor }];
    });
    if (raised) results[key] = combine(prep, entries, whole);
  }
  return { results, least };
}

/// Between floors, or from the feet to the heads of the columns where there are none.
function storeysOf(model: FrameModel, idx: ReadonlyMap<string, number>): Storey[] {
  const base = baseOf(model);
  const feet = model.supports.flatMap(({ node }) => idx.get(node) ?? []);
  const floors = suggestFloors(model, ({ light }) => !light);
  if (floors.length) return floors.map(({ z, nodes }, at) => ({ top: nodes.map((id) => idx.get(id)!), below: at ? floors[at - 1].nodes.map((id) => idx.get(id)!) : feet, h: z - (at ? floors[at - 1].z : base), cut: at ? floors[at - 1].z : null }));
  const nodes = new Map(model.nodes.map((node) => [node.id, node]));
  const [heads, passed] = [new Set<string>(), new Set<string>()];
  for (const { i, j } of model.members) {
    const [a, b] = [nodes.get(i), nodes.get(j)];
    if (!a || !b || Math.abs(b.z - a.z) < 0.7 * Math.hypot(b.x - a.x, b.y - a.y, b.z - a.z)) continue;
    heads.add(a.z > b.z ? i : j);
    passed.add(a.z > b.z ? j : i);
  }
  const top = [...heads].filter((id) => !passed.has(id));
  return top.length ? [{ top: top.map((id) => idx.get(id)!), below: feet, h: top.reduce((sum, id) => sum + nodes.get(id)!.z, 0) / top.length - base, cut: null }] : [];
}

const NEAR = 50; // mm

/// What the frame above a height hands down through its members; upright pressure is positive.
function passing({ prep }: Extract<Solution, { ok: true }>, { ends, applied }: ResultSet, cut: number | null, axis: number): number {
  if (cut === null) return axis === 2 ? -applied[2] : applied[axis];
  let sum = 0;
  prep.mem.forEach(({ i, j, ax: { ex, ey, ez } }, at) => {
    const [zi, zj] = [prep.P[i][2], prep.P[j][2]];
    if (!(Math.min(zi, zj) <= cut + NEAR && Math.max(zi, zj) > cut + NEAR)) return;
    const from = 12 * at + (zi < zj ? 0 : 6);
    sum += ex[axis] * ends[from] + ey[axis] * ends[from + 1] + ez[axis] * ends[from + 2];
  });
  return axis === 2 ? sum : -sum;
}
