/// Setting windows into roofs, from the plan of the storey under the roof or the one that it stands in.

import type { Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../../app/state';
import { readRoofs, type PlacedRoof } from '../../building/roofs/roofs';
import { lengthInput, optionField } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { fmtLen, parseLen, unitMark } from '../../plan/units/lengths';
import { openingTypeName, ROOF_WINDOW } from '../openings/opening-types';
import { changeRoofWindow, placeRoofWindow, readRoofWindows, roofsOf, roofWindowGeometry, type RoofWindowPlace } from '../openings/roof-windows';

const [windowIcon] = iconNames('window-maximize');

/**
 * The roofs are read once and kept until the tool changes or the plan is refreshed, because the
 * overlay asks for them at each redraw. The size outlives both, so the next window starts with the
 * last one typed.
 */
export function roofWindowTool(kit: () => DrawKit): DrawExtension {
  const size = { width: ROOF_WINDOW.width, height: ROOF_WINDOW.height };
  let roofs: { guid: string; placed: PlacedRoof }[] | null = null;
  let at: Point | null = null;
  let options: HTMLElement | null = null;

  const find = (): { guid: string; placed: PlacedRoof }[] => {
    if (!roofs) {
      const { writer, S } = kit();
      const w = writer();
      const of = roofsOf(w);
      // A roof counts when it belongs to the storey in view or when its walls stand on that
      // storey, which lets the same roof be reached from two plans. Roofs without a placed form
      // are left out.
      roofs = readRoofs(w).flatMap(({ guid, storey }) => {
        const placed = of(guid)?.placed;
        return placed && (storey === S.level || placed.wallsLv.id === S.level) ? [{ guid, placed }] : [];
      });
    }
    return roofs;
  };
  /// The roof under a point with the window's place on it, or why it has none.
  const placeAt = (p: Point): { guid: string; place: RoofWindowPlace } | { error: string } => {
    // The first roof that takes the window wins. If none does, a reason other than "noface" is
    // kept, since it comes from a roof that gave a more telling answer than not being under the
    // point.
    let error = 'roofwin.err.noface';
    for (const { guid, placed } of find()) {
      const place = roofWindowGeometry(placed, { ...size, at: p });
      if (!('error' in place)) return { guid, place };
      if (place.error !== 'roofwin.err.noface') error = place.error;
    }
    return { error };
  };
  const fill = () => {
    const { t, status, redrawOverlay } = kit();
    // The element is made once and its fields are replaced, so whoever holds it goes on showing
    // the current ones.
    options ??= h('div', { class: 'plan-options' });
    const field = (key: keyof typeof size) =>
      optionField(t(`opening.${key}`), lengthInput(size[key], `rw${key}`, (mm) => {
        size[key] = mm;
        redrawOverlay();
      }, { least: 100, refused: () => status(t('model.err.length'), true) }));
    options.replaceChildren(field('width'), field('height'));
    return options;
  };

  return {
    tools: ['roofwindow'],
    face: () => ({ label: openingTypeName(ROOF_WINDOW), icon: windowIcon, options: options ?? fill(), hint: kit().t('roofwin.hint.place') }),
    toolChanged(name) {
      roofs = null;
      at = null;
      if (name === 'roofwindow') fill();
    },
    refresh: () => void (roofs = null),
    move(p) {
      at = p;
      kit().redrawOverlay();
    },
    click(p) {
      const { commit, status, t } = kit();
      // The place is worked out again from the click itself, so a refused place ends in a message
      // and nothing is committed.
      const found = placeAt(p);
      if ('error' in found) return status(t(found.error), true);
      commit(placeRoofWindow({ roof: found.guid, at: p, ...size }), { label: openingTypeName(ROOF_WINDOW), verb: t('model.verb.placed') });
    },
    overlay(overlay) {
      if (kit().S.tool !== 'roofwindow' || !at) return;
      for (const { placed } of find()) {
        const { eave } = placed.plan;
        // The remainder closes the outline: with four corners, the last one (i = 3) is joined to
        // corner (3 + 1) % 4 = 0.
        overlay.dashed.push(...eave.map((p, i) => [...p, ...eave[(i + 1) % eave.length]]));
      }
      const found = placeAt(at);
      if ('error' in found) overlay.bad = true;
      else overlay.walls.push(found.place.quad);
    },
  };
}

export function roofWindowSection(app: HalvynContext, kit: () => DrawKit): (picked: Picked) => SectionContent | null {
  const { t } = app;
  return ({ entry, ids, keys, cls }) => {
    // The section is for exactly one picked window of the entry that is open now. A window that is
    // not found among the roof windows gets none either, which leaves windows in walls to other
    // sections.
    if (entry !== app.cur() || ids.length !== 1 || cls !== 'IfcWindow') return null;
    const { units, commit, writer } = kit();
    const window = readRoofWindows(writer()).find(({ id }) => id === ids[0]);
    if (!window) return null;
    const title = openingTypeName(ROOF_WINDOW);
    const length = (key: 'width' | 'height'): PropertyRow => ({
      label: t(`opening.${key}`),
      value: fmtLen(window[key], units),
      unit: units === 'ftin' ? '' : unitMark(units),
      edit(text) {
        const mm = parseLen(text, units);
        // Text that is no length gives a number that is not finite. It is refused with a message
        // before any change is committed. A good one changes just the side being edited, as the
        // key is computed.
        if (Number.isFinite(mm)) commit(changeRoofWindow(window.guid, { [key]: mm }), { label: title, verb: t('model.verb.changed'), select: keys });
        else app.status(t('model.err.length'), true);
      },
    });
    return { id: 'Orvane_RoofWindow', title, rows: [length('width'), length('height')] };
  };
}
