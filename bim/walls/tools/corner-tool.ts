/// Choosing how walls meet: a click on a marked corner goes on to the next way, from the mitre to one wall running
/// through, then the other. Where walls cross or end on each other, the click changes which one runs through.

import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { joinPlaces, nextStyle, otherThrough, type JoinPlace } from '../joins';
import { setJoinStyle } from '../wall-ops';

const [cornerIcon] = iconNames('border-corner-square');
const REACH = 14; // px

export function cornerTool(kit: () => DrawKit): DrawExtension {
  let hot: JoinPlace | null = null;
  const places = () => joinPlaces(kit().wallsHere).filter(({ can }) => can);
  const at = (p: Point): JoinPlace | null => {
    const reach = kit().pv.pxToMm(REACH);
    return places()
      .filter((place) => distance(place.at, p) <= reach)
      .reduce<JoinPlace | null>((best, place) => (best && distance(best.at, p) <= distance(place.at, p) ? best : place), null);
  };
  return {
    tools: ['wcorner'],
    face: () => ({ label: kit().t('walls.tool.corners'), icon: cornerIcon, hint: kit().t('walls.hint.corners') }),
    toolChanged: () => void (hot = null),
    move(p) {
      hot = at(p);
      kit().redrawOverlay();
    },
    click(p) {
      const { commit, t } = kit();
      const place = at(p);
      const choice = place && (place.can === 'style' ? nextStyle(place) : otherThrough(place));
      if (place && choice) commit(setJoinStyle(place.key, choice), { label: t('walls.corner'), verb: t('model.verb.changed') });
      hot = null;
    },
    overlay(overlay) {
      if (kit().S.tool === 'wcorner') overlay.grips.push(...places().map((place) => ({ p: place.at, hot: place.key === hot?.key })));
    },
  };
}
