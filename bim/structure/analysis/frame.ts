/// The frame that is analysed, from the drawn elements. Drawn beams end at the face of a column and hang below its top;
/// here their lines meet. Ends that lie within each other's sections become one node, ends that lie on another member
/// cut it, and crossing members share a node. What moved, what was left out and what had no place is told.

import {
  axesOf, RELEASES, totalLines, totalsOf, type FrameModel, type FrameNode, type FrameSection, type Load, type LoadCase, type Member, type Six, type Support, type Total, type Vec3,
} from '../../../engines/structure';
import { apply } from '../../ifc/geometry/math';
import type { Storeys } from './lateral';
import { FRAME_MATERIALS } from './materials';
import type { FrameElement, SlabElement, Skipped, WallBox } from './read-elements';
import { addSlabs, type SlabPart } from './slabs';
import type { AnalysisSettings, CaseLoad, Link, NodeLock } from './settings';

export const MERGE_TOL = 10; // mm: how near to a node its loads and supports are kept
export const LOCK_TOL = 10;
const SLACK = 20; // mm that members may miss each other by, beyond their sections
const BEYOND = 1; // mm past its end that a point load still counts
const GROUND = 500; // mm above the lowest foot where a column still stands on the ground, though beams meet there

export interface Part {
  /**
   * Index into the members of the model. A drawn element cut at n inner nodes has n + 1 parts, in
   * order from its start.
   */
  k: number; // member of the model
  /**
   * Both distances are measured on the drawn length, not on the length between nodes, because
   * loads are given along the drawn element.
   */
  s0: number; // mm along the drawn element
  s1: number;
}

export interface Note {
  key: string;
  n: number;
}

export interface FrameRecord {
  model: FrameModel;
  parts: Map<string, Part[]>; // by GlobalId
  slabs: SlabPart[];
  skipped: { id: string; why: string; cls: string }[];
  notes: Note[];
  snapped: number; // ends that moved onto other members
  moves: { from: Vec3; to: Vec3 }[];
  leftOut: { id: string; why: 'loose' }[];
  locks: readonly NodeLock[];
  totals: Total[];
  elements: readonly FrameElement[];
  storeys?: Storeys; // none without floors
  fromFile?: boolean; // it is the file's own analysis model
}

const sub = (a: Vec3, b: Vec3): Vec3 => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
const dot = (a: Vec3, b: Vec3): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
const far = (a: Vec3, b: Vec3): number => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
const between = (a: Vec3, b: Vec3, t: number): Vec3 => [a[0] + t * (b[0] - a[0]), a[1] + t * (b[1] - a[1]), a[2] + t * (b[2] - a[2])];

/// For the line through p along o and the stretch q0–q1: how far along each the nearest points lie, and their distance.
export function closest(p: Vec3, o: Vec3, q0: Vec3, q1: Vec3): { s: number; t: number; d: number } {
  const w = sub(q1, q0);
  const r = sub(p, q0);
  const [a, b, c, d0, e] = [dot(o, o), dot(o, w), dot(w, w), dot(o, r), dot(w, r)];
  const den = a * c - b * b;
  // Parallel lines have no single nearest pair and den goes to zero, so p is projected onto the
  // stretch instead and t is held within it.
  if (den < 1e-12 * a * c) {
    const t = Math.min(1, Math.max(0, e / c));
    const q = between(q0, q1, t);
    const s = dot(sub(q, p), o) / a;
    return { s, t, d: far(between(p, [p[0] + o[0], p[1] + o[1], p[2] + o[2]], s), q) };
  }
  const s = (b * e - c * d0) / den;
  const t = (a * e - b * d0) / den;
  return { s, t, d: far([p[0] + s * o[0], p[1] + s * o[1], p[2] + s * o[2]], between(q0, q1, t)) };
}

/// A node while the frame is put together.
interface Joint {
  at: Vec3;
  /**
   * Element index and end, 0 for a and 1 for b. jointOf says the same the other way round, at
   * index 2 * element + end, and the two must be changed together.
   */
  ends: [element: number, end: 0 | 1][];
  on: number[]; // elements that it cuts
}

export interface FrameOptions {
  name: string;
  walls?: readonly WallBox[];
  slabs?: readonly SlabElement[];
}

/**
 * The order matters. Ends are joined first, then laid on other members, then crossings are added;
 * locks move the finished joints, and only then are cuts, supports and lengths taken from their
 * places. Elements that reach no support are dropped before nodes are numbered.
 */
export function frameOfElements(elements: readonly FrameElement[], settings: AnalysisSettings, { name, walls = [], slabs = [] }: FrameOptions): FrameRecord {
  const { joints, jointOf } = joinEnds(elements);
  attach(elements, joints, jointOf);
  cross(elements, joints, jointOf);
  // A lock is kept only if a joint lies within LOCK_TOL of its starting place. Locks run in turn,
  // so a later one sees the places that earlier ones have set.
  const locks = settings.locks.filter(({ from, at }) => {
    const joint = joints.find((each) => far(each.at, from) <= LOCK_TOL);
    if (joint) joint.at = at;
    return joint;
  });

  // Turns the lists round: joints know which elements they cut, and cutsOf needs the joints that
  // cut each element.
  const cutting = elements.map((): number[] => []);
  joints.forEach(({ on }, joint) => on.forEach((at) => cutting[at].push(joint)));
  const cuts = elements.map((element, at) => cutsOf(element, at, cutting[at], joints, jointOf));
  const held = supportsOf(elements, settings, joints, walls);
  const loose = looseElements(elements, cuts, held, joints.length);
  // Joints that were merged away or belong only to loose elements stay out, so they get no id and
  // no node in the model.
  const used = new Set(cuts.flatMap((list, at) => (loose.has(at) ? [] : list.map(({ joint }) => joint))));

  const beamed = elements.some(({ cls }) => cls === 'IFCBEAM');
  // Without any IFCBEAM in the drawing nothing is marked light, since there is then no main beam
  // to tell the others from.
  const light = ({ cls, type }: FrameElement) => beamed && type === 'beam' && cls !== 'IFCBEAM'; // purlins and wall rails

  // Here all is the filtered list of braces, so each pair is compared once. One crossing partner
  // is enough to mark both braces.
  const ties = new Set(elements.filter(({ type }) => type === 'brace').flatMap((one, at, all) => all.slice(at + 1).flatMap((other) => (crossed(one, other) ? [one, other] : []))));

  const sections = new Map<string, FrameSection>();
  const members: Member[] = [];
  const parts = new Map<string, Part[]>();
  const ids = new Map([...used].sort((a, b) => a - b).map((joint, at) => [joint, `N${at + 1}`]));
  const links = new Map(settings.ends.map((each) => [each.member, each]));
  // An element passing through a node counts 2, an element ending there 1, a support 1. A beam end
  // alone on a support gives 2 and may be released; a free tip gives 1 and stays rigid, as a
  // release there would leave the node free to turn.
  const busy = new Map<number, number>(); // how many member ends and supports meet at a node
  for (const joint of held.keys()) busy.set(joint, 1);
  cuts.forEach((list, at) => {
    if (!loose.has(at)) list.forEach(({ joint }, k) => busy.set(joint, (busy.get(joint) ?? 0) + (k && k < list.length - 1 ? 2 : 1)));
  });
  elements.forEach((element, at) => {
    if (loose.has(at)) return;
    const { gid, sec, material, up } = element;
    // Six significant digits let sections that differ only by rounding share one entry. The name
    // is part of the key, so equal values under different names stay apart.
    const key = [sec.name, sec.A, sec.Iy, sec.Iz, sec.J, sec.roll].map((each) => (typeof each === 'number' ? each.toPrecision(6) : each)).join('|');
    if (!sections.has(key)) sections.set(key, { id: `S${sections.size + 1}`, ...sec });
    const list = cuts[at];
    const own: Part[] = [];
    for (let k = 0; k + 1 < list.length; k++) {
      const [from, to] = [list[k], list[k + 1]];
      const [i, j] = [joints[from.joint].at, joints[to.joint].at];
      const { ey, ez } = axesOf(i, j);
      // Angle in degrees from the default ez of the piece to the drawn up direction. If up equals
      // ez it is 0; if up equals -ey it is atan2(1, 0), or 90. It is taken for each piece from its
      // final nodes, since joining may have turned the line.
      const roll = (Math.atan2(-dot(up, ey), dot(up, ez)) * 180) / Math.PI;
      // Releases go only to the two outer ends of the drawn element. Where it is cut in between it
      // stays rigid, so it runs through the node as one continuous member.
      const rel = {
        i: k === 0 && busy.get(from.joint)! > 1 ? releaseOf(element, settings, links.get(gid)?.i, 'i') : RELEASES.rigid,
        j: k === list.length - 2 && busy.get(to.joint)! > 1 ? releaseOf(element, settings, links.get(gid)?.j, 'j') : RELEASES.rigid,
      };
      // Must come before the push below, while members.length is still the index that the new
      // member will get.
      own.push({ k: members.length, s0: from.s, s1: to.s });
      // An uncut element keeps its GlobalId as member id; one cut into two gives gid:1 and gid:2.
      // The optional fields are written only when they differ from the default.
      members.push({
        id: list.length > 2 ? `${gid}:${k + 1}` : gid,
        i: ids.get(from.joint)!, j: ids.get(to.joint)!, section: sections.get(key)!.id, material,
        from: { ref: gid }, ...(light(element) ? { light: true as const } : {}), ...(ties.has(element) ? { tie: true as const } : {}), ...(Math.abs(roll) > 1e-6 ? { roll } : {}), ...([...rel.i, ...rel.j].some(Boolean) ? { rel } : {}),
      });
    }
    parts.set(gid, own);
  });

  const nodes = [...ids].map(([joint, id]): FrameNode => ({ id, x: joints[joint].at[0], y: joints[joint].at[1], z: joints[joint].at[2] }));
  const supports = [...held].flatMap(([joint, { fix, k }]): Support[] => (ids.has(joint) ? [{ node: ids.get(joint)!, fix, ...(k ? { k } : {}) }] : []));
  // Counts element ends, not joints: three ends brought to one node by more than 1 mm are three
  // moves. Crossing joints have no ends and so add none.
  const moves = joints.flatMap(({ at, ends }) => ends.flatMap(([element, end]) => {
    const from = elements[element][end ? 'b' : 'a'];
    return far(from, at) > 1 && !loose.has(element) ? [{ from, to: at }] : [];
  }));
  // Has to come before the loads are placed, because floor loads are spread over the ids of the
  // plates made here.
  const floors = settings.slabs ? addSlabs({ nodes, members, parts, supports }, slabs, walls) : { plates: [], slabs: [], leftOut: [] };
  const materials = new Set([...members.map(({ material }) => material), ...floors.plates.map(({ material }) => material)]);
  const plain = { name, nodes, members, ...(floors.plates.length ? { plates: floors.plates } : {}), sections: [...sections.values()], materials: Object.values(FRAME_MATERIALS).filter(({ id }) => materials.has(id)), supports };
  const long = lengthsOf(plain, parts);
  const lengthOf = (gid: string) => long.get(gid) ?? 0;
  const names = new Map(elements.map((element) => [element.gid, element.name]));
  const loads = loadsOf(settings, { nodes, members, supports, parts, long, plates: floors.plates.map(({ id }) => id) });
  const inWalls = [...held.values()].filter(({ wall }) => wall).length;
  return {
    model: { ...plain, cases: loads.cases, combos: settings.combos },
    parts,
    slabs: floors.slabs,
    skipped: [],
    notes: [
      ...(moves.length ? [{ key: 'frame.note.snapped', n: moves.length }] : []),
      ...(ties.size ? [{ key: 'frame.note.ties', n: ties.size }] : []),
      ...(inWalls ? [{ key: 'frame.note.walls', n: inWalls }] : []),
      ...(loose.size + floors.leftOut.length ? [{ key: 'frame.note.loose', n: loose.size + floors.leftOut.length }] : []),
      ...(!settings.slabs && slabs.length ? [{ key: 'frame.note.slabs-off', n: slabs.length }] : []),
      ...(loads.dropped ? [{ key: 'frame.note.dropped', n: loads.dropped }] : []),
    ],
    snapped: moves.length,
    moves,
    leftOut: [...[...loose].map((at) => elements[at].gid), ...floors.leftOut].map((id) => ({ id, why: 'loose' as const })),
    locks,
    totals: totalsOf(settings.cases as readonly LoadCase[], lengthOf, (gid) => names.get(gid) || gid),
    elements,
  };
}

/// Two braces as long as each other that pass at their middles.
function crossed({ a, b }: FrameElement, { a: c, b: d }: FrameElement): boolean {
  const [one, other] = [far(a, b), far(c, d)];
  return Math.abs(one - other) < 0.05 * one && far(between(a, b, 0.5), between(c, d, 0.5)) < 0.1 * one && Math.abs(dot(sub(b, a), sub(d, c))) < 0.95 * one * other;
}

/// Adds the elements that were not read.
export function withSkipped(frame: FrameRecord, skipped: readonly Skipped[]): FrameRecord {
  const curved = skipped.filter(({ why }) => why === 'curved').length;
  return {
    ...frame,
    skipped: [...frame.skipped, ...skipped.map(({ gid, why, cls }) => ({ id: gid, why, cls }))],
    notes: [...frame.notes, ...(skipped.length ? [{ key: 'frame.note.ifc-not-read', n: skipped.length }] : []), ...(curved ? [{ key: 'frame.note.ifc-curved', n: curved }] : [])],
  };
}

// ---- nodes

const reachOf = ({ size }: FrameElement): number => Math.max(size.width, size.depth) / 2;
const MOST_REACH = 2000; // mm: a wall drawn as a beam must not swallow its neighbours

/// Finds what lies near a point without looking at everything.
class Cells {
  private readonly lists = new Map<string, number[]>();
  constructor(private readonly size: number) {}

  private key = (p: Vec3, d: readonly number[] = [0, 0, 0]): string => p.map((value, k) => Math.floor(value / this.size) + d[k]).join(' ');

  add(p: Vec3, what: number): void {
    const key = this.key(p);
    const list = this.lists.get(key);
    // Neighbouring samples of one member often fall in the same cell; this keeps them from filling
    // its list.
    if (!list) this.lists.set(key, [what]);
    else if (list.at(-1) !== what) list.push(what);
  }

  near(p: Vec3): Set<number> {
    const found = new Set<number>();
    for (const x of [-1, 0, 1]) for (const y of [-1, 0, 1]) for (const z of [-1, 0, 1]) for (const each of this.lists.get(this.key(p, [x, y, z])) ?? []) found.add(each);
    return found;
  }
}

/**
 * The cell must be wide enough for near to find partners one reach away. With a largest reach of
 * 250 it is 521, just over the 520 that together allows for two such sections. The cap keeps one
 * very wide element from putting much of the model into the same cells.
 */
function cellsOf(elements: readonly FrameElement[]): number {
  return Math.min(2 * MOST_REACH, 2 * Math.max(0, ...elements.map(reachOf)) + SLACK + 1);
}

/**
 * Greatest distance at which two elements still count as touching: reaches of 250 and 150 give 250
 * + 150 + 20 = 420 mm.
 */
const together = (a: FrameElement, b: FrameElement): number => Math.min(reachOf(a), MOST_REACH) + Math.min(reachOf(b), MOST_REACH) + SLACK;

/// Ends that lie within each other's sections become one, the nearest first. A column's end keeps its place.
function joinEnds(elements: readonly FrameElement[]): { joints: Joint[]; jointOf: number[] } {
  // Ends are numbered 2 * element + end, so end >> 1 is the element, end & 1 says which end, and
  // end ^ 1 is the other end of the same element.
  const ends = elements.flatMap(({ a, b }) => [a, b]);
  const cells = new Cells(cellsOf(elements));
  ends.forEach((at, end) => cells.add(at, end));
  const pairs = ends.flatMap((at, end) =>
    [...cells.near(at)].flatMap((other) => {
      // Each pair is taken once, from its lower number, and the two ends of one element are no
      // pair. Infinity makes the test below fail.
      const d = other > end && other >> 1 !== end >> 1 ? far(at, ends[other]) : Infinity;
      return d <= together(elements[end >> 1], elements[other >> 1]) ? [{ end, other, d }] : [];
    }),
  );
  // All ends of a group share the same array, so joining two groups means extending one and
  // pointing the ends of the other at it.
  const group = ends.map((_, end) => [end]);
  for (const { end, other } of pairs.sort((p, q) => p.d - q.d)) {
    const [one, two] = [group[end], group[other]];
    // an element's own ends stay apart
    if (one === two || one.some((each) => two.includes(each ^ 1))) continue;
    one.push(...two);
    for (const each of two) group[each] = one;
  }
  const joints: Joint[] = [];
  const jointOf: number[] = [];
  for (const list of new Set(group)) {
    // If columns meet here, only their ends count for the place: a beam end at x = 150 moves to a
    // column at x = 0. Two beam ends at 100 and 200 without a column meet at 150.
    const columns = list.filter((end) => elements[end >> 1].type === 'column');
    const from = columns.length ? columns : list;
    const at = [0, 1, 2].map((k) => from.reduce((sum, end) => sum + ends[end][k], 0) / from.length) as unknown as Vec3;
    for (const end of list) jointOf[end] = joints.length;
    joints.push({ at, ends: list.map((end) => [end >> 1, (end & 1) as 0 | 1]), on: [] });
  }
  return { joints, jointOf };
}

/**
 * Reads the current places of the joints, so the result changes as joints move or merge. It should
 * be asked for anew after either.
 */
const lineOf = (at: number, joints: readonly Joint[], jointOf: readonly number[]): [Vec3, Vec3] => [joints[jointOf[2 * at]].at, joints[jointOf[2 * at + 1]].at];

/// Makes one joint of two. A column's keeps its place, or that of the strongest member.
function merge(elements: readonly FrameElement[], joints: readonly Joint[], jointOf: number[], one: number, other: number): boolean {
  const ends = [...joints[one].ends, ...joints[other].ends];
  if (one === other || new Set(ends.map(([element]) => element)).size < ends.length) return false; // an element's own ends stay apart
  // The large bonus puts any column above any beam or brace; among equals the larger section wins,
  // and on a tie the first joint stays.
  const rank = ({ ends: own }: Joint) => Math.max(...own.map(([element]) => reachOf(elements[element]) + (elements[element].type === 'column' ? 1e6 : 0)));
  const [stays, goes] = rank(joints[one]) >= rank(joints[other]) ? [one, other] : [other, one];
  for (const [element, end] of joints[goes].ends) jointOf[2 * element + end] = stays;
  joints[stays].ends = ends;
  joints[goes].ends = [];
  // The emptied joint keeps its index, so the numbers in jointOf and on stay valid. At infinity no
  // search by distance can find it.
  joints[goes].at = NOWHERE;
  return true;
}
const NOWHERE: Vec3 = [Infinity, Infinity, Infinity];

/// Cuts members where the ends of others lie on them, and brings these ends onto them. Beside a member's own end they
/// join that.
function attach(elements: readonly FrameElement[], joints: Joint[], jointOf: number[]): void {
  const size = cellsOf(elements);
  const cells = new Cells(size);
  elements.forEach((_, at) => {
    const [a, b] = lineOf(at, joints, jointOf);
    // The extra step keeps the samples closer than one cell. A line of 6000 mm in cells of 521
    // gets 13 steps of about 462 mm.
    const steps = Math.ceil(far(a, b) / size) + 1;
    for (let k = 0; k <= steps; k++) cells.add(between(a, b, k / steps), at);
  });
  joints.forEach((joint, index) => {
    if (!joint.ends.length) return;
    for (const at of cells.near(joint.at)) {
      // The joint may have been merged away or gained elements earlier in this same loop, so both
      // conditions are looked at again for every candidate.
      if (!joint.ends.length || joint.ends.some(([element]) => element === at)) continue;
      const [a, b] = lineOf(at, joints, jointOf);
      const t = dot(sub(joint.at, a), sub(b, a)) / dot(sub(b, a), sub(b, a));
      // Written as a negation so that NaN, from a member of zero length, is passed over as well.
      if (!(t > 0 && t < 1)) continue;
      const d = far(joint.at, between(a, b, t));
      const reach = Math.max(...joint.ends.map(([element]) => together(elements[element], elements[at])));
      if (!(d <= reach)) continue;
      const toEnd = Math.min(t, 1 - t) * far(a, b);
      // With a reach of 420, an end that lands 200 mm from the end of a member joins that end,
      // while one landing 1000 mm away cuts the member. If joining is refused, the member is cut
      // after all.
      if (toEnd > reach || !merge(elements, joints, jointOf, index, jointOf[2 * at + (t < 0.5 ? 0 : 1)])) joint.on.push(at);
    }
  });
  // an end may lie on a member that itself moves
  for (let round = 0; round < 4; round++) {
    for (const joint of joints) {
      const [on] = joint.on;
      if (on === undefined || !joint.ends.length) continue;
      const [a, b] = lineOf(on, joints, jointOf);
      const t = dot(sub(joint.at, a), sub(b, a)) / dot(sub(b, a), sub(b, a));
      const p = between(a, b, Math.min(1, Math.max(0, t)));
      const standing = joint.ends.some(([element]) => elements[element].type === 'column');
      // columns stay upright, and beams level
      if (elements[on].type === 'column') joint.at = [p[0], p[1], joint.at[2]];
      else joint.at = standing ? [joint.at[0], joint.at[1], p[2]] : p;
    }
  }
}

/// Members that pass through each other share a node there; braces pass by.
function cross(elements: readonly FrameElement[], joints: Joint[], jointOf: readonly number[]): void {
  const size = Math.max(cellsOf(elements), 1000);
  const cells = new Cells(size);
  const shared = new Map<number, Set<number>>(); // the joints of each element
  joints.forEach(({ ends, on }, joint) => {
    for (const at of [...ends.map(([element]) => element), ...on]) shared.set(at, (shared.get(at) ?? new Set()).add(joint));
  });
  elements.forEach((element, at) => {
    // Leaves before the brace is put into the cells, so others don't find it either.
    if (element.type === 'brace') return;
    const [a, b] = lineOf(at, joints, jointOf);
    const steps = Math.ceil(far(a, b) / size) + 1;
    const near = new Set<number>();
    for (let k = 0; k <= steps; k++) {
      const p = between(a, b, k / steps);
      // Asked before the element's own sample is added, and only against elements handled earlier,
      // so each pair comes up once.
      for (const other of cells.near(p)) near.add(other);
      cells.add(p, at);
    }
    for (const other of near) {
      if (other === at) continue;
      const [p, q] = lineOf(other, joints, jointOf);
      const [o, w] = [sub(b, a), sub(q, p)];
      // Squared cosine above 0.97 means less than about 10° between the lines, where the crossing
      // point would be poorly defined.
      if (dot(o, w) ** 2 > 0.97 * dot(o, o) * dot(w, w)) continue; // along each other
      const { s, t, d } = closest(a, o, p, q);
      const reach = together(element, elements[other]);
      // Both crossing points must lie strictly inside their members, as ends are dealt with in
      // attach. A distance that is NaN also leaves here.
      if (!(d <= reach) || s <= 0 || s >= 1 || t <= 0 || t >= 1) continue;
      const at1 = between(a, b, s);
      const at2 = between(p, q, t);
      // where one of them ends beside the other, they meet already
      if ([...(shared.get(at) ?? [])].some((joint) => shared.get(other)?.has(joint) && far(joints[joint].at, at1) < 2 * reach)) continue;
      // Columns stay upright: the node takes their x and y and the height of the other member.
      // Otherwise both meet halfway, so beams at heights 3000 and 3200 share a node at 3100.
      const place: Vec3 = element.type === 'column' ? [at1[0], at1[1], at2[2]] : elements[other].type === 'column' ? [at2[0], at2[1], at1[2]] : between(at1, at2, 0.5);
      const joint = joints.length;
      // No element ends here, so ends stays empty. Listing both in on is what later cuts them at
      // this joint.
      joints.push({ at: place, ends: [], on: [at, other] });
      // Recorded at once, so that a later pair can tell that these elements already meet here.
      for (const each of [at, other]) shared.set(each, (shared.get(each) ?? new Set()).add(joint));
    }
  });
}

interface Cut {
  joint: number;
  s: number; // mm along the drawn element
}

/**
 * Lists the nodes along an element from start to end; each neighbouring pair becomes one member.
 * The share t is found on the joined line and applied to the drawn length: drawn 5700 mm but 6000
 * mm between nodes, a joint at the middle gets s = 2850.
 */
function cutsOf(element: FrameElement, at: number, cutting: readonly number[], joints: readonly Joint[], jointOf: readonly number[]): Cut[] {
  const [a, b] = lineOf(at, joints, jointOf);
  const long = far(element.a, element.b);
  const inner = cutting.flatMap((joint) => {
    const t = dot(sub(joints[joint].at, a), sub(b, a)) / dot(sub(b, a), sub(b, a));
    // Drops cuts that fall on an end, which would give pieces of no length, and joints that were
    // merged away, whose place at infinity gives no t within range.
    return t > 1e-6 && t < 1 - 1e-6 ? [{ joint, s: t * long }] : [];
  });
  return [{ joint: jointOf[2 * at], s: 0 }, ...inner.sort((p, q) => p.s - q.s), { joint: jointOf[2 * at + 1], s: long }].filter((cut, k, all) => !k || joints[cut.joint].at !== joints[all[k - 1].joint].at);
}

// ---- supports and releases

interface Held {
  fix: Six;
  k?: readonly number[];
  wall?: boolean;
}

/**
 * Shifts along X, Y and Z, then turns about them. The pinned foot still holds the turn about Z, or
 * an upright column could spin on it.
 */
const FEET: Record<'fixed' | 'pinned', Six> = { fixed: [true, true, true, true, true, true], pinned: [true, true, true, false, false, true] };
/// A beam that lies on two walls could spin about itself: its seats hold it by a hair.
const SEAT: Held = { fix: [true, true, true, false, false, false], k: [0, 0, 0, 1e4, 1e4, 1e4], wall: true };

/**
 * Works in three passes: column feet, then beam ends in walls where no column stands, then the
 * supports from the settings, which override both.
 */
function supportsOf(elements: readonly FrameElement[], { bases, supports }: AnalysisSettings, joints: readonly Joint[], walls: readonly WallBox[]): Map<number, Held> {
  const held = new Map<number, Held>();
  const upright = (at: number) => elements[at].type === 'column';
  const lower = (at: number): 0 | 1 => (elements[at].a[2] <= elements[at].b[2] ? 0 : 1);
  // A foot is the lower end of a column where no other column ends from below and which lies on no
  // other member. The base of an upper storey column is therefore no foot.
  const feet = joints.flatMap(({ ends, on }, joint) => (!on.length && ends.some(([at, end]) => upright(at) && end === lower(at)) && !ends.some(([at, end]) => upright(at) && end !== lower(at)) ? [joint] : []));
  const lowest = Math.min(...feet.map((joint) => joints[joint].at[2]));
  for (const joint of feet) {
    const { at, ends } = joints[joint];
    // A foot where only columns meet is held at any height. If other members meet there too, it
    // must be near the lowest foot: with that at 0, a foot with ground beams at 400 is held, one
    // on beam ends at 3000 is not.
    if (ends.every(([element]) => upright(element)) || at[2] <= lowest + GROUND) held.set(joint, { fix: FEET[bases] });
  }
  joints.forEach(({ ends, on }, joint) => {
    if (held.has(joint) || on.length || ends.some(([at]) => upright(at))) return;
    if (ends.some(([at, end]) => inWall(elements[at], end, walls))) held.set(joint, SEAT);
  });
  for (const { at, fix } of supports) {
    const joint = joints.findIndex((each) => far(each.at, at) <= MERGE_TOL);
    if (joint < 0) continue;
    // A support that holds something replaces what was found before; one with nothing held takes
    // the support away. One that is near no joint is passed over.
    if (fix.some(Boolean)) held.set(joint, { fix });
    else held.delete(joint);
  }
  return held;
}

/**
 * Tests the drawn end, not the joined one, in the wall's own coordinates.
 */
function inWall({ a, b, size }: FrameElement, end: 0 | 1, walls: readonly WallBox[]): boolean {
  const at = end ? b : a;
  return walls.some(({ toWall, min, max }) => {
    const p = apply(toWall, at[0], at[1], at[2]);
    // The top is raised by the depth of the beam, since the axis of a beam resting on the wall
    // lies above it. With the top at 2700 and a depth of 300, an axis at 2850 still counts as
    // seated.
    return p[0] >= min[0] - SLACK && p[0] <= max[0] + SLACK && p[1] >= min[1] - SLACK && p[1] <= max[1] + SLACK && p[2] >= min[2] && p[2] <= max[2] + size.depth;
  });
}

function releaseOf({ type }: FrameElement, { beamEnds, braces }: AnalysisSettings, own: Link | undefined, end: 'i' | 'j'): Six {
  // A link given for this end comes first, then the general setting for braces or beams. Columns
  // are rigid unless their own link says otherwise.
  const link = own ?? (type === 'brace' ? braces : type === 'beam' ? beamEnds : 'rigid');
  if (link === 'rigid') return RELEASES.rigid;
  return type === 'brace' && end === 'i' ? RELEASES.truss : RELEASES.pinned;
}

/// Elements that hang on nothing that is held.
function looseElements(elements: readonly FrameElement[], cuts: readonly Cut[][], held: ReadonlyMap<number, Held>, count: number): Set<number> {
  const root = Array.from({ length: count }, (_, at) => at);
  const find = (at: number): number => {
    // Shortens the path while walking it, so that later searches take fewer steps.
    while (root[at] !== at) at = root[at] = root[root[at]];
    return at;
  };
  for (const [first, ...rest] of cuts) for (const { joint } of rest) root[find(joint)] = find(first.joint);
  const grounds = new Set([...held.keys()].map(find));
  return new Set(elements.flatMap((_, at) => (cuts[at].length < 2 || !grounds.has(find(cuts[at][0].joint)) ? [at] : [])));
}

// ---- loads

type Plain = Pick<FrameModel, 'nodes' | 'members'>;

/// How long each drawn element is in the frame.
function lengthsOf({ nodes, members }: Plain, parts: ReadonlyMap<string, readonly Part[]>): Map<string, number> {
  const at = new Map(nodes.map(({ id, x, y, z }) => [id, [x, y, z] as Vec3]));
  return new Map([...parts].map(([gid, own]) => [gid, own.reduce((sum, { k }) => sum + far(at.get(members[k].i)!, at.get(members[k].j)!), 0)]));
}

/**
 * Turns loads on drawn elements and places into loads on members and nodes. Nodes are looked up by
 * position because their ids are numbered anew whenever the frame is built. What finds no place is
 * counted, not reported as an error.
 */
function loadsOf({ cases }: AnalysisSettings, { nodes, members, supports, parts, long, plates }: Plain & { supports: readonly Support[] } & { parts: ReadonlyMap<string, readonly Part[]>; long: ReadonlyMap<string, number>; plates: readonly string[] }): { cases: LoadCase[]; dropped: number } {
  const at = new Map(nodes.map(({ id, x, y, z }) => [id, [x, y, z] as Vec3]));
  let dropped = 0;
  // Counts and gives an empty list, so that callers can return it and flatMap leaves nothing
  // behind.
  const drop = (): Load[] => {
    dropped++;
    return [];
  };
  const place = (load: Exclude<CaseLoad, { type: 'total' }>): Load[] => {
    if (load.type === 'floor') return plates.length ? plates.map((plate): Load => ({ type: 'area', plate, dir: 'Z', p: load.p })) : drop();
    if (load.type === 'node') {
      const node = nodes.find(({ id }) => far(at.get(id)!, load.at) <= MERGE_TOL);
      return node ? [{ type: 'node', node: node.id, F: load.F }] : drop();
    }
    if (load.type === 'settle') {
      const node = nodes.find(({ id }) => far(at.get(id)!, load.at) <= MERGE_TOL);
      // A settlement needs a support that holds the node in that very direction; without one there
      // is nothing to impose it on.
      return node && supports.some((each) => each.node === node.id && each.fix['XYZ'.indexOf(load.dir)]) ? [{ type: 'settle', node: node.id, dir: load.dir, by: load.by }] : drop();
    }
    const own = parts.get(load.member);
    if (!own?.length) return drop();
    const whole = own.at(-1)!.s1;
    /// Distances along a piece, which may have been stretched to meet others.
    const scaled = ({ k, s0, s1 }: Part, s: number) => ((s - s0) * far(at.get(members[k].i)!, at.get(members[k].j)!)) / (s1 - s0);
    if (load.type === 'point') {
      if (load.a > whole + BEYOND) return drop();
      const a = Math.min(load.a, whole);
      // A load exactly on a cut fits both pieces; find takes the first, so it is applied once.
      const part = own.find(({ s0, s1 }) => a >= s0 - 1e-9 && a <= s1 + 1e-9) ?? own.at(-1)!;
      return [{ type: 'point', member: members[part.k].id, dir: load.dir, P: load.P, a: Math.max(0, scaled(part, a)) }];
    }
    const { a = 0, b = whole, w, w2 = w } = load;
    // Intensity at a drawn distance. From 2 to 6 over 0–4000 it is 3 at 1000, so an element cut
    // there carries 2 to 3 on its first piece and 3 to 6 on its second.
    const along = (s: number) => (b > a ? w + ((w2 - w) * (s - a)) / (b - a) : w);
    const found = own.flatMap((part): Load[] => {
      const [s0, s1] = [Math.max(a, part.s0), Math.min(b, part.s1)];
      // Pieces outside the loaded stretch, or touching it only at a point, get no load. If that
      // holds for all pieces, the whole load counts as dropped.
      if (!(s1 - s0 > 1e-6)) return [];
      return [{ type: 'udl', member: members[part.k].id, dir: load.dir, w: along(s0), w2: along(s1), a: scaled(part, s0), b: scaled(part, s1) }];
    });
    return found.length ? found : drop();
  };
  const placed = cases.map(({ id, name, kind, selfWeight, loads }): LoadCase => {
    // Totals are turned into line loads over the lengths in the frame, then placed like the
    // others. Node, floor and settlement loads have no member and go round this step.
    const lines = totalLines(loads.filter(({ type }) => type !== 'node' && type !== 'floor' && type !== 'settle') as Load[], (gid) => long.get(gid) ?? 0) as Exclude<CaseLoad, { type: 'total' }>[];
    // A total whose members all lack a length is counted here.
    const lost = loads.filter((load) => load.type === 'total' && !load.members.some((gid) => long.get(gid))).length;
    dropped += lost;
    return { id, name, kind, selfWeight, loads: [...loads.filter((load): load is Extract<CaseLoad, { type: 'node' | 'floor' | 'settle' }> => load.type === 'node' || load.type === 'floor' || load.type === 'settle'), ...lines].flatMap(place) };
  });
  return { cases: placed, dropped };
}
