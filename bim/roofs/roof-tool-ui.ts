/// Putting a roof on a building: the pointer shows its eaves, ridges and hips, a click makes it. Below a roof, the
/// plan shows its eaves; each edge of a picked one can be turned from eaves into a gable and back.

import { distance, mix, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { DrawExtension, DrawKit, OverlayRecord } from '../plan/draw/kit';
import { fmtPitch, lenMark } from '../core/units';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { reading } from '../plan/tools/reading-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { levelAbove, readLevels } from '../model/levels';
import { addPicker, newTypes } from '../assemblies/type-field-ui';
import { edgeKinds, formatEdges, type RoofPreset } from './roof-edges';
import { setEdge } from './roof-edges-ui';
import { faceHeight, ridgeLines } from './roof-geometry';
import type { BuiltRoof } from './roof-plan';
import { placeRoofOnWalls } from './roof-on-walls';
import { readShape } from './roof-shape';
import { coverAt, placeRoof, planOf, placedRoof, readRoofs, ROOF_DEFAULTS, roofsOver, type Cover, type PlacedRoof } from './roofs';

const [roofIcon] = iconNames('roof');
const PRESETS: readonly RoofPreset[] = ['gable-short', 'gable-long', 'hip', 'shed'];
const REACH = 9; // px

/**
 * The options, the preview and the click work from one `settings` object, which lives as long as
 * the tool does. A moving pointer goes through `planAt` and `coverOf` to a plan that is only
 * drawn; a click hands over its point as `seed` with the settings, not that plan.
 */
export function roofTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { preset: 'gable-short' as RoofPreset, form: 'pitch' as 'pitch' | 'mansard' | 'barrel', rise: 1500, lower: 70, upper: 25, brk: 2400, close: true, glazed: false, barsAlong: 600, barsAcross: 600, ...ROOF_DEFAULTS };
  // Which fields appear hangs on the form: a pitched roof asks for its pitch, a mansard for two
  // angles and a break, a barrel for its rise in place of a preset. Hidden fields keep their
  // values in `settings`.
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, number, length, flag } = fieldsOf(settings);
    const { form } = settings;
    return [
      choice('form', t('roof.form'), (['pitch', 'mansard', 'barrel'] as const).map((each) => [each, t(`roof.form.${each}`)])),
      ...(form === 'barrel' ? [length('rise', t('roof.rise'))] : [choice('preset', t('roof.ends'), PRESETS.map((preset) => [preset, t(`roof.preset.${preset}`)]))]),
      ...(form === 'pitch' ? [number('pitch', t('roof.pitch'), 1, 89, '°')] : []),
      ...(form === 'mansard' ? [number('lower', t('roof.lower'), 20, 85, '°'), number('upper', t('roof.upper'), 1, 60, '°'), length('brk', t('roof.break'))] : []),
      length('overhang', t('roof.overhang'), 0),
      ...(form === 'pitch' ? [] : [flag('glazed', t('res.rp.glazed'))]),
      ...(form !== 'pitch' && settings.glazed ? [length('barsAlong', t('res.rp.along'), 100), length('barsAcross', t('res.rp.across'), 100)] : addPicker(kit(), 'roof', length('thickness', t('floor.thickness')))),
      ...(form === 'barrel' || settings.preset !== 'hip' ? [flag('close', t('roof.close'))] : []),
    ];
  });
  // `barsAlong` and `barsAcross` keep their values while `glazed` is off, so zeros are spread over
  // them last; without that, an unglazed mansard would come out with bars 600 mm apart.
  const shapeNow = () => (settings.form === 'pitch' ? null : readShape({ ...settings, kind: settings.form, ...(!settings.glazed && { barsAlong: 0, barsAcross: 0 }) }));

  // A cover whose `edges` are null differs from no cover at all: it is an outline that the preset
  // does not fit, which `show` tells the user. On the topmost level there are no loops above to
  // hand over.
  const coverOf = (p: Point): Cover | null => {
    const { S, level, loopsOf } = kit();
    const above = level && levelAbove(S.data!.levels, level.id);
    return S.loops && coverAt(p, settings.preset, S.loops, above ? loopsOf(above.id) : null);
  };
  const planAt = (p: Point): BuiltRoof | null => {
    const { loops } = kit().S;
    const cover = coverOf(p);
    if (!loops || !cover?.edges) return null;
    const { outline, edges } = cover;
    const { pitch, overhang } = settings;
    // `edgeKinds` takes edges in the form that a stored roof has them, hence `formatEdges` for a
    // roof that is not written yet.
    return planOf({ pitch, overhang, shape: shapeNow() }, outline.poly, edgeKinds(outline.poly, loops.walls, { pitch, overhang, edges: formatEdges(edges) }));
  };

  return spotTool(kit, {
    tool: 'roof',
    face: () => ({ label: t('model.roof'), icon: roofIcon, hint: t('roof.hint') }),
    options,
    click(p) {
      const { level, commit } = kit();
      const { preset, pitch, overhang, thickness } = settings;
      const typeKey = newTypes.roof;
      // With a type chosen, the spec carries its key and leaves the thickness out; the two do not
      // go together.
      const spec = { seed: p, preset, pitch, overhang, shape: shapeNow(), ...(typeKey ? { typeKey } : { thickness }) };
      const place = settings.close ? placeRoofOnWalls : placeRoof;
      if (level) commit(place({ storey: level.guid, ...spec }), { label: t('model.roof'), verb: t('model.verb.placed') });
    },
    show(overlay, p) {
      const plan = planAt(p);
      if (!plan && coverOf(p)?.edges === null) overlay.hud = { p, text: t('model.err.roof.preset') };
      if (!plan) return;
      showRoof(overlay, plan);
      // A sloped face is highest at one of its corners, so the corners suffice to find the ridge.
      // That height counts from the eave line, so the highest wall top is added to it: a ridge at
      // 1800 over walls of 2700 reads 4500.
      const ridge = Math.max(...plan.pieces.flatMap((face) => face.poly.map((corner) => faceHeight(plan, face, corner))));
      const top = ridge + Math.max(...kit().wallsHere.map(({ baseOffset, height }) => baseOffset + height));
      overlay.hud = { p, text: `${settings.form === 'pitch' ? `${fmtPitch(settings.pitch, kit().units)}\n` : ''}${t('roof.top', { height: lenMark(top, kit().units) })}` };
    },
  });
}

function showRoof(overlay: OverlayRecord, plan: BuiltRoof): void {
  overlay.walls.push(plan.eave);
  overlay.lines.push(...ridgeLines(plan.faces));
}

/// The roofs that stand in the storey shown or on its walls, and turning the edges of a picked one.
export function roofPicture(kit: () => DrawKit): DrawExtension {
  const roofs = reading(
    kit,
    (w, level): PlacedRoof[] => {
      const levels = readLevels(w);
      const own = readRoofs(w, level);
      // A roof can stand in this storey and also lie on its walls; without the filter it would be
      // listed and drawn twice.
      const over = roofsOver(w, level, levels).filter(({ id }) => !own.some((roof) => roof.id === id));
      return [...own, ...over].flatMap((roof) => placedRoof(roof, levels, kit().loopsOf) ?? []);
    },
    [],
  );
  // Null unless the select tool is on and exactly one key is selected, so a roof within a larger
  // selection shows no grips and takes no click.
  const picked = () => {
    const { S, selectedKeys, kb } = kit();
    const keys = S.tool === 'select' ? selectedKeys() : [];
    return keys.length === 1 ? (roofs().find(({ roof }) => kb + roof.id === keys[0]) ?? null) : null;
  };
  // The middles keep the index of their edge in the outline; the click and the numbered grips both
  // rely on this order.
  const edges = ({ outline: { poly } }: PlacedRoof) => poly.map((a, i) => mix(a, poly[(i + 1) % poly.length], 0.5));

  return {
    tools: [],
    scene(scene) {
      const { kb, S } = kit();
      for (const { roof, plan, wallsLv } of roofs()) {
        if (wallsLv.id !== S.level) continue; // seen from above
        // A roof of this storey that the plan cuts already has an entry under the same key, so its
        // dashed eaves are left out.
        if (roof.storey === S.level && scene.cut.some(({ key }) => key === kb + roof.id)) continue;
        const eaves = plan.eave.map((p, i) => [...p, ...plan.eave[(i + 1) % plan.eave.length]]);
        scene.symbols.push({ key: kb + roof.id, dashed: eaves, pickLines: eaves, roof: true });
      }
    },
    /// A click on an edge of the picked roof makes a gable of its eaves, or eaves of its gable.
    selectClick(p) {
      const found = picked();
      // The reach is set in pixels and turned into millimetres, so it stays the same on screen at
      // any zoom. The first middle within reach wins, not the nearest.
      const at = found ? edges(found).findIndex((middle) => distance(middle, p) <= kit().pv.pxToMm(REACH)) : -1;
      if (!found || at < 0) return false;
      const now = edgeKinds(found.outline.poly, kit().loopsOf(found.wallsLv.id)!.walls, found.roof);
      // Only a gable turns into `pitch`; an edge of another kind becomes a gable.
      setEdge(kit(), found, now[at], { kind: now[at].kind === 'gable' ? 'pitch' : 'gable' });
      return true;
    },
    overlay(overlay) {
      const found = picked();
      if (!found) return;
      showRoof(overlay, found.plan);
      edges(found).forEach((p, i) => overlay.grips.push({ p, kind: 'side', label: String(i + 1) }));
    },
  };
}
