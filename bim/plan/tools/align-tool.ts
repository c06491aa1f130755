/// Align: a face or the centre line of a wall is brought onto that of another wall, or onto a grid line.

import { cross, distance, dot, left, sub, unit, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { squareMove } from '../../walls/square';
import type { Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { changeWallsBy } from '../../walls/wall-ops';
import type { DrawExtension, DrawKit } from '../draw/kit';
import { wallAt } from './opening-place';

export interface Line {
  p: Point;
  u: Point; // unit vector
}

const [alignIcon] = iconNames('align-box-left-middle');
const PAD = 10; // px
const PARALLEL = Math.sin((0.5 * Math.PI) / 180);
const STILL = 0.01; // mm

/// The line of a wall that a click means: its axis when it is near that, else the face on the click's side.
export function lineOfClick(wall: Wall, click: Point): Line {
  const { off } = wallGeom(wall).param(click);
  const by = Math.abs(off) <= wall.t / 6 ? 0 : (Math.sign(off) * wall.t) / 2;
  return { p: wallGeom(wall).at(0, by), u: wallGeom(wall).tan(0) };
}

/// How far a line moves to its left to lie on another one; null when they are not parallel.
export function alignDistance(line: Line, onto: Line): number | null {
  return Math.abs(cross(line.u, onto.u)) > PARALLEL ? null : dot(sub(onto.p, line.p), left(line.u));
}

export function alignTool(kit: () => DrawKit): DrawExtension {
  let reference: Line | null = null;
  let hovered: Line | null = null;

  const wallUnder = (p: Point) => {
    const { wallsHere, pv } = kit();
    return wallAt(p, wallsHere.filter(({ bulge }) => !bulge), pv.pxToMm(PAD))?.wall ?? null;
  };
  const refAt = (p: Point): Line | null => {
    const wall = wallUnder(p);
    if (wall) return lineOfClick(wall, p);
    const grid = kit().snapCtx().lines.find(({ a, b, grid: isGrid }) => {
      const u = unit(sub(b, a));
      return isGrid && u && Math.abs(cross(u, sub(p, a))) <= kit().pv.pxToMm(PAD);
    });
    return grid ? { p: grid.a, u: unit(sub(grid.b, grid.a))! } : null;
  };
  const reset = () => {
    reference = hovered = null;
    kit().faceChanged();
  };

  return {
    tools: ['walign'],
    face: () => ({ label: kit().t('walls.tool.align'), icon: alignIcon, hint: kit().t(reference ? 'walls.hint.align2' : 'walls.hint.align') }),
    toolChanged() {
      reference = hovered = null;
    },
    move(p) {
      hovered = refAt(p);
      kit().redrawOverlay();
    },
    click(p) {
      const { commit, status, t } = kit();
      if (!reference) {
        reference = refAt(p);
        return kit().faceChanged();
      }
      const wall = wallUnder(p);
      if (!wall) return;
      const by = alignDistance(lineOfClick(wall, p), reference);
      if (by === null) return status(t('walls.err.notparallel'), true);
      if (Math.abs(by) <= STILL) status(t('walls.aligned.already'));
      else commit(changeWallsBy(wall.guid, (walls) => squareMove(walls, wall.guid, by)), { label: t('walls.tool.align'), verb: t('walls.verb.aligned') });
      reset();
    },
    escape() {
      if (!reference) return false;
      reset();
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== 'walign') return;
      const { pv } = kit();
      const view = pv.shown();
      const far = distance([view.x0, view.y0], [view.x1, view.y1]) * 2;
      const whole = ({ p, u }: Line) => [p[0] - u[0] * far, p[1] - u[1] * far, p[0] + u[0] * far, p[1] + u[1] * far];
      if (reference) overlay.lines.push(whole(reference));
      if (hovered) overlay.dashed.push(whole(hovered));
    },
  };
}
