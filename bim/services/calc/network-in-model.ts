/// The runs of one system as a network: pieces between corners where runs meet, and ends with what stands there. Points are
/// world millimetres, so that risers join the storeys.

import { project, turn, type Piece, type Point3 } from '../../../engines/flow';
import type { Vector } from '../../../base/plane-frame';
import { apply, type Matrix } from '../../ifc/geometry/math';
import type { ModelWriter } from '../../write/writer';
import { builtOf, readEquipment, type Equipment } from '../equipment/equipment';
import { fixtureKind } from '../fixtures/fixtures';
import { ownerOf } from '../run-ends';
import { connectionsOf, portsOfParts } from '../runs/ports';
import { runVertices, sectionOf, type Run, type RunSection } from '../runs/run';
import { readRuns } from '../runs/store';
import type { RunKind } from '../runs/systems';

export interface SystemRun {
  run: Run;
  sec: RunSection;
  verts: Vector[];
}

export interface NetPiece extends Piece {
  run: SystemRun;
  valves: string[];
  from: number; // along its run
}

/// What a run ends on.
export interface Connection {
  owner: number;
  port: string;
  direction: 'in' | 'out'; // of the flow through its port
  fixture: string | null;
  eq: Equipment | null;
  name: string;
}

export interface NetEnd {
  key: string; // its run's GlobalId with 0 or 1 for the end
  node: string;
  run: SystemRun;
  p: Vector;
  connection: Connection | null; // null for an open end
}

export interface Network {
  runs: SystemRun[];
  pieces: NetPiece[];
  ends: NetEnd[]; // those where no other run goes on
}

/**
 * Gives the runs of one kind and system with their corners moved from the storey's frame to world
 * millimetres. A run for which no section is found is left out.
 */
export function runsOfSystem(w: ModelWriter, kind: RunKind, system: string): SystemRun[] {
  // Keeps one matrix for each storey, so that it is not worked out again for every run on it.
  const worlds = new Map<number, Matrix>();
  return readRuns(w).flatMap((run): SystemRun[] => {
    const sec = run.kind === kind && run.system === system ? sectionOf(run) : null;
    if (!sec) return [];
    if (!worlds.has(run.storey)) worlds.set(run.storey, w.storeyWorld(run.storey));
    const world = worlds.get(run.storey)!;
    return [{ run, sec, verts: runVertices(run).map(([x, y, z]) => apply(world, x, y, z)) }];
  });
}

const MEETING = 2; // mm
/**
 * Length of a polyline in the unit of its points: (0,0,0), (3000,0,0), (3000,4000,0) gives 7000,
 * and a single point gives 0.
 */
const long = (verts: readonly Point3[]) => verts.reduce((sum, p, i) => (i ? sum + Math.hypot(p[0] - verts[i - 1][0], p[1] - verts[i - 1][1], p[2] - verts[i - 1][2]) : 0), 0);

/**
 * Projects both ends of each run onto the other runs. A hit cuts the other run at that place and
 * merges the two places into one node; the pieces are then the stretches between neighbouring
 * cuts. Runs of fewer than two points are dropped first, as they have no direction or length.
 */
export function readNetwork(w: ModelWriter, kind: RunKind, system: string): Network {
  const runs = runsOfSystem(w, kind, system).filter(({ verts }) => verts.length > 1);
  // Boxes around the runs spare most projections. Their margin must not be less than the distance
  // allowed below, or true joints would be missed: a section 100 mm wide gets 52 mm here against
  // 51 there.
  const boxes = runs.map(({ verts, sec }) => {
    const about = Math.max(sec.w, sec.h) / 2 + MEETING;
    return [0, 1, 2].map((axis) => [Math.min(...verts.map((p) => p[axis])) - about, Math.max(...verts.map((p) => p[axis])) + about]);
  });
  // places along runs, those that meet being one node
  const stations = runs.map(({ verts }) => new Set([0, long(verts)]));
  // Links a merged place to the one that stands for it; a place without an entry stands for
  // itself. Only such end places are ever linked, and never to themselves, so the walk in find
  // comes to an end.
  const same = new Map<string, string>();
  const find = (key: string): string => {
    let at = key;
    while (same.has(at)) at = same.get(at)!;
    return at;
  };
  // Takes up a cut that is already within 2 mm instead of adding another, so that near hits do not
  // leave slivers. The key holds the run's index and the place in thousandths of a millimetre:
  // 1500.2 on run 3 is "3@1500200".
  const place = (i: number, s: number) => {
    const there = [...stations[i]].find((each) => Math.abs(each - s) < MEETING);
    if (there === undefined) stations[i].add(s);
    return `${i}@${Math.round((there ?? s) * 1000)}`;
  };
  // Run ends where another run goes on, as index and 0 or 1.
  const met = new Set<string>();
  const far = runs.map(({ verts }) => long(verts));
  runs.forEach(({ verts }, i) => {
    for (const e of [0, 1] as const) {
      const p = verts[e ? verts.length - 1 : 0];
      runs.forEach((other, j) => {
        if (i === j || boxes[j].some(([from, to], axis) => p[axis] < from || p[axis] > to)) return;
        const { s, d } = project(other.verts, p);
        // Distance is measured to the centre line, so half the larger side is allowed for a branch
        // that stops at the wall of a wide trunk.
        if (d > Math.max(MEETING, Math.max(other.sec.w, other.sec.h) / 2 + 1)) return;
        const [a, b] = [find(place(i, e ? far[i] : 0)), find(place(j, s))];
        if (a !== b) same.set(a, b);
        met.add(`${i}:${e}`);
        // A hit near an end of the other run marks that end too; one in its middle, as at a tee,
        // marks just the branch. With a length of 4000, a hit at 3999 marks end 1.
        if (s < MEETING) met.add(`${j}:0`);
        if (s > far[j] - MEETING) met.add(`${j}:1`);
      });
    }
  });
  // Right only once all ends have been compared, since a later merge can change what stands for a
  // node.
  const node = (i: number, s: number) => find(`${i}@${Math.round(s * 1000)}`);

  const pieces = runs.flatMap((run, i): NetPiece[] => {
    // Cuts were added in the order they were found, so they are sorted by number before neighbours
    // are paired.
    const stops = [...stations[i]].sort((a, b) => a - b);
    return stops.slice(1).map((to, k) => {
      const from = stops[k];
      const verts = between(run.verts, from, to);
      // An uncut run keeps its bare GlobalId as the piece's id, and a cut one adds a colon and the
      // index, which the reports split off again. A valve exactly on a cut counts for the piece
      // that starts there, not for both.
      return {
        id: stops.length > 2 ? `${run.run.guid}:${k}` : run.run.guid,
        a: node(i, from), b: node(i, to), verts, dz: verts[verts.length - 1][2] - verts[0][2],
        bends: verts.slice(1, -1).map((p, n) => turn(verts[n], p, verts[n + 2])),
        run, from,
        valves: run.run.valves.filter(({ s }) => s >= from && s < to).map(({ kind: valve }) => valve),
      };
    });
  });

  const equipment = new Map(readEquipment(w).map((eq) => [eq.id, eq]));
  const ends = runs.flatMap((run, i) =>
    ([0, 1] as const).flatMap((e): NetEnd[] => {
      const connection = connectionOf(w, run.run, e, equipment);
      // An end where another run goes on is still kept if an element is connected to it.
      if (met.has(`${i}:${e}`) && !connection) return [];
      return [{ key: `${run.run.guid}:${e}`, node: node(i, e ? far[i] : 0), run, p: run.verts[e ? run.verts.length - 1 : 0], connection }];
    }),
  );
  return { runs, pieces, ends };
}

/// A stretch of a polyline with its corners.
function between(verts: readonly Vector[], from: number, to: number): Vector[] {
  // From 1000 to 5000 on legs of 3000 and 4000, the first leg gives the points at 1000 and 3000
  // and the second adds the one 2000 along it: three points, the corner in the middle.
  const found: Vector[] = [];
  let walked = 0;
  for (let i = 1; i < verts.length; i++) {
    const [a, b] = [verts[i - 1], verts[i]];
    const leg = long([a, b]);
    const at = (s: number): Vector => [a[0] + ((b[0] - a[0]) * s) / leg, a[1] + ((b[1] - a[1]) * s) / leg, a[2] + ((b[2] - a[2]) * s) / leg];
    // The small margin keeps out a leg that the stretch merely touches, which would add a doubled
    // point. A leg of no length is skipped before at() could divide by zero.
    if (leg > 0 && walked + leg > from + 1e-6 && walked < to - 1e-6) {
      if (!found.length) found.push(at(Math.max(0, from - walked)));
      found.push(at(Math.min(leg, to - walked)));
    }
    walked += leg;
  }
  return found;
}

/**
 * Goes from the run's first or last part to its outer port, over the relation to the port
 * opposite, and on to that port's owner. Any gap on the way means an open end.
 */
function connectionOf(w: ModelWriter, run: Run, e: 0 | 1, equipment: ReadonlyMap<number, Equipment>): Connection | null {
  const part = run.parts.at(e ? -1 : 0);
  const own = part === undefined ? undefined : portsOfParts(w, [part]).at(e ? 1 : 0);
  const [relation] = own === undefined ? [] : connectionsOf(w, own);
  // The run's port may stand on either side of the relation, so the one that differs from it is
  // taken.
  const other = relation === undefined ? undefined : ['RelatingPort', 'RelatedPort'].map((side) => w.read.r(relation, side)).find((port) => port !== own);
  const owner = other === undefined ? null : ownerOf(w, other);
  // what is joined to another run's part is no end
  if (other === undefined || owner === null || w.relationsOf(owner, 'IFCRELAGGREGATES', 'RelatedObjects').length) return null;
  const eq = equipment.get(owner) ?? null;
  const port = w.read.str(w.read.a(other, 'Name')) ?? '';
  // Equipment answers by its built port of the same name. For the rest the file's FlowDirection
  // decides, where anything but SOURCE, even a missing value, counts as in.
  const direction = eq ? builtOf(eq).ports.find(({ name }) => name === port)?.direction : undefined;
  return { owner, port, eq, fixture: fixtureKind(w, owner), direction: direction ?? (w.read.enm(w.read.a(other, 'FlowDirection')) === 'SOURCE' ? 'out' : 'in'), name: eq?.tag || (w.read.str(w.read.a(owner, 'Name')) ?? '') };
}

/// The ends that a network can begin at, the likeliest first: equipment that sends off, then open ends, the widest first.
export const sourcesOf = ({ ends }: Network, towards: 'in' | 'out' = 'out'): NetEnd[] =>
  ends
    .filter(({ connection }) => !connection || (connection.direction === towards && !connection.fixture))
    .sort((a, b) => Number(!!b.connection) - Number(!!a.connection) || b.run.sec.w * b.run.sec.h - a.run.sec.w * a.run.sec.h);
