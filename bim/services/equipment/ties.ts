/// Runs that end on a piece of equipment go where its port goes. The leg at the port keeps its direction: the next
/// corner gives way, or the leg gets an offset in its middle; one too small for bends leaves it leaning a little.

import { add, dot, mul, sub, type Vector } from '../../../base/plane-frame';
import type { ModelWriter } from '../../write/writer';
import { connectionsOf, portsOfParts } from '../runs/ports';
import { runVertices, sectionOf, type Run, type RunEnd } from '../runs/run';
import { readRuns, writeDef } from '../runs/store';
import type { PlacedPort } from './equipment';

const AT = 1; // mm
const ROOM = 400; // mm of a leg that takes an offset

/// Ports of pieces by GlobalId.
export type TiedPort = Omit<PlacedPort, 'local'>;
export type PortsOf = ReadonlyMap<string, readonly TiedPort[]>;

/// `old` has the ports as they were, `fresh` those of the same pieces as they are; one that is missing is gone. It
/// gives the storeys of the runs that changed.
export function followPorts(w: ModelWriter, old: PortsOf, fresh: PortsOf): Set<number> {
  const storeys = new Set<number>();
  for (const run of readRuns(w)) {
    let points = run.points;
    const ends: [RunEnd, RunEnd] = [...run.ends];
    for (const e of [0, 1] as const) {
      const end = ends[e];
      const was = end && old.get(end.eq)?.find(({ name }) => name === end.port);
      if (!end || !old.has(end.eq)) continue;
      const port = was && successor(was, fresh.get(end.eq) ?? [], old.get(end.eq)!);
      const verts = runVertices(run);
      const stood = verts.at(e ? -1 : 0);
      if (!port || !was || !stood || Math.hypot(...sub(stood, was.at)) > AT) ends[e] = null;
      else {
        if (Math.hypot(...sub(port.at, was.at)) > 0.01) points = shifted(points, e, sub(port.at, was.at), { loose: isLoose(w, run, e ? 0 : 1), bend: sectionOf(run)?.R ?? sectionOf(run)?.w ?? 0 });
        if (port.name !== end.port) ends[e] = { eq: end.eq, port: port.name };
      }
    }
    if (points === run.points && ends[0] === run.ends[0] && ends[1] === run.ends[1]) continue;
    writeDef(w, run.id, { ...run, points, ends });
    storeys.add(run.storey);
  }
  return storeys;
}

/// The port that takes the place of another one: that of its name, else the only new one for the same use.
function successor(was: TiedPort, now: readonly TiedPort[], old: readonly TiedPort[]): TiedPort | undefined {
  const same = now.find(({ name }) => name === was.name);
  if (same) return same;
  const fit = now.filter(({ kind, system, direction, name }) => kind === was.kind && system === was.system && direction === was.direction && !old.some((one) => one.name === name));
  return fit.length === 1 ? fit[0] : undefined;
}

/// Whether nothing is joined to an end of a run.
function isLoose(w: ModelWriter, { ends, parts }: Run, e: 0 | 1): boolean {
  const part = parts.at(e ? -1 : 0);
  const port = part === undefined ? undefined : portsOfParts(w, [part]).at(e ? 1 : 0);
  return !ends[e] && (port === undefined || !connectionsOf(w, port).length);
}

/// A line whose first or last corner has moved. `loose` says that its other end is free, `bend` the radius of its bends.
export function shifted(points: Run['points'], e: 0 | 1, by: Vector, { loose = false, bend = 0 } = {}): Vector[] {
  const line = e ? points.toReversed() : [...points];
  const [a, b, c] = line;
  if (!b) return [add(a, by)];
  const long = Math.hypot(...sub(b, a));
  const d = mul(sub(b, a), 1 / (long || 1));
  const across = sub(by, mul(d, dot(by, d)));
  const off = Math.hypot(...across);
  line[0] = add(a, by);
  if (off > 0.01) {
    const next = c && sub(c, b);
    const slides = next && Math.abs(dot(next, across)) > 0.9999 * Math.hypot(...next) * off;
    if (slides || (!c && loose)) line[1] = add(b, across);
    else if (long > ROOM + 4 * bend && off > 2.5 * bend) line.splice(1, 0, add(add(a, mul(d, long / 2)), across), add(a, mul(d, long / 2)));
  }
  return e ? line.reverse() : line;
}
