/// Setting windows into roofs, from the plan of the storey under the roof or the one that it stands in.

import { mix, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { HalvynContext, Picked, SectionContent } from '../core/state';
import { lengthInput, optionField } from '../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { lengthRow } from '../plan/tools/length-row';
import { openingTypeName, ROOF_WINDOW } from '../walls/openings/opening-types';
import { changeRoofWindow, placeRoofWindow, readRoofWindows, removeRoofWindows, roofWindowGeometry, type RoofWindowPlace } from './roof-windows';
import { carryingHere } from './roofs-here-ui';
import { kindRows } from '../walls/tools/kind-rows';
import { usualSizes } from '../walls/tools/usual-sizes';

const [windowIcon] = iconNames('window-maximize');
const LEAST = 300; // mm

/**
 * `size`, `at` and `options` are shared by the handlers below: the fields change `size` in place,
 * `move` keeps the pointer in `at`, and the overlay tries both against the roofs through
 * `roofHover`. A click runs the same test again at its own point, so a spot with no place for the
 * window is refused with the reason.
 */
export function roofWindowTool(kit: () => DrawKit): DrawExtension {
  const size = { width: ROOF_WINDOW.width, height: ROOF_WINDOW.height };
  const follow = usualSizes(size);
  const roofs = carryingHere(kit);
  let at: Point | null = null;
  let options: HTMLElement | null = null;

  /// The roof under a point with the window's place on it, or why it has none.
  const roofHover = (p: Point): { guid: string; place: RoofWindowPlace } | { error: string } => {
    let error = 'roofwin.err.noface';
    for (const placed of roofs()) {
      const place = roofWindowGeometry(placed, { ...size, at: p });
      if (!('error' in place)) return { guid: placed.roof.guid, place };
      // A roof that is just not under the point must not hide a better reason from another one. If
      // one roof has no face there and another gives a narrower error, the narrower one is told,
      // whichever comes first.
      if (place.error !== 'roofwin.err.noface') error = place.error;
    }
    return { error };
  };
  const fill = () => {
    const { t, status, redrawOverlay } = kit();
    options ??= h('div', { class: 'plan-options' });
    const field = (key: keyof typeof size) =>
      optionField(t(`opening.${key}`), lengthInput(size[key], `rw${key}`, (mm) => {
        size[key] = mm;
        redrawOverlay();
      }, { least: LEAST, refused: () => status(t('model.err.length'), true) }));
    // The same element stays in use and only its fields are replaced, so whoever holds it sees the
    // new ones.
    options.replaceChildren(field('width'), field('height'));
    return options;
  };

  return {
    tools: ['roofwindow'],
    face: () => ({ label: openingTypeName(ROOF_WINDOW), icon: windowIcon, options: options ?? fill(), hint: kit().t('roofwin.hint.place') }),
    toolChanged(name) {
      // Forgotten at each change of tool, so no outline shows at an old place before the pointer
      // moves again.
      at = null;
      if (name !== 'roofwindow') return;
      // Comes before `fill`, because the fields take their values from `size` when they are built.
      follow(kit().units);
      fill();
    },
    move(p) {
      at = p;
      kit().redrawOverlay();
    },
    click(p) {
      const { commit, status, t } = kit();
      const found = roofHover(p);
      if ('error' in found) return status(t(found.error), true);
      commit(placeRoofWindow({ roof: found.guid, at: p, ...size }), { label: openingTypeName(ROOF_WINDOW), verb: t('model.verb.placed') });
    },
    /// The windows in the roofs over the storey, dashed, with lines that point down the slope.
    scene(scene) {
      if (kit().S.kind === 'rcp') return;
      const windows = readRoofWindows(kit().writer());
      if (!windows.length) return;
      for (const { id, guid, roof, ...window } of windows) {
        // A window whose roof is not among those of `roofs()` finds no placement and is skipped.
        const placed = roofs().find((each) => each.roof.guid === roof);
        const place = placed && roofWindowGeometry(placed, window);
        if (!place || 'error' in place) continue;
        const { quad } = place;
        // Corners 0 and 1 form the lower side; the thin lines run from the two upper corners to
        // its middle.
        const foot = mix(quad[0], quad[1], 0.5);
        scene.symbols.push({ key: kit().kb + id, guid, poly: quad, dashed: quad.map((p, i) => [...p, ...quad[(i + 1) % 4]]), thin: [quad[2], quad[3]].map((p) => [...p, ...foot]) });
      }
    },
    pick(key) {
      const { kb, writer } = kit();
      // Symbols are keyed `kb` plus id, so taking `kb` off gives the id back; a key of something
      // else finds no window and yields null.
      const window = readRoofWindows(writer()).find(({ id }) => id === key - kb);
      return window ? { kind: 'roof-window', guid: window.guid, label: openingTypeName(ROOF_WINDOW) } : null;
    },
    remove: (items) => removeRoofWindows(items.map(({ guid }) => guid)),
    overlay(overlay) {
      if (kit().S.tool !== 'roofwindow' || !at) return;
      for (const { plan: { eave } } of roofs()) {
        overlay.dashed.push(...eave.map((p, i) => [...p, ...eave[(i + 1) % eave.length]]));
      }
      const found = roofHover(at);
      if ('error' in found) overlay.bad = true;
      else overlay.walls.push(found.place.quad);
    },
  };
}

export function roofWindowSection(app: HalvynContext, kit: () => DrawKit): (picked: Picked) => SectionContent | null {
  const { t } = app;
  return ({ entry, ids, keys, cls }) => {
    if (entry !== app.cur() || ids.length !== 1 || cls !== 'IfcWindow') return null;
    const { commit, writer } = kit();
    // `IfcWindow` covers windows in walls as well, so this lookup decides whether the section
    // applies.
    const window = readRoofWindows(writer()).find(({ id }) => id === ids[0]);
    if (!window) return null;
    const title = openingTypeName(ROOF_WINDOW);
    const change = (changes: Parameters<typeof changeRoofWindow>[1]) => commit(changeRoofWindow(window.guid, changes), { label: title, verb: t('model.verb.changed'), select: keys });
    const length = lengthRow(kit());
    const sizes = (['width', 'height'] as const).map((key) => length(`opening.${key}`, window[key], (mm) => change({ [key]: mm }), LEAST));
    // Each edit sends only the detail that changed, under its own key, not the whole of `detail`.
    const kinds = kindRows(ROOF_WINDOW, window.detail, { t, length, refused: (why) => app.status(why, true), set: (key, value) => change({ detail: { [key]: value } }) });
    return { id: 'Orvane_RoofWindow', title, rows: [...sizes, ...kinds] };
  };
}
