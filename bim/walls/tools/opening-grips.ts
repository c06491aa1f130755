/// Dragging a picked door or window along its wall, or into another one.

import { distance, type Point } from '../../../base/plane';
import type { Opening, Wall } from '../wall';
import { wallGeom } from '../wall-geometry';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { changeOpenings } from '../openings/opening-ops';
import type { OpeningPlace } from './opening-place';
import { placing, showPlace } from './opening-tool';

/**
 * Lets picked doors and windows be dragged with the select tool. A press on one starts the drag,
 * each move asks placing for a new place and settles the face, and the release commits a single
 * change, so the model stays untouched in between. The drag variable carries the opening, its wall
 * and the latest place through these steps and is emptied on release. The overlay shows that place
 * during a drag and otherwise a grip at the middle of each picked opening.
 */
export function openingGrips(kit: () => DrawKit): DrawExtension {
  let drag: { opening: Opening; wall: Wall; place: OpeningPlace | null } | null = null;

  // With more than 12 keys picked the list is empty, which turns off both the grips and the
  // dragging. Keys are compared as kb followed by the id.
  const picked = (): { opening: Opening; wall: Wall }[] => {
    const { selectedKeys, wallsHere, openingsIn, kb } = kit();
    const keys = new Set(selectedKeys());
    return keys.size > 12 ? [] : wallsHere.flatMap((wall) => openingsIn(wall).flatMap((opening) => (keys.has(kb + opening.id) ? [{ opening, wall }] : [])));
  };
  const middleOf = ({ offset, width }: Opening, wall: Wall): Point => wallGeom(wall).at(offset + width / 2);

  return {
    tools: [],
    down(p) {
      if (kit().S.tool !== 'select') return false;
      // Tested along and across the wall, so it holds for curved walls too. The reach is 6 pixels
      // at any zoom: if that is 30 mm, an opening 900 wide at offset 1000 is hit from 970 to 1930.
      const found = picked().find(({ opening, wall }) => {
        const { s, off } = wallGeom(wall).param(p);
        const reach = kit().pv.pxToMm(6);
        return Math.abs(off) <= wall.t / 2 + reach && s >= opening.offset - reach && s <= opening.offset + opening.width + reach;
      });
      if (!found) return false;
      // The place stays null until the first move, so a mere press changes nothing on release.
      drag = { ...found, place: null };
      return true;
    },
    move(p) {
      if (!drag) return;
      const { opening, wall } = drag;
      // The next two steps correct the face, and their order matters: on its own wall an opening
      // keeps its face whatever the window rule gave. By that rule, a window on the exterior side
      // of its wall goes to the exterior side of the new one, even if that is right instead of
      // left.
      const place = placing(kit(), p, opening, opening.guid);
      // a window looks out of every wall, whichever side the pointer is on
      if (place && opening.kind === 'window') place.face = (opening.face === wall.extSide) === (place.wall.extSide === 'left') ? 'left' : 'right';
      // it keeps its side as long as the pointer stays on the wall
      if (place && place.wall.guid === opening.wallGuid && Math.abs(wallGeom(place.wall).param(p).off) <= place.wall.t) place.face = opening.face;
      // Null when there is no place under the pointer; letting go there leaves the opening where
      // it was.
      drag.place = place;
    },
    // Relies on down having set drag. It is emptied before any return, so that a cancelled or
    // refused drag leaves nothing behind.
    up(_, __, { moved, cancel }) {
      const { opening, place } = drag!;
      drag = null;
      // A movement of up to 4 counts as a click and not as a drag.
      if (cancel || moved <= 4 || !place) return;
      const { commit, status, t, kb } = kit();
      if (!place.ok) return status(t('model.err.nofit'), true);
      const elsewhere = place.wall.guid !== opening.wallGuid;
      // The offset is always passed, the wall and the face only where they differ from what the
      // opening has.
      const changes = { offset: place.offset, ...(elsewhere ? { wall: place.wall.guid } : {}), ...(place.face !== opening.face ? { face: place.face } : {}) };
      commit(changeOpenings([opening.guid], changes), { label: opening.typeName || opening.name, verb: t('model.verb.moved'), select: [kb + opening.id] });
    },
    overlay(overlay) {
      const { S } = kit();
      if (S.tool !== 'select') return;
      if (drag?.place) return showPlace(overlay, kit(), drag.place, drag.opening);
      for (const { opening, wall } of picked()) overlay.grips.push({ p: middleOf(opening, wall), kind: 'side', hot: !!S.last && distance(S.last, middleOf(opening, wall)) < kit().pv.pxToMm(8) });
    },
  };
}
