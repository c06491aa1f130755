/// One click in the plan for the point whose map coordinates are known.

import type { Vec3 } from '../../ifc/geometry/math';
import { iconNames } from '../../../shell/icons/icon';
import { createPen } from '../../plan/tools/pen-ui';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { planToFile } from '../coords/marks';

/**
 * Lets a person click one point in the plan and hands it, in file coordinates, to the callback
 * that start was given. The callback waits in one shared variable, which a click, a return to the
 * select tool or a change to some other tool empties.
 */
const TOOL = 'mappoint';
const [markIcon] = iconNames('map-pin');

export interface PointTool extends DrawExtension {
  start(done: (point: Vec3 | null) => void): void;
}

export function pointTool(kit: () => DrawKit): PointTool {
  let waiting: ((point: Vec3 | null) => void) | null = null;
  // The callback is taken out before the tool changes: setting 'select' can bring toolChanged back
  // here with null, which must then find nothing left to answer.
  const finish = (point: Vec3 | null) => {
    const done = waiting;
    waiting = null;
    if (kit().S.tool === TOOL) kit().setTool('select');
    done?.(point);
  };
  const pen = createPen(kit, (p) => {
    const matrix = kit().storeyMatrix(kit().S.level);
    // A level without a matrix answers null, just as giving up does.
    finish(matrix && planToFile(matrix, p));
  });
  return {
    tools: [TOOL],
    start(done) {
      kit().setTool(TOOL);
      waiting = done;
    },
    face: () => ({ label: kit().t('georef.point'), icon: markIcon, hint: kit().t('georef.point.hint') }),
    toolChanged(tool) {
      pen.rest();
      if (tool === 'select') finish(null);
      else if (tool !== TOOL) waiting = null; // the person went on to something else
    },
    move(p, event) {
      if (kit().S.tool !== TOOL) return;
      pen.move(p, event);
      kit().redrawOverlay();
    },
    click: pen.click,
    typed: pen.typed,
    overlay(overlay) {
      if (kit().S.tool === TOOL) pen.overlay(overlay);
    },
  };
}
