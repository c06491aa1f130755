/// Drafting items as the plan's scene holds them, and the cutting of their lines by masks.

import { boxOf, type Point } from '../../../base/plane';
import type { SceneArc, SceneDrafting } from '../../plan/scene/scene';
import { arcPoints } from './arcs';
import { clipSegment, outsideSegment } from './clip';
import type { DraftingItem, DraftingSpec } from './items';
import { hatchStrokes, leastGap, patternMarks } from './patterns';
import { cleanItem, type PlainItem } from './piece-records';

export interface DraftingSceneItem extends SceneDrafting {
  guid: string;
  kind: 'lines' | 'hatch' | 'mask' | 'piece';
  rings?: Point[][]; // the outline and its holes
  solid?: boolean;
  segs: number[]; // strokes of the hatch, four numbers each
  marks?: number[]; // what the pattern draws beside its lines, likewise
  gap?: number; // mm, the least between its strokes
  arc?: SceneArc; // so that a true arc can be drawn
  mask?: boolean;
  noEdge?: boolean;
}

type Shown = PlainItem | (Pick<DraftingItem, 'pts' | 'closed' | 'holes' | 'center' | 'radius' | 'a0' | 'a1' | 'pattern' | 'scale' | 'edge'> & { kind: DraftingItem['kind'] });

const radians = (degrees: number) => (degrees * Math.PI) / 180;

/// One list of two points for each segment, so that whoever reads the lines needn't know which are closed.
const segments = (points: readonly Point[], closed: boolean): number[][] =>
  points.flatMap((p, i) => (i + 1 < points.length ? [[...p, ...points[i + 1]]] : closed && points.length > 2 ? [[...p, ...points[0]]] : []));

export function draftingItem(item: Shown & { guid: string }, key: number): DraftingSceneItem {
  const { guid } = item;
  if (item.kind === 'arc' || item.kind === 'circle') {
    const [a0, a1] = item.kind === 'circle' ? [0, 360] : [item.a0, item.a1];
    const points = arcPoints(item.center, item.radius, a0, a1);
    return { key, guid, kind: 'lines', lines: segments(points, false), segs: [], arc: { c: item.center, r: item.radius, a0: radians(a0), a1: radians(a1) } };
  }
  if (item.kind !== 'hatch' && item.kind !== 'mask') return { key, guid, kind: item.kind, lines: segments(item.pts, item.kind === 'lines' && item.closed), segs: [] };
  const rings = [item.pts, ...item.holes];
  const lines = rings.flatMap((ring) => segments(ring, true));
  const area = { key, rings };
  if (item.kind === 'mask') return { key, guid, kind: 'mask', lines, rings, area, segs: [], mask: true, noEdge: !item.edge };
  const solid = item.pattern === 'solid';
  return { key, guid, kind: 'hatch', lines, rings, area, solid, segs: hatchStrokes(rings, item.pattern, item.scale), marks: patternMarks(rings, item.pattern, item.scale), gap: leastGap(item.pattern) * item.scale };
}

/// The lines of what is about to be drawn.
export function linesOf(spec: DraftingSpec): number[][] {
  const plain = cleanItem(spec);
  return plain ? draftingItem({ ...plain, ...(plain.kind === 'hatch' && { pattern: 'solid' }), guid: '' }, 0).lines : [];
}

const pairs = (segs: readonly number[]): [Point, Point][] =>
  Array.from({ length: segs.length >> 2 }, (_, i) => [[segs[4 * i], segs[4 * i + 1]], [segs[4 * i + 2], segs[4 * i + 3]]]);

/// An item without what later masks cover. The masks' own fills cover its areas.
export function outsideMasks(items: readonly DraftingSceneItem[], i: number): DraftingSceneItem {
  const item = items[i];
  const lines = item.lines.flatMap(pairs);
  const box = boxOf(lines.flat());
  const reaches = ([outline]: readonly Point[][]) => {
    const { x0, y0, x1, y1 } = boxOf(outline);
    return x0 <= box.x1 && x1 >= box.x0 && y0 <= box.y1 && y1 >= box.y0;
  };
  const masks = items.slice(i + 1).flatMap(({ mask, rings }) => (mask && rings && reaches(rings) ? [rings] : []));
  if (!masks.length || (item.arc && !masks.some((rings) => lines.some(([a, b]) => clipSegment(rings, a, b).length)))) return item;
  const cut = (all: [Point, Point][]) => masks.reduce((left, rings) => left.flatMap(([a, b]) => outsideSegment(rings, a, b)), all);
  const { arc: _, ...rest } = item;
  return { ...rest, lines: cut(lines).map(([a, b]) => [...a, ...b]), segs: cut(pairs(item.segs)).flat(2), ...(item.marks && { marks: cut(pairs(item.marks)).flat(2) }) };
}
