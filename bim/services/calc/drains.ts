/// The model's drains: which are too small for the fixtures beyond them, and their slopes made anew from the outlet.

import { accumulate, buildTree, drainSize, FIXTURES, reslope, type DrainStandard, type SlopePlan } from '../../../engines/flow';
import { refuse } from '../../../base/refusal';
import type { Vector } from '../../../base/plane-frame';
import { apply } from '../../ifc/geometry/math';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { readFixturePorts } from '../fixtures/ports-in-file';
import { regenMep } from '../runs/regen';
import { dnOf, pipeRow, pipeRows, type Run } from '../runs/run';
import { leastSlope, setRunSizesIn } from '../runs/run-ops';
import { findRun, writeDef } from '../runs/store';
import { readLoads } from './loads';
import { readNetwork, runsOfSystem, type NetEnd } from './network-in-model';

const SYSTEM = 'san';

/// The plumbing standard follows the pipes: the metric sewer series has its own.
const standardOf = ({ mat }: Pick<Run, 'mat'>): DrainStandard => (mat === 'pvc-esg' ? 'br' : 'us');

/// A size as the capacity tables name it: metric pipes go by the inches that they stand for.
function tableSize(mat: string, cls: string, size: string): string {
  const row = pipeRow(mat, cls, size);
  // Inch sizes, and sizes that the pipe tables don't know, keep the name they have.
  if (!row?.metric) return size;
  if (mat === 'pvc-esg') return row.size;
  const dn = dnOf(row);
  // Takes the largest inch size that the diameter reaches, with 1 mm of slack: a DN of 90 passes
  // 80 but not 100 and gives 3". Below the smallest entry the size keeps its own name.
  return [...INCHES].findLast(([least]) => dn >= least - 1)?.[1] ?? size;
}
/**
 * Must stay in rising order, because the search takes the last entry that fits.
 */
const INCHES: [dn: number, size: string][] = [[32, '1-1/4'], [40, '1-1/2'], [50, '2'], [65, '2-1/2'], [80, '3'], [100, '4'], [125, '5'], [150, '6'], [200, '8'], [250, '10'], [300, '12']];

/**
 * One row stands for a whole run and holds the worst of its pieces; toobig tells that for some
 * piece no size of the series was found.
 */
export interface DrainPlanRow {
  guid: string;
  units: number;
  size: string;
  grow: boolean;
  need: string;
  toobig: boolean;
}

/// The end that the drains lead to: equipment that takes them in, else the lowest open end, of equal ones the widest.
export const outletOf = (ends: readonly NetEnd[]): NetEnd | undefined =>
  ends
    .filter(({ connection }) => !connection || (!connection.fixture && connection.direction === 'in'))
    .sort((a, b) => Number(!!b.connection) - Number(!!a.connection) || (Math.abs(a.p[2] - b.p[2]) > 5 ? a.p[2] - b.p[2] : b.run.sec.w - a.run.sec.w))[0];

/**
 * Takes the network apart tree by tree: picks an outlet, adds up the fixture units towards it,
 * sizes each piece from the far ends down, then goes on with what is left. Nothing is written to
 * the model. Pieces that no outlet reaches get no row.
 */
export function drainPlan(w: ModelWriter): Map<string, DrainPlanRow> {
  const network = readNetwork(w, 'pipe', SYSTEM);
  const plan = new Map<string, DrainPlanRow>();
  const left = new Set(network.pieces);
  // one tree for each outlet
  for (let ends = network.ends; left.size; ) {
    const outlet = outletOf(ends);
    if (!outlet) break;
    const tree = buildTree([...left], outlet.node);
    const reached = new Set(tree.order.flatMap((id) => [tree.segOf.get(id)!.a, tree.segOf.get(id)!.b]).concat(outlet.node));
    const fixtures = ends.filter(({ node, connection }) => reached.has(node) && connection?.fixture);
    const [first] = tree.order;
    // The run next to the outlet is sized as the main, along its whole length; the others are
    // branches.
    const leads = first?.split(':')[0];
    const units = (standard: DrainStandard) => {
      const loads = new Map<string, number>();
      for (const { node, connection } of fixtures) {
        const own = readLoads(w, connection!.owner).fixtureUnits;
        // Units set on the fixture itself win over the table's, and a kind of fixture that the
        // table lacks counts as 1.
        const usual = Object.hasOwn(FIXTURES, connection!.fixture!) ? FIXTURES[connection!.fixture!][standard === 'br' ? 'uhc' : 'dfu'] : 1;
        loads.set(node, (loads.get(node) ?? 0) + (own ?? usual));
      }
      return accumulate(tree, loads);
    };
    // Both standards are added up beforehand, since pipes of different material can meet in one
    // tree and each piece is sized by its own.
    const through = { us: units('us'), br: units('br') };
    // from the fixtures down, so that no drain is smaller than what flows into it
    const sizes = new Map<string, number>(); // run to the DN that it needs
    for (const id of tree.order.toReversed()) {
      const piece = tree.segOf.get(id)!;
      const { run } = piece.run;
      const standard = standardOf(run);
      const rows = pipeRows(run.mat, run.cls).map((row) => ({ ...row, table: tableSize(run.mat, run.cls, row.size) }));
      // Only fixtures right at the piece's far node set a least size here; those further up come
      // in through the pieces above.
      const traps = fixtures.filter(({ node }) => node === piece.b).map(({ connection }) => {
        const load = FIXTURES[connection!.fixture!];
        const wanted = load ? (standard === 'br' ? load.dnMin : load.trapIn) : '';
        // A size that isn't in this series gives -1, which the 0 in the maximum below overrides.
        return rows.findIndex(({ table }) => table === wanted);
      });
      const above = (tree.children.get(piece.b) ?? []).map((next) => sizes.get(next) ?? 0);
      // An index into rows, not a diameter. Pieces above may be of another series, so they are
      // compared by DN: one that needs 80 asks for the first row of at least 79.5.
      const least = Math.max(0, ...traps, ...above.map((dn) => rows.findIndex((row) => dnOf(row) >= dn - 0.5)));
      const load = through[standard].get(id) ?? 0;
      const slope = Math.max(run.slope, fallOf(piece.verts));
      // The slope is the steeper of the run's own and the drawn one. A drain drawn flat would have
      // 0, so it is sized as if it had the least slope.
      const need = drainSize(rows, { standard, units: load, slope: slope || leastSlope(run.size), role: run.guid === leads ? 'main' : 'branch', least });
      const row = plan.get(run.guid) ?? { guid: run.guid, units: 0, size: run.size, grow: false, need: run.size, toobig: false };
      const index = (size: string) => rows.findIndex((each) => each.size === size);
      // Merges this piece into its run's row. The need starts at the run's present size and only
      // rises, so a drain that is larger than necessary is never made smaller: pieces that need 2"
      // and 3" in a 2" run give 3" and grow.
      plan.set(run.guid, {
        ...row,
        units: Math.max(row.units, load),
        toobig: row.toobig || need === null,
        need: need !== null && index(need) > index(row.need) ? need : row.need,
        grow: row.grow || (need !== null && index(need) > index(run.size)),
      });
      // Passes on the size that the piece needs, not the one it has, so the drains below are sized
      // as if those above had grown already.
      sizes.set(id, dnOf(rows[Math.max(0, index(need ?? run.size))]));
    }
    const used = new Set(tree.order.map((id) => id));
    // Pieces in a loop leave together with the sized ones, so they aren't tried again from the
    // next outlet.
    for (const piece of [...left]) if (used.has(piece.id) || tree.cycles.includes(piece.id)) left.delete(piece);
    // The outlet's own node is among those reached, so at least one end goes each round and the
    // loop comes to a stop.
    ends = ends.filter(({ node }) => !reached.has(node));
    if (!tree.order.length) ends = ends.filter((end) => end !== outlet);
  }
  return plan;
}

function fallOf(verts: readonly Vector[]): number {
  const [a, b] = [verts[0], verts[verts.length - 1]];
  const flat = Math.hypot(b[0] - a[0], b[1] - a[1]);
  // Only the two end points count, and either direction will do: 62.5 down over 6000 gives about
  // 0.0104. An upright piece has no length in plan and gives 0; anything steeper than one in ten
  // counts as 0.1.
  return flat > 1 ? Math.min(0.1, Math.abs(b[2] - a[2]) / flat) : 0;
}

export const sizeDrains = () =>
  op((w) => {
    const changes = [...drainPlan(w).values()].filter(({ grow }) => grow).map(({ guid, need }) => ({ guid, size: need }));
    if (changes.length) setRunSizesIn(w, changes);
    return { id: null, ids: [] };
  });

export interface SlopeOptions {
  outlet?: string | null;
  useMin?: boolean;
}

export function planReslope(w: ModelWriter, { outlet = null, useMin = false }: SlopeOptions): SlopePlan {
  const runs = runsOfSystem(w, 'pipe', SYSTEM);
  // Points are kept relative to their storey; heights on different storeys can be compared only in
  // world coordinates.
  const world = (storey: number, points: readonly Vector[]) => {
    const matrix = w.storeyWorld(storey);
    return points.map(([x, y, z]) => apply(matrix, x, y, z));
  };
  return reslope({
    outlet, useMin,
    runs: runs.map(({ run, sec }) => ({ guid: run.guid, od: sec.od ?? 0, slope: run.slope, min: leastSlope(tableSize(run.mat, run.cls, run.size)), points: world(run.storey, run.points) })),
    fixtures: readFixturePorts(w).filter(({ domain, system, flow, fixture }) => domain === 'pipe' && system === SYSTEM && flow === 'out' && fixture).map(({ p, size, storey }) => ({ p: world(storey, [p])[0], size })),
  });
}

export const reslopeDrains = (options: SlopeOptions) =>
  op((w) => {
    const plan = planReslope(w, options);
    // Asked before the general refusal, so that a plan waiting for an outlet says so in its own
    // words.
    if (plan.ask) refuse('mep.err.reslope.outlet');
    if (!plan.ok) refuse('mep.err.reslope');
    const storeys = new Set<number>();
    for (const { guid, slope, points } of plan.runs) {
      const run = plan.changed.includes(guid) ? findRun(w, guid) : undefined;
      if (!run) continue;
      const base = w.storeyWorld(run.storey)[14];
      // Only heights change, brought back from the world to the storey: at a base of 3000, a
      // height of 2937.5 is stored as -62.5. Points are matched by index, so the plan must keep
      // their number and order.
      writeDef(w, run.id, { ...run, slope, points: run.points.map(([x, y], i) => [x, y, Math.round((points[i][2] - base) * 1000) / 1000]) });
      storeys.add(run.storey);
    }
    // Comes after all definitions are written and once for each storey, so joined runs are rebuilt
    // from their new heights together.
    for (const storey of storeys) regenMep(w, storey);
    return { id: null, ids: [] };
  });
