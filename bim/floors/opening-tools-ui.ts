/// Cutting holes: shafts through all floors between two levels, openings in one floor, ceiling or roof, and hatches.

import { centroidOf, inPolygon, polygonArea, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { outlineTool } from '../plan/tools/outline-tool-ui';
import { reading } from '../plan/tools/reading-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { levelsBeside } from '../model/levels';
import { addFloorOpening } from './floor-ops';
import { cornersOf, hostFor, placeHatch } from './hatches';
import { hostsOf, type Host } from './hosts';
import { placeShaft, readShafts, type Shaft } from './shafts';

const [shaftIcon, openingIcon, hatchIcon] = iconNames('box-align-top', 'square-dashed', 'square-arrow-down');
/**
 * Each value is also the end of a text key, `floor.way.rect` or `floor.way.corners`, so a new way
 * needs a text too.
 */
const WAYS = ['rect', 'corners'] as const;
const UNDER = -10; // mm

/**
 * The settings live in this closure and are shared by the options and by `finish`, so they last
 * from one shaft to the next.
 */
export function shaftTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  // NaN stands for an offset not chosen yet. It can't be 0, since 0 is an offset that a person may
  // want.
  const settings = { way: 'rect' as (typeof WAYS)[number], name: '', base: '', top: '', baseOffset: NaN, topOffset: 0 };
  /// Until the person says otherwise, a shaft goes through the floor that it is drawn on and through the next one.
  const range = () => {
    const { S, level, levelAbove } = kit();
    const levels = levelsBeside(S.data?.levels ?? [], S.level);
    // Relies on levels running from low to high. On the lowest level the index is -1, which reads
    // as undefined, as it does when the level isn't found.
    const below = levels[levels.findIndex(({ id }) => id === S.level) - 1];
    // a level's floor hangs under it, so below the lowest one the shaft starts a little deeper
    const baseOffset = Number.isNaN(settings.baseOffset) ? (below || settings.base ? 0 : UNDER) : settings.baseOffset;
    // Drawn on the middle one of three levels, the shaft runs from the lowest to the highest. On
    // the lowest it runs from that level, 10 mm deeper, to the next; on the highest, from the one
    // below to the highest itself.
    return { from: settings.base || ((below ?? level)?.guid ?? ''), to: settings.top || ((levelAbove ?? level)?.guid ?? ''), baseOffset };
  };
  const options = createOptions(kit, () => {
    const { choice, text, length } = fieldsOf(settings);
    const { from, to, baseOffset } = range();
    const { S } = kit();
    // The choices carry GlobalIds, as `placeShaft` expects, while `S.level` is compared with the
    // numeric ids.
    const levels = levelsBeside(S.data?.levels ?? [], S.level).map(({ guid, name }) => [guid, name] as const);
    // Shows the derived level without storing it in the settings, so the default keeps following
    // the level shown until a person picks one.
    const base = { ...choice('base', t('shaft.from'), levels), value: from } as OptionField;
    const top = { ...choice('top', t('shaft.to'), levels), value: to } as OptionField;
    // Both offsets have no lower limit, because a shaft may start or end below its level.
    return [choice('way', t('floor.way'), WAYS.map((way) => [way, t(`floor.way.${way}`)])), text('name', t('room.name'), t('spaces.shaft')), base, { ...length('baseOffset', t('struct.offset'), -Infinity), value: baseOffset } as OptionField, top, length('topOffset', t('struct.offset'), -Infinity)];
  });
  return outlineTool(kit, {
    tool: 'shaft',
    face: () => ({ label: t('spaces.shaft'), icon: shaftIcon }),
    options,
    rectangle: () => settings.way === 'rect',
    // Works out the range again at the end, so it fits the level shown at that moment. Gives false
    // when there is no level or the commit yields nothing.
    finish(points) {
      const { level, commit } = kit();
      const { name, topOffset } = settings;
      const { from, to, baseOffset } = range();
      return !!level && !!commit(placeShaft({ storey: level.guid, points, name, base: from, top: to, baseOffset, topOffset }), { label: settings.name || t('spaces.shaft'), verb: t('model.verb.drew') });
    },
  });
}

/// What can be cut on the storey shown.
const hostsHere = (kit: () => DrawKit) => reading(kit, (w, level): Host[] => hostsOf(w).filter(({ storey }) => storey === level), []);
const HOSTS = ['floor', 'ceiling', 'roof'] as const;
type HostKind = (typeof HOSTS)[number];
/**
 * A sketched floor has a kind of its own but is offered as a floor, since the options know only
 * the three in `HOSTS`.
 */
const isKind = (host: Host, kind: HostKind) => host.kind === kind || (kind === 'floor' && host.kind === 'drawnfloor');

/**
 * The person chooses a kind of element; which one is cut follows from where the outline lies.
 */
export function openingTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const hosts = hostsHere(kit);
  const settings = { way: 'rect' as (typeof WAYS)[number], host: 'floor' as HostKind };
  const options = createOptions(kit, () => {
    const { choice } = fieldsOf(settings);
    return [choice('way', t('floor.way'), WAYS.map((way) => [way, t(`floor.way.${way}`)])), choice('host', t('shaft.host'), HOSTS.map((kind) => [kind, t(`shaft.host.${kind}`)]))];
  });
  return outlineTool(kit, {
    tool: 'vopening',
    face: () => ({ label: t('spaces.tool.vopening'), icon: openingIcon }),
    options,
    rectangle: () => settings.way === 'rect',
    finish(points) {
      const { level, commit, status } = kit();
      // Only the centroid has to lie in the host, so an outline may reach over its edge. Of
      // several hosts the smallest wins: with a raised area of 2 m² inside a floor of 20 m², the
      // raised area is cut.
      const middle = centroidOf(points);
      // a raised area lies in a larger floor, which is cut out under it
      const [host] = hosts()
        .filter((each) => isKind(each, settings.host) && inPolygon(each.outline.poly, middle))
        .sort((a, b) => Math.abs(polygonArea(a.outline.poly)) - Math.abs(polygonArea(b.outline.poly)));
      // Stops before any operation is built, as both branches below need the host's GlobalId.
      if (!level || !host) {
        status(t('shaft.nohost'), true);
        return false;
      }
      // a sketched floor keeps its openings itself, so that they move with it
      const operation = host.kind === 'drawnfloor' ? addFloorOpening(host.guid, points) : placeShaft({ kind: 'vertical', storey: level.guid, points, host: host.guid });
      return !!commit(operation, { label: t('spaces.vopening'), verb: t('model.verb.added') });
    },
  });
}

export function hatchTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const hosts = hostsHere(kit);
  const settings = { kind: 'ceiling' as 'floor' | 'ceiling', width: 700, length: 1200, angle: 0, ladder: true };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length, number, flag } = fieldsOf(settings);
    // Width and length start at 150 mm; the angle is in degrees and may be negative.
    return [
      choice('kind', t('shaft.host'), [['ceiling', t('shaft.host.ceiling')], ['floor', t('shaft.host.floor')]]),
      length('width', t('struct.width'), 150),
      length('length', t('struct.length'), 150),
      number('angle', t('grid.angle'), -360, 360, '°'),
      flag('ladder', t('hatch.ladder')),
    ];
  });
  // Used by both `click` and `show`, so the preview has the same size and angle as the hatch that
  // is placed.
  const rect = ([x, y]: Point) => ({ x, y, width: settings.width, length: settings.length, rot: settings.angle });
  return spotTool(kit, {
    tool: 'hatch',
    snaps: true,
    face: () => ({ label: t('model.hatch'), icon: hatchIcon, hint: t('hatch.hint') }),
    options,
    click(p) {
      const { level, commit } = kit();
      if (level) commit(placeHatch({ storey: level.guid, kind: settings.kind, ladder: settings.ladder, ...rect(p) }), { label: t('model.hatch'), verb: t('model.verb.placed') });
    },
    show(overlay, p) {
      const points = cornersOf(rect(p));
      overlay.walls.push(points);
      // Marks the preview as bad where `hostFor` finds nothing of the chosen kind on this storey
      // to hold the hatch.
      overlay.bad = !hostFor(kit().writer(), { storey: kit().S.level, kind: settings.kind, points }, hosts());
    },
    // Switches between two positions, 0 to 90 and back, or 30 to 120 and back. Half a turn would
    // put the rectangle on the same ground again.
    turn: () => void (settings.angle = (settings.angle + 90) % 180),
  });
}

/// Shafts and openings as architects draw them: a cross over the hole.
export function openingsPicture(kit: () => DrawKit, openings: () => readonly Pick<Shaft, 'id' | 'points'>[]): DrawExtension {
  // Offers no tools; it only adds to the scene.
  return {
    tools: [],
    scene(scene) {
      const { kb } = kit();
      for (const { id, points } of openings()) {
        // One segment per edge, as x and y of its start and then of its end. The remainder joins
        // the last corner to the first.
        const ring = points.map((p, i) => [...p, ...points[(i + 1) % points.length]]);
        const half = Math.floor(points.length / 2);
        // Four corners get both diagonals. Other outlines get one line from the first corner to
        // the one halfway round: from index 0 to 3 with six corners, to 2 with five.
        const cross = points.length === 4 ? [[...points[0], ...points[2]], [...points[1], ...points[3]]] : [[...points[0], ...points[half]]];
        // The cross is drawn dashed and also serves as the lines to pick the opening by.
        scene.symbols.push({ key: kb + id, thin: ring, dashed: cross, pickLines: cross });
      }
    },
  };
}

/// The shafts and openings that a person sketched on the storey shown; hatches and areas look after theirs.
export const shaftsHere = (kit: () => DrawKit) => reading(kit, (w, level): Shaft[] => readShafts(w).filter(({ owner, storey }) => !owner && w.byGuid(storey) === level), []);
