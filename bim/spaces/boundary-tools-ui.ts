/// Drawing the lines that divide rooms where no wall stands, and the boundaries within which areas are measured.
/// A boundary may also be laid on a wall, which it then follows.

import { iconNames } from '../../shell/icons/icon';
import type { Point } from '../../base/plane';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createOptions, fieldsOf } from '../plan/tools/options-ui';
import { lineTool } from '../plan/tools/line-tool-ui';
import { SCHEMES, wallFaceLine, type AreaScheme } from '../walls/loops/bounds';
import { drawBounds } from './room-ops';
import { boundaryWallAt, hasBoundary } from './room-tools';
import type { Spaces } from './rooms-here-ui';

const [separatorIcon, boundaryIcon] = iconNames('separator-vertical', 'line-dashed');
const REACH = 6; // px beyond a wall

/// The area scheme that the area tools work on.
export interface AreaSettings {
  /**
   * Shared by reference: the scheme choice in the boundary tool writes into the caller's object,
   * so every holder of it sees the change.
   */
  scheme: AreaScheme;
}

export const schemeChoices = (t: DrawKit['t']) => SCHEMES.map((scheme) => [scheme, t(`spaces.scheme.${scheme}`)] as const);

export function separatorTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  return lineTool(kit, {
    tool: 'roomsep',
    face: (drawing) => ({ label: t('spaces.separator'), icon: separatorIcon, hint: t(drawing ? 'spaces.hint.line2' : 'spaces.hint.roomsep') }),
    draw(a, b) {
      // Asked for when the line is finished, so it goes to the level current then; with no level
      // nothing is committed and the result is false.
      const { level, commit } = kit();
      return !!level && !!commit(drawBounds({ storey: level.guid, lines: [{ a, b }] }), { label: t('spaces.separator'), verb: t('model.verb.drew') });
    },
  });
}

export function boundaryTool(kit: () => DrawKit, spaces: Spaces, area: AreaSettings): DrawExtension {
  const { t } = kit();
  // Lives as long as this tool object, so a newly made tool starts with drawing by hand.
  const settings: { way: 'draw' | 'centre' | 'face' } = { way: 'draw' };
  const options = createOptions(kit, () => [
    fieldsOf(area).choice('scheme', t('spaces.f.scheme'), schemeChoices(t)),
    fieldsOf(settings).choice('way', t('spaces.f.way'), (['draw', 'centre', 'face'] as const).map((way) => [way, t(`spaces.way.${way}`)])),
  ]);
  // Both ways of working end here with one line per commit. The scheme is read at that moment, so
  // a change of scheme counts from the next line on.
  const commit = (line: Parameters<typeof drawBounds>[0]['lines'][number], verb: string) => {
    const { level } = kit();
    return !!level && !!kit().commit(drawBounds({ storey: level.guid, kind: 'area', scheme: area.scheme, lines: [line] }), { label: t('spaces.areabound'), verb: t(verb) });
  };
  const drawing = lineTool(kit, {
    tool: 'areabound',
    face: (on) => ({ label: t('spaces.areabound'), icon: boundaryIcon, hint: t(settings.way !== 'draw' ? 'spaces.hint.areabound.pick' : on ? 'spaces.hint.line2' : 'spaces.hint.areabound') }),
    options,
    draw: (a, b) => commit({ a, b }, 'model.verb.drew'),
  });

  // The reach is converted at each pick, so it stays 6 px on screen at any zoom.
  const picked = (p: Point) => boundaryWallAt(kit().wallsHere, p, { reach: kit().pv.pxToMm(REACH), onFace: settings.way === 'face' });
  let at: Point | null = null;
  // The line tool's other members stay as they are; the three replaced below hand over to it only
  // while the way is 'draw'.
  return {
    ...drawing,
    move(p, event) {
      // Kept while drawing too, so a switch to picking has a point to preview from.
      at = p;
      if (settings.way === 'draw') drawing.move!(p, event);
      else kit().redrawOverlay();
    },
    click(p, event) {
      if (settings.way === 'draw') return drawing.click!(p, event);
      const { status, wallsHere } = kit();
      const found = picked(p);
      if (!found) return status(t('spaces.areabound.nowall'), true);
      const { wall, face } = found;
      // Asked with scheme, wall and face together, and before the commit, so a second click adds
      // no duplicate.
      if (hasBoundary(spaces().bounds, area.scheme, wall.guid, face)) return status(t('spaces.areabound.have'), true);
      const [a, b] = wallFaceLine(wallsHere, wall, face);
      return void commit({ a, b, wall: wall.guid, face }, 'model.verb.added');
    },
    overlay(overlay) {
      // The last point outlives a change of tool, so without this check its preview could still be
      // drawn.
      if (kit().S.tool !== 'areabound') return;
      if (settings.way === 'draw') return drawing.overlay!(overlay);
      // Picks as a click does, so the line shown is the one a click would add. Before the first
      // move there is no point and nothing shows.
      const found = at && picked(at);
      if (!found) return;
      const [a, b] = wallFaceLine(kit().wallsHere, found.wall, found.face);
      // A line is four numbers in a row: ends [0, 0] and [4000, 0] give [0, 0, 4000, 0].
      overlay.lines.push([...a, ...b]);
      overlay.points.push(a, b);
    },
  };
}
