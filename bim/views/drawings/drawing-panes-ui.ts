/// A drawing in two, three or four panes, each with its own part of it: a detail beside the whole, or both ends of a long
/// section. One pane is the live drawing; the others are pictures that follow it, and a press makes one the live pane.
/// The lines between them can be dragged. How a drawing was tiled is remembered on this device.

import type { Box } from '../../../base/plane';
import { menu } from '../../../shell/dialogs/menu';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import type { PlanColours } from '../../plan/canvas/colours';
import { PlanFrame } from '../../plan/canvas/frame';
import type { PlanView } from '../../plan/canvas/plan-view';
import { clampSplit, cleanPanes, dividers, LAYOUTS, paneRects, type Divider, type PaneLayout, type PaneSet, type PaneView } from '../../view3d/panes/panes';

const KEPT = 'halvyn.panes';
const MOST_KEPT = 40; // drawings
const STEP = 0.02; // of the window, by an arrow key
const [gridIcon] = iconNames('layout-grid');

export interface DrawingPanes {
  /// Shows the panes of a drawing, by a name that tells it from those of other models.
  open(name: string): void;
  close(): void;
  /// Whether the live drawing keeps its place when the window changes its size.
  readonly tiled: boolean;
  /// The drawing, or what is selected in it, changed.
  redraw(): void;
}

export function createPanes(host: HTMLElement, live: PlanView, paint: (ctx: CanvasRenderingContext2D, frame: PlanFrame, colours: PlanColours) => void, whole: (frame: PlanFrame) => Box): DrawingPanes {
  let name: string | null = null;
  let set: PaneSet | null = null;
  let frame = 0;

  const button = h('button', { type: 'button', class: 'icon-button small panes-menu', 'aria-haspopup': 'menu', 'aria-label': t('views.panes'), 'data-tip': t('views.panes'), hidden: true }, icon(gridIcon, 'small'));
  button.onclick = () => menu(button, t('views.panes'), LAYOUTS.map((layout) => ({ label: t(`views.panes.${layout}`), checked: layout === (set?.layout ?? 'single'), action: () => tile(layout) })));
  const root = h('div', { class: 'drawing-panes', hidden: true });
  host.append(root, button);

  /// What the live pane shows; nothing while that is all of the drawing.
  const viewNow = (): PaneView | null => (live.userMoved ? { cx: live.cx, cy: live.cy, h: live.h2 / live.scale } : null);
  const rects = () => paneRects(set?.layout ?? 'single', set?.fx ?? 0.5, set?.fy ?? 0.5, host.clientWidth, host.clientHeight);

  const keep = () => {
    if (set) set.list[set.active] = viewNow();
    if (name === null) return;
    const all = stored();
    all.delete(name);
    if (set) all.set(name, set);
    try {
      localStorage.setItem(KEPT, JSON.stringify([...all].slice(-MOST_KEPT)));
    } catch {
      // then it holds for this page
    }
  };

  const tile = (layout: PaneLayout) => {
    const before = set?.list ?? [];
    const now = viewNow();
    if (layout === 'single') set = null;
    else {
      const list = paneRects(layout, 0.5, 0.5, 100, 100).map((_, i) => (i ? (before.filter((_, at) => at !== set!.active)[i - 1] ?? null) : now));
      set = { layout, fx: set?.fx ?? 0.5, fy: set?.fy ?? 0.5, active: 0, list };
    }
    arrange();
    if (!set) show(live, now);
    keep();
  };

  /// Brings a part of the drawing into a frame; all of it without one.
  const show = (frame: PlanFrame, view: PaneView | null) => {
    if (!view) return frame.fitTo(whole(frame));
    Object.assign(frame, { cx: view.cx, cy: view.cy, scale: frame.h2 / view.h, fitted: true, userMoved: true });
  };

  const arrange = () => {
    const places = rects();
    const active = places[set?.active ?? 0];
    const { style } = live.element;
    live.element.classList.toggle('in-pane', !!set);
    if (set) Object.assign(style, { inset: 'auto', left: `${active.x}px`, top: `${active.y}px`, width: `${active.w}px`, height: `${active.h}px` });
    else for (const side of ['inset', 'left', 'top', 'width', 'height'] as const) style[side] = '';
    const view = set?.list[set.active] ?? null;
    live.resize();
    if (set) show(live, view);
    live.render();
    root.hidden = !set;
    root.replaceChildren(
      ...places.map(({ x, y, w, h: high }, i) => {
        const canvas = h('canvas', { style: `left:${x}px;top:${y}px;width:${w}px;height:${high}px`, hidden: i === set?.active, tabIndex: 0, role: 'button', 'aria-label': t('views.pane', { n: i + 1 }) });
        const activate = () => {
          keep();
          set!.active = i;
          arrange();
          keep();
          live.element.focus({ preventScroll: true });
        };
        canvas.onpointerdown = activate;
        canvas.onkeydown = (event) => void ((event.key === 'Enter' || event.key === ' ') && (event.preventDefault(), activate()));
        return canvas;
      }),
      ...dividers(set?.layout ?? 'single', set?.fx ?? 0.5, set?.fy ?? 0.5, host.clientWidth, host.clientHeight).map(lineOf),
    );
    draw();
  };

  const lineOf = ({ key, dir, x, y, len }: Divider) => {
    const upright = dir === 'v';
    const line = h('div', { class: 'pane-line', 'data-split': key, role: 'separator', tabIndex: 0, 'aria-label': t('views.panes.line'), 'aria-orientation': upright ? 'vertical' : 'horizontal', 'aria-valuenow': Math.round(set![key] * 100), style: `left:${x}px;top:${y}px;${upright ? 'height' : 'width'}:${len}px` });
    const move = (to: number) => {
      set!.list[set!.active] = viewNow();
      set![key] = clampSplit(to);
      arrange();
      keep();
      root.querySelector<HTMLElement>(`[data-split="${key}"]`)?.focus({ preventScroll: true });
    };
    line.onkeydown = ({ key: pressed }) => {
      const way = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[pressed];
      if (way) move(set![key] + way * STEP);
    };
    line.onpointerdown = (event) => {
      event.preventDefault();
      const { left, top, width, height } = host.getBoundingClientRect();
      const follow = (at: PointerEvent) => move(upright ? (at.clientX - left) / width : (at.clientY - top) / height);
      // the line is made anew at every step, so the window hears the pointer
      addEventListener('pointermove', follow);
      addEventListener('pointerup', () => removeEventListener('pointermove', follow), { once: true });
    };
    return line;
  };

  const draw = () => {
    if (!set || name === null) return;
    const colours = live.looks;
    const places = rects();
    const canvases = root.querySelectorAll('canvas');
    places.forEach(({ w, h: high }, i) => {
      if (i === set!.active) return;
      const canvas = canvases[i];
      const ctx = canvas.getContext('2d');
      if (!ctx) return;
      const frame = Object.assign(new PlanFrame(), { w, h2: high });
      show(frame, set!.list[i]);
      canvas.width = Math.round(w * live.dpr);
      canvas.height = Math.round(high * live.dpr);
      ctx.setTransform(live.dpr, 0, 0, live.dpr, 0, 0);
      ctx.fillStyle = colours.sheet;
      ctx.fillRect(0, 0, w, high);
      paint(ctx, frame, colours);
    });
  };

  new ResizeObserver(() => {
    if (!set || name === null) return;
    set.list[set.active] = viewNow();
    arrange();
  }).observe(host);

  return {
    open(next) {
      button.hidden = false;
      if (next === name) return;
      if (name !== null) keep();
      name = next;
      set = cleanPanes(stored().get(next));
      arrange();
    },
    close() {
      if (name === null) return;
      keep();
      name = set = null;
      arrange();
      button.hidden = true;
    },
    get tiled() {
      return !!set;
    },
    redraw() {
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        draw();
      });
    },
  };
}

function stored(): Map<string, unknown> {
  try {
    const all: unknown = JSON.parse(localStorage.getItem(KEPT) ?? '[]');
    return new Map(Array.isArray(all) ? all.filter((each): each is [string, unknown] => Array.isArray(each) && typeof each[0] === 'string') : []);
  } catch {
    return new Map();
  }
}
