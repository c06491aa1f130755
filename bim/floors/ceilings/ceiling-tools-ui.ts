/// Ceilings: over a room, over every room of a level, or over an outline of their own; and the tiles on them, which
/// are laid on the ceiling plan.

import { loopAt } from '../../../base/loops';
import { iconNames } from '../../../shell/icons/icon';
import { mix, type Point } from '../../../base/plane';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { SceneRoom } from '../../plan/scene/scene';
import { lenMark } from '../../core/units';
import { showLoop } from '../floor-tool';
import { placeCeiling, placeCeilings } from './place-ceilings';
import { either } from '../../plan/tools/either-ui';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { outlineTool } from '../../plan/tools/outline-tool-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { addPicker, newTypes } from '../../assemblies/type-field-ui';
import { ceilingAt, GRID_PRESETS, LEAST_TILE, tileLines } from './ceiling-grid';
import { ceilingLoop, CEILING_THICKNESS, changeCeilings } from './ceilings';
import { stretchSeams } from './stretch-ui';

const CEILING_HEIGHT = 2600; // mm
const [ceilingIcon, fillIcon, tilesIcon] = iconNames('ceiling', 'table-plus', 'ceiling-plan');

/**
 * Offers two tools under one name: a click in a room, or an outline drawn by corners or as a
 * rectangle. Both read the same settings and the same height per level, so switching the mode
 * keeps what was entered.
 */
export function ceilingTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { mode: 'room' as 'room' | 'corners' | 'rect', thickness: CEILING_THICKNESS, ceilingKind: '' };
  /// Each level has a height of its own, which starts under its storey's top.
  const heights = new Map<string, number>();
  // A height entered for the level wins. Otherwise it is 2600 or the level's own height if that is
  // less: a level of 2400 gives 2400, one of 3000 gives 2600, and one with height 0 or none gives
  // 2600.
  const height = () => heights.get(kit().level?.guid ?? '') ?? Math.min(CEILING_HEIGHT, kit().level?.height || CEILING_HEIGHT);
  // Worked out anew at each call, so it follows the current level and options. A picked type takes
  // the place of the thickness; the two are never passed together.
  const spec = () => ({ storey: kit().level?.guid ?? '', height: height(), ceilingKind: settings.ceilingKind, ...(newTypes.ceiling ? { typeKey: newTypes.ceiling } : { thickness: settings.thickness }) });
  // Covers the level's rooms in one commit. The count, with the skipped ones if there are any, is
  // reported only when the commit gives a result.
  const fill = () => {
    const done = kit().commit(placeCeilings(spec()), { label: t('model.ceiling'), verb: t('model.verb.placed') });
    if (done) kit().status(t('model.ce.filled', { n: done.count }) + (done.skipped ? ` ${t('ceiling.skipped', { n: done.skipped })}` : ''));
  };
  // The height field gets an object with a getter and setter instead of the settings, so that an
  // entry lands under the current level's guid and leaves the other levels' heights alone.
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length } = fieldsOf(settings);
    return [
      choice('mode', t('floor.under'), (['room', 'corners', 'rect'] as const).map((mode) => [mode, t(`ceiling.mode.${mode}`)])),
      choice('ceilingKind', t('ceiling.kind'), [['', t('ceiling.kind.plain')], ['stretch', t('ceiling.kind.stretch')]]),
      fieldsOf({ get height() { return height(); }, set height(mm) { heights.set(kit().level?.guid ?? '', mm); } }).length('height', t('ceiling.height'), 500),
      ...addPicker(kit(), 'ceiling', length('thickness', t('floor.thickness'))),
      { kind: 'button', id: 'fill', label: t('ceiling.fill'), icon: fillIcon, run: fill },
    ];
  });
  const face = () => ({ label: t('model.ceiling'), icon: ceilingIcon });
  // Gives undefined both outside every room and while the level has no loops, so callers treat the
  // two cases alike.
  const loopUnder = (p: Point) => {
    const { loops } = kit().S;
    return loops ? loopAt(loops.rooms, p) : undefined;
  };

  const room = spotTool(kit, {
    tool: 'ceiling',
    face: () => ({ ...face(), hint: t('ceiling.hint') }),
    options,
    // The loop found here only decides whether to refuse; the command itself is given the clicked
    // point as its seed.
    click(p) {
      if (!loopUnder(p)) return kit().status(t('model.err.noroom'), true);
      kit().commit(placeCeiling({ ...spec(), mode: 'room', seed: p }), { label: t('model.ceiling'), verb: t('model.verb.placed') });
    },
    show(overlay, p) {
      const loop = loopUnder(p);
      if (!loop) return;
      showLoop(overlay, loop);
      overlay.hud = { p, text: `+${lenMark(height(), kit().units)}` };
    },
  });
  const outline = outlineTool(kit, {
    tool: 'ceiling',
    face,
    options,
    rectangle: () => settings.mode === 'rect',
    refused: 'model.err.ce.shape',
    // Tells the outline tool whether the commit gave a result, as a plain boolean.
    finish: (points) => !!kit().commit(placeCeiling({ ...spec(), mode: 'outline', points }), { label: t('model.ceiling'), verb: t('model.verb.drew') }),
  });
  // The mode is asked for through a function, so a change in the options can swap the tool without
  // building either of them again.
  return either(() => (settings.mode === 'room' ? room : outline), [room, outline]);
}

/// Laying tiles on a ceiling. The tool turns the plan to the ceiling plan, and back when it ends.
export function tilesTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { preset: '600x600', width: 600, length: 600, angle: 0 };
  let turned = false;
  const options = createOptions(kit, () => {
    const { choice, length, number } = fieldsOf(settings);
    const presets = [...Object.keys(GRID_PRESETS).map((key) => [key, GRID_PRESETS[key].map((mm) => lenMark(mm, kit().units)).join(' × ')] as const), ['custom', t('ceiling.custom')] as const];
    return [
      choice('preset', t('ceiling.tiles'), presets),
      ...(settings.preset === 'custom' ? [length('width', t('struct.width'), LEAST_TILE), length('length', t('struct.length'), LEAST_TILE)] : []),
      number('angle', t('grid.angle'), -180, 180, '°'),
    ];
  });
  // The pointer's place becomes the origin of the grid. Sizes are given for a custom pattern only;
  // with a preset they are null and tileLines looks them up by its key.
  const pattern = (p: Point) => {
    const { preset, width, length, angle } = settings;
    return { pattern: preset, gridX: p[0], gridY: p[1], gridAngle: angle, gridU: preset === 'custom' ? width : null, gridV: preset === 'custom' ? length : null };
  };
  // Only ceilings of the level in view are searched, and without loops there is no answer.
  const under = (p: Point) => {
    const { S } = kit();
    const here = (S.data?.derived.ceilings ?? []).filter(({ storey }) => storey === S.level);
    return S.loops ? ceilingAt(here, S.loops, p) : undefined;
  };
  const tool = spotTool(kit, {
    tool: 'cegrid',
    snaps: true,
    face: () => ({ label: t('ceiling.grid'), icon: tilesIcon, hint: t('ceiling.grid.hint') }),
    options,
    click(p) {
      const { commit, status, S } = kit();
      if (S.kind !== 'rcp') return status(t('model.cegrid.needrcp'), true);
      const ceiling = under(p);
      if (!ceiling) return status(t('model.cegrid.none'), true);
      // The sizes are taken out and put back only when set, so choosing a preset sends no nulls
      // for them.
      const { gridU, gridV, ...changes } = pattern(p);
      if (commit(changeCeilings(ceiling.guid, { ...changes, ...(gridU ? { gridU, gridV } : {}) }), { label: t('model.ceiling'), verb: t('model.verb.changed') })) status(t('model.cegrid.set'));
    },
    // Previews the tiles as a click here would lay them. A ceiling is found only when the loops
    // are there, which the assertion below relies on.
    show(overlay, p) {
      const ceiling = under(p);
      const loop = ceiling && ceilingLoop(ceiling, kit().S.loops!);
      if (loop) overlay.lines.push(...tileLines(pattern(p), [loop.poly, ...loop.holes]));
    },
  });
  return {
    ...tool,
    kind: 'rcp',
    // This replaces the handler spread in from the spot tool, so that one has to be called first.
    // The flag records that the tool itself turned the view; a ceiling plan that was already open
    // is left open afterwards.
    toolChanged(name) {
      tool.toolChanged!(name);
      const { S, showKind } = kit();
      if (name === 'cegrid' && S.kind !== 'rcp') {
        turned = true;
        showKind(S.level, 'rcp');
      } else if (name !== 'cegrid' && turned) {
        // The flag is cleared even if the user has meanwhile gone to another view, which then
        // stays as it is.
        turned = false;
        if (S.kind === 'rcp') showKind(S.level);
      }
    },
    // Adds the ceilings to the ceiling plan as areas that can be picked, with their tiles. It
    // doesn't ask which tool is active.
    scene(scene) {
      const { S, kb } = kit();
      if (S.kind !== 'rcp' || !S.loops) return;
      stretchSeams(kit(), scene);
      const areas: SceneRoom[] = [];
      for (const ceiling of S.data?.derived.ceilings ?? []) {
        const loop = ceiling.storey === S.level ? ceilingLoop(ceiling, S.loops) : undefined;
        if (!loop) continue;
        // The area and its tile lines share this key, so both stand for the same ceiling.
        const key = kb + ceiling.id;
        const { poly, holes, centroid } = loop;
        // a hair smaller than the room under it, so that a click takes the ceiling
        areas.push({ key, poly: poly.map((p) => mix(p, centroid, 0.001)), holes: [...holes], at: centroid, label: [] });
        // Tiles are cut to the full outline, not to the slightly smaller area used for picking.
        if (ceiling.pattern) scene.symbols.push({ key, thin: tileLines(ceiling, [poly, ...holes]) });
      }
      // The ceilings go after the rooms in a new array, leaving the earlier array unchanged.
      scene.rooms = [...scene.rooms, ...areas];
    },
  };
}
