/// The canvas of the plan. It draws the scene of the view shown and, on a canvas above it, what follows the
/// pointer, so that moving the mouse never draws the plan again. It knows nothing of tools: they hang their
/// previews into `overlays` and take the pointer through `draw/pointer.ts`.

import type { Box, Point } from '../../../base/plane';
import { runInSlices } from '../../../base/slices';
import { onSpaceChange } from '../../../shell/look/space';
import { nextTurn } from '../../ifc/api';
import { pickScene } from '../scene/pick-scene';
import { emptyScene, type PlanScene } from '../scene/scene';
import { readColours, type PlanColours } from './colours';
import { PlanFrame } from './frame';
import { HitTest } from './hit';
import { drawGridLine, drawMarker, type Marker } from './marks';
import { Painter, type OtherLayers } from './painter';
import { boxOfLists } from './paths';

/// Draws over the plan, in page pixels.
export type Overlay = (ctx: CanvasRenderingContext2D, view: PlanView, colours: PlanColours) => void;

export class PlanView extends PlanFrame {
  readonly element = document.createElement('div');
  readonly canvas = document.createElement('canvas');
  readonly over = document.createElement('canvas');
  dpr = 1;
  gridUnit = 1000;
  gridShown = true;
  scene: PlanScene = emptyScene();
  selection: ReadonlySet<number | string> = new Set();
  hovered: number | string | null = null;
  markers: Marker[] = [];
  readonly overlays: Overlay[] = [];
  readonly underlays: Overlay[] = []; // drawn with the plan, on the sheet itself
  readonly layers: Overlay[] = []; // the same, over the model and under its names and dimensions
  lastPaint = 0; // ms that the page itself took for the newest frame

  private readonly painter = new Painter();
  private readonly hits = new HitTest();
  private colours: PlanColours | null = null;
  private frame = 0;
  private stale = { scene: true, over: true };

  constructor(host: HTMLElement) {
    super();
    this.element.className = 'plan-view';
    this.element.append(this.canvas, this.over);
    host.append(this.element);
    new ResizeObserver(() => this.resize()).observe(this.element);
    onSpaceChange(() => {
      this.colours = null;
      this.render();
    });
  }

  /// Where the names of rooms stand on the canvas.
  get labels(): readonly Box[] {
    return this.painter.labels;
  }

  get looks(): PlanColours {
    return (this.colours ??= readColours(this.element));
  }

  resize(): void {
    const { clientWidth: w, clientHeight: h } = this.element;
    const dpr = devicePixelRatio || 1;
    if (w === this.w && h === this.h2 && dpr === this.dpr) return;
    this.w = w;
    this.h2 = h;
    this.dpr = dpr;
    for (const canvas of [this.canvas, this.over]) {
      canvas.width = Math.max(1, Math.round(w * dpr));
      canvas.height = Math.max(1, Math.round(h * dpr));
    }
    // until the person moves it, the whole plan shows in whatever room it has
    if (w > 0 && !this.userMoved && !(this.drawing && this.fitted)) this.fitTo(this.bounds());
    // a canvas loses its picture with its size
    this.stale.scene = true;
    this.draw();
  }

  /// Asks for a frame of everything, or of what lies over the plan only.
  render(): void {
    this.stale.scene = true;
    this.renderOver();
  }

  renderOver(): void {
    this.stale.over = true;
    this.frame ||= requestAnimationFrame(() => {
      if (this.preparing) this.frame = 0;
      else this.draw();
    });
  }

  /// Makes the paths of a large new scene in slices. The last picture stays until they are there.
  async prepare(pause: () => Promise<unknown>): Promise<void> {
    const run = (this.preparing = {});
    try {
      await runInSlices(this.painter.making(this.scale), pause, 8);
    } finally {
      if (this.preparing === run) this.preparing = null;
      this.render();
    }
  }
  private preparing: object | null = null;

  /// Draws what changed now.
  draw(): void {
    cancelAnimationFrame(this.frame);
    this.frame = 0;
    if (!this.w || !this.h2) return;
    const start = performance.now();
    if (this.stale.scene) this.painter.draw(this.canvas.getContext('2d', { alpha: false })!, this, this.dpr, this.looks, this.gridShown ? this.gridUnit : 0, this.others);
    const ctx = this.over.getContext('2d')!;
    ctx.setTransform(this.dpr, 0, 0, this.dpr, 0, 0);
    ctx.clearRect(0, 0, this.w, this.h2);
    // a frame that only clears isn't always brought to the screen
    ctx.fillStyle = 'rgb(0 0 0 / 0.01)';
    ctx.fillRect(0, 0, 1, 1);
    if (this.hovered !== null && !this.selection.has(this.hovered)) this.painter.tint(ctx, this, this.dpr, new Set([this.hovered]), this.looks, true);
    this.painter.tint(ctx, this, this.dpr, this.selection, this.looks);
    for (const grid of this.scene.grids) if (this.selection.has(grid.key)) drawGridLine(ctx, this, grid, true, this.looks);
    for (const marker of this.markers) drawMarker(ctx, this, marker, this.looks);
    this.drawEach(this.overlays, ctx);
    this.stale = { scene: false, over: false };
    this.lastPaint = performance.now() - start;
  }

  private readonly others: OtherLayers = {
    under: (ctx) => this.drawEach(this.underlays, ctx),
    over: (ctx) => this.drawEach(this.layers, ctx),
  };

  private drawEach(overlays: readonly Overlay[], ctx: CanvasRenderingContext2D): void {
    for (const overlay of overlays) {
      ctx.save();
      overlay(ctx, this, this.looks);
      ctx.restore();
    }
  }

  setScene(scene: PlanScene): void {
    this.preparing = null;
    this.scene = scene;
    this.turn = scene.turn;
    this.leastBox = scene.draftingView ? 50 : 1000;
    const box = this.drawingBox();
    this.painter.setScene(scene, box ? [(box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2] : [0, 0]);
    this.hits.setScene(pickScene(scene));
    if (this.fitNext || (!this.fitted && this.w > 0)) {
      this.fitNext = false;
      this.fit();
    }
    // a hand takes its time on a large plan
    if (scene.hand) void this.prepare(nextTurn);
    else this.render();
  }

  setSelection(keys: Iterable<number | string>): void {
    this.selection = new Set(keys);
    this.renderOver();
  }

  // Fitting

  /// The drawing's bounds in page axes, or null when there is none.
  bounds(): Box | null {
    const box = this.drawingBox();
    return box && this.pageBox(box);
  }

  /// The same in plan axes.
  private drawingBox(): Box | null {
    const { walls, through, cut, below, symbols, rooms, drafting, annos, grids, emptyBounds } = this.scene;
    const numbers = [
      ...[...walls, ...through].map(({ poly }) => poly.flat()),
      ...cut.map(({ segs }) => segs),
      ...below.map(({ segs }) => segs),
      ...rooms.map(({ poly }) => poly.flat()),
      ...symbols.flatMap(({ lines = [], thin = [], ground }) => (ground ? [] : [...lines, ...thin])),
      ...drafting.flatMap(({ lines }) => lines),
      ...annos.map(({ pick }) => pick),
      ...grids.map(({ a, b }) => [...a, ...b]),
    ];
    // the site alone is all there is to see before something stands on it
    const site = () => boxOfLists(symbols.flatMap(({ lines = [], thin = [] }) => [...lines, ...thin]));
    for (const box of [boxOfLists(numbers), site()]) if (box.x0 <= box.x1) return box;
    return emptyBounds ?? null;
  }

  fit(box?: Box | null): void {
    this.fitTo(box ? this.pageBox(box) : this.bounds());
    this.userMoved = !!box; // asked for: it outlives a change of the window
    this.render();
  }

  fitPage(box: Box): void {
    this.fitTo(box);
    this.render();
  }

  outsideView(margin?: number): boolean {
    return this.outside(this.bounds(), margin);
  }

  // Places on the page

  private local(clientX: number, clientY: number): Point {
    const { left, top } = this.element.getBoundingClientRect();
    return [clientX - left, clientY - top];
  }

  toPlan(clientX: number, clientY: number): Point {
    return this.fromCanvas(...this.local(clientX, clientY));
  }

  hit(clientX: number, clientY: number): number | string | null {
    return this.hits.at(this.toPlan(clientX, clientY), this.pxToMm(5));
  }

  /// Everything under the pointer, what is picked first in front.
  hitAll(clientX: number, clientY: number): (number | string)[] {
    return this.hits.all(this.toPlan(clientX, clientY), this.pxToMm(5));
  }

  /// The keys of what a box in plan axes holds, or touches.
  inside(box: Box, touching: boolean): (number | string)[] {
    return this.hits.inside(box, touching);
  }
}
