/// Dimensions between walls, drawn in three clicks: a line of one wall, a line of another, and where the dimension
/// stands. They follow the walls. A picked one takes a typed value, which moves its second wall, and can be locked.

import { along, cross, left, sub, unit, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import { optionField, selectInput } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import { lengthRow } from '../../plan/tools/length-row';
import {
  readWallDimensions, referencePoint, removeWallDimensions, resolveDimension, saveWallDimension, squareDimension,
  type DimensionRecord, type ReadDimension, type Resolution, type WallReference,
} from '../dimensions';
import type { LocationLine } from '../wall';
import { wallGeom } from '../wall-geometry';
import { DIMENSION_HEIGHT, dimFmt, figureSize } from '../dimension-text';
import { mixedNote, readAllDims, unitsRow } from './dimension-units';
import { addHold, makeEqual, removeHolds, setDimension } from '../wall-holds';

/**
 * Draws dimensions between walls, shows the saved ones and edits those that are picked. `read`
 * resolves the saved records against the present walls, and the overlay, the plan, picking and the
 * properties work from its result. While drawing, `refAt` turns the pointer into a wall reference,
 * two clicks fill `picks`, and the third takes its offset from the pointer and saves. `lineOf` and
 * `witnesses` place the lines for the preview and the saved dimensions alike.
 */
const [dimensionIcon] = iconNames('arrow-autofit-width');
const REACH = 14; // px
/**
 * `satisfies` has the compiler check the names against `LocationLine` yet keeps them as literals,
 * from which the type of `reference` is taken.
 */
const LINES = ['center', 'exterior', 'interior', 'coreExterior', 'coreInterior'] as const satisfies readonly LocationLine[];
const AXES = ['aligned', 'x', 'y'] as const;

type Drawn = ReadDimension & Resolution;

/// `height` is that of figures, in mm on paper.
export function dimensionTool(kit: () => DrawKit, height = () => DIMENSION_HEIGHT): DrawExtension & { read(): readonly Drawn[] } {
  let reference: (typeof LINES)[number] = 'center';
  let axis: DimensionRecord['axis'] = 'aligned';
  // Its length is the step of the drawing: none, the first wall, or both walls with only the
  // position left to choose. The hint is chosen by it too.
  let picks: WallReference[] = [];
  let pointer: Point | null = null;
  let options: HTMLElement | null = null;
  let known: readonly ReadDimension[] = [];
  let knownOf: unknown = null;

  /// The dimensions of the plan shown, as the walls stand now.
  const read = (): readonly Drawn[] => {
    const { S, writer, wallsHere, annoKey, level } = kit();
    // Only the records are kept between calls, until the model data is another object. They are
    // resolved on each call, so a dimension follows its walls.
    if (S.data && S.data !== knownOf) {
      knownOf = S.data;
      known = readWallDimensions(writer()).flatMap((each) => (each.issue === undefined ? [each] : []));
    }
    return known.flatMap((each) => {
      // A dimension without a view shows in any view of its storey; one with a view shows only
      // there.
      const shown = each.storey === level?.id && (each.view === annoKey || !each.view);
      const drawn = shown ? resolveDimension(each, wallsHere) : null;
      return drawn?.status === 'ok' ? [drawn] : [];
    });
  };

  const fill = () => {
    const { t } = kit();
    options ??= h('div', { class: 'plan-options' });
    options.replaceChildren(
      optionField(t('walls.dim.line'), selectInput(LINES.map((each) => [each, t(`walls.dim.ref.${each}`)] as const), reference, 'wdref', (value) => void (reference = value as typeof reference))),
      optionField(t('walls.dim.axis'), selectInput(AXES.map((each) => [each, t(`walls.dim.axis.${each}`)] as const), axis, 'wdaxis', (value) => void (axis = value as typeof axis))),
    );
    return options;
  };

  /// The wall reference nearest to the pointer.
  const refAt = (p: Point): WallReference | null => {
    const { wallsHere, pv } = kit();
    let best: WallReference | null = null;
    let nearest = Infinity;
    for (const wall of wallsHere) {
      const g = wallGeom(wall);
      // The station is a share of the wall's length, held between 0 and 1: 1500 along a wall of
      // 5000 gives 0.3, and a pointer past the end gives 1.
      const ref = { wall: wall.guid, reference, station: Math.min(1, Math.max(0, g.param(p).s / g.L)) };
      const at = referencePoint(ref, wallsHere);
      // Measured to the chosen line of the wall, not to its axis. A reference without a point
      // counts as infinitely far and is skipped.
      const away = at ? Math.hypot(at[0] - p[0], at[1] - p[1]) : Infinity;
      // The reach is at least half the thickness plus 1, so zooming in does not shrink it below
      // that: where 14 px are 70 mm, a wall 300 thick still gets 151. On a tie the earlier wall
      // stays.
      if (away >= nearest || away > Math.max(pv.pxToMm(REACH), wall.t / 2 + 1)) continue;
      [best, nearest] = [ref, away];
    }
    return best;
  };

  // Builds an unsaved record and resolves it like a saved one, so preview and click judge by the
  // same rule. Null means fewer than two references or no storey.
  const measured = (refs: readonly WallReference[], offset = 0): (DimensionRecord & Resolution) | null => {
    const { wallsHere, level, annoKey } = kit();
    if (refs.length < 2 || !level) return null;
    const record: DimensionRecord = { guid: '', refs: [refs[0], refs[1]], axis, offset, view: annoKey, level: level.guid };
    return resolveDimension({ ...record, storey: level.id }, wallsHere);
  };
  /// How far the pointer stands to the left of what is measured.
  const offsetAt = ({ a, b }: Resolution, p: Point): number => {
    // Positive on the left of a to b: from [0, 0] to [4000, 0], a pointer at [1000, 600] gives
    // 600. Without a direction the offset is 0.
    const u = a && b && unit(sub(b, a));
    return u && a ? cross(u, sub(p, a)) : 0;
  };
  const forget = () => {
    picks = [];
    kit().faceChanged();
  };

  return {
    tools: ['wdim'],
    read,
    face: () => ({ label: kit().t('walls.dim.title'), icon: dimensionIcon, options: options ?? fill(), hint: kit().t(`walls.dim.hint${picks.length}`) }),
    toolChanged(tool) {
      picks = [];
      // Without a pointer the overlay shows no drawing until the first move, so no old position
      // appears when the tool is taken up again.
      pointer = null;
      if (tool === 'wdim') fill();
    },
    refresh() {
      // If one picked wall is gone from the plan, both picks are dropped, as a remaining second
      // pick would be taken for the first.
      if (picks.some(({ wall }) => !kit().wallsHere.some(({ guid }) => guid === wall))) picks = [];
    },
    move(p) {
      if (kit().S.tool !== 'wdim') return;
      pointer = p;
      kit().redrawOverlay();
    },
    click(p) {
      const { commit, status, t, wallsHere } = kit();
      if (picks.length === 2) {
        const flat = measured(picks);
        if (flat) {
          // Takes only the record's own fields from the resolved result, so the solved points and
          // the status are not saved.
          const { refs, offset: _, view, level } = flat;
          const record: DimensionRecord = { guid: '', refs, axis, offset: offsetAt(flat, p), view, level };
          commit(saveWallDimension(record), { label: t('walls.dim.title'), verb: t('model.verb.drew') });
        }
        // Reached even when nothing was saved, so the third click always ends the drawing.
        return forget();
      }
      const ref = refAt(p);
      if (!ref) return status(t('walls.dim.pickwall'), true);
      if (!picks.length) picks = [ref];
      else {
        const square = squareDimension([picks[0], ref], axis, wallsHere);
        // Squaring may settle on another axis than the chosen one. The choice is then changed, the
        // field rebuilt to match, and the user told.
        if (square.axis !== axis) {
          axis = square.axis;
          fill();
          status(t('walls.dim.autodir', { dir: t(`walls.dim.axis.${axis}`) }));
        }
        // A second wall that gives no usable dimension is refused, and the first pick stays for
        // another try.
        if (measured(square.refs)?.status !== 'ok') return status(t('walls.dim.coincident'), true);
        picks = square.refs;
      }
      kit().faceChanged();
    },
    escape() {
      if (!picks.length) return false;
      forget();
      return true;
    },
    overlay(overlay) {
      const { S, wallsHere, units, selectedKeys, kb } = kit();
      const selected = new Set(selectedKeys());
      // Picked dimensions are marked whatever tool is active, which is why this comes before the
      // check for the tool.
      for (const each of read()) if (selected.has(kb + each.id)) overlay.dims.push({ ...lineOf(each), text: dimFmt(each.value ?? 0, each, units), hot: true, size: figureSize(height(), kit().pv.scene.scale) });
      if (S.tool !== 'wdim' || !pointer) return;
      const next = picks.length < 2 ? refAt(pointer) : null;
      for (const ref of [...picks, ...(next ? [next] : [])]) {
        const point = referencePoint(ref, wallsHere);
        if (point) overlay.points.push(point);
      }
      // With both walls picked the measure is fixed. With one, the wall under the pointer stands
      // in as the second, so its value shows before the click.
      const flat = picks.length === 2 ? measured(picks) : next && picks.length ? measured(squareDimension([picks[0], next], axis, wallsHere).refs) : null;
      if (flat?.status !== 'ok') return;
      // Until both walls are picked the line runs right between the measured points; then it
      // follows the pointer.
      const drawn = { ...flat, off: picks.length === 2 ? offsetAt(flat, pointer) : 0 };
      overlay.lines.push(...witnesses(drawn));
      overlay.dims.push({ ...lineOf(drawn), text: lenMark(flat.value ?? 0, units) });
    },
    scene(scene) {
      const { kb, units } = kit();
      const size = figureSize(height(), scene.scale);
      for (const each of read()) {
        const key = kb + each.id;
        const line = lineOf(each);
        scene.dims.push({ key, ...line, text: dimFmt(each.value ?? 0, each, units), anno: true, size });
        // The witness lines get a key of their own, apart from the dimension's numeric one.
        scene.symbols.push({ key: `${key} lines`, thin: witnesses(each) });
        scene.annos.push({ key, pick: [...line.a, ...line.b] });
      }
    },
    pick(key) {
      const found = read().find(({ id }) => kit().kb + id === key);
      return found ? { kind: 'wall-dimension', guid: found.guid, label: kit().t('walls.dim.title') } : null;
    },
    remove: (items) => removeWallDimensions(items.map(({ guid }) => guid)),
  };
}

/// Where the dimension line stands.
function lineOf({ a = [0, 0], b = [0, 0], off = 0 }: Resolution): { a: Point; b: Point } {
  // An offset of 600 moves the line from [0, 0] to [4000, 0] up to y = 600; a negative one goes to
  // the other side. Where the points coincide, the direction falls back to the x axis.
  const n = left(unit(sub(b, a)) ?? [1, 0]);
  return { a: along(a, n, off), b: along(b, n, off) };
}

/// The lines from the walls to the dimension line.
function witnesses(drawn: Resolution): number[][] {
  const { a, b } = lineOf(drawn);
  // Without witness points each line starts and ends on the dimension line, so it has no length.
  const [p = a, q = b] = drawn.witnesses ?? [];
  return [[...p, ...a], [...q, ...b]];
}

/// The value and the lock of a picked dimension, and making several equal.
export function dimensionSection(
  app: HalvynContext,
  kit: () => DrawKit,
  read: () => readonly Drawn[],
): (picked: Picked) => SectionContent | null {
  const { t } = app;
  return ({ entry, ids, keys }) => {
    if (entry !== app.cur()) return null;
    const picked = read().filter(({ id }) => ids.includes(id));
    // The section appears only if every picked id is a dimension shown here; a wall in the same
    // selection hides it.
    if (!picked.length || picked.length < ids.length) return null;
    const { commit } = kit();
    const title = t('walls.dim.title');
    const meta = (verb: string) => ({ label: title, verb: t(verb), select: keys });
    // Several dimensions offer only the button that makes them equal, as a value or a lock belongs
    // to a single one.
    if (picked.length > 1) {
      const run = () => commit(makeEqual(picked.map(({ guid }) => guid)), meta('model.verb.changed'));
      const button = h('button', { class: 'button', type: 'button', title: t('walls.dim.equal.tip'), onclick: run }, t('walls.dim.equal'));
      return { id: 'wall-dimension', title, element: button };
    }
    const [record] = picked;
    const { guid, value = 0 } = record;
    const note = mixedNote(kit(), readAllDims(kit().writer()));
    // The lock is a hold that names this dimension, kept apart from the record; its id is needed
    // to remove it.
    const own = kit().holds.find(({ dim }) => dim === guid);
    return {
      id: 'wall-dimension',
      title,
      ...(note && { element: note }),
      rows: [
        lengthRow(kit())('walls.dim.value', value, (mm) => commit(setDimension(guid, mm), meta('model.verb.changed')), -Infinity),
        unitsRow(kit(), record, (unit) => commit(saveWallDimension({ ...record, units: unit }), meta('model.verb.changed'))),
        {
          label: t('walls.lock'),
          value: own ? 'yes' : 'no',
          choices: ['yes', 'no'].map((each) => ({ value: each, label: t(`walls.lock.${each}`) })),
          // Choosing no on a dimension that is not locked commits nothing, since there is no hold
          // to remove.
          edit: (each) => (each === 'yes' ? commit(addHold({ kind: 'dim', dim: guid }), meta('walls.verb.locked')) : own && commit(removeHolds([own.id]), meta('walls.verb.unlocked'))),
        },
      ],
    };
  };
}
