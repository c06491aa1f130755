/// Pushing a frame sideways until it gives way: where members yield at their ends they get a hinge that keeps its moment,
/// and the frame is solved again, from hinge to hinge. Forces grow with the weight at each node. Hinges don't close again,
/// and what the weight adds by moving sideways is left out.

import { momentAt, rectBars } from './concrete';
import { outline } from './concrete-en';
import { baseOf, floorWeights, suggestFloors } from './floors';
import { rectsFor, rectsMoment } from './hinge';
import type { FrameModel, Six } from './model';
import { solving, type SolveError } from './solve';
import { gradeProps, type Design } from './steel/settings';

/**
 * The cases in `masses`, with their factors, give the weights that shape the sideways push as well
 * as the loads the frame carries before it starts.
 */
export interface PushOptions {
  axis: 0 | 1;
  masses: readonly { case: string; f: number }[];
  design: Design;
  drift?: number; // of the roof, in parts of the height, at which it ends
}

export interface Hinge {
  member: string;
  ref: string;
  end: 'i' | 'j';
  V: number; // base shear at which it formed
}

export type PushAnswer =
  | { ok: true; points: { u: number; V: number }[]; hinges: Hinge[]; ended: 'mechanism' | 'drift'; W: number; elastic: number }
  | { ok: false; error: SolveError | { code: 'no-weight'; message: string } };

/**
 * Yield moments at an axial force N; the two places belong to the offsets 4 and 5 in the six
 * forces of a member end.
 */
type Capacity = (N: number) => [My: number, Mz: number];
/**
 * Caps the solves. A pass that goes on adds at least one hinge, since the end with the least
 * `after` is in `due`.
 */
const MOST = 300;

/**
 * Yields its progress and returns the answer. A pass solves for 1 N of base shear, asks `until`
 * how many newtons the next end can take, adds that multiple to the sums and opens the hinge
 * before it solves again.
 */
export function* pushing(model: FrameModel, { axis, masses, design, drift = 0.04 }: PushOptions): Generator<number, PushAnswer> {
  const weights = floorWeights(model, suggestFloors(model, ({ light }) => !light), masses);
  const W = weights ? [...weights.nodes.values()].reduce((sum, w) => sum + Math.max(0, w), 0) : 0;
  if (!weights || !(W > 0)) return { ok: false, error: { code: 'no-weight', message: 'Nothing in the frame has weight.' } };
  // The forces add up to 1 N, so a multiple of this case is the base shear itself: nodes weighing
  // 30 and 10 kN get 0.75 and 0.25 N. Nodes without positive weight are left out, as they are in
  // W.
  const push = { id: 'push', name: '', kind: 'push', selfWeight: 0, loads: [...weights.nodes].flatMap(([node, w]) => (w > 0 ? [{ type: 'node' as const, node, F: [axis ? 0 : w / W, axis ? w / W : 0, 0, 0, 0, 0] }] : [])) };
  const down = { id: 'down', name: '', factors: masses.map(({ case: id, f }) => ({ case: id, f })) };
  const base = baseOf(model);
  const top = model.nodes.reduce((most, { z }) => Math.max(most, z), -Infinity);
  const roof = model.nodes.flatMap(({ z }, at) => (z > top - 500 ? [at] : []));
  const capacities = capacitiesOf(model, design);
  const hinged = new Set<string>(); // member, end and the way it turns
  const points = [{ u: 0, V: 0 }];
  const hinges: Hinge[] = [];
  const answer = (ended: 'mechanism' | 'drift'): PushAnswer => ({ ok: true, points, hinges, ended, W, elastic: capacities.filter((each) => !each).length });
  let ends: Float64Array | null = null;
  let soft = 0; // how far the frame goes for a newton at first
  for (let step = 0; step < MOST; step++) {
    // Releases are built anew from the model and `hinged`, and the caller's model stays as it was.
    // A released end gets no moment from the unit push, so its yield moment stays put in `ends`.
    const members = model.members.map((member, at) => {
      const free = (end: 'i' | 'j') => [0, 1, 2, 3, 4, 5].map((k) => member.rel?.[end][k] === true || hinged.has(`${at} ${end} ${k}`)) as unknown as Six;
      return { ...member, rel: { i: free('i'), j: free('j') } };
    });
    // The model's own cases are needed just for `down` in the first pass; later passes solve the
    // unit push alone.
    const steps = solving({ ...model, members, cases: [...(ends ? [] : model.cases), push], combos: ends ? [] : [down] });
    let next = steps.next();
    while (!next.done) {
      yield Math.min(0.99, points[points.length - 1].u / (drift * (top - base)));
      next = steps.next();
    }
    const sol = next.value;
    // In the first pass a failed solve is an error of the model; once there are hinges it means
    // that the frame has become a mechanism.
    if (!sol.ok) return ends ? answer('mechanism') : { ok: false, error: sol.error };
    ends ??= Float64Array.from(sol.results['combo:down'].ends);
    const unit = sol.results['case:push'];
    const by = Math.abs(roof.reduce((sum, node) => sum + unit.u[6 * node + axis], 0) / roof.length);
    soft ||= by;
    // A frame close to a mechanism may still solve, so a roof that moves 10,000 times as far per
    // newton as at first ends the push too.
    if (by > 1e4 * soft) return answer('mechanism');
    const { u, V } = points[points.length - 1];
    // Base shear left until the roof reaches its limit: with a height of 10000, a drift of 0.04, u
    // = 100 and `by` = 0.01 it is (400 − 100) / 0.01 = 30000.
    const left = (drift * (top - base) - u) / by;
    let grow = Infinity;
    const due: { at: number; end: 'i' | 'j'; way: 4 | 5; after: number }[] = [];
    capacities.forEach((capacity, at) => {
      if (!capacity) return;
      for (const end of ['i', 'j'] as const) {
        const from = 12 * at + (end === 'i' ? 0 : 6);
        const open = ([4, 5] as const).filter((way) => !hinged.has(`${at} ${end} ${way}`));
        if (!open.length) continue;
        const { after, way } = until(ends!, unit.ends, from, capacity, open);
        if (after < Infinity) due.push({ at, end, way, after });
        grow = Math.min(grow, after);
      }
    });
    const go = Math.min(grow, left);
    // Has to come before new hinges are added, because `unit` belongs to the frame without them.
    for (let at = 0; at < ends.length; at++) ends[at] += go * unit.ends[at];
    points.push({ u: u + go * by, V: V + go });
    // The last point is already stored, so the curve ends at the drift limit itself.
    if (grow >= left) return answer('drift');
    for (const { at, end, way, after } of due) {
      // Ends that yield at nearly the same push open together and share one solve. With V + grow
      // at 100000 the window is 0.1.
      if (after > grow + 1e-6 * (V + grow)) continue;
      hinged.add(`${at} ${end} ${way}`);
      hinges.push({ member: model.members[at].id, ref: model.members[at].from?.ref ?? model.members[at].id, end, V: V + go });
    }
  }
  return answer('mechanism');
}

/// How much more push an end takes until it yields, and about which axis it then turns. What turns already counts no more.
function until(ends: Float64Array, unit: Float64Array, from: number, capacity: Capacity, open: readonly (4 | 5)[]): { after: number; way: 4 | 5 } {
  // Strength depends on N, and N changes with the push, so a round takes the strength at the push
  // found in the round before.
  let found = { after: 0, way: open[0] };
  for (let round = 0; round < 3; round++) {
    const most = capacity(ends[from] + found.after * unit[from]);
    const part = (of: Float64Array, way: 4 | 5) => of[from + way] / most[way - 4];
    let after = Infinity;
    // An end yields where the shares of its open axes, taken without sign, add up to 1. Trying the
    // signs finds the nearest such limit: a share of 0.4 that grows by 0.001 per newton leaves 0.6
    // / 0.001 = 600 N, and one already past 1 leaves 0.
    for (const signs of open.length > 1 ? [[1, 1], [1, -1], [-1, 1], [-1, -1]] : [[1], [-1]]) {
      const sum = (of: Float64Array) => open.reduce((all, way, k) => all + signs[k] * part(of, way), 0);
      if (sum(unit) > 1e-15) after = Math.min(after, Math.max(0, (1 - sum(ends)) / sum(unit)));
    }
    if (after === Infinity) return { after, way: open[0] };
    found = { after, way: open.reduce((a, way) => (Math.abs(part(ends, way) + after * part(unit, way)) > Math.abs(part(ends, a) + after * part(unit, a)) ? way : a)) };
  }
  return found;
}

/// Null for members that stay elastic: their sections have no known strength.
function capacitiesOf({ members, sections }: FrameModel, design: Design): (Capacity | null)[] {
  const known = new Map<string, Capacity | null>();
  const byId = new Map(sections.map((section) => [section.id, section]));
  const make = (id: string, material: string, own: string | undefined): Capacity | null => {
    const section = byId.get(id);
    if (!section) return null;
    if (material === 'concrete') {
      // Gets the sides of a rectangle back from its inertia: 300 by 500 has A = 150000 and Iy =
      // 3.125e9, and √(12 · Iy / A) = 500.
      const [h, b] = [Math.sqrt((12 * section.Iy) / section.A), Math.sqrt((12 * section.Iz) / section.A)];
      const { forms, cover } = design.concrete;
      const form = Object.hasOwn(forms, section.name.toUpperCase()) ? forms[section.name.toUpperCase()] : undefined;
      if (!form?.bottom.n || !form.top.n) return null;
      const strength = { fc: form.fc ?? design.concrete.fc, fy: form.fy ?? design.concrete.fy };
      const bars = rectBars(b, h, form, cover);
      // Depths count from the compressed face: z = h in the first outline, z = 0 in the second.
      // The third has width and depth swapped for bending the other way.
      const sides = [{ b, h, layers: bars.map(([z, , As]) => ({ d: h - z, As })) }, { b, h, layers: bars.map(([z, , As]) => ({ d: z, As })) }, { b: h, h: b, layers: bars.map(([, y, As]) => ({ d: y, As })) }].map((side) => outline({ ...side, ...strength }));
      return (N) => {
        // At least 1, because `until` divides by these strengths.
        const [sag, hog, flat] = sides.map((side) => Math.max(1, momentAt(side, N)));
        return [Math.min(sag, hog), flat];
      };
    }
    const { shape } = section;
    const [strong, weak] = shape ? [rectsFor(shape, 'strong'), rectsFor(shape, 'weak')] : [];
    const fy = shape && gradeProps(design.code === 'none' ? 'en' : design.code, own ?? (design.grade || 'S355'), shape.kind === 'I' ? shape.tf : shape.t)?.fy;
    return strong && weak && fy ? (N) => [Math.max(1, rectsMoment(strong, fy, N)), Math.max(1, rectsMoment(weak, fy, N))] : null;
  };
  return members.map(({ section, material, from, id }) => {
    const grade = (design.overrides[id] ?? design.overrides[from?.ref ?? ''])?.grade;
    const key = `${section} ${material} ${grade ?? ''}`;
    // Asks `has`, so that a null is remembered as well and not worked out again.
    if (!known.has(key)) known.set(key, make(section, material, grade));
    return known.get(key)!;
  });
}
