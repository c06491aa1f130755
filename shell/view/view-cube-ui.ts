/// The view cube in a corner of a 3D view. A click looks from one of its 26 targets or from a side of the compass, a
/// drag turns the view, arrow keys walk over the targets, and its grip moves it to another place. It knows no camera:
/// its host gives it the view and takes the new one.

import type { Dispose } from '../../base/dispose';
import { keepSetting, readSetting } from '../dialogs/settings';
import { icon } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import { add, cross, dot, type Vec3 } from './camera';
import {
  BAND, basis, compassPoints, keyOf, keyStep, letterAt, letterVisibility, nearestTarget, orbitView, pickTarget, RING, ringAt, stepView, targetVector, turnView, viewForTarget, viewFromLetter,
  type Letter, type Step, type ViewRecord,
} from './cube-geometry';
import { type Corner, type CubePlace, parsePlace, placeFromStore, placeToStore, snapPlace, type SnappedPlace } from './cube-place';
import './view-cube.css';

export interface ViewCubeOptions {
  app: string; // whose settings keep the place
  getView(): ViewRecord;
  setView(view: ViewRecord, options: { animate: boolean }): void;
  onDrag?(dx: number, dy: number): void;
  home?(): void;
  north?: number; // radians clockwise from Y
}

export interface ViewCube {
  update(): void;
  dispose: Dispose;
}

const H = 32; // px of the drawing for a cube unit
const STILL = 3; // px that a click may wander
const QUARTER = Math.PI / 2;

/**
 * Exactly one key is present, and the handlers tell the kinds apart with the in operator.
 */
type Hit = { target: string } | { step: Step } | { letter: Letter } | { ring: true };

const at = (x: number, y: number) => `${(x * H).toFixed(1)},${(y * H).toFixed(1)}`;

/**
 * The key's words come in the order top or bottom, front or back, left or right. So
 * top-front-right fills the corner text with all three labels, the last two in lower case, and
 * top-front fills the edge text.
 */
export function targetLabel(key: string): string {
  const [first, ...rest] = key.split('-').map((word) => t(`viewcube.${word}`));
  const [b, c] = rest.map((word) => word.toLowerCase());
  return c ? t('viewcube.corner', { a: first, b, c }) : b ? t('viewcube.edge', { a: first, b }) : first;
}

export function mountViewCube(host: HTMLElement, options: ViewCubeOptions): ViewCube {
  const frame = svg('svg', { viewBox: '-100 -100 200 200', tabindex: '0', role: 'application', 'aria-label': t('viewcube.label') });
  const far = svg('path', { class: 'ring' });
  const cube = svg('g', {});
  const near = svg('path', { class: 'ring' });
  const letters = svg('g', {});
  const steps = svg('g', {});
  for (const [name, path] of STEPS) steps.append(svg('path', { class: 'step', d: path, 'data-vc-step': name }));
  // SVG paints in document order, so the far half of the ring lies under the cube and the near
  // half over it.
  frame.append(far, cube, near, letters, steps);
  const grip = h('button', { class: 'grip', type: 'button', 'aria-pressed': 'false', 'aria-label': t('viewcube.move'), 'data-tip': t('viewcube.move') }, icon('grip-vertical'));
  const live = h('span', { 'aria-live': 'polite' });
  const root = h('div', { class: 'cube-box' }, frame, grip, live);
  host.append(root);

  let hot: Hit | null = null;
  // The target that the arrow keys have reached, null until they are used. It is only marked here;
  // Enter or Space turns the view to it.
  let kb: string | null = null;
  // The view and the ring angle are those of the press and stay fixed during the drag, while lastX
  // and lastY advance with each move on the cube.
  let drag: { hit: Hit; x: number; y: number; lastX: number; lastY: number; view: ViewRecord; angle: number | null; moved: boolean } | null = null;

  const update = () => {
    const view = options.getView();
    const { r, u, d } = basis(view);
    const to = (p: Vec3) => at(dot(p, r), -dot(p, u));
    near.setAttribute('d', ringPath(view, true));
    far.setAttribute('d', ringPath(view, false));
    const parts: SVGElement[] = [];
    const hotTarget = hot && 'target' in hot ? hot.target : null;
    for (const { out, right, up, name } of SIDES) {
      // A side that faces away or is almost edge-on is left out. Opposite sides have opposite
      // signs here, so at most three are drawn.
      if (dot(out, d) > -0.02) continue;
      const quad = (a0: number, b0: number, a1: number, b1: number) => [[a0, b0], [a1, b0], [a1, b1], [a0, b1]].map(([a, b]) => to(add(add(out, right, a), up, b))).join(' ');
      parts.push(svg('polygon', { class: 'side', points: quad(-1, -1, 1, 1) }));
      // Cell v runs from ends[v + 1] to ends[v + 2]: -1 covers -1 to -0.6 and 0 covers -0.6 to
      // 0.6. BAND is also the default of pickTarget, so the lit patch matches the area that is
      // hit.
      const ends = [-1, -BAND, BAND, 1];
      for (const v of [-1, 0, 1]) {
        for (const w of [-1, 0, 1]) {
          // On the front, v = 1 and w = 1 add up to [1, -1, 1], which is top-front-right. The top
          // and the right side reach the same key from their own cells, so a corner lights up on
          // each visible side it touches.
          const key = keyOf(add(add(out, right, v), up, w));
          const look = key === hotTarget ? 'lit' : key === kb ? 'key' : null;
          if (look) parts.push(svg('polygon', { class: look, points: quad(ends[v + 1], ends[w + 1], ends[v + 2], ends[w + 2]) }));
        }
      }
      // The matrix lays the text into the plane of its side: its x runs along right, its y against
      // up, and its origin is the side's centre. Scaling by H lets font size and text length be
      // given in cube units.
      const label = svg('text', { 'font-size': '.46', y: '.16', transform: `matrix(${[dot(right, r), -dot(right, u), -dot(up, r), dot(up, u), dot(out, r), -dot(out, u)].map((value) => (value * H).toFixed(2)).join(' ')})` });
      label.textContent = t(`viewcube.${name}`);
      // a long word in some language still fits its side
      if (label.textContent.length > 6) label.setAttribute('textLength', '1.7');
      parts.push(label);
    }
    cube.replaceChildren(...parts);
    const [points, shown] = [compassPoints(view, options.north), letterVisibility(view, options.north)];
    letters.replaceChildren(
      ...(Object.keys(points) as Letter[]).map((letter) => {
        const node = svg('text', { class: hot && 'letter' in hot && hot.letter === letter ? 'letter hot' : 'letter', x: String(points[letter].x * H), y: String(points[letter].y * H + 5), opacity: String(shown[letter]) });
        node.textContent = t(`viewcube.${letter}`);
        return node;
      }),
    );
    // quarter turns are offered where one looks straight at a side
    steps.style.display = Math.max(...d.map(Math.abs)) > 0.9999 ? '' : 'none';
    for (const node of steps.children) node.classList.toggle('hot', !!hot && 'step' in hot && hot.step === node.getAttribute('data-vc-step'));
  };

  // The view box is 200 wide, so a frame shown 100 px wide has 16 px to a cube unit, and a pointer
  // 24 px right of the centre gives x = 1.5. Both axes use the scale of the width.
  const local = (event: PointerEvent): [x: number, y: number] => {
    const box = frame.getBoundingClientRect();
    const unit = (box.width / 200) * H;
    return [(event.clientX - box.left - box.width / 2) / unit, (event.clientY - box.top - box.height / 2) / unit];
  };
  // The order decides overlaps. The cube wins over the ring even where the ring is painted in
  // front. Letters come before the ring because their areas meet: seen from above, a letter
  // reaches in to 2.65 - 0.32 = 2.33 and the ring out to about 2.41.
  const hitTest = (event: PointerEvent): Hit | null => {
    const step = (event.target as Element | null)?.getAttribute?.('data-vc-step');
    if (step && steps.style.display !== 'none') return { step: step as Step };
    const [x, y] = local(event);
    const view = options.getView();
    const target = pickTarget(view, x, y);
    if (target) return { target };
    const letter = letterAt(view, x, y, options.north);
    if (letter) return { letter };
    return ringAt(view, x, y) ? { ring: true } : null;
  };
  const setHot = (hit: Hit | null) => {
    const name = hit ? ('ring' in hit ? 'ring' : Object.values(hit)[0]) : '';
    // Moves that keep the same name end here, so the drawing is not rebuilt for each of them.
    if (root.dataset.vcHot === name) return;
    hot = hit;
    root.dataset.vcHot = name;
    root.classList.toggle('on-ring', !!hit && ('ring' in hit || 'letter' in hit));
    update();
  };
  const go = (view: ViewRecord | null) => view && options.setView(view, { animate: true });

  frame.onpointerdown = (event) => {
    // A press that hits nothing, or uses another button, is left to bubble, so what lies around
    // the cube can still use it.
    const hit = event.button === 0 ? hitTest(event) : null;
    if (!hit) return;
    event.preventDefault();
    event.stopPropagation();
    const view = options.getView();
    // A letter stands outside the ring, so pressing one often finds no ring angle. The null then
    // makes the drag follow the pointer's sideways way instead.
    const angle = 'ring' in hit || 'letter' in hit ? (ringAt(view, ...local(event))?.angle ?? null) : null;
    drag = { hit, x: event.clientX, y: event.clientY, lastX: event.clientX, lastY: event.clientY, view, angle, moved: false };
    try {
      frame.setPointerCapture(event.pointerId);
    } catch {
      // the pointer has gone already
    }
    root.classList.add('is-active');
  };
  frame.onpointermove = (event) => {
    if (!drag) return setHot(hitTest(event));
    event.stopPropagation();
    // Below 3 px the press still counts as a click. lastX and lastY are not advanced meanwhile, so
    // the first step of a drag on the cube includes the pixels held back here.
    if (!drag.moved && Math.hypot(event.clientX - drag.x, event.clientY - drag.y) < STILL) return;
    drag.moved = true;
    root.classList.add('is-drag');
    if ('target' in drag.hit || 'step' in drag.hit) {
      const [dx, dy] = [event.clientX - drag.lastX, event.clientY - drag.lastY];
      [drag.lastX, drag.lastY] = [event.clientX, event.clientY];
      if (options.onDrag) options.onDrag(dx, dy);
      else options.setView(orbitView(options.getView(), dx, dy), { animate: false });
    } else {
      // Both angles are measured in the view of the press, and the turn is applied to that view as
      // well. Measuring in the turning view would feed the turn back into the angle.
      const now = ringAt(drag.view, ...local(event));
      let da = (now?.angle ?? 0) - (drag.angle ?? 0);
      // Brings the difference into the range from -π to π. Going from 3.0 to -3.0 across the seam
      // gives -6.0, which becomes about 0.28 instead of nearly a full turn back.
      da = Math.atan2(Math.sin(da), Math.cos(da));
      // seen from the side, the ring has no angle to follow
      if (Math.abs(drag.view.dir[2]) < 0.2 || !now || drag.angle === null) da = 0.012 * (event.clientX - drag.x) * (drag.view.dir[2] > 0 ? -1 : 1);
      // Without usable ring angles the turn is 0.012 radians a pixel from the press, so 100 px
      // make 1.2 radians.
      options.setView(turnView(drag.view, -da), { animate: false });
    }
    update();
  };
  const release = (event: PointerEvent) => {
    if (!drag) return;
    const { hit, moved } = drag;
    drag = null;
    root.classList.remove('is-drag', 'is-active');
    event.stopPropagation();
    // A drag has already turned the view and a cancelled press must not act as a click, so both
    // end here. A plain click on the ring passes but matches no branch below, and only redraws.
    if (moved || event.type === 'pointercancel') return;
    kb = null;
    const view = options.getView();
    if ('target' in hit) go(viewForTarget(hit.target, view));
    else if ('letter' in hit) go(viewFromLetter(hit.letter, view, options.north));
    else if ('step' in hit) go(stepView(view, hit.step));
    update();
  };
  frame.onpointerup = release;
  frame.onpointercancel = release;
  frame.onpointerleave = () => void (!drag && setHot(null));

  frame.onkeydown = (event) => {
    const view = options.getView();
    const arrow = /^Arrow(Left|Right|Up|Down)$/.exec(event.key)?.[1].toLowerCase() as 'left' | 'right' | 'up' | 'down' | undefined;
    // Browser and system shortcuts pass through untouched, since this returns before
    // preventDefault.
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    if (event.shiftKey && (arrow === 'left' || arrow === 'right')) go(turnView(view, arrow === 'left' ? -QUARTER : QUARTER));
    else if (arrow) {
      // The walk starts from the target nearest to the view. From front, up leads to top-front and
      // then to top. The view is passed along because leaving top or bottom depends on the way one
      // faces.
      kb = keyStep(kb ?? nearestTarget(view), arrow, view);
      live.textContent = targetLabel(kb);
      update();
    } else if (event.key === 'Enter' || event.key === ' ') go(viewForTarget(kb ?? nearestTarget(view), view));
    else if (event.key === 'Home' && options.home) options.home();
    else if (event.key === 'Escape') {
      kb = null;
      frame.blur();
      update();
    } else return;
    event.preventDefault();
    event.stopPropagation();
  };

  // ---- its place in the view

  const size = () => [host.clientWidth, host.clientHeight] as const;
  const own = () => [root.offsetWidth, root.offsetHeight] as const;
  // Without a readable stored place the cube stands at the top right.
  const stored = (): CubePlace => parsePlace(readSetting(options.app, 'cube')) ?? { fx: 1, fy: 0, ax: 'right', ay: 'top' };
  let now: SnappedPlace = { left: 0, top: 0 };
  const put = (place: SnappedPlace) => {
    now = place;
    root.style.left = `${place.left}px`;
    root.style.top = `${place.top}px`;
  };
  // Works from the stored place rather than from the present pixels, so repeated resizing adds up
  // no rounding and a move given up returns to where it began.
  const place = () => {
    const kept = stored();
    put({ ...placeFromStore(kept, size(), own()), ax: kept.ax, ay: kept.ay });
  };
  let move: { from: SnappedPlace; x: number; y: number; moved: boolean; keys: boolean } | null = null;
  const beginMove = (x: number, y: number, keys: boolean) => {
    move = { from: now, x, y, moved: false, keys };
    root.classList.add('is-moving');
    grip.setAttribute('aria-pressed', 'true');
  };
  const moveTo = (left: number, top: number, snapping: boolean) => {
    if (!move) return;
    move.moved = true;
    // Undefined keeps the default margin or snap distance, and -1 turns snapping off. Key steps
    // need that: 8 px away from a stop is within the 18 px snap, and the cube would be pulled back
    // each time.
    put(snapPlace(left, top, size(), own(), undefined, snapping ? undefined : -1));
  };
  const endMove = (keep: boolean) => {
    if (!move) return;
    const { from, moved, keys } = move;
    // Cleared before anything else, so a later blur or pointer event finds no move and ends
    // nothing twice.
    move = null;
    root.classList.remove('is-moving');
    grip.setAttribute('aria-pressed', 'false');
    if (!keep || !moved) return place();
    // A move by keys snaps only now: dropped at 28 px it goes to the stop at 12, dropped at 36 it
    // stays.
    if (keys) put(snapPlace(now.left, now.top, size(), own()));
    finishMove(from);
  };
  const finishMove = (from: SnappedPlace) => {
    // The icon's corner is stored in the same setting as the cube, so it is read first and written
    // back even when it does not change.
    let { axes } = stored();
    const other = host.querySelector<HTMLElement>('.axis-icon');
    const [a, b] = [root.getBoundingClientRect(), other?.getBoundingClientRect()];
    if (other && b && a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom) {
      // both swap places
      const [[width, height], [w, tall]] = [size(), own()];
      // The icon gets the corner nearest to where the cube's centre was before the move. A cube of
      // 100 px that came from left 688 and top 12 in a view of 800 by 600 had its centre at 738
      // and 62, which gives top-right.
      axes = `${from.top + tall / 2 < height / 2 ? 'top' : 'bottom'}-${from.left + w / 2 < width / 2 ? 'left' : 'right'}`;
      toCorner(other, axes);
    }
    keepSetting(options.app, 'cube', placeToStore(now, size(), own(), axes));
    live.textContent = t('viewcube.moved');
  };
  grip.onpointerdown = (event) => {
    if (event.button !== 0 || move) return;
    event.preventDefault();
    event.stopPropagation();
    grip.setPointerCapture(event.pointerId);
    beginMove(event.clientX, event.clientY, false);
  };
  grip.onpointermove = (event) => {
    // Counted from the start of the move, not from the last place. A snapped cube therefore comes
    // loose once the pointer is far enough from the stop.
    if (move && !move.keys) moveTo(move.from.left + event.clientX - move.x, move.from.top + event.clientY - move.y, true);
  };
  // While a move by keys runs, a click on the grip must not end it; pointerdown ignores such a
  // click as well.
  grip.onpointerup = () => void (!move?.keys && endMove(true));
  grip.onpointercancel = () => endMove(false);
  grip.onkeydown = (event) => {
    const arrows: Record<string, [number, number]> = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] };
    const by = arrows[event.key];
    if (event.key === 'Enter' || event.key === ' ') {
      if (move) endMove(true);
      else {
        beginMove(0, 0, true);
        live.textContent = t('viewcube.moving');
      }
    } else if (move && event.key === 'Escape') endMove(false);
    else if (move && by) moveTo(now.left + by[0] * (event.shiftKey ? 40 : 8), now.top + by[1] * (event.shiftKey ? 40 : 8), false);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  // Leaving the grip keeps a move by keys, so none stays open without the focus.
  grip.onblur = () => move?.keys && endMove(true);

  // During a move the stored place is out of date, and applying it on a resize would pull the cube
  // back.
  const watch = new ResizeObserver(() => !move && place());
  watch.observe(host);
  place();
  update();
  return {
    update,
    dispose: () => {
      watch.disconnect();
      root.remove();
    },
  };
}

/// The world's axes as the view has them, in a corner.
export function mountAxisIcon(host: HTMLElement, { app, getView }: Pick<ViewCubeOptions, 'app' | 'getView'>): ViewCube {
  const frame = svg('svg', { class: 'axis-icon', viewBox: '-30 -30 60 60', 'aria-hidden': 'true' });
  host.append(frame);
  toCorner(frame, parsePlace(readSetting(app, 'cube'))?.axes ?? 'bottom-left');
  const update = () => {
    const { r, u, d } = basis(getView());
    // The part of a world axis along a screen direction is just that component: X appears at r[0],
    // -u[0]. Depth grows into the scene, so sorting by falling depth paints the nearest axis last,
    // over the others.
    const axes = (['x', 'y', 'z'] as const).map((name, i) => ({ name, x: r[i], y: -u[i], depth: d[i] }));
    frame.replaceChildren(
      ...axes
        .sort((a, b) => b.depth - a.depth)
        .flatMap(({ name, x, y }) => {
          const label = svg('text', { class: name, x: String(x * 24), y: String(y * 24) });
          label.textContent = name.toUpperCase();
          return [svg('line', { class: name, x2: String(x * 17), y2: String(y * 17) }), label];
        }),
    );
  };
  update();
  return { update, dispose: () => frame.remove() };
}

function toCorner(element: HTMLElement | SVGElement, corner: Corner): void {
  const [v, w] = corner.split('-');
  // The two sides not named are set to auto, or the element would stay tied to its former corner
  // as well.
  for (const side of ['top', 'bottom', 'left', 'right']) element.style.setProperty(side, side === v || side === w ? '0' : 'auto');
}

interface Side {
  name: string;
  out: Vec3;
  right: Vec3; // as its label reads
  up: Vec3;
}
const SIDES: readonly Side[] = ['front', 'back', 'left', 'right', 'top', 'bottom'].map((name) => {
  const out = targetVector(name)!;
  // Upright sides read with Z up. Top uses +Y and bottom -Y, and the cross product then gives +X
  // as the right of both labels.
  const up: Vec3 = out[2] ? [0, out[2], 0] : [0, 0, 1];
  return { name, out, up, right: cross(up, out) };
});

/// The half of the compass ring before the cube, or the one behind it. The pen lifts where it passes over.
function ringPath(view: ViewRecord, before: boolean): string {
  const { r, u, d } = basis(view);
  let down = false;
  let path = '';
  // Step 96 repeats the angle of step 0 and closes the circle.
  for (let i = 0; i <= 96; i++) {
    const angle = (i / 96) * 2 * Math.PI;
    const p: Vec3 = [RING.r * Math.cos(angle), RING.r * Math.sin(angle), RING.z];
    // The comparison with 1e-9 is made first and its result is compared with before. Seen straight
    // from above or below, the product is about 0 all round, so the whole ring belongs to the near
    // path.
    const here = dot([p[0], p[1], 0], d) <= 1e-9 === before;
    if (here) path += `${down ? 'L' : 'M'}${at(dot(p, r), -dot(p, u))}`;
    down = here;
  }
  return path;
}

/// A curved arrow from one angle to another, y downward.
export function arcArrow(a0: number, a1: number, r = 57): string {
  const point = (radius: number, angle: number) => `${(radius * Math.cos(angle)).toFixed(1)} ${(radius * Math.sin(angle)).toFixed(1)}`;
  // With y downward a growing angle runs clockwise on the screen. That sets the sweep of the inner
  // arc, the opposite sweep of the outer arc on the way back, and the side on which the tip lies
  // 0.16 radians ahead.
  const on = a1 > a0;
  return [
    `M${point(r - 2.6, a0)}A${r - 2.6} ${r - 2.6} 0 0 ${on ? 1 : 0} ${point(r - 2.6, a1)}`,
    `L${point(r - 6.5, a1)}L${point(r, a1 + (on ? 0.16 : -0.16))}L${point(r + 6.5, a1)}L${point(r + 2.6, a1)}`,
    `A${r + 2.6} ${r + 2.6} 0 0 ${on ? 0 : 1} ${point(r + 2.6, a0)}Z`,
  ].join('');
}

/**
 * The names go into data-vc-step and come back through hitTest to stepView, so they must be its
 * step names. The straight arrows begin 40 from the centre, clear of a side seen straight on,
 * which ends at 32.
 */
const STEPS: readonly [Step, string][] = [
  ['up', 'M-9 -40L0 -50L9 -40Z'],
  ['down', 'M-9 40L0 50L9 40Z'],
  ['left', 'M-40 -9L-50 0L-40 9Z'],
  ['right', 'M40 -9L50 0L40 9Z'],
  ['cw', arcArrow(-1.05, -0.6)],
  ['ccw', arcArrow(-2.09, -2.54)],
];

function svg<K extends keyof SVGElementTagNameMap>(name: K, attributes: Record<string, string>): SVGElementTagNameMap[K] {
  // SVG elements need this namespace; plain createElement would make unknown HTML elements that
  // draw nothing.
  const node = document.createElementNS('http://www.w3.org/2000/svg', name);
  for (const [key, value] of Object.entries(attributes)) node.setAttribute(key, value);
  return node;
}
