/// The work plane seen face-on, in a dialog: what it cuts of the model, what is drawn on it, and tools to draw more.

import { boxOf, distance, segmentDistance, type Point } from '../../../base/plane';
import { arcPoints, arcThrough, fromPlane, toPlane, type Frame, type Vector } from '../../../base/plane-frame';
import { openDialog, type Dialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { PadDetector } from '../../../shell/input/pad-detector';
import { wheelAlwaysZoom } from '../../../shell/input/profile';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { mul } from '../../ifc/geometry/math';
import type { PlaneGuides } from './plane-guides';
import type { DrawKit } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import { cornersOfRef, curvePoints, removeModelLines, removeModelTexts, removeRefPlanes } from './plane-records';
import { sectionOf } from './plane-section';
import type { WorkPlanes } from './workplane-tools-ui';

/**
 * The order counts: ICONS and the buttons of the toolbar are matched to this list by index, so a
 * new tool needs its icon at the same place.
 */
export const VIEWER_TOOLS = ['select', 'line', 'polyline', 'arc', 'text', 'guide', 'refplane'] as const;
export type ViewerTool = (typeof VIEWER_TOOLS)[number];
const ICONS = iconNames('pointer', 'model-line', 'timeline', 'vector-spline', 'text-size', 'line-dashed', 'separator-vertical');

const SVG = 'http://www.w3.org/2000/svg';
const ON = 1; // mm off the plane that still count as on it
const CLICK = 4; // px
const ROUND = 1; // mm

type Kind = 'modelline' | 'modeltext' | 'refplane';
/**
 * The points are u, v in the frame of the viewer, not in the frame of the record they come from. A
 * closed outline repeats its first point at the end.
 */
interface Item {
  kind: Kind;
  guid: string;
  points: readonly Point[]; // as it is drawn
  box?: { x0: number; y0: number; x1: number; y1: number }; // of a text
}

/**
 * Two frames share a plane when their unit normals are parallel, facing the same way or opposite
 * ways, and the origin of the other lies within ON of F. Normals that face each other have the
 * product -1, which passes because of the inner abs.
 */
const onPlane = (F: Frame, other: Frame): boolean => Math.abs(Math.abs(F.n[0] * other.n[0] + F.n[1] * other.n[1] + F.n[2] * other.n[2]) - 1) < 1e-6 && Math.abs(toPlane(F, other.o)[2]) <= ON;

/**
 * Gives null without a work plane, its space or a current model. The frame and the model are taken
 * once, on opening; the rest of the state lives in the variables below, and a change to them shows
 * only after draw.
 */
export function openPlaneViewer(app: HalvynContext, kit: () => DrawKit, planes: WorkPlanes, first: ViewerTool): Dialog | null {
  const { t } = app;
  const wp = planes.plane();
  const own = planes.space();
  const entry = app.cur();
  if (!wp || !own || !entry) return null;
  const F = wp.frame;
  // batches lie in the model's own view space, without the place that the person gave the model
  const toModel = mul(own.fromViewer, app.ST.viewer.modelMatrix(entry.mi) ?? [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);
  const section = (): number[][] => sectionOf(F, entry.model.batches, toModel);
  // Kept between redraws, since draw runs on each pointer move and cutting goes through the
  // triangles of the batches. An edit renews it.
  let cut = section();

  // Null until the import has loaded. Till then there are no guide lines, no snapping to them, and
  // a click with the guide tool sets nothing.
  let guides: PlaneGuides | null = null;
  void import('./plane-guides').then(({ guidesOfPlane }) => {
    guides = guidesOfPlane(kit, F);
    draw();
  });

  const pad = new PadDetector();
  let tool: ViewerTool = first;
  // Points set so far for the shape in progress, in u, v of F.
  let pts: Point[] = [];
  let hover: Point | null = null;
  let picked: Item | null = null;
  // The viewBox in millimetres. SVG counts y downwards, so y is -v throughout, and box[1] belongs
  // to the upper edge.
  let box: [x: number, y: number, w: number, h: number] = [0, 0, 1, 1];
  // Holds the box as it was at the press, from which the whole drag is measured.
  let pan: { x: number; y: number; box: typeof box; moved: boolean } | null = null;

  // Goes through model space from the record's frame to F, then drops the distance off the plane.
  // The frames may differ in origin and turn even when they share a plane.
  const flat = (frame: Frame, u: number, v: number): Point => toPlane(F, fromPlane(frame, u, v)).slice(0, 2) as unknown as Point;
  const items = (): Item[] => {
    const { lines, texts, refs } = planes.here();
    return [
      ...lines.filter(({ frame }) => onPlane(F, frame)).map((each): Item => ({ kind: 'modelline', guid: each.guid, points: curvePoints(each).map(([u, v]) => flat(each.frame, u, v)) })),
      ...texts.filter(({ frame }) => onPlane(F, frame)).map(({ guid, frame, at: [u, v], width, height }): Item => {
        const points = [[u, v], [u + width, v], [u + width, v + height], [u, v + height], [u, v]].map(([x, y]) => flat(frame, x, y));
        return { kind: 'modeltext', guid, points, box: boxOf(points) };
      }),
      ...refs.flatMap((each): Item[] => {
        const corners = cornersOfRef(each).map((p: Vector) => toPlane(F, p));
        if (onPlane(F, each.frame)) return [{ kind: 'refplane', guid: each.guid, points: [...corners, corners[0]].map(([u, v]): Point => [u, v]) }];
        // across the plane, it shows as the line in which the two meet
        const ends = corners.flatMap((p, i): Point[] => {
          const q = corners[(i + 1) % 4];
          if (p[2] >= 0 === q[2] >= 0) return [];
          // The share of the edge at which it meets the plane. With p 300 mm before it and q 100
          // mm behind, s is 300 / 400 = 0.75. The test above lets through only ends on different
          // sides, so the divisor is never zero.
          const s = p[2] / (p[2] - q[2]);
          return [[p[0] + (q[0] - p[0]) * s, p[1] + (q[1] - p[1]) * s]];
        });
        // A reference plane wholly on one side gives no ends and is not shown.
        return ends.length === 2 ? [{ kind: 'refplane', guid: each.guid, points: ends }] : [];
      }),
    ];
  };

  const stage = document.createElementNS(SVG, 'svg');
  stage.setAttribute('class', 'plane-stage');
  stage.setAttribute('tabindex', '0');
  stage.setAttribute('role', 'application');
  stage.setAttribute('aria-label', t('wp.viewer', { name: planes.planeLabel() }));
  const readout = h('output', { class: 'plane-readout' });

  // Frames the cut and the items, or the extent of the plane when there are none.
  const fit = () => {
    const points = [...cut.flatMap(([a, b, c, d]): Point[] => [[a, b], [c, d]]), ...items().flatMap((item) => [...item.points])];
    const around = points.length ? boxOf(points) : (() => {
      const { u0, v0, u1, v1 } = planes.extent(F);
      return { x0: u0, y0: v0, x1: u1, y1: v1 };
    })();
    // A width of 20000 gives a margin of 1600; one of 5000 would give 400 and gets 1000. The floor
    // also keeps the box from having no size around a single upright line.
    const margin = Math.max(1000, (around.x1 - around.x0) * 0.08);
    box = [around.x0 - margin, -around.y1 - margin, around.x1 - around.x0 + 2 * margin, around.y1 - around.y0 + 2 * margin];
  };
  /// Screen pixels for a millimetre.
  const scale = () => {
    // The smaller ratio, because SVG by default fits the whole viewBox in and centres it. The 1
    // stands in while the stage has no size, so that nothing is divided by zero.
    const { width, height } = stage.getBoundingClientRect();
    return Math.min(width / box[2], height / box[3]) || 1;
  };
  // Measured from the middle of the stage, where the middle of the box lies whatever strips are
  // left at the sides. With the box -1000, -4000, 8000, 5000 on 800 by 500 pixels, k is 0.1, and a
  // pointer 100 px right of the middle and 50 px above it gives u 4000, v 2000.
  const uvAt = ({ clientX, clientY }: MouseEvent): Point => {
    const { left, top, width, height } = stage.getBoundingClientRect();
    const k = scale();
    return [box[0] + box[2] / 2 + (clientX - left - width / 2) / k, -(box[1] + box[3] / 2 + (clientY - top - height / 2) / k)];
  };

  // The nearest end or corner within reach wins over guides, and guides over the bare position.
  // The reach follows the zoom: 100 mm in a view 12000 wide. The points in progress count too,
  // which lets a polyline find its own start.
  const snapped = (uv: Point, event: MouseEvent): Point => {
    const reach = box[2] / 120;
    let best: { p: Point; d: number } | null = null;
    for (const p of [...cut.flatMap(([a, b, c, d]): Point[] => [[a, b], [c, d]]), ...items().flatMap((item) => [...item.points]), ...pts]) {
      const d = distance(p, uv);
      if (d < reach && (!best || d < best.d)) best = { p, d };
    }
    const from = pts.at(-1);
    const caught = best ?? guides?.snap(uv, reach);
    let [u, v] = caught?.p ?? uv;
    // Shift keeps the line level or upright, by the larger step: from 1000, 1000 towards 3000,
    // 1400 it gives 3000, 1000.
    if (event.shiftKey && from) [u, v] = Math.abs(u - from[0]) >= Math.abs(v - from[1]) ? [u, from[1]] : [from[0], v];
    // A caught point stays unrounded, so that it meets its target exactly. With Shift it may have
    // left the target and is rounded.
    return caught && !event.shiftKey ? [u, v] : [Math.round(u / ROUND) * ROUND, Math.round(v / ROUND) * ROUND];
  };

  const path = (points: readonly Point[], name: string) => {
    const line = document.createElementNS(SVG, 'polyline');
    line.setAttribute('points', points.map(([u, v]) => `${u},${-v}`).join(' '));
    line.setAttribute('class', name);
    return line;
  };
  const draw = () => {
    stage.setAttribute('viewBox', box.join(' '));
    const preview = hover && tool !== 'select' && tool !== 'text' ? [...pts, hover] : pts;
    // Needs two set points and the pointer. Without an arc, the preview is drawn as straight
    // pieces.
    const arc = tool === 'arc' && preview.length === 3 ? arcThrough(preview[0], preview[1], preview[2]) : null;
    const dots = [...pts, ...(hover && tool !== 'select' ? [hover] : [])].map(([u, v]) => {
      const dot = document.createElementNS(SVG, 'circle');
      // Divided by the scale, the radius stays 4 px at any zoom.
      for (const [name, value] of Object.entries({ cx: u, cy: -v, r: 4 / scale() })) dot.setAttribute(name, String(value));
      return dot;
    });
    const [x, y, w, height] = box;
    const endless = (guides?.lines({ x0: x, y0: -y - height, x1: x + w, y1: -y }) ?? []).map((ends) => {
      const line = path(ends, 'guide');
      line.style.stroke = guides!.color;
      return line;
    });
    // Later children paint over earlier ones, so the shape in progress and its dots stay on top.
    stage.replaceChildren(
      ...endless,
      ...cut.map(([a, b, c, d]) => path([[a, b], [c, d]], 'cut')),
      ...items().map((item) => path(item.points, `${item.kind}${picked?.guid === item.guid ? ' picked' : ''}`)),
      ...(preview.length > 1 ? [path(arc ? arcPoints(arc, 20) : preview, 'new')] : []),
      ...dots,
    );
    const last = pts.at(-1);
    readout.textContent = hover && last ? lenMark(distance(last, hover), kit().units) : '';
  };

  const finish = (closed: boolean) => {
    const points = pts;
    // Emptied before the call, so that a redraw set off by it no longer finds the shape in
    // progress.
    pts = [];
    if (tool === 'refplane') planes.ref(points[0], points[1]);
    else if (tool === 'line' || tool === 'polyline' || tool === 'arc') planes.line(tool, points, closed);
  };
  const click = (event: MouseEvent) => {
    const at = uvAt(event);
    if (tool === 'select') {
      const reach = box[2] / 100;
      const all = items();
      const hit = (kind: Kind) => all.find((item) => item.kind === kind && item.points.slice(1).some((p, i) => segmentDistance(at, item.points[i], p) <= reach));
      // A text is hit anywhere in its box, the other kinds near their lines. Texts go first, then
      // model lines, then reference planes.
      picked = all.find((item) => item.box && at[0] >= item.box.x0 && at[0] <= item.box.x1 && at[1] >= item.box.y0 && at[1] <= item.box.y1) ?? hit('modelline') ?? hit('refplane') ?? null;
      return draw();
    }
    const uv = snapped(at, event);
    if (tool === 'text') return void planes.textAt(uv).then(again);
    if (tool === 'guide') pts = guides?.click(uv, pts[0]) ?? [];
    else if (tool === 'polyline' && pts.length > 2 && distance(pts[0], uv) < 1) finish(true);
    else {
      pts = [...pts, uv];
      // A polyline never ends by count, only at its first point or with Enter.
      if (pts.length >= { line: 2, refplane: 2, arc: 3, polyline: Infinity }[tool]) finish(false);
    }
    again();
  };
  const again = () => {
    options.refresh();
    draw();
  };
  const drop = () => {
    if (!picked) return;
    const { kind, guid } = picked;
    const [remove, label] = { modelline: [removeModelLines, 'wp.line'] as const, modeltext: [removeModelTexts, 'wp.text'] as const, refplane: [removeRefPlanes, 'wp.ref'] as const }[kind];
    kit().commit(remove([guid]), { label: t(label), verb: t('model.verb.deleted') });
    picked = null;
    stage.focus({ preventScroll: true });
    draw();
  };
  // Changing tools drops the shape in progress and the selection.
  const use = (next: ViewerTool) => {
    tool = next;
    pts = [];
    picked = null;
    for (const [i, button] of [...tools.children].entries()) button.setAttribute('aria-pressed', String(VIEWER_TOOLS[i] === next));
    again();
  };

  const options = createOptions(kit, (): OptionField[] => {
    const { text, length } = fieldsOf(planes.settings);
    if (tool === 'text') return [text('text', t('wp.text')), length('height', t('struct.height')), length('depth', t('wp.depth'))];
    return tool === 'refplane' ? [text('refName', t('prop.name'), t('wp.ref.free')), length('refH', t('struct.height'), 0)] : [];
  });
  const tools = h(
    'div',
    { class: 'plane-tools', role: 'toolbar' },
    VIEWER_TOOLS.map((name, i) => h('button', { type: 'button', class: 'icon-button', 'aria-pressed': name === tool, 'aria-label': t(`wp.view.${name}`), 'data-tip': t(`wp.view.${name}`), onclick: () => use(name) }, icon(ICONS[i]))),
  );

  stage.addEventListener('pointerdown', (event) => {
    // Keeps the drag coming to the stage when the pointer leaves it.
    stage.setPointerCapture(event.pointerId);
    pan = { x: event.clientX, y: event.clientY, box, moved: false };
  });
  stage.addEventListener('pointermove', (event) => {
    if (pan) {
      const [dx, dy] = [event.clientX - pan.x, event.clientY - pan.y];
      // Once moved, it stays a drag, even if the pointer returns to where it started. 3 px both
      // ways is 4.2 and already counts.
      pan.moved ||= Math.hypot(dx, dy) > CLICK;
      const k = scale();
      if (pan.moved) box = [pan.box[0] - dx / k, pan.box[1] - dy / k, pan.box[2], pan.box[3]];
    }
    hover = tool === 'select' ? null : snapped(uvAt(event), event);
    draw();
  });
  stage.addEventListener('pointerup', (event) => {
    const was = pan;
    pan = null;
    // Any button pans, but only the main one clicks.
    if (was && !was.moved && event.button === 0) click(event);
  });
  stage.addEventListener('pointerleave', () => {
    hover = null;
    draw();
  });
  stage.addEventListener('wheel', (event) => {
    event.preventDefault();
    if (pad.isSwipe(event) && !event.ctrlKey && !wheelAlwaysZoom()) {
      box = [box[0] + event.deltaX / scale(), box[1] + event.deltaY / scale(), box[2], box[3]];
      return draw();
    }
    // A pinch comes as a wheel event with ctrlKey. Its step is held to 30, so one event scales by
    // at most exp(0.3), about 1.35; a wheel notch scales by 1.2.
    const k = event.ctrlKey ? Math.exp(Math.min(30, Math.max(-30, event.deltaY)) * 0.01) : event.deltaY > 0 ? 1.2 : 1 / 1.2;
    const [u, v] = uvAt(event);
    // Keeps the point under the pointer in place: with u 4000, a left edge at -1000 and k 1.2, the
    // edge moves to -2000 while the width grows from 8000 to 9600.
    box = [u - (u - box[0]) * k, -v - (-v - box[1]) * k, box[2] * k, box[3] * k];
    draw();
  }, { passive: false });

  const dialog = openDialog({ title: t('wp.viewer', { name: planes.planeLabel() }), size: 'wide', class: 'plane-viewer', content: h('div', null, h('div', { class: 'plane-bar' }, tools, options.element, readout), stage) });
  dialog.element.addEventListener('keydown', (event) => {
    // Fields keep their own keys; otherwise Backspace in a name would delete the picked item.
    if ((event.target as Element).closest('input, select')) return;
    const undo = (event.ctrlKey || event.metaKey) && !event.shiftKey && event.key.toLowerCase() === 'z';
    // Escape steps back: first the points in progress, then the tool. With neither left, the key
    // passes on untouched.
    if (event.key === 'Escape' && (pts.length || tool !== 'select')) {
      if (pts.length) pts = [];
      else use('select');
    } else if (event.key === 'Enter' && tool === 'polyline' && pts.length > 1) finish(false);
    else if ((event.key === 'Delete' || event.key === 'Backspace') && picked) drop();
    else if (undo) void app.commands.execute('edit.undo');
    else return;
    event.preventDefault();
    event.stopPropagation();
    again();
  });
  const stop = app.on('edit', () => {
    cut = section();
    again();
  });
  // Ends the subscription with the dialog, so that later edits no longer cut the model for a
  // closed view.
  void dialog.closed.then(stop);
  // Sets the box before use draws for the first time. It is not called again, so edits leave the
  // zoom and position alone.
  fit();
  use(tool);
  stage.focus({ preventScroll: true });
  return dialog;
}
