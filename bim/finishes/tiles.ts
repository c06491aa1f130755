/// Laying tiles on a face: where the first one sits, which are whole and which are cut, how long the joints are, and what
/// has to be bought for them. On a face `s` runs along it and `v` up from its base, in millimetres.

import { clipConvex, inPolygon, polygonArea, type Point, type Polygon } from '../../base/plane';

export interface FaceRect {
  s0: number;
  s1: number;
  v0: number;
  v1: number;
}

const EPS = 1e-6; // mm
export const rectPoly = ({ s0, s1, v0, v1 }: FaceRect): Point[] => [[s0, v0], [s1, v0], [s1, v1], [s0, v1]];
export const rectArea = ({ s0, s1, v0, v1 }: FaceRect): number => Math.max(0, s1 - s0) * Math.max(0, v1 - v0);

/// A rectangle without some others, as rectangles that don't overlap.
export function subtract(rect: FaceRect, holes: readonly FaceRect[]): FaceRect[] {
  let pieces = [rect];
  for (const hole of holes) {
    pieces = pieces.flatMap((piece) => {
      const over = { s0: Math.max(piece.s0, hole.s0), s1: Math.min(piece.s1, hole.s1), v0: Math.max(piece.v0, hole.v0), v1: Math.min(piece.v1, hole.v1) };
      if (over.s1 - over.s0 <= EPS || over.v1 - over.v0 <= EPS) return [piece];
      return [
        { ...piece, v1: over.v0 },
        { ...piece, v0: over.v1 },
        { ...over, s0: piece.s0, s1: over.s0 },
        { ...over, s0: over.s1, s1: piece.s1 },
      ].filter(({ s0, s1, v0, v1 }) => s1 - s0 > EPS && v1 - v0 > EPS);
    });
  }
  return pieces;
}

// Tiles

export interface Tile {
  w: number; // mm
  h: number;
  joint: number; // mm between two
  adhesive?: number; // kg/m²
  density?: number; // kg/m³ of the grout
  pack?: number; // spacers in one
  offcuts?: boolean; // cut pieces are used again
  directed?: boolean; // they have a top, so that a piece can't be turned
}

export const TILE_DEFAULTS = { adhesive: 4, density: 1700, pack: 250 };

export interface SetoutStart {
  kind: 'corner' | 'centre' | 'opening' | 'point';
  corner?: string; // "bl", "br", "tl" or "tr"
  opening?: string;
  edge?: 'left' | 'right' | 'bottom' | 'top';
  s?: number;
  v?: number;
}

export interface Setout {
  start: SetoutStart;
  direction: 'horizontal' | 'vertical';
  pattern: 'grid' | 'brick' | 'diagonal';
  shift: number; // of each row against the one below, as a part of a tile
}

/// The lower left corner of the first tile.
export function startOrigin({ s0, s1, v0, v1 }: FaceRect, { w, h }: Pick<Tile, 'w' | 'h'>, setout: Setout | null | undefined, openings: ReadonlyMap<string, FaceRect> = new Map()): { s: number; v: number } {
  const start: SetoutStart = setout?.start ?? { kind: 'corner' };
  if (start.kind === 'centre') return { s: (s0 + s1) / 2 - w / 2, v: (v0 + v1) / 2 - h / 2 };
  if (start.kind === 'point') return { s: start.s ?? s0, v: start.v ?? v0 };
  const opening = start.kind === 'opening' ? openings.get(start.opening ?? '') : undefined;
  if (opening) {
    if (start.edge === 'left') return { s: opening.s0 - w, v: v0 };
    if (start.edge === 'bottom') return { s: s0, v: opening.v0 - h };
    return start.edge === 'top' ? { s: s0, v: opening.v1 } : { s: opening.s1, v: v0 };
  }
  const corner = start.kind === 'corner' ? (start.corner ?? 'bl') : 'bl';
  return { s: corner[1] === 'r' ? s1 - w : s0, v: corner[0] === 't' ? v1 - h : v0 };
}

/// The parts of a line, from 0 to 1, that lie on a surface. The surface is given by its outline and its holes; `nudge`
/// takes a point of the line into the tile whose edge it is.
export function segmentInside(rings: readonly Polygon[], p: Point, q: Point, [nx, ny]: Point = [0, 0]): [number, number][] {
  const [dx, dy] = [q[0] - p[0], q[1] - p[1]];
  const cuts = [0, 1];
  for (const ring of rings) {
    ring.forEach((a, i) => {
      const b = ring[(i + 1) % ring.length];
      const [ex, ey] = [b[0] - a[0], b[1] - a[1]];
      const turn = dx * ey - dy * ex;
      if (Math.abs(turn) < 1e-12) return;
      const t = ((a[0] - p[0]) * ey - (a[1] - p[1]) * ex) / turn;
      const u = ((a[0] - p[0]) * dy - (a[1] - p[1]) * dx) / turn;
      if (t > 0 && t < 1 && u >= -1e-9 && u <= 1 + 1e-9) cuts.push(t);
    });
  }
  cuts.sort((x, y) => x - y);
  return cuts.slice(1).flatMap((t1, i): [number, number][] => {
    const t0 = cuts[i];
    const middle = (t0 + t1) / 2;
    const at: Point = [p[0] + dx * middle + nx, p[1] + dy * middle + ny];
    return t1 - t0 >= 1e-12 && rings.filter((ring) => inPolygon(ring, at)).length % 2 === 1 ? [[t0, t1]] : [];
  });
}

export interface LaidTiles {
  whole: number;
  cut: number;
  tiles: number; // to buy, without spare ones
  joints: number; // mm
  area: number; // mm² that they cover
  jointLines: number[]; // flat segments
  cuts: Point[][]; // outlines of the cut ones, as far as they are on the face
}

/// A surface that is no rectangle, such as a floor. The zone is then the box round it.
export interface Shape {
  outline: Polygon;
  holes: readonly Polygon[];
}

const MOST = 20_000; // tiles that are laid one by one

interface Laid {
  outline: Point[];
  edges: readonly (readonly [Point, Point, Point])[]; // two of its edges, each with the way into the tile
}

/// Lays the tiles of a zone in rows. Above some thousands only their number is told.
export function setOut(zone: FaceRect, holes: readonly FaceRect[], tile: Tile, setout: Setout | null = null, openings?: ReadonlyMap<string, FaceRect>, shape?: Shape): LaidTiles {
  if (setout?.pattern === 'diagonal') return setOutDiagonal(zone, holes, tile, setout, openings, shape);
  const upright = setout?.direction === 'vertical';
  const [w, h] = [tile.w + tile.joint, tile.h + tile.joint];
  const origin = startOrigin(zone, tile, setout, openings);
  const shift = setout?.pattern === 'brick' ? setout.shift : 0;
  // rows run along the face, or up it
  const [from, to, low, high, long, deep] = upright ? [zone.v0, zone.v1, zone.s0, zone.s1, h, w] : [zone.s0, zone.s1, zone.v0, zone.v1, w, h];
  const [along, across] = upright ? [origin.v, origin.s] : [origin.s, origin.v];
  if (((to - from) / long) * ((high - low) / deep) > MOST) return many(zone, holes, tile);
  const laid: Laid[] = [];
  const first = Math.floor((low - across) / deep + EPS);
  for (let row = first; across + row * deep < high - EPS; row++) {
    const start = along + ((((row * shift) % 1) + 1) % 1) * long;
    for (let i = Math.floor((from - start) / long + EPS); start + i * long < to - EPS; i++) {
      const [a, b] = [start + i * long, across + row * deep];
      const [s, v] = upright ? [b, a] : [a, b];
      const outline = rectPoly({ s0: s, s1: s + tile.w, v0: v, v1: v + tile.h });
      const [, q, r, o] = outline;
      laid.push({ outline, edges: [[q, r, [-0.01, 0]], [o, r, [0, -0.01]]] });
    }
  }
  return figures(shape ?? { outline: rectPoly(zone), holes: holes.map(rectPoly) }, tile, laid);
}

/// The same with tiles that stand on a corner.
export function setOutDiagonal(zone: FaceRect, holes: readonly FaceRect[], tile: Tile, setout: Setout | null = null, openings?: ReadonlyMap<string, FaceRect>, shape?: Shape): LaidTiles {
  const [w, h] = [tile.w + tile.joint, tile.h + tile.joint];
  const origin = startOrigin(zone, tile, setout, openings);
  if (rectArea(zone) / (w * h) > MOST) return many(zone, holes, tile);
  const k = Math.SQRT1_2;
  const turned = (x: number, y: number): Point => [origin.s + (x - y) * k, origin.v + (x + y) * k];
  // the corners of the zone in the tiles' own axes tell which rows it needs
  const own = rectPoly(zone).map(([s, v]) => [(s - origin.s + v - origin.v) * k, (v - origin.v - s + origin.s) * k]);
  const range = (axis: 0 | 1, size: number) => [Math.floor(Math.min(...own.map((p) => p[axis])) / size), Math.ceil(Math.max(...own.map((p) => p[axis])) / size)];
  const [[i0, i1], [j0, j1]] = [range(0, w), range(1, h)];
  const laid: Laid[] = [];
  for (let j = j0; j < j1; j++) {
    for (let i = i0; i < i1; i++) {
      const [x, y] = [i * w, j * h];
      const outline = [turned(x, y), turned(x + tile.w, y), turned(x + tile.w, y + tile.h), turned(x, y + tile.h)];
      const [, q, r, o] = outline;
      laid.push({ outline, edges: [[q, r, [-0.01 * k, -0.01 * k]], [o, r, [0.01 * k, -0.01 * k]]] });
    }
  }
  return figures(shape ?? { outline: rectPoly(zone), holes: holes.map(rectPoly) }, tile, laid);
}

function figures({ outline, holes: open }: Shape, tile: Tile, laid: readonly Laid[]): LaidTiles {
  const rings = [outline, ...open];
  const size = tile.w * tile.h;
  const result: LaidTiles = { whole: 0, cut: 0, tiles: 0, joints: 0, area: 0, jointLines: [], cuts: [] };
  const strips: { size: number; along: 'w' | 'h' }[] = []; // pieces that are cut one way only
  const on = (p: Point) => rings.filter((ring) => inPolygon(ring, p)).length % 2 === 1;
  for (const { outline: poly, edges } of laid) {
    const part = clipConvex(outline, poly);
    if (part.length < 3) continue;
    const lost = open.reduce((sum, hole) => sum + Math.abs(polygonArea(clipConvex(hole, poly))), 0);
    const area = Math.abs(polygonArea(part)) - lost;
    if (area <= 1) continue;
    result.area += area;
    if (area > size - 1) result.whole++;
    else {
      result.cut++;
      result.cuts.push(part);
      const [w, h] = [0, 1].map((axis) => Math.max(...part.map((p) => p[axis])) - Math.min(...part.map((p) => p[axis])));
      const plain = lost < 1 && Math.abs(w * h - area) < 1;
      if (plain && h > tile.h - 1) strips.push({ size: w / tile.w, along: 'w' });
      else if (plain && w > tile.w - 1) strips.push({ size: h / tile.h, along: 'h' });
    }
    for (const [p, q, nudge] of edges) {
      for (const [t0, t1] of segmentInside(rings, p, q, nudge)) {
        const middle = (t0 + t1) / 2;
        const beyond: Point = [p[0] + (q[0] - p[0]) * middle - nudge[0], p[1] + (q[1] - p[1]) * middle - nudge[1]];
        if (!on(beyond)) continue; // the finish ends here
        const [a, b] = [t0, t1].map((t): Point => [p[0] + (q[0] - p[0]) * t, p[1] + (q[1] - p[1]) * t]);
        result.joints += Math.hypot(b[0] - a[0], b[1] - a[1]);
        result.jointLines.push(...a, ...b);
      }
    }
  }
  result.tiles = result.whole + result.cut - (tile.offcuts ? saved(strips, !tile.directed && Math.abs(tile.w - tile.h) < 1) : 0);
  return result;
}

/// How many tiles are spared when strips are cut from what is left of others.
function saved(strips: readonly { size: number; along: 'w' | 'h' }[], turns: boolean): number {
  let spared = 0;
  for (const way of turns ? [null] : (['w', 'h'] as const)) {
    const left: number[] = [];
    for (const { size } of strips.filter(({ along }) => !way || along === way).sort((p, q) => q.size - p.size)) {
      const at = left.findIndex((rest) => rest >= size - 1e-9);
      if (at < 0) left.push(1 - size);
      else {
        left[at] -= size;
        spared++;
      }
    }
  }
  return spared;
}

function many(zone: FaceRect, holes: readonly FaceRect[], { w, h, joint }: Tile): LaidTiles {
  const area = subtract(zone, holes).reduce((sum, rect) => sum + rectArea(rect), 0);
  const tiles = Math.ceil(area / ((w + joint) * (h + joint)));
  return { whole: tiles, cut: 0, tiles, joints: (tiles * (w + h)), area, jointLines: [], cuts: [] };
}

// What has to be bought

export interface TileMaterials {
  jointLength: number; // mm
  grout: number | null; // litres
  groutKg: number | null;
  adhesive: number | null; // kg
  spacers: number | null;
  pack: number;
  estimated: boolean;
}

/// Joints are as deep as the tiles are thick.
export function tileMaterials({ joints, area, whole, cut }: Pick<LaidTiles, 'joints' | 'area' | 'whole' | 'cut'>, tile: Tile, thickness: number): TileMaterials {
  const { adhesive, density, pack } = { ...TILE_DEFAULTS, ...tile };
  const grout = thickness > 0 ? (joints * tile.joint * thickness) / 1e6 : null;
  return {
    jointLength: joints,
    grout,
    groutKg: grout === null ? null : (grout * density) / 1000,
    adhesive: (area / 1e6) * adhesive,
    spacers: tile.joint > 0 ? whole + cut : 0, // one at the corner of each
    pack,
    estimated: tile.adhesive === undefined || tile.density === undefined,
  };
}

export interface MaterialSum extends TileMaterials {
  packs: number | null;
}

/// Null when no row has materials; a figure that one row does not know is unknown in all.
export function sumMaterials(rows: readonly { materials?: TileMaterials | null }[]): MaterialSum | null {
  const all = rows.flatMap(({ materials }) => materials ?? []);
  if (!all.length) return null;
  const sum = (key: 'grout' | 'groutKg' | 'adhesive' | 'spacers') => (all.some((each) => each[key] === null) ? null : all.reduce((total, each) => total + each[key]!, 0));
  const spacers = sum('spacers');
  const [{ pack }] = all;
  return {
    jointLength: all.reduce((total, { jointLength }) => total + jointLength, 0),
    grout: sum('grout'), groutKg: sum('groutKg'), adhesive: sum('adhesive'), spacers, pack,
    packs: spacers === null ? null : Math.ceil(spacers / pack),
    estimated: all.some(({ estimated }) => estimated),
  };
}
