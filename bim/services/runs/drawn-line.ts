/// From the corners that a person clicks to the line of a run, with its risers. A run leaves a connection the way that
/// this one faces, and comes to one the same way.

import { distance, type Point } from '../../../base/plane';
import { add, mul, type Vector } from '../../../base/plane-frame';
import type { DuctShape } from '../../../engines/flow';
import type { RunEnd } from './run';
import type { RunKind } from './systems';

/// A free connection of equipment or of a fixture that a run can begin or end on, in the plan shown.
export interface Connector {
  mark: Point; // where it is caught: beside its point where several lie over one another
  p: Vector;
  axis: Vector; // out of the piece
  kind: RunKind;
  system: string;
  shape: DuctShape;
  size: number; // mm
  h?: number;
  nominal?: string;
  mat?: string; // of pipes that begin here, when somebody chose it
  direction: 'in' | 'out'; // of the flow through it
  owner: number;
  end: RunEnd;
  label: string;
}

export interface Corner {
  p: Point;
  z: number; // of the leg that leads to it
  tie: number | null; // the height of the run that it lies on
  port?: Pick<Connector, 'p' | 'axis'>;
}

const SHIFT = 300; // mm that a loose run gives way to meet another one
const SAME = 0.5; // mm

const upright = ({ axis }: { axis: Vector }) => Math.abs(axis[2]) > 0.9;

/// `lead` is how far a run goes straight out of a connection before it turns.
export function pointsOf(drawn: readonly Corner[], slope: number, lead = 0): Vector[] {
  const corners = squared(drawn, lead);
  const [first, last] = [corners[0], corners[corners.length - 1]];
  let heights = corners.map(({ z }) => z);
  const level = (from: number, to: number) => void (heights = heights.map((z) => (Math.abs(z - from) < SAME ? to : z)));
  // a line over an upright connection keeps clear of it, and one beside it takes its height when little is missing
  const meet = (port: Corner['port'], at: number) => {
    if (!port) return;
    const clear = port.p[2] + port.axis[2] * lead;
    if (upright(port)) {
      if ((heights[at] - clear) * port.axis[2] < 0) level(heights[at], clear);
    } else if (Math.abs(heights[at] - port.p[2]) <= (slope > 0 ? 0 : 2 * lead)) level(heights[at], port.p[2]);
  };
  meet(first.port, 1);
  if (last.port && !first.port && first.tie === null && !upright(last.port) && new Set(heights).size === 1 && Math.abs(heights[0] - last.port.p[2]) <= SHIFT) level(heights[0], last.port.p[2]);
  meet(last.port, corners.length - 1);

  const points: Vector[] = [];
  const to = ([x, y]: readonly number[], z: number) => {
    const before = points.at(-1);
    if (before && Math.abs(before[2] - z) > SAME) points.push([before[0], before[1], z]);
    const at = points.at(-1);
    if (!at || Math.hypot(at[0] - x, at[1] - y) > SAME) points.push([x, y, z]);
  };
  const straight = ({ p, axis }: Pick<Connector, 'p' | 'axis'>, [x, y]: readonly number[], z: number) => {
    const long = Math.hypot(x - p[0], y - p[1]);
    return Math.abs(z - p[2]) < SAME && long > 0 && ((x - p[0]) * axis[0] + (y - p[1]) * axis[1]) / long > 0.9999;
  };
  const out = ({ p, axis }: Pick<Connector, 'p' | 'axis'>) => add(p, mul(axis, lead));

  if (first.port) {
    points.push([...first.port.p]);
    if (upright(first.port)) points.push([first.port.p[0], first.port.p[1], heights[1]]);
    else if (!straight(first.port, corners[1].p, heights[1])) points.push(out(first.port));
  } else points.push([first.p[0], first.p[1], heights[0]]);
  corners.slice(1, -1).forEach(({ p }, i) => to(p, heights[i + 1]));
  const end = heights[heights.length - 1];
  if (!last.port) {
    to(last.p, end);
    return tied(points, corners, slope);
  }
  const { port } = last;
  const before = points[points.length - 1];
  if (upright(port)) to(port.p, end);
  else if (slope > 0 ? first.port || first.tie !== null : !straight(port, before, end)) {
    to(out(port), end);
    if (Math.abs(end - port.p[2]) > SAME) points.push(out(port));
  }
  const fall = slope * points.reduce((sum, p, i) => (i ? sum + Math.hypot(p[0] - points[i - 1][0], p[1] - points[i - 1][1]) : sum), Math.hypot(port.p[0] - points.at(-1)![0], port.p[1] - points.at(-1)![1]));
  points.push([...port.p]);
  if (!(fall > SAME)) return points;
  // with a fall, a loose run begins higher, and a held one drops at the end
  if (!first.port && first.tie === null && !upright(port)) return points.map(([x, y, z]) => [x, y, z + fall]);
  return points.map((p, i) => (i >= points.length - (upright(port) ? 1 : 2) ? [p[0], p[1], p[2] + fall] : p));
}

/// A leg drawn straight across a connection's way stays so: it moves along by what the run first goes straight out.
function squared(corners: readonly Corner[], lead: number): readonly Corner[] {
  const [{ port }, next, after] = corners;
  if (!port || upright(port) || next.port || next.tie !== null) return corners;
  const { p: [x, y], axis: [u, v] } = port;
  const along = ([a, b]: Point, [c, d]: readonly number[]) => Math.abs((a - c) * u + (b - d) * v);
  const across = ([a, b]: Point, [c, d]: readonly number[]) => Math.abs((a - c) * v - (b - d) * u);
  if (along(next.p, [x, y]) > SAME || across(next.p, [x, y]) < SAME || (after && across(after.p, next.p) > SAME)) return corners;
  return [corners[0], { ...next, p: [next.p[0] + u * lead, next.p[1] + v * lead] }, ...corners.slice(2)];
}

/// A loose run moves up or down to meet the one that it ends on; one that is held at its start, or lies far off, gets
/// a riser there.
function tied(points: Vector[], corners: readonly Corner[], slope: number): Vector[] {
  const [first, last] = [corners[0], corners[corners.length - 1]];
  if (last.tie === null) return points;
  const long = corners.slice(1).reduce((sum, { p }, i) => sum + distance(p, corners[i].p), 0);
  const off = last.tie + slope * long - last.z;
  if (Math.abs(off) < SAME) return points;
  if (first.tie === null && !first.port && (slope > 0 || Math.abs(off) <= SHIFT)) return points.map(([x, y, z]) => [x, y, z + off]);
  return [...points, [last.p[0], last.p[1], last.z + off]];
}
