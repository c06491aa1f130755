/// What the plan draws of a wall that it cuts: the fill and hatch of every layer, the lines between them, and one
/// outline round all walls that touch, so that no line crosses a join.

import { boxOf, clipSegment, segmentOutside, type Box, type Point, type Polygon } from '../../../base/plane';
import { overlay, subtractPolygons } from '../../../base/overlay';
import type { Fill, ProjectMaterial } from '../../model/project/material';
import { materialOf } from '../../model/project/materials';
import type { Outline } from '../outlines';
import { taperFaces, taperOf, variableLayer } from '../taper';
import type { Wall, WallLayer } from '../wall';
import { wallType } from '../wall-types';
import type { WallRuns } from './layer-runs';
import { boundarySegments, clip, clipSlant, localEnvelope, mappedPath, planMapOf } from './local';

export interface LayerPicture {
  polys: Point[][];
  fill: Fill;
  color: string;
  fillColor: string; // of the hatch
  hatch: number[]; // flat, four numbers a line
}

export interface LayerLine {
  paths: Point[][];
  color?: string;
  membrane?: boolean;
}

export interface WallRow {
  pieces?: readonly (readonly Point[])[];
  layers?: readonly LayerPicture[];
  boundaries?: readonly LayerLine[];
}

export type PlanPrimitive =
  | { t: 'fill'; polys: Point[][]; color: string }
  | { t: 'line'; pts: Point[]; color: string; w: number; dash?: [on: number, off: number] };

const LINE = '#333333';
const HATCH_STEP = 60; // mm between hatch lines in the building

type Look = Pick<ProjectMaterial, 'fill' | 'color' | 'fillColor'>;
const AIR: Look = { fill: 'none', color: '#ffffff', fillColor: LINE };

/// How the project's materials show the layers. Cavities stay empty.
export const looksOf = (library: readonly ProjectMaterial[]) => ({ kind, materialId, mat = '' }: WallLayer): Look => {
  const { fill, color, fillColor } = (kind === 'material' ? materialOf({ materialId, mat }, library) : undefined) ?? AIR;
  return { fill, color, fillColor };
};

/// The layers of a wall within the pieces of it that are cut. Hatch lines run on from wall to wall. Where walls meet,
/// `runs` says which layers run through.
export function wallLayers(
  wall: Wall,
  pieces: readonly (Polygon & Pick<Outline, 'bulged'>)[],
  lookOf: (layer: WallLayer) => Look,
  { own, taken }: WallRuns = { own: [], taken: [] },
): Required<Pick<WallRow, 'layers' | 'boundaries'>> {
  const layers = (wall.assembly ?? wallType(wall.typeKey))?.layers ?? [];
  const map = planMapOf(wall);
  const gone = taken.map(({ poly }) => poly);
  const envelopes = pieces.map((piece) => localEnvelope(piece, map));
  const edges = layerEdges(wall, layers);
  const pictures: LayerPicture[] = [];
  const boundaries: LayerLine[] = [];
  layers.forEach((layer, i) => {
    const [outer, inner] = [edges[i], edges[i + 1]];
    if (!(layer.t > 0)) {
      boundaries.push({ membrane: true, paths: pathsAlong(outer) });
      return;
    }
    const look = lookOf(layer);
    const [low, high] = outer[0] + outer[1] < inner[0] + inner[1] ? [outer, inner] : [inner, outer];
    const polys = envelopes
      .map((envelope) => between(envelope, low, high))
      .filter((poly) => poly.length >= 3)
      .map((poly) => mappedPath(poly, map, true))
      .flatMap((poly) => (gone.length ? subtractPolygons(poly, gone, SNAP).map((left) => left.poly) : [poly]));
    for (const run of own) if (run.layer === i) polys.push(run.poly);
    pictures.push({ ...look, polys, hatch: polys.flatMap((poly) => hatchLines(poly, look.fill)) });
    // a membrane draws the line between its neighbours itself
    if (i < layers.length - 1 && layers[i + 1].t > 0) boundaries.push({ paths: pathsAlong(inner) });
  });
  for (const { poly: [a, b, c, d], merges } of own) boundaries.push({ paths: [[b, c], [d, a], ...(merges ? [] : [[c, d]])] });
  return { layers: pictures, boundaries: boundaries.filter(({ paths }) => paths.length) };

  function between(envelope: readonly Point[], low: Edge, high: Edge): Point[] {
    if (low[0] === low[1] && high[0] === high[1]) return clip(clip(envelope, 1, low[0], 1), 1, high[0], -1);
    return clipSlant(clipSlant(envelope, ...low, wall.len, 1), ...high, wall.len, -1);
  }

  function pathsAlong([y0, y1]: Edge): Point[][] {
    // lines of slanted layers are level once the slope is taken out of the polygon
    const slope = (y1 - y0) / wall.len;
    const segments = envelopes.flatMap((envelope) => boundarySegments(slope ? envelope.map(([x, y]): Point => [x, y - slope * x]) : envelope, y0));
    const paths = segments.map((segment) => mappedPath(segment.map(([x, y]): Point => [x, y + slope * x]), map));
    return gone.reduce((left, poly) => left.flatMap((path) => (path.length === 2 ? segmentOutside([path[0], path[1]], poly) : [path])), paths);
  }
}

type Edge = [start: number, end: number]; // offsets at the wall's two ends

/// The lines between the layers from the exterior face inwards, both faces among them. One layer of a tapered
/// wall takes up the difference.
function layerEdges(wall: Wall, layers: readonly WallLayer[]): Edge[] {
  const taper = taperOf(wall);
  const faces = taperFaces(wall);
  const outward = wall.extSide === 'right' ? -1 : 1;
  const variable = taper ? variableLayer(layers) : null;
  const total = layers.reduce((sum, { t }) => sum + t, 0);
  const start = faces.map(({ yl, yr }) => (outward > 0 ? yl : yr)) as Edge;
  const edges: Edge[] = [start];
  layers.forEach(({ t }, i) => {
    const [a, b] = edges[i];
    const [ta, tb] = i === variable ? faces.map(({ yl, yr }) => yl - yr - total + t) : [t, t];
    edges.push([a - outward * ta, b - outward * tb]);
  });
  return edges;
}

function hatchLines(poly: Polygon, fill: Fill): number[] {
  if (fill !== 'diagonal' && fill !== 'crosshatch') return [];
  const { x0, y0, x1, y1 } = boxOf(poly);
  const step = HATCH_STEP * Math.SQRT2;
  const lines: number[] = [];
  const along = (sign: 1 | -1) => {
    // y = sign * x + c for every c that meets the box
    const [from, to] = sign > 0 ? [y0 - x1, y1 - x0] : [y0 + x0, y1 + x1];
    for (let k = Math.ceil(from / step); k * step <= to; k++) {
      const c = k * step;
      for (const [p, q] of clipSegment(poly, [x0, sign * x0 + c], [x1, sign * x1 + c])) lines.push(...p, ...q);
    }
  };
  along(1);
  if (fill === 'crosshatch') along(-1);
  return lines;
}

export function layerPrimitives({ layers = [], boundaries = [] }: WallRow): PlanPrimitive[] {
  const found: PlanPrimitive[] = [];
  for (const { polys, fill, color, fillColor, hatch } of layers) {
    if (fill !== 'none' && polys.length) found.push({ t: 'fill', polys, color });
    for (let i = 0; i + 3 < hatch.length; i += 4) {
      found.push({ t: 'line', pts: [[hatch[i], hatch[i + 1]], [hatch[i + 2], hatch[i + 3]]], color: fillColor, w: 0.1 });
    }
  }
  for (const { paths, color = LINE, membrane } of boundaries) {
    for (const pts of paths) found.push(membrane ? { t: 'line', pts, color, w: 0.18, dash: [1.2, 0.6] } : { t: 'line', pts, color, w: 0.1 });
  }
  return found;
}

const TOUCH = 1e-6; // mm between boxes that count as touching
const SNAP = 0.5; // mm: walls at a curved face meet it with chords of their own

/// The outlines to draw round the walls, each a closed polyline.
export function wallPlanEdges(rows: readonly WallRow[]): Point[][] {
  const pieces = rows.flatMap((row) => row.pieces ?? []);
  return groupsOf(pieces.map(boxOf)).flatMap((group) => (group.length === 1 ? [[...pieces[group[0]]]] : unionEdges(group.map((i) => pieces[i]))));
}

export function unionEdges(polygons: readonly Polygon[]): Point[][] {
  return overlay({ layers: [polygons], snap: SNAP }, (covered) => (covered ? 1 : 0))
    .filter(({ kind }) => kind === 1)
    .flatMap(({ poly, holes }) => [poly, ...holes]);
}

/// Boxes that touch, directly or through others, by their places; groups and members in order.
function groupsOf(boxes: readonly Box[]): number[][] {
  const parent = boxes.map((_, i) => i);
  const rootOf = (i: number): number => {
    while (parent[i] !== i) i = parent[i] = parent[parent[i]];
    return i;
  };
  // sorted by their left sides, a box is compared only with those that begin before it ends
  const order = boxes.map((_, i) => i).sort((i, j) => boxes[i].x0 - boxes[j].x0);
  order.forEach((i, at) => {
    const a = boxes[i];
    for (let k = at + 1; k < order.length && boxes[order[k]].x0 <= a.x1 + TOUCH; k++) {
      const b = boxes[order[k]];
      if (b.y0 > a.y1 + TOUCH || a.y0 > b.y1 + TOUCH) continue;
      const [r, s] = [rootOf(i), rootOf(order[k])];
      parent[Math.max(r, s)] = Math.min(r, s);
    }
  });
  const groups = new Map<number, number[]>();
  boxes.forEach((_, i) => {
    const root = rootOf(i);
    const group = groups.get(root);
    if (group) group.push(i);
    else groups.set(root, [i]);
  });
  return [...groups.values()];
}
