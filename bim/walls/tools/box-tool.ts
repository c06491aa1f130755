/// Box stretch: the wall ends inside a box move together, and the walls between them get longer or shorter.

import { boxOf, distance, sub, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { wordsOf } from '../../core/words-of';
import { boxStretch } from '../reline';
import type { MovePlan } from '../square';
import type { Wall } from '../wall';
import { changeWallsBy } from '../wall-ops';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { previewPlan } from '../plan/wall-preview';
import { lenMark } from '../../core/units';

const [boxIcon] = iconNames('resize');

export function boxTool(kit: () => DrawKit): DrawExtension {
  let points: Point[] = []; // two corners of the box, then where the move begins
  let at: Point | null = null;

  const reset = () => {
    points = [];
    kit().faceChanged();
  };
  const planFor = (d: Point, walls: readonly Wall[]): MovePlan => {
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
      if (points.length < 2) points.push(p);
      else if (points.length === 2) points.push(snapAt(p, event).p);
      else return boxGo(sub(snapFrom(p, event, points[2]).p, points[2]));
      faceChanged();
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
      try {
        previewPlan(overlay, wallsHere, planFor(sub(at, from), wallsHere));
      } catch {
        overlay.bad = true;
      }
    },
  };
}
