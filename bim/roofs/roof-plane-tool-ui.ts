/// Drawing roof planes: an outline whose first edge is the eave. Plans show them dashed with an arrow down the slope.

import { centroidOf, distance, mix, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { SectionContent } from '../core/state';
import { fmtPitch, parsePitch } from '../core/units';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { polyProblem } from '../plan/geometry/space-geometry';
import { createOptions, fieldsOf } from '../plan/tools/options-ui';
import { outlineTool } from '../plan/tools/outline-tool-ui';
import { reading } from '../plan/tools/reading-ui';
import { rowsOf } from '../plan/tools/rows-ui';
import { BAR_DEFAULTS, changeRoofPlane, PLANE_DEFAULTS, PLANE_PSET, placeRoofPlane, planeFrame, readRoofPlanes, removeRoofPlanes, type RoofPlane, type RoofPlaneChanges } from './roof-planes';

const [planeIcon] = iconNames('roof-plane');
const TOOL = 'roofplane';

/// An arrow that points down the slope.
function slopeArrow(outline: readonly Point[]): number[][] {
  // `n` points up the slope, so `deep` is how far the centroid lies from the eave line. In a
  // rectangle 4000 deep it is 2000: the shaft runs 1200 towards the eave and ends 800 short of it.
  const { o, u, n } = planeFrame(outline);
  const from = centroidOf(outline);
  const deep = (from[0] - o[0]) * n[0] + (from[1] - o[1]) * n[1];
  const tip: Point = [from[0] - n[0] * deep * 0.6, from[1] - n[1] * deep * 0.6];
  // The arrowhead shrinks with a shallow plane and stops growing at 150: `deep` 500 gives 100,
  // 2000 gives 150.
  const wing = Math.min(150, deep * 0.2);
  // One shaft and two barbs, each as ax, ay, bx, by. The barbs go back up the slope from the tip,
  // half as far sideways as along.
  return [[...from, ...tip], ...[-1, 1].map((way) => [...tip, tip[0] + n[0] * wing + u[0] * wing * 0.5 * way, tip[1] + n[1] * wing + u[1] * wing * 0.5 * way])];
}

export function roofPlaneTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // One object shared by the option fields, the pitch readout and `finish`, so what was set for
  // one plane still holds for the next. The bar sizes `barW` and `barD` have no field here and
  // keep their defaults.
  const settings = { ...PLANE_DEFAULTS, glazed: false, ...BAR_DEFAULTS };
  const options = createOptions(kit, () => {
    const { number, length, flag } = fieldsOf(settings);
    return [
      number('pitch', t('roof.pitch'), 0, 79, '°'),
      flag('glazed', t('res.rp.glazed')),
      ...(settings.glazed ? [length('along', t('res.rp.along'), 100), length('across', t('res.rp.across'), 100)] : [length('thickness', t('floor.thickness'))]),
    ];
  });
  const tool = outlineTool(kit, {
    tool: TOOL,
    // The hint follows the points set so far: one text before the first, another until the eave
    // has its second end, then none.
    face: () => ({ label: t('res.roofplane'), icon: planeIcon, ...(kit().S.chain.length < 2 ? { hint: t(kit().S.chain.length ? 'res.rp.hud.eave' : 'res.rp.hud.start') } : {}) }),
    options,
    measure: () => fmtPitch(settings.pitch, kit().units),
    refused: 'res.err.plane',
    finish(points) {
      // Without a level nothing is placed and the result is false; otherwise it tells whether
      // `commit` returned something.
      const { level, commit } = kit();
      const { pitch, thickness, glazed, along, across, barW, barD } = settings;
      const spec = { points, pitch, thickness, glazed: glazed ? { along, across, barW, barD } : null };
      return !!level && !!commit(placeRoofPlane({ level: level.guid, ...spec }), { label: t('res.roofplane'), verb: t('model.verb.placed') });
    },
  });
  return {
    ...tool,
    overlay(overlay) {
      tool.overlay!(overlay);
      // The eave runs from `a` to `b`, but only a third point gives the outline a depth, so the
      // arrow waits for it. An eave shorter than 1 has no usable direction and is skipped too.
      const [a, b, c] = kit().S.chain;
      if (kit().S.tool !== TOOL || !c || distance(a, b) < 1) return;
      overlay.lines.push([...a, ...b], ...slopeArrow(kit().S.chain));
    },
  };
}

/**
 * A plane counts by its storey or by the level it is set on. That is wider than what `scene`
 * draws, which goes by the level alone.
 */
export const planesHere = (kit: () => DrawKit) =>
  reading(kit, (w, level) => readRoofPlanes(w).filter((plane) => plane.storey === level || w.byGuid(plane.level) === level), []);

export function roofPlanePicture(kit: () => DrawKit, planes: () => readonly RoofPlane[]): DrawExtension {
  // Undoes the `kb + id` of the scene keys. The id of a part leads to its whole plane.
  const mine = (key: number) => planes().find(({ id, parts }) => [id, ...parts].includes(key - kit().kb));
  return {
    tools: [],
    scene(scene) {
      const { kb, S } = kit();
      if (S.kind === 'rcp') return;
      for (const { id, guid, points, level, glazed, pitch } of planes()) {
        // from the level above, the slab itself is in sight
        if (kit().level?.guid !== level) continue;
        const sides = points.map((p, i) => [...p, ...points[(i + 1) % points.length]]);
        // Glazing gets a line from the middle of the eave to the middle of the edge between the
        // third and fourth points. A triangle has no fourth, so the line ends at its tip.
        const middle = glazed ? [[...mix(points[0], points[1], 0.5), ...mix(points[2], points[3] ?? points[2], 0.5)]] : [];
        // A pitch of 0 has no downhill side and gets no arrow.
        scene.symbols.push({ key: kb + id, guid, poly: points, dashed: [...sides, ...middle], ...(pitch && { thin: slopeArrow(points) }), pickLines: sides, roof: true });
      }
    },
    pick(key) {
      const plane = mine(key);
      return plane ? { kind: 'roofplane', guid: plane.guid, label: kit().t('res.roofplane') } : null;
    },
    // A plane picked several times, as through its parts, is removed once.
    remove: (items) => removeRoofPlanes([...new Set(items.map(({ guid }) => guid))]),
  };
}

/// What the grips of its corners and edges need of a picked plane. They take and give its outline.
export function planeOutline(kit: DrawKit, id: number) {
  // Goes by the plane's own id; a part's id gives null here, unlike in picking.
  const plane = readRoofPlanes(kit.writer()).find((each) => each.id === id);
  return plane ? {
    id,
    guid: plane.guid,
    label: kit.t('res.roofplane'),
    points: plane.points,
    reshape: (points: Point[]) => changeRoofPlane(plane.guid, { points }),
    problem: (points: Point[]) => (polyProblem(points) ? 'res.err.plane' : null),
  } : null;
}

/**
 * Gives rows only when every picked id is a plane or a part of one; a mixed selection gets null.
 */
export function roofPlaneSection(kit: DrawKit, planes: readonly RoofPlane[], ids: ReadonlySet<number>): SectionContent[] | null {
  const found = planes.filter(({ id, parts }) => ids.has(id) || parts.some((part) => ids.has(part)));
  if (!found.length || ![...ids].every((id) => found.some((one) => one.id === id || one.parts.includes(id)))) return null;
  const { t, units } = kit;
  const rows = rowsOf<RoofPlane, RoofPlaneChanges>(kit, found, t('res.roofplane'), ({ guid }, changes) => changeRoofPlane(guid, changes));
  // The bar rows read `glazed!`, so they need all found planes to be glazed. One solid plane among
  // them brings the thickness row instead.
  const bars = found.every(({ glazed }) => glazed);
  // Each row sends just the field it edits, such as `along` alone within `glazed`. The base may go
  // below zero, hence its lower limit of -Infinity.
  return [{
    id: PLANE_PSET,
    title: t('plan.size'),
    rows: [
      rows.text('roof.pitch', ({ pitch }) => fmtPitch(pitch, units), (text) => ({ pitch: parsePitch(text) })),
      rows.length('res.rp.base', ({ base }) => base, (base) => ({ base }), -Infinity),
      rows.flag('res.rp.glazed', ({ glazed }) => !!glazed, (on) => ({ glazed: on ? {} : false })),
      ...(bars
        ? [
            rows.length('res.rp.along', ({ glazed }) => glazed!.along, (along) => ({ glazed: { along } }), 100),
            rows.length('res.rp.across', ({ glazed }) => glazed!.across, (across) => ({ glazed: { across } }), 100),
            rows.length('res.rp.barwidth', ({ glazed }) => glazed!.barW, (barW) => ({ glazed: { barW } }), 10),
          ]
        : [rows.length('floor.thickness', ({ thickness }) => thickness, (thickness) => ({ thickness }))]),
    ],
  }];
}
