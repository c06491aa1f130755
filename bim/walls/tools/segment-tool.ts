/// Taking a piece out of a wall: two clicks on it are the ends of the piece. Doors and windows in it go too.

import { iconNames } from '../../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { wallAt } from './opening-place';
import { lenMark } from '../../core/units';
import { deleteWallSegment } from '../cut-ops';
import { wallGeom } from '../wall-geometry';
import type { Wall } from '../wall';

const [segmentIcon] = iconNames('border-all-split-vertical');
const PAD = 8; // px

interface Cut {
  wall: Wall;
  s: number;
}

export function segmentTool(kit: () => DrawKit): DrawExtension {
  let first: Cut | null = null;
  let hot: Cut | null = null;

  /// The place on the wall under the pointer, or on the one that the first cut is in.
  const cutAt = (p: Parameters<DrawKit['snapAt']>[0], event: MouseEvent): Cut | null => {
    const { wallsHere, pv, snapAt } = kit();
    // After the first click the wall is fixed, so the second cut lands on it even when the pointer
    // is over another wall or over none.
    const wall = first?.wall ?? wallAt(p, wallsHere, pv.pxToMm(PAD))?.wall;
    if (!wall) return null;
    const { s } = wallGeom(wall).param(snapAt(p, event).p);
    // The snapped point may lie beyond the wall's ends, so its place along the wall is held within
    // them: on a wall of 4000, 4200 becomes 4000 and -50 becomes 0.
    return { wall, s: Math.min(Math.max(s, 0), wall.len) };
  };
  const reset = () => {
    first = hot = null;
    kit().faceChanged();
  };

  return {
    tools: ['wsegment'],
    face: () => ({ label: kit().t('walls.tool.segment'), icon: segmentIcon, hint: kit().t(first ? 'walls.hint.segment2' : 'walls.hint.segment') }),
    toolChanged: () => void (first = hot = null),
    move(p, event) {
      hot = cutAt(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      const { commit, status, t, faceChanged } = kit();
      const cut = cutAt(p, event);
      if (!cut) return status(t('model.typed.wall'), true);
      if (!first) {
        first = cut;
        return faceChanged();
      }
      commit(deleteWallSegment(first.wall.guid, first.s, cut.s), { label: t('wall'), verb: t('model.verb.changed'), select: [] });
      reset();
    },
    escape() {
      // False says that there was nothing here to give up, and a first cut that is dropped gives
      // true.
      if (!first) return false;
      reset();
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== 'wsegment' || !hot) return;
      const { wall, s } = hot;
      const g = wallGeom(wall);
      const reach = wall.t / 2 + kit().pv.pxToMm(8);
      const [from, to] = first ? [Math.min(first.s, s), Math.max(first.s, s)] : [s, s];
      // Before the first click both places are the same, and the set keeps the mark from being
      // drawn twice.
      for (const at of new Set([from, to])) overlay.lines.push([...g.at(at, reach), ...g.at(at, -reach)]);
      // On a wall of 5000 with cuts at 3000 and then 1000, the ends are 0, 1000, 3000, 5000. The
      // figures read 1000, 2000, 2000, and the middle one (i = 1), the piece to go, is hot.
      const ends = first ? [0, from, to, wall.len] : [0, s, wall.len];
      for (const [i, end] of ends.slice(1).entries()) {
        // Here i counts from the sliced list, so ends[i] is the end before this one. Pieces of 1
        // mm or less get no figure.
        if (end - ends[i] > 1) overlay.dims.push({ a: g.at(ends[i], wall.t / 2), b: g.at(end, wall.t / 2), text: lenMark(end - ends[i], kit().units), offPx: 16, hot: !!first && i === 1 });
      }
    },
  };
}
