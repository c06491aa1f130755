/// Placing doors and windows in walls. The preview shows how the leaf swings and how far the opening stands from
/// what is beside it; a typed length is that distance.

import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { DOOR_TYPES, openingType, openingTypeName, WINDOW_TYPES } from '../../walls/openings/opening-types';
import { openingSymbol } from '../../walls/openings/symbols';
import type { End, Opening } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { lengthInput, optionField, selectInput } from '../draw/fields';
import type { DrawExtension, DrawKit, OverlayRecord } from '../draw/kit';
import { createTypedBox, type TypedBox } from '../draw/typed-box';
import { placeOpening } from '../../walls/openings/opening-ops';
import { lenMark } from '../units/lengths';
import { clearEnds } from './face-ends';
import { atDistance, placeOpeningAt, type OpeningPlace, type OpeningSize } from './opening-place';

/**
 * One record is shared by the option fields, the preview and the placing: they read and change it
 * in place, so a change shows at the next redraw.
 */
export interface OpeningSettings extends OpeningSize {
  typeKey: string;
  hand: End;
}

export const openingSettings = (kind: 'door' | 'window'): OpeningSettings => {
  const { key, width, height, sill } = (kind === 'door' ? DOOR_TYPES : WINDOW_TYPES)[0];
  return { typeKey: key, width, height, sill, hand: 'a' };
};

const icons = { door: iconNames('door')[0], window: iconNames('window')[0] };
/**
 * Counted on the screen and turned into millimetres at the zoom of the moment, so a wall is as
 * easy to catch from afar as from near.
 */
const REACH = 28; // px

/// What stands in the way of an opening on a wall, and where the wall can hold one.
export function placing(kit: DrawKit, p: readonly [number, number], size: OpeningSize, moving?: string): OpeningPlace | null {
  const { pv, S, wallsHere, round } = kit;
  return placeOpeningAt([p[0], p[1]], size, wallsHere, {
    reach: pv.pxToMm(REACH),
    round,
    // An opening that is being moved is left out, or its old place would stand in the way of the
    // new one.
    openings: (wall) => kit.openingsIn(wall).filter(({ guid }) => guid !== moving),
    ends: (wall) => clearEnds(wall, S.outlines.get(wall.guid)),
  });
}

/// Shows an opening where it would go, with its distances to both sides.
export function showPlace(overlay: OverlayRecord, kit: DrawKit, { wall, offset, face, ok, span }: OpeningPlace, opening: Pick<Opening, 'kind' | 'typeKey' | 'width' | 'height' | 'sill' | 'hand' | 'detail'>): void {
  // The outline goes with the walls and the rest of the symbol with the symbols. The cast is
  // needed because the preview has no complete element behind it yet.
  const { poly, ...symbol } = openingSymbol({ ...opening, offset, face } as Opening, wall);
  // `||=` keeps a warning that something else has already put on the overlay.
  overlay.bad ||= !ok;
  overlay.walls.push(poly);
  overlay.symbols.push({ key: '', ...symbol });
  // on the side that the leaf leaves free
  const side = face === 'left' ? -1 : 1;
  const g = wallGeom(wall);
  const at = (s: number) => g.at(s, (side * wall.t) / 2);
  // The free stretches before and after the opening. With a span of 0 to 3000, an offset of 1000
  // and a width of 900 they are 0 to 1000 and 1900 to 3000. A stretch of 12 px or less gets no
  // dimension: at a scale of 0.01 the second is 11 and is left out.
  for (const [from, to] of [[span[0], offset], [offset + opening.width, span[1]]]) {
    if ((to - from) * kit.pv.scale > 12) overlay.dims.push({ a: at(from), b: at(to), text: lenMark(to - from, kit.units), offPx: side * 16 });
  }
}

export function openingTool(kit: () => DrawKit, kind: 'door' | 'window', settings: OpeningSettings): DrawExtension {
  // Where the opening would go as the pointer stands; null when no wall can take it there. The
  // hint, the typed distance and the preview all depend on it.
  let place: OpeningPlace | null = null;
  let options: HTMLElement | null = null;
  let typed: TypedBox | null = null;

  // Made when somebody first types, then used again; until then `typed` is null, hence the `?.`
  // elsewhere.
  const box = () =>
    (typed ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.distance'),
      angleLabel: '',
      changed: () => kit().redrawOverlay(),
      accept(point) {
        // Only a plain length makes sense along a wall; places and angles are refused, and so is a
        // length when no wall is caught.
        if (!place || point?.kind !== 'len') {
          kit().status(kit().t('model.err.length'), true);
          return false;
        }
        // Wall and face stay those that the pointer caught; the typed length changes just the
        // offset.
        return put({ ...place, offset: atDistance(place, settings.width, point.len) });
      },
    }));

  // Clicks and typed distances both end here. True means that the operation was committed.
  const put = ({ wall, offset, face, ok }: OpeningPlace): boolean => {
    const { commit, status, t } = kit();
    if (!ok) {
      status(t('model.err.nofit'), true);
      return false;
    }
    const { typeKey, width, height, sill, hand } = settings;
    const label = openingTypeName({ key: typeKey });
    // A door is written with sill 0 whatever the settings hold, as its options show no field for
    // the sill.
    return !!commit(placeOpening({ wall: wall.guid, typeKey, offset, width, height, sill: kind === 'door' ? 0 : sill, hand, face }), { label, verb: t('model.verb.placed') });
  };

  // Builds the fields anew but keeps the element around them, so whoever holds that element from
  // `face` sees the new fields.
  const fill = () => {
    const { t } = kit();
    options ??= h('div', { class: 'plan-options' });
    const refused = () => kit().status(t('model.err.length'), true);
    const size = (name: 'width' | 'height' | 'sill') =>
      optionField(t(`opening.${name}`), lengthInput(settings[name], `op${name}`, (mm) => {
        settings[name] = mm;
        kit().redrawOverlay();
      }, { zero: name === 'sill', least: 50, refused }));
    const choose = (key: string) => {
      const type = openingType(key);
      // A type brings its own sizes, which replace those typed before; the hand stays. The fields
      // are then built again, as they show the values they were made with.
      if (type) Object.assign(settings, { typeKey: key, width: type.width, height: type.height, sill: type.sill });
      fill();
      kit().redrawOverlay();
    };
    const types = (kind === 'door' ? DOOR_TYPES : WINDOW_TYPES).map((type) => [type.key, openingTypeName(type)] as const);
    options.replaceChildren(optionField(t('opening.type'), selectInput(types, settings.typeKey, 'optype', choose)), size('width'), size('height'), ...(kind === 'window' ? [size('sill')] : []));
    return options;
  };

  return {
    tools: [kind],
    face: () => ({ label: kit().t(kind), icon: icons[kind], options: options ?? fill(), hint: kit().t(place ? `${kind}.hint.place` : 'opening.hint.wall') }),
    toolChanged(name) {
      if (name === kind) fill();
      else typed?.hide();
      // Dropped with every change of tool, so no place from an earlier use is previewed before the
      // pointer moves again.
      place = null;
    },
    move(p) {
      const had = !!place;
      place = placing(kit(), p, settings);
      // The hint says something else with a wall than without one, so the face is renewed just
      // when that changes and not at every move.
      if (had !== !!place) kit().faceChanged();
      if (!place) typed?.hide();
      kit().redrawOverlay();
    },
    click(p) {
      // Worked out again with the settings of now, which may have changed since the last move.
      place = placing(kit(), p, settings);
      if (place) put(place);
    },
    typed(character) {
      if (!place) return false;
      box().start(character);
      return true;
    },
    key(_, key) {
      if (key !== ' ') return false;
      settings.hand = settings.hand === 'a' ? 'b' : 'a';
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== kind || !place) return;
      // Null also while the box holds no length yet; the preview then stays at the pointer's
      // place.
      const length = typed?.typing ? typed.length : null;
      const shown = length === null ? place : { ...place, offset: atDistance(place, settings.width, length) };
      showPlace(overlay, kit(), shown, { ...settings, kind, detail: null });
      if (typed?.typing) typed.show(kit().pv.toScreen(wallGeom(shown.wall).at(shown.offset + settings.width / 2)), 0, null);
    },
  };
}
