/// The tiles of a map service. A grid has one matrix for each zoom level; in every matrix, columns count eastwards and
/// rows southwards from its top-left corner.

import type { Point } from '../../../base/plane';
import type { Box4 } from './addresses';
import { clean } from './clean';

export interface TileMatrix {
  id: string;
  res: number; // units of the system per pixel
  tw: number; // pixels
  th: number;
  mw: number; // tiles across, Infinity when not known
  mh: number;
  origin?: Point; // its top-left corner, where it isn't the grid's
}

export interface TileGrid {
  code: number | null; // EPSG
  origin: Point; // the top-left corner of the first matrix
  matrices: TileMatrix[];
}

export interface Tile {
  col: number;
  row: number;
  bounds: Box4;
}

/// A set of matrices as the capabilities of a WMTS server state it.
export interface TileMatrixSet {
  code: number;
  crs84: boolean;
  latFirst: boolean;
  matrices: { id: string; scale: number; tw: number; th: number; mw: number; mh: number; tl: Point }[];
}

const PIXEL = 0.00028; // m, the pixel that the scales of the WMTS standard are meant for
const MOST_TILES = 64;
const MAX_MATRICES = 60;
const MERCATOR = 20037508.342789244; // half the width of the Web Mercator square, m
const ZOOMS = 23;
/// Metres per unit; a degree is one of the equator's.
const METRES = { m: 1, ft: 0.3048, ftUS: 1200 / 3937, deg: (Math.PI * 6378137) / 180 };

/// The zoom levels of tile templates: the Web Mercator square, halved again and again.
export const xyzGrid = (): TileGrid => ({
  code: 3857,
  origin: [-MERCATOR, MERCATOR],
  matrices: Array.from({ length: ZOOMS }, (_, zoom) => ({ id: String(zoom), res: (2 * MERCATOR) / 256 / 2 ** zoom, tw: 256, th: 256, mw: 2 ** zoom, mh: 2 ** zoom })),
});

export interface GridOptions {
  toSet?: ((lon: number, lat: number) => readonly [number, number] | null) | null;
  bbox84?: Box4 | null; // where the layer lies, in degrees
}

export function wmtsGrid(set: TileMatrixSet, unit: keyof typeof METRES, { toSet = null, bbox84 = null }: GridOptions = {}): TileGrid {
  const sizes = set.matrices.map(({ scale }) => (scale * PIXEL) / METRES[unit]);
  let swapped = set.latFirst && !set.crs84;
  // projected systems whose northing comes first are written either way: the corner must have the layer's middle below and right of it
  if (!set.crs84 && !set.latFirst && toSet && bbox84 && set.matrices.length) {
    const [{ tw, th, mw, mh, tl }, res] = [set.matrices[0], sizes[0]];
    try {
      const middle = toSet((bbox84[0] + bbox84[2]) / 2, (bbox84[1] + bbox84[3]) / 2);
      const holds = (x: number, y: number) => !!middle && x <= middle[0] && middle[0] <= x + res * tw * mw && y - res * th * mh <= middle[1] && middle[1] <= y;
      swapped = !holds(tl[0], tl[1]) && holds(tl[1], tl[0]);
    } catch {
      // the order stays as it was written
    }
  }
  const matrices = set.matrices.map(({ id, tw, th, mw, mh, tl: [p, q] }, i): TileMatrix => ({ id, res: sizes[i], tw, th, mw, mh, origin: swapped ? [q, p] : [p, q] }));
  return { code: set.code, origin: matrices[0]?.origin ?? [0, 0], matrices };
}

/// The coarsest matrix that still looks sharp, or else the finest.
function pickMatrix(matrices: readonly TileMatrix[], res: number): TileMatrix {
  const sharp = matrices.filter((each) => each.res <= res * Math.SQRT2);
  return sharp.length ? sharp.reduce((a, b) => (b.res > a.res ? b : a)) : matrices.reduce((a, b) => (b.res < a.res ? b : a));
}

type Span = readonly [from: number, to: number]; // both are in it

function spans({ res, tw, th, mw, mh }: TileMatrix, [ox, oy]: Point, [minX, minY, maxX, maxY]: Box4): [cols: Span, rows: Span] {
  const within = (from: number, to: number, count: number): Span => [Math.max(0, Math.floor(from + 1e-9)), Math.min(count - 1, Math.ceil(to - 1e-9) - 1)];
  return [within((minX - ox) / (tw * res), (maxX - ox) / (tw * res), mw), within((oy - maxY) / (th * res), (oy - minY) / (th * res), mh)];
}

const countOf = ([from, to]: Span) => Math.max(0, to - from + 1);

const estimateCount = (matrix: TileMatrix, origin: Point, box: Box4): number => {
  const [cols, rows] = spans(matrix, origin, box);
  return countOf(cols) * countOf(rows);
};

/// The tiles over a box, those in its middle first.
function tilesOf(matrix: TileMatrix, origin: Point, box: Box4, cap: number): Tile[] {
  const [cols, rows] = spans(matrix, origin, box);
  if (!(countOf(cols) * countOf(rows) <= 4 * cap)) return []; // not even the coarsest matrix is meant for this box
  const [w, h] = [matrix.tw * matrix.res, matrix.th * matrix.res];
  const tiles: Tile[] = [];
  for (let row = rows[0]; row <= rows[1]; row++) {
    for (let col = cols[0]; col <= cols[1]; col++) {
      tiles.push({ col, row, bounds: [origin[0] + col * w, origin[1] - (row + 1) * h, origin[0] + (col + 1) * w, origin[1] - row * h] });
    }
  }
  const [mx, my] = [(cols[0] + cols[1]) / 2, (rows[0] + rows[1]) / 2];
  return tiles.sort((a, b) => Math.hypot(a.col - mx, a.row - my) - Math.hypot(b.col - mx, b.row - my)).slice(0, cap);
}

/// The tiles that show a box at a resolution. Where that would take more than `cap`, a coarser matrix serves.
export function gridTilesAny(grid: TileGrid, box: Box4, res: number, { cap = MOST_TILES } = {}): { matrix: TileMatrix; tiles: Tile[] } {
  const from = pickMatrix(grid.matrices, res);
  const coarser = grid.matrices.filter((each) => each.res >= from.res).sort((a, b) => a.res - b.res);
  const cornerOf = (matrix: TileMatrix) => matrix.origin ?? grid.origin;
  const matrix = coarser.find((each) => estimateCount(each, cornerOf(each), box) <= cap) ?? coarser.at(-1)!;
  return { matrix, tiles: tilesOf(matrix, cornerOf(matrix), box, cap) };
}

const isPoint = (value: unknown): value is Point => Array.isArray(value) && value.length === 2 && value.every(Number.isFinite);

/// A grid as it was stored. Throws where it is none.
export function readGrid(stored: unknown): TileGrid {
  const none = () => new Error('grid');
  if (typeof stored === 'string' && stored.length > 200_000) throw none();
  const { matrices, origin, code } = ((typeof stored === 'string' ? JSON.parse(stored) : stored) ?? {}) as Record<string, unknown>;
  if (!Array.isArray(matrices) || !isPoint(origin)) throw none();
  const kept = matrices.slice(0, MAX_MATRICES).flatMap((each: Record<string, unknown> | null): TileMatrix[] => {
    const { id, res, tw, th, mw, mh, origin: own } = each ?? {};
    const side = (value: unknown) => typeof value === 'number' && value >= 1 && value <= 4096;
    if (typeof id !== 'string' || id.length > 100 || typeof res !== 'number' || !Number.isFinite(res) || res <= 0 || !side(tw) || !side(th)) return [];
    const tiles = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : Infinity);
    return [{ id: clean(id, 100), res, tw: Math.trunc(tw as number), th: Math.trunc(th as number), mw: tiles(mw), mh: tiles(mh), ...(isPoint(own) && { origin: own }) }];
  });
  if (!kept.length) throw none();
  return { code: Number.isInteger(code) ? (code as number) : null, origin, matrices: kept };
}
