/// Pulling a part of a mass's side out, or pushing it in: its two ends along the side, then how far.

import { along, distance, dot, left, mul, nearestOn, segmentDistance, sub, unit, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { IfcEditor } from '../../model/editor';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import { createOptions, fieldsOf } from '../../plan/tools/options-ui';
import { pullBlock, pushRegion, type Prism } from './mass-faces';
import { reshapeOption, solidOf, type MassOption } from './mass-options';
import { toPlan } from './mass-tool-ui';

const [bayIcon] = iconNames('cube-plus');
const REACH = 12; // px

interface Side {
  option: MassOption;
  body: number;
  edge: number;
  a: Point; // on the plan
  u: Point;
  out: Point;
  long: number;
}

export function bayTool(kit: () => DrawKit, masses: () => readonly MassOption[]): DrawExtension {
  const { t } = kit();
  // The heights are in mm above the underside of the body that is picked, and they are read while
  // full is off. A pull outwards heeds them; a push inwards goes over the full height whatever
  // they say.
  const settings = { full: true, from: 0, to: 3200 };
  const options = createOptions(kit, () => {
    const { flag, length } = fieldsOf(settings);
    return [flag('full', t('mass.full')), ...(settings.full ? [] : [length('from', t('mass.from'), 0), length('to', t('mass.to'))])];
  });
  let side: Side | null = null;
  // Its length is also the stage of the tool: with none or one the next click sets an end, with
  // two it sets the distance.
  let ends: number[] = []; // along the side
  let at: Point | null = null;
  let box: TypedBox | null = null;

  // Finds the side nearest to a point on the plan, or null when none is within reach. The outline
  // keeps its order on the way to the plan, so an edge's index there also names the side of the
  // prism.
  const sideAt = (p: Point): Side | null => {
    const reach = kit().pv.pxToMm(REACH);
    const sides = masses().flatMap((option) =>
      solidOf(option).flatMap(({ pts }, body) => {
        const ring = toPlan(kit(), pts);
        return ring.map((a, edge) => ({ option, body, edge, a, b: ring[(edge + 1) % ring.length] }));
      }),
    );
    const near = sides.map((each) => ({ ...each, off: segmentDistance(p, each.a, each.b) })).sort((x, y) => x.off - y.off)[0];
    const u = near && near.off <= reach ? unit(sub(near.b, near.a)) : null;
    // Outlines run anticlockwise, so outside is the right of u, which is its left turned round.
    return u && { ...near, u, out: mul(left(u), -1), long: distance(near.a, near.b) };
  };
  const rounded = (value: number) => Math.round(value / kit().round) * kit().round;
  /// The next number: a place along the side, or how far out.
  const value = (p: Point): number => {
    const { a, u, out, long } = side!;
    const away = sub(p, a);
    const typed = box?.typing ? box.length : null;
    // A typed distance has no direction of its own; the pointer gives it. Typing 500 with the
    // pointer inside the mass makes -500, a push.
    if (ends.length === 2) return typed === null ? rounded(dot(away, out)) : typed * (dot(away, out) < 0 ? -1 : 1);
    // Clamping comes after rounding, so the very corner can be reached off the grid: on a side of
    // 4950 with steps of 100, a pointer near the end gives 5000, then 4950.
    const along2 = Math.min(long, Math.max(0, rounded(dot(away, u))));
    // A typed length counts from the first end towards the pointer: from 1000, typing 600 with the
    // pointer at 700 gives 400.
    return typed === null || !ends.length ? along2 : ends[0] + typed * (along2 < ends[0] ? -1 : 1);
  };
  const shaped = (d: number): Prism[] => {
    const { option, body, edge } = side!;
    const bodies = solidOf(option);
    const prism = bodies[body];
    const region = { u0: Math.min(...ends), u1: Math.max(...ends), ...(settings.full ? {} : { v0: settings.from, v1: settings.to }) };
    const made = d < 0 ? [pushRegion(prism, edge, region, d)] : pullBlock(prism, edge, region, d).bodies;
    // The changed body stays at its index and a new block goes to the end, so the main body
    // remains the first.
    return [...bodies.slice(0, body), made[0], ...bodies.slice(body + 1), ...made.slice(1)];
  };
  const drop = () => {
    const had = !!side;
    side = null;
    ends = [];
    box?.hide();
    return had;
  };
  const step = (p: Point) => {
    const { status, commit, faceChanged, kb } = kit();
    side ??= sideAt(p);
    if (!side) return status(t('mass.noside'), true);
    // The value is read before the box stops, since a typed length counts while the box is typing.
    const next = value(p);
    box?.stop();
    if (ends.length < 2) {
      // A second end within 1 mm of the first is ignored, as a stretch that short would be refused
      // later.
      if (!ends.length || Math.abs(next - ends[0]) > 1) ends.push(next);
      return faceChanged();
    }
    const { option } = side;
    const pull = (editor: IfcEditor) => reshapeOption(option.guid, { bodies: shaped(next) })(editor); // made in there, so that refusals are shown
    // The side and its ends are let go once the change went through. After a refusal they stay, so
    // another distance can be tried at once.
    if (commit(pull, { label: option.option, verb: t('model.verb.changed'), select: [kb + option.id] })) drop();
    return faceChanged();
  };
  const typedBox = () =>
    (box ??= createTypedBox({
      view: kit().pv,
      label: t('plan.typed.length'),
      angleLabel: '',
      changed: () => kit().redrawOverlay(),
      accept(typed) {
        if (typed?.kind !== 'len' || !at) return false;
        step(at);
        return true;
      },
    }));

  return {
    tools: ['massbay'],
    face: () => ({ label: t('mass.bay'), icon: bayIcon, hint: t(['mass.hint.bay', 'mass.hint.bay2', 'mass.hint.bay3'][ends.length]), options: options.element }),
    refresh() {
      drop();
      if (kit().S.tool === 'massbay') options.refresh();
    },
    toolChanged(name) {
      at = null;
      drop();
      if (name === 'massbay') options.refresh();
    },
    move(p) {
      at = p;
      kit().redrawOverlay();
    },
    click: step,
    typed(character) {
      if (!ends.length) return false;
      typedBox().start(character);
      return true;
    },
    escape() {
      const had = drop();
      kit().faceChanged();
      return had;
    },
    overlay(overlay) {
      if (kit().S.tool !== 'massbay' || !at) return;
      const on = side ?? sideAt(at);
      if (!on) return;
      const { a, u, out, long } = on;
      if (!side) {
        overlay.lines.push([...a, ...along(a, u, long)]);
        overlay.points.push(along(a, u, rounded(nearestOn(at, a, along(a, u, long)) * long)));
        return;
      }
      const next = value(at);
      // With one end set, the pointer's place is the second. With two, the pair is already full
      // and next is the distance outwards instead.
      const [from, to] = [...ends, next];
      const [p, q] = [along(a, u, from), along(a, u, to)];
      overlay.points.push(p, q);
      if (ends.length < 2) overlay.lines.push([...p, ...q]);
      else overlay.walls.push([p, q, along(q, out, next), along(p, out, next)]);
      const tip = ends.length < 2 ? q : along(q, out, next);
      typedBox().show(kit().pv.toScreen(tip), Math.abs(ends.length < 2 ? to - from : next), null);
    },
  };
}
