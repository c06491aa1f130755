/// The tools that make ground: spot heights, building pads, paving and regions.

import { DETAILS } from '../../../engines/terrain';
import { loopAt } from '../../../base/loops';
import { apply, I4, invert, pointThrough } from '../../ifc/geometry/math';
import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import { isMetric } from '../../core/units';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { outlineTool } from '../../plan/tools/outline-tool-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { loopsOf } from '../../walls/loops/kept-loops';
import { groundDetail, groundFromFile, setGroundDetail } from './ground-file-ui';
import { heightMark } from './ground-here-ui';
import { HARD_KINDS, placeHardscape, type HardKind } from './hardscape';
import { PAD_DEFAULTS, placePad } from './pad-ops';
import { offsetOut, PAD_SLOPES } from './pads';
import { placeRegion, REGION_KINDS, type RegionKind } from './regions';
import { FT, placeTerrain, readTerrain } from './terrain';

/**
 * The icons are taken by position, so the names must stay in the same order as the constants.
 */
const [terrainIcon, padIcon, pavingIcon, regionIcon, fileIcon, checkIcon] = iconNames('mountain', 'square-rounded', 'grid-pattern', 'polygon', 'file-import', 'check');

/**
 * Also lists the brush and planting tools, which are built elsewhere, because installTerrain tests
 * the current tool against this list to know whether ground work is going on.
 */
export const GROUND_TOOLS = ['terrain', 'pad', 'paving', 'region', 'brush', 'tree', 'planting'];

/**
 * Takes points from the plan's coordinates to the world's, in which outlines and spots are stored.
 * The height is passed as 0 and cut off again. Without a plan matrix the two systems are the same
 * and the points are merely copied.
 */
export const toWorld = ({ S }: DrawKit, points: readonly Point[]): Point[] => points.map(([x, y]) => (S.planM ? (apply(S.planM, x, y, 0).slice(0, 2) as Point) : [x, y]));

interface Spot {
  p: Point; // world
  z: number;
}

/**
 * Collects spot heights by clicks and makes a terrain of them. The spots live in this closure
 * until the tool changes; the options, the pointer's overlay and the painted labels all read them
 * from here.
 */
export function terrainTool(app: HalvynContext, kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // The height that the next click gives its spot.
  const settings = { z: 0 };
  let spots: Spot[] = [];
  // The way back from toWorld: the spots as the plan shows them. A missing matrix, or one that
  // cannot be inverted, counts as the identity.
  const here = () => {
    const back = invert(kit().S.planM ?? I4) ?? I4;
    return spots.map((spot) => ({ ...spot, p: pointThrough(back)(spot.p) }));
  };
  const make = () => {
    const { commit, status, units } = kit();
    // Three spots are the fewest that span a surface.
    if (spots.length < 3) return status(t('res.err.spots'), true);
    // Flattened to x, y, z triples: spots at (0, 0) with height 100 and (5000, 0) with height 250
    // become 0, 0, 100, 5000, 0, 250. toolChanged reads them back in the same layout.
    const points = spots.flatMap(({ p, z }) => [...p, z]);
    // Asked before the commit, because the question is about the terrain that was there until now.
    // The message comes last, once the new one is in place.
    const shaped = readTerrain(kit().writer())?.brush;
    const done = commit(placeTerrain({ source: 'sketch', points, interval: isMetric(units) ? 500 : FT }), { label: t('res.terrain'), verb: t('model.verb.placed') });
    if (done) kit().setTool('select');
    if (done && shaped) status(t('res.tr.unshaped'));
  };
  /// Not under the application's guard: what is busy takes no change.
  const read = async () => {
    if (await groundFromFile(app, kit())) kit().setTool('select');
  };
  // The list is built by a function, so a refresh picks up the present number of spots and the
  // present detail.
  const options = createOptions(kit, (): OptionField[] => [
    fieldsOf(settings).length('z', t('res.tr.height'), -Infinity),
    { kind: 'note', id: 'count', label: t('res.tr.spots', { n: spots.length }) },
    { kind: 'button', id: 'make', label: t('res.tr.make'), icon: checkIcon, run: make },
    {
      kind: 'choice', id: 'detail', label: t('res.tr.detail'), tip: t('res.tr.detail.title'), value: String(groundDetail()),
      choices: DETAILS.map((n) => [String(n), t('res.tr.detail.n', { n: n.toLocaleString('en') })]),
      // Choices carry their values as text, so the number is restored here.
      set: (n) => setGroundDetail(Number(n)),
    },
    { kind: 'button', id: 'file', label: t('res.tr.file'), icon: fileIcon, tip: t('res.tr.file.tip'), run: () => void read() },
  ]);
  // To be called after a change to the spots: the count in the options, the hint on the tool's
  // face and the labels over the plan all depend on them.
  const shown = () => {
    options.refresh();
    kit().faceChanged();
    kit().redrawOverlay();
  };
  const tool = spotTool(kit, {
    tool: 'terrain',
    snaps: true,
    face: () => ({ label: t('res.terrain'), icon: terrainIcon, hint: t(spots.length ? 'res.tr.hint' : 'res.tr.hint0') }),
    options,
    click(p) {
      const [world] = toWorld(kit(), [p]);
      // A click within 1 mm of an existing spot gives that spot the new position and height in its
      // old place in the list. A second spot there would put two heights on one point.
      const same = spots.findIndex((spot) => distance(spot.p, world) < 1);
      kit().status('');
      spots = same < 0 ? [...spots, { p: world, z: settings.z }] : spots.with(same, { p: world, z: settings.z });
      shown();
    },
    show(overlay, p) {
      // The overlay is drawn in plan coordinates, so it takes the converted spots, not the stored
      // ones.
      overlay.points.push(...here().map((spot) => spot.p));
      overlay.hud = { p, text: heightMark(settings.z, kit().units) };
    },
  });
  kit().pv.overlays.push((ctx, view, colours) => {
    // The painter stays registered whichever tool is active, so it has to check for itself.
    if (kit().S.tool !== 'terrain') return;
    ctx.font = `500 11px ${colours.font}`;
    ctx.textBaseline = 'middle';
    for (const { p, z } of here()) {
      const [x, y] = view.toScreen(p);
      // A wide stroke in the sheet's colour goes under the text, so that the figure stays legible
      // over lines. The fill must come second, or the stroke would cover it.
      ctx.lineWidth = 3;
      ctx.strokeStyle = colours.sheet;
      ctx.strokeText(heightMark(z, kit().units), x + 7, y - 7);
      ctx.fillStyle = colours.action;
      ctx.fillText(heightMark(z, kit().units), x + 7, y - 7);
    }
  });
  return {
    ...tool,
    toolChanged(name) {
      if (name === 'terrain') {
        // spots that were set before can be added to
        const terrain = kit().ed ? readTerrain(kit().writer()) : null;
        // Only a terrain that was itself made from spots is loaded for more of them. For one from
        // another source, or for none, the tool starts empty.
        const { pts } = terrain?.source === 'sketch' ? terrain : { pts: [] };
        // Nine numbers make three spots; the last takes entries 6, 7 and 8.
        spots = Array.from({ length: pts.length / 3 }, (_, i) => ({ p: [pts[3 * i], pts[3 * i + 1]], z: pts[3 * i + 2] }));
      } else spots = [];
      // This method replaces the one spread in from the spot tool, so that one has to be called by
      // hand.
      tool.toolChanged?.(name);
    },
    // Enter counts as handled even when there are too few spots, as make then reports it.
    // Backspace takes back the last spot in the list; with none left the key is passed on as
    // unhandled.
    key(_, key) {
      if (key === 'enter') make();
      else if (key === 'backspace' && spots.length) {
        spots = spots.slice(0, -1);
        shown();
      } else return false;
      return true;
    },
    /// A height can be typed without going to its field.
    typed(character) {
      const field = options.element.querySelector<HTMLInputElement>('[data-option="z"] input');
      if (!field) return false;
      // The typed character replaces what the field held, and with the focus there the following
      // keys go straight into it.
      field.focus();
      field.value = character;
      return true;
    },
  };
}

export function padTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // A copy, so that edits in the options leave the shared defaults alone.
  const settings = { ...PAD_DEFAULTS };
  const options = createOptions(kit, (): OptionField[] => {
    const { length, number } = fieldsOf(settings);
    return [length('margin', t('res.pad.margin'), 0), length('depth', t('res.pad.depth'), -Infinity), number('slope', t('res.pad.slope'), ...PAD_SLOPES)];
  });
  // Finds the wall loop around the pointer on the level shown, for the preview only; placePad gets
  // the clicked point as its seed. Without an open model or a level there is nothing to find.
  const loopUnder = (p: Point) => {
    const { ed, S } = kit();
    return ed && S.level ? loopAt(loopsOf(kit().writer(), S.level).outlines, p) : undefined;
  };
  return spotTool(kit, {
    tool: 'pad',
    face: () => ({ label: t('res.pad'), icon: padIcon, hint: t('res.pad.hint') }),
    options,
    click(p) {
      const { level, commit } = kit();
      if (level && commit(placePad({ level: level.guid, seed: p, ...settings }), { label: t('res.pad'), verb: t('model.verb.placed') })) kit().setTool('select');
    },
    show(overlay, p) {
      const loop = loopUnder(p);
      if (loop) overlay.walls.push(offsetOut(loop.poly, settings.margin));
      // The depth counts downwards from the level: at an elevation of 3000 a depth of 300 reads as
      // the height 2700.
      overlay.hud = { p, text: heightMark((kit().level?.elevation ?? 0) - settings.depth, kit().units) };
    },
  });
}

/**
 * Draws an outline by corners or as a rectangle and lays paving of the chosen kind inside it. The
 * settings are read when the outline is finished, so the kind can still be changed while drawing.
 */
export function pavingTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { way: 'corners' as 'corners' | 'rect', kind: 'walk' as HardKind };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice } = fieldsOf(settings);
    return [choice('kind', t('res.hard.kind'), HARD_KINDS.map((kind) => [kind, t(`res.hard.${kind}`)])), ways(kit, choice)];
  });
  return outlineTool(kit, {
    tool: 'paving',
    face: () => ({ label: t('res.paving'), icon: pavingIcon }),
    options,
    rectangle: () => settings.way === 'rect',
    refused: 'res.err.hardscape',
    finish(points) {
      const { level, commit } = kit();
      // Tells the outline tool whether the paving was placed. It is false without a level as well
      // as when the commit does not go through.
      return !!level && !!commit(placeHardscape({ points: toWorld(kit(), points), kind: settings.kind, level: level.guid }), { label: t(`res.hard.${settings.kind}`), verb: t('model.verb.placed') });
    },
  });
}

/**
 * Shared by the paving and region tools, whose settings both hold a way of drawing under the same
 * key.
 */
const ways = (kit: () => DrawKit, choice: (key: 'way', label: string, choices: readonly (readonly [string, string])[]) => OptionField) =>
  choice('way', kit().t('floor.way'), (['corners', 'rect'] as const).map((way) => [way, kit().t(`floor.way.${way}`)]));

/**
 * Works like the paving tool but needs no level, since a region is placed on the terrain by its
 * outline and depth alone.
 */
export function regionTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { way: 'corners' as 'corners' | 'rect', kind: 'lawn' as RegionKind, depth: 200 };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length } = fieldsOf(settings);
    return [choice('kind', t('res.rg.kind'), REGION_KINDS.map((kind) => [kind, t(`res.rg.name.${kind}`)])), length('depth', t('res.rg.depth')), ways(kit, choice)];
  });
  return outlineTool(kit, {
    tool: 'region',
    face: () => ({ label: t('res.region'), icon: regionIcon }),
    options,
    rectangle: () => settings.way === 'rect',
    refused: 'res.err.region',
    finish(points) {
      const { kind, depth } = settings;
      return !!kit().commit(placeRegion({ points: toWorld(kit(), points), kind, depth }), { label: t(`res.rg.name.${kind}`), verb: t('model.verb.placed') });
    },
  });
}

