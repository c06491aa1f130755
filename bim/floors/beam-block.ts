/// Beam-and-block floors: precast beams side by side, blocks laid between them, and a concrete topping over
/// both. Beams run in one direction; the first stands at a given distance from the floor's edge and the others
/// follow a block's length apart.

import { boxOf, polygonArea, turned, type Point, type Polygon } from '../../base/plane';
import { clipLine, commonStretches, joinStretches, type Stretch } from './line-clip';

export interface BeamBlock {
  construction: 'beamblock';
  beamWidth: number; // mm
  beamDepth: number;
  blockLength: number; // across, from beam to beam
  blockWidth: number; // along the beams
  blockDepth: number;
  topping: number;
  beamDensity: number; // kg/m³
  blockDensity: number;
  direction: number; // of the beams, degrees, 0 up to 180
  start: number; // from the floor's edge to the first beam's centre
  beams3d: boolean; // a solid for every beam
  catalogue: string; // the maker's row that the sizes were taken from
  maxSpan: number; // 0: none set
}

export interface Bay {
  poly: [Point, Point, Point, Point]; // low side first, along the beams
  kind: 'fill' | 'blocks'; // filled in concrete, or laid with blocks
  beam?: 'low' | 'high'; // the side of an edge strip that has a beam
  clear: number; // mm, between the beams
}

export interface BeamBlockLayout {
  beams: [Point, Point][]; // centre lines
  bays: Bay[];
  beamCount: number;
  beamLength: number; // mm, all beams
  longest: number; // mm
  blocksWhole: number;
  blocksCut: number;
  toppingVolume: number; // mm³
  area: number; // mm², without openings
  error?: 'outline' | 'narrow'; // no floor, or no room for a beam
}

/// The settings that are sizes and plain numbers, with the names of their properties.
export const BB_NAMES = {
  beamWidth: 'BeamWidth',
  beamDepth: 'BeamDepth',
  blockLength: 'BlockLength',
  blockWidth: 'BlockWidth',
  blockDepth: 'BlockDepth',
  topping: 'Topping',
} as const;
export const BB_DENS = { beamDensity: 'BeamDensity', blockDensity: 'BlockDensity' } as const;
export const BB_PSET_KEYS = [...Object.keys(BB_NAMES), ...Object.keys(BB_DENS)] as (keyof typeof BB_NAMES | keyof typeof BB_DENS)[];

export const BB_DEFAULTS = {
  beamWidth: 100,
  beamDepth: 150,
  blockLength: 440,
  blockWidth: 215,
  blockDepth: 100,
  topping: 65,
  beamDensity: 2400,
  blockDensity: 1350,
};

export const bbThickness = ({ beamDepth, topping }: Pick<BeamBlock, 'beamDepth' | 'topping'>) => beamDepth + topping;

/// A strip this much narrower than a block can't be laid with cut ones.
const LEAST_BLOCK = 0.25;

export function cleanBB(raw: unknown): BeamBlock | null {
  const given = (typeof raw === 'object' && raw !== null ? raw : {}) as Record<string, unknown>;
  if (given.construction !== 'beamblock') return null;
  const positive = (value: unknown, missing: number) => (Number(value) > 0 && Number.isFinite(Number(value)) ? Number(value) : missing);
  const sizes = Object.fromEntries(BB_PSET_KEYS.map((key) => [key, positive(given[key], BB_DEFAULTS[key])])) as typeof BB_DEFAULTS;
  const start = given.start === null || given.start === undefined || given.start === '' ? NaN : Number(given.start);
  return {
    construction: 'beamblock',
    ...sizes,
    direction: halfTurn(given.direction),
    start: start >= 0 ? start : sizes.beamWidth / 2,
    beams3d: !!given.beams3d,
    catalogue: typeof given.catalogue === 'string' ? given.catalogue.slice(0, 80) : '',
    maxSpan: positive(given.maxSpan, 0),
  };
}

/// A direction in degrees, from 0 up to 180.
export function halfTurn(value: unknown): number {
  const rest = (Number(value) || 0) % 180;
  return rest < 0 ? rest + 180 : rest || 0;
}

export function bbLayout(poly: Polygon, holes: readonly Polygon[], frame: BeamBlock): BeamBlockLayout {
  const layout: BeamBlockLayout = {
    beams: [], bays: [], beamCount: 0, beamLength: 0, longest: 0, blocksWhole: 0, blocksCut: 0, toppingVolume: 0, area: 0,
  };
  if (poly.length < 3) return { ...layout, error: 'outline' };
  const angle = (frame.direction * Math.PI) / 180;
  const rings = [poly, ...holes].map((ring) => ring.map((p) => turned(p, -angle)));
  const { y0: low, y1: high } = boxOf(rings[0]);
  const half = frame.beamWidth / 2;
  const centres: number[] = [];
  for (let y = low + frame.start; y + half <= high + 1e-6; y += frame.blockLength + frame.beamWidth) centres.push(y);
  if (!centres.length) return { ...layout, error: 'narrow' };

  const back = (x: number, y: number): Point => turned([x, y], angle);
  const stretches = (y: number): Stretch[] => clipLine([0, y], 1, 0, rings);
  for (const y of centres) for (const [from, to] of stretches(insideEdges(y, low, high))) layout.beams.push([back(from, y), back(to, y)]);
  const bay = (from: number, to: number, beam?: 'low' | 'high') => {
    const clear = to - from;
    if (clear < 1) return;
    const kind = clear < frame.blockLength * LEAST_BLOCK ? 'fill' : 'blocks';
    // a strip is laid wherever any of its width is floor; what stands in an opening is cut off
    for (const [x0, x1] of joinStretches([from + 0.01, (from + to) / 2, to - 0.01].flatMap(stretches))) {
      layout.bays.push({ poly: [back(x0, from), back(x1, from), back(x1, to), back(x0, to)], kind, clear, ...(beam ? { beam } : {}) });
      if (kind === 'blocks') countBlocks(layout, x1 - x0, clear, frame);
    }
  };
  bay(low, centres[0] - half, 'high');
  for (let i = 1; i < centres.length; i++) bay(centres[i - 1] + half, centres[i] - half);
  bay(centres[centres.length - 1] + half, high, 'low');

  const spans = layout.beams.map(([a, b]) => Math.hypot(b[0] - a[0], b[1] - a[1]));
  const area = holes.reduce((sum, hole) => sum - Math.abs(polygonArea(hole)), Math.abs(polygonArea(poly)));
  return {
    ...layout,
    beamCount: spans.length,
    beamLength: spans.reduce((sum, span) => sum + span, 0),
    longest: Math.max(0, ...spans),
    area,
    toppingVolume: area * frame.topping,
  };
}

/// A beam against the edge is measured just inside it.
const insideEdges = (y: number, low: number, high: number) => Math.min(high - 0.01, Math.max(low + 0.01, y));

function countBlocks(layout: BeamBlockLayout, length: number, clear: number, { blockLength, blockWidth }: BeamBlock): void {
  const rows = length / blockWidth;
  const whole = Math.floor(rows + 1e-6);
  const rest = rows - whole > 1e-3 ? 1 : 0;
  // strips narrower than a block take only cut ones
  if (clear < blockLength - 1) layout.blocksCut += whole + rest;
  else {
    layout.blocksWhole += whole;
    layout.blocksCut += rest;
  }
}

/// The rectangle of a beam or joist about its centre line.
export function aboutLine([a, b]: readonly [Point, Point], width: number): Point[] {
  const length = Math.hypot(b[0] - a[0], b[1] - a[1]) || 1;
  const [nx, ny] = [(-(b[1] - a[1]) / length) * (width / 2), ((b[0] - a[0]) / length) * (width / 2)];
  return [[a[0] - nx, a[1] - ny], [b[0] - nx, b[1] - ny], [b[0] + nx, b[1] + ny], [a[0] + nx, a[1] + ny]];
}

/// The part of a bay that blocks or concrete lie on. An edge strip wider than a block, yet too narrow for
/// another beam, holds one row against its beam.
export function laid({ poly, beam, clear }: Bay, blockLength: number): Polygon {
  if (!beam || clear <= blockLength + 1e-6) return poly;
  const [a, b, c, d] = poly;
  const k = blockLength / clear;
  const towards = (from: Point, to: Point): Point => [from[0] + k * (to[0] - from[0]), from[1] + k * (to[1] - from[1])];
  return beam === 'low' ? [a, b, towards(b, c), towards(a, d)] : [towards(d, a), towards(c, b), c, d];
}

export interface BeamBlockCut {
  floor: Stretch[];
  beams: Stretch[];
  blocks: Stretch[];
  fills: Stretch[];
}

/// Where a section line through `o` with the unit direction `u` passes through a floor and its parts.
export function bbCut(poly: Polygon, holes: readonly Polygon[], raw: unknown, o: Point, u: Point): BeamBlockCut {
  const cut: BeamBlockCut = { floor: [], beams: [], blocks: [], fills: [] };
  const frame = cleanBB(raw);
  const layout = frame && bbLayout(poly, holes, frame);
  if (!frame || !layout || layout.error) return cut;
  cut.floor = clipLine(o, u[0], u[1], [poly, ...holes]);
  if (!cut.floor.length) return cut;
  const through = (ring: Polygon) => commonStretches(clipLine(o, u[0], u[1], [ring]), cut.floor);
  for (const beam of layout.beams) cut.beams.push(...through(aboutLine(beam, frame.beamWidth)));
  for (const bay of layout.bays) cut[bay.kind === 'fill' ? 'fills' : 'blocks'].push(...through(laid(bay, frame.blockLength)));
  for (const list of [cut.beams, cut.blocks, cut.fills]) list.sort((a, b) => a[0] - b[0]);
  return cut;
}

/// The hatches of a cut; the pattern's size is the view's scale divided by `per`.
export const HATCH = { concrete: { pattern: 'concrete', per: 450 }, block: { pattern: 'cross', per: 60 } } as const;
