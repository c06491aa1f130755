/// Checks every member of steel or concrete of a solved frame to the chosen code, and says which clause governs, in which combination.
/// Members are as long as the pieces between their nodes; a lying beam that others cut is as long as the whole for
/// bending and buckling about its strong axis and for its deflection, since what cuts it only holds it sideways. So is a
/// column that only wall rails cut, about the axis that these don't hold it in.

import { diagram, type Diagram } from '../diagram';
import type { FrameModel, SectionShape, Vec3 } from '../model';
import type { Prepared, ResultSet, Solution } from '../solve';
import * as aisc from './aisc';
import * as en from './en';
import * as hollow from './hollow';
import { rcMember, type RcCheck } from '../concrete';
import { enRcMember } from '../concrete-en';
import { raisedForSway, type Swayed } from '../sway';
import { aiscOpen, enOpen } from './open';
import { gradeProps, type Design } from './settings';

export type CheckName = 'tension' | 'compression' | 'shear-z' | 'shear-y' | 'bending-y' | 'bending-z' | 'section' | 'buckling' | 'ltb' | 'member-y' | 'member-z' | 'deflection' | RcCheck;
/**
 * A member with one of these reasons gets no ratio at all and is counted as not checked, which is
 * different from failing.
 */
export type WhyNot = 'not-steel' | 'no-shape' | 'grade' | 'class-4' | 'slender-compression' | 'slender-flange' | 'noncompact-web' | 'slender-wall' | 'rc-bars' | 'rc-shape';

export interface CheckRow {
  check: CheckName;
  clause: string;
  ratio: number;
  set: string; // key of the result
}

export interface MemberCheck {
  /**
   * Zero is a real answer: the member was checked and no check gave a ratio above nothing.
   */
  util: number | null; // the largest ratio; null when the member isn't checked
  rows: CheckRow[]; // the worst of each check, the governing one first
  why?: WhyNot;
}

export interface FrameCheck {
  ok: true;
  /**
   * A member fails when its ratio is above 1; exactly 1 still passes.
   */
  counts: { checked: number; failed: number; notChecked: number };
  /**
   * Null after a second-order analysis, whose results aren't raised.
   */
  sway: Swayed['least']; // of a first-order analysis with sideways loads
  members: MemberCheck[]; // as in the model
}

export type CheckAnswer = FrameCheck | { ok: false; error: 'no-code' | 'no-combos' | 'not-solved' };

/// What can't carry its load at all; infinity would be lost on the way to others.
export const MOST = 999;
/**
 * Stretches that each piece is cut into for its diagrams, which makes 21 stations with both ends.
 */
const STATIONS = 20;

/**
 * Runs the generator to its end in one go and drops the progress it tells; the answer is the value
 * that comes with done.
 */
export function checkFrame(model: FrameModel, sol: Solution, design: Design): CheckAnswer {
  const steps = checking(model, sol, design);
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}

/// The same in steps; each tells how far it is, from 0 to 1.
export function* checking(model: FrameModel, sol: Solution, design: Design): Generator<number, CheckAnswer> {
  if (design.code === 'none') return { ok: false, error: 'no-code' };
  if (!sol.ok) return { ok: false, error: 'not-solved' };
  // This first split only asks whether there is anything to check for strength and keeps the
  // results as solved; the raised ones are split again below.
  const sets = setsFor(model, sol.results);
  if (!sets.strength.length) return { ok: false, error: 'no-combos' };
  const { results, least } = sol.secondOrder ? { results: sol.results, least: null } : raisedForSway(model, sol, design.code);
  // Only strength takes the raised results. Deflections are still read from the results as they
  // were solved.
  const raised = { ...sets, strength: setsFor(model, results).strength };
  // Worked out once for the whole model, since the length of one piece depends on its neighbours.
  const wholes = wholesOf(model, sol.prep);
  const members: MemberCheck[] = [];
  for (let at = 0; at < model.members.length; at++) {
    // Sway must count once. A column that covers it by a longer buckling length gets the results
    // as solved, the others get the raised ones. After a second-order analysis the two sets hold
    // the same results and the length factor for sway is 1.
    members.push(checkMember(model, sol.prep, at, wholes[at], swaysByLength(model, sol.prep, at, design) ? sets : raised, design, sol.secondOrder ? 1 : design.sway));
    // Hands back control after every 50th member. With 120 members it tells 49/120 and 99/120,
    // about 0.41 and 0.83; the end is told by the return, not by a 1.
    if (at % 50 === 49) yield at / model.members.length;
  }
  const checked = members.filter(({ util }) => util !== null);
  return { ok: true, counts: { checked: checked.length, failed: checked.filter(({ util }) => util! > 1).length, notChecked: members.length - checked.length }, sway: least, members };
}

interface Sets {
  strength: [string, ResultSet][];
  service: [string, ResultSet][];
}

/// Combinations say what they are for; a person's own ones count for strength, and for deflection where no others are.
export function setsFor({ combos }: FrameModel, results: Readonly<Record<string, ResultSet>>): Sets {
  // Keeps the order of the model's combinations and leaves out those that have no result, so a
  // missing one is passed over rather than read as undefined.
  const of = (limits: readonly (string | undefined)[]) =>
    combos.flatMap(({ id, limit }): [string, ResultSet][] => (limits.includes(limit) && results[`combo:${id}`] ? [[`combo:${id}`, results[`combo:${id}`]]] : []));
  const service = of(['sls']);
  // A combination without a limit always counts for strength. It serves for deflection only when
  // no 'sls' combination has a result; an 'uls' one doesn't stand in.
  return { strength: of([undefined, 'uls']), service: service.length ? service : of([undefined]) };
}

/// European columns and those of concrete make up for swaying by their buckling length alone.
const swaysByLength = (model: FrameModel, prep: Prepared, at: number, { code }: Design): boolean => isUpright(prep.mem[at]) && (code === 'en' || model.members[at].material === 'concrete');

/**
 * One object is shared by all the pieces of a run and grows while they are gathered, so read L
 * only when wholesOf has returned.
 */
interface Whole {
  members: number[]; // the pieces of the drawn element, in order
  L: number;
}

/**
 * Steeper than about 45 degrees: the third part of the unit vector along the member is the sine of
 * its slope, and 0.7 belongs to 44.4 degrees.
 */
const isUpright = ({ ax }: Prepared['mem'][number]): boolean => Math.abs(ax.ex[2]) > 0.7;

/// For each member the pieces that bend together about its strong axis, and about its weak one.
function wholesOf({ members, supports, plates = [] }: FrameModel, { mem }: Prepared): { y: Whole; z: Whole }[] {
  // Nodes at a support or on a plate hold a column in both directions, whatever members end there.
  const held = new Set([...supports.map(({ node }) => node), ...plates.flatMap(({ nodes }) => nodes)]);
  // For each node the indexes of the members that end in it, so that finding what meets a column
  // needs no search through the model.
  const ending = new Map<string, number[]>();
  members.forEach(({ i, j }, at) => [i, j].forEach((node) => ending.set(node, [...(ending.get(node) ?? []), at])));
  const upright = { y: new Map<number, Whole>(), z: new Map<number, Whole>() };
  const columns = new Map<string, number[]>();
  members.forEach(({ from }, at) => {
    // Only upright pieces that come from a drawn element are gathered. An upright member without
    // one falls back to its own length further down.
    if (from && isUpright(mem[at])) columns.set(from.ref, [...(columns.get(from.ref) ?? []), at]);
  });
  for (const pieces of columns.values()) {
    // The column's own pieces meet at its inner nodes too and must not count as holding it.
    const own = new Set(pieces);
    /// Whether something holds the column at a node against moving along one of its own axes.
    const stays = (node: string, axis: 'ey' | 'ez', of: number) => held.has(node) || ending.get(node)!.some((at) => !own.has(at) && (!members[at].light || Math.abs(dot(mem[at].ax.ex, mem[of].ax[axis])) > 0.7));
    // Bending about y moves the column along its ez, and bending about z along its ey, so each way
    // asks for a hold in the other's direction. Take three pieces of 3000 with light rails along
    // ey at the inner nodes: the run for y is 9000 long, those for z are 3000 each.
    for (const [way, axis] of [['y', 'ez'], ['z', 'ey']] as const) {
      let now: Whole | null = null;
      pieces.forEach((at, k) => {
        const [before, { ax: { L } }] = [members[pieces[k - 1]], mem[at]];
        // Looks for the node that this piece has in common with the one before it in the model.
        // Pieces must therefore follow each other there; where they don't touch, a new run begins.
        const shared = before && [members[at].i, members[at].j].find((node) => node === before.i || node === before.j);
        if (!now || !shared || stays(shared, axis, at)) now = { members: [], L: 0 };
        now.members.push(at);
        now.L += L;
        // Stores the run itself, not its length so far, so the first pieces also see what later
        // ones add.
        upright[way].set(at, now);
      });
    }
  }
  const lying = new Map<string, Whole>();
  return members.map(({ from, id }, at) => {
    const alone = { members: [at], L: mem[at].ax.L };
    if (isUpright(mem[at])) return { y: upright.y.get(at) ?? alone, z: upright.z.get(at) ?? alone };
    // A member that comes from no drawn element gets a key of its own, made from its id, and so
    // forms a group by itself.
    const key = from?.ref ?? `#${id}`;
    const group = lying.get(key) ?? { members: [], L: 0 };
    lying.set(key, group);
    group.members.push(at);
    group.L += alone.L;
    // All lying pieces of an element share one group for y, with no break at supports or at other
    // members. About z each piece stands alone, as what cuts it holds it sideways.
    return { y: group, z: alone };
  });
}

/**
 * For vectors of length 1 this is the cosine of the angle between them, which is how a rail's
 * direction is compared with a column's axis.
 */
const dot = (a: Vec3, b: Vec3): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];

/**
 * Settles what holds for all combinations first: material, overrides, length factors and grade.
 * Then it runs the strength checks for each combination and gathers the worst of each kind.
 * Deflection comes last, for steel only.
 */
function checkMember(model: FrameModel, prep: Prepared, at: number, { y: whole, z: across }: { y: Whole; z: Whole }, sets: Sets, design: Design, sway: number): MemberCheck {
  const member = model.members[at];
  // The section and the material must be in the model; there is no answer for an id that leads
  // nowhere.
  const section = model.sections.find(({ id }) => id === member.section)!;
  const material = model.materials.find(({ id }) => id === member.material)!;
  const not = (why: WhyNot): MemberCheck => ({ util: null, rows: [], why });
  const concrete = material.id === 'concrete';
  // Steel is told by its stiffness, not by its name: aluminium with about 70 000 N/mm² falls out
  // here. Concrete is far softer too and is let through by its id.
  if (material.E < 150_000 && !concrete) return not('not-steel');
  // What is set for the piece itself goes before what is set for the drawn element it was cut
  // from. The first one found is taken whole; the two aren't mixed.
  const own = design.overrides[member.id] ?? design.overrides[member.from?.ref ?? ''] ?? {};
  const upright = isUpright(prep.mem[at]);
  // a column that is hinged at both ends leans on the others and holds nothing up sideways
  const swaying = (turn: 4 | 5) => (upright && !(member.rel?.i?.[turn] && member.rel.j?.[turn]) ? sway : 1);
  // A factor set for the member is used as it is, without the one for sway. Otherwise a general
  // factor of 1 with a sway of 2 gives 2, and a storey of 3000 buckles as if 6000 long.
  const k = { y: own.ky ?? design.ky * swaying(4), z: own.kz ?? design.kz * swaying(5) };
  const worst = new Map<CheckName, CheckRow>();
  const note = (set: string) => (check: CheckName, clause: string, ratio: number) => {
    // A resistance of nothing makes the ratio infinite or not a number; both become MOST, so they
    // still sort first and compare properly.
    const value = Number.isFinite(ratio) ? Math.min(ratio, MOST) : MOST;
    // Ratios of 0 leave no row, and of two equal ones the earlier combination stays.
    if (value > (worst.get(check)?.ratio ?? 0)) worst.set(check, { check, clause, ratio: value, set });
  };
  const found = (): MemberCheck => {
    const rows = [...worst.values()].sort((a, b) => b.ratio - a.ratio);
    return { util: rows[0]?.ratio ?? 0, rows };
  };
  // Concrete goes its own way before any steel grade or shape is asked for, and returns without a
  // deflection row.
  if (concrete) {
    // For a rectangle Iy is b·h³/12 and A is b·h, so 12·Iy/A is h². With b = 300 and h = 500, Iy
    // is 3.125e9 and A 150 000, which gives back 500.
    const [h, b] = [Math.sqrt((12 * section.Iy) / section.A), Math.sqrt((12 * section.Iz) / section.A)];
    // The sides found must also give the area, or the section is no rectangle. A full circle gives
    // 0.955 of its area, which is 4.5 % off and is turned away.
    if (Math.abs((b * h) / section.A - 1) > 0.02) return not('rc-shape');
    const name = section.name.toUpperCase();
    // Forms are found by the name in capitals, so their keys must be written that way.
    // Object.hasOwn keeps names that every object inherits from being taken for a form.
    const form = Object.hasOwn(design.concrete.forms, name) ? design.concrete.forms[name] : undefined;
    // Bars are needed at both faces; with either missing, the section isn't checked.
    if (!form?.bottom.n || !form.top.n) return not('rc-bars');
    const own = { ...design.concrete, fc: form.fc ?? design.concrete.fc, fy: form.fy ?? design.concrete.fy };
    // Built once for the member and then called for each combination. A length factor above 1
    // marks that way as swaying.
    const check = (design.code === 'en' ? enRcMember : rcMember)(b, h, form, own, { kL: { y: whole.L * k.y, z: across.L * k.z }, sways: { y: k.y > 1, z: k.z > 1 }, beam: !upright });
    for (const [key, set] of sets.strength) {
      const { d, Vy, Vz } = forcesOf(prep, set, at);
      // N and the moments go in as signed values along the member, the shears as their largest
      // sizes.
      check({ N: d.N, My: d.My, Mz: d.Mz, Vy, Vz }, note(key));
    }
    return found();
  }
  const { shape, open } = section;
  if (!shape && !open) return not('no-shape');
  // Strength may depend on thickness, so the flange counts for an I-section and the wall for all
  // others.
  const grade = gradeProps(design.code, own.grade ?? design.grade, shape?.kind === 'I' ? shape.tf : (shape ?? open!).t);
  if (!grade) return not('grade');
  // An unheld length set for the member is a length, not a factor. Without it, twisting takes the
  // length between nodes times the general ratio, and the sway factor has no part in it.
  const lengths = { y: whole.L * k.y, z: across.L * k.z, lt: own.lb ?? across.L * design.lbRatio };
  // A least value of 0 changes nothing, because it is only the lower bound in a maximum.
  const given = { section, shape, ...grade, E: material.E, G: material.G, lengths, leastCm: { y: k.y > 1 ? 0.9 : 0, z: k.z > 1 ? 0.9 : 0 }, design };
  for (const [key, set] of sets.strength) {
    const forces = forcesOf(prep, set, at);
    const why = strength(given, member.tie ? onlyPulled(forces) : forces, note(key));
    // One combination that can't be checked drops the whole member, with the rows already found
    // for earlier ones; a ratio from some combinations alone would mislead.
    if (why) return not(why);
  }
  // The deflection belongs to the whole run, so its first piece alone carries the row; otherwise
  // each piece would repeat it.
  if (whole.members[0] === at) {
    for (const [key, set] of sets.service) {
      const value = deflection(prep, set, whole.members);
      // A deflection of 15 over a length of 6000 with a limit of L/300 gives 15 · 300 / 6000 =
      // 0.75. Values up to 1e-6 are rounding and leave no row.
      if (value > 1e-6) note(key)('deflection', `L/${Math.round(design.deflLimit)}`, (value * design.deflLimit) / whole.L);
    }
  }
  return found();
}

// ---- forces

interface Forces {
  d: Diagram;
  pressed: number; // largest compression
  pulled: number;
  Vy: number;
  Vz: number;
  My: number;
  Mz: number;
  single: boolean; // a single force acts on it
}

function forcesOf(prep: Prepared, set: ResultSet, at: number): Forces {
  // N is positive where the member is pulled. The largest values are taken at the stations, not
  // between them.
  const d = diagram(prep, set, at, STATIONS);
  const most = (values: Float64Array) => values.reduce((largest, value) => Math.max(largest, Math.abs(value)), 0);
  return {
    d, pressed: Math.max(0, -d.N.reduce((a, b) => Math.min(a, b), 0)), pulled: d.N.reduce((a, b) => Math.max(a, b), 0),
    Vy: most(d.Vy), Vz: most(d.Vz), My: most(d.My), Mz: most(d.Mz), single: set.loads[at].some(({ kind, comp }) => kind === 'point' && comp > 0),
  };
}

/// What a brace takes when the one that crosses it gives way.
const onlyPulled = (forces: Forces): Forces => ({ ...forces, pressed: 0, pulled: Math.max(forces.pulled, forces.pressed), d: { ...forces.d, N: forces.d.N.map(Math.abs) } });

/// The largest distance of a bent element from the straight line between its moved ends.
function deflection(prep: Prepared, set: ResultSet, members: readonly number[]): number {
  const points: { s: number; u: Vec3 }[] = [];
  let s = 0;
  for (const at of members) {
    const { i, j, ax } = prep.mem[at];
    const d = diagram(prep, set, at, STATIONS);
    // Later pieces skip their first station, which is the last of the piece before; two pieces
    // give 41 points, not 42.
    for (let k = points.length ? 1 : 0; k <= STATIONS; k++) {
      const part = k / STATIONS;
      // The movement of the two ends, shared out along the piece, plus its own bending turned from
      // local into global directions. Each node has six values in set.u, of which the first three
      // are shifts.
      const u = [0, 1, 2].map((c) => set.u[6 * i + c] * (1 - part) + set.u[6 * j + c] * part + d.v[k] * ax.ey[c] + d.w[k] * ax.ez[c]) as unknown as Vec3;
      points.push({ s: s + d.x[k], u });
    }
    s += ax.L;
  }
  const [first, last] = [points[0].u, points[points.length - 1].u];
  // The direction of the first piece stands for the whole run, which must therefore be straight.
  const { ex } = prep.mem[members[0]].ax;
  let largest = 0;
  for (const { s: at, u } of points) {
    // Takes away the straight line between the moved ends, so sinking or tilting as a whole
    // doesn't count. Here s is the full length and at the place along it.
    const off = u.map((value, c) => value - first[c] - ((last[c] - first[c]) * at) / s);
    // Stretching along the element is no deflection, so that part is taken out before the size is
    // measured.
    const along = off[0] * ex[0] + off[1] * ex[1] + off[2] * ex[2];
    largest = Math.max(largest, Math.hypot(off[0] - along * ex[0], off[1] - along * ex[1], off[2] - along * ex[2]));
  }
  return largest;
}

// ---- strength

interface Given {
  section: FrameModel['sections'][number];
  shape?: FrameModel['sections'][number]['shape'];
  fy: number;
  fu: number;
  E: number;
  G: number;
  /**
   * Buckling lengths with the factors already in them; don't multiply again.
   */
  lengths: { y: number; z: number; lt: number };
  leastCm: { y: number; z: number }; // EN 1993-1-1, table B.3: of members that buckle by swaying
  design: Design;
}

type Note = (check: CheckName, clause: string, ratio: number) => void;

/**
 * Null means that the checks ran and their ratios went to note; a reason means that the section is
 * outside what they cover.
 */
function strength(given: Given, f: Forces, note: Note): WhyNot | null {
  const { shape, design, section } = given;
  const european = design.code === 'en';
  // The open section is there when the shape isn't, since checkMember turned away members with
  // neither.
  if (!shape) return (european ? enOpen({ ...given, open: section.open! }, design.na.steel, f, note) : aiscOpen({ ...given, open: section.open! }, f, note)) ? null : 'class-4';
  if (shape.kind === 'I') return european ? enI(given, shape, f, note) : aiscI(given, shape, f, note);
  const tube = hollow.hollowShape(given.section);
  if (!tube) return 'no-shape';
  return european ? enTube(given, tube, f, note) : aiscTube(given, tube, f, note);
}

/// The worst station of a check that takes all forces of one place together.
function alongIt({ d }: Forces, ratio: (N: number, My: number, Mz: number, V: number) => number): number {
  let worst = 0;
  // N keeps its sign here; the moments and the shear come as sizes. Pairing them by station
  // matters: a beam's largest moment at midspan and its largest shear at the support don't act on
  // the same section.
  for (let k = 0; k < d.x.length; k++) worst = Math.max(worst, ratio(d.N[k], Math.abs(d.My[k]), Math.abs(d.Mz[k]), Math.abs(d.Vz[k])));
  return worst;
}

/**
 * Cross-section checks come first, then lateral-torsional buckling, then what needs compression.
 * The class is found once from the largest compression and decides in all of them between plastic
 * and elastic moduli.
 */
function enI({ section, fy, E, G, lengths, leastCm, design }: Given, shape: Extract<SectionShape, { kind: 'I' }>, f: Forces, note: Note): WhyNot | null {
  const na = design.na.steel;
  const p = en.props(shape, section);
  const cls = en.classUnder(p, fy, f.pressed);
  if (cls > 3) return 'class-4';
  const plain = (p.A * fy) / na.gammaM0;
  if (f.pulled) note('tension', 'EN 1993-1-1 6.2.3', f.pulled / plain);
  if (f.pressed) note('compression', 'EN 1993-1-1 6.2.4', f.pressed / plain);
  const shear = en.shearMajor(p, fy, na);
  note('shear-z', shear.buckling ? 'EN 1993-1-5 5' : 'EN 1993-1-1 6.2.6', f.Vz / shear.VRd);
  note('shear-y', 'EN 1993-1-1 6.2.6', f.Vy / ((p.Avy * fy) / (Math.sqrt(3) * na.gammaM0)));
  // The limit for reduced bending goes by the plastic shear resistance, even where buckling of the
  // web gives the lower VRd.
  note('bending-y', 'EN 1993-1-1 6.2.5', alongIt(f, (_, My, __, V) => My / en.bendingWithShear(p, fy, na, cls, V, shear.VplRd).McRd));
  note('bending-z', 'EN 1993-1-1 6.2.5', f.Mz / (((cls <= 2 ? p.Wplz : p.Welz) * fy) / na.gammaM0));
  note('section', 'EN 1993-1-1 6.2.9', alongIt(f, (N, My, Mz) => en.momentAxial(p, fy, na, cls, N, My, Mz).ratio));

  const { x, My, Mz } = f.d;
  const factor = en.kc(x, My, f.single);
  // An even moment has a factor of 1 and so C1 = 1. One that falls to zero at an end has 1/1.33 =
  // 0.752 and C1 = 1.77, which raises the critical moment.
  const C1 = 1 / factor ** 2;
  const l = na.ltbMethod === 'rolled' ? en.ltbRolled(p, fy, E, G, lengths.lt, C1, cls, na, factor) : en.ltb(p, fy, E, G, lengths.lt, C1, cls, na);
  note('ltb', na.ltbMethod === 'rolled' ? 'EN 1993-1-1 6.3.2.3' : 'EN 1993-1-1 6.3.2.2', f.My / l.MbRd);
  // Lateral-torsional buckling is noted before this, because a beam without any compression needs
  // it too.
  if (!(f.pressed > 0)) return null;
  const b = en.buckling(p, fy, E, G, lengths.y, lengths.z, lengths.lt, na);
  note('buckling', 'EN 1993-1-1 6.3.1', f.pressed / b.NbRd);
  const Cm = { y: Math.max(leastCm.y, en.cm(x, My, f.single)), z: Math.max(leastCm.z, en.cm(x, Mz, f.single)), LT: en.cm(x, My, f.single) };
  // Characteristic values: interaction divides them by gammaM1 itself, so no partial factor
  // belongs here.
  const R = { NRk: p.A * fy, MyRk: (cls <= 2 ? p.Wply : p.Wely) * fy, MzRk: (cls <= 2 ? p.Wplz : p.Welz) * fy };
  // The last argument says that the member is held against twisting, which is so unless the design
  // sets torsionFree.
  const { r1, r2 } = en.interaction({ NEd: f.pressed, My: f.My, Mz: f.Mz }, R, b, l, Cm, cls, na, !design.torsionFree);
  note('member-y', 'EN 1993-1-1 (6.61)', r1);
  note('member-z', 'EN 1993-1-1 (6.62)', r2);
  return null;
}

function enTube({ section, fy, E, lengths, leastCm, design }: Given, shape: NonNullable<ReturnType<typeof hollow.hollowShape>>, f: Forces, note: Note): WhyNot | null {
  const na = design.na.steel;
  const p = hollow.props(shape, section);
  const cls = hollow.enClass(shape, p, fy, f.pressed);
  if (cls > 3) return 'class-4';
  const plain = (p.A * fy) / na.gammaM0;
  // The tube's x and y are the strong and weak axes that are called y and z here; Z is the plastic
  // and S the elastic modulus.
  const [Wy, Wz] = cls <= 2 ? [p.Zx, p.Zy] : [p.Sx, p.Sy];
  if (f.pulled) note('tension', 'EN 1993-1-1 6.2.3', f.pulled / plain);
  if (f.pressed) note('compression', 'EN 1993-1-1 6.2.4', f.pressed / plain);
  const shear = fy / (hollow.SQRT3 * na.gammaM0);
  note('shear-z', 'EN 1993-1-1 6.2.6', f.Vz / (p.Avz * shear));
  note('shear-y', 'EN 1993-1-1 6.2.6', f.Vy / (p.Avy * shear));
  note('bending-y', 'EN 1993-1-1 6.2.5', f.My / ((Wy * fy) / na.gammaM0));
  note('bending-z', 'EN 1993-1-1 6.2.5', f.Mz / ((Wz * fy) / na.gammaM0));
  // A round tube is given its diameter for both sides, so that one call serves both kinds.
  const sides = shape.kind === 'RHS' ? shape : { b: shape.D, h: shape.D, t: shape.t };
  note('section', 'EN 1993-1-1 6.2.9', alongIt(f, (N, My, Mz) => hollow.enMomentAxial(shape, sides, p, fy, na, cls, N, My, Mz).ratio));
  if (!(f.pressed > 0)) return null;
  const b = hollow.enBuckling(shape, p, fy, E, lengths.y, lengths.z, na);
  note('buckling', 'EN 1993-1-1 6.3.1', f.pressed / b.NbRd);
  const { x, My, Mz } = f.d;
  const Cm = { y: Math.max(leastCm.y, en.cm(x, My, f.single)), z: Math.max(leastCm.z, en.cm(x, Mz, f.single)), LT: 1 };
  // tubes don't buckle by twisting
  const { r1, r2 } = en.interaction({ NEd: f.pressed, My: f.My, Mz: f.Mz }, { NRk: p.A * fy, MyRk: Wy * fy, MzRk: Wz * fy }, b, { chiLT: 1 }, Cm, cls, na, true);
  note('member-y', 'EN 1993-1-1 (6.61)', r1);
  note('member-z', 'EN 1993-1-1 (6.62)', r2);
  return null;
}

/// H1-1: forces and moments together.
const together = (Pr: number, Pc: number, Mx: number, My: number): number => (Pr / Pc >= 0.2 ? Pr / Pc + (8 / 9) * (Mx + My) : Pr / (2 * Pc) + Mx + My);

function aiscI({ section, fy, fu, E, G, lengths, design: _ }: Given, shape: Extract<SectionShape, { kind: 'I' }>, f: Forces, note: Note): WhyNot | null {
  const p = aisc.props(shape, section);
  const slender = aisc.slender(p, fy, E);
  // a web that is only lightly pressed is no column's
  const column = f.pressed > 0.1 * 0.9 * fy * p.A;
  // A slender part is a reason only if the force that would buckle it is there.
  if (slender.bending && f.My > 0) return slender.bending.why;
  if (slender.compression && column) return slender.compression.why;
  const x = aisc.flexureMajor(p, fy, E, lengths.lt, aisc.cbOf(f.d.x, f.d.My));
  const y = aisc.flexureMinor(p, fy, E);
  const shear = aisc.shearMajor(p, fy, E);
  const c = aisc.compression(p, fy, E, G, lengths.y, lengths.z, lengths.lt);
  const t = aisc.tension(p, fy, fu);
  if (f.pulled) note('tension', `AISC 360 ${t.clause}`, f.pulled / t.phiPn);
  if (f.pressed) note('buckling', c.mode === 't' ? 'AISC 360 E4' : 'AISC 360 E3', f.pressed / c.phiPn);
  note('shear-z', 'AISC 360 G2', f.Vz / shear.phiVn);
  note('shear-y', 'AISC 360 G6', f.Vy / (0.9 * 0.6 * fy * 2 * p.bf * p.tf));
  // Bending about the strong axis has this one row, also when yielding governs and nothing
  // buckles; the clause tells which.
  note('ltb', x.zone === 'plastic' ? 'AISC 360 F2.1' : 'AISC 360 F2.2', f.My / x.phiMn);
  note('bending-z', 'AISC 360 F6', f.Mz / y.phiMn);
  // The larger of compression and tension goes in with the largest moments, wherever each occurs.
  // At 0.3 of the axial strength and moment parts of 0.4 and 0.1 it gives 0.3 + 8/9 · 0.5 = 0.74.
  note('section', 'AISC 360 H1', f.pressed >= f.pulled ? together(f.pressed, c.phiPn, f.My / x.phiMn, f.Mz / y.phiMn) : together(f.pulled, t.phiPn, f.My / x.phiMn, f.Mz / y.phiMn));
  return null;
}

function aiscTube({ section, fy, fu, E, lengths }: Given, shape: NonNullable<ReturnType<typeof hollow.hollowShape>>, f: Forces, note: Note): WhyNot | null {
  const p = hollow.props(shape, section);
  const sides = shape.kind === 'RHS' ? shape : { b: shape.D, h: shape.D, t: shape.t };
  const s = hollow.aiscStrength(shape, p, sides, fy, E, lengths.y, lengths.z);
  // No strength comes back for walls outside what the tube formulas cover.
  if (!s) return 'slender-wall';
  const t = aisc.tension(p, fy, fu);
  if (f.pulled) note('tension', `AISC 360 ${t.clause}`, f.pulled / t.phiPn);
  if (f.pressed) note('buckling', 'AISC 360 E3', f.pressed / s.phiPn);
  const round = shape.kind === 'CHS';
  note('shear-z', round ? 'AISC 360 G5' : 'AISC 360 G4', f.Vz / s.phiVnz);
  note('shear-y', round ? 'AISC 360 G5' : 'AISC 360 G4', f.Vy / s.phiVny);
  note('bending-y', round ? 'AISC 360 F8' : 'AISC 360 F7', f.My / s.phiMnx);
  note('bending-z', round ? 'AISC 360 F8' : 'AISC 360 F7', f.Mz / s.phiMny);
  note('section', 'AISC 360 H1', f.pressed >= f.pulled ? together(f.pressed, s.phiPn, f.My / s.phiMnx, f.Mz / s.phiMny) : together(f.pulled, t.phiPn, f.My / s.phiMnx, f.Mz / s.phiMny));
  return null;
}

/// A colour for a utilisation, each part from 0 to 1; grey for what isn't checked.
export function utilRamp(u: number | null | undefined): [number, number, number] {
  if (typeof u !== 'number' || !Number.isFinite(u)) return [0.55, 0.55, 0.55];
  const next = RAMP.findIndex(([stop]) => u <= stop);
  // Copies are handed out, so a caller that changes its colour doesn't change the table.
  if (next < 0) return [...RAMP[RAMP.length - 1][1]];
  if (next === 0) return [...RAMP[0][1]];
  const [[low, from], [high, to]] = [RAMP[next - 1], RAMP[next]];
  const part = (u - low) / (high - low);
  // At 0.25, halfway between the stops 0 and 0.5, this gives 0.225, 0.575 and 0.625.
  return [0, 1, 2].map((k) => from[k] + part * (to[k] - from[k])) as [number, number, number];
}

/**
 * Stops must rise, since the first one not below the value is taken. The last two lie so close
 * together that the colour jumps as soon as the limit is passed.
 */
const RAMP: readonly (readonly [number, readonly [number, number, number]])[] = [
  [0, [0.25, 0.45, 0.85]], [0.5, [0.2, 0.7, 0.4]], [0.85, [0.85, 0.7, 0.15]], [1, [0.9, 0.35, 0.1]], [1.0001, [0.8, 0.05, 0.1]],
];
