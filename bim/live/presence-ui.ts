/// Shows where the others are: their pointer and what they have selected, and in what direction their camera looks,
/// each with their name. Somebody can also be followed: this window then moves to what they look at.

import { dispose, type Dispose } from '../../base/dispose';
import type { Point } from '../../base/plane';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { writerOf } from '../core/writer-of';
import { apply, invert, type Matrix } from '../ifc/geometry/math';
import { convexHull } from '../write/library-item';
import { viewerToModel } from '../plan/scene/storey-plans';
import { personVariable } from './people';
import { type Box6, boxCorners, boxRect, type CameraMark, cameraMark, capBoxes, type P3, type Presence, type Project, readPresence, same3d, step2d, type View2d, type View3d, viewBody } from './presence';
import { showHolds } from './holds-ui';
import type { Together } from './together';

const [stopIcon] = iconNames('x');

const TICK = 100; // ms between two looks at where the person is
const SLOW = 1000; // ms between two looks at what they have selected
const MANY = 300; // elements, of which one box is enough
const STOREY = 3500; // mm above a floor that its plan shows

/**
 * The handle that `showPresences` returns. The frame loop reads `followed` in each frame, so a
 * change must go through `follow`, which also sets up the banner and the listeners that end the
 * following.
 */
export interface Presences {
  followed: number; // 0 for nobody
  follow(c: number): void;
  stop: Dispose;
}

interface Other extends Presence {
  c: number;
  name: string;
  view: View2d | View3d | null;
  held: Box6[]; // round what they work on, which nobody else can change
}

/**
 * Two clocks run here. `tick` sends this person's own record from a timer, and `frame` draws the
 * others and carries on the following with each animation frame. They share the two matrices,
 * which `tick` renews.
 */
export function showPresences(app: HalvynContext, session: Together): Presences {
  const { ST, stage, t } = app;
  const { client } = session;
  const { viewer } = ST;
  // Asked for anew at each use, since the plan can be switched on or off in between; null means
  // that there is no plan to read or draw on.
  const kit = () => (ST.modelUi?.kit.S.on ? ST.modelUi.kit : null);
  const planShown = () => !!kit()?.pv.element.checkVisibility();

  // between the viewer's coordinates and the model's
  let toModel: Matrix = [];
  let toViewer: Matrix = [];
  // Without a current entry the last matrices stay. A matrix that can't be inverted is used for
  // both directions, so `toViewer` is filled whenever `toModel` is.
  const readFrames = () => {
    const entry = app.cur();
    if (!entry) return;
    toModel = viewerToModel(writerOf(entry));
    toViewer = invert(toModel) ?? toModel;
  };
  readFrames();

  // ---- own presence

  let cur: P3 | null = null;
  let selection: Box6[] = [];
  let picked = ''; // what it is called
  // The first tick that gets through thus looks at the selection at once.
  let lastSlow = -Infinity;
  let sent = '';
  const round = (point: readonly number[]) => point.map(Math.round) as P3;

  // Level, kind and callout with spaces between, which `goOn` takes apart again. Level 12, kind
  // "plan" and no callout give "12 plan". Call it only while `kit()` is there.
  const planKey = () => {
    const { S } = kit()!;
    return [S.level, S.kind, S.callout].join(' ').trim();
  };
  // Null until the plan has a size. A scale of 0.05 px per mm goes out as 20 mm per pixel; with
  // rounding, a change too small to matter doesn't make a new record.
  const view2d = (): View2d | null => {
    const pv = kit()?.pv;
    if (!pv?.w || !pv.h2) return null;
    const [x, y] = pv.fromCanvas(pv.w / 2, pv.h2 / 2);
    return { k: '2d', c: [Math.round(x), Math.round(y)], u: Number((1 / pv.scale).toPrecision(5)), w: pv.w, h: pv.h2 };
  };
  const view3d = (): View3d => {
    const { camera, controls } = viewer;
    return { k: '3d', e: round(apply(toModel, ...camera.position.toArray())), t: round(apply(toModel, ...controls.target.toArray())), f: camera.fov };
  };
  const inPlan = () => planShown() && (stage.layout === 'plan' || stage.used === 'plan');

  // Over the plan the point is worked out at once. Over the 3D canvas only the event is kept, so
  // that `tick` looks for a hit once per round and not for each movement. Anywhere else the
  // pointer counts as gone.
  const moved = (event: PointerEvent) => {
    if (!(event.target instanceof Node)) return;
    const plan = kit();
    if (plan?.pv.element.contains(event.target)) {
      const { left, top } = plan.pv.element.getBoundingClientRect();
      cur = plan.S.planM && round(apply(plan.S.planM, ...plan.pv.fromCanvas(event.clientX - left, event.clientY - top), 0));
    } else if (event.target === viewer.canvas) pointer = event;
    else cur = pointer = null;
  };
  let pointer: PointerEvent | null = null; // in 3D: what it points at is looked for when it is sent

  const tick = () => {
    const entry = app.cur();
    if (!entry?.settled || client.status !== 'live') return;
    const now = performance.now();
    // Each kept event is used up by one search. While the pointer rests, `cur` keeps what was
    // found last; a miss makes it null.
    if (pointer) {
      const point = viewer.hitAt(pointer.clientX, pointer.clientY)?.point;
      cur = point ? round(apply(toModel, point[0], point[1], point[2])) : null;
      pointer = null;
    }
    // The matrices are renewed before the boxes are made, because `boxesOf` converts with
    // `toModel`.
    if (now - lastSlow > SLOW) {
      lastSlow = now;
      readFrames();
      selection = boxesOf(viewer.selection);
      picked = viewer.selection.size === 1 ? app.nameOf([...viewer.selection][0]) : '';
    }
    const record = { sp: inPlan() ? planKey() : '', cur, sel: capBoxes(selection), cmd: app.tool?.label ?? picked, vw: inPlan() ? view2d() : view3d() };
    // The whole record is compared as text, so a person who does nothing sends nothing. Fields of
    // the last presence that this record doesn't have are carried over below.
    const text = JSON.stringify(record);
    if (text === sent) return;
    sent = text;
    client.setPresence({ ...client.lastPresence, ...record });
  };
  const boxesOf = (keys: ReadonlySet<number>): Box6[] => {
    const whole = keys.size > MANY ? viewer.keyBounds(keys) : null;
    return (whole ? [whole] : [...viewer.keyBoundsMap(keys).values()]).map(({ min, max }) => {
      const [a, b] = [min, max].map(([x, y, z]) => round(apply(toModel, x, y, z)));
      // Lows and highs are sorted again after the conversion, as it can turn an axis round. If (x,
      // y, z) becomes (x, -z, y), the corners (0, 0, 0) and (1, 2, 3) become (0, 0, 0) and (1, -3,
      // 2), and the box is [0, -3, 0, 1, 0, 2]. Unsorted, `isBox` would drop it.
      return [...a.map((low, i) => Math.min(low, b[i])), ...a.map((low, i) => Math.max(low, b[i]))] as Box6;
    });
  };

  // ---- the others

  /// Round what somebody holds; it is looked up when the hold or the model is another one.
  const heldBoxes = new Map<number, { keys: ReadonlySet<string>; revision: number; boxes: Box6[] }>();
  // The set of keys is compared by identity, not by content: a hold must come as a new set to be
  // noticed. The editor's revision covers elements that change their shape under the same hold.
  const heldBy = (c: number): Box6[] => {
    const entry = app.cur();
    const keys = client.holds.get(c);
    if (!entry || !keys?.size) return [];
    const known = heldBoxes.get(c);
    if (known?.keys === keys && known.revision === entry.editor.revision) return known.boxes;
    // What follows the first two characters of a key is the element's number. Numbers that this
    // model has no class for are left out before they are turned into the viewer's keys.
    const elements = [...keys].map((key) => Number(key.slice(2))).filter((id) => entry.model.classOf.has(id));
    const boxes = capBoxes(boxesOf(new Set(elements.map((id) => entry.model.keyBase + id))));
    heldBoxes.set(c, { keys, revision: entry.editor.revision, boxes });
    return boxes;
  };

  // Nobody is listed until the model is settled, and neither is this client itself or somebody
  // without a readable record. The view is checked apart from the rest, so a bad one costs the
  // camera mark but not the pointer.
  const others = (): Other[] =>
    (app.cur()?.settled ? session.people : []).flatMap(({ c, name }) => {
      const record = client.presence.get(c);
      const read = c === client.c ? null : readPresence(record);
      return read ? { ...read, c, name, held: heldBy(c), view: viewBody((record as { vw?: unknown }).vw) } : [];
    });

  const layers = {
    plan: h('canvas', { class: 'wj-live-presence', 'aria-hidden': 'true' }),
    '3d': h('canvas', { class: 'wj-live-presence', 'aria-hidden': 'true' }),
  };
  // A computed style is live: colours and font are read from it at drawing time and follow the
  // page's present style.
  const looks = getComputedStyle(document.documentElement);
  let drawn = '';

  // The next frame is asked for first, so `running` holds the one that `stop` has to cancel.
  // Following comes before the comparison, so that the picture is made for the view as it has just
  // been moved.
  const frame = () => {
    running = requestAnimationFrame(frame);
    if (self.followed) goOn();
    const here = others();
    const plan = planShown() ? kit()!.pv : null;
    // what the picture is made of: when it stands, nothing is drawn
    const now = JSON.stringify([here, plan && [plan.w, plan.h2, plan.scale, plan.cx, plan.cy, plan.turn, planKey()], stage.layout, viewer.camera.matrixWorld.elements, viewer.canvas.clientWidth, viewer.canvas.clientHeight]);
    if (now === drawn) return;
    drawn = now;
    if (plan) drawPlan(here);
    if (stage.layout !== 'plan') draw3d(here);
  };

  // Setting the width empties a canvas and resets its context, so scale and font have to be set
  // after it, for each drawing. With a ratio of 2, a view 800 px wide gets 1600 dots, and the
  // marks still count in CSS pixels.
  const prepared = (layer: keyof typeof layers, over: HTMLElement): CanvasRenderingContext2D => {
    const canvas = layers[layer];
    if (canvas.parentElement !== over.parentElement) over.after(canvas);
    const { clientWidth: w, clientHeight: height } = over;
    const ratio = devicePixelRatio || 1;
    canvas.width = w * ratio;
    canvas.height = height * ratio;
    canvas.style.cssText = `left:${over.offsetLeft}px;top:${over.offsetTop}px;width:${w}px;height:${height}px`;
    const ctx = canvas.getContext('2d')!;
    ctx.scale(ratio, ratio);
    ctx.font = `600 12px ${looks.getPropertyValue('--font')}`;
    return ctx;
  };

  const drawPlan = (here: Other[]) => {
    const { pv, S } = kit()!;
    const ctx = prepared('plan', pv.element);
    // Leads from the model to the plan, where the third number is the height above the plan's
    // floor. The layer is emptied before this, so no old marks stay when there is no way back.
    const back = S.planM && invert(S.planM);
    if (!back) return;
    const project: Project = (point) => {
      const [x, y] = apply(back, ...point);
      return pv.toScreen([x, y] as Point);
    };
    const heightOf = (point: P3) => apply(back, ...point)[2];
    const size = { w: pv.w, h: pv.h2 };
    for (const other of here) {
      // Somebody in 3D has an empty `sp` and is shown in any plan; somebody in a plan only in the
      // same one.
      if (other.sp && other.sp !== planKey()) continue;
      // Whatever reaches into the span from 350 mm below the floor to 3500 mm above it counts. A
      // box from 3400 to 3700 is drawn, one from -600 to -400 is not.
      const onFloor = (low: P3, high: P3) => heightOf(low) < STOREY && heightOf(high) > -STOREY / 10;
      const boxOnFloor = (box: Box6) => onFloor(box.slice(0, 3) as P3, box.slice(3) as P3);
      draw(ctx, { ...other, cur: other.cur && onFloor(other.cur, other.cur) ? other.cur : null, sel: other.sel.filter(boxOnFloor), held: other.held.filter(boxOnFloor) }, project, size, null);
    }
  };
  const draw3d = (here: Other[]) => {
    const { canvas } = viewer;
    const ctx = prepared('3d', canvas);
    const { left, top } = canvas.getBoundingClientRect();
    // The viewer's projection counts from the corner of the window, the layer from that of the
    // canvas. A point that can't be projected is passed on as it is, and the marks leave it out.
    const project: Project = (point) => {
      const at = viewer.project(apply(toViewer, ...point));
      return at && [at.x - left, at.y - top];
    };
    for (const other of here) draw(ctx, other, project, { w: canvas.clientWidth, h: canvas.clientHeight }, view3d());
  };

  const draw = (ctx: CanvasRenderingContext2D, { c, name, cur: at, sel, held, cmd, view }: Other, project: Project, size: { w: number; h: number }, own: View3d | null) => {
    const colour = looks.getPropertyValue(personVariable(c));
    const letters = looks.getPropertyValue('--on-person');
    ctx.strokeStyle = colour;
    ctx.lineWidth = 1.5;
    for (const box of sel) {
      const rect = boxRect(box, project);
      if (rect) ctx.strokeRect(rect.x - 2, rect.y - 2, rect.w + 4, rect.h + 4);
    }
    held.forEach((box, i) => {
      const rect = boxRect(box, project);
      if (!rect) return;
      ctx.beginPath();
      // On an empty path the first `lineTo` only sets the starting point, and `fill` closes the
      // outline by itself.
      for (const [x, y] of convexHull(boxCorners(box, project).map(([x, y]) => [x, y]))) ctx.lineTo(x, y);
      ctx.fillStyle = colour;
      ctx.globalAlpha = 0.25;
      ctx.fill();
      ctx.globalAlpha = 1;
      if (!i) label(ctx, t('live.held.mark', { name }), rect.x - 2, rect.y - 7, size, colour, letters);
    });
    const mark = view?.k === '3d' ? cameraMark(view, project, size, own) : null;
    if (mark) drawCamera(ctx, mark, colour, letters);
    if (mark) {
      const width = ctx.measureText(name).width;
      // When the lens points right, the name goes to the left, out of the way of the line of
      // sight. A name 40 px wide starts 62 px left of the mark and, with its padding, ends 14 px
      // before it.
      label(ctx, name, mark.x + (mark.way && mark.way[0] > 0.3 ? -width - 22 : 14), mark.y - 8, size, colour, letters);
    }
    const tip = at && project(at);
    if (!tip || tip[0] < 0 || tip[1] < 0 || tip[0] > size.w || tip[1] > size.h) return;
    drawPointer(ctx, tip, colour, letters);
    label(ctx, cmd ? `${name} · ${cmd}` : name, tip[0] + 12, tip[1] + 26, size, colour, letters);
  };

  // ---- following

  const banner = h('div', { class: 'live-follow', role: 'status' });
  // Runs in each frame while somebody is followed. Whoever has left the session is let go; whoever
  // has no readable view yet is waited for.
  const goOn = () => {
    const other = others().find(({ c }) => c === self.followed);
    if (!session.people.some(({ c }) => c === self.followed)) return self.follow(0);
    if (!other?.view) return;
    const { view } = other;
    if (view.k === '3d') {
      if (stage.layout === 'plan') stage.show('split');
      place(other.view as View3d);
      return;
    }
    if (stage.layout === '3d') stage.show('split');
    const plan = kit();
    if (!plan) return;
    const [level, kind, callout] = other.sp.split(' ');
    // Changing the plan takes a frame of its own: zoom and pan wait until both keys are equal.
    // While the app is busy, or when the level doesn't exist here, nothing is changed and the next
    // frame tries again.
    if (planKey() !== other.sp) {
      if (!ST.busy && plan.S.levels.some(({ id }) => id === Number(level))) plan.showKind(Number(level), kind === 'rcp' ? 'rcp' : 'plan', callout ?? '');
      return;
    }
    const { pv } = plan;
    const own = view2d();
    if (!own) return;
    const { zoom, pan } = step2d(view, own);
    // The zoom keeps the middle of the view in place, and `step2d` reckons the pan at the new
    // scale, so the zoom must come first.
    if (zoom !== 1) pv.zoom(pv.scale * zoom, [pv.w / 2, pv.h2 / 2]);
    if (pan[0] || pan[1]) pv.pan(...pan);
    if (zoom !== 1 || pan[0] || pan[1]) pv.render();
  };
  const place = (view: View3d) => {
    // Steps of 35 percent never quite arrive: of 1000 mm, 650 are left, then 422.5. This check
    // ends the approach; without it each frame would render again.
    if (same3d(view, view3d())) return;
    const { camera, controls } = viewer;
    const eye = camera.position.clone().fromArray(apply(toViewer, ...view.e));
    const target = controls.target.clone().fromArray(apply(toViewer, ...view.t));
    // a part of the way in each frame, which looks like one movement
    camera.position.lerp(eye, 0.35);
    controls.target.lerp(target, 0.35);
    controls.update();
    viewer.render();
  };
  /// Whoever moves their own view wants it back.
  const own = (event: Event) => {
    // A press on the banner is left alone, or the following would end before its stop button gets
    // the click.
    if (event.target instanceof Node && !banner.contains(event.target)) self.follow(0);
  };

  const timer = setInterval(tick, TICK);
  const holds = showHolds(app, session);
  let running = requestAnimationFrame(frame);
  stage.element.addEventListener('pointermove', moved, { passive: true, capture: true });
  // Not captured, unlike the movement, since the leaving of inner elements would then come here,
  // too. The target is the stage itself, which clears the pointer in `moved`.
  stage.element.addEventListener('pointerleave', moved);

  const self: Presences = {
    followed: 0,
    follow(c) {
      // Going straight from one person to another is fine: adding the same listener twice has no
      // effect, and the banner gets new content.
      if (c === self.followed) return;
      self.followed = c;
      const name = client.peers.get(c)?.name ?? '';
      const stop = t('live.follow.stop');
      banner.replaceChildren(h('span', null, t('live.following', { name })), h('button', { type: 'button', class: 'icon-button small', 'aria-label': stop, 'data-tip': stop, onclick: () => self.follow(0) }, icon(stopIcon, 'small')));
      banner.style.setProperty('--person', `var(${personVariable(c)})`);
      for (const event of ['pointerdown', 'wheel'] as const) {
        if (c) stage.element.addEventListener(event, own, { capture: true, passive: true });
        else stage.element.removeEventListener(event, own, { capture: true });
      }
      if (c) stage.element.append(banner);
      else banner.remove();
    },
    stop: dispose(
      holds,
      () => clearInterval(timer),
      () => cancelAnimationFrame(running),
      () => self.follow(0),
      () => stage.element.removeEventListener('pointermove', moved, { capture: true }),
      () => stage.element.removeEventListener('pointerleave', moved),
      () => Object.values(layers).forEach((canvas) => canvas.remove()),
    ),
  };
  return self;
}

// ---- the marks

function drawPointer(ctx: CanvasRenderingContext2D, [x, y]: readonly [number, number], colour: string, outline: string): void {
  ctx.save();
  ctx.translate(x, y);
  ctx.beginPath();
  // The first corner, at the origin, is the very spot that is pointed at.
  for (const [px, py] of [[0, 0], [0, 15], [4, 11.5], [10.5, 11]]) ctx.lineTo(px, py);
  ctx.closePath();
  ctx.fillStyle = colour;
  ctx.strokeStyle = outline;
  ctx.lineWidth = 1.5;
  // Stroked before it is filled, so the fill covers the inner half of the outline and the shape
  // keeps its size.
  ctx.stroke();
  ctx.fill();
  ctx.restore();
}

/// A small film camera whose lens looks where the person does.
function drawCamera(ctx: CanvasRenderingContext2D, { x, y, way, line }: CameraMark, colour: string, outline: string): void {
  ctx.save();
  ctx.translate(x, y);
  // The camera is drawn looking along the x axis and turned into its direction; (0, 1) is a
  // quarter turn, to look down the screen.
  if (way) ctx.rotate(Math.atan2(way[1], way[0]));
  ctx.beginPath();
  ctx.rect(-9, -6, 13, 12);
  ctx.moveTo(4, -2);
  for (const [px, py] of [[12, -6], [12, 6], [4, 2]]) ctx.lineTo(px, py);
  ctx.closePath();
  ctx.fillStyle = colour;
  ctx.strokeStyle = outline;
  ctx.lineWidth = 3;
  ctx.stroke();
  ctx.fill();
  // The line begins at the front of the lens, 12 px out, so a shorter sight has nothing to show.
  if (way && line > 13) {
    ctx.beginPath();
    ctx.moveTo(12, 0);
    ctx.lineTo(line, 0);
    ctx.strokeStyle = colour;
    ctx.lineWidth = 1.5;
    ctx.stroke();
  }
  ctx.restore();
}

/// A name, kept inside the view.
function label(ctx: CanvasRenderingContext2D, text: string, x: number, y: number, { w, h: height }: { w: number; h: number }, colour: string, letters: string): void {
  const width = ctx.measureText(text).width + 8;
  // With a view 800 px wide and a label of 60, an x of 780 becomes 738. If the label is wider than
  // the view, the left limit wins and the beginning of the name stays readable.
  const left = Math.max(2, Math.min(x, w - width - 2));
  // The box reaches from 13 px above the base line to 4 below, hence the limits of 15 and `height
  // - 4`.
  const base = Math.max(15, Math.min(y, height - 4));
  ctx.globalAlpha = 0.92;
  ctx.fillStyle = colour;
  ctx.beginPath();
  ctx.roundRect(left, base - 13, width, 17, 3);
  ctx.fill();
  ctx.globalAlpha = 1;
  ctx.fillStyle = letters;
  ctx.fillText(text, left + 4, base);
}
