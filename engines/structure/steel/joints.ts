/// The joints at the ends of steel members, sized for what the combinations bring them: rigid ends are welded all round,
/// hinged ones hang on a fin plate with a row of bolts, and feet stand on a base plate with four anchors.

import type { FrameModel } from '../model';
import type { ResultSet, Solution } from '../solve';
import { raisedForSway } from '../sway';
import { BOLTS } from './bolt-sizes';
import { anchorShear, boltBearing, boltShear, boltTension, finPlateWeld, holeOf, threadOf } from './bolts';
import { setsFor } from './check';
import { gradeProps, type Design, type JointSettings } from './settings';
import { cleanWeldSettings, perimeterSegments, weldRatio, type Actions } from './welds';

const MOST_BOLTS = 10;
const LEGS = [4, 5, 6, 7, 8, 9, 10, 12, 14, 16, 18, 20]; // mm

export interface Joint {
  member: string;
  ref: string; // the drawn element
  end: 'i' | 'j';
  kind: 'welded' | 'fin' | 'foot';
  leg: number | null; // of the fillets; null: they don't do, the weld goes through the whole thickness
  bolts: { n: number; d: number; cls: string } | null; // of a fin plate, or anchors
  plate: number; // length of a fin plate, mm
  ratio: number; // of the joint as it is given here; above 1 it can't be made like this
  clause: string;
  set: string; // key of the governing result
}

export type JointAnswer = { ok: true; joints: Joint[]; notChecked: number } | { ok: false; error: 'no-code' | 'no-combos' | 'not-solved' };

export function checkJoints(model: FrameModel, sol: Solution, design: Design): JointAnswer {
  if (design.code === 'none') return { ok: false, error: 'no-code' };
  if (!sol.ok) return { ok: false, error: 'not-solved' };
  const settings = design.joints;
  const { strength } = setsFor(model, sol.secondOrder ? sol.results : raisedForSway(model, sol, design.code).results);
  if (!strength.length) return { ok: false, error: 'no-combos' };
  const ends = new Map<string, { at: number; end: 0 | 1 }[]>();
  model.members.forEach(({ i, j }, at) => [i, j].forEach((node, end) => ends.set(node, [...(ends.get(node) ?? []), { at, end: end as 0 | 1 }])));
  const held = new Map(model.supports.map(({ node, fix }) => [node, fix]));
  const sections = new Map(model.sections.map((section) => [section.id, section]));
  let notChecked = 0;
  const joints = model.members.flatMap((member, at) =>
    ([0, 1] as const).flatMap((end): Joint[] => {
      const node = end ? member.j : member.i;
      const others = (ends.get(node) ?? []).filter((each) => each.at !== at);
      // an element goes on through the nodes that others have on it
      if (others.some((each) => member.from && model.members[each.at].from?.ref === member.from.ref)) return [];
      const foot = held.has(node);
      const { ax } = sol.prep.mem[at];
      // what others end on goes through: their ends are the joints
      const through = others.some((each) => model.members.some((one, k) => k !== each.at && (one.i === node || one.j === node) && one.from && one.from.ref === model.members[each.at].from?.ref));
      if (!foot && (!others.length || (Math.abs(ax.ex[2]) > 0.7 && !through))) return [];
      const section = sections.get(member.section)!;
      const steel = (model.materials.find(({ id }) => id === member.material)?.E ?? 0) >= 150_000;
      if (!steel || !section.shape) {
        notChecked++;
        return [];
      }
      const hinged = member.rel?.[end ? 'j' : 'i'][4] === true;
      const found = strength.map(([key, set]): Found => {
        const forces = forcesAt(set, at, end);
        return { key, forces, pressed: end ? -forces.Fx : forces.Fx };
      });
      const own = { member: member.id, ref: member.from?.ref ?? member.id, end: end ? ('j' as const) : ('i' as const) };
      const grade = design.overrides[own.ref]?.grade ?? design.grade;
      const joint = foot ? footJoint(section.shape, grade, design, settings, found) : hinged ? finJoint(section.shape, grade, design, settings, found) : weldedJoint(section.shape, grade, design, found);
      if (!joint) {
        notChecked++;
        return [];
      }
      return [{ ...own, ...joint }];
    }),
  );
  return { ok: true, joints, notChecked };
}

type Shape = NonNullable<FrameModel['sections'][number]['shape']>;
interface Found {
  key: string;
  forces: Actions;
  pressed: number; // N; negative when the joint is pulled
}
type Made = Omit<Joint, 'member' | 'ref' | 'end'>;

function forcesAt({ ends }: ResultSet, member: number, end: 0 | 1): Actions {
  const [Fx, Fy, Fz, Mx, My, Mz] = ends.subarray(12 * member + 6 * end, 12 * member + 6 * end + 6);
  return { Fx, Fy, Fz, Mx, My, Mz };
}

/// The worst of all combinations.
function worstOf(found: readonly Found[], ratio: (forces: Actions, pressed: number) => { ratio: number; clause: string } | null): { ratio: number; clause: string; set: string } | null {
  let worst = { ratio: 0, clause: '', set: found[0].key };
  for (const { key, forces, pressed } of found) {
    const own = ratio(forces, pressed);
    if (!own) return null;
    if (own.ratio > worst.ratio) worst = { ...own, set: key };
  }
  return worst;
}

/// The thinnest fillets all round that will do, or else a weld through the whole thickness.
function weldedJoint(shape: Shape, grade: string, design: Design, found: readonly Found[]): Made | null {
  const settings = cleanWeldSettings({ ...design, grade });
  const thin = shape.kind === 'I' ? shape.tw : shape.t;
  const given = (leg: number, kind: 'fillet' | 'butt') => worstOf(found, (forces) => weldRatio(perimeterSegments(shape, leg, kind), forces, settings));
  for (const leg of LEGS) {
    if (leg > 1.5 * thin && leg > 6) break;
    const worst = given(leg, 'fillet');
    if (!worst) return null;
    if (worst.ratio <= 1) return { kind: 'welded', leg, bolts: null, plate: 0, ...worst };
  }
  const butt = given(0, 'butt');
  return butt && { kind: 'welded', leg: null, bolts: null, plate: 0, ...butt };
}

const OFF = 60; // mm from the weld of a fin plate to its bolts

/// One row of bolts, as few as will do and as the web has room for.
function finJoint(shape: Shape, grade: string, design: Design, { bolt: d, cls, plate: t }: JointSettings, found: readonly Found[]): Made | null {
  if (design.code !== 'en') return weldedJoint(shape, grade, design, found);
  const na = design.na.steel;
  const [deep, web] = shape.kind === 'I' ? [shape.d - 2 * shape.tf - 2 * shape.r, shape.tw] : shape.kind === 'RHS' ? [shape.h - 2 * shape.t, shape.t] : [0.7 * shape.D, shape.t];
  const [d0, As] = [holeOf(d), threadOf(d)];
  const [pitch, edge] = [Math.ceil((3 * d0) / 5) * 5, Math.ceil((2 * d0) / 5) * 5];
  const fu = gradeProps('en', grade, t)?.fu;
  if (!fu) return null;
  const fub = Number(/^(\d+)/.exec(cls)?.[1]) * 100;
  const shear = boltShear({ cls, A: As }, na);
  const bearing = boltBearing({ d, d0, t: Math.min(t, web), fu, fub, e1: edge, p1: pitch, e2: edge }, na);
  const FRd = Math.min(shear.FvRd, bearing.FbRd);
  const clause = shear.FvRd < bearing.FbRd ? shear.clause : bearing.clause;
  const most = Math.min(MOST_BOLTS, Math.max(2, Math.floor((deep - 2 * edge) / pitch) + 1));
  let last: Made | null = null;
  for (let n = 2; n <= most; n++) {
    const spread = Array.from({ length: n }, (_, k) => ((k - (n - 1) / 2) * pitch) ** 2).reduce((a, b) => a + b, 0);
    const worst = worstOf(found, ({ Fx, Fz, Fy }) => {
      const V = Math.hypot(Fz, Fy);
      // the eccentricity turns the row: its outer bolts are pushed sideways
      const turned = (V * OFF * (((n - 1) / 2) * pitch)) / spread;
      return { ratio: Math.hypot(V / n, Math.abs(Fx) / n + turned) / FRd, clause: clause.split(',')[0] };
    })!;
    const plate = (n - 1) * pitch + 2 * edge;
    const leg = LEGS.find((each) => found.every(({ forces: { Fx, Fy, Fz } }) => {
      const weld = finPlateWeld({ a: each / Math.SQRT2, L: plate, VEd: Math.hypot(Fz, Fy), MEd: Math.hypot(Fz, Fy) * OFF, grade }, na);
      const pull = Math.abs(Fx) / (2 * plate * (each / Math.SQRT2)) / Math.SQRT2;
      return Math.sqrt((weld.sigPerp + pull) ** 2 + 3 * ((weld.tauPerp + pull) ** 2 + weld.tauPar ** 2)) <= weld.limitEq && weld.sigPerp + pull <= weld.limitPerp;
    }));
    last = { kind: 'fin', leg: leg ?? null, bolts: { n, d, cls }, plate, ...worst };
    if (worst.ratio <= 1) return last;
  }
  return last;
}

const EDGE = 50; // mm from a column's face to its anchors

/// Two anchors on each side, as thick as the pull on them asks for.
function footJoint(shape: Shape, grade: string, design: Design, { anchor }: JointSettings, found: readonly Found[]): Made | null {
  const weld = weldedJoint(shape, grade, design, found);
  if (!weld || design.code !== 'en') return weld && { ...weld, kind: 'foot' };
  const na = design.na.steel;
  const [deep, wide] = shape.kind === 'I' ? [shape.d, shape.bf] : shape.kind === 'RHS' ? [shape.h, shape.b] : [shape.D, shape.D];
  let last: Made = { ...weld, kind: 'foot' };
  for (const [d, As] of BOLTS) {
    const worst = worstOf(found, ({ Fy, Fz, My, Mz }, pressed) => {
      const pull = (M: number, size: number) => Math.max(0, Math.abs(M) / (size + EDGE) - pressed / 2);
      const tension = Math.max(pull(My, deep), pull(Mz, wide), -pressed / 2) / 2 / boltTension(anchor, As, na);
      const { FvRd } = anchorShear({ cls: anchor, As, n: 4, NcEd: pressed }, na);
      const shear = Math.hypot(Fy, Fz) / FvRd;
      return { ratio: Math.max(tension, shear + tension / 1.4), clause: 'EN 1993-1-8 6.2.2' };
    })!;
    last = { ...last, bolts: { n: 4, d, cls: anchor }, ...(worst.ratio > weld.ratio ? worst : { ratio: weld.ratio, clause: weld.clause, set: weld.set }) };
    if (worst.ratio <= 1) break;
  }
  return last;
}
