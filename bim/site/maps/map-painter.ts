/// Paints the map layers on a canvas. Project coordinates are those of the model's plan, in its file's length unit. A
/// picture goes from its own coordinate system into them and from there to pixels; it is drawn in the straight pieces of
/// a warp plan, which outlive panning and small zooms.

import { distance, type Point } from '../../../base/plane';
import type { Frame } from '../systems/crs';
import type { SystemRecord } from '../systems/system';
import { arcgisBase, arcgisExportUrl, arcgisTileUrl, wmsGetMapUrl, wmtsTileUrl, xyzUrl, type Box4 } from './addresses';
import { geotransformOf, type MapLayer } from './map-records';
import { boxAround, pixelToSystem, planWarp, viewSourceBox, type Affine, type Convert, type Geotransform, type ViewBox, type WarpPiece } from './placing';
import { gridTilesAny, readGrid, xyzGrid, type TileGrid, type TileMatrix } from './tile-grid';
import type { Entry, Mode, RunState, TileStore } from './tile-store';

export interface Conversion {
  to: Convert; // project to layer
  from: Convert;
  same: boolean; // nothing is converted: a picture lies straight
}

type Plans = Map<string, WarpPiece[]>;

export interface LayerState extends RunState {
  opacity: number | null; // while its control moves
  plans: Plans; // of the layer's own picture
  full: Set<string>; // matrices of which tiles came
  empty: Set<string>; // and those that the server doesn't have here, mostly the finest
  last: Partial<Record<Mode, { entry: Entry<WarpPiece[]>; bounds: Box4 }>>; // shown until the next view's picture is there
}

export const freshState = (): LayerState => ({ blocked: false, fails: 0, good: false, note: null, opacity: null, plans: new Map(), full: new Set(), empty: new Set(), last: {} });

export interface PictureEntry {
  status: 'loading' | 'ok' | 'missing' | 'error';
  img: ImageBitmap | null;
}

export interface PaintHost {
  layers(): readonly MapLayer[];
  /// Whether a layer is shown: switched on, and allowed to ask its server where it needs one.
  shows(layer: MapLayer): boolean;
  frame(): Frame | null;
  state(id: string): LayerState;
  picture(id: string): PictureEntry;
  store: TileStore<WarpPiece[]>;
}

export interface Pane {
  w: number; // px
  h: number;
  dpr?: number;
  ox?: number; // where the pane lies on the canvas, px
  oy?: number;
}

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

const MOST_PLANS = 9;
const WARP_DEPTH = 7;
const MOST_VIEW = 2048; // px, a side of a picture that a server draws for the view
const OVERLAP = 0.6; // px by which neighbours cover the seam between them

/// A view on its way to the canvas.
interface View {
  T: Affine; // project to canvas pixels
  box: ViewBox;
  w: number;
  h: number;
  zoom: number; // canvas pixels per project unit
  mode: Mode;
}

export class MapPainter {
  private known: { frame: Frame | null; conversions: Map<string, Conversion | null>; generation: number } | null = null;
  private generation = 0;
  private readonly grids = new Map<string, TileGrid>();
  private canvas: OffscreenCanvas | null = null; // for the drape
  private scratch: OffscreenCanvas | null = null; // for see-through layers

  constructor(private readonly host: PaintHost) {}

  /// The project's place or system changed.
  renewFrame(): void {
    this.known = null;
  }

  /// Paints every layer; T takes project coordinates to the pane's pixels. Gives what must be told of their sources.
  paint(ctx: Context, T: Affine, { w, h, dpr = 1, ox = 0, oy = 0 }: Pane, mode: Mode = 'plan'): string[] {
    const { store } = this.host;
    store.wanted[mode].clear();
    const box = viewBox(T, w, h);
    const told = new Set<string>();
    const onCanvas: Affine = [T[0] * dpr, T[1] * dpr, T[2] * dpr, T[3] * dpr, (T[4] + ox) * dpr, (T[5] + oy) * dpr];
    const view = box && { T: onCanvas, box, w, h, zoom: Math.hypot(onCanvas[0], onCanvas[1]), mode };
    for (const layer of view ? this.host.layers() : []) {
      const conversion = this.host.shows(layer) ? this.conv(layer) : null;
      if (!conversion) continue;
      const state = this.host.state(layer.id);
      const opacity = Math.min(1, Math.max(0, state.opacity ?? layer.opacity ?? 1));
      ctx.save();
      try {
        if (opacity === 1) this.paintLayer(ctx, layer, conversion, view!);
        else if (opacity > 0) this.paintThin(ctx, opacity, (thin) => this.paintLayer(thin, layer, conversion, view!));
        if (layer.attribution) told.add(layer.attribution);
      } catch (error) {
        state.note = { key: 'mapl.err.draw', values: { error: String(error instanceof Error ? error.message : error).slice(0, 160) } };
      }
      ctx.restore();
    }
    store.settle();
    return [...told];
  }

  /// The layers over a box of the project, as a picture with north upwards. Null when there is nothing to paint.
  drape(box: ViewBox | null, maxPx = 2048, canvas?: OffscreenCanvas): { canvas: OffscreenCanvas; layers: number; attribution: string } | null {
    const layers = this.host.layers().filter((layer) => this.host.shows(layer) && this.conv(layer)).length;
    if (!box || !layers) return null;
    const [w, h] = [Math.max(1e-9, box.maxX - box.minX), Math.max(1e-9, box.maxY - box.minY)];
    const k = maxPx / Math.max(w, h);
    const size = { w: Math.max(16, Math.round(w * k)), h: Math.max(16, Math.round(h * k)) };
    const sheet = canvas ?? (this.canvas ??= new OffscreenCanvas(size.w, size.h));
    if (sheet.width !== size.w || sheet.height !== size.h) Object.assign(sheet, { width: size.w, height: size.h });
    const ctx = sheet.getContext('2d')!;
    ctx.setTransform(1, 0, 0, 1, 0, 0);
    ctx.clearRect(0, 0, size.w, size.h);
    const told = this.paint(ctx, [k, 0, 0, -k, -box.minX * k, box.maxY * k], size, 'drape');
    return { canvas: sheet, layers, attribution: told.join('; ') };
  }

  /// Round pictures, by default all visible ones, in project coordinates.
  extents(layers = this.host.layers().filter((layer) => this.host.shows(layer))): ViewBox | null {
    const corners = layers.flatMap((layer): (Point | null)[] => {
      const conversion = layer.kind === 'image' ? this.conv(layer) : null;
      if (!conversion) return [];
      const place = geotransformOf(layer);
      return [[0, 0], [layer.width, 0], [layer.width, layer.height], [0, layer.height]].map(([u, v]) => safely(conversion.from, ...pixelToSystem(place, u, v)));
    });
    const box = boxAround(corners);
    return box && { minX: box[0], minY: box[1], maxX: box[2], maxY: box[3] };
  }

  /// Between the project and a layer's system; null when the layer can't be placed.
  conv(layer: MapLayer): Conversion | null {
    if (!layer.crsProj4) return { to: plain, from: plain, same: true };
    const { frame, conversions } = (this.known ??= { frame: this.host.frame(), conversions: new Map(), generation: ++this.generation });
    if (!frame) return null;
    let found = conversions.get(layer.crsProj4);
    if (found === undefined) {
      const system: SystemRecord = { code: layer.crsCode, name: layer.crsName, proj4: layer.crsProj4, unit: layer.crsUnit as SystemRecord['unit'], local: null };
      if (layer.crsProj4 === frame.crs.proj4) found = { to: frame.toGrid, from: frame.fromGrid, same: !frame.crs.local };
      else {
        try {
          found = { to: frame.to(system), from: frame.from(system), same: false };
        } catch {
          found = null; // a definition that says nothing
        }
      }
      conversions.set(layer.crsProj4, found);
    }
    return found;
  }

  private paintLayer(ctx: Context, layer: MapLayer, conversion: Conversion, view: View): void {
    if (layer.kind === 'image') this.paintImage(ctx, layer, conversion, view);
    else if (layer.kind === 'xyz' || layer.grid) this.paintTiles(ctx, layer, conversion, view);
    else this.paintView(ctx, layer, conversion, view);
  }

  /// See-through as a whole, so that overlapping neighbours don't show.
  private paintThin(ctx: Context, opacity: number, paint: (thin: Context) => void): void {
    const { width, height } = ctx.canvas;
    const sheet = (this.scratch ??= new OffscreenCanvas(width, height));
    if (sheet.width !== width || sheet.height !== height) Object.assign(sheet, { width, height });
    const thin = sheet.getContext('2d')!;
    thin.setTransform(1, 0, 0, 1, 0, 0);
    thin.clearRect(0, 0, width, height);
    paint(thin);
    ctx.setTransform(1, 0, 0, 1, 0, 0);
    ctx.globalAlpha = opacity;
    ctx.drawImage(sheet, 0, 0);
  }

  private paintImage(ctx: Context, layer: MapLayer, conversion: Conversion, view: View): void {
    const { status, img } = this.host.picture(layer.image);
    const state = this.host.state(layer.id);
    if (status === 'error') state.note ??= { key: 'mapl.pic.unreadable' };
    if (!img) return;
    // the picture may be kept smaller than the one that was placed
    const [kx, ky] = [layer.width / img.width, layer.height / img.height];
    const [a0, a1, a2, a3, a4, a5] = geotransformOf(layer);
    this.draw(ctx, img, [a0, a1 * kx, a2 * ky, a3, a4 * kx, a5 * ky], state.plans, conversion, view);
  }

  private paintTiles(ctx: Context, layer: MapLayer, conversion: Conversion, view: View): void {
    const box = viewSourceBox(view.box, conversion.to);
    if (!box) return;
    const grid = this.gridOf(layer);
    const res = Math.max((box[2] - box[0]) / view.w, (box[3] - box[1]) / view.h);
    const { store } = this.host;
    const { full, empty } = this.host.state(layer.id);
    for (;;) {
      const matrices = grid.matrices.filter(({ id }) => !empty.has(id) && (layer.kind !== 'xyz' || isTried(Number(id), full)));
      if (!matrices.length) return;
      const { matrix, tiles } = gridTilesAny({ ...grid, matrices }, box, res);
      const asked = tiles.map(({ col, row, bounds }) => {
        const url = tileUrl(layer, matrix.id, col, row);
        return { url, bounds, entry: store.want(url, layer.id, view.mode) };
      });
      if (asked.some(({ entry }) => entry?.status === 'ok')) full.add(matrix.id);
      if (!full.has(matrix.id) && asked.some(({ entry }) => entry?.status === 'none')) {
        // closer than the server's finest zoom: the next coarser one is drawn larger
        empty.add(matrix.id);
        for (const { url } of asked) store.wanted[view.mode].delete(url);
        continue;
      }
      if (asked.some(({ entry }) => entry && entry.status !== 'ok')) this.paintNearby(ctx, layer, conversion, view, box, matrices, matrix);
      for (const { entry, bounds } of asked) if (entry?.status === 'ok') this.drawIn(ctx, entry, bounds, conversion, view);
      return;
    }
  }

  /// What is there of the zoom levels beside the one that is on its way, so that zooming doesn't blank the map.
  private paintNearby(ctx: Context, layer: MapLayer, conversion: Conversion, view: View, box: Box4, matrices: readonly TileMatrix[], matrix: TileMatrix): void {
    const order = [...matrices].sort((a, b) => b.res - a.res);
    const at = order.indexOf(matrix);
    for (const near of order.slice(Math.max(0, at - 3), at + 2)) {
      if (near === matrix) continue;
      for (const { col, row, bounds } of gridTilesAny({ code: null, origin: near.origin ?? this.gridOf(layer).origin, matrices: [near] }, box, near.res, { cap: 256 }).tiles) {
        const entry = this.host.store.have(tileUrl(layer, near.id, col, row));
        if (entry) this.drawIn(ctx, entry, bounds, conversion, view);
      }
    }
  }

  private gridOf({ kind, grid }: MapLayer): TileGrid {
    const name = kind === 'xyz' ? 'xyz' : grid;
    let known = this.grids.get(name);
    if (!known) this.grids.set(name, (known = kind === 'xyz' ? xyzGrid() : readGrid(grid)));
    return known;
  }

  /// One picture that the server draws for the view. It reaches a little further than the view, so that panning asks
  /// for the next one only now and then.
  private paintView(ctx: Context, layer: MapLayer, conversion: Conversion, view: View): void {
    const box = viewSourceBox(view.box, conversion.to);
    if (!box) return;
    const res = Math.max((box[2] - box[0]) / view.w, (box[3] - box[1]) / view.h);
    let pixel = 2 ** (Math.floor(Math.log2(res) * 2) / 2);
    const grown = (): Box4 => {
      const step = pixel * 256;
      return [Math.floor(box[0] / step) * step, Math.floor(box[1] / step) * step, Math.ceil(box[2] / step) * step, Math.ceil(box[3] / step) * step];
    };
    while (Math.max(grown()[2] - grown()[0], grown()[3] - grown()[1]) / pixel > MOST_VIEW) pixel *= Math.SQRT2;
    const bounds = grown();
    const [width, height] = [(bounds[2] - bounds[0]) / pixel, (bounds[3] - bounds[1]) / pixel];
    const code = layer.crsCode ?? 3857;
    const url =
      layer.kind === 'wms'
        ? wmsGetMapUrl({ url: layer.url, version: layer.version, layer: layer.layer, style: layer.style, format: layer.format, code, bbox: bounds, width, height })
        : arcgisExportUrl({ ...arcgisBase(layer.url), bbox: bounds, code, width, height });
    const entry = this.host.store.want(url, layer.id, view.mode);
    const { last } = this.host.state(layer.id);
    if (entry?.status === 'ok') last[view.mode] = { entry, bounds };
    const shown = last[view.mode];
    if (shown?.entry.img?.width) this.drawIn(ctx, shown.entry, shown.bounds, conversion, view);
  }

  /// Draws a picture that fills a box of its system.
  private drawIn(ctx: Context, { img, plans }: Entry<WarpPiece[]>, [minX, minY, maxX, maxY]: Box4, conversion: Conversion, view: View): void {
    if (img) this.draw(ctx, img, [minX, (maxX - minX) / img.width, 0, maxY, 0, -(maxY - minY) / img.height], plans, conversion, view);
  }

  private draw(ctx: Context, img: ImageBitmap, place: Geotransform, plans: Plans, conversion: Conversion, view: View): void {
    for (const { u, v, w, h, m } of this.planFor(img, place, plans, conversion, view.zoom)) {
      const onto = chain(view.T, m);
      ctx.setTransform(...onto);
      const [ex, ey] = [OVERLAP / Math.hypot(onto[0], onto[1]), OVERLAP / Math.hypot(onto[2], onto[3])];
      ctx.drawImage(img, u, v, w, h, u, v, w + ex, h + ey);
    }
  }

  private planFor({ width, height }: ImageBitmap, place: Geotransform, plans: Plans, { from, same }: Conversion, zoom: number): WarpPiece[] {
    const bucket = Math.round(Math.log2(0.25 / zoom) * 2) / 2;
    const key = `${place.join()}|${bucket}|${this.known?.generation ?? 0}`;
    let plan = plans.get(key);
    if (!plan) {
      if (plans.size >= MOST_PLANS) plans.clear();
      const convert: Convert = (u, v) => from(...pixelToSystem(place, u, v));
      // a picture drawn much larger than it is needs no more than a part of its own pixel
      const [p, q] = [safely(convert, width / 2, height / 2), safely(convert, width / 2 + 1, height / 2)];
      const own = p && q ? distance(p, q) / 16 : 0;
      plan = planWarp(convert, width, height, { tol: Math.max(2 ** bucket, own), maxDepth: same ? 0 : WARP_DEPTH });
      plans.set(key, plan);
    }
    return plan;
  }
}

const plain: Convert = (x, y) => [x, y];

const safely = (convert: Convert, x: number, y: number): Point | null => {
  try {
    const found = convert(x, y);
    return found && found.every(Number.isFinite) ? [found[0], found[1]] : null;
  } catch {
    return null;
  }
};

const USUAL_ZOOM = 19;

/// Tile templates don't say how close they go. Most end here; a closer zoom is tried where the one before it is there.
const isTried = (zoom: number, full: ReadonlySet<string>): boolean => zoom <= USUAL_ZOOM || full.has(String(zoom - 1));

/// First m, then t.
const chain = ([a, b, c, d, e, f]: Affine, m: Affine): Affine => [
  a * m[0] + c * m[1], b * m[0] + d * m[1], a * m[2] + c * m[3], b * m[2] + d * m[3], a * m[4] + c * m[5] + e, b * m[4] + d * m[5] + f,
];

/// What of the project a pane shows.
function viewBox([a, b, c, d, e, f]: Affine, w: number, h: number): ViewBox | null {
  const det = a * d - b * c;
  if (!det || !Number.isFinite(det)) return null;
  const corners = [[0, 0], [w, 0], [w, h], [0, h]].map(([x, y]): Point => [(d * (x - e) - c * (y - f)) / det, (a * (y - f) - b * (x - e)) / det]);
  const box = boxAround(corners);
  return box && { minX: box[0], minY: box[1], maxX: box[2], maxY: box[3] };
}

function tileUrl(layer: MapLayer, matrix: string, col: number, row: number): string {
  const { kind, url, template, style, format, set, subdomains } = layer;
  if (kind === 'xyz') return xyzUrl(url, Number(matrix), col, row, subdomains || 'abc');
  if (kind === 'wmts') return wmtsTileUrl({ template, kvp: url, layer: layer.layer, style: style || 'default', format, set, matrix, row, col });
  return arcgisTileUrl(url, matrix, row, col);
}
