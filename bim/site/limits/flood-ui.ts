/// Parts of the site that may stand under water: drawn as an outline with the height of the water. That of the whole site is
/// typed with the plot.

import { centroidOf, polygonArea, ringOf, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { SectionContent } from '../../core/state';
import { fmtArea, lenMark } from '../../core/units';
import { I4, invert, pointThrough } from '../../ifc/geometry/math';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { outlineTool } from '../../plan/tools/outline-tool-ui';
import type { OwnKind } from '../../plan/tools/owned-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { cornerGrips } from '../corner-grips-ui';
import { toWorld } from '../terrain/ground-tools-ui';
import { marksPicture } from './marks';
import { changeFlood, FLOOD_PSET, placeFloodArea, readFloods, removeFloods, type Flood } from './supply';

/**
 * Draws, edits and lists the flood areas of the level in view. Floods are read from the file in
 * world coordinates and turned into those of the plan, where the picture, the grips and the
 * section use them. What is drawn or dragged goes back through toWorld before it is committed, so
 * the file keeps world coordinates throughout.
 */
const [waterIcon] = iconNames('ripple');

export const floodKind: OwnKind = { kind: 'flood', className: 'IFCANNOTATION', pset: FLOOD_PSET, label: 'flood.part', remove: removeFloods };

/**
 * A flood whose area is present and, unlike in Flood as read, in plan coordinates.
 */
type FloodPart = Flood & { area: Point[] };

export const floodsHere = (kit: () => DrawKit) =>
  reading(
    kit,
    (w, level): FloodPart[] => {
      // The identity stands in when the storey's matrix cannot be inverted. Floods without an area
      // are left out, as they have no outline to draw or grip.
      const toPlan = invert(w.storeyWorld(level)) ?? I4;
      return readFloods(w).flatMap((flood) => (flood.area ? [{ ...flood, area: flood.area.map(pointThrough(toPlan)) }] : []));
    },
    [],
  );

export const floodPicture = (kit: () => DrawKit, floods: () => readonly FloodPart[], shown: () => boolean): DrawExtension =>
  marksPicture(kit, 'flood', floods, shown, ({ area, level, name }) => {
    // The same ring is drawn and picked, so a click has to meet the outline.
    const ring = [ringOf(area)];
    return { dashed: ring, pickLines: ring, pen: { w: 1.5, dash: 'dashed', color: 'layer-blue' }, texts: [{ at: centroidOf(area), text: `${name} ${lenMark(level, kit().units)}`, size: 250 }] };
  });

export function floodTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // The option fields work on this one object, and rectangle and finish read it when they are
  // called. The last height and freeboard therefore stay for the next area drawn.
  const settings = { way: 'rect' as 'corners' | 'rect', level: 0, freeboard: 0 };
  // The level goes with -Infinity because water may stand below height zero; a freeboard starts at
  // 0.
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length } = fieldsOf(settings);
    return [
      choice('way', t('floor.way'), (['corners', 'rect'] as const).map((way) => [way, t(`floor.way.${way}`)])),
      length('level', t('flood.level'), -Infinity),
      length('freeboard', t('flood.freeboard'), 0),
    ];
  });
  return outlineTool(kit, {
    tool: 'flood',
    face: () => ({ label: t('flood.part'), icon: waterIcon }),
    options,
    rectangle: () => settings.way === 'rect',
    refused: 'flood.err.area',
    // The result of the commit becomes a plain true or false, which tells the outline tool whether
    // the area was placed.
    finish: (points) => !!kit().commit(placeFloodArea({ ...settings, points: toWorld(kit(), points) }), { label: t('flood.part'), verb: t('model.verb.placed') }),
  });
}

export const floodGrips = (kit: () => DrawKit, floods: () => readonly FloodPart[]): DrawExtension =>
  cornerGrips(kit, (id) => {
    // Looked up again on each call, so the grips follow the latest reading; an id that is no flood
    // gets null and no grips. Only the area is passed on a drag, and the changed flood is selected
    // by its viewer key, kb + id.
    const found = floods().find((each) => each.id === id);
    const { t, kb, commit } = kit();
    return found ? { points: found.area, closed: true, change: (points) => void commit(changeFlood(found.guid, { area: toWorld(kit(), points) }), { label: found.name, verb: t('model.verb.changed'), select: [kb + id] }) } : null;
  });

export function floodSection(kit: DrawKit, floods: readonly FloodPart[], ids: ReadonlySet<number>): SectionContent[] | null {
  const picked = floods.filter(({ id }) => ids.has(id));
  // Null unless the whole selection consists of floods shown here: with two ids of which one is a
  // wall, picked holds 1 and the section stays away.
  if (!picked.length || picked.length !== ids.size) return null;
  const { t, units } = kit;
  // A change made in a row goes to changeFlood for a picked flood by its guid. The area row only
  // shows a sum, taken from absolute values because the sign depends on which way round an outline
  // was drawn.
  const rows = rowsOf<FloodPart, Parameters<typeof changeFlood>[1]>(kit, picked, t('flood.part'), ({ guid }, change) => changeFlood(guid, change));
  return [{
    id: FLOOD_PSET,
    title: t('flood.part'),
    rows: [
      rows.length('flood.level', ({ level }) => level, (level) => ({ level }), -Infinity),
      rows.length('flood.freeboard', ({ freeboard }) => freeboard, (freeboard) => ({ freeboard }), 0),
      rows.text('utility.reference', ({ reference }) => reference, (reference) => ({ reference: reference.slice(0, 200) })),
      { label: t('plot.area'), value: fmtArea(picked.reduce((sum, { area }) => sum + Math.abs(polygonArea(area)), 0), units) },
    ],
  }];
}
