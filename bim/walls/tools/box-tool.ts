/// Box stretch: the wall ends inside a box move together, and the walls between them get longer or shorter.

import { boxOf, direction, distance, mix, mul, sub, unit, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { wordsOf } from '../../core/words-of';
import { boxStretch } from '../reline';
import type { MovePlan } from '../square';
import type { Wall } from '../wall';
import { changeWallsBy } from '../wall-ops';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { previewPlan } from '../plan/wall-preview';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import { lenMark, type TypedPoint } from '../../core/units';

/**
 * Takes two corners of a box and the start of a move; a further click, or an entry typed once the
 * box is closed, gives the displacement. Both ways end in boxGo, which has boxStretch plan the
 * changed walls and commits the plan in one go. The overlay runs the same planFor for the
 * pointer's place, so a stretch that throws is marked as bad before the click. The length of
 * points tells the stage, and boxGo empties it whether the stretch worked or not.
 */
const [boxIcon] = iconNames('resize');

export function boxTool(kit: () => DrawKit): DrawExtension {
  let points: Point[] = []; // two corners of the box, then where the move begins
  let at: Point | null = null;

  /// A length goes the way that the pointer lies, from the first point or, before there is one, from the box.
  const start = (): Point | null => points[2] ?? (points.length === 2 ? mix(points[0], points[1], 0.5) : null);
  const moveOf = (typed: TypedPoint | null): Point | null => {
    const from = start();
    if (!from || !typed) return null;
    if (typed.kind === 'rel' || typed.kind === 'abs') return typed.kind === 'rel' ? [typed.dx, typed.dy] : [typed.x, typed.y];
    // The turn of the view is taken off the typed angle: with a view turned by 30, a typed 90 runs
    // at 60 in the model.
    if (typed.kind === 'polar') return mul(direction(((typed.angle - kit().pv.turn) * Math.PI) / 180), typed.len);
    const way = at ? sub(at, from) : [1, 0];
    // Without a start point the way is measured from the middle of the box and held to its larger
    // axis: a way of [300, 120] becomes [300, 0], so a typed 500 moves by [500, 0]. With a start
    // point the pointer's own way counts, at whatever angle.
    const straight: Point = points.length > 2 ? [way[0], way[1]] : Math.abs(way[0]) > Math.abs(way[1]) ? [way[0], 0] : [0, way[1]];
    return mul(unit(straight) ?? [1, 0], typed.len);
  };
  let typedBox: TypedBox | null = null;
  const box = () =>
    (typedBox ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.length'),
      angleLabel: '',
      changed: () => kit().redrawOverlay(),
      accept(typed) {
        const d = moveOf(typed);
        if (d) boxGo(d);
        else kit().status(kit().t('model.err.length'), true);
        return !!d;
      },
    }));

  const reset = () => {
    points = [];
    kit().faceChanged();
  };
  const planFor = (d: Point, walls: readonly Wall[]): MovePlan => {
    // The third point is left out, as the move may begin outside the box.
    const { x0, y0, x1, y1 } = boxOf(points.slice(0, 2));
    return boxStretch(walls, { minX: x0, minY: y0, maxX: x1, maxY: y1 }, d);
  };
  const boxGo = (d: Point) => {
    const { wallsHere, commit, status, t } = kit();
    let plan: MovePlan;
    try {
      plan = planFor(d, wallsHere);
    } catch (error) {
      status(wordsOf(error), true);
      return reset();
    }
    // The first key shows whether the plan holds a wall at all, and is then the wall that the
    // change is called on. The callback hands back the whole plan, so the walls in it change
    // together.
    const [first] = plan.keys();
    if (!first) {
      status(t('walls.err.boxempty'), true);
      return reset();
    }
    commit(changeWallsBy(first, () => plan), { label: t('walls.tool.box'), verb: t('model.verb.moved') });
    reset();
  };

  return {
    tools: ['wbox'],
    face: () => ({ label: kit().t('walls.tool.box'), icon: boxIcon, hint: kit().t(`plan.box.hint${Math.min(points.length, 3)}`) }),
    toolChanged() {
      typedBox?.hide();
      points = [];
      at = null;
    },
    move(p, event) {
      const [, , from] = points;
      at = from ? kit().snapFrom(p, event, from).p : p;
      kit().redrawOverlay();
    },
    click(p, event) {
      const { snapAt, snapFrom, faceChanged } = kit();
      // The corners are taken as clicked, as they only have to enclose wall ends. The start of the
      // move snaps, and its end snaps in relation to that start.
      if (points.length < 2) points.push(p);
      else if (points.length === 2) points.push(snapAt(p, event).p);
      else return boxGo(sub(snapFrom(p, event, points[2]).p, points[2]));
      faceChanged();
    },
    typed(character) {
      // Typing is turned down until both corners are set, because a length has nowhere to start
      // from before that.
      if (!start()) return false;
      box().show(at ? kit().pv.toScreen(at) : [40, 40], 0, null);
      box().start(character);
      return true;
    },
    escape() {
      if (!points.length) return false;
      reset();
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== 'wbox' || !points.length || !at) return;
      const { x0, y0, x1, y1 } = boxOf([points[0], points[1] ?? at]);
      overlay.dashed.push([x0, y0, x1, y0], [x1, y0, x1, y1], [x1, y1, x0, y1], [x0, y1, x0, y0]);
      const [, , from] = points;
      if (!from || distance(from, at) < 1) return;
      const { wallsHere, units } = kit();
      overlay.lines.push([...from, ...at]);
      overlay.hud = { p: at, text: lenMark(distance(from, at), units) };
      // A throw here only marks the overlay; the points stay, so the pointer can go on to a place
      // that works.
      try {
        previewPlan(overlay, wallsHere, planFor(sub(at, from), wallsHere));
      } catch {
        overlay.bad = true;
      }
    },
  };
}
