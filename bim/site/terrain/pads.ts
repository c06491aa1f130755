/// Building pads: level platforms round buildings. A pad follows the outline of its level's walls; a point inside the
/// building says which outline is meant.

import { loopAt } from '../../../base/loops';
import { anticlockwise, cross, meetLines, sub, unit, along, type Point, type Polygon } from '../../../base/plane';
import { pointThrough } from '../../ifc/geometry/math';
import { readLevels, type Level } from '../../model/levels';
import { storeyLoops } from '../../walls/loops/storey-loops';
import { identifier, length, ownSet, readFields, real, text } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { markedWith, PAD_PSET } from './marked';

export const PAD_SLOPES = [0.1, 100] as const;

export const PAD_FIELDS = {
  level: text('Level'), // GlobalId
  seedX: length('SeedX', 0),
  seedY: length('SeedY', 0),
  margin: length('Margin', 0),
  slope: { ...real('Slope', 2, 3), read: (set: { number(name: string): number | undefined }) => set.number('Slope') || 2 }, // run over rise
  depth: length('Depth', 0), // of the platform below the level
  key: identifier('ShapeKey'),
};

export interface PadRecord {
  id: number;
  guid: string;
  level: string;
  seed: Point; // in the level's plan
  margin: number;
  slope: number;
  depth: number;
  key: string;
}

export interface PadShape {
  poly: Point[]; // world plan, mm
  outline: Point[]; // of the building
  z: number;
  slope: number;
  storey: number;
}

export function readPads(w: ModelWriter): PadRecord[] {
  return markedWith(w, PAD_PSET, 'IFCGEOGRAPHICELEMENT').flatMap((id) => {
    const set = ownSet(w, id, PAD_PSET);
    if (!set) return [];
    const { seedX, seedY, ...fields } = readFields(set, PAD_FIELDS);
    return [{ ...fields, id, guid: w.guidOf(id) ?? '', seed: [seedX, seedY] as Point }];
  });
}

/// Where a pad lies now, or null when no building stands round its point any more.
export function padShape(w: ModelWriter, pad: Pick<PadRecord, 'level' | 'seed' | 'margin' | 'slope' | 'depth'>, levels: readonly Level[] = readLevels(w)): PadShape | null {
  const level = levels.find(({ guid }) => guid === pad.level);
  const loop = level && loopAt(storeyLoops(w, level.id, levels).outlines, pad.seed);
  if (!loop) return null;
  const matrix = w.storeyWorld(level.id);
  const toWorld = (points: Polygon) => points.map(pointThrough(matrix));
  return { poly: toWorld(offsetOut(loop.poly, pad.margin)), outline: toWorld(loop.poly), z: matrix[14] - pad.depth, slope: pad.slope, storey: level.id };
}

/// An outline grown on all sides.
export function offsetOut(outline: Polygon, by: number): Point[] {
  const poly = anticlockwise(outline);
  const edges = poly.map((a, i) => {
    const u = unit(sub(poly[(i + 1) % poly.length], a)) ?? ([0, 0] as Point);
    return { u, from: along(a, [u[1], -u[0]], by) };
  });
  return edges.map((edge, i) => {
    const before = edges[(i + edges.length - 1) % edges.length];
    return Math.abs(cross(before.u, edge.u)) < 1e-9 ? edge.from : (meetLines(before.from, before.u, edge.from, edge.u) ?? edge.from);
  });
}
