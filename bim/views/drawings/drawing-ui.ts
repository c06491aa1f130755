/// The window in which elevations and sections are looked at. It lies over the plan while it is open, and the plan is as
/// it was when it closes. The drawing follows every edit; the old one stays until the new one is there.

import type { Box, Point } from '../../../base/plane';
import { dispose, type Dispose } from '../../../base/dispose';
import { dialogIsOpen } from '../../../shell/dialogs/dialog';
import { openViewMenu } from '../../app/context-menu';
import type { HalvynContext } from '../../app/state';
import { nextTurn } from '../../ifc/api';
import { followPointer } from '../../plan/draw/pointer';
import type { DrawKit } from '../../plan/draw/kit';
import { PlanView } from '../../plan/canvas/plan-view';
import type { PlanColours } from '../../plan/canvas/colours';
import { emptyScene } from '../../plan/scene/scene';
import { getDisplayUnits, lenMark } from '../../plan/units/lengths';
import type { ProjectViews } from '../project-views';
import { drawing } from './draw-view';
import { keyAt, type ProjectedView } from './project-view';
import { DrawingPaths } from './drawing-paths';
import { viewFrameOf, type ViewFrame } from './view-frame';

const SLICE = 10; // ms
const LEVEL = { gap: 10, line: 46, name: 84 }; // px beside the building that levels take

export interface DrawingWindow {
  /// The key of the view that shows, or null.
  readonly key: string | null;
  /// Shows the view of a key, drawn as its base is. False when there is no such view.
  open(key: string, base: string): boolean;
  close(): void;
  readonly view: ProjectedView | null;
  readonly canvas: PlanView | null;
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
  let run = 0;

  /// The plan editor rests while its canvas is covered.
  const rest = (resting: boolean) => {
    const { S } = kit();
    const on = !resting && stage.layout !== '3d';
    if (S.on === on) return;
    S.on = on;
    void kit().refresh();
  };

  const paint = (ctx: CanvasRenderingContext2D, canvas: PlanView, colours: PlanColours) => {
    if (!frame) return;
    paths?.draw(ctx, canvas, colours, ST.viewer.selection, hovered);
    drawLevels(ctx, canvas, colours, frame, views, view?.bounds ?? null);
  };

  const make = (): PlanView => {
    const made = new PlanView(stage.plan);
    made.element.classList.add('drawing-view');
    made.element.tabIndex = 0;
    made.element.setAttribute('role', 'application');
    made.element.hidden = true;
    made.element.dataset.waits = app.t('views.drawing');
    made.gridShown = false;
    made.overlays.push(paint);
    const at = (p: Point) => (view ? keyAt(view, p) : null);
    const nothing = () => {};
    const hover = (found: number | null) => {
      if (found === hovered) return;
      hovered = found;
      made.renderOver();
    };
    const pointer = followPointer(made, {
      move: (p) => hover(at(p)),
      leave: () => hover(null),
      down: () => false,
      drag: nothing,
      up: nothing,
      click(p, event) {
        const found = at(p);
        const picked = new Set(event.shiftKey || event.ctrlKey || event.metaKey ? ST.viewer.selection : []);
        if (found !== null && !picked.delete(found)) picked.add(found);
        app.select(picked);
      },
      double: nothing,
      context(p, event) {
        openViewMenu(app, { x: event.clientX, y: event.clientY }, at(p), 'plan');
      },
      space: nothing,
      picks: () => false,
      pickBox: nothing,
      boxing: nothing,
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
    const resized = new ResizeObserver(() => !made.userMoved && fit());
    resized.observe(made.element);
    listening = dispose(
      () => removeEventListener('keydown', press, true),
      () => resized.disconnect(),
      pointer,
      stage.onChange(() => key !== null && rest(true)),
      app.on('selection', () => made.renderOver()),
      app.on('edit', () => void draw()),
      app.on('active', () => close()),
    );
    return made;
  };

  /// Everything, with room for the names of the levels at the right.
  const fit = () => {
    if (!canvas?.w || !frame) return;
    const box = withLevels(view?.bounds ?? null, frame, views);
    const free = Math.max(100, canvas.w - 60 - LEVEL.gap - LEVEL.line - LEVEL.name);
    const scale = Math.min(free / Math.max(1, box.x1 - box.x0), (canvas.h2 - 60) / Math.max(1, box.y1 - box.y0));
    canvas.fitPage({ ...box, x1: box.x1 + (LEVEL.gap + LEVEL.line + LEVEL.name) / scale });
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
    const work = drawing({ loaded: entry.model, w, walls, openings }, next, settings);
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
    paths = new DrawingPaths(view, entry.model, settings.detail !== 'coarse');
    canvas.setScene({ ...emptyScene(), emptyBounds: withLevels(view.bounds, next, views) });
    if (first) fit();
    else canvas.render();
    canvas.element.classList.remove('waits');
  };

  const close = () => {
    if (key === null) return;
    key = null;
    run++;
    frame = view = paths = null;
    hovered = null;
    canvas!.element.hidden = true;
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
      canvas.element.classList.add('waits');
      rest(true);
      void draw();
      ST.workspace?.refresh();
      changed();
      return true;
    },
    close,
    dispose: () => listening?.(),
  };
}

/// What to fit: the building, and the names of its levels beside it.
function withLevels(bounds: Box | null, frame: ViewFrame, views: ProjectViews): Box {
  const ys = views.now.levels.map(({ elevation }) => elevation - frame.base);
  const { x0, y0, x1, y1 } = bounds ?? { x0: 0, y0: 0, x1: 10_000, y1: 3000 };
  return { x0, x1, y0: Math.min(y0, ...ys), y1: Math.max(y1, ...ys) };
}

/// The levels at the right of the building, each with its name and height.
function drawLevels(ctx: CanvasRenderingContext2D, view: PlanView, colours: PlanColours, frame: ViewFrame, views: ProjectViews, bounds: Box | null): void {
  if (!bounds) return;
  const units = getDisplayUnits();
  const last = { y: Infinity };
  for (const { name, elevation } of views.now.levels) {
    const y = elevation - frame.base;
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
    // names that would lie on each other are left out from below
    if (last.y - at < 26) continue;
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
    ctx.fillText(name, right + 10, at - 5);
    ctx.font = `400 10.5px ${colours.font}`;
    ctx.fillText(elevation ? `${elevation > 0 ? '+' : '−'}${lenMark(Math.abs(elevation), units)}` : '±0', right + 10, at + 9);
  }
}

