/// Working on curtain walls that stand: their grid lines are added and taken away in the plan, and mullions put on
/// them or off. Upright ones are picked at their foot, others by their outline.

import { along, inPolygon, mix, segmentDistance, sub, unit, type Point } from '../../../base/plane';
import { fromPlane, toPlane, type Vector } from '../../../base/plane-frame';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { apply, invert } from '../../ifc/geometry/math';
import { lengthInput, optionField, selectInput } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import { readCurtains, type Curtain } from '../curtain/curtain-model';
import { gridChange, mullionChange, type MullionChange } from '../curtain/curtain-ops';
import { CURTAIN_DEFAULTS, layoutCurtain, MULLION_PROFILES, nearestLine } from '../curtain/layout';

/**
 * Finds the curtain wall under the plan pointer and changes its grid lines or its mullions.
 * curtainsHere brings the walls of the storey into plan and turns a pointer place into a hit with
 * u and v on the wall's own plane; each tool has its own instance. The grid tool removes the line
 * near u or adds one there, and the mullion tool changes the lines or border that its options
 * name. Both draw the hit of the last move, but a click looks the wall up afresh.
 */
const icons = { curtaingrid: iconNames('table-plus')[0], mullion: iconNames('table-column')[0] };
const REACH = 12; // px
/**
 * Compared with the z part of the frame's y axis, so a lean of up to about 2.5 degrees still
 * counts as upright.
 */
const UPRIGHT = 0.999;

/// A curtain wall as the plan of its storey sees it.
interface Seen {
  curtain: Curtain;
  upright: boolean;
  outline: Point[]; // of an upright one, the two ends of its foot
  /**
   * The extent of the layout along u. A hit is held within it, and footAt maps it onto the two
   * ends of the foot.
   */
  uMin: number;
  uMax: number;
  vMin: number;
}
interface Hit extends Seen {
  u: number;
  v: number | null; // an upright one has no height in plan
}

/// The curtain walls of the storey shown, and the one under the pointer.
function curtainsHere(kit: () => DrawKit) {
  let known: Seen[] = [];
  // The data and level that the list was built from. They are compared by identity, so the list is
  // rebuilt only when S.data is a new object or the level changes; an edit inside the same object
  // would leave old outlines here.
  let knownOf: unknown[] = [];
  const toPlan = () => invert(kit().storeyMatrix(kit().S.level) ?? []);
  const here = (): readonly Seen[] => {
    const { S, writer } = kit();
    const back = toPlan();
    // Without an inverse matrix the last list is given back, which is empty at the start.
    if (!back || (S.data === knownOf[0] && S.level === knownOf[1])) return known;
    knownOf = [S.data, S.level];
    return (known = readCurtains(writer()).filter(({ storey }) => storey === S.level).map((curtain): Seen => {
      const { totals: { uMin, uMax, vMin } } = layoutCurtain(curtain);
      const upright = Math.abs(curtain.frame.y[2]) >= UPRIGHT;
      // From above an upright wall is just a line, so two points stand for it. footAt and drawHit
      // rely on there being exactly these two.
      const corners: readonly Point[] = upright ? [[uMin, vMin], [uMax, vMin]] : curtain.outline;
      // Each corner goes from the wall's plane to the model and then into the plan of the storey,
      // where its height is dropped.
      const outline = corners.map(([u, v]) => apply(back, ...(fromPlane(curtain.frame, u, v) as [number, number, number])).slice(0, 2) as Point);
      return { curtain, upright, outline, uMin, uMax, vMin };
    }));
  };
  const at = (p: Point): Hit | null => {
    const m = kit().storeyMatrix(kit().S.level);
    if (!m) return null;
    let best: Seen | null = null;
    // Starting from the reach instead of infinity means that a wall further away can't become the
    // best one.
    let nearest = kit().pv.pxToMm(REACH);
    for (const each of here()) {
      // The remainder closes the outline. For a foot of two points it measures the same segment
      // twice, which does not change the minimum.
      const edges = each.outline.map((q, i) => segmentDistance(p, q, each.outline[(i + 1) % each.outline.length]));
      // Inside a sloping or level wall the distance is 0, so no later wall can take its place. An
      // upright one is measured to its foot.
      const off = !each.upright && inPolygon(each.outline, p) ? 0 : Math.min(...edges);
      if (off < nearest) [best, nearest] = [each, off];
    }
    if (!best) return null;
    const { frame } = best.curtain;
    // The plan gives x and y only, so z is solved from the plane: with a normal of [0.6, 0, 0.8]
    // and a pointer 400 from the origin in x, z lies 300 below it. An upright plane has a normal
    // with almost no z to divide by, so it takes the height of its origin.
    const [x, y] = apply(m, p[0], p[1], 0);
    // straight above or below the pointer, where the system's plane is
    const z = best.upright ? frame.o[2] : frame.o[2] - (frame.n[0] * (x - frame.o[0]) + frame.n[1] * (y - frame.o[1])) / frame.n[2];
    const [u, v] = toPlane(frame, [x, y, z] as Vector);
    // A pointer a little past the end of the foot counts as being at that end.
    return { ...best, u: Math.min(Math.max(u, best.uMin), best.uMax), v: best.upright ? null : v };
  };
  return { here, at };
}

/**
 * For upright walls only. With uMin 0 and uMax 6000, a u of 1500 lies a quarter of the way from a
 * to b. The 1 stands in for a length of 0, which can't be divided by.
 */
const footAt = ({ outline: [a, b], uMin, uMax }: Seen, u: number): Point => mix(a, b, (u - uMin) / (uMax - uMin || 1));

function drawHit(overlay: Parameters<NonNullable<DrawExtension['overlay']>>[0], hit: Hit): void {
  const { outline, upright, curtain } = hit;
  if (!upright) return void overlay.walls.push(outline);
  const u = unit(sub(outline[1], outline[0])) ?? [1, 0];
  // The band is at least 60 wide, 30 to each side, so a thin wall can still be seen.
  const half = Math.max(curtain.panel.thickness, curtain.mullion.depth, 60) / 2;
  const n: Point = [-u[1], u[0]];
  overlay.walls.push([along(outline[0], n, -half), along(outline[1], n, -half), along(outline[1], n, half), along(outline[0], n, half)]);
  overlay.points.push(...curtain.linesU.map(({ at }) => footAt(hit, at)));
}

export function curtainGridTool(kit: () => DrawKit): DrawExtension {
  const { at } = curtainsHere(kit);
  let hit: Hit | null = null;
  /// The grid line that a click takes away, or -1.
  const lineUnder = ({ curtain, u }: Hit) => {
    const i = nearestLine(curtain.linesU, u);
    return i >= 0 && Math.abs(curtain.linesU[i].at - u) <= kit().pv.pxToMm(REACH / 2) ? i : -1;
  };
  return {
    tools: ['curtaingrid'],
    face: () => ({ label: kit().t('curtain.tool.grid'), icon: icons.curtaingrid, hint: kit().t('curtain.hint.grid') }),
    toolChanged: () => void (hit = null),
    move(p, event) {
      hit = at(p) && at(kit().snapAt(p, event).p);
      kit().redrawOverlay();
    },
    click(p, event) {
      const { commit, status, t, snapAt } = kit();
      // The bare pointer has to be on a wall first. The snapped place then gives the exact u, and
      // if snapping led off the walls the bare place is used again.
      const found = at(p) && (at(snapAt(p, event).p) ?? at(p));
      if (!found) return status(t('curtain.err.nosystem'), true);
      if (!found.upright) return status(t('curtain.err.face'), true);
      const i = lineUnder(found);
      // A removal goes by the index of the line, an addition by its place along u.
      commit(gridChange(found.curtain.guid, i >= 0 ? { dir: 'u', remove: i } : { dir: 'u', add: found.u }), { label: t('curtain.system'), verb: t('model.verb.changed') });
    },
    overlay(overlay) {
      if (kit().S.tool !== 'curtaingrid' || !hit) return;
      drawHit(overlay, hit);
      if (!hit.upright) return;
      const i = lineUnder(hit);
      const u = i >= 0 ? hit.curtain.linesU[i].at : hit.u;
      const p = footAt(hit, u);
      overlay.grips.push({ p, hot: true });
      if (i >= 0) return void (overlay.hud = { p, text: kit().t('curtain.grid.remove') });
      // The nearest of these on each side of u bound the two lengths shown: with 0, 2000, 4000 and
      // 6000, a u of 2600 gives 600 and 1400. Since u is held between uMin and uMax, neither side
      // is ever empty.
      const ends = [hit.uMin, ...hit.curtain.linesU.map((line) => line.at), hit.uMax];
      const [from, to] = [Math.max(...ends.filter((end) => end <= u)), Math.min(...ends.filter((end) => end >= u))];
      for (const [a, b] of [[from, u], [u, to]]) if (b - a > 1) overlay.dims.push({ a: footAt(hit, a), b: footAt(hit, b), text: lenMark(b - a, kit().units), offPx: 20 });
    },
  };
}

type Which = NonNullable<MullionChange['dir']>;

export function mullionTool(kit: () => DrawKit): DrawExtension {
  const { at } = curtainsHere(kit);
  const settings = { size: CURTAIN_DEFAULTS.mullion, on: true, dir: 'u' as Which, height: 0 };
  let hit: Hit | null = null;
  let options: HTMLElement | null = null;

  const fill = () => {
    const { t, units, status, faceChanged } = kit();
    options ??= h('div', { class: 'plan-options' });
    // A select works with strings, so width and depth together form the key by which the chosen
    // profile is found again.
    const name = ({ width, depth }: typeof settings.size) => `${width}:${depth}`;
    const sizes = MULLION_PROFILES.map((size) => [name(size), `${lenMark(size.width, units)} × ${lenMark(size.depth, units)}`] as const);
    // Whether mullions go on, and where, decides which fields there are, so a change to either
    // rebuilds the options. Height and size are only stored.
    const redo = () => {
      fill();
      faceChanged();
    };
    options.replaceChildren(
      optionField(t('curtain.mullion'), selectInput([['yes', t('curtain.mullion.on')], ['no', t('curtain.mullion.off')]], settings.on ? 'yes' : 'no', 'cwon', (value) => ((settings.on = value === 'yes'), redo()))),
      optionField(t('curtain.mullion.where'), selectInput((['u', 'v', 'border', 'all'] as const).map((dir) => [dir, t(`curtain.mullion.${dir}`)] as const), settings.dir, 'cwdir', (value) => ((settings.dir = value as Which), redo()))),
      ...(settings.dir === 'v' ? [optionField(t('curtain.mullion.height'), lengthInput(settings.height || null, 'cwat', (mm) => void (settings.height = mm), { refused: () => status(t('model.err.length'), true) }))] : []),
      ...(settings.on ? [optionField(t('curtain.mullion.size'), selectInput(sizes, name(settings.size), 'cwsize', (value) => void (settings.size = MULLION_PROFILES.find((size) => name(size) === value) ?? settings.size)))] : []),
    );
    return options;
  };

  return {
    tools: ['mullion'],
    face: () => ({ label: kit().t('curtain.tool.mullion'), icon: icons.mullion, options: options ?? fill(), hint: kit().t('curtain.hint.mullion') }),
    toolChanged(name) {
      hit = null;
      if (name === 'mullion') fill();
    },
    move(p) {
      hit = at(p);
      kit().redrawOverlay();
    },
    click(p) {
      const { commit, status, t } = kit();
      const found = at(p);
      if (!found) return status(t('curtain.err.nosystem'), true);
      const { dir, on, size, height } = settings;
      const { curtain, u, v, vMin } = found;
      // When mullions are taken off, false is spread here, which adds nothing, so no size goes
      // along.
      const change: MullionChange = { dir, on, ...(on && size) };
      // The border and all choices need no line; only u and v have to name one.
      if (dir === 'u' || dir === 'v') {
        const lines = dir === 'u' ? curtain.linesU : curtain.linesV;
        if (!lines.length) return status(t('curtain.err.nolines'), true);
        // A typed height counts up from the lower edge: with vMin at 100, typing 2000 looks near
        // 2100. Without one the clicked v is used, but that is null on an upright wall, so the
        // user is asked for a height.
        const place = dir === 'u' ? u : height ? vMin + height : v;
        if (place === null) return status(t('curtain.err.typeat'), true);
        // The nearest line is taken however far it is from the click, as there is no reach to keep
        // to here.
        change.line = nearestLine(lines, place);
      }
      commit(mullionChange(curtain.guid, change), { label: t('curtain.mullion'), verb: t('model.verb.changed') });
    },
    overlay(overlay) {
      if (kit().S.tool !== 'mullion' || !hit) return;
      drawHit(overlay, hit);
      const { curtain, upright, u } = hit;
      // A single line can be marked only as a point on the foot, so the grip needs an upright
      // wall, the u direction and at least one line to index.
      if (!upright || settings.dir !== 'u' || !curtain.linesU.length) return;
      overlay.grips.push({ p: footAt(hit, curtain.linesU[nearestLine(curtain.linesU, u)].at), hot: true });
    },
  };
}
