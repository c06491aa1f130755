/// Sketching floors: corner by corner, as a rectangle, or from the faces of walls. The outline may also become a
/// raised or sunk area of the floor that it lies in.

import type { Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { either } from '../plan/tools/either-ui';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { outlineTool } from '../plan/tools/outline-tool-ui';
import { addPicker, newTypes } from '../assemblies/type-field-ui';
import { placeFloorArea } from './floor-areas';
import { placeDrawnFloor } from './floor-ops';
import { startFloor } from './framing';
import { checkOutline, outlineOf, pickWall, PROBLEM_KEYS, type OutlineItem, type OutlineProblem, type PickFace } from './outline-builder';
import { isMetric } from '../core/units';

/**
 * Offers the floor sketching tool, which takes its outline from drawn corners, a rectangle or
 * clicked walls. The option fields write into one settings object, which is read again when an
 * outline is finished, so the last choice counts. Both ways of drawing end in the same finish
 * step, which commits either an area or a drawn floor. The wall way keeps its own list of clicked
 * walls and derives the outline from it each time it is needed.
 */
const [sketchIcon] = iconNames('polygon');
const REACH = 6; // px beyond a wall

export function floorDrawTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = {
    way: 'corners' as 'corners' | 'rect' | 'walls',
    face: 'outer' as PickFace,
    use: 'floor' as 'floor' | 'landing' | 'roof' | 'raised' | 'sunk',
    kind: 'concrete' as 'concrete' | 'framed' | 'beamblock',
    thickness: 200,
    top: 0,
    by: 150,
  };
  const isArea = () => settings.use === 'raised' || settings.use === 'sunk';
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length } = fieldsOf(settings);
    // The field is copied so that its setter can be wrapped. The original setter is kept first,
    // since calling kind.set from inside the wrapper would call the wrapper itself without end.
    const kind = { ...choice('kind', t('floor.kind'), (['concrete', 'framed', 'beamblock'] as const).map((each) => [each, t(`floor.frame.${each}`)])) } as Extract<OptionField, { kind: 'choice' }>;
    const chosen = kind.set;
    kind.set = (value) => {
      chosen(value);
      // Choosing a kind replaces the thickness, even a typed one, with that kind's starting value,
      // or 200 if it has none.
      settings.thickness = startFloor(value, isMetric(kit().units)).thickness ?? 200;
    };
    return [
      choice('way', t('floor.way'), (['corners', 'rect', 'walls'] as const).map((way) => [way, t(`floor.way.${way}`)])),
      ...(settings.way === 'walls' ? [choice('face', t('floor.face'), (['outer', 'centre', 'inner'] as const).map((face) => [face, t(`floor.face.${face}`)]))] : []),
      choice('use', t('floor.use'), (['floor', 'landing', 'roof', 'raised', 'sunk'] as const).map((use) => [use, t(isFloorUse(use) ? `model.fl.${use}` : `model.fa.${use}`)])),
      ...(isArea() ? [length('by', t('floor.step')), length('thickness', t('floor.thickness'))] : [...addPicker(kit(), 'floor', length('thickness', t('floor.thickness'))), ...(newTypes.floor ? [] : [kind]), length('top', t('floor.offset'), -Infinity)]),
    ];
  });
  const isFloorUse = (use: string) => use === 'floor' || use === 'landing' || use === 'roof';

  const finish = (points: Point[]): boolean => {
    const { level, commit, units } = kit();
    // Returning false tells the caller that nothing was placed, so an outline made from walls is
    // kept for another try.
    if (!level) return false;
    const { use, thickness, top, by } = settings;
    if (use === 'raised' || use === 'sunk') {
      // The field holds a plain amount and the use gives the sign: 150 becomes a step of 150 when
      // raised and -150 when sunk.
      return !!commit(placeFloorArea({ storey: level.guid, points, step: use === 'raised' ? by : -by, thickness }), { label: t(`model.fa.${use}`), verb: t('model.verb.drew') });
    }
    const typeKey = newTypes.floor;
    // With a chosen type no thickness is passed, and placeDrawnFloor gets it by the type key.
    // Otherwise the thickness from the settings comes after the spread, so it wins over the one
    // that startFloor suggests.
    const built = typeKey ? { typeKey } : { ...startFloor(settings.kind, isMetric(units), points), thickness };
    return !!commit(placeDrawnFloor({ storey: level.guid, points, use, offset: top, ...built }), { label: t(`model.fl.${use}`), verb: t('model.verb.drew') });
  };
  const face = () => ({ label: t('floor.sketch'), icon: sketchIcon });
  const sketch = outlineTool(kit, { tool: 'drawfloor', face, options, rectangle: () => settings.way === 'rect', finish, check: (points) => told(kit(), checkOutline(points, true)) });
  const walls = wallOutline(kit, { face, options: options.element, side: () => settings.face, finish });
  return either(() => (settings.way === 'walls' ? walls : sketch), [sketch, walls]);
}

/// The first problem in words, with its two edges, and how many kinds there are beside it.
function told({ t }: DrawKit, problems: readonly OutlineProblem[]): { said: string; at: Point[] } | null {
  const [first] = problems;
  if (!first) return null;
  const [a = '', b = ''] = first.edges ?? [];
  // Kinds are counted, not problems: three problems of two kinds give one other kind.
  const others = new Set(problems.map(({ kind }) => kind)).size - 1;
  const said = t(first.key ?? PROBLEM_KEYS[first.kind], { a, b }) + (others ? ` ${t('model.fl.chk.more', { n: others })}` : '');
  // The places of all problems are returned, although only the first is put into words.
  return { said, at: problems.flatMap(({ at }) => (at ? [at] : [])) };
}

/// An outline from walls that are clicked one after the other.
function wallOutline(
  kit: () => DrawKit,
  { face, options, side, finish }: { face: () => { label: string; icon: string }; options: HTMLElement; side: () => PickFace; finish: (points: Point[]) => boolean },
): DrawExtension {
  // Kept in the order of clicking. The array is replaced and not changed in place.
  let items: OutlineItem[] = [];
  const built = () => {
    // Worked out afresh from the current walls, so the outline follows a wall that changes between
    // clicks.
    const { points, errors, open } = outlineOf(items, kit().wallsHere);
    return { points, open, problems: [...errors, ...checkOutline(points, !open)] };
  };
  // Returns whether there was anything to clear, which is also the answer that escape gives.
  const clear = () => {
    const had = items.length > 0;
    items = [];
    kit().faceChanged();
    return had;
  };
  const done = () => {
    const { t, status } = kit();
    const { points, open, problems } = built();
    const wrong = told(kit(), problems);
    // An open outline is reported first, ahead of any other problem. The picked walls are cleared
    // only if finish succeeds, so a refused outline can still be corrected.
    if (open) status(t('floor.walls.open'), true);
    else if (wrong) status(wrong.said, true);
    else if (finish(points)) clear();
  };
  return {
    tools: ['drawfloor'],
    face: () => ({ ...face(), options, hint: kit().t(items.length ? 'floor.hint.walls2' : 'floor.hint.walls') }),
    toolChanged: () => void (items = []),
    click(p) {
      const { wallsHere, pv, status, t, faceChanged } = kit();
      // The reach is converted from pixels at each click, so it stays the same on screen at any
      // zoom.
      const found = pickWall(wallsHere, items, p, pv.pxToMm(REACH));
      if ('error' in found) return status(t(found.error), true);
      // The face is stored with the wall at the time of the click, so one outline can mix outer,
      // centre and inner faces.
      items = [...items, { wall: found.wall, face: side() }];
      return faceChanged();
    },
    dbl: () => items.length > 2 && done(),
    // Without picked walls the key is left to others. With some, the answer is true for any key,
    // including those that do nothing here.
    key(_, key) {
      if (!items.length) return false;
      if (key === 'enter') done();
      if (key === 'backspace') items = items.slice(0, -1);
      kit().faceChanged();
      return true;
    },
    escape: clear,
    overlay(overlay) {
      if (!items.length) return;
      const { points, open, problems } = built();
      // Each point after the first is joined to the one before it, since index i in the sliced
      // list is the predecessor in the full one. Three points give two lines, with none closing
      // the ring.
      if (open) overlay.lines.push(...points.slice(1).map((p, i) => [...points[i], ...p]));
      else if (points.length > 2) overlay.walls.push(points);
      overlay.points.push(...problems.flatMap(({ at }) => (at ? [at] : [])));
      // An outline still open is not marked bad, and a mark that is already set stays.
      overlay.bad ||= !open && problems.length > 0;
    },
  };
}
