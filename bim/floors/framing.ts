/// The construction that a floor without a layered type may carry: joists under a sheathing, or beams and
/// blocks under a topping. A floor without one is a plain slab.

import { boxOf, turned, type Point, type Polygon } from '../../base/plane';
import type { Row } from '../write/line-writer';
import type { ModelWriter } from '../write/writer';
import { choice, fieldRows, flag, label, length, ownSet, readFields, real, size, type OwnSet } from '../write/own-sets';
import { roomSize } from '../plan/geometry/space-geometry';
import { aboutLine, BB_DEFAULTS, BB_DENS, BB_NAMES, bbLayout, bbThickness, cleanBB, halfTurn, type BeamBlock, type BeamBlockLayout } from './beam-block';
import { clipLine } from './line-clip';

export interface JoistFrame {
  construction: 'framed';
  spacing: number; // mm, centre to centre
  direction: number; // degrees, 0 up to 180
  sheathing: number;
  width: number;
  joists3d: boolean; // a solid for every joist
}

export type FloorFrame = JoistFrame | BeamBlock;

export const FRAME_PSET = 'Orvane_FloorFrame';
export const FRAME_QTO = 'Orvane_FloorFrameQuantities';
export const MIN_SPACING = 100; // mm

export const FRAME_DEFAULTS = (metric: boolean) =>
  metric ? { spacing: 400, depth: 240, sheathing: 22, width: 45 } : { spacing: 406.4, depth: 234.95, sheathing: 18.25, width: 38.1 };

const construction = label('Construction');
const JOISTS = {
  construction: choice('Construction', 'framed'),
  spacing: size('JoistSpacing', null),
  direction: real('JoistDirection'),
  sheathing: size('SheathingThickness', null),
  width: size('JoistWidth', null),
  joists3d: flag('Joists3D'),
};
const sizesOf = <K extends string, F>(names: Record<K, string>, field: (name: string) => F) =>
  Object.fromEntries(Object.entries<string>(names).map(([key, name]) => [key, field(name)])) as Record<K, F>;
const BLOCKS = {
  construction: choice('Construction', 'beamblock'),
  ...sizesOf(BB_NAMES, (name) => size(name, null)),
  ...sizesOf(BB_DENS, (name) => real(name, null)),
  direction: real('BeamDirection'),
  start: length('BeamStart', null),
  beams3d: flag('Beams3D'),
  catalogue: label('CatalogueRow'),
  maxSpan: length('MaxSpan', 0),
};

export function readFrame(w: ModelWriter, id: number): FloorFrame | null {
  const set = ownSet(w, id, FRAME_PSET);
  const kind = set && construction.read(set);
  if (kind === 'framed') return cleanFrame(readFields(set!, JOISTS));
  return kind === 'beamblock' ? readBB(set!) : null;
}

/// The settings of a beam-and-block floor from its set.
export const readBB = (set: OwnSet): BeamBlock | null => cleanBB(readFields(set, BLOCKS));

export function cleanFrame(raw: unknown): FloorFrame | null {
  const given = (typeof raw === 'object' && raw !== null ? raw : {}) as Record<string, unknown>;
  if (given.construction !== 'framed') return cleanBB(raw);
  const defaults = FRAME_DEFAULTS(false);
  const above = (value: unknown, least: number, missing: number) => (Number(value) > 0 && Number(value) >= least ? Number(value) : missing);
  return {
    construction: 'framed',
    spacing: above(given.spacing, MIN_SPACING, defaults.spacing),
    direction: halfTurn(given.direction),
    sheathing: above(given.sheathing, 0, defaults.sheathing),
    width: above(given.width, 0, defaults.width),
    joists3d: !!given.joists3d,
  };
}

export const bbSettingRows = (w: ModelWriter, frame: BeamBlock): Row[] => fieldRows(w, BLOCKS, frame);

/// Writes what a floor is made of; null makes it a plain slab again. A floor that never had a frame gets no set.
export function writeFramePset(w: ModelWriter, id: number, raw: unknown): void {
  const frame = cleanFrame(raw);
  if (frame) w.upsertPset(id, FRAME_PSET, frame.construction === 'framed' ? fieldRows(w, JOISTS, frame) : bbSettingRows(w, frame));
  else if (ownSet(w, id, FRAME_PSET)) w.upsertPset(id, FRAME_PSET, [['Construction', 'IFCLABEL', 'concrete']]);
}

export interface FloorBody {
  offset: number; // of the top above the storey, mm
  thickness: number;
  frame?: FloorFrame | null;
}

/// What lies over the joists or beams: the sheathing or topping, but never the whole floor.
const coverOf = (frame: FloorFrame, thickness: number) => Math.min(frame.construction === 'framed' ? frame.sheathing : frame.topping, 0.9 * thickness);

/// The solids of a floor: its whole outline first, then what carries it.
export function floorSolids(w: ModelWriter, poly: Polygon, holes: readonly Polygon[], { offset, thickness, frame }: FloorBody): number[] {
  const whole = () => w.profileVoids(poly, holes);
  if (!frame) return [w.extrude(whole(), offset - thickness, thickness)];
  const cover = coverOf(frame, thickness);
  const [base, depth] = [offset - thickness, thickness - cover];
  const top = w.extrude(whole(), offset - cover, cover);
  const single = frame.construction === 'framed' ? frame.joists3d : frame.beams3d;
  const lines = !single ? [] : frame.construction === 'framed' ? joistLines(poly, holes, frame) : bbLayout(poly, holes, frame).beams;
  const width = frame.construction === 'framed' ? frame.width : frame.beamWidth;
  if (!lines.length) return [top, w.extrude(whole(), base, depth)];
  return [top, ...lines.map((line) => w.extrude(w.profile(aboutLine(line, width)), base, depth))];
}

/// The joists' centre lines: one along each edge of the floor, the others at their spacing from the first edge.
export function joistLines(poly: Polygon, holes: readonly Polygon[], { spacing, direction, width }: Pick<JoistFrame, 'spacing' | 'direction' | 'width'>): [Point, Point][] {
  const angle = (direction * Math.PI) / 180;
  const rings = [poly, ...holes].map((ring) => ring.map((p) => turned(p, -angle)));
  const { y0, y1 } = boxOf(rings[0]);
  const [first, last] = [y0 + width / 2, y1 - width / 2];
  if (last < first) return [];
  const heights = [first];
  // a spaced joist that would stand in the last one's place is left out
  for (let y = y0 + spacing; y <= last - width; y += spacing) if (y >= first + width) heights.push(y);
  if (last > first) heights.push(last);
  return heights.flatMap((y) =>
    clipLine([0, y], 1, 0, rings).map(([from, to]): [Point, Point] => [turned([from, y], angle), turned([to, y], angle)]),
  );
}

/// Writes a beam-and-block floor's settings, figures and quantities.
export function writeBB(
  w: ModelWriter,
  id: number,
  poly: Polygon,
  holes: readonly Polygon[],
  { thickness, frame }: FloorBody,
): (BeamBlockLayout & { depth: number; sheathing: number }) | null {
  const clean = cleanBB(frame);
  if (!clean) return null;
  const layout = bbLayout(poly, holes, clean);
  const cover = coverOf(clean, thickness);
  w.upsertPset(id, FRAME_PSET, [
    ...bbSettingRows(w, clean),
    ['BeamCount', 'IFCCOUNTMEASURE', layout.beamCount],
    ['BeamLength', 'IFCLENGTHMEASURE', w.round(w.u(layout.beamLength))],
    ['BlocksWhole', 'IFCCOUNTMEASURE', layout.blocksWhole],
    ['BlocksCut', 'IFCCOUNTMEASURE', layout.blocksCut],
    ['ToppingVolume', 'IFCVOLUMEMEASURE', w.round(layout.toppingVolume / 1e9)], // cubic metres in every file
  ]);
  w.upsertQto(id, FRAME_QTO, [
    ['BeamCount', 'count', layout.beamCount],
    ['BeamLength', 'length', layout.beamLength],
    ['BlocksWhole', 'count', layout.blocksWhole],
    ['BlocksCut', 'count', layout.blocksCut],
    ['ToppingVolume', 'volume', layout.toppingVolume],
    ['BeamVolume', 'volume', layout.beamLength * clean.beamWidth * clean.beamDepth],
  ]);
  return { ...layout, depth: thickness - cover, sheathing: cover };
}

/// The direction of an outline's short side, so that joists and beams span the short way.
export function shortSideDirection(poly: Polygon): number {
  const room = roomSize(poly);
  if (!room) return 0;
  return halfTurn((room.angle * 180) / Math.PI + (room.w <= room.d ? 0 : 90));
}

/// The settings that a new floor of a construction starts with.
export function startFloor(kind: string, metric: boolean, poly: Polygon | null = null): { kind?: 'wood' | 'concrete'; thickness?: number; frame: FloorFrame | null } {
  const direction = poly ? shortSideDirection(poly) : 0;
  if (kind === 'framed') {
    const { spacing, depth, sheathing, width } = FRAME_DEFAULTS(metric);
    return { kind: 'wood', thickness: depth + sheathing, frame: { construction: 'framed', spacing, direction, sheathing, width, joists3d: false } };
  }
  if (kind === 'beamblock') return { kind: 'concrete', thickness: bbThickness(BB_DEFAULTS), frame: cleanBB({ construction: 'beamblock', direction }) };
  return { frame: null };
}
