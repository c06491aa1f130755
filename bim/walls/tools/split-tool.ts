/// Splitting a wall in two where it is clicked, at a crossing wall's line when the pointer is near it, or at a
/// typed distance from the nearer end.

import type { Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { splitWall } from '../cut-ops';
import type { Wall } from '../wall';
import { wallGeom } from '../wall-geometry';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { optionField } from '../../plan/draw/fields';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import { lenMark } from '../../core/units';
import { wallAt } from './opening-place';
import { keepWallChoices } from './wall-settings';

const [splitIcon] = iconNames('arrow-bar-both');
const PAD = 8; // px

/**
 * The wall and station under the pointer live in one place variable: move and click fill it,
 * overlay draws from it, and a typed length is resolved against it. The station is a distance
 * along the wall from its start.
 */
export function splitTool(kit: () => DrawKit, settings: { free: boolean }): DrawExtension {
  let place: { wall: Wall; s: number } | null = null;
  let typed: TypedBox | null = null;

  // Built on first use and then kept, so the kit is not asked for before someone types and later
  // keystrokes reach the same box.
  const box = () =>
    (typed ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.distance'),
      angleLabel: '',
      changed: () => kit().redrawOverlay(),
      accept(point) {
        // A length only means something with a wall under the pointer, so the two refusals differ:
        // no usable length, or no wall. The boolean tells the box whether the split went through.
        if (place && point?.kind === 'len') return split(place.wall, stationOf(place, point.len));
        kit().status(kit().t(place ? 'model.err.length' : 'model.typed.wall'), true);
        return false;
      },
    }));
  // A typed length counts from the end nearer to the pointer. On a 5000 mm wall with the pointer
  // at 4000, typing 1200 gives station 3800; with the pointer at 1000 it gives 1200. The exact
  // middle counts from the start.
  const stationOf = ({ wall, s }: { wall: Wall; s: number }, length: number) => (s <= wall.len / 2 ? length : wall.len - length);
  const split = (wall: Wall, s: number): boolean => {
    const { commit, t } = kit();
    return !!commit(splitWall(wall.guid, { s, free: settings.free }), { label: wall.name || t('wall'), verb: t('model.verb.split') });
  };
  const find = (p: Point, event: MouseEvent) => {
    const { wallsHere, pv, snapAt } = kit();
    // The raw pointer picks the wall, and snapping then only decides where along it. Snapping
    // first could land on a crossing wall and pick that one.
    const found = wallAt(p, wallsHere, pv.pxToMm(PAD));
    if (!found) return null;
    const { s } = wallGeom(found.wall).param(snapAt(p, event).p);
    // A snapped point may project beyond either end, so the station is held between 0 and the
    // wall's length.
    return { wall: found.wall, s: Math.min(Math.max(s, 0), found.wall.len) };
  };

  let options: HTMLElement | null = null;
  // Built once, since face may be asked for repeatedly. The tick is written to the shared settings
  // object, which split reads at the moment it commits, and is also kept for later sessions.
  const fill = () => {
    const free = h('input', { type: 'checkbox', checked: settings.free });
    free.addEventListener('change', () => {
      settings.free = free.checked;
      keepWallChoices({ split: free.checked ? 'free' : 'joined' });
    });
    return (options = h('div', { class: 'plan-options' }, optionField(kit().t('walls.split.free'), free)));
  };

  return {
    tools: ['wsplit'],
    face: () => ({ label: kit().t('walls.tool.split'), icon: splitIcon, options: options ?? fill(), hint: kit().t('walls.hint.split') }),
    toolChanged(name) {
      place = null;
      if (name !== 'wsplit') typed?.hide();
    },
    move(p, event) {
      place = find(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      place = find(p, event);
      if (place) split(place.wall, place.s);
      // The place holds the wall as it was before the split; without this reset the overlay would
      // go on drawing marks on it until the next move.
      place = null;
    },
    typed(character) {
      box().start(character);
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== 'wsplit' || !place) return;
      const { wall } = place;
      // While a length is being typed it replaces the pointer's station, so the preview shows
      // where Enter would cut.
      const s = typed?.typing && typed.length !== null ? stationOf(place, typed.length) : place.s;
      const g = wallGeom(wall);
      const reach = wall.t / 2 + kit().pv.pxToMm(8);
      overlay.lines.push([...g.at(s, reach), ...g.at(s, -reach)]);
      for (const [from, to] of [[0, s], [s, wall.len]]) overlay.dims.push({ a: g.at(from, wall.t / 2), b: g.at(to, wall.t / 2), text: lenMark(to - from, kit().units), offPx: 16 });
      if (typed?.typing) typed.show(kit().pv.toScreen(g.at(s)), s, null);
    },
  };
}
