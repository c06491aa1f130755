/// The window in which elevations and sections are looked at. It lies over the plan while it is open, and the plan is as
/// it was when it closes. The drawing follows every edit; the old one stays until the new one is there.

import { boxOf, type Box, type Point } from '../../../base/plane';
import { dispose, type Dispose } from '../../../base/dispose';
import { dialogIsOpen } from '../../../shell/dialogs/dialog';
import { openViewMenu } from '../../core/context-menu';
import type { HalvynContext } from '../../core/state';
import { nextTurn } from '../../ifc/api';
import { drawPickBox } from '../../plan/draw/pointing';
import { followPointer } from '../../plan/draw/pointer';
import type { DrawKit } from '../../plan/draw/kit';
import { PlanView } from '../../plan/canvas/plan-view';
import type { PlanColours } from '../../plan/canvas/colours';
import type { PlanFrame } from '../../plan/canvas/frame';
import { annoState, keeps } from '../../plan/scene/pick-scene';
import { emptyScene } from '../../plan/scene/scene';
import { getDisplayUnits, lenMark } from '../../core/units';
import type { ProjectViews } from '../project-views';
import type { Crop } from '../records/plan-settings';
import { drawing } from './draw-view';
import { keyAt, keysIn, type ProjectedView } from './project-view';
import { createPanes, type DrawingPanes } from './drawing-panes-ui';
import { DrawingPaths } from './drawing-paths';
import { viewFrameOf, type ViewFrame } from './view-frame';

const SLICE = 10; // ms
const LEAST_CROP = 100; // mm each way
const LEVEL = { gap: 10, line: 46, name: 84, longest: 170 }; // px beside the building that levels take

/// What works in the window beside looking: it draws over the view, and may take the pointer and tools for itself.
export interface DrawingPart {
  shown?(): void; // another view shows, or none, or it was drawn anew
  paint?(ctx: CanvasRenderingContext2D, frame: PlanFrame, colours: PlanColours): void; // with the drawing
  over?(ctx: CanvasRenderingContext2D, canvas: PlanView, colours: PlanColours): void; // with what follows the pointer
  /// True takes the drag.
  down?(p: Point, event: MouseEvent): boolean;
  drag?(p: Point, event: MouseEvent): void;
  up?(p: Point, event: MouseEvent, end: { moved: number; cancel: boolean }): void;
  move?(p: Point, event: MouseEvent): void;
  /// True when the click is not for the selection.
  click?(p: Point, event: MouseEvent): boolean;
  double?(): boolean;
  /// What of its own a box takes in which no element was.
  box?(box: Box, add: boolean): void;
  /// True when it has this tool of the plan for elevations too.
  take?(tool: string): boolean;
}

export interface DrawingWindow {
  /// The key of the view that shows, or null.
  readonly key: string | null;
  /// Shows the view of a key, drawn as its base is. False when there is no such view.
  open(key: string, base: string): boolean;
  close(): void;
  /// Lets the person draw the part of the view that it keeps, by two corners.
  startCrop(done: (crop: Crop) => void): void;
  readonly view: ProjectedView | null;
  readonly canvas: PlanView | null;
  readonly frame: ViewFrame | null; // of what is drawn
  frameOf(key: string): ViewFrame | null; // of any elevation or section
  join(part: DrawingPart, first?: boolean): void; // the first one is asked before the others
  /// Lines that somebody laid in the view, by which drags are caught.
  lines?(): { xs: number[]; ys: number[] };
  take(tool: string): boolean;
  /// What lies over the drawing changed, or what is drawn with it.
  redraw(): void;
  dispose: Dispose;
}

/// `changed` is told when another view shows.
export function createDrawingWindow(app: HalvynContext, views: ProjectViews, kit: () => DrawKit, changed: () => void): DrawingWindow {
  const { ST, stage } = app;
  let canvas: PlanView | null = null;
  let listening: Dispose | null = null;
  let key: string | null = null;
  let base = '';
  let frame: ViewFrame | null = null;
  let view: ProjectedView | null = null;
  let paths: DrawingPaths | null = null;
  let hovered: number | null = null;
  let cropping: { from: Point | null; at: Point | null; done(crop: Crop): void } | null = null;
  let panes: DrawingPanes | null = null;
  let run = 0;
  const parts: DrawingPart[] = [];
  let taken: DrawingPart | null = null; // the part that has the drag

  /// The plan editor rests while its canvas is covered.
  const rest = (resting: boolean) => {
    const { S } = kit();
    const on = !resting && stage.layout !== '3d';
    if (S.on === on) return;
    S.on = on;
    void kit().refresh();
  };

  const paint = (ctx: CanvasRenderingContext2D, canvas: PlanFrame, colours: PlanColours) => {
    if (!frame) return;
    const only = annoState(key);
    const { faint } = colours;
    if (only.mode === 'off') paths?.draw(ctx, canvas, colours, ST.viewer.selection, hovered);
    else if (only.mode === 'fade') paths?.draw(ctx, canvas, { ...colours, ink: faint, ink2: faint, ink3: faint, hatch: faint }, new Set(), null);
    if (keeps(only, 'marks')) drawLevels(ctx, canvas, colours, levels(), view?.bounds ?? null);
    for (const part of parts) part.paint?.(ctx, canvas, colours);
  };
  let boxed: { from: Point; to: Point } | null = null; // while a box is drawn to pick by
  const paintBox = (ctx: CanvasRenderingContext2D, canvas: PlanView, colours: PlanColours) => boxed && drawPickBox(ctx, canvas, boxed, colours);
  const paintCrop = (ctx: CanvasRenderingContext2D, canvas: PlanView, colours: PlanColours) => {
    if (!cropping?.from || !cropping.at) return;
    const [[x0, y0], [x1, y1]] = [canvas.toScreen(cropping.from), canvas.toScreen(cropping.at)];
    ctx.strokeStyle = colours.action;
    ctx.setLineDash([6, 4]);
    ctx.strokeRect(x0, y0, x1 - x0, y1 - y0);
    const units = getDisplayUnits();
    ctx.font = `600 11px ${colours.font}`;
    ctx.fillStyle = colours.action;
    ctx.fillText(`${lenMark(Math.abs(cropping.at[0] - cropping.from[0]), units)} × ${lenMark(Math.abs(cropping.at[1] - cropping.from[1]), units)}`, x1 + 12, y1 - 8);
  };
  const startCrop = (done: (crop: Crop) => void, from: Point | null = null) => {
    app.take({
      id: 'view.crop',
      label: app.t('model.pv.crop'),
      icon: 'crop',
      hint: app.t(from ? 'model.hint.callout2' : 'model.hint.crop'),
      end() {
        cropping = null;
        canvas?.element.classList.remove('draws');
        canvas?.renderOver();
      },
    });
    cropping = { from, at: null, done };
    canvas?.element.classList.add('draws');
  };
  const cropClick = (p: Point) => {
    const { from, done } = cropping!;
    if (!from) return startCrop(done, p);
    const [x0, x1] = [from[0], p[0]].sort((a, b) => a - b);
    const [y0, y1] = [from[1], p[1]].sort((a, b) => a - b);
    if (x1 - x0 < LEAST_CROP || y1 - y0 < LEAST_CROP) return app.status(app.t('model.err.vr.crop'), true);
    app.take(null);
    refit = true;
    done([x0, y0, x1, y1]);
  };
  let refit = false; // the view shows another part of the building

  const make = (): PlanView => {
    const made = new PlanView(stage.plan);
    made.element.classList.add('drawing-view');
    made.element.tabIndex = 0;
    made.element.setAttribute('role', 'application');
    made.element.hidden = true;
    made.element.dataset.waits = app.t('views.drawing');
    made.gridShown = false;
    made.overlays.push(paint, paintCrop, paintBox, (ctx, canvas, colours) => frame && parts.forEach((part) => part.over?.(ctx, canvas, colours)));
    const at = (p: Point) => (view && annoState(key).mode === 'off' ? keyAt(view, p) : null);
    const nothing = () => {};
    const hover = (found: number | null) => {
      if (found === hovered) return;
      hovered = found;
      made.renderOver();
    };
    const pointer = followPointer(made, {
      move(p, event) {
        if (!cropping) {
          hover(at(p));
          return parts.forEach((part) => part.move?.(p, event));
        }
        cropping.at = p;
        made.renderOver();
      },
      leave: () => hover(null),
      down(p, event) {
        taken = (!cropping && frame && parts.find((part) => part.down?.(p, event))) || null;
        return !!taken;
      },
      drag: (p, event) => taken?.drag?.(p, event),
      up(p, event, end) {
        const part = taken;
        taken = null;
        part?.up?.(p, event, end);
      },
      click(p, event) {
        if (cropping) return cropClick(p);
        if (parts.some((part) => part.click?.(p, event))) return;
        const found = at(p);
        const picked = new Set(event.shiftKey || event.ctrlKey || event.metaKey ? ST.viewer.selection : []);
        if (found !== null && !picked.delete(found)) picked.add(found);
        app.select(picked);
      },
      corner(from) {
        if (!cropping || cropping.from) return false;
        cropClick(from);
        return true;
      },
      double: () => void parts.some((part) => part.double?.()),
      whole: fit,
      context(p, event) {
        openViewMenu(app, { x: event.clientX, y: event.clientY }, at(p), 'plan');
      },
      space: nothing,
      picks: () => !cropping && !app.tool,
      boxing(from, to) {
        boxed = from && { from, to };
        made.renderOver();
      },
      pickBox(from, to, event) {
        const add = event.shiftKey || event.ctrlKey || event.metaKey;
        const around = boxOf([from, to]);
        // drawn towards the left, the box takes what it touches
        const found = view && annoState(key).mode === 'off' ? keysIn(view, around, to[0] < from[0]) : [];
        app.select(new Set([...(add ? ST.viewer.selection : []), ...found]));
        if (!ST.viewer.selection.size) parts.forEach((part) => part.box?.(around, add));
      },
    });
    // the plan below has the same key
    const press = (event: KeyboardEvent) => {
      if (key === null || event.key.toLowerCase() !== 'f' || event.ctrlKey || event.altKey || event.metaKey || event.shiftKey) return;
      if (app.commands.isTextEntry(event.target) || dialogIsOpen()) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      fit();
    };
    addEventListener('keydown', press, true);
    panes = createPanes(stage.plan, made, paint, whole);
    const resized = new ResizeObserver(() => !made.userMoved && fit());
    resized.observe(made.element);
    listening = dispose(
      () => removeEventListener('keydown', press, true),
      () => resized.disconnect(),
      pointer,
      stage.onChange(() => key !== null && rest(true)),
      app.on('selection', () => {
        made.renderOver();
        panes?.redraw();
      }),
      app.on('edit', () => void draw()),
      app.on('models', () => void draw()),
      app.on('active', () => close()),
    );
    return made;
  };

  /// Everything, with room for the names of the levels at the right.
  const whole = ({ w, h2 }: PlanFrame): Box => {
    const box = withLevels(view?.bounds ?? null, levels());
    const beside = LEVEL.gap + LEVEL.line + Math.min(LEVEL.longest, w / 4, Math.max(LEVEL.name, ...levels().map(({ name }) => 18 + name.length * 6.4)));
    const free = Math.max(100, w - 60 - beside);
    const scale = Math.min(free / Math.max(1, box.x1 - box.x0), (h2 - 60) / Math.max(1, box.y1 - box.y0));
    return { ...box, x1: box.x1 + beside / scale };
  };
  const fit = () => {
    if (canvas?.w && frame) canvas.fitPage(whole(canvas));
  };
  /// The levels that the view shows, with their heights in it.
  const levels = (): LevelMark[] => {
    const crop = key === null ? null : views.projectedSettings(key).crop;
    const marks = views.now.levels.map(({ name, elevation }) => ({ name, elevation, y: elevation - (frame?.base ?? 0) }));
    return crop ? marks.filter(({ y }) => y >= crop[1] && y <= crop[3]) : marks;
  };

  const classOf = (element: number): string => {
    const model = app.entryOf(element)?.model;
    return model?.classOf.get(element - model.keyBase) ?? '';
  };

  const draw = async () => {
    const entry = app.cur();
    if (key === null || !canvas || !entry) return;
    const w = views.writer()!;
    const next = viewFrameOf(base, views.now);
    // the section line may have gone with an undo
    if (!next || !views.rootOf(key)) return close();
    const own = ++run;
    const { S } = kit();
    const [walls, openings] = [S.data?.walls, S.data?.openings];
    const settings = views.projectedSettings(key);
    const asked = ST.viewLooks!.asked(key);
    const looks = await ST.viewLooks!.ready();
    if (own !== run) return;
    const work = drawing({ loaded: entry.model, w, walls, openings, skip: looks?.leftOut(asked), beside: ST.linksInView?.beside(asked.key) }, next, settings);
    for (let start = performance.now(); ; ) {
      const step = work.next();
      if (step.done) {
        view = step.value;
        break;
      }
      if (performance.now() - start < SLICE) continue;
      await nextTurn();
      if (own !== run) return;
      start = performance.now();
    }
    const first = !frame || frame.key !== next.key;
    frame = next;
    const looked = looks?.view(view, asked) ?? view;
    paths = new DrawingPaths(ST.linksInView?.drawn(looked, asked.key) ?? looked, classOf, settings.detail !== 'coarse');
    canvas.setScene({ ...emptyScene(), emptyBounds: withLevels(view.bounds, levels()) });
    if ((first && !(panes?.tiled && canvas.userMoved)) || refit) fit();
    else canvas.render();
    refit = false;
    panes?.redraw();
    canvas.element.classList.remove('waits');
    for (const part of parts) part.shown?.();
  };

  const close = () => {
    if (key === null) return;
    key = null;
    run++;
    if (cropping) app.take(null);
    panes?.close();
    frame = view = paths = null;
    hovered = null;
    canvas!.element.hidden = true;
    for (const part of parts) part.shown?.();
    rest(false);
    ST.workspace?.refresh();
    changed();
  };

  return {
    get key() {
      return stage.layout === '3d' ? null : key;
    },
    get view() {
      return view;
    },
    get canvas() {
      return canvas;
    },
    get frame() {
      return key === null ? null : frame;
    },
    frameOf: (of) => viewFrameOf(of, views.now),
    join(part, first) {
      if (first) parts.unshift(part);
      else parts.push(part);
      part.shown?.();
    },
    take: (tool) => stage.layout !== '3d' && !!frame && parts.some((part) => part.take?.(tool)),
    redraw() {
      canvas?.renderOver();
      panes?.redraw();
    },
    open(next, root) {
      if (!viewFrameOf(root, views.now)) return false;
      app.take(null);
      if (stage.layout === '3d') stage.show(kit().S.layout);
      canvas ??= make();
      if (next !== key) {
        frame = view = paths = null;
        canvas.setScene(emptyScene());
      }
      [key, base] = [next, root];
      canvas.element.setAttribute('aria-label', views.anyName(next));
      canvas.element.hidden = false;
      panes?.open(`${ST.ifcName} ${next}`);
      canvas.element.classList.add('waits');
      rest(true);
      void draw();
      ST.workspace?.refresh();
      changed();
      return true;
    },
    close,
    startCrop: (done) => startCrop(done),
    dispose: () => listening?.(),
  };
}

interface LevelMark {
  name: string;
  elevation: number;
  y: number; // in the view
}

/// What to fit: the building, and the names of its levels beside it.
function withLevels(bounds: Box | null, levels: readonly LevelMark[]): Box {
  const ys = levels.map(({ y }) => y);
  const { x0, y0, x1, y1 } = bounds ?? { x0: 0, y0: 0, x1: 10_000, y1: 3000 };
  return { x0, x1, y0: Math.min(y0, ...ys), y1: Math.max(y1, ...ys) };
}

/// The levels at the right of the building, each with its name and height.
function drawLevels(ctx: CanvasRenderingContext2D, view: PlanFrame, colours: PlanColours, levels: readonly LevelMark[], bounds: Box | null): void {
  if (!bounds) return;
  const units = getDisplayUnits();
  const last = { y: Infinity };
  for (const { name, elevation, y } of levels) {
    const [end, at] = view.toScreen([bounds.x1, y]);
    const [left, right] = [end + LEVEL.gap, end + LEVEL.gap + LEVEL.line];
    ctx.strokeStyle = colours.ink3;
    ctx.lineWidth = 0.8;
    ctx.setLineDash([10, 3, 2, 3]);
    ctx.beginPath();
    ctx.moveTo(left, at);
    ctx.lineTo(right, at);
    ctx.stroke();
    ctx.setLineDash([]);
    // where levels lie close, the height goes first, then the name
    const room = last.y - at;
    if (room < 11) continue;
    last.y = at;
    ctx.beginPath();
    ctx.moveTo(right, at);
    ctx.lineTo(right + 5, at - 8);
    ctx.lineTo(right - 5, at - 8);
    ctx.closePath();
    ctx.fillStyle = colours.ink2;
    ctx.fill();
    ctx.textAlign = 'left';
    ctx.textBaseline = 'alphabetic';
    ctx.font = `600 11px ${colours.font}`;
    ctx.fillStyle = colours.ink2;
    ctx.fillText(fitting(ctx, name, view.w - right - 16), right + 10, at - 5);
    if (room < 24) continue;
    ctx.font = `400 10.5px ${colours.font}`;
    ctx.fillText(elevation ? `${elevation > 0 ? '+' : '−'}${lenMark(Math.abs(elevation), units)}` : '±0', right + 10, at + 9);
  }
}

/// A text, cut off where there is no room for all of it.
function fitting(ctx: CanvasRenderingContext2D, text: string, width: number): string {
  let most = text.length;
  while (most > 3 && ctx.measureText(most < text.length ? `${text.slice(0, most)}…` : text).width > width) most--;
  return most < text.length ? `${text.slice(0, most).trimEnd()}…` : text;
}
