/// Servitudes in the plan: the tool that draws them, their picture and grips, their rows in the properties.

import { centroidOf, mix, polygonArea, ringOf, type Polygon } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { SectionContent } from '../../core/state';
import { fmtArea } from '../../core/units';
import { I4, invert, pointThrough } from '../../ifc/geometry/math';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import type { OwnKind } from '../../plan/tools/owned-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { cornerGrips } from '../corner-grips-ui';
import { lineTool } from '../line-tool-ui';
import { toWorld } from '../terrain/ground-tools-ui';
import { marksPicture } from './marks';
import { LINE_PSET } from './plot';
import { changeServitude, placeServitude, readServitudes, removeServitudes, SERVITUDE, SERVITUDE_KINDS, stripAlong, type Servitude, type ServitudeChange, type ServitudeKind } from './servitudes';

/**
 * Links servitudes kept in the model to the plan. A reader turns their world points into the axes
 * of the storey shown, and the picture and grips work on a list in those axes. Whatever is drawn
 * or dragged goes back through `toWorld` before it is committed as an operation, so stored
 * geometry never depends on the level in view. The properties section edits by guid through the
 * same change operation as the grips.
 */
const [stripIcon] = iconNames('barrier-block');

/**
 * The property set is shared with building lines, so having it isn't enough: its `Kind` must also
 * name a servitude. An element without the set gives undefined here and so counts as not a
 * servitude.
 */
export const isServitude = (w: ModelWriter, id: number): boolean => ownSet(w, id, LINE_PSET)?.text('Kind') === SERVITUDE;

export const servitudeKind: OwnKind = { kind: 'servitude', className: 'IFCANNOTATION', pset: LINE_PSET, mine: isServitude, label: 'servitude.name', remove: removeServitudes };

export const servitudesHere = (kit: () => DrawKit) =>
  reading(
    kit,
    (w, level): Servitude[] => {
      // The storey's placement is inverted to go from world to plan. Should it have no inverse,
      // the identity stands in and the points keep their world coordinates.
      const toPlan = invert(w.storeyWorld(level)) ?? I4;
      const there = (line: Polygon) => line.map(pointThrough(toPlan));
      // The covered outline was worked out in world axes, so it has to move together with the
      // path. Moving only one would part the dotted outline from its grips and label.
      return readServitudes(w).map((each) => ({ ...each, points: there(each.points), poly: there(each.poly) }));
    },
    [],
  );

export const servitudePicture = (kit: () => DrawKit, servitudes: () => readonly Servitude[], shown: () => boolean): DrawExtension =>
  marksPicture(kit, 'servitude', servitudes, shown, ({ poly, points, shape, name, reference }) => {
    const outline = [ringOf(poly)];
    // Start of the middle segment, where a strip's label goes: 2 points give 0, 4 give 1, 5 give
    // 2. The point after it exists because the reader drops strips of fewer than two points.
    const at = Math.floor((points.length - 1) / 2);
    return {
      dashed: outline, pickLines: outline, pen: { w: 1.5, dash: 'dotted', color: 'layer-ochre' },
      texts: [{ at: shape === 'area' ? centroidOf(poly) : mix(points[at], points[at + 1], 0.5), text: [name, reference].filter(Boolean).join(', '), size: 250 }],
    };
  });

const kinds = ({ t }: DrawKit) => SERVITUDE_KINDS.map((kind) => [kind, t(`servitude.${kind}`)] as const);

export function servitudeTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // One object shared by the option fields, the preview and `finish`. It outlives a single
  // drawing, so the next servitude starts with the kind and width last set.
  const settings = { kind: 'way' as ServitudeKind, width: 3000 };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length } = fieldsOf(settings);
    return [choice('kind', t('servitude.kind'), kinds(kit())), { ...length('width', t('servitude.width')), tip: t('servitude.width.tip') } as OptionField];
  });
  // With `closes`, a click on the first point ends the line and repeats that point at its end, by
  // which `placeServitude` knows an area: A, B, C, A becomes a ring of three corners. A line ended
  // elsewhere becomes a strip.
  const tool = lineTool(kit, {
    tool: 'servitude',
    closes: true,
    face: () => ({ label: t('servitude.name'), icon: stripIcon, hint: t('servitude.hint') }),
    options,
    // The result tells the line tool whether something was committed. On false it keeps the drawn
    // corners, so they can be corrected instead of drawn again.
    finish: (points) => !!kit().commit(placeServitude({ ...settings, points: toWorld(kit(), points) }), { label: t(`servitude.${settings.kind}`), verb: t('model.verb.placed') }),
  });
  return {
    ...tool,
    // This replaces the overlay spread in from the line tool, so that one is called first; without
    // the call the line and its corners would vanish while drawing.
    overlay(overlay) {
      tool.overlay?.(overlay);
      const { S } = kit();
      // A strip needs at least one segment to have a direction, hence two corners. The chain is
      // already in plan axes, so it goes in unconverted, and the preview covers set corners only,
      // not the segment to the cursor.
      if (S.tool === 'servitude' && S.chain.length > 1) overlay.walls.push(stripAlong(S.chain, settings.width));
    },
  };
}

export const servitudeGrips = (kit: () => DrawKit, servitudes: () => readonly Servitude[]): DrawExtension =>
  cornerGrips(kit, (id) => {
    const found = servitudes().find((each) => each.id === id);
    const { t, kb, commit } = kit();
    // Only the points are sent, so kind, width and reference stay as stored. An id that isn't in
    // the list gives null, which leaves that element without these grips.
    return found
      ? { points: found.points, closed: found.shape === 'area', change: (points) => void commit(changeServitude(found.guid, { points: toWorld(kit(), points) }), { label: found.name, verb: t('model.verb.changed'), select: [kb + id] }) }
      : null;
  });

export function servitudeSection(kit: DrawKit, servitudes: readonly Servitude[], ids: ReadonlySet<number>): SectionContent[] | null {
  const picked = servitudes.filter(({ id }) => ids.has(id));
  // The section shows only when everything selected is a servitude: with three ids selected and
  // two found, it gives null rather than rows that would edit just part of the selection.
  if (!picked.length || picked.length !== ids.size) return null;
  const { t, units } = kit;
  // Each row's edit becomes a partial change applied by guid. The width row needs every picked
  // servitude to be a strip, as areas are stored with width 0. The area row adds absolute values,
  // so the direction of a ring doesn't matter, and ground under two servitudes counts twice.
  const rows = rowsOf<Servitude, ServitudeChange>(kit, picked, picked[0].name, ({ guid }, change) => changeServitude(guid, change));
  return [{
    id: LINE_PSET,
    title: t('servitude.name'),
    rows: [
      rows.choice('servitude.kind', ({ kind }) => kind, kinds(kit), (kind) => ({ kind: kind as ServitudeKind })),
      ...(picked.every(({ shape }) => shape === 'strip') ? [rows.length('servitude.width', ({ width }) => width, (width) => ({ width }))] : []),
      rows.text('servitude.reference', ({ reference }) => reference, (reference) => ({ reference: reference.slice(0, 200) })),
      { label: t('plot.area'), value: fmtArea(picked.reduce((sum, { poly }) => sum + Math.abs(polygonArea(poly)), 0), units) },
    ],
  }];
}
