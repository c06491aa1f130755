/// Dividing a wall into pieces or courses, and other elements drawn along lines into pieces. The cuts are shown before
/// they are made.

import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { wordsOf } from '../../core/words-of';
import type { LineElement } from './line-elements';
import { lengthInput, optionField, selectInput } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { wallAt } from '../../walls/tools/opening-place';
import { lenMark } from '../../core/units';
import { courseWall, divideWall, rejoinPieces } from '../../walls/cut-ops';
import { coursePlan, crossedBy, dividePlan, type DivideOptions } from '../../walls/divide';
import { hostedOn, rejoinOrder } from '../../walls/pieces';
import { divideLine, isDivisible, pathLength, pointAlong } from './divide-line';
import { hasShape } from '../../walls/shape';
import type { Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { otherLines } from './other-lines';
import { usualSizes } from '../../walls/tools/usual-sizes';

/**
 * Plans the division of the wall or line element under the pointer, shows it, and commits it on a
 * click. Moving the pointer sets wall or line, of which at most one is held at a time. The hint
 * and the overlay then each work out the cuts afresh with plan or planLine, and a click plans once
 * more on what it finds under the pointer before it commits. No result is kept between these
 * calls, so a changed option shows as soon as the face and overlay are redrawn. The options live
 * as long as the tool does, so they outlast a switch to another tool.
 */
const [divideIcon] = iconNames('layout-columns');
/**
 * Turned into model millimetres at each use, so the reach stays the same on screen at any zoom.
 */
const PAD = 8; // px

export function divideTool(kit: () => DrawKit): DrawExtension {
  const options: Required<Omit<DivideOptions, 'free'>> = { mode: 'count', n: 2, panel: 1200, remainder: 'end', gap: 0, course: 600, stack: 'top' };
  // A separate object shared with follow. When the tool is taken up, toolChanged copies the
  // current sizes in, calls follow with the units, and copies the result back; without both copies
  // the options and these sizes would drift apart.
  const sizes = { panel: options.panel, course: options.course };
  const follow = usualSizes(sizes);
  let wall: Wall | null = null;
  let line: LineElement | null = null;
  let row: HTMLElement | null = null;

  /// The cuts of a wall, and what to say of them.
  const plan = (on: Wall): { cuts: number[]; words: string; fails?: boolean } => {
    const { t, writer, units } = kit();
    try {
      // Courses split the height, while cuts are distances along the wall. This branch therefore
      // returns no cuts even when it succeeds, and the overlay draws none; the words alone tell
      // the result.
      if (options.mode === 'courses') {
        if (hasShape(on.shape) || on.half) return { cuts: [], words: t('walls.err.div.shape'), fails: true };
        const { courses } = coursePlan(on.height, options.course, options.stack);
        // One hosted element that crosses a course joint is enough to refuse the whole division,
        // and the message names each of them.
        const crossed = crossedBy(courses, hostedOn(writer(), on));
        if (crossed.length) return { cuts: [], words: t('walls.err.div.crosses', { names: crossed.map(({ name }) => name).join(', ') }), fails: true };
        const list = courses.map(({ z0, z1 }) => lenMark(z1 - z0, units)).join(' + ');
        return courses.length < 2 ? { cuts: [], words: t('walls.err.div.nothing'), fails: true } : { cuts: [], words: t('walls.divide.courses.sum', { n: courses.length, list }) };
      }
      const { cuts, pieces, moved, merged } = dividePlan(on.len, options, hostedOn(writer(), on));
      if (!cuts.length) return { cuts, words: t('walls.err.div.nothing'), fails: true };
      // Zero counts are falsy and drop out in the filter below, so with nothing moved or merged
      // only the number of pieces is told.
      const words = [t('walls.divide.sum', { n: pieces.length }), moved.length && t('walls.divide.moved', { n: moved.length }), merged && t('walls.divide.merged', { n: merged })];
      return { cuts, words: words.filter(Boolean).join(' · ') };
    } catch (error) {
      // The hint and overlay call this while drawing, so a refusal thrown by the planning has to
      // become words here instead of breaking the redraw.
      return { cuts: [], words: wordsOf(error), fails: true };
    }
  };

  /// The same for an element drawn along a line.
  const planLine = (on: LineElement): { cuts: number[]; words: string; fails?: boolean } => {
    const { t } = kit();
    if (options.mode === 'courses') return { cuts: [], words: t('walls.err.div.other'), fails: true };
    try {
      // The gap is zeroed in a copy, so the shared options keep theirs for walls. The empty list
      // stands where plan passes the elements hosted on a wall.
      const { cuts, pieces } = dividePlan(pathLength(on), { ...options, gap: 0 }, []);
      return cuts.length ? { cuts, words: t('walls.divide.sum', { n: pieces.length }) } : { cuts, words: t('walls.err.div.nothing'), fails: true };
    } catch (error) {
      return { cuts: [], words: wordsOf(error), fails: true };
    }
  };
  const lineAt = otherLines(kit, PAD, isDivisible);

  const fill = () => {
    const { t, status, redrawOverlay, faceChanged } = kit();
    // The same element is kept for good and only its children change, so a face that already shows
    // it stays current.
    row ??= h('div', { class: 'plan-options' });
    const changed = () => {
      // The fields are rebuilt first, because a new mode needs other fields before the face is
      // shown again.
      fill();
      faceChanged();
      redrawOverlay();
    };
    const refused = () => status(t('model.err.length'), true);
    const choose = <K extends 'mode' | 'remainder' | 'stack'>(key: K, values: readonly Required<DivideOptions>[K][]) =>
      optionField(t(`walls.divide.${key}`), selectInput(values.map((value) => [String(value), t(`walls.divide.${value}`)] as const), String(options[key]), `div${key}`, (value) => {
        options[key] = value as (typeof options)[K];
        changed();
      }));
    // Only the gap may be zero; a panel or course of no length could not divide anything.
    const length = (key: 'panel' | 'course' | 'gap', label: string) =>
      optionField(t(label), lengthInput(options[key], `div${key}`, (mm) => {
        options[key] = mm;
        changed();
      }, { zero: key === 'gap', refused }));
    const count = () => {
      const input = h('input', { value: String(options.n), inputMode: 'numeric', autocomplete: 'off', size: 3 });
      input.setAttribute('data-mp-divn', '');
      // The change event waits until the entry is finished. Reacting to each keystroke would
      // rebuild the row and take the field away while it is being typed in.
      input.addEventListener('change', () => {
        options.n = Number(input.value);
        changed();
      });
      return optionField(t('walls.divide.pieces'), h('span', { class: 'unit-input' }, input));
    };
    const { mode } = options;
    row.replaceChildren(
      choose('mode', ['count', 'length', 'courses']),
      ...(mode === 'count' ? [count(), length('gap', 'walls.divide.gap')] : []),
      ...(mode === 'length' ? [length('panel', 'walls.divide.length'), choose('remainder', ['end', 'start', 'both', 'spread']), length('gap', 'walls.divide.gap')] : []),
      ...(mode === 'courses' ? [length('course', 'walls.divide.course'), choose('stack', ['top', 'bottom'])] : []),
    );
    return row;
  };

  return {
    tools: ['wdivide'],
    // The face may be asked for before the tool was ever taken up, so the row is built here if it
    // is still missing.
    face: () => ({ label: kit().t('walls.tool.divide'), icon: divideIcon, options: row ?? fill(), hint: wall ? plan(wall).words : line ? planLine(line).words : kit().t('walls.divide.pick') }),
    toolChanged(name) {
      // Cleared before the early return, so that leaving the tool also forgets what was under the
      // pointer.
      wall = line = null;
      if (name !== 'wdivide') return;
      Object.assign(sizes, { panel: options.panel, course: options.course });
      follow(kit().units);
      Object.assign(options, sizes);
      fill();
    },
    // What is held was read from the model as it stood before; the next move looks it up again.
    refresh: () => void (wall = line = null),
    move(p) {
      // A line element wins over a wall at the same place, and the wall is only looked for when no
      // line is hit. The click keeps the same order, so it acts on what the hint described.
      const other = lineAt(p)?.el ?? null;
      const found = other ? null : (wallAt(p, kit().wallsHere, kit().pv.pxToMm(PAD))?.wall ?? null);
      // The face is told only when the target changes, while the overlay is redrawn on each move.
      if (found !== wall || other !== line) {
        wall = found;
        line = other;
        kit().faceChanged();
      }
      kit().redrawOverlay();
    },
    click(p) {
      const { wallsHere, pv, commit, status, t } = kit();
      // Looked up again instead of taken from the last move, so a click works without a move
      // before it.
      const other = lineAt(p)?.el ?? null;
      const found = other ? null : wallAt(p, wallsHere, pv.pxToMm(PAD))?.wall;
      if (!found && !other) return;
      const { fails, words } = found ? plan(found) : planLine(other!);
      // The words of the hint become the error message, and nothing is committed.
      if (fails) return status(words, true);
      const meta = { label: t('walls.tool.divide'), verb: t('walls.verb.divided'), select: [] };
      // Without a wall there must be another element, since the click returned early when both
      // were missing. Courses never get this far for one, as planLine fails in that mode.
      if (!found) commit(divideLine(other!, options), meta);
      else if (options.mode === 'courses') commit(courseWall(found.guid, options), meta);
      else commit(divideWall(found.guid, options), meta);
      wall = line = null;
    },
    overlay(overlay) {
      if (kit().S.tool !== 'wdivide') return;
      if (line) {
        const on = line;
        // The start and end are added to the cuts before all become plan points. Two cuts give
        // four points: the inner two are marked, and three dimensions run between neighbours.
        const points = [0, ...planLine(on).cuts, pathLength(on)].map((s) => pointAlong(on, s).p).map(([x, y]): Point => [x, y]);
        overlay.points.push(...points.slice(1, -1));
        for (const [i, q] of points.slice(1).entries()) overlay.dims.push({ a: points[i], b: q, text: lenMark(distance(points[i], q), kit().units), offPx: 16 });
      }
      if (!wall) return;
      const g = wallGeom(wall);
      // Half the thickness plus a few pixels, so each cut line sticks out past both faces however
      // far the plan is zoomed.
      const reach = wall.t / 2 + kit().pv.pxToMm(8);
      const { cuts } = plan(wall);
      for (const s of cuts) overlay.lines.push([...g.at(s, reach), ...g.at(s, -reach)]);
      // The leading 0 shifts this list by one, so ends[i] is where the piece that stops at the
      // i-th cut begins. A 3000 wall cut at 1000 and 2000 gives the pairs 0 to 1000, 1000 to 2000
      // and 2000 to 3000, each marked as 1000.
      const ends = [0, ...cuts, wall.len];
      if (cuts.length) for (const [i, s] of cuts.concat(wall.len).entries()) overlay.dims.push({ a: g.at(ends[i], wall.t / 2), b: g.at(s, wall.t / 2), text: lenMark(s - ends[i], kit().units), offPx: 16 });
    },
  };
}

/// Puts the picked walls back into one.
export function rejoinPicked(kit: DrawKit): void {
  const { wallsHere, commit, status, t } = kit;
  const { walls: guids } = kit.pickedElements();
  const walls = wallsHere.filter(({ guid }) => guids.includes(guid));
  // The lengths differ when a picked wall is not among the walls here. With three picked and two
  // found, all is refused rather than two being joined without the third.
  if (walls.length < 2 || walls.length !== guids.length || !rejoinOrder(walls)) return status(t('walls.err.div.rejoinall'), true);
  commit(rejoinPieces(guids), { label: t('walls.tool.rejoin'), verb: t('model.verb.joined'), select: [] });
}
