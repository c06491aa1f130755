/// Construction guides in elevations and sections: lines laid across the view, and those of the plans that it looks along.
/// What is dragged or drawn there is caught by them.

import { along, distance, dot, sub, type Point } from '../../../base/plane';
import { ask } from '../../../shell/dialogs/dialog';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import { getDisplayUnits, lenMark } from '../../core/units';
import type { PlanFrame } from '../../plan/canvas/frame';
import type { DrawKit } from '../../plan/draw/kit';
import { drawOverlayRecord, emptyOverlay } from '../../plan/draw/overlay';
import { atAngle, DASH, dragged, gripsOf, nearest, newId, readGuides, saveGuides, snap2d, targetsOf, twoPoints, viewGuides, type GuideLine, type Guides, type ViewLine } from '../../plan/guides';
import { createOptions, type OptionField } from '../../plan/tools/options-ui';
import type { DrawingPart, DrawingWindow } from '../drawings/drawing-ui';
import { isUpright } from '../keys';
import type { ProjectViews } from '../project-views';

/**
 * Gives a drawing window a tool that draws, edits and removes guides, and paints the guides of the
 * view whether or not the tool is held. Stored guides are read through a cache and turned into
 * lines of the view, and painting, catching and picking all start from those lines. A press in the
 * edit way starts a drag that stays in memory until the release saves it, while a click draws or
 * removes. Lines are handled in view coordinates, and the frame's base is added to their height
 * before they are saved.
 */
const WAYS = ['two', 'level', 'upright', 'angle', 'edit', 'remove'] as const;
const [guideIcon] = iconNames('line-dashed');
const REACH = 8; // px
/**
 * In screen pixels. `down` and `over` must use the same distance, or the grips would be drawn
 * elsewhere than they are caught.
 */
const GRIP_AWAY = 60;
const STEP = 15; // degrees
/**
 * A point that no guide catches goes to this grid: 1234 becomes 1230.
 */
const ROUND = 10; // mm

export function elevationGuides(app: HalvynContext, views: ProjectViews, kit: () => DrawKit, window: DrawingWindow): DrawingPart {
  const { t } = app;
  const state = { way: 'level' as (typeof WAYS)[number], angle: 45 };
  let on = false;
  let first: Point | null = null;
  let pointer: Point | null = null;
  let sel = '';
  let drag: { line: ViewLine; kind: 'at' | 'turn' | 'slide'; from: Point; now: Point; step: number } | null = null;

  // The window's own key counts only if it is that of an upright view; otherwise the key of the
  // frame stands in, or an empty one before there is a frame.
  const key = () => (window.key && isUpright(window.key) ? window.key : (window.frame?.key ?? ''));
  let known: { version: number; file: unknown; guides: Guides } | null = null;
  // Guides are read again only when the file or its version has changed. Both are compared, since
  // another file can have the same version number. Without a writer there is an empty list, so
  // callers need no check of their own.
  const all = (): Guides => {
    const w = views.writer();
    if (!w) return { list: [], style: { color: '', dash: 'solid' }, hidden: [] };
    if (known?.file !== w.file || known.version !== w.file.version) known = { file: w.file, version: w.file.version, guides: readGuides(w) };
    return known.guides;
  };
  // Hidden guides are left out here, so they are neither painted nor caught nor picked.
  const lines = (): ViewLine[] => {
    const { frame } = window;
    const { list, hidden } = all();
    return !frame || hidden.includes(key()) ? [] : viewGuides(list, key(), frame);
  };
  window.lines = () => targetsOf(lines());

  const px = (n: number) => window.canvas!.pxToMm(n);
  // Takes the guides of all views, not just of this one: the list that is passed replaces the
  // stored one.
  const save = (list: Guides['list'], verb: string) => !!kit().commit(saveGuides({ list }), { label: t('guides.tool'), verb: t(`model.verb.${verb}`) });
  const caught = (p: Point) => snap2d(p, lines(), px(REACH));
  const rounded = ([x, y]: Point): Point => [Math.round(x / ROUND) * ROUND, Math.round(y / ROUND) * ROUND];
  // The line that a click at `p` would draw, used for the preview as well. It is null while the
  // first of two points is missing, and in the ways that draw nothing.
  const next = (p: Point): Pick<GuideLine, 'p' | 'd'> | null => {
    if (state.way === 'two') return first && twoPoints(first, p);
    return state.way === 'edit' || state.way === 'remove' ? null : atAngle(p, state.way === 'level' ? 0 : state.way === 'upright' ? 90 : state.angle);
  };
  /// A guide of the view keeps its height in the model.
  const inModel = ({ p: [x, y] }: Pick<GuideLine, 'p'>): Point => [x, y + (window.frame?.base ?? 0)];
  // Worked out from where the drag began and where it is now, not added up from step to step.
  // `over` shows this line and `up` saves it, so what is seen is what is kept.
  const moved = () => {
    if (!drag) return null;
    const { line, kind, from, now, step } = drag;
    return dragged({ ...line, scope: 'view', level: '' }, kind, from, now, step) as GuideLine;
  };

  const clear = async () => {
    const { list } = all();
    const own = list.filter(({ scope, view }) => scope === 'view' && view === key());
    if (!own.length) return app.status(t('guides.err.none'), true);
    const answer = await ask(t('guides.ask.level.title'), t('guides.ask.lead', { n: own.length }), [{ id: '', label: t('shell.cancel') }, { id: 'yes', label: t('guides.ask.yes') }]);
    // The list is read again, because it may have changed while the question was open. What goes
    // is what was counted in the question.
    if (answer === 'yes') save(all().list.filter(({ id }) => !own.some((guide) => guide.id === id)), 'deleted');
  };
  const options = createOptions(kit, (): OptionField[] => {
    const { hidden, list } = all();
    const isHidden = hidden.includes(key());
    return [
      { kind: 'choice', id: 'way', label: t('guides.way'), value: state.way, choices: WAYS.map((way) => [way, t(`guides.way.${way}`)]), set: (way) => (Object.assign(state, { way }), again()) },
      ...(state.way === 'angle' ? [{ kind: 'number' as const, id: 'angle', label: t('guides.angle'), value: state.angle, least: -360, most: 360, unit: '°', set: (angle: number) => void (state.angle = angle) }] : []),
      { kind: 'switch', id: 'hidden', label: t('guides.hide'), value: isHidden, set: (hide) => void kit().commit(saveGuides({ hidden: hide ? [...hidden, key()] : hidden.filter((each) => each !== key()) }), { label: t('guides.tool'), verb: t('model.verb.changed') }) },
      ...(state.way === 'remove' && list.some(({ view }) => view === key()) ? [{ kind: 'button' as const, id: 'clear', label: t('guides.clear.view'), run: () => void clear() }] : []),
    ];
  });
  // A first point left from the way of two points must not become part of a line drawn in another
  // way.
  const again = () => {
    first = null;
    app.ST.workspace?.refresh();
    window.canvas?.renderOver();
  };

  // A guide has no ends, so it is cut to a piece that covers the canvas. It is centred on the foot
  // of the perpendicular from the canvas middle and reaches a whole diagonal to both sides: at 800
  // by 600 pixels and a scale of 0.1, that is 1000 / 0.1 = 10,000 mm. The direction has to have
  // length 1 for this.
  const segment = (frame: PlanFrame, { p, d }: Pick<GuideLine, 'p' | 'd'>): number[] => {
    const middle = frame.fromCanvas(frame.w / 2, frame.h2 / 2);
    const foot = along(p, d, dot(sub(middle, p), d));
    const reach = Math.hypot(frame.w, frame.h2) / frame.scale;
    return [...along(foot, d, -reach), ...along(foot, d, reach)];
  };

  return {
    shown() {
      known = null;
      if (on) options.refresh();
    },
    take(name) {
      if (name !== 'guide') return false;
      // Whatever is held has to end before `on` is set, since `end` below puts `on` back to false.
      app.take(null);
      on = true;
      app.take({
        id: 'drafting.guide',
        label: t('guides.tool'),
        icon: guideIcon,
        // A getter, so that the hint can change after the first of two points is set.
        get hint() {
          return t(`guides.hint.${state.way}${state.way === 'two' && first ? '2' : ''}`);
        },
        options: options.element,
        // The way and the angle are kept for the next time that the tool is taken.
        end() {
          on = false;
          first = drag = null;
          sel = '';
          window.canvas?.renderOver();
        },
      });
      options.refresh();
      return true;
    },
    down(p) {
      if (!on || state.way !== 'edit') return false;
      const own = lines().filter((line) => line.own).map((line) => ({ ...line, scope: 'view' as const, level: '' }));
      const chosen = own.find(({ id }) => id === sel);
      const grips = chosen && gripsOf(chosen, px(GRIP_AWAY));
      // Grips belong to the line already chosen and come before any line under the pointer, with a
      // pixel more of reach. The first press on a line therefore chooses it and can only slide it;
      // `at` wins where both grips are in reach.
      const kind = grips && (['at', 'turn'] as const).find((each) => distance(grips[each], p) <= px(REACH + 1));
      const line = kind ? chosen : nearest(p, own, px(REACH))?.guide;
      sel = line?.id ?? '';
      if (line) drag = { line: { ...line, own: true }, kind: kind ?? 'slide', from: p, now: p, step: STEP };
      window.canvas?.renderOver();
      return !!line;
    },
    drag(p, event) {
      // A slid line follows the pointer freely. The grips are caught by other guides, but not by
      // the dragged one, which would hold itself in place. Shift takes away the steps of 15
      // degrees.
      if (drag) Object.assign(drag, { now: drag.kind === 'slide' ? p : (snap2d(p, lines().filter(({ id }) => id !== sel), px(REACH))?.p ?? p), step: event.shiftKey ? 0 : STEP });
      window.canvas?.renderOver();
    },
    up(_, __, { moved: far, cancel }) {
      // This must come before `drag` is emptied, as `moved` reads it.
      const line = moved();
      drag = null;
      // A press that hardly moves only chooses the line. The stored guide is spread first, so that
      // just its point and direction change.
      if (line && far > 4 && !cancel) save(all().list.map((guide) => (guide.id === line.id ? { ...(guide as GuideLine), p: inModel(line), d: line.d } : guide)), 'moved');
      window.canvas?.renderOver();
    },
    move(p) {
      pointer = p;
      if (on) window.canvas?.renderOver();
    },
    click(p) {
      if (!on) return false;
      const { list } = all();
      if (state.way === 'remove') {
        const found = nearest(p, lines().filter((line) => line.own).map((line) => ({ ...line, scope: 'view' as const, level: '' })), px(REACH))?.guide;
        if (found) save(list.filter(({ id }) => id !== found.id), 'deleted');
      } else if (state.way !== 'edit') {
        const at = caught(p)?.p ?? rounded(p);
        const line = next(at);
        // The first click of two only sets the point. If the second gives no line, nothing is
        // saved and the first point stays.
        if (state.way === 'two' && !first) first = at;
        else if (line) {
          // The new id is made from the ids of all views, because they share one list.
          save([...list, { id: newId(list.map(({ id }) => id)), scope: 'view', level: '', view: key(), p: inModel(line), d: line.d }], 'drew');
          first = null;
        }
      }
      app.ST.workspace?.refresh();
      window.canvas?.renderOver();
      return true;
    },
    paint(ctx, frame) {
      const { color, dash } = all().style;
      ctx.save();
      ctx.strokeStyle = color;
      ctx.lineWidth = 1;
      ctx.setLineDash([...DASH[dash]]);
      ctx.beginPath();
      for (const line of lines()) {
        // `over` draws the dragged line at its new place.
        if (drag?.line.id === line.id) continue;
        const [x0, y0, x1, y1] = segment(frame, line);
        ctx.moveTo(...frame.toScreen([x0, y0]));
        ctx.lineTo(...frame.toScreen([x1, y1]));
      }
      ctx.stroke();
      ctx.restore();
    },
    over(ctx, canvas, colours) {
      if (!on) return;
      const overlay = emptyOverlay();
      // A drag shows the line where it would land, and otherwise the chosen line shows where it
      // stands. Only with neither is there a preview at the pointer.
      const chosen = moved() ?? lines().find(({ id }) => id === sel);
      if (chosen) {
        const { at, turn } = gripsOf({ ...chosen, scope: 'view', level: '' }, px(GRIP_AWAY));
        overlay.lines.push(segment(canvas, chosen));
        overlay.grips.push({ p: at }, { p: turn, kind: 'side' });
      } else if (pointer) {
        const snap = caught(pointer);
        const at = snap?.p ?? rounded(pointer);
        const line = next(at);
        if (line) overlay.lines.push(segment(canvas, line));
        if (first) overlay.points.push(first);
        // A level guide shows its height in the model, so with a base of 3000 a point at 1200
        // reads as 4200. Between two points it is their distance, and the other ways show nothing.
        const height = state.way === 'level' ? lenMark(at[1] + (window.frame?.base ?? 0), getDisplayUnits()) : first ? lenMark(distance(first, at), getDisplayUnits()) : '';
        if (height) overlay.hud = { p: at, text: height };
        if (snap) overlay.snap = { p: at, kind: snap.kind === 'int' ? 'end' : 'on', crossing: snap.kind === 'int' };
      }
      drawOverlayRecord(ctx, canvas, colours, overlay);
    },
  };
}
