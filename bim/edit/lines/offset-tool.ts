/// Offset: a wall moved or copied square to itself, by a distance or through a point. Two questions come first,
/// the distance and whether to copy; a click answers them with what they were last time. Beams and separators are
/// always copied.

import { cross, distance, left, sub, unit, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { LineElement } from './line-elements';
import { offsetPoints, type LineHit } from './line-geometry';
import { isDivisible, offsetLine } from './divide-line';
import { otherLines } from './other-lines';
import { band } from '../../walls/trim';
import type { Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { squareMove } from '../../walls/square';
import { changeWallsBy } from '../../walls/wall-ops';
import { moveElements } from '../transform/transform-ops';
import { lengthInput, optionField } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import { outlineOf } from '../../walls/plan/wall-preview';
import { lenMark, parseLen } from '../../core/units';
import { wallAt } from '../../walls/tools/opening-place';

/**
 * Handed in by the caller and changed in place, so the answers outlast a change of tool, which
 * resets only the steps.
 */
export interface OffsetSettings {
  distance: number | null; // mm; null goes through a point that the person shows
  copy: boolean;
}

/**
 * Runs from dist to side. After an offset it goes back to wall and not to the questions, so
 * several walls can be offset with the same answers.
 */
type Step = 'dist' | 'copy' | 'wall' | 'side';

const [offsetIcon] = iconNames('arrows-split-2');
const PAD = 8; // px

/// Whether what was typed begins a word.
const begins = (typed: string, word: string) => typed.length > 0 && word.startsWith(typed.toLowerCase());

export function offsetTool(kit: () => DrawKit, settings: OffsetSettings): DrawExtension {
  let step: Step = 'dist';
  let wall: Wall | null = null;
  let line: LineHit<LineElement> | null = null; // a beam or separator in place of a wall
  let hovered: Wall | null = null;
  let at: Point | null = null;
  let options: HTMLElement | null = null;
  let typed: TypedBox | null = null;

  // Made at the first use and kept from then on. What is accepted in it goes to offsetTyped, which
  // reads it by the current step.
  const box = () =>
    (typed ??= createTypedBox({ view: kit().pv, label: kit().t('plan.typed.length'), angleLabel: '', changed: () => kit().redrawOverlay(), accept: (_, text) => offsetTyped(text) }));

  const offsetHint = (): string => {
    const { t, units } = kit();
    const last = settings.distance === null ? t('walls.offset.through') : lenMark(settings.distance, units);
    if (step === 'dist') return t('walls.offset.q.dist', { last });
    if (step === 'copy') return t('walls.offset.q.copy', { choice: t(settings.copy ? 'walls.offset.yes' : 'walls.offset.no') });
    if (step === 'wall') return t('walls.hint.offset');
    return t(settings.distance === null ? 'walls.hint.offset2' : 'walls.offset.q.side');
  };
  const go = (next: Step) => {
    step = next;
    kit().faceChanged();
  };

  /// Takes what was typed at the question asked now.
  const offsetTyped = (text: string): boolean => {
    const { status, t, units } = kit();
    // Empty text is an answer too: at both questions it falls through the checks, leaves the
    // setting as it was and goes on.
    const word = text.trim();
    if (step === 'dist') {
      const length = parseLen(word, units);
      // The word is tried before the length, so t or thr means through a point. Text that is
      // neither the word nor a length above zero is refused, and the question stays.
      if (begins(word, 'through')) settings.distance = null;
      else if (length > 0) settings.distance = length;
      else if (word) return status(t('walls.offset.err.dist'), true), false;
      // Rebuilds the options so that they show the answer just typed.
      fill();
      go('copy');
      return true;
    }
    if (step === 'copy') {
      if (begins(word, 'yes')) settings.copy = true;
      else if (begins(word, 'no')) settings.copy = false;
      else if (word) return status(t('walls.offset.err.copy'), true), false;
      fill();
      go('wall');
      return true;
    }
    // Past the questions a typed length is the offset itself, for this one time; it does not
    // change the stored distance.
    if (!wall && !line) return status(t('model.typed.wall'), true), false;
    const length = parseLen(word, units);
    // Written as a negation so that NaN is refused along with zero and negative lengths.
    if (!(length > 0)) return status(t('model.err.length'), true), false;
    return offsetGo(length * side());
  };

  /// How far the pointer is to the left of what is picked.
  const beside = (): number => {
    if (!at) return 0;
    // The cross product with a unit direction is the signed distance from the line. With a piece
    // from [0, 0] to [1000, 0] and the pointer at [300, 250] it is 250, to the left; at [300,
    // -250] it is -250.
    if (line) return cross(unit(sub(line.seg.b, line.seg.a)) ?? [1, 0], sub(at, line.seg.a));
    return wall ? wallGeom(wall).param(at).off : 0;
  };
  // A pointer exactly on the line, or none yet, counts as left.
  const side = (): 1 | -1 => (beside() < 0 ? -1 : 1);
  // With the pointer 120 to the right, a set distance of 300 gives -300, while going through a
  // point gives -120.
  const shift = (): number => (settings.distance === null ? beside() : settings.distance * side());

  const offsetGo = (by: number): boolean => {
    const { commit, status, t } = kit();
    // Less than 1 mm is refused, which also stops a second click on the line itself when going
    // through a point. The negation catches NaN.
    if (!(Math.abs(by) >= 1)) return status(t('model.err.length'), true), false;
    const operation = line ? offsetLine(line.el, by) : offsetWall(wall!, by);
    const meta = { label: t('walls.tool.offset'), verb: t(line || settings.copy ? 'model.verb.drew' : 'model.verb.moved') };
    // When the commit does not go through, the pick stays, so another side or length can be tried.
    if (!commit(operation, meta)) return false;
    wall = line = null;
    go('wall');
    return true;
  };
  const offsetWall = ({ guid, a, b }: Wall, by: number) => {
    const n = left(unit(sub(b, a)) ?? [1, 0]);
    // A copy is shifted by a plain vector. A move hands squareMove the walls as well as the
    // distance, and its plan may therefore take in more than this one.
    return settings.copy ? moveElements([{ guid, dx: n[0] * by, dy: n[1] * by }], { copy: true }) : changeWallsBy(guid, (walls) => squareMove(walls, guid, by));
  };
  const lineAt = otherLines(kit, PAD, isDivisible);
  // Drafting views offer no walls, only elements drawn along lines.
  const wallHere = (p: Point): Wall | null => (kit().viewRange.drafting ? null : (wallAt(p, kit().wallsHere, kit().pv.pxToMm(PAD))?.wall ?? null));

  const fill = () => {
    const { t, status } = kit();
    // The same box is kept and only its contents are replaced, so the element that face has handed
    // out stays valid.
    options ??= h('div', { class: 'plan-options' });
    const copy = h('input', { type: 'checkbox', checked: settings.copy });
    copy.addEventListener('change', () => (settings.copy = copy.checked));
    // Entering a distance here, or pressing the button for through, settles both questions and
    // goes straight to picking.
    const field = lengthInput(settings.distance, 'offset', (mm) => {
      settings.distance = mm;
      go('wall');
    }, { refused: () => status(t('walls.offset.err.dist'), true) });
    const through = h('button', { type: 'button', class: 'button small', 'aria-pressed': String(settings.distance === null) }, t('walls.offset.through'));
    through.addEventListener('click', () => {
      settings.distance = null;
      // The button shows its state by aria-pressed, which is set when it is built, so it has to be
      // built again.
      fill();
      go('wall');
    });
    options.replaceChildren(optionField(t('walls.offset.distance'), field), through, optionField(t('walls.offset.copy'), copy));
    return options;
  };

  return {
    tools: ['woffset'],
    draftingViews: true,
    face: () => ({ label: kit().t('walls.tool.offset'), icon: offsetIcon, options: options ?? fill(), hint: offsetHint() }),
    toolChanged(name) {
      step = 'dist';
      wall = line = hovered = at = null;
      if (name === 'woffset') fill();
      else typed?.hide();
    },
    move(p) {
      at = p;
      // Once something is picked, the pointer shows the side and no longer what could be picked.
      hovered = wall || line ? null : wallHere(p);
      kit().redrawOverlay();
    },
    click(p) {
      at = p;
      // With something picked, this click gives the side. Without, it picks, whatever question is
      // still open, so the last answers apply.
      if (wall || line) return void offsetGo(shift());
      line = lineAt(p);
      wall = line ? null : wallHere(p);
      if (wall || line) go('side');
    },
    typed(character) {
      // The box opens at the pointer, or at a fixed place on screen when the pointer has not been
      // in the plan yet.
      box().show(at ? kit().pv.toScreen(at) : [40, 40], settings.distance ?? 0, null);
      box().start(character);
      return true;
    },
    // the first letter answers
    letter(letter) {
      // Takes t at the first question and y or n at the second. Other letters are left to the
      // caller.
      if (step === 'dist' ? letter !== 't' : step !== 'copy' || !/[yn]/.test(letter)) return false;
      return offsetTyped(letter);
    },
    key(_, key) {
      // Enter accepts the last answer at the two questions; in later steps it is not used here.
      return key === 'enter' && (step === 'dist' || step === 'copy') ? offsetTyped('') : false;
    },
    escape() {
      if (!wall && !line) return false;
      wall = line = null;
      go('wall');
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool !== 'woffset') return;
      if (hovered) overlay.walls.push(outlineOf(hovered));
      // While a length is being typed, the preview follows it and the pointer gives just the side;
      // otherwise the pointer gives both, or the side of the set distance.
      const by = typed?.typing && typed.length !== null ? typed.length * side() : shift();
      if (line) overlay.lines.push(...band(offsetPoints(line.el.pts, by), line.el.t));
      if (!wall || !at) return;
      const g = wallGeom(wall);
      // The two ends of the axis set off sideways: the first number runs along the wall, up to its
      // length, and the second square to it.
      const [a, b] = [g.at(0, by), g.at(g.L, by)];
      overlay.walls.push(outlineOf({ ...wall, a, b }));
      const middle = g.at(g.L / 2);
      // A shift of 1 mm or less gets no dimension, as its two ends would fall together.
      if (distance(middle, g.at(g.L / 2, by)) > 1) overlay.dims.push({ a: middle, b: g.at(g.L / 2, by), text: lenMark(Math.abs(by), kit().units) });
    },
  };
}
