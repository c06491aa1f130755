/// Refrigerant lines to several units: each branch gets a kit, and the tubes between them get smaller with what is left to
/// carry.

import type { Routed } from '../../../engines/route';
import { add, mul, sub, type Vector } from '../../../base/plane-frame';
import { KIT_LENGTH, KIT_OFFSET } from '../cooling/branch-kit';
import { tubesFor } from '../cooling/line-sets';
import type { EquipmentSpec } from '../equipment/equipment';
import type { Connector } from '../runs/drawn-line';
import type { RunEnd, RunFields } from '../runs/run';
import type { RunSpec } from '../runs/store';

/**
 * What all pieces of a network share. Points and ends differ from piece to piece and are added
 * where each run is made.
 */
type Sized = Omit<RunFields, 'points' | 'ends' | 'valves' | 'instruments' | 'instrumentsSet'>;

export interface RefrigerantNetwork {
  kits: EquipmentSpec[];
  runs: RunSpec[];
}

interface Cut {
  /**
   * Distance along the line from its start, in mm. Cuts are sorted by it.
   */
  s: number;
  at: Vector;
  d: Vector; // of the line there
  line: number; // that leaves
  /**
   * Everything that hangs on the leaving line, with the lines that branch off it in turn.
   */
  kw: number;
}

const far = (a: Vector, b: Vector) => Math.hypot(...sub(b, a));
/**
 * A vector of length zero stays zero instead of turning into NaN.
 */
const unit = (v: Vector): Vector => mul(v, 1 / (Math.hypot(...v) || 1));

/// Where a point lies on a line, and which way the line goes there.
function locate(points: readonly Vector[], p: Vector): { s: number; d: Vector } {
  let walked = 0;
  for (let i = 1; i < points.length; i++) {
    const [a, b] = [points[i - 1], points[i]];
    // The point counts as lying on a leg if the way through it is less than 1 mm longer than the
    // leg. On a leg of 1000, a point 400 along and 10 aside makes it about 0.2 longer, and is
    // taken.
    if (Math.abs(far(a, p) + far(p, b) - far(a, b)) < 1) return { s: walked + far(a, p), d: unit(sub(b, a)) };
    walked += far(a, b);
  }
  // A point on none of the legs is put at the line's end, with the x axis as direction.
  return { s: walked, d: [1, 0, 0] };
}

/// The piece of a line between two places along it.
export function sliceLine(points: readonly Vector[], s0: number, s1: number): Vector[] {
  const found: Vector[] = [];
  const put = (p: Vector) => void ((!found.length || far(found[found.length - 1], p) > 1e-6) && found.push(p));
  let walked = 0;
  for (let i = 1; i < points.length; i++) {
    const [a, b] = [points[i - 1], points[i]];
    const leg = far(a, b);
    // A leg without length would lead to a division by zero in the next line.
    if (!leg) continue;
    const at = (s: number) => add(a, mul(sub(b, a), (s - walked) / leg));
    if (walked + leg >= s0 - 1e-9) {
      // Begins inside the leg that holds s0. With legs of 1000 along x and 500 along y, the piece
      // from 400 to 1200 is (400,0), (1000,0), (1000,200). If s1 lies past the end, the piece
      // stops at the last point.
      if (!found.length) put(at(Math.max(walked, s0)));
      if (walked + leg >= s1) {
        put(at(s1));
        return found;
      }
      put(b);
    }
    walked += leg;
  }
  return found;
}

/// The kit of a branch: turned so that its run lies in the line and its side towards what leaves.
export function kitFor({ at, d, kw }: Pick<Cut, 'at' | 'd' | 'kw'>, out: Vector, through: number, liquid: boolean, storey: string): EquipmentSpec {
  // Level means less than 30° off the horizontal, as d has length 1.
  const level = Math.abs(d[2]) < 0.5;
  // In a level line the kit turns with the line. In an upright one that gives no angle, so it
  // turns until its left side faces the branch: out along x gives -90°.
  const rot = level ? Math.atan2(d[1], d[0]) : Math.atan2(-out[0], out[1]);
  // The sign of the cross product tells the side: a line along x with a branch along y gives 1, so
  // left.
  const branch = !level ? 'left' : Math.abs(out[2]) > 0.5 ? (out[2] > 0 ? 'over' : 'under') : out[0] * -d[1] + out[1] * d[0] > 0 ? 'left' : 'right';
  return {
    storey, kind: 'refnet', guid: '', x: at[0], y: at[1], z: at[2], rot: (rot * 180) / Math.PI,
    values: { line: liquid ? 'liquid' : 'gasline', loada: through, loadb: kw, flow: level ? 'level' : d[2] > 0 ? 'rising' : 'falling', branch },
  };
}

/// `kwOf` says what each unit needs, `guid` names the kits.
export function refrigerantRuns({ source, ends, sized, storey, lines, kwOf, guid }: { source: Connector; ends: readonly Connector[]; sized: Sized; storey: string; lines: Routed['lines']; kwOf(end: Connector): number; guid(): string }): RefrigerantNetwork {
  const liquid = source.system === 'refl';
  const own = lines.map(({ end }) => kwOf(ends[end]));
  // Adds up the tree of lines: one that ends at a unit of 5 kW, with lines of 3 and 2 kW leaving
  // it, carries 10.
  const kwFrom = (i: number): number => own[i] + lines.reduce((sum, { from }, j) => (from?.line === i ? sum + kwFrom(j) : sum), 0);
  const tube = (kw: number): Sized => ({ ...sized, size: tubesFor(kw)[liquid ? 'liquid' : 'gas'] });
  const kits: EquipmentSpec[] = [];
  // Filled while the line that is left is worked through, so that line must come earlier in the
  // list than those that leave it.
  const begins = new Map<number, { end: RunEnd; at: Vector }>(); // of lines that leave another
  const runs = lines.flatMap(({ points, end }, i): RunSpec[] => {
    const cuts = lines
      .flatMap((line, j): Cut[] => (line.from?.line === i ? [{ ...locate(points, line.from.at), at: line.from.at, line: j, kw: kwFrom(j) }] : []))
      .sort((a, b) => a.s - b.s);
    const whole = points.slice(1).reduce((sum, p, k) => sum + far(points[k], p), 0);
    const start = begins.get(i);
    const line: Vector[] = start ? [start.at, ...points.slice(1)] : points;
    // A leaving line starts at the kit's branch port, KIT_OFFSET further on, while the cuts were
    // measured on the full line. All places along it are therefore less by that much.
    const shorter = start ? KIT_OFFSET : 0;
    let [from, left, begin] = [0, kwFrom(i), start?.end ?? (source.end as RunEnd)];
    const found: RunSpec[] = [];
    for (const cut of cuts) {
      left -= cut.kw;
      const out = unit(sub(lines[cut.line].points[1], cut.at));
      const kit = { ...kitFor(cut, out, Math.max(0.1, left), liquid, storey), guid: guid() };
      kits.push(kit);
      const s = cut.s - shorter;
      // The tube before the kit is sized for all that still passes, the one after it for what is
      // left: 10 kW with a branch of 3 gives 10, then 7. Each stops half a kit's length from the
      // cut, which leaves room for the kit.
      found.push({ ...tube(left + cut.kw), storey, points: sliceLine(line, from, s - KIT_LENGTH / 2), ends: [begin, { eq: kit.guid, port: 'inlet' }] });
      begins.set(cut.line, { end: { eq: kit.guid, port: 'branch' }, at: add(cut.at, mul(out, KIT_OFFSET)) });
      [from, begin] = [s + KIT_LENGTH / 2, { eq: kit.guid, port: 'outlet' }];
    }
    return [...found, { ...tube(left), storey, points: sliceLine(line, from, whole - shorter), ends: [begin, ends[end].end] }];
  });
  return { kits, runs };
}
