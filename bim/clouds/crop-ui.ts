/// The crop box as the person works with it: grips on its faces and a ring for turning in the 3D view, and its
/// numbers in the cloud's panel. Steps back are the panel's own; each finished change is told to the controller,
/// which keeps it.

import { BufferAttribute, BufferGeometry, Group, LineBasicMaterial, LineSegments, Points, Vector3 } from 'three';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { apply, invert, mul, type Matrix } from '../ifc/geometry/math';
import { fmtLen, getDisplayUnits, parseLen, unitMark } from '../core/units';
import { dotMaterial } from '../view3d/materials';
import { alongAxis } from './crop-grips';
import { type Crop, cropAround, intoBox, layerCrop, moveFace, normalizeCrop, sameCrop, unionBounds } from './crop';
import type { CloudLayer } from './layer';
import { boundsThrough, type Box } from './placing';

export interface CropUi {
  element: HTMLElement; // a section of the panel
  /**
   * Includes the box that was only proposed when the panel opened, even if nobody has changed it
   * yet.
   */
  get(): Crop | null;
  /// Takes over a kept box without telling of it.
  set(crop: Crop | null): void;
  /// Shows the grips, while the panel is open.
  edit(on: boolean): void;
  /**
   * Same box, new surroundings: to be called when the frame has changed, since the layer's crop
   * and the grips are worked out from both.
   */
  refresh(): void;
  dispose(): void;
}

export interface CropParts {
  app: HalvynContext;
  layer: CloudLayer;
  frame(): Matrix; // from the model's axes in metres into viewer space
  box(): Box | null; // round the cloud in viewer space
  /**
   * Told once for each finished change, steps back included. The moves of a drag, `set`, `refresh`
   * and the proposed box are not told.
   */
  changed(crop: Crop | null): void;
}

const HIST = 50;
const MARGIN = 0.05; // m round the cloud
const REACH = { mouse: 10, touch: 18 }; // px to a grip
const RING = 48; // parts of the ring
const ICONS = iconNames('focus-2', 'arrow-back-up', 'trash', 'maximize');

type Grip = { axis: 0 | 1 | 2; side: 1 | -1 } | 'ring';

/**
 * The order is shared with `faces` in `places`: `gripAt` finds the nearest point by its index
 * there and returns the grip at the same index here.
 */
const FACES: Exclude<Grip, 'ring'>[] = ([0, 1, 2] as const).flatMap((axis) => [{ axis, side: 1 as const }, { axis, side: -1 as const }]);

export function mountCrop({ app, layer, frame, box, changed }: CropParts): CropUi {
  const { ST, t, status } = app;
  const { viewer } = ST;
  let crop: Crop | null = null;
  let editing = false;
  // The box proposed when the panel opened. Closing the panel compares it with the present one to
  // see whether it was ever changed.
  let draft: Crop | null = null;
  // Null is a real entry and means that there was no box.
  const history: (Crop | null)[] = [];

  // ---- in the panel

  const tool = (name: (typeof ICONS)[number], label: string, run: () => void) =>
    h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name, 'small'));
  const undo = tool('arrow-back-up', t('pc.crop.back'), () => {
    const before = history.pop();
    // An empty history pops undefined, a step back to no box pops null, and only the first must be
    // ignored. The step is applied without being pushed, or going back twice would just swap two
    // states.
    if (before !== undefined) change(before, false);
  });
  const remove = tool('trash', t('pc.crop.remove'), () => change(null));
  const selection = tool('focus-2', t('pc.crop.fitsel'), () => fitSelection());
  const whole = tool('maximize', t('pc.crop.fit'), () => fitCloud());
  const make = h('button', { type: 'button', class: 'button small', onclick: () => fitCloud() }, t('pc.crop.make'));
  const check = (label: string, set: (on: boolean) => Partial<Crop>) => {
    const input = h('input', { type: 'checkbox', onchange: () => crop && change({ ...crop, ...set(input.checked) }) });
    return { input, element: h('label', { class: 'field check' }, input, h('span', null, label)) };
  };
  const on = check(t('pc.crop.on'), (value) => ({ on: value }));
  const hide = check(t('pc.crop.hide'), (value) => ({ hideInside: value }));
  // Six fields in the order size X, Y, Z, then centre X, Y, Z, which is the order the grid's rows
  // need.
  const numbers = (['size', 'center'] as const).flatMap((part) =>
    [0, 1, 2].map((k) => {
      const input = h('input', { class: 'input', 'aria-label': t(`pc.crop.${part}`, { axis: 'XYZ'[k] }), onchange: () => type(input.value, part, k) });
      return { part, k, input };
    }),
  );
  const angle = h('input', { class: 'input', 'aria-label': t('pc.crop.angle'), onchange: () => {
    const value = Number(angle.value.replace(',', '.').replace(/°\s*$/, ''));
    // The text is tested for being empty because `Number('')` is 0 and would turn the box
    // straight. A value such as "12,5°" has become 12.5 by now.
    if (crop && angle.value.trim() && Number.isFinite(value)) change({ ...crop, angle: value });
    // Runs for refused text too, so the field returns to the angle that counts.
    fill(true);
  } });
  const unit = h('i');
  const row = (label: string, part: 'size' | 'center') => [h('span', null, label), ...numbers.filter((each) => each.part === part).map(({ input }) => input)];
  const fields = h(
    'div',
    { class: 'crop-fields' },
    h('div', { class: 'checks' }, on.element, hide.element),
    h('div', { class: 'numbers' }, unit, h('b', null, 'X'), h('b', null, 'Y'), h('b', null, 'Z'), row(t('pc.crop.sizes'), 'size'), row(t('pc.crop.middle'), 'center'), h('span', null, t('pc.crop.turn')), angle),
  );
  const element = h('section', null, h('header', null, h('span', null, t('pc.crop.title')), undo, whole, selection, remove), make, fields);

  function type(text: string, part: 'size' | 'center', k: number): void {
    const metres = parseLen(text, getDisplayUnits()) / 1000;
    // Replaces one of the three numbers: 3000 mm typed for k = 2 sets the third to 3 m. Unreadable
    // text gives NaN and changes nothing, and the `fill` after it puts the old number back.
    if (crop && Number.isFinite(metres)) change({ ...crop, [part]: crop[part].map((value, at) => (at === k ? metres : value)) });
    fill(true);
  }

  /// A field that is being typed into keeps what stands there, unless that was taken over.
  function fill(typed = false): void {
    fields.hidden = remove.hidden = whole.hidden = !crop;
    make.hidden = !!crop;
    undo.disabled = !history.length;
    if (!crop) return;
    const display = getDisplayUnits();
    unit.textContent = display === 'ftin' ? '' : unitMark(display); // feet and inches stand in the fields
    on.input.checked = crop.on;
    hide.input.checked = crop.hideInside;
    for (const { part, k, input } of numbers) if (typed || input !== document.activeElement) input.value = fmtLen(crop[part][k] * 1000, display);
    if (typed || angle !== document.activeElement) angle.value = `${Math.round(crop.angle * 100) / 100}°`;
  }

  // ---- changing it

  function apply_(next: Crop | null, { push = true, quiet = false } = {}): void {
    const before = crop;
    const made = next && normalizeCrop(next);
    if (push && !sameCrop(before, made)) remember(before);
    crop = made;
    // Worked out from the frame at each call, which is why applying the same box again is enough
    // after the model has moved.
    layer.crop = layerCrop(crop, frame());
    layer.applyCrop();
    draw();
    fill();
    if (!quiet) changed(crop);
  }
  const change = (next: Crop | null, push = true) => apply_(next, { push });
  const remember = (before: Crop | null) => {
    history.push(before);
    // Past 50 steps the oldest is dropped.
    if (history.length > HIST) history.shift();
  };

  /// Bounds of viewer space along the model's axes.
  const inModel = (bounds: Box | null) => {
    // The bounds are taken back through the inverted frame and enclosed again along the model's
    // axes. For a turned model the result can be larger than what it encloses. Null if there are
    // no bounds or the frame cannot be inverted.
    const back = invert(frame());
    return bounds && back ? unionBounds([boundsThrough(back, bounds)]) : null;
  };
  function fitCloud(): void {
    const bounds = inModel(box());
    // Of the old box only `hideInside` is handed on; size and place come from the cloud.
    if (bounds) change(cropAround(bounds, MARGIN, crop?.hideInside));
  }
  function fitSelection(): void {
    const keys = [...viewer.selection];
    // An empty selection and one without bounds both end in the same message and leave the box
    // alone.
    const bounds = keys.length ? inModel(viewer.keyBounds(keys)) : null;
    if (!bounds) return status(t('pc.crop.nosel'), true);
    change(cropAround(bounds, 0.3, crop?.hideInside));
    status(t('pc.crop.fitsel.done', { n: keys.length }), false, true);
  }

  // ---- in the 3D view

  const line = new LineBasicMaterial({ transparent: true, opacity: 0.8 });
  const dots = new Points(new BufferGeometry(), dotMaterial());
  const edges = new LineSegments(new BufferGeometry(), line);
  const group = new Group();
  for (const object of [edges, dots]) object.frustumCulled = false;
  edges.renderOrder = 9;
  dots.renderOrder = 10;
  group.add(edges, dots);
  viewer.scene.add(group);

  /// From the box's own axes into viewer space.
  const outOfBox = (of: Crop) => mul(frame(), invert(intoBox(of))!);
  const places = (of: Crop) => {
    const out = outOfBox(of);
    const half = of.size.map((value) => value / 2);
    const at = (x: number, y: number, z: number) => new Vector3(...apply(out, x * half[0], y * half[1], z * half[2]));
    // The ring passes just outside the corners in plan: for a box of 4 by 3 m the half diagonal is
    // 2.5 and the radius 2.7. It lies at the level of the bottom.
    const radius = Math.hypot(half[0], half[1]) * 1.08;
    const ring = Array.from({ length: RING }, (_, n) => {
      const turn = (n / RING) * 2 * Math.PI;
      return new Vector3(...apply(out, Math.cos(turn) * radius, Math.sin(turn) * radius, -half[2]));
    });
    return { at, ring, faces: FACES.map(({ axis, side }) => at(...([0, 1, 2].map((k) => (k === axis ? side : 0)) as [number, number, number]))) };
  };

  function draw(): void {
    group.visible = editing && !!crop?.on;
    if (group.visible && crop) {
      const { at, ring, faces } = places(crop);
      // The bits of the number choose the sides: 1 for x, 2 for y, 4 for z. Corner 5 is thus at
      // (1, -1, 1).
      const corner = (n: number) => at(n & 1 ? 1 : -1, n & 2 ? 1 : -1, n & 4 ? 1 : -1);
      // Each corner is joined to those that have one more bit set, so no edge comes twice: corner
      // 0 starts three, corner 7 none, twelve in all.
      const box = [0, 1, 2, 3, 4, 5, 6, 7].flatMap((a) => [1, 2, 4].filter((bit) => !(a & bit)).flatMap((bit) => [corner(a), corner(a | bit)]));
      // The old geometry is released before a new one takes its place; three.js does not free its
      // buffers by itself, and this runs with each move of a drag.
      edges.geometry.dispose();
      // The remainder joins the last ring point, 47, back to point 0.
      edges.geometry = new BufferGeometry().setFromPoints([...box, ...ring.flatMap((point, n) => [point, ring[(n + 1) % RING]])]);
      const shown = [...faces, ring[0]];
      dots.geometry.dispose();
      dots.geometry = new BufferGeometry().setFromPoints(shown);
      dots.geometry.setAttribute('dotSize', new BufferAttribute(Float32Array.from(shown, () => 12 * devicePixelRatio), 1));
      line.color.copy(viewer.colors.pick);
      dots.material.color.copy(viewer.colors.pick);
    }
    // Also drawn when the group was just hidden, or the grips would stay in the picture.
    viewer.render();
  }

  // Face grips go before the ring where both are in reach. The ring is measured at its 48 points,
  // not along the lines between them. A point that cannot be projected counts as infinitely far
  // away.
  function gripAt(x: number, y: number, reach: number): Grip | null {
    if (!group.visible || !crop) return null;
    const { ring, faces } = places(crop);
    const away = (point: Vector3) => {
      const seen = viewer.project(point);
      return seen ? Math.hypot(seen.x - x, seen.y - y) : Infinity;
    };
    const nearest = faces.map(away).reduce((best, each, at, all) => (each < all[best] ? at : best), 0);
    if (away(faces[nearest]) <= reach) return FACES[nearest];
    return Math.min(...ring.map(away)) <= reach ? 'ring' : null;
  }

  /// Where the pointer's ray meets the level of the box's bottom, as an angle about its middle in the model's plan.
  function angleAt(x: number, y: number, of: Crop): number | null {
    const middle = apply(frame(), of.center[0], of.center[1], of.center[2] - of.size[2] / 2);
    const point = viewer.planePoint(x, y, middle[1]);
    // Z is negated because the model's plan Y runs along the viewer's negative Z. A point 1 m from
    // the middle towards negative Z gives atan2(1, 0), a quarter turn.
    return point && Math.atan2(-(point.z - middle[2]), point.x - middle[0]);
  }

  const press = (event: PointerEvent) => {
    if (event.button !== 0 || !crop || viewer.measuring || viewer.placing) return;
    const grip = gripAt(event.clientX, event.clientY, event.pointerType === 'touch' ? REACH.touch : REACH.mouse);
    if (!grip) return;
    event.preventDefault();
    // The listener sits in the capture phase, so a press on a grip is stopped before listeners of
    // later phases see it and start something else.
    event.stopImmediatePropagation();
    // Each move is worked out from the box at the press, not from the last one, so rounding and
    // limits do not add up during a drag.
    const start = crop;
    const into = invert(outOfBox(start))!;
    const from = angleAt(event.clientX, event.clientY, start);
    const { canvas, controls } = viewer;
    // The former setting is remembered, because the controls may have been off already and must
    // then stay off.
    const enabled = controls.enabled;
    controls.enabled = false;
    canvas.setPointerCapture(event.pointerId);
    let moved = false;
    const place = (next: PointerEvent): Crop | null => {
      if (grip === 'ring') {
        const to = angleAt(next.clientX, next.clientY, start);
        // Adds the angle swept since the press, turned from radians into degrees: a quarter
        // circle, 1.5708, adds 90. Crossing the jump of `atan2` shifts this by a full 360, which
        // leaves the box in the same position.
        return to === null || from === null ? null : normalizeCrop({ ...start, angle: start.angle + ((to - from) * 180) / Math.PI });
      }
      const { o, d } = viewer.sceneRay(next.clientX, next.clientY);
      // The ray is taken into the box's own axes, where the grip's axis runs through 0. The result
      // is the place on that axis in metres from the middle, or null when the person looks
      // straight along it.
      const s = alongAxis(apply(into, ...o), directionThrough(into, o, d), grip.axis);
      return s === null ? null : moveFace(start, grip.axis, grip.side, s);
    };
    const follow = (next: PointerEvent) => {
      // A second finger on the canvas does not take part in the drag.
      if (next.pointerId !== event.pointerId) return;
      next.stopImmediatePropagation();
      if (next.type === 'pointermove') {
        const made = place(next);
        if (!made || sameCrop(made, crop)) return;
        // The starting box is remembered at the first real move, so a whole drag is one step back
        // and a mere click is none.
        if (!moved) remember(start);
        moved = true;
        return apply_(made, { push: false, quiet: true });
      }
      // Reached on release and on cancel alike: in both cases the box stays where the last move
      // left it, and it is told once.
      for (const name of ['pointermove', 'pointerup', 'pointercancel'] as const) canvas.removeEventListener(name, follow, true);
      controls.enabled = enabled;
      if (moved) changed(crop);
    };
    for (const name of ['pointermove', 'pointerup', 'pointercancel'] as const) canvas.addEventListener(name, follow, true);
  };
  viewer.canvas.addEventListener('pointerdown', press, true);
  fill();

  return {
    element,
    get: () => crop,
    set: (next) => apply_(next, { push: false, quiet: true }),
    edit(now) {
      editing = now;
      // a box round the whole cloud to begin with, which only counts when it is changed
      if (now && !crop) {
        const bounds = inModel(box());
        // Quiet and without history, so merely opening the panel neither stores a box nor leaves a
        // step to go back to.
        if (bounds) apply_((draft = cropAround(bounds, MARGIN)), { push: false, quiet: true });
      } else if (!now && draft && sameCrop(crop, draft)) apply_(null, { push: false, quiet: true });
      else draw();
    },
    refresh: () => apply_(crop, { push: false, quiet: true }),
    dispose() {
      viewer.canvas.removeEventListener('pointerdown', press, true);
      group.removeFromParent();
      for (const object of [edges, dots]) {
        object.geometry.dispose();
        object.material.dispose();
      }
      element.remove();
    },
  };
}

/**
 * Two points are transformed and subtracted, which cancels the matrix's shift and leaves the pure
 * direction. Its length may change with the matrix, which `alongAxis` allows, because the length
 * cancels out there.
 */
const directionThrough = (matrix: Matrix, o: readonly number[], d: readonly number[]): number[] => {
  const from = apply(matrix, o[0], o[1], o[2]);
  const to = apply(matrix, o[0] + d[0], o[1] + d[1], o[2] + d[2]);
  return to.map((value, k) => value - from[k]);
};
