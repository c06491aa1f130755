/// Laying out the building's grid: a whole rectangle of lines with one click, or line after line.

import { along, distance, left, mix, segmentDistance, sub, unit, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { fmtLen, isMetric, lenMark, parseLen } from '../core/units';
import { either } from '../plan/tools/either-ui';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { lineTool } from '../plan/tools/line-tool-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { familyFor, freeTag, gridDims, gridLayout, gridSnap, type GridAxis } from '../model/grid-lines';
import { placeGrid, type Grid, type PlacedAxis } from '../model/grids';
import { ownGridOf, type Structure } from './structure-here-ui';

/**
 * Lays a grid on the current level in one of two ways, and both ways read one shared settings
 * object. The layout way turns those settings and a clicked point into a whole set of axes, while
 * the line way takes two points. Both end in the same commit, which wraps the axes for the level
 * that is current at that moment. A wrapper around the chosen tool's click looks for an existing
 * axis first, so that in the line way a click can select instead of draw. Two helpers below it
 * find the axis under a point and measure to its parallel neighbours.
 */
const [gridIcon] = iconNames('grid');
const REACH = 8; // px
const FOOT = 304.8; // mm

/// "5000, 7000", "5 m; 7 m", or a single gap; null when a part is no length.
export function gapsOf(text: string, unit: string): number[] | null {
  // In metric units a comma splits only when a blank follows, so "5,5" stays one number with a
  // decimal comma. A bare blank splits only between a digit and four digits: "5000 7000" is two
  // gaps, while "10 000" and "5 m" stay whole. Other units split at each comma.
  const parts = text.split(isMetric(unit) ? /\s*;\s*|,\s+|(?<=\d)\s+(?=\d{4})/ : /\s*;\s*|,\s*/).filter((part) => part.trim());
  const gaps = parts.map((part) => parseLen(part, unit));
  // One part that can't be read or is under 1 mm rejects the whole list, as NaN fails the
  // comparison too. Empty text gives null as well, which spacingOf relies on to fall back to the
  // usual gap.
  return gaps.length && gaps.every((gap) => gap >= 1) ? gaps : null;
}

export function gridTool(kit: () => DrawKit, structure: Structure): DrawExtension {
  const { t } = kit();
  // Spacing and rows hold the text as typed, not millimetres; empty means the usual gap.
  const settings = { way: 'layout' as 'layout' | 'line', across: 3, spacing: '', up: 2, rows: '', angle: 0 };
  // Asked anew each time, so a change of units shows at once: 6000 mm in metric, 20 × 304.8 = 6096
  // mm otherwise.
  const usual = () => (isMetric(kit().units) ? { spacing: 6000, rows: 5000 } : { spacing: 20 * FOOT, rows: 16 * FOOT });
  /// One gap for all lines, or a list of them, which then says how many lines there are.
  const gaps = (key: 'spacing' | 'rows', count: 'across' | 'up'): OptionField => ({
    kind: 'text',
    id: key,
    label: t('grid.spacing'),
    tip: t('grid.spacing.tip'),
    value: settings[key] || fmtLen(usual()[key], kit().units),
    set(text) {
      const list = gapsOf(text, kit().units);
      // Settings stay as they were when the text can't be read.
      if (!list) return kit().status(t('grid.err.spacing'), true);
      settings[key] = text.trim();
      // Lines stand at both ends of the gaps, so "5000, 7000" sets three lines. A single gap
      // leaves the count alone.
      if (list.length > 1) settings[count] = list.length + 1;
    },
  });
  const spacingOf = (key: 'spacing' | 'rows') => gapsOf(settings[key], kit().units) ?? usual()[key];
  const options = createOptions(kit, () => {
    const { choice, number } = fieldsOf(settings);
    const way = choice('way', t('grid.way'), [['layout', t('grid.way.layout')], ['line', t('grid.way.line')]]);
    if (settings.way === 'line') return [way];
    return [way, number('across', t('grid.across'), 1, 60), gaps('spacing', 'across'), number('up', t('grid.up'), 0, 60), gaps('rows', 'up'), number('angle', t('grid.angle'), -180, 180, '°')];
  });
  // Serves both the preview and the click, so what is shown is what gets placed.
  const layoutAt = (origin: Point): GridAxis[] => {
    const { across, up, angle } = settings;
    const own = ownGridOf(structure())?.axes ?? [];
    const lines = gridLayout({ origin, angle, u: { count: across, spacing: spacingOf('spacing') }, v: { count: up, spacing: spacingOf('rows') } });
    // tags go on from those that are there
    const all = [...own];
    // With no own grid the tags from gridLayout stand. Otherwise each line gets a free tag and
    // joins the list before the next one asks, or two new lines could get the same tag. The id of
    // 0 just fills the type and isn't returned.
    return lines.map((line) => {
      const axis = own.length ? { ...line, tag: freeTag(all, line.fam) } : line;
      all.push({ ...axis, id: 0 });
      return axis;
    });
  };
  const commit = (axes: readonly { a: Point; b: Point; tag?: string; fam?: 'u' | 'v' }[], verb: string) => {
    const { level } = kit();
    // False when there is no level to place on.
    return !!level && !!kit().commit(placeGrid({ storey: level.guid, axes }), { label: t('model.grid'), verb: t(verb) });
  };

  const layout = spotTool(kit, {
    tool: 'grid',
    snaps: true,
    face: () => ({ label: t('model.grid'), icon: gridIcon, hint: t('grid.hint.layout') }),
    options,
    click: (p) => void commit(layoutAt(p), 'model.verb.placed'),
    show(overlay, p) {
      const axes = layoutAt(p);
      overlay.dashed.push(...axes.map(({ a, b }) => [...a, ...b]));
      overlay.points.push(...gridSnap(axes).points);
      overlay.dims.push(...gridDims(axes, (mm) => lenMark(mm, kit().units)));
    },
  });
  const lines = lineTool(kit, {
    tool: 'grid',
    single: true,
    least: 10,
    short: 'model.err.grid.short',
    face: (drawing) => ({ label: t('model.grid'), icon: gridIcon, hint: t(drawing ? 'grid.hint.line2' : 'grid.hint.line') }),
    options,
    draw: (a, b) => commit([{ a, b }], 'model.verb.drew'),
    preview(overlay, a, b) {
      overlay.dashed.push([...a, ...b]);
      const axes = ownGridOf(structure())?.axes ?? [];
      overlay.hud = { p: a, text: freeTag(axes, familyFor(axes, a, b)) };
    },
  });
  const tool = either(() => (settings.way === 'line' ? lines : layout), [layout, lines]);
  return {
    ...tool,
    click(p, event) {
      // Looks for an axis only while no line is begun; after the first point, a click near an axis
      // must still end the line. The reach is in pixels, so it feels the same at any zoom.
      const axis = settings.way === 'line' && !kit().S.chain.length ? axisAt(structure().grids, p, kit().pv.pxToMm(REACH)) : null;
      if (axis && !axis.own) return kit().status(t('model.grid.foreign'), true);
      if (axis) return kit().select([kit().kb + axis.id]);
      return tool.click!(p, event);
    },
  };
}

/// The line nearest to a point within reach; one of the own grid comes before those of other programs.
export function axisAt(grids: readonly Grid[], p: Point, reach: number): (PlacedAxis & { own: boolean }) | null {
  const near = grids
    .flatMap(({ own, axes }) => axes.map((axis) => ({ ...axis, own, off: segmentDistance(p, axis.a, axis.b) })))
    .filter(({ off }) => off <= reach)
    .sort((x, y) => Number(y.own) - Number(x.own) || x.off - y.off);
  return near[0] ?? null;
}

/// The gaps from a line to the nearest parallel ones on either side.
export function neighbourDims(axes: readonly GridAxis[], { tag, a, b }: GridAxis, format: (mm: number) => string = (mm) => fmtLen(mm, 'mm')): { a: Point; b: Point; text: string; offPx: number }[] {
  const u = unit(sub(b, a));
  if (!u) return [];
  const n = left(u);
  const middle = mix(a, b, 0.5);
  const offs = axes.flatMap((axis) => {
    const d = axis.tag === tag ? null : unit(sub(axis.b, axis.a));
    // The cross product of two unit vectors is the sine of their angle, so 0.01 lets through about
    // half a degree. Its absolute value makes lines drawn in opposite directions parallel too.
    if (!d || Math.abs(u[0] * d[1] - u[1] * d[0]) >= 0.01) return [];
    // Signed distance along the left normal: positive lies left of the line, negative right. Lines
    // within 0.5 mm count as the same place and get no dimension.
    const off = (axis.a[0] - a[0]) * n[0] + (axis.a[1] - a[1]) * n[1];
    return Math.abs(off) > 0.5 ? [off] : [];
  });
  // Offsets of 5000, 12000 and -6000 give 5000 and -6000, the nearest on each side. A side without
  // a neighbour is undefined and drops out.
  return [offs.filter((off) => off > 0).sort((p, q) => p - q)[0], offs.filter((off) => off < 0).sort((p, q) => q - p)[0]].flatMap((off) => {
    if (off === undefined) return [];
    const to = along(middle, n, off);
    return [{ a: middle, b: to, text: format(distance(middle, to)), offPx: 16 }];
  });
}
