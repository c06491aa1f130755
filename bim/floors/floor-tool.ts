/// Laying a floor where walls close a room, or under the whole building. It follows the walls from then on.

import { loopAt, type PlanLoop } from '../../base/loops';
import type { Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { placeFloor } from './place-floor';
import { firstLength } from '../plan/tools/first-lengths';
import { lengthInput, optionField, selectInput } from '../plan/draw/fields';
import type { DrawExtension, DrawKit, OverlayRecord } from '../plan/draw/kit';
import { fmtArea } from '../core/units';

/**
 * The tool changes this object in place, so whoever passed it in sees the last choices, and the
 * next floor starts with them.
 */
export interface FloorSettings {
  mode: 'room' | 'building';
  kind: 'concrete' | 'wood';
  thickness: number; // mm
  offset: number; // of the top above the storey
}

const [floorIcon] = iconNames('floor');

/**
 * The kit is fetched through a function at every use, so the tool works with the current level and
 * state and not those from when it was made. `at` holds the last pointer position, and everything
 * shown or placed follows from it.
 */
export function floorTool(kit: () => DrawKit, settings: FloorSettings): DrawExtension {
  let options: HTMLElement | null = null;
  let at: Point | null = null;

  // Looks among the building outlines or the rooms for the loop around the pointer. Undefined
  // before the pointer has moved, and also where no loop encloses it.
  const loop = (): PlanLoop | undefined => {
    const loops = at && kit().loopsOf(kit().S.level);
    return loops ? loopAt(settings.mode === 'building' ? loops.outlines : loops.rooms, at!) : undefined;
  };
  // The container is made once and only its fields are replaced, so the element handed out by
  // `face` stays the one on screen.
  const fill = () => {
    const { t, status, units } = kit();
    options ??= h('div', { class: 'plan-options' });
    const refused = () => status(t('model.err.length'), true);
    // The settings must change before the redraw, because `loop` reads the mode from them to pick
    // what is highlighted.
    const set = (change: Partial<FloorSettings>) => {
      Object.assign(settings, change);
      fill();
      kit().redrawOverlay();
    };
    options.replaceChildren(
      optionField(t('floor.under'), selectInput([['room', t('floor.under.room')], ['building', t('floor.under.building')]], settings.mode, 'flmode', (mode) => set({ mode: mode as FloorSettings['mode'] }))),
      optionField(t('floor.kind'), selectInput([['concrete', t('floor.kind.concrete')], ['wood', t('floor.kind.wood')]], settings.kind, 'flkind', (kind) => set({ kind: kind as FloorSettings['kind'] }))),
      optionField(t('floor.thickness'), lengthInput(firstLength(settings, 'thickness', units), 'flthick', (thickness) => set({ thickness }), { refused })),
      optionField(t('floor.offset'), lengthInput(settings.offset, 'floff', (offset) => set({ offset }), { any: true, refused })),
    );
    return options;
  };

  return {
    tools: ['floor'],
    face: () => ({ label: kit().t('floor'), icon: floorIcon, options: options ?? fill(), hint: kit().t('floor.hint') }),
    // Any change of tool forgets the pointer, so no loop from an earlier use lights up before the
    // next move.
    toolChanged(name) {
      if (name === 'floor') fill();
      at = null;
    },
    move(p) {
      at = p;
      kit().redrawOverlay();
    },
    // `at` is set first because `loop` reads it and not `p`. Outside any loop the click ends with
    // a message and nothing is committed.
    click(p) {
      at = p;
      const { level, commit, status, t } = kit();
      if (!loop()) return status(t('floor.err.open'), true);
      if (level) commit(placeFloor({ storey: level.guid, seed: p, ...settings }), { label: t('floor'), verb: t('model.verb.drew') });
    },
    overlay(overlay) {
      const found = kit().S.tool === 'floor' ? loop() : undefined;
      if (!found) return;
      showLoop(overlay, found);
      overlay.hud = { p: at!, text: fmtArea(found.area, kit().units) };
    },
  };
}

/**
 * A hole becomes single segments of four numbers. The modulo joins the last corner to the first:
 * corners A, B and C give AB, BC and CA.
 */
export function showLoop(overlay: OverlayRecord, { poly, holes }: Pick<PlanLoop, 'poly' | 'holes'>): void {
  overlay.walls.push(poly);
  for (const hole of holes) overlay.lines.push(...hole.map((p, i) => [...p, ...hole[(i + 1) % hole.length]]));
}
