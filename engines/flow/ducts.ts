/// Ducts checked as a tree from their fan: what flows in each piece, what it loses, and how much the dampers of the nearer
/// terminals have to take so that the farthest one gets its air. Flows are L/s, sizes mm, pressures Pa.

import { DUCT_K, fittingLoss, type Coefficients } from './losses';
import { accumulate, buildTree, pathTo, type Piece } from './network';
import { branchesOf, lengthOf } from './pipes';
import { diameterFor, ROUGHNESS, sectionLoss, sizeSection, type DuctShape, type SizedDuct } from './sizing';

const AIR = 1.2; // kg/m³

export interface AirPiece extends Piece {
  shape: DuctShape;
  w: number;
  h: number;
  flex: boolean;
  valves: readonly string[];
}

export interface Terminal {
  key: string;
  label: string;
  node: string;
  flow: number; // L/s
  dp?: number; // of the terminal itself
}

export interface DuctCheck {
  root: string;
  terminals: readonly Terminal[];
  rate: number; // Pa/m that a duct may lose
  vmax: number; // m/s
  equipDp: number; // of what stands between the fan and the ducts
  K?: Coefficients;
}

export interface DuctSegment {
  id: string;
  flow: number;
  V: number;
  long: number; // m
  rate: number; // Pa/m
  dp: number;
  fast: boolean;
  tight: boolean; // loses more than it may
  needDeMm: number; // the round diameter that keeps to the rate and the speed
  size: SizedDuct | null; // in its own shape, when it should be larger
}

export interface DuctEnd {
  key: string;
  label: string;
  reached: boolean;
  dp: number;
  damperPa: number;
}

export interface DuctResult {
  segs: DuctSegment[];
  terminals: DuctEnd[];
  critical: DuctEnd | null;
  fanPa: number;
  cycles: string[];
  unreached: string[];
}

export function checkDucts(pieces: readonly AirPiece[], { root, terminals, rate, vmax, equipDp, K = DUCT_K }: DuctCheck): DuctResult {
  const tree = buildTree(pieces, root);
  const loads = new Map<string, number>();
  for (const { node, flow } of terminals) loads.set(node, (loads.get(node) ?? 0) + flow);
  const flows = accumulate(tree, loads);
  const ways = branchesOf(tree, flows);
  const segs = tree.order.map((id): DuctSegment => {
    const piece = tree.segOf.get(id)!;
    const { shape, w, h, flex } = piece;
    const flow = flows.get(id)!;
    const mat = flex ? 'flex' : 'galv';
    const long = lengthOf(piece.verts);
    if (!(flow > 0)) return { id, flow: 0, V: 0, long, rate: 0, dp: 0, fast: false, tight: false, needDeMm: 0, size: null };
    const own = sectionLoss({ q: flow, shape, w, h, u: 'mm', mat });
    const fast = own.V > vmax + 1e-9;
    const tight = own.rate > rate * (1 + 1e-9);
    // the rate that also keeps to the speed
    const bySpeed = Math.sqrt((4 * flow * 1e-3) / (Math.PI * vmax));
    const needed = Math.max(diameterFor(flow * 1e-3, rate, ROUGHNESS[mat]), bySpeed);
    let size = fast || tight ? sizeSection({ q: flow, rate, shape, h: shape === 'round' ? null : h, u: 'mm', mat }) : null;
    for (let less = rate; size && size.V > vmax && less > rate / 1000; less *= 0.8) size = sizeSection({ q: flow, rate: less, shape, h: shape === 'round' ? null : h, u: 'mm', mat });
    return { id, flow, V: own.V, long, rate: own.rate, dp: own.rate * long + fittingLoss(piece, own.V, AIR, K, ways.get(id) ?? null, shape === 'round'), fast, tight, needDeMm: needed * 1000, size };
  });
  const own = new Map(segs.map((seg) => [seg.id, seg]));
  const ends = terminals.map(({ key, label, node, dp = 0 }): DuctEnd => ({
    key, label, reached: node === root || tree.parent.has(node), dp: dp + pathTo(tree, node).reduce((sum, id) => sum + own.get(id)!.dp, 0), damperPa: 0,
  }));
  const critical = ends.filter(({ reached }) => reached).reduce<DuctEnd | null>((most, end) => (!most || end.dp > most.dp ? end : most), null);
  for (const end of ends) if (end.reached && critical) end.damperPa = critical.dp - end.dp;
  return { segs, terminals: ends, critical, fanPa: (critical?.dp ?? 0) + equipDp, cycles: tree.cycles, unreached: tree.unreached };
}
