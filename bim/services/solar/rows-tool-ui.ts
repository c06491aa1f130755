/// Rows of solar modules on the ground or a flat roof, set down in the plan with a click. They stand as far apart as the
/// winter sun asks for.

import type { Point } from '../../../base/plane';
import type { Dispose } from '../../../base/dispose';
import { groundLayout, type Rows } from '../../../engines/solar';
import { iconNames } from '../../../shell/icons/icon';
import { apply, invert } from '../../ifc/geometry/math';
import type { HalvynContext } from '../../core/state';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { reading } from '../../plan/tools/reading-ui';
import { addTool } from '../../plan/tools/tool-command-ui';
import { placeArray, readArrays } from './arrays';
import { chosenModule, keepSettings, solarSettings, solarSite } from './settings';

const TOOL = 'pvrows';
const [rowsIcon] = iconNames('solar-panel-2');

/**
 * Moving the pointer stores a point, the overlay lays the rows out there as a preview, and a click
 * lays them out again and commits them. Without a model UI nothing is installed and the returned
 * disposer does nothing.
 */
export function installSolarRows(app: HalvynContext): Dispose {
  const ui = app.ST.modelUi;
  if (!ui) return () => {};
  const kit = () => ui.kit;
  const { t } = app;
  const site = () => solarSite(app.cur()!);
  // The last pointer position in the storey's plan coordinates; null until the pointer moves with
  // the tool chosen.
  let at: Point | null = null;

  const options = createOptions(kit, () => {
    const { rows, place } = solarSettings();
    const { number } = fieldsOf(rows);
    const fields = [
      number('perRow', t('pv.rows.perrow'), 1, 200), number('stack', t('pv.rows.stack'), 1, 6), number('rows', t('pv.rows.rows'), 1, 100),
      number('tilt', t('pv.rows.tilt'), 1, 75, '°'), { ...number('azimuth', t('pv.rows.azimuth'), 0, 359, '°'), tip: t('pv.rows.azimuth.tip') }, { ...number('hours', t('pv.rows.hours'), 0, 5, 'h'), tip: t('pv.rows.hours.tip') },
      ...(site()?.stated ? [] : [{ kind: 'number', id: 'lat', label: t('pv.lat'), least: -90, most: 90, unit: '°', value: place.lat ?? 0, set: (lat: number) => void (place.lat = lat) } satisfies OptionField]),
    ];
    // Each field first sets its value and then has the settings stored. The other way round,
    // storage would lag one change behind.
    return fields.map((field) => ({ ...field, set: (value: never) => ((field as { set(value: never): void }).set(value), keepSettings()) }) as OptionField);
  });

  // The preview and the click share this, so what is placed is what was shown. Null means that
  // there is no site or that groundLayout found no answer.
  const layout = (p: Point): Rows | null => {
    const place = site();
    if (!place) return null;
    const { rows, roof } = solarSettings();
    // Counts are rounded because the settings may hold fractions. The plan point is carried from
    // the storey to the model's axes, where the layout is worked out.
    return groundLayout({ ...rows, perRow: Math.round(rows.perRow), stack: Math.round(rows.stack), rows: Math.round(rows.rows), site: place, module: chosenModule(), orient: roof.orient, gap: roof.gap, origin: apply(kit().writer().storeyWorld(kit().S.level), p[0], p[1], 0) });
  };

  /// Rows on the storey that the plan shows, with the outlines of their modules.
  const drawn = reading(kit, (w, level) => {
    // Arrays are read in the model's axes, while the plan draws in those of the storey, so corners
    // are taken back through the inverse. If there is none, nothing is drawn.
    const back = invert(w.storeyWorld(level));
    return readArrays(w, null).filter(({ mount, line }) => back && mount === 'ground' && w.storeyOfId(line) === level).map(({ line, corners }) => {
      const plan = corners.map((each) => each.map(([x, y, z]) => apply(back!, x, y, z)));
      // Four corners become four edges, each as from x, from y, to x, to y. The remainder closes
      // the outline: after corner 3 comes corner 0.
      return { line, lines: plan.flatMap((p) => p.flatMap((from, i) => [from[0], from[1], p[(i + 1) % 4][0], p[(i + 1) % 4][1]])) };
    });
  }, []);

  return addTool(app, kit, {
    tools: [TOOL],
    kind: 'plan',
    face: () => ({ label: t('pv.rows'), icon: rowsIcon, options: options.element, hint: t(site() ? 'pv.rows.hint' : 'pv.err.nosite') }),
    refresh: () => void (kit().S.tool === TOOL && options.refresh()),
    toolChanged(name) {
      // Forgets the old position, so choosing the tool again shows no preview until the pointer
      // has moved.
      at = null;
      if (name === TOOL) options.refresh();
    },
    move(p) {
      at = p;
      kit().redrawOverlay();
    },
    click(p) {
      const { level, commit } = kit();
      const place = site();
      // A missing storey is named before a missing site, since without a storey there is nowhere
      // to place the rows.
      if (!place || !level) return app.status(t(level ? 'pv.err.nosite' : 'model.err.nolevel'), true);
      const found = layout(p);
      // With the site already checked, a null here can come only from groundLayout.
      if (!found) return app.status(t('pv.err.polar'), true);
      const { rows, roof } = solarSettings();
      const module = chosenModule();
      // The empty name lets placeArray make one from the array's number. A setback has no meaning
      // away from a roof's edges, so it is 0.
      const array = { ...found, name: '', mount: 'ground' as const, module, orient: roof.orient, tilt: rows.tilt, azimuth: rows.azimuth, setback: 0, gap: roof.gap, lat: place.lat };
      // The message with the count comes only if the commit went through.
      if (commit(placeArray({ array, storey: level.guid }), { label: t('pv.undo.add'), verb: t('model.verb.placed') })) app.status(t('pv.placed', { count: found.modules.length, wp: module.wp, kwp: Math.round(found.modules.length * module.wp) / 1000 }), false, true);
      return undefined;
    },
    // the plan's cut would go through the tables
    scene(scene) {
      const { S, kb } = kit();
      if (S.kind !== 'plan') return;
      // The key is the model's key base plus the element's number, and ownKeys must build it the
      // same way for the two to mean one element.
      for (const { line, lines } of drawn()) scene.symbols.push({ key: kb + line, lines: [lines], pickLines: [lines], pen: { w: 0, dash: 'solid', color: '' } });
    },
    ownKeys(keys, kb) {
      // Goes through the same list as the scene, so an array drawn there as outlines is also named
      // here.
      for (const { line } of drawn()) keys.add(kb + line);
    },
    overlay(overlay) {
      if (kit().S.tool !== TOOL || !at) return;
      const back = invert(kit().writer().storeyWorld(kit().S.level));
      const found = back && layout(at);
      if (!found) return;
      // The preview outlines whole tables, not their modules. The height is cut off after the
      // change of axes, as the overlay is flat.
      for (const corners of found.tables) overlay.walls.push(corners.map(([x, y, z]) => apply(back, x, y, z).slice(0, 2) as Point));
      overlay.hud = { p: at, text: t('pv.placed', { count: found.modules.length, wp: chosenModule().wp, kwp: Math.round((found.modules.length * chosenModule().wp) / 10) / 100 }) };
    },
  }, { tool: TOOL, id: 'solar.rows', label: 'pv.rows', icon: 'solar-panel-2', group: 'services', tip: 'pv.rows.tip', more: true });
}
