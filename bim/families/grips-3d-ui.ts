/// The grips of a placed element of a family in the 3D view, upwards ones among them. Dragging one shows the edges of the
/// element as it will be.

import { Vector3 } from 'three';
import { h } from '../../shell/look/h';
import { dragHandle, evaluateFamily, inputParams, snap, type Handle, type Value } from '../../engines/family';
import type { HalvynContext } from '../core/state';
import { lenMark } from '../core/units';
import { Ghosts3D } from '../edit/modify/ghosts-3d-ui';
import { apply, mul, rotation, translation, type Matrix } from '../ifc/geometry/math';
import { shift } from '../model/moving/motions';
import type { DrawKit } from '../plan/draw/kit';
import { planSpace, type PlanSpace } from '../plan/plan-space';
import type { BoxGrip } from '../view3d/section/section';
import { onBoxGrip } from '../view3d/section/section-cut';
import { commitDrag, grippedOf, type Gripped } from './grips';
import { edgesOf } from './placing-ui';

/**
 * Gives the one selected element of a family its grips in the 3D view and turns a drag of one into
 * a changed value. `follow` finds the element and the matrix from its own axes to the view, then
 * `show` hands its handles to the viewer as grips. `onGrip` takes the drag from there: it measures
 * the pointer along the handle's axis, tries the new size, shows it as edges with a tag, and
 * writes the last size that worked on release. `on` and `drag` are shared by all of these, and
 * `on` stays put while a drag runs.
 */
export function gripsIn3D(app: HalvynContext, kit: () => DrawKit): void {
  const { ST } = app;
  const { viewer } = ST;
  let on: { element: Gripped; space: PlanSpace; toViewer: Matrix } | null = null; // from the family's own axes
  let drag: { handle: Handle; from: number; values: Record<string, Value>; key: string } | null = null;
  let ghosts: Ghosts3D | null = null;
  const tag = h('div', { class: 'pick-tag', 'aria-hidden': 'true', hidden: true });
  app.stage.view3d.append(tag);

  /// A point of the family in the view.
  const seen = ([x, y, z]: readonly number[]): Vector3 => new Vector3(...apply(on!.toViewer, x, y, z));
  /// How far along a handle's axis the pointer is, in mm from where the handle stands.
  const along = ({ p, axis }: Handle, event: MouseEvent): number | null => {
    // The axis is taken from two points that went through the same matrix, the handle and one 1000
    // mm further along, so the element's turn and place are in it already.
    const from = viewer.toIfc(seen(p));
    const to = viewer.toIfc(seen(p.map((value, i) => value + axis[i] * 1000)));
    const way = new Vector3(to[0] - from[0], to[1] - from[1], to[2] - from[2]).normalize();
    const ray = viewer.rayIfc(event.clientX, event.clientY);
    const d = new Vector3(...ray.d).normalize();
    const w = new Vector3(from[0] - ray.o[0], from[1] - ray.o[1], from[2] - ray.o[2]);
    // The nearest point of the axis to the pointer's ray, both directions being of length 1. With
    // the handle at 0,0,0, its axis along x and a ray going straight down from 0.25,0,5, `slope`
    // is 0, `den` is 1 and `w` is -0.25,0,-5: the result is 0.25 m, so 250 mm.
    const slope = way.dot(d);
    const den = 1 - slope * slope;
    return den < 1e-6 ? null : ((slope * d.dot(w) - way.dot(w)) / den) * 1000; // null when it points at the eye
  };

  const show = () => {
    if (ST.cut?.axis === 'box') return; // its own grips stand there
    // The id is the handle's index, and `onGrip` looks the handle up by that number, so both must
    // use the same list in the same order.
    const grips = on?.element.handles.map(({ p }, i): BoxGrip => ({ id: String(i), kind: 'face', p: viewer.toIfc(seen(p)), faces: [], axes: [] }));
    viewer.setGrips(grips?.length ? grips : null);
  };
  const follow = () => {
    // A change of selection or model during a drag must not swap the element under it; `onGrip`
    // still reads `on` at each step.
    if (drag) return;
    const entry = app.cur();
    const { selectedKeys, writer, kb } = kit();
    // Elements of linked models get no grips, nor does a selection of several.
    const keys = entry && !entry.link && viewer.selection.size === 1 ? selectedKeys() : [];
    const element = keys.length === 1 ? grippedOf(writer(), keys[0] - kb) : null;
    const space = element && planSpace(viewer, entry!, element.at.storey);
    const before = on;
    on = null;
    if (element && space) {
      const { x, y, z, rot } = element.at;
      // Read from the inside out: the element turns about its own origin, moves to its place on
      // the storey, and then goes into the view. Turning after the move would swing it around the
      // storey's origin.
      on = { element, space, toViewer: mul(space.toViewer, mul(translation(x, y, z), rotation([0, 0, 1], (rot * Math.PI) / 180))) };
    }
    ST.hot3d = on && { onGrip };
    // With nothing now and nothing before, the viewer is left alone, so that grips set by others
    // are not cleared.
    if (on || before) show();
  };

  function onGrip(phase: 'start' | 'move' | 'end', grip: number, event: PointerEvent): void {
    if (!on) return;
    const { element, space, toViewer } = on;
    if (phase === 'start') {
      const handle = element.handles[grip];
      // `from` keeps how far from the handle it was grabbed, so the size doesn't jump at the first
      // move.
      drag = handle ? { handle, from: along(handle, event) ?? 0, values: element.values, key: '' } : null;
      return;
    }
    if (!drag) return;
    const { handle, from } = drag;
    const way = along(handle, event);
    if (phase === 'move' && way !== null) {
      const axis = handle.axis.findIndex((value) => value !== 0);
      // Each move starts again from the element's stored values, so steps don't add up. A handle
      // at 1600 with axis 1, grabbed at 12 and now at 212, asks for 1800; at -800 with axis -1,
      // the same way asks for -1000. Shift makes the step 1.
      const result = dragHandle(element.family, element.values, handle, snap(handle.p[axis] + (way - from) * handle.axis[axis], event.shiftKey ? 1 : Math.max(1, kit().round)), element.ctx);
      const ev = result.ok ? evaluateFamily(element.family, result.values, element.ctx) : null;
      // A size that the family refuses leaves the last good one in `drag`, and its edges in view.
      if (!result.ok || !ev?.ok) return;
      Object.assign(drag, { values: result.values, key: result.key });
      (ghosts ??= new Ghosts3D(viewer)).take(edgesOf(ev));
      ghosts.show([shift(0, 0)], { ...space, toViewer });
      const value = Number(result.values[result.key]);
      const param = inputParams(element.family).find(({ key }) => key === result.key);
      tag.hidden = false;
      tag.textContent = `${param?.label || result.key} ${param?.kind === 'length' ? lenMark(value, kit().units) : value}`;
      const { left, top } = app.stage.view3d.getBoundingClientRect();
      tag.style.translate = `${event.clientX - left + 14}px ${event.clientY - top + 16}px`;
    }
    if (phase !== 'end') return;
    const { values, key } = drag;
    // Cleared before the commit, since `follow` does nothing while a drag is set.
    drag = null;
    tag.hidden = true;
    ghosts?.drop();
    // The key is empty if no move gave a valid size, so a mere click writes nothing.
    if (key && values[key] !== element.values[key]) commitDrag(kit(), element, { [key]: values[key] });
  }

  viewer.onGrip ??= (phase, grip, event) => onBoxGrip(app, phase, grip, event);
  app.on('selection', follow);
  app.on('active', follow);
  ST.modelUi!.extend({ tools: [], settled: follow });
  // The element may have been picked before this was set up, and no event would come for it.
  follow();
}
