/// How walls meet, by hand. At a marked corner a click goes on to the next way: from the mitre to one wall running
/// through, then the other; where walls cross, the other one runs through. The second tool lets ends of walls go, so
/// that they form no corner, and joins them again.

import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { joinPlaces, nextStyle, otherThrough, wallEndAt, type JoinPlace } from '../joins';
import { changeWall, setJoinStyle } from '../wall-ops';

/**
 * Two tools that change how walls meet. Each finds its target near the pointer on a move and keeps
 * it as hot for the overlay, then looks it up again on the click, so a commit goes by the click's
 * own place and the walls as they are now. The reach is set in pixels and turned into mm at the
 * current zoom, so picking feels the same at any scale.
 */
const icons = { corners: iconNames('border-corner-square')[0], ends: iconNames('unlink')[0] };
const REACH = 14; // px
const MARK = 5; // px, half a cross

export function cornerTool(kit: () => DrawKit): DrawExtension {
  let hot: JoinPlace | null = null;
  let over: Point | null = null; // where the pointer was last
  // Gives the nearest join within reach, or null. Of two at the same distance the earlier in the
  // list stays.
  const at = (p: Point): JoinPlace | null => {
    const reach = kit().pv.pxToMm(REACH);
    return joinPlaces(kit().wallsHere)
      .filter((place) => distance(place.at, p) <= reach)
      .reduce<JoinPlace | null>((best, place) => (best && distance(best.at, p) <= distance(place.at, p) ? best : place), null);
  };
  const says = ({ kind, can, style }: JoinPlace): string => {
    if (can === 'style') return `walls.join.${style}`;
    return kind === 'X' ? 'walls.join.cross' : kind === 'T' ? 'walls.join.tee' : 'walls.join.fixed';
  };
  return {
    tools: ['wcorner'],
    face: () => ({ label: kit().t('walls.tool.corners'), icon: icons.corners, hint: kit().t('walls.hint.corners') }),
    toolChanged: () => void (hot = over = null),
    // the wall that runs through after a click is marked at once
    refresh: () => void (hot = over && at(over)),
    move(p) {
      over = p;
      hot = at(p);
      kit().redrawOverlay();
    },
    click(p) {
      const { commit, status, t } = kit();
      const place = at(p);
      // The mark belongs to the joins as they were before the commit, so it is dropped until
      // refresh or a move finds the place again.
      hot = null;
      if (!place) return status(t('walls.err.nojoin'), true);
      // Joins that take a style step to the next one, others that can change swap the wall that
      // runs through, and the rest have no choice and get a status text instead.
      const choice = place.can === 'style' ? nextStyle(place) : place.can ? otherThrough(place) : null;
      if (choice) commit(setJoinStyle(place.key, choice), { label: t('walls.corner'), verb: t('model.verb.changed') });
      else status(t(place.kind === 'T' ? 'walls.err.tjoin' : 'walls.err.nostyle'), true);
    },
    overlay(overlay) {
      const { S, t, wallsHere } = kit();
      if (S.tool !== 'wcorner') return;
      // Grips show only joins that can be changed, but a fixed one under the pointer still gets
      // its text below.
      overlay.grips.push(...joinPlaces(wallsHere).filter(({ can }) => can).map(({ at: p, key }) => ({ p, hot: key === hot?.key })));
      if (!hot) return;
      overlay.hud = { p: hot.at, text: t(says(hot)) };
      const outline = hot.through ? S.outlines.get(hot.through) : undefined;
      // The remainder closes the outline: with four points, the last line runs from point 3 back
      // to point 0.
      outline?.forEach((p, i) => overlay.dashed.push([...p, ...outline[(i + 1) % outline.length]]));
    },
  };
}

export function freeEndsTool(kit: () => DrawKit): DrawExtension {
  let hot: ReturnType<typeof wallEndAt> = null;
  // Walls marked as foreign are left out first, so their ends can't be picked for a change.
  const at = (p: Point) => wallEndAt(kit().wallsHere.filter(({ foreign }) => !foreign), p, kit().pv.pxToMm(REACH));
  const cross = (overlay: OverlayRecord, [x, y]: Point) => {
    const r = kit().pv.pxToMm(MARK);
    overlay.lines.push([x - r, y - r, x + r, y + r], [x - r, y + r, x + r, y - r]);
  };
  return {
    tools: ['wdisjoin'],
    face: () => ({ label: kit().t('walls.tool.ends'), icon: icons.ends, hint: kit().t('walls.hint.ends') }),
    toolChanged: () => void (hot = null),
    move(p) {
      hot = at(p);
      kit().redrawOverlay();
    },
    click(p) {
      const { commit, status, t } = kit();
      const end = at(p);
      hot = null;
      if (!end) return status(t('walls.err.noend'), true);
      const label = t(end.off ? 'walls.tool.allowjoin' : 'walls.tool.disjoin');
      // The value off is true for an end that is kept from joining. Writing it as joinAllowed
      // flips the state: off true becomes allowed true, and the next click turns it back.
      const done = commit(changeWall(end.guid, { joinAllowed: { [end.end]: end.off } }), { label, verb: t('model.verb.changed'), select: [] });
      // The end was read before the commit, so off true here means that the end may now join
      // again.
      if (done) status(t(end.off ? 'walls.join.allowed' : 'walls.join.freed'));
    },
    overlay(overlay) {
      const { S, t, wallsHere } = kit();
      if (S.tool !== 'wdisjoin') return;
      for (const { a, b, joinOff } of wallsHere) {
        if (joinOff?.a) cross(overlay, a);
        if (joinOff?.b) cross(overlay, b);
      }
      if (!hot) return;
      overlay.grips.push({ p: hot.p, hot: true });
      overlay.hud = { p: hot.p, text: t(hot.off ? 'walls.tool.allowjoin' : 'walls.tool.disjoin') };
    },
  };
}
