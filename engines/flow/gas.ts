/// Gas pipes as a tree from their meter or tank: the pressure that is left at each appliance, past regulators. Pressures are
/// kPa above the air's, lengths millimetres.

import { accumulate, buildTree, type Piece } from './network';
import { lengthOf } from './pipes';

export type GasKind = 'natural' | 'propane';

/// What a cubic metre gives in heat, and the factors of density and viscosity in the formulas below.
const GASES: Record<GasKind, { kwh: number; cr: number; y: number }> = { natural: { kwh: 10.35, cr: 0.6094, y: 0.9992 }, propane: { kwh: 25.87, cr: 1.2462, y: 0.991 } };

const LOW = 10.34; // kPa up to which the formula for low pressures holds
const INCH_WATER = 0.24908891; // kPa
const PSI = 6.894757;
const AIR = 14.696; // psi
const ELBOW = 30; // bores that a square bend counts as

export interface GasPiece extends Piece {
  bore: number; // m
  regulators: readonly { at: number; kpa: number }[]; // from `a`, with what they let through
}

export interface GasLoad {
  key: string;
  label: string;
  node: string;
  kw: number;
  minKpa: number;
}

export interface GasSegment {
  id: string;
  kw: number;
  from: number; // kPa at its beginning
  to: number;
  zone: number; // at its end
  stretches: { from: number; to: number; zone: number }[]; // mm from the piece's own beginning
}

export interface GasEnd {
  key: string;
  label: string;
  kw: number;
  reached: boolean;
  leftKpa: number;
  short: boolean;
  zone: number;
}

export interface GasResult {
  segs: GasSegment[];
  loads: GasEnd[];
  zones: { kpa: number; kw: number }[]; // the first one behind the meter, one more behind each regulator
  cycles: string[];
  unreached: string[];
}

/// The pressure behind a length of pipe, by the formulas of the International Fuel Gas Code, 402.4.
export function gasAfter(kpa: number, { metres, bore, kw, gas = 'natural' }: { metres: number; bore: number; kw: number; gas?: GasKind }): number {
  const { kwh, cr, y } = GASES[gas];
  const [cubicFeet, feet, inches] = [(kw / kwh) * 35.3147, metres * 3.28084, bore / 0.0254];
  if (!(cubicFeet > 0) || !(feet > 0)) return kpa;
  const loss = (k: number) => cr * feet * (cubicFeet ** 0.381 / (k * inches)) ** (1 / 0.206);
  if (kpa <= LOW) return Math.max(0, kpa - loss(19.17) * INCH_WATER);
  const square = (kpa / PSI + AIR) ** 2 - loss(18.93) / y;
  return Math.max(0, (Math.sqrt(Math.max(AIR ** 2, square)) - AIR) * PSI);
}

export function checkGas(pieces: readonly GasPiece[], { root, loads, supplyKpa, gas = 'natural' }: { root: string; loads: readonly GasLoad[]; supplyKpa: number; gas?: GasKind }): GasResult {
  const tree = buildTree(pieces, root);
  const sums = new Map<string, number>();
  for (const { node, kw } of loads) sums.set(node, (sums.get(node) ?? 0) + kw);
  const through = accumulate(tree, sums);
  const drawn = new Map(pieces.map((piece) => [piece.id, piece]));
  const zones = [{ kpa: supplyKpa, kw: 0 }];
  const at = new Map([[root, { kpa: supplyKpa, zone: 0 }]]);
  const segs = tree.order.map((id): GasSegment => {
    const piece = tree.segOf.get(id)!;
    const kw = through.get(id) ?? 0;
    const long = lengthOf(piece.verts);
    const turned = piece.a !== drawn.get(id)!.a;
    const regulators = piece.regulators.map(({ at: mm, kpa }) => ({ metres: turned ? long - mm / 1000 : mm / 1000, kpa })).sort((a, b) => a.metres - b.metres);
    const start = at.get(piece.a)!;
    let { kpa, zone } = start;
    let walked = 0;
    const borders = [{ metres: 0, zone }];
    // bends are spread over the length
    const more = 1 + (piece.bends.reduce((sum, degrees) => sum + degrees / 90, 0) * ELBOW * piece.bore) / (long || 1);
    const walk = (to: number) => {
      kpa = gasAfter(kpa, { metres: (to - walked) * more, bore: piece.bore, kw, gas });
      walked = to;
    };
    for (const regulator of regulators) {
      walk(regulator.metres);
      kpa = Math.min(kpa, regulator.kpa);
      zone = zones.push({ kpa: regulator.kpa, kw: 0 }) - 1;
      borders.push({ metres: regulator.metres, zone });
    }
    walk(long);
    at.set(piece.b, { kpa, zone });
    const stretches = borders.map(({ metres, zone: own }, i) => {
      const ends = [metres, borders[i + 1]?.metres ?? long].map((each) => (turned ? long - each : each) * 1000);
      return { from: Math.min(...ends), to: Math.max(...ends), zone: own };
    });
    return { id, kw, from: start.kpa, to: kpa, zone, stretches };
  });
  const ends = loads.map(({ key, label, node, kw, minKpa }): GasEnd => {
    const there = at.get(node);
    if (there) zones[there.zone].kw += kw;
    return { key, label, kw, reached: !!there, leftKpa: there?.kpa ?? 0, short: !there || there.kpa < minKpa - 1e-9, zone: there?.zone ?? 0 };
  });
  return { segs, loads: ends, zones, cycles: tree.cycles, unreached: tree.unreached };
}
