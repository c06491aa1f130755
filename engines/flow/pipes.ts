/// Water pipes checked as a tree from their source: what flows in each piece, how fast, and the pressure left at each
/// end. Lengths are millimetres, flows m³/s, bores m, pressures Pa unless a name says otherwise.

import { demandFor, type DemandCurve } from './demand';
import { fittingLoss, hazenWilliams, PIPE_K, type Coefficients } from './losses';
import { accumulate, buildTree, pathTo, type Piece, type Tree } from './network';
import { WATER } from './sizing';

const G = 9.80665;

export interface WaterPiece extends Piece {
  bore: number; // m
  C: number; // Hazen and Williams
  valves: readonly string[];
}

export interface WaterLoad {
  key: string;
  label: string;
  node: string;
  units: number; // fixture units, which the demand curve turns into a flow
  flow: number; // m³/s that run all the time
}

export interface PipeCheck {
  root: string;
  loads: readonly WaterLoad[];
  curve?: DemandCurve;
  closed?: boolean; // what rises comes down again, so heights don't count
  availKpa: number; // at the source
  minKpa: number; // wanted at each end
  vmax: number; // m/s
  K?: Coefficients;
}

export interface PipeSegment {
  id: string;
  units: number;
  flow: number;
  V: number; // m/s
  long: number; // m
  friction: number; // Pa
  fittings: number; // Pa
  rise: number; // Pa
  fast: boolean;
}

export interface PipeEnd {
  key: string;
  label: string;
  reached: boolean;
  dpKpa: number;
  leftKpa: number;
  short: boolean;
}

export interface PipeResult {
  segs: PipeSegment[];
  loads: PipeEnd[];
  worst: PipeEnd | null;
  cycles: string[];
  unreached: string[];
  beyond: boolean; // the demand curve ended before the building did
}

export const lengthOf = (verts: Piece['verts']): number => verts.reduce((sum, p, i) => (i ? sum + Math.hypot(p[0] - verts[i - 1][0], p[1] - verts[i - 1][1], p[2] - verts[i - 1][2]) : 0), 0) / 1000;

/// How each piece leaves the junction at its start: the one that carries most goes straight on.
export function branchesOf({ children, root }: Tree, through: ReadonlyMap<string, number>): Map<string, 'branch' | 'run' | null> {
  const found = new Map<string, 'branch' | 'run' | null>();
  for (const [node, ids] of children) {
    const biggest = ids.reduce((best, id) => ((through.get(id) ?? 0) > (through.get(best) ?? 0) ? id : best), ids[0]);
    for (const id of ids) found.set(id, ids.length < 2 || (node === root && ids.length < 2) ? null : id === biggest ? 'run' : 'branch');
  }
  return found;
}

export function checkPipes(pieces: readonly WaterPiece[], { root, loads, curve, closed = false, availKpa, minKpa, vmax, K = PIPE_K }: PipeCheck): PipeResult {
  const tree = buildTree(pieces, root);
  const at = (value: (load: WaterLoad) => number) => {
    const sums = new Map<string, number>();
    for (const load of loads) sums.set(load.node, (sums.get(load.node) ?? 0) + value(load));
    return accumulate(tree, sums);
  };
  const [units, steady] = [at((load) => load.units), at((load) => load.flow)];
  let beyond = false;
  const flows = new Map(
    tree.order.map((id) => {
      const demand = demandFor(units.get(id) ?? 0, curve);
      beyond ||= demand.beyond;
      return [id, demand.q + (steady.get(id) ?? 0)];
    }),
  );
  const ways = branchesOf(tree, flows);
  const segs = tree.order.map((id): PipeSegment => {
    const piece = tree.segOf.get(id)!;
    const flow = flows.get(id)!;
    const V = flow / ((Math.PI * piece.bore ** 2) / 4);
    const long = lengthOf(piece.verts);
    return {
      id, units: units.get(id) ?? 0, flow, V, long,
      friction: hazenWilliams(flow, piece.bore, piece.C) * long * WATER.density * G,
      fittings: fittingLoss(piece, V, WATER.density, K, ways.get(id) ?? null),
      rise: closed ? 0 : (piece.dz / 1000) * WATER.density * G,
      fast: V > vmax + 1e-9,
    };
  });
  const own = new Map(segs.map((seg) => [seg.id, seg]));
  const ends = loads.map(({ key, label, node }): PipeEnd => {
    const reached = node === root || tree.parent.has(node);
    const dp = pathTo(tree, node).reduce((sum, id) => sum + own.get(id)!.friction + own.get(id)!.fittings + own.get(id)!.rise, 0) / 1000;
    return { key, label, reached, dpKpa: dp, leftKpa: availKpa - dp, short: !reached || availKpa - dp < minKpa - 1e-9 };
  });
  const worst = ends.filter(({ reached }) => reached).reduce<PipeEnd | null>((most, end) => (!most || end.dpKpa > most.dpKpa ? end : most), null);
  return { segs, loads: ends, worst, cycles: tree.cycles, unreached: tree.unreached, beyond };
}
