/// Placing doors and windows in walls. The preview shows how the leaf swings and how far the opening stands from
/// what is beside it; a typed length is that distance.

import { boxOf, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { DOOR_TYPES, openingType, openingTypeName, WINDOW_TYPES } from '../openings/opening-types';
import { openingSymbol } from '../openings/symbols';
import type { End, Opening } from '../wall';
import { wallGeom } from '../wall-geometry';
import { lengthInput, optionField, selectInput } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import { placeLibraryOpening, placeOpening } from '../openings/opening-ops';
import { fmtLen, isMetric, lenMark, type DisplayUnit } from '../../core/units';
import { clearEnds } from './face-ends';
import { baseTypeOf, held, placeFree, wallFamilies, type HeldItem, type LibraryEntry } from './library-openings';
import { atDistance, placeOpeningAt, type OpeningPlace, type OpeningSize } from './opening-place';

/**
 * One such object is shared by the option fields, the preview and the placing. It is changed in
 * place and never swapped for another, so all of them see the same values.
 */
export interface OpeningSettings extends OpeningSize {
  typeKey: string;
  hand: End;
  lib?: HeldItem; // an item of the library, in place of a type
}

/**
 * Starts with the first type of the kind, at its size in mm. The tool fits that size to the
 * person's units when it is turned on.
 */
export const openingSettings = (kind: 'door' | 'window'): OpeningSettings => {
  const { key, width, height, sill } = (kind === 'door' ? DOOR_TYPES : WINDOW_TYPES)[0];
  return { typeKey: key, width, height, sill, hand: 'a' };
};

/// The size that a type begins with: round in the person's own units.
export function startSize({ width, height, sill }: OpeningSize, units: DisplayUnit): OpeningSize {
  // A width of 900 mm is 17.7 steps of 50.8, so it becomes 18 steps, or 914.4 mm, which is 3 feet.
  // A sill of 0 stays 0.
  const round = (mm: number) => (isMetric(units) ? mm : Math.round(mm / TWO_INCHES) * TWO_INCHES);
  return { width: round(width), height: round(height), sill: round(sill) };
}
const TWO_INCHES = 50.8; // mm
/**
 * Exact comparison works here because an untouched size comes from the very same rounding.
 */
const sameSize = (a: OpeningSize, b: OpeningSize) => a.width === b.width && a.height === b.height && a.sill === b.sill;

const icons = { door: iconNames('door')[0], window: iconNames('window')[0] };
const REACH = 28; // px

/// What stands in the way of an opening on a wall, and where the wall can hold one.
export function placing(kit: DrawKit, p: readonly [number, number], size: OpeningSize, moving?: string): OpeningPlace | null {
  const { pv, S, wallsHere, round } = kit;
  // The reach is set in pixels and turned into mm, so a wall is caught from the same distance on
  // the screen at every zoom.
  return placeOpeningAt([p[0], p[1]], size, wallsHere, {
    reach: pv.pxToMm(REACH),
    round,
    // An opening that is being moved must not count as an obstacle, or it would cut the free
    // stretch at its own old place.
    openings: (wall) => kit.openingsIn(wall).filter(({ guid }) => guid !== moving),
    ends: (wall) => clearEnds(wall, S.outlines.get(wall.guid)),
  });
}

/// Shows an opening where it would go, with its distances to both sides.
export function showPlace(overlay: OverlayRecord, kit: DrawKit, { wall, offset, face, ok, span }: OpeningPlace, opening: Pick<Opening, 'kind' | 'typeKey' | 'width' | 'height' | 'sill' | 'hand' | 'detail'>): void {
  const { poly, ...symbol } = openingSymbol({ ...opening, offset, face } as Opening, wall);
  // Keeps a `true` that was set before, so one opening that doesn't fit marks the overlay even if
  // later ones do.
  overlay.bad ||= !ok;
  overlay.walls.push(poly);
  overlay.symbols.push({ key: '', ...symbol });
  // on the side that the leaf leaves free
  const side = face === 'left' ? -1 : 1;
  const g = wallGeom(wall);
  const at = (s: number) => g.at(s, (side * wall.t) / 2);
  // Two distances: from the start of the free stretch to the opening, and from the opening to its
  // end. With a stretch from 0 to 4000, an offset of 1000 and a width of 900 they are 1000 and
  // 2100.
  for (const [from, to] of [[span[0], offset], [offset + opening.width, span[1]]]) {
    // A gap of 12 pixels or less gets no dimension. Since this goes by the scale, zooming in can
    // bring it out.
    if ((to - from) * kit.pv.scale > 12) overlay.dims.push({ a: at(from), b: at(to), text: lenMark(to - from, kit.units), offPx: side * 16 });
  }
}

/**
 * These two keys stand in the list of types without being types: the item now held, and choosing a
 * file. `choose` has to deal with them before it looks a key up.
 */
const HELD = '__lib';
const FILE = '__file';

/// `pickItem` lets the person choose an item file.
export function openingTool(kit: () => DrawKit, kind: 'door' | 'window', settings: OpeningSettings, pickItem: () => Promise<LibraryEntry | null>): DrawExtension {
  // The last pointer position is kept because `overlay` is given none, and needs it to draw a
  // library item that is away from any wall.
  let pointer: Point | null = null;
  // The place under the pointer, or null when no wall is in reach. The typed length, the hint and
  // the preview all start from it, so it is cleared when the tool changes.
  let place: OpeningPlace | null = null;
  let options: HTMLElement | null = null;
  let typed: TypedBox | null = null;

  // The box is made at first use and then kept. `typed` stays null until then, which is why other
  // places ask for it with `?.`.
  const box = () =>
    (typed ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.distance'),
      angleLabel: '',
      changed: () => kit().redrawOverlay(),
      accept(point) {
        // Only a plain length can be used, and only while there is a place to measure from.
        // Returning false tells the box that the entry was not taken.
        if (!place || point?.kind !== 'len') {
          kit().status(kit().t('model.err.length'), true);
          return false;
        }
        return put({ ...place, offset: atDistance(place, settings.width, point.len) });
      },
    }));

  // Gives true only if the commit went through. `accept` hands this on to the typed box.
  const put = ({ wall, offset, face, ok }: OpeningPlace): boolean => {
    const { commit, status, t } = kit();
    if (!ok) {
      status(t('model.err.nofit'), true);
      return false;
    }
    const { typeKey, width, height, sill, hand, lib } = settings;
    const label = lib?.item.name ?? openingTypeName({ key: typeKey });
    // A door always gets a sill of 0, whatever the settings hold.
    const spec = { wall: wall.guid, typeKey, offset, width, height, sill: kind === 'door' ? 0 : sill, hand, face };
    // A held item may bring its own way of placing. If it has none, or that gives nothing,
    // `placeLibraryOpening` makes the operation.
    return !!commit(lib ? (lib.place?.(spec) ?? placeLibraryOpening(lib.item, spec, lib.opts)) : placeOpening(spec), { label, verb: t('model.verb.placed') });
  };
  /// A library item away from any wall.
  const putFree = (lib: HeldItem, p: Point) => {
    const { commit, status, storeyMatrix, level, S, t } = kit();
    const matrix = storeyMatrix(S.level);
    const { name } = lib.item;
    // Without a storey matrix or a level nothing is placed, and the message appears only after a
    // commit that went through.
    if (matrix && level && commit(placeFree(lib, level.guid, matrix, p, kind === 'door' ? 0 : settings.sill), { label: name, verb: t('model.verb.placed') })) status(t('model.lib.free', { name }));
  };

  const hold = (entry: LibraryEntry): boolean => {
    // False means that the item is not for this tool. An item of the right kind that can't be held
    // still gives true below, because the person has been told.
    if (entry.item.kind !== kind) return false;
    const { status, t, units, setTool } = kit();
    const lib = held(entry);
    if (!lib) {
      status(t('model.err.libopening', { name: entry.item.name }), true);
      return true;
    }
    const { width, height } = lib.frame;
    // The settings come before `setTool`, since `toolChanged` looks at `settings.lib` to leave the
    // size of a held item alone. Only a window whose item names a type takes a new sill; otherwise
    // the sill stays as it was.
    Object.assign(settings, { lib, typeKey: lib.typeKey ?? baseTypeOf(kind, lib.frame), width, height, hand: 'a', ...(lib.typeKey && kind === 'window' && { sill: openingType(lib.typeKey)?.sill ?? settings.sill }) });
    setTool(kind);
    fill();
    status(t('model.lib.start', { name: lib.item.name, size: `${fmtLen(width, units)} × ${lenMark(height, units)}` }));
    return true;
  };
  const chooseFile = async () => {
    const entry = await pickItem();
    if (entry && entry.item.kind !== kind) kit().status(kit().t(`model.lib.no${kind}`, { name: entry.item.name }), true);
    else if (entry) hold(entry);
    // Runs even when no item was chosen: the select still stands on the file entry, and filling
    // again puts it back on what is in use.
    fill();
  };

  const fill = () => {
    const { t } = kit();
    // The element is made once and only its children are replaced, so what `face` has handed out
    // stays the one in use.
    options ??= h('div', { class: 'plan-options' });
    const refused = () => kit().status(t('model.err.length'), true);
    const size = (name: 'width' | 'height' | 'sill') =>
      optionField(t(`opening.${name}`), lengthInput(settings[name], `op${name}`, (mm) => {
        // Width and height each belong to an axis that the item must list in `stretch` to be
        // changed. The sill has an empty axis and skips the check, because it moves the item and
        // doesn't stretch it.
        const axis = { width: 'x', height: 'z', sill: '' }[name];
        if (settings.lib && axis && !settings.lib.stretch.includes(axis)) {
          kit().status(t('model.lib.fixed', { name: settings.lib.item.name }), true);
          // Nothing was stored, so filling again puts the old number back into the field.
          return void fill();
        }
        settings[name] = mm;
        kit().redrawOverlay();
      }, { zero: name === 'sill', least: 50, refused }));
    const choose = (key: string) => {
      // The held item is already in use, so choosing it changes nothing.
      if (key === HELD) return;
      if (key === FILE) return void chooseFile();
      const family = wallFamilies.entry(key);
      // `hold` sets the size and fills the options itself, so the steps below for a plain type are
      // skipped.
      if (family) return void hold(family);
      // The item must go before `fill` runs, or the list would still show it as chosen and keep
      // its limits on the size.
      settings.lib = undefined;
      const type = openingType(key);
      if (type) Object.assign(settings, { typeKey: key, ...startSize(type, kit().units) });
      fill();
      kit().redrawOverlay();
    };
    const { lib } = settings;
    // The held item comes first under its own key. A family with the same name is left out further
    // down, so that it isn't listed twice.
    const types: [string, string][] = [
      ...(lib ? [[HELD, lib.item.name] as [string, string]] : []),
      ...(kind === 'door' ? DOOR_TYPES : WINDOW_TYPES).map((type): [string, string] => [type.key, openingTypeName(type)]),
      ...wallFamilies.list(kind).filter(([, name]) => name !== lib?.item.name).map(([key, name]): [string, string] => [key, name]),
      [FILE, t('model.lib.file')],
    ];
    options.replaceChildren(optionField(t('opening.type'), selectInput(types, lib ? HELD : settings.typeKey, 'optype', choose)), size('width'), size('height'), ...(kind === 'window' ? [size('sill')] : []));
    return options;
  };

  return {
    tools: [kind],
    face: () => ({ label: kit().t(kind), icon: icons[kind], options: options ?? fill(), hint: kit().t(place ? `${kind}.hint.place` : settings.lib ? 'opening.hint.free' : 'opening.hint.wall') }),
    placeLibrary: (entry: unknown) => hold(entry as LibraryEntry),
    toolChanged(name) {
      if (name === kind) {
        // a size that nobody changed follows the units
        const type = settings.lib ? null : openingType(settings.typeKey);
        // The size is compared with the start size in both unit systems, as either may have been
        // set before. An untouched door of 900 mm turns into 914.4 in feet and back into 900,
        // while a typed 1000 stays.
        if (type && [startSize(type, 'mm'), startSize(type, 'ftin')].some((size) => sameSize(size, settings))) Object.assign(settings, startSize(type, kit().units));
        fill();
      }
      else typed?.hide();
      place = null;
    },
    move(p) {
      pointer = p;
      const had = !!place;
      place = placing(kit(), p, settings);
      // The hint depends only on whether there is a place, so the options bar is told when that
      // changes and not at each move.
      if (had !== !!place) kit().faceChanged();
      if (!place) typed?.hide();
      kit().redrawOverlay();
    },
    click(p) {
      // Worked out again for the clicked point, as the size may have changed since the last move.
      place = placing(kit(), p, settings);
      // A place that doesn't fit still goes to `put`, which gives the reason. Away from walls,
      // only a held item without a `place` of its own can be put down.
      if (place) put(place);
      else if (settings.lib && !settings.lib.place) putFree(settings.lib, p);
    },
    typed(character) {
      // Without a place there is nothing to measure from, so the character is left to others.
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
      if (kit().S.tool !== kind) return;
      // Away from walls, a held item shows as a plain rectangle of its width and depth, centred on
      // the pointer.
      if (!place && settings.lib && pointer) {
        const { width, depth } = settings.lib.frame;
        const { x0, y0, x1, y1 } = boxOf([[pointer[0] - width / 2, pointer[1] - depth / 2], [pointer[0] + width / 2, pointer[1] + depth / 2]]);
        overlay.walls.push([[x0, y0], [x1, y0], [x1, y1], [x0, y1]]);
      }
      if (!place) return;
      const length = typed?.typing ? typed.length : null;
      // Uses the same reckoning as `accept`, so what is shown for a typed length is where it will
      // go. While there is no length to read, the preview stays at the pointer's place.
      const shown = length === null ? place : { ...place, offset: atDistance(place, settings.width, length) };
      showPlace(overlay, kit(), shown, { ...settings, kind, detail: null });
      // The box follows the middle of the opening as shown, so it moves along while a length is
      // typed.
      if (typed?.typing) typed.show(kit().pv.toScreen(wallGeom(shown.wall).at(shown.offset + settings.width / 2)), 0, null);
    },
  };
}
