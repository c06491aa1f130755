/// Drawing walls of part height, and what the properties panel says of them.

import { iconNames } from '../../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { lineTool } from '../../plan/tools/line-tool-ui';
import { createOptions, fieldsOf } from '../../plan/tools/options-ui';
import { changeHalfWall, drawHalfWall, HALF_DEFAULTS, readCaps } from './half-walls';

const [halfIcon] = iconNames('half-wall');

/**
 * The returned tool keeps its settings and the current run between strokes in this closure. The
 * text lookup is taken once here, while draw asks the kit again on each call, so that it works on
 * the level, walls and writer of that moment.
 */
export function halfWallTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { ...HALF_DEFAULTS };
  let run = '';
  const options = createOptions(kit, () => {
    const { length, flag } = fieldsOf(settings);
    return [
      length('height', t('plan.height')),
      length('thickness', t('struct.thickness')),
      flag('bounds', t('model.hw.bounds')),
      flag('cap', t('model.hw.cap')),
      ...(settings.cap ? [length('capThickness', t('model.hw.capthickness'), 5), length('capOverhang', t('model.hw.overhang'), 0)] : []),
    ];
  });
  return lineTool(kit, {
    tool: 'halfwall',
    options,
    least: 50,
    face: (drawing) => ({ label: t('model.hw'), icon: halfIcon, hint: t(drawing ? 'model.hw.hint2' : 'model.hw.hint') }),
    draw(a, b) {
      const { level, commit, writer, wallsHere } = kit();
      if (!level) return false;
      // the next one belongs to the same run while it begins where the last one ended
      const last = wallsHere.find(({ guid }) => guid === run);
      // A run is named by its first wall, so it can go on only while that wall is still among the
      // walls here. Some wall of it must also end less than 1 mm from the new start: after an end
      // at [3000, 2000] a start at [3000, 2000.5] goes on, one at [3000, 2001] begins a new run.
      const goesOn = !!last && wallsHere.some(({ half, b: end }) => half?.run === run && Math.hypot(end[0] - a[0], end[1] - a[1]) < 1);
      // The cap's measures go along even when no cap is wanted, so that a wall has them stored
      // when its cap is ticked later.
      const made = commit(drawHalfWall({ storey: level.guid, a, b, ...settings, ...(goesOn && { run }) }), { label: t('model.hw'), verb: t('model.verb.drew') });
      // Without a run given, drawHalfWall names the run by the new wall's own guid, so the same
      // guid is remembered here for the next stroke.
      if (made?.id && !goesOn) run = writer().guidOf(made.id) ?? '';
      return !!made;
    },
  });
}

export const halfWallProps = (kit: () => DrawKit): DrawExtension => ({
  tools: [],
  /// Seen from above a cap hides its wall: who picks it there has picked the wall.
  scene(scene) {
    const { kb, wallsHere, writer } = kit();
    if (!wallsHere.some(({ half }) => half?.cap)) return;
    const ids = new Map(wallsHere.map(({ guid, id }) => [guid, id]));
    // Caps name their wall by guid while scene items carry keys, which are ids raised by kb. With
    // kb 1000, cap 7 on wall 5 maps 1007 to 1005. A cap whose wall isn't among the walls here is
    // left out and keeps its own key.
    const walls = new Map(readCaps(writer()).flatMap(({ id, wall }) => (ids.has(wall) ? [[kb + id, kb + ids.get(wall)!]] : [])));
    const owned = <T extends { key: number }>(item: T): T => (walls.has(item.key) ? { ...item, key: walls.get(item.key)! } : item);
    scene.below = scene.below.map(owned);
  },
  wallProps({ guid, half }, rows) {
    if (!half) return;
    const { t, commit } = kit();
    // The guid names one wall, but changeHalfWall writes to its whole run, so a change made here
    // reaches the neighbours drawn with it.
    const change = (changes: Parameters<typeof changeHalfWall>[1]) => void commit(changeHalfWall(guid, changes), rows.one(t('model.hw')));
    const tick = (label: string, on: boolean, take: (on: boolean) => void) => {
      const box = rows.el('input', { type: 'checkbox', checked: on, onchange: () => take(box.checked) });
      rows.field(t(label), box);
    };
    tick('model.hw.bounds', half.bounds, (bounds) => change({ bounds }));
    tick('model.hw.cap', !!half.cap, (cap) => change({ cap }));
    if (!half.cap) return;
    // The least value matches changeHalfWall, which refuses a cap thinner than 5 mm. An overhang
    // may be 0 but not negative.
    rows.field(t('model.hw.capthickness'), rows.lenInput(half.capThickness ?? 0, 'capthickness', (capThickness) => change({ capThickness }), { least: 5 }));
    rows.field(t('model.hw.overhang'), rows.lenInput(half.capOverhang ?? 0, 'capoverhang', (capOverhang) => change({ capOverhang }), { zero: true }));
  },
});
