/// Paints one space of a compiled drawing on a canvas: model space, or a sheet with the model in its viewports.
/// Painting happens at most once a frame, from paths that are made once for each batch.

import type { Affine } from './affine';
import { applyX, applyY, multiply } from './affine';
import { luminance, readable } from './colours';
import { type Batch, type Bounds, type CompiledDrawing, emptyBounds, type PlacedPicture, type PlacedText, type SheetViewport, type Space, within } from './compiled';
import { CAPITALS } from './writing';

export interface ViewColors {
  bg: string; // behind everything
  paper: string;
  ink: string;
  line: string;
  grid: string;
  action: string; // the accent
}

/**
 * Made by `pathsFor` and kept as long as the batch. Coordinates far from zero would lose precision
 * in a path, so they are stored relative to the origin, and painting adds it back through the
 * transform.
 */
export interface BatchPaths {
  origin: readonly [x: number, y: number]; // all coordinates are relative to it
  lines: Path2D | null;
  fills: { path: Path2D; pattern: Batch['fills'][number]['pattern'] }[];
}

/**
 * Used where the page's style does not set a colour.
 */
const DEFAULTS: ViewColors = { bg: '#f3f6f8', paper: '#ffffff', ink: '#17202b', line: '#7a8796', grid: '#d5dde5', action: '#1f5fd1' };
const PRINT: ViewColors = { ...DEFAULTS, bg: '#ffffff', ink: '#000000', line: '#80868c' };
const DESK = '#c9ced3'; // round a printed sheet

const FONT = 100; // px; every text is scaled from it, so that the font is set only once
const FACE = `${FONT}px Helvetica, Arial, "Liberation Sans", sans-serif`;
/**
 * Below a quarter of this, a text is not painted at all.
 */
const LEAST_TEXT = 1.6; // px of its capitals below which a text is only a streak

/// From model space to the paper of a sheet.
export function vpMatrix({ cx, cy, h, viewHeight, twist, vx, vy }: SheetViewport): Affine {
  // Paper units per model unit: a viewport 200 high that shows 20000 has 0.01.
  const k = h / viewHeight;
  const [c, s] = [k * Math.cos(twist), k * Math.sin(twist)];
  // The shift puts the model point (vx, vy) on the viewport's centre. At 0.01 without twist, with
  // (1000, 500) shown at (150, 100), the model point (1100, 500) lands on (151, 100).
  return [c, s, -s, c, cx - (c * vx - s * vy), cy - (s * vx + c * vy)];
}

export const mmPer = ({ paperUnit }: Space): number => (paperUnit === 'mm' ? 1 : 25.4);

/**
 * The fields are the state and `draw` reads them. The methods that move the view ask for a frame
 * themselves; whoever sets a field directly must call `render`, and after changing `print` also
 * `theme`.
 */
export class DrawingView {
  drawing: CompiledDrawing | null = null;
  space: Space | null = null;
  zoom = 1; // px per drawing unit
  cx = 0; // the drawing point in the middle of the canvas
  cy = 0;
  /**
   * Ringed only while the space with this key is shown.
   */
  mark: { key: string; x: number; y: number } | null = null;
  print = false;
  colors = DEFAULTS;
  dark = false;
  readonly hidden = new Set<string>(); // layers
  readonly pictures = new Map<string, CanvasImageSource>(); // by the name that the drawing gives them
  /// Paints over the drawing, in px of the canvas.
  readonly overlays: ((ctx: CanvasRenderingContext2D, view: DrawingView) => void)[] = [];
  /**
   * Each is called once and then dropped.
   */
  readonly painted: (() => void)[] = []; // wait for the next painted frame
  moved = false; // the person has chosen what is shown, so a new size is no reason to fit it again

  /**
   * Held weakly, so that the paths of a replaced drawing can go with its batches. A batch must not
   * change once it has been painted, because its paths are not made again.
   */
  private readonly paths = new WeakMap<Batch, BatchPaths>();
  private readonly cache = new Map<string, string>(); // painted colours by drawing colour
  /**
   * Measured at the fixed font size, so they hold at every zoom.
   */
  private readonly widths = new Map<string, number>(); // of texts, in px of the font
  /**
   * The pending request, or 0 when none is waiting.
   */
  private frame = 0;

  constructor(readonly canvas: HTMLCanvasElement) {
    this.theme();
  }

  get width(): number {
    // At least 1, so that a canvas without layout does not lead to a zoom of 0.
    return Math.max(1, this.canvas.clientWidth);
  }
  get height(): number {
    return Math.max(1, this.canvas.clientHeight);
  }

  /// Shows another drawing, its model space first.
  open(drawing: CompiledDrawing): void {
    this.theme(); // the canvas may not have been on the page before
    this.drawing = drawing;
    this.mark = null;
    this.hidden.clear();
    // The view starts with the layers that the drawing has off; choices made for the previous
    // drawing are gone.
    for (const { name, off } of drawing.layers) if (off) this.hidden.add(name);
    this.select(drawing.spaces[0]);
  }

  select(space: Space, refit = true): void {
    this.space = space;
    // In print the background depends on whether a sheet or the model is shown.
    if (this.print) this.theme();
    if (refit) this.fit();
    else this.render();
  }

  /// Reads the colours again.
  theme(): void {
    const style = getComputedStyle(this.canvas);
    const color = (name: string, missing: string) => style.getPropertyValue(name).trim() || missing;
    this.colors = this.print
      ? { ...PRINT, action: color('--action', DEFAULTS.action), bg: this.space?.kind === 'paper' ? DESK : PRINT.bg }
      : {
          bg: color('--sheet', DEFAULTS.bg),
          paper: color('--sheet-2', DEFAULTS.paper),
          ink: color('--ink', DEFAULTS.ink),
          line: color('--line', DEFAULTS.line),
          grid: color('--grid', DEFAULTS.grid),
          action: color('--action', DEFAULTS.action),
        };
    // Goes to `readable`, which fits drawing colours to the background; the colours cached for the
    // old one are therefore dropped.
    this.dark = luminance(this.colors.bg) < 0.4;
    this.cache.clear();
  }

  /// The colour in which a drawing colour is painted.
  color(color: string): string {
    // Goes by the shown space, so that model content seen through a viewport covers with the
    // colour of the paper.
    if (color === 'ground') return this.space?.kind === 'paper' ? this.colors.paper : this.colors.bg;
    // A print uses the one ink for lines, fills and texts, whatever their own colour.
    if (this.print || color === 'ink') return this.colors.ink;
    let painted = this.cache.get(color);
    if (!painted) this.cache.set(color, (painted = readable(color, this.dark)));
    return painted;
  }

  /// Shows the whole drawing or the whole sheet.
  fit(): void {
    const { space } = this;
    this.moved = false;
    if (space) {
      const { minX, minY, maxX, maxY } = space.paper ?? space.bounds;
      // Nothing drawn means bounds that are not finite; they would spoil the zoom and the centre.
      if (!Number.isFinite(minX)) [this.cx, this.cy, this.zoom] = [0, 0, 1];
      else {
        // The tighter side decides, with a little air around it: 100 by 100 units on 1000 by 500
        // px give 5 × 0.92 = 4.6. The lower limit keeps a single point or a straight line from
        // dividing by zero.
        this.zoom = Math.min(this.width / Math.max(1e-6, maxX - minX), this.height / Math.max(1e-6, maxY - minY)) * 0.92;
        [this.cx, this.cy] = [(minX + maxX) / 2, (minY + maxY) / 2];
      }
    }
    this.render();
  }

  /// Brings a model point into sight and rings it: on the sheet when a viewport shows it there, else in the model.
  focusModelPoint(x: number, y: number, sheet?: string): string {
    const spaces = this.drawing?.spaces ?? [];
    // Stays the target when no sheet is asked for or none of its viewports contains the point.
    let target = { key: 'model', x, y };
    const wanted = spaces.find(({ key }) => key === sheet);
    for (const port of wanted?.viewports ?? []) {
      const m = vpMatrix(port);
      const [px, py] = [applyX(m, x, y), applyY(m, x, y)];
      // The test is made on the paper, where the viewport is an upright rectangle even when its
      // view is twisted. The first that contains the point wins.
      if (Math.abs(px - port.cx) > port.w / 2 || Math.abs(py - port.cy) > port.h / 2) continue;
      target = { key: wanted!.key, x: px, y: py };
      break;
    }
    return this.focus(target);
  }

  /// Brings a point of a space into sight and rings it.
  focus(target: { key: string; x: number; y: number }): string {
    // An unknown key keeps the present space; the ring then stays away, because the keys differ.
    const space = this.drawing?.spaces.find(({ key }) => key === target.key) ?? this.space;
    this.space = space;
    if (this.print) this.theme();
    if (space) {
      const { minX, minY, maxX, maxY } = space.paper ?? space.bounds;
      const side = Math.max(maxX - minX, maxY - minY);
      // Shows an eighth of a sheet's longer side or a thirtieth of the model's across the shorter
      // side of the canvas: 52.5 mm of a sheet 420 mm wide. An empty space gives 1 in place of 0.
      const span = (Number.isFinite(side) ? side : 0) / (space.kind === 'paper' ? 8 : 30) || 1;
      this.zoom = Math.min(this.width, this.height) / span;
    }
    [this.cx, this.cy] = [target.x, target.y];
    this.mark = target;
    this.moved = true;
    this.render();
    return target.key;
  }

  /// Paints again at the next frame.
  render(): void {
    // Several changes before the next frame share one painting.
    if (this.frame) return;
    this.frame = requestAnimationFrame(() => {
      // Cleared before painting, so that a `render` called from an overlay or a waiting callback
      // gets a frame of its own.
      this.frame = 0;
      try {
        if (this.canvas.clientWidth && this.canvas.clientHeight) this.draw();
      } finally {
        // In `finally`, so that callers are released even when painting throws or the canvas has
        // no size. The list is emptied first; a callback added by one of these waits for a later
        // frame.
        for (const done of this.painted.splice(0)) done();
      }
    });
  }

  resize(): void {
    this.render();
  }

  pathsFor(batch: Batch): BatchPaths {
    let paths = this.paths.get(batch);
    if (paths) return paths;
    // A batch with neither lines nor fills has its origin at zero.
    const first = batch.lines[0] ?? batch.fills[0]?.rings[0] ?? [0, 0];
    const origin = [within(first[0]), within(first[1])] as const;
    const trace = (path: Path2D, points: readonly number[]) => {
      path.moveTo(within(points[0]) - origin[0], within(points[1]) - origin[1]);
      for (let i = 2; i < points.length; i += 2) path.lineTo(within(points[i]) - origin[0], within(points[i + 1]) - origin[1]);
    };
    const lines = batch.lines.length ? new Path2D() : null;
    for (const line of batch.lines) trace(lines!, line);
    const fills = batch.fills.map(({ rings, pattern }) => {
      const path = new Path2D();
      // The rings share one path, because the even-odd rule can only cut holes within a single
      // fill.
      for (const ring of rings) {
        trace(path, ring);
        path.closePath();
      }
      return { path, pattern };
    });
    this.paths.set(batch, (paths = { origin, lines, fills }));
    return paths;
  }

  /// From the shown space to px of the canvas.
  get matrix(): Affine {
    // Drawings count y upwards and the canvas downwards, hence the negative zoom. On 800 by 600 px
    // at zoom 2 and centre (10, 20) this is [2, 0, 0, -2, 380, 340], which takes the centre to
    // (400, 300).
    return [this.zoom, 0, 0, -this.zoom, this.width / 2 - this.cx * this.zoom, this.height / 2 + this.cy * this.zoom];
  }
  toCanvas(x: number, y: number): [number, number] {
    return [this.width / 2 + (x - this.cx) * this.zoom, this.height / 2 - (y - this.cy) * this.zoom];
  }
  /**
   * The inverse of `toCanvas`; both work in px of the page, not of the device.
   */
  toDrawing(px: number, py: number): [number, number] {
    return [this.cx + (px - this.width / 2) / this.zoom, this.cy - (py - this.height / 2) / this.zoom];
  }
  /// Zooms by a factor and keeps what lies under the px where it is.
  zoomAt(factor: number, px: number, py: number): void {
    // Must be read before the zoom changes, since this is the point to be held.
    const [x, y] = this.toDrawing(px, py);
    const next = this.zoom * factor;
    // Also refuses NaN; the view then stays as it was.
    if (!(next > 1e-9 && next < 1e9)) return;
    this.zoom = next;
    // At width 800, zoom 1 and centre 0, px 600 shows x = 200. Doubling the zoom moves the centre
    // to 200 - 200 / 2 = 100, and 400 + (200 - 100) × 2 is 600 again.
    this.cx = x - (px - this.width / 2) / next;
    this.cy = y + (py - this.height / 2) / next;
    this.moved = true;
    this.render();
  }
  panBy(dx: number, dy: number): void {
    // The content follows the movement, so the centre goes the other way; y has the opposite sign
    // because it counts upwards.
    this.cx -= dx / this.zoom;
    this.cy += dy / this.zoom;
    this.moved = true;
    this.render();
  }

  // ---- painting

  private draw(): void {
    const { canvas, space, colors, width, height } = this;
    const dpr = globalThis.devicePixelRatio || 1;
    const [w, h] = [Math.round(width * dpr), Math.round(height * dpr)];
    // Setting the size clears the canvas and resets its state, even when the value is the same, so
    // it is done only on a change.
    if (canvas.width !== w || canvas.height !== h) [canvas.width, canvas.height] = [w, h];
    const ctx = canvas.getContext('2d')!;
    ctx.setTransform(dpr, 0, 0, dpr, 0, 0);
    ctx.fillStyle = colors.bg;
    ctx.fillRect(0, 0, width, height);
    if (!space) return;
    // From the shown space to device pixels: first the view, then the pixel ratio.
    const screen = multiply([dpr, 0, 0, dpr, 0, 0], this.matrix);
    const window: Bounds = this.window(0, 0, width, height);
    if (space.paper) this.paper(ctx, space.paper);
    const model = this.drawing?.spaces[0];
    // The viewports come before the sheet's own content, so that frames, notes and title blocks
    // lie over the model.
    for (const port of space.viewports) {
      const shown = overlap(window, { minX: port.cx - port.w / 2, maxX: port.cx + port.w / 2, minY: port.cy - port.h / 2, maxY: port.cy + port.h / 2 });
      if (!model || !shown) continue;
      ctx.save();
      ctx.setTransform(...screen);
      // The clip is set in the sheet's coordinates, before the model's transform takes over;
      // `restore` lifts it for the next viewport.
      ctx.beginPath();
      ctx.rect(port.cx - port.w / 2, port.cy - port.h / 2, port.w, port.h);
      ctx.clip();
      // No window is passed, because it counts in sheet units and the batch bounds in model units.
      // The sheet goes along for its line widths.
      this.paintSpace(ctx, model, multiply(screen, vpMatrix(port)), dpr, null, port.hidden, space);
      ctx.restore();
    }
    this.paintSpace(ctx, space, screen, dpr, window, null, space);
    // Back to px of the page, in which the ring and the overlays are painted.
    ctx.setTransform(dpr, 0, 0, dpr, 0, 0);
    this.ring(ctx);
    for (const paint of this.overlays) {
      // What an overlay changes in the context must not reach the next one.
      ctx.save();
      paint(ctx, this);
      ctx.restore();
    }
  }

  private window(x0: number, y0: number, x1: number, y1: number): Bounds {
    // The upper left corner gives the least x but the greatest y.
    const [minX, maxY] = this.toDrawing(x0, y0);
    const [maxX, minY] = this.toDrawing(x1, y1);
    return { minX, minY, maxX, maxY };
  }

  private paper(ctx: CanvasRenderingContext2D, { minX, minY, maxX, maxY }: Bounds): void {
    const [x0, y0] = this.toCanvas(minX, maxY);
    const [x1, y1] = this.toCanvas(maxX, minY);
    ctx.fillStyle = this.colors.paper;
    ctx.fillRect(x0, y0, x1 - x0, y1 - y0);
    ctx.strokeStyle = this.colors.line;
    ctx.lineWidth = 1;
    ctx.strokeRect(Math.round(x0) - 0.5, Math.round(y0) - 0.5, Math.round(x1 - x0) + 1, Math.round(y1 - y0) + 1);
  }

  /// All batches of a space under a transform to device pixels.
  private paintSpace(ctx: CanvasRenderingContext2D, space: Space, m: Affine, dpr: number, window: Bounds | null, frozen: ReadonlySet<string> | null, on: Space): void {
    // Device pixels per millimetre of paper, or 0 in model space, where lines keep their width at
    // every zoom.
    const perMm = on.kind === 'paper' ? (this.zoom * dpr) / mmPer(on) : 0;
    for (const picture of space.images) if (!this.hidden.has(picture.layer) && !frozen?.has(picture.layer)) this.picture(ctx, picture, m, dpr);
    const { batches } = space;
    for (let from = 0, to = 0; from < batches.length; from = to) {
      // Gathers a run of one stage. This relies on the compiler appending batches with stages that
      // never go down.
      while (to < batches.length && batches[to].stage === batches[from].stage) to++;
      const shown = batches.slice(from, to).filter(({ layer }) => !this.hidden.has(layer) && !frozen?.has(layer));
      const near = window ? shown.filter(({ bounds }) => overlap(window, bounds)) : shown;
      for (const batch of near) if (batch.fills.length) this.paintFills(ctx, batch, m);
      // On paper a line has its true width but at least 0.9 px. In the model 0.25 mm gives 1 px,
      // 0.5 mm gives 1.6, and from 1.1 mm it stays at 4, before the pixel ratio.
      for (const batch of near) if (batch.lines.length) this.paintLines(ctx, batch, m, dpr, perMm ? Math.max(dpr * 0.9, batch.weight * perMm) : dpr * Math.min(4, Math.max(1, batch.weight * 4 - 0.4)));
      // Taken from `shown`, not `near`: batch bounds leave texts out, so a text in sight could be
      // lost with its batch.
      for (const batch of shown) if (batch.texts.length) this.texts(ctx, batch.texts, m, dpr, this.color(batch.color));
    }
  }

  private paintFills(ctx: CanvasRenderingContext2D, batch: Batch, m: Affine): void {
    const { origin, fills } = this.pathsFor(batch);
    // The translation is the transformed origin, which makes up for the paths being relative to
    // it.
    ctx.setTransform(m[0], m[1], m[2], m[3], applyX(m, ...origin), applyY(m, ...origin));
    ctx.fillStyle = this.color(batch.color);
    for (const { path, pattern } of fills) {
      // The strokes of such a pattern are painted with the batch's lines; filling it would hide
      // them.
      if (pattern === 'lines') continue;
      ctx.globalAlpha = pattern === 'tone' ? 0.18 : 1;
      ctx.fill(path, 'evenodd');
    }
    ctx.globalAlpha = 1;
  }

  private paintLines(ctx: CanvasRenderingContext2D, batch: Batch, m: Affine, dpr: number, width: number): void {
    const { origin, lines } = this.pathsFor(batch);
    const scale = Math.hypot(m[0], m[1]); // device pixels per drawing unit
    ctx.setTransform(m[0], m[1], m[2], m[3], applyX(m, ...origin), applyY(m, ...origin));
    ctx.strokeStyle = this.color(batch.color);
    // The transform scales the pen too, so the width is given in drawing units.
    ctx.lineWidth = width / scale;
    ctx.lineCap = ctx.lineJoin = 'round';
    const period = batch.dashes.reduce((sum, dash) => sum + dash, 0) * scale;
    // Dashes whose whole period is 4 px or less would run together, so the line is painted solid.
    // Strokes of 12 and gaps of 6 at 0.2 px per unit make 3.6 px.
    ctx.setLineDash(period > 4 * dpr ? [...batch.dashes] : []);
    ctx.stroke(lines!);
    ctx.setLineDash([]);
  }

  private texts(ctx: CanvasRenderingContext2D, texts: readonly PlacedText[], m: Affine, dpr: number, color: string): void {
    const scale = Math.hypot(m[0], m[1]);
    const { width, height } = ctx.canvas;
    ctx.fillStyle = color;
    ctx.font = FACE;
    ctx.textBaseline = 'alphabetic';
    ctx.textAlign = 'left';
    const least = LEAST_TEXT * dpr;
    for (const { x, y, h, rot, s, ha, va, mirror, stretch, run } of texts) {
      const size = h * scale;
      if (size < least / 4) continue;
      const [px, py] = [applyX(m, x, y), applyY(m, x, y)];
      let natural = this.widths.get(s);
      if (natural === undefined) this.widths.set(s, (natural = ctx.measureText(s).width));
      const k = size / (FONT * CAPITALS);
      // A text with a given run is stretched to exactly that length; otherwise its width factor
      // applies. An empty text has no width to divide by.
      const wide = run && natural ? (run * scale) / natural : k * stretch;
      // How far the text can reach from its point in whatever direction it is turned, so one
      // distance serves to skip those outside the canvas.
      const reach = natural * Math.abs(wide) + size * 2;
      if (px + reach < 0 || py + reach < 0 || px - reach > width || py - reach > height) continue;
      const left = -natural * [0, 0.5, 1][ha];
      // In font pixels with y downwards, where the baseline goes relative to the point: a text
      // hung by its top has it one capital height below, one set on its bottom a little above.
      const down = [0, -0.28, 0.5, 1][va] * FONT * CAPITALS;
      // the text's own frame, with its y downwards
      const [c, sn] = [Math.cos(rot) * m[0] + Math.sin(rot) * m[2], Math.cos(rot) * m[1] + Math.sin(rot) * m[3]].map((value) => value / scale);
      const flip = mirror ? -1 : 1;
      // The first column runs along the baseline and carries stretch and mirroring; the second
      // stands across it with the plain height.
      ctx.setTransform(c * wide * flip, sn * wide * flip, -sn * k, c * k, px, py);
      if (size < least) {
        ctx.globalAlpha = 0.4;
        ctx.fillRect(left, down - FONT * 0.5, natural, FONT * 0.3);
        ctx.globalAlpha = 1;
      } else ctx.fillText(s, left, down);
    }
  }

  private picture(ctx: CanvasRenderingContext2D, { m: own, w, h, ref }: PlacedPicture, m: Affine, dpr: number): void {
    const placed = multiply(m, own);
    ctx.setTransform(...placed);
    const source = this.pictures.get(ref);
    if (source) {
      // Drawn to the size that the drawing states, so a source with other pixel dimensions still
      // fits its place.
      ctx.drawImage(source, 0, 0, w, h);
      return;
    }
    // a picture that is not at hand keeps its place
    const scale = Math.hypot(placed[0], placed[1]) || 1;
    ctx.strokeStyle = this.colors.line;
    ctx.lineWidth = dpr / scale;
    ctx.setLineDash([]);
    ctx.strokeRect(0, 0, w, h);
    const name = ref.split(/[\\/]/).pop() ?? ref;
    // At most an eighth of the height, and less when a long name would pass the width: 800 by 600
    // with ten letters gives min(75, 128) = 75.
    const size = Math.min(h / 8, (w * 1.6) / Math.max(1, name.length));
    if (size * scale < 5 * dpr) return;
    ctx.font = FACE;
    ctx.fillStyle = this.colors.line;
    ctx.textAlign = 'center';
    // Moves the origin to the middle of the picture and scales the fixed font to the chosen size.
    ctx.setTransform(...multiply(placed, [size / FONT, 0, 0, size / FONT, w / 2, h / 2]));
    ctx.fillText(name, 0, FONT / 3);
  }

  private ring(ctx: CanvasRenderingContext2D): void {
    const { mark, space, colors } = this;
    if (!mark || mark.key !== space?.key) return;
    const [x, y] = this.toCanvas(mark.x, mark.y);
    ctx.strokeStyle = colors.action;
    ctx.lineWidth = 2.5;
    ctx.beginPath();
    // The radius is in px of the page, so the ring stays the same size at every zoom.
    ctx.arc(x, y, 22, 0, Math.PI * 2);
    ctx.stroke();
  }
}

/**
 * Touching edges count as overlap, so a batch that is one upright or level line, with no width or
 * height, is still painted.
 */
const overlap = (a: Bounds, b: Bounds): boolean => !emptyBounds(b) && a.minX <= b.maxX && b.minX <= a.maxX && a.minY <= b.maxY && b.minY <= a.maxY;
